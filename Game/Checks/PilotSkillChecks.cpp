/*
 * Measures how far the three difficulties differ in reaction, aim, laser steadiness and time to
 * kill, and sets them against a baseline tuning with better aim and fewer rules. StepTracking
 * drives the player, FightToTheEnd plays one fight with it, and KillTimes gathers a set of such
 * fights into a median. Results go into arrays with one slot per difficulty, so the comparisons
 * between difficulties come after the loops that fill them. The last check covers crouching and
 * bracing behind cover, with the rule on and off.
 */
#include "Checks/AiChecks.h"
#include "Checks/MechFixtures.h"
#include "Checks/PilotArena.h"

#include "AI/PilotMath.h"
#include "Mech/GameLog.h"

using DirectX::XMFLOAT3;

// How much better a hard pilot is than an easy one, and all of them than the pilot of old.

namespace {

/// The pilot of version 0.3.0, against whom today's are measured: he aims better and thinks less.
EnemyPilotTuning OldPilot(int difficulty) {
    // Starts from today's tuning for the same difficulty, so fields not set below stay equal on
    // both sides of a comparison. A rule added to the tuning later would be on here too until it's
    // switched off.
    EnemyPilotTuning tuning = TunedTo(difficulty);
    tuning.AimError = {2.5f, 1.2f, 0.5f};
    tuning.BeamLag = tuning.BeamWander = {0, 0, 0};
    tuning.CoverBeforeEngage = tuning.KeepFront = tuning.OverrideForKill = false;
    tuning.OpenStance = tuning.Stance = tuning.RoutePower = false;
    tuning.FlankAfterSeconds = 0;
    return tuning;
}

/// The player keeps his torso on the enemy, and walks to and fro if he is to.
void StepTracking(PilotArena& a, bool walking) {
    // A 14 s cycle: forward for 7 s, then in reverse for 7. At 20 s the remainder is 6, so he goes
    // forward; at 23 s it's 9 and he backs up.
    if (walking) a.Player.SetThrottle(std::fmod(a.Time, 14.0f) < 7 ? 0.6666667f : -1);
    const float bearing = BearingTo(a.Player.State().Position, a.Enemy.Controller.State().Position);
    // Asks for at most 2 degrees a step, so a bearing 30 degrees off takes 15 steps or more.
    // Wrap180 picks the shorter way round.
    a.Step({.AimYawDelta = Limit(Wrap180(bearing - a.Player.State().TorsoHeading), -2, 2)});
}

enum class PlayerStance { Standing, Walking, Braced };

/// Seconds from first sight until the player is destroyed; 180 when he lives.
float FightToTheEnd(const MechClass& mechClass, const EnemyPilotTuning& tuning, PlayerStance stance, int seed) {
    // Lies well beyond the 90 s that a fight is given, so survivors sort to the end and can't be
    // taken for a slow kill.
    constexpr float kSurvived = 180;
    PilotArena a(mechClass);
    if (!a.LoadMap("TestGround")) return kSurvived;
    const SpawnPoint spawn = FindSpawnPoint(a.World, &a.Navmesh, a.Spawn, a.SpawnHeading, tuning.SpawnDistance,
                                            tuning.CoverMinHeight, a.Dummies);
    a.KeepPlayerAlive = false;
    a.Enemy.Seed = seed;
    const bool walking = stance == PlayerStance::Walking;
    // A walking player is turned 90 degrees off the line to the enemy, so his throttle carries him
    // across the line of fire.
    a.PlacePlayer(a.Spawn, BearingTo(a.Spawn, spawn.Position) + (walking ? 90 : 0));
    a.PlaceEnemy(spawn.Position, tuning);
    if (stance == PlayerStance::Braced) a.Step({.BraceToggle = true});
    // Allows 30 s for the first sight, then 90 s of fighting. A negative FirstSightTime means not
    // yet seen. Seen at 4 s, the fight may run to 94 s, and a kill at 40 s counts as 36.
    while (a.FirstSightTime < 0 ? a.Time < 30 : a.Time - a.FirstSightTime <= 90) {
        StepTracking(a, walking);
        if (a.PlayerHealth.IsDestroyed()) return a.Time - std::max(0.0f, a.FirstSightTime);
    }
    return kSurvived;
}

constexpr int kFights = 7;

/// The times of a few fights, the shortest first.
struct KillTimes {
    // Seeds run from 19 to 25 for each set of fights, so two tunings are compared on the same
    // seeds. Sorting is what lets Median and Text read the middle, the shortest and the longest by
    // index.
    KillTimes(const MechClass& mechClass, const EnemyPilotTuning& tuning, PlayerStance stance) {
        for (int i = 0; i < kFights; ++i) Times[i] = FightToTheEnd(mechClass, tuning, stance, 19 + i);
        std::ranges::sort(Times);
    }
    // With 7 fights this is index 3, the fourth time, so up to three survivors still leave it a
    // real kill time.
    float Median() const { return Times[kFights / 2]; }
    std::string Text() const {
        const auto text = [](float time) { return time > 90 ? std::string("alive") : fmt::format("{:.1f}", time); };
        return fmt::format("{} s ({}-{})", text(Median()), text(Times.front()), text(Times.back()));
    }

