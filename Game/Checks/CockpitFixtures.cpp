/*
 * Builds what the cockpit checks share: a mech at rest with its cockpit camera, a pilot who can be
 * stepped, and tests of points against the cabin. A CockpitView is ready once constructed, and its
 * camera's Cabin matrix then carries cabin points into the world. TransformPoint does that
 * mapping, and GripPalmPoint uses it to find a hand's palm within the cabin.
 */
#include "Checks/CockpitFixtures.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::Dot;
using Engine::Length;
using Engine::operator-;

namespace {

struct CabinBox {
    XMFLOAT3 Centre, Size;
};
// Size is the full edge length, so the seat, 0.12 high around y 0.5, spans 0.44 to 0.56.
constexpr CabinBox kFurniture[] = {
    {{0, 0.5f, -0.1f}, {0.62f, 0.12f, 0.6f}},                                                      // the seat
    {{0, 1.05f, -0.46f}, {0.62f, 1.1f, 0.12f}},                                                    // its back
    {{-0.37f, 0.78f, -0.05f}, {0.1f, 0.06f, 0.5f}},                                                // armrests
    {{0.37f, 0.78f, -0.05f}, {0.1f, 0.06f, 0.5f}},  {{0, 0.3f, 0.78f}, {1.5f, 0.6f, 0.34f}},       // the lower console
    {{0, 0.66f, 0.63f}, {1.5f, 0.2f, 0.42f}},       {{-0.57f, 0.4f, 0.18f}, {0.24f, 0.8f, 0.36f}}, // the side consoles
    {{0.57f, 0.4f, 0.18f}, {0.24f, 0.8f, 0.36f}},   {{0, 1.86f, 0.66f}, {1.2f, 0.38f, 0.34f}},     // the overhead panel
    {{0, 1.25f, 0.9f}, {1.9f, 1.3f, 0.12f}}};                                                      // the front wall

} // namespace

bool InsideCabinFurniture(const XMFLOAT3& point, float margin) {
    return std::ranges::any_of(kFurniture, [&](const CabinBox& box) {
        const XMFLOAT3 off = point - box.Centre;
        // The margin is added to each half size and the border counts as inside: with 0.003, the
        // seat reaches up to y 0.563.
        return std::abs(off.x) <= box.Size.x / 2 + margin && std::abs(off.y) <= box.Size.y / 2 + margin &&
               std::abs(off.z) <= box.Size.z / 2 + margin;
    });
}

// The axes must be unit length and perpendicular, and a point in the face's own plane does not
// count as seeing it.
bool FacesPoint(const CockpitRect& face, const XMFLOAT3& point) {
    return IsNear(Length(face.Right), 1) && IsNear(Length(face.Up), 1) && std::abs(Dot(face.Right, face.Up)) < 0.001f &&
           face.Width > 0 && face.Height > 0 && Dot(face.Normal(), point - face.Centre) > 0;
}

CockpitView::CockpitView(const MechClass& mechClass, const CameraTuning& tuning) : Mech(PlaceMech(mechClass)) {
    Camera.Tuning = tuning;
    Camera.ToggleView();
    // The step comes last, so the camera's first update already has the tuning and the toggled
    // view.
    Step();
}

void CockpitView::Step(int steps) {
    // Only the camera is updated here; the mech keeps its state.
    for (int i = 0; i < steps; ++i) Camera.Update(kCheckStep, Mech.State(), nullptr, 1);
}

XMFLOAT3 CockpitView::FromCabin(const XMFLOAT3& point) const {
    return TransformPoint(point, XMLoadFloat4x4(&Camera.Cabin));
}

XMMATRIX CockpitView::ViewProjection() const {
    Engine::Camera camera;
    Camera.MakeCamera(camera);
    // This aspect has to match the 1920 x 1080 screen on which the screen checks lay out the
    // displays.
    const XMFLOAT4X4 viewProjection = camera.ViewProjection(16.0f / 9);
    return XMLoadFloat4x4(&viewProjection);
}

XMFLOAT3 TransformPoint(const XMFLOAT3& point, FXMMATRIX matrix) {
    XMFLOAT3 placed;
    XMStoreFloat3(&placed, XMVector3TransformCoord(XMLoadFloat3(&point), matrix));
    return placed;
}

XMFLOAT3 GripPalmPoint(const ControlDeflections& controls, int hand) {
    return TransformPoint(GripForHand(controls, hand).MountPoint(hand),
                          GripBaseTransform(CockpitKind::Monitor, hand, controls).Matrix);
}

ControlDeflections HoldGrip(const Grip* grip) {
    ControlDeflections controls;
    controls.Grips = {grip, grip};
    // Without a grip the travel keeps its default.
    if (grip) controls.Travel = grip->Travel;
    return controls;
}

void PilotAtWork::Step(int steps) {
    for (int i = 0; i < steps; ++i) Hands.Update(Inputs, Controls);
}

std::string ListAfter(std::string_view heading, const std::string& list) {
    return list.empty() ? std::string() : std::string(heading) + list;
}
