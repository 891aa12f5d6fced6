/*
 * Resolves references to part names and keeps the relations, reference counts and names of parts
 * up to date until they are written. A reference that isn't plainly absolute passes through
 * normalized() and then followed(); encoded dots have to be decoded before folders are resolved. A
 * part added by relate() is held by one reference, which the destructor or relationshipsClear()
 * gives back. Managed parts also live in the package's part table, and a discarded one stays until
 * its last reference is released. They read their content under key() but are written under name_,
 * so renaming doesn't lose the source.
 */
#include "package/part.h"

#include <algorithm>
#include <exception>
#include <string>

#include "foundation/attempt.h"
#include "package/package.h"
#include "package/relationship_types.h"
#include "package/xml_part.h"

// --- part names ---

namespace {

constexpr char resolveLocation[] = "opcPart::resolvePartUri";

// Gives -1 for anything but a hexadecimal digit; 'B' and 'b' both give 11.
int hexDigit(char16_t c) {
    if (c >= u'0' && c <= u'9')
        return c - u'0';
    const char16_t lower = cmnLower(c);
    return lower >= u'a' && lower <= u'f' ? lower - u'a' + 10 : -1;
}

// The byte that "%XY" at `at` stands for, or -1.
template <class Char>
int percentByte(std::basic_string_view<Char> text, size_t at) {
    // A percent sign with fewer than two characters behind it is no encoding, so "a%4" has a lone
    // percent sign.
    if (text[at] != u'%' || text.size() - at < 3)
        return -1;
    const int high = hexDigit(text[at + 1]), low = hexDigit(text[at + 2]);
    // "%2F" gives 2 * 16 + 15 = 47, the slash.
    return high < 0 || low < 0 ? -1 : high * 16 + low;
}

// Bytes that follow a lead byte of UTF-8.
int continuations(int lead) {
    // The leading bits tell the length: 0xC3 >> 5 is 6 and announces one more byte, 0xE2 >> 4 is
    // 14 and announces two, 0xF0 >> 3 is 30 and announces three. Other values announce none.
    return lead >> 5 == 6 ? 1 : lead >> 4 == 14 ? 2 : lead >> 3 == 30 ? 3 : 0;
}

// Everything from 0x7F up is refused as well, so characters beyond ASCII must arrive percent
// encoded.
bool isForbidden(char16_t c) {
    return c <= 0x20 || c >= 0x7F ||
           std::u16string_view(u"\"#<>?^`{|}").find(c) != std::u16string_view::npos;
}

// Characters that stay as they are and need no look at their neighbours.
bool isPlain(char16_t c) {
    // Dots, slashes and percent signs are left out on purpose: their meaning depends on what
    // stands next to them.
    return (cmnLower(c) >= u'a' && cmnLower(c) <= u'z') || (c >= u'0' && c <= u'9') || c == u'_' ||
           c == u'-';
}

// Checks the reference and brings it to the form of part names: slashes, and brackets as well as
// lone percent signs encoded.
std::u16string normalized(std::u16string_view uri) {
    std::u16string text;
    text.reserve(uri.size() + 8);
    int expected = 0;  // continuation bytes still to come
    for (size_t i = 0; i < uri.size(); ++i) {
        const char16_t c = uri[i];
        const int byte = percentByte(uri, i);
        if (byte >= 0) {
            // A continuation byte has the top bits 10, so its value shifted by 6 is 2. "%C3%41"
            // fails here, as 0x41 >> 6 is 1.
            if (expected && byte >> 6 != 2)
                throw cmnException(resolveLocation, "Invalid multibyte char; char: 0x%04X", byte);
            // Encoded, these would make two names of one part, or hide a folder.
            if (!expected && (byte == '/' || byte == '\\' || (byte >= 'A' && byte <= 'Z')))
                throw cmnException(resolveLocation,
                                   "Invalid character percent encoded; char: 0x%04X", byte);
            // For "%E2%82%AC" the count goes 2, 1, 0, after which a new character may begin.
            expected = expected ? expected - 1 : continuations(byte);
            // Encoded or not, dots lead to another folder.
            text += byte == '.' ? std::u16string_view(u".") : uri.substr(i, 3);
            i += 2;
            continue;
        }
        // An unencoded character can't finish a multibyte sequence that was begun with percent
        // signs.
        if (expected)
            throw cmnException(resolveLocation,
                               "Expecting multi-byte percent encoded character; got: 0x%04X", c);
        if (c == u'\\' || c == u'/')
            text += u'/';
        else if (c == u'%')
            text += u"%25";
        else if (c == u'[')
            text += u"%5B";
        else if (c == u']')
            text += u"%5D";
        else if (isForbidden(c))
            throw cmnException(resolveLocation, "Invalid segment character; char: 0x%02X", c);
        else
            text += c;
    }
    return text;
}

// Up to and including the last slash; "/" without one.
std::u16string_view folderOf(std::u16string_view name) {
    const size_t slash = name.rfind(u'/');
    return slash == name.npos ? u"/" : name.substr(0, slash + 1);
}

// Where a path leads from a part.
std::u16string followed(std::u16string_view base, std::u16string_view path) {
    // A leading slash makes the base irrelevant. Otherwise the path starts in the folder of the
    // base: "../a.png" from "/Pages/1.fpage" starts at "/Pages/", goes up to "/" and ends as
    // "/a.png".
    std::u16string result(path.starts_with(u'/') ? u"/" : folderOf(base));
    for (size_t at = 0; at < path.size();) {
        const size_t slash = path.find(u'/', at);
        const size_t end = slash == path.npos ? path.size() : slash;
        std::u16string_view segment = path.substr(at, end - at);
        at = end + 1;
        if (segment == u"..") {
            // The result always ends with a slash when a folder is left. The search starts before
            // that slash and so finds the one of the parent: "/a/b/" becomes "/a/". At the root
            // there is nothing to leave, and ".." has no effect.
            if (result.size() > 1)
                result.resize(result.rfind(u'/', result.size() - 2) + 1);
        } else if (slash == path.npos) {
            // The last segment keeps its trailing dots, unlike folders; only a lone dot is
            // dropped.
            if (segment != u".")
                result += segment;
        } else {
            // Folders lose their trailing dots, and vanish when nothing else is left.
            segment = segment.substr(0, segment.find_last_not_of(u'.') + 1);
            if (!segment.empty())
                result.append(segment).append(1, u'/');
        }
    }
    return result;
}

// An absolute name in which there is nothing to resolve, as most are.
bool isResolved(std::u16string_view uri) {
    // Reads the first character unconditionally, so the caller must have ruled out an empty
    // reference.
    if (uri[0] != u'/')
        return false;
    bool afterPlain = false;
    for (size_t i = 1; i < uri.size(); ++i) {
        const char16_t c = uri[i];
        const bool plain = isPlain(c);
        // A slash or dot passes only between two plain characters. "/Pages/1.fpage" is accepted,
        // while "/a//b", "/a./b" and "/a/" go the long way, where they are resolved.
        if (!plain &&
            !(afterPlain && (c == u'/' || c == u'.') && i + 1 < uri.size() && isPlain(uri[i + 1])))
            return false;
        afterPlain = plain;
    }
    return true;
}

}  // namespace

