// An ICC profile begins with a header of 128 bytes, all numbers big-endian: the profile's size,
// then among others the colour space of its data at 16, the date at 24, the device's maker and
// model at 48 and 52, and the profile's creator at 80.
#include "resource_parts/profile.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string_view>
#include <vector>

#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "package/package.h"

namespace {

// Data shorter than this is never read for its header: readHeader reports it as a profile of the
// wrong size.
constexpr uint32_t headerSize = 128;

// The bytes 00 00 0C 48 give 0x0C48, which is 3144. The first three are widened before the shift,
// so that a high byte of 0x80 or more does not run into the sign of an int.
uint32_t wordAt(const uint8_t* p) {
    return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
}

// The header fields by which the published profile of sRGB IEC61966-2.1 is known.
bool isPublishedSrgb(const uint8_t* header) {
    // The longest entry has 12 bytes and its terminator, hence 13. Several values contain zero
    // bytes, so `size` says how many to compare and the terminator stays out of it.
    static constexpr struct {
        uint8_t offset;
        uint8_t size;
        char bytes[13];
    } fields[] = {
        {0, 4, "\x00\x00\x0c\x48"},
        {4, 4, "Lino"},
        {8, 4, "\x02\x10\x00\x00"},
        {24, 12, "\x07\xce\x00\x02\x00\x09\x00\x06\x00\x31\x00\x00"},  // 1998-02-09 06:49:00
        {48, 4, "IEC "},
        {52, 4, "sRGB"},
        {80, 4, "HP  "},
    };
    // One differing field is enough for a no. The first field is the stated size, 3144, so a
    // profile of any other length fails there already.
    return std::all_of(std::begin(fields), std::end(fields), [&](const auto& field) {
        return !std::memcmp(header + field.offset, field.bytes, field.size);
    });
}

// Turns a colour space signature into a channel count. Signatures without a case of their own
// count as 3, "RGB " among them, so the answer is never 0.
uint32_t channelsOf(uint32_t signature) {
    // "2CLR" to "9CLR", "ACLR" to "FCLR"
    if ((signature & 0xFFFFFF) == (xpsSignature("0CLR") & 0xFFFFFF)) {
        // The top byte is the first character: "ACLR" gives 'A' - 'A' + 10 = 10. One outside 1 to
        // 9 and A to F, as in "0CLR", falls through to the switch and ends at 3.
        const char digit = static_cast<char>(signature >> 24);
        if (digit >= '1' && digit <= '9')
            return digit - '0';
        if (digit >= 'A' && digit <= 'F')
            return digit - 'A' + 10;
    }
    switch (signature) {
        case xpsSignature("GRAY"):
            return 1;
        case xpsSignature("CMYK"):
            return 4;
        // This one has its digit at the end, so the test for "CLR" above does not catch it.
        case xpsSignature("MCH6"):
            return 6;
        default:
            return 3;
    }
}

}  // namespace

xpsProfile::xpsProfile(const char16_t* name, opcPackage* package, cmnStream* data)
    : opcPartManagedShell(name, opcKindProfile, package, data) {}

// The owner is told while the id and signature can still be read. The pointer is a plain one: an
// owner that goes first has to take itself out with setRegistered, or it would be called after its
// end.
xpsProfile::~xpsProfile() {
    if (owner_)
        owner_->profileGone(*this);
}

void xpsProfile::setBuiltIn(uint32_t space, uint32_t signature, uint32_t channels) noexcept {
    set(opcPartBuiltIn);
    id_ = space;
    signature_ = signature;
    channels_ = channels;
    // With both flags set, _query answers true at once and no stream is opened.
    queried_ = good_ = true;
}

// Failure is remembered like success: a later call neither reads again nor logs a second event.
bool xpsProfile::_query() {
    if (!queried_) {
        good_ = cmnAttempt("xpsProfile::_query", [this] { return readHeader(); });
        queried_ = true;
    }
    return good_;
}

