// Content of honest pages that need much work.
#pragma once

#include <cmath>
#include <string>

#include "tests/metered_job.h"

// Writes six decimals and no exponent: 0.5 becomes 0.500000. The decimal sign is that of the C
// locale, which has to use a point here, since commas separate the coordinates.
inline std::string number(double value) {
    return std::to_string(value);
}

// Each stroke has a canvas of its own with an opacity, so each is a group to blend. The first
// point moves down from 0 to 1494 while the third moves up from 1500 to 6, so the strokes cross
// one another.
inline std::string transparentStrokes() {
    std::string lines;
    for (int i = 0; i < 250; ++i) {
        lines += "<Canvas Opacity='0.2'><Path Stroke='#1F77B4' Data='M 0,";
        lines += number(i * 6) + " L 220,99 440," + number(1500 - i * 6) + " 660,300 880," +
                 number(i * 5) + " 1120,1500'/></Canvas>";
    }
    return lines;
}

// Each a curve across A4 with a gradient along it.
inline std::string curvedEdges() {
    std::string edges;
    for (int i = 0; i < 2000; ++i) {
        // The starts go from left to right and the ends jump by 37, so the curves cross: for i =
        // 20 the curve leads from 40 to 740 % 700 + 20 = 60. As 37 and 700 share no factor, 700
        // curves in a row have different ends.
        const std::string from = number(i % 700 + 20), to = number(i * 37 % 700 + 20);
        // The gradient runs between the curve's own ends in page units, so no two neighbours can
        // share a brush.
        edges += "<Path StrokeThickness='1' Data='M " + from + ",20 C " + from + ",500 " + to +
                 ",500 " + to +
                 ",1100'><Path.Stroke><LinearGradientBrush MappingMode='Absolute' "
                 "StartPoint='" +
                 from + ",20' EndPoint='" + to +
                 ",1100'><LinearGradientBrush.GradientStops><GradientStop Offset='0' "
                 "Color='#1F77B4'/><GradientStop Offset='1' Color='#FF7F0E'/>"
                 "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Stroke></Path>";
    }
    return edges;
}

// As some programs write photographs.
inline std::string stripsOfOneRow() {
    // A turn of about 30 degrees (cosine 0.87, sine 0.5), so that the edges of the strips run
    // across the device's pixel rows instead of along them.
    std::string strips = "<Canvas RenderTransform='0.87,0.5,-0.5,0.87,400,0'>";
    for (int y = 0; y < 1200; ++y) {
        // Each strip is half a unit high and shows one row of a picture of 1600 by 1200: row 3
        // begins at 1.5 and the last strip ends at 600. Neighbours share an edge, so a gap or a
        // doubled edge would show as a line.
        const std::string top = number(y * 0.5), box = "0," + top + ",800,0.5";
        strips += "<Path Data='M 0," + top +
                  " h 800 v 0.5 h -800 Z'><Path.Fill><ImageBrush "
                  "ImageSource='/a.tif' ViewboxUnits='Absolute' ViewportUnits='Absolute' "
                  "Viewbox='0," +
                  number(y) + ",1600,1' Viewport='" + box + "'/></Path.Fill></Path>";
    }
    return strips + "</Canvas>";
}

// Spots of soft light, each on a path as large as the page, which is clear elsewhere.
inline std::string glows(int count, int radius) {
    std::string all;
    const std::string size = std::to_string(radius);
    for (int i = 0; i < count; ++i) {
        // The remainders keep the centres on the A3 page of 1123 by 1587 units and scatter them:
        // glow 12 lies at 1164 % 1123 = 41 and 732.
        const std::string at = std::to_string(i * 97 % 1123) + "," + std::to_string(i * 61 % 1587);
        all +=
            "<Path Data='M 0,0 H 1123 V 1587 H 0 Z'><Path.Fill><RadialGradientBrush "
            "MappingMode='Absolute' Center='" +
            at + "' GradientOrigin='" + at + "' RadiusX='" + size + "' RadiusY='" + size +
            "'><RadialGradientBrush.GradientStops><GradientStop Offset='0' Color='#C0FF7F0E'/>"
            "<GradientStop Offset='1' Color='#00FF7F0E'/></RadialGradientBrush.GradientStops>"
            "</RadialGradientBrush></Path.Fill></Path>";
    }
    return all;
}

// Each path covers an A3 page and is opaque, so it hides all those before it.
inline std::string solidPages(int count) {
    return repeated("<Path Fill='#336699' Data='M 0,0 H 1123 V 1587 H 0 Z'/>", count);
}

// Through a clip of stripes and gaps of so many pixels at 300 dpi.
inline std::string striped(int stripe, int gap, const std::string& content) {
    // The clip is one figure: down the left edge of a stripe, across it, up again, and along the
    // top over the gap, which therefore encloses nothing.
    std::string clip = "M 0,0";
    // A pixel at 300 dpi is 96 / 300 = 0.32 units. With a stripe of 2 and a gap of 1, x grows by
    // 0.96 and the clip gets 1170 stripes. The sum of both has to be above 0, or the loop doesn't
    // end.
    for (double x = 0; x < 1123; x += (stripe + gap) * 0.32)
        clip += " v 1587 h " + number(stripe * 0.32) + " v -1587 h " + number(gap * 0.32);
    return "<Canvas Clip='" + clip + "'>" + content + "</Canvas>";
}

