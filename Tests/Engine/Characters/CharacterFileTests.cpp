/*
 * Feeds character files written as JSON text to the reader and compares its errors, warnings and
 * values. Small builders wrap the part under test in an otherwise complete file, so a case shows
 * just what it adds. Read takes the text through the JSON parser and the reader and hands back the
 * report, plus the file if asked. The expected lines also pin down the order of the checks: the
 * version first, then the form of the fields, then what they refer to.
 */
#include "Characters/AnimationClip.h"
#include "Characters/CharacterObjectReader.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

using testing::ElementsAre;

// Takes valid JSON and checks on each call that a file comes back exactly when the report holds no
// errors; warnings alone do not stop it. A pointer receives the file, or an empty optional if
// reading failed.
CharacterFileReport Read(std::string_view text, std::optional<CharacterFile>* file = nullptr) {
    std::string error;
    const std::optional<JsonValue> root = JsonValue::Parse(text, &error);
    EXPECT_TRUE(root) << error << " in " << text;
    CharacterFileReport report;
    std::optional<CharacterFile> read = ReadCharacterFile(*root, &report);
    EXPECT_EQ(read.has_value(), report.Errors.empty());
    if (file) *file = std::move(read);
    return report;
}

/// A sound file with two joints, a clip and whatever the test adds.
std::string Body(std::string_view sections) {
    // The sections follow a comma, so they must hold at least one member and must not end in a
    // comma themselves. They can refer to the joints "hip" and "head" and to the clip "nod".
    return R"({"skeleton": [{"name": "hip"}, {"name": "head", "parent": "hip"}],
               "clips": [{"name": "nod", "keys": []}], )" +
           std::string(sections) + "}";
}

// The joint is set already, so a case adds only the type and what belongs to it.
std::string Shape(std::string_view members) {
    return Body(R"("shapes": [{"joint": "hip", )" + std::string(members) + "}]");
}
// Does not build on Body because the clip itself is under test. There is only the joint "hip", so
// keys for another name are an error.
std::string Clip(std::string_view members) {
    return R"({"skeleton": [{"name": "hip"}], "clips": [{"name": "a", )" + std::string(members) + "}]}";
}
// Offers one number and one trigger for conditions to name. The layer has no states yet, so a case
// about something else has to bring some along.
std::string Layer(std::string_view members) {
    return Body(R"("animator": {"parameters": {"speed": 0, "jump": "trigger"}, "layers": [{"name": "all", )" +
                std::string(members) + "}]}");
}