std::u16string opcFolded(std::u16string_view name) {
    std::u16string folded(name);
    for (char16_t& c : folded)
        c = cmnLower(c);
    return folded;
}

// Gives the form in which names that lead to the same part are equal: decoded, resolved from the
// root and folded. "Pages%2F1.FPAGE." becomes "/pages/1.fpage".
std::u16string opcMeaningOf(std::string_view name) {
    std::u16string path;  // a unit for each byte
    for (size_t i = 0; i < name.size(); ++i) {
        const int byte = percentByte(name, i);
        const char16_t c = static_cast<uint8_t>(byte < 0 ? name[i] : byte);
        // Backslashes are turned after decoding, so that "%5C" separates folders just as a written
        // one does.
        path += c == u'\\' ? u'/' : c;
        i += byte < 0 ? 0 : 2;
    }
    std::u16string meaning = followed(u"/", path);
    // followed() leaves the trailing dots of the last segment, which must not make a difference
    // here.
    meaning.resize(meaning.find_last_not_of(u'.') + 1);
    return opcFolded(meaning);
}

cmnString opcPart::resolvePartUri(std::u16string_view base, std::u16string_view uri) {
    if (uri.empty())
        throw cmnException(resolveLocation, "Part URI cannot be empty");
    // Saves the common case two passes over the text; for such names the long way would give the
    // same result.
    if (isResolved(uri))
        return cmnString(uri);
    return cmnString(followed(base, normalized(uri)));
}

cmnString opcPart::resolvePartUri(std::u16string_view uri) const {
    return resolvePartUri(name_, uri);
}

// "/a/b.fpage" gives "/a/_rels/b.fpage.rels", and the package itself, "/", gives "/_rels/.rels".
cmnString opcPart::relationshipsUri() const {
    const std::u16string_view name = name_;
    const size_t split = name.rfind(u'/') + 1;  // 0 without a slash
    cmnString uri(name.substr(0, split));
    uri.append(u"_rels/");
    uri.append(name.substr(split));
    uri.append(u".rels");
    return uri;
}

