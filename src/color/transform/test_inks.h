#pragma once

#include "color/profiles/test_profiles.h"

// A printer of `inks` colorants, 2 or 3, each of which alone darkens the paper by 60 on the scale
// of 0 to 255, evenly.
inline std::shared_ptr<CmmProfile> inkProfile(int inks) {
    auto profile =
        emptyProfile(CmmSignature("prtr"), inks == 2 ? CmmSignature("2CLR") : CmmSignature("CMY "),
                     CmmSignature("Lab "));
    Bytes table;
    table.u32({CmmSignature("mft1"), 0}).u8({inks, 3, 2, 0});
    table.u32({0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x10000});
    const auto addCurves = [&](int count) {
        for (int i = 0; i < 256 * count; ++i)
            table.u8({i});
    };
    addCurves(inks);
    for (int corner = 0; corner < 1 << inks; ++corner)
        table.u8({255 - 60 * __builtin_popcount(corner), 128, 128});
    addCurves(3);
    REQUIRE(CmmProfileTagSet(*profile, CmmSignature("A2B0"), table.data) == CMM_OK);
    return profile;
}
