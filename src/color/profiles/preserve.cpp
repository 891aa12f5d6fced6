// Which inks give the wanted colour is found out with a model of the destination: its own table
// from device values to the connection space.
#include "color/profiles/preserve.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "color/profiles/link.h"
#include "color/profiles/tables.h"

namespace {

using Color = std::array<float, 3>;
using Inks = std::array<float, 4>;

constexpr uint32_t kLab = CmmSignature("Lab "), kLuv = CmmSignature("Luv ");

// From the destination's device values to Lab or Luv.
CmmStatus makeModel(CmmListPtr& model, const CmmProfile& destination, uint32_t space) {
    const CmmTagEntry* tag = CmmLutTagFind(destination, CmmSignature("A2B0"), CMM_INTENT_RELATIVE);
    if (!tag)
        return CMM_TAG_MISSING;
    const CmmIccHeader& header = destination.header;
    model = std::make_shared<CmmObjectList>();
    CMM_TRY(CmmLutStagesAdd(*model, destination, *tag, header.colorSpace, header.pcs));
    return CmmSpaceStagesAdd(model, header.pcs, space);
}

Color colorOf(const CmmStage& model, const Inks& inks) {
    Color color;
    model.eval(0, inks, color);
    return color;
}

// A stage that corrects device values by what it knows of the source.
class PreservingStage : public CmmStage {
  protected:
    PreservingStage(uint32_t channels, uint32_t sourceChannels, bool handOn)
        : CmmStage(channels + sourceChannels, channels + (handOn ? sourceChannels : 0)),
          channels_(channels) {}

    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        std::array<float, 2 * CMM_MAX_CHANNELS> values{};
        std::copy_n(in.begin(), std::min<size_t>(in.size(), inputs_), values.begin());
        correct({values.data(), channels_}, {values.data() + channels_, inputs_ - channels_});
        std::fill(out.begin(), out.end(), 0.0f);
        std::copy_n(values.begin(), std::min<size_t>(out.size(), outputs_), out.begin());
    }

    virtual void correct(std::span<float> colorants, std::span<const float> source) const = 0;

  private:
    uint32_t channels_;
};

// ---- Black ink for black

class KPreserveStage final : public PreservingStage {
  public:
    KPreserveStage(CmmListPtr model, CmmKSource source, bool handOn)
        : PreservingStage(4, source == CmmKSource::Lab ? 3 : 4, handOn),
          model_(std::move(model)),
          source_(source) {}
    CmmStagePtr clone() const override { return std::make_shared<KPreserveStage>(*this); }

  protected:
    void correct(std::span<float> colorants, std::span<const float> source) const override {
        Inks inks;
        std::copy_n(colorants.begin(), inks.size(), inks.begin());
        const float lightness = colorOf(*model_, inks)[0];
        if (source_ == CmmKSource::Cmyk) {
            if (source[0] + source[1] + source[2] >= 1.0f)
                return;
            inks = {0, 0, 0, blackFor(lightness, {}, 0.0f)};
        } else if (!correctNeutral(inks, lightness, source)) {
            return;
        }
        std::copy(inks.begin(), inks.end(), colorants.begin());
    }

  private:
    // Greys lose their coloured inks, all of them up to a small chroma.
    bool correctNeutral(Inks& inks, float lightness, std::span<const float> lab) const {
        constexpr float kFullUpTo = 3.0f, kNoneFrom = 30.0f;
        const float chroma = std::hypot(lab[1] - 128.0f, lab[2] - 128.0f);
        const float narrowing = lab[0] / 255.0f * 20.0f;  // light colours show a cast sooner
        if (!(chroma < kNoneFrom - narrowing))
            return false;
        const float rest = chroma - kFullUpTo;
        const float share = rest > 0.0f ? rest / (kNoneFrom - kFullUpTo - narrowing) : 0.0f;
        for (size_t c = 0; c < 3; c++)
            inks[c] *= share;
        if (lab[0] < 0.5f)
            inks[3] = 255.0f;
        else if (lab[0] > 254.5f)
            inks[3] = 0.0f;
        else
            inks[3] = blackFor(lightness, inks, inks[3]);
        return true;
    }

    // The black between `least` and 255 that brings the inks to a lightness.
    float blackFor(float lightness, Inks inks, float least) const {
        float low = least, high = 255.0f;
        for (int step = 0; step < 16; step++) {
            inks[3] = (low + high) / 2.0f;
            (colorOf(*model_, inks)[0] >= lightness ? low : high) = inks[3];
        }
        return inks[3];
    }

    CmmListPtr model_;
    CmmKSource source_;
};

// ---- The share of black

