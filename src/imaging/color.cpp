// The colour engine behind the records and results of the device module's interface. The engine's
// objects are held by ours, which live in the module's hands; everything else is only described to
// the engine for the time of a call.
#include "imaging/color.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "color/core/entry.h"
#include "color/wcs/documents.h"
#include "device/imo.h"
#include "foundation/memory.h"
#include "foundation/meter.h"
#include "imaging/guard.h"
#include "imaging/source.h"
#include "platform/path.h"

// Flags go from the interface to the engine without translation, so the two sets of numbers must
// agree.
static_assert(CMM_PLUGIN_GUID == IMX_CMM_PLUGIN_GUID && uint32_t(CMM_FLAG_WCS) == IMX_CMMFLAG_WCS);

// Worlds keep a plain pointer to the context they were made with and use its engine for every
// colour and image. The context must therefore outlive their use.
struct ImxCmmContext : cmnHeapObject {
    ImxCmmContext() {
        // Read once, when the context is made; a later change of the variable affects only new
        // contexts.
        if (const char* folder = std::getenv(IMX_CMM_GAMUT_FOLDER_VARIABLE))
            gamutFolder = platformWide(folder);
    }

    CmmContext engine;
    std::u16string gamutFolder;  // empty: none
};

struct ImxCmmProfile : cmnHeapObject {
    CmmProfilePtr profile;  // null when it was loaded from IMX_SOURCE_NONE
};

