/*
 * Builds the fixed geometry of the cabin and derives from it the parts that move or hang on
 * others. MakeDimensions sets the panels first and then places displays, throttle slot, selector
 * and switch strip on them, so moving a panel carries along what is placed relative to it. The
 * result is built once and shared. Pedal plates and the hatch transform are worked out from it or
 * from constants on each call, with the current deflection as input.
 */
#include "Cockpit/CockpitDimensions.h"

#include "Cockpit/ControlDeflections.h"

#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::operator+;
using Engine::operator*;
using Engine::operator-;

namespace {

// About 49.4 degrees.
constexpr float kSidePanelTurn = 0.8621927f; // radians towards the pilot
// 25 degrees for the lower console and the overhead panel, 15 for the side consoles below.
constexpr float kConsoleTilt = 0.43633232f;
constexpr float kSideConsoleTilt = 0.2617994f;
constexpr float kOffPanel = 0.012f; // how far displays stand off the panel that carries them

// 18 degrees at full press.
constexpr float kPedalTravel = 0.31415927f; // radians
constexpr float kPedalWidth = 0.16f, kPedalHeight = 0.26f;
constexpr float kStalkHeight = 0.2f;
constexpr float kHatchSwing = 100; // degrees
constexpr float kHingeY = 0.75f, kHingeZ = 1.01f;

/// A face on a panel, moved along the panel's own axes.
CockpitRect OnPanel(const CockpitRect& panel, float right, float up, float out, float width, float height) {
    // Taking over the panel's axes gives the face the same tilt, and the offsets follow that tilt
    // too.
    return {panel.At(right, up, out), panel.Right, panel.Up, width, height};
}

CockpitDimensions MakeDimensions() {
    CockpitDimensions cabin;
    cabin.MainPanel = {{0, 1.25f, 0.95f}, {1, 0, 0}, {0, 1, 0}, 1.6f, 1};
    // The two Right vectors mirror each other in z, which turns both normals inwards and back:
    // (0.76, 0, -0.65) for the left panel.
    const float across = std::cos(kSidePanelTurn), along = std::sin(kSidePanelTurn);
    cabin.SidePanels = {CockpitRect{{-0.835f, 1.2f, 0.72f}, {across, 0, along}, {0, 1, 0}, 0.25f, 0.3f},
                        CockpitRect{{0.835f, 1.2f, 0.72f}, {across, 0, -along}, {0, 1, 0}, 0.25f, 0.3f}};
    // The sign of run decides which way the face looks: the console's normal points up and back,
    // the overhead panel's down and back.
    const float rise = std::sin(kConsoleTilt), run = std::cos(kConsoleTilt);
    cabin.LowerConsole = {{0, 0.66f, 0.62f}, {1, 0, 0}, {0, rise, run}, 1.5f, 0.42f};
    cabin.OverheadPanel = {{0, 1.76f, 0.66f}, {1, 0, 0}, {0, rise, -run}, 1.2f, 0.26f};
    // Up is forward here, so a console's height is its length along z. The opposite signs of lean
    // make both faces slope towards the pilot.
    const float flat = std::cos(kSideConsoleTilt), lean = std::sin(kSideConsoleTilt);
    cabin.Consoles = {CockpitRect{{-0.57f, 0.8f, 0.18f}, {flat, -lean, 0}, {0, 0, 1}, 0.22f, 0.36f},
                      CockpitRect{{0.57f, 0.8f, 0.18f}, {flat, lean, 0}, {0, 0, 1}, 0.22f, 0.36f}};
    cabin.HandRests = {CockpitAnchor{{-0.3f, 0.9f, 0.42f}, {0, 0.96f, -0.28f}},
                       CockpitAnchor{{0.3f, 0.9f, 0.42f}, {0, 0.96f, -0.28f}}};
    cabin.Pedals = {CockpitAnchor{{-0.22f, 0.2f, 0.36f}, {0, 0.85f, -0.53f}},
                    CockpitAnchor{{0.22f, 0.2f, 0.36f}, {0, 0.85f, -0.53f}}};
    cabin.DomeLight = {{0, 2.01f, -0.05f}, {0, -1, 0}};

    // What stands on the panels follows them.
    const auto inset = [](const CockpitRect& panel) {
        // Leaves a border of 1 cm on each side: a panel of 0.25 by 0.3 carries a display of 0.23
        // by 0.28.
        return OnPanel(panel, 0, 0, 0.01f, panel.Width - 0.02f, panel.Height - 0.02f);
    };
    const CockpitRect &main = cabin.MainPanel, &lower = cabin.LowerConsole, &overhead = cabin.OverheadPanel;
    // In the order of CockpitDisplay, whose values index this array in Display().
    cabin.Displays = {main,
                      OnPanel(main, 0, 0.455f, 0, 1.1f, 0.07f),
                      inset(cabin.SidePanels[0]),
                      inset(cabin.SidePanels[1]),
                      OnPanel(lower, -0.225f, 0.085f, kOffPanel, 0.45f, 0.19f),
                      OnPanel(lower, 0.25f, 0.075f, kOffPanel, 0.45f, 0.17f),
                      CockpitRect{{-0.625f, 0.765f, 0.695f}, {1, 0, 0}, {0, 1, 0}, 0.13f, 0.13f},
                      CockpitRect{{0.625f, 0.765f, 0.695f}, {1, 0, 0}, {0, 1, 0}, 0.13f, 0.13f},
                      OnPanel(overhead, 0, -0.1f, kOffPanel, 1.1f, 0.05f)};
    const auto& [left, right] = cabin.Consoles;
    cabin.ThrottleSlot = OnPanel(left, 0, 0.02f, 0, 0.035f, 0.16f);
    cabin.SelectorBase = {right.At(-0.015f, 0.13f, 0.02f), right.Normal()};
    // A quarter turn on the right console: the width runs forward, and Up is the console's Right
    // negated, which keeps the normal pointing out of the console.
    cabin.SwitchStrip = {right.At(-0.075f, -0.005f, kOffPanel), {0, 0, 1}, {-flat, -lean, 0}, 0.3f, 0.03f};
    return cabin;
}

} // namespace