// Looks for the inks with a certain colour that are closest to where the search begins. Four inks
// make three coordinates, so that the shortest step towards the colour is taken each time, and the
// black stays nearly what it was.
class KeepBlackStage final : public PreservingStage {
  public:
    KeepBlackStage(CmmListPtr model, bool handOn)
        : PreservingStage(4, 4, handOn), model_(std::move(model)) {}
    CmmStagePtr clone() const override { return std::make_shared<KeepBlackStage>(*this); }

  protected:
    void correct(std::span<float> colorants, std::span<const float> source) const override {
        Inks inks;
        std::copy_n(colorants.begin(), inks.size(), inks.begin());
        const Color target = colorOf(*model_, inks);
        const float sum = source[3] + std::max({source[0], source[1], source[2]});
        const float share = sum > 0.0001f ? source[3] / sum : sum;
        inks[3] = share * std::max({inks[0], inks[1], inks[2]});
        search(inks, target);
        std::copy(inks.begin(), inks.end(), colorants.begin());
    }

  private:
    static float cost(const Color& a, const Color& b) {
        float sum = 0;
        for (size_t i = 0; i < 3; i++)
            sum += (a[i] - b[i]) * (a[i] - b[i]);
        return sum;
    }

    void search(Inks& inks, const Color& target) const {
        constexpr float kCloseEnough = 0.1f;
        Color color = colorOf(*model_, inks);
        float best = cost(color, target);
        for (int round = 0; round < 12 && best > kCloseEnough; round++) {
            const Inks step = stepTowards(inks, color, target);
            float length = 1.0f;
            bool better = false;
            for (; length > 0.1f && !better; length /= 2.0f) {
                Inks next;
                for (size_t i = 0; i < next.size(); i++)
                    next[i] = std::clamp(inks[i] + length * step[i], 0.0f, 255.0f);
                const Color reached = colorOf(*model_, next);
                if (const float now = cost(reached, target); now < best) {
                    inks = next;
                    color = reached;
                    best = now;
                    better = true;
                }
            }
            if (!better)
                return;
        }
    }

    // The shortest change of the inks that closes the gap as far as the slopes tell. Inks that
    // would leave their range are held, and the others make up for them.
    Inks stepTowards(const Inks& inks, const Color& color, const Color& target) const {
        std::array<Color, 4> slopes;
        for (size_t i = 0; i < inks.size(); i++) {
            Inks moved = inks;
            const float distance = inks[i] < 250.0f ? 4.0f : -4.0f;
            moved[i] += distance;
            slopes[i] = colorOf(*model_, moved);
            for (size_t c = 0; c < 3; c++)
                slopes[i][c] = (slopes[i][c] - color[c]) / distance;
        }
        Inks step{};
        for (size_t held = 0; held < inks.size(); held++) {
            step = shortestStep(slopes, color, target);
            bool inside = true;
            for (size_t i = 0; i < inks.size(); i++) {
                if ((inks[i] <= 0.0f && step[i] < 0.0f) || (inks[i] >= 255.0f && step[i] > 0.0f)) {
                    slopes[i] = {};
                    inside = false;
                }
            }
            if (inside)
                break;
        }
        return step;
    }

    // S^T (S S^T + e)^-1 gap, for the 3 x 4 matrix S of slopes; e keeps it solvable.
    static Inks shortestStep(const std::array<Color, 4>& slopes, const Color& color,
                             const Color& target) {
        std::array<float, 9> square{};
        for (size_t r = 0; r < 3; r++) {
            for (size_t c = 0; c < 3; c++) {
                for (const Color& slope : slopes)
                    square[3 * r + c] += slope[r] * slope[c];
            }
            square[4 * r] += 0.01f;
        }
        const std::array<float, 9>& m = square;
        const auto minor = [&](size_t r, size_t c) {
            const size_t r1 = 3 * ((r + 1) % 3), r2 = 3 * ((r + 2) % 3);
            const size_t c1 = (c + 1) % 3, c2 = (c + 2) % 3;
            return m[r1 + c1] * m[r2 + c2] - m[r1 + c2] * m[r2 + c1];
        };
        const float determinant = m[0] * minor(0, 0) + m[1] * minor(0, 1) + m[2] * minor(0, 2);
        Color weights{};
        for (size_t r = 0; r < 3; r++) {
            for (size_t c = 0; c < 3; c++)
                weights[r] += minor(r, c) / determinant * (target[c] - color[c]);
        }
        Inks step{};
        for (size_t i = 0; i < step.size(); i++) {
            for (size_t c = 0; c < 3; c++)
                step[i] += slopes[i][c] * weights[c];
        }
        return step;
    }

    CmmListPtr model_;
};

// ---- Pure primaries

