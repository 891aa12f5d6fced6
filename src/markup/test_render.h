/*
 * Takes markup all the way to pixels: load() parses it, optimize() runs the passes on the page and
 * draw() sends it to the output in bands. All three work on the same page, so load() has to come
 * first, and a test may call them one by one to look at the page in between. A resolution must be
 * set before optimize(), which takes the device matrix.
 */
#pragma once

#include <cstdio>
#include <string>

#include "markup/band_loop.h"
#include "markup/passes.h"
#include "markup/test_drawing.h"
#include "markup/test_page.h"

// Turns markup into pixels, with all passes that a page goes through.
struct TestRender : TestDrawing {
    TestRender(uint32_t width, uint32_t height, const cfgSettings& settings = {})
        : TestDrawing(width, height, settings) {
        resolution(96);
    }

    static cfgSettings withThinStrokes() {
        cfgSettings settings;
        settings.flattenThinStrokesEnabled = true;
        return settings;
    }

    void resolution(uint32_t dpi) {
        output.media.xRes = output.media.yRes = dpi;
        // Begins with a new matrix, so that a later call replaces an earlier one: 192 and then 96
        // give a scale of 1, not 2.
        device = {};
        device.scale(static_cast<float>(dpi) / 96, static_cast<float>(dpi) / 96);
    }

    // Page units lie on the pixels of the side by `device`. Throws what the passes throw.
    void render(std::string_view content) {
        load(content);
        optimize();
        draw();
    }

    void load(std::string_view content) {
        page = markup.parse(content);
        // The events go into the exception, so a failed test shows what the parser reported.
        if (!page)
            throw cmnException("TestRender::load", "%hs", markup.events().c_str());
    }
    void optimize() { xamlRunPasses({output, colors, configuration, memory}, *page, device, side); }
    void draw() {
        // White again, so nothing of an earlier drawing remains. Emptied pixels have size 0 and
        // stay empty, which keeps the copying of bands off.
        output.pixels.assign(output.pixels.size(), 0xFFFFFF);
        xamlStDraw walker(colors, memory, output, configuration, nullptr, nullptr);
        xamlDrawBands(*page, side, walker, true);
    }

    uint32_t at(uint32_t x, uint32_t y) const { return output.at(x, y); }
    // Pixels of a colour.
    int count(uint32_t rgb) const {
        return static_cast<int>(std::count(output.pixels.begin(), output.pixels.end(), rgb));
    }
    // For looking at; a PPM file.
    void writePicture(const std::string& name) const {
        std::FILE* file = std::fopen(name.c_str(), "wb");
        if (!file)
            return;
        // The side begins at 0, so its lower edge is also the height.
        std::fprintf(file, "P6 %u %d 255\n", output.width, side.y1);
        for (const uint32_t rgb : output.pixels)
            for (const int shift : {16, 8, 0})
                std::fputc(static_cast<int>(rgb >> shift & 255), file);
        std::fclose(file);
    }

    TestMarkup markup{&package.package};
    cmnMatrix device;
    // Declared last and so freed first, while the markup, the colours and the memory still exist.
    cmnRef<xamlFixedPage> page;
};
