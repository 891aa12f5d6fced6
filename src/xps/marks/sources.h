#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "foundation/meter.h"
#include "foundation/ref.h"
#include "opentype/font_file.h"
#include "resource_parts/font.h"
#include "resource_parts/image.h"
#include "xps/marks/embedded.h"
#include "xps/marks/source_file.h"

class ovlCore;
class xpsPackage;

// What the watermarks and overlays of a job are drawn from. Each is opened once, however many
// tickets name it, and stays as long as the package. Files are opened as the job's user. Data that
// tickets carry is known by itself: by what name they call it makes no difference.
class xpsMarkSources {
  public:
    explicit xpsMarkSources(xpsPackage& package);
    ~xpsMarkSources();

    struct Font {
        explicit Font(xpsFont& font);
        const cmnRef<xpsFont> part;
        const cmnOtf metrics;
    };
    // Throws when the data is no font.
    const Font& font(std::u16string_view family, const ptEmbedded& data);
    // From the data, else from the file. Null when it is no image; throws when the file can't be
    // opened.
    xpsImage* image(std::u16string_view file, const ptEmbedded& data);
    // Likewise, but null when there is no first page to be had. Throws, after an event, when the
    // job's overlays are too much.
    ovlCore* overlay(std::u16string_view file, const ptEmbedded& data);

  private:
    struct ByText {
        bool operator()(const ptEmbedded& a, const ptEmbedded& b) const noexcept {
            return a.text() < b.text();
        }
    };
    template <class Value>
    using ByData = std::map<ptEmbedded, Value, ByText>;
    template <class Value>
    struct Sources {
        Value& of(std::u16string_view file, const ptEmbedded& data) {
            return data.text().empty() ? files[std::u16string(file)] : embedded[data];
        }
        std::map<std::u16string, Value> files;
        ByData<Value> embedded;
    };
    // The data's bytes, else the file.
    cmnRef<cmnStream> open(std::u16string_view file, const ptEmbedded& data,
                           uint64_t readable = UINT64_MAX) const;
    // A part over the stream; null, after an event, when it holds nothing of that kind.
    template <class Part>
    Part* makePart(std::u16string_view label, cmnStream& data, uint32_t kind) const;
    void payForOverlay(cmnStream& data);

    xpsPackage& package_;
    const std::shared_ptr<xpsSourceFile::Open> openFiles_;
    ByData<Font> fonts_;
    Sources<xpsImage*> images_;  // in the part table's hands
    Sources<std::unique_ptr<ovlCore>> overlays_;
    cmnAllowance forOverlays_ = cmnAllowance::ofPage(0);  // for looking at them
};
