/*
 * Builds the hall out of boxes, one flattened sphere and spot lights, places the orbiting camera
 * in it, and does the arithmetic of the turntable. The hall is added to the scene view anew on
 * each call and nothing of it is kept. Facings depend on the camera's yaw minus the turntable's,
 * so the same turntable yaw shows another side when the camera moves. To step to a side,
 * NextFacing gives its number, FacingYaw turns that into a yaw, and Turntable::SnapTo starts the
 * turn that Turntable::Update carries out over the following frames.
 */
#include "Menus/HangarBay.h"

#include "Bodies/BodyParts.h"
#include "Mech/MechMath.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4;

namespace {

constexpr float kPi = std::numbers::pi_v<float>;

// ---- Surfaces ----

constexpr XMFLOAT4 kDark{0.14f, 0.15f, 0.17f, 1}, kBand{0.22f, 0.24f, 0.27f, 1}, kSteel{0.24f, 0.26f, 0.29f, 1};
constexpr XMFLOAT4 kAmber{0.85f, 0.62f, 0.08f, 1}, kGold{0.7f, 0.55f, 0.1f, 1}, kBlack{0.05f, 0.05f, 0.06f, 1};
constexpr XMFLOAT4 kRingColors[] = {{0.75f, 0.55f, 0.08f, 1}, {0.09f, 0.09f, 0.1f, 1}};
constexpr XMFLOAT4 kHazardColors[] = {{0.8f, 0.58f, 0.06f, 1}, {0.06f, 0.06f, 0.07f, 1}};

// The arguments stand in another order than the fields of BodySurface: emission comes last here so
// that it can be left out.
BodySurface Surface(const XMFLOAT4& color, float roughness, float reflectivity, float emission = 0) {
    return {color, emission, roughness, reflectivity};
}

/// "BAY 1", three cells by five for each glyph.
constexpr std::array<std::string_view, 25> kSign{"##.", "#.#", "##.", "#.#", "##.",  // B
                                                 ".#.", "#.#", "###", "#.#", "#.#",  // A
                                                 "#.#", "#.#", ".#.", ".#.", ".#.",  // Y
                                                 "...", "...", "...", "...", "...",  //
                                                 ".#.", "##.", ".#.", ".#.", "###"}; // 1

constexpr float kShadowCaster = 450; ///< The weakest lamp that casts shadows: those of all would cross on the floor.

// Adds parts and lamps straight to the view, which it holds by reference and must not outlive.
class Builder {
public:
    explicit Builder(Engine::SceneView& view) : m_View(view) {}

