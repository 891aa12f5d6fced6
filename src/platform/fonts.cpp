#include "platform/fonts.h"

#include <ft2build.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/path.h"

#include FT_FREETYPE_H
#include FT_MODULE_H
#include FT_OUTLINE_H

// Built on the system's font library. Outlines are loaded in font units and transformed here, so
// that no size of the library's faces has to be set, and any transform is as exact as another.

namespace {

// The library leaves out what it finds no memory for, be it a module of its own, or takes it for a
// fault of the font.
struct Memory : FT_MemoryRec_ {
    Memory()
        : FT_MemoryRec_{
              nullptr,
              [](FT_Memory memory, long size) { return told(memory, std::malloc(size_t(size))); },
              [](FT_Memory, void* block) { std::free(block); },
              [](FT_Memory memory, long, long size, void* block) {
                  return told(memory, std::realloc(block, size_t(size)));
              }} {}

    // What has come of the work since the last call, which ended with this error.
    platformError outcome(FT_Error error) {
        return std::exchange(refused_, false) ? ERROR_NOT_ENOUGH_MEMORY
               : error                        ? ERROR_GEN_FAILURE
                                              : ERROR_SUCCESS;
    }

  private:
    static void* told(FT_Memory memory, void* block) {
        static_cast<Memory*>(memory)->refused_ |= !block;
        return block;
    }

    bool refused_ = false;
};

}  // namespace

struct platformFontFile {
    Memory memory;
    FT_Library library = nullptr;
    std::vector<FT_Face> faces;
    ~platformFontFile() { FT_Done_Library(library); }  // and its faces
};

struct platformFont {
    platformFontFile& file;
    FT_Face face;
    double unit;  // of the font, at the font's size
    bool bold;
};

namespace {

constexpr int32_t weightBold = 700;
constexpr int32_t boldFraction = 50;

struct Installed {
    std::mutex mutex;
    std::vector<platformFontFile*> files;
};
Installed& installed() {
    static Installed list;
    return list;
}

// Loads the outline in font units, y upwards.
platformError loadOutline(platformFont& font, uint16_t glyph, FT_Outline*& outline) {
    const FT_Error loaded = FT_Load_Glyph(font.face, glyph, FT_LOAD_NO_SCALE);
    if (const platformError error = font.file.memory.outcome(loaded))
        return error;
    outline = &font.face->glyph->outline;
    if (font.face->glyph->format != FT_GLYPH_FORMAT_OUTLINE)
        return ERROR_GEN_FAILURE;
    if (font.bold) {
        // Grows to the right and upwards.
        const FT_Pos width = font.face->units_per_EM / boldFraction;
        FT_Outline_EmboldenXY(outline, width, width);
        FT_Outline_Translate(outline, 0, -width / 2);
    }
    return ERROR_SUCCESS;
}

// Puts a point of font units through the transform.
struct Placement {
    const XFORM& to;
    double unit;
    double x(const FT_Vector& p) const {
        return unit * (double(p.x) * to.eM11 - double(p.y) * to.eM21) + to.eDx;
    }
    double y(const FT_Vector& p) const {
        return unit * (double(p.x) * to.eM12 - double(p.y) * to.eM22) + to.eDy;
    }
};

// What the library takes for all rows of pixels, or for all columns: it goes through all points,
// and follows and sorts the edges that cross the middle of each row or end there. When these are
// too much for its memory, it begins again with either half of the rows.
uint64_t workOfRows(const FT_Outline& outline, FT_Pos FT_Vector::*axis, size_t rows) {
    constexpr int64_t many = 100;                 // edges, which take longer
    constexpr int64_t memory = 2000, ofEdge = 9;  // in words; an edge has one more for each row
    std::vector<int64_t> edges(rows + 2);         // in the row before
    std::vector<int64_t> needed(rows + 2);        // by all rows before
    for (int contour = 0, first = 0; contour < outline.n_contours; ++contour) {
        const int last = outline.contours[contour];
        int way = 0;  // of the segment before: up or down
        for (int i = first, before = last; i <= last; before = i++) {
            const FT_Pos a = outline.points[before].*axis, b = outline.points[i].*axis;
            const size_t begin = size_t(std::min(a, b) + 31) / 64 + 1,
                         end = size_t(std::max(a, b) + 32) / 64 + 1;
            if (begin == end)
                continue;
            ++edges[begin];
            --edges[end];
            // Segments that go the same way are one edge for the library.
            if (const int own = a < b ? 1 : -1; own != way) {
                needed[begin] += ofEdge;
                way = own;
            }
        }
        first = last + 1;
    }
    int64_t work = 0;
    for (size_t row = 1; row <= rows; ++row) {
        const int64_t count = edges[row] += edges[row - 1];
        needed[row] += needed[row - 1] + count;
        work += 6 + count * (count + 32) / 2 * (count > many ? count / 25 : 1);
    }
    std::vector<std::pair<size_t, size_t>> open{{0, rows}};
    while (!open.empty()) {
        const auto [begin, end] = open.back();
        open.pop_back();
        work += outline.n_points * 12;
        if (end - begin > 1 && needed[end] - needed[begin] + ofEdge * edges[begin] > memory) {
            const size_t middle = (begin + end) / 2;
            open.push_back({begin, middle});
            open.push_back({middle, end});
        }
    }
    return uint64_t(work);
}

// Called by the library, through which nothing may be thrown: the outline has room already.
struct Recorder {
    Placement place;
    std::vector<TTPOLYCURVE>& outline;

