// Options of these features may have any name: printers have their own papers, types and bins. What
// the system needs of them are sizes, and what the device is told.
#include "ticket/settings/media.h"

#include "config/paper_sizes.h"
#include "ticket/ticket.h"

namespace {

// Inside other settings the features have short names of the private namespace.
ptWord featureName(const ptElement& setting, const char16_t* inner) {
    return setting.id == ptIdNone ? ptPrivate(inner) : setting.name();
}

ptNode::Owner buildFeature(const ptWord& feature, const xmlName_t& option,
                           const xmlNamespaceTbl& names) {
    auto node = std::make_unique<ptNode>(ptKindFeature, feature.in(names));
    ptAdd(*node, ptKindOption, option);
    return node;
}

const ptValue* propertyValue(const ptNode& option, const char16_t* name) {
    const ptNode* property = option.findChild(ptKindProperty, ptPrivate(name));
    return property ? property->valueChild() : nullptr;
}

constexpr const char16_t* psNames[] = {u"PSWidth", u"PSHeight", u"PSWidthOffset", u"PSHeightOffset",
                                       u"PSOrientation"};
constexpr const char16_t* sizeNames[] = {u"MediaSizeWidth", u"MediaSizeHeight"};
constexpr char16_t customSize[] = u"CustomMediaSize";

}  // namespace

// --- size ---

ptMediaSize::ptMediaSize(uint32_t id, const ptNode& feature) : ptElement(id) {
    const ptNode& option = ptFirstOption(feature);
    const xmlName_t name = option.name();
    const uint32_t ns = featureName(*this, u"MediaSize").ns;
    // Without a name it is a custom size, in the namespace of the feature.
    option_ = name.text.empty() ? xmlNameCopy({customSize, feature.name().ns}) : xmlNameCopy(name);
    if (ns == xmlNsPrivateTicket && name == ptPrivate(u"UsePageMediaSize")) {
        form_ = Form::Page;
        return;
    }
    if (name == ptKeyword(u"PSCustomMediaSize")) {
        form_ = Form::PsCustom;
        readPsCustom(option, ns);
        return;
    }
    const bool standard = name.nsId() == xmlNsKeywords;
    if (standard)
        for (const cfgPaperSize& paper : ptStandardMediaSizes)
            if (!paper.name.empty() && paper.name == name.text) {
                size_ = {paper.width * 100, paper.height * 100};
                break;
            }
    for (Parameter i : {Width, Height})
        readExtent(option, {sizeNames[i], ns}, i, standard);
}

void ptMediaSize::readPsCustom(const ptNode& option, uint32_t ns) {
    for (size_t i = 0; i < parameters_.size(); ++i) {
        const ptNode* property = option.findChild(ptKindScoredProperty, {psNames[i], ns});
        const bool required = i <= Height;
        if (required && !property)
            throw ptException(ptMalformed);
        if (property && (required || property->firstParameterRef()))
            parameters_[i] = ptParameterUse(&ptParameterOf(*property, ptInteger));
    }
}

void ptMediaSize::readExtent(const ptNode& option, const ptWord& name, Parameter i, bool optional) {
    const ptNode* property = option.findChild(ptKindScoredProperty, name);
    if (property && property->firstParameterRef())
        parameters_[i] = ptParameterUse(&ptParameterOf(*property, ptInteger));
    else if (property || !optional)
        size_[i] = ptIntegerOf(option, name);
}

ptMediaSize::ptMediaSize(uint32_t id, ptTicket& owner, int32_t width, int32_t height)
    : ptElement(id), option_(ptKeyword(customSize).in(owner.names())), size_{width, height} {}

ptMediaSize::ptMediaSize(uint32_t id, const ptMediaSize& source, ptTicket& owner)
    : ptElement(id), form_(source.form_), option_(source.option_), size_(source.size_) {
    for (size_t i = 0; i < parameters_.size(); ++i)
        parameters_[i] = owner.use(source.parameters_[i]);
}

ptNode::Owner ptMediaSize::buildNode(const xmlNamespaceTbl& names) const {
    const ptWord feature = featureName(*this, u"MediaSize");
    ptNode::Owner node = buildFeature(feature, option_, names);
    ptNode& option = *node->children().front();
    auto property = [&](const char16_t* name) -> ptNode& {
        return ptAdd(option, ptKindScoredProperty, ptWord{name, feature.ns}.in(names));
    };
    if (form_ == Form::PsCustom) {
        for (size_t i = 0; i < parameters_.size(); ++i)
            if (parameters_[i])
                ptAddReference(property(psNames[i]), parameters_[i]);
    } else if (form_ == Form::Size) {
        for (Parameter i : {Width, Height})
            if (parameters_[i])
                ptAddReference(property(sizeNames[i]), parameters_[i]);
            else
                ptAddValue(property(sizeNames[i]), size_[i]);
    }
    return node;
}

