/*
 * Fires guns through WeaponSystem in fixed frames and measures what comes out: the angle between
 * shots and aim, the drop over distance, the kind of impact on a wall, and the time that many
 * shells cost. Weapon definitions come from files and are altered in copies, so that one effect
 * can be seen at a time. The guns sit on the right arm and the aims are built from that arm's
 * point, so the wanted line of flight is known.
 */
#include "Checks/ProjectileFixtures.h"

#include "Combat/Shell.h"
#include "Combat/WeaponFlight.h"
#include "Mech/BodyGeometry.h"
#include "Mech/GameLog.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;

namespace {

constexpr float kFrame = 1 / 60.0f;

XMFLOAT3 Muzzle(const MechState& mech) {
    return BodyPoint(mech, MechSection::RightArm);
}

// ---- Spread --------------------------------------------------------------------------------------------------------

struct SpreadCase {
    const char* Label;
    // Held by reference: gun and mech have to outlive the case.
    const WeaponDef& Gun;
    const MechState& Mech;
    float Expected; ///< Degrees.
};

void CheckSpreadCase(Checker& checker, const SpreadCase& spread) {
    // A copy that is never stepped here, so the speed or brace of the case stays the same for all
    // shots.
    MechController mech = spread.Mech;
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(WithoutPauses(spread.Gun), MechSection::RightArm, 1)});
    // A fixed seed makes the shots repeatable, so the narrow margins below don't pass in one run
    // and fail in the next.
    weapons.Reseed(15);
    const XMFLOAT3 way{0, 800, 800}, aim = Muzzle(mech.State()) + way;
    float widest = 0, sum = 0;
    int shots = 0;
    for (int frame = -120; frame < 1500; ++frame) {
        weapons.Update(kFrame, mech, nullptr, {.Group1 = frame >= 0}, aim, {});
        for (const ShotRecord& shot : weapons.Shots) {
            // The angle from cross and dot product needs no unit vectors, as both carry the same
            // lengths, and it stays accurate for the tiny angles where an arc cosine loses its
            // digits.
            const float angle =
                std::atan2(Engine::Length(Engine::Cross(shot.Velocity, way)), Engine::Dot(shot.Velocity, way)) *
                kDegreesPerRadian;
            widest = std::max(widest, angle);
            sum += angle;
            ++shots;
        }
    }
    // Shots spread evenly over a disc lie on average 2/3 of its radius from the centre. For 1.5
    // degrees that is 1.0 +/- 0.045, with the widest from 1.455 to 1.5025. Without a shot the mean
    // is 0 and the check fails.
    const float mean = sum / static_cast<float>(std::max(1, shots)), expected = spread.Expected;
    CheckReport(checker,
                fmt::format("spread through the engine's provider: {}: widest {:.4f} of {:.4f} deg, mean {:.4f} (2/3: "
                            "{:.4f})",
                            spread.Label, widest, expected, mean, expected * 2 / 3),
                widest <= 1.001f * expected + 0.001f && widest >= 0.97f * expected &&
                    IsNear(mean, expected * 2 / 3, 0.03f * expected));
}

} // namespace

void CheckSpread(Checker& checker, const MechClass& mechClass) {
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), revolver = LoadWeaponDef("RevolverCannon");
    if (!cannon || !revolver) {
        CheckReport(checker, "spread: the cannon and revolver cannon files load", false);
        return;
    }
    WeaponDef gun = *cannon;
    // With a base of 1 degree the expected spread is the stance's factor itself.
    gun.BaseSpread = 1;
    gun.Gravity = 0;

    const MechController standing = PlaceMech(mechClass);
    MechController running = standing, braced = standing;
    running.SetThrottle(1);
    for (int step = 0; step < 6000 && running.State().Speed < running.State().TopSpeed() - 0.001f; ++step)
        running.Update(kCheckStep, {}, {}, kOpenGround);
    // The toggle is ordered for one step, then 2 s pass for the brace to take hold.
    braced.Update(kCheckStep, {.BraceToggle = true}, {}, kOpenGround);
    DriveFor(braced, 2);

    const SpreadCase cases[] = {
        {"a 1 degree gun standing", gun, standing.State(), 1},
        {"at top speed (x1.5)", gun, running.State(), 1.5f},
        {"braced (x0.75)", gun, braced.State(), 0.75f},
        {"the revolver cannon standing (0.8)", *revolver, standing.State(), revolver->BaseSpread},
        {"the revolver cannon braced (its own x0.15: 0.12)", *revolver, braced.State(),
         revolver->BracedSpread * revolver->BaseSpread},
    };
    for (const SpreadCase& spread : cases) CheckSpreadCase(checker, spread);
}

// ---- Drop and impacts ----------------------------------------------------------------------------------------------

namespace {

void CheckDrop(Checker& checker, const MechClass& mechClass, WeaponDef cannon) {
    cannon.BaseSpread = 0;
    MechController mech = PlaceMech(mechClass, {0, 60, 0});
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(WithoutPauses(cannon), MechSection::RightArm, 1)});
    const XMFLOAT3 muzzle = Muzzle(mech.State());
    float drop = 0, expected = 0;
    for (int frame = 0; frame < 600; ++frame) {
        // One shot, aimed level, so a y below the muzzle is drop and nothing else.
        weapons.Update(kFrame, mech, nullptr, {.Group1 = frame == 0}, muzzle + XMFLOAT3{0, 0, 2000}, {});
        std::vector<WeaponSystem::Flight::DrawnShell> shells;
        weapons.GetFlight()->CollectShells(shells);
        // A shell that is gone before its range leaves expected at 0, which fails the check.
        if (shells.empty()) break;
        const XMFLOAT3 way = shells.front().Position - muzzle;
        if (way.z < cannon.Range) continue;
        // Forward speed is taken as constant, so time follows from distance: 1200 m at 1000 m/s is
        // 1.2 s, and with a gravity of 9.81 the drop is 7.06 m. The shell's actual z is used,
        // since a frame rarely ends right at the range.
        const float time = way.z / cannon.ShellSpeed;
        drop = -way.y;
        expected = 0.5f * cannon.Gravity * time * time;
        break;
    }
    CheckReport(
        checker,
        fmt::format("the cannon's drop at 1,200 m through the engine: {:.3f} m (1/2 g t^2: {:.3f})", drop, expected),
        muzzle.y > 30 && expected > 0 && IsNear(drop, expected, 0.01f));
}

