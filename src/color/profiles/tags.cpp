/*
 * Turns a tag description into the bytes that an ICC profile stores. CmmTagTypeWrite lets
 * std::visit select the overload of write for the alternative that the variant holds, and that
 * overload fills a TagWriter and returns its buffer. The writer's constructor puts down the type
 * signature and four zero bytes, so the contents begin at byte 8. Numbers go out big-endian,
 * whatever the byte order of the machine.
 */
#include "color/profiles/tags.h"

#include "color/core/object.h"

namespace {

class TagWriter {
  public:
    explicit TagWriter(uint32_t signature) {
        put32(signature);
        put32(0);
    }
    void put16(uint16_t value) {
        bytes.push_back(uint8_t(value >> 8));
        bytes.push_back(uint8_t(value));
    }
    void put32(uint32_t value) {
        put16(uint16_t(value >> 16));
        put16(uint16_t(value));
    }
    void put(std::span<const uint8_t> data) { bytes.insert(bytes.end(), data.begin(), data.end()); }
    void putText(std::string_view text) {
        bytes.insert(bytes.end(), text.begin(), text.end());
        bytes.push_back(0);
    }
    void skip(size_t count) { bytes.resize(bytes.size() + count); }

    std::vector<uint8_t> bytes;
};

std::vector<uint8_t> write(const CmmDescriptionTag& tag) {
    // Behind the ASCII text: an empty Unicode text (language, count), and an empty script text
    // (code, count and 67 bytes that are always there).
    constexpr size_t kEmptyTexts = 4 + 4 + 2 + 1 + 67;
    TagWriter out(CmmSignature("desc"));
    // The count includes the closing zero that putText adds: a text of 4 characters is counted as
    // 5.
    out.put32(uint32_t(tag.text.size() + 1));
    out.putText(tag.text);
    out.skip(kEmptyTexts);
    return out.bytes;
}

std::vector<uint8_t> write(const CmmTextTag& tag) {
    TagWriter out(CmmSignature("text"));
    out.putText(tag.text);
    return out.bytes;
}

std::vector<uint8_t> write(const CmmXyzTag& tag) {
    TagWriter out(CmmSignature("XYZ "));
    for (const int32_t value : tag.xyz)
        out.put32(uint32_t(value));
    return out.bytes;
}

std::vector<uint8_t> write(const CmmCurveTag& tag) {
    TagWriter out(CmmSignature("curv"));
    out.put32(uint32_t(tag.entries.size()));
    for (const uint16_t entry : tag.entries)
        out.put16(entry);
    return out.bytes;
}

std::vector<uint8_t> write(const CmmParametricTag& tag) {
    // The index is the number of parameters, and -1 marks a number without a function type. Three
    // parameters give type 1 and seven give type 4, while two or eight lead to the empty result.
    static constexpr int kFunctionTypes[] = {-1, 0, -1, 1, 2, 3, -1, 4};  // by parameters
    const size_t count = tag.parameters.size();
    if (count >= std::size(kFunctionTypes) || kFunctionTypes[count] < 0)
        return {};
    TagWriter out(CmmSignature("para"));
    out.put16(uint16_t(kFunctionTypes[count]));
    out.put16(0);
    for (const int32_t value : tag.parameters)
        out.put32(uint32_t(value));
    return out.bytes;
}

std::vector<uint8_t> write(const CmmWcsTag& tag) {
    TagWriter out(CmmSignature("MS10"));
    // Offsets count from the start of the tag: 8 bytes of header and five pairs of 8 bytes put the
    // first document at 48. If the first three sizes are 100, 0 and 20, the second and third
    // offsets are both 148, so an absent document keeps its place in the table with size 0.
    size_t offset = out.bytes.size() + 8 * tag.documents.size();
    for (const auto& document : tag.documents) {
        out.put32(uint32_t(offset));
        out.put32(uint32_t(document.size()));
        offset += document.size();
    }
    for (const auto& document : tag.documents)
        out.put(document);
    return out.bytes;
}

std::vector<uint8_t> write(const CmmRawTag& tag) {
    TagWriter out(tag.signature);
    out.put(tag.data);
    return out.bytes;
}

}  // namespace

std::vector<uint8_t> CmmTagTypeWrite(const CmmTagType& tag) {
    return std::visit([](const auto& value) { return write(value); }, tag);
}