namespace {

// The module sees only the ImxCmmWorld part. The object behind it also owns the engine's world, so
// the public pointer stays good for as long as the object lives.
struct World : ImxCmmWorld, cmnHeapObject {
    CmmWorldPtr engine;  // what the public `world` points to
};

const CmmWorld& engineOf(const ImxCmmWorld& world) {
    return *static_cast<const CmmWorld*>(world.world);
}

// The engine tells reasons apart of which callers here need one: that memory has run out.
int32_t answerOf(int32_t engineResult, int32_t failure) {
    constexpr int32_t kNoMemory = 2;
    return engineResult == 0           ? int32_t{IMX_ERR_SUCCESS}
           : engineResult == kNoMemory ? int32_t{IMX_ERR_OUTOFMEMORY}
                                       : failure;
}

// ---- Colour spaces

// In the order of their IMX_CMMCOLORSPACE_ numbers.
constexpr uint32_t kSpaces[] = {CmmSignature("XYZ "), CmmSignature("Lab "), CmmSignature("Luv "),
                                CmmSignature("YCbr"), CmmSignature("Yxy "), CmmSignature("sRGB"),
                                CmmSignature("Lch "), CmmSignature("Jab "), CmmSignature("Jch "),
                                CmmSignature("Lchu"), CmmSignature("RGBd"), CmmSignature("RGB "),
                                CmmSignature("GRAY"), CmmSignature("HSV "), CmmSignature("HLS "),
                                CmmSignature("CMYK"), CmmSignature("CMY ")};

int32_t describeSpace(uint32_t space, ImxCmmColorSpace& answer) {
    for (uint32_t i = 0; i < std::size(kSpaces); i++) {
        if (kSpaces[i] == space) {
            // The position in the table is itself the answer: "GRAY" stands at 12 and has one
            // channel, "CMYK" at 15 and has four, and all others here have three.
            answer = {i, i == IMX_CMMCOLORSPACE_GRAY ? 1u : i == IMX_CMMCOLORSPACE_CMYK ? 4u : 3u};
            return IMX_ERR_SUCCESS;
        }
    }
    // Ink spaces are numbered on from IMX_CMMCOLORSPACE_1CLR, so five inks give that number plus
    // 4. Zero inks means the signature is no such space.
    if (const uint32_t inks = CmmSpaceInks(space))
        answer = {IMX_CMMCOLORSPACE_1CLR + inks - 1, inks};
    else if (space == CmmSignature("MCH6"))
        answer = {IMX_CMMCOLORSPACE_HEX, 6};
    else
        return IMX_ERR_CMMPROFILE;
    return IMX_ERR_SUCCESS;
}

// ---- Profiles

// Callers may leave out the size of a profile in memory. An ICC profile says it itself; other data
// stay without a length and can't be read.
std::span<const uint8_t> sizedByHeader(const uint8_t* data) {
    const uint32_t size = CmmBigEndian32(data);
    // The tests run from left to right, so byte 36 is read only when the stated size covers a
    // whole header. A first byte of '<' means XML text, whose opening characters would otherwise
    // read as a huge size.
    const bool isIcc =
        data[0] != '<' && size >= CMM_ICC_HEADER_BYTES && std::memcmp(data + 36, "acsp", 4) == 0;
    return {data, isIcc ? size : 0};
}

int32_t readHeader(const char* path, std::array<uint8_t, CMM_ICC_HEADER_BYTES>& header) {
    platformFile file;
    if (!path || ImxFileOpen(platformWide(path), IMX_FILE_READ, file) != ERROR_SUCCESS)
        return IMX_ERR_FILENOTFOUND;
    size_t got = 0;
    // A file shorter than a header reads without an error, so the count must be checked too.
    return file.read(header.data(), header.size(), got) == ERROR_SUCCESS && got == header.size()
               ? IMX_ERR_SUCCESS
               : IMX_ERR_READFAILURE;
}

// Finds the colour space without building a profile: from a loaded profile, from the first bytes
// of a file, or from the opened data of any other source. The space is set only on success.
int32_t querySpace(const ImxSource& source, uint32_t& space) {
    if (source.kind == IMX_SOURCE_NONE) {
        // For this kind the location is no path or data but an ImxCmmProfile, which may itself
        // hold no profile.
        const auto* loaded = static_cast<const ImxCmmProfile*>(source.location);
        if (!loaded || !loaded->profile)
            return IMX_ERR_CMMWORLD;
        space = loaded->profile->header.colorSpace;
        return IMX_ERR_SUCCESS;
    }
    std::array<uint8_t, CMM_ICC_HEADER_BYTES> header;
    if (source.kind == IMX_SOURCE_FILE) {
        if (const int32_t result = readHeader(static_cast<const char*>(source.location), header))
            return result;
    } else {
        imxSourceData data;
        if (const int32_t result = data.open(source))
            return result;
        if (data.bytes().size() < header.size())
            return IMX_ERR_INVALIDPARAM;
        std::memcpy(header.data(), data.bytes().data(), header.size());
    }
    // An ICC header has the signature of its data colour space at byte 16, most significant byte
    // first.
    space = CmmBigEndian32(header.data() + 16);
    return IMX_ERR_SUCCESS;
}

// ---- Worlds

// The name comes from a profile, and that may come from a job.
bool readGamutFile(const std::u16string& folder, std::string_view name,
                   std::vector<uint8_t>& data) {
    // This is 16 MiB; a file of exactly that size is still read.
    constexpr uint64_t kMostBytes = 16 << 20;
    const std::u16string wide = platformWide(name);
    platformFile file;
    uint64_t size = 0;
    // The order matters: a name that is itself a path is refused before it is joined to the
    // folder, and the size is checked before memory is set aside for it. Without a folder no file
    // is looked for.
    if (folder.empty() || platformIsPath(wide) ||
        ImxFileOpen(folder + u'/' + wide, IMX_FILE_READ | IMX_FILE_REGULAR, file) !=
            ERROR_SUCCESS ||
        file.size(size) != ERROR_SUCCESS || size > kMostBytes)
        return false;
    data.resize(size);
    size_t got = 0;
    // Fewer bytes than the size just asked for, as when the file shrinks meanwhile, count as
    // failure.
    return file.read(data.data(), data.size(), got) == ERROR_SUCCESS && got == size;
}

// Only borrows the profiles and intents, which must stay in place until makeWorld returns.
struct Link {
    std::span<const CmmProfilePtr> profiles;
    std::span<const uint32_t> intents;
    uint32_t flags;
    uint32_t sourceSpace, destSpace;
};

// Loads the engine's world and then fills in the public record that points to it. The result is
// set at the very end, and until then the unique_ptr cleans up after any failure.
int32_t makeWorld(ImxCmmContext* context, const Link& link, ImxCmmWorld*& result) {
    auto world = std::make_unique<World>();
    // Lets the engine ask for gamut files by name while it loads. It refers to this call's own
    // context variable, so it must not be used after the call.
    const auto files = [&](std::string_view name, std::vector<uint8_t>& data) {
        return readGamutFile(context->gamutFolder, name, data);
    };
    if (const int32_t result =
            answerOf(CmmWorldLoad(world->engine, link.profiles, link.intents, link.flags, files),
                     IMX_ERR_CMMWORLD))
        return result;
    // The counts are those that the engine reads and writes, whatever a profile's header says.
    static_cast<ImxCmmWorld&>(*world) = {
        link.sourceSpace, world->engine->inputs,
        link.destSpace,   world->engine->outputs,
        context,          const_cast<CmmWorld*>(world->engine.get())};
    result = world.release();
    return IMX_ERR_SUCCESS;
}

// Clears the result before anything else, so that it is null after every failure.
template <class Function>
int32_t buildWorld(ImxCmmContext* context, const ImxSource* source, ImxCmmWorld** world,
                   Function&& build) {
    if (world)
        *world = nullptr;
    if (!context || !source || !world)
        return IMX_ERR_INVALIDPARAM;
    return imxGuard(int32_t(IMX_ERR_OUTOFMEMORY), [&] {
        // Set up before build runs, so that loading the profiles and making the world fall under
        // the same meter.
        const CmmWork work(imxMeter());
        return build();
    });
}

// ---- Images and colours

// Where the channels lie in a pixel that has them last to first; nothing when they are in order.
struct ChannelOffsets {
    // Sized for the most channels the engine knows; only the entries that used covers are ever
    // filled.
    std::array<uint32_t, CMM_MAX_CHANNELS> offsets;
    std::span<const uint32_t> used;

