/*
 * Checks the hangar's layout file, its bay, the camera that orbits a mech and the turntable that
 * the mech stands on. The checks ask the menu's functions for camera poses, facings and turns,
 * then measure the answers with plain geometry. Each one builds the scene, mech or turntable it
 * needs, so none relies on what an earlier one left behind. Only the Checker is shared, and it
 * gathers the results.
 */
#include "Checks/Checker.h"
#include "Checks/MenuChecks.h"

#include "Bodies/MechBody.h"
#include "Core/Files.h"
#include "Core/Paths.h"
#include "Mech/MechController.h"
#include "Menus/HangarBay.h"
#include "Menus/HangarPreviewMech.h"
#include "UI/LayoutFile.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;

namespace {

constexpr float kAspect = 16.0f / 9, kPlace = 0.64f, kStep = 1 / 60.0f;

float TurnBetween(float from, float to) {
    // The remainder brings the difference into -180..180, so the turn is measured across the seam:
    // from 350 to 10 it is 20 degrees, not 340.
    return std::abs(std::remainder(to - from, 360.0f));
}

float GroundDistance(const XMFLOAT3& point) {
    return std::hypot(point.x, point.z);
}

void CheckLayout(Checker& checker) {
    const std::filesystem::path path = Engine::FindAssetPath("UI/Layouts/TarvekHangar.json");
    const std::optional<std::string> text = Engine::ReadFile(path);
    // Each stage passes on an empty value when the one before it failed, so a missing file or bad
    // JSON ends as a failed report and not as a null access.
    const std::optional<Engine::JsonValue> json = text ? Engine::JsonValue::Parse(*text) : std::nullopt;
    const Engine::JsonValue* root = json ? json->Find("root") : nullptr;
    std::string error;
    const std::unique_ptr<Engine::UI::Widget> tree = root ? Engine::UI::ParseWidget(*root, &error) : nullptr;
    bool complete = tree && error.empty();
    // The flag is tested before the lookup, so a tree that was not built is never searched.
    for (const char* id : {"panel", "tabs", "list", "back", "mechName"}) complete = complete && tree->Find(id);
    CheckReport(checker,
                fmt::format("the TarvekHangar layout builds with its panel, tabs, list, back and caption{}",
                            error.empty() ? "" : fmt::format(" ({})", error)),
                complete);
}

void CheckHall(Checker& checker) {
    Engine::SceneView view;
    BuildHangarBay(view);
    CheckReport(checker,
                fmt::format("the bay draws ({} items, {} lights), indoors (no sun, no fog)", view.Items.size(),
                            view.Lights.size()),
                view.Items.size() >= 20 && view.Lights.size() >= 4 && view.SunIntensity == 0 && view.FogDensity == 0);
}

void CheckOrbit(Checker& checker) {
    constexpr float kHeight = 12.5f;
    // The pitch stays at 0 and the zoom at 1, so the yaw and the place alone move the eye.
    const auto eye = [](float yaw, float place) {
        return HangarCameraPose(kHeight, {yaw, 0, 1}, kAspect, place, 0).Position;
    };
    const XMFLOAT3 front = eye(0, 0.67f), turned = eye(30, 0.67f);
    const float distance = GroundDistance(front);
    CheckReport(
        checker,
        fmt::format("the camera stands in front of a 12.5 m mech, {:.1f} m out and {:.1f} m up", distance, front.y),
        front.z > 0 && distance > 20 && distance < 40 && front.y > 6 && front.y < 14);
    CheckReport(checker, "the orbit turns the camera round the mech",
                turned.x > front.x + 5 && std::abs(GroundDistance(turned) - distance) < 0.5f);

    // The yaw is wrapped but the other two are cut off at their limits: a pitch of 99 becomes 70
    // and a zoom of 9 becomes 1.6.
    const HangarView clamped = ClampHangarView({190, 99, 9});
    // These yaws are 0.2 degrees apart across the seam. At 30 m out that is about 0.1 m, so the
    // 0.5 m allowed below still catches a jump.
    const XMFLOAT3 left = eye(179.9f, kPlace), right = eye(-179.9f, kPlace);
    CheckReport(checker,
                "the orbit's yaw wraps (190 is -170) with no jump at +-180; the pitch is -10..70, the zoom 0.6..1.6",
                std::abs(clamped.Yaw + 170) < 0.001f && clamped.Pitch == 70 && clamped.Zoom == 1.6f &&
                    std::hypot(left.x - right.x, left.z - right.z) < 0.5f);
}

// ---- What the camera sees of every mech ----

bool IsInBay(const XMFLOAT3& eye) {
    // An eye held right at a bound can come out a rounding error past it, so 1 cm is forgiven.
    constexpr float kSlack = 0.01f;
    const BayBounds& bay = kBayCameraBounds;
    return eye.x >= bay.MinX - kSlack && eye.x <= bay.MaxX + kSlack && eye.y >= bay.MinY - kSlack &&
           eye.y <= bay.MaxY + kSlack && eye.z >= bay.MinZ - kSlack && eye.z <= bay.MaxZ + kSlack;
}

/// Whether the middle of every part is well within the picture.
bool IsWhole(const GreyboxParts& parts, const Engine::Camera& camera) {
    const XMFLOAT4X4 viewProjection = camera.ViewProjection(kAspect);
    const XMMATRIX toClip = XMLoadFloat4x4(&viewProjection);
    return std::ranges::all_of(parts, [&](const GreyboxPart& part) {
        // The last row of the world matrix holds the part's position. Only this point is tested,
        // so the edge of a large part may still reach out of the picture.
        const XMFLOAT3 centre{part.World(3, 0), part.World(3, 1), part.World(3, 2)};
        XMFLOAT4 clip;
        XMStoreFloat4(&clip, XMVector3Transform(XMLoadFloat3(&centre), toClip));
        // A point behind the camera has a negative w and could divide to a place that looks
        // visible, so w is tested first. The picture spans -1..1 in x and y, and 0.98 leaves a
        // margin of 1% of its width at each side.
        return clip.w > 0 && std::abs(clip.x / clip.w) <= 0.98f && std::abs(clip.y / clip.w) <= 0.98f;
    });
}

// Tries 24 yaws, 4 pitches and 3 zooms, which makes 288 views for each class. An empty class list
// gives no views and fails the first report.
void CheckFraming(Checker& checker, std::span<const MechClass> classes) {
    int views = 0, outside = 0, cuts = 0;
    std::string lastCut;
    for (const MechClass& mechClass : classes) {
        MechController mech;
        mech.SetWalkerMode(DriveMode::Game);
        mech.Reset(mechClass, {0, 0.12f, 0}, 0);
        GreyboxParts parts;
        BuildGreyboxWithHatch(mech.State(), parts, {});
        // The yaw 180 is left out because it is the same view as -180.
        for (int yaw = -180; yaw < 180; yaw += 15) {
            for (const float pitch : {-10.0f, 0.0f, 30.0f, 70.0f}) {
                for (const float zoom : {0.6f, 1.0f, 1.6f}) {
                    const Engine::Camera camera =
                        HangarCameraPose(mechClass.Height, {static_cast<float>(yaw), pitch, zoom}, kAspect, kPlace, 0);
                    ++views;
                    outside += !IsInBay(camera.Position);
                    // The eye must be in the bay for each view, but the mech must be whole only at
                    // zoom 1 and pitches of -10, 0 and 30, which is 72 views a class. The exact
                    // comparisons work because the values come straight from the lists above.
                    if (zoom != 1 || pitch == 70 || IsWhole(parts, camera)) continue;
                    ++cuts;
                    lastCut = fmt::format(": {} at yaw {}, pitch {:.0f}", mechClass.Name, yaw, pitch);
                }
            }
        }
    }
    CheckReport(
        checker,
        fmt::format("every unit, every 15 degrees of yaw, the pitch and zoom limits: the eye stays 1.5 m inside "
                    "the bay ({} views, {} outside)",
                    views, outside),
        outside == 0 && views > 0);
    CheckReport(checker,
                fmt::format("every unit is whole in the frame at zoom 1 from every yaw ({} cut{})", cuts, lastCut),
                cuts == 0);
}

void CheckWalls(Checker& checker) {
    Engine::SceneView view;
    BuildHangarBay(view);
    // The camera's bounds lie 1.5 m inside the walls: 50 - 1.5 = 48.5, 70 - 1.5 = 68.5 and 45 -
    // 1.5 = 43.5. Floats hold these values exactly, so they can be compared with ==. Moving a wall
    // means changing the bounds and this check together.
    const BayBounds& bay = kBayCameraBounds;
    CheckReport(
        checker,
        fmt::format("the bay is closed: walls, roof and doors at x +-50, z -50 / +70, y 45 ({} items, {} lights)",
                    view.Items.size(), view.Lights.size()),
        bay.MinX == -48.5f && bay.MaxX == 48.5f && bay.MinZ == -48.5f && bay.MaxZ == 68.5f && bay.MaxY == 43.5f &&
            view.Lights.size() >= 10 && view.Items.size() < 400);
}

// ---- Turntable ----

void CheckSpin(Checker& checker) {
    // The first table relies on a new Turntable spinning by default.
    Turntable spinning, still;
    still.SetSpin(false);
    const float from = spinning.Yaw, rest = still.Yaw;
    // Sixty steps make one second, so the table should be 8 degrees further on. The check takes
    // the remainder by 360, so it also holds when the yaw wraps on the way.
    for (int i = 0; i < 60; ++i) spinning.Update(kStep);
    for (int i = 0; i < 120; ++i) still.Update(kStep);
    CheckReport(checker, "the turntable spins 8 deg/s and holds its angle for 2 s with the spin off",
                std::abs(std::remainder(spinning.Yaw - from - 8, 360.0f)) < 0.01f &&
                    std::abs(still.Yaw - rest) < 0.0001f);
}

// Adds up the size of each step's turn as well as checking where the snap ends. A snap that went
// the long way round would end at the right yaw, but its sum would give it away: 340 degrees, say,
// where 20 would do.
void CheckSnaps(Checker& checker) {
    int snaps = 0, wrong = 0;
    float slowest = 0;
    for (const float start : {0.0f, 100.0f, 250.0f, 359.0f}) {
        for (const float camera : {-170.0f, -30.0f, 0.0f, 45.0f, 120.0f}) {
            for (int facing = 0; facing < kFacings; ++facing) {
                Turntable table;
                table.Yaw = start;
                const float target = FacingYaw(facing, camera);
                table.SnapTo(target);
                float turned = 0, seconds = 0;
                // The limit of 60 steps, one second, keeps a snap that never finishes from hanging
                // the check. Such a snap is still under way afterwards and counts as wrong.
                for (int i = 0; i < 60 && table.IsSnapping(); ++i) {
                    const float before = table.Yaw;
                    table.Update(kStep);
                    turned += TurnBetween(before, table.Yaw);
                    seconds += kStep;
                }
                ++snaps;
                // Sixty float additions of 1/60 need not give exactly 1, hence the limit of 1.001
                // in the report.
                slowest = std::max(slowest, seconds);
                wrong += table.IsSnapping() || table.Spinning || FacingAt(table.Yaw, camera, 0.5f) != facing ||
                         turned > TurnBetween(start, target) + 0.5f;
            }
        }
    }
    CheckReport(checker,
                fmt::format("each of the 8 facings, from 4 starts and 5 camera yaws, ends within 0.5 deg the shortest "
                            "way in at most 1 s, the spin off ({} snaps, {} wrong, slowest {:.2f} s)",
                            snaps, wrong, slowest),
                wrong == 0 && slowest <= 1.001f);
}

void CheckFacings(Checker& checker, std::span<const MechClass> classes) {
    constexpr float kCamera = 30;
    // The second yaw lies 10 degrees off facing 2, on the side of facing 3. From there a step
    // forward must give 3 and a step back must give 2, not 1.
    const float front = FacingYaw(0, kCamera), between = FacingYaw(2, kCamera) - 10;
    CheckReport(checker,
                "the facings step clockwise and back (Front -> Front right, Front -> Front left; between two: the next "
                "one each way)",
                NextFacing(front, kCamera, 1) == 1 && NextFacing(front, kCamera, -1) == 7 &&
                    NextFacing(between, kCamera, 1) == 3 && NextFacing(between, kCamera, -1) == 2 &&
                    TurntableFacingName(2) == "Right side" && TurntableFacingName(4) == "Back");

    const auto medium = std::ranges::find(classes, "Medium", &MechClass::Name);
    // Without a Medium in the list, the eye test below is left out and does not fail.
    if (medium == classes.end()) return;
    HangarPreviewMech preview;
    preview.SetMech(*medium, {});
    // Both start at 1, the highest dot product of two unit vectors, so the minimum keeps the worst
    // camera yaw.
    float forward = 1, right = 1;
    for (const float camera : {-150.0f, -60.0f, 0.0f, 75.0f, 170.0f}) {
        const XMFLOAT3 eye = HangarCameraPose(medium->Height, {camera, 0, 1}, kAspect, 0.5f, 0).Position;
        const float distance = GroundDistance(eye);
        // Turns a direction of the mech with the table and projects it on the ground direction to
        // the eye. Dividing by the distance makes the result a cosine: 1 points straight at the
        // eye, and the 0.99 asked for below allows about 8 degrees.
        const auto towardsEye = [&](int facing, const XMFLOAT3& side) {
            XMFLOAT3 way;
            XMStoreFloat3(&way, XMVector3TransformNormal(XMLoadFloat3(&side),
                                                         preview.TurntableTransform(FacingYaw(facing, camera), 0)));
            return (way.x * eye.x + way.z * eye.z) / distance;
        };
        forward = std::min(forward, towardsEye(0, {0, 0, 1}));
        right = std::min(right, towardsEye(2, {1, 0, 0}));
    }
    CheckReport(checker,
                fmt::format("'Front' points the mech's forward at the eye (dot {:.3f}) and 'Right side' its right (dot "
                            "{:.3f}), from 5 camera yaws",
                            forward, right),
                forward > 0.99f && right > 0.99f);
}

} // namespace

void CheckHangarBay(Checker& checker, std::span<const MechClass> classes) {
    CheckLayout(checker);
    CheckHall(checker);
    CheckOrbit(checker);
    CheckFraming(checker, classes);
    CheckWalls(checker);
    CheckSpin(checker);
    CheckSnaps(checker);
    CheckFacings(checker, classes);
}