    std::array<float, kFights> Times{};
};

} // namespace

void CheckDifficulty(Checker& checker, const MechClass& mechClass) {
    float delays[3], errors[3];
    std::array<std::size_t, 3> hits{};
    bool splits = true;
    for (const int difficulty : {0, 1, 2}) {
        const EnemyPilotTuning tuning = TunedTo(difficulty);
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 300}, tuning);
        a.Run(40);
        const std::size_t shots = a.ShotErrors.size();
        const float delay = delays[difficulty] = a.FirstShotTime > 0 ? a.FirstShotTime - a.FirstSightTime : 0;
        float& error = errors[difficulty] = 0;
        // Each error is divided before it's added, so the loop gives the mean. With no shots it
        // doesn't run and nothing is divided by 0.
        for (const float e : a.ShotErrors) error += e / static_cast<float>(shots);
        hits[difficulty] = a.CannonHits.size();
        splits &= std::ranges::all_of(a.CannonHits, [&](float damage) { return IsSplitDamage(damage, mechClass); });
        const float reaction = tuning.Of(tuning.Reaction), aim = tuning.Of(tuning.AimError);
        // A reaction of 1 s allows delays from 0.98 s to just under 3.5 s. The mean error may go
        // over the tuned one by 0.3 degrees and needs at least 5 shots behind it.
        CheckReport(checker,
                    fmt::format("difficulty {}: first shot {:.2f} s after first sight (reaction {:.1f} s), mean aim "
                                "error {:.2f} degrees over {} shots (error {:.1f})",
                                DifficultyName(difficulty), delay, reaction, error, shots, aim),
                    a.FirstShotTime > 0 && delay >= reaction - 0.02f && delay < reaction + 2.5f && shots >= 5 &&
                        error <= aim + 0.3f);
    }
    const auto falls = [](const float(&values)[3]) { return values[0] > values[1] && values[2] < values[1]; };
    CheckReport(checker,
                fmt::format("difficulty: reaction easy > normal > hard ({:.2f}, {:.2f}, {:.2f} s)", delays[0],
                            delays[1], delays[2]),
                falls(delays));
    CheckReport(checker,
                fmt::format("difficulty: aim error easy > normal > hard ({:.2f}, {:.2f}, {:.2f} degrees)", errors[0],
                            errors[1], errors[2]),
                falls(errors));
    const std::size_t all = hits[0] + hits[1] + hits[2];
    CheckReport(checker,
                fmt::format("difficulty: not the damage (all {} cannon hits did 120 times the power split's "
                            "multiplier, the same splits at every difficulty; hits easy {}, normal {}, hard {})",
                            all, hits[0], hits[1], hits[2]),
                splits && all > 0);
}

