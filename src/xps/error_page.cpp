// Each event is a paragraph, of which all lines but the first are indented. Lines end at white
// space, and inside a word only when it is longer than a line. When the page has no room for all,
// it has the newest, which tell why a job has failed, and its first line says how many are missing.
#include "xps/error_page.h"

#include <algorithm>

#include "foundation/attempt.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/factory.h"
#include "opentype/font_file.h"
#include "package/archive_parts.h"
#include "platform/utf.h"
#include "resource_parts/font.h"
#include "xps/page.h"

namespace {

constexpr char location[] = "xpsErrorLog::attach";
constexpr std::u16string_view sentinelText = u"ErrorReplaceSentinel";
// In UTF-16 units, not characters.
constexpr size_t longestEvent = 2048;
// In ems.
constexpr float lineStep = 1.5f, eventGap = 0.5f, indent = 1.5f, descent = 0.25f;

// The origin is in the coordinates of the sentinel, at the start of the baseline.
struct Line {
    cmnString text;
    cmnVec2 origin;
};

// How much of the text goes into a line of that width; at least one character.
size_t lineLength(const cmnOtf& font, std::u16string_view text, float width, float size) {
    // Zero means that not even the first word fits; then the word is cut.
    if (const size_t words = font.textFit(text, width, size))
        return words;
    const char16_t* next = text.data();
    // Grows by whole characters, so a surrogate pair is not split, and returns the last length
    // that fitted. It ends at the latest with the whole text, for which textFit has just given 0.
    // A first character that is too wide is returned all the same, or breakLines would never
    // advance.
    for (size_t length = 0;; length = static_cast<size_t>(next - text.data())) {
        platformDecodeCharacter(next, text.data() + text.size());
        const std::u16string_view longer(text.data(), next);
        if (font.textFit(longer, width, size) < longer.size())
            return length ? length : longer.size();
    }
}

std::vector<Line> breakLines(const std::vector<std::u16string>& events, const xamlGlyphsRun& style,
                             float width) {
    const cmnOtf font(style.font->name(), style.font->openStream(opcOpenRead).get(), style.face);
    std::vector<Line> lines;
    float y = style.origin.y;
    for (const std::u16string& event : events) {
        float x = style.origin.x;
        for (std::u16string_view text = cmnTrim(event); !text.empty();) {
            // Here width is the x at which lines end, not their length. With width 750, origin 50
            // and size 10, a first line has 700 and the following ones, indented by 15, have 685.
            const size_t length = lineLength(font, text, width - x, style.emSize);
            lines.push_back({text.substr(0, length), {x, y}});
            text = cmnTrim(text.substr(length));
            x = style.origin.x + indent * style.emSize;
            y += lineStep * style.emSize;
        }
        // With size 10 and y 100, an event of two lines stands at 100 and 115, and the next one
        // starts at 135.
        y += eventGap * style.emSize;
    }
    return lines;
}

}  // namespace

xpsErrorLog::xpsErrorLog(const cmnErrorLog& log) {
    for (const cmnErrorLog::Event& event : log) {
        std::u16string text = platformWide(event.text.get());
        // Shortens to the limit, or a little less where the cut would go through a character.
        text.resize(platformWholeCharacters(text.data(), std::min(text.size(), longestEvent)));
        // Line breaks and tabs become spaces one for one, so each event stays a single paragraph.
        std::replace_if(
            text.begin(), text.end(), [](char16_t c) { return c < u' '; }, u' ');
        events_.push_back(std::move(text));
    }
}

bool xpsErrorLog::attach(xpsPage& page) const {
    if (!page.xamlLoad())
        return cmnFail(cmnAboutParts, cmnFailed, location,
                       "Failed to digest and load page contents for error page template");
    for (xamlIterator at(*page.root()); at.current(); at.next()) {
        auto* const glyphs = dynamic_cast<xamlGlyphs*>(at.current());
        if (glyphs && glyphs->run().text == sentinelText) {
            // The sentinel gives the style, the parent and the place, so it is unlinked only
            // afterwards. The loop ends here, as its iterator stands on the removed element;
            // further sentinels would stay.
            eventsLayout(*glyphs, page.root()->contentBox);
            glyphs->unlink();
            return true;
        }
    }
    cmnErrorLog::Add(cmnAboutParts, cmnFailed, cmnRecord, location,
                     "Failed to locate insertion point (%ls) in error page template", sentinelText);
    return true;
}

void xpsErrorLog::eventsLayout(xamlGlyphs& sentinel, cmnRect box) const {
    cmnMatrix toPage, fromPage;
    // Collects the transforms from the inside out. It starts at the parent because the new canvas
    // becomes a child of that. The inverse brings the box into the coordinates of the lines;
    // without an inverse, the box is used as it is.
    for (const xamlElement* at = sentinel.parent(); at; at = at->parent())
        if (const xamlMatrix* transform = at->renderTransform())
            toPage.multiply(transform->matrix);
    if (toPage.invert(&fromPage))
        fromPage.transformRect(&box);

    xamlGlyphsRun run = sentinel.run();
    // The indices belong to the glyphs of the sentinel's own text.
    run.indices.clear();
    // The right margin is as wide as the left one.
    const float width = static_cast<float>(cmnRectPixelWidth(box)) - run.origin.x;
    const auto isBelow = [&](const Line& line) {
        return line.origin.y + descent * run.emSize > box.y1;
    };
    std::vector<Line> lines = breakLines(events_, run, width);
    // Each round drops one more event and breaks all lines anew. Of five events with missing at 2,
    // the vector takes the last four and its first becomes the heading, which leaves the newest
    // three. At least the last event remains.
    for (size_t missing = 1; missing < events_.size() && std::ranges::any_of(lines, isBelow);
         ++missing) {
        std::vector<std::u16string> newest(events_.begin() + missing - 1, events_.end());
        newest[0] = platformWide(std::to_string(missing) + " more before these:");
        lines = breakLines(newest, run, width);
    }
    // What is still too low, such as the end of a single long event, is cut off.
    std::erase_if(lines, isBelow);

    const cmnRef<xamlCanvas> canvas = xamlFactory::makeCanvas();
    for (const Line& line : lines) {
        run.text = line.text;
        run.origin = line.origin;
        canvas->appendChild(xamlFactory::makeGlyphs(run, sentinel.fill().copy().ref()));
    }
    sentinel.parent()->insertChildAfter(sentinel, canvas);
}
