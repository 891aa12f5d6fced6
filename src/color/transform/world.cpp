// The profiles' stages are chained, sampled and let go; what remains is the pair of tables and a
// profile that describes the world as a device link, with the 16-bit table as its 'A2B0'.
#include "color/transform/world.h"

#include <algorithm>

namespace {

// Puts a profile's tags one behind the other, each padded to four bytes.
void setTags(CmmProfile& profile, std::span<const CmmTagData> tags) {
    profile.tags.resize(tags.size());
    profile.data.clear();
    for (size_t i = 0; i < tags.size(); i++) {
        const std::vector<uint8_t>& data = tags[i].data;
        profile.tags[i] = {tags[i].signature, uint32_t(data.size()), uint32_t(profile.size())};
        profile.data.insert(profile.data.end(), data.begin(), data.end());
        profile.data.resize((profile.data.size() + 3) / 4 * 4);
    }
    profile.header.size = uint32_t(profile.size());
}

CmmStatus makeLinkProfile(CmmWorld& world, const CmmLinkState& state, const CmmIccHeader& first) {
    world.link = CmmProfileCreate();
    CmmIccHeader& header = world.link.header;
    header.cmmType = first.cmmType;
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

    CmmMemStream table(size_t(world.pair.table16.tagSize() + 3) / 4 * 4);
    CMM_TRY(CmmTablePairWrite(world.pair, table));
    std::vector<CmmTagData> tags{
        {CmmSignature("A2B0"), {table.bytes().begin(), table.bytes().end()}}};
    for (const uint32_t signature :
         {CmmSignature("pseq"), CmmSignature("desc"), CmmSignature("cprt")}) {
        const auto tag = std::find_if(state.tags.begin(), state.tags.end(), [&](const auto& t) {
            return t.signature == signature && !t.data.empty();
        });
        if (tag != state.tags.end())
            tags.push_back(*tag);
    }
    setTags(world.link, tags);
    return CMM_OK;
}

CmmStatus linkProfiles(CmmLinkState& state, std::span<const CmmProfilePtr> profiles,
                       std::span<const uint32_t> intents, uint32_t& flags) {
    const auto intent = [&](size_t link) {
        return link < intents.size() ? intents[link] : CMM_INTENT_DEFAULT;
    };
    if (profiles.size() == 1) {
        uint32_t unused = flags;
        CMM_TRY(CmmPipelineAddProfile(state, intent(0), unused, *profiles[0], nullptr));
        return CmmWorldProfileInfo(state, *profiles[0]);
    }
    for (size_t i = 0; i + 1 < profiles.size(); i++) {
        CMM_TRY(
            CmmPipelineAddProfile(state, intent(i), flags, *profiles[i], profiles[i + 1].get()));
        CMM_TRY(CmmWorldProfileInfo(state, *profiles[i]));
    }
    return CmmWorldProfileInfo(state, *profiles.back());
}

CmmStatus build(CmmWorld& world, std::span<const CmmProfilePtr> profiles,
                std::span<const uint32_t> intents, uint32_t flags) {
    if (profiles.empty() || std::count(profiles.begin(), profiles.end(), nullptr) != 0)
        return CMM_INVALID;
    CmmLinkState state;
    state.profileCount = uint32_t(profiles.size());
    CMM_TRY(linkProfiles(state, profiles, intents, flags));
    CMM_TRY(CmmWorldDescribe(state));
    if (!state.pipeline)
        return CMM_INVALID;

    world.inputs = state.pipeline->inputs();
    world.outputs = state.pipeline->outputs();
    CMM_TRY(CmmTablePairCreate(world.pair, world.inputs, world.outputs, CmmWorldQuality(flags)));
    const bool restricted =
        !(flags & CMM_FLAG_WHOLE_RANGE) && CmmSpaceChannels(state.inputSpace) <= 3;
    const CmmInputRange range = CmmWorldInputRange(state);
    CMM_TRY(CmmTablePairFill(world.pair, state.pipeline, restricted ? &range : nullptr));
    CMM_TRY(makeLinkProfile(world, state, profiles[0]->header));
    if (flags & CMM_FLAG_KEEP_PIPELINE)
        world.pipeline = std::move(state.pipeline);
    return CMM_OK;
}

}  // namespace

CmmStatus CmmWorldCreate(CmmWorldPtr& world, std::span<const CmmProfilePtr> profiles,
                         std::span<const uint32_t> intents, uint32_t flags) {
    world.reset();
    return CmmGuard([&] {
        auto made = std::make_shared<CmmWorld>();
        CMM_TRY(build(*made, profiles, intents, flags));
        world = std::move(made);
        return CMM_OK;
    });
}

CmmInputRange CmmWorldInputRange(const CmmLinkState& state) {
    switch (state.inputSpace) {
        case CmmSignature("RGBd"):
            // 0 to 1 in the 16-bit code of linear RGB, which has room for more.
            if (state.currentSpace == state.inputSpace)
                return {};
            return {
                {15.937743f, 15.937743f, 15.937743f}, {47.813229f, 47.813229f, 47.813229f}, true};
        case CmmSignature("XYZ "):
            return {{0, 0, 0}, {122.935501f, 127.5f, 105.174744f}, true};  // up to the D50 white
        case CmmSignature("Yxy "):
            return {{0, 0, 0}, {127.5f, 255, 255}};
        default:
            return {};
    }
}
