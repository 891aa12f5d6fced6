/*
 * Reads the overlay feature of a ticket, opens the packages it names, lays their pages over or
 * under those of a job, and writes the feature back. The constructor only parses; prepare fills
 * cores_, and apply does nothing for a page whose core is null. Copies share the parsed files and
 * point to the same cores, so a clone of a prepared overlay needs no second prepare. Malformed
 * content throws ptMalformed, while a package that can't be used throws ptNotHandled.
 */
#include "xps/marks/overlay.h"

#include "xps/marks/overlay_content.h"
#include "xps/marks/sources.h"

namespace {

// The order must match ptOverlayMode, because a name's position becomes the mode's code.
constexpr ptWord modeNames[] = {ptPrivate(u"None"), ptPrivate(u"Create"), ptPrivate(u"Include"),
                                ptPrivate(u"IncludeOddEven")};
// One bit for each mode: ptOverlayCreate is 1, so the mask is 2, and the name is read, required
// and written in that mode alone.
constexpr uint32_t creates = 1u << ptOverlayCreate;
constexpr ptOptionParameter modeParameters[] = {{.name = ptPrivate(u"Name"),
                                                 .type = ptString,
                                                 .read = creates,
                                                 .required = creates,
                                                 .written = creates}};
const ptOptions modes{.names = modeNames, .parameters = modeParameters};

enum Layer : uint32_t { Over, Under };
constexpr ptWord layerNames[] = {ptPrivate(u"Overlay"), ptPrivate(u"Underlay")};
const ptOptions layers{.names = layerNames, .foreign = ptMalformed};

constexpr ptWord layeringName = ptPrivate(u"Layering"), fileName = ptPrivate(u"File"),
                 directoryName = ptPrivate(u"Directory"),
                 extensionName = ptPrivate(u"FileExtension");
constexpr ptWord packageNames[] = {ptPrivate(u"Overlay"), ptPrivate(u"Overlay2")};

// An option without a name counts as Include; one with a name has to be found among the modes.
ptChoice modeOf(const ptNode& feature) {
    return ptFirstOption(feature).name().text.empty() ? ptChoice(modes, ptOverlayInclude)
                                                      : ptChoice(modes, feature);
}

// A missing property, a property without a value and a value that is no string are all malformed.
// The result refers into the node, so it must not outlive it.
const cmnString& stringOf(const ptNode& option, const ptWord& name) {
    const ptNode* property = option.findChild(ptKindScoredProperty, name);
    const ptValue* value = property ? property->valueChild() : nullptr;
    if (!value || !value->string())
        throw ptException(ptMalformed);
    return *value->string();
}

}  // namespace

// The members' order of declaration matters: readFiles asks for the mode, and the layering depends
// on whether there are packages. Without packages the feature's layering isn't read and stays
// Over.
ptDocumentOverlay::ptDocumentOverlay(const ptNode& feature)
    : ptElement(slot),
      mode_(modeOf(feature)),
      files_(ptShare(readFiles(feature))),
      layering_(files_->packages.empty() ? ptChoice(layers, Over)
                                         : ptChoice(layers, feature, layeringName, Over)) {}

ptDocumentOverlay::ptDocumentOverlay(const ptDocumentOverlay& source, ptTicket& owner)
    : ptElement(slot),
      mode_(source.mode_, owner),
      files_(source.files_),
      layering_(source.layering_, owner),
      cores_(source.cores_) {}

// Refuses control characters, including 0x7F to 0x9F, and the separators of paths and drives, so
// "a/b" fails while "a.b" passes.
static bool isPartOfName(char16_t unit) {
    const bool isControl = unit < 0x20 || (unit >= 0x7F && unit < 0xA0);
    return !isControl && unit != u'/' && unit != u'\\' && unit != u':';
}

ptDocumentOverlay::Files ptDocumentOverlay::readFiles(const ptNode& feature) const {
    Files files;
    if (mode() == ptOverlayCreate) {
        files.directory = stringOf(ptFirstOption(feature), directoryName);
        files.extension = stringOf(ptFirstOption(feature), extensionName);
        const std::u16string_view extension = files.extension.view();
        if (!std::all_of(extension.begin(), extension.end(), isPartOfName))
            throw ptException(ptMalformed);
    }
    // IncludeOddEven needs both packages, Include just the first, and other modes none. Packages
    // beyond the count are ignored, while a missing one is malformed.
    const size_t count = mode() == ptOverlayIncludeOddEven ? 2 : mode() == ptOverlayInclude ? 1 : 0;
    for (const ptWord& name : std::span(packageNames, count)) {
        const ptNode* package = feature.findChild(ptKindFeature, name);
        if (!package)
            throw ptException(ptMalformed);
        const ptNode& option = ptFirstOption(*package);
        // The carried data sits below the same File property as the name, which is required even
        // when there is data.
        files.packages.push_back({stringOf(option, fileName),
                                  ptEmbedded(option.findChild(ptKindScoredProperty, fileName))});
    }
    return files;
}

void ptDocumentOverlay::prepare(xpsMarkSources& sources) {
    for (size_t i = 0; i < files_->packages.size(); ++i) {
        // The index is that of the package, so with IncludeOddEven core 0 serves odd pages and
        // core 1 even ones.
        cores_[i] = sources.overlay(files_->packages[i].file, files_->packages[i].data);
        if (!cores_[i])
            throw ptException(ptNotHandled);
    }
}

void ptDocumentOverlay::apply(xpsPage& page, uint32_t number) const {
    // The condition serves as the index: with IncludeOddEven, page 3 gives 0 and page 4 gives 1.
    // In other modes it is 0, where the core is null unless a package was prepared.
    if (ovlCore* core = cores_[mode() == ptOverlayIncludeOddEven && number % 2 == 0])
        core->place(page, layering_.code == Under);
}

std::unique_ptr<ptElement> ptDocumentOverlay::clone(ptTicket& owner) const {
    return std::make_unique<ptDocumentOverlay>(*this, owner);
}

ptNode::Owner ptDocumentOverlay::buildNode(const xmlNamespaceTbl& names) const {
    const auto property = [&names](const ptWord& name, const cmnString& value) {
        auto made = std::make_unique<ptNode>(ptKindScoredProperty, name.in(names));
        ptAddValue(*made, value);
        return made;
    };
    ptNode::Owner node = mode_.buildFeature(name(), names);
    if (mode() == ptOverlayCreate) {
        ptNode& option = *node->children().front();
        // Prepending in reverse puts Directory first, then FileExtension, both ahead of what the
        // mode's option already holds, such as Name.
        option.prependChild(property(extensionName, files_->extension));
        option.prependChild(property(directoryName, files_->directory));
    }
    for (size_t i = 0; i < files_->packages.size(); ++i) {
        ptNode& option =
            ptAdd(ptAdd(*node, ptKindFeature, packageNames[i].in(names)), ptKindOption);
        option.appendChild(property(fileName, files_->packages[i].file));
        // This looks up the File property by name, so it must follow the line that appends it.
        files_->packages[i].data.build(option, fileName, names);
    }
    if (!files_->packages.empty())
        node->appendChild(layering_.buildFeature(layeringName, names));
    return node;
}
