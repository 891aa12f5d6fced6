// The colours that three colorants reach, as a mesh of tetrahedra in 'Jab '. It is the inverse of a
// printer model, and it brings colours into the gamut.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "color/printer/gamut_geometry.h"
#include "color/printer/neutral.h"

// Constant once it is built; serves many threads at once.
class CmmGamutBoundary {
  public:
    // From device values to 'Jab '.
    using Model = std::function<CmmTriple(const CmmTriple& device)>;

    // Samples the model, on many threads, with `resolution` steps for each colorant, 1 to 255.
    CmmGamutBoundary(const Model& model, uint32_t resolution);

    // 0 when the model's colours lie in a plane; every colour then gets the device values 0.
    double volume() const { return volume_; }

    struct Match {
        CmmTriple device;   // within 0 to 255
        CmmTriple clipped;  // in 'Jab ': a and b within the gamut, J as it was asked for
        bool inside;        // the colour is one of the gamut's as it stands
    };

    // A colour outside the gamut keeps its hue, and its lightness as far as there is any.
    Match lookUp(const CmmTriple& jab) const;

    struct Descent {
        double j;
        double distanceSquared;  // from the colour
    };

    // The lightness of the gamut's nearest colour among those that have the same hue and are no
    // lighter. A colour within the gamut, or all but grey, keeps its own.
    Descent descend(const CmmVector& color) const;

  private:
    class Lookup;

    static constexpr int kHues = 720, kLevels = 101;
    static constexpr float kNoBoundary = -1e9f;
    static constexpr double kNearlyNeutral = 4;  // a chroma that may be taken for white or black
    static size_t hueStep(const CmmVector& color);

    // Indexes of grid points.
    using Tetrahedron = std::array<uint32_t, 4>;
    static constexpr size_t kPerCube = 5;

    struct Triangle {
        std::array<uint32_t, 3> points;
        uint32_t tetrahedron;  // of which it is a face
    };

    void samplePoints(const Model& model);
    void addCube(const std::array<uint32_t, 3>& place);
    void addFace(size_t colorant, bool full);
    void indexCubes();
    void indexSurface();
    std::array<float, kHues> largestChromas(int level) const;
    void fillHullTable();

    CmmGamutTetrahedron shapeOf(size_t tetrahedron) const;
    CmmGamutExtent extentOf(size_t tetrahedron) const;
    CmmTriple deviceOf(uint32_t point) const;
    uint32_t coordinateOf(uint32_t point, size_t colorant) const;

    uint32_t resolution_;
    std::vector<CmmGamutPoint> points_;  // the last colorant varies fastest
    std::vector<Tetrahedron> tetrahedra_;
    std::vector<Triangle> surface_;
    CmmExtentTree cubeTree_, surfaceTree_;
    CmmRange lightness_;
    double volume_ = 0;
    // For each level of lightness the largest chroma by hue; negative where the gamut lies on the
    // far side of the neutral axis. A level has an entry for every hue, or for none.
    std::vector<std::array<float, kHues>> chromaTable_;
    std::vector<std::array<float, kHues>> hullTable_;  // the same without hollows along lightness
};

using CmmGamutBoundaryPtr = std::shared_ptr<const CmmGamutBoundary>;

// A stage that clips colours: J, a, b in and out, with a and b around 0.
CmmStagePtr CmmGamutClipStageCreate(CmmGamutBoundaryPtr boundary);

// A stage from 'Jab ' to 'Jab ' that darkens light, strong colours as far as the nearest of the
// gamuts asks for. At its own lightness a display's yellow could only be clipped to bare paper.
CmmStagePtr CmmGamutDescentStageCreate(std::vector<CmmGamutBoundaryPtr> boundaries);
