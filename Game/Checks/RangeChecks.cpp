/*
 * Runs the target range map through a fixed-step simulation and reports whether its layout, dummy
 * motion, hit handling, repairs and hit log behave as expected. RunRangeChecks loads the map into
 * one Range, which the stages then share and change in turn, so their order matters. The layout is
 * read straight from the loaded map; the dummies must be placed before any stage indexes them, and
 * the cannon loaded before a shot can hit. Time advances through Range::Step, while FireAt
 * simulates a shot with the dummies standing still. The hit log check at the end stands apart and
 * uses its own log.
 */
#include "Checks/Checker.h"
#include "Checks/CombatChecks.h"
#include "Checks/ControlFixtures.h"
#include "Checks/MechFixtures.h"

#include "Combat/TargetDummies.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Mech/HitLog.h"
#include "Missions/Sortie.h"
#include "World/GameWorld.h"

#include <optional>

namespace {

constexpr int kFacings = MechFacing::Count;
constexpr float kFirstLine = 100; ///< Metres from the spawn to the nearest dummies.

/// The proving ground, its dummies in motion, and a mech with a cannon on the firing line.
class Range {
public:
    // Keeps a reference to the class, so the caller's MechClass must outlive the Range.
    explicit Range(const MechClass& mechClass) : Class(mechClass) {}
    bool Load() { return World.LoadMap(FindMapPath("ProvingGround")); }

    /// The first dummy of its kind so far from the spawn, or -1.
    int Find(DummyMotion motion, float distance) const {
        // Distance is measured along +z from the spawn with 1 m of tolerance, and x is ignored.
        // With the spawn at z = -50, a distance of 100 accepts dummies from z = 49 to z = 51.
        const auto found = std::ranges::find_if(World.Dummies, [&](const DummyPlacement& dummy) {
            return dummy.Motion == motion && std::abs(dummy.Position.z - World.Spawn.z - distance) <= 1;
        });
        return found != World.Dummies.end() ? static_cast<int>(found - World.Dummies.begin()) : -1;
    }
    /// False when some kind is missing on the first line.
    bool PlaceDummies() {
        // The placements and class go in before Reset. The indices found below come from
        // World.Dummies but are later used on Dummies.Placements and Dummies.Dummies too, so all
        // three lists must keep the same order.
        Dummies.Placements = World.Dummies;
        Dummies.Class = Class;
        Dummies.Reset();
        Static = Find(DummyMotion::Static, kFirstLine);
        Rotating = Find(DummyMotion::Rotating, kFirstLine);
        Moving = Find(DummyMotion::Moving, kFirstLine);
        return Static >= 0 && Rotating >= 0 && Moving >= 0;
    }

    void Step() { Dummies.Update(kCheckStep, World.Obstacles, World.HalfExtent); }
    void RunFor(float seconds) {
        // Rounds up to whole steps: a duration that is not a multiple of kCheckStep runs slightly
        // long, and zero runs no step.
        for (float time = 0; time < seconds; time += kCheckStep) Step();
    }
    // The index is not range-checked. Static, Rotating and Moving start at -1, so they may be
    // passed here only after PlaceDummies has returned true.
    TargetDummy& Dummy(int index) { return Dummies.Dummies[static_cast<std::size_t>(index)]; }
    /// One shell of the cannon from the firing line; gives what it hit.
    std::optional<Hit> FireAt(int index);

