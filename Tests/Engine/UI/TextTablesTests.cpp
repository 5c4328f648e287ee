/*
 * Writes small text tables into an engine folder and a game folder and checks what each key leads
 * to. The game's table is laid over the engine's, English fills the gaps of another language, and
 * a key without any text comes back as itself. Loading answers twice, with its result and with the
 * problems it lists, and English stays usable when a language cannot be had.
 */
#include "UI/TextTables.h"

#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

using namespace Engine::UI;
using testing::HasSubstr;

namespace {

class TextTablesTest : public testing::Test {
protected:
    TextTablesTest() {
        // The 5 is no string, so "wrong" counts as having no text.
        Folder.Write("Engine/en.json", R"({"strings": {"ok": "OK", "quit": "Quit", "wrong": 5}})");
        Folder.Write("Game/en.json", R"({"strings": {"quit": "Leave", "start": "Start"}})");
        Folder.Write("Game/de.json", R"({"language": "Deutsch", "strings": {"quit": "Beenden"}})");
    }

    bool Load(std::string_view code) {
        // The order matters: a later folder overrides the earlier ones.
        const std::vector<std::filesystem::path> folders{Folder / "Engine", Folder / "Game"};
        Problems.clear();
        return Texts.LoadLanguage(folders, code, &Problems);
    }

    TemporaryFolder Folder;
    TextTables Texts;
    std::string Problems;
};

TEST_F(TextTablesTest, TheGameOverridesTheEngineAndEnglishFillsGaps) {
    EXPECT_TRUE(Load("en"));
    EXPECT_EQ(Texts.Get("ok"), "OK");
    EXPECT_EQ(Texts.Get("quit"), "Leave");
    // Only "quit" is in both tables; "start" is new in the game and overrides nothing.
    EXPECT_EQ(Texts.GetOverridden(), std::vector<std::string>{"quit"});
    EXPECT_EQ(Texts.Get("wrong"), "wrong");

    EXPECT_TRUE(Load("de"));
    EXPECT_EQ(Texts.GetName(), "Deutsch");
    EXPECT_EQ(Texts.Get("quit"), "Beenden");
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    EXPECT_EQ(Texts.Get("start"), "Start");
    EXPECT_EQ(Texts.Get("start"), "Start");
    const std::string log = testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
    const std::string warning = "Text 'start' is missing in Deutsch (de): using the English";
    EXPECT_THAT(log, HasSubstr(warning));
    // The text was asked for twice, but the first and the last place of the warning are the same,
    // so it was logged once.
    EXPECT_EQ(log.find(warning), log.rfind(warning));
}

TEST_F(TextTablesTest, UnknownLanguagesAndBrokenFilesLeaveEnglish) {
    // The second code would lead to a file that exists, Engine/../Game/de.json. It is refused all
    // the same, as a code is not a path.
    for (const char* code : {"xx", "../Game/de", ""}) {
        EXPECT_FALSE(Load(code));
        EXPECT_EQ(Problems, std::string("no table for language '") + code + "'");
        EXPECT_EQ(Texts.GetCode(), "en");
        EXPECT_EQ(Texts.Get("ok"), "OK");
    }
    Folder.Write("Engine/en.json", "{\n\"strings\"");
    EXPECT_FALSE(Load("en"));
    EXPECT_THAT(Problems, HasSubstr("Engine/en.json: line 2"));
    // The engine's broken table does not keep the game's from being loaded.
    EXPECT_EQ(Texts.Get("start"), "Start");
    Folder.Write("Engine/en.json", "{}");
    Load("en");
    EXPECT_THAT(Problems, HasSubstr("Engine English: no \"strings\" object"));
}

TEST_F(TextTablesTest, PlaceholdersTakeArguments) {
    const std::vector<std::string> arguments{"a", "b"};
    // {5} is a valid placeholder without an argument and becomes nothing. Empty, named,
    // three-digit and unclosed braces are not placeholders and stay as written.
    EXPECT_EQ(TextTables::Format("{1}-{0}{5} {} {x} {123} {0", arguments), "b-a {} {x} {123} {0");
}

TEST_F(TextTablesTest, ThePseudoLanguageIsLongAndKeepsPlaceholders) {
    // Vowels are accented and doubled to make the text longer, and the brackets show where it
    // begins and ends.
    EXPECT_EQ(TextTables::Pseudo("Save"), "[Šáávéé]");
    // Tags and placeholders pass unchanged. "{i" is never closed, so it is plain text and its
    // vowel is changed.
    EXPECT_EQ(TextTables::Pseudo("<c=accent>{0}</c> {i"), "[<c=accent>{0}</c> {íí]");
    EXPECT_TRUE(Load("pseudo"));
    EXPECT_EQ(Texts.Get("ok"), "[ØØK]");
}

} // namespace
