// Every profile of a world but the first and the last is used twice: as the goal of one link and as
// the source of the next. Device links and abstract profiles lead forward as a whole, and are used
// once.
//
// A profile is applied through its WCS models, or through its lookup table for the intent or,
// without one, through its curves and colorants. Between the profiles colours are in a connection
// space, XYZ or Lab, where white and black points are fitted to each other.
#include "color/profiles/link.h"

#include "color/profiles/icc.h"
#include "color/profiles/matrix.h"
#include "color/profiles/preserve.h"
#include "color/profiles/tables.h"
#include "color/wcs/profile.h"
#include "color/wcs/stages.h"

namespace {

constexpr uint32_t kXyz = CmmSignature("XYZ "), kLab = CmmSignature("Lab "),
                   kRgb = CmmSignature("RGB "), kGray = CmmSignature("GRAY"),
                   kCmyk = CmmSignature("CMYK");
constexpr uint32_t kLink = CmmSignature("link"), kAbstract = CmmSignature("abst"),
                   kSpace = CmmSignature("spac"), kDisplay = CmmSignature("mntr");
constexpr uint32_t kToPcs = CmmSignature("A2B0"), kFromPcs = CmmSignature("B2A0");
constexpr uint32_t kVersion4 = 0x04000000;

bool leadsForward(const CmmProfile& profile) {
    return profile.header.deviceClass == kLink || profile.header.deviceClass == kAbstract;
}

// A colour space without tables: the engine's own formulas serve it.
bool isBareSpace(const CmmProfile& profile, const CmmTagEntry* table) {
    return profile.header.deviceClass == kSpace && !table &&
           CmmSpaceIsBuiltIn(profile.header.colorSpace);
}

uint32_t headerIntent(const CmmProfile& profile) {
    const uint32_t intent = profile.header.intent & 0xFFFF;
    return intent <= CMM_INTENT_ABSOLUTE ? intent : CMM_INTENT_PERCEPTUAL;
}

// Perceptual tables of version 4 put black at the black of a reference medium; all else has it at
// 0.
bool liftsBlack(const CmmProfile& profile, const CmmTagEntry* table, uint32_t intent) {
    return table && intent == CMM_INTENT_PERCEPTUAL && profile.header.version >= kVersion4;
}

// White and black of the medium, where the intent asks for them.
CmmStatus addMediumStages(CmmLinkState& state, const CmmProfile& profile, CmmDirection direction,
                          uint32_t intent, uint32_t flags) {
    if (intent == CMM_INTENT_RELATIVE && (flags & CMM_FLAG_RELATIVEBLACKCOLORIMETRIC) &&
        CmmProfileTagFind(profile, CmmSignature("bkpt"))) {
        CMM_TRY(CmmSpaceConvert(state, kXyz));
        CMM_TRY(CmmBlackPointStageAdd(*state.pipeline, profile, direction));
    }
    if (intent == CMM_INTENT_ABSOLUTE && profile.header.deviceClass != kDisplay &&
        CmmProfileTagFind(profile, CmmSignature("wtpt"))) {
        CMM_TRY(CmmSpaceConvert(state, kXyz));
        CMM_TRY(CmmMediaWhiteAdd(*state.pipeline, profile, direction));
    }
    return CMM_OK;
}

// Decides which stages the flags ask for, and with that what has to travel along.
void planPreservation(CmmLink& link, const CmmProfile* source, const CmmProfile& destination) {
    const uint32_t from = source ? source->header.colorSpace : 0;
    const uint32_t to = destination.header.colorSpace;
    const bool black = to == kCmyk && CmmLutTagFind(destination, kToPcs, CMM_INTENT_RELATIVE);
    if (!black)
        link.flags &= ~uint32_t(CMM_FLAG_PRESERVE_K);
    if (!black || from != kCmyk)
        link.flags &= ~uint32_t(CMM_FLAG_KEEPBLACK);
    if (!CmmSpaceHasPrimaries(from) || !CmmSpaceHasPrimaries(to))
        link.flags &= ~uint32_t(CMM_FLAG_PUREPRIMARIES);
    link.carriesLab = (link.flags & CMM_FLAG_PRESERVE_K) && from != kCmyk;
    if ((link.flags & (CMM_FLAG_KEEPBLACK | CMM_FLAG_PUREPRIMARIES)) ||
        ((link.flags & CMM_FLAG_PRESERVE_K) && from == kCmyk))
        link.carriedSpace = from;
}

CmmStatus addPreservation(CmmLinkState& state, const CmmProfile& profile, const CmmLink& link) {
    const uint32_t source = link.carriedSpace;
    // Whoever is not the last to use the device values hands them on.
    const auto laterUse = [&](uint32_t later) { return (link.flags & later) != 0; };
    if (link.flags & CMM_FLAG_PRESERVE_K) {
        const bool handOn = laterUse(CMM_FLAG_KEEPBLACK | CMM_FLAG_PUREPRIMARIES);
        CMM_TRY(link.carriesLab ? CmmKPreserveAdd(state, profile, CmmKSource::Lab, false)
                                : CmmKPreserveAdd(state, profile, CmmKSource::Cmyk, handOn));
    }
    if (link.flags & CMM_FLAG_KEEPBLACK)
        CMM_TRY(CmmKeepBlackAdd(state, profile, laterUse(CMM_FLAG_PUREPRIMARIES)));
    if (link.flags & CMM_FLAG_PUREPRIMARIES)
        CmmPurePrimariesAdd(state, source);
    return CMM_OK;
}

// ---- A profile by its ICC tags

CmmStatus addInputTags(CmmLinkState& state, const CmmProfile& profile, CmmLink& link,
                       uint32_t intent) {
    const CmmIccHeader& header = profile.header;
    CmmObjectList& pipeline = *state.pipeline;
    const CmmTagEntry* table = CmmLutTagFind(profile, kToPcs, intent);
    if (isBareSpace(profile, table))
        return CMM_OK;
    if (table) {
        CMM_TRY(CmmLutStagesAdd(pipeline, profile, *table, header.colorSpace, header.pcs));
        state.currentSpace = header.pcs;
    } else if (leadsForward(profile) || header.deviceClass == kSpace) {
        return CMM_TAG_MISSING;
    } else if (header.colorSpace == kRgb) {
        CMM_TRY(CmmTrcStagesAdd(pipeline, profile, CmmDirection::ToPcs, 3));
        CMM_TRY(CmmColorantMatrixAdd(pipeline, profile, CmmDirection::ToPcs));
        state.currentSpace = kXyz;
    } else if (header.colorSpace == kGray) {
        CMM_TRY(CmmTrcStagesAdd(pipeline, profile, CmmDirection::ToPcs, 1));
        state.currentSpace = header.pcs == kXyz ? kXyz : kLab;
        CmmGrayInputAdd(pipeline, state.currentSpace);
    } else {
        return CMM_TAG_MISSING;
    }
    if (leadsForward(profile))
        return CMM_OK;
    link.inputBlackLifted = liftsBlack(profile, table, intent);
    if (header.deviceClass == kSpace)
        return CMM_OK;
    return addMediumStages(state, profile, CmmDirection::ToPcs, intent, link.flags);
}

CmmStatus addOutputTags(CmmLinkState& state, const CmmProfile& profile, const CmmLink& link,
                        uint32_t intent) {
    const CmmIccHeader& header = profile.header;
    CmmObjectList& pipeline = *state.pipeline;
    const CmmTagEntry* table = CmmLutTagFind(profile, kFromPcs, intent);
    if (isBareSpace(profile, table))
        return CmmSpaceConvert(state, header.colorSpace);

    const bool blackLifted = liftsBlack(profile, table, intent);
    if (intent == CMM_INTENT_PERCEPTUAL && blackLifted != link.inputBlackLifted &&
        link.inputVersion != 0 && header.version != 0) {
        CMM_TRY(CmmSpaceConvert(state, kXyz));
        CmmPerceptualBlackAdd(pipeline, blackLifted);
    }
    CMM_TRY(addMediumStages(state, profile, CmmDirection::FromPcs, intent, link.flags));
    if (link.carriesLab) {
        CMM_TRY(CmmSpaceConvert(state, kLab));
        pipeline.append(CmmDataBufferCreate(3, 6));
    }

    if (table) {
        CMM_TRY(CmmSpaceConvert(state, header.pcs));
        CMM_TRY(CmmLutStagesAdd(pipeline, profile, *table, header.pcs, header.colorSpace));
    } else if (header.colorSpace == kRgb) {
        CMM_TRY(CmmSpaceConvert(state, kXyz));
        CMM_TRY(CmmColorantMatrixAdd(pipeline, profile, CmmDirection::FromPcs));
        CMM_TRY(CmmTrcStagesAdd(pipeline, profile, CmmDirection::FromPcs, 3));
    } else if (header.colorSpace == kGray) {
        const uint32_t pcs = header.pcs == kXyz ? kXyz : kLab;
        CMM_TRY(CmmSpaceConvert(state, pcs));
        CmmGrayOutputAdd(pipeline, pcs);
        CMM_TRY(CmmTrcStagesAdd(pipeline, profile, CmmDirection::FromPcs, 1));
    } else {
        return CMM_TAG_MISSING;
    }
    state.currentSpace = header.colorSpace;
    return addPreservation(state, profile, link);
}

// ---- A profile by its WCS models

bool usesModels(const CmmProfile& profile, const CmmLink& link) {
    return (link.flags & CMM_FLAG_WCS) && CmmProfileTagFind(profile, CMM_WCS_TAG);
}

// The models preserve nothing: what has travelled along for the tags' sake is left behind. On
// failure the state is as it was.
CmmStatus addOutputModels(CmmLinkState& state, const CmmProfile& profile, const CmmLink& link,
                          uint32_t intent) {
    CmmLinkState trial = state;
    trial.pipeline = std::make_shared<CmmObjectList>(*state.pipeline);
    if (link.inputBlackLifted) {
        CMM_TRY(CmmSpaceConvert(trial, kXyz));
        CmmPerceptualBlackAdd(*trial.pipeline, false);
    }
    CMM_TRY(CmmWcsStagesAdd(trial, profile, CmmDirection::FromPcs, intent));
    state = std::move(trial);
    return CMM_OK;
}

template <class Function>
CmmStatus orElse(CmmStatus models, Function addTags) {
    if (!CmmIsFaultOfData(models))
        return models;
    const CmmStatus tags = addTags();
    return CmmIsFaultOfData(tags) ? models : tags;
}

}  // namespace

