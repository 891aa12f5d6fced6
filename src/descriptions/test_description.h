// What the tests of printer descriptions share.
#pragma once

#include <doctest/doctest.h>

#include <cmath>
#include <string>

#include "config/config.h"
#include "foundation/failure.h"
#include "foundation/test_text.h"
#include "ticket/test_ticket.h"

// Writes a file and answers its path.
inline std::u16string fileIn(const TestFolder& folder, const std::string& name,
                             const std::string& content) {
    folder.write(name, content);
    return platformWide((folder.path / name).string());
}

// What a step throws; empty when it succeeds.
template <class Step>
std::string failureOf(Step&& step) {
    try {
        step();
    } catch (const cmnException& failure) {
        return failure.what();
    }
    return "";
}

// The step fails with a text that has `part` in it.
template <class Step>
void checkRefused(Step&& step, const std::string& part) {
    const std::string failure = failureOf(step);
    CAPTURE(failure);
    CAPTURE(part);
    CHECK(failure.find(part) != failure.npos);
}

inline std::string repeated(const std::string& text, size_t times) {
    std::string all;
    while (times--)
        all += text;
    return all;
}

// To a hundredth of 1/96 inch, on the upright sheet.
inline void checkPrintable(cfgBase& configuration, cmnVec2 size, const cmnRect& expected,
                           ptTicket* ticket = nullptr, int32_t kind = cfgAreaMargins,
                           uint32_t orientation = 0) {
    cmnRect area;
    configuration.printableArea(size, orientation, &area, ticket, false, kind);
    INFO(size.x, " x ", size.y, ": ", area.x0, " ", area.y0, " ", area.x1, " ", area.y1);
    for (float cmnRect::*edge : {&cmnRect::x0, &cmnRect::y0, &cmnRect::x1, &cmnRect::y1})
        CHECK(std::abs(area.*edge - expected.*edge) < 0.01f);
}

// "600x300"
inline std::string resolutionOf(cfgBase& configuration, ptTicket* ticket = nullptr) {
    cfgResolution resolution;
    configuration.resolution(&resolution, ticket);
    return std::to_string(resolution.x) + "x" + std::to_string(resolution.y);
}

// "(none)" when the configuration has none.
inline std::string commandsOf(cfgBase& configuration, uint32_t section,
                              ptTicket* ticket = nullptr) {
    cmnStringA commands = "stale";
    const bool any = configuration.sectionCommands(section, commands, ticket);
    return std::string(commands.view()) + (any ? "" : "(none)");
}

inline std::string resolutionEntry(const std::string& option) {
    return F("psk:PageResolution",
             O(option, S("psk:ResolutionX", V(1)) + S("psk:ResolutionY", V(1))));
}

// In micrometres.
inline std::string mediaEntry(const std::string& option, int width, int height) {
    return F("psk:PageMediaSize",
             O(option, S("psk:MediaSizeWidth", V(width)) + S("psk:MediaSizeHeight", V(height))));
}