// --- bin ---

ptInputBin::ptInputBin(uint32_t id, const ptNode& feature) : ptElement(id) {
    const ptNode& option = ptFirstOption(feature);
    option_ = xmlNameCopy(option.name());
    const ptValue* index = propertyValue(option, u"SelectionIndex");
    if (index && index->integer())
        selectionIndex_ = *index->integer();
}

ptInputBin::ptInputBin(uint32_t id, ptTicket& owner, int32_t bin)
    : ptElement(id),
      option_(ptPrivate(u"UsePrinterSetting").in(owner.names())),
      selectionIndex_(bin) {}

ptInputBin::ptInputBin(uint32_t id, const ptInputBin& source, ptTicket&)
    : ptElement(id), option_(source.option_), selectionIndex_(source.selectionIndex_) {}

const ptInputBin* ptInputBin::of(const ptTicket& ticket) noexcept {
    if (const ptInputBin* bin = ticket.get<ptPageInputBin>())
        return bin;
    if (const ptInputBin* bin = ticket.get<ptDocumentInputBin>())
        return bin;
    return ticket.get<ptJobInputBin>();
}

ptNode::Owner ptInputBin::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = buildFeature(featureName(*this, u"InputBin"), option_, names);
    if (selectionIndex_)
        ptAddValue(ptAdd(*node->children().front(), ptKindProperty,
                         ptPrivate(u"SelectionIndex").in(names)),
                   *selectionIndex_);
    return node;
}

bool operator==(const ptInputBin& a, const ptInputBin& b) noexcept {
    return xmlName_t(a.option_) == xmlName_t(b.option_) && a.selectionIndex_ == b.selectionIndex_;
}

// --- type ---

ptMediaType::ptMediaType(uint32_t id, const ptNode& feature) : ptElement(id) {
    const ptNode& option = ptFirstOption(feature);
    option_ = xmlNameCopy(option.name());
    const ptValue* text = propertyValue(option, u"SelectionString");
    if (text && text->string())
        selectionString_ = *text->string();
}

ptMediaType::ptMediaType(uint32_t id, ptTicket& owner, std::u16string_view type)
    : ptElement(id),
      option_(ptKeyword(u"Plain").in(owner.names())),
      selectionString_(cmnString(type)) {}

ptMediaType::ptMediaType(uint32_t id, const ptMediaType& source, ptTicket&)
    : ptElement(id), option_(source.option_), selectionString_(source.selectionString_) {}

ptNode::Owner ptMediaType::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = buildFeature(featureName(*this, u"MediaType"), option_, names);
    if (selectionString_)
        ptAddValue(ptAdd(*node->children().front(), ptKindProperty,
                         ptPrivate(u"SelectionString").in(names)),
                   *selectionString_);
    return node;
}

bool operator==(const ptMediaType& a, const ptMediaType& b) noexcept {
    return xmlName_t(a.option_) == xmlName_t(b.option_) && a.selectionString_ == b.selectionString_;
}

// --- all three ---

ptSheetMedia::ptSheetMedia(const ptNode& feature) {
    if (const ptNode* node = feature.findChild(ptKindFeature, ptPrivate(u"MediaSize")))
        size.emplace(*node);
    if (const ptNode* node = feature.findChild(ptKindFeature, ptPrivate(u"MediaType")))
        type.emplace(*node);
    if (const ptNode* node = feature.findChild(ptKindFeature, ptPrivate(u"InputBin")))
        bin.emplace(*node);
}

ptSheetMedia::ptSheetMedia(const ptSheetMedia& source, ptTicket& owner) {
    if (source.size)
        size.emplace(*source.size, owner);
    if (source.type)
        type.emplace(*source.type, owner);
    if (source.bin)
        bin.emplace(*source.bin, owner);
}

void ptSheetMedia::build(ptNode& feature, const xmlNamespaceTbl& names) const {
    if (type)
        feature.appendChild(type->buildNode(names));
    if (bin)
        feature.appendChild(bin->buildNode(names));
    if (size)
        feature.appendChild(size->buildNode(names));
}
