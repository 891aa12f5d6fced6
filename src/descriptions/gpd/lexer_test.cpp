/*
 * Runs small GPD texts through the real preprocessor and reader and compares what comes out. Each
 * text is written to a file and read to its end, while a consumer flattens the entries into one
 * string that shows values and nesting together; for refused texts a piece of the message is given
 * instead. The cases go from plain entries through macros and directives to texts that would loop
 * or grow enormously. No case carries state into the next, since each read makes its own sources,
 * preprocessor and reader.
 */
#include "descriptions/gpd/lexer.h"

#include "descriptions/test_description.h"

namespace {

// The entries of a file as "name=value", with a semicolon where each ends.
std::string entriesOf(const std::string& text, const TestFolder& folder = {}) {
    // Accepts every name, so a refusal never comes from the consumer. The semicolon is written
    // when the entry ends, not after its value, which makes nesting visible: "A: 1 { B: 2 }" gives
    // "A=1B=2;;", two entries in a row "A=1;B=2;".
    struct : cfgGPD::Reader::Consumer {
        bool entry(std::string_view name, std::string_view value) override {
            all.append(name).append("=").append(value);
            return true;
        }
        void entryEnd() override { all += ';'; }
        std::string all;
    } consumer;
    const std::u16string path = fileIn(folder, "printer.gpd", text);
    cfgSources sources;
    // Lets a case include a file written beside its own, or printer.gpd itself.
    sources.addFolderOf(path);
    cfgGPD::Preprocessor lines(sources, path);
    cfgGPD::Reader(sources, lines, consumer).parse();
    return consumer.all;
}

using Cases = std::initializer_list<std::pair<std::string, std::string>>;

void checkEntries(Cases cases) {
    for (const auto& [text, entries] : cases) {
        CAPTURE(text);
        CHECK(entriesOf(text) == entries);
    }
}

void checkFailures(Cases cases) {
    for (const auto& refused : cases)
        checkRefused([&] { entriesOf(refused.first); }, refused.second);
}

}  // namespace

TEST_CASE("GPD: entries, values and scopes") {
    // In the fourth text the quote after the percent sign does not close the string, the next
    // string is joined on by dropping the closing quote, and the plus sign carries it over the
    // line: "a%"bc". B has no plus sign after it, so its open quote ends with the line. In the
    // last text a quoted brace and one in a comment do not close the ignored block, and a block
    // still open at the end of the file is accepted.
    checkEntries({
        {"A: 1\r\nB : PAIR(1, 2)\rC?:\nD: 4", "A=1;B=PAIR(1,2);C?=;D=4;"},
        {"A: 1\n*% note\n{ B: 2 { C: 3 } }\n% note\nD: 4 *% note", "A=1B=2C=3;;;D=4;"},
        {"A: \"a b\" \"c\" *% note\n  + \"{*%}\"\n", "A=\"a bc{*%}\";"},
        {"A: \"a%\"\" \"b\n+c\"\nB: \"open\nC: 1", "A=\"a%\"bc\";B=\"open;C=1;"},
        {"A: 1 { B: \"a\" %d [0, 9]{X mod\n+8} \"b\"}", "A=1B=\"a\"%d[0,9]{X mod 8}\"b\";;"},
        {"EXTERN_GLOBAL: A: 1\n*Default\n{\n}\n*default { }", "A=1;*Default=;*default=;"},
        {"*IgnoreBlock {\nA: 1 {\n\"}\" *% }\n}\n} B: 2\n*IgnoreBlock\n{ C: 3", "B=2;"},
    });
    checkFailures({
        {"A: 1\r\n\r}", "printer.gpd[3]: Unexpected end of scope"},
        {"{", "Unexpected scope start"},
        {"A: 1 {", "Entry scope not closed; nm: A"},
        {"A-B: 1", "Invalid characters in name"},
        {"A\n: 1", "Unexpected end of line encountered parsing name"},
        {"A: %d{1\nB: 2", "[1]: Argument encoding not closed"},
    });
}

TEST_CASE("GPD: macros") {
    // R is kept as text and expanded only at A, so it can use Late, which is defined after it;
    // None is undefined and adds nothing. The last text redefines M while M is being inserted: the
    // old text must stay readable up to A, and only the second insertion brings B.
    checkEntries({
        {"*Macros: Group\n{\nE: \"<1B>\"\nR: =E \"E\" =Late x\nLate: 1\n}\nA: \"a\" =R =None",
         "A=\"a<1B>E\"1x;"},
        {"*Macros: { M: 1 }\nA: =M\n*Macros: { M: 2 }\nB: %d{=M + 1} \"=M\"",
         "A=1;B=%d{2 + 1}\"=M\";"},
        {"*BlockMacro: In { A: 1 }\n*BlockMacro: Out\n{\nB: 2 {\n*InsertBlock: =In\n}\n}\n"
         "C: 3 { *InsertBlock: =Out }\nD: 4",
         "C=3B=2A=1;;;D=4;"},
        {"*BlockMacro: M { *BlockMacro: M { B: 2 }\nA: 1 }\n*InsertBlock: =M\n*InsertBlock: =M",
         "A=1;B=2;"},
    });
    checkFailures({
        {"*Macros: { M: 1", "Macro values block not closed"},
        {"*Macros: { M: 1 {", "Unexpected scope start"},
        {"*BlockMacro: M", "Macro block not closed"},
        {"*InsertBlock: M", "Missing macro reference character"},
        {"*InsertBlock: =M", "Reference to undefined macro; nm: M"},
        {"*Macros: { M: 1 }\n*InsertBlock: =M", "value macro in place of a block macro; nm: M"},
        {"*BlockMacro: M { }\nA: =M", "Block macro referenced as a value macro; nm: M"},
    });
}

