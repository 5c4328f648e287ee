/*
 * Plays a motion's script on a real mech controller and real weapons, then adds the result to the
 * scene, turned with the turntable. SetMech comes first, as it supplies the class and the motions.
 * Each step turns a span of time into orders, applies them, updates the mech, and lets flame and
 * weapons follow its new state. The mech really walks away from its origin; the drawing takes that
 * distance out again.
 */
#include "Menus/HangarPreviewMech.h"

#include "Bodies/CyclopsLegs.h"
#include "Bodies/Markings.h"
#include "Bodies/WalkingLegs.h"
#include "World/MechDraws.h"

#include "View/SceneView.h"

#include <algorithm>
#include <cmath>
#include <span>

using namespace DirectX;

HangarPreviewMech::HangarPreviewMech() {
    m_Mech.SetWalkerMode(DriveMode::Game);
}

// The order counts: the catalogue is made from the class and mounts just stored, and SelectMotion
// needs the new catalogue and restarts the mech with the new class.
void HangarPreviewMech::SetMech(const MechClass& mechClass, std::vector<WeaponMount> mounts) {
    m_Class = mechClass;
    Mounts = std::move(mounts);
    Motions = MotionCatalogue(m_Class, Mounts);
    Paused = false;
    SelectMotion(0);
}

void HangarPreviewMech::RefreshClass(const MechClass& mechClass) {
    // Restart and Step read this copy, so it has to change together with the controller's class.
    m_Class = mechClass;
    m_Mech.SetClass(mechClass);
}

const Motion* HangarPreviewMech::Current() const {
    const auto index = static_cast<std::size_t>(MotionIndex);
    // The sign is tested first, because a negative index turns into a huge one when cast to
    // size_t.
    return MotionIndex >= 0 && index < Motions.size() ? &Motions[index] : nullptr;
}

void HangarPreviewMech::SelectMotion(int index) {
    MotionIndex = index >= 0 && index < static_cast<int>(Motions.size()) ? index : 0;
    const Motion* motion = Current();
    // Each selection takes the motion's own setting, so a change made with the Loop toggle lasts
    // until the next selection.
    Loop = !motion || motion->Loop;
    Restart();
}

// Leaves m_Elapsed alone, so the eye's sway and the animation clock run on without a jump.
void HangarPreviewMech::Restart() {
    Time = 0;
    m_Started = false;
    m_Grip = 0;
    m_EyeYaw.reset();
    m_Flame.Reset();
    ForgetFootPlants(m_Mech.State());
    m_Mech.Reset(m_Class, {}, 0);

    // Only the weapon that the motion shows has a trigger.
    const Motion* motion = Current();
    std::vector<WeaponMount> mounts = Mounts;
    for (int i = 0; i < static_cast<int>(mounts.size()); ++i) {
        WeaponMount& mount = mounts[static_cast<std::size_t>(i)];
        const bool isShown = motion && motion->Mount == i;
        // Step pulls only Group1 and Melee. Group 0 keeps the other weapons still, and working on
        // a copy leaves Mounts as given.
        mount.Group = !isShown ? 0 : mount.Def.Is(WeaponKind::Melee) ? 3 : 1;
    }
    m_Weapons.SetMounts(std::move(mounts));
}

void HangarPreviewMech::Advance(float dt) {
    // Written as a negation so that a NaN is refused too.
    if (Paused || !(dt > 0)) return;
    m_Elapsed += dt * Speed;
    Step(dt * Speed);
}

void HangarPreviewMech::Step(float dt) {
    constexpr float kNoEdge = 1'000'000, kAimDistance = 300;
    const Motion* motion = Current();
    if (!motion) return;
    // The first step starts before 0, so that orders due at time 0 fall inside its span. With
    // steps of 0.1 the spans are -1 to 0.1, then 0.1 to 0.2.
    const float previous = m_Started ? Time : -1;
    m_Started = true;
    Time += dt;
    const MotionOrders orders = MotionInput(*motion, m_Class, previous, Time);
    ApplyOrders(orders);
    const MechState& mech = m_Mech.State();
    m_Mech.Update(dt, orders.Input, {}, kNoEdge);
    // `mech` refers to the live state, so from here on it shows the result of the update. The
    // stronger of thrust and boost drives the flame.
    m_Flame.Emit(mech, std::max(mech.ThrustShare, mech.Boosting ? mech.BoostAmount : 0.0f), false, dt);

    const GroundVector sight = ForwardOf(mech.SightHeading);
    // A point far ahead along the sight's heading, at 0.7 of the mech's height: 7 above its
    // position for a height of 10.
    const XMFLOAT3 aim{mech.Position.x + sight.X * kAimDistance, mech.Position.y + m_Class.Height * 0.7f,
                       mech.Position.z + sight.Z * kAimDistance};
    m_Weapons.Update(dt, m_Mech, nullptr, {.Group1 = orders.Fire, .Melee = orders.Swing}, aim, {});

    if (Time < motion->Seconds) return;
    // A motion that doesn't loop gives way to Idle. A loop rewinds only the clock, without
    // Restart, so the mech goes on from its present pose.
    if (!Loop) return SelectMotion(0);
    Time = 0;
    m_Started = false;
}

