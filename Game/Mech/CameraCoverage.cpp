/*
 * Decides which cockpit cameras see a point in the world and measures how much a class's cameras
 * cover. For a point, each camera must be in use, have the direction within its field once it is
 * turned into cabin space, and have a free line past the mech's own boxes. Terrain and other mechs
 * are not tested here. The measurement uses the same field test around the horizon, then moves a
 * point away from a freshly reset mech until some camera sees it.
 */
#include "Mech/CameraHealth.h"
#include "Mech/MechController.h"
#include "Mech/MechMath.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <cmath>

using namespace DirectX;
using Engine::operator-;
using Engine::operator*;

// What the cameras of a cockpit see.

namespace {

constexpr float kSlowHz = 20;

/// The arms swing out of the way.
bool CanHide(const SectionBox& box) {
    return box.Section != MechSection::LeftArm && box.Section != MechSection::RightArm;
}

} // namespace

XMFLOAT3 CockpitCamera::Direction() const {
    const float yaw = Yaw * kRadiansPerDegree, pitch = Pitch * kRadiansPerDegree;
    // Yaw 0 looks along +Z and grows towards +X, and a positive pitch looks up. WhichCameraSees
    // turns directions back into angles by the same convention, so the two must change together.
    return {std::sin(yaw) * std::cos(pitch), std::sin(pitch), std::cos(yaw) * std::cos(pitch)};
}

bool CockpitCamera::Covers(float yaw, float pitch) const {
    // The difference is wrapped so that a field may cross the rear: a camera at yaw 170 is 20
    // degrees from -170, not 340. The edges count as covered.
    return std::abs(Wrap180(yaw - Yaw)) <= FovH / 2 && pitch >= LowestPitch() && pitch <= HighestPitch();
}

bool CockpitDef::IsInUse(const CockpitCamera& camera, const CameraHealth* cameras) const {
    const auto isLost = [&](const CockpitCamera& other) { return cameras && cameras->IsLost(other); };
    if (isLost(camera)) return false;
    // Emergency cameras stay off while one main camera works. In a cockpit without main cameras
    // they are on from the start.
    return camera.Role != CameraRole::Emergency || std::ranges::none_of(Cameras, [&](const CockpitCamera& other) {
               return other.Role == CameraRole::Main && !isLost(other);
           });
}

int CockpitDef::CameraCovering(float yaw, float pitch, const CameraHealth* cameras) const {
    // The order of the list decides where fields overlap: the first camera in use wins.
    for (std::size_t i = 0; i < Cameras.size(); ++i)
        if (Cameras[i].Covers(yaw, pitch) && IsInUse(Cameras[i], cameras)) return static_cast<int>(i);
    return -1;
}

const CockpitCamera* CockpitDef::FirstMainCamera() const {
    const auto found = std::ranges::find_if(
        Cameras, [](const CockpitCamera& camera) { return camera.Role == CameraRole::Main && !camera.Direct; });
    // Points into the cockpit's own list, so it is valid no longer than that list stays unchanged.
    return found == Cameras.end() ? nullptr : &*found;
}

