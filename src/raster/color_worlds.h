#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "bitmap/format.h"
#include "device/imo.h"
#include "foundation/memory.h"

class pntBitmap;
class xpsProfile;
struct pntPlane_t;

// Colours, planes and profiles as device modules and the imaging services take them.
//
// False when the record can't hold the colour, or not exactly.
bool pntColorRecord(const pntColor_t& color, IMO_COLOR& record);
// Of a plane whose pixels are in memory.
IMO_PLANE pntPlaneRecord(const pntPlaneFormat_t& format, const pntPlane_t& plane);
// Whether colours can be converted in such a plane: whole samples of 8 or 16 bits, nothing else.
bool pntIsConvertible(const pntPlaneFormat_t& format);
// Null when it can't be read; throws without memory.
cmnBlock<uint8_t[]> pntProfileData(xpsProfile& profile, uint32_t& size);

// Converts colours between profiles in place of a device module that doesn't. Both profiles are
// named by their ids (pntColorSpace); the transform of a pair is built at its first use, and those
// used last are kept. What the profiles don't allow is an event and a false answer. For one thread.
class pntOutCmm {
  public:
    // A world takes a megabyte, from inks to inks 15, and long documents may bring a profile with
    // each image: beyond `worldBytes` the worlds that were used longest ago are let go.
    explicit pntOutCmm(
        uint64_t worldBytes = 256 << 20);  // throws when the colour system can't be started
    ~pntOutCmm();
    pntOutCmm(const pntOutCmm&) = delete;
    pntOutCmm& operator=(const pntOutCmm&) = delete;

    // The profile has its id and stays until it is removed. Its data is read at its first use.
    bool profileAdd(xpsProfile& profile);
    void profileRemove(const xpsProfile& profile);

    // The destination's encoding and channel count say what is wanted.
    bool convertColor(uint32_t sourceSpace, const pntColor_t& source, uint32_t destinationSpace,
                      pntColor_t& destination);
    // From the space and format of one bitmap to those of another of the same size. Alpha comes
    // along. Throws when anything but the profiles is in the way.
    bool convertImage(const pntBitmap& source, pntBitmap& destination);

  private:
    struct ContextDeleter {
        void operator()(ImxCmmContext* context) const { ImxCmmDeinit(context); }
    };
    struct WorldDeleter {
        void operator()(ImxCmmWorld* world) const { ImxCmmWorldDestroy(world); }
    };
    using World = std::unique_ptr<ImxCmmWorld, WorldDeleter>;

    ImxCmmWorld* findWorld(uint32_t sourceSpace, uint32_t destinationSpace);
    World makeWorld(uint32_t sourceSpace, uint32_t destinationSpace);

    std::unique_ptr<ImxCmmContext, ContextDeleter> cmm_;
    uint64_t worldBytes_;
    std::unordered_map<uint32_t, xpsProfile*> profiles_;
    struct MapNode {
        uint32_t source, destination;
        World world;
    };
    std::vector<MapNode> worlds_;  // the one used last at the end
};
