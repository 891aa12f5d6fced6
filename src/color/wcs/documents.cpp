// A document is walked once, from its tree into a record. Whatever is optional and missing, or is
// no finite number, leaves the value that was there. Documents give XYZ and inks in percent; the
// records have the engine's scales.
#include "color/wcs/documents.h"

#include <algorithm>
#include <cmath>

#include "color/core/numbers.h"
#include "color/transform/curves.h"
#include "color/xml/reader.h"

namespace {

using Element = CmmXmlElement;
using Xyz = std::span<float, 3>;

constexpr uint32_t kPrinter = CmmSignature("prtr"), kInput = CmmSignature("scnr"),
                   kDisplay = CmmSignature("mntr"), kAbstract = CmmSignature("abst");
constexpr uint32_t kRgb = CmmSignature("RGB "), kJab = CmmSignature("Jab ");

// ---- Values

void readNumber(std::string_view text, float& value) {
    value = CmmXmlFloat(text).value_or(value);
}

// A number of which `full` stands for 255.
void readScaled(std::string_view text, float full, float& value) {
    // A finite number can still overflow when multiplied by 255, so the product is tested and not
    // the number. With a full of 100, "40" becomes 102.
    if (const auto number = CmmXmlFloat(text); number && std::isfinite(*number * 255))
        value = *number * 255 / full;
}

// Accepts null, so that the result of a search can be passed straight in. The view does not own
// its characters and must be used while the tree lives.
std::string_view textOf(const Element* element) {
    const Element* text = element ? element->findChild(CmmXmlKind::Text) : nullptr;
    return text ? text->text : std::string_view();
}

void readXyz(const Element& element, Xyz xyz) {
    // 200 percent stands for 255, so a Y of 100 becomes 127.5 and colors brighter than white still
    // have room. An attribute that is missing leaves its component alone.
    readScaled(element.value("X"), 200, xyz[0]);
    readScaled(element.value("Y"), 200, xyz[1]);
    readScaled(element.value("Z"), 200, xyz[2]);
}

// The row that the first text with a known name names.
template <class Row, size_t count>
const Row* findKeyword(const Row (&rows)[count], const Element& element) {
    for (const Element& child : element.children) {
        if (const Row* row =
                child.kind == CmmXmlKind::Text ? CmmFindRow(rows, child.text) : nullptr)
            return row;
    }
    return nullptr;
}

void readWhiteName(const Element& element, Xyz white) {
    struct Row {
        std::string_view name;
        float x, z;
    };
    // X and Z belong to a Y of 127.5: the X of D65 is 0.9502 * 127.5, about 121.15.
    static constexpr Row kWhites[] = {{"D50", CMM_D50[0], CMM_D50[2]},
                                      {"D55", 121.96013f, 117.43005f},
                                      {"D65", 121.14795f, 138.77737f},
                                      {"D90", 121.41315f, 176.82465f}};
    // Any text sets Y, even a name that is not in the table; X and Z then stay as they were.
    if (element.findChild(CmmXmlKind::Text))
        white[1] = 127.5f;
    if (const Row* row = findKeyword(kWhites, element)) {
        white[0] = row->x;
        white[2] = row->z;
    }
}

// Takes an element of measurement or viewing conditions, if it gives the white point.
void readWhite(const Element& element, const std::string& prefix, Xyz white, CmmIccHeader& header) {
    if (element.is(prefix + "WhitePointName"))
        readWhiteName(element, white);
    else if (element.is(prefix + "WhitePoint"))
        readXyz(element, white);
    else
        return;
    // Reached for both forms of the white point, so the illuminant in the header follows the white
    // in the record. Every other element returns above and changes neither.
    header.illuminant = CmmXyzNumber(white);
}

// The number between a prefix and a suffix, when a name consists of these three; else -1.
int32_t numberIn(std::string_view name, std::string_view prefix, std::string_view suffix) {
    // The length test demands at least one character in between and keeps prefix and suffix from
    // overlapping. With "kel:C" and "Linearization", "kel:CLinearization" gives -1 and
    // "kel:C12Linearization" gives 12.
    if (name.size() <= prefix.size() + suffix.size() || !name.starts_with(prefix) ||
        !name.ends_with(suffix))
        return -1;
    name = name.substr(prefix.size(), name.size() - prefix.size() - suffix.size());
    // Only digits pass, so a sign or a space gives -1, and a negative result always means that the
    // name does not fit.
    return name.find_first_not_of("0123456789") == name.npos ? *CmmXmlInt(name) : -1;
}

// Our data within a plug-in element; null when there are none.
const Element* pluginData(const Element& plugin) {
    return plugin.findChild("kel:KELPlugInData");
}

bool isOurPlugin(const Element& element, std::string_view name) {
    // The name alone is not enough: plug-in elements with another GUID are passed over like
    // unknown elements.
    return element.is(name) && element.value("GUID") == CMM_PLUGIN_GUID;
}

// ---- Measurements

struct DeviceRow {
    std::string_view name;
    uint32_t deviceClass, space;  // space 0: by the number of colorants
    CmmDeviceKind kind;
    // The child of a sample whose attributes hold the colorants.
    std::string_view values = "cdm:RGB";
    bool subtractive = false;  // then values are in percent
};

constexpr DeviceRow kDevices[] = {
    {"cdm:CMYKPrinterDevice", kPrinter, CmmSignature("CMYK"), CmmDeviceKind::Printer4, "cdm:CMYK",
     true},
    {"cdm:RGBWEBookDevice", kPrinter, CmmSignature("RGBW"), CmmDeviceKind::EBook, "cdm:RGBW"},
    {"cdm:RGBPrinterDevice", kPrinter, kRgb, CmmDeviceKind::Printer3},
    {"cdm:CMYPrinterDevice", kPrinter, CmmSignature("CMY "), CmmDeviceKind::Printer3, "cdm:CMY",
     true},
    {"cdm:NCLRPrinterDevice", kPrinter, 0, CmmDeviceKind::PrinterN, "cdm:NCLR", true},
    {"cdm:CameraDevice", kInput, kRgb, CmmDeviceKind::Camera},
    {"cdm:ScannerDevice", kInput, kRgb, CmmDeviceKind::Scanner},
    {"cdm:CRTDevice", kDisplay, kRgb, CmmDeviceKind::Crt},
    {"cdm:LCDDevice", kDisplay, kRgb, CmmDeviceKind::Lcd},
    {"cdm:RGBVirtualDevice", kDisplay, kRgb, CmmDeviceKind::Virtual},
    {"cdm:RGBProjectorDevice", kDisplay, kRgb, CmmDeviceKind::Projector},
};

// A row of zeros at the end; `row` becomes its index.
CmmStatus addRow(CmmSampleSet& samples, size_t& row) {
    // The index is taken before the arrays grow, and it equals the limit when the set is full.
    row = samples.rows();
    if (row == CMM_WCS_MAX_SAMPLES)
        return CMM_INVALID;
    // Both arrays grow together, by one row each, and the new values are 0. Growing may move the
    // storage, so callers take the spans of a row only after this call.
    samples.devices.resize(samples.devices.size() + samples.inputs);
    samples.colors.resize(samples.colors.size() + 3);
    return CMM_OK;
}

// "C", "M", "Y", "K"; "R", "G", "B", "W"; or "C1", "C2" ... Else beyond all columns.
size_t columnOf(std::string_view name) {
    // The two sets of four letters share the columns 0 to 3: "G" is found at 5 and gives 1, "W" at
    // 7 gives 3. The test of the length is needed because an empty name or "CM" would be found as
    // well.
    const size_t letter = std::string_view("CMYKRGBW").find(name);
    if (name.size() == 1 && letter != name.npos)
        return letter % 4;
    // "C2" gives column 1. A name that does not fit gives -2 and "C0" gives -1, which as size_t
    // exceed every number of inputs, so the caller's comparison drops them.
    return size_t(numberIn(name, "C", "") - 1);
}

CmmStatus readSamples(const Element& container, const DeviceRow& type, CmmSampleSet& samples) {
    for (const Element& sample : container.children) {
        if (!sample.is("cdm:Sample"))
            continue;
        size_t row;
        // Every sample takes a row, even one without colorants or XYZ, whose missing values remain
        // 0.
        CMM_TRY(addRow(samples, row));
        if (const Element* values = sample.findChild(type.values)) {
            for (const Element& value : values->attributes) {
                if (const size_t column = columnOf(value.name); column < samples.inputs)
                    readScaled(value.text, type.subtractive ? 100 : 255,
                               samples.device(row)[column]);
            }
        }
        if (const Element* color = sample.findChild("cdm:CIEXYZ"))
            readXyz(*color, samples.xyz(row));
    }
    return CMM_OK;
}

void readGamma(const Element& element, std::span<float> device, Xyz xyz) {
    // The curve is packed into an ordinary row of samples: gamma and offset in the second and
    // third colorant, the rest in XYZ. This needs three inputs, which every display in kDevices
    // has.
    float &gamma = device[1], &offset = device[2];
    float &gain = xyz[0], &linearGain = xyz[1], &transition = xyz[2];
    // The -1 sets this row apart from the primaries, whose colorants are 0 or 255.
    device[0] = -1;
    // Offset and transition are not set here; they rely on the zeros of the new row.
    gamma = gain = linearGain = 1;
    readNumber(element.value("Gamma"), gamma);
    readNumber(element.value("Offset"), offset);
    readNumber(element.value("Gain"), gain);
    readNumber(element.value("LinearGain"), linearGain);
    readNumber(element.value("TransitionPoint"), transition);
    // The forms without a linear segment begin where the base of their power is 0.
    const size_t given = element.attributes.size();
    // A gain of 0 makes the quotient infinite or no number, and the transition then keeps its
    // value.
    if ((given == 3 || given == 4) && std::isfinite(offset / gain))
        transition = -offset / gain;
}

CmmStatus readDisplay(const Element& data, const DeviceRow& type, CmmSampleSet& samples) {
    // A primary has its colorants from the table and its XYZ from the document, a gamma fills one
    // row with a curve, and samples are containers with a row for each of their children.
    enum class Form { Primary, Gamma, Samples };
    struct Row {
        std::string_view name;
        Form form;
        std::array<float, 3> device = {};
    };
    static constexpr Row kRows[] = {
        {"cdm:WhitePrimary", Form::Primary, {255, 255, 255}},
        {"cdm:RedPrimary", Form::Primary, {255, 0, 0}},
        {"cdm:GreenPrimary", Form::Primary, {0, 255, 0}},
        {"cdm:BluePrimary", Form::Primary, {0, 0, 255}},
        {"cdm:BlackPrimary", Form::Primary},
        {"cdm:Gamma", Form::Gamma},
        {"cdm:GammaOffsetGain", Form::Gamma},
        {"cdm:GammaOffsetGainOffset", Form::Gamma},
        {"cdm:GammaOffsetGainLinearGain", Form::Gamma},
        {"cdm:GrayRamp", Form::Samples},
        {"cdm:RedRamp", Form::Samples},
        {"cdm:GreenRamp", Form::Samples},
        {"cdm:BlueRamp", Form::Samples},
        {"cdm:ColorSamples", Form::Samples},
    };
    for (const Element& child : data.children) {
        const Row* entry = CmmFindRow(kRows, child.name);
        if (!entry)
            continue;
        // Containers add their own rows, so this branch must come before addRow, or each would
        // leave an extra row of zeros.
        if (entry->form == Form::Samples) {
            CMM_TRY(readSamples(child, type, samples));
            continue;
        }
        size_t row;
        CMM_TRY(addRow(samples, row));
        if (entry->form == Form::Gamma) {
            readGamma(child, samples.device(row), samples.xyz(row));
        } else {
            std::ranges::copy(entry->device, samples.device(row).begin());
            readXyz(child, samples.xyz(row));
        }
    }
    return CMM_OK;
}

CmmStatus readDevice(const Element& element, const DeviceRow& type, CmmWcsDevice& device,
                     CmmIccHeader& header) {
    header.deviceClass = type.deviceClass;
    header.colorSpace = type.space;
    if (type.space == 0) {
        const Element* colorants = element.findChild("cdm:Colorants");
        const int32_t count = colorants ? CmmXmlInt(colorants->value("Count")).value_or(0) : 0;
        // A missing element or count arrives here as 0 and is refused like one that is too large.
        // The check also keeps the sum below within bounds.
        if (count < 1 || count > int32_t(CMM_MAX_TABLE_INPUTS))
            return CMM_NOT_A_PROFILE;
        // The count is added to the first character of the signature, so 6 colorants make "6CLR".
        header.colorSpace = CmmSignature("0CLR") + (uint32_t(count) << 24);
    }
    // The conditions of measurement may come before the device in the document, so their white has
    // to survive the reset. All else is dropped, including the samples of an earlier device
    // element.
    const std::array<float, 3> white = device.mediaWhite;
    device = {};
    device.kind = type.kind;
    device.subtractive = type.subtractive;
    device.mediaWhite = white;
    device.samples.inputs = CmmSpaceChannels(header.colorSpace);

    const Element* data = element.findChild("cdm:MeasurementData");
    if (!data)
        return CMM_NOT_A_PROFILE;
    if (type.deviceClass == kDisplay)
        return readDisplay(*data, type, device.samples);
    const bool prints = type.deviceClass == kPrinter;
    if (prints) {
        // Without plug-in data there is no limit on ink: four inks give 4 * 255 = 1020, which is
        // 400 percent. readInkData may lower these values later.
        device.totalInk = device.inkCoverage = float(device.samples.inputs) * 255;
        device.maximumBlack = 255;
    }
    // Printers keep their samples in a color cube, cameras and scanners in a plain list. Unlike a
    // display without rows, a device without its container is refused here.
    const Element* container = data->findChild(prints ? "cdm:ColorCube" : "cdm:ColorSamples");
    return container ? readSamples(*container, type, device.samples) : CMM_NOT_A_PROFILE;
}

// ---- Plug-in data of printers

// The points of some Bezier curves, as many as the "Length" of their element says.
class CurvePoints {
  public:
    // At first straight lines from (0, 0) to (lastX, lastY).
    CmmStatus start(const Element& element, uint32_t channels, float lastX, float lastY) {
        constexpr int32_t kMostPoints = 4096;
        // At least two points, which also keeps length - 1 from being 0 in the divisions below.
        // The upper limit is checked before anything is allocated.
        const int32_t length = std::max(CmmXmlInt(element.value("Length")).value_or(2), 2);
        if (length > kMostPoints)
            return CMM_INVALID;
        channels_ = channels;
        for (int32_t i = 0; i < length; i++) {
            // For two channels, a length of 3 and an end at (1, 0), the middle point is stored as
            // 0.5, 0.5, 0, 0.
            values_.insert(values_.end(), channels, lastX * float(i) / float(length - 1));
            values_.insert(values_.end(), channels, lastY * float(i) / float(length - 1));
        }
        return CMM_OK;
    }

