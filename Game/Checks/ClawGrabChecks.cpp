/*
 * Plays out claw grabs in small simulated scenes and reports to the Checker how they came out:
 * what may be seized, what a held mech can still do, crushing, breaking free, throwing and loose
 * props. A scene pairs a Grabber at the origin with a Prey or a physics crate, passes the claw a
 * GrabTarget snapshot of it and advances time by kCheckStep. A snapshot copies position and mass
 * but points at the live mech, so it has to be taken again once the target has moved. Expected
 * times and distances are worked out here from the GrabDef and compared with what the simulation
 * measured.
 */
#include "Checks/ClawGrabChecks.h"

#include "Checks/MechFixtures.h"

#include "Combat/WeaponSystem.h"
#include "Mech/Melee.h"
#include "Physics/PhysicsWorld.h"

#include <cmath>

namespace {

// Tolerance given to CheckExpected for results that build up over many steps, where an exact match
// can't be asked for.
constexpr float kSlack = 0.02f;
constexpr float kGrabDistance = 8; ///< Within the reach of any claw.

// The enumerator's value is the index and isn't checked, so the names must stand in the order of
// GrabResult and a new enumerator needs a name here too.
constexpr const char* NameOf(GrabResult result) {
    constexpr const char* kNames[] = {"grabbed", "no claw", "not ready", "nothing in reach", "too heavy"};
    return kNames[static_cast<int>(result)];
}
// The overload for events follows the same rule: one name for each GrabEvent value, in the order
// of the enumerators.
constexpr const char* NameOf(GrabEvent event) {
    constexpr const char* kNames[] = {"none", "dropped", "thrown", "broke free", "let go"};
    return kNames[static_cast<int>(event)];
}

/// A mech that stands before the grabber and faces it.
struct Prey {
    // Turning the mech by 180 from its bearing makes it look back at the origin: at bearing 20 it
    // stands to one side and heads 200.
    Prey(const MechClass& mechClass, float distance, float bearing, int id = 100)
        : Mech(PlaceMech(mechClass, PointAt(distance, bearing), bearing + 180)), Id(id) {}
    // Target() hands out the address of Mech, so a Prey has to stay where it is while a target
    // made from it is in use.
    Prey(const Prey&) = delete;

    // Takes a snapshot of the prey as it is now. Position, radius and mass are copies, while the
    // Mech pointer leads to the live controller; call it again after the prey has moved.
    GrabTarget Target() {
        return {.Id = Id,
                .Mech = &Mech,
                .Destroyed = IsWreck,
                .Position = Mech.State().Position,
                .Radius = Mech.State().Class.Radius(),
                .Mass = Mech.State().Class.Mass};
    }

    MechController Mech;
    int Id;
    // Lets a scene present an intact mech as destroyed, without having to shoot it down first.
    bool IsWreck = false;
};

/// The grabber at the origin, looking along +z.
struct Grabber {
    // The claw is armed here, so that a scene can call TryGrab as soon as the grabber exists.
    explicit Grabber(const GrabKit& kit) : Mech(PlaceMech(kit.Grabber)) { Claw.Arm(kit.Grab, kit.Claw); }
    Grabber(const Grabber&) = delete;

    // Offers the claw this one prey. The span covers a local variable and is valid only during the
    // call.
    GrabResult TryGrab(Prey& prey, bool striking = false) {
        const GrabTarget target = prey.Target();
        return Claw.TryGrab(Mech.State(), {&target, 1}, striking);
    }
    // Advances only the claw, not the prey's own controller. A scene that also drives the prey
    // updates it first, so the snapshot taken here has its new position. No physics world is
    // passed, since a Prey is a mech and not a body.
    void Step(Prey& prey, const HitHandler& onHit = {}) {
        const GrabTarget target = prey.Target();
        Claw.Update(kCheckStep, Mech.State(), {&target, 1}, nullptr, onHit);
    }

    MechController Mech;
    ClawGrab Claw;
};

// ---- What can be grabbed -------------------------------------------------------------------------------------------

struct Attempt {
    // What one attempt gave: the claw's answer and whether the mech itself was marked as held.
    // Both are kept because the two must agree.
    GrabResult Result;
    bool Held;