// There are three outcomes: false when the data can't be had, true with signature and channels
// left at 0 when the size is wrong, and true with both filled in.
bool xpsProfile::readHeader() {
    const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward);
    if (!stream) {
        cmnErrorLog::Add(cmnAboutParts, cmnNotTransferred, cmnRecord, "xpsProfile::_query",
                         "Failed to get stream for profile; uri: %ls", name());
        return false;
    }
    uint8_t header[headerSize];
    const uint64_t size = getSize();
    // Fewer than 128 bytes are not a read error; the read is skipped and the next test deals with
    // them.
    if (size >= headerSize && !stream->readAll(header, headerSize)) {
        cmnErrorLog::Add(cmnAboutParts, cmnNotTransferred, cmnRecord, "xpsProfile::_query",
                         "Unable to read ICC header from profile; uri: %ls, err: %d", name(),
                         stream->error());
        return false;
    }
    // The length is tested first because `header` is still unset when the data was too short to
    // read.
    if (size < headerSize || wordAt(header) != size) {
        cmnErrorLog::Add(cmnAboutParts, cmnInvalid, cmnRecord, "xpsProfile::_query",
                         "ICC profile is not of the size that it states; uri: %ls", name());
        return true;
    }
    signature_ = wordAt(header + 16);
    channels_ = channelsOf(signature_);
    // isPublishedSrgb does not compare the colour space at 16, so it is tested here.
    if (signature_ == xpsSignature("RGB ") && isPublishedSrgb(header))
        signature_ = xpsSignature("sRGB");
    return true;
}

// On false `channels` keeps the caller's value.
bool xpsProfile::componentCount(uint32_t& channels) {
    if (!_query())
        return false;
    channels = channels_;
    return true;
}

cmnString xpsProfile::makeName(uint32_t number) const {
    cmnString name;
    name.appendFormat("/Profile_%u.icc", number);
    return name;
}

xpsProfile* xpsBuiltInProfile(opcPackage* package, uint32_t space) {
    // A cast sideways: it succeeds when the package's class also derives from xpsProfileSource. A
    // null package gives null too.
    auto* source = dynamic_cast<xpsProfileSource*>(package);
    return source ? source->builtInProfile(space) : nullptr;
}

// Sizes are compared first, so that data of another length is not read and std::equal stays within
// `data`.
static bool holds(xpsProfile& profile, std::span<const uint8_t> data) {
    uint64_t size;
    if (!profile.querySize(size) || size != data.size())
        return false;
    std::vector<uint8_t, cmnAllocator<uint8_t>> own(size);
    return profile.readHead(static_cast<uint32_t>(size), own.data()) &&
           std::equal(own.begin(), own.end(), data.begin());
}

// Looks for the bytes under names made from their hash, with a counter that goes up as long as a
// profile with other bytes, or of another package, has the name. The first name that no profile
// bears goes to the new part.
xpsProfile& xpsEmbeddedProfile(opcPackage& package, std::span<const uint8_t> data) {
    const std::string_view bytes(reinterpret_cast<const char*>(data.data()), data.size());
    const uint64_t hash = std::hash<std::string_view>()(bytes);
    cmnString name;
    // The hash only finds profiles; others may have the same.
    for (uint32_t i = 0;; ++i) {
        name = u"@icc.";
        // A hash of 0x0123456789ABCDEF gives "@icc.0123456789ABCDEF.0", then ".1" and so on.
        name.appendFormat("%08X%08X.%u", static_cast<uint32_t>(hash >> 32),
                          static_cast<uint32_t>(hash), i);
        auto* const known = dynamic_cast<xpsProfile*>(package.parts.find(name));
        if (!known)
            break;
        if (known->package() == &package && holds(*known, data))
            return *known;
    }
    // The part reads from this stream, so the caller's bytes may go after the call.
    const auto stream = cmnMake<cmnStreamMemGrow>();
    // The function returns a reference and has no null to answer with, so failure has to be an
    // exception.
    if (!stream->writeAll(data.data(), data.size()))
        throw std::bad_alloc();
    return *new xpsProfile(name.c_str(), &package, stream.get());  // in the part table's hands
}
