/*
 * Checks that an enemy mech runs on the same numbers as the player's, and that its pilot uses the
 * ground well: behind cover, front to the target, damaged side turned away, round a wall, and
 * crouched or braced where there's no cover. A check sets up duels with obstacles or damage, lets
 * them run, and judges the final pose together with totals gathered on the way. Where a rule can
 * be switched off in the tuning, a second run without it serves as the comparison.
 */
#include "Checks/AiChecks.h"
#include "Checks/PilotArena.h"

#include "AI/PilotMath.h"
#include "Mech/Loadout.h"
#include "Mech/WorldCast.h"

using DirectX::XMFLOAT3;

// Whether a pilot plays by the player's rules, and where he stands.

namespace {

// Centred on z 100, 10 m wide, 9 m deep and 7.5 m high. With the player at the origin its far side
// starts at z 104.5, the line a mech in cover must be past.
constexpr Aabb kHouse{{-5, 0, 95.5f}, {5, 7.5f, 104.5f}};

} // namespace

// Compares a hit's damage with 120 times the weapons multiplier of four splits, worked out here
// through PowerFactors. A multiplier of 1.25 expects 150, so 149.995 passes and 149.98 doesn't.
// The splits come from a default tuning, so a difficulty with splits of its own would need them
// added.
bool IsSplitDamage(float damage, const MechClass& mechClass) {
    const EnemyPilotTuning tuning;
    for (const PowerSplit& split : {PowerSplit{2, 2, 2}, tuning.MovePower, tuning.FightPower, tuning.CoolPower})
        if (std::abs(damage - 120 * PowerFactors(split, mechClass).Damage) < 0.01f) return true;
    return false;
}

void CheckSameRules(Checker& checker, const MechClass& mechClass) {
    PilotDuel a(mechClass, {}, {}, 0, {0, 0, 150}, TunedTo(2));
    const MechClass& own = a.Enemy.Controller.State().Class;
    CheckReport(
        checker,
        "same rules: the enemy is a medium mech with the class file's numbers (speed, turn, twist, armor, heat)",
        own.TopSpeedKmh == mechClass.TopSpeedKmh && own.LegTurnRate == mechClass.LegTurnRate &&
            own.TorsoTwistRate == mechClass.TorsoTwistRate && own.CenterTorsoArmor == mechClass.CenterTorsoArmor &&
            own.HeatDissipationRest == mechClass.HeatDissipationRest);

    const std::vector<WeaponMount>& mounts = a.Enemy.Weapons.Mounts;
    const auto isSame = [](const WeaponMount& x, const WeaponMount& y) {
        return x.Def.Damage == y.Def.Damage && x.Def.HeatPerShot == y.Def.HeatPerShot &&
               x.Def.CooldownSeconds == y.Def.CooldownSeconds && x.Slot == y.Slot;
    };
    // std::ranges::equal also wants the same count and order. The test for empty is needed because
    // two empty lists would count as equal.
    CheckReport(
        checker,
        fmt::format("same rules: the player's loadout ({} weapons: damage, heat, cooldown, arm)", mounts.size()),
        !mounts.empty() && std::ranges::equal(mounts, DefaultLoadout(), isSame));

    a.Run(14);
    CheckReport(checker,
                fmt::format("same rules: its {} shots in 14 s heated it (heat {:.0f})", a.Shots, a.Enemy.Heat.Heat),
                a.Shots > 0 && a.Enemy.Heat.Heat > 0);
    const auto isSplit = [&](float damage) { return IsSplitDamage(damage, mechClass); };
    CheckReport(checker,
                fmt::format("same rules: its cannon hits did the cannon's 120 times its power split's weapons "
                            "multiplier ({} hits: {})",
                            a.CannonHits.size(), a.CannonHits.empty() ? 0 : a.CannonHits.back()),
                !a.CannonHits.empty() && std::ranges::all_of(a.CannonHits, isSplit));
}