void CheckPilotLaser(Checker& checker, const MechClass& mechClass) {
    struct Result {
        float Error, Damage, Center;
        int Burns;
    };
    const auto run = [&](const EnemyPilotTuning& tuning, bool walking) {
        PilotDuel a(mechClass, {}, {}, walking ? 90.0f : 0.0f, {0, 0, 188}, tuning);
        for (float t = 0; t < 40; t += kArenaStep) StepTracking(a, walking);
        // At least 1, so a run without burns divides by 1 and not by 0; the true count goes into
        // Burns, where the checks look for it.
        const auto burns = static_cast<float>(std::max(1, a.Burns));
        return Result{a.BeamFrames ? static_cast<float>(a.BeamOffSum / a.BeamFrames) : 0, a.BeamDamage / burns,
                      a.BeamCenterDamage / burns, a.Burns};
    };
    // The reference case: without lag or wander the beam must stay within 0.01 degrees of its
    // point, about 3 cm at 188 m.
    const Result old = run(OldPilot(1), false);
    CheckReport(checker,
                fmt::format("laser: lag and wander off, the beam holds its point ({:.3f} degrees off, {:.0f} damage "
                            "per burn over {} burns)",
                            old.Error, old.Damage, old.Burns),
                old.Burns > 0 && old.Error < 0.01f);

    std::vector<Result> standing, walking;
    for (const int difficulty : {0, 1, 2}) {
        const EnemyPilotTuning tuning = TunedTo(difficulty);
        // emplace_back returns a reference to the new element. The next round may move the
        // vector's storage, so s and w are good for this round alone.
        const Result& s = standing.emplace_back(run(tuning, false));
        const Result& w = walking.emplace_back(run(tuning, true));
        CheckReport(checker,
                    fmt::format("laser, {} (lag {:.2f} s, wander {:.2f} degrees) at 188 m: standing player {:.2f} "
                                "degrees off on average, {:.0f} damage per burn ({:.0f} on the center torso) over {} "
                                "burns; walking player {:.2f} degrees, {:.0f} ({:.0f}) over {}",
                                DifficultyName(difficulty), tuning.Of(tuning.BeamLag), tuning.Of(tuning.BeamWander),
                                s.Error, s.Damage, s.Center, s.Burns, w.Error, w.Damage, w.Center, w.Burns),
                    s.Burns > 0 && w.Burns > 0 && s.Error > 0);
    }
    CheckReport(checker,
                fmt::format("laser: the beam wanders more the easier it is (standing: {:.2f}, {:.2f}, {:.2f} degrees)",
                            standing[0].Error, standing[1].Error, standing[2].Error),
                standing[0].Error > standing[1].Error && standing[2].Error < standing[1].Error);
    CheckReport(checker,
                fmt::format("laser: and lags a walking player (normal: {:.2f} degrees walking, {:.2f} standing)",
                            walking[1].Error, standing[1].Error),
                walking[1].Error > standing[1].Error);
    CheckReport(checker,
                fmt::format("laser: normal lands less of a burn on a standing player's center torso than before "
                            "({:.0f}, was {:.0f})",
                            standing[1].Center, old.Center),
                standing[1].Center < old.Center);
}

// Plays 126 fights in all: 3 difficulties, 3 stances, 2 tunings and 7 seeds. All the medians go to
// the log, but just those for the standing player are kept for the verdicts.
void CheckTimeToKill(Checker& checker, const MechClass& mechClass) {
    constexpr std::pair<PlayerStance, const char*> kStances[] = {
        {PlayerStance::Standing, "standing"}, {PlayerStance::Walking, "walking"}, {PlayerStance::Braced, "braced"}};
    float before[3], now[3]; // against a standing player
    for (const int difficulty : {0, 1, 2}) {
        std::string beforeText, nowText;
        for (const auto& [stance, name] : kStances) {
            const KillTimes old(mechClass, OldPilot(difficulty), stance), fresh(mechClass, TunedTo(difficulty), stance);
            const char* comma = beforeText.empty() ? "" : ", ";
            beforeText += fmt::format("{}{} {}", comma, name, old.Text());
            nowText += fmt::format("{}{} {}", comma, name, fresh.Text());
            if (stance != PlayerStance::Standing) continue;
            before[difficulty] = old.Median();
            now[difficulty] = fresh.Median();
        }
        LogGame("AI: time to kill, {} (test ground, 188 m, from first sight, median of {} fights): before #45 {}; now "
                "{}: yes",
                DifficultyName(difficulty), kFights, beforeText, nowText);
    }
    // The ratio is for the text, its divisor kept from 0; the verdict multiplies instead. If the
    // old median is 10 s, the new one must be 20 s or more.
    CheckReport(checker,
                fmt::format("time to kill: normal against a standing player {:.1f} s, {:.1f}x the v0.3.0 pilot's "
                            "{:.1f} s (target 2 to 3x)",
                            now[1], now[1] / std::max(0.01f, before[1]), before[1]),
                now[1] >= 2 * before[1]);
    // A median of 180 stands for survivors, so if easy and normal both leave the player alive, the
    // strict comparison fails.
    CheckReport(
        checker,
        fmt::format("time to kill: standing, easy > normal > hard ({:.1f}, {:.1f}, {:.1f} s)", now[0], now[1], now[2]),
        now[0] > now[1] && now[2] < now[1]);
    CheckReport(checker,
                fmt::format("time to kill: hard stays sharp against a standing player ({:.1f} s, under twice the "
                            "v0.3.0 normal's {:.1f})",
                            now[2], before[1]),
                now[2] < 2 * before[1]);
}