    // Takes the middle and the full edge lengths, along the axes of the hall; there is no
    // rotation. The floor, 1 m thick with its middle at -0.5, has its top at height 0.
    void Box(const XMFLOAT3& centre, const XMFLOAT3& size, const BodySurface& surface) {
        AddGreyboxBox(m_View.Items.Of(nullptr), DirectX::XMMatrixIdentity(), centre, size, surface);
    }
    void Disc(const XMFLOAT3& centre, const XMFLOAT3& size, const BodySurface& surface) {
        AddGreyboxMatrixPart(m_View.Items.Of(nullptr), Engine::kSphereMesh,
                             DirectX::XMMatrixScaling(size.x, size.y, size.z) *
                                 DirectX::XMMatrixTranslation(centre.x, centre.y, centre.z),
                             surface);
    }
    /// The direction may have any length.
    void Spot(const XMFLOAT3& position, const XMFLOAT3& color, float intensity, float range, float radius,
              const XMFLOAT3& towards, float outer, float inner) {
        // The lower limit keeps a direction of length zero from dividing by zero; it then stays
        // zero.
        const float length =
            std::max(0.001f, std::sqrt(towards.x * towards.x + towards.y * towards.y + towards.z * towards.z));
        // Of the lamps in this hall only those of 650 and 450 reach kShadowCaster.
        m_View.Lights.push_back({.Position = position,
                                 .Color = color,
                                 .Intensity = intensity,
                                 .Range = range,
                                 .Radius = radius,
                                 .Direction = {towards.x / length, towards.y / length, towards.z / length},
                                 .OuterCone = outer,
                                 .InnerCone = inner,
                                 .CastsShadows = intensity >= kShadowCaster});
    }

private:
    Engine::SceneView& m_View;
};

void BuildFloor(Builder& bay) {
    bay.Box({0, -0.5f, 10}, {104, 1, 124}, Surface({0.085f, 0.088f, 0.095f, 1}, 0.55f, 0.06f));
    // The top is at -0.38 + 0.5 = 0.12 m. The lift at which Hangar::Draw places the mech and the
    // aim height in HangarCameraPose use the same 0.12, so all three change together.
    bay.Disc({0, -0.38f, 0}, {22, 1, 22}, Surface({0.19f, 0.195f, 0.205f, 1}, 0.4f, 0.1f));
    // An even number, so the two colours also alternate where the ring closes.
    constexpr int kSegments = 28;
    for (int i = 0; i < kSegments; ++i) {
        const float angle = static_cast<float>(i) * 2 * kPi / kSegments;
        bay.Box({11.9f * std::sin(angle), 0.03f, 11.9f * std::cos(angle)}, {1.2f, 0.06f, 0.5f},
                Surface(kRingColors[i % 2], 0.6f, 0.02f));
    }
}

void BuildWalls(Builder& bay) {
    const BodySurface wall = Surface(kDark, 0.8f, 0.02f), steel = Surface(kSteel, 0.6f, 0.08f);
    bay.Box({0, 22.5f, -51}, {104, 47, 2}, wall);
    bay.Box({0, 9, -50}, {100, 2.4f, 0.4f}, Surface(kBand, 0.8f, 0.02f));
    bay.Box({0, 11.6f, -50}, {100, 0.5f, 0.4f}, Surface(kAmber, 0.8f, 0.02f));
    // x is the inner face of the wall. The wall is 2 m thick and its middle lies 1 m further out:
    // 50 + 1 = 51 on the positive side.
    for (const float side : {-1.0f, 1.0f}) {
        const float x = side * 50;
        bay.Box({x + side, 22.5f, 10}, {2, 47, 124}, wall);
        bay.Box({x, 9, 10}, {0.4f, 2.4f, 120}, Surface(kBand, 0.8f, 0.02f));
        bay.Box({x, 11.6f, 10}, {0.4f, 0.5f, 120}, Surface(kAmber, 0.8f, 0.02f));
        // The columns reach from 48.7 to 50.3 m, partly inside the wall. Their inner faces stay
        // just outside the 48.5 m that kBayCameraBounds allows, so deeper ones would let the
        // camera into them.
        for (int z = -40; z <= 60; z += 20)
            bay.Box({x - 0.5f * side, 22.5f, static_cast<float>(z)}, {1.6f, 45, 2}, steel);
    }
    bay.Box({0, 45.7f, 10}, {104, 1.4f, 124}, wall);
    for (int z = -40; z <= 60; z += 20) bay.Box({0, 44.2f, static_cast<float>(z)}, {100, 1.6f, 1}, steel);
    bay.Box({0, 22.5f, 71.6f}, {104, 47, 2}, wall);
}

void BuildDoors(Builder& bay) {
    const BodySurface trim = Surface(kSteel, 0.5f, 0.1f);
    // Each leaf is 41.6 m wide round 21, which leaves 0.4 m between the two; the black strip
    // below, 0.5 m wide, covers that gap.
    for (const float x : {-21.0f, 21.0f}) {
        bay.Box({x, 17, 70.3f}, {41.6f, 34, 0.6f}, Surface({0.17f, 0.19f, 0.21f, 1}, 0.6f, 0.06f));
        for (int rail = 1; rail <= 3; ++rail)
            bay.Box({x, 8.5f * static_cast<float>(rail), 69.95f}, {41, 0.35f, 0.3f}, trim);
        for (int seam = -1; seam <= 1; ++seam)
            bay.Box({x + 13 * static_cast<float>(seam), 17, 69.95f}, {0.35f, 34, 0.3f}, trim);
        for (int stripe = 0; stripe < 14; ++stripe)
            bay.Box({x - 19 + 3 * static_cast<float>(stripe), 1.4f, 69.9f}, {3, 1.6f, 0.2f},
                    Surface(kHazardColors[stripe % 2], 0.6f, 0.02f));
    }
    bay.Box({0, 17, 69.9f}, {0.5f, 34, 0.4f}, Surface(kBlack, 0.8f, 0));
    bay.Box({0, 34.6f, 69.7f}, {100, 1.2f, 1}, Surface(kGold, 0.6f, 0.05f));
}

void BuildSign(Builder& bay) {
    // Cells stand 0.9 m apart but are 0.828 m wide, which leaves a dark gap between them.
    constexpr float kGrid = 0.9f, kCell = 0.828f;
    bay.Box({0, 38.75f, 69.85f}, {20.1f, 6.5f, 0.3f}, Surface(kBlack, 0.9f, 0));
    for (std::size_t line = 0; line < kSign.size(); ++line) {
        const auto glyph = static_cast<float>(line / 5), row = static_cast<float>(line % 5);
        // A glyph takes four columns, the fourth being the space. Five glyphs without the last
        // space are 19 columns, 17.1 m, and subtracting half of that, 8.55, centres the text: its
        // outermost cells lie at -8.1 and 8.1. It runs towards +x, which is to the right for a
        // camera looking along +z.
        for (std::size_t column = 0; column < kSign[line].size(); ++column)
            if (kSign[line][column] == '#')
                bay.Box(
                    {(4 * glyph + static_cast<float>(column) + 0.5f) * kGrid - 8.55f, 41 - (row + 0.5f) * kGrid, 69.6f},
                    {kCell, kCell, 0.2f}, Surface({1, 0.55f, 0.15f, 1}, 0.4f, 0.05f, 6));
    }
}

void BuildGantry(Builder& bay) {
    const BodySurface steel = Surface(kSteel, 0.5f, 0.1f), gold = Surface(kGold, 0.6f, 0.05f);
    for (const float x : {-15.0f, 15.0f}) {
        bay.Box({x, 13, -43}, {1.2f, 26, 1.2f}, steel);
        bay.Box({x, 0.3f, -43}, {2.4f, 0.6f, 2.4f}, gold);
    }
    bay.Box({0, 25.6f, -43}, {32, 1.2f, 1.2f}, steel);
    bay.Box({0, 24.6f, -43}, {32, 0.8f, 0.3f}, gold);
    bay.Box({0, 15, -42.6f}, {30, 0.3f, 2.4f}, Surface(kSteel, 0.6f, 0.05f));
    bay.Box({0, 16.1f, -41.5f}, {30, 0.08f, 0.08f}, gold);
    for (int post = 0; post <= 10; ++post)
        bay.Box({3 * static_cast<float>(post) - 15, 15.6f, -41.5f}, {0.08f, 1.1f, 0.08f}, gold);
    for (const float x : {-10.0f, 0.0f, 10.0f}) {
        bay.Box({x, 24.6f, -42}, {1.6f, 0.5f, 0.9f}, Surface({1, 0.95f, 0.85f, 1}, 0.3f, 0.2f, 4));
        // Hangs just below and in front of the glowing box, which is only the visible lamp; the
        // light comes from here.
        bay.Spot({x, 24, -41.8f}, {1, 0.93f, 0.8f}, 160, 70, 0.6f, {0, -0.6f, 0.8f}, 55, 30);
    }
}

void BuildLights(Builder& bay) {
    // Key, cool fill, two rims and a warm back light.
    bay.Spot({-20, 24, 22}, {1, 0.95f, 0.86f}, 650, 90, 1.2f, {0.5797101f, -0.5072464f, -0.6376812f}, 42, 22);
    bay.Spot({26, 14, 14}, {0.72f, 0.8f, 1}, 280, 80, 2, {-0.85337687f, -0.24616641f, -0.45951062f}, 55, 30);
    // Exactly at kShadowCaster, so any weaker setting would take away its shadows.
    bay.Spot({6, 20, -20}, {0.9f, 0.95f, 1}, 450, 70, 0.8f, {-0.24130659f, -0.54293984f, 0.8043553f}, 40, 20);
    bay.Spot({14, 22, 24}, {0.9f, 0.95f, 1}, 260, 70, 0.8f, {-0.4400319f, -0.48717818f, -0.75434035f}, 40, 20);
    bay.Spot({-18, 22, -24}, {1, 0.93f, 0.84f}, 380, 80, 1.2f, {0.53305554f, -0.45902002f, 0.7107407f}, 45, 24);
    // Both aim at the point 2 m above the middle of the turntable: 1.2 + 0.8 = 2, while x and z
    // cancel out.
    for (const float x : {-16.0f, 16.0f})
        bay.Spot({x, 1.2f, 14}, {1, 0.8f, 0.55f}, 30, 40, 0.3f, {-x, 0.8f, -14}, 50, 25);
    // Aimed at the floor before the doors: from x = 24 the beam's middle lands at (12, 0, 40).
    for (const float x : {-24.0f, 24.0f})
        bay.Spot({x, 37, 67}, {1, 0.9f, 0.75f}, 120, 55, 0.5f, {-x / 2, -37, -27}, 50, 30);
}

/// How many facings the mech is turned from its front, 0..8.
float TurnInFacings(float turntableYaw, float cameraYaw) {
    // With the camera at 0 and the turntable at 315 the difference wraps to 45 degrees, which is
    // facing 1.
    return WrapTurn(cameraYaw - turntableYaw) / (360.0f / kFacings);
}

// The remainder of a negative number is negative in C++, hence the second step: -1 becomes 7, and
// 8 becomes 0.
int WrapFacing(int facing) {
    return (facing % kFacings + kFacings) % kFacings;
}

} // namespace

