// A ticket is read in steps: its XML becomes a tree, of which only the level's own entries stay;
// references find their parameters; and the entries that the system knows become settings, which
// takes them out of the tree. Writing puts the tree and the settings' markup one after the other.
#include "ticket/ticket.h"

#include <atomic>

#include "foundation/attempt.h"
#include "foundation/numbers.h"
#include "foundation/xml_writer.h"
#include "package/package.h"
#include "package/relationship_types.h"
#include "ticket/classify.h"
#include "ticket/reader.h"
#include "ticket/settings/color.h"
#include "ticket/settings/duplex.h"
#include "ticket/settings/media.h"
#include "ticket/settings/sheet.h"

namespace {

constexpr char16_t newName[] = u"@pt";
// A new ticket declares these from the start, and serialize adds those that a ticket doesn't
// declare, so the root element's own namespace is there in either case.
constexpr uint32_t known[] = {xmlNsSchema, xmlNsSchemaInstance, xmlNsFramework, xmlNsKeywords,
                              xmlNsPrivateTicket};

// The increment is atomic, so tickets made on several threads at once still get different numbers;
// the first is 1.
uint32_t nextSequence() noexcept {
    static std::atomic<uint32_t> last{0};
    return ++last;
}

// Records what went wrong; never throws, not even without a log.
template <class... Args>
void note(cmnEventCode code, const char* format, const Args&... args) noexcept {
    try {
        cmnErrorLog::Add(cmnAboutMarkup, code, cmnRecord, "ptTicket::load", format, args...);
    } catch (const std::exception&) {
    }
}

}  // namespace

ptTicket::ptTicket(const char16_t* name, opcPackage* package)
    : opcPartManaged(name, opcKindTicket, package), sequence_(nextSequence()) {}

ptTicket::ptTicket(opcPackage* package) : ptTicket(newName, package) {
    // Being marked as loaded below, a new ticket answers load with true at once, without a stream.
    // The namespaces that reading would have collected are therefore put in here.
    for (const uint32_t id : known)
        namespaces_.push_back(package->namespaces.byId(id));
    set(opcPartLoaded | opcPartUnnamed);
}

ptTicket::ptTicket(const ptTicket& other, bool enter)
    : opcPartManaged(other, enter),
      sequence_(nextSequence()),
      scope_(other.scope_),
      failed_(other.failed_),
      weight_(other.weight_),
      namespaces_(other.namespaces_),
      root_(other.root_) {
    set(opcPartWritten | opcPartDiscarded, false);
    // The index isn't copied, since its pointers lead to the other ticket's nodes. It must stand
    // before resolve, and before the settings are cloned into this ticket, because use looks
    // parameters up in it, too.
    indexEntries();
    resolve(root_);
    for (uint32_t id = 0; id < ptIdCount; ++id)
        if (other.settings_[id])
            settings_[id] = other.settings_[id]->clone(*this);
    for (const auto& entry : other.exceptions_)
        exceptions_.push_back(entry->clone(*this));
}

ptTicket::~ptTicket() = default;

xmlNamespaceTbl& ptTicket::names() const noexcept {
    return package()->namespaces;
}

// The first level asked for becomes this object's own; any other gets a ticket of the same name,
// made on first demand and kept. Asked for page, then job, then page, a part answers with itself,
// a second ticket, and itself. Once a level is set, the argument must be below ptScopeUnknown, the
// size of the array.
ptTicket& ptTicket::usedAt(uint32_t scope) {
    if (scope_ == ptScopeUnknown)
        scope_ = scope;
    if (scope_ == scope)
        return *this;
    ptTicket*& other = atOtherLevels_[scope];
    if (!other) {
        other = new ptTicket(name(), package());
        other->set(opcPartUnnamed);
        other->scope_ = scope;
    }
    return *other;
}

// --- the part ---

