/*
 * Checks how a hit is judged once it has landed. IsWhole tells a beam's share of one frame from a
 * full hit. TakeHit decides whether a hit through the open hatch kills the pilot or goes to the
 * armour, and DescribeLanded sizes up the result.
 */
#include "CombatFixture.h"

#include "Combat/MechHits.h"
#include "Mech/CockpitCabin.h"

TEST(MechHits, AFrameOfABeamIsntAWholeHit) {
    WeaponDef laser, cannon;
    laser.Kind = WeaponKind::Beam;
    laser.Damage = cannon.Damage = 60;
    const Hit where;
    const auto isWhole = [&](const WeaponDef* weapon, float damage) {
        return IncomingHit{.Where = where, .Damage = damage, .Weapon = weapon}.IsWhole();
    };
    // Only a beam is measured against its weapon's damage. Other weapons, and a hit without a
    // weapon, count as whole.
    EXPECT_FALSE(isWhole(&laser, 0.5f));
    EXPECT_TRUE(isWhole(&laser, 60));
    EXPECT_TRUE(isWhole(&cannon, 30)) << "from afar, but all there is of it";
    EXPECT_TRUE(isWhole(nullptr, 40));
}

TEST(MechHits, ABeamKillsThroughTheHatchInItsFirstFrame) {
    const struct {
        const char* Weapon;
        float Share; ///< Of its damage, in one hit.
        bool Kills;
    } kCases[] = {{"Laser", 1.0f / 60, true}, {"BeamRifle", 1.0f / 15, true}, {"MachineGun", 0.8f, false}};
    for (const auto& [name, share, kills] : kCases) {
        TargetMech target(1, {}, 0);
        target.Controller.SetHatch(1);
        MechHealth health;
        MechHeat heat;
        health.Reset(target.Controller.State().Class);
        heat.Reset(target.Controller.State().Class);
        const HatchOpening hatch = CockpitFrame(target.Controller.State());
        // The shot travels against the hatch's forward direction and ends at its centre, so it
        // comes straight in through the opening.
        const Hit hit{.Point = hatch.Centre,
                      .Section = MechSection::CenterTorso,
                      .Direction = {-hatch.Forward.x, -hatch.Forward.y, -hatch.Forward.z}};
        const WeaponDef weapon = LoadWeaponDef(name).value();
        const DamageResult result = TakeHit(target.Controller, health, heat, nullptr,
                                            {.Where = hit,
                                             .Damage = share * weapon.Damage,
                                             .Type = static_cast<DamageType>(weapon.DamageType),
                                             .Weapon = &weapon});
        EXPECT_EQ(result.PilotKilled, kills) << name;
        // The armour pays only when the pilot lives.
        EXPECT_EQ(result.ArmourTaken > 0, !kills) << name;
        EXPECT_EQ(DescribeLanded({.Where = hit}, result).Size, kills ? LandedHit::Destroyed : LandedHit::Struck);
    }
}
