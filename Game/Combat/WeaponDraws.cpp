/*
 * Turns the state of weapons into things to draw. Blades, shields, beams and shells become scaled
 * boxes in part lists, while beam glows and muzzle flashes become particles and lights in the
 * scene view. Held items are built upright in world space first and then leaned with their holder;
 * shells come from the flight object, if there is one. Meshes and the sheet texture are looked up
 * in one shared WeaponShapes at each collection.
 */
#include "Combat/WeaponDraws.h"

#include "Combat/WeaponFlight.h"

#include "Gameplay/ParticleEffect.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "Mech/BodyGeometry.h"
#include "Mech/MechMath.h"
#include "Mech/MechState.h"
#include "Physics/VectorMath.h"
#include "View/SceneView.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

namespace {

constexpr XMFLOAT4 kBurntOut{0.02f, 0.02f, 0.02f, 1};

// Rows 0 to 2 hold the part's x, y and z axes, scaled to its size, with w 0; row 3 holds its
// centre and needs w 1. Points are thus multiplied as row vectors, and a matrix that acts later
// stands on the right.
void SetRow(GreyboxPart& part, int row, const XMFLOAT3& v, float w = 0) {
    part.World(row, 0) = v.x;
    part.World(row, 1) = v.y;
    part.World(row, 2) = v.z;
    part.World(row, 3) = w;
}

void AddBlade(GreyboxParts& parts, const WeaponMount& mount) {
    const WeaponDef& weapon = mount.Def;
    const WeaponShapes& shapes = GetWeaponShapes();
    const bool striking = mount.Phase == SwingPhase::Strike;
    if (weapon.DamageType == static_cast<int>(DamageType::Energy)) {
        // A beam blade exists only while it is swung.
        if (mount.Phase != SwingPhase::Idle)
            AddSegmentPart(parts, mount.BladeBase, mount.BladeTip, 0.4f, {0.55f, 0.95f, 1, 1}, striking ? 9.0f : 5.0f,
                           shapes.EnergyBlade);
        return;
    }
    if (!weapon.ShowBlade) return;
    // AddSegmentPart adds nothing for a blade shorter than a millimetre. Without comparing the
    // counts, the lines below would change another item's part or read the back of an empty list.
    const std::size_t first = parts.size();
    if (weapon.HitHeat > 0)
        AddSegmentPart(parts, mount.BladeBase, mount.BladeTip, 0.35f, {1, 0.45f, 0.12f, 1}, striking ? 4.0f : 1.5f,
                       shapes.HotBlade);
    else
        AddSegmentPart(parts, mount.BladeBase, mount.BladeTip, 0.35f, {0.7f, 0.74f, 0.8f, 1}, striking ? 4.0f : 0.0f,
                       shapes.Blade);
    if (parts.size() == first) return;
    parts.back().CastsShadows = true; // steel, however hot
    parts.back().Texture = shapes.Sheet;
}

void AddShield(GreyboxParts& parts, const WeaponMount& mount) {
    // Written as a negation so that a height that is not a number is turned away along with zero.
    if (!(mount.ShieldSize.y > 0)) return;
    GreyboxPart& part = AddGreyboxPart(parts);
    part.Color = mount.ShieldHealth > 0 ? XMFLOAT4{0.16f, 0.18f, 0.22f, 1} : kBurntOut;
    part.Roughness = 0.5f;
    part.Mesh = static_cast<std::int32_t>(GetWeaponShapes().Shield);
    part.Texture = GetWeaponShapes().Sheet;
    // ShieldSize holds half extents, while the mesh fills a cube of 1 m: a half height of 1.5
    // needs a scale of 3.
    const XMFLOAT3 size = mount.ShieldSize * 2;
    const float heading = mount.ShieldHeading * kRadiansPerDegree;
    const float sine = std::sin(heading), cosine = std::cos(heading);
    // At heading 0 the front faces +z. At 90 degrees the sine is 1 and the cosine 0, so the z axis
    // turns to +x and the x axis to -z.
    SetRow(part, 0, XMFLOAT3{cosine, 0, -sine} * size.x);
    SetRow(part, 1, {0, size.y, 0});
    SetRow(part, 2, XMFLOAT3{sine, 0, cosine} * size.z);
    SetRow(part, 3, mount.ShieldCentre, 1);
}

/// A blade or shield as the body carries it.
void Hold(GreyboxPart& part, const MechState& holder) {
    // The lean stands on the right, so it acts on the part after it has been placed in the world.
    XMStoreFloat4x4(&part.World, XMLoadFloat4x4(&part.World) * HeldLean(holder));
    if (!holder.Destroyed) return;
    part.Color = kBurntOut;
    part.Emission = 0;
}

void AddHeldItem(GreyboxParts& parts, const WeaponMount& mount, const MechState* holder) {
    if (mount.Destroyed) return;
    // A mount adds one part at most, so when the list has grown, its last entry is the one to
    // lean. A count that stayed the same means that nothing was drawn, and the last entry belongs
    // to something else.
    const std::size_t held = parts.size();
    switch (mount.Def.Use()) {
    case WeaponUse::Blade:
        AddBlade(parts, mount);
        break;
    case WeaponUse::Shield:
        AddShield(parts, mount);
        break;
    case WeaponUse::Gun:
    case WeaponUse::None:
        break; // Guns are part of the body.
    }
    if (holder && parts.size() > held) Hold(parts.back(), *holder);
}

void AddShellDrawItem(GreyboxParts& parts, const WeaponSystem::Flight::DrawnShell& shell, const WeaponMount* mount) {
    if (mount && mount->Def.Thrown) {
        // A charge tumbles as it flies.
        GreyboxPart& part = AddGreyboxPart(parts);
        part.Color = {0.2f, 0.19f, 0.16f, 1};
        part.Roughness = 0.7f;
        part.CastsShadows = false;
        // The angle follows from the place alone, so no spin has to be stored: a metre of flight
        // along x turns the charge by one radian.
        const float angle = shell.Position.x + shell.Position.z;
        SetRow(part, 0, {0.5f, 0, 0});
        SetRow(part, 1, XMFLOAT3{0, std::cos(angle), std::sin(angle)} * 0.9f);
        SetRow(part, 2, XMFLOAT3{0, -std::sin(angle), std::cos(angle)} * 0.5f);
        SetRow(part, 3, shell.Position, 1);
        return;
    }
    // Without a mount both flags are false, which gives the plain tracer, 0.3 wide and 4 long. A
    // light shell with a blast gets the narrow width but the longer trail.
    const bool light = mount && mount->Def.Damage < kHeavyDamage, blast = mount && mount->Def.BlastRadius > 0;
    const float width = light ? 0.14f : blast ? 0.5f : 0.3f, length = blast ? 6.0f : 4.0f;
    const XMFLOAT3 direction = Engine::NormalizeOr(shell.Velocity, {0, 0, 1});
    // The box trails behind the shell, with its front end at the shell's position.
    AddSegmentPart(parts, shell.Position - direction * length, shell.Position, width, {1, 0.75f, 0.35f, 1}, 5,
                   GetWeaponShapes().Tracer);
}

/// Pulses are short and blue, burning beams red.
bool IsPulse(const WeaponMount& mount) {
    return mount.Def.BeamSeconds <= 0.3f;
}

XMFLOAT4 BeamColor(const WeaponMount& mount) {
    return IsPulse(mount) ? XMFLOAT4{0.4f, 0.9f, 1, 1} : XMFLOAT4{1, 0.12f, 0.08f, 1};
}

/// The air shines round a beam, and what it hits lies in its light.
void AppendBeamGlow(Engine::SceneView& view, const WeaponMount& mount) {
    const float length = Engine::Length(mount.BeamEnd - mount.BeamStart);
    if (!(length >= 0.001f)) return; // It has yet to leave the barrel.
    const XMFLOAT4 color = BeamColor(mount);
    const XMFLOAT3 along = (mount.BeamEnd - mount.BeamStart) * (1 / length);
    // Glows that overlap, so that together they are as bright everywhere; the farther, the longer.
    for (float at = 0; at < length;) {
        // Each glow spans three steps, but the next begins one step on. The first ones cover 0 to
        // 15, 5 to 20, 10 to 25 and 15 to 37.5, so beyond the start two or three lie over any
        // spot. The minimum of 5 keeps the loop moving from 0, and the last glows are cut off at
        // the beam's end.
        const float step = std::max(5.0f, 0.5f * at), end = std::min(at + 3 * step, length);
        Engine::ParticleDraw& halo = view.Particles.emplace_back();
        halo.Position = mount.BeamStart + along * ((at + end) / 2);
        halo.Size = IsPulse(mount) ? 1.8f : 1.2f;
        halo.Color = {color.x, color.y, color.z};
        halo.Alpha = 0.13f;
        halo.Emission = 3;
        halo.Velocity = along;
        halo.Stretch = end - at;
        halo.Blend = static_cast<std::int32_t>(Engine::ParticleBlend::Additive);
        at += step;
    }

    Engine::Light& light = view.Lights.emplace_back();
    // A metre back along the beam, so that the light stands before the surface that was hit and
    // not in it.
    light.Position = mount.BeamEnd - along;
    light.Color = {color.x, color.y, color.z};
    light.Intensity = 30;
    light.Range = 16;
    light.Radius = 0.15f;
}

} // namespace