const CmmTagEntry* CmmLutTagFind(const CmmProfile& profile, uint32_t family, uint32_t intent) {
    // Absolute colorimetry is relative colorimetry with another white.
    const uint32_t table = intent == CMM_INTENT_ABSOLUTE ? CMM_INTENT_RELATIVE : intent;
    const CmmTagEntry* tag = nullptr;
    if (table == CMM_INTENT_RELATIVE || table == CMM_INTENT_SATURATION)
        tag = CmmProfileTagFind(profile, family + table);
    return tag ? tag : CmmProfileTagFind(profile, family);
}

CmmStatus CmmSpaceConvert(CmmLinkState& state, uint32_t to) {
    if (state.currentSpace == to)
        return CMM_OK;
    if (!CmmSpaceIsBuiltIn(state.currentSpace) || !CmmSpaceIsBuiltIn(to))
        return CMM_CANNOT_JOIN;
    CMM_TRY(CmmSpaceStagesAdd(state.pipeline, state.currentSpace, to));
    state.currentSpace = to;
    return CMM_OK;
}

CmmStatus CmmInputStagesAdd(CmmLinkState& state, const CmmProfile& profile, CmmLink& link) {
    const CmmIccHeader& header = profile.header;
    CmmObjectList& pipeline = *state.pipeline;
    uint32_t intent = link.intent == CMM_INTENT_DEFAULT ? headerIntent(profile) : link.intent;
    if (intent > CMM_INTENT_ABSOLUTE)
        intent = CMM_INTENT_PERCEPTUAL;
    state.intent = intent;
    if (state.profilesAdded++ == 0) {
        state.inputSpace = state.currentSpace = header.colorSpace;
        pipeline.setChannels(CmmSpaceChannels(header.colorSpace));
    } else {
        CMM_TRY(CmmSpaceConvert(state, header.colorSpace));
    }

    const uint32_t channels = CmmSpaceChannels(header.colorSpace);
    if (link.carriedSpace != 0 && !leadsForward(profile))
        pipeline.append(CmmDataBufferCreate(channels, 2 * channels));

    link.inputVersion = header.version;
    const auto addTags = [&] { return addInputTags(state, profile, link, intent); };
    if (!usesModels(profile, link) || leadsForward(profile) || header.deviceClass == kSpace)
        return addTags();
    return orElse(CmmWcsStagesAdd(state, profile, CmmDirection::ToPcs, intent), addTags);
}