TEST_CASE("GPD: directives") {
    // The inner *Else: and *Endif: belong to the test of Z and must not be taken for those of the
    // outer choice.
    const std::string choice =
        "*Ifdef: X\nA: 1\n*Elseifdef: Y\nB: 2\n*Ifdef: Z\n*Else:\n*Endif:\n*Else:\nC: 3\n*Endif:\n";
    // The first branch that holds wins, even when Y is defined as well. Once the prefix is
    // changed, *Ifdef is an ordinary entry for the reader. The two included names count as empty
    // files when there are none.
    checkEntries({
        {choice, "C=3;"},
        {"*Define: Y\n" + choice, "B=2;"},
        {"  *Define: X\n*Define: Y\n" + choice, "A=1;"},
        {"*Define: X\n*Undefine: X\n" + choice, "C=3;"},
        {"*Ifdef: X\n *Else:\nA: 1\n*Endif:", ""},
        {"*SetPPPrefix: #\n#Ifdef: X\nA: 1\n#Endif:\n*Ifdef: X", "*Ifdef=X;"},
        {"*Include: \"stdnames.gpd\"\n*Include: \"msxpsinc.gpd\"\nA: =STOCK_NAME", "A=;"},
    });
    // A second *Else: is refused both while lines are read and while they are skipped, with
    // different messages; hence the variants with X defined, undefined and nested.
    checkFailures({
        {"*Endif:", "[1]: Unexpected preprocessor Endif directive encountered"},
        {"*Elseifdef: X", "directive 'Elseif' encountered"},
        {"*Ifdef: X\n*Else:\n*Else:", "directive 'Else' encountered"},
        {"*Define: X\n*Ifdef: X\n*Else:\n*Else:", "[4]: Unexpected preprocessor directive"},
        {"*Ifdef: X\n*Ifdef: X\n*Else:\n*Else:", "[4]: Unexpected preprocessor directive"},
        {"*Ifdef: X\n*Else:", "printer.gpd: Unexpected end of file in preprocess conditional"},
        {"*Ifdef: X", "printer.gpd: Unexpected end of file"},
        {"*Define:", "Missing token after preprocessor directive"},
        {"*Include:", "Missing file name after"},
        {"*Include: a", "Missing initial quote"},
        {"*Include: \"a", "missing closing quote"},
        {"*Include: \"a.gpd\"", "[1]: Failed to locate included file; nm: a.gpd"},
    });
    // A file that exists is read even if its name could count as empty, and is found whatever the
    // case of its letters. Its entries land in the scope open at the include, and its macros
    // outlast it.
    const TestFolder folder;
    folder.write("STDNAMES.GPD", "*Macros: { M: 2 }\nB: =M");
    CHECK(entriesOf("A: 1 {\n*Include: \"StdNames.gpd\"\n}\nC: =M", folder) == "A=1B=2;;C=2;");
}

TEST_CASE("GPD: no file loops or explodes") {
    // Each macro uses the one before it twice, so M40 would bring in M0 2^40 times. Forty levels
    // must stay within cfgMaxNesting, or the nesting message would come before the one about the
    // amount of text.
    std::string values = "*Macros: {\nM0: \"0123456789\"\n", blocks = "*BlockMacro: M0 { }\n";
    for (int i = 1; i <= 40; ++i) {
        const std::string own = "M" + std::to_string(i), before = " =M" + std::to_string(i - 1);
        values += own + ":" + before + before + "\n";
        blocks +=
            "*BlockMacro: " + own + " {\n" + repeated("*InsertBlock:" + before + "\n", 2) + "}\n";
    }
    checkFailures({
        {"*Include: \"printer.gpd\"", "Includes nested too deeply"},
        {repeated("*Include: \"ttfsub.gpd\"\n", 1025), "Too many includes"},
        {"*Macros: { M: =N\nN: =M }\nA: =M", "Macros nested too deeply"},
        {"*BlockMacro: M { *InsertBlock: =M }\n*InsertBlock: =M", "Macros nested too deeply"},
        {values + "}\nA: =M40", "Too much included and expanded text"},
        {blocks + "*InsertBlock: =M40", "Too much included and expanded text"},
    });
}