XMFLOAT3 CockpitRect::Normal() const {
    // Up comes first in the product: the default axes then give (0, 0, -1), back towards the
    // pilot. Swapping them would turn the faces away and sink what stands off them.
    return Engine::Normalize(Engine::Cross(Up, Right));
}

XMFLOAT3 CockpitRect::At(float right, float up, float out) const {
    return Centre + Right * right + Up * up + Normal() * out;
}

// The axes are the rows, for row vectors multiplied from the left. As the normal is Up cross
// Right, the frame mirrors: its determinant is -1.
XMMATRIX CockpitRect::Frame() const {
    const XMFLOAT3 normal = Normal();
    return {XMLoadFloat3(&Right), XMLoadFloat3(&Up), XMLoadFloat3(&normal),
            XMVectorSet(Centre.x, Centre.y, Centre.z, 1)};
}

const CockpitDimensions& StandardCockpitDimensions() {
    static const CockpitDimensions cabin = MakeDimensions();
    return cabin;
}

std::string_view CockpitDisplayName(int display) {
    static constexpr std::array<std::string_view, kCockpitDisplays> kNames = {
        "main screen",     "heading tape", "sensor screen", "status screen", "weapons display",
        "mission display", "speed gauge",  "heat gauge",    "warning lamps"};
    return display >= 0 && display < kCockpitDisplays ? kNames[static_cast<std::size_t>(display)] : std::string_view();
}

const XMFLOAT4& WarningLampColour(int lamp) {
    static constexpr XMFLOAT4 kAmber{1, 0.5f, 0.1f, 1}, kRed{1, 0.15f, 0.08f, 1}, kBlue{0.3f, 0.75f, 1, 1};
    static constexpr std::array kColours = {kAmber, kRed, kAmber, kRed, kRed, kBlue};
    // Numbers out of range take the nearest lamp's colour: -1 gives the first, 9 the last.
    return kColours[static_cast<std::size_t>(std::clamp(lamp, 0, kWarningLamps - 1))];
}

CockpitKind CockpitKindOf(std::string_view unit) {
    return CockpitFor(unit).Kind;
}

XMFLOAT3 HandRestPoint(int hand) {
    const CockpitAnchor& rest = StandardCockpitDimensions().HandRests[hand > 0 ? 1 : 0];
    // Goes back down the stalk from the grip: for the right hand, (0.3, 0.9, 0.42) becomes (0.3,
    // 0.708, 0.476).
    return rest.Point - rest.Direction * kStalkHeight;
}

CockpitRect PedalPlate(int side, const ControlDeflections& controls) {
    const std::size_t pedal = side > 0 ? 1 : 0;
    const auto& [point, normal] = StandardCockpitDimensions().Pedals[pedal];
    // A pressed pedal tips forward about its lower edge.
    const float tip = Limit(std::max(controls.Pedal[pedal], controls.PedalStamp[pedal]), 0, 1) * kPedalTravel;
    // The plate's up axis when released: the normal turned by 90 degrees about x. This holds only
    // for a normal without an x part.
    const XMFLOAT3 rest{0, -normal.z, normal.y};
    const XMFLOAT3 up{0, rest.y * std::cos(tip) - normal.y * std::sin(tip),
                      normal.y * std::cos(tip) + rest.y * std::sin(tip)};
    // The lower edge stays fixed while the centre moves. At full press the upper edge sinks from a
    // height of about 0.27 to 0.19 m.
    const XMFLOAT3 hinge = point - rest * (kPedalHeight / 2);
    return {hinge + up * (kPedalHeight / 2), {1, 0, 0}, up, kPedalWidth, kPedalHeight};
}

XMMATRIX HatchPanelTransform(float open) {
    // Moves the hinge to the origin, turns, and moves it back; with row vectors the leftmost
    // matrix acts first. At 100 degrees a point 1 m above the hinge ends about 0.98 m ahead of it
    // and 0.17 m below.
    return XMMatrixTranslation(0, -kHingeY, -kHingeZ) *
           XMMatrixRotationX(SmoothStep(open) * kHatchSwing * kRadiansPerDegree) *
           XMMatrixTranslation(0, kHingeY, kHingeZ);
}