TEST(CharacterFileTest, EveryProblemIsOneLineWithItsPath) {
    // One state with a known clip, enough for cases whose fault lies elsewhere in the layer.
    const std::string states = R"("states": [{"name": "idle", "clip": "nod"}])";
    // Pairs a text with the one line it must give. The file of version 2 lacks a skeleton as well,
    // yet only its version is reported, so that check ends the reading. An offset of 1e30 is a
    // number but out of range for a length, and gets the same line as a malformed one. Two keys at
    // 0.5 s are refused because times must strictly increase.
    const struct {
        std::string Text, Line;
    } cases[] = {
        {"[]", "the file is not a JSON object"},
        {R"({"version": 2})", "version: character file version 2 is newer than this build reads (up to 1)"},
        {R"({"version": "1"})", "version: character file has an invalid \"version\" (a whole number from 1)"},
        {"{}", "skeleton: missing (an array of joints)"},
        {R"({"skeleton": 5})", "skeleton: expected an array"},
        {R"({"skeleton": []})", "skeleton: needs at least one joint"},
        {R"({"skeleton": [7]})", "skeleton[0]: expected an object"},
        {R"({"skeleton": [{"name": ""}]})", "skeleton[0].name: must not be empty"},
        {R"({"skeleton": [{"name": "a", "offset": [0, 1e30, 0]}]})", "skeleton[0].offset: expected [x, y, z]"},
        {R"({"skeleton": [{"name": "a"}, {"name": "a"}]})", "skeleton[1].name: duplicate joint name \"a\""},
        {R"({"skeleton": [{"name": "a", "parent": "b"}, {"name": "b"}]})",
         "skeleton[0].parent: \"b\" must come before its children in the skeleton"},
        {Body(R"("roles": {"spine": ["hip", ""]})"), "roles.spine[1]: missing (a joint name)"},
        {Body(R"("roles": {"spine": [3]})"), "roles.spine[0]: expected a string (a joint name)"},
        {Body(R"("roles": {"legs": [{"hip": "hip", "knee": "hip", "ankle": "hip", "phase": 1.5}]})"),
         "roles.legs[0].phase: must be 0..1 (a fraction of the gait cycle)"},
        {Body(R"("meshes": [{"name": "m", "file": "f"}, {"name": "m", "file": "f"}])"),
         "meshes[1].name: duplicate mesh name \"m\""},
        {Body(R"("meshes": [{"name": "m", "file": "f", "scale": 0}])"), "meshes[0].scale: must be greater than 0"},

        {Shape(R"("type": "cone")"), "shapes[0].type: expected \"tube\", \"capsule\", \"box\" or \"sphere\""},
        {Shape(R"("type": "tube", "radius": 1)"), "shapes[0].to: missing ([x, y, z])"},
        {Shape(R"("type": "tube", "to": [0, 1, 0], "radius": [1, 0])"), "shapes[0].radius: must be greater than 0"},
        {Shape(R"("type": "box", "size": [1, 0, 1])"), "shapes[0].size: must be greater than 0"},
        {Shape(R"("type": "sphere", "radius": 1, "color": [1, 0])"),
         "shapes[0].color: expected [r, g, b] or [r, g, b, a]"},
        {Shape(R"("type": "sphere", "radius": 1, "roughness": 1.2)"), "shapes[0].roughness: must be 0..1"},

        {Clip(R"("recipe": {"type": "idle"}, "keys": [])"), "clips[0]: has both \"recipe\" and \"keys\" (keep one)"},
        {Clip(R"("duration": 1)"), "clips[0]: needs \"recipe\" or \"keys\""},
        {Clip(R"("recipe": {"type": "trot"})"),
         "clips[0].recipe.type: unknown recipe \"trot\" (one of walk, run, idle, jump, wave, point, turn)"},
        {Clip(R"("recipe": {"type": "walk"})"), "clips[0].recipe: walk needs legs (roles.legs)"},
        {Clip(R"("recipe": {"type": "idle", "params": {"sway": 1}})"),
         "clips[0].recipe.params.sway: must be 0..0.1 (m)"},
        {Clip(R"("recipe": {"type": "jump", "params": {"height": 1}})"),
         "clips[0].recipe.params.height: unknown parameter (jump takes crouch, tuck, airTime, armRaise)"},
        {Clip(R"("keys": [{"joint": "tail"}])"), "clips[0].keys[0].joint: unknown joint \"tail\""},
        {Clip(R"("keys": [{"joint": "hip"}, {"joint": "hip"}])"),
         "clips[0].keys[1].joint: \"hip\" already has keys in clips[0].keys[0]"},
        {Clip(R"("keys": [{"joint": "hip", "interpolation": "cubic"}])"),
         "clips[0].keys[0].interpolation: expected \"step\" or \"linear\""},
        {Clip(R"("keys": [{"joint": "hip", "scale": [[0, 1, 1, 1], [0.5, 1, 1, 1], [0.5, 1, 1, 1]]}])"),
         "clips[0].keys[0].scale[2]: times must increase"},
        {Clip(R"("keys": [{"joint": "hip", "translation": [[0, 0, 0, 0, 1]]}])"),
         "clips[0].keys[0].translation[0]: expected [time, x, y, z]"},
        {Clip(R"("keys": [], "events": [{"name": "e", "time": -1}])"), "clips[0].events[0].time: must not be negative"},

        {Body(R"("animator": {"parameters": {"x": "yes"}})"),
         "animator.parameters.x: expected a number (float), true or false (bool) or \"trigger\""},
        {Layer(R"("blend": "override")"), "animator.layers[0].states: needs at least one state"},
        {Layer(R"("mask": 3, )" + states),
         "animator.layers[0].mask: expected a joint name or an array of them ({ \"joint\": name, \"weight\": w } for a "
         "partial weight)"},
        {Layer(R"("mask": ["hip", {"joint": "tail"}], )" + states),
         "animator.layers[0].mask[1]: unknown joint \"tail\""},
        {Layer(R"("states": [{"name": "idle"}])"),
         "animator.layers[0].states[0]: needs one of \"clip\", \"blend1d\" or \"blend2d\""},
        {Layer(R"("states": [{"name": "idle", "clip": ""}])"),
         "animator.layers[0].states[0].clip: missing (a clip name)"},
        {Layer(R"("states": [{"name": "go", "blend2d": {"parameters": ["speed"]}}])"),
         "animator.layers[0].states[0].blend2d.parameters: expected [\"x parameter\", \"y parameter\"]"},
        {Layer(R"("states": [{"name": "go", "blend1d": {"parameter": "speed", "samples": []}}])"),
         "animator.layers[0].states[0].blend1d.samples: needs at least one sample"},
        {Layer(states + R"(, "transitions": [{"to": "idle"}])"),
         "animator.layers[0].transitions[0].when: needs a condition or an exitTime (it would always fire)"},
        {Layer(states + R"(, "transitions": [{"to": "idle", "when": ["!jump"]}])"),
         "animator.layers[0].transitions[0].when[0]: \"jump\" is a trigger: the condition is just its name"},
        {Layer(states + R"(, "transitions": [{"to": "run", "exitTime": 1}])"),
         "animator.layers[0].transitions[0].to: unknown state \"run\""},
        {Layer(states + R"(, "transitions": [{"to": "idle", "when": ["speed >= 1"]}])"),
         "animator.layers[0].transitions[0].when[0]: expected \"name > number\", \"name < number\", \"name\" (a bool "
         "or "
         "trigger) or \"!name\""},
    };
    // A list of one entry also fails on a second error, so a fault must not set off others further
    // along.
    for (const auto& [text, line] : cases) EXPECT_THAT(Read(text).Errors, ElementsAre(line)) << text;
}