cmnString ptTicket::makeName(uint32_t number) const {
    cmnString name;
    name.appendFormat("/PrintTicket_%u.tkt", number);
    return name;
}

const char16_t* ptTicket::relationshipType() const {
    return opcRelPrintTicket;
}

// The package calls this before its parts go; the tickets made from this one refer to them, too.
void ptTicket::relationshipsClear() {
    if (filtered_)
        filtered_->relationshipsClear();
    for (const auto& [sequence, ticket] : merged_)
        ticket->relationshipsClear();
    opcPartManaged::relationshipsClear();
}

uint32_t ptTicket::release(uint32_t n) {
    const uint32_t left = opcPartManaged::release(n);
    // A release of 0 only reads the count; without the test of n it would delete a ticket that
    // nobody refers to yet. Those in the part table are left to the table.
    if (!left && n && !tableOwned())
        delete this;
    return left;
}

bool ptTicket::write(opcPackage& output) {
    if (has(opcPartWritten | opcPartUnwritable))
        return true;
    const cmnRef<cmnStream> stream = output.archive.partCreate(name(), false, has(opcPartCompress));
    if (!stream)
        return false;
    const bool good = serialize(stream.get());
    // A part that was begun is closed in any case, after an abort when its content is incomplete;
    // close stands first in the condition for that reason.
    if (!good)
        stream->abort();
    if (!stream->close() || !good)
        return false;
    for (opcPart* part : related())
        if (part && !part->write(output))
            return false;
    set(opcPartWritten);
    return true;
}

ptTicketLocal::ptTicketLocal(const char16_t* name, cmnStream* source, opcPackage* package)
    : ptTicket(name, package), source_(cmnRef<cmnStream>::share(source)) {}

// The mode is ignored, and the stream is handed out where it stands, not rewound. That suffices
// because load opens it no more than once.
cmnRef<cmnStream> ptTicketLocal::openStream(uint32_t) {
    return source_;
}

// --- reading ---

bool ptTicket::load() {
    // The outcome of the first reading answers all later calls. A cancel returns before the mark
    // is set, so it isn't remembered as a failure, and a later call may still read the ticket.
    if (has(opcPartLoaded))
        return !failed_;
    if (package()->cancelled())
        return false;
    set(opcPartLoaded);
    failed_ = true;  // unless all goes well
    try {
        const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward);
        if (stream)
            failed_ = !parseElements(stream.get());
        else
            note(cmnNotFound, "Could not open print ticket; uri: %ls", name());
    } catch (const std::exception& failure) {
        cmnCaught("ptTicket::load", failure);
    }
    return !failed_;
}

// The order of the steps matters: entries of other levels go before the index takes bare pointers
// to the rest, references need the index to find parameters that may stand after them, and
// settings need resolved references and option names.
bool ptTicket::parseElements(cmnStream* stream) {
    ptTicketReader consumer(root_, namespaces_);
    xmlReader reader(name(), stream, package()->namespaces, xmlSkipComments);
    uint32_t result;
    // A source may come in pieces. If they run out before the document is complete, the result is
    // still xmlParsePieceEnd and is refused below.
    do
        result = reader.parse(consumer);
    while (result == xmlParsePieceEnd && reader.nextPiece());
    weight_ = consumer.weight();
    if (result != xmlParseDone)
        return false;
    scopeFilter();
    indexEntries();
    if (!resolve(root_)) {
        note(cmnInvalid,
             "%ls: Print ticket refers to a missing parameter, or has a malformed option name",
             name());
        return false;
    }
    return buildSettings();
}

void ptTicket::indexEntries() {
    entries_.clear();
    // Of two entries with the same kind and name, the first stays in the index. The pointers are
    // good only as long as the nodes are, so whoever destroys top-level nodes has to index again.
    for (const ptNode::Owner& node : root_.children())
        entries_.try_emplace({node->kind(), node->name()}, node.get());
}

