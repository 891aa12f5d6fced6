// The profiles' stages are chained, sampled and let go; what remains is the pair of tables.
#include "color/transform/world.h"

#include <algorithm>

#include "color/profiles/description.h"
#include "color/profiles/icc.h"
#include "color/profiles/link.h"

namespace {

// Reads the spaces, the intent and the tags that linking left in the state, so it must run after
// linkProfiles. The identity fields come from the first profile alone.
CmmStatus describe(CmmWorld& world, const CmmLinkState& state, const CmmIccHeader& first) {
    world.link = CmmProfileCreate();
    CmmIccHeader& header = world.link.header;
    header.cmmType = first.cmmType;
    // The major version stands in the top byte: this is version 2.
    header.version = 0x02000000;
    header.deviceClass = CmmSignature("link");
    header.colorSpace = state.inputSpace;
    header.pcs = state.currentSpace;
    header.date = first.date;
    header.platform = first.platform;
    header.manufacturer = first.manufacturer;
    header.model = first.model;
    header.intent = state.intent;
    header.illuminant = first.illuminant;
    header.creator = CmmSignature("KEL ");
    for (const CmmTagRecord& tag : state.tags)
        CMM_TRY(CmmProfileTagSet(world.link, tag.signature, tag.data));
    return CMM_OK;
}

// Each profile but the last is added together with its successor, so n profiles make n - 1 links:
// A, B, C give A with B, then B with C. CmmWorldProfileInfo still sees every profile once, in
// order. The list must not be empty, because of back().
CmmStatus linkProfiles(CmmLinkState& state, std::span<const CmmProfilePtr> profiles,
                       std::span<const uint32_t> intents, uint32_t flags) {
    // Intents are counted by link, not by profile; with two profiles only the first is read.
    const auto intent = [&](size_t link) {
        return link < intents.size() ? intents[link] : CMM_INTENT_DEFAULT;
    };
    // A lone profile, such as a device link, has no successor, and the loop below would add
    // nothing for it.
    if (profiles.size() == 1) {
        CMM_TRY(CmmPipelineAddProfile(state, intent(0), flags, *profiles[0], nullptr));
        return CmmWorldProfileInfo(state, *profiles[0]);
    }
    for (size_t i = 0; i + 1 < profiles.size(); i++) {
        CMM_TRY(
            CmmPipelineAddProfile(state, intent(i), flags, *profiles[i], profiles[i + 1].get()));
        CMM_TRY(CmmWorldProfileInfo(state, *profiles[i]));
    }
    return CmmWorldProfileInfo(state, *profiles.back());
}

// Needs a pipeline in the state, whose channel counts size the tables.
CmmStatus CmmWorldEvaluatorBuild(CmmWorld& world, const CmmLinkState& state, uint32_t flags) {
    world.inputs = state.pipeline->inputs();
    world.outputs = state.pipeline->outputs();
    uint32_t quality = CmmWorldQuality(flags);
    // What leads from inks to inks has too many bends for the usual grid of four inputs. Searching
    // for the share of black at all its nodes would take seconds, though, and so would models.
    const bool slow = (flags & CMM_FLAG_KEEPBLACK) || state.hasModels;
    // Only a quality of 0 is replaced; any other value from the flags stands. CMYK to CMYK gets 7,
    // CMYK to RGB with its three outputs keeps 0.
    if (quality == 0 && world.inputs == 4 && world.outputs >= 4 && !slow)
        quality = 7;
    CMM_TRY(CmmTablePairCreate(world.pair, world.inputs, world.outputs, quality));
    // CmmInputRange has room for three channels, so spaces with more are sampled whole.
    const bool restricted =
        !(flags & CMM_FLAG_WHOLE_RANGE) && CmmSpaceChannels(state.inputSpace) <= 3;
    const CmmInputRange range = CmmWorldInputRange(state);
    return CmmTablePairFill(world.pair, state.pipeline, restricted ? &range : nullptr, slow);
}

CmmStatus CmmWorldBuild(CmmWorld& world, std::span<const CmmProfilePtr> profiles,
                        std::span<const uint32_t> intents, uint32_t flags,
                        const CmmFileReader& files) {
    // A null anywhere in the list is refused here, since the steps below dereference every profile
    // without asking.
    if (profiles.empty() || std::count(profiles.begin(), profiles.end(), nullptr) != 0)
        return CMM_INVALID;
    CmmLinkState state;
    state.files = files;
    state.profileCount = uint32_t(profiles.size());
    CMM_TRY(linkProfiles(state, profiles, intents, flags));
    CMM_TRY(CmmWorldDescribe(state));
    if (!state.pipeline)
        return CMM_INVALID;
    CMM_TRY(CmmWorldEvaluatorBuild(world, state, flags));
    CMM_TRY(describe(world, state, profiles[0]->header));
    // Moved only now, because sampling reads the stages from the state. Without the flag they go
    // when the state does.
    if (flags & CMM_FLAG_KEEP_PIPELINE)
        world.pipeline = std::move(state.pipeline);
    return CMM_OK;
}

}  // namespace

CmmStatus CmmWorldCreate(CmmWorldPtr& world, std::span<const CmmProfilePtr> profiles,
                         std::span<const uint32_t> intents, uint32_t flags,
                         const CmmFileReader& files) {
    // Cleared first, so a world that the caller passed in does not survive a failure.
    world.reset();
    return CmmGuard([&] {
        const CmmWork work;
        // Built in an object of its own and handed over as const only when every step has
        // succeeded.
        auto made = std::make_shared<CmmWorld>();
        CMM_TRY(CmmWorldBuild(*made, profiles, intents, flags, files));
        world = std::move(made);
        return CMM_OK;
    });
}

CmmStatus CmmWorldLinkProfile(const CmmWorld& world, CmmProfile& profile) {
    return CmmGuard([&] {
        // Rounded up to a multiple of four bytes: 49 becomes 52, and 52 stays.
        CmmMemStream table(size_t(world.pair.table16.tagSize() + 3) / 4 * 4);
        CMM_TRY(CmmTablePairWrite(world.pair, table));
        // Assigned after the table is written, so a failed write leaves the caller's profile as it
        // was. The world's own link stays without a table.
        profile = world.link;
        return CmmProfileTagSet(profile, CmmSignature("A2B0"), table.bytes());
    });
}

CmmInputRange CmmWorldInputRange(const CmmLinkState& state) {
    switch (state.inputSpace) {
        case CmmSignature("RGBd"):
            // 0 to 1 in the 16-bit code of linear RGB, which has room for more.
            if (state.currentSpace == state.inputSpace)
                return {};
            // Times 257 these are the codes 4096 for 0 and 12288 for 1. Values beyond are clamped
            // to the domain, which is why RGBd to itself keeps the whole range above.
            return {
                {15.937743f, 15.937743f, 15.937743f}, {47.813229f, 47.813229f, 47.813229f}, true};
        case CmmSignature("XYZ "):
            // 127.5 stands for 1, so X ends at 0.9642 and Z at 0.8249.
            return {{0, 0, 0}, {122.935501f, 127.5f, 105.174744f}, true};  // up to the D50 white
        case CmmSignature("Yxy "):
            // Y ends at 1 as in XYZ, while the chromaticities use their full scale.
            return {{0, 0, 0}, {127.5f, 255, 255}};
        default:
            return {};
    }
}
