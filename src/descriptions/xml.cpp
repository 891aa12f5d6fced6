// The file, as far as it is read:
//
//   DeviceCapabilities / PrintCapabilities
//     Header / VendorExtension / XpsFilterConfiguration (or KelPdlConfig)
//       General, Rov, Rut, Rha, Rek                 a section each, with groups of settings
//         Features, Memory, Optimizations, Options, Rendering
//     Features / MediaSize, PrinterResolution, Color
//     VendorExtension / DeviceFonts
//       FontSubstitutions, DeviceFontList, DeviceFontMetrics
//
// `descents` lists the elements that lead further in. The settings inside the groups come from the
// table of all settings, which names each one's place; the few others have a function each. All
// other elements are skipped with their content. Names are compared without their namespace.
#include "descriptions/xml.h"

#include <cmath>
#include <string>
#include <vector>

#include "foundation/base64.h"
#include "foundation/failure.h"
#include "foundation/file_streams.h"
#include "foundation/parse.h"
#include "foundation/xml_reader.h"

namespace {

// --- values ---
// Each conversion takes the attribute, or null, and what the table says behind its place. False
// when the value can't be understood.

bool convert(const xmlAttribute_t* attribute, std::u16string_view rule, uint32_t& out) {
    if (!attribute)
        return false;
    const std::u16string_view text = attribute->value;
    // A rule that begins with "=" lists the allowed words, and the result is the position of the
    // one that equals the text exactly: with "=Off|On|Auto", "On" gives 1. A text that isn't
    // listed is refused.
    if (rule.starts_with(u'=')) {
        uint32_t position = 0;
        for (rule.remove_prefix(1); !rule.empty(); ++position) {
            const std::u16string_view word = rule.substr(0, rule.find(u'|'));
            if (word == text) {
                out = position;
                return true;
            }
            // The last word has no bar behind it, so the cut is limited to what is left; the rule
            // is then empty and the loop ends.
            rule.remove_prefix(std::min(word.size() + 1, rule.size()));
        }
        return false;
    }
    size_t used = 0;
    const uint32_t number = parseU32(text, 0, &used);
    // The number has to fill the whole text, so "12x" is refused. The largest 32-bit value is
    // refused as well.
    if (used == 0 || used != text.size() || number == UINT32_MAX)
        return false;
    const uint64_t factor = rule == u"*1024" ? 1024 : 1;
    // The product is formed in 64 bits and capped: 4194304 with "*1024" would be 2^32 and becomes
    // UINT32_MAX instead of wrapping to 0.
    out = uint32_t(std::min<uint64_t>(number * factor, UINT32_MAX));
    return true;
}

bool convert(const xmlAttribute_t* attribute, std::u16string_view, int32_t& out) {
    if (!attribute)
        return false;
    size_t used = 0;
    out = parseI32(attribute->value, 0, &used);
    // As with the unsigned form, the text must be used up; here -1 is the value that can't be
    // given. `out` is overwritten even when the result is false.
    return used != 0 && used == attribute->value.size() && out != -1;
}

bool convert(const xmlAttribute_t* attribute, std::u16string_view, float& out) {
    if (!attribute)
        return false;
    size_t used = 0;
    out = float(parseDouble(attribute->value, &used));
    // The check comes after the narrowing to float, so it also refuses a number that only a double
    // can hold, such as 1e39.
    return used != 0 && used == attribute->value.size() && std::isfinite(out);
}

bool convert(const xmlAttribute_t* attribute, std::u16string_view rule, bool& out) {
    const bool on = attribute && attribute->value == u"true";
    // Only the exact text "true" switches on. With the rule "+" a setting that is already on stays
    // on, so several places can feed one setting and any of them can turn it on.
    out = on || (out && rule == u"+");
    // A missing attribute means off, or unchanged under "+"; it is an error only under the rule
    // "!".
    return attribute || rule != u"!";
}

// A list like "Png, None": the first letter tells the format. What the list doesn't reach stays.
bool convert(const xmlAttribute_t* attribute, std::u16string_view, cfgImageTargets& out) {
    std::u16string_view list = attribute ? attribute->value : std::u16string_view();
    for (uint8_t& target : out) {
        if (list.empty())
            break;
        constexpr std::u16string_view letters = u"wtpjn";  // in the order of cfgImageFormat
        // The position of the letter is the stored value: "Png, None" sets the first target to 2
        // and the second to 4. An unknown letter fails, but the targets before it are already
        // changed.
        const size_t format = letters.find(cmnLower(list[0]));
        if (format == letters.npos)
            return false;
        target = uint8_t(format);
        list.remove_prefix(std::min(list.find(u','), list.size()));
        // Skips the comma and the blanks behind it, so that the next round begins at a letter.
        // Entries beyond the last target are ignored.
        list.remove_prefix(std::min(list.find_first_not_of(u", "), list.size()));
    }
    return true;
}

// A path longer than the system's longest is refused: cut short it would name something else.
bool convert(const xmlAttribute_t* attribute, std::u16string_view, cmnString& out) {
    // Without the attribute the path keeps its earlier value, and that value is then the one
    // measured.
    if (attribute)
        out = cmnString(attribute->value);
    return out.length() <= 260;
}

// --- the table of settings, by place ---

struct Setting {
    std::u16string_view element;  // "General/Options/BackingDecode"
    std::u16string_view attribute;
    std::u16string_view rule;
    bool (*store)(const xmlAttribute_t*, std::u16string_view rule, cfgSettings&);
};

// Splits a place at compile time into element, attribute and rule: "A/B/C[Size]*1024" becomes
// "A/B/C", "Size" and "*1024". Without brackets the attribute is "Enable" and there is no rule.
constexpr Setting settingAt(std::u16string_view place,
                            bool (*store)(const xmlAttribute_t*, std::u16string_view,
                                          cfgSettings&)) {
    const size_t open = place.find(u'[');
    if (open == place.npos)
        return {place, u"Enable", {}, store};
    const size_t close = place.find(u']');
    return {place.substr(0, open), place.substr(open + 1, close - open - 1),
            place.substr(close + 1), store};
}

// Each line of settings.def becomes one entry with a small function that stores into its own
// member of cfgSettings. The member's type picks the overload of convert; the macro's `type` and
// `value` aren't used here. The order of the lines matters, because counts() looks at what earlier
// entries have stored.
constexpr Setting allSettings[] = {
#define SETTING(type, operation, value, place)                              \
    settingAt(u"" place,                                                    \
              [](const xmlAttribute_t* attribute, std::u16string_view rule, \
                 cfgSettings& settings) { return convert(attribute, rule, settings.operation); }),
#define FLAG(operation, value, place) SETTING(bool, operation, value, place)
#include "config/settings.def"
};

// --- where the reader is ---

enum class In : uint8_t {
    // Where the reader stands while no element is open.
    Document,
    Capabilities,
    Print,
    Header,
    HeaderExtension,
    Configuration,
    General,
    Rov,
    Component,  // Rut, Rha and Rek
    // Any group of settings. Which one it is stands in group_, not in the place.
    Group,
    Features,
    MediaSize,
    Resolution,
    Color,
    ColorRecord,
    Extension,
    DeviceFonts,
    FontSubstitutions,
    FontList,
    FontMetrics,
    FontMetric,
};

// An element is looked up together with the place it stands in, so the same name can lead to
// different places: "Features" is a group of settings below General, but the list of device
// features below PrintCapabilities.
constexpr struct Descent {
    In in;
    std::u16string_view element;
    In to;
} descents[] = {
    {In::Document, u"DeviceCapabilities", In::Capabilities},
    {In::Capabilities, u"PrintCapabilities", In::Print},
    {In::Print, u"Header", In::Header},
    {In::Header, u"VendorExtension", In::HeaderExtension},
    {In::HeaderExtension, u"XpsFilterConfiguration", In::Configuration},
    {In::HeaderExtension, u"KelPdlConfig", In::Configuration},
    {In::Configuration, u"General", In::General},
    {In::Configuration, u"Rov", In::Rov},
    {In::Configuration, u"Rut", In::Component},
    {In::Configuration, u"Rha", In::Component},
    {In::Configuration, u"Rek", In::Component},
    {In::General, u"Features", In::Group},
    {In::General, u"Memory", In::Group},
    {In::General, u"Optimizations", In::Group},
    {In::General, u"Options", In::Group},
    {In::General, u"Rendering", In::Group},
    {In::Rov, u"Options", In::Group},
    {In::Component, u"Options", In::Group},
    {In::Component, u"Optimizations", In::Group},
    {In::Print, u"Features", In::Features},
    {In::Features, u"MediaSize", In::MediaSize},
    {In::Features, u"PrinterResolution", In::Resolution},
    {In::Features, u"Color", In::Color},
    {In::Color, u"ColorRecord", In::ColorRecord},
    {In::Print, u"VendorExtension", In::Extension},
    {In::Extension, u"DeviceFonts", In::DeviceFonts},
    {In::DeviceFonts, u"FontSubstitutions", In::FontSubstitutions},
    {In::DeviceFonts, u"DeviceFontList", In::FontList},
    {In::DeviceFonts, u"DeviceFontMetrics", In::FontMetrics},
    {In::FontMetrics, u"DeviceFontMetric", In::FontMetric},
};

// The components in the order of their numbers; the file's last section names the one in use.
constexpr std::u16string_view components[] = {u"Rut", u"Rov", u"Rha", u"Rek"};
// The position of "Rek" in `components`; the two have to change together.
constexpr uint32_t componentRek = 3;

// --- media sizes and resolutions, which are written into names ---

// Takes a number from the front.
bool takeNumber(std::u16string_view& text, double& number) {
    size_t used = 0;
    // `used` tells how far the number reached, and the text goes on right behind it: "210x297mm"
    // gives 210 and leaves "x297mm".
    number = parseDouble(text, &used);
    text.remove_prefix(used);
    return used != 0;
}

// Tenths of a millimetre in the unit whose name begins the text; 0 for an unknown one.
double unitLength(std::u16string_view text) {
    // Only the first letter is looked at, so "mm" gives 10 and "in" gives 254.
    return text.starts_with(u'm') ? 10 : text.starts_with(u'i') ? 254 : 0;
}

// "psk_ISOA4_210x297mm", "custom"
bool parseMediaSize(std::u16string_view id, cfgMediaSizeRecord& record) {
    const size_t first = id.find(u'_');
    const size_t second = first == id.npos ? id.npos : id.find(u'_', first + 1);
    // Without a second underscore, or with nothing behind it, there is no size to read. Only
    // "custom" is then accepted, and it leaves width and height as the caller had them.
    if (second == id.npos || second + 1 == id.size())
        return id == u"custom";
    // In "psk_ISOA4_210x297mm" the underscores are at 3 and 9, which leaves "210x297mm" and makes
    // a record of 2100 by 2970.
    id.remove_prefix(second + 1);
    double width, height;
    if (!takeNumber(id, width) || id.empty())
        return false;
    // One character between the numbers is dropped, whatever it is. The check for an empty text
    // above makes sure that there is one.
    id.remove_prefix(1);
    if (!takeNumber(id, height))
        return false;
    const double unit = unitLength(id);
    record.width = float(width * unit);
    record.height = float(height * unit);
    // With an unknown unit the record has been filled with zeros by now, so a caller must not use
    // it after false.
    return unit != 0;
}

// "hm-4.2-4.2-4.2-4.2mm": left, top, right, bottom
bool parseMargins(std::u16string_view text, cfgMediaSizeRecord& record) {
    // Drops everything before the first hyphen. Without any hyphen the text becomes empty and the
    // loop below refuses it.
    text.remove_prefix(std::min(text.find(u'-'), text.size()));
    double widths[4];
    for (double& width : widths) {
        if (!text.starts_with(u'-'))
            return false;
        // The hyphen is taken off before the number is parsed, or it would be read as a minus
        // sign. "-4.2" followed by "mm" in the end gives 42.
        text.remove_prefix(1);
        if (!takeNumber(text, width))
            return false;
    }
    const double unit = unitLength(text);
    record.left = float(widths[0] * unit);
    record.top = float(widths[1] * unit);
    record.right = float(widths[2] * unit);
    record.bottom = float(widths[3] * unit);
    return unit != 0;
}

}  // namespace