    template <class... Points>
    static int add(void* recorder, platformCurveKind kind, const Points*... points) noexcept {
        const auto& [place, outline] = *static_cast<const Recorder*>(recorder);
        outline.push_back({kind, {{float(place.x(*points)), float(place.y(*points))}...}});
        return 0;
    }
};

}  // namespace

platformError AddFontMemResourceEx(const void* data, uint64_t size, platformFontFile*& file,
                                   uint32_t& faceCount) {
    auto made = std::make_unique<platformFontFile>();
    if (const FT_Error error = FT_New_Library(&made->memory, &made->library))
        return made->memory.outcome(error);
    FT_Add_Default_Modules(made->library);
    FT_Set_Default_Properties(made->library);
    FT_Long count = 1;
    for (FT_Long i = 0; i < count; ++i) {
        FT_Face face;
        const FT_Error error = FT_New_Memory_Face(made->library, static_cast<const FT_Byte*>(data),
                                                  FT_Long(size), i, &face);
        if (error)
            return made->memory.outcome(error);
        made->faces.push_back(face);
        count = face->num_faces;
    }
    if (const platformError error = made->memory.outcome(FT_Err_Ok))
        return error;
    const std::lock_guard lock(installed().mutex);
    installed().files.push_back(made.get());
    faceCount = uint32_t(count);
    file = made.release();
    return ERROR_SUCCESS;
}

void RemoveFontMemResourceEx(platformFontFile* file) {
    {
        const std::lock_guard lock(installed().mutex);
        std::erase(installed().files, file);
    }
    delete file;
}

platformError CreateFontIndirectW(const LOGFONTW& description, platformFont*& font) {
    const std::string family = platformNarrow(description.lfFaceName);
    const std::lock_guard lock(installed().mutex);
    for (platformFontFile* const file : installed().files) {
        for (const FT_Face face : file->faces) {
            if (!face->family_name || family != face->family_name || face->units_per_EM == 0)
                continue;
            const double unit = double(description.lfHeight) / face->units_per_EM;
            font = new platformFont{*file, face, unit, description.lfWeight >= weightBold};
            return ERROR_SUCCESS;
        }
    }
    return ERROR_FILE_NOT_FOUND;
}

void DeleteObject(platformFont* font) {
    delete font;
}