    const MechClass& Class;
    GameWorld World;
    TargetDummies Dummies;
    std::optional<WeaponDef> Cannon;
    int Static = -1, Rotating = -1, Moving = -1;
};

// Builds a new weapon system and shooter for each call, so nothing carries over from an earlier
// shot. Damage does persist, because the hit callback applies it to the dummy in Dummies. Gives an
// empty result when no cannon is loaded or nothing is struck in half a second.
std::optional<Hit> Range::FireAt(int index) {
    std::optional<Hit> result;
    if (!Cannon) return result;
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(*Cannon, MechSection::RightArm, 1)});
    TargetMech shooter(Class, World.Spawn, 0, 1);
    const std::vector<HitTarget> targets = Dummies.Targets();
    const ShotWorld world{.Collision = &World.Collision,
                          .Targets = targets,
                          .OwnBoxes = shooter.Boxes,
                          .OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef&) {
                              // The hit is recorded even when its target id matches no dummy, so
                              // callers must look at TargetId before taking a result as a hit on a
                              // dummy.
                              if (TargetDummy* struck = Dummies.Find(hit.TargetId))
                                  struck->Health.ApplyDamage(hit.Section, hit.Facing, damage, type);
                              result = hit;
                          }};
    DirectX::XMFLOAT3 aim = Dummy(index).Controller.State().Position;
    // The height is a fixed value in place of the dummy's own y; CheckHits relies on a shot at
    // this height striking the center torso.
    aim.y = 8.3f;
    // The trigger is held for the first step alone, where time is exactly 0. The remaining steps
    // let the shell fly, and the loop ends at the first hit.
    for (float time = 0; time < 0.5f && !result; time += kCheckStep)
        weapons.Update(kCheckStep, shooter.Mech, nullptr, {.Group1 = time == 0}, aim, world);
    return result;
}

std::string_view FacingOf(const std::optional<Hit>& hit, std::string_view without = "-") {
    return hit ? FacingName(hit->Facing) : without;
}

// ---- Layout --------------------------------------------------------------------------------------------------------

void CheckLayout(Checker& checker, const Range& range) {
    using enum DummyMotion;
    const GameWorld& world = range.World;
    const Engine::Scene& scene = world.Scene;
    const auto exists = [&](std::string_view name) { return scene.IsValid(scene.FindByName(name)); };
    CheckReport(checker, "range: a spawn on the firing line", exists("Mech Spawn"));

    const auto count = [&](DummyMotion motion) {
        return std::ranges::count(world.Dummies, motion, &DummyPlacement::Motion);
    };
    CheckReport(checker,
                fmt::format("range: {} dummies ({} static, {} rotating, {} moving)", world.Dummies.size(),
                            count(Static), count(Rotating), count(Moving)),
                count(Static) >= 4 && count(Rotating) >= 4 && count(Moving) >= 4);
    for (const float distance : {100.0f, 300.0f, 600.0f, 1200.0f})
        CheckReport(checker, fmt::format("range: static, rotating and moving targets at {:.0f} m", distance),
                    range.Find(Static, distance) >= 0 && range.Find(Rotating, distance) >= 0 &&
                        range.Find(Moving, distance) >= 0);

    float farthest = 0;
    // Half the track length is added to x alone, which treats the tracks as running across the
    // range. A dummy at x = -30 with an 80 m track counts as reaching 70 m, so the ground's half
    // extent must then exceed 90 m.
    for (const DummyPlacement& dummy : world.Dummies)
        farthest =
            std::max({farthest, std::abs(dummy.Position.x) + dummy.PatrolLength * 0.5f, std::abs(dummy.Position.z)});
    CheckReport(checker, fmt::format("range: the ground ({:.0f} m) holds every target and track", 2 * world.HalfExtent),
                exists("Ground") && world.HalfExtent > farthest + 20);

    bool house = false, berm = false;
    // Looks at entities with a collider within 40 m of the spawn on the ground plane. Sizes come
    // from the world matrix, so scaling by parents counts. The flags are or-ed together because
    // the house and the berm are separate entities.
    scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
        if (!scene.Find<Engine::ColliderComponent>(entity)) return;
        const Engine::Transform place = Engine::TransformFromMatrix(scene.GetWorldMatrix(entity));
        if (std::hypot(place.Position.x - world.Spawn.x, place.Position.z - world.Spawn.z) > 40) return;
        const std::string& name = scene.Get(entity).Name;
        house |= name.starts_with("House") && place.Scale.y >= 7;
        berm |= name.starts_with("Berm") && IsNear(place.Scale.y, 9, 0.01f);
    });
    CheckReport(checker, "range: cover at the firing line (a house and a 9 m berm)", house && berm);
}

