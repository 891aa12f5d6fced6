#pragma once

#include <string_view>

#include "descriptions/reading.h"
#include "platform/file.h"

// The files of one description while it is loaded: where they are looked for, and how much they may
// bring in. Paths and texts stay valid as long as this object. Failures throw cmnException.
class cfgSources {
  public:
    static constexpr uint32_t maxIncludeDepth = 32;
    static constexpr uint32_t maxIncludes = 1024;
    static constexpr uint64_t maxAddedText = 16 << 20;  // bytes included and expanded

    struct File {
        std::u16string_view path;
        std::string_view text;
    };

    // Appends to the search list the folder that a path lies in or ends with; nothing for a bare
    // name, and for a folder that is listed.
    void addFolderOf(std::u16string_view path);

    // The path of a regular file, or of a link to one; empty when there is none. A name that begins
    // at a root is tried as it is, then any name in the folders of the search list. Drivers come
    // from systems that don't tell letter cases apart, so a file's name may differ in them.
    cmnString locateFile(std::u16string_view name) const;

    // The description itself, which may be longer than what it includes.
    File open(std::u16string_view path);
    // A file that it includes; `depth` files are open around it.
    File include(std::u16string_view path, size_t depth);
    // For an include that was looked for in vain, and counts as empty.
    void countInclude(std::u16string_view name);
    // To be called before a macro's text is put in.
    void spend(uint64_t bytes);

  private:
    struct Opened {
        cmnString path;
        platformFileContent content;
    };
    cfgVector<cmnString> folders_;
    cfgList<Opened> files_;
    uint32_t includes_ = 0;
    uint64_t spent_ = 0;
};
