#pragma once

#include <vector>

#include "resource_parts/profile.h"
#include "tree/walkers.h"

// What colours do for the part operations of the brushes that hold them. The profile may be null.

inline void xamlHoldProfile(xpsProfile* profile) {
    if (profile)
        profile->addRef();
}
inline void xamlDropProfile(xpsProfile* profile) {
    if (profile)
        profile->release();
}
inline void xamlCollectPending(xpsProfile* profile, std::vector<opcPart*>& parts) {
    if (profile && !profile->has(opcPartBuiltIn) && profile->addUse() < 2)
        parts.push_back(profile);
}
inline void xamlCountProfile(xpsProfile* profile, xamlStWrite& walker) {
    if (profile)
        walker.countUse(profile);
}