    // A point's place in the curve is its place among the element's children.
    void read(const Element& curve, size_t channel) {
        // The number of floats in a point. It is 0 until start has succeeded, and the division
        // below would then fail, so start must come first.
        const size_t row = 2 * channels_;
        // Children beyond the length are ignored, and points that the document lacks stay on the
        // straight line. A child of another kind is skipped but still uses up its place.
        for (size_t i = 0; i < std::min(curve.children.size(), values_.size() / row); i++) {
            if (const Element& point = curve.children[i]; point.is("kel:CurvePoint")) {
                readNumber(point.value("X"), values_[i * row + channel]);
                readNumber(point.value("Y"), values_[i * row + channels_ + channel]);
            }
        }
    }

    CmmStatus finish(CmmStagePtr& stage) const {
        return CmmCurveCreate(stage, CmmCurveKind::Bezier, {channels_, values_});
    }

  private:
    uint32_t channels_ = 0;
    // Point after point, each with the X of all channels followed by the Y of all channels.
    std::vector<float> values_;
};

CmmStatus readBlackReplacement(const Element& element, CmmWcsDevice& device) {
    struct Row {
        std::string_view name;
        CmmBlackMethod method;
    };
    static constexpr Row kMethods[] = {{"GCR", CmmBlackMethod::Gcr},
                                       {"UCR", CmmBlackMethod::Ucr},
                                       {"SkeletonBlack", CmmBlackMethod::Skeleton}};
    if (const Row* row = CmmFindRow(kMethods, element.value("Method")))
        device.blackMethod = row->method;
    readScaled(element.value("MaximumBlack"), 100, device.maximumBlack);
    readScaled(element.value("StartBlack"), 100, device.startBlack);
    // Coverage falls back to the total ink, which readInkData has read before. With a total of 300
    // percent, or 765, a coverage of 350 percent becomes 892.5 and is cut to 765.
    device.inkCoverage = device.totalInk;
    readScaled(element.value("InkCoverage"), 100, device.inkCoverage);
    device.inkCoverage = std::min(device.inkCoverage, device.totalInk);

    CurvePoints points;
    // Both curves share the length given by this element. Channel 0 is the replacement and channel
    // 1 the attenuation, and a curve that is missing stays at 0 throughout.
    CMM_TRY(points.start(element, 2, 1, 0));
    for (const Element& child : element.children) {
        if (child.is("kel:Replacement"))
            points.read(child, 0);
        else if (child.is("kel:CAttenuation"))
            points.read(child, 1);
    }
    return points.finish(device.blackReplacement);
}

CmmStatus readLinearization(const Element& element, CmmWcsDevice& device) {
    static constexpr std::string_view kInks[] = {"kel:CLinearization", "kel:MLinearization",
                                                 "kel:YLinearization", "kel:KLinearization"};
    CurvePoints points;
    // The straight line from 0 to 255 on both axes changes nothing, so an ink without a curve
    // passes as it is.
    CMM_TRY(points.start(element, device.samples.inputs, 255, 255));
    for (const Element& child : element.children) {
        const auto ink = std::ranges::find(kInks, child.name);
        // The place in kInks is the channel. A name that fits neither form gives -1, which as
        // size_t fails the comparison with the inputs below.
        const auto channel = size_t(
            ink != std::end(kInks) ? ink - kInks : numberIn(child.name, "kel:C", "Linearization"));
        const Element* curve = child.findChild("kel:Curve");
        if (curve && channel < device.samples.inputs)
            points.read(*curve, channel);
    }
    return points.finish(device.linearization);
}

CmmStatus readInkData(const Element& data, CmmWcsDevice& device) {
    readScaled(textOf(data.findChild("kel:TotalInk")), 100, device.totalInk);
    // Needed even though readBlackReplacement also limits the coverage, because that element may
    // be missing. The total must be read first.
    device.inkCoverage = std::min(device.inkCoverage, device.totalInk);
    if (const Element* black = data.findChild("kel:BlackReplacement"))
        CMM_TRY(readBlackReplacement(*black, device));
    const Element* linearization = data.findChild("kel:Linearization");
    return linearization ? readLinearization(*linearization, device) : CMM_OK;
}

CmmStatus walkDeviceModel(const Element& root, CmmWcsModel& model, const CmmFileReader&) {
    CmmWcsDevice& device = model.body.emplace<CmmWcsDevice>();
    model.header.pcs = CmmSignature("XYZ ");
    for (const Element& child : root.children) {
        if (const DeviceRow* type = CmmFindRow(kDevices, child.name)) {
            CMM_TRY(readDevice(child, *type, device, model.header));
        } else if (child.is("cdm:MeasurementConditions")) {
            for (const Element& condition : child.children)
                readWhite(condition, "cdm:", device.mediaWhite, model.header);
        } else if (isOurPlugin(child, "cdm:PlugInDevice") && device.kind != CmmDeviceKind::None) {
            const Element* data = pluginData(child);
            // Our plug-in ends the walk, and nothing after it is read. For devices other than
            // printers its data are ignored without an error.
            return data && model.header.deviceClass == kPrinter ? readInkData(*data, device)
                                                                : CMM_OK;
        }
    }
    return CMM_OK;
}

// ---- Gamut map models

void takeProcedure(const Element* procedure, CmmWcsGamutMap& map) {
    struct Row {
        std::string_view name;
        uint32_t space;
    };
    static constexpr Row kStimuli[] = {
        {"Jch", CmmSignature("Jch ")},   {"Lab", CmmSignature("Lab ")},
        {"Lch", CmmSignature("Lch ")},   {"Luv", CmmSignature("Luv ")},
        {"Lchuv", CmmSignature("Lchu")}, {"XYZ", CmmSignature("XYZ ")},
        {"Ycc", CmmSignature("YCbr")},   {"Yxy", CmmSignature("Yxy ")},
        {"sRGB", CmmSignature("sRGB")},  {"scRGB", CmmSignature("RGBd")}};
    if (!procedure)
        return;
    // The element is copied because the tree of a mapping file lives only as long as
    // readMappingFile. Stimulus codes that are not in the table leave the space as it was.
    map.procedure = *procedure;
    if (const Row* row = CmmFindRow(kStimuli, procedure->value("StimulusCodes")))
        map.space = row->space;
}

const Element* findCoded(const Element* parent, std::string_view name, std::string_view code) {
    // Null is passed on, so searches can be chained and only the last result needs a test.
    if (!parent)
        return nullptr;
    const auto found = std::ranges::find_if(parent->children, [&](const Element& child) {
        return child.is(name) && child.value("InfoCode") == code;
    });
    return found == parent->children.end() ? nullptr : &*found;
}

// Reading a profile asks for no files, so that this file leads to no other.
void readMappingFile(std::span<const uint8_t> file, std::string_view mapping, CmmWcsGamutMap& map,
                     CmmIccHeader& header) {
    CmmMemStream stream(file);
    CmmProfile profile;
    Element document;
    // The file is tried as a profile first and as XML second. If it is neither, or lacks the
    // procedure, the map stays as it was.
    if (CmmProfileRead(profile, stream) == CMM_OK) {
        // The header of the profile replaces the whole header, including the intent chosen by the
        // baseline, even when the profile is not abstract and is itself not kept.
        header = profile.header;
        if (header.deviceClass == kAbstract) {
            map.space = header.colorSpace;
            map.profile = std::make_shared<CmmProfile>(std::move(profile));
        }
    } else if (CmmXmlParse(document, file) == CMM_OK) {
        const Element* list = findCoded(document.findChild("KEL"), "ObjectList", "GamutMapping");
        takeProcedure(findCoded(list, "Procedure", mapping), map);
    }
}

CmmStatus walkGamutMapModel(const Element& root, CmmWcsModel& model, const CmmFileReader& files) {
    struct Row {
        std::string_view name;
        uint32_t intent;
        std::string_view mapping;
    };
    // The baseline decides two things: the intent in the header, and which procedure is looked up
    // in a mapping file. "HueMap" gives the saturation intent and "SaturationMapping".
    static constexpr Row kBaselines[] = {
        {"SGCK", CMM_INTENT_PERCEPTUAL, "PerceptualMapping"},
        {"HPMinCD_Relative", CMM_INTENT_RELATIVE, "RelativeColorimetricMapping"},
        {"HueMap", CMM_INTENT_SATURATION, "SaturationMapping"}};
    CmmWcsGamutMap& map = model.body.emplace<CmmWcsGamutMap>();
    CmmIccHeader& header = model.header;
    header.deviceClass = kAbstract;
    header.colorSpace = header.pcs = kJab;
    // Without a known baseline the intent stays at this default, although the mapping looked up is
    // the perceptual one.
    header.intent = CMM_INTENT_DEFAULT;
    std::string_view mapping = kBaselines[0].mapping;
    const Element* data = nullptr;
    for (const Element& child : root.children) {
        if (isOurPlugin(child, "gmm:PlugInGamutMapModel")) {
            data = pluginData(child);
            // The search ends here, so a baseline counts only if it comes before our plug-in.
            break;
        }
        if (!child.is("gmm:DefaultBaselineGamutMapModel") || child.children.empty())
            continue;
        const Element& first = child.children.front();
        // The baseline may be given as an element or as plain text; a node without a name is taken
        // by its text. Only the first child is looked at.
        if (const Row* row = CmmFindRow(kBaselines, first.name.empty() ? first.text : first.name)) {
            header.intent = row->intent;
            mapping = row->mapping;
        }
    }
    if (!data)
        return CMM_OK;
    // A reference to a file takes precedence: when there is one, an inline configuration is not
    // used, even if the file cannot be read. Without a reader, or when it fails, the model is
    // still valid and keeps its defaults.
    if (const Element* file = data->findChild("kel:GamutMappingConfigurationFile")) {
        std::vector<uint8_t> bytes;
        if (files && files(file->value("Name"), bytes))
            readMappingFile(bytes, mapping, map, header);
    } else if (const Element* configuration = data->findChild("kel:GamutMappingConfiguration")) {
        takeProcedure(configuration->findChild("Procedure"), map);
    }
    return CMM_OK;
}

// ---- Appearance models

void readViewingCondition(const Element& element, CmmCamConditions& conditions) {
    struct Row {
        std::string_view name;
        float factor;
    };
    static constexpr Row kSurrounds[] = {{"Average", 1.0f}, {"Dim", 0.1f}, {"Dark", 0.0f}};
    if (element.is("cam:Background")) {
        // Unlike the white point, this Y is taken as written, without scaling.
        readNumber(element.value("Y"), conditions.background);
    } else if (element.is("cam:Surround")) {
        if (const Row* row = findKeyword(kSurrounds, element))
            conditions.surround = row->factor;
    } else if (element.is("cam:LuminanceOfAdaptingField")) {
        // Missing, zero and negative values all fail the comparison and leave the luminance as it
        // was.
        if (const float luminance = CmmXmlFloat(textOf(&element)).value_or(0); luminance > 0)
            conditions.adaptingLuminance = luminance;
    } else if (element.is("cam:DegreeOfAdaptation")) {
        readNumber(textOf(&element), conditions.adaptation);
    }
}

CmmStatus walkAppearanceModel(const Element& root, CmmWcsModel& model, const CmmFileReader&) {
    CmmCamConditions& conditions = model.body.emplace<CmmCamConditions>();
    model.header.deviceClass = CmmSignature("spac");
    model.header.colorSpace = model.header.pcs = kJab;
    for (const Element& child : root.children) {
        if (!child.is("cam:ViewingConditions"))
            continue;
        for (const Element& condition : child.children) {
            // Each condition is offered to both functions, which know different names, so at most
            // one of them takes it. Later conditions overwrite earlier ones.
            readWhite(condition, "cam:", conditions.white, model.header);
            readViewingCondition(condition, conditions);
        }
    }
    return CMM_OK;
}

// ---- Documents

// Such an element holds an element for each language; the first one counts.
std::optional<std::string> readLabel(const Element& root, const std::string& name) {
    const Element* label = root.findChild(name);
    // Both levels are checked before they are indexed: the element of the first language, and the
    // text within it. An empty label thus counts as missing.
    if (!label || label->children.empty() || label->children[0].children.empty())
        return std::nullopt;
    return label->children[0].children[0].text;
}

}  // namespace

