// Obfuscated fonts are named by a GUID, whose sixteen bytes are the key: the
// first 32 bytes of the font file are XORed with them, last byte first, twice.
#include "resource_parts/font.h"

#include <array>

#include "config/config.h"
#include "config/device_font.h"
#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "opentype/font_file.h"
#include "package/package.h"
#include "platform/uuid.h"

namespace {

constexpr uint32_t obfuscatedSize = 32;
using Key = std::array<uint8_t, 16>;

// Takes digits of either case and gives -1 for anything else, which ends the scan in keyOf().
int hexDigit(char16_t c) {
    if (c >= u'0' && c <= u'9')
        return c - u'0';
    const char16_t lower = cmnLower(c);
    return lower >= u'a' && lower <= u'f' ? lower - u'a' + 10 : -1;
}

// The key in a part's name; what the name lacks of 32 digits is 0. False when
// there are not even 16 digits, or when something other than an extension
// follows them.
bool keyOf(std::u16string_view name, Key& key) {
    key = {};
    // Without a slash rfind() gives npos, and adding 1 wraps to 0, so the whole name is scanned.
    size_t at = name.rfind(u'/') + 1;
    uint32_t digits = 0;
    for (; digits < 32 && at < name.size(); ++digits, ++at) {
        // One hyphen may stand before any digit, wherever it is. A hyphen at the very end is not
        // skipped and stops the scan as a non-digit.
        if (name[at] == u'-' && at + 1 < name.size())
            ++at;
        const int digit = hexDigit(name[at]);
        if (digit < 0)
            break;
        // The first digit of a pair is the high half: "3F" gives 0x30, then 0x3F.
        key[digits / 2] |= digit << (digits % 2 ? 0 : 4);
    }
    // A name of 20 digits and then ".odttf" passes, with the last six key bytes 0. One of 33
    // digits fails, because the scan stops after 32 and finds no dot there.
    return digits >= 16 && (at >= name.size() || name[at] == u'.');
}

// Obfuscates bytes that stand at `position` of the font, or undoes it.
void obfuscate(const Key& key, uint8_t* bytes, uint64_t position, uint32_t n) {
    // Position 0 takes key[15], position 15 takes key[0], and position 16 starts again at key[15].
    // Bytes from position 32 on stay as they are, so a read of 10 bytes at 30 changes only its
    // first two. XOR undoes itself, so the same call serves both directions.
    for (; n && position < obfuscatedSize; ++position, --n)
        *bytes++ ^= key[15 - position % 16];
}

// The font as it was, over the stream of its obfuscated form.
class PlainStream : public cmnStreamLinked {
  public:
    PlainStream(cmnStream* link, const Key& key) : cmnStreamLinked(link, cmnRead), key_(key) {
        // The wrapper can seek just as far as the stream below it, since positions are the same in
        // both forms.
        setState(link->state() & (cmnStateRandomAccess | cmnStateSeekable));
    }

    int64_t tell() override { return link_->tell(); }
    bool getSize(uint64_t* size) override { return link_->getSize(size) || failAs(*link_); }
    int64_t seek(int64_t offset, uint32_t origin) override {
        const int64_t reached = link_->seek(offset, origin);
        if (reached < 0)
            failAs(*link_);
        return reached;
    }
    bool peek(void* buffer, uint32_t n, uint32_t* got) override {
        return plain(buffer, got, [&] { return link_->peek(buffer, n, got); });
    }
    bool read(void* buffer, uint32_t n, uint32_t* got) override {
        return plain(buffer, got, [&] { return link_->read(buffer, n, got); });
    }
    bool write(const void*, uint32_t, uint32_t* put) override {
        *put = 0;
        return fail(cmnErrorAccess);
    }

  private:
    template <class Operation>
    bool plain(void* buffer, uint32_t* got, Operation&& operation) {
        *got = 0;
        // Once failed, the stream stays failed and delivers no bytes.
        if (failed())
            return false;
        // The position has to be taken before the operation, because a read moves it and the bytes
        // would then meet the wrong part of the key. It is asked for each time, so seeks need no
        // bookkeeping here.
        const int64_t position = link_->tell();
        if (position < 0 || !operation())
            return failAs(*link_);
        // Only the bytes really delivered are changed, which may be fewer than were asked for.
        obfuscate(key_, static_cast<uint8_t*>(buffer), static_cast<uint64_t>(position), *got);
        return true;
    }

    Key key_;
};

}  // namespace

xpsFont::xpsFont(const char16_t* name, uint32_t kind, opcPackage* package, cmnStream* data)
    : opcPartManagedShell(name, kind, package, data) {
    if (kind != opcKindFont && (kind != opcKindObfuscatedFont || data))
        cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecordAndThrow, "xpsFont::xpsFont",
                         "Unhandled type; type: %d", kind);
    Key key;
    // Checking the name here, where it can still stop the part from being made, lets openStream()
    // use the key without looking at the result.
    if (kind == opcKindObfuscatedFont && !keyOf(sourceName(), key))
        cmnErrorLog::Add(cmnAboutParts, cmnInvalid, cmnRecordAndThrow,
                         "xpsFontCoreObf::xpsFontCoreObf",
                         "%ls: Invalid part name for obfuscated font", this->name());
    set(opcPartCompress,
        package->configuration && package->configuration->rutArchiveCompressFontsEnabled());
}