// Each canvas is opened inside the one before and all are closed at the end, so 38 groups are open
// at once. Openings and closings must be equal in number, or the page is no valid XML.
inline std::string nestedGroups() {
    const int depth = 38;
    return repeated("<Canvas Opacity='0.9'><Path Fill='#1F77B4' Data='M 0,0 H 1123 V 1587 H 0 Z'/>",
                    depth) +
           repeated("</Canvas>", depth);
}

// The same image is the colour and the opacity of each path, so it is needed twice for each of 24
// layers that cover the page.
inline std::string maskedPhotographs() {
    const std::string brush =
        "<ImageBrush ImageSource='/a.tif' ViewboxUnits='Absolute' ViewportUnits='Absolute' "
        "Viewbox='0,0,1600,1200' Viewport='0,0,1123,1587'/>";
    return repeated("<Path Data='M 0,0 H 1123 V 1587 H 0 Z'><Path.Fill>" + brush +
                        "</Path.Fill><Path.OpacityMask>" + brush + "</Path.OpacityMask></Path>",
                    24);
}

// A map of 40,000 parcels, each hatched in a direction of its own.
inline std::string hatchedParcels() {
    std::string parcels;
    for (int i = 0; i < 40'000; ++i) {
        // Cells of 6 units, 168 in a row: parcel 170 lies at x = 4 + 2 * 6 = 16, y = 4 + 6 = 10.
        // The last row begins at 1432, so all stay on A3.
        const int x = 4 + i % 168 * 6, y = 4 + i / 168 * 6;
        // The angle is i radians. A full turn isn't a whole number of radians, so each parcel has
        // a matrix of its own and no tile, once turned, serves for another.
        const std::string cosine = number(std::cos(i)), sine = number(std::sin(i));
        parcels += "<Path Data='M " + std::to_string(x) + "," + std::to_string(y) +
                   " h 5 l 1,4 -4,1 Z'><Path.Fill><ImageBrush ImageSource='/a.tif' "
                   "ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,16,16' "
                   "Viewport='0,0,3,3' TileMode='Tile' Transform='" +
                   cosine + "," + sine + "," + number(-std::sin(i)) + "," + cosine +
                   ",0,0'/></Path.Fill></Path>";
    }
    return parcels;
}

// One brush for 64 figures, each skewed in its own way, and these in 1500 places, skewed once more.
inline std::string skewedHatches() {
    std::string text =
        "<FixedPage.Resources><ResourceDictionary><ImageBrush x:Key='b' ImageSource='/a.tif' "
        "ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,16,16' Viewport='0,0,3,3' "
        "TileMode='Tile'/><Canvas x:Key='c'>";
    // Squares of 4 units in 8 rows of 8. The third number of the matrix moves x by y times i *
    // 0.01, from no skew at all up to 0.63.
    for (int i = 0; i < 64; ++i)
        text += "<Path Data='M " + std::to_string(i % 8 * 4) + "," + std::to_string(i / 8 * 4) +
                " h 4 v 4 h -4 Z' Fill='{StaticResource b}' RenderTransform='1,0," +
                number(i * 0.01) + ",1,0,0'/>";
    text += "</Canvas></ResourceDictionary></FixedPage.Resources>";
    // Here y is moved by x times i * 0.0002, up to almost 0.3. With the 64 skews inside, that
    // makes 96,000 different matrices for the one brush. The places are 36 units apart across and
    // 30 down.
    for (int i = 0; i < 1500; ++i) {
        const std::string at = std::to_string(i % 30 * 36) + "," + std::to_string(i / 30 * 30);
        text += "<Path Data='M " + at +
                " h 32 v 28 h -32 Z'><Path.Fill><VisualBrush Visual='{StaticResource c}' "
                "ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,32,32' "
                "Viewport='0,0,32,32' Transform='1," +
                number(i * 0.0002) + ",0,1," + at + "'/></Path.Fill></Path>";
    }
    return text;
}

// The same each time, all over A3.
class RandomPoints {
  public:
    double below(double end) {
        // The product wraps at 32 bits, as unsigned numbers do. The lowest 8 bits, the least
        // random of such a generator, are dropped; the other 24 make a fraction from 0 to just
        // below 1. The first below(1122) gives about 265.3.
        random_ = random_ * 1664525 + 1013904223;
        return (random_ >> 8) * end / (1 << 24);
    }
    std::string point() {
        // A statement of its own: C++ doesn't fix which operand of + is evaluated first, and the
        // two draws could change places from one compiler to another.
        const std::string x = number(below(1122));
        return x + "," + number(below(1586));
    }

