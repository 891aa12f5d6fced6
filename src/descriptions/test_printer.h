// A printer with given values, for tests.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "config/config.h"
#include "platform/printer.h"

class TestPrinter : public platformPrinter {
  public:
    // std::less<> lets find() look up a string view without building a string first.
    std::map<std::u16string, std::vector<uint8_t>, std::less<>> data;
    std::map<std::u16string, std::vector<uint8_t>, std::less<>> userData;  // by KEY/NAME
    // A test that empties files.data makes driverFiles answer false, though `out` is filled all
    // the same.
    platformDriverFiles files{{}, u"C:\\driver\\printer.dat"};

    cfgCreationBlock_t creation() {
        cfgCreationBlock_t block;
        block.printerName = u"Test printer";
        // The block points back to this object, which therefore has to outlive whatever uses the
        // block.
        block.printer = this;
        return block;
    }

    bool dataValue(std::u16string_view name, std::vector<uint8_t>& value) override {
        return find(data, name, value);
    }
    bool userValue(std::u16string_view key, std::u16string_view name,
                   std::vector<uint8_t>& value) override {
        // Key "Fonts" and name "List" read the entry "Fonts/List".
        return find(userData, std::u16string(key) + u"/" + std::u16string(name), value);
    }
    bool driverFiles(platformDriverFiles& out) override {
        out = files;
        return !files.data.empty();
    }
    std::u16string bitmapFolder() override { return {}; }
    void logged(uint32_t, uint32_t, std::u16string_view) override {}

    // Low byte first, as cfgReadFontSubstitutions reads it. No NUL is added, so a text that needs
    // one must contain it.
    static std::vector<uint8_t> bytes(std::u16string_view text) {
        std::vector<uint8_t> out;
        for (const char16_t c : text) {
            out.push_back(uint8_t(c));
            out.push_back(uint8_t(c >> 8));
        }
        return out;
    }

  private:
    template <class Map>
    static bool find(const Map& map, std::u16string_view name, std::vector<uint8_t>& value) {
        const auto found = map.find(name);
        // A missing name leaves `value` as it was.
        if (found == map.end())
            return false;
        value = found->second;
        return true;
    }
};
