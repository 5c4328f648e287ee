/*
 * Checks the JSON reader, the writer, the conversions of values and the check of file versions,
 * mostly with tables of input and expected text. Small helpers turn an outcome into a string, so
 * that errors and layouts can be compared whole. The reader accepts more than plain JSON, such as
 * line comments and infinity, and the tests fix both what it accepts and where it stops. Reading
 * and writing meet in a round trip over generated numbers.
 */
#include "Core/Json.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>

namespace Engine {
namespace {

std::string ErrorOf(std::string_view text) {
    std::string error;
    // A text that is read by mistake yields "no error", which then shows up in the failed
    // comparison.
    return JsonValue::Parse(text, &error) ? "no error" : error;
}

// Nested(2) gives "[[]]". The tests below use it on both sides of the depth limit: 256 arrays are
// read, 257 are refused.
std::string Nested(int arrays, std::string_view inner = "") {
    return std::string(arrays, '[').append(inner) + std::string(arrays, ']');
}

// Numbers convert to a JsonValue on the way in. Unlike Dump, Write adds no line break at the end.
std::string Written(const JsonValue& value) {
    std::string text;
    value.Write(text, 0);
    return text;
}

TEST(Json, ReportsTheFirstErrorWithItsLine) {
    const struct {
        std::string Text, Error;
    } kCases[] = {
        {"", "line 1: unexpected end of file"},
        {"  \n// only a comment\n\n", "line 4: unexpected end of file"},
        {"{", "line 1: expected a key in quotes"},
        {"{\"a\": 1,\n}", "line 2: expected a key in quotes"},
        {"{\"a\" 1}", "line 1: expected ':' after a key"},
        {"{\"a\": 1 \"b\": 2}", "line 1: expected ',' or '}'"},
        {"[1, 2,\n]", "line 2: expected a value"},
        {"[1 2]", "line 1: expected ',' or ']'"},
        {"[1", "line 1: expected ',' or ']'"},
        {"{}\n\n{}", "line 3: unexpected characters after the document"},
        {"+1", "line 1: unexpected '+'"},
        {"1e999", "line 1: expected a value"},
        {"/* no */ 1", "line 1: expected a value"},
        {"tru", "line 1: expected a value"},
        {"\"open", "line 1: unterminated string"},
        {"\"open\\", "line 1: unterminated string"},
        {"\"\\q\"", "line 1: unknown escape in a string"},
        {"\"\\u12\"", "line 1: bad \\u escape"},
        {Nested(257), "line 1: nested too deeply"},
        {std::string(100'000, '['), "line 1: nested too deeply"},
        {std::string("\0", 1), "line 1: expected a value"},
    };
    // Cut to 50 characters, as one of the texts is 100'000 brackets long.
    for (const auto& [text, error] : kCases) EXPECT_EQ(ErrorOf(text), error) << text.substr(0, 50);
}

TEST(Json, ReadsEveryKindOfValue) {
    const auto root =
        JsonValue::Parse("\xEF\xBB\xBF// a file\n{\"text\": \"a\\u00e9\\/\\n\", \"numbers\": [-1.5e3, .5, INF],"
                         " \"yes\": true, \"none\": null, \"text\": \"later\", \"deep\": {\"x\": 1}}");
    ASSERT_TRUE(root);
    // The text has six members, but "text" comes twice and counts once.
    ASSERT_EQ(root->AsObject().size(), 5u);
    EXPECT_EQ(root->AsObject().front().first, "text"); // The key's first place, the later value.
    EXPECT_EQ(root->Find("text")->AsString(), "later");
    EXPECT_EQ(root->Find("numbers")->AsArray()[0].AsNumber(), -1500);
    EXPECT_EQ(root->Find("numbers")->AsArray()[1].AsFloat(), .5f);
    // INF is read as a number although standard JSON has no such literal.
    EXPECT_TRUE(std::isinf(root->Find("numbers")->AsArray()[2].AsNumber()));
    EXPECT_TRUE(root->Find("yes")->AsBool());
    EXPECT_TRUE(root->Find("none")->IsNull());
    EXPECT_EQ(root->Find("deep")->Find("x")->AsInt(), 1);
    EXPECT_EQ(JsonValue::Parse("\"\\u00e9\\ud83d\"")->AsString(), "\xC3\xA9\xED\xA0\xBD");
    EXPECT_TRUE(JsonValue::Parse(Nested(256)));
}

TEST(Json, AnswersAskedForAnotherKindWithTheDefault) {
    // A string that looks like a number is still a string: nothing is converted, and the caller's
    // default comes back.
    const JsonValue text = "7";
    EXPECT_EQ(text.AsNumber(3), 3);
    EXPECT_TRUE(text.AsArray().empty());
    EXPECT_EQ(text.Find("key"), nullptr);
    EXPECT_EQ(JsonValue(7).AsString(), "");

    JsonValue value = "seven";
    // Set turns the string into an object, and Append then turns that object into an array,
    // dropping what it held. Hence the size of 1.
    value.Set("seven", 7);
    EXPECT_EQ(value.Find("seven")->AsInt(), 7);
    value.Append(7);
    EXPECT_EQ(value.AsArray().size(), 1u);
}

TEST(Json, WritesTheLayoutOfTheDataFiles) {
    JsonValue root = JsonValue::MakeObject();
    // The reference is used up before root gets its next member, so nothing here depends on its
    // surviving a later Set.
    JsonValue& position = root.Set("position", JsonValue::MakeArray());
    for (const double x : {1.0, 0.5, -0.25}) position.Append(x);
    root.Set("names", JsonValue::MakeArray()).Append("a\tb\"\x01");
    root.Set("none", JsonValue::MakeArray());
    root.Set("inner", JsonValue::MakeObject()).Set("off", false);
    // Three numbers share a line, while the array with a string is spread out, as are the five
    // numbers further down. Empty arrays and objects stay closed up.
    EXPECT_EQ(root.Dump(), R"({
  "position": [1, 0.5, -0.25],
  "names": [
    "a\tb\"\u0001"
  ],
  "none": [],
  "inner": {
    "off": false
  }
}
)");
    EXPECT_EQ(Written(*JsonValue::Parse("[1,2,3,4,5]")), "[\n  1,\n  2,\n  3,\n  4,\n  5\n]");
    EXPECT_EQ(JsonValue::MakeObject().Dump(), "{}\n");
}

TEST(Json, WritesTheShortestNumberThatReadsBack) {
    // 0.1f as a double is about 0.10000000149, yet "0.1" is enough to restore the float. 16777217
    // is the first whole number that a float can't hold, so it needs all its digits. The exponent
    // form comes in where it is shorter: "1e+05" beats "100000", but "1e+04" doesn't beat "10000".
    // NaN and infinity are written as 0.
    const struct {
        double Value;
        const char* Text;
    } kCases[] = {{0.1f, "0.1"},
                  {1.0 / 3, "0.3333333333333333"},
                  {0.5, "0.5"},
                  {100, "100"},
                  {-0.0, "-0"},
                  {10000, "10000"},
                  {100000, "1e+05"},
                  {123456, "123456"},
                  {16777217, "16777217"},
                  {1e20, "1e+20"},
                  {1e300, "1e+300"},
                  {-12, "-12"},
                  {std::numeric_limits<double>::quiet_NaN(), "0"},
                  {std::numeric_limits<double>::infinity(), "0"}};
    for (const auto& [value, text] : kCases) EXPECT_EQ(Written(value), text);

    // Whatever is written reads back the same.
    std::uint64_t bits = 1;
    for (int i = 0; i < 20000; ++i) {
        // Meant to overflow: unsigned arithmetic wraps, and the result supplies all 64 bits of the
        // next number.
        bits = bits * 6364136223846793005ull + 1442695040888963407ull;
        double value;
        std::memcpy(&value, &bits, sizeof value);
        // Random bits seldom give an everyday number, so every other round takes the top 24 bits
        // as thousandths, from 0 to 16777.215.
        if (i % 2) value = static_cast<double>(bits >> 40) / 1000;
        // These are written as 0 and can't read back the same.
        if (!std::isfinite(value)) continue;
        const auto read = JsonValue::Parse(Written(value));
        // Below 1e-300 the text only has to parse, and the value isn't compared.
        ASSERT_TRUE(read && (std::abs(value) < 1e-300 || read->AsNumber() == value)) << Written(value);
    }
}

TEST(Json, AnObjectWithManyKeysReadsQuickly) {
    std::string text = "{";
    // Comparing each new key with all the earlier ones would take some 45 billion comparisons,
    // which would show as a test that hardly ends. The last key repeats "k5": it keeps the sixth
    // place and takes the later value.
    for (int i = 0; i < 300'000; ++i) text += "\"k" + std::to_string(i) + "\":1,";
    text += "\"k5\":2}";
    const auto root = JsonValue::Parse(text);
    ASSERT_TRUE(root);
    EXPECT_EQ(root->AsObject().size(), 300'000u);
    EXPECT_EQ(root->AsObject()[5].second.AsInt(), 2);
}

TEST(Json, SaturatesIntegersFromFiles) {
    EXPECT_EQ(SaturateToInt(1e300), std::numeric_limits<int>::max());
    EXPECT_EQ(SaturateToInt(-1e300), std::numeric_limits<int>::min());
    // NaN has no nearest integer, so the second argument is returned.
    EXPECT_EQ(SaturateToInt(std::nan(""), 7), 7);
    EXPECT_EQ(SaturateToInt(-2.9), -2);
    EXPECT_EQ(SaturateToUint(-5), 0u);
    EXPECT_EQ(SaturateToUint(4e9), 4'000'000'000u);
    // The largest 64-bit integer is about 9.22e18, so this is just beyond it.
    EXPECT_EQ(SaturateToInt64(9.3e18), std::numeric_limits<std::int64_t>::max());
    // Too large for a float, so the default is returned instead of infinity.
    EXPECT_EQ(JsonValue(1e300).AsFloat(2), 2);
}

TEST(Json, ChecksFileVersions) {
    // A file without a version counts as version 1, even when its root is an array. Numbers above
    // 3 are called newer up to 1000000, and from 1000001 on they are invalid.
    const struct {
        const char* Text;
        int Version; ///< 0: refused.
        const char* Error;
    } kCases[] = {
        {"{}", 1, ""},
        {"[]", 1, ""},
        {"{\"version\": 3}", 3, ""},
        {"{\"version\": 4}", 0, "Courses.json version 4 is newer than this build reads (up to 3)"},
        {"{\"version\": 1000000}", 0, "Courses.json version 1000000 is newer than this build reads (up to 3)"},
        {"{\"version\": 1.5}", 0, "Courses.json has an invalid \"version\" (a whole number from 1)"},
        {"{\"version\": 0}", 0, "Courses.json has an invalid \"version\" (a whole number from 1)"},
        {"{\"version\": \"1\"}", 0, "Courses.json has an invalid \"version\" (a whole number from 1)"},
        {"{\"version\": 1000001}", 0, "Courses.json has an invalid \"version\" (a whole number from 1)"},
        {"{\"version\": nan}", 0, "Courses.json has an invalid \"version\" (a whole number from 1)"},
    };
    for (const auto& [text, version, message] : kCases) {
        std::string error;
        const JsonVersion result = CheckJsonVersion(*JsonValue::Parse(text), "Courses.json", 3, &error);
        EXPECT_EQ(result.Ok, version != 0) << text;
        // The version is compared for accepted files only. The error has to stay empty for those.
        EXPECT_TRUE(version == 0 || result.Version == version) << text;
        EXPECT_EQ(error, message);
    }
}

} // namespace
} // namespace Engine
