#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "foundation/containers.h"
#include "foundation/memory.h"
#include "foundation/stream.h"
#include "package/options.h"
#include "package/zip_backing.h"
#include "package/zip_format.h"
#include "package/zip_input.h"
#include "package/zip_member.h"

// A member of an archive that is read.
struct opcZipMember : zipEntry, cmnHeapObject, cmnHashNode<std::string_view> {
    std::string_view key() const override { return name; }
    bool matches(std::string_view wanted) const override { return cmnEqualNoCase(wanted, key()); }
    // The data, which must be there, decoded; null when it is known to be damaged.
    cmnRef<cmnStream> streamOpen();

    zipDataRef data;     // null until the member is first opened
    zipCheckRef check;   // comes with the data, where CRCs are compared
    zipAgainRef again;   // comes with the data, too
    bool plain = false;  // the data is held decoded, or is stored
};

// Reads a zip archive. One whose stream can be positioned tells its members through its directory.
// Any other is read front to back, as far as somebody asks; what is passed on the way is kept, so
// that all members found so far can be opened at any time and in any order.
//
// Damaged archives throw cmnException, as a rule after an event.
class opcZip : public cmnHeapObject {
  public:
    using Names = std::span<const std::u16string_view>;

    // Holds a reference to the stream, which nobody else may use from now on.
    opcZip(cmnStream* stream, const opcOptions& options);
    ~opcZip();

    // The first of several alternative names that is there, or null; names are compared without
    // regard to ASCII case. Reads on by at most `limit` members in search of it.
    opcZipMember* memberFind(Names names, uint32_t& index, uint32_t limit);
    // Visits every member's name, for which an archive that is still arriving is read to its end.
    void eachMember(const std::function<void(std::string_view name)>& visit);
    // The member's data, decoded. With `random` the stream is good at seeking, as long as the
    // archive's budget for decoded data lasts.
    cmnRef<cmnStream> memberOpen(opcZipMember& member, bool random);
    // The member's data as the archive holds it, or as `plain` tells.
    zipDataRef memberData(opcZipMember& member);
    // From now on what is kept goes to temporary files as soon as it is more than that.
    void limitMemory(size_t bytes) { backing_.limitMemory(bytes); }

    // An archive that was read front to back must have a directory that agrees with what was met.
    // In any archive, no data that was read may have turned out damaged. False when that is not so;
    // the event, if any, names the member.
    bool checkIntegrity();

    uint32_t memberCount() const { return members_->count(); }

  private:
    using Table = cmnHash<opcZipMember, std::string_view, cmnHashNoCase>;
    struct Directory;

    Directory centralDirLocate(uint64_t archiveSize);
    void centralDirLoad(Table& table, zipInput& input, uint64_t directoryOffset);
    void centralEndLoad(zipInput& input, uint32_t entries, uint64_t directoryOffset);
    static void requireNew(const Table& table, const std::string& name);
    void openDirectory();
    void checkOverlaps(uint64_t directoryOffset) const;
    void checkMember(const zipEntry& central) const;
    void checkDirectory();

    opcZipMember* walk();
    void setData(opcZipMember& member, zipDataRef data) const;
    bool keepData(opcZipMember& member);
    bool copyKnown(zipBacking::Sink& sink, uint64_t size);
    bool copyToDescriptor(zipBacking::Sink& sink, zipEntry& entry);
    bool holdDecoded(opcZipMember& member);

    cmnRef<cmnStream> stream_;
    opcOptions options_;
    zipBacking backing_;
    uint64_t decodedInFiles_ = 0;
    const zipAgainRef inflatedAgain_;
    std::unique_ptr<Table> members_;
    std::optional<zipInput> arriving_;  // while the archive is read front to back
    bool complete_ = false;             // all members are known
    bool damaged_ = false;              // nothing more can be read front to back
    uint64_t dataEnd_ = 0;              // where the directory starts, when that is known
};