    ChannelOffsets(uint32_t channels, uint32_t sampleBytes, bool reversed) {
        // Leaves used empty, which stands for channels in order. The second test keeps the loop
        // below within the array.
        if (!reversed || channels > offsets.size())
            return;
        for (uint32_t c = 0; c < channels; c++)
            offsets[c] = (channels - 1 - c) * sampleBytes;
        used = {offsets.data(), channels};
    }
    // The span points into this object's own array; that of a copy would still point into the
    // first object.
    ChannelOffsets(const ChannelOffsets&) = delete;
    ChannelOffsets& operator=(const ChannelOffsets&) = delete;
};

int32_t applyRows(ImxCmmWorld& world, const IMO_BITMAP& source, const IMO_BITMAP& destination) {
    CmmPixelBuffer from, to;
    if (!imxDescribeImage(source, from) || !imxDescribeImage(destination, to))
        return IMX_ERR_CMMIMAGE;
    // More channels than the world needs are accepted, so pixels of four channels can serve a
    // world of three. Fewer would leave the world without a value or without room for one.
    if (from.channels < world.sourceChannels || to.channels < world.destChannels)
        return IMX_ERR_INVALIDPARAM;
    return answerOf(CmmWorldApplyImage(world.context->engine, engineOf(world), from, to),
                    IMX_ERR_CMMAPPLY);
}

// A stride of 0, or one too small for the row, stands for rows without gaps. With 100 pixels of 24
// bits, strides 0 and 200 both give 300, and 304 stays 304. The product is taken in 64 bits
// because it may not fit into 32.
uint64_t strideOf(const IMO_BITMAP& bitmap) {
    const IMO_PLANE& plane = bitmap.planes[0];
    return std::max<uint64_t>(plane.stride, uint64_t(bitmap.width) * (plane.bitsPerPixel / 8));
}

// Works on its own copy of the record, while the pixels stay shared with the caller's.
IMO_BITMAP rowOf(IMO_BITMAP bitmap, uint32_t y) {
    IMO_PLANE& plane = bitmap.planes[0];
    // A null pointer stays null, so that the engine still sees that there are no pixels.
    if (plane.data)
        plane.data = static_cast<uint8_t*>(plane.data) + y * strideOf(bitmap);
    // Must come after the offset above, which needs the full stride. With a single row left, the
    // distance to the next no longer matters.
    plane.stride = 0;
    bitmap.height = 1;
    return bitmap;
}

// The engine counts strides in samples; rows that lie no whole number of them apart go one by one.
int32_t applyImage(ImxCmmWorld& world, const IMO_BITMAP& source, const IMO_BITMAP& destination) {
    const auto odd = [](const IMO_BITMAP& bitmap) {
        // A 16-bit image with rows 301 bytes apart is such a case; with 8-bit samples any stride
        // is a whole number of samples.
        return (bitmap.planes[0].flags & IMO_PLANE_16BIT) && strideOf(bitmap) % 2 != 0;
    };
    if (!odd(source) && !odd(destination))
        return applyRows(world, source, destination);
    // Goes as far as the shorter of the two images. When a row fails, those before it have already
    // been written.
    for (uint32_t y = 0; y < std::min(source.height, destination.height); y++) {
        if (const int32_t result = applyRows(world, rowOf(source, y), rowOf(destination, y)))
            return result;
    }
    return IMX_ERR_SUCCESS;
}

uint32_t sampleBytes(const IMO_COLOR& color) {
    return color.flags & IMO_COLOR_16BIT ? 2 : 1;
}

int32_t applyColor(ImxCmmWorld& world, const IMO_COLOR& source, IMO_COLOR& destination) {
    const uint32_t fromBytes = source.channels * sampleBytes(source);
    const uint32_t toBytes = destination.channels * sampleBytes(destination);
    // The source must have exactly the world's channels, while the destination may have more. The
    // byte counts keep the engine within the records' fixed sample arrays.
    if (source.channels != world.sourceChannels || destination.channels < world.destChannels ||
        fromBytes > sizeof source.samples || toBytes > sizeof destination.samples)
        return IMX_ERR_INVALIDPARAM;
    // Both are named objects because the engine is given spans into them and they must last
    // through the call.
    const ChannelOffsets fromOffsets(source.channels, sampleBytes(source),
                                     source.flags & IMO_COLOR_REVERSE);
    const ChannelOffsets toOffsets(destination.channels, sampleBytes(destination),
                                   destination.flags & IMO_COLOR_REVERSE);
    return answerOf(
        CmmWorldApplyColorEx(world.context->engine, engineOf(world),
                             {source.channels, fromBytes, fromOffsets.used}, source.samples,
                             {destination.channels, toBytes, toOffsets.used}, destination.samples),
        IMX_ERR_CMMAPPLY);
}

// The bitmap with its RGB pixels read blue first.
IMO_BITMAP blueFirst(const IMO_BITMAP& bitmap, uint32_t space) {
    IMO_BITMAP copy = bitmap;
    // Only these two spaces are turned round; CMYK or gray pixels keep their order. A bitmap
    // already marked as reversed stays so, since the flag is set and not toggled.
    if (space == CmmSignature("sRGB") || space == CmmSignature("RGB "))
        copy.planes[0].flags |= IMO_PLANE_REVERSE;
    return copy;
}

}  // namespace

