#pragma once

#include "xps/marks/watermark.h"

class xpsImage;

// An image that the ticket carries, or a file that it names.
class ptPageWatermarkImage final : public ptPageWatermark {
  public:
    static constexpr ptWord option = ptPrivate(u"Image");

    explicit ptPageWatermarkImage(const ptNode& feature);
    ptPageWatermarkImage(const ptPageWatermarkImage& source, ptTicket& owner)
        : ptPageWatermark(source, owner), image_(source.image_), size_(source.size_) {}

    // What is no image leaves the feature to the device; a file that can't be opened fails the
    // ticket.
    void prepare(xpsMarkSources& sources) override;

    std::unique_ptr<ptElement> clone(ptTicket& owner) const override {
        return std::make_unique<ptPageWatermarkImage>(*this, owner);
    }

  private:
    enum Parameter { ScaleWidth = OwnParameters, ScaleHeight, Transparency, File };
    static const ptOptions& options();
    void draw(xpsPage& page, ptTicket* ticket, const cmnRect& area) const override;

    xpsImage* image_ = nullptr;  // the package's
    cmnVec2 size_;               // the image's own, in 1/96 inch
};
