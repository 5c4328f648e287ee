/*
 * Fires guns and beam weapons from random places over a map and compares where each shot ends with
 * a reference worked out apart from the weapon set. For a shell, FlyWithWeapons lets the weapon
 * set fire and fly it, and FlyAlone then steps a copy with the same start position and velocity.
 * For a beam, BurnBeam casts one ray before firing and holds each burning frame against it. The
 * tallies collect the comparisons of several guns, and CheckShells and CheckBeams turn them into
 * reports. The seeds are fixed or follow from earlier counts, so a run can be repeated exactly.
 */
#include "Checks/CombatChecks.h"
#include "Checks/ProjectileFixtures.h"

#include "Combat/Shell.h"
#include "Combat/WeaponFlight.h"
#include "Mech/BodyGeometry.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <numbers>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

namespace {

constexpr float kFrame = 1 / 60.0f; ///< At which shells and beams step.

// ---- Where to shoot ------------------------------------------------------------------------------------------------

struct Shot {
    XMFLOAT3 Origin, Aim;
    // Measured from +Z towards +X: an aim 10 m away along +X gives atan2(10, 0), which is 90
    // degrees.
    float Heading() const { return std::atan2(Aim.x - Origin.x, Aim.z - Origin.z) * kDegreesPerRadian; }
};

/// Whether a mech has room at a place.
bool IsFree(const ShootingMap& map, float x, float z) {
    // Height is ignored, so a place under a raised box counts as taken. A box from 0 to 4 in x,
    // widened by 8, blocks x between -8 and 12 wherever z is blocked too.
    const bool inLevel = std::ranges::any_of(map.Level, [&](const Aabb& box) {
        return x > box.Min.x - 8 && x < box.Max.x + 8 && z > box.Min.z - 8 && z < box.Max.z + 8;
    });
    return !inLevel && std::ranges::none_of(map.OnBoxes, [&](const HitTarget& dummy) {
        // Measured from the centre of the section box, whatever its size, and only taken when both
        // axes are within 10.
        return std::ranges::any_of(dummy.SectionBoxes(), [&](const SectionBox& box) {
            return std::abs(x - box.Centre.x) < 10 && std::abs(z - box.Centre.z) < 10;
        });
    });
}

// Modes 0 to 3 go from the level to a far point. A mode whose targets the map lacks falls through
// to the next, so a map without boxes or dummies still gives an aim.
XMFLOAT3 RandomAim(const ShootingMap& map, const XMFLOAT3& origin, CheckRandom& random, int mode) {
    XMFLOAT3 aim;
    if (mode == 0 && !map.Level.empty()) {
        const Aabb& box = map.Level[random.Index(map.Level.size())];
        for (int axis = 0; axis < 3; ++axis)
            Engine::At(aim, axis) = random.Between(Engine::At(box.Min, axis), Engine::At(box.Max, axis));
        return aim;
    }
    // Also takes mode 0 when the level is empty, hence "at most 1" and not "equal to 1".
    if (mode <= 1 && !map.OnBoxes.empty()) {
        const HitTarget& dummy = map.OnBoxes[random.Index(map.OnBoxes.size())];
        // Draws among the first BoxCount entries only. The offset of up to 1 m on each axis also
        // gives near misses and grazing hits.
        const XMFLOAT3& centre = dummy.Boxes[random.Index(dummy.BoxCount)].Centre;
        for (int axis = 0; axis < 3; ++axis) Engine::At(aim, axis) = Engine::At(centre, axis) + random.Between(-1, 1);
        return aim;
    }
    const float angle = random.Between(0, 2 * std::numbers::pi_v<float>);
    const bool onGround = mode <= 2;
    // The far aim lies 1500 m out; with the height below it ranges from -150 + 9 = -141 to 450 + 9
    // = 459.
    const float distance = onGround ? random.Between(20, 600) : 1500;
    aim = {origin.x + std::sin(angle) * distance, 0, origin.z + std::cos(angle) * distance};
    if (!onGround) aim.y = random.Between(-0.1f, 0.3f) * distance + 9;
    return aim;
}

/// At the level, at a dummy, at the ground and far away in turn.
Shot RandomShot(const ShootingMap& map, CheckRandom& random, int index) {
    Shot shot;
    // After 100 failed attempts the last place is kept, free or not, so a crowded map can't hang
    // the check.
    for (int attempt = 0; attempt < 100; ++attempt) {
        shot.Origin.x = random.Between(map.MinX, map.MaxX);
        shot.Origin.z = random.Between(map.MinZ, map.MaxZ);
        if (IsFree(map, shot.Origin.x, shot.Origin.z)) break;
    }
    shot.Aim = RandomAim(map, shot.Origin, random, index % 4);
    return shot;
}

// ---- Shells --------------------------------------------------------------------------------------------------------

/// Where a shell ended and what it did there.
struct Landing {
    // Two misses are the same without comparing places. Section, facing and damage count only on a
    // dummy; a world hit is judged by its distance alone.
    bool IsSame(const Landing& other, float slack) const {
        if (Landed != other.Landed || Target != other.Target) return false;
        if (!Landed) return true;
        const bool sameHit =
            Target < 0 || (Section == other.Section && Facing == other.Facing && IsNear(Damage, other.Damage, 0.0001f));
        return sameHit && DistanceTo(other) <= slack;
    }
    // Point has no initial value, so it may be read only when both landed. A miss gives 0 and
    // IsSame tells it apart by Landed.
    float DistanceTo(const Landing& other) const {
        return Landed && other.Landed ? Engine::Length(Point - other.Point) : 0;
    }
    std::string Text() const {
        if (!Landed) return "miss";
        return Target < 0 ? "world" : fmt::format("dummy {} {}", Target, SectionName(Section));
    }