/// What a shell makes of a wall 50 m before the muzzle.
std::optional<ShotImpact> FireAtWall(const MechClass& mechClass, const WeaponDef& gun) {
    MechController mech = PlaceMech(mechClass);
    const XMFLOAT3 muzzle = Muzzle(mech.State());
    Engine::CollisionWorld level;
    BuildBoxColliders(level, std::array{Aabb{{-20, 0, muzzle.z + 50}, {20, 30, muzzle.z + 52}}});
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(WithoutPauses(gun), MechSection::RightArm, 1)});
    // A shell has one second for the 50 m. If none lands, the empty result fails the check.
    for (int frame = 0; frame < 60; ++frame) {
        weapons.Update(kFrame, mech, nullptr, {.Group1 = frame == 0}, muzzle + XMFLOAT3{0, 0, 100},
                       {.Collision = &level, .OwnId = 1});
        if (!weapons.Impacts.empty()) return weapons.Impacts.front();
    }
    return std::nullopt;
}

} // namespace

void CheckDropAndImpacts(Checker& checker, const MechClass& mechClass) {
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), headGuns = LoadWeaponDef("HeadGuns");
    if (!cannon || !headGuns) {
        CheckReport(checker, "the cannon and head guns files load", false);
        return;
    }
    CheckDrop(checker, mechClass, *cannon);
    const std::optional<ShotImpact> small = FireAtWall(mechClass, *headGuns), large = FireAtWall(mechClass, *cannon);
    // A mech placed the same way has the same muzzle, so this is the face of the wall that
    // FireAtWall built.
    const float wall = Muzzle(PlaceMech(mechClass).State()).z + 50;
    CheckReport(checker, "a head guns shell on a wall: a small impact on the level; a cannon shell's isn't small",
                small && small->Small && !small->HitTarget && !small->Beam && large && !large->Small &&
                    IsNear(large->Point.z, wall, 0.01f));
}

// ---- Cost ----------------------------------------------------------------------------------------------------------

void CheckShellCost(Checker& checker, const ShootingMap& map, const MechClass& mechClass, bool onHitboxes) {
    constexpr int kFrames = 120;
    std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon");
    if (!cannon) return;
    cannon->Range = 2000;
    const WeaponDef gun = WithoutPauses(*cannon);
    Marksman shooter(mechClass, {0, 0, -300}, 0, 1);
    const ShotWorld world = shooter.See(map, onHitboxes);
    const XMFLOAT3 aim = Muzzle(shooter.Mech.State()) + XMFLOAT3{0, 1000, 1700};

    for (const std::size_t guns : {1, 4}) {
        WeaponSystem weapons;
        weapons.SetMounts(std::vector(guns, MakeMount(gun, MechSection::RightArm, 1)));
        const auto step = [&] { weapons.Update(kFrame, shooter.Mech, nullptr, {.Group1 = true}, aim, world); };
        // Fills the air before anything is timed. The trigger stays held through the timed frames
        // too, so new shells replace those that end.
        for (int frame = 0; frame < 330; ++frame) step();
        WeaponSystem::Flight& flight = *weapons.GetFlight();
        const std::size_t shells = flight.Projectiles.size();
        Stopwatch whole, alone;
        float engine = 0;
        for (int frame = 0; frame < kFrames; ++frame) {
            whole.Time(step);
            engine += flight.LastMilliseconds / kFrames;
        }

        std::vector<WeaponSystem::Flight::DrawnShell> drawn;
        flight.CollectShells(drawn);
        // The same shells stepped on their own, outside the weapon system. This time is for
        // comparison in the report; it doesn't decide the check.
        std::vector<WeaponSystem::Shell> lone;
        for (const auto& shell : drawn) lone.push_back({.Position = shell.Position, .Velocity = shell.Velocity});
        for (int pass = 0; pass < kFrames; ++pass)
            alone.Time([&] {
                for (WeaponSystem::Shell& shell : lone) shell.Step(gun, kFrame, world);
            });

        const float frameTime = whole.Milliseconds(), before = alone.Milliseconds();
        LogGame("Projectiles: {}{}: {} shells in flight: {:.3f} ms a frame for the whole weapon update ({:.3f} ms "
                "in the engine's ProjectileSystem), {:.3f} ms stepping them as before #31",
                map.Name, HitboxText(onHitboxes), shells, frameTime, engine, before);
        // The limit grows with the shells: 280 may take 0.93 ms, 1120 may take 3.73 ms. The
        // minimum count keeps a gun that hardly fires from passing as cheap.
        CheckReport(checker,
                    fmt::format("{}{}: {} shells in flight cost {:.3f} ms a frame (before #31: {:.3f}; under 1 ms per "
                                "300 shells)",
                                map.Name, HitboxText(onHitboxes), shells, frameTime, before),
                    shells >= 280 * guns && frameTime < static_cast<float>(shells) / 300);
    }
}
