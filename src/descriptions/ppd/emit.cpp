// The code that sets a PostScript printer up for a ticket. Each feature of a section contributes
// the code of one option, wrapped so that a printer that fails on it goes on with the job; only job
// control, which is no PostScript, stands bare. The paper is selected either by its size, which
// leaves the tray to the printer, or, when the ticket names a tray, by that and a page region.
#include "descriptions/ppd/ppd.h"
#include "foundation/numbers.h"
#include "ticket/settings/binding.h"
#include "ticket/settings/media.h"
#include "ticket/ticket.h"

namespace {

// The brace opened here is closed by kEnd, so whatever begin() writes has to be followed by kEnd.
constexpr std::string_view kBegin = "featurebegin{\n%%BeginFeature: ";
constexpr std::string_view kEnd = "\n%%EndFeature\n}featurecleanup\n";

// From micrometres to 1/96 inch: 215900 is 215.9 mm or 8.5 inches, which gives 816.
constexpr float unitsOf(int32_t micrometres) {
    return float(micrometres) * 0.001f * 0.03937008f * 96;
}

}  // namespace

// Writes the code of one section. feature() picks a method by the feature's keyword, and that
// method either leaves the feature out or passes an option on to block(), which does the writing.
// It keeps references to the description and the output, so both must outlive it.
class cfgPPD::Emitter {
  public:
    Emitter(const cfgPPD& ppd, ptTicket* ticket, bool wrapped, cmnStringA& out);
    void feature(const Feature& feature);

  private:
    void pageSize(const Feature& feature);
    void pageRegion(const Feature& feature);
    void inputSlot(const Feature& feature);
    void booklet(const Feature& feature);
    void customPageSize();
    const Option* paperOption(const Feature& feature) const;
    // The feature's default for null.
    void block(const Feature& feature, const Option* option);
    void begin(std::string_view keyword, std::string_view option);

    const cfgPPD& ppd_;
    ptTicket* const ticket_;
    // Null without a ticket or when the ticket has no page size. It must stay declared before
    // width_ and height_, whose initializers read it.
    const ptMediaSize* const media_;
    const bool wrapped_;
    cmnStringA& out_;
    float width_;  // of the upright paper, in 1/96 inch
    float height_;
};

cfgPPD::Emitter::Emitter(const cfgPPD& ppd, ptTicket* ticket, bool wrapped, cmnStringA& out)
    : ppd_(ppd),
      ticket_(ticket),
      media_(ticket ? ticket->get<ptPageMediaSize>() : nullptr),
      wrapped_(wrapped),
      out_(out),
      width_(media_ ? unitsOf(media_->width()) : float(ppd.page().width)),
      height_(media_ ? unitsOf(media_->height()) : float(ppd.page().height)) {
    // Papers are looked up upright, so a page of 1056 by 816 is handled as 816 by 1056.
    if (width_ > height_)
        std::swap(width_, height_);
}

void cfgPPD::Emitter::feature(const Feature& feature) {
    // The map matters only for the last test before the general case: a feature with another
    // keyword that is mapped to PageMediaSize is handled like *PageSize, but only if the ticket
    // has a page size. Otherwise it gets its selected option like other features.
    const SchemaMap* const map = cfgFind(ppd_.schemaMaps_, feature.keyword);
    if (feature.keyword == "*PageRegion")
        pageRegion(feature);
    else if (feature.keyword == "*Booklet")
        booklet(feature);
    else if (feature.keyword == "*InputSlot")
        inputSlot(feature);
    else if (feature.keyword == "*PageSize" || (media_ && map && map->feature == "PageMediaSize"))
        pageSize(feature);
    else
        block(feature, ppd_.selected(feature, ticket_));
}

// By the ticket's name for the paper, else by its size.
const cfgPPD::Option* cfgPPD::Emitter::paperOption(const Feature& feature) const {
    if (media_) {
        const xmlName_t name = media_->optionName(ticket_->names());
        if (const Option* const named = ppd_.find(feature.options, feature.keyword, name.text))
            return named;
    }
    // The result is null both when no paper has this size and when the feature has no option for
    // the paper found. pageSize() then turns to the custom size, while block() would take the
    // default.
    const std::string_view paper = ppd_.paperFind(width_, height_);
    return paper.empty() ? nullptr : cfgFind(feature.options, paper);
}

void cfgPPD::Emitter::pageSize(const Feature& feature) {
    // This test comes before the one for the tray: without a width there is nothing to look up, so
    // the default goes out even if a tray is named.
    if (width_ < FLT_EPSILON)
        return block(feature, nullptr);
    // With a tray named, pageRegion() and inputSlot() do the selecting.
    if (!cfgChosenBin(ticket_).empty())
        return;
    if (const Option* const option = paperOption(feature))
        block(feature, option);
    else if (ppd_.customPageSize_)
        customPageSize();
}

void cfgPPD::Emitter::pageRegion(const Feature& feature) {
    const std::u16string_view bin = cfgChosenBin(ticket_);
    if (bin.empty())
        return;
    // A rule for the tray itself beats the one for "All": if the tray's rule is false, no region
    // is written even where "All" is true. Without either rule nothing is written.
    const bool* required = ppd_.find(ppd_.requiresPageRegion_, "*InputSlot", bin);
    if (!required)
        required = cfgFind(ppd_.requiresPageRegion_, "All");
    if (required && *required)
        block(feature, paperOption(feature));
}