// Always the whole glyph: the library decides on some pixels of an edge otherwise when it draws
// only a part.
platformError ExtTextOutW(platformFont& font, uint16_t glyph, const XFORM& transform,
                          platformGlyphBitmap& bitmap) {
    bitmap = {};
    FT_Outline* outline;
    if (const platformError error = loadOutline(font, glyph, outline))
        return error;
    if (outline->n_points == 0)
        return ERROR_SUCCESS;

    // To pixels, y upwards.
    const Placement place{transform, font.unit};
    double xMin = HUGE_VAL, yMin = HUGE_VAL, xMax = -HUGE_VAL, yMax = -HUGE_VAL;
    for (int i = 0; i < outline->n_points; ++i) {
        const double x = place.x(outline->points[i]);
        const double y = place.y(outline->points[i]);
        xMin = std::min(xMin, x);
        xMax = std::max(xMax, x);
        yMin = std::min(yMin, y);
        yMax = std::max(yMax, y);
    }
    // A glyph thinner than a pixel may be drawn into the pixel beside it.
    const double left = std::floor(xMin) - 1, top = std::floor(yMin) - 1;
    const double width = std::ceil(xMax) + 1 - left, height = std::ceil(yMax) + 1 - top;
    constexpr double sideMax = 32000;  // the library's limit
    constexpr double pixelsMax = 8 << 20;
    if (!(std::fabs(left) < 1e9 && std::fabs(top) < 1e9 && width < sideMax && height < sideMax &&
          width * height < pixelsMax))
        return ERROR_INVALID_PARAMETER;
    for (int i = 0; i < outline->n_points; ++i) {
        FT_Vector& p = outline->points[i];
        p = {std::lround((place.x(p) - left) * 64), std::lround((top + height - place.y(p)) * 64)};
    }
    constexpr uint64_t workMax = 500'000'000;
    const uint64_t work = workOfRows(*outline, &FT_Vector::y, size_t(height)) +
                          workOfRows(*outline, &FT_Vector::x, size_t(width));
    if (work > workMax)
        return ERROR_INVALID_PARAMETER;

    bitmap.x = int32_t(left);
    bitmap.y = int32_t(top);
    bitmap.width = int32_t(width);
    bitmap.height = int32_t(height);
    bitmap.bytesPerRow = uint32_t(bitmap.width + 31) / 32 * 4;
    bitmap.bits.resize(size_t{bitmap.bytesPerRow} * size_t(bitmap.height));
    FT_Bitmap target{};
    target.rows = unsigned(bitmap.height);
    target.width = unsigned(bitmap.width);
    target.pitch = int(bitmap.bytesPerRow);
    target.buffer = bitmap.bits.data();
    target.pixel_mode = FT_PIXEL_MODE_MONO;
    // Full stops narrower than a pixel are drawn, too, and the ends of thin strokes.
    outline->flags |= FT_OUTLINE_INCLUDE_STUBS;
    const FT_Error error = FT_Outline_Get_Bitmap(font.file.library, outline, &target);
    bitmap.work = work;  // also when it gives up, for the edges of one row
    return error == FT_Err_Raster_Overflow ? ERROR_INVALID_PARAMETER
                                           : font.file.memory.outcome(error);
}

platformError GetGlyphOutlineW(platformFont& font, uint16_t glyph, const XFORM& transform,
                               std::vector<TTPOLYCURVE>& outline) {
    FT_Outline* loaded;
    if (const platformError error = loadOutline(font, glyph, loaded))
        return error;
    // A record for each point at most, and for each contour its start and its closing line.
    outline.reserve(outline.size() + size_t(loaded->n_points) + 2 * size_t(loaded->n_contours));
    Recorder recorder{{transform, font.unit}, outline};
    using Point = const FT_Vector;
    const FT_Outline_Funcs calls = {
        [](Point* p, void* to) { return Recorder::add(to, TT_PRIM_START, p); },
        [](Point* p, void* to) { return Recorder::add(to, TT_PRIM_LINE, p); },
        [](Point* c, Point* p, void* to) { return Recorder::add(to, TT_PRIM_QSPLINE, c, p); },
        [](Point* c, Point* d, Point* p, void* to) {
            return Recorder::add(to, TT_PRIM_CSPLINE, c, d, p);
        },
        0,
        0};
    return font.file.memory.outcome(FT_Outline_Decompose(loaded, &calls, &recorder));
}