ptNode* ptTicket::findEntry(ptNodeKind kind, const xmlName_t& name) const noexcept {
    const auto found = entries_.find({kind, name});
    return found == entries_.end() ? nullptr : found->second;
}

// Gives options their names that stand in properties, and references their parameters. False at
// the first that fails.
bool ptTicket::resolve(ptNode& node) {
    if (node.kind() == ptKindParameterRef) {
        auto& reference = static_cast<ptParameterRef&>(node);
        if (!reference.target)
            reference.target = ptParameterUse(findParameter(reference.name()));
        return bool{reference.target};
    }
    // An unnamed option without the property stays unnamed and is no error. With it, the value
    // must be a QName: psk:Landscape becomes the option's name, while a plain string fails the
    // ticket.
    if (node.kind() == ptKindOption && node.name().text.empty()) {
        const ptNode* property = node.findChild(ptKindScoredProperty, ptKeyword(u"OptionName"));
        if (const ptValue* value = property ? property->valueChild() : nullptr) {
            if (!value->qname())
                return false;
            node.setName(*value->qname());
            // The name is taken over first, since the value belongs to the property that goes
            // here.
            std::erase_if(node.children(),
                          [&](const ptNode::Owner& child) { return child.get() == property; });
        }
    }
    for (const ptNode::Owner& child : node.children())
        if (!resolve(*child))
            return false;
    return true;
}

// Settings take their entries out of the tree, but no node is destroyed before the last entry has
// been looked at: the index refers to them all, and a setting may be the last to use a parameter
// that stands behind it.
bool ptTicket::buildSettings() {
    bool good = true;
    ptNode::Children taken;
    // Stops at the first malformed entry, but the steps after the loop still run, so that a failed
    // ticket, too, has an index without pointers to destroyed nodes. Null owners go first, because
    // indexEntries looks into each child.
    for (ptNode::Owner& entry : root_.children())
        if (!(good = buildSetting(entry, taken)))
            break;
    std::erase(root_.children(), nullptr);
    // The taken entries hold uses of parameters themselves. Only when they are gone can
    // dropUnusedParameters see which ones no setting uses.
    taken.clear();
    indexEntries();
    relateProfiles();
    dropUnusedParameters();
    return good;
}

bool ptTicket::buildSetting(ptNode::Owner& entry, ptNode::Children& taken) try {
    uint32_t number = 0;
    const uint32_t id = ptClassify(entry->kind(), entry->name(), &number);
    if (id == ptIdNone)
        return true;
    std::unique_ptr<ptElement> setting = ptMakeSetting(id, *this, *entry, number);
    // Exceptions gather in the ticket's order. A slot holds one setting, so the last entry of a
    // kind wins: with PageCopies 2 and then 3, the ticket has 3.
    if (ptIsException(id))
        exceptions_.push_back(std::move(setting));
    else
        settings_[id] = std::move(setting);
    // Parameters stay in the tree, where references find them and from where they are written. The
    // move comes last, so the handlers below can still read the entry's name.
    if (entry->kind() != ptKindParameterInit)
        taken.push_back(std::move(entry));
    return true;
} catch (const ptException& e) {
    // The name is known, but the content can't be expressed as a setting: the entry stays in the
    // tree, like an unknown one, and is written back from there.
    if (e.code == ptNotHandled)
        return true;
    note(cmnInvalid, "%ls: Malformed print ticket entry; nm: %ls, code: %u", name(),
         xmlExcerpt(entry->name().text), e.code);
    return false;
} catch (const std::exception& e) {
    cmnPassOn(e);
    note(cmnInvalid, "%ls: Malformed print ticket entry; nm: %ls, err: %s", name(),
         xmlExcerpt(entry->name().text), e.what());
    return false;
}

