/*
 * Checks that class and camera files come back from disk as written, and that the chase camera
 * follows, shakes, zooms and avoids walls as designed. Mech and camera are stepped by hand in
 * memory; where the mech moves, it is stepped before the camera, so that the camera sees the state
 * of the same frame. Results are logged and counted in the caller's Checker. Some expected values
 * are fixed design numbers, others are worked out from the tuning.
 */
#include "Checks/ClassFixtures.h"
#include "Checks/TempCheckDirectory.h"

#include "Controls/ChaseCamera.h"
#include "Core/Files.h"
#include "Core/Paths.h"
#include "Mech/GameLog.h"
#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"
#include "Physics/VectorMath.h"

#include <filesystem>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

/// Whether a name stays within the folder that it is put into.
bool IsFileName(std::string_view name) {
    // The length of 3 is given because the list holds a null character, at which a plain literal
    // would end.
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == std::string_view::npos;
}

// The name becomes the file's name, so one that could lead out of the folder fails before anything
// is written. The fields are compared exactly, which means that the file must keep every digit a
// float needs.
bool SurvivesFile(const MechClass& mechClass, const std::filesystem::path& folder) {
    if (!IsFileName(mechClass.Name)) return false;
    const std::filesystem::path file = folder / Engine::FromUtf8(mechClass.Name + ".json");
    if (!SaveMechClass(mechClass, file)) return false;
    const std::optional<MechClass> loaded = LoadMechClass(file);
    return loaded && loaded->Name == mechClass.Name &&
           std::ranges::all_of(MechClassFields(),
                               [&](const MechClassField& field) { return field.Get(*loaded) == field.Get(mechClass); });
}

// Goes through the text and the JSON by hand, since reading takes a parsed document. Distance and
// ShakeOffset stand for the whole tuning here.
bool SurvivesFile(const CameraTuning& camera, const std::filesystem::path& folder) {
    const std::filesystem::path file = folder / "Camera.json";
    if (!SaveCameraTuning(camera, file)) return false;
    const std::optional<std::string> text = Engine::ReadFile(file);
    const std::optional<Engine::JsonValue> json = text ? Engine::JsonValue::Parse(*text) : std::nullopt;
    if (!json) return false;
    CameraTuning loaded;
    ReadCameraTuning(*json, loaded);
    return loaded.Distance == camera.Distance && loaded.ShakeOffset == camera.ShakeOffset;
}

/// A chase camera behind a mech of the class.
struct CameraRun {
    CameraRun(const MechClass& mechClass, const CameraTuning& tuning) : Mech(PlaceMech(mechClass)) {
        Camera.Tuning = tuning;
    }
    void Follow(float seconds, float shake, const Engine::CollisionWorld* world = nullptr) {
        // Half a step off the limit rounds the time to whole steps, so that the error of the
        // summed floats can't add one more.
        for (float time = 0; time < seconds - kCheckStep / 2; time += kCheckStep)
            Camera.Update(kCheckStep, Mech.State(), world, shake);
    }

    MechController Mech;
    ChaseCamera Camera;
};

struct Chase {
    XMFLOAT3 Offset;  ///< From the mech to the camera at the end.
    float Wobble = 0; ///< Largest change of their angle within a frame, in degrees.
};

/// Follows a mech that walks and turns for 4 s, in frames whose lengths repeat.
Chase RunChase(const MechClass& mechClass, const CameraTuning& tuning, std::initializer_list<float> frames) {
    CameraRun run(mechClass, tuning);
    run.Mech.SetThrottle(1);
    Chase chase;
    float elapsed = 0, previous = 0;
    // Stops at the frame nearest to 4 s, so that runs at different rates end at the same moment:
    // 120 frames at 30 fps, 960 at 240 fps. Otherwise their offsets couldn't be compared.
    for (std::size_t frame = 0; elapsed < 4 - 0.5f * *frames.begin(); ++frame) {
        const float dt = frames.begin()[frame % frames.size()];
        // The aim turns by 20 degrees a second whatever the frame's length.
        run.Mech.Update(dt, {.TurnAxis = 0.5f, .AimYawDelta = 20 * dt}, {}, kOpenGround);
        run.Camera.Update(dt, run.Mech.State(), nullptr, 0);
        // The angle between torso and camera, wrapped so that passing 180 degrees doesn't look
        // like a jump.
        const float angle = Wrap180(run.Mech.State().TorsoHeading - run.Camera.Follow.Yaw);
        // In the first second the camera still falls behind to its steady lag, which is no wobble.
        if (elapsed > 1) chase.Wobble = std::max(chase.Wobble, std::abs(angle - previous));
        previous = angle;
        elapsed += dt;
    }
    chase.Offset = run.Camera.Position - run.Mech.State().Position;
    return chase;
}

/// The mean shake of a walk, once it has settled.
float MeasureShake(const MechClass& mechClass, const CameraTuning& tuning, float throttle, float shakeFactor) {
    CameraRun run(mechClass, tuning);
    run.Mech.SetThrottle(throttle);
    float sum = 0;
    int steps = 0;
    for (float time = 0; time < 20; time += kCheckStep) {
        DriveStep(run.Mech);
        run.Camera.Update(kCheckStep, run.Mech.State(), nullptr, shakeFactor);
        // The first 10 s only let the walk and the shake settle; the next 10 s are averaged.
        if (time < 10) continue;
        sum += run.Camera.Shake.Intensity;
        ++steps;
    }
    return sum / static_cast<float>(steps);
}