void CheckCover(Checker& checker, const MechClass& mechClass) {
    // The line from the player at the origin to this point passes z 100 at x 24, well clear of the
    // house's end at x 5, so the enemy starts in plain view.
    const XMFLOAT3 start{30, 0, 125};
    {
        PilotDuel a(mechClass, {kHouse}, {}, 0, start, TunedTo(0));
        a.Run(12);
        const float moved = GroundDistance(start, a.Enemy.Controller.State().Position);
        CheckReport(checker,
                    fmt::format("cover: easy and undamaged, it fights in the open ({}, {} shots, {:.0f} m from where "
                                "it stood)",
                                a.StateName(), a.Shots, moved),
                    !a.SoughtCover && a.Shots > 0 && moved < 3);
    }
    for (const int difficulty : {0, 1}) {
        PilotDuel a(mechClass, {kHouse}, {}, 0, start, TunedTo(difficulty));
        // Easy fights in the open while undamaged, as the run above checks, so here it's stripped
        // of armor before the fight to make it look for cover. Normal has to seek it unhurt.
        if (difficulty == 0)
            StripFront(a.Enemy.Health, {MechSection::LeftTorso, MechSection::LeftArm, MechSection::Legs});
        a.Run(30);
        const XMFLOAT3 at = a.Enemy.Controller.State().Position;
        // Asks the pilot's search again about the place where the mech ended up, standing, so the
        // verdict rests on what that place hides and not just on the pilot's stored state.
        const CoverSpot spot = a.Enemy.Pilot.FindCover(a.EnemySelf(), a.MakePilotWorld(), at, false);
        const float moved = GroundDistance(start, at);
        const std::string_view name = DifficultyName(difficulty);
        CheckReport(checker,
                    fmt::format("cover: {}{}, exposed, it goes behind the house to ({:.1f}, {:.1f}), {:.0f} m away, a "
                                "spot that hides its legs ({}) with a shot ({}), {}, {} shots",
                                name, difficulty == 0 ? " and damaged (26% of its armor gone)" : ", undamaged", at.x,
                                at.z, moved, spot.LegsHidden ? "hidden" : "seen", spot.ArmShot ? "clear" : "blocked",
                                a.StateName(), a.Shots),
                    a.SoughtCover && spot.LegsHidden && spot.ArmShot && a.Enemy.Pilot.State == PilotState::Engage &&
                        a.Enemy.Pilot.Cover.Covered && at.z > kHouse.Max.z && moved <= 50);
        CheckReport(checker, fmt::format("cover: {} keeps firing from it ({} shots)", name, a.Shots), a.Shots > 0);
        if (difficulty == 0) continue;
        CheckReport(checker,
                    fmt::format("cover: normal fires no shot before it's in cover (in cover at {:.1f} s, {} shots "
                                "before it, the first shot at {:.1f} s; the spot hides its torso: {})",
                                a.InCoverTime, a.ShotsBeforeCover, a.FirstShotTime,
                                spot.BodyHidden ? "yes" : "no, its legs"),
                    a.InCoverTime > 0 && a.ShotsBeforeCover == 0 && a.InCoverTime <= a.FirstShotTime);
    }
}

void CheckKeepFront(Checker& checker, const MechClass& mechClass) {
    for (const bool keep : {true, false}) {
        EnemyPilotTuning tuning = TunedTo(1);
        tuning.KeepFront = keep;
        // The house stands farther from the player than the enemy does, from z 160.5 to 169.5
        // against 130, so reaching its far side means moving away from him. That forces the choice
        // between backing up and turning round.
        PilotDuel a(mechClass, {{{-5, 0, 160.5f}, {5, 7.5f, 169.5f}}}, {}, 0, {0, 0, 130}, tuning);
        a.Run(45);
        const XMFLOAT3 at = a.Enemy.Controller.State().Position, goal = a.Enemy.Pilot.Legs.Goal;
        const float share = a.InConePercent();
        // The same setup is judged both ways: the target in the cone at least 90% of the way with
        // the rule on, under 50% with it off. The second run shows that the rule, and not the
        // ground, keeps the front turned.
        if (keep)
            CheckReport(checker,
                        fmt::format("front: cover 45 m behind it: it walks there in reverse ({}), the target within "
                                    "{:.0f} degrees of its torso {:.0f}% of the way ({:.1f} s moving), and fights from "
                                    "it ({}, in cover {}; at {:.0f},{:.0f}, goal {:.0f},{:.0f}, blocked {:.1f} s, {} "
                                    "shots)",
                                    YesNo(a.Reversed), tuning.FrontConeDegrees, share, a.MovingFrames * kArenaStep,
                                    a.StateName(), YesNo(a.CoverEngaged), at.x, at.z, goal.x, goal.z, a.BlockedSeconds,
                                    a.Shots),
                        a.Reversed && share >= 90 && a.CoverEngaged);
        else
            CheckReport(checker,
                        fmt::format("front: the rule off, it walks forward and shows its back ({:.0f}% in the cone, "
                                    "reversed: {})",
                                    share, YesNo(a.Reversed)),
                        !a.Reversed && share < 50);
    }
}