WeaponShapes& GetWeaponShapes() {
    // Created at the first call and handed out by reference, so a handle set by one caller shows
    // in whatever is collected afterwards.
    static WeaponShapes s_Shapes;
    return s_Shapes;
}

void AddSegmentPart(GreyboxParts& parts, const XMFLOAT3& start, const XMFLOAT3& end, float width, const XMFLOAT4& color,
                    float glow, Engine::MeshHandle shape) {
    const XMFLOAT3 segment = end - start;
    const float length = Engine::Length(segment);
    // The lines below divide by the length, so a segment of almost none, or one that is not a
    // number, adds no part. Callers can't rely on a new last entry.
    if (!(length >= 0.001f)) return;
    // Rounding can push the ratio slightly past 1, where asin gives no number. A vertical segment
    // has heading 0, since atan2 of two zeros is 0.
    const float pitch = std::asin(Limit(segment.y / length, -1, 1)), heading = std::atan2(segment.x, segment.z);
    const float sinePitch = std::sin(pitch), cosinePitch = std::cos(pitch);
    const float sine = std::sin(heading), cosine = std::cos(heading);
    GreyboxPart& part = AddGreyboxPart(parts);
    part.Mesh = static_cast<std::int32_t>(shape);
    part.Color = color;
    part.Emission = glow;
    part.CastsShadows = false;
    SetRow(part, 0, XMFLOAT3{cosine, 0, -sine} * width);
    SetRow(part, 1, XMFLOAT3{-sinePitch * sine, cosinePitch, -sinePitch * cosine} * width);
    // The mesh's z axis is stretched over the whole segment and its centre lies halfway. From (0,
    // 0, 0) to (4, 0, 0) the heading is 90 degrees, this row becomes (4, 0, 0) and the position
    // (2, 0, 0).
    SetRow(part, 2, XMFLOAT3{cosinePitch * sine, sinePitch, cosinePitch * cosine} * length);
    SetRow(part, 3, (start + end) * 0.5f, 1);
}

