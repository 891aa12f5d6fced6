#pragma once

#include "foundation/matrix.h"
#include "tree/color.h"
#include "xps/marks/sources.h"
#include "xps/marks/watermark.h"

class cfgBase;
class xamlCanvas;
struct xamlGlyphsRun;

// A line of text in a font that the ticket carries. The system has no fonts of its own: without one
// in the ticket, nothing is drawn.
class ptPageWatermarkText final : public ptPageWatermark {
  public:
    static constexpr ptWord option = ptKeyword(u"Text");

    explicit ptPageWatermarkText(const ptNode& feature);
    ptPageWatermarkText(const ptPageWatermarkText& source, ptTicket& owner)
        : ptPageWatermark(source, owner), color_(source.color_), font_(source.font_) {}

    void prepare(xpsMarkSources& sources) override;

    // The text before it is turned, in 1/96 inch, with the pen's start at 0, 0. Requires a font.
    struct Line {
        struct Character {
            std::u16string_view text;
            float pen;
        };
        ptVector<Character> inked;
        cmnRect ink = cmnRectEmpty;
    };
    Line measure(const cfgBase& configuration) const;

    std::unique_ptr<ptElement> clone(ptTicket& owner) const override {
        return std::make_unique<ptPageWatermarkText>(*this, owner);
    }

  private:
    enum Parameter {
        FontSize = OwnParameters,
        Angle,
        FontColor,
        Transparency,
        Text,
        Font,
        Outline,
        Bold,
        Italic,
    };
    static const ptOptions& options();
    void draw(xpsPage& page, ptTicket* ticket, const cmnRect& area) const override;

    bool isOn(Parameter which) const noexcept { return parameter(which).integer() != 0; }
    float rotation() const noexcept;
    // Without text and origin.
    xamlGlyphsRun runOf(const cfgBase& configuration) const;
    void addRuns(xamlCanvas& canvas, const cfgBase& configuration, const Line& line,
                 const cmnMatrix& transform) const;

    xamlColor_t color_;
    const xpsMarkSources::Font* font_ = nullptr;
};