void BuildHangarBay(Engine::SceneView& view) {
    view.SunIntensity = 0;
    view.FogDensity = 0;
    view.SkyColors = {{{0.02f, 0.025f, 0.035f}, {0.05f, 0.055f, 0.07f}, {0.3f, 0.32f, 0.36f}, {0.08f, 0.08f, 0.09f}}};
    view.Daylight = 0.55f;
    // Items that were in the view before keep their SceneStatic flag; the loop at the end changes
    // only those added here.
    const std::size_t first = view.Items.size();
    Builder bay(view);
    BuildFloor(bay);
    BuildWalls(bay);
    BuildDoors(bay);
    BuildSign(bay);
    BuildGantry(bay);
    BuildLights(bay);
    for (std::size_t i = first; i < view.Items.size(); ++i) view.Items[i].SceneStatic = false;
}

Engine::Camera HangarCameraPose(float mechHeight, HangarView view, float aspect, float screenOffset, float lift) {
    // The elevation is in degrees and is added to the view's pitch; the other two are already
    // radians.
    constexpr float kElevation = 6, kFov = 36 * kPi / 180, kSteepest = 89 * kPi / 180;
    view = ClampHangarView(view);
    const float height = std::max(6.0f, mechHeight);
    // Half the mech's height, plus the disc, plus what the mech has risen by, so the aim goes
    // along with a jump.
    const float aimHeight = height * 0.5f + 0.12f + std::max(0.0f, lift);
    const float elevation = (view.Pitch + kElevation) * kPi / 180, yaw = view.Yaw * kPi / 180;
    // Unit vector from the aim point to the eye. At yaw 0 the eye is on the +z side.
    const XMFLOAT3 away{std::cos(elevation) * std::sin(yaw), std::sin(elevation), std::cos(elevation) * std::cos(yaw)};

    // The eye stays in the hall.
    float distance = std::max(11.5f, height) * 3.1f * view.Zoom;
    // Shortens the distance to where the line of sight meets a bound on one axis. With away.x at
    // 0.9945, a side view at elevation 6, that is 48.5 / 0.9945 = 48.8 m. A step near zero doesn't
    // reach a bound and is skipped. The aim point itself has to lie within the bounds, or the
    // quotient turns negative.
    const auto limit = [&distance](float step, float low, float high) {
        if (std::abs(step) > 0.0001f) distance = std::min(distance, (step > 0 ? high : low) / step);
    };
    limit(away.x, kBayCameraBounds.MinX, kBayCameraBounds.MaxX);
    limit(away.z, kBayCameraBounds.MinZ, kBayCameraBounds.MaxZ);
    // The bounds are measured from the aim point, which is at zero in x and z but not in height.
    limit(away.y, kBayCameraBounds.MinY - aimHeight, kBayCameraBounds.MaxY - aimHeight);

    Engine::Camera camera;
    camera.Position = {away.x * distance, aimHeight + away.y * distance, away.z * distance};
    camera.FovY = kFov;
    camera.NearZ = 0.3f;
    camera.FarZ = 400;

    // Aiming beside the mech puts it beside the middle of the picture; the camera's right is (-cos, sin) of the yaw.
    const float shift = std::tan(kFov / 2) * std::max(0.5f, aspect) * distance * (2 * screenOffset - 1);
    // Vector from the eye to a point beside the mech; only the direction changes, the eye stays.
    // At offset 0.64, aspect 16:9 and 37.2 m the shift is 0.325 * 1.778 * 37.2 * 0.28, about 6 m
    // to the left, so the mech appears right of the middle.
    const float dx = std::cos(yaw) * shift - camera.Position.x, dz = -std::sin(yaw) * shift - camera.Position.z;
    camera.Yaw = std::atan2(dx, dz);
    camera.Pitch = std::clamp(std::atan2(aimHeight - camera.Position.y, std::hypot(dx, dz)), -kSteepest, kSteepest);
    return camera;
}

