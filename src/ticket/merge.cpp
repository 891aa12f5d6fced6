// What holds for a page are the settings of its own ticket, completed from its document's,
// completed from the job's.
#include "foundation/containers.h"
#include "ticket/classify.h"
#include "ticket/settings/duplex.h"
#include "ticket/settings/nup.h"
#include "ticket/settings/sheet.h"
#include "ticket/ticket.h"

cmnRef<ptTicket> ptTicket::merge(const ptTicket& lower) noexcept try {
    // Copies that nobody holds go when all copies take more than this.
    constexpr size_t limit = size_t{64} << 20;
    const auto found = merged_.find(lower.sequence_);
    if (found != merged_.end())
        return found->second;

    const auto ticket = cmnRef<ptTicket>::share(new ptTicket(lower, false));
    ticket->completeFrom(*this);
    if (mergedWeight_ > limit) {
        std::erase_if(merged_, [](const auto& entry) { return entry.second->references() == 1; });
        mergedWeight_ = 0;
        for (const auto& entry : merged_)
            mergedWeight_ += entry.second->weight_;
    }
    merged_.emplace(lower.sequence_, ticket);
    mergedWeight_ += ticket->weight_;
    return ticket;
} catch (const std::exception&) {
    return {};
}

cmnRef<ptTicket> ptTicket::merge(ptTicket* higher, ptTicket* lower, bool* failed) noexcept {
    if (!higher || !lower || higher == lower)
        return cmnRef<ptTicket>::share(lower ? lower : higher);
    const cmnRef<ptTicket> merged = higher->merge(*lower);
    if (!merged)
        *failed = true;
    return merged;
}

void ptTicket::completeFrom(const ptTicket& higher) {
    cmnSet declared;
    for (const xmlNamespace* ns : namespaces_)
        declared.set(ns->id());
    for (const xmlNamespace* ns : higher.namespaces_)
        if (!declared.test(ns->id()))
            namespaces_.push_back(ns);
    weight_ += higher.weight_;

    // An entry may be markup in one ticket and a setting in the other: then, too, the own one wins.
    std::array<bool, ptIdCount> isOwn;
    for (uint32_t id = 0; id < ptIdCount; ++id) {
        const ptElement* setting = higher.settings_[id].get();
        const xmlName_t name = setting ? setting->name().in(names()) : xmlName_t();
        isOwn[id] =
            settings_[id] || findEntry(ptKindFeature, name) || findEntry(ptKindProperty, name);
    }
    // Collation of the whole job overrules what other tickets ask of documents, not what its own
    // does.
    if (get<ptJobCollate>()) {
        isOwn[ptIdDocumentCollate] = true;
    } else if (higher.get<ptJobCollate>() && get<ptDocumentCollate>()) {
        settings_[ptIdDocumentCollate].reset();
        isOwn[ptIdDocumentCollate] = false;
    }
    for (const ptNode::Owner& node : higher.root_.children()) {
        const uint32_t id = ptClassify(node->kind(), node->name());
        if (!findEntry(node->kind(), node->name()) && !(id < ptIdCount && isOwn[id]))
            root_.appendChild(node->clone());
    }
    indexEntries();
    resolve(root_);
    for (uint32_t id = 0; id < ptIdCount; ++id)
        if (higher.settings_[id] && !isOwn[id])
            settings_[id] = higher.settings_[id]->clone(*this);
    if (exceptions_.empty())
        for (const auto& entry : higher.exceptions_)
            exceptions_.push_back(entry->clone(*this));

    // What holds for the whole job leaves no room for what documents ask.
    if (get<ptJobNUp>())
        settings_[ptIdDocumentNUp].reset();
    if (get<ptJobDuplex>())
        settings_[ptIdDocumentDuplex].reset();
    dropUnusedParameters();
    copyRelations(higher, opcKindTicket);
}
