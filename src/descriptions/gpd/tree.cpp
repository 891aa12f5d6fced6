/*
 * Keeps the nodes of the tree as entries are added, and finally puts the options in search order.
 * Each node's steps_ holds its attributes and switches, and for the root its features, in one
 * sequence for evaluation; attributes_ points into that list. Things are made on first mention and
 * found again by name afterwards, so a later mention doesn't change their place. Names are views
 * of the map keys, which must therefore outlive them.
 */
#include "descriptions/gpd/tree.h"

#include <iterator>
#include <utility>

#include "foundation/containers.h"

cfgGPD::Node::Node() = default;
cfgGPD::Node::~Node() = default;

// The old step must go before its iterator is dropped from attributes_. Other iterators stay valid
// because steps_ is a linked list.
void cfgGPD::Node::attributeAdd(Attribute attribute) {
    const auto before = std::find_if(attributes_.begin(), attributes_.end(), [&](auto step) {
        return std::get<Attribute>(*step).name == attribute.name;
    });
    if (before != attributes_.end()) {
        steps_.erase(*before);
        attributes_.erase(before);
    }
    attributes_.push_back(steps_.emplace(steps_.end(), std::move(attribute)));
}

// Keeps the commands sorted by index: adding 5 to 2, 5, 9 removes the old 5 and inserts the new
// one before 9.
void cfgGPD::Node::commandSet(Command command) {
    std::erase_if(commands_, [&](const Command& own) { return own.index() == command.index(); });
    const auto later = std::find_if(commands_.begin(), commands_.end(), [&](const Command& own) {
        return own.index() > command.index();
    });
    commands_.insert(later, std::move(command));
}

cfgGPD::Switch& cfgGPD::Node::switchOn(Feature& feature) {
    Switch*& found = switchesByFeature_[cfgText(feature.name)];
    if (!found) {
        found = &switches_.emplace_back(feature);
        steps_.emplace_back(found);
    }
    return *found;
}

cfgGPD::Node& cfgGPD::Switch::caseFor(std::string_view option) {
    if (!option.empty())
        feature.optionNamed(option);
    Node& found = cases[cfgText(option)];
    // The first case serves as fallback until a default case comes; named cases that follow don't
    // displace it.
    if (!fallback || option.empty())
        fallback = &found;
    return found;
}

cfgGPD::Option& cfgGPD::Feature::optionNamed(std::string_view name) {
    const auto [at, isNew] = options.try_emplace(cfgText(name));
    Option& option = at->second;
    if (isNew) {
        option.name = at->first;
        searchOrder.push_back(&option);
    }
    return option;
}

cfgGPD::Feature& cfgGPD::Root::featureNamed(std::string_view name, gpdStandardFeature standard) {
    const auto [at, isNew] = features.try_emplace(cfgText(name));
    Feature& feature = at->second;
    if (isNew) {
        feature.name = at->first;
        feature.index = uint32_t(features.size() - 1);
        feature.standard = standard;
        steps_.emplace_back(&feature);
    }
    return feature;
}

// Options are searched as in a hash table of eight buckets, the latest of each first.
void cfgGPD::Root::complete() {
    // Within a bucket the latest addition comes first: A, B, C in buckets 3, 1, 3 end as B, C, A.
    // A second call would reverse each bucket again, so this must run just once.
    const auto bucket = [](const Option* option) { return cmnHashDjb2::hash(option->name) % 8; };
    for (auto& [name, feature] : features) {
        const cfgVector<const Option*> added = std::exchange(feature.searchOrder, {});
        for (uint32_t i = 0; i < 8; ++i)
            std::copy_if(added.rbegin(), added.rend(), std::back_inserter(feature.searchOrder),
                         [&](const Option* option) { return bucket(option) == i; });
    }
}
