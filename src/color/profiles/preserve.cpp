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
    // The relative table is used whatever the intent of the link, since the model is to say what
    // colour the inks themselves give.
    const CmmTagEntry* tag = CmmLutTagFind(destination, CmmSignature("A2B0"), CMM_INTENT_RELATIVE);
    if (!tag)
        return CMM_TAG_MISSING;
    const CmmIccHeader& header = destination.header;
    model = std::make_shared<CmmObjectList>();
    CMM_TRY(CmmLutStagesAdd(*model, destination, *tag, header.colorSpace, header.pcs));
    // The table ends in the profile's own connection space, so a last conversion brings it to the
    // space in which errors are measured. In both spaces lightness comes first.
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
    // The input is the destination's device values with the source's values behind them. With
    // handOn the source values are passed on for a later stage, otherwise they end here.
    PreservingStage(uint32_t channels, uint32_t sourceChannels, bool handOn)
        : CmmStage(channels + sourceChannels, channels + (handOn ? sourceChannels : 0)),
          channels_(channels) {}

    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        // Room for both groups. It starts as zeros, so an input that is too short reads as 0.
        std::array<float, 2 * CMM_MAX_CHANNELS> values{};
        std::copy_n(in.begin(), std::min<size_t>(in.size(), inputs_), values.begin());
        // Both spans look into the same buffer. The first is changed in place and the second is
        // read only, so the source values are handed on as they came.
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
    // The copy shares the model, which evaluation only reads.
    CmmStagePtr clone() const override { return std::make_shared<KPreserveStage>(*this); }

  protected:
    void correct(std::span<float> colorants, std::span<const float> source) const override {
        Inks inks;
        std::copy_n(colorants.begin(), inks.size(), inks.begin());
        if (source_ == CmmKSource::Cmyk)
            CmmKPreserveCmyk(inks, source);
        else
            CmmKPreserveLab(inks, source);
        std::copy(inks.begin(), inks.end(), colorants.begin());
    }

  private:
    // What was black ink alone stays so.
    void CmmKPreserveCmyk(Inks& inks, std::span<const float> cmyk) const {
        // The coloured inks of the source together are below one 8-bit step. The lightness to
        // match is that of the inks the destination's table chose, and the black is searched over
        // its whole range.
        if (cmyk[0] + cmyk[1] + cmyk[2] < 1.0f)
            inks = {0, 0, 0, blackFor(colorOf(*model_, inks)[0], {}, 0.0f)};
    }

    // Greys lose their coloured inks, all of them up to a small chroma.
    void CmmKPreserveLab(Inks& inks, std::span<const float> lab) const {
        constexpr float kFullUpTo = 3.0f, kNoneFrom = 30.0f;
        const float chroma = std::hypot(lab[1] - 128.0f, lab[2] - 128.0f);
        // The upper limit of the chroma falls from 30 for black to 20 at mid lightness and 10 for
        // white.
        const float narrowing = lab[0] / 255.0f * 20.0f;  // light colours show a cast sooner
        // Colours at or beyond the limit keep their inks.
        if (!(chroma < kNoneFrom - narrowing))
            return;
        // Taken before the coloured inks are reduced, because this is the lightness that the black
        // has to restore.
        const float lightness = colorOf(*model_, inks)[0];
        const float rest = chroma - kFullUpTo;
        // At a lightness of 127.5 the narrowing is 10, so a chroma of 11.5 keeps 8.5 / 17 = half
        // of the coloured inks. The share reaches 1 at the limit, so there is no jump there, and
        // the divisor is at least 7.
        const float share = rest > 0.0f ? rest / (kNoneFrom - kFullUpTo - narrowing) : 0.0f;
        for (size_t c = 0; c < 3; c++)
            inks[c] *= share;
        // At the two ends the model is not asked: black is full black and white is bare paper. In
        // between, the search starts from the present black, since taking inks away calls for more
        // black.
        if (lab[0] < 0.5f)
            inks[3] = 255.0f;
        else if (lab[0] > 254.5f)
            inks[3] = 0.0f;
        else
            inks[3] = blackFor(lightness, inks, inks[3]);
    }

    // The black between `least` and 255 that brings the inks to a lightness.
    float blackFor(float lightness, Inks inks, float least) const {
        // Bisection, which relies on more black making the colour darker. Sixteen halvings leave
        // an error of at most 255 / 65536, about 0.004. If even full black is too light, the
        // result runs up to 255.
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

// Four inks make three coordinates of a colour, which leaves one to choose: the share of black.
// What is looked for are the inks with the least of four errors, that of the share counting least.
class KeepBlackStage final : public PreservingStage {
  public:
    KeepBlackStage(CmmListPtr model, bool handOn)
        : PreservingStage(4, 4, handOn), model_(std::move(model)) {}
    CmmStagePtr clone() const override { return std::make_shared<KeepBlackStage>(*this); }

  protected:
    void correct(std::span<float> colorants, std::span<const float> source) const override {
        Inks inks;
        std::copy_n(colorants.begin(), inks.size(), inks.begin());
        // The share compares black with the strongest coloured ink: black 100 with cyan 50 as the
        // strongest gives 100 / 150, or 0.67. Without any ink the share is 0.
        const float strongest = std::max({source[0], source[1], source[2]});
        const float sum = source[3] + strongest;
        // The wanted colour is that of the inks as they arrive. So at the start only the share is
        // off, and the search moves it while holding the colour.
        Goal goal{colorOf(*model_, inks), sum > 0.0001f ? source[3] / sum : 0.0f};
        search(inks, goal);
        std::copy(inks.begin(), inks.end(), colorants.begin());
    }

  private:
    using Errors = std::array<float, 4>;
    struct Goal {
        Color color;
        float share;  // black to black and the strongest other ink
    };

    Errors errorsOf(const Inks& inks, const Goal& goal) const {
        constexpr float kShareWeight = 0.3f;
        const Color color = colorOf(*model_, inks);
        const float strongest = std::max({inks[0], inks[1], inks[2]});
        // This is 0 exactly when the inks have the wanted share, and it needs no division. For a
        // share of 0.25, black 50 and strongest 150 give 0.75 * 50 - 0.25 * 150 = 0.
        const float share = (1.0f - goal.share) * inks[3] - goal.share * strongest;
        return {color[0] - goal.color[0], color[1] - goal.color[1], color[2] - goal.color[2],
                kShareWeight * share};
    }

    static float square(const Errors& errors) {
        float sum = 0;
        for (const float error : errors)
            sum += error * error;
        return sum;
    }

    // Gauss-Newton steps, halved until they help.
    void search(Inks& inks, const Goal& goal) const {
        constexpr float kCloseEnough = 0.1f;
        Errors errors = errorsOf(inks, goal);
        // The limit applies to the sum of squares, so it stands for a total error of about 0.3.
        // Each round costs several evaluations of the model, hence the fixed maximum.
        for (int round = 0; round < 12 && square(errors) > kCloseEnough; round++) {
            const Inks step = stepFrom(inks, errors, goal);
            bool better = false;
            // Tries the lengths 1, 0.5, 0.25 and 0.125.
            for (float length = 1.0f; length > 0.1f && !better; length /= 2.0f) {
                Inks next;
                for (size_t i = 0; i < next.size(); i++)
                    next[i] = std::clamp(inks[i] + length * step[i], 0.0f, 255.0f);
                const Errors reached = errorsOf(next, goal);
                // A gain of less than one percent does not count. When no length gives more, the
                // search ends with the best inks so far.
                if (square(reached) < 0.99f * square(errors)) {
                    inks = next;
                    errors = reached;
                    better = true;
                }
            }
            if (!better)
                return;
        }
    }

    // The step that would remove the errors if they changed evenly. Inks that would leave their
    // range are held, and the others make up for them.
    Inks stepFrom(const Inks& inks, const Errors& errors, const Goal& goal) const {
        // Row i holds how much each error changes per unit of ink i, measured by moving that ink
        // alone.
        std::array<Errors, 4> slopes;
        for (size_t i = 0; i < inks.size(); i++) {
            Inks moved = inks;
            // Near the top the ink is moved downwards, so that the model is not asked beyond 255.
            const float distance = inks[i] < 250.0f ? 4.0f : -4.0f;
            moved[i] += distance;
            slopes[i] = errorsOf(moved, goal);
            for (size_t e = 0; e < errors.size(); e++)
                slopes[i][e] = (slopes[i][e] - errors[e]) / distance;
        }
        Inks step{};
        // Each repetition holds at least one more ink, and a held ink has a step of 0 and cannot
        // fail the test again. So there are at most five solutions.
        for (bool inside = false; !inside;) {
            step = leastSquares(slopes, errors);
            inside = true;
            for (size_t i = 0; i < inks.size(); i++) {
                if ((inks[i] <= 0.0f && step[i] < 0.0f) || (inks[i] >= 255.0f && step[i] > 0.0f)) {
                    slopes[i] = {};  // and its step becomes 0
                    inside = false;
                }
            }
        }
        return step;
    }

    // Solves (S S^T + e) step = -S errors by elimination; e keeps it solvable.
    static Inks leastSquares(const std::array<Errors, 4>& slopes, const Errors& errors) {
        // The last column is the right-hand side.
        float m[4][5] = {};
        for (size_t r = 0; r < 4; r++) {
            for (size_t e = 0; e < 4; e++) {
                for (size_t c = 0; c < 4; c++)
                    m[r][c] += slopes[r][e] * slopes[c][e];
                m[r][4] -= slopes[r][e] * errors[e];
            }
            // Without this the row of a held ink would be all zeros and its pivot a division by 0.
            m[r][r] += 0.002f;
        }
        // Each pivot clears its column above and below, so that only the diagonal is left to
        // divide by. Rows need no exchange, because the matrix is symmetric and the added term
        // keeps its pivots positive.
        for (size_t pivot = 0; pivot < 4; pivot++) {
            for (size_t r = 0; r < 4; r++) {
                const float factor = r == pivot ? 0.0f : m[r][pivot] / m[pivot][pivot];
                for (size_t c = pivot; c < 5; c++)
                    m[r][c] -= factor * m[pivot][c];
            }
        }
        return {m[0][4] / m[0][0], m[1][4] / m[1][1], m[2][4] / m[2][2], m[3][4] / m[3][3]};
    }

    CmmListPtr model_;
};

// ---- Pure primaries

bool isSubtractive(uint32_t space) {
    if (space == CmmSignature("CMYK") || space == CmmSignature("CMY ") ||
        space == CmmSignature("MCH6"))
        return true;
    return CmmSpaceInks(space) != 0;
}

// Where the source lacks one of its first three inks, or has an RGB channel at full, the matching
// device value is set to none or full. It counts on cyan, magenta, yellow standing in the same
// places as red, green, blue, and on at least three channels on both sides.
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
        // With black in the source the colour is not a pure primary and keeps its inks.
        if (sourceInks_ && source.size() > 3 && source[3] > kSame)
            return;
        std::array<bool, 3> on;
        float sum = 0, count = 0;
        for (size_t c = 0; c < 3; c++) {
            // True where the channel takes light away: an ink that is present, or an RGB value
            // short of 255. For yellow, 255, 255, 0, only the third is on, so cyan and magenta are
            // cleared.
            on[c] = sourceInks_ ? source[c] >= kSame : source[c] <= 255.0f - kSame;
            sum += on[c] ? source[c] : 0.0f;
            count += on[c] ? 1.0f : 0.0f;
        }
        // Several channels that are on must be equal. Red, 255, 0, 0, passes and loses its cyan,
        // while 255, 100, 0 has 100 and 0 around a mean of 50 and is left alone. In a grey all
        // three are on, so nothing is cleared.
        for (size_t c = 0; c < 3; c++) {
            if (count >= 2.0f && on[c] && std::abs(source[c] - sum / count) > kSame)
                return;  // a mixed colour
        }
        // Only the first three are touched; black and further inks stay as the table gave them.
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
    // The round trip leads from Lab through the destination and back to Lab, three values each
    // way.
    explicit GamutDesaturateStage(CmmListPtr roundTrip)
        : CmmStage(3, 3), roundTrip_(std::move(roundTrip)) {}
    CmmStagePtr clone() const override { return std::make_shared<GamutDesaturateStage>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        // Squared distances at which saturation begins to go, and at which it is gone.
        constexpr float kBegin = 8.0f * 8.0f, kEnd = 20.0f * 20.0f;
        Color lab{}, back;
        std::copy_n(in.begin(), std::min<size_t>(in.size(), 3), lab.begin());
        // A colour that the destination can show comes back nearly unchanged, and the distance
        // tells how far another was moved.
        roundTrip_->eval(0, lab, back);
        float distance = 0;
        for (size_t c = 0; c < 3; c++)
            distance += (lab[c] - back[c]) * (lab[c] - back[c]);
        // The share grows with the squared distance: at 15 it is (225 - 64) / 336, or about 0.48.
        const float loss = std::clamp((distance - kBegin) / (kEnd - kBegin), 0.0f, 1.0f);
        // Lightness is left out, and a and b move towards their neutral 128. With a loss of 0.5,
        // an a of 200 becomes 164.
        for (size_t c = 1; c < 3; c++)
            lab[c] += (128.0f - lab[c]) * loss;
        std::copy_n(lab.begin(), std::min<size_t>(out.size(), 3), out.begin());
    }

  private:
    CmmListPtr roundTrip_;
};

}  // namespace