void WeaponSystem::CollectHeldItems(GreyboxParts& parts, const MechState* holder) const {
    for (const WeaponMount& mount : Mounts) AddHeldItem(parts, mount, holder);
}

void WeaponSystem::CollectDrawItems(Engine::SceneItems& items, const MechState* holder) const {
    for (const WeaponMount& mount : Mounts) {
        GreyboxParts& parts = items.Of(&mount);
        AddHeldItem(parts, mount, holder);
        if (mount.BeamLeft > 0) {
            const bool pulse = IsPulse(mount);
            AddSegmentPart(parts, mount.BeamStart, mount.BeamEnd, pulse ? 0.32f : 0.18f, BeamColor(mount),
                           pulse ? 10.0f : 8.0f, GetWeaponShapes().Beam);
        }
    }
    if (!m_Flight) return;
    // FindMount may give null for a shell whose mount is gone; AddShellDrawItem then draws a plain
    // tracer.
    for (const auto& shell : m_Flight->Projectiles)
        AddShellDrawItem(items.Of(m_Flight.get(), shell.Id), m_Flight->Describe(shell),
                         m_Flight->FindMount(shell.Shot));
}

void AppendMuzzleFlash(Engine::SceneView& view, const XMFLOAT3& muzzle, float damage, float secondsSinceShot) {
    constexpr float kSeconds = 0.07f;
    constexpr XMFLOAT3 kFire{1, 0.68f, 0.34f};
    // Falls from 1 to 0 over the 0.07 seconds and scales both the alpha and the light: after 0.035
    // seconds each is at half.
    const float left = 1 - secondsSinceShot / kSeconds;
    if (!(left > 0)) return;
    const bool heavy = damage >= kHeavyDamage;
    Engine::ParticleDraw& flash = view.Particles.emplace_back();
    flash.Position = muzzle;
    // The pilot sits right behind his guns: they may not blind him.
    const float distance = Engine::Length(muzzle - view.CameraPosition);
    // The size grows with the square of the distance until it meets its cap: 2.5 at 10 m, the full
    // 4 of a light gun from about 12.6 m and the 8.5 of a heavy one from about 18.4 m.
    flash.Size = std::min(heavy ? 8.5f : 4.0f, 0.025f * distance * distance);
    flash.Color = kFire;
    flash.Alpha = left;
    flash.Emission = 4;
    flash.Blend = static_cast<std::int32_t>(Engine::ParticleBlend::Additive);
    flash.TextureSlot = Engine::ParticleTextureRegistry::Instance().FindSlot("flash_2x2.png");
    // Each shot's is another one.
    flash.Rotation = 7 * (muzzle.x + muzzle.z);
    if (flash.TextureSlot != -1) {
        flash.FlipbookColumns = flash.FlipbookRows = 2;
        // The absolute value is needed because coordinates, and with them the rotation, may be
        // negative. Where x + z is 10, the rotation is 70 and 350 % 4 picks frame 2.
        flash.Frame = static_cast<std::uint16_t>(std::abs(static_cast<int>(5 * flash.Rotation)) % 4);
    }

    Engine::Light& light = view.Lights.emplace_back();
    light.Position = muzzle + XMFLOAT3{0, 0.6f, 0}; // Over the barrel, which would shade all that lies ahead.
    light.Color = kFire;
    light.Intensity = (heavy ? 160.0f : 45.0f) * left;
    light.Range = heavy ? 45.0f : 26.0f;
    light.Radius = 0.15f;
}

XMFLOAT3 FindMuzzle(const WeaponMount& mount, const MechState& holder) {
    // Shots begin where every class has its hands; barrels reach farther.
    const GroundVector ahead = ForwardOf(holder.TorsoHeading) * (0.15f * holder.Class.Height);
    // The offset is level and follows the torso, not the legs: a class 10 m high fires from 1.5 m
    // ahead of the slot's body point.
    return BodyPoint(holder, mount.Slot) + XMFLOAT3{ahead.X, 0, ahead.Z};
}

void AppendMuzzleFlashes(Engine::SceneView& view, const WeaponSystem& weapons, const MechState& holder) {
    for (const WeaponMount& mount : weapons.Mounts) {
        if (mount.BeamLeft > 0) AppendBeamGlow(view, mount);
        // Every gun that fires shells is passed on, whether it has just fired or not;
        // AppendMuzzleFlash drops those whose last shot is too long ago.
        if (mount.Def.FiresShells() && !mount.Def.Thrown && !mount.Destroyed)
            AppendMuzzleFlash(view, FindMuzzle(mount, holder), mount.Def.Damage, mount.SinceShot);
    }
}
