/*
 * Checks how a cockpit is read from JSON on top of the built-in design of its unit, and where the
 * pilot's eye and cameras end up as the mech moves. Values that make no sense fall back one by
 * one, so a faulty file still gives a usable cockpit. The cabin tests change one part of the pose
 * at a time and compare the eye with its place when standing.
 */
#include "Mech/CameraHealth.h"
#include "Mech/CockpitCabin.h"
#include "Mech/MechState.h"

#include <gmock/gmock.h>

using Engine::JsonValue;
using testing::ElementsAre;

namespace {

// The unit chooses the design that fills the gaps. The text must be valid JSON, as the parse
// result is used unchecked.
CockpitDef Read(const char* text, const char* unit = "Medium") {
    return ReadCockpit(*JsonValue::Parse(text), unit);
}

std::vector<std::string> CameraIds(const CockpitDef& cockpit) {
    std::vector<std::string> ids;
    for (const CockpitCamera& camera : cockpit.Cameras) ids.push_back(camera.Id);
    return ids;
}

} // namespace

TEST(CockpitDef, TakesFromItsFileWhatMakesSenseThere) {
    const CockpitDef cockpit = Read(R"({"unit": "Light", "kind": "PERISCOPE", "section": "nose", "offset": [1, "x", 3],
        "cabinSize": [1, 2], "look": 5, "hatch": {"hinge": "LEFT", "width": 2, "height": "tall"}})");
    const CockpitDef design = DesignCockpit("Medium");
    // The caller's unit wins over the "Light" in the file.
    EXPECT_EQ(cockpit.Unit, "Medium");
    EXPECT_EQ(cockpit.Kind, CockpitKind::Periscope);
    EXPECT_EQ(cockpit.Section, design.Section);
    // A bad element is replaced on its own, so 1 and 3 are still taken. The two numbers of
    // cabinSize are too few, and there the whole design value stays.
    EXPECT_EQ(cockpit.Offset, (DirectX::XMFLOAT3{1, 3.75f, 3}));
    EXPECT_EQ(cockpit.CabinSize, design.CabinSize);
    EXPECT_EQ(cockpit.Hatch.Hinge, HatchHinge::Left);
    EXPECT_EQ(cockpit.Hatch.Width, 2);
    EXPECT_EQ(cockpit.Hatch.Height, 1);
}

TEST(CockpitDef, BuildsItsCamerasOnThoseOfTheDesign) {
    const CockpitDef cockpit = Read(R"({"cameras": [{"id": "rear", "fovH": 90}, 7, {"id": "belly", "role": "cook"}]})");
    // The file's list decides which cameras there are; those of the design that it doesn't name
    // are dropped.
    EXPECT_THAT(CameraIds(cockpit), ElementsAre("rear", "belly"));
    EXPECT_EQ(cockpit.Cameras[0].FovH, 90);
    // Only fovH was given, so yaw and screen come from the design's camera with the same id.
    EXPECT_EQ(cockpit.Cameras[0].Yaw, 180);
    EXPECT_EQ(cockpit.Cameras[0].Screen, "overhead");
    // The design has no belly, so it starts from plain defaults, and the unknown role leaves it a
    // main camera.
    EXPECT_EQ(cockpit.Cameras[1].Role, CameraRole::Main);
    EXPECT_EQ(cockpit.Cameras[1].Health, 40);

    // An empty list counts as none and keeps the design's five cameras. A list with nothing but
    // bad entries is still a list, and leaves no camera.
    EXPECT_EQ(Read(R"({"cameras": []})").Cameras.size(), 5u);
    EXPECT_TRUE(Read(R"({"cameras": [1, 2]})").Cameras.empty());
}

TEST(CockpitDef, ClassNamesCountInTheirCase) {
    EXPECT_EQ(DesignCockpit("medium").Kind, CockpitKind::Plain);
    EXPECT_THAT(CameraIds(DesignCockpit("medium")), ElementsAre("main"));
}

TEST(CockpitCabin, LeansWithTheTorso) {
    MechState mech;
    mech.Class = StandardClass("Cyclops");
    // Legs and torso turn together, so that no twist between them moves the eye.
    mech.LegHeading = mech.TorsoHeading = 90;
    const DirectX::XMFLOAT3 standing = CockpitEyeTransform(mech);
    EXPECT_GT(standing.x, 0); // ahead, as the mech looks along +x

    mech.CrouchAmount = 1;
    const DirectX::XMFLOAT3 crouched = CockpitEyeTransform(mech);
    EXPECT_NEAR(crouched.x, standing.x, 0.01f);
    EXPECT_LT(crouched.y, standing.y);

    mech.CrouchAmount = 0;
    mech.Slump = 1;
    EXPECT_GT(CockpitEyeTransform(mech).x, standing.x);
    // Cleared before the jolt is set, since slump leans forward and a jolt leans back; together
    // they would hide each other.
    mech.Slump = 0;
    mech.HitJolt = 10;
    EXPECT_LT(CockpitEyeTransform(mech).x, standing.x);
}

TEST(CockpitCabin, MainCamerasSeeAheadOutOfACrouch) {
    for (const char* name : {"Light", "Medium", "Heavy", "Cyclops", "Bulwark", "Paragon", "Warden"}) {
        MechState mech;
        mech.Class = StandardClass(name);
        for (const float crouch : {0.0f, 1.0f}) {
            mech.CrouchAmount = crouch;
            // Taken again for each crouch, so the point 60 m ahead is level with the eye and only
            // the mech's own body or a camera's aim could hide it.
            const DirectX::XMFLOAT3 eye = CockpitEyeTransform(mech);
            EXPECT_TRUE(WhichCameraSees(mech, CockpitFor(name), {0, eye.y, 60}).Seen) << name << " " << crouch;
        }
    }
}