// IMX_SOURCE_NONE gives success and leaves the profile as it was, so callers that need one must
// test the pointer as well as the result.
int32_t ImxCmmProfileSourceLoad(const ImxSource& source, CmmProfilePtr& profile) {
    imxSourceData data;
    const int32_t result = data.open(source);
    if (result != IMX_ERR_SUCCESS || source.kind == IMX_SOURCE_NONE)
        return result;
    std::span<const uint8_t> bytes = data.bytes();
    // Only data in memory can come without a size; an empty file stays empty and is refused below.
    if (source.kind == IMX_SOURCE_MEMORY && bytes.empty())
        bytes = sizedByHeader(bytes.data());
    // Here IMX_ERR_CMMPROFILE covers both data without a usable length and data the engine can't
    // read.
    return bytes.empty() ? int32_t{IMX_ERR_CMMPROFILE}
                         : answerOf(CmmProfileLoadMemory(profile, {bytes, {}}), IMX_ERR_CMMPROFILE);
}

// The engine takes a plain function and a pointer for it. The lambda captures nothing and so fits,
// and it needs no pointer because cmnMeter is reached through static functions. With no meter in
// force, the engine gets an empty one.
CmmMeter imxMeter() {
    if (!cmnMeter::isInForce())
        return {};
    return {[](void*, uint64_t steps) { return cmnMeter::spend(steps); }, nullptr};
}

