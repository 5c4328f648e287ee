/*
 * Converts input bindings between struct, file text, player-facing name and JSON, and holds the
 * results against literal values. The usual pattern is a round trip: text is parsed, compared with
 * the expected binding, then written again, and the written form may differ from what was read.
 * The JSON test adds part, scale and perSecond, and reads errors from a string that its lambda
 * fills.
 */
#include "Input/InputBinding.h"

#include <gtest/gtest.h>

using namespace Engine;

namespace {

TEST(InputBinding, ReadsAndWritesTheFileForm) {
    const struct {
        // Reading is more lenient than writing: case is ignored, and Key0D is read as code 13 but
        // written as Enter, because a known name wins over the hex form. Code 255 has no such name
        // and stays KeyFF.
        const char* Text;
        InputBinding Binding;
        const char* Written;
    } cases[] = {
        {"ctrl+shift+a", {BindingType::Key, 'A', ModifierCtrl | ModifierShift}, "Ctrl+Shift+A"},
        {"Num+", {BindingType::Key, 107}, "Num+"},
        {"Ctrl+Num+", {BindingType::Key, 107, ModifierCtrl}, "Ctrl+Num+"},
        {"Key0D", {BindingType::Key, 13}, "Enter"},
        {"keyff", {BindingType::Key, 255}, "KeyFF"},
        {"f24", {BindingType::Key, 135}, "F24"},
        {"num7", {BindingType::Key, 103}, "Num7"},
        {"\\", {BindingType::Key, 220}, "\\"},
        {"Alt+mouse.middle", {BindingType::MouseButton, 2, ModifierAlt}, "Alt+Mouse.Middle"},
        {"Mouse.Move", {BindingType::MouseMove}, "Mouse.Move"},
        {"Mouse.Wheel", {BindingType::MouseWheel}, "Mouse.Wheel"},
        {"pad.dpadright", {BindingType::PadButton, PadRight}, "Pad.DPadRight"},
        {"Pad.LeftTrigger", {BindingType::PadAxis, PadLeftTrigger}, "Pad.LeftTrigger"},
        {"Pad.RightStick", {BindingType::PadStick, 1}, "Pad.RightStick"},
    };
    for (const auto& test : cases) {
        const auto binding = ParseBindingText(test.Text);
        ASSERT_TRUE(binding) << test.Text;
        EXPECT_EQ(*binding, test.Binding) << test.Text;
        EXPECT_EQ(BindingToString(*binding), test.Written);
    }
    // Near misses: modifiers go with keys and mouse buttons but not with mouse movement or pad
    // buttons, and F keys end at F24.
    for (const char* text : {"", "Ctrl+", "Strg+A", "Ctrl+Mouse.Move", "Shift+Pad.A", "F25", "F0", "F+1", "Num10",
                             "Key-1", "Key0", "Mouse.Side", "Pad.Z", "Mouse.", "AB"})
        EXPECT_FALSE(ParseBindingText(text)) << text;
    EXPECT_EQ(BindingToString({BindingType::PadButton, 14}), "Pad.?");
}

TEST(InputBinding, NamesControlsForThePlayer) {
    const auto name = [](const char* text, bool playStation) {
        return BindingDisplayName(*ParseBindingText(text), playStation);
    };
    EXPECT_EQ(name("Ctrl+Mouse.Left", false), "Ctrl+Left Mouse");
    EXPECT_EQ(name("Pad.RightShoulder", false), "RB");
    EXPECT_EQ(name("Pad.RightShoulder", true), "R1");
    EXPECT_EQ(name("Pad.LeftTrigger", true), "L2");
    EXPECT_EQ(name("Pad.RightStickY", true), "Right Stick Y");
    EXPECT_EQ(BindingDisplayName({}, false), "-");
}

TEST(InputBinding, KeepsItsSettingsInJson) {
    std::string error;
    const auto read = [&](const char* text) { return BindingFromJson(*JsonValue::Parse(text), error); };
    for (const char* text :
         {R"("Ctrl+S")", R"({"input": "W", "part": "up"})", R"({"input": "Mouse.Move", "scale": [1, -2]})",
          R"({"input": "Pad.RightStick", "scale": 90, "perSecond": true})"}) {
        const auto binding = read(text);
        ASSERT_TRUE(binding) << text;
        // Comparing dumps also shows that defaults are left out, so "Ctrl+S" comes back as a bare
        // string, not an object.
        EXPECT_EQ(BindingToJson(*binding).Dump(), JsonValue::Parse(text)->Dump());
    }
    // Three numbers are no pair, so both scales stay 1.
    const auto three = read(R"({"input": "W", "scale": [1, 2, 3]})");
    EXPECT_EQ(three->ScaleX, 1);
    EXPECT_EQ(three->ScaleY, 1);

    EXPECT_FALSE(read(R"({"input": "W", "part": "diagonal"})"));
    EXPECT_EQ(error, "unknown part 'diagonal'");
    EXPECT_FALSE(read("17"));
    EXPECT_EQ(error, "unknown input ''");
}

} // namespace
