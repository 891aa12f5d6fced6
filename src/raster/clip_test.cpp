#include "raster/clip.h"

#include <doctest/doctest.h>

#include <functional>
#include <random>

#include "geometry/test_shapes.h"

namespace {

constexpr int32_t kBandX = 7;  // masks count their words from here
constexpr cmnRectInt kArea{kBandX, -20, kBandX + 150, 80};

// What may be drawn inside a rectangle under a clip.
Pixels allowed(const pntClip::Stack& clips, const cmnRectInt& drawn) {
    Pixels out(kArea.x1 - kArea.x0, kArea.y1 - kArea.y0);
    pntBitmapFeral all(maskFormat(), kArea);
    all.alloc();
    const cmnRectInt rect = cmnRectIntersectTo(drawn, clips.rect());
    if (cmnRectIsEmpty(rect))
        return out;
    all.clearRect(rect);
    if (const pntBitmap* mask = clips.mask())
        all.copyRect(*mask, rect, rect, pntRopAnd);
    all.settle();
    for (int y = 0; y < out.height; ++y)
        for (int x = 0; x < out.width; ++x)
            out.at(x, y) = all.planes[0].data[all.planes[0].stride * y + x / 8] >> (7 - x % 8) & 1;
    return out;
}

struct Narrowing {
    cmnRect rect;
    enum { Rect, Shape, Hole, Full } kind;

    // The answer is the part of `drawn` that is left.
    cmnRectInt push(pntClip::Stack& clips, const cmnRectInt& drawn) const {
        if (kind == Rect || kind == Shape) {
            xamlGeometry geometry(rect);
            if (kind == Shape)
                geometry.shape.points[1].y += 30;
            geometry.localBounds({}, cmnRectUnbounded);
            TestScan context;
            return clips.pushGeometry(geometry, context, kBandX, drawn);
        }
        pntBitmapFeral bitmap(maskFormat(), cmnRectRoundNearest(rect));
        bitmap.alloc();
        bitmap.clearRect(bitmap.rect());
        if (kind == Hole)
            bitmap.planes[0].fillRect(maskFormat().planes[0], {5, 5, 30, 25});
        clips.pushBitmap(bitmap);
        return cmnRectIntersectTo(drawn, bitmap.rect());
    }
};

}  // namespace

TEST_CASE("each clip cuts what those around it leave, until it is popped") {
    std::mt19937 random(5);
    std::uniform_real_distribution<float> column(kArea.x0, kArea.x1), row(kArea.y0, kArea.y1);
    std::uniform_real_distribution<float> size(30, 150);
    pntClip::Stack clips(maskFormat());
    clips.push(kArea);

    int wrong = 0, covered = 0;
    std::function<void(int, const cmnRectInt&)> nest = [&](int depth, const cmnRectInt& drawn) {
        const Pixels outer = allowed(clips, drawn);
        for (int round = 0; round < 8; ++round) {
            const float x = column(random) - 20, y = row(random) - 20;
            const Narrowing clip{{x, y, x + size(random), y + size(random)},
                                 static_cast<decltype(Narrowing::kind)>(round % 4)};
            pntClip::Stack alone(maskFormat());
            alone.push(kArea);
            Pixels expected = allowed(alone, clip.push(alone, kArea));
            for (size_t i = 0; i < expected.set.size(); ++i)
                expected.set[i] &= outer.set[i];

            const cmnRectInt left = clip.push(clips, drawn);
            wrong += allowed(clips, left) != expected;
            covered += expected.count() != 0;
            if (clip.kind == Narrowing::Shape && expected.count())
                wrong += (clips.mask()->x - kBandX) % 32 != 0;
            if (depth < 4)
                nest(depth + 1, left);
            clips.pop();
            wrong += allowed(clips, drawn) != outer;
        }
    };
    nest(1, kArea);
    CHECK(wrong == 0);
    CHECK(covered > 100);
    CHECK(clips.rect() == kArea);
}

TEST_CASE("a clip that narrows nothing keeps the one in force; an empty one stops all drawing") {
    TestScan context;
    pntClip::Stack clips(maskFormat());
    clips.push({0, 0, 100, 100});
    const auto push = [&](std::u16string_view data) {
        const auto shape = parseShape(data);
        shape->localBounds({}, cmnRectUnbounded);
        return clips.pushGeometry(*shape, context, 0, {0, 0, 100, 100});
    };
    push(u"M 0,0 L 90,0 0,90 Z");
    const pntBitmap* mask = clips.mask();
    REQUIRE(mask);
    CHECK(push(u"M 10,10 L 20,10 20,20 10,20 Z") == cmnRectInt{10, 10, 20, 20});
    CHECK(clips.mask() == mask);

    for (const auto data :
         {u"M 30.6,30.6 L 30.9,30.6 30.6,30.9 Z", u"M 200,200 L 300,200 250,250 Z",
          u"M 200,200 L 300,200 300,300 200,300 Z"}) {
        CHECK(cmnRectIsEmpty(push(data)));
        CHECK(cmnRectIsEmpty(clips.rect()));
        clips.pop();
        CHECK(clips.mask() == mask);
    }
    clips.pop();
    CHECK(clips.mask() == mask);
    clips.pop();
    CHECK(clips.mask() == nullptr);
}