void CheckFacing(Checker& checker, const MechClass& mechClass) {
    struct Result {
        float Offset = 0;
        int Facing = 0, Left = 0, Right = 0;
    };
    const auto run = [&](std::initializer_list<int> damaged) {
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 200}, TunedTo(1));
        StripFront(a.Enemy.Health, damaged);
        // Held at 70, no shot fits under the 75 line, as even the cannon would bring it to 84.7.
        // The mech therefore stays in its pose between shots while it's measured.
        a.RunAtHeat(4, 70);
        const MechState& mech = a.Enemy.Controller.State();
        // Positive is right, negative left: a torso at 140 with the player at bearing 180 gives
        // -40. Wrap180 makes a torso at -175 read as 5 off and not 355.
        Result result{Wrap180(mech.TorsoHeading - BearingTo(mech.Position, a.Player.State().Position)),
                      FacingFromBearing(mech.Position.x, mech.Position.z, mech.TorsoHeading)};
        const HitTarget target = a.Enemy.MakeHitTarget();
        const XMFLOAT3 eye{0, 0.92f * mechClass.Height, 0};
        for (int x = 0; x <= 40; ++x)
            for (int y = 0; y <= 20; ++y) {
                // Aims at a grid 10 m wide from 6.5 to 10.5 m up, in the plane of the enemy's z:
                // 41 by 21 points, 861 rays. Taking off the eye's height turns a point into a
                // direction, as the eye stands at x and z 0. The nullptr leaves the world out, so
                // just the mech itself can be hit.
                const XMFLOAT3 line{-5 + 0.25f * x, 6.5f + 0.2f * y - eye.y, mech.Position.z};
                const auto hit = CastRay(eye, Engine::Normalize(line), 400, nullptr, {&target, 1});
                if (!hit) continue;
                result.Left += hit->Section == MechSection::LeftTorso || hit->Section == MechSection::LeftArm;
                result.Right += hit->Section == MechSection::RightTorso || hit->Section == MechSection::RightArm;
            }
        return result;
    };
    const Result even = run({});
    const Result left = run({MechSection::LeftTorso, MechSection::LeftArm});
    const Result right = run({MechSection::RightTorso, MechSection::RightArm});
    CheckReport(checker,
                fmt::format("facing: even, it squares up to the player (torso {:+.1f} degrees off)", even.Offset),
                std::abs(even.Offset) < 2);
    CheckReport(checker,
                fmt::format("facing: left side damaged, between shots it turns left {:+.1f} degrees (spec -40), still "
                            "front on ({})",
                            left.Offset, FacingName(left.Facing)),
                std::abs(left.Offset + 40) < 3 && left.Facing == MechFacing::Front);
    CheckReport(checker,
                fmt::format("facing: right side damaged, it turns right {:+.1f} degrees (spec +40), still front on "
                            "({})",
                            right.Offset, FacingName(right.Facing)),
                std::abs(right.Offset - 40) < 3 && right.Facing == MechFacing::Front);
    CheckReport(checker,
                fmt::format("facing: turned, shots at it hit the damaged left side {} times and the right {} (squared "
                            "up {} and {})",
                            left.Left, left.Right, even.Left, even.Right),
                left.Left < left.Right && left.Left < even.Left);
    CheckReport(checker,
                fmt::format("facing: and the damaged right side {} times, the left {}", right.Right, right.Left),
                right.Right < right.Left);
}