// Only the first plane is described, and its pixels are not copied.
bool imxDescribeImage(const IMO_BITMAP& bitmap, CmmPixelBuffer& buffer) {
    const IMO_PLANE& plane = bitmap.planes[0];
    const uint32_t sampleBytes = plane.flags & IMO_PLANE_16BIT ? 2 : 1;
    const uint32_t pixelBytes = plane.bitsPerPixel / 8;
    // The channel count follows from the sizes: 48 bits with 16-bit samples are 6 bytes of 2, so
    // three channels.
    const uint32_t channels = pixelBytes / sampleBytes;
    const ChannelOffsets offsets(channels, sampleBytes, plane.flags & IMO_PLANE_REVERSE);
    // Pixels that aren't a whole number of samples are refused before the engine sees the rounded
    // sizes: 36 bits with 8-bit samples leave a rest of 4.
    return plane.bitsPerPixel % (8 * sampleBytes) == 0 &&
           CmmImageBufferCreate(buffer, false, channels, bitmap.width, bitmap.height, pixelBytes,
                                plane.stride, offsets.used) == 0 &&
           CmmPixelBufferSetData(buffer, bitmap.height, plane.data) == CMM_OK;
}

ImxCmmContext* ImxCmmInit() {
    return imxGuard<ImxCmmContext*>(nullptr, [] { return new ImxCmmContext; });
}

void ImxCmmDeinit(ImxCmmContext* context) {
    delete context;
}

int32_t ImxCmmProfileLoad(ImxCmmContext* context, const ImxSource* source,
                          ImxCmmProfile** profile) {
    if (!context || !source || !profile)
        return IMX_ERR_INVALIDPARAM;
    return imxGuard(int32_t(IMX_ERR_OUTOFMEMORY), [&]() -> int32_t {
        const CmmWork work(imxMeter());
        auto loaded = std::make_unique<ImxCmmProfile>();
        const int32_t result = ImxCmmProfileSourceLoad(*source, loaded->profile);
        // The caller's pointer is written only on success and is not cleared on failure, unlike
        // that of the functions that make worlds. A source of IMX_SOURCE_NONE still gives an
        // object, one without a profile.
        if (result == IMX_ERR_SUCCESS)
            *profile = loaded.release();
        return result;
    });
}

void ImxCmmProfileDestroy(ImxCmmProfile* profile) {
    delete profile;
}

int32_t ImxCmmProfileQuery(ImxCmmContext*, const ImxSource* source, ImxCmmColorSpace* answer) {
    if (!source || !answer)
        return IMX_ERR_INVALIDPARAM;
    return imxGuard(int32_t(IMX_ERR_OUTOFMEMORY), [&]() -> int32_t {
        uint32_t space = 0;
        const int32_t result = querySpace(*source, space);
        // The answer stays untouched unless the source can be read and its space is known.
        return result == IMX_ERR_SUCCESS ? describeSpace(space, *answer) : result;
    });
}

// The source side is always sRGB, made here without a file; the caller's profile is the
// destination.
int32_t ImxCmmWorldCreate(ImxCmmContext* context, const ImxSource* destination, uint32_t intent,
                          uint32_t flags, void*, ImxCmmWorld** world) {
    return buildWorld(context, destination, world, [&]() -> int32_t {
        constexpr uint32_t srgb = CmmSignature("sRGB");
        auto space = std::make_shared<CmmProfile>();
        if (CmmSpaceProfileCreate(*space, srgb) != CMM_OK)
            return IMX_ERR_CMMWORLD;
        CmmProfilePtr profiles[2] = {std::move(space), nullptr};
        // Index 0 is the source and index 1 the destination, the order in which the engine links
        // them.
        if (const int32_t result = ImxCmmProfileSourceLoad(*destination, profiles[1]))
            return result;
        if (!profiles[1])
            return IMX_ERR_CMMWORLD;
        return makeWorld(
            context, {profiles, {&intent, 1}, flags, srgb, profiles[1]->header.colorSpace}, *world);
    });
}

