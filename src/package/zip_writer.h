#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "foundation/memory.h"
#include "foundation/stream.h"
#include "package/options.h"
#include "package/zip_backing.h"
#include "package/zip_format.h"

class opcZip;
struct opcZipMember;
class opcZipMemberStream;

// Writes a zip archive, member after member. Failures leave an event. An archive that lost a byte
// on the way never finishes with success.
class opcZipWriter : public cmnHeapObject {
  public:
    // Holds a reference to the stream and writes at its position.
    opcZipWriter(cmnStream* stream, const opcOptions& options);
    ~opcZipWriter();

    // A stream for the data of a new member; its close() tells whether all went well. Null while
    // the stream of another member is open, for a name that exists already and on failure. A member
    // whose stream is aborted, or fails, is not in the archive.
    cmnRef<cmnStream> memberCreate(std::u16string_view name, bool compress);
    // Copies a member's bytes as they are when they have the wanted form, else decoded or encoded.
    bool memberCopy(opcZip& source, opcZipMember& member, std::u16string_view name, bool compress);
    // False for more than 65535 bytes.
    bool setComment(std::string_view bytes);
    // Writes the directory. Nothing can be written afterwards.
    bool finish();

  private:
    friend class opcZipMemberStream;
    bool begin(std::u16string_view name, zipEntry& entry);
    bool put(const void* data, size_t n);
    bool put(const std::string& bytes) { return put(bytes.data(), bytes.size()); }
    bool putData(const zipDataRef& data);
    void complete(zipEntry&& entry);
    cmnRef<cmnStream> create(std::u16string_view name, zipEntry&& entry, bool compress);

    cmnRef<cmnStream> stream_;
    opcOptions options_;
    zipBacking backing_;
    std::vector<zipEntry> entries_;
    std::unordered_set<std::string> names_;  // in lower case
    std::string comment_;
    opcZipMemberStream* open_ = nullptr;
    uint64_t position_;  // in the stream
    bool failed_ = false;
    bool finished_ = false;
};