    bool Landed = false;
    // A Target of -1 means the world as well as a miss; Landed separates the two.
    int Target = -1, Section = MechSection::None, Facing = MechFacing::Front;
    XMFLOAT3 Point;
    float Damage = 0;
};

/// A shell of the weapon set, flown by the engine. Nothing when it didn't fire.
std::optional<Landing> FlyWithWeapons(WeaponSystem& weapons, Marksman& shooter, const XMFLOAT3& aim, ShotWorld world,
                                      float frameTime, WeaponSystem::Shell& shell) {
    Landing landing;
    // The world came in by value, so this callback stays with this one flight.
    world.OnHit = [&](const Hit& hit, float damage, DamageType, const WeaponDef&) {
        landing.Target = hit.TargetId;
        landing.Section = hit.Section;
        landing.Facing = hit.Facing;
        // Summed, so a dummy hit reported twice no longer matches the single damage of the lone
        // flight.
        landing.Damage += damage;
    };
    // A bound for a shell that never ends: 20000 frames are about 333 s at 60 fps.
    for (int frame = 0; frame < 20000; ++frame) {
        // The trigger is down in the first frame only, so the later frames just fly the shell that
        // left.
        weapons.Update(frameTime, shooter.Mech, nullptr, {.Group1 = frame == 0}, aim, world);
        if (frame == 0) {
            if (weapons.Shots.empty()) return std::nullopt;
            // Taken from the shot that really left, so whatever the weapon set did to its
            // direction goes into the lone flight as well.
            shell = {.Position = weapons.Shots.front().Position, .Velocity = weapons.Shots.front().Velocity};
        }
        // Only the first impact gives the place; later ones don't move it.
        if (!landing.Landed && !weapons.Impacts.empty()) {
            landing.Landed = true;
            landing.Point = weapons.Impacts.front().Point;
        }
        // Tested after the impacts are read, so the landing in the shell's last frame still
        // counts.
        if (weapons.GetFlight()->Projectiles.empty()) break;
    }
    return landing;
}

/// The same shell, stepped by itself.
Landing FlyAlone(WeaponSystem::Shell shell, const WeaponDef& weapon, float frameTime, const ShotWorld& world) {
    Landing landing;
    // The shell's own Alive ends the loop, not the hit, so a later hit would replace the landing.
    for (int step = 0; step < 200000 && shell.Alive; ++step) {
        const std::optional<Hit> hit = shell.Step(weapon, frameTime, world);
        if (!hit) continue;
        // World hits get no damage here, which is fine for IsSame because it compares damage on
        // dummies only.
        landing = {true, hit->TargetId, hit->Section, hit->Facing, hit->Point, hit->TargetId >= 0 ? weapon.Damage : 0};
    }
    return landing;
}

// One pass of CheckShells. The defaults are the strict one, at 60 fps and within 1 mm; 800 shells
// give 200 for each of the four kinds of aim.
struct ShellTest {
    float FrameTime = kFrame;
    int Shells = 800; ///< Of each gun.
    float Tolerance = 0.001f;
    bool OnHitboxes = false;

