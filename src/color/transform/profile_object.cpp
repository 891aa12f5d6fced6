// Profiles are read and written field by field in the order of their file. Between the built-in
// colour spaces a walk leads one step at a time, nearly always over XYZ.
#include "color/transform/profile_object.h"

#include <algorithm>

#include "color/science/appearance.h"
#include "color/science/spaces.h"
#include "color/science/spectra.h"
#include "color/wcs/profile.h"

// ---- The file

namespace {

// Hands every field of a header to `field(pointer, type, count)`, in file order.
template <class Header, class Field>
CmmStatus forEachField(Header& header, Field field) {
    // Six words fill bytes 0 to 23 and the date 24 to 35, so the magic lies at 36, the intent at
    // 64 and the ID at 84; the reserved bytes end at 128, the sum that CMM_ICC_HEADER_BYTES stands
    // for. Reading, writing and the ID share this order, so a change here alters all three. The
    // first status that is not CMM_OK ends the walk.
    for (auto* word : {&header.size, &header.cmmType, &header.version, &header.deviceClass,
                       &header.colorSpace, &header.pcs})
        CMM_TRY(field(word, CMM_VALUE_WORD, 1));
    CMM_TRY(field(header.date.data(), CMM_VALUE_U16, header.date.size()));
    for (auto* word :
         {&header.magic, &header.platform, &header.flags, &header.manufacturer, &header.model})
        CMM_TRY(field(word, CMM_VALUE_WORD, 1));
    CMM_TRY(field(header.attributes.data(), CMM_VALUE_WORD, header.attributes.size()));
    CMM_TRY(field(&header.intent, CMM_VALUE_WORD, 1));
    CMM_TRY(field(header.illuminant.data(), CMM_VALUE_S15F16, header.illuminant.size()));
    CMM_TRY(field(&header.creator, CMM_VALUE_WORD, 1));
    CMM_TRY(field(header.id.data(), CMM_VALUE_U8, header.id.size()));
    return field(header.reserved.data(), CMM_VALUE_U8, header.reserved.size());
}

}  // namespace

CmmStatus CmmIccHeaderRead(CmmStream& stream, CmmIccHeader& header) {
    return forEachField(header, [&](auto* to, CmmValueType type, size_t count) {
        CMM_TRY(CmmStreamReadValues(stream, to, type, count));
        // The callback sees nothing but pointers, so the field is told by its address. Checking as
        // soon as the magic is in lets other data be refused before the rest of the header is
        // asked for.
        const bool magic = static_cast<const void*>(to) == &header.magic;
        if (magic && header.magic != CmmSignature("acsp") && header.magic != CmmSignature("wcsp"))
            return CMM_NOT_A_PROFILE;
        return CMM_OK;
    });
}

CmmProfile CmmProfileCreate() {
    CmmProfile profile;
    profile.header.size = uint32_t(profile.size());
    profile.header.magic = CmmSignature("acsp");
    return profile;
}

