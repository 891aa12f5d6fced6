// From a device: its model gives XYZ, which the appearance model turns into how it looks under the
// device's viewing conditions ('Jab '). Towards a device the same runs backwards, behind the gamut
// mapping. Stages are collected in a state of their own and appended only when all are there.
#include "color/wcs/stages.h"

#include <algorithm>

#include "color/plugin/model.h"
#include "color/printer/stages.h"
#include "color/profiles/icc.h"
#include "color/profiles/link.h"
#include "color/wcs/display.h"
#include "color/wcs/measured.h"
#include "color/wcs/profile.h"

namespace {

constexpr uint32_t kXyz = CmmSignature("XYZ "), kJab = CmmSignature("Jab ");

// ---- The tag

struct Range {
    // The offset counts from the start of the tag, type word included; a size of 0 stands for a
    // slot without a document. Both fields have 64 bits although the tag stores 32, so that their
    // sum cannot wrap.
    uint64_t offset = 0, size = 0;
};
using Ranges = std::array<Range, CMM_SLOT_COUNT>;

// Behind type and reserved word, offset and size for each slot: for three of them in the short
// form, where the first document begins before the places of the other two.
CmmStatus readRanges(std::span<const uint8_t> tag, Ranges& ranges) {
    constexpr size_t kStart = 8, kLongForm = kStart + 8 * CMM_SLOT_COUNT;
    // A tag too short for type and reserved word gets type 0, which matches no form and ends in
    // CMM_NO_WCS_MODEL.
    const uint32_t type = tag.size() < kStart ? 0 : CmmBigEndian32(tag.data());
    if (type == CmmSignature("10SM") || type == CmmSignature("01SM")) {
        // In these forms the whole rest of the tag is the device document. The other ranges stay
        // empty, so there is neither an appearance model nor a gamut mapping.
        ranges[CMM_SLOT_DEVICE] = {kStart, tag.size() - kStart};
        return CMM_OK;
    }
    if (type != CmmSignature("MS10"))
        return CMM_NO_WCS_MODEL;
    bool isShort = false;
    for (size_t slot = 0; slot < ranges.size(); slot++) {
        // This has to come before the place is read: in the short form the place of this slot, 8 +
        // 8 * 3 = 32, already holds the text of a document, which would be taken for an offset.
        if (slot == CMM_SLOT_COLORIMETRIC && isShort)
            break;
        const size_t place = kStart + 8 * slot;
        if (tag.size() < place + 8)
            return CMM_NOT_A_PROFILE;
        ranges[slot] = {CmmBigEndian32(&tag[place]), CmmBigEndian32(&tag[place + 4])};
        // Offset 0 belongs to an absent document and says nothing of the form. With five slots the
        // long table ends at 48, so a document at 32 gives away the short form.
        isShort |= ranges[slot].offset != 0 && ranges[slot].offset < kLongForm;
    }
    return CMM_OK;
}

// Saturation falls back to the colorimetric document and then to the perceptual one, relative
// colorimetric to the perceptual one; other intents go straight there. That last slot is returned
// even when it is empty, which the caller has to check.
CmmWcsSlot gamutSlot(const Ranges& ranges, uint32_t intent) {
    const bool saturation = intent == CMM_INTENT_SATURATION;
    if (saturation && ranges[CMM_SLOT_SATURATION].size != 0)
        return CMM_SLOT_SATURATION;
    if ((saturation || intent == CMM_INTENT_RELATIVE) && ranges[CMM_SLOT_COLORIMETRIC].size != 0)
        return CMM_SLOT_COLORIMETRIC;
    return CMM_SLOT_PERCEPTUAL;
}

// `body` stays empty for an empty range, and for a document of another kind.
template <class Body>
CmmStatus parseRange(std::optional<Body>& body, std::span<const uint8_t> tag, Range range,
                     const CmmFileReader& files = {}) {
    if (range.size == 0)
        return CMM_OK;
    // In 32 bits, offset 32 with size 0xFFFFFFF0 would wrap to 16 and pass; in 64 bits it is far
    // beyond the tag.
    if (range.offset + range.size > tag.size())
        return CMM_NOT_A_PROFILE;
    CmmWcsModel model;
    CMM_TRY(CmmWcsParse(model, tag.subspan(range.offset, range.size), files));
    // A valid document of another kind is no error here. The caller sees the empty `body` and
    // decides whether that matters.
    if (Body* found = std::get_if<Body>(&model.body))
        body = std::move(*found);
    return CMM_OK;
}

// ---- Devices

CmmLinkState startIn(uint32_t space) {
    // The state gets a pipeline of its own, so that a failure halfway can simply drop it. Only
    // pipeline and space are set; file access, for one, is not passed on.
    CmmLinkState part;
    part.pipeline = std::make_shared<CmmObjectList>();
    part.currentSpace = space;
    return part;
}

bool isPrinter(CmmDeviceKind kind) {
    using enum CmmDeviceKind;
    return kind == Printer3 || kind == Printer4 || kind == PrinterN || kind == EBook;
}

// From device values to 'XYZ '; to them from 'Jab ' for printers, else from 'XYZ '.
CmmStatus addDevice(CmmObjectList& pipeline, const CmmWcsDevice& device, CmmDirection direction,
                    uint32_t intent, CmmStagePtr* gamut = nullptr) {
    using enum CmmDeviceKind;
    // Only printers use the intent and give a gamut boundary; for the other kinds `gamut` stays as
    // the caller left it.
    if (isPrinter(device.kind))
        return CmmPrinterStagesAdd(pipeline, device, direction, intent, gamut);
    if (device.kind == Crt || device.kind == Lcd || device.kind == Projector)
        return CmmDisplayStagesAdd(pipeline, device, direction);
    if (device.kind == Virtual)
        return CmmVirtualStagesAdd(pipeline, device, direction);
    // Cameras and scanners serve only as sources. Towards them, control falls through to the error
    // below.
    if ((device.kind == Camera || device.kind == Scanner) && direction == CmmDirection::ToPcs)
        return CmmSampleStagesAdd(pipeline, device);
    return CMM_UNSUPPORTED_KIND;
}

CmmStatus addInputStages(CmmLinkState& part, const CmmWcsModelSet& models, uint32_t target,
                         uint32_t intent) {
    // The device stages know only the pipeline, so the current space has to be set by hand after
    // each step; the conversion at the end starts from it.
    CMM_TRY(addDevice(*part.pipeline, models.device, CmmDirection::ToPcs, intent));
    part.currentSpace = kXyz;
    if (models.appearance) {
        CmmStagePtr stage;
        CMM_TRY(CmmCam02ForwardCreate(stage, *models.appearance));
        part.pipeline->append(stage);
        part.currentSpace = kJab;
    }
    return CmmSpaceConvert(part, target);
}

// ---- Gamut mapping

// The colours of a device that a plug-in model may ask for, as red, green and blue.
struct Anchor {
    const char* name;
    std::array<float, 3> rgb;
};
constexpr Anchor kAnchors[] = {{"White", {255, 255, 255}}, {"Black", {0, 0, 0}},
                               {"Red", {255, 0, 0}},       {"Green", {0, 255, 0}},
                               {"Blue", {0, 0, 255}},      {"Cyan", {0, 255, 255}},
                               {"Magenta", {255, 0, 255}}, {"Yellow", {255, 255, 0}}};

// Tells whether the model names a corner such as "DstWhite", so that the stages of the destination
// are built only when one is asked for.
bool wantsAnchors(const CmmXmlElement& model, const std::string& side) {
    return std::ranges::any_of(kAnchors, [&](const Anchor& anchor) {
        return CmmPluginModelFindValue(model, side + anchor.name) != nullptr;
    });
}

// `device` leads from device values to the space of the model.
void bindAnchors(CmmPluginBindings& bindings, const CmmXmlElement& model, const std::string& side,
                 const CmmStage& device, bool subtractive) {
    for (const Anchor& anchor : kAnchors) {
        const CmmXmlElement* node = CmmPluginModelFindValue(model, side + anchor.name);
        if (!node)
            continue;
        // At least four values, so that black can be written below even for a device of three
        // channels; eval gets only as many as the device takes. Channels beyond the fourth stay 0.
        std::vector<float> values(std::max(device.inputs(), 4u));
        // Inks are the complement: red, {255, 0, 0}, becomes no cyan with full magenta and yellow,
        // {0, 255, 255}.
        for (size_t c = 0; c < 3; c++)
            values[c] = subtractive ? 255 - anchor.rgb[c] : anchor.rgb[c];
        // Only "Black" is all zero. With inks it becomes {255, 255, 255, 255}; for three channels
        // the fourth value is cut off again.
        if (anchor.rgb == std::array<float, 3>{})
            values[3] = 255;
        std::array<float, 3> color;
        device.eval(0, std::span(values).first(device.inputs()), color);
        // From the 0 to 255 encoding to the numbers of the model: 255 becomes lightness 100, and
        // 128 becomes 0 on the other two axes. The key is the node itself, so the bindings fit
        // only this tree.
        bindings.values[node] = {color[0] / 2.55f, color[1] - 128, color[2] - 128};
    }
}

// `part` has come from the end of the world's pipeline to the model's space.
CmmStatus addPluginModel(CmmLinkState& part, const CmmLinkState& world,
                         const CmmWcsModelSet& models, const CmmStagePtr& gamut) {
    const CmmXmlElement& model = *models.gamutMap.procedure;
    CmmPluginBindings bindings;
    bindings.gamut = gamut;
    if (wantsAnchors(model, "Dst")) {
        // The space 0 is never read, because addInputStages sets 'XYZ ' before it converts
        // anything.
        CmmLinkState device = startIn(0);
        CMM_TRY(addInputStages(device, models, part.currentSpace, CMM_INTENT_PERCEPTUAL));
        bindAnchors(bindings, model, "Dst", *device.pipeline, models.device.subtractive);
    }
    // A world that begins in a connection space has no device; sRGB stands in for one.
    CmmLinkState source = startIn(CmmSignature("sRGB"));
    if (!world.pipeline->empty()) {
        // The world's pipeline goes into a new list, so that the conversion below is added to the
        // copy and not to the world itself.
        source.pipeline->append(world.pipeline);
        source.currentSpace = world.currentSpace;
    }
    CMM_TRY(CmmSpaceConvert(source, part.currentSpace));
    // There is no device model for the source, so the channel count decides: more than three are
    // taken for inks, and with fewer than three no corners are bound.
    if (const uint32_t channels = source.pipeline->inputs(); channels >= 3)
        bindAnchors(bindings, model, "Src", *source.pipeline, channels > 3);

    CmmStagePtr stage;
    CMM_TRY(CmmPluginModelBuild(stage, model, bindings));
    // The current space stays as it is, since the model gives its colours in the space in which it
    // takes them.
    part.pipeline->append(stage);
    return CMM_OK;
}

CmmStatus addGamutStages(CmmLinkState& part, const CmmLinkState& world,
                         const CmmWcsModelSet& models, const CmmStagePtr& gamut, uint32_t intent) {
    const CmmWcsGamutMap& map = models.gamutMap;
    // Procedure and profile both expect their colours in the space of the map, so this conversion
    // comes before the choice. If both are present, the procedure wins.
    CMM_TRY(CmmSpaceConvert(part, map.space));
    if (map.procedure)
        return addPluginModel(part, world, models, gamut);
    CmmLink link{.intent = intent};
    return CmmInputStagesAdd(part, *map.profile, link);
}

CmmStatus addOutputStages(CmmLinkState& part, const CmmLinkState& world,
                          const CmmWcsModelSet& models, uint32_t intent) {
    // The last stages come first: the gamut mapping needs the boundary of the printer.
    CmmObjectList device;
    CmmStagePtr gamut;
    // Without a mapping nobody uses the boundary, and the device stages are not asked for it.
    const bool mapped = models.gamutMap.procedure || models.gamutMap.profile;
    CMM_TRY(
        addDevice(device, models.device, CmmDirection::FromPcs, intent, mapped ? &gamut : nullptr));
    if (mapped)
        CMM_TRY(addGamutStages(part, world, models, gamut, intent));
    if (models.appearance) {
        CmmStagePtr stage;
        CMM_TRY(CmmCam02InverseCreate(stage, *models.appearance));
        CMM_TRY(CmmSpaceConvert(part, kJab));
        part.pipeline->append(stage);
        part.currentSpace = kXyz;
    }
    // Printer stages start from 'Jab ', the others from 'XYZ '. The appearance stage ends in 'XYZ
    // ', so behind it a printer needs one more conversion.
    CMM_TRY(CmmSpaceConvert(part, isPrinter(models.device.kind) ? kJab : kXyz));
    part.pipeline->append(device.elements());
    return CMM_OK;
}

CmmStatus addStages(CmmLinkState& state, const CmmProfile& profile, CmmDirection direction,
                    uint32_t intent) {
    const CmmTagEntry* entry = CmmProfileTagFind(profile, CMM_WCS_TAG);
    if (!entry)
        return CMM_NO_WCS_MODEL;
    // The size is checked before the read, so that an oversized entry is never loaded.
    if (entry->size > CMM_WCS_MAX_BYTES)
        return CMM_TOO_LARGE;
    std::vector<uint8_t> tag;
    CMM_TRY(CmmProfileTagRead(profile, *entry, tag));
    const bool input = direction == CmmDirection::ToPcs;
    CmmWcsModelSet models;
    // A source uses no gamut mapping, so its documents are parsed without access to files.
    CMM_TRY(CmmWcsModelsLoad(models, tag, intent, input ? CmmFileReader() : state.files));
    const CmmIccHeader& header = profile.header;
    if (models.device.kind == CmmDeviceKind::None)
        return CMM_UNSUPPORTED_KIND;
    if (models.device.samples.inputs != CmmSpaceChannels(header.colorSpace))
        return CMM_WRONG_MODEL;

    CmmLinkState part = startIn(state.currentSpace);
    CMM_TRY(input ? addInputStages(part, models, header.pcs, intent)
                  : addOutputStages(part, state, models, intent));
    // Up to here `state` has only been read, so every early return above leaves it unchanged.
    // Pipeline and current space must change together, as the next profile goes on from both.
    state.pipeline->append(part.pipeline->elements());
    state.currentSpace = input ? header.pcs : header.colorSpace;
    state.hasModels = true;
    return CMM_OK;
}

}  // namespace