void CheckPilotStance(Checker& checker, const MechClass& mechClass) {
    const EnemyPilotTuning on = TunedTo(1);
    EnemyPilotTuning off = on;
    off.Stance = false;
    const Aabb house{{-5, 0, 95.5f}, {5, 7.5f, 104.5f}};
    // This is 5 m behind the house's back face and 2 m inside its end. The line from the player at
    // the origin crosses that face at x 2.9, so the house is in the way, yet open ground is close
    // by past x 5.
    const XMFLOAT3 corner{3, 0, 109.5f};
    const auto hidden = [](bool value) { return value ? "hidden" : "seen"; };
    {
        const GameDriveScope drive; // The engine's walker can't crouch and brace at once.
        PilotDuel a(mechClass, {house}, {}, 0, corner, on, 1000);
        const MechState& mech = a.Enemy.Controller.State();
        a.Run(30);
        const auto judge = [&](bool crouched) {
            return a.Enemy.Pilot.FindCover(a.EnemySelf(), a.MakePilotWorld(), mech.Position, crouched);
        };
        // The two answers together show that crouching matters at this spot: the torso must be
        // seen standing and hidden crouched, with the shot still clear.
        const CoverSpot up = judge(false), down = judge(true);
        CheckReport(checker,
                    fmt::format("stance: at the house's end (standing: legs {}, torso {}; crouched: torso {}, a shot "
                                "{}) it crouches hull-down ({}) and braces after holding {:.0f} s ({}), firing braced "
                                "({} shots)",
                                hidden(up.LegsHidden), hidden(up.BodyHidden), hidden(down.BodyHidden),
                                down.ArmShot ? "clear" : "blocked", YesNo(a.CrouchedEngaged), on.BraceAfterSeconds,
                                YesNo(a.BracedEngaged), a.BracedShots),
                    down.BodyHidden && !up.BodyHidden && down.ArmShot && a.CrouchedEngaged && a.BracedEngaged &&
                        a.BracedShots > 0 && mech.Stance == MechStance::Braced);

        const XMFLOAT3 at = mech.Position;
        a.Player.Reset(mechClass, {0, 0, -900}, 0);
        float top = 0;
        for (float t = 0; t < 25; t += kArenaStep) {
            a.Step();
            top = std::max(top, std::abs(mech.Speed));
        }
        // The speed test keeps the rule from passing idly, since a mech that stayed put would
        // never move crouched either. The 1 m/s it asks for is 3.6 km/h.
        CheckReport(checker,
                    fmt::format("stance: the player gone out of range, it moves off ({}, {:.0f} m, up to {:.1f} km/h), "
                                "standing and unbraced first: never crouched or braced at a walk ({})",
                                a.StateName(), GroundDistance(at, mech.Position), top * 3.6f,
                                a.MovedCrouchedOrBraced ? "it was" : "never"),
                    !a.MovedCrouchedOrBraced && top > 1);
    }
    {
        PilotDuel a(mechClass, {house}, {}, 0, corner, off, 1000);
        a.Run(30);
        CheckReport(checker,
                    fmt::format("stance: off, it never crouches or braces ({}, {})",
                                a.EverCrouched ? "crouched" : "never crouched",
                                a.EverBraced ? "braced" : "never braced"),
                    !a.EverCrouched && !a.EverBraced);
    }
    // The wall reaches 60 m to each side, so there's no end near to shoot past: the mech must
    // choose between standing to shoot and crouching to hide.
    PilotDuel a(mechClass, {{{-60, 0, 95.5f}, {60, 7.5f, 104.5f}}}, {}, 0, {0, 0, 109.5f}, on);
    const MechState& mech = a.Enemy.Controller.State();
    a.Run(8);
    const bool stood = !mech.IsCrouched();
    const int before = a.Shots;
    int crouched = 0;
    for (float t = 0; t < 20; t += kArenaStep) {
        if (std::fmod(t, 1.0f) < 1 / 120.0f)
            a.Enemy.Health.ApplyDamage(MechSection::Legs, MechFacing::Front, 2, DamageType::Ballistic);
        a.Step();
        crouched += mech.IsCrouched();
    }
    const int shots = a.Shots - before;
    a.Run(8);
    const auto stance = [](bool standing) { return standing ? "standing" : "crouched"; };
    // Over 2 s crouched and more than one shot in the same 20 s show that it goes up and down:
    // staying up fails the first, staying down the second.
    CheckReport(checker,
                fmt::format("stance: behind a wall that hides it only crouched (no shot), it stands while nobody "
                            "shoots ({}); hit every second it ducks between shots ({:.1f} s of 20 crouched) and stands "
                            "to shoot ({} shots); 8 s after the last hit it's up ({})",
                            stance(stood), crouched * kArenaStep, shots, stance(!mech.IsCrouched())),
                stood && crouched * kArenaStep > 2 && shots > 1 && !mech.IsCrouched());
}
