/*
 * Encodes single UTF-16 characters through iconv, with one converter opened per object and kept
 * until its destructor. A number without a name here, or a name that iconv doesn't offer, leaves
 * the converter null; encode() then answers 0 for everything.
 */
#include "platform/code_page.h"

#include <iconv.h>

namespace {

const char* nameOf(uint32_t number) {
    switch (number) {
        case 932:
            return "CP932";
        case 936:
            return "CP936";
        case 949:
        case 20949:
            return "EUC-KR";
        case 950:
            return "CP950";
        case 10000:
            return "MACINTOSH";
        default:
            return nullptr;
    }
}

}  // namespace

platformCodePage::platformCodePage(uint32_t number) {
    const char* name = nameOf(number);
    const iconv_t converter = name ? iconv_open(name, "UTF-16LE") : iconv_t(-1);
    if (converter != iconv_t(-1))
        converter_ = converter;
}

platformCodePage::~platformCodePage() {
    if (converter_)
        iconv_close(converter_);
}

uint32_t platformCodePage::encode(char16_t c) {
    if (!converter_)
        return 0;
    // Low byte first, as UTF-16LE wants it: U+3042 becomes 42 30.
    char in[2] = {char(c & 0xFF), char(c >> 8)};
    char out[4];
    char* from = in;
    char* to = out;
    size_t fromSize = sizeof in;
    size_t toSize = sizeof out;
    iconv(converter_, nullptr, nullptr, nullptr, nullptr);  // forgets a character cut short
    // Not only errors are nonzero: iconv also counts characters that it replaced by something
    // similar, and those are not in the set either. Half of a surrogate pair fails as incomplete
    // input.
    if (iconv(converter_, &from, &fromSize, &to, &toSize) != 0)
        return 0;
    const uint8_t* code = reinterpret_cast<const uint8_t*>(out);
    switch (to - out) {
        case 1:
            return code[0];
        case 2:
            // Lead byte 0x82 and trail byte 0xA0 give 0x82A0.
            return uint32_t(code[0] << 8 | code[1]);
        default:
            return 0;
    }
}