CameraVisibility WhichCameraSees(const MechState& mech, const CockpitDef& cockpit, std::span<const SectionBox> boxes,
                                 const XMFLOAT3& point, const CameraHealth* cameras) {
    const XMMATRIX intoCabin = XMMatrixInverse(nullptr, CockpitCabinTransform(mech));
    CameraVisibility sight;
    bool quick = false;
    for (std::size_t i = 0; i < cockpit.Cameras.size(); ++i) {
        const CockpitCamera& camera = cockpit.Cameras[i];
        if (!cockpit.IsInUse(camera, cameras)) continue;
        const XMFLOAT3 from = ProjectIntoCamera(mech, camera, boxes), way = point - from;
        const float distance = Engine::Length(way);
        // A point at the lens has no direction, and dividing by its distance would spoil the tests
        // below.
        if (distance < 0.001f) continue;

        const XMFLOAT3 direction = way * (1 / distance);
        XMFLOAT3 local;
        XMStoreFloat3(&local,
                      XMVector3TransformNormal(XMVectorSet(direction.x, direction.y, direction.z, 0), intoCabin));
        // Rounding can push the sine slightly past 1, where asin returns NaN and the camera would
        // seem to miss a point straight above it.
        if (!camera.Covers(std::atan2(local.x, local.z) * kDegreesPerRadian,
                           std::asin(std::clamp(local.y, -1.0f, 1.0f)) * kDegreesPerRadian))
            continue;

        // The camera's own box can't hide its view. It is recognised by address, so BoxOf must be
        // given the same span that is searched below.
        const SectionBox* own = BoxOf(camera, boxes);
        const bool hidden = std::ranges::any_of(boxes, [&](const SectionBox& box) {
            // The ray stops 1 cm short, so that a box which merely touches the point doesn't hide
            // it.
            return &box != own && CanHide(box) && RaySectionBox(from, direction, distance - 0.01f, box);
        });
        if (hidden) {
            sight.HiddenByHull = true;
            continue;
        }
        if (!sight.Seen) sight.FirstCamera = static_cast<int>(i);
        sight.Seen = true;
        sight.SeenOnMain |= camera.Role == CameraRole::Main;
        quick |= camera.RefreshHz >= kSlowHz;
    }
    // A hidden camera sets the flag before the later ones are tried, so it is withdrawn if any of
    // them has a free view.
    if (sight.Seen) sight.HiddenByHull = false;
    sight.OnlySlowCameras = sight.Seen && !quick;
    return sight;
}

CameraVisibility WhichCameraSees(const MechState& mech, const CockpitDef& cockpit, const XMFLOAT3& point,
                                 const CameraHealth* cameras) {
    std::array<SectionBox, 9> boxes;
    mech.SectionBoxes(boxes);
    // For many points in one pose, build the boxes once and call the other overload.
    return WhichCameraSees(mech, cockpit, boxes, point, cameras);
}

CockpitCoverage MeasureCockpitCoverage(const MechClass& mechClass) {
    const CockpitDef& cockpit = CockpitFor(mechClass.Name);
    CockpitCoverage coverage;
    for (int i = 0; i < 360; ++i) {
        // Samples the middle of each degree, from -179.5 to 179.5, so one miss counts as one
        // degree.
        const float yaw = static_cast<float>(i) + 0.5f - 180;
        if (cockpit.CameraCovering(yaw, 0) < 0)
            ++coverage.BlindDegrees;
        else if (std::ranges::none_of(cockpit.Cameras, [&](const CockpitCamera& camera) {
                     return camera.RefreshHz >= kSlowHz && cockpit.IsInUse(camera) && camera.Covers(yaw, 0);
                 }))
            ++coverage.SlowDegrees;
    }

    bool ahead = false;
    for (const CockpitCamera& camera : cockpit.Cameras) {
        if (camera.Role != CameraRole::Main || !camera.Covers(0, camera.Pitch)) continue;
        // The first camera sets the limits, since starting from 0 would stretch them to the
        // horizon. Fields of -30 to -5 and -10 to 20 give -30 to 20; a gap between two fields
        // would not show.
        coverage.FrontLowDegrees =
            ahead ? std::min(coverage.FrontLowDegrees, camera.LowestPitch()) : camera.LowestPitch();
        coverage.FrontHighDegrees =
            ahead ? std::max(coverage.FrontHighDegrees, camera.HighestPitch()) : camera.HighestPitch();
        ahead = true;
    }

    MechController mech;
    mech.Reset(mechClass, {}, 0);
    std::array<SectionBox, 9> boxes;
    mech.State().SectionBoxes(boxes);
    // Stays at 80 if no camera sees the point at any distance tried.
    coverage.HiddenWithinMetres = 80;
    for (float distance = 1; distance <= 80; distance += 0.5f) {
        if (!WhichCameraSees(mech.State(), cockpit, boxes, {0, 1.5f, distance}).Seen) continue;
        // Seen at the first step of 1 m counts as no hidden zone at all.
        coverage.HiddenWithinMetres = distance > 1 ? distance : 0;
        break;
    }
    return coverage;
}