xpsFont::~xpsFont() = default;

// Callers get plain font bytes for both kinds, so neither parsing nor writing has to undo
// anything.
cmnRef<cmnStream> xpsFont::openStream(uint32_t mode) {
    cmnRef<cmnStream> stream = opcPartManagedShell::openStream(mode);
    if (kind() != opcKindObfuscatedFont)
        return stream;
    if (!stream) {
        cmnFail(cmnAboutStreams, cmnNotTransferred, "xpsFontCoreObf::getStream",
                "Failed to get stream for part: uri: %ls", name());
        return stream;
    }
    Key key;
    keyOf(sourceName(), key);
    return cmnMake<PlainStream>(stream.get(), key);
}

cmnString xpsFont::makeName(uint32_t number) const {
    cmnString name;
    if (kind() != opcKindObfuscatedFont) {
        name.appendFormat("/Font_%u.ttf", number);
        return name;
    }
    const GUID id = platformUuidCreate();
    const uint8_t* d = id.Data4;
    name.appendFormat("/%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X.odttf", id.Data1, id.Data2,
                      id.Data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return name;
}

bool xpsFont::write(opcPackage& output) {
    static constexpr char location[] = "xpsFontCoreObf::write";
    // Plain fonts, and parts already written or marked unwritable, need no new key and are left to
    // the base class.
    if (kind() != opcKindObfuscatedFont || has(opcPartWritten | opcPartUnwritable))
        return opcPartManagedShell::write(output);
    Key key;
    if (!keyOf(name(), key))
        return cmnFail(cmnAboutParts, cmnInvalid, location,
                       "%ls: Invalid part name for obfuscated font", name());
    const cmnRef<cmnStream> source = openStream(opcOpenRead | opcOpenForward);
    if (!source)
        return cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                       "Failed to open source part in archive; uri: %ls", name());
    const cmnRef<cmnStream> target = output.archive.partCreate(name(), false, has(opcPartCompress));
    if (!target)
        return cmnFail(cmnAboutFonts, cmnFailed, location,
                       "Failed to create destination part in archive; uri: %ls", name());
    const auto giveUp = [&](const char* format, const cmnStream& culprit) {
        // The error is read before the abort, since the culprit may be the target itself.
        const auto error = culprit.error();
        target->abort();
        return cmnFail(cmnAboutStreams, cmnNotTransferred, location, format, name(), error);
    };
    uint8_t head[obfuscatedSize];
    if (!source->readAll(head, sizeof head))
        return giveUp("Failed to read initial 32bytes of data from font; uri: %ls, err: %d",
                      *source);
    // Only these 32 bytes depend on the key; the rest of the font is copied unchanged below.
    obfuscate(key, head, 0, sizeof head);
    if (!target->writeAll(head, sizeof head))
        return giveUp("Failed to write initial 32bytes of data to font; uri: %ls, err: %d",
                      *target);
    // The part counts as written only after the close has succeeded too. When the source has not
    // failed, the error is reported from the target.
    if (!target->copyAll(source.get()) || !target->close())
        return giveUp("Failed to copy remainder of stream to destination; uri: %ls, err: %d",
                      source->failed() ? *source : *target);
    set(opcPartWritten);
    return true;
}

// Looks whether the printer has a font of its own for this one: by its full
// name, or by what the font file says of itself.
bool xpsFont::loadNow() {
    static constexpr char location[] = "xpsFontCore::digest";
    // Selects record 4 of the font's name table, the full name, for the Windows platform, Unicode
    // encoding and US English.
    constexpr uint32_t fullName = 4, windows = 3, unicode = 1, english = 1033;
    const cfgBase* configuration = package()->configuration;
    // With neither device fonts nor substitutions configured there is nothing to match, so the
    // font is not even opened. That counts as success.
    if (!configuration || configuration->xpsProcessFlag() ||
        (!configuration->deviceFontCount() && !configuration->fontSubstitutionCount()))
        return true;
    return cmnAttempt(
        location,
        [&] {
            const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward);
            if (!stream)
                return cmnFail(cmnAboutStreams, cmnNotTransferred, location,
                               "Could not open font in archive; pName: %ls", name());
            const cmnOtf file(name(), stream.get());
            cmnOtf::Names names;
            // A missing or ambiguous full name only means that no device font is chosen; the part
            // itself still loads.
            if (!file.getName(names, fullName, windows, unicode, english) || names.size() != 1)
                return true;
            // A configured substitution for the full name comes first, and the face is looked up
            // only when there is none.
            deviceFont_ = configuration->fontSubstitute(names[0]);
            if (!deviceFont_.empty())
                return true;
            const cmnFaceInfo face = file.getFaceInfo();
            cfgDevFont wanted;
            wanted.faceName = face.family;
            wanted.fontName = face.postScriptName;
            wanted.characterSet = cmnString(face.encoding);
            wanted.bold = face.bold;
            wanted.italic = face.italic;
            // When nothing matches, deviceFont_ stays empty and the result is still true.
            if (const cfgDevFont* found = configuration->deviceFontFind(&wanted))
                deviceFont_ = found->deviceId;
            return true;
        },
        cmnAboutFonts);
}
