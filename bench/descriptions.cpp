// Loading printer descriptions, beside `wc -w` on the same file: those named on the command line,
// else a PPD and a GPD file at two sizes each, whose rates should be alike.

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "descriptions/gpd/gpd.h"
#include "descriptions/ppd/ppd.h"
#include "measure.h"
#include "platform/file.h"

namespace {

void measure(const std::string& path) {
    const std::u16string wide = platformWide(path);
    // The description is a temporary, so its destruction is timed along with the loading. Whatever
    // does not end in .gpd is read as a PPD.
    const double load = bestSeconds([&] {
        if (path.ends_with(".gpd"))
            cfgGPD{wide};
        else
            cfgPPD{wide};
    });
    const auto count = [](const std::string& file) {
        // The quotes keep a path with blanks in one piece for the shell.
        const std::string command = "wc -w '" + file + "' >/dev/null";
        return bestSeconds([&] { return std::system(command.c_str()); });
    };
    const double words = count(path) - count("/dev/null");  // less the start of the program
    report(std::filesystem::path(path).filename().c_str(),
           std::filesystem::file_size(path) / load / 1e6, "MB/s", words / load, "wc -w");
}

// The default names Choice0, which the loop writes as its first option. Each option gets a command
// of several lines and a German translation under the same key.
std::string ppdFeature(const std::string& name) {
    std::string text = "*OpenUI *" + name + "/A feature: PickOne\n*Default" + name + ": Choice0\n";
    for (int i = 0; i < 10; ++i) {
        const std::string option = name + " Choice" + std::to_string(i);
        text += "*" + option + "/A choice: \"\n  <</Setting 1 /Other (text)>> setpagedevice\"\n" +
                "*End\n*de." + option + "/Eine Wahl: \"\"\n";
    }
    return text + "*CloseUI: *" + name + "\n";
}

// The command refers to the macro ESCAPE, so the text is complete only behind the header that
// main() writes.
std::string gpdFeature(const std::string& name) {
    std::string text = "*Feature: " + name + "\n{\n";
    for (int i = 0; i < 10; ++i)
        text += "    *Option: Choice" + std::to_string(i) +
                "\n    {\n        *rcNameID: 1000\n        *Command: CmdSelect\n        {\n"
                "            *Order: DOC_SETUP.10\n            *Cmd: =ESCAPE \"&l\" %d{1} \"H\"\n"
                "        }\n    }\n";
    return text + "}\n";
}

}  // namespace

int main(int count, char** arguments) {
    for (int i = 1; i < count; ++i)
        measure(arguments[i]);
    std::u16string folder;
    // Files named on the command line replace the generated ones.
    if (count > 1 || platformTemporaryFolder(folder) != ERROR_SUCCESS)
        return 0;
    // Ten times the features make about ten times the bytes. If the time for one feature grew with
    // their number, the larger file would show a lower rate.
    for (const int features : {500, 5000}) {
        std::string ppd, gpd = "*MasterUnits: PAIR(600, 600)\n*Macros: { ESCAPE: \"<1B>\" }\n";
        for (int i = 0; i < features; ++i) {
            ppd += ppdFeature("Feature" + std::to_string(i));
            gpd += gpdFeature("Feature" + std::to_string(i));
        }
        const std::string path =
            platformNativePath(folder) + std::to_string(features) + "_features";
        // The stream is a temporary that ends with the statement, so the file is written out and
        // closed before measure() opens it.
        std::ofstream(path + ".ppd") << ppd;
        std::ofstream(path + ".gpd") << gpd;
        measure(path + ".ppd");
        measure(path + ".gpd");
    }
}
