#include "descriptions/gpd/command.h"

#include "descriptions/gpd/values.h"
#include "descriptions/test_description.h"

namespace {

const gpdVariables variables{.xResolution = 600,
                             .yResolution = 300,
                             .pageNumber = 7,
                             .paperWidth = 5100,
                             .paperLength = 6600};

}  // namespace

TEST_CASE("GPD: numbers and values") {
    const std::pair<std::string_view, std::optional<int32_t>> numbers[] = {
        {" 12 ", 12},       {"+0X1f", 31},
        {"-0x1F", -31},     {"*", INT32_MAX},
        {"-*", INT32_MIN},  {"99999999999999999999999", INT32_MAX},
        {"0xFFFFFFFF", -1}, {"-2147483648", INT32_MIN},
        {"1X1F", {}},       {"12a", {}},
        {"-", {}},          {"0x", {}}};
    for (const auto& [text, number] : numbers) {
        CAPTURE(text);
        CHECK(cfgGPD::parseNumber(text) == number);
    }

    using Value = cfgGPD::Value;
    Value value;
    const std::pair<Value::Type, std::string_view> malformed[] = {
        {Value::Symbol, "a\x01"},
        {Value::String, "\""},
        {Value::String, "a\""},
        {Value::Boolean, "TRUEISH"},
        {Value::Pair, "PAIR(1,2"},
        {Value::Pair, "PAIR(1,2,3)"},
        {Value::ResourceIds, "1"},
        {Value::ResourceIds, "LIST(1,x,3)"},
        {Value::ResourceIds, "LIST(RESDLL..12,1)"}};
    for (const auto& [type, text] : malformed)
        CHECK_MESSAGE(!value.parse(type, text), text);
    REQUIRE(value.parse(Value::ResourceIds, "list(1,resdll.fonts.12,x)"));
    const gpdResourceIds& list = std::get<gpdResourceIds>(value.data);
    REQUIRE(list.size() == 2);
    CHECK((list[0].library.empty() && list[1].library == "fonts" && list[1].number == 12));
}

TEST_CASE("GPD: expressions") {
    const std::pair<std::string, int32_t> cases[] = {
        {"2+3*4", 14},
        {"(2+3)*4", 20},
        {"8-2-1", 5},
        {"100/10/5*3", 6},
        {"((1+1))", 2},
        {"(0-7)/2", -3},
        {"-7 mod 3", -1},
        {"10/0 + 10 mod 0", 0},
        {"65536*65536+2147483647+1", INT32_MIN},
        {"(2147483647+1)/(0-1)", INT32_MIN},
        {"(2147483647+1) mod (0-1)", 0},
        {"max(min(4,1),3) + min(9, max_repeat(5))", 8},
        {"PhysPaperWidth mod 8 + PhysPaperL", 6604},
        {"TextXRes - GraphicsYRes + NumOfCopies * PageNumber + Unknown", 307},
        {repeated("(", 64) + "1" + repeated(")", 64), 1},
        {repeated("-", 100000) + "1", 1},
    };
    for (const auto& [text, value] : cases)
        CHECK_MESSAGE(cfgGPD::Command::ExprEval(text, variables) == value, text);
    for (const std::string& text :
         std::initializer_list<std::string>{"", "1+", "*2", "1)", "(1", "1 2", "max 1", "min(1)",
                                            "max(1,2", repeated("(", 100000)})
        CHECK_MESSAGE(cfgGPD::Command::ExprEval(text, variables) == 0, text);
}

TEST_CASE("GPD: commands are bytes and formatted parameters") {
    const std::pair<std::string, std::string> cases[] = {
        {R"("<1B 45>%%%"%<a")",
         "\x1B"
         "E%\"<a"},
        {R"("a"%d{PageNumber}"[b]"%d{0-5})", "a7[b]-5"},
        {R"(%4d{0-5}" "%D{7}" "%D{0}" "%3D{0-7})", "-0005 +7 0 -007"},
        {R"(%[1,99]d{0}" "%d[1,99]{150}" "%3d[0,*]{0-1})", "1 99 000"},
        {R"(%f{1205}" "%f{0-5}" "%d{2147483647+1})", "12.05 -0.05 -2147483648"},
        {"%c{321}%C{3}%l{258}%m{258}", "A3\2\1\1\2"},
        {"%g{0-33}%n{35}%n{1}", "\xBF???@BB3@!"},
        {"%255d{1}", repeated("0", 254) + "1"},
        {"\"a\"%256d{1}", ""},
        {"\"a\"%q{1}", ""},
        {"\"a\"%d[1]{1}", ""},
        {"\"a%d\"", ""},
    };
    for (const auto& [text, bytes] : cases) {
        CAPTURE(text);
        cfgGPD::Command command(cfgGPD::Command::StartJob);
        REQUIRE(command.textSet(text));
        cmnStringA out = "before";
        command.emit(out, variables);
        CHECK(std::string(out.view()) == "before" + bytes);
    }
}