// The profiles that the ticket names become its related parts. The parameters keep their text,
// which the device may read, and get the whole part names beside it, which mean the same wherever
// the settings go. Who needs a profile that cannot be had reports it.
void ptTicket::relateProfiles() {
    const ptParameterUse none;
    const auto* source = get<ptPageSourceColorProfile>();
    const auto* usage = get<ptPageDeviceColorSpaceUsage>();
    const auto* destination = get<ptPageDestinationColorProfile>();
    const auto* blend = get<ptPageBlendColorSpace>();
    for (const ptParameterUse* uri :
         {source ? &source->rgbUriGet() : &none, source ? &source->cmykUriGet() : &none,
          usage ? &usage->profileUriGet() : &none,
          destination ? &destination->profileUriGet() : &none,
          blend ? &blend->profileUriGet() : &none}) {
        if (uri->string().empty())
            continue;
        cmnString part;
        try {
            // Relative URIs start from the ticket's own place: in /Tickets/page.tkt,
            // ../Profiles/blend.icc gives /Profiles/blend.icc.
            part = resolvePartUri(uri->string());
        } catch (const cmnException&) {
            continue;  // no part's name: it may still mean something to the device
        }
        if (opcPart* profile = package()->parts.partGet(part.c_str(), opcKindProfile, package()))
            relate(profile);
        (*uri)->setPartName(std::move(part));
    }
}

void ptTicket::spend(size_t length) {
    constexpr size_t limit = size_t{16} << 20;
    // The sum runs over the ticket's whole life. Sixteen texts of 1048576 make 16777216, which is
    // just allowed; anything more throws. While a ticket is read, buildSetting turns that into a
    // failed load.
    spent_ += length;
    if (spent_ > limit)
        throw ptException(ptNoResource);
}

// --- parameters ---

ptParameterInit& ptTicket::addParameter(std::unique_ptr<ptParameterInit> parameter) {
    auto& added = static_cast<ptParameterInit&>(root_.appendChild(std::move(parameter)));
    entries_.try_emplace({ptKindParameterInit, added.name()}, &added);
    return added;
}

ptParameterUse ptTicket::use(const ptParameterUse& other) {
    if (!other)
        return {};
    // The name decides, not the value: when this ticket has its own psk:W of 20, a use of another
    // ticket's psk:W of 10 becomes a use of 20.
    if (ptParameterInit* own = findParameter(other->name()))
        return ptParameterUse(own);
    return ptParameterUse(&addParameter(std::make_unique<ptParameterInit>(*other.get())));
}

void ptTicket::dropUnusedParameters() {
    // Parameters go when they had users and lost them; one that nobody ever used stays and is
    // written back.
    const size_t dropped = std::erase_if(root_.children(), [](const ptNode::Owner& node) {
        return node->kind() == ptKindParameterInit &&
               static_cast<const ptParameterInit&>(*node).abandoned();
    });
    // The index may point to what was just destroyed. Building it again also brings forward a
    // second parameter of the same name that the first had hidden.
    if (dropped)
        indexEntries();
}

// --- getters ---

template <class Setting>
uint32_t ptTicket::copies() const noexcept {
    const Setting* setting = get<Setting>();
    return setting && setting->value() > 0 ? setting->value() : 1;
}

uint32_t ptTicket::documentCopiesGet() const noexcept {
    return copies<ptDocumentCopyCount>();
}

uint32_t ptTicket::jobCopiesGet() const noexcept {
    return copies<ptJobCopyCount>();
}

uint32_t ptTicket::pageCopiesGet() const noexcept {
    return copies<ptPageCopyCount>();
}

bool ptTicket::duplexGet() const noexcept {
    const ptDuplex* duplex = ptDuplex::of(*this);
    return duplex && duplex->code() != ptOneSided;
}

const cmnString* ptTicket::textOf(ptNodeKind kind, const ptWord& name) const noexcept {
    // Looks in the tree, not at the settings. Null stands for a missing entry, an entry without a
    // value, or a value that isn't text, such as an integer.
    const ptNode* node = findEntry(kind, name.in(names()));
    const ptValue* value = node ? node->valueChild() : nullptr;
    return value ? value->string() : nullptr;
}

