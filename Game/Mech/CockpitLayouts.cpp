/*
 * Builds a class's cockpit as data, from its name alone. DesignCockpit starts from the defaults of
 * CockpitDef, puts in the class's row of kPlaces if there is one, sets the hatch's time and ends
 * with BuiltInCockpitLayouts, which picks the cameras by the same name. The small Make functions
 * fill one camera at a time, and LayOut moves the finished list into the cockpit. The order of a
 * list matters: it numbers the cameras, and CameraCovering takes the first that fits, so main
 * cameras stand first and an emergency camera last.
 */
#include "Mech/CockpitDef.h"

#include <algorithm>
#include <array>

// The cockpits as designed. The files of Assets/Mechs/Cockpits change single values of them.

using namespace MechSection;
using enum CameraColor;
using enum CameraRole;

namespace {

/// A picture on a small screen: slow and coarse.
CockpitCamera MakeFeed(const char* id, const char* name, const char* mount, int section, float yaw, float pitch,
                       float fovH, float fovV, float refreshHz, const char* screen, CameraColor color = Full) {
    // Tilt, noise, lens and health keep the defaults of CockpitCamera. Without tilt a feed reaches
    // no further than its field: 45 degrees high at pitch -5 is -27.5 to 17.5.
    CockpitCamera camera{.Id = id, .Name = name, .Role = Feed, .Mount = mount, .Section = section};
    camera.Yaw = yaw;
    camera.Pitch = pitch;
    camera.FovH = fovH;
    camera.FovV = fovV;
    camera.RefreshHz = refreshHz;
    camera.Resolution = "low";
    camera.Color = color;
    camera.Screen = screen;
    return camera;
}

/// What is left when the main cameras are gone.
CockpitCamera MakeEmergency(const char* name, const char* mount, int section, const char* screen = "main") {
    // Built as a feed to get the coarse picture, then given its own role, which is what makes it
    // wait until the main cameras are gone. A field 35 high at pitch -10 reaches from -27.5 to
    // 7.5.
    CockpitCamera camera = MakeFeed("emergency", name, mount, section, 0, -10, 50, 35, 12, screen, MonoGreen);
    camera.Role = Emergency;
    return camera;
}

// Id, mount and section stay at their defaults, so this camera rides on the head even where the
// pilot sits in the torso. Its reach is half the field plus the tilt: Medium's pitch -3, field 50
// and tilts 3 and 2 give -30 to 25.
CockpitCamera MakeMain(float pitch, float fovH, float fovV, float tiltUp, float tiltDown) {
    CockpitCamera camera;
    camera.Pitch = pitch;
    camera.FovH = fovH;
    camera.FovV = fovV;
    camera.TiltUp = tiltUp;
    camera.TiltDown = tiltDown;
    return camera;
}

/// Glass or a periscope, with nothing between the pilot and the light.
CockpitCamera MakeGlass(const char* id, const char* name, const char* mount, int section, float yaw, float pitch,
                        float fovH, float fovV) {
    // The role stays Main by default, so an emergency camera waits for the glass to be gone too.
    CockpitCamera camera{.Id = id, .Name = name, .Mount = mount, .Section = section};
    camera.Yaw = yaw;
    camera.Pitch = pitch;
    camera.FovH = fovH;
    camera.FovV = fovV;
    camera.Screen = "none";
    camera.Lens = "glass";
    camera.Direct = true;
    return camera;
}

// One picture of a ring whose cameras stand 60 degrees apart. Pitch 10 with a field of 120 reaches
// from -50 to 70, which are also the limits down and up in Paragon's Look.
CockpitCamera MakeRingCamera(const char* id, const char* name, const char* mount, int section, float yaw) {
    CockpitCamera camera{.Id = id, .Name = name, .Mount = mount, .Section = section};
    camera.Yaw = yaw;
    camera.Pitch = 10;
    camera.FovH = 59;
    camera.FovV = 120;
    camera.Screen = "panoramic";
    return camera;
}

// Takes the cameras by value, so that a list written in braces can be moved into the cockpit; it
// replaces the list that was there.
void LayOut(CockpitDef& cockpit, CockpitKind kind, const char* layout, const char* grips,
            std::vector<CockpitCamera> cameras) {
    cockpit.Kind = kind;
    cockpit.Layout = layout;
    cockpit.Grips = grips;
    cockpit.Cameras = std::move(cameras);
}

void BuiltInCockpitLayouts(CockpitDef& cockpit) {
    // A reference into the cockpit that is being filled. It stays good because LayOut leaves Unit
    // alone.
    const std::string& unit = cockpit.Unit;
    if (unit == "Cyclops") {
        CockpitCamera eye = MakeMain(5, 80, 50, 5, 5);
        eye.Name = "MONO-EYE";
        LayOut(cockpit, CockpitKind::Monitor, "monitor-three-screen", "foundry",
               {eye, MakeFeed("flank-left", "LEFT FLANK", "chest", LeftTorso, -75, -5, 70, 45, 12, "left", MonoGreen),
                MakeFeed("flank-right", "RIGHT FLANK", "chest", RightTorso, 75, -5, 70, 45, 12, "right", MonoGreen),
                MakeEmergency("CHEST", "chest", CenterTorso)});
    } else if (unit == "Medium") {
        LayOut(cockpit, CockpitKind::Monitor, "monitor-three-screen", "foundry",
               {MakeMain(-3, 80, 50, 3, 2),
                MakeFeed("side-left", "LEFT", "chest", LeftTorso, -75, -5, 70, 40, 15, "left"),
                MakeFeed("side-right", "RIGHT", "chest", RightTorso, 75, -5, 70, 40, 15, "right"),
                MakeFeed("rear", "REAR", "rear", CenterTorso, 180, 0, 60, 30, 10, "overhead"),
                MakeEmergency("HIP", "hip", Legs)});
    } else if (unit == "Heavy") {
        LayOut(cockpit, CockpitKind::Monitor, "monitor-armoured", "heavyTHandle",
               {MakeMain(-2, 70, 45, 2, 3),
                MakeFeed("rear", "REAR", "rear", CenterTorso, 180, 0, 100, 40, 10, "overhead"),
                MakeEmergency("HIP", "hip", Legs)});
    } else if (unit == "Warden") {
        LayOut(cockpit, CockpitKind::Canopy, "canopy-periscopes", "patrolHandle",
               {MakeGlass("canopy", "CANOPY", "glass", CenterTorso, 0, -7.5f, 140, 105),
                MakeFeed("roof", "ROOF", "roof", CenterTorso, 180, 0, 90, 40, 15, "overhead"),
                MakeEmergency("HIP", "hip", Legs)});
    } else if (unit == "Light") {
        LayOut(cockpit, CockpitKind::Canopy, "canopy-bubble", "prototypeSideStick",
               {MakeGlass("canopy", "BUBBLE", "glass", Head, 0, 5, 180, 100),
                MakeEmergency("SHOULDER POD", "shoulder", LeftTorso)});
    } else if (unit == "Paragon") {
        cockpit.Look = {180, 70, 50};
        LayOut(cockpit, CockpitKind::Panoramic, "panoramic-ring", "prototypeSideStick",
               {MakeRingCamera("front", "FRONT", "chest", CenterTorso, 0),
                MakeRingCamera("front-right", "FRONT RIGHT", "head", Head, 60),
                MakeRingCamera("rear-right", "REAR RIGHT", "shoulder", RightTorso, 120),
                MakeRingCamera("rear", "REAR", "rear", CenterTorso, 180),
                MakeRingCamera("rear-left", "REAR LEFT", "shoulder", LeftTorso, -120),
                MakeRingCamera("front-left", "FRONT LEFT", "head", Head, -60),
                MakeEmergency("HIP", "hip", Legs, "panoramic")});
    } else if (unit == "Bulwark") {
        // The outer periscopes' yaw of 45 and half their field of 60 make 75 to the side; half of
        // 30 makes 15 up and down.
        cockpit.Look = {75, 15, 15};
        LayOut(cockpit, CockpitKind::Periscope, "periscope-trio", "sarcophagusLever",
               {MakeGlass("periscope-left", "PERISCOPE L", "head", Head, -45, 0, 60, 30),
                MakeGlass("periscope", "PERISCOPE C", "head", Head, 0, 0, 60, 30),
                MakeGlass("periscope-right", "PERISCOPE R", "head", Head, 45, 0, 60, 30),
                MakeEmergency("SHOULDER POD", "shoulder", RightTorso)});
    } else {
        // For a name that matches none above. It has no emergency camera, and its empty grips
        // leave the choice to the faction.
        LayOut(cockpit, CockpitKind::Plain, "plain", "", {MakeMain(0, 80, 60, 0, 0)});
    }
}

/// Where the cabin and its hatch are in the classes that don't carry them as a small head on top.
struct CabinPlace {
    std::string_view Unit;
    int Section;
    DirectX::XMFLOAT3 Offset, CabinSize, HatchCenter;
    float HatchWidth, HatchHeight;
    HatchHinge Hinge;
};

// A class without a row keeps the cabin and hatch that CockpitDef starts with, in the head. The
// names must match those in BuiltInCockpitLayouts letter for letter.
constexpr std::array kPlaces = {
    CabinPlace{
        "Cyclops", CenterTorso, {0, 1.084f, 0.15f}, {1.9f, 2.05f, 1.7f}, {0, 2.2f, 2}, 1.8f, 1.6f, HatchHinge::Bottom},
    CabinPlace{
        "Warden", CenterTorso, {0, 1.7f, 0.3f}, {1.3f, 1.5f, 1.4f}, {0, 2.4f, 1.9f}, 1.6f, 1.4f, HatchHinge::Top},
    CabinPlace{"Paragon",
               CenterTorso,
               {0, 1.2f, 0.2f},
               {1.3f, 1.3f, 1.2f},
               {0, 1.75f, 1.6f},
               1.4f,
               1.2f,
               HatchHinge::UpForward},
    CabinPlace{"Bulwark", Head, {0, 1.2f, 0.9f}, {1.2f, 1.7f, 1.2f}, {0, 2, 2.3f}, 1.2f, 1.6f, HatchHinge::Right}};

} // namespace

CockpitDef DesignCockpit(std::string_view unit) {
    CockpitDef cockpit;
    cockpit.Unit = unit;
    if (const auto place = std::ranges::find(kPlaces, unit, &CabinPlace::Unit); place != kPlaces.end()) {
        cockpit.Section = place->Section;
        cockpit.Offset = place->Offset;
        cockpit.CabinSize = place->CabinSize;
        cockpit.Hatch.Center = place->HatchCenter;
        cockpit.Hatch.Width = place->HatchWidth;
        cockpit.Hatch.Height = place->HatchHeight;
        cockpit.Hatch.Hinge = place->Hinge;
    }
    // The other classes keep the hatch's default of 1.2 seconds.
    if (unit == "Light") cockpit.Hatch.OpenSeconds = 0.9f;
    if (unit == "Heavy" || unit == "Bulwark") cockpit.Hatch.OpenSeconds = 1.6f;
    BuiltInCockpitLayouts(cockpit);
    return cockpit;
}