CmmStatus CmmWcsParse(CmmWcsModel& model, std::span<const uint8_t> document,
                      const CmmFileReader& files) {
    struct Row {
        const char *prefix, *name;
        CmmStatus (*walk)(const Element&, CmmWcsModel&, const CmmFileReader&);
    };
    // Prefixes are compared as plain text, so a root that uses another prefix for the same
    // namespace is not found.
    static constexpr Row kModels[] = {{"cdm:", "ColorDeviceModel", walkDeviceModel},
                                      {"gmm:", "GamutMapModel", walkGamutMapModel},
                                      {"cam:", "ColorAppearanceModel", walkAppearanceModel}};
    Element tree;
    if (CmmXmlParse(tree, document) != CMM_OK)
        return CMM_NOT_A_PROFILE;
    for (const Row& row : kModels) {
        const std::string prefix = row.prefix;
        const Element* root = tree.findChild(prefix + row.name);
        if (!root)
            continue;
        // Fields not listed become 0, and the walk then fills in class, spaces and illuminant, so
        // this must come first. Up to here the model is untouched; if the walk fails, it is left
        // partly filled.
        model.header = {.version = 0x02000000,
                        .magic = CmmSignature("wcsp"),
                        .platform = CmmSignature("MSFT"),
                        .illuminant = CMM_D50_NUMBER,
                        .creator = CmmSignature("KEL ")};
        model.description = readLabel(*root, prefix + "Description");
        model.author = readLabel(*root, prefix + "Author");
        return row.walk(*root, model, files);
    }
    return CMM_NOT_A_PROFILE;
}