// ---- Facings ----

float WrapTurn(float degrees) {
    // fmod keeps the sign, so -90 stays -90 and becomes 270 below. A tiny negative angle can round
    // to exactly 360, which is why WrapFacing also has to fold 8 back to 0.
    const float turned = std::fmod(degrees, 360.0f);
    return turned < 0 ? turned + 360 : turned;
}

std::string_view TurntableFacingName(int facing) {
    constexpr std::string_view kNames[] = {"Front", "Front right", "Right side", "Rear right",
                                           "Back",  "Rear left",   "Left side",  "Front left"};
    return kNames[static_cast<std::size_t>(WrapFacing(facing))];
}

float FacingYaw(int facing, float cameraYaw) {
    // The inverse of TurnInFacings: facing 2 with the camera at 30 gives 30 - 90 = -60, wrapped to
    // 300.
    return WrapTurn(cameraYaw - 360.0f / kFacings * static_cast<float>(facing));
}

int FacingAt(float turntableYaw, float cameraYaw, float tolerance) {
    // A turn of 1.1 facings is 4.5 degrees from facing 1: a tolerance of 5 gives 1, one of 3 gives
    // -1. 7.95 rounds to 8 and is wrapped to 0.
    const float turn = TurnInFacings(turntableYaw, cameraYaw), nearest = std::round(turn);
    return std::abs(turn - nearest) * (360.0f / kFacings) > tolerance ? -1 : WrapFacing(static_cast<int>(nearest));
}

