#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "foundation/ref.h"
#include "opentype/font_file.h"
#include "resource_parts/font.h"
#include "resource_parts/image.h"
#include "xps/marks/embedded.h"

class ovlCore;
class xpsPackage;

// What the watermarks and overlays of a job are drawn from. Each is opened once, however many
// tickets name it, and stays as long as the package. Files are opened as the job's user.
class xpsMarkSources {
  public:
    explicit xpsMarkSources(xpsPackage& package);
    ~xpsMarkSources();

    struct Font {
        explicit Font(xpsFont& font);
        const cmnRef<xpsFont> part;
        const cmnOtf metrics;
    };
    // The first data that comes for a family counts. Throws when it is no font.
    const Font& font(std::u16string_view family, const ptEmbedded& data);
    // Likewise for a file's name; without data the file is read. Null when it is no image; throws
    // when the file can't be opened.
    xpsImage* image(std::u16string_view file, const ptEmbedded& data);
    // From the data, else from the file. Null when there is no first page to be had.
    const ovlCore* overlay(std::u16string_view file, const ptEmbedded& data);

  private:
    template <class Value>
    using ByName = std::map<std::u16string, Value>;
    struct ByText {
        bool operator()(const ptEmbedded& a, const ptEmbedded& b) const noexcept {
            return a.text() < b.text();
        }
    };
    template <class File>
    cmnRef<cmnStream> open(std::u16string_view file) const;

    xpsPackage& package_;
    std::map<const xpsFont*, Font> fonts_;
    ByName<xpsImage*> imageFiles_;  // in the part table's hands
    ByName<std::unique_ptr<ovlCore>> overlayFiles_;
    std::map<ptEmbedded, std::unique_ptr<ovlCore>, ByText> embeddedOverlays_;
};