// A point on a face counts as outside.
bool IsInside(const XMFLOAT3& point, const Aabb& box) {
    return point.x > box.Min.x && point.x < box.Max.x && point.y > box.Min.y && point.y < box.Max.y &&
           point.z > box.Min.z && point.z < box.Max.z;
}

void CheckFollowing(Checker& checker, const MechClass& mechClass, const CameraTuning& tuning) {
    CameraRun turned(mechClass, tuning);
    // One step puts the camera behind heading 0 before the mech is turned to 30 degrees at once.
    turned.Follow(kCheckStep, 0);
    turned.Mech.Reset(mechClass, {}, 30);
    turned.Follow(0.2f, 0);
    // The lag should close exponentially. With FollowSeconds at 0.2 the camera would have made 1 -
    // 1/e of the turn after 0.2 s, about 19 of the 30 degrees.
    CheckNear(checker, "camera follow after 0.2 s", turned.Camera.Follow.Yaw,
              (1 - std::exp(-0.2f / tuning.FollowSeconds)) * 30, "deg");

    // The finest rate serves as the reference for the two coarser ones.
    const XMFLOAT3 reference = RunChase(mechClass, tuning, {1 / 240.0f}).Offset;
    float apart = 0;
    for (const float frame : {1 / 30.0f, 1 / 60.0f})
        apart = std::max(apart, Engine::Length(RunChase(mechClass, tuning, {frame}).Offset - reference));
    CheckReport(checker, fmt::format("camera follows the same at 30, 60 and 240 fps (within {:.3f} m)", apart),
                apart < 0.05f);
    // Frames of about 33 ms and 7 ms take turns, so a camera that lags by frame instead of by time
    // would swing to and fro.
    const float wobble = RunChase(mechClass, tuning, {1 / 30.0f, 1 / 144.0f}).Wobble;
    CheckReport(checker, fmt::format("no wobble with uneven frame times ({:.4f} deg)", wobble), wobble < 0.02f);
}

} // namespace

void CheckClassFile(Checker& checker, const MechClass& mechClass, const CameraTuning& camera) {
    const std::filesystem::path folder = TempCheckDirectory() / "TarvekHandlingReport";
    MechClass changedClass = mechClass;
    // Changed values make sure that a load which falls back on the class's usual numbers is
    // noticed.
    changedClass.TopSpeedKmh += 1.5f;
    changedClass.WindUpSeconds = 0.42f;
    CheckReport(checker, "class saved and loaded back unchanged", SurvivesFile(changedClass, folder));

    CameraTuning changedCamera = camera;
    changedCamera.Distance += 2;
    CheckReport(checker, "camera saved and loaded back unchanged", SurvivesFile(changedCamera, folder));
}

void CheckChaseCamera(Checker& checker, const MechClass& mechClass, const CameraTuning& tuning) {
    CameraRun still(mechClass, tuning);
    still.Follow(kCheckStep, 1);
    // In world axes, which are also the mech's own while it faces along +z; behind is therefore
    // -z.
    const XMFLOAT3 offset = still.Camera.Position - still.Camera.Anchor;
    // The three distances are fixed numbers, not read from the tuning. A tuning that puts the
    // camera more than about 0.54 m off the 18 m fails here.
    CheckNear(checker, "camera behind the cockpit", -offset.z, 18, "m");
    CheckNear(checker, "camera above the cockpit", offset.y, 6, "m");
    CheckNear(checker, "camera right of the cockpit", offset.x, 3, "m");
    CheckFollowing(checker, mechClass, tuning);

    const float full = MeasureShake(mechClass, tuning, 1, 1), third = MeasureShake(mechClass, tuning, 1 / 3.0f, 1);
    LogGame("{}: camera shake at full speed {:.4f}, at 1/3 {:.4f}", checker.Prefix, full, third);
    CheckReport(checker, "camera shakes more at full speed than at 1/3", full > 1.5f * third);
    // Exactly 0, as any remainder would still move the picture for a player who turned the shake
    // off.
    CheckReport(checker, "camera shake 0% removes it", MeasureShake(mechClass, tuning, 1, 0) == 0);

    // Begins 3 m behind the mech and reaches back to 40 m, so that the full boom runs into it.
    const Aabb building{{-10, 0, -40}, {10, 13.5f, -3}};
    Engine::CollisionWorld world;
    BuildBoxColliders(world, {&building, 1});
    CameraRun crowded(mechClass, tuning);
    crowded.Follow(0.5f, 1, &world);
    CheckReport(checker, "camera pulls in at a building behind and stays out of it",
                !IsInside(crowded.Camera.Position, building) && crowded.Camera.BoomLength < tuning.Distance - 0.05f);

    CameraRun zoomed(mechClass, tuning);
    zoomed.Follow(kCheckStep, 1);
    // Set after a first step at normal zoom; the second that follows gives the field of view time
    // to arrive.
    zoomed.Camera.ZoomLevel = 1;
    zoomed.Follow(1, 1);
    // Twice the zoom halves the tangent of half the angle, not the angle: 60 degrees become about
    // 32.2, not 30.
    const float halved = 2 * std::atan(0.5f * std::tan(tuning.Fov / 2 * kRadiansPerDegree)) * kDegreesPerRadian;
    CheckNear(checker, "zoom 2x field of view", zoomed.Camera.EffectiveFov(), halved, "deg");
}
