/*
 * Turns the state of a mech in play into what the scene view draws: body, weapons, muzzle flashes
 * and markings. The body's options start from the weapons, and the mech's paint, health, eye and
 * heat are then laid over them. The weapon shapes are shared by all mechs and set separately, once
 * plates are there.
 */
#include "World/MechDraws.h"

#include "Bodies/Markings.h"
#include "Bodies/Plates.h"
#include "Combat/WeaponDraws.h"
#include "Combat/WeaponSystem.h"
#include "Mech/EyeTracker.h"
#include "Mech/MechHeat.h"

#include "View/SceneView.h"

#include <algorithm>

float EyeGlow(const EyeTracker& eye) {
    // A lock outranks tracking. A locked eye glows at 6 plus its pulse, so a LockPulse of 0.5
    // gives 8.
    return eye.Locked ? 6 + 4 * eye.LockPulse : eye.Tracking ? 4.5f : 3.0f;
}

BodyDrawOptions BodyWith(const WeaponSystem& weapons) {
    // Only the first mount that needs spinning up turns the barrels; without one the angle stays
    // 0.
    const auto spinning =
        std::ranges::find_if(weapons.Mounts, [](const WeaponMount& mount) { return mount.Def.SpinUpSeconds > 0; });
    return {.LeftArmYaw = weapons.ArmAngle(MechSection::LeftArm),
            .RightArmYaw = weapons.ArmAngle(MechSection::RightArm),
            .WardenValue = weapons.MeleeEngagement,
            .Weapons = weapons.Mounts,
            .BulwarkValueB = spinning != weapons.Mounts.end() ? spinning->BarrelAngle : 0.0f};
}

void ShapeWeapons() {
    // Without plates the weapon shapes stay as they are.
    if (!HasPlates()) return;
    const auto shape = [](PlateShape plate) { return PlateMesh(plate, {1, 1, 1}); };
    GetWeaponShapes() = {.Beam = shape(Plates::Beam),
                         .Tracer = shape(Plates::Tracer),
                         .Blade = shape(Plates::Blade),
                         .HotBlade = shape(Plates::HotBlade),
                         .EnergyBlade = shape(Plates::EnergyBlade),
                         .Shield = shape(Plates::Shield),
                         .Sheet = PlateTexture()};
}

void AppendMechDraws(Engine::SceneView& view, const MechInPlay& drawn) {
    BodyDrawOptions body = BodyWith(drawn.Weapons);
    body.Visible = drawn.Visible;
    body.Paint = drawn.Paint;
    body.Health = &drawn.Health;
    body.EyeYaw = drawn.Eye.Yaw;
    // The sensor level scales the glow: a tracking eye at level 0.5 glows at 2.25, and at level 0
    // it is dark.
    body.EyeGlow = drawn.Heat.Startup.SensorLevel() * EyeGlow(drawn.Eye);
    body.BulwarkValueA = drawn.ClawClose;
    BuildGreyboxWithHatch(drawn.Mech, view.Items.Of(&drawn.Mech), body);
    drawn.Weapons.CollectDrawItems(view.Items, &drawn.Mech);
    AppendMuzzleFlashes(view, drawn.Weapons, drawn.Mech);
    // The body gets Visible as an option and the weapons are collected either way, but markings
    // are left out entirely for a mech that isn't visible.
    if (drawn.Visible)
        AppendMarkings(view.Decals, drawn.Mech, &drawn.Health, drawn.Weapons.Mounts, drawn.Number, drawn.Faction);
}