void HangarPreviewMech::ApplyOrders(const MotionOrders& orders) {
    if (orders.Throttle) m_Mech.SetThrottle(*orders.Throttle);
    // Acts only on a difference, so an order repeated at each step doesn't start the change again.
    if (orders.PowerDown && *orders.PowerDown != (m_Mech.State().Stance == MechStance::PoweredDown)) {
        if (*orders.PowerDown)
            m_Mech.PowerDown();
        else
            m_Mech.PowerUp();
    }
    if (orders.StartupSeconds) m_Mech.StartActuators(*orders.StartupSeconds);
    if (orders.StaggerSeconds > 0) m_Mech.Stagger(orders.StaggerSeconds);
    if (orders.Hatch) m_Mech.SetHatch(*orders.Hatch);
    if (orders.RaiseShield)
        for (WeaponMount& mount : m_Weapons.Mounts)
            if (mount.Def.Is(WeaponKind::Shield) && !mount.Def.Passive) mount.RaiseHeld = *orders.RaiseShield;
    // Unlike the orders above, these two are replaced at every step: without an EyeYaw the eye
    // returns to its sway.
    m_Grip = orders.Grip;
    m_EyeYaw = orders.EyeYaw;
}

// ---- The picture ----

XMMATRIX HangarPreviewMech::TurntableTransform(float yaw, float lift) const {
    // With row vectors the left matrix works first: the mech is brought to the axis and then
    // turned. The other way round, a mech that had walked off would circle the disc. Its own
    // height is kept, so jumps show.
    return XMMatrixTranslation(-m_Mech.State().Position.x, lift, -m_Mech.State().Position.z) *
           XMMatrixRotationY(XMConvertToRadians(yaw));
}

void HangarPreviewMech::Draw(GreyboxParts& parts, float yaw, float lift, const XMFLOAT4* paint) const {
    const std::size_t first = parts.size();
    constexpr float kSway = 12;
    BodyDrawOptions body = BodyWith(m_Weapons);
    body.Paint = paint;
    // Without an order the eye sways up to 12 degrees to either side.
    body.EyeYaw = m_EyeYaw.value_or(std::sin(m_Elapsed * 0.7f) * kSway);
    // From 3 when upright down to 0.3 at full slump: (1 - 0.9) * 3.
    body.EyeGlow = (1 - SmoothStep(m_Mech.State().Slump) * 0.9f) * 3;
    body.BulwarkValueA = m_Grip;
    SetAnimationClock(m_Elapsed); // the feet step in the motion's own time
    BuildGreyboxWithHatch(m_Mech.State(), parts, body);
    m_Weapons.CollectHeldItems(parts, &m_Mech.State());

    const XMMATRIX turn = TurntableTransform(yaw, lift);
    // Starts at `first`, since the list may already hold parts that mustn't be turned.
    for (std::size_t i = first; i < parts.size(); ++i)
        XMStoreFloat4x4(&parts[i].World, XMLoadFloat4x4(&parts[i].World) * turn);
}

void HangarPreviewMech::DrawEffects(Engine::SceneView& view, float yaw, float lift) const {
    // Marks where this mech's entries begin, so that the loops below leave earlier ones alone.
    const std::size_t firstParticle = view.Particles.size(), firstLight = view.Lights.size(),
                      firstDecal = view.Decals.size();
    m_Flame.AppendDraws(view.Particles, view.Lights);
    AppendMarkings(view.Decals, m_Mech.State(), nullptr, m_Weapons.Mounts, 1, {});
    const XMMATRIX turn = TurntableTransform(yaw, lift);
    const auto move = [&](XMFLOAT3& point) { XMStoreFloat3(&point, XMVector3Transform(XMLoadFloat3(&point), turn)); };
    // TransformNormal leaves out the translation, which must not shift a direction.
    const auto rotate = [&](XMFLOAT3& way) { XMStoreFloat3(&way, XMVector3TransformNormal(XMLoadFloat3(&way), turn)); };
    for (Engine::ParticleDraw& particle : std::span(view.Particles).subspan(firstParticle)) {
        move(particle.Position);
        rotate(particle.Velocity);
    }
    for (Engine::Light& light : std::span(view.Lights).subspan(firstLight)) {
        move(light.Position);
        rotate(light.Direction);
    }
    for (Engine::Decal& decal : std::span(view.Decals).subspan(firstDecal)) {
        move(decal.Position);
        rotate(decal.Direction);
        rotate(decal.Tangent);
    }
}