const cmnString* ptTicket::jobNameGet() const noexcept {
    return textOf(ptKindProperty, ptKeyword(u"JobName"));
}

const cmnString* ptTicket::jobCommentGet() const noexcept {
    return textOf(ptKindParameterInit, ptKeyword(u"JobComment"));
}

const cmnString* ptTicket::documentNameGet() const noexcept {
    return textOf(ptKindProperty, ptKeyword(u"DocumentName"));
}

const cmnString* ptTicket::documentCommentGet() const noexcept {
    return textOf(ptKindProperty, ptPrivate(u"DocumentComment"));
}

bool ptTicket::featureOptionNameGet(const xmlName_t& feature, xmlName_t* option) const noexcept {
    *option = {};
    // A known feature was taken out of the tree when it became a setting, so its slot answers. If
    // the slot is empty, the tree isn't asked, even when the entry stayed there because its option
    // wasn't understood.
    const uint32_t id = ptClassify(ptKindFeature, feature);
    if (id < ptIdCount) {
        if (slot(id))
            *option = slot(id)->optionName(names());
        return slot(id);
    }
    const ptNode* node = findEntry(ptKindFeature, feature);
    const ptNode* selected = node ? node->firstOption() : nullptr;
    if (selected)
        *option = selected->name();
    return selected;
}

// --- setters ---

// Puts a new setting into its slot.
template <class Setting, class... Args>
bool ptTicket::replace(Args&&... args) noexcept try {
    // The new setting is complete before the old one goes, so the arguments may refer to the old
    // one, and a failure to make it leaves the slot as it was. Parameters are dropped last, when
    // the old setting no longer uses them.
    settings_[Setting::slot] = std::make_unique<Setting>(std::forward<Args>(args)...);
    ++revision_;
    dropUnusedParameters();
    return true;
} catch (const std::exception& failure) {
    return cmnReport("ptTicket::replace", failure);
}

template <class Setting>
bool ptTicket::remove() noexcept try {
    settings_[Setting::slot].reset();
    ++revision_;
    dropUnusedParameters();
    return true;
} catch (const std::exception& failure) {
    return cmnReport("ptTicket::remove", failure);
}

template <class Setting>
bool ptTicket::setCopies(uint32_t copies) noexcept {
    // Settings hold signed numbers. 3000000000 becomes 2147483647; a plain cast would make it
    // negative, and copies would read it as 1.
    const int32_t value = cmnSaturate<int32_t>(copies);
    Setting* setting = edit<Setting>();
    if (!setting)
        return replace<Setting>(*this, value);
    setting->setValue(value);
    return true;
}

bool ptTicket::documentCopiesSet(uint32_t copies) noexcept {
    return setCopies<ptDocumentCopyCount>(copies);
}

bool ptTicket::jobCopiesSet(uint32_t copies) noexcept {
    return setCopies<ptJobCopyCount>(copies);
}

bool ptTicket::pageCopiesSet(uint32_t copies) noexcept {
    return setCopies<ptPageCopyCount>(copies);
}

bool ptTicket::pageMediaSizeSet(const ptMediaSize* setting) noexcept {
    return setting ? replace<ptPageMediaSize>(*setting, *this) : remove<ptPageMediaSize>();
}

bool ptTicket::pageMediaSizeSetValue(uint32_t width, uint32_t height) noexcept {
    // By way of page units, as sizes have always been rounded.
    auto micrometres = [](uint32_t thousandths) {
        // 8500 thousandths of an inch are 816 units of 1/96 inch; back again they are 8500 and
        // give 215900 micrometres. The last cast to float rounds before the truncation, which
        // could otherwise lose a whole micrometre to a tiny shortfall.
        const float units = static_cast<float>(thousandths * 96.0 * 0.001);
        const float back = units * (1.0f / 96) * 1000;
        return cmnTruncToInt(static_cast<float>(back * 25.4));
    };
    return replace<ptPageMediaSize>(*this, micrometres(width), micrometres(height));
}