// Follows the elements with a stack of known places and a counter for skipped content. Each
// element that begins goes into exactly one of the two, and endElement takes it out again.
// Settings are collected in the constructor's own copy, while fonts, font metrics and margins go
// straight into the configuration.
class cfgUPDF2::Reader : public xmlConsumer {
  public:
    Reader(cfgUPDF2& configuration, cfgSettings& settings)
        : configuration_(configuration), settings_(settings) {}

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    uint32_t elementData(std::u16string_view text, void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;

  private:
    In in() const { return open_.empty() ? In::Document : open_.back(); }
    void enter(In place, std::u16string_view element, const xmlAttributes& attributes);
    uint32_t fail(std::u16string_view element, std::u16string_view attribute) const;

    uint32_t setting(std::u16string_view element, const xmlAttributes& attributes);
    bool counts(const Setting& setting) const;
    void fontSubstitution(const xmlAttributes& attributes);
    void deviceFont(const xmlAttributes& attributes);
    void mediaSize(const xmlAttributes& attributes);
    void resolution(const xmlAttributes& attributes);

    cfgUPDF2& configuration_;
    cfgSettings& settings_;
    std::vector<In> open_;
    uint32_t skipping_ = 0;  // open elements from the skipped one on
    // The element below the configuration that was entered last, such as "General"; it is the
    // first part of group_.
    std::u16string section_;
    std::u16string group_;           // "General/Options/"
    uint32_t schemeMemory_ = 0;      // what the best memory scheme so far asks for
    std::u16string resolutionName_;  // of the default one
    // How many RGBColor elements the current ColorRecord has had so far.
    uint32_t colors_ = 0;
    // True only inside the one metrics element whose text is wanted.
    bool readMetrics_ = false;
    std::u16string metrics_;  // Base64 text that is not yet decoded
};

uint32_t cfgUPDF2::Reader::fail(std::u16string_view element, std::u16string_view attribute) const {
    // While parse() runs, its own log is the active one, and the first event there ends up in the
    // exception's text. The event therefore gives the file's name and the line.
    cmnErrorLog::Add(cmnAboutParts, cmnInvalid, cmnRecord, "cfgUPDF2::beginElement",
                     "%ls[%u]: Invalid setting; nm: %ls, attr: %ls", reader_->name(),
                     reader_->line(), element, attribute);
    return xmlFail;
}

uint32_t cfgUPDF2::Reader::beginElement(const xmlName_t& name, xmlDeclarations,
                                        const xmlAttributes& attributes, void*) {
    // Below a skipped element only the depth is counted, so that a known name in there isn't taken
    // for a descent.
    if (skipping_) {
        ++skipping_;
        return xmlContinue;
    }
    for (const Descent& descent : descents)
        if (descent.in == in() && descent.element == name.text) {
            enter(descent.to, name.text, attributes);
            return xmlContinue;
        }
    if (in() == In::Document)
        return fail(name.text, u"");  // something else than a printer's capabilities
    // What arrives here leads no further in. Its attributes are used below, if at all, and the
    // counter is set first so that its children are skipped and its own end brings the counter
    // back to 0.
    skipping_ = 1;
    switch (in()) {
        case In::Group:
            return setting(name.text, attributes);
        case In::FontSubstitutions:
            if (name.text == u"FontSubstitution")
                fontSubstitution(attributes);
            break;
        case In::FontList:
            if (name.text == u"DeviceFont")
                deviceFont(attributes);
            break;
        case In::MediaSize:
            if (name.text == u"MediaSizeRecord")
                mediaSize(attributes);
            break;
        case In::Resolution:
            if (name.text == u"PrinterResolutionRecord")
                resolution(attributes);
            break;
        case In::ColorRecord:
            // Adds 1 for an RGBColor and 0 for any other element.
            colors_ += name.text == u"RGBColor";
            break;
        default:
            break;
    }
    return xmlContinue;
}

void cfgUPDF2::Reader::enter(In place, std::u16string_view element,
                             const xmlAttributes& attributes) {
    // The new place isn't on the stack until the last line, so in() still names the parent here.
    if (in() == In::Configuration) {
        section_ = element;
        for (uint32_t i = 0; i < std::size(components); ++i)
            if (components[i] == element)
                settings_.xpsProcessFlag = i;
    }
    if (place == In::Group)
        group_ = section_ + u"/" + std::u16string(element) + u"/";
    if (place == In::Resolution)
        if (const xmlAttribute_t* const setting = attributes.find(u"DefaultSetting"))
            resolutionName_ = setting->value;
    if (place == In::ColorRecord)
        colors_ = 0;
    if (place == In::FontMetric) {
        const xmlAttribute_t* const system = attributes.find(u"OperatingSystem");
        // The text of the metrics for any other system is passed over by elementData.
        readMetrics_ = system && system->value == u"WINDOWS-NT-4";
        // Characters left over from an earlier metrics element must not be joined with this one's.
        metrics_.clear();
    }
    open_.push_back(place);
}

uint32_t cfgUPDF2::Reader::endElement(const xmlName_t&, void*) {
    // The mirror of beginElement: while something is skipped, the stack must not be touched.
    if (skipping_) {
        --skipping_;
        return xmlContinue;
    }
    // A single record with two or more colours is enough. The flag is only ever set here, so a
    // later record with fewer doesn't take it back.
    if (in() == In::ColorRecord && colors_ >= 2)
        settings_.colorDevice = true;
    if (in() == In::FontMetric)
        readMetrics_ = false;
    if (!open_.empty())
        open_.pop_back();
    return xmlContinue;
}

// Font metrics are Base64 text, which may come in pieces; each piece is decoded as far as its
// groups of four characters are whole.
uint32_t cfgUPDF2::Reader::elementData(std::u16string_view text, void*) {
    if (!readMetrics_ || skipping_)
        return xmlContinue;
    for (const char16_t c : text)
        if (!cmnIsSpace(c))
            metrics_ += c;
    // With 10 characters waiting, 8 are decoded into at most 6 bytes and 2 wait for the next
    // piece.
    const size_t whole = metrics_.size() / 4 * 4;
    std::vector<uint8_t> bytes(whole / 4 * 3);
    const int32_t size =
        whole ? ImxBase64Decode(std::u16string_view(metrics_).substr(0, whole), bytes.data()) : 0;
    metrics_.erase(0, whole);
    // Padding can make the decoded size smaller than the buffer, so the returned size counts and
    // not that of `bytes`.
    if (size > 0 && !configuration_.metrics_.append(bytes.data(), size_t(size)))
        return xmlFail;
    return xmlContinue;
}

uint32_t cfgUPDF2::Reader::setting(std::u16string_view element, const xmlAttributes& attributes) {
    const std::u16string place = group_ + std::u16string(element);
    // Of the memory schemes, the one for the largest machine that isn't larger than this one
    // counts.
    if (place == u"General/Memory/Scheme") {
        // Unlike the settings of the table this has no rule, so it is compared with
        // physicalMemory() without scaling.
        uint32_t memory;
        if (!convert(attributes.find(u"Physical"), {}, memory))
            return fail(element, u"Physical");
        // On a machine with 512, schemes for 256, 1024 and 512 are taken, passed over and taken
        // again over the first. Of equal schemes the later one wins. A scheme that is passed over
        // returns before any of its settings is stored.
        if (memory < schemeMemory_ || memory > configuration_.physicalMemory())
            return xmlContinue;
        schemeMemory_ = memory;
    }
    // The whole table is gone through, because an element can have several attributes with an
    // entry for each. An element without an entry is accepted and changes nothing, while a value
    // that convert refuses ends the reading.
    for (const Setting& setting : allSettings)
        if (setting.element == place && counts(setting) &&
            !setting.store(attributes.find(setting.attribute), setting.rule, settings_))
            return fail(element, setting.attribute);
    return xmlContinue;
}

// Some attributes are read only beside a certain value of one before them.
bool cfgUPDF2::Reader::counts(const Setting& setting) const {
    // This relies on the entry for the type standing before the one for the size in the table. For
    // other types the size isn't looked at, so a missing or wrong one is no error.
    if (setting.element == u"Rut/Options/ResourceMgmt" && setting.attribute == u"Size")
        return settings_.rutResourceMgmtType == 1;
    if (setting.element == u"General/Optimizations/ConvertImages")
        return setting.attribute == u"Enable" || settings_.convertImagesEnabled;
    return true;
}

void cfgUPDF2::Reader::fontSubstitution(const xmlAttributes& attributes) {
    const xmlAttribute_t* const system = attributes.find(u"SystemFontName");
    const xmlAttribute_t* const device = attributes.find(u"DeviceFontName");
    // An entry with only one of the names is left out without an error.
    if (system && device)
        configuration_.fontSubstitutions_.add(system->value, device->value);
}

void cfgUPDF2::Reader::deviceFont(const xmlAttributes& attributes) {
    const xmlAttribute_t* const id = attributes.find(u"DeviceID");
    const xmlAttribute_t* const face = attributes.find(u"FaceName");
    const xmlAttribute_t* const characters = attributes.find(u"OSCharacterSet");
    const xmlAttribute_t* const bold = attributes.find(u"StyleBold");
    const xmlAttribute_t* const italic = attributes.find(u"StyleItalic");
    const xmlAttribute_t* const symbols = attributes.find(u"PCL6SymbolSet");
    // Five attributes are required, and the symbol set too when the component in use is Rek. That
    // number is set when the component's element begins, so the header has to come before the
    // fonts in the file.
    if (!id || !face || !characters || !bold || !italic ||
        (!symbols && settings_.xpsProcessFlag == componentRek))
        return;
    cfgDevFont font;
    // The face name is stored for each font but flagged as one to ignore, and so is the symbol set
    // when the file gives none.
    font.flags = cfgIgnoreFontName;
    if (!symbols)
        font.flags |= cfgIgnoreSymbolSet;
    font.deviceId = cmnString(id->value);
    font.faceName = cmnString(face->value);
    font.characterSet = cmnString(characters->value);
    font.bold = cmnEqualNoCase(bold->value, u"true");
    font.italic = cmnEqualNoCase(italic->value, u"true");
    if (symbols)
        font.symbolSet = uint16_t(std::max(parseI32(symbols->value), 0));
    configuration_.deviceFonts_.add(std::move(font));
}

void cfgUPDF2::Reader::mediaSize(const xmlAttributes& attributes) {
    const xmlAttribute_t* const id = attributes.find(u"ClassifyingID");
    const xmlAttribute_t* const margins = attributes.find(u"HardwareMargins");
    cfgMediaSizeRecord record;
    // Both parsers fill the same record, and it is added only when both succeed. An entry that
    // can't be read is left out, whereas a wrong setting fails the whole file.
    if (id && margins && parseMediaSize(id->value, record) && parseMargins(margins->value, record))
        configuration_.margins_.add(record);
}

// "Resolution_600x600": the numbers begin at the 12th character. One number is for both directions.
void cfgUPDF2::Reader::resolution(const xmlAttributes& attributes) {
    const xmlAttribute_t* const name = attributes.find(u"ID");
    const xmlAttribute_t* const id = attributes.find(u"ClassifyingID");
    // Only the record that the DefaultSetting attribute named is used; without that attribute none
    // is. The length check guarantees at least one character behind the prefix.
    if (resolutionName_.empty() || !name || name->value != resolutionName_ || !id ||
        id->value.size() < 12)
        return;
    std::u16string_view text = id->value.substr(11);
    size_t used = 0;
    const int32_t x = parseI32(text, 10, &used);
    if (x <= 0)
        return;
    // Drops the number and the character behind it: "600x300" leaves "300". For "600" alone the
    // cut is limited to 3 characters, nothing is left, and the vertical resolution becomes 600 as
    // well.
    text.remove_prefix(std::min(used + 1, text.size()));
    const int32_t y = parseI32(text);
    settings_.resolutionX = uint32_t(x);
    settings_.resolutionY = uint32_t(y > 0 ? y : x);
}

// The configuration is read before there is a job's log: the first event goes into the exception.
static void parse(std::u16string_view path, cmnStream* file, xmlConsumer& consumer) {
    struct LocalLog : cmnErrorLog {
        // Members are initialised before this body runs, so `before` holds the log that was active
        // until now.
        LocalLog() { activate(); }
        // Runs on every way out, also when an exception leaves the function, so the earlier log is
        // active again afterwards.
        ~LocalLog() { setActive(before); }
        cmnErrorLog* const before = active();
    } events;
    try {
        xmlNamespaceTbl namespaces;
        xmlReader reader(path, file, namespaces, xmlSkipComments);
        // Any other result falls through to the exception below, just as a caught cmnException
        // does. Exceptions of other types pass through unchanged.
        if (reader.parse(consumer) == xmlParseDone)
            return;
    } catch (const cmnException&) {
        // An event tells about it.
    }
    // The message is put together while `events` still exists; without any event it ends after the
    // path.
    throw cmnException("cfgUPDF2::cfgUPDF2", "Failed parsing config file; nm: %ls%s%s", path,
                       events.empty() ? "" : "; ", events.empty() ? "" : events[0].text.get());
}

cfgUPDF2::cfgUPDF2(std::u16string_view path, const cfgCreationBlock_t& creation)
    : cfgCommon(creation) {
    // Without a path nothing is loaded, and the object stays as cfgCommon has built it.
    if (path.empty())
        return;
    const cmnRef<cmnStream> file = cmnMake<cmnFileStream>(path, cmnRead);
    // The reader works on a copy. When parsing fails, the exception leaves before adopt(), so
    // settings that were read halfway never take effect.
    cfgSettings settings = this->settings();
    Reader consumer(*this, settings);

    parse(path, file.get(), consumer);

    // Reached only after the whole file was read. The remaining steps keep their order: infoLoad
    // gets the settings before they are adopted, and the fonts and paper offsets are loaded once
    // the adopted settings are in place.
    settings.noXmlConfiguration = false;
    infoLoad(settings);
    adopt(settings);
    devFontsLoad();
    paperOfsLoad();
}