// The reverse of relationshipsUri(), and empty for a name that isn't one of a relationships part.
// "/_rels/.rels" leads back to "/".
cmnString opcPart::relationshipsSource(std::u16string_view uri) {
    constexpr std::u16string_view folder = u"/_rels/", ending = u".rels";
    const size_t split = uri.rfind(u'/') + 1;
    // The length checks come first because the substr() positions behind them are unsigned
    // differences and would wrap around for short names.
    if (split < folder.size() || uri.size() - split < ending.size() ||
        !cmnEqualNoCase(uri.substr(split - folder.size(), folder.size()), folder) ||
        !cmnEqualNoCase(uri.substr(uri.size() - ending.size()), ending))
        return {};
    cmnString source(uri.substr(0, split - folder.size() + 1));
    source.append(uri.substr(split, uri.size() - split - ending.size()));
    return source;
}

// --- the part ---

opcPart::opcPart(const char16_t* name, uint32_t kind, opcPackage* package)
    : name_(name ? name : u"@no-name"), kind_(kind), package_(package) {}

// The copy shares the related parts and takes a reference of its own on each, since its destructor
// will release them. The name isn't copied; the placeholder stands until setName() is called.
opcPart::opcPart(const opcPart& other)
    : flags(other.flags),
      name_(u"@nul"),
      related_(other.related_),
      kind_(other.kind_),
      package_(other.package_) {
    for (opcPart* part : related_)
        if (part)
            part->addRef();
}

// Null entries are allowed: the root keeps fixed places for its parts, whether it has them or not.
static void releaseAll(const opcPart::Related& parts) {
    for (opcPart* part : parts)
        if (part)
            part->release();
}

opcPart::~opcPart() {
    releaseAll(related_);
}

opcPart* opcPart::clone() const {
    throw cmnException("opcPart::clone", "Part cannot be cloned; uri: %ls, type: %d", name(),
                       kind_);
}

bool opcPart::complete() {
    set(opcPartLoaded);
    return true;
}

cmnString opcPart::makeName(uint32_t number) const {
    cmnString name;
    name.appendFormat("/Part_%u.dat", number);
    return name;
}

void opcPart::setName(std::u16string_view name) {
    name_ = cmnString(name);
}

// Returns what is left. The count is unsigned, so n must not exceed the references held.
uint32_t opcPart::release(uint32_t n) {
    return references_ -= n;
}

uint64_t opcPart::storedSize() const {
    uint64_t stored = 0, plain = 0;
    return package() && package()->archive.partSize(name(), stored, plain) ? stored : 0;
}

// The part must not be null. Relating it twice keeps one entry and one reference, so that a single
// release balances it.
bool opcPart::relate(opcPart* part) {
    // Each of the many resources of a page is mostly new, and then without references.
    if (part->references() && std::find(related_.begin(), related_.end(), part) != related_.end())
        return true;
    // Added before the reference is counted: if push_back() throws, the count is still right.
    related_.push_back(part);
    part->addRef();
    return true;
}

bool opcPart::copyRelations(const opcPart& other, uint32_t excludedKind) {
    bool all = true;
    for (opcPart* part : other.related_)
        if (part && part->kind() != excludedKind)
            all = relate(part) && all;
    // relate() stands before "&& all" in the loop, so the remaining parts are still related after
    // one has failed.
    return all;
}

void opcPart::relationshipsClear() {
    // A release may end in here again.
    Related released;
    // Emptied before anything is released, so that a nested call finds no entries and releases
    // nothing twice.
    released.swap(related_);
    releaseAll(released);
}

bool opcPart::write(opcPackage& output) {
    if (has(opcPartWritten | opcPartUnwritable))
        return true;
    if (!output.archive.partCopy(package_->archive, name_, name_, has(opcPartCompress)))
        return false;
    set(opcPartWritten);
    return true;
}

bool opcPart::relationshipsWrite(opcPackage& output) {
    auto isWritable = [](const opcPart* part) { return part && !part->has(opcPartUnwritable); };
    if (output.options().noEmptyRelationships &&
        std::none_of(related_.begin(), related_.end(), isWritable))
        return true;
    // Checked ahead of opcWriteXmlPart(), so a missing type is reported before the writing of the
    // relationships part begins.
    for (const opcPart* part : related_)
        if (isWritable(part) && !part->relationshipType())
            return cmnFail(cmnAboutParts, cmnFailed, "opcPart::relationshipsWrite",
                           "Part has no relationship type; uri: %ls", part->name());
    auto relationships = [&](xmlWriter& writer, const xmlNamespace* ns) {
        bool good = true;
        for (size_t i = 0; good && i < related_.size(); ++i) {
            if (!isWritable(related_[i]))
                continue;
            cmnString id(u"R");
            // The Id comes from the position in related_, so skipped entries leave gaps: with the
            // first one null, the numbering begins at R1. Positions are unique, and so are the
            // Ids.
            id.appendUnsigned(static_cast<uint32_t>(i));
            xmlAttributes attributes(3);
            attributes.add(u"Target", nullptr, related_[i]->name_);
            attributes.add(u"Id", nullptr, id);
            attributes.add(u"Type", nullptr, related_[i]->relationshipType());
            good = writer.beginElement(u"Relationship", ns, &attributes) &&
                   writer.endElement(u"Relationship", ns);
        }
        return good;
    };
    return opcWriteXmlPart(output, relationshipsUri(), xmlNsRelationships, u"Relationships",
                           relationships);
}