namespace {

// What a stream really holds is known only by reading it.
std::vector<uint8_t> readUpTo(CmmStream& stream, uint64_t most) {
    // A size in a file may claim 4 GB where a few bytes follow, so the buffer grows at most 1 MiB
    // ahead of the bytes that have arrived.
    constexpr uint64_t kStep = 1 << 20;
    std::vector<uint8_t> data;
    for (size_t got = 0; got < most;) {
        data.resize(std::min(got + kStep, most));
        got += stream.read(&data[got], data.size() - got);
        // A short read counts as the end of the stream, and the buffer is cut back to what came.
        // It is no error here; the callers judge the length.
        if (got < data.size()) {
            data.resize(got);
            break;
        }
    }
    return data;
}

CmmStatus readProfile(CmmProfile& profile, CmmStream& stream) {
    CMM_TRY(CmmIccHeaderRead(stream, profile.header));
    uint32_t count;
    CMM_TRY(CmmReadU32(stream, count));
    // In 64 bits, because 12 * 0x15555556 would wrap to 8 in 32 bits and make a huge table look
    // tiny. The check below also keeps the subtraction that sizes the data from going under zero.
    const uint64_t tableEnd = CMM_ICC_HEADER_BYTES + 4 + 12 * uint64_t(count);
    if (profile.header.size < tableEnd)
        return CMM_INVALID;
    while (count != 0) {
        // The count is not yet borne out by data, so entries come in batches of up to 256 and the
        // vector grows only with those really read.
        uint32_t words[3 * 256];
        const uint32_t entries = std::min(count, 256u);
        CMM_TRY(CmmStreamReadValues(stream, words, CMM_VALUE_WORD, 3 * entries));
        // The file has signature, offset, size, but CmmTagEntry has size before offset, hence
        // index 2 ahead of index 1.
        for (uint32_t i = 0; i < entries; i++)
            profile.tags.push_back({words[3 * i], words[3 * i + 2], words[3 * i + 1]});
        count -= entries;
    }
    profile.data = readUpTo(stream, profile.header.size - tableEnd);
    // A tag is cut when some of its bytes lie between the end of what arrived and the declared
    // size. With 176 declared and 160 there, a tag at 156 of 10 bytes ends at 166 and is cut. One
    // at 200 is not: it points outside the profile by the file's own account. Needs the full
    // table, as size() counts the tags.
    const auto isCut = [&](const CmmTagEntry& tag) {
        const uint64_t end =
            std::min<uint64_t>(uint64_t(tag.offset) + tag.size, profile.header.size);
        return end > std::max<uint64_t>(tag.offset, profile.size());
    };
    if (std::any_of(profile.tags.begin(), profile.tags.end(), isCut))
        return CMM_READ_FAILED;
    // When no tag loses anything, a short file is accepted and its size corrected to what is held.
    // It still fits 32 bits, being at most the declared size.
    profile.header.size = uint32_t(profile.size());
    return CMM_OK;
}

CmmStatus readDocument(CmmProfile& profile, CmmStream& stream, uint64_t start) {
    // The attempt at an ICC header has already consumed bytes up to the magic.
    CMM_TRY(stream.seek(int64_t(start), CmmSeek::Start));
    // One byte more than allowed is asked for, so that a document over the limit shows by its
    // length without being read whole.
    const std::vector<uint8_t> document = readUpTo(stream, CMM_WCS_MAX_BYTES + 1);
    return document.size() <= CMM_WCS_MAX_BYTES ? CmmWcsProfileRead(profile, document)
                                                : CMM_NOT_A_PROFILE;
}

}  // namespace

CmmStatus CmmProfileRead(CmmProfile& profile, CmmStream& stream) {
    return CmmGuard([&] {
        // Filled apart, so that the caller's profile stays as it was on failure. Only a missing
        // signature leads on to the WCS document; a damaged ICC profile keeps its own status.
        CmmProfile read;
        const uint64_t start = stream.tell();
        const CmmStatus status = readProfile(read, stream);
        CMM_TRY(status == CMM_NOT_A_PROFILE ? readDocument(read, stream, start) : status);
        profile = std::move(read);
        return CMM_OK;
    });
}

CmmStatus CmmProfileWrite(const CmmProfile& profile, CmmStream& stream) {
    // The header goes out as it stands, header.size included, so whoever changes tags or data has
    // to bring it in line with size() first.
    CMM_TRY(forEachField(profile.header, [&](const auto* from, CmmValueType type, size_t count) {
        return CmmStreamWriteValues(stream, from, type, count);
    }));
    CMM_TRY(CmmWriteU32(stream, uint32_t(profile.tags.size())));
    for (const CmmTagEntry& tag : profile.tags) {
        const uint32_t words[3] = {tag.signature, tag.offset, tag.size};
        CMM_TRY(CmmStreamWriteValues(stream, words, CMM_VALUE_WORD, 3));
    }
    return stream.writeAll(profile.data.data(), profile.data.size());
}