// ---- A minute on the range -----------------------------------------------------------------------------------------

/// What the rotating dummy did.
struct Turning {
    void Add(const MechState& mech, const DummyPlacement& placement, const DirectX::XMFLOAT3& viewer, float time) {
        // Wrapping the difference keeps the sum continuous across the half-turn: going from 179 to
        // -179 degrees adds 2, not -358.
        const float step = Wrap180(mech.TorsoHeading - Heading);
        Heading = mech.TorsoHeading;
        Total += step;
        // This 20 s window is what CheckMinute divides by to get the turn rate, so the two must
        // change together.
        if (time >= 5 && time < 25) InWindow += step;
        Drift =
            std::max(Drift, std::hypot(mech.Position.x - placement.Position.x, mech.Position.z - placement.Position.z));
        // The facing is judged from the viewer's bearing to the mech together with the torso
        // heading, and marks that side as seen.
        Shown[static_cast<std::size_t>(
            FacingFromBearing(mech.Position.x - viewer.x, mech.Position.z - viewer.z, Heading))] = true;
    }

    float Heading, Total = 0, InWindow = 0, Drift = 0;
    std::array<bool, kFacings> Shown{};
};

/// What the moving dummy did on its track.
struct Patrol {
    void Add(const MechState& mech, const DummyPlacement& placement) {
        const GroundVector offset{mech.Position.x - placement.Position.x, mech.Position.z - placement.Position.z};
        Along = offset.Dot(ForwardOf(placement.Heading));
        First = std::min(First, Along);
        Last = std::max(Last, Along);
        Across = std::max(Across, std::abs(offset.Dot(RightOf(placement.Heading))));
        Fastest = std::max(Fastest, std::abs(mech.Speed));
    }

    // Along holds the latest value, which CheckMinute uses to time its shot; the others are
    // running extremes that start at the middle of the track.
    float Along = 0, First = 0, Last = 0, Across = 0, Fastest = 0;
};