TEST(CharacterFileTest, FormComesBeforeMeaningAndUnknownFieldsAreWarnings) {
    // The parent "none" does not exist, but that goes unreported while the offset is malformed:
    // references are looked at only once the form is right. Fields unknown within a joint are
    // listed before those at the root.
    const CharacterFileReport report =
        Read(R"({"foo": 1, "skeleton": [{"name": "a", "offset": "up", "bar": 1}, {"name": "b", "parent": "none"}]})");
    EXPECT_THAT(report.Errors, ElementsAre("skeleton[0].offset: expected [x, y, z]"));
    EXPECT_THAT(report.Warnings, ElementsAre("skeleton[0].bar: unknown field", "foo: unknown field"));
    // A sphere does not take a rotation, so the field is named in a warning, but the shape is
    // still read.
    EXPECT_THAT(Read(Shape(R"("type": "sphere", "radius": 1, "rotation": [0, 0, 0])")).Warnings,
                ElementsAre("shapes[0].rotation: unknown field"));
}

TEST(CharacterFileTest, ReadsWhatItSays) {
    std::optional<CharacterFile> file;
    // Unusual but valid input: a single radius, a colour without alpha, a number too large for a
    // float and conditions with loose spacing. The checks below fix how each is read.
    Read(Body(R"("roles": {"arms": [{"shoulder": "hip", "elbow": "hip", "hand": "hip", "phase": 0.25}]},
                 "shapes": [{"type": "tube", "joint": "hip", "to": [0, 1, 0], "radius": 0.2, "color": [1, 0, 0]}],
                 "animator": {"parameters": {"speed": -2e7, "grounded": true, "jump": "trigger"},
                              "layers": [{"name": "all", "mask": "head",
                                          "states": [{"name": "s", "clip": "nod"},
                                                     {"name": "b", "blend2d": {"parameters": ["speed", "speed"],
                                                      "samples": [{"clip": "nod", "at": [2e7, 1e99]}]}}],
                                          "transitions": [{"to": "s", "when": ["  speed   <  -2  ", "! grounded", "jump"]}]}]})"),
         &file);
    ASSERT_TRUE(file);
    EXPECT_TRUE(file->Roles.Arms[0].HasPhase);
    // A single radius counts for both ends of the tube.
    EXPECT_EQ(file->Shapes[0].RadiusEnd, 0.2f);
    EXPECT_EQ(file->Shapes[0].Color, DirectX::XMFLOAT4(1, 0, 0, 1));
    EXPECT_EQ(file->Parameters[0].DefaultValue, -2e7f) << "no length";
    // 1e99 does not fit a float and is held at the largest finite value; infinity would spoil
    // later sums.
    EXPECT_EQ(file->Layers[0].States[1].Samples[0].At, DirectX::XMFLOAT2(2e7f, std::numeric_limits<float>::max()));
    // Defaults are stored as numbers whatever the type, so true becomes 1.
    EXPECT_EQ(file->Parameters[1].DefaultValue, 1);
    EXPECT_EQ(file->Parameters[2].Type, ParameterType::Trigger);
    // The text alone does not settle the operator: a bare name can be a bool or a trigger, and
    // "jump" becomes Triggered because it was declared as one.
    const std::vector<TransitionCondition>& when = file->Layers[0].Transitions[0].When;
    EXPECT_EQ(when[0].Op, ConditionOp::Less);
    EXPECT_EQ(when[0].Threshold, -2);
    EXPECT_EQ(when[1].Parameter, "grounded");
    EXPECT_EQ(when[1].Op, ConditionOp::IsFalse);
    EXPECT_EQ(when[2].Op, ConditionOp::Triggered);
}