CmmStatus CmmWcsModelsLoad(CmmWcsModelSet& models, std::span<const uint8_t> tag, uint32_t intent,
                           const CmmFileReader& files) {
    Ranges ranges;
    CMM_TRY(readRanges(tag, ranges));
    std::optional<CmmWcsDevice> device;
    CMM_TRY(parseRange(device, tag, ranges[CMM_SLOT_DEVICE]));
    if (!device)
        return CMM_WRONG_MODEL;
    // Replaces whatever an earlier call left in `models`, optional parts included.
    models = {std::move(*device), {}, {}};
    CMM_TRY(parseRange(models.appearance, tag, ranges[CMM_SLOT_APPEARANCE]));

    // Higher intents repeat the four: 5 chooses like 1, relative colorimetric.
    const Range range = ranges[gamutSlot(ranges, intent % 4)];
    std::optional<CmmWcsGamutMap> map;
    CMM_TRY(parseRange(map, tag, range, files));
    if (map)
        models.gamutMap = std::move(*map);
    // An empty range just means no mapping; a range that held another kind of document is an
    // error.
    return map || range.size == 0 ? CMM_OK : CMM_WRONG_GAMUT_MODEL;
}

CmmStatus CmmWcsStagesAdd(CmmLinkState& state, const CmmProfile& profile, CmmDirection direction,
                          uint32_t intent) {
    return CmmGuard([&] { return addStages(state, profile, direction, intent); });
}