// --- managed parts ---

opcPartManaged::opcPartManaged(const char16_t* name, uint32_t kind, opcPackage* package)
    : opcPart(name, kind, package) {
    set(opcPartUnnamed, !name);
    package->parts.add(this);
}

// The copy reads the content of the original through source_. renamed_ is set from the start so
// that setName() won't replace that source with the placeholder name. Being unnamed, the copy
// can't be found through matches().
opcPartManaged::opcPartManaged(const opcPartManaged& other, bool enter)
    : opcPart(other), cmnHashNode(), size_(other.size_), source_(other.key()), renamed_(true) {
    set(opcPartUnnamed);
    if (enter)
        package()->parts.add(this);
}

// A copy made without entering the table has no table_ to leave.
opcPartManaged::~opcPartManaged() {
    if (table_)
        table_->remove(this);
}

bool opcPartManaged::matches(std::u16string_view wanted) const {
    return !has(opcPartUnnamed) && cmnEqualNoCase(wanted, key());
}

cmnString opcPartManaged::makeName(uint32_t) const {
    return name_;
}

const char16_t* opcPartManaged::relationshipType() const {
    return opcRelRequiredResource;
}

void opcPartManaged::setName(std::u16string_view name) {
    // Only the first renaming saves the source: after "/a.png" became "/b.png" and then "/c.png",
    // source_ is still "/a.png".
    if (!renamed_) {
        source_ = name_;
        renamed_ = true;
    }
    opcPart::setName(name);
}

bool opcPartManaged::querySize(uint64_t& size) {
    // A known size isn't asked for again. A failure isn't remembered, so the next call tries once
    // more, and the caller's size stays untouched.
    if (!has(opcPartSizeKnown)) {
        uint64_t compressed;
        if (!cmnAttempt("opcPartManaged::querySize",
                        [&] { return package()->archive.partSize(key(), compressed, size_); }))
            return false;
        set(opcPartSizeKnown);
    }
    size = size_;
    return true;
}

uint64_t opcPartManaged::getSize() {
    uint64_t size = 0;
    if (!querySize(size))
        cmnErrorLog::Add(cmnAboutParts, cmnNotFound, cmnRecordAndThrow, "opcPartManaged::getSize",
                         "Failed to get package part size; uri: %ls", name());
    return size;
}

// Exceptions end here and become an empty reference, which callers have to test for, as readHead()
// does.
cmnRef<cmnStream> opcPartManaged::openStream(uint32_t mode) try {
    return package()->archive.partOpen(key(), mode);
} catch (const std::exception& failure) {
    cmnCaught("opcPart::openStream", failure);
    return {};
}

bool opcPartManaged::readHead(uint32_t count, void* buffer) {
    uint64_t size;
    if (!querySize(size))
        return false;
    const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward);
    // A part shorter than count is no failure: with count 8 and a size of 3, three bytes are read
    // and the rest of the buffer is left as it was.
    return stream && stream->readAll(buffer, std::min<uint64_t>(count, size));
}

// With references left, this only sets the mark, and release() calls again when the last one goes.
// On that second call the mark is cleared before discardNow(), so a release in there doesn't start
// another discard.
void opcPartManaged::discard() {
    set(opcPartDiscarded, references() != 0);
    if (!references())
        discardNow();
}

uint32_t opcPartManaged::release(uint32_t n) {
    const uint32_t left = opcPart::release(n);
    if (!left && has(opcPartDiscarded))
        discard();
    // The count was taken into a local because the part may no longer exist after discard().
    return left;
}

bool opcPartManaged::write(opcPackage& output) {
    if (has(opcPartWritten | opcPartUnwritable))
        return true;
    // The source archive knows the part under key(), the output under its present name; for a
    // renamed part the two differ.
    if (!output.archive.partCopy(package()->archive, key(), name_, has(opcPartCompress)))
        return false;
    set(opcPartWritten);
    return true;
}
