/*
 * Keeps the shared parts of a job in two structures at once: a hash by source name for lookups and
 * a plain list for walking through them. When a lookup finds nothing, the factory makes the part,
 * which enters itself in the table while it is constructed and leaves both structures when it is
 * destroyed. The purge relies on this, as it deletes parts while it walks the list.
 */
#include "package/part_table.h"

#include "foundation/attempt.h"
#include "package/signatures/origin.h"
#include "package/signatures/signature.h"

namespace {

// Kinds of which one part serves all who name it.
bool isShared(uint32_t kind) {
    switch (kind) {
        case opcKindCertificate:
        case opcKindSignatureOrigin:
        case opcKindSignature:
        case opcKindDiscardControl:
        case opcKindFont:
        case opcKindProfile:
        case opcKindJpeg:
        case opcKindObfuscatedFont:
        case opcKindPng:
        case opcKindTicket:
        case opcKindTiff:
        case opcKindJpegXr:
        case opcKindDictionary:
            return true;
        default:
            return false;
    }
}

// What the factory made, now in the table's hands.
opcPartManaged* managed(opcPartOwner<opcPart> part) {
    // Only a part that the table owns leaves its owner as a plain pointer. Another one is deleted
    // with the owner, and the answer is null.
    return dynamic_cast<opcPartManaged*>(part && part->tableOwned() ? part.release() : nullptr);
}

}  // namespace

opcPartOwner<opcPart> opcPartFactory::create(const char16_t* name, uint32_t kind,
                                             opcPackage* package) try {
    switch (kind) {
        case opcKindCertificate:
            return opcPartOwner<opcPart>(new dsCertificate(name, package));
        case opcKindSignatureOrigin:
            return opcPartOwner<opcPart>(new dsOrigin(name, package));
        case opcKindSignature:
            return opcPartOwner<opcPart>(new dsSignature(name, package));
        default:
            return nullptr;
    }
} catch (const std::exception& failure) {
    cmnCaught("opcPartFactory::create", failure);
    return nullptr;
}

opcPartOwner<opcPart> opcPartFactory::createStream(const char16_t*, cmnStream*, uint32_t,
                                                   opcPackage*) {
    return nullptr;
}

opcPartTable::opcPartTable(opcPartFactory& factory, uint32_t buckets)
    : factory_(factory), parts_(buckets) {}

opcPartTable::~opcPartTable() {
    purgePackage(nullptr);
}

void opcPartTable::add(opcPartManaged* part) {
    all_.push_back(part);
    part->tableIndex_ = static_cast<uint32_t>(all_.size() - 1);
    part->table_ = this;
    parts_.add(part);
}

// Fills the gap with the last entry, which takes constant time but changes the order: taking B
// from A, B, C, D leaves A, D, C. When the part is itself the last one, the two assignments change
// nothing.
void opcPartTable::remove(opcPartManaged* part) noexcept {
    parts_.remove(part);
    opcPartManaged* last = all_.back();
    all_[part->tableIndex_] = last;
    last->tableIndex_ = part->tableIndex_;
    all_.pop_back();
    part->table_ = nullptr;
}

opcPartManaged* opcPartTable::partGet(const char16_t* name, uint32_t kind, opcPackage* package) {
    if (!isShared(kind))
        return nullptr;
    // Without a name there is nothing to look up, so such a call goes straight to the factory.
    if (name)
        if (opcPartManaged* part = find(name))
            return part->kind() == kind ? part : nullptr;
    return managed(factory_.create(name, kind, package));
}

// Deleting one part may take others along, so the list is gone through until nothing is left.
template <class Chosen>
void opcPartTable::purge(Chosen&& chosen) {
    for (bool again = true; again;) {
        again = false;
        // The last part moves into the freed slot, so i stays put after a deletion. If the deleted
        // part takes along one at a lower index, the last part lands behind i and is missed; the
        // next pass finds it.
        for (size_t i = 0; i < all_.size();) {
            if (chosen(*all_[i])) {
                delete all_[i];
                again = true;
            } else {
                ++i;
            }
        }
    }
}

void opcPartTable::purgePackage(const opcPackage* package) {
    auto isMember = [package](const opcPartManaged& part) {
        return !package || part.package() == package;
    };
    // No part refers to another any more when the first one goes.
    for (opcPartManaged* part : all_)
        if (isMember(*part))
            part->set(opcPartDiscarded, false);
    // The flags had to go first: clearing relationships releases the related parts, and a
    // discarded one would free its memory at its last release.
    for (size_t i = 0; i < all_.size(); ++i)
        if (isMember(*all_[i]))
            all_[i]->relationshipsClear();
    purge([&](const opcPartManaged& part) {
        return isMember(part) && (part.kind() == opcKindTicket || part.kind() == opcKindDictionary);
    });
    purge(isMember);
}