CmmStatus CmmOutputStagesAdd(CmmLinkState& state, const CmmProfile& profile, const CmmLink& link) {
    uint32_t intent = link.intent == CMM_INTENT_DEFAULT ? state.intent : link.intent;
    if (intent == CMM_INTENT_DEFAULT)
        intent = headerIntent(profile);
    state.intent = intent;
    state.profilesAdded++;

    if (link.flags & CMM_FLAG_DESATURATE)
        CMM_TRY(CmmGamutDesaturateAdd(state, profile));
    const auto addTags = [&] { return addOutputTags(state, profile, link, intent); };
    if (!usesModels(profile, link) ||
        isBareSpace(profile, CmmLutTagFind(profile, kFromPcs, intent)))
        return addTags();
    return orElse(addOutputModels(state, profile, link, intent), addTags);
}

CmmStatus CmmPipelineAddProfile(CmmLinkState& state, uint32_t intent, uint32_t flags,
                                const CmmProfile& first, const CmmProfile* second) {
    const bool begins = !state.pipeline;
    if (begins)
        state.pipeline = std::make_shared<CmmObjectList>();
    if (begins && second && first.header.deviceClass == kAbstract)
        return CMM_CANNOT_JOIN;
    const bool toLink = second && second->header.deviceClass == kLink;
    if (!begins && toLink && second->header.colorSpace != state.currentSpace)
        return CMM_CANNOT_JOIN;

    CmmLink link{.intent = intent, .flags = flags};
    // What led forward as the goal of the last link is done; a device link goes on from the device
    // values that are there.
    const bool addFirst = begins || !(leadsForward(first) || toLink);
    if (second && !leadsForward(*second))
        planPreservation(link, addFirst && !leadsForward(first) ? &first : nullptr, *second);
    if (addFirst)
        CMM_TRY(CmmInputStagesAdd(state, first, link));
    if (!second)
        return CMM_OK;
    if (leadsForward(*second))
        return CmmInputStagesAdd(state, *second, link);
    // Behind a device link the next profile usually only says what its device values are.
    if (first.header.deviceClass == kLink && second->header.colorSpace == state.currentSpace)
        return CMM_OK;
    return CmmOutputStagesAdd(state, *second, link);
}
