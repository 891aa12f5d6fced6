#include "foundation/transcode.h"

#include <doctest/doctest.h>

#include <string>

#include "foundation/file_streams.h"
#include "platform/path.h"

namespace {

std::u16string widen(std::string_view text, uint32_t room, uint32_t* consumed = nullptr) {
    std::u16string out(room / 2, u'\0');
    uint32_t in = static_cast<uint32_t>(text.size());
    cmnUtf8ToUtf16(&in, text.data(), &room, out.data());
    if (consumed)
        *consumed = in;
    out.resize(room / 2);
    return out;
}

// Text with every length of character at every distance from a 16-byte block.
std::string mixedText() {
    std::string text;
    for (int i = 0; i < 200; ++i) {
        text.append(i % 37, static_cast<char>('a' + i % 26));
        text += i % 3 == 0 ? "\xC3\xA9" : i % 3 == 1 ? "\xE2\x82\xAC" : "\xF0\x9F\x98\x80";
    }
    return text;
}

}  // namespace

TEST_CASE("UTF-8 is decoded as far as it goes") {
    uint32_t consumed;
    CHECK(widen("A\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80", 100) == u"A\u00E9\u20AC\U0001F600");
    CHECK(widen("\x80z", 100) == u"z");
    CHECK(widen("a\xE2\x82", 100, &consumed) == u"a");
    CHECK(consumed == 1);
    CHECK(widen("ab\xF0\x9F\x98\x80", 6, &consumed) == u"ab");
    CHECK(consumed == 2);
}

TEST_CASE("Both conversions agree with each other at any room") {
    const std::string text = mixedText();
    const std::u16string wide = platformWide(text);
    int wrong = 0;
    for (uint32_t room = 4; room < 100; ++room) {
        std::u16string there;
        std::string back;
        for (uint32_t at = 0, used; at < text.size(); at += used)
            there += widen(std::string_view(text).substr(at), room, &used);
        for (uint32_t at = 0; at < wide.size() * 2;) {
            char out[100];
            uint32_t in = static_cast<uint32_t>(wide.size() * 2 - at), produced = room;
            cmnUtf16ToUtf8(&in, reinterpret_cast<const char*>(wide.data()) + at, &produced, out);
            back.append(out, produced);
            at += in;
        }
        wrong += there != wide || back != text;
    }
    CHECK(wrong == 0);
}

TEST_CASE("A lone surrogate does not swallow its neighbour") {
    const char16_t text[] = {0xD83D, u'"', 0xDE00, u'>', 0xD83D};
    char out[20];
    uint32_t in = sizeof text, produced = sizeof out;
    cmnUtf16ToUtf8(&in, text, &produced, out);
    CHECK(std::string(out, produced) == "\xEF\xBF\xBD\"\xEF\xBF\xBD>");
    CHECK(in == 8);  // the last one may still get its other half
}

TEST_CASE("Encodings are detected") {
    using namespace std::string_view_literals;
    const std::pair<std::string_view, uint32_t> cases[] = {
        {"<\0?"sv, cmnEncodingUtf16},     {"\xEF\xBB\xBF"sv, cmnEncodingUtf8Marked},
        {"<?x"sv, cmnEncodingUtf8},       {"\xFF\xFE<"sv, cmnEncodingUtf16},
        {"\xEF\xBBx"sv, cmnEncodingUtf8}, {"<"sv, cmnEncodingUtf8},
    };
    for (const auto& [bytes, wanted] : cases) {
        cmnStreamMem stream(bytes);
        uint32_t encoding = 99;
        CHECK(cmnEncodingDetect(&stream, &encoding));
        CHECK(encoding == wanted);
    }
    cmnStreamMem empty(nullptr, 0);
    uint32_t encoding;
    CHECK_FALSE(cmnEncodingDetect(&empty, &encoding));
}

TEST_CASE("Text passes through the transcoders in pieces of any size") {
    const std::string text = mixedText();
    const std::u16string wide = platformWide(text);
    for (const uint32_t piece : {2u, 6u, 34u, 1000u, 100000u}) {
        cmnStreamMemGrow written;
        {
            cmnTranscodeUTF8 out(&written, cmnWrite, 512);
            const char* bytes = reinterpret_cast<const char*>(wide.data());
            const uint32_t size = static_cast<uint32_t>(wide.size() * 2);
            bool good = true;
            for (uint32_t at = 0, put; at < size; at += put) {
                // A character cut in half at the end of a piece is offered again with the next one.
                uint32_t step = std::min(piece, size - at);
                good = good && out.write(bytes + at, step, &put);
                if (!put)
                    good = good && out.write(bytes + at, step + 2, &put);
            }
            CHECK(good);
            CHECK(out.close());
        }
        CHECK(written.text() == text);

        const std::string marked = "\xEF\xBB\xBF" + text;
        cmnStreamMem source(marked);
        cmnTranscodeUTF8 in(&source, cmnRead, 512);
        CHECK(in.skipBom());
        std::u16string back, buffer(piece / 2, u'\0');
        uint32_t got;
        while (in.read(buffer.data(), piece, &got) && got)
            back.append(buffer, 0, got / 2);
        CHECK(back == wide);
        CHECK(in.tell() == static_cast<int64_t>(marked.size()));
    }
}

TEST_CASE("A failing target fails the transcoder's write") {
    cmnStreamMemGrow small(600);
    cmnTranscodeUTF8 out(&small, cmnWrite, 512);
    const std::u16string text(2000, u'\u20AC');
    uint32_t put;
    CHECK_FALSE(out.write(text.data(), 4000, &put));
    CHECK_FALSE(out.close());
}

TEST_CASE("UTF-16 passes unchanged behind its mark") {
    const char16_t text[] = u"\uFEFFab";
    cmnStreamMem source(text, 6);
    cmnTranscodeUTF16 in(&source, cmnRead);
    char16_t out[4];
    uint32_t got;
    REQUIRE(in.skipBom());
    REQUIRE(in.read(out, sizeof out, &got));
    CHECK(std::u16string(out, got / 2) == u"ab");
}
