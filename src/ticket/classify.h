// Which entries of a ticket the system understands, and the settings that they become.
#pragma once

#include <cstdint>
#include <memory>

#include "ticket/setting.h"

// A ptElementId for the name of a top-level entry; ptIdNone for all that stays markup. `number`
// gets what follows the name of an exception.
uint32_t ptClassify(ptNodeKind kind, const xmlName_t& name, uint32_t* number = nullptr) noexcept;

// Makes the settings whose classes belong to a higher floor, since they hold page content:
// watermarks, overlays and their exceptions. In a package that has no maker they stay markup.
class ptSettingMaker {
  public:
    virtual ~ptSettingMaker() = default;
    // As ptMakeSetting.
    virtual std::unique_ptr<ptElement> make(uint32_t id, ptTicket& ticket, const ptNode& entry,
                                            uint32_t number) = 0;
};

// The setting that the entry stands for. Throws a ptException when the entry is refused.
std::unique_ptr<ptElement> ptMakeSetting(uint32_t id, ptTicket& ticket, ptNode& entry,
                                         uint32_t number);