int32_t ImxCmmWorldCreateEx(ImxCmmContext* context, const ImxSource* source,
                            const ImxSource* destination, uint32_t intent, uint32_t flags,
                            ImxCmmWorld** world) {
    // Folds a missing destination into the missing source that buildWorld tests for, so this case
    // too clears the result and gives IMX_ERR_INVALIDPARAM.
    return buildWorld(context, source && destination ? source : nullptr, world, [&]() -> int32_t {
        CmmProfilePtr profiles[2];
        if (const int32_t result = ImxCmmProfileSourceLoad(*source, profiles[0]))
            return result;
        if (const int32_t result = ImxCmmProfileSourceLoad(*destination, profiles[1]))
            return result;
        // Both sources may load without an error and still be IMX_SOURCE_NONE.
        if (!profiles[0] || !profiles[1])
            return IMX_ERR_CMMWORLD;
        return makeWorld(context,
                         {profiles,
                          {&intent, 1},
                          flags,
                          profiles[0]->header.colorSpace,
                          profiles[1]->header.colorSpace},
                         *world);
    });
}

int32_t ImxCmmWorldLoad(ImxCmmContext* context, const ImxSource* source, void*,
                        ImxCmmWorld** world) {
    return buildWorld(context, source, world, [&]() -> int32_t {
        CmmProfilePtr profile;
        if (const int32_t result = ImxCmmProfileSourceLoad(*source, profile))
            return result;
        if (!profile)
            return IMX_ERR_CMMWORLD;
        const CmmIccHeader& header = profile->header;
        // A single profile makes the world by itself, with no intents or flags. In an ICC device
        // link the header's pcs field names the output space, so it serves as the destination
        // here.
        return makeWorld(context, {{&profile, 1}, {}, 0, header.colorSpace, header.pcs}, *world);
    });
}

void ImxCmmWorldDestroy(ImxCmmWorld* world) {
    // The cast back to the full type lets the delete free the engine's world too. Only worlds made
    // by makeWorld may come here.
    delete static_cast<World*>(world);
}

int32_t ImxCmmWorldApplyColor(ImxCmmWorld* world, const uint8_t* source, uint8_t* destination) {
    if (!world || !source || !destination || world->sourceChannels > 3)
        return IMX_ERR_INVALIDPARAM;
    // Turns blue first into red first. Three bytes are read even if the world takes fewer
    // channels, so the caller must always supply three. As they are copied first, the destination
    // may be the same memory; it needs a byte for each of the world's destination channels.
    const uint8_t color[3] = {source[2], source[1], source[0]};
    return answerOf(CmmWorldApplyColor(world->context->engine, engineOf(*world), color,
                                       world->destChannels, destination),
                    IMX_ERR_CMMAPPLY);
}

int32_t ImxCmmWorldApplyColorEx(ImxCmmWorld* world, const IMO_COLOR* source,
                                IMO_COLOR* destination) {
    if (!world || !source || !destination)
        return IMX_ERR_INVALIDPARAM;
    return imxGuard(int32_t(IMX_ERR_OUTOFMEMORY),
                    [&] { return applyColor(*world, *source, *destination); });
}

int32_t ImxCmmWorldApplyImageEx(ImxCmmWorld* world, const IMO_BITMAP* source,
                                IMO_BITMAP* destination) {
    if (!world || !source || !destination)
        return IMX_ERR_INVALIDPARAM;
    // The exception barrier for both image functions, as ImxCmmWorldApplyImage ends in this one.
    return imxGuard(int32_t(IMX_ERR_OUTOFMEMORY),
                    [&] { return applyImage(*world, *source, *destination); });
}

int32_t ImxCmmWorldApplyImage(ImxCmmWorld* world, const IMO_BITMAP* source,
                              IMO_BITMAP* destination) {
    if (!world || !source || !destination)
        return IMX_ERR_INVALIDPARAM;
    // The flags are changed in copies, so the caller's records stay as they are, while the pixels
    // still go to the memory that the destination record points to.
    const IMO_BITMAP from = blueFirst(*source, world->sourceSpace);
    IMO_BITMAP to = blueFirst(*destination, world->destSpace);
    return ImxCmmWorldApplyImageEx(world, &from, &to);
}