// Steps all dummies together for 60 s, collecting the motion of one of each kind, and fires at the
// moving one as it passes the middle of its track. The motion is judged after the loop.
void CheckMinute(Checker& checker, Range& range) {
    const auto placementOf = [&](int index) -> const DummyPlacement& {
        return range.Dummies.Placements[static_cast<std::size_t>(index)];
    };
    // These references are used throughout the loop, so nothing inside it may rebuild the dummies.
    const MechController &still = range.Dummy(range.Static).Controller,
                         &rotating = range.Dummy(range.Rotating).Controller,
                         &moving = range.Dummy(range.Moving).Controller;
    // Copied by value, so the later comparison is against the starting position and not the live
    // one.
    const DirectX::XMFLOAT3 place = still.State().Position;
    const float heading = still.State().TorsoHeading;
    bool stayed = true, scored = false;
    Turning turning{.Heading = rotating.State().TorsoHeading};
    Patrol patrol;
    for (float time = 0; time < 60; time += kCheckStep) {
        range.Step();
        stayed &= IsNear(still.State().Position.x, place.x, 0.01f) &&
                  IsNear(still.State().Position.z, place.z, 0.01f) &&
                  IsNear(still.State().TorsoHeading, heading, 0.01f);
        turning.Add(rotating.State(), placementOf(range.Rotating), range.World.Spawn, time);
        patrol.Add(moving.State(), placementOf(range.Moving));
        // A shot waits for the second half minute, for the dummy to be within 5 m of its track's
        // middle and for it to move faster than 1 m/s. Steps that qualify keep firing until one
        // shot scores.
        if (scored || time <= 30 || std::abs(patrol.Along) >= 5 || std::abs(moving.State().Speed) <= 1) continue;
        const std::optional<Hit> hit = range.FireAt(range.Moving);
        // Dummy ids are kFirstDummyId plus the index, so a hit on another dummy does not score
        // even if it lands on a side.
        scored = hit && hit->TargetId == kFirstDummyId + range.Moving && hit->Facing == MechFacing::Side;
        const bool onDummy = hit && hit->TargetId >= kFirstDummyId;
        CheckReport(checker,
                    fmt::format("range: the cannon hits the moving dummy crossing the range on its side ({})",
                                onDummy ? FacingName(hit->Facing) : "missed"),
                    scored);
    }

    CheckReport(checker, "range: a static dummy stays where it was put, facing its way", stayed);
    // The absolute value accepts a turn in either direction.
    CheckNear(checker, "range: a rotating dummy turns at half the leg turn rate", std::abs(turning.InWindow) / 20,
              range.Class.LegTurnRate * 0.5f, "deg/s");
    CheckReport(
        checker,
        fmt::format("range: ...on the spot ({:.2f} m), over a full turn ({:.0f} deg)", turning.Drift, turning.Total),
        turning.Drift < 0.5f && std::abs(turning.Total) >= 360);
    CheckReport(checker, "range: ...showing its front, side and rear to the firing line",
                std::ranges::all_of(turning.Shown, std::identity{}));
    // Each end may fall up to 8 m short of the track's end or overrun it by up to 3 m. For an 80 m
    // track, Last must lie between 32 and 43 and First between -43 and -32.
    const float half = placementOf(range.Moving).PatrolLength * 0.5f;
    CheckReport(checker,
                fmt::format("range: a moving dummy walks its whole track ({:.0f} to {:.0f} m of +/-{:.0f})",
                            patrol.First, patrol.Last, half),
                patrol.Last > half - 8 && patrol.First < 8 - half && patrol.Last < half + 3 &&
                    patrol.First > -half - 3);
    CheckReport(checker, fmt::format("range: ...along it ({:.2f} m off at most)", patrol.Across), patrol.Across < 3);
    CheckNear(checker, "range: ...at 2/3 throttle", patrol.Fastest, range.Class.TopSpeed() * 2 / 3, "m/s");
    // If no step met the firing conditions, the loop reported nothing about the shot, so the
    // failure has to be raised here.
    if (!scored)
        CheckReport(checker, "range: the moving dummy crossed the middle of its track in the second half minute",
                    false);
}

// ---- Hits and repairs ----------------------------------------------------------------------------------------------