    // The exact comparison works because the default is kFrame itself. Other rates get the looser
    // pass rule in CheckShells.
    bool AtSixty() const { return FrameTime == kFrame; }
};

// Adds up over all guns of a pass. Blocked shots stay out of Total, as there was no landing to
// compare.
struct ShellTally {
    int Total() const { return Same + Different; }

    int Same = 0, Different = 0, Blocked = 0;
    int OnDummies = 0, OnLevel = 0, Misses = 0;
    int FrameRateMatters = 0; ///< The lone flight differs from itself at 60 frames a second.
    float Farthest = 0;
    std::string First;
};

// Adds one gun's shells to the tally. Each shell gets a fresh mech turned to its aim, while the
// weapon set is kept from shot to shot.
void FlyShells(ShellTally& tally, const ShootingMap& map, const MechClass& mechClass, const WeaponDef& gun,
               const ShellTest& test) {
    WeaponSystem weapons;
    // Group 1 has to match the trigger that FlyWithWeapons pulls.
    weapons.SetMounts({MakeMount(gun, MechSection::RightArm, 1)});
    weapons.Reseed(31);
    // The seed moves on with the shells compared so far, so each gun gets other places: after 780
    // compared shells the next gun starts from 3880.
    CheckRandom random(3100 + static_cast<std::uint32_t>(tally.Total()));
    for (int i = 0; i < test.Shells; ++i) {
        const Shot shot = RandomShot(map, random, i);
        Marksman shooter(mechClass, shot.Origin, shot.Heading(), 1);
        WeaponSystem::Shell shell;
        const std::optional<Landing> landing =
            FlyWithWeapons(weapons, shooter, shot.Aim, shooter.See(map, test.OnHitboxes), test.FrameTime, shell);
        if (!landing) {
            ++tally.Blocked;
            continue;
        }
        // The lone flight meets the section boxes even when the weapon set flew against the
        // hitboxes, so that pass also shows that both kinds of target give the same landings.
        const ShotWorld boxes = shooter.See(map, false);
        const Landing alone = FlyAlone(shell, gun, test.FrameTime, boxes);
        // Away from 60 fps the step length alone can move a landing. This counts how often the
        // lone flight disagrees with itself, to put the differences in proportion.
        if (!test.AtSixty())
            tally.FrameRateMatters += !alone.IsSame(FlyAlone(shell, gun, kFrame, boxes), test.Tolerance);

        const float apart = landing->DistanceTo(alone);
        if (landing->IsSame(alone, test.Tolerance)) {
            ++tally.Same;
            // Grows only with matching shells, so it stays within the tolerance; the first
            // mismatch carries its distance in its own text.
            tally.Farthest = std::max(tally.Farthest, apart);
            ++(!landing->Landed ? tally.Misses : landing->Target >= 0 ? tally.OnDummies : tally.OnLevel);
        } else if (tally.Different++ == 0) {
            tally.First = fmt::format(" (first: {} from {:.1f} {:.1f} at {:.1f} {:.1f} {:.1f}: {} against {}, {:.4f} m "
                                      "apart)",
                                      gun.Name, shot.Origin.x, shot.Origin.z, shot.Aim.x, shot.Aim.y, shot.Aim.z,
                                      landing->Text(), alone.Text(), apart);
        }
    }
}

// Reports only a failure, and the empty result lets the callers go on with the next gun.
std::optional<WeaponDef> LoadGun(Checker& checker, const ShootingMap& map, const char* name) {
    std::optional<WeaponDef> gun = LoadWeaponDef(name);
    if (!gun) CheckReport(checker, fmt::format("{}: {} loads", map.Name, name), false);
    return gun;
}

void CheckShells(Checker& checker, const ShootingMap& map, const MechClass& mechClass, const ShellTest& test) {
    ShellTally tally;
    for (const char* name : {"Cannon", "RevolverCannon", "HeadGuns", "MachineGun", "RotaryCannon"})
        if (const std::optional<WeaponDef> gun = LoadGun(checker, map, name))
            FlyShells(tally, map, mechClass, WithoutPauses(*gun), test);

    // Rounded because 1 / (1 / 120.0f) needn't come out as a whole number.
    const long rate = std::lround(1 / test.FrameTime);
    const std::string alone = test.AtSixty()
                                  ? ""
                                  : fmt::format(" (Tarvek's own flight at {} fps against itself at 60: {} different)",
                                                rate, tally.FrameRateMatters);
    const int total = tally.Total();
    // At 60 fps one different shell fails the check; at other rates 1 in 100 may differ, so 990 of
    // 1000 must match. The shares of dummy hits, level hits and blocked shots keep it from passing
    // on shots that barely test anything.
    CheckReport(
        checker,
        fmt::format("{}{} at {} fps: {} shells of the 5 shell guns land as Tarvek's own flight put them: {} the "
                    "same within {:.3f} m ({} on dummies, {} on the level or ground, {} misses; {:.4f} m apart "
                    "at most), {} different{}{}, {} blocked",
                    map.Name, HitboxText(test.OnHitboxes), rate, total, tally.Same, test.Tolerance, tally.OnDummies,
                    tally.OnLevel, tally.Misses, tally.Farthest, tally.Different, alone, tally.First, tally.Blocked),
        total > 0 && (test.AtSixty() ? tally.Different == 0 : tally.Same * 100 >= total * 99) &&
            tally.OnDummies > total / 10 && tally.OnLevel > total / 4 && tally.Blocked * 4 < total);
}

// ---- Beams ---------------------------------------------------------------------------------------------------------

struct BeamTally {
    // Different and OnDummies count frames, not shots, so a long beam weighs more than a short
    // one.
    int Shots = 0, Frames = 0, Different = 0, OnDummies = 0;
    float Farthest = 0;
    // What the weapon set reported through OnHit, and what the definition gives for the frames
    // spent on a dummy.
    float Damage = 0, Expected = 0;
};

// Neither the mech nor the aim moves during a burn, so one ray cast beforehand is the yardstick
// for all its frames.
void BurnBeam(BeamTally& tally, const ShootingMap& map, WeaponSystem& weapons, Marksman& shooter, const XMFLOAT3& aim,
              bool onHitboxes) {
    // Held by reference, since the loop reads the beam's ends from it after every update.
    const WeaponMount& mount = weapons.Mounts.front();
    const WeaponDef& beam = mount.Def;
    // Must be the section that CheckBeams mounts the beam on, or each start point would differ.
    const XMFLOAT3 muzzle = BodyPoint(shooter.Mech.State(), MechSection::LeftArm);
    const XMFLOAT3 direction = Engine::NormalizeOr(aim - muzzle, {0, 0, 1});
    const std::optional<Hit> hit =
        CastRay(muzzle, direction, beam.Range, &map.World.Collision, map.OnBoxes, shooter.Target.Id);
    const XMFLOAT3 end = hit ? hit->Point : muzzle + direction * beam.Range;
    const bool onDummy = hit && hit->TargetId >= 0;

    ShotWorld world = shooter.See(map, onHitboxes);
    world.OnHit = [&](const Hit&, float damage, DamageType, const WeaponDef&) { tally.Damage += damage; };
    for (int frame = 1; frame <= 200; ++frame) {
        weapons.Update(kFrame, shooter.Mech, nullptr, {.Group2 = frame == 1}, aim, world);
        // A shot that didn't fire leaves the tally as it was; unlike with shells, it isn't counted
        // as blocked.
        if (frame == 1 && weapons.ShotsThisFrame == 0) return;
        if (frame == 1) ++tally.Shots;
        // The small allowance absorbs rounding: a beam of 0.5 s is compared in frames 1 to 30,
        // although 30 * kFrame may come out a little above 0.5.
        if (static_cast<float>(frame) * kFrame <= beam.BeamSeconds + 1e-4f) {
            const float apart = Engine::Length(mount.BeamEnd - end);
            ++tally.Frames;
            tally.OnDummies += onDummy;
            tally.Farthest = std::max(tally.Farthest, apart);
            tally.Different +=
                apart > 0.001f || mount.BeamHit != onDummy || Engine::Length(mount.BeamStart - muzzle) > 1e-4f;
            // The damage is spread evenly over the burn: 60 points in 0.5 s make 2 per frame, and
            // 60 again after 30 frames.
            if (onDummy) tally.Expected += beam.Damage * kFrame / beam.BeamSeconds;
        }
        if (!(mount.BeamLeft > 0)) break;
    }
}

void CheckBeams(Checker& checker, const ShootingMap& map, const MechClass& mechClass, bool onHitboxes) {
    BeamTally tally;
    for (const char* name : {"Laser", "BeamRifle"}) {
        const std::optional<WeaponDef> beam = LoadGun(checker, map, name);
        if (!beam) continue;
        WeaponSystem weapons;
        weapons.SetMounts({MakeMount(WithoutPauses(*beam), MechSection::LeftArm, 2)});
        // Moves on with the shots fired so far, so the second weapon gets other places than the
        // first.
        CheckRandom random(3200 + static_cast<std::uint32_t>(tally.Shots));
        for (int i = 0; i < 200; ++i) {
            const Shot shot = RandomShot(map, random, i);
            Marksman shooter(mechClass, shot.Origin, shot.Heading(), 1);
            BurnBeam(tally, map, weapons, shooter, shot.Aim, onHitboxes);
        }
    }
    CheckReport(
        checker,
        fmt::format("{}{}: {} laser and beam rifle shots burn where Tarvek's beam did: {} frames, {} different, "
                    "{:.5f} m apart at most, {} on a dummy",
                    map.Name, HitboxText(onHitboxes), tally.Shots, tally.Frames, tally.Different, tally.Farthest,
                    tally.OnDummies),
        tally.Shots > 0 && tally.Different == 0 && tally.OnDummies > tally.Frames / 20);
    // The tolerance grows with the sum, as rounding adds up over many frames; the fixed part keeps
    // it above 0 when nothing was hit. For 1000 points it is 0.101.
    CheckReport(checker,
                fmt::format("{}{}: the beams' damage: {:.2f} (before: {:.2f})", map.Name, HitboxText(onHitboxes),
                            tally.Damage, tally.Expected),
                IsNear(tally.Damage, tally.Expected, tally.Expected * 1e-4f + 0.001f));
}

} // namespace

