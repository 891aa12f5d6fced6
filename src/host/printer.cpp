#include "host/printer.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "host/file.h"
#include "platform/file.h"
#include "platform/path.h"

namespace {

constexpr std::u16string_view kValuesFile = u"printer.txt";

std::string lowered(std::string text) {
    for (char& letter : text) {
        if (letter >= 'A' && letter <= 'Z')
            letter = char(letter + 0x20);
    }
    return text;
}

std::string keyOf(std::string_view section, std::string_view name) {
    return lowered(std::string(section) + '\n' + std::string(name));
}

std::string_view trimmed(std::string_view text) {
    constexpr char blanks[] = " \t\r";
    const size_t begin = text.find_first_not_of(blanks);
    return begin == text.npos ? std::string_view()
                              : text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

void appendText(std::vector<uint8_t>& value, std::u16string_view text) {
    for (const char16_t unit : text) {
        value.push_back(uint8_t(unit));
        value.push_back(uint8_t(unit >> 8));
    }
    value.insert(value.end(), 2, 0);
}

// One or more texts in quotes, with commas between them. A list ends with an empty text.
bool readTexts(std::string_view source, std::vector<uint8_t>& value) {
    int count = 0;
    for (;; ++count) {
        const size_t end = source.find('"', 1);
        if (!source.starts_with('"') || end == source.npos)
            return false;
        appendText(value, platformWide(source.substr(1, end - 1)));
        source = trimmed(source.substr(end + 1));
        if (source.empty())
            break;
        if (source[0] != ',')
            return false;
        source = trimmed(source.substr(1));
    }
    if (count > 0)
        appendText(value, {});
    return true;
}

std::u16string textOf(const std::vector<uint8_t>& value) {
    std::u16string text;
    for (size_t i = 0; i + 1 < value.size() && (value[i] || value[i + 1]); i += 2)
        text += char16_t(value[i] | value[i + 1] << 8);
    return text;
}

bool readHex(std::string_view source, std::vector<uint8_t>& value) {
    while (!(source = trimmed(source)).empty()) {
        uint8_t byte = 0;
        const auto [end, error] = std::from_chars(
            source.data(), source.data() + std::min<size_t>(source.size(), 2), byte, 16);
        if (error != std::errc())
            return false;
        value.push_back(byte);
        source.remove_prefix(size_t(end - source.data()));
    }
    return true;
}

bool readNumber(std::string_view source, std::vector<uint8_t>& value) {
    const bool isHex = source.starts_with("0x");
    if (isHex)
        source.remove_prefix(2);
    uint32_t number = 0;
    const char* last = source.data() + source.size();
    const auto [end, error] = std::from_chars(source.data(), last, number, isHex ? 16 : 10);
    for (int shift = 0; shift < 32; shift += 8)
        value.push_back(uint8_t(number >> shift));
    return error == std::errc() && end == last;
}

// What the filter takes a file of the folder for by its name.
bool isDescription(const std::string& name) {
    return name.ends_with(".gpd") || name.ends_with(".ppd");
}
bool isModuleOrSettings(const std::string& name) {
    return name.find("o.dll") != name.npos || name.find("cfg.xml") != name.npos;
}

// The files of a folder, and links that lead nowhere.
bool listFolder(const std::string& folder, std::vector<std::u16string>& names, std::string& error) {
    std::error_code problem;
    for (std::filesystem::directory_iterator at(folder, problem), end; !problem && at != end;
         at.increment(problem)) {
        std::error_code ignored;
        if (at->is_regular_file(ignored) || !at->exists(ignored))
            names.push_back(platformWide(at->path().filename().native()));
    }
    std::sort(names.begin(), names.end());
    if (problem)
        error = hostFailure("read", folder, problem.value());
    return !problem;
}

bool canRead(std::u16string_view path, std::string& error) {
    const std::string name = platformNativePath(path);
    const int descriptor = open(name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    const bool isReadable = descriptor >= 0 && read(descriptor, nullptr, 0) == 0;  // no folder
    const int problem = errno;
    if (descriptor >= 0)
        close(descriptor);
    if (!isReadable)
        error = hostFailure("read", hostNameOf(path), problem);
    return isReadable;
}

}  // namespace

bool hostPrinter::load(const std::string& folder, std::string& error) {
    folder_ = hostPathOf(folder);
    if (!folder_.ends_with(u'/'))
        folder_ += u'/';
    std::vector<std::u16string> names;
    if (!listFolder(folder, names, error) ||
        (std::erase(names, kValuesFile) > 0 && !readValues(error)) || !findAllNamed(names, error))
        return false;

    files_ = {};
    files_.data = jobText(u"DataFile");
    if (files_.data.empty()) {
        const auto found = std::find_if(names.begin(), names.end(), [](const std::u16string& name) {
            return isDescription(lowered(platformNarrow(name)));
        });
        if (found != names.end())
            files_.data = pathOf(*found);
    }
    for (const std::u16string& name : names) {
        if (pathOf(name) != files_.data)
            files_.dependent.push_back(pathOf(name));
    }
    hasDriver_ = !names.empty() || !files_.data.empty();
    return checkFiles(error);
}

// Turns what a value of printer.txt names, a path or one of the folder's files, into a whole path.
bool hostPrinter::findNamed(const std::string& value, const std::vector<std::u16string>& names,
                            std::u16string& file, std::string& error) const {
    const std::u16string named = file;
    if (named.empty())
        return true;
    if (!platformIsPath(named)) {
        const auto found = std::find_if(names.begin(), names.end(), [&](const auto& name) {
            return lowered(platformNarrow(name)) == lowered(platformNarrow(named));
        });
        file = found == names.end() ? std::u16string() : pathOf(*found);
    }
    if (canRead(file, error))
        return true;
    error = "printer.txt: " + value + " names no file that can be read: " + platformNarrow(named);
    return false;
}

// What printer.txt names must be there.
bool hostPrinter::findAllNamed(const std::vector<std::u16string>& names, std::string& error) {
    for (const char16_t* value : {u"DataFile", u"MergedDataFilePath", u"PerUserPrintTicket"})
        if (!findNamed(platformNarrow(value), names, job_[value], error))
            return false;
    for (const auto& [key, bytes] : values_) {
        for (const char* value : {"Ocm", "cfgConfig"}) {  // the filter finds these in the same way
            std::u16string file = textOf(bytes);
            if (key.ends_with('\n' + lowered(value)) && !findNamed(value, names, file, error))
                return false;
        }
    }
    return true;
}

// The filter does without the files that it cannot use.
bool hostPrinter::checkFiles(std::string& error) {
    constexpr size_t pathRoom = 260;  // with the closing NUL
    isBare_ = values_.count(keyOf("", "Ocm")) + values_.count(keyOf("", "cfgConfig")) == 0 &&
              jobText(u"MergedDataFilePath").empty();
    std::vector<std::u16string> files = files_.dependent;
    files.push_back(files_.data);
    for (const std::u16string& file : files) {
        const std::string name = platformNarrow(file), lower = lowered(name);
        if (!isDescription(lower) && !isModuleOrSettings(lower))
            continue;
        isBare_ = false;
        if (file.size() >= pathRoom) {
            error = "the path of a printer's file has 259 characters at most: " + name;
            return false;
        }
        if (!canRead(file, error))
            return false;
    }
    return true;
}

bool hostPrinter::readValues(std::string& error) {
    const std::u16string path = pathOf(kValuesFile);
    if (!canRead(path, error))
        return false;
    std::ifstream file(platformNativePath(path));
    std::string section;
    int number = 1;
    for (std::string line; std::getline(file, line); ++number) {
        constexpr std::string_view mark = "\xEF\xBB\xBF";  // some editors begin UTF-8 with it
        if (number == 1 && line.starts_with(mark))
            line.erase(0, mark.size());
        if (!readLine(trimmed(line), section)) {
            error = "printer.txt, line " + std::to_string(number) + ": " + line;
            return false;
        }
    }
    if (file.bad())
        error = "cannot read " + hostNameOf(path);
    return !file.bad();
}

bool hostPrinter::readLine(std::string_view line, std::string& section) {
    if (line.empty() || line[0] == '#')
        return true;
    if (line[0] == '[') {
        section = line.substr(1, line.size() - 2);
        return line.ends_with(']') &&
               (section == "job" || section == "queue" || section.starts_with("user "));
    }
    const size_t equals = line.find('=');
    if (equals == line.npos)
        return false;
    const std::string_view name = trimmed(line.substr(0, equals));
    const std::string_view source = trimmed(line.substr(equals + 1));
    if (section == "job" || section == "queue") {
        if (source.size() < 2 || !source.starts_with('"') || !source.ends_with('"'))
            return false;
        auto& texts = section == "job" ? job_ : queue_;
        texts[platformWide(name)] = platformWide(source.substr(1, source.size() - 2));
        return true;
    }
    std::vector<uint8_t> value;
    const bool isGood = source.starts_with('"')      ? readTexts(source, value)
                        : source.starts_with("hex ") ? readHex(source.substr(4), value)
                                                     : readNumber(source, value);
    values_[keyOf(section, name)] = std::move(value);
    return isGood;
}

bool hostPrinter::dataValue(std::u16string_view name, std::vector<uint8_t>& value) {
    const auto found = values_.find(keyOf("", platformNarrow(name)));
    if (found == values_.end())
        return false;
    value = found->second;
    return true;
}

bool hostPrinter::userValue(std::u16string_view key, std::u16string_view name,
                            std::vector<uint8_t>& value) {
    const auto found = values_.find(keyOf("user " + platformNarrow(key), platformNarrow(name)));
    if (found == values_.end())
        return false;
    value = found->second;
    return true;
}

bool hostPrinter::driverFiles(platformDriverFiles& files) {
    files = files_;
    return hasDriver_;
}

void hostPrinter::bitmapBegins() {
    if (bitmaps_++)
        return;
    std::vector<std::u16string> names;
    platformFolderFiles(bitmapFolder_ + u'/', names);
    for (const std::u16string& name : names) {
        // Sides have names of their own in a job's page of errors.
        const bool isSide = name.starts_with(u"job000.sht") || name.starts_with(u"job001.sht");
        if (isSide && name.ends_with(u".bmp"))
            platformFileDelete(bitmapFolder_ + u'/' + name);
    }
}

std::u16string hostPrinter::overlayFolder() {
    const std::u16string named = jobText(u"OverlayFolder");
    if (named.empty())
        return bitmapFolder_;
    return platformNativePath(named).starts_with('/') ? named : pathOf(named);
}

void hostPrinter::notWritten(std::u16string_view path, const char* reason) {
    if (writeFailure_.empty())
        writeFailure_ = "cannot write " + hostNameOf(path) + ": " + reason;
}

void hostPrinter::logged(uint32_t, uint32_t, std::u16string_view text) {
    // Names and values from the document must not steer the terminal.
    std::u16string plain(text);
    std::replace_if(
        plain.begin(), plain.end(),
        [](char16_t unit) { return unit < 0x20 || (unit >= 0x7F && unit < 0xA0); }, u' ');
    const std::string line = platformNarrow(plain) + '\n';
    fwrite(line.data(), 1, line.size(), stderr);
}

std::u16string hostPrinter::jobText(std::u16string_view name) const {
    const auto found = job_.find(std::u16string(name));
    return found == job_.end() ? std::u16string() : found->second;
}
