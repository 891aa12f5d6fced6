#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>

#include "bitmap/format.h"
#include "device/imo.h"

class pntBitmap;
class xpsProfile;

// Converts colours between profiles in place of a device module that doesn't. Both profiles are
// named by their ids (pntColorSpace); the transform of a pair is built at its first use and kept.
// Whatever fails is an event and a false answer. For one thread.
class pntOutCmm {
  public:
    pntOutCmm();  // throws when the colour system can't be started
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
    // along.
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
    std::unordered_map<uint32_t, xpsProfile*> profiles_;
    std::unordered_map<uint64_t, World> worlds_;  // by both ids, the destination's above
};