int NextFacing(float turntableYaw, float cameraYaw, int direction) {
    constexpr float kSlack = 0.02f; // a mech that has just turned counts as standing there
    // From 2.4 facings a step forward gives 3 and a step back gives 2. At 1.99 the slack counts
    // the mech as standing at 2, so forward gives 3. A direction of 0 counts as forward.
    const float turn = TurnInFacings(turntableYaw, cameraYaw);
    return WrapFacing(direction >= 0 ? static_cast<int>(std::floor(turn + kSlack)) + 1
                                     : static_cast<int>(std::ceil(turn - kSlack)) - 1);
}

// ---- Turntable ----

void Turntable::SnapTo(float yaw) {
    constexpr float kSame = 0.01f;
    // Without this, a call in every frame would restart the turn each time and it would hardly get
    // anywhere.
    if (IsSnapping() && std::abs(std::remainder(yaw - TargetYaw(), 360.0f)) < kSame) return;
    m_SnapStart = Yaw;
    // Between -180 and 180: from 350 to 10 it is 20 degrees forward, not 340 back.
    m_SnapTurn = std::remainder(yaw - Yaw, 360.0f);
    // 180 degrees a second: 90 degrees take 0.5 s, while 20 would take 0.11 s and get the minimum
    // of 0.3.
    m_SnapSeconds = std::max(std::abs(m_SnapTurn) / 180, 0.3f);
    m_SnapTime = 0;
    Spinning = false;
}

// Only switching the spin on cancels a turn; switching it off lets one that is under way finish.
void Turntable::SetSpin(bool on) {
    Spinning = on;
    if (on) m_SnapSeconds = 0;
}

void Turntable::TurnBy(float degrees) {
    Spinning = false;
    m_SnapSeconds = 0;
    Yaw = WrapTurn(Yaw + degrees);
}

float Turntable::Update(float dt) {
    constexpr float kSpinRate = 8; // degrees per second
    // A turn goes before the spin, and being under way also means that m_SnapSeconds isn't zero in
    // the division below.
    if (IsSnapping()) {
        m_SnapTime = std::min(m_SnapSeconds, m_SnapTime + dt);
        // Worked out from the start each time instead of added up, so the frame rate doesn't
        // change where the turn ends.
        Yaw = WrapTurn(m_SnapStart + m_SnapTurn * SmoothStep(m_SnapTime / m_SnapSeconds));
        if (m_SnapTime >= m_SnapSeconds - 0.0001f) {
            Yaw = WrapTurn(m_SnapStart + m_SnapTurn);
            // Marks the turn as done; from here on TargetYaw returns Yaw itself.
            m_SnapSeconds = 0;
        }
    } else if (Spinning) {
        Yaw = WrapTurn(Yaw + kSpinRate * dt);
    }
    return Yaw;
}