bool ptTicket::pageMediaTypeSet(const ptMediaType* setting) noexcept {
    return setting ? replace<ptPageMediaType>(*setting, *this) : remove<ptPageMediaType>();
}

bool ptTicket::pageMediaTypeSetValue(std::u16string_view type) noexcept {
    return replace<ptPageMediaType>(*this, type);
}

bool ptTicket::pageInputBinSet(const ptInputBin* setting) noexcept {
    return setting ? replace<ptPageInputBin>(*setting, *this) : remove<ptPageInputBin>();
}

bool ptTicket::pageInputBinSetValue(uint32_t bin) noexcept {
    return replace<ptPageInputBin>(*this, cmnSaturate<int32_t>(bin));
}

bool ptTicket::pageForceFrontSet(bool force) noexcept {
    return force ? replace<ptPageForceFront>(uint32_t{ptForceFrontSide})
                 : remove<ptPageForceFront>();
}

bool ptTicket::pageOrientationSet(uint32_t code) noexcept {
    return code <= ptReverseLandscape && replace<ptPageOrientation>(code);
}

// --- writing ---

// Adds the namespaces of all names below the node.
static void collectNamespaces(const ptNode& node, ptVector<const xmlNamespace*>& list,
                              cmnSet& present) {
    auto add = [&](const xmlNamespace* ns) {
        if (ns && !present.test(ns->id())) {
            present.set(ns->id());
            list.push_back(ns);
        }
    };
    add(node.name().ns);
    // A QName in a value is mere text to XML, yet its prefix needs a declaration for the next
    // reader.
    if (node.kind() == ptKindValue)
        if (const xmlNameCopy* value = static_cast<const ptValue&>(node).qname())
            add(value->ns);
    for (const ptNode::Owner& child : node.children())
        collectNamespaces(*child, list, present);
}

bool ptTicket::serialize(cmnStream* stream) const noexcept try {
    xmlNamespaceTbl& names = this->names();
    ptNode settings(ptKindRoot);
    // Settings become nodes of a tree that lasts for this call only; one that gives no node adds
    // nothing.
    auto build = [&](const ptElement& setting) {
        if (ptNode::Owner node = setting.buildNode(names))
            settings.appendChild(std::move(node));
    };
    // Slots go in the order of their ids, so the output doesn't depend on the order in which
    // settings were read or set.
    for (const auto& setting : settings_)
        if (setting)
            build(*setting);
    for (const auto& entry : exceptions_)
        build(*entry);

    // Names in values need their namespaces declared around them, whatever the source declared.
    ptVector<const xmlNamespace*> declared = namespaces_;
    cmnSet present;
    for (const xmlNamespace* ns : declared)
        present.set(ns->id());
    for (const uint32_t id : known)
        if (!present.test(id)) {
            present.set(id);
            declared.push_back(names.byId(id));
        }
    // Both trees are searched before the writer begins, because the declarations stand in the
    // root's start tag, which is written first.
    collectNamespaces(root_, declared, present);
    collectNamespaces(settings, declared, present);

    xmlWriter writer(stream, names, package()->options().formattedXml, true);
    const xmlNamespace* framework = names.byId(xmlNsFramework);
    xmlAttributes version(1);
    version.add(u"version", nullptr, u"1");
    const bool good = writer.declaration() &&
                      writer.beginElement(u"PrintTicket", framework, &version, declared) &&
                      root_.visit(writer) && settings.visit(writer) &&
                      writer.endElement(u"PrintTicket", framework);
    return writer.close() && good;
} catch (const std::exception& failure) {
    return cmnReport("ptTicket::serialize", failure);
}