CmmStatus CmmProfileIdCompute(CmmProfile& profile) {
    // The three fields are zeroed rather than left out, so all other bytes keep their offsets in
    // the digest. The header is put back whether or not writing succeeded, and a failure leaves
    // the old ID.
    const CmmIccHeader header = profile.header;
    profile.header.flags = 0;
    profile.header.intent = 0;
    profile.header.id = {};
    CmmMd5Stream stream;
    const CmmStatus status = CmmProfileWrite(profile, stream);
    profile.header = header;
    if (status == CMM_OK)
        profile.header.id = stream.digest();
    return status;
}

// ---- Colour spaces

namespace {

constexpr uint32_t kXyz = CmmSignature("XYZ "), kLab = CmmSignature("Lab "),
                   kLuv = CmmSignature("Luv "), kLch = CmmSignature("Lch "),
                   kLchu = CmmSignature("Lchu"), kYxy = CmmSignature("Yxy "),
                   kYcbr = CmmSignature("YCbr"), kHls = CmmSignature("HLS "),
                   kJab = CmmSignature("Jab "), kJch = CmmSignature("Jch "),
                   kSrgb = CmmSignature("sRGB"), kRgbd = CmmSignature("RGBd"),
                   kSpectrum = CmmSignature("SPTR");

// CmmSpaceIsBuiltIn goes by this list but CmmSpaceStagesAdd by kSteps, so a new space needs an
// entry here as well as rows that lead to it and away from it.
constexpr uint32_t kSpaces[] = {kXyz, kLab, kLuv, kLch,  kLchu, kYxy,     kYcbr,
                                kHls, kJab, kJch, kSrgb, kRgbd, kSpectrum};

// The step to take from a space on the way to another. The first fitting row counts; target 0 is
// any.
struct Step {
    uint32_t from, target, next;
    CmmStageFunction convert;  // null: to or from spectra, which have stages of their own
};

// Rows with target 0 have to follow the special rows of the same space, or those would not be
// reached. YCbr to Lch goes YCbr, sRGB, XYZ, Lab, Lch. XYZ has no row for any target, which is
// where the search for an unknown space ends.
constexpr Step kSteps[] = {
    {kYxy, 0, kXyz, CmmYxyToXyz},
    {kSrgb, kHls, kHls, CmmRgbToHls},
    {kSrgb, kRgbd, kRgbd, CmmSrgbToRgbd},
    {kSrgb, kYcbr, kYcbr, CmmSrgbToYcbcr},
    {kSrgb, 0, kXyz, CmmSrgbToXyz},
    {kYcbr, 0, kSrgb, CmmYcbcrToSrgb},
    {kRgbd, kSrgb, kSrgb, CmmRgbdToSrgb},
    {kRgbd, 0, kXyz, CmmRgbdToXyz},
    {kSpectrum, 0, kXyz, nullptr},
    {kHls, 0, kSrgb, CmmHlsToRgb},
    {kXyz, kRgbd, kRgbd, CmmXyzToRgbd},
    {kXyz, kSpectrum, kSpectrum, nullptr},
    {kXyz, kYxy, kYxy, CmmXyzToYxy},
    {kXyz, kSrgb, kSrgb, CmmXyzToSrgb},
    {kXyz, kYcbr, kSrgb, CmmXyzToSrgb},
    {kXyz, kHls, kSrgb, CmmXyzToSrgb},
    {kXyz, kLab, kLab, CmmXyzToLab},
    {kXyz, kLch, kLab, CmmXyzToLab},
    {kXyz, kLuv, kLuv, CmmXyzToLuv},
    {kXyz, kLchu, kLuv, CmmXyzToLuv},
    {kXyz, kJab, kJab, CmmCam02Forward},
    {kXyz, kJch, kJab, CmmCam02Forward},
    {kLab, kLch, kLch, CmmCartesianToPolar},
    {kLab, 0, kXyz, CmmLabToXyz},
    {kLuv, kLchu, kLchu, CmmCartesianToPolar},
    {kLuv, 0, kXyz, CmmLuvToXyz},
    {kJab, kJch, kJch, CmmCartesianToPolar},
    {kJab, 0, kXyz, CmmCam02Inverse},
    {kLch, 0, kLab, CmmPolarToCartesian},
    {kLchu, 0, kLuv, CmmPolarToCartesian},
    {kJch, 0, kJab, CmmPolarToCartesian},
};

CmmStatus makeStage(CmmStagePtr& stage, const Step& step) {
    // Two rows have no function, one each way, so the start tells which is meant.
    if (!step.convert)
        return step.from == kSpectrum ? CmmSpectrumToXyzCreate(stage)
                                      : CmmXyzToSpectrumCreate(stage);
    stage = CmmParamStageCreate(step.convert, 3, 3);
    return CMM_OK;
}

// The count in 'nCLR' and 'MCHn' is a digit; for 10 to 15 either a letter or what follows the
// digits.
uint32_t countOf(uint32_t digit) {
    // In ASCII ':' follows '9', so ':' gives 10 and '?' gives 15, the same as 'A' and 'F'.
    // Anything else, '0' included, gives 0, which callers take as no count.
    if (digit >= '1' && digit <= '?')
        return digit - '0';
    return digit >= 'A' && digit <= 'F' ? digit - 'A' + 10 : 0;
}

}  // namespace