    // Asks for the exact reason, so a refusal on other grounds doesn't count as a pass.
    bool IsRefused(GrabResult reason) const { return Result == reason && !Held; }
    bool HasGrabbed() const { return Result == GrabResult::Grabbed && Held; }
    const char* Name() const { return NameOf(Result); }
};

// Each attempt gets a new grabber and a new prey, so no cooldown or held mech is carried over from
// the one before. Only plain values are returned, because both fixtures end with the call.
Attempt TryGrabAt(const GrabKit& kit, const MechClass& target, float distance, float bearing, bool striking = false) {
    Grabber grabber(kit);
    Prey prey(target, distance, bearing);
    const GrabResult result = grabber.TryGrab(prey, striking);
    return {result, prey.Mech.State().Held};
}

// Walks one claw through grab, second try, drop, try at once and try after the cooldown. The claw
// must answer "not ready" both while it holds something and while it cools down.
void CheckOneAtATime(Checker& checker, const GrabKit& kit, const MechClass& medium) {
    Grabber grabber(kit);
    // The second mech stands at the same distance, 20 degrees aside and with its own id, so there
    // is still something to seize while the first is held.
    Prey first(medium, kGrabDistance, 0), second(medium, kGrabDistance, 20, 101);
    std::array targets{first.Target(), second.Target()};
    // Captures the array by reference, so a snapshot renewed below is used by the later attempts.
    const auto tryGrab = [&] { return grabber.Claw.TryGrab(grabber.Mech.State(), targets, false); };

    // The two initializers run from left to right: the first call grabs, the second finds the claw
    // full.
    const GrabResult grabbed = tryGrab(), again = tryGrab();
    grabber.Claw.Release(GrabEvent::Dropped, grabber.Claw.HeldMech);
    // This snapshot dates from before the grab and is renewed before the next attempt.
    targets[0] = first.Target();
    // No time has passed since the drop, so the whole cooldown is still to run.
    const GrabResult atOnce = tryGrab();
    // Runs 0.05 s past the cooldown, so that rounding in the summed steps can't leave it just
    // short.
    for (float time = 0; time < kit.Grab.GrabCooldown + 0.05f; time += kCheckStep)
        grabber.Claw.Update(kCheckStep, grabber.Mech.State(), targets, nullptr, {});
    const GrabResult later = tryGrab();
    CheckReport(checker,
                fmt::format("one at a time ({} then {}), and {:.1f} s after a drop ({} then {})", NameOf(grabbed),
                            NameOf(again), kit.Grab.GrabCooldown, NameOf(atOnce), NameOf(later)),
                grabbed == GrabResult::Grabbed && again == GrabResult::NotReady && atOnce == GrabResult::NotReady &&
                    later == GrabResult::Grabbed && !second.Mech.State().Held);
}

// Tries the limits of the GrabDef from both sides, just within and just beyond, so a limit that is
// too wide is noticed as well as one that is too narrow.
void CheckGrabRules(Checker& checker, const GrabKit& kit, const MechClass& medium, const MechClass& heavy) {
    using enum GrabResult;
    const GrabDef& grab = kit.Grab;
    // GrabArc is the full width, so half of it lies on each side of the torso's heading: an arc of
    // 120 would be tried at 50 and at 70 degrees.
    const float radius = medium.Radius(), half = grab.GrabArc * 0.5f;
    // Reach counts to the target's edge while TryGrabAt places its center, hence the added radius.
    // With a radius of 2 and a reach of 4 the mech stands at 5.5 m here and at 6.5 m for the
    // refusal.
    const Attempt inReach = TryGrabAt(kit, medium, radius + grab.GrabReach - 0.5f, 0);
    const Attempt outOfReach = TryGrabAt(kit, medium, radius + grab.GrabReach + 0.5f, 0);
    CheckReport(checker,
                fmt::format("grab reach: a medium mech with its edge {:.1f} m away is grabbed ({}), at {:.1f} m not "
                            "({})",
                            grab.GrabReach - 0.5f, inReach.Name(), grab.GrabReach + 0.5f, outOfReach.Name()),
                inReach.HasGrabbed() && outOfReach.IsRefused(NothingInReach));

    // The distance stays the same for the three bearings, so only the angle can change the answer.
    const Attempt inArc = TryGrabAt(kit, medium, kGrabDistance, half - 10);
    const Attempt aside = TryGrabAt(kit, medium, kGrabDistance, half + 10);
    const Attempt behind = TryGrabAt(kit, medium, kGrabDistance, 180);
    CheckReport(checker,
                fmt::format("grab arc: {:.0f} degrees off the torso grabbed ({}); {:.0f} off ({}) and behind ({}) not",
                            half - 10, inArc.Name(), half + 10, aside.Name(), behind.Name()),
                inArc.Result == Grabbed && aside.Result == NothingInReach && behind.Result == NothingInReach);

    // A copy of the heavy class with a new name and a mass 20 t over the limit; the other fields
    // stay as they were.
    MechClass superheavy = heavy;
    superheavy.Name = "Superheavy";
    superheavy.Mass = grab.GrabMaxMass + 20;
    const Attempt heavyOne = TryGrabAt(kit, heavy, kGrabDistance, 0);
    const Attempt tooHeavy = TryGrabAt(kit, superheavy, kGrabDistance, 0);
    CheckReport(checker,
                fmt::format("mass limit {:.0f} t: the 95 t heavy is grabbed ({}), a {:.0f} t mech not ({})",
                            grab.GrabMaxMass, heavyOne.Name(), superheavy.Mass, tooHeavy.Name()),
                heavyOne.Result == Grabbed && tooHeavy.IsRefused(TooHeavy));

    // The mech stands straight ahead at the usual distance, so the striking flag is left as the
    // reason to refuse.
    const Attempt striking = TryGrabAt(kit, medium, kGrabDistance, 0, true);
    CheckReport(checker, fmt::format("not while the claw strikes ({})", striking.Name()), striking.IsRefused(NotReady));
    CheckOneAtATime(checker, kit, medium);
}

// ---- What a held mech can do ---------------------------------------------------------------------------------------

void CheckHold(Checker& checker, const GrabKit& kit, const MechClass& medium) {
    // Holds a mech while its pilot pushes every control at once, then reads which of them had an
    // effect. The scene goes on to a drop and ends with a second grabber that loses power.
    Grabber grabber(kit);
    Prey prey(medium, kGrabDistance, 0);
    grabber.TryGrab(prey);
    MechController& held = prey.Mech;
    WeaponSystem weapons;
    // If the cannon's definition can't be loaded nothing is mounted, and the check that asks for
    // at least one shot has nothing to count.
    if (const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"))
        weapons.SetMounts({MakeMount(*cannon, MechSection::RightArm, 1)});

    const float heading = held.State().LegHeading;
    float fastest = 0;
    int shots = 0;
    for (int frame = 0; frame < 120; ++frame) {
        // Full throttle and full turn ask for what must be refused. The aim asks for 0.25 a frame,
        // 30 over the 120 frames, of which the twist check below needs more than 5.
        held.Update(kCheckStep, {.ThrottleAxis = 1, .TurnAxis = 1, .AimYawDelta = 0.25f}, {}, kOpenGround);
        weapons.Update(kCheckStep, held, nullptr, {.Group1 = true}, {0, 5, -500}, {});
        shots += weapons.ShotsThisFrame;
        // The claw steps after the mech's own update, so the speed read next is the one left once
        // both have acted on the frame.
        grabber.Step(prey);
        fastest = std::max(fastest, std::abs(held.State().Speed));
    }
    // Exact comparisons on purpose: a held mech may not creep or turn even a little.
    CheckReport(checker,
                fmt::format("a held mech can't walk or turn: its speed {:.2f} m/s, legs turned {:.1f} degrees, "
                            "throttle {:.2f}",
                            fastest, held.State().LegHeading - heading, held.State().Throttle),
                fastest == 0 && held.State().LegHeading == heading && held.State().Throttle == 0);

    // The hold point is asked for with a fresh snapshot, as it is compared with where the mech is
    // now. The distance is horizontal only; the height is checked against LiftMeters on its own.
    const DirectX::XMFLOAT3 hold = grabber.Claw.HoldPoint(grabber.Mech.State(), prey.Target());
    const float off = std::hypot(held.State().Position.x - hold.x, held.State().Position.z - hold.z);
    CheckReport(checker,
                fmt::format("it's carried in front of the claw ({:.2f} m from the hold point, feet {:.1f} m up), "
                            "struggling {:.0f}%",
                            off, held.State().Position.y, grabber.Claw.Struggle * 100),
                off < 0.01f && std::abs(held.State().Position.y - kit.Grab.LiftMeters) < 0.01f &&
                    grabber.Claw.Struggle == 1);

    // Wrapped because the legs start at 180, where headings can jump: a torso at -170 over legs at
    // 180 is 10 degrees off, not -350.
    const float twist = Wrap180(held.State().TorsoHeading - held.State().LegHeading);
    CheckReport(
        checker,
        fmt::format("but it can still fire ({} shots) and twist (torso {:.0f} degrees off its legs)", shots, twist),
        shots >= 1 && std::abs(twist) > 5);

    grabber.Claw.Release(GrabEvent::Dropped, &held);
    // Just under 2 s, so that a sum of steps that rounds low doesn't bring an extra frame.
    DriveFor(held, 1.9999f, {.ThrottleAxis = 1});
    CheckReport(checker,
                fmt::format("dropped, it stands on the ground ({:.1f} m) and walks again ({:.1f} m/s)",
                            held.State().Position.y, held.State().Speed),
                held.State().Position.y == 0 && held.State().Speed > 0.5f && !held.State().Held);

    Grabber failing(kit);
    Prey second(medium, kGrabDistance, 0);
    failing.TryGrab(second);
    // Power is cut while the claw is holding. The claw takes notice in its update, so the Step
    // that follows is needed before the result is read.
    failing.Mech.PowerDown();
    failing.Step(second);
    CheckReport(checker, fmt::format("a holder that shuts down lets go ({})", NameOf(failing.Claw.LastEvent)),
                !failing.Claw.IsHolding() && !second.Mech.State().Held);
}

// Keeps two accounts of the crushing, the claw's own CrushTotal and what the health model lost,
// and holds both against the same expected figure.
void CheckCrush(Checker& checker, const GrabKit& kit, const MechClass& light) {
    Grabber grabber(kit);
    Prey prey(light, kGrabDistance, 0);
    grabber.TryGrab(prey);
    MechHealth health;
    health.Reset(light);
    // Adds armor and structure, so damage that has gone through the armor is still counted.
    const auto torsoLeft = [&] {
        return health.Armour[MechSection::CenterTorso][MechFacing::Front] + health.Structure[MechSection::CenterTorso];
    };
    const float whole = torsoLeft();

    int ticks = 0;
    // Each flag stays true only while all hits so far agree. With no hits they would stay true as
    // well, which is why the report also demands the exact number of ticks.
    bool fromClaw = true, onTorso = true, onFront = true, plain = true;
    const HitHandler onHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        ++ticks;
        fromClaw &= type == DamageType::Impact && weapon.Name == kit.Claw.Name;
        onTorso &= hit.Section == MechSection::CenterTorso;
        onFront &= hit.Facing == MechFacing::Front;
        plain &= weapon.Knockback == 0 && weapon.HitHeat == 0;
        // The hits go to a separate MechHealth, not to the prey, so the sums are read from there.
        ApplyMeleeHit(health, nullptr, hit, damage, type, prey.Mech.State().TorsoHeading, nullptr);
    };
    // The bound is a little under 3 because a sum that rounds to just below 3 would run one more
    // step. The hold has to outlast these 3 s, or the totals come out short.
    for (float time = 0; time < 2.9999f; time += kCheckStep) grabber.Step(prey, onHit);

    // CrushDamage is a rate per second: at 10 a second the expected loss is 30.
    const float expected = kit.Grab.CrushDamage * 3;
    CheckExpected(checker, "crush: the damage over 3 s", grabber.Claw.CrushTotal, expected, kSlack);
    CheckExpected(checker, "crush: the center torso's front armor and structure lost", whole - torsoLeft(), expected,
                  kSlack);
    // Rounding keeps a quotient such as 11.9999 from missing its tick: at 0.25 s a tick, 3 s must
    // give 12.
    CheckReport(checker,
                fmt::format("crush: {} ticks, melee from the claw ({}), the center torso ({}), its front ({}), no "
                            "shove or heat burst ({})",
                            ticks, fromClaw, onTorso, onFront, plain),
                ticks == std::lround(3 / kit.Grab.CrushTickSeconds) && fromClaw && onTorso && onFront && plain);

    Grabber scavenger(kit);
    Prey wreck(light, kGrabDistance, 0);
    wreck.IsWreck = true;
    scavenger.TryGrab(wreck);
    // The counter is shared with the handler above and has to start again from zero for the wreck.
    ticks = 0;
    const HitHandler count = [&](const Hit&, float, DamageType, const WeaponDef&) { ++ticks; };
    for (int frame = 0; frame < 120; ++frame) scavenger.Step(wreck, count);
    CheckReport(checker, fmt::format("a wreck is held ({}) but not crushed ({} ticks)", wreck.Mech.State().Held, ticks),
                wreck.Mech.State().Held && ticks == 0);
}

// ---- How a grab ends -----------------------------------------------------------------------------------------------

float HoldSecondsOf(const GrabDef& grab, float mass) {
    // Hold time falls with the square of the mass: twice the reference mass gives a lightness of
    // 0.5 and a quarter of HoldSeconds, half the mass gives four times as long until
    // MaxHoldSeconds cuts it off. The floor of 0.01 keeps a mass of zero from dividing by zero.
    const float lightness = grab.HoldReferenceMass / std::max(0.01f, mass);
    return std::min(grab.MaxHoldSeconds, lightness * lightness * grab.HoldSeconds);
}

// Times how long each class stays in the claw, first idle and then at full throttle. The classes
// must come lightest first, because each idle time is compared with the one before it.
void CheckBreakFree(Checker& checker, const GrabKit& kit, std::span<const MechClass> classes) {
    bool sorted = true;
    // Larger than any hold time, so the first class passes the order check.
    float before = 1e9f;
    for (const MechClass& mechClass : classes) {
        for (const bool struggles : {false, true}) {
            Grabber grabber(kit);
            Prey prey(mechClass, kGrabDistance, 0);
            grabber.TryGrab(prey);
            float time = 0;
            // The 30 s limit ends the loop if the claw doesn't let go; the time check then reports
            // the difference.
            for (; grabber.Claw.IsHolding() && time < 30; time += kCheckStep) {
                prey.Mech.Update(kCheckStep, {.ThrottleAxis = struggles ? 1.0f : 0.0f}, {}, kOpenGround);
                grabber.Step(prey);
            }
            // Struggling makes the hold run out StruggleRate + 1 times as fast: with a rate of 1
            // the mech is free in half the time.
            CheckExpected(
                checker,
                fmt::format("break free: a {:.0f} t {} {} after (s)", mechClass.Mass, mechClass.Name,
                            struggles ? "struggling flat out" : "not struggling"),
                time, HoldSecondsOf(kit.Grab, mechClass.Mass) / (struggles ? kit.Grab.StruggleRate + 1 : 1.0f), kSlack);
            if (struggles) {
                CheckReport(checker, fmt::format("...and is set down free ({:.1f} m up)", prey.Mech.State().Position.y),
                            !prey.Mech.State().Held && prey.Mech.State().Position.y == 0);
                // Struggling times stay out of the order check, which compares idle holds only.
                continue;
            }
            // Equal times are allowed, since two light classes may both reach MaxHoldSeconds.
            sorted &= time <= before + 0.001f;
            before = time;
        }
    }
    CheckReport(checker, "heavier targets are held for less time", sorted);
    // No simulation here: it ties the data to the 55 t light, for which the formula gives
    // HoldSeconds only if the reference mass is 55 and the cap isn't lower.
    CheckExpected(checker, "break free: the 55 t light, the reference, is held (s)", HoldSecondsOf(kit.Grab, 55),
                  kit.Grab.HoldSeconds, kSlack);
}

// Grabs and throws each class and measures the slide against the formula. As with breaking free,
// the classes must be given lightest first.
void CheckThrow(Checker& checker, const GrabKit& kit, std::span<const MechClass> classes) {
    bool sorted = true;
    float before = 1e9f;
    for (const MechClass& mechClass : classes) {
        Grabber grabber(kit);
        Prey prey(mechClass, kGrabDistance, 0);
        grabber.TryGrab(prey);
        // One step in the claw comes before the start is read, so the slide is measured from where
        // the mech is held.
        grabber.Step(prey);
        const DirectX::XMFLOAT3 start = prey.Mech.State().Position;
        const GrabTarget target = prey.Target();
        const float said = grabber.Claw.Throw(grabber.Mech.State(), {&target, 1}, nullptr);
        // The slide takes place in the thrown mech's own updates, so the grabber isn't stepped
        // again. Just under 4 s leaves it time to come to rest.
        DriveFor(prey.Mech, 3.9999f);

        const DirectX::XMFLOAT3& end = prey.Mech.State().Position;
        // The grabber looks along +z, so z is the length of the throw and x is how far it strayed.
        const float slide = end.z - start.z, aside = std::abs(end.x - start.x);
        // The share of ThrowMeters is the reference mass over the target's, kept between 0.25 and
        // 2: half the reference mass or less goes twice as far, four times or more a quarter as
        // far.
        const float expected =
            Limit(kit.Grab.ThrowReferenceMass / std::max(0.01f, mechClass.Mass), 0.25f, 2) * kit.Grab.ThrowMeters;
        CheckExpected(checker, fmt::format("throw: a {:.0f} t {} slides (m)", mechClass.Mass, mechClass.Name), slide,
                      expected, kSlack);
        // The distance Throw returns is held to 0.001, closer than the slide, which is summed over
        // many steps.
        CheckReport(checker,
                    fmt::format("...straight ahead ({:.2f} m aside), on the ground, free, as the throw said ({:.1f} "
                                "m)",
                                aside, said),
                    aside < 0.05f && end.y == 0 && !prey.Mech.State().Held && std::abs(said - expected) < 0.001f);
        // Ties pass, because classes beyond the same limit of the formula are thrown equally far.
        sorted &= slide <= before + 0.001f;
        before = slide;
    }
    CheckReport(checker, "heavier mechs are thrown less far", sorted);
}

// Does the same with a physics body in place of a mech. The target has no Mech pointer, so the
// claw has to work on the crate through the world it is given.
void CheckProps(Checker& checker, const GrabKit& kit) {
    Engine::PhysicsWorld physics;
    const std::uint32_t index = physics.AddBox({0, 0.5f, 6.5f}, {1, 1, 1});
    // Reads the body anew at each call. Its id is counted from kFirstPropId to keep props apart
    // from mechs, and its mass is divided by 1000 to get the tonnes that GrabDef uses.
    const auto crate = [&] {
        const Engine::PhysicsWorld::Body& body = physics.GetBody(index);
        return GrabTarget{.Id = kFirstPropId + static_cast<int>(index),
                          .Kind = GrabKind::Prop,
                          .Body = static_cast<int>(index),
                          .Position = body.Position,
                          .Radius = 0.5f,
                          .Mass = body.Mass / 1000};
    };
    Grabber grabber(kit);
    GrabTarget target = crate();
    const GrabResult result = grabber.Claw.TryGrab(grabber.Mech.State(), {&target, 1}, false);
    // The order matters: look where the crate is, let the claw act on it, then let physics carry
    // that out. An old snapshot would steer the claw by last frame's position.
    for (int frame = 0; frame < 120; ++frame) {
        target = crate();
        grabber.Claw.Update(kCheckStep, grabber.Mech.State(), {&target, 1}, &physics, {});
        physics.Step(kCheckStep);
    }
    target = crate();
    const DirectX::XMFLOAT3 held = target.Position, hold = grabber.Claw.HoldPoint(grabber.Mech.State(), target);
    // Height is included here, and 0.6 m is allowed instead of the mech's 1 cm, as the crate is
    // moved by the physics simulation.
    const float off = std::hypot(held.x - hold.x, held.y - hold.y, held.z - hold.z);
    CheckReport(checker,
                fmt::format("a prop ({:.2f} t crate) is grabbed ({}) and held at the claw ({:.2f} m off, {:.1f} m up)",
                            target.Mass, NameOf(result), off, held.y),
                result == GrabResult::Grabbed && off < 0.6f && held.y > 2);

    // From here on only the physics runs; the flight is measured from the position copied before
    // the throw.
    grabber.Claw.Throw(grabber.Mech.State(), {&target, 1}, &physics);
    for (int frame = 0; frame < 300; ++frame) physics.Step(kCheckStep);
    const float flown = crate().Position.z - held.z;
    CheckReport(checker, fmt::format("thrown, it flies {:.0f} m ahead", flown),
                flown > 15 && !grabber.Claw.IsHolding());
}

} // namespace

// Runs the groups one after another; they share nothing but the checker and the definitions, so
// their order is free.
void CheckClawGrab(Checker& checker, const GrabKit& kit, const MechClass& light, const MechClass& medium,
                   const MechClass& heavy) {
    CheckGrabRules(checker, kit, medium, heavy);
    CheckHold(checker, kit, medium);
    CheckCrush(checker, kit, light);
    // Lightest first, as the order check needs, so the grabber's own class has to weigh between
    // the medium and the heavy.
    CheckBreakFree(checker, kit, std::array{light, medium, kit.Grabber, heavy});
    CheckThrow(checker, kit, std::array{light, medium, heavy});
    CheckProps(checker, kit);
}