void cfgPPD::Emitter::inputSlot(const Feature& feature) {
    // The tray named by the ticket comes first, then the one from the form-to-tray table, then the
    // ticket's input bin. A tray that the feature has no option for ends up as null, for which
    // block() writes the default.
    std::u16string_view tray = cfgChosenBin(ticket_);
    if (tray.empty())
        tray = ppd_.formToTrayFind(ticket_);
    if (const ptInputBin* bin = ticket_ ? ptInputBin::of(*ticket_) : nullptr; bin && tray.empty())
        tray = bin->optionName(ticket_->names()).text;
    block(feature, ppd_.find(feature.options, feature.keyword, tray));
}

void cfgPPD::Emitter::booklet(const Feature& feature) {
    const ptBinding* const binding = ticket_ ? ptBinding::of(*ticket_) : nullptr;
    // Unless the ticket asks for a booklet and the file has a "True" option, nothing is written,
    // not even the default.
    const Option* const on = cfgFind(feature.options, "True");
    if (binding && binding->code() == ptBindBooklet && on)
        block(feature, on);
}

// The file's code takes its parameters from the stack: lengths in points, and the orientation.
void cfgPPD::Emitter::customPageSize() {
    using Size = ptMediaSize;
    constexpr float points = 72.0f / 96;
    // Indexed by parameter.which, a position in the list of names in customParameterAdd(), so that
    // list and the enumeration must keep the same order. A width of 816 becomes 612 points; values
    // not set below stay 0.
    float values[Size::ParameterCount + 1] = {width_ * points, height_ * points};
    if (media_) {
        // The offsets count only as a pair; if one is missing, both stay 0.
        if (media_->parameter(Size::WidthOffset) && media_->parameter(Size::HeightOffset))
            for (const Size::Parameter offset : {Size::WidthOffset, Size::HeightOffset})
                values[offset] = unitsOf(media_->parameter(offset).integer()) * points;
        values[Size::Orientation] = float(media_->parameter(Size::Orientation).integer());
    }
    begin("*CustomPageSize", "Custom");
    for (const CustomParameter& parameter : ppd_.customParameters_) {
        // Rounded and clamped in 64 bits, so that unsigned limits compare correctly: 612.4 becomes
        // 612, and a maximum of 600 makes it 600. The maximum is applied last and wins over a
        // larger minimum.
        const int64_t value = cmnRoundToInt(values[parameter.which]);
        out_.appendInt(cmnSaturate<int32_t>(
            std::min<int64_t>(std::max<int64_t>(value, parameter.minimum), parameter.maximum)));
        out_.appendChar(' ');
    }
    out_.append(*ppd_.customPageSize_);
    out_.append(kEnd);
}

void cfgPPD::Emitter::block(const Feature& feature, const Option* option) {
    const std::string_view named = feature.defaultName;
    // Without a default name the option added last stands in. A default name that matches no
    // option leaves null, and the wrapper then carries that name with no code inside.
    if (!option)
        option = named.empty() ? feature.newest : cfgFind(feature.options, named);
    if (wrapped_)
        begin(feature.keyword, option          ? option->name
                               : named.empty() ? "[No Default Option]"
                                               : named);
    if (option && option->code)
        out_.append(*option->code);
    if (wrapped_)
        out_.append(kEnd);
}

void cfgPPD::Emitter::begin(std::string_view keyword, std::string_view option) {
    out_.append(kBegin);
    // For *PageSize and Letter the comment reads "%%BeginFeature: *PageSize Letter".
    out_.appendFormat("%s %s\n", keyword, option);
}

bool cfgPPD::sectionCommands(uint32_t section, cmnStringA& commands, ptTicket* ticket) {
    // The job's section for each of the file's; code that leaves the server loop is never sent.
    constexpr std::optional<uint32_t> jobSection[] = {std::nullopt, 0, 2, 3, 1, 3};
    cfgVector<const Feature*> chosen;
    for (const Feature* const feature : featureOrder_)
        if (jobSection[feature->section] == section)
            chosen.push_back(feature);
    // Stable, so that features with equal order values stay in the order in which the file opened
    // them.
    std::stable_sort(chosen.begin(), chosen.end(),
                     [](const Feature* a, const Feature* b) { return a->order < b->order; });

    commands.clear();
    // Job control is section 1 of the job, the only one that is written without the wrapper.
    Emitter emitter(*this, ticket, section != jobSection[JCLSetup], commands);
    for (const Feature* const feature : chosen)
        emitter.feature(*feature);
    return true;
}

bool cfgPPD::jclString(uint32_t kind, cmnStringA& text) {
    const Text texts[] = {jclBegin_, jclToPSInterpreter_, jclEnd_};
    text.clear();
    // A kind beyond the three gives an empty text and true; false means that the kind is known but
    // the file has no text for it.
    if (kind >= std::size(texts))
        return true;
    if (texts[kind])
        text.append(*texts[kind]);
    return texts[kind] != nullptr;
}