  private:
    // Each new object begins here again, so each function below draws the same numbers in each
    // run.
    uint32_t random_ = 1;
};

// 0.1 units are about 0.31 pixels at 300 dpi, so the stroke is thinner than a pixel.
inline std::string hairline(const std::string& data) {
    return "<Path Stroke='#000000' StrokeThickness='0.1' Data='" + data + "'/>";
}

inline std::string randomLines(int count) {
    RandomPoints random;
    std::string lines;
    while (count-- > 0) {
        // Drawn before the end point, in a statement of its own, to keep the order of the draws
        // fixed.
        const std::string from = random.point();
        lines += hairline("M " + from + " L " + random.point());
    }
    return lines;
}

// Curves from top to bottom, side by side, as of a seismograph.
inline std::string traces(int count, int points) {
    RandomPoints random;
    std::string all;
    for (int i = 0; i < count; ++i) {
        std::string trace = "M ";
        // Each trace stays in its own column, 1122 / count wide: of 10 traces the one with i = 3
        // has x from 336.6 to 448.8. The points go down in equal steps, and L stands once, after
        // the first.
        for (int k = 0; k < points; ++k)
            trace += number((i + random.below(1)) * 1122 / count) + "," +
                     number(k * 1587.0 / points) + (k ? " " : " L ");
        all += hairline(trace);
    }
    return all;
}

// One curve that comes everywhere, as of a satellite receiver.
inline std::string wanderings(int points) {
    RandomPoints random;
    double x = 500, y = 700, direction = 0;
    std::string way = "M 500,700 L";
    while (points-- > 0) {
        // Each step is one unit long and turns by at most 0.3 radians, so the way bends softly.
        direction += random.below(0.6) - 0.3;
        x += std::cos(direction);
        y += std::sin(direction);
        // Near an edge the way turns towards 500,700 at once. The margin is wider than a step, so
        // it stays on the page.
        if (x < 9 || x > 1100 || y < 9 || y > 1570)
            direction = std::atan2(700 - y, 500 - x);
        way += " " + number(x) + "," + number(y);
    }
    return hairline(way);
}

// All squares are figures of one path, so a single fill has to deal with all their edges together.
// A side of 1.5 units is about 4.7 pixels at 300 dpi.
inline std::string scatteredSquares(int count) {
    RandomPoints random;
    std::string squares;
    while (count-- > 0)
        squares += "M " + random.point() + " h 1.5 v 1.5 h -1.5 Z ";
    return "<Path Fill='#336699' Data='" + squares + "'/>";
}

// Photographs of 4000 x 3000 pixels all over the page, each turned a little: /0.jpg and so on.
inline std::string collage(int count) {
    std::string photographs;
    for (int i = 0; i < count; ++i) {
        // The angle stays within a quarter of a radian, about 14 degrees, to either side. Picture
        // 3 is placed at x = 1131 % 800 + 40 = 371, y = 2391 % 1300 + 20 = 1111.
        const double angle = std::sin(i) / 4, x = i * 377 % 800 + 40, y = i * 797 % 1300 + 20;
        const std::string cosine = number(std::cos(angle)), sine = number(std::sin(angle));
        // The path is drawn at the origin and its transform turns and places it, image included.
        // Each picture has a file name of its own, and the caller has to add these files to the
        // page.
        photographs += "<Path Data='M 0,0 h 300 v 225 h -300 Z' RenderTransform='" + cosine + "," +
                       sine + "," + number(-std::sin(angle)) + "," + cosine + "," + number(x) +
                       "," + number(y) + "'><Path.Fill><ImageBrush ImageSource='/" +
                       std::to_string(i) +
                       ".jpg' ViewboxUnits='Absolute' ViewportUnits='Absolute' "
                       "Viewbox='0,0,4000,3000' Viewport='0,0,300,225'/></Path.Fill></Path>";
    }
    return photographs;
}

// Flat JPEG XR pictures of a quarter of a million columns, one above the other.
inline MeteredPage widePictures(int count) {
    const TestFolder folder;
    // Three bytes a pixel make about 50 million bytes before compression, all pixels of one
    // colour.
    folder.write("a.pnm", "P6\n262144 64\n255\n" + repeated("\x5A\x78\xC8", 262'144 * 64));
    if (!folder.run("JxrEncApp -i a.pnm -o a.wdp -c 9 -q 0.9 > log"))
        std::fprintf(stderr, "JxrEncApp failed\n");
    MeteredPage page;
    for (int i = 0; i < count; ++i) {
        const std::string name = std::to_string(i) + ".wdp";
        // The same bytes under different names: to the package these are different images, so one
        // that is decoded already doesn't stand for the next.
        page.files[name] = folder.read("a.wdp");
        page.content +=
            "<Path Data='M 0,0 H 1123 V 1587 H 0 Z'><Path.Fill><ImageBrush ImageSource='/" + name +
            "' ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,262144,64' "
            "Viewport='0,0,1123,1587'/></Path.Fill></Path>";
    }
    return page;
}
