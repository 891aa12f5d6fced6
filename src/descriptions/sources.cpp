/*
 * Finds the files of a description, loads them and limits how much they may bring in. locateFile
 * turns a name into a path on disk; open or include then loads that path and hands out views into
 * an entry of files_, which is why entries are only added. The number of includes and the bytes of
 * added text run up over the whole life of the object, and passing a limit throws.
 */
#include "descriptions/sources.h"

#include "foundation/failure.h"

namespace {

// Up to and with the last separator.
std::u16string_view folderOf(std::u16string_view path) {
    // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so a bare name has an
    // empty folder.
    return path.substr(0, path.find_last_of(u"\\/") + 1);
}

// The path as it is on disk; empty when it leads to no regular file.
cmnString onDisk(std::u16string_view path) {
    platformFile file;
    if (ImxFileOpen(path, IMX_FILE_READ | IMX_FILE_REGULAR, file) == ERROR_SUCCESS)
        return path;
    // The exact spelling failed, so the folder is listed and the first name that differs only in
    // case wins.
    cmnString found(folderOf(path));
    std::vector<std::u16string> names;
    platformFolderFiles(found.empty() ? u"." : found.view(), names);
    for (const std::u16string& name : names) {
        if (cmnEqualNoCase(name, path.substr(found.size()))) {
            found.append(name);
            return found;
        }
    }
    return {};
}

}  // namespace

void cfgSources::addFolderOf(std::u16string_view path) {
    const std::u16string_view folder = folderOf(path);
    if (!folder.empty() && std::find(folders_.begin(), folders_.end(), folder) == folders_.end())
        folders_.emplace_back(folder);
}

cmnString cfgSources::locateFile(std::u16string_view name) const {
    const bool rooted = name.find(u':') != name.npos || name.find_first_of(u"\\/") == 0;
    cmnString found = rooted ? onDisk(name) : cmnString();
    for (size_t i = 0; found.empty() && i < folders_.size(); ++i) {
        cmnString path = folders_[i];
        path.append(name);
        found = onDisk(path);
    }
    return found;
}

cfgSources::File cfgSources::open(std::u16string_view path) {
    Opened& file = files_.emplace_back();
    file.path = path;
    if (file.content.open(path) != ERROR_SUCCESS)
        throw cmnException("cfgSources::open", "Open failed; nm: %ls", path);
    return {file.path, {reinterpret_cast<const char*>(file.content.data()), file.content.size()}};
}

cfgSources::File cfgSources::include(std::u16string_view path, size_t depth) {
    if (depth > maxIncludeDepth)
        throw cmnException("cfgSources::include", "Includes nested too deeply; nm: %ls", path);
    countInclude(path);
    // The include is counted before the file is opened, but its size can only be charged
    // afterwards.
    const File file = open(path);
    spend(file.text.size());
    return file;
}

void cfgSources::countInclude(std::u16string_view name) {
    if (++includes_ > maxIncludes)
        throw cmnException("cfgSources::include", "Too many includes; nm: %ls", name);
}

void cfgSources::spend(uint64_t bytes) {
    spent_ += bytes;
    if (spent_ > maxAddedText)
        throw cmnException("cfgSources::spend", "Too much included and expanded text");
}