TEST(CharacterFileTest, QuaternionsBecomeAnglesAndBack) {
    // This quaternion has a length of 2, so it must be scaled to 1 first. Then y and w are both
    // 0.7071, the sine and cosine of 45 degrees, which makes a turn of 90 degrees about y.
    const DirectX::XMFLOAT3 turned = QuaternionToEulerDegrees({0, 1.4142136f, 0, 1.4142136f});
    EXPECT_EQ(turned.x, 0);
    EXPECT_NEAR(turned.y, 90, 1e-3f);
    // The x angles stay within 90 degrees either way. Beyond that the same turn has a second set
    // of angles, and the way back could return those instead.
    for (const DirectX::XMFLOAT3& angles : {DirectX::XMFLOAT3{20, -130, 75}, {-60, 10, -170}, {0, 0, 0}}) {
        const DirectX::XMFLOAT3 back = QuaternionToEulerDegrees(EulerDegreesToQuaternion(angles));
        EXPECT_NEAR(back.x, angles.x, 1e-3f);
        EXPECT_NEAR(back.y, angles.y, 1e-3f);
        EXPECT_NEAR(back.z, angles.z, 1e-3f);
    }
}

/// A short file must not ask for hours of work.
TEST(CharacterFileTest, ListsHaveAnEnd) {
    std::string joints = R"({"name": "a"})";
    // All 2001 joints share one name, yet no duplicate is reported: the count is checked first, so
    // an overlong list ends before its names are compared.
    for (int i = 0; i < 2000; ++i) joints += R"(, {"name": "a"})";
    EXPECT_THAT(Read(R"({"skeleton": [)" + joints + "]}").Errors,
                ElementsAre("skeleton: must not have more than 1024 elements"));
}

} // namespace
} // namespace Engine