void CheckHits(Checker& checker, Range& range) {
    using namespace MechSection;
    // Starts from full armor whatever the minute's shots did. The three shots that follow run
    // without a Step, so the dummies turn only through SetFacing.
    range.Dummies.Reset();
    const DirectX::XMFLOAT3& spawn = range.World.Spawn;
    const float whole = range.Class.CenterTorsoArmor;
    // Reads the front armor afresh on each call, so it follows damage, turning and reset.
    const auto armour = [&] { return range.Dummy(range.Static).Health.Armour[CenterTorso][MechFacing::Front]; };
    const std::optional<Hit> first = range.FireAt(range.Static);
    CheckReport(checker,
                fmt::format("range: a cannon shot at 100 m hits the static dummy: {} ({})",
                            first ? SectionName(first->Section) : "nothing", FacingOf(first)),
                first && first->Section == CenterTorso && first->Facing == MechFacing::Front);
    CheckNear(checker, "range: ...taking 120 off its front center torso armor", whole - armour(), 120, "");

    range.Dummies.SetFacing(DummyFacing::Side, spawn);
    const std::optional<Hit> side = range.FireAt(range.Static);
    range.Dummies.SetFacing(DummyFacing::Rear, spawn);
    const std::optional<Hit> rear = range.FireAt(range.Static);
    CheckReport(checker,
                fmt::format("range: turned side on, then rear on, the hits use the {} and {} armor", FacingOf(side),
                            FacingOf(rear)),
                side && side->Facing == MechFacing::Side && rear && rear->Facing == MechFacing::Rear);
    // The side and rear shots must leave the front plate alone and turning must not repair it, so
    // the loss is still exactly the first shot's 120.
    CheckReport(checker, "range: ...and the damage stays when turned", std::abs(whole - armour() - 120) < 0.01f);

    range.Dummies.SetFacing(DummyFacing::Front, spawn);
    // The sign is dropped because 180 and -180 are the same direction: 179.8 and -179.8 both count
    // as 0.2 degrees off. Front on reads as 180 here and rear on as 0.
    const auto heading = [&] { return std::abs(range.Dummy(range.Static).Controller.State().TorsoHeading); };
    CheckReport(checker, "range: turned front on, it faces the firing line", std::abs(heading() - 180) < 0.5f);

    // Lets the moving dummy walk away from its start, so that the reset has a position to restore.
    range.RunFor(10);
    range.Dummies.SetFacing(DummyFacing::Rear, spawn);
    range.Dummies.Reset();
    CheckReport(checker, "range: reset gives full armor and structure back",
                armour() == whole &&
                    range.Dummy(range.Static).Health.Structure[CenterTorso] == range.Class.CenterTorsoStructure);
    // Bound after Reset, so they refer to the dummies as the reset left them.
    const DirectX::XMFLOAT3 &position = range.Dummy(range.Moving).Controller.State().Position,
                            &start = range.Dummies.Placements[static_cast<std::size_t>(range.Moving)].Position;
    CheckReport(checker, "range: ...puts the moving dummy back on its spawn",
                IsNear(position.x, start.x, 0.01f) && IsNear(position.z, start.z, 0.01f));
    CheckReport(checker, "range: ...and keeps the static dummies' facing (rear)", heading() < 0.5f);
}

/// What F7 gives back on the proving ground.
void CheckRepairs(Checker& checker, Range& range) {
    using namespace MechSection;
    // Heat is set before the copy below; changing it in range.Dummies afterwards would not reach
    // the sortie's dummies.
    range.Dummy(range.Static).Heat.Heat = 70;
    range.Dummy(range.Rotating).Heat.Heat = 100;
    const GameOptions options{.HandlingReport = true};
    GameSettings settings;
    Sortie round(options, settings);
    TargetRange& room = round.Range;
    room.Dummies = range.Dummies;
    HitLog& log = room.Record.Log;
    // The log needs a line beforehand, or finding it empty afterwards would prove nothing.
    log.Add({.Weapon = "Laser", .Dummy = 1, .Motion = "static", .Section = CenterTorso, .Distance = 100, .Armour = 5},
            0);
    Player& player = round.You;
    player.Mech.Roster = {range.Class};
    player.Mech.ClassIndex = 0;
    player.Mech.Repair();
    // References to the player's own health and heat, so the values read after the key press are
    // the repaired ones.
    MechHealth& health = player.Mech.Health;
    MechHeat& heat = player.Mech.Heat;
    health.ApplyDamage(CenterTorso, MechFacing::Front, 200, DamageType::Ballistic);
    heat.Heat = 90;
    heat.FlushCoolant();

    PressRepairKey(round);
    range.Dummies = room.Dummies;
    CheckReport(checker, "range: F7 cools the dummies (70 and 100 heat to 0)",
                std::ranges::all_of(range.Dummies.Dummies, [](const TargetDummy& dummy) {
                    // A dummy must be running as well as cold, so clearing the heat of one that
                    // had shut down would not be enough.
                    return dummy.Heat.Heat == 0 && dummy.Heat.IsRunning();
                }));
    CheckReport(checker, "range: ...clears the damage log", log.Lines.empty());
    const float armour = health.Armour[CenterTorso][MechFacing::Front], structure = health.Structure[CenterTorso];
    CheckReport(checker,
                fmt::format("range: ...and repairs the player's mech (center torso {:.0f} / {:.0f}, heat {:.0f}, {} "
                            "coolant charges)",
                            armour, structure, heat.Heat, heat.CoolantCharges),
                armour == range.Class.CenterTorsoArmor && structure == range.Class.CenterTorsoStructure &&
                    heat.Heat == 0 && heat.CoolantCharges == range.Class.CoolantCharges);

    // CheckHits left the dummies rear on, so they go back to their placed headings before the
    // patrol resumes. Six seconds get the dummy under way, and after the destroying hit it has
    // eight more to come to a speed of exactly 0.
    range.Dummies.SetFacing(DummyFacing::AsPlaced, range.World.Spawn);
    range.RunFor(6);
    range.Dummy(range.Moving).Health.ApplyDamage(CenterTorso, MechFacing::Side, 1000, DamageType::Ballistic);
    range.RunFor(8);
    CheckReport(checker, "range: a destroyed moving dummy stops",
                range.Dummy(range.Moving).Controller.State().Speed == 0);
}