void CheckPaths(Checker& checker, const MechClass& mechClass) {
    // Lies across the straight line from the enemy at the origin to the player at z 160, 80 m wide
    // and 4 m thick, so the way round leads past x 40 on one side or the other.
    const Aabb wall{{-40, 0, 58}, {40, 12, 62}};
    PilotDuel a(mechClass, {wall}, {0, 0, 160}, 180, {}, TunedTo(1));
    Engine::Navigation& navigation = a.Navmesh.GetNavigation();
    std::vector<XMFLOAT3> path;
    bool partial = true;
    const auto from = a.Navmesh.NearestPoint({0, 0, 0}), to = a.Navmesh.NearestPoint({0, 0, 160});
    const bool found = from && to && navigation.FindPath(*from, *to, path, &partial) && !partial;
    float length = 0, reach = 0;
    XMFLOAT3 last;
    for (const XMFLOAT3& corner : path) {
        length += GroundDistance(last, corner);
        reach = std::max(reach, std::abs(corner.x));
        last = corner;
    }
    // The way must swing out past the wall's end by about the mech's radius, with 0.6 m of slack:
    // a radius of 5 asks for an x of at least 44.4.
    const float radius = navigation.Settings.AgentRadius;
    CheckReport(
        checker,
        fmt::format("paths: the navmesh ({} polygons, {:.1f} ms) has a way round the wall: {} corners, {:.0f} m "
                    "(straight: 160), out to x {:.1f} (the wall ends at 40, the mech needs {:.1f})",
                    a.Navmesh.Summary().Polygons, a.Navmesh.Summary().Milliseconds, path.size(), length, reach, radius),
        found && length > 170 && reach >= 40 + radius - 0.6f);

    float nearest = 1e9f, time = 0;
    const MechState& mech = a.Enemy.Controller.State();
    for (; time < 90 && !a.EverSaw; time += kArenaStep) {
        a.Step();
        const XMFLOAT3& p = mech.Position;
        // Distance on the ground from the mech to the wall's box: clamp the position to the box,
        // then measure to that point. At (43, 55) the nearest point is (40, 58), so 3 and 3 give
        // 4.2 m.
        nearest = std::min(
            nearest, std::hypot(p.x - Limit(p.x, wall.Min.x, wall.Max.x), p.z - Limit(p.z, wall.Min.z, wall.Max.z)));
    }
    // The clearance scales with height, 2.5 m for a 12 m mech, less 0.05. The walk stops at first
    // sight or after 90 s, so a pilot that never sees the player fails.
    CheckReport(checker,
                fmt::format("paths: it walks round the wall and sees the player in {:.0f} s (at {:.0f}, {:.0f}), never "
                            "closer to the wall than {:.1f} m, blocked {:.1f} s",
                            time, mech.Position.x, mech.Position.z, nearest, a.BlockedSeconds),
                a.EverSaw && time < 75 && nearest >= mechClass.Height / 12 * 2.5f - 0.05f && a.BlockedSeconds < 1);
}

void CheckOpenGround(Checker& checker, const MechClass& mechClass) {
    for (const bool on : {true, false}) {
        EnemyPilotTuning tuning = TunedTo(1);
        tuning.OpenStance = on;
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 200}, tuning);
        const MechState& mech = a.Enemy.Controller.State();
        // One hit each period; gives the seconds that the mech spent in the stance.
        const auto underFire = [&](float period, int section, float damage, const auto& isInStance) {
            int frames = 0;
            for (float t = 0; t < 10; t += kArenaStep) {
                // fmod gives 0 at the start, so the first hit lands at once. The damage goes in
                // before the step, so that the pilot can react to it within that step.
                if (std::fmod(t, period) < 1 / 120.0f)
                    a.Enemy.Health.ApplyDamage(section, MechFacing::Front, damage, DamageType::Ballistic);
                a.Step();
                frames += isInStance();
            }
            return frames * kArenaStep;
        };
        a.Run(6);
        bool stood = !mech.IsCrouched() && mech.Stance == MechStance::Free;
        const int before = a.Shots;
        // Light fire is 2 points every half second, 4 a second on average; the heavy shells
        // further down are 40 every 3 s, about 13 a second. They have to bring out different
        // stances, crouched for the first and braced for the second.
        const float crouched = underFire(0.5f, MechSection::Legs, 2, [&] { return mech.IsCrouched(); });
        const int shots = a.Shots - before;
        a.Run(6);
        // stood gathers both quiet spells, so it's true just when the mech was up before the light
        // fire and again 6 s after it.
        stood &= !mech.IsCrouched();
        const float braced =
            underFire(3, MechSection::CenterTorso, 40, [&] { return mech.Stance == MechStance::Braced; });
        if (on)
            CheckReport(checker,
                        fmt::format("open ground: no cover within reach (none found: {}), it stands while nobody "
                                    "shoots ({}); under light fire it crouches to shoot ({:.1f} s of 10 crouched, {} "
                                    "shots) and is up again after; under heavy shells it braces ({:.1f} s of 10 "
                                    "braced, {})",
                                    YesNo(a.Enemy.Pilot.Cover.Exposed), YesNo(stood), crouched, shots, braced,
                                    a.BracedInOpen ? "braced in the open" : "never braced"),
                        a.Enemy.Pilot.Cover.Exposed && stood && a.CrouchedInOpen && crouched > 3 && shots > 0 &&
                            a.BracedInOpen && braced > 2);
        else
            CheckReport(checker,
                        fmt::format("open ground: the rule off, it never crouches or braces in the open ({:.1f} s "
                                    "crouched, {:.1f} s braced)",
                                    crouched, braced),
                        !a.CrouchedInOpen && !a.BracedInOpen);
    }
}