// Returns the number of failed checks. A map that can't be read fails one check and is skipped,
// while the others still run.
int RunProjectileChecks(const CheckRun& run) {
    Checker checker{"Projectiles"};
    const MechClass medium = run.Medium();
    for (const std::string_view name : {"TestGround", "ProvingGround"}) {
        const std::unique_ptr<ShootingMap> map = ShootingMap::Load(name, medium);
        CheckReport(checker, fmt::format("{}: the map loads", name), map != nullptr);
        if (!map) continue;
        CheckShells(checker, *map, medium, {});
        // Other step lengths bend the path a little differently, so the tolerance widens to 5 cm
        // here and to 25 cm for the long steps at 30 fps.
        CheckShells(checker, *map, medium, {.FrameTime = 1 / 120.0f, .Shells = 200, .Tolerance = 0.05f});
        CheckShells(checker, *map, medium, {.FrameTime = 1 / 30.0f, .Shells = 200, .Tolerance = 0.25f});
        CheckBeams(checker, *map, medium, false);
        CheckShells(checker, *map, medium, {.OnHitboxes = true});
        CheckShells(checker, *map, medium,
                    {.FrameTime = 1 / 120.0f, .Shells = 200, .Tolerance = 0.05f, .OnHitboxes = true});
        CheckBeams(checker, *map, medium, true);
        if (name != "ProvingGround") continue;
        CheckShellCost(checker, *map, medium, false);
        CheckShellCost(checker, *map, medium, true);
    }
    // These two need no map, so they run even when neither could be loaded.
    CheckSpread(checker, medium);
    CheckDropAndImpacts(checker, medium);
    return checker.Failures;
}
