#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "descriptions/described.h"

class cfgSources;

// The configuration of a printer that a Generic Printer Description tells about. The file's text
// goes through the Preprocessor (lines), the Reader (entries) and the Parser into a tree below the
// Root, which doesn't change afterwards. An Evaluation is what the tree says for one ticket and
// page; every answer that depends on them is read from one.
class cfgGPD : public cfgDescribed {
  public:
    // Throws cmnException when the file, one that it includes or its resource library is malformed.
    explicit cfgGPD(std::u16string_view path, const cfgCreationBlock_t& creation = {});
    ~cfgGPD() override;

    uint32_t colorMode(ptTicket* ticket, uint8_t* chosen) override;
    void resolution(cfgResolution* out, ptTicket* ticket) override;
    // By gpdSection. Commands with a malformed parameter are left out.
    bool sectionCommands(uint32_t section, cmnStringA& commands, ptTicket* ticket) override;
    const char* printSchemaPrivateNamespaceUri() const override;

    // The whole text as a number, white space at its ends aside. One that is too large gives the
    // largest of its sign, but hexadecimal numbers may use all 32 bits.
    static std::optional<int32_t> parseNumber(std::string_view text);

    class Preprocessor;
    class Reader;
    class Parser;
    struct Value;
    class Command;
    struct Attribute;
    class Node;
    struct Option;
    struct Switch;
    struct Feature;
    struct Root;
    struct Context;
    class Evaluation;

  protected:
    cmnRect describedArea(const cfgSheet& sheet, ptTicket* ticket) const override;

  private:
    void load(std::u16string_view path, cfgSources& sources);
    void settingsApply(const Evaluation& evaluation);
    void deviceFontsLoad(const Evaluation& evaluation, const cfgSources& sources);
    // For the page last named.
    Context contextOf(ptTicket* ticket) const;

    std::unique_ptr<Root> root_;
};