// The state's device values must be four inks with the source's values behind them. The model is
// built first, so a failure appends nothing.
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

// The current space must already be the destination's device space, since the number of values
// ahead of the source's is taken from it.
void CmmPurePrimariesAdd(CmmLinkState& state, uint32_t sourceSpace) {
    state.pipeline->append(std::make_shared<PurePrimariesStage>(sourceSpace, state.currentSpace));
}

bool CmmSpaceHasPrimaries(uint32_t space) {
    if (space == CmmSignature("RGB ") || space == CmmSignature("sRGB") ||
        space == CmmSignature("RGBW"))
        return true;
    // The stage works on the first three channels, so a space with fewer inks does not qualify.
    return isSubtractive(space) && CmmSpaceChannels(space) >= 3;
}

// The round trip is built in a state of its own, before the caller's state is touched. A
// destination that cannot be used in both directions therefore leaves the caller's pipeline as it
// was.
CmmStatus CmmGamutDesaturateAdd(CmmLinkState& state, const CmmProfile& destination) {
    CmmProfile lab;
    CMM_TRY(CmmSpaceProfileCreate(lab, kLab));
    CmmLinkState roundTrip;
    uint32_t noFlags = 0;
    CMM_TRY(CmmPipelineAddProfile(roundTrip, CMM_INTENT_RELATIVE, noFlags, lab, &destination));
    CMM_TRY(CmmPipelineAddProfile(roundTrip, CMM_INTENT_RELATIVE, noFlags, destination, &lab));
    // The stage measures distances in Lab, and the state remains in Lab after it.
    CMM_TRY(CmmSpaceConvert(state, kLab));
    state.pipeline->append(std::make_shared<GamutDesaturateStage>(roundTrip.pipeline));
    return CMM_OK;
}