void CheckHitLog(Checker& checker) {
    HitLog log;
    const HitLine burn{.Weapon = "Laser",
                       .Dummy = 2,
                       .Motion = "rotating",
                       .Section = MechSection::CenterTorso,
                       .Distance = 100,
                       .Armour = 1};
    // Sixty hits 1/60 s apart, alike in all but time, must merge into one line whose count is 60
    // and whose armor loss is the sum, 60 x 1.
    for (int frame = 0; frame < 60; ++frame) log.Add(burn, static_cast<float>(frame) / 60);
    // A reference into the log, so it is read before the next Add changes the lines.
    const HitLine& newest = log.Lines.front();
    CheckReport(checker,
                fmt::format("range log: a 1 s laser burn is one line ({} lines, {} hits, armor -{:.0f})",
                            log.Lines.size(), newest.Count, newest.Armour),
                log.Lines.size() == 1 && newest.Count == 60 && IsNear(newest.Armour, 60, 0.01f));

    HitLine shell = burn;
    shell.Weapon = "Cannon";
    shell.Facing = MechFacing::Rear;
    shell.Armour = 64;
    shell.Structure = 56;
    // Lands about 0.12 s after the last burn hit at 59/60 s, with another weapon and facing, and
    // must open a new line at the front.
    log.Add(shell, 1.1f);
    const std::string text = FormatHitLine(log.Lines.front());
    CheckReport(checker, fmt::format("range log: a cannon hit is its own line, newest first (\"{}\")", text),
                log.Lines.size() == 2 && log.Lines.front().Weapon == "Cannon" &&
                    text.find("Center torso (rear)") != std::string::npos &&
                    text.find("structure -56") != std::string::npos);
    // Identical shells about a second apart must not merge, unlike the burn: merged, the log would
    // stay at 2 lines. Kept apart, they would make 22, which the log cuts to 8.
    for (int i = 0; i < 20; ++i) log.Add(shell, static_cast<float>(i + 2));
    CheckReport(checker, "range log: keeps the last 8 hits", log.Lines.size() == 8);
}

} // namespace

// Returns the checker's failure count. A map that does not load ends the run at once, since all
// but the log check depend on it.
int RunRangeChecks(const CheckRun& run) {
    Checker checker{"Range"};
    // Declared before range, which refers to it, so it is destroyed after it.
    const MechClass medium = run.Medium();
    Range range(medium);
    if (!range.Load()) {
        CheckReport(checker, "range: the proving ground loads", false);
        return checker.Failures;
    }
    CheckLayout(checker, range);
    // No report is needed here: CheckLayout searches the same dummies at 100 m and has already
    // reported a kind that is absent.
    if (!range.PlaceDummies()) return checker.Failures;
    // Without a cannon the run goes on, and FireAt then gives empty results that the later checks
    // report as failed hits.
    range.Cannon = LoadWeaponDef("Cannon");
    CheckReport(checker, "range: the cannon loads", range.Cannon.has_value());
    CheckMinute(checker, range);
    CheckHits(checker, range);
    CheckRepairs(checker, range);
    CheckHitLog(checker);
    return checker.Failures;
}