bool CmmSpaceIsBuiltIn(uint32_t space) {
    return std::find(std::begin(kSpaces), std::end(kSpaces), space) != std::end(kSpaces);
}

uint32_t CmmSpaceChannels(uint32_t space) {
    switch (space) {
        case CmmSignature("GRAY"):
            return 1;
        case CmmSignature("CMYK"):
        case CmmSignature("RGBW"):
            return 4;
        case kSpectrum:
            return CMM_SPECTRUM_BANDS;
    }
    // The first letter is in the top byte: 'MCHn' has its count in the lowest byte, 'nCLR' in the
    // highest. A space of neither form, such as 'RGB ', ends up with 3.
    const uint32_t count =
        space >> 8 == CmmSignature("MCH0") >> 8 ? countOf(space & 0xFF) : CmmSpaceInks(space);
    return count != 0 ? count : 3;
}

uint32_t CmmSpaceInks(uint32_t space) {
    return (space & 0xFFFFFF) == (CmmSignature("0CLR") & 0xFFFFFF) ? countOf(space >> 24) : 0;
}

CmmStatus CmmSpaceProfileCreate(CmmProfile& profile, uint32_t space) {
    if (!CmmSpaceIsBuiltIn(space))
        return CMM_INVALID;
    profile = CmmProfileCreate();
    profile.header.deviceClass = CmmSignature("spac");
    profile.header.colorSpace = space;
    profile.header.pcs = kLab;
    // Last, because the ID covers the header fields set above.
    return CmmProfileIdCompute(profile);
}

CmmStatus CmmSpaceStagesAdd(CmmListPtr& pipeline, uint32_t from, uint32_t to) {
    // Stages are collected here and appended only when the whole way is found, which is what
    // leaves the pipeline untouched on failure. Equal spaces need no step, but a null pipeline
    // still becomes an empty list.
    std::vector<CmmStagePtr> stages;
    while (from != to) {
        const auto step = std::find_if(std::begin(kSteps), std::end(kSteps), [&](const Step& s) {
            return s.from == from && (s.target == to || s.target == 0);
        });
        // The longest way takes four steps; a space that the table does not know has none.
        if (step == std::end(kSteps) || stages.size() > 4)
            return CMM_INVALID;
        CMM_TRY(makeStage(stages.emplace_back(), *step));
        from = step->next;
    }
    if (!pipeline)
        pipeline = std::make_shared<CmmObjectList>();
    pipeline->append(stages);
    return CMM_OK;
}