bool isSubtractive(uint32_t space) {
    if (space == CmmSignature("CMYK") || space == CmmSignature("CMY ") ||
        space == CmmSignature("MCH6"))
        return true;
    return (space & 0xFFFFFF) == (CmmSignature("0CLR") & 0xFFFFFF);
}

class PurePrimariesStage final : public PreservingStage {
  public:
    PurePrimariesStage(uint32_t from, uint32_t to)
        : PreservingStage(CmmSpaceChannels(to), CmmSpaceChannels(from), false),
          sourceInks_(isSubtractive(from)),
          fill_(isSubtractive(to) ? 0.0f : 255.0f) {}
    CmmStagePtr clone() const override { return std::make_shared<PurePrimariesStage>(*this); }

  protected:
    void correct(std::span<float> colorants, std::span<const float> source) const override {
        constexpr float kSame = 0.1f;
        if (sourceInks_ && source.size() > 3 && source[3] > kSame)
            return;
        std::array<bool, 3> on;
        float sum = 0, count = 0;
        for (size_t c = 0; c < 3; c++) {
            on[c] = sourceInks_ ? source[c] >= kSame : source[c] <= 255.0f - kSame;
            sum += on[c] ? source[c] : 0.0f;
            count += on[c] ? 1.0f : 0.0f;
        }
        for (size_t c = 0; c < 3; c++) {
            if (count >= 2.0f && on[c] && std::abs(source[c] - sum / count) > kSame)
                return;  // a mixed colour
        }
        for (size_t c = 0; c < 3; c++) {
            if (!on[c])
                colorants[c] = fill_;
        }
    }

  private:
    bool sourceInks_;
    float fill_;
};

// ---- Colours out of gamut

class GamutDesaturateStage final : public CmmStage {
  public:
    explicit GamutDesaturateStage(CmmListPtr roundTrip)
        : CmmStage(3, 3), roundTrip_(std::move(roundTrip)) {}
    CmmStagePtr clone() const override { return std::make_shared<GamutDesaturateStage>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        // Squared distances at which saturation begins to go, and at which it is gone.
        constexpr float kBegin = 8.0f * 8.0f, kEnd = 20.0f * 20.0f;
        Color lab{}, back;
        std::copy_n(in.begin(), std::min<size_t>(in.size(), 3), lab.begin());
        roundTrip_->eval(0, lab, back);
        float distance = 0;
        for (size_t c = 0; c < 3; c++)
            distance += (lab[c] - back[c]) * (lab[c] - back[c]);
        const float loss = std::clamp((distance - kBegin) / (kEnd - kBegin), 0.0f, 1.0f);
        for (size_t c = 1; c < 3; c++)
            lab[c] += (128.0f - lab[c]) * loss;
        std::copy_n(lab.begin(), std::min<size_t>(out.size(), 3), out.begin());
    }

  private:
    CmmListPtr roundTrip_;
};

}  // namespace

CmmStatus CmmKPreserveAdd(CmmLinkState& state, const CmmProfile& destination, CmmKSource source,
                          bool handOn) {
    CmmListPtr model;
    CMM_TRY(makeModel(model, destination, kLab));
    state.pipeline->append(std::make_shared<KPreserveStage>(model, source, handOn));
    return CMM_OK;
}

CmmStatus CmmKeepBlackAdd(CmmLinkState& state, const CmmProfile& destination, bool handOn) {
    CmmListPtr model;
    CMM_TRY(makeModel(model, destination, kLuv));
    state.pipeline->append(std::make_shared<KeepBlackStage>(model, handOn));
    return CMM_OK;
}

void CmmPurePrimariesAdd(CmmLinkState& state, uint32_t sourceSpace) {
    state.pipeline->append(std::make_shared<PurePrimariesStage>(sourceSpace, state.currentSpace));
}

bool CmmSpaceHasPrimaries(uint32_t space) {
    if (space == CmmSignature("RGB ") || space == CmmSignature("sRGB") ||
        space == CmmSignature("RGBW"))
        return true;
    return isSubtractive(space) && CmmSpaceChannels(space) >= 3;
}

CmmStatus CmmGamutDesaturateAdd(CmmLinkState& state, const CmmProfile& destination) {
    CmmProfile lab;
    CMM_TRY(CmmSpaceProfileCreate(lab, kLab));
    CmmLinkState roundTrip;
    uint32_t noFlags = 0;
    CMM_TRY(CmmPipelineAddProfile(roundTrip, CMM_INTENT_RELATIVE, noFlags, lab, &destination));
    CMM_TRY(CmmPipelineAddProfile(roundTrip, CMM_INTENT_RELATIVE, noFlags, destination, &lab));
    CMM_TRY(CmmSpaceConvert(state, kLab));
    state.pipeline->append(std::make_shared<GamutDesaturateStage>(roundTrip.pipeline));
    return CMM_OK;
}
