#pragma once

#include "ticket/classify.h"
#include "xps/marks/sources.h"

class cfgBase;

// Makes the settings of a job's watermarks and overlays, which are valid as long as it lives. What
// they name is opened only where the system applies them; else they just go on to the device.
class xpsMarkMaker final : public ptSettingMaker {
  public:
    explicit xpsMarkMaker(xpsPackage& package);

    std::unique_ptr<ptElement> make(uint32_t id, ptTicket& ticket, const ptNode& entry,
                                    uint32_t number) override;

  private:
    const cfgBase& configuration_;
    xpsMarkSources sources_;
};
