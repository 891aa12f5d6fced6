/*
 * Unpacks two kinds of stored lists into a name table. Both readers cut their view of the list
 * from the front and stop quietly at an incomplete end, so the pairs before it stay in the table.
 */
#include "descriptions/tables.h"

#include <optional>
#include <string>

void cfgReadFontSubstitutions(std::span<const uint8_t> list, cfgNameTable& table) {
    // The next text, or nothing when its NUL is missing.
    const auto next = [&]() -> std::optional<std::u16string> {
        std::u16string text;
        while (list.size() >= 2) {
            // The low byte comes first: 0x41 0x00 is "A". An odd last byte is never read.
            const char16_t unit = char16_t(list[0] | list[1] << 8);
            list = list.subspan(2);
            if (!unit)
                return text;
            text += unit;
        }
        return std::nullopt;
    };
    for (;;) {
        const std::optional<std::u16string> system = next();
        if (!system || system->empty())
            return;
        const std::optional<std::u16string> device = next();
        if (!device)
            return;
        table.add(*system, *device);
    }
}

void cfgReadFormTrays(std::u16string_view list, cfgNameTable& table) {
    while (!list.empty()) {
        const size_t comma = list.find(u',');
        if (comma == list.npos)
            return;
        const std::u16string_view tray = list.substr(0, comma);
        list.remove_prefix(comma + 1);
        const std::u16string_view form = list.substr(0, list.find(u','));
        // The last form has no comma behind it, hence the limit: "X:Tray2,A4" adds A4 with Tray2
        // and leaves the list empty.
        list.remove_prefix(std::min(form.size() + 1, list.size()));
        if (const size_t colon = tray.find(u':'); colon != tray.npos)
            table.add(form, tray.substr(colon + 1));
    }
}
