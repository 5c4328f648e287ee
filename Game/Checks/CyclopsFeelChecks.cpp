/*
 * Measures how heavy the Cyclops feels by driving it, turning it and listening to it, mostly side
 * by side with the Medium, and returns the number of failed checks. The numbers in the class are
 * checked first, then DriveMeasurement shows whether the mech lives up to them. For the sounds, a
 * Listener steps a mech and its sound director together and keeps a log of the events, which the
 * checks count and look up by name. The last checks follow the eye of the player and of an enemy
 * onto a target and look for the events and files in the sound bank. The mechs and listeners are
 * built anew in each check, so the order of the checks matters little, but the order of the steps
 * inside one often does.
 */
#include "Checks/CyclopsChecks.h"

#include "Checks/AudioFixtures.h"
#include "Checks/ClassFixtures.h"
#include "Checks/PilotField.h"

#include "Audio/SoundSystem.h"
#include "Core/Paths.h"
#include "Mech/BodyGeometry.h"
#include "Mech/EyeTracker.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"
#include "World/MechDraws.h"

using DirectX::XMFLOAT3;

// How heavy the Cyclops feels: its numbers, its pace, and the sounds of its own.

namespace {

// ---- Numbers -------------------------------------------------------------------------------------------------------

void CheckFeelNumbers(Checker& checker, const MechClass& c, const MechClass& m, std::span<const MechClass> classes) {
    // Matching the design isn't enough: the values are also written out in the condition, so a
    // change made to both the file and CyclopsDesignClass still fails until this list follows.
    const std::string differs = DesignDifferences(c, CyclopsDesignClass());
    CheckReport(checker,
                fmt::format("Assets/Mechs/Cyclops.json carries the page's feel numbers: stride {:.1f} m, 0 -> top "
                            "{:.1f} s with a {:.2f} s wind-up, braking {:.2f} x, leg turn {:.0f} deg/s ({:.2f} x at "
                            "full speed), torso twist {:.0f} deg/s, footfall x {:.2f}, thrusters {:.2f} x distance / "
                            "{:.2f} x shake{}",
                            c.StrideLength, c.AccelerationSeconds, c.WindUpSeconds, c.BrakeFraction, c.LegTurnRate,
                            c.FullSpeedTurn, c.TorsoTwistRate, c.Footfall, c.ThrusterDistance, c.ThrusterShake,
                            differs.empty() ? "" : ", differs:" + differs),
                differs.empty() && IsNear(c.StrideLength, 5) && IsNear(c.AccelerationSeconds, 6) &&
                    IsNear(c.WindUpSeconds, 0.45f) && IsNear(c.BrakeFraction, 0.7f) && IsNear(c.LegTurnRate, 24) &&
                    IsNear(c.FullSpeedTurn, 0.65f) && IsNear(c.TorsoTwistRate, 60) && IsNear(c.Footfall, 1.2f) &&
                    IsNear(c.ThrusterDistance, 0.9f) && IsNear(c.ThrusterShake, 1.5f) && IsNear(c.TopSpeedKmh, 26) &&
                    IsNear(c.Mass, 70));
    // Steps a second at full speed. At 26 km/h, or 7.2 m/s, a 5 m stride gives 1.44.
    const auto pace = [](const MechClass& mech) { return mech.TopSpeed() / mech.StrideLength; };
    // A larger BrakeFraction is a longer stop, as CheckMeasuredDrive works out. With the top speed
    // the same, the slower pace has to come from the longer stride. The torso is the exception
    // among these: it must twist faster than the Medium's.
    CheckReport(checker,
                fmt::format("heavier on its feet than the Medium: wind-up {:.2f} vs {:.2f} s, braking {:.2f} vs {:.2f} "
                            "x, {:.2f} vs {:.2f} steps a second at the top speed, legs {:.0f} vs {:.0f} deg/s, torso "
                            "{:.0f} vs {:.0f} deg/s, the same top speed",
                            c.WindUpSeconds, m.WindUpSeconds, c.BrakeFraction, m.BrakeFraction, pace(c), pace(m),
                            c.LegTurnRate, m.LegTurnRate, c.TorsoTwistRate, m.TorsoTwistRate),
                c.WindUpSeconds > m.WindUpSeconds && c.BrakeFraction > m.BrakeFraction && pace(c) < pace(m) &&
                    m.LegTurnRate > c.LegTurnRate && c.TorsoTwistRate > m.TorsoTwistRate &&
                    m.FullSpeedTurn > c.FullSpeedTurn && c.Footfall > 1 && IsNear(c.TopSpeedKmh, m.TopSpeedKmh));
    // The names are gathered for the report and also as a guard: a list holding nothing but the
    // Cyclops would leave nothing changed, yet mustn't pass.
    std::string names, changed;
    for (const MechClass& other : classes) {
        if (other.Name == "Cyclops") continue;
        names += (names.empty() ? "" : ", ") + other.Name;
        // Compared exactly, as 1 is the neutral factor and a value merely close to it would
        // already alter the handling.
        if (other.Footfall != 1 || other.ThrusterShake != 1) changed += " " + other.Name;
    }
    CheckReport(checker,
                fmt::format("every other class ({}) keeps its footfall and thruster shake at 1 (the three classes' and "
                            "the other bonus units' handling unchanged; the boost's distance and heat are per class, "
                            "#182){}",
                            names, changed.empty() ? "" : ", not:" + changed),
                !names.empty() && changed.empty());
}

/// What a stopwatch beside the track says of a class.
struct DriveMeasurement {
    // One mech goes through all the stages in turn: 20 s at full throttle, 8 s to stop, 3 s of
    // turning and 1.2 s of twisting. The order counts, because braking needs the full speed before
    // it and the turn is meant to be measured standing.
    explicit DriveMeasurement(const MechClass& mechClass) {
        MechController mech = PlaceMech(mechClass);
        mech.SetThrottle(1);
        for (float time = 0; time < 20; time += kCheckStep) {
            DriveStep(mech);
            // Overwritten until a step would end at 0.5 s or later, so what remains is the speed
            // just before the half second.
            if (time + kCheckStep < 0.5f) EarlySpeed = mech.State().Speed;
            // The list is read after each step and its sizes are added up, so it has to hold that
            // step's footfalls alone; if it kept older ones they would be counted again.
            Footsteps += static_cast<int>(mech.State().Footsteps.size());
            // The last footstep wins, which after 20 s is one taken at top speed.
            if (!mech.State().Footsteps.empty()) Strength = mech.State().Footsteps.back().Strength;
        }
        // Without any turn input the mech drives straight along z, so z alone is the distance
        // covered.
        Distance = mech.State().Position.z;
        ToTop = mech.State().Clocks.TopSpeedSeconds;
        mech.SetThrottle(0);
        // Eight seconds leave ample room for the Cyclops's designed stop of 4.2 s before the turn
        // begins.
        DriveFor(mech, 8);
        ToStop = mech.State().Clocks.StopSeconds;
        DriveFor(mech, 3, {.TurnAxis = 1});
        TurnRate = mech.State().Clocks.Turn.Rate;
        // Asks for twice the twist the torso can do in a step, so that its own limit sets the rate
        // and not the input. In 1.2 s at 60 degrees a second it comes to 72 degrees at most.
        DriveFor(mech, 1.2f, {.AimYawDelta = 2 * mechClass.TorsoTwistRate * kCheckStep});
        TwistRate = mech.State().Clocks.Twist.Rate;
    }

    // These start at zero, so a stage that never yields a value shows up as 0 in the report and
    // misses its design number.
    float ToTop = 0, ToStop = 0, EarlySpeed = 0, TurnRate = 0, TwistRate = 0, Distance = 0, Strength = 0;
    int Footsteps = 0;
};

void CheckMeasuredDrive(Checker& checker, const MechClass& cyclops, const MechClass& medium) {
    const DriveMeasurement c(cyclops), m(medium);
    // The time to stop is a fraction of the time to speed up: 6 s * 0.7 = 4.2 s.
    const float stop = cyclops.AccelerationSeconds * cyclops.BrakeFraction;
    // The times may be 0.35 s off the design. The Medium must stop at least 0.3 s sooner, so the
    // difference is one that can be felt and not a rounding of the steps.
    CheckReport(checker,
                fmt::format("measured: 0 -> top in {:.2f} s (design {:.1f}), slower off the mark than the Medium "
                            "({:.2f} vs {:.2f} m/s after 0.5 s), full -> stop in {:.2f} s (design {:.2f}; the Medium's "
                            "{:.2f})",
                            c.ToTop, cyclops.AccelerationSeconds, c.EarlySpeed, m.EarlySpeed, c.ToStop, stop, m.ToStop),
                IsNear(c.ToTop, cyclops.AccelerationSeconds, 0.35f) && c.EarlySpeed < m.EarlySpeed &&
                    IsNear(c.ToStop, stop, 0.35f) && c.ToStop > m.ToStop + 0.3f);
    CheckReport(checker,
                fmt::format("measured: the legs turn at {:.1f} deg/s standing (design {:.0f}), the torso twists at "
                            "{:.1f} deg/s (design {:.0f})",
                            c.TurnRate, cyclops.LegTurnRate, c.TwistRate, cyclops.TorsoTwistRate),
                IsNear(c.TurnRate, cyclops.LegTurnRate, 1.5f) && IsNear(c.TwistRate, cyclops.TorsoTwistRate, 1.5f));
    // One footstep for each stride covered: 100 m with a 5 m stride would be 20. The slack of 1.5
    // steps allows for the parts of a stride at the start and at the end.
    const float expected = c.Distance / cyclops.StrideLength;
    // For the Cyclops 70 * 1.2 / 95 = 0.88. The limit at 1 means that more mass or footfall stops
    // making a difference from 95 upward.
    const float strength = Limit(cyclops.Mass * cyclops.Footfall / 95, 0, 1);
    CheckReport(checker,
                fmt::format("footsteps: {} in {:.0f} m at full throttle, one every {:.1f} m stride ({:.1f} expected; "
                            "the Medium {} in {:.0f} m); a step at top speed is {:.2f} strong (the mass x the "
                            "footfall: {:.2f}; the Medium's {:.2f})",
                            c.Footsteps, c.Distance, cyclops.StrideLength, expected, m.Footsteps, m.Distance,
                            c.Strength, strength, m.Strength),
                c.Footsteps > 0 && IsNear(static_cast<float>(c.Footsteps), expected, 1.5f) &&
                    c.Footsteps < m.Footsteps && IsNear(c.Strength, strength, 0.01f) && c.Strength > m.Strength);
}

// ---- Sounds --------------------------------------------------------------------------------------------------------

/// A director that only writes down what it would play.
struct Listener {
    // The cockpit flag tells the player's own mech (true) from one heard from outside (false). The
    // director keeps a pointer to Heard, so a Listener has to stay where it was built.
    explicit Listener(bool cockpit) : Director("", cockpit) { Director.EventLog = &Heard; }
    // With the copy deleted there is no implicit move either. A copied director would go on
    // writing into the first object's log.
    Listener(const Listener&) = delete;

    int Count(std::string_view name) const { return CountEvents(Heard, name); }
    // When the event was never heard the result is a blank record, so callers look at Name before
    // they trust the other fields, or count the events as well.
    SoundEventRecord First(std::string_view name) const {
        const auto found = std::ranges::find(Heard, name, &SoundEventRecord::Name);
        return found != Heard.end() ? *found : SoundEventRecord{};
    }
    /// Drives the mech and listens.
    void Run(MechController& mech, float seconds, const MechInput& input = {}) {
        // The director wants a weapon system; one without mounts keeps weapon sounds out of the
        // log. It is never changed, so all listeners can share it.
        static const WeaponSystem s_Unarmed;
        for (float time = 0; time < seconds; time += kCheckStep) {
            // The mech moves first, so the director sees the footsteps of this very step. Steps
            // counts them on the mech's side, which gives the checks something to hold the sounds
            // against.
            DriveStep(mech, input);
            Steps += static_cast<int>(mech.State().Footsteps.size());
            Director.Update(kCheckStep, mech.State(), s_Unarmed, nullptr, nullptr);
        }
    }

    // Declared before the director that points to it, so it is built earlier and destroyed later.
    std::vector<SoundEventRecord> Heard;
    MechSoundDirector Director;
    int Steps = 0;
};

void CheckCyclopsFootsteps(Checker& checker, const MechClass& cyclops, const MechClass& medium) {
    // The same class with only its mass and footfall lowered, so a difference in the thud can come
    // from nothing else.
    MechClass light = cyclops;
    light.Mass = 50;
    light.Footfall = 1;
    Listener own(false), standard(false), lighter(false);
    // as_const gives the third pair the same type as the first two, whose classes are const
    // already; a braced list in a loop needs one type throughout.
    for (const auto& [listener, mechClass] :
         {std::pair{&own, &cyclops}, std::pair{&standard, &medium}, std::pair{&lighter, &std::as_const(light)}}) {
        MechController mech = PlaceMech(*mechClass);
        mech.SetThrottle(1);
        listener->Run(mech, 12);
    }
    const int steps = own.Count("CyclopsFootstep"), thuds = own.Count("GroundThud"), hisses = own.Count("MechHiss");
    // Footstep, thud and hiss must each match the steps the mech reported, so neither a lost sound
    // nor a doubled one gets by. All of them need a position, since this mech is heard from
    // outside.
    CheckReport(checker,
                fmt::format("a Cyclops's {} steps play its own footstep and the ground's thud at the foot ({} and {}, "
                            "no standard footstep: {}), with the hiss ({})",
                            own.Steps, steps, thuds, own.Count("MechFootstep"), hisses),
                own.Steps > 0 && steps == own.Steps && thuds == own.Steps && hisses == own.Steps &&
                    own.Count("MechFootstep") == 0 && std::ranges::all_of(own.Heard, &SoundEventRecord::HasPosition));
    CheckReport(checker,
                fmt::format("the Medium's {} steps play the standard footstep as before ({}), no Cyclops footstep or "
                            "thud ({}, {})",
                            standard.Steps, standard.Count("MechFootstep"), standard.Count("CyclopsFootstep"),
                            standard.Count("GroundThud")),
                standard.Steps > 0 && standard.Count("MechFootstep") == standard.Steps &&
                    standard.Count("CyclopsFootstep") == 0 && standard.Count("GroundThud") == 0);
    // The first thud of each run is compared, so both come from the same point of the same drive.
    // By mass times footfall it is 84 against 50, and the heavier one must be over 1.2 times as
    // loud and lower in pitch.
    const SoundEventRecord thud = own.First("GroundThud"), soft = lighter.First("GroundThud");
    CheckReport(checker,
                fmt::format("the ground thud scales with the mass: {:.2f} at {:.0f} t (x {:.1f} footfall), {:.2f} for "
                            "a 50 t mech of the same class, and it is lower",
                            thud.Volume, cyclops.Mass, cyclops.Footfall, soft.Volume),
                !thud.Name.empty() && !soft.Name.empty() && thud.Volume > 1.2f * soft.Volume &&
                    soft.Pitch > thud.Pitch && cyclops.Footfall * cyclops.Mass > 75);
}

void CheckOwnServo(Checker& checker, const MechClass& cyclops, const MechClass& medium) {
    // Twists for half a second at twice the torso's rate, so it is still turning when the loop is
    // asked about. After a longer run the torso might have reached its end and the servo gone
    // quiet.
    const auto twist = [](const MechClass& mechClass, Listener& listener) {
        MechController mech = PlaceMech(mechClass);
        listener.Run(mech, 0.5f, {.AimYawDelta = 2 * mechClass.TorsoTwistRate * kCheckStep});
        return listener.Director.Servo.Playing;
    };
    Listener cockpit(true), world(false), mediumCockpit(true), mediumWorld(false);
    const bool runs = twist(cyclops, cockpit), runsOutside = twist(cyclops, world);
    const SoundEventRecord inside = cockpit.First("CyclopsServo"), outside = world.First("CyclopsServo");
    // One start in the log means that the loop was held and not started again at each step. From
    // outside it has to sit at the torso: 0.6 * 12.5 = 7.5 m up, give or take half a meter.
    CheckReport(checker,
                fmt::format("twisting the torso in a Cyclops starts its own servo loop: in the cockpit ({}, 2D), at "
                            "the torso for an enemy's ({}, 3D at {:.1f} m up); not the standard servo ({})",
                            YesNo(!inside.Name.empty()), YesNo(!outside.Name.empty()), outside.Position.y,
                            cockpit.Count("TorsoServo")),
                runs && runsOutside && inside.Loop && !inside.HasPosition && cockpit.Count("CyclopsServo") == 1 &&
                    outside.Loop && outside.HasPosition && IsNear(outside.Position.y, 0.6f * cyclops.Height, 0.5f) &&
                    cockpit.Count("TorsoServo") == 0 && world.Count("TorsoServo") == 0);
    // The standard servo belongs to the cockpit alone, so from outside the Medium must neither log
    // a servo nor report one as playing.
    const bool mediumRuns = twist(medium, mediumCockpit), mediumOutside = twist(medium, mediumWorld);
    CheckReport(checker,
                fmt::format("the Medium's servo is as before: the standard loop in the cockpit ({}), nothing from an "
                            "enemy's ({} sounds)",
                            mediumCockpit.Count("TorsoServo"), mediumWorld.Heard.size()),
                mediumRuns && mediumCockpit.Count("TorsoServo") == 1 && mediumCockpit.Count("CyclopsServo") == 0 &&
                    !mediumOutside && mediumWorld.Count("TorsoServo") == 0 && mediumWorld.Count("CyclopsServo") == 0);
}

void CheckVernierHops(Checker& checker, const MechClass& cyclops) {
    // Both listeners below belong to the player's mech; only the view differs, and that is what
    // decides about the rumble.
    const auto hop = [&](Listener& listener, bool cockpitView) {
        MechController mech = PlaceMech(cyclops);
        mech.SetWalkerMode(DriveMode::Game); // only the game's own drive hops
        listener.Director.InCockpitView = cockpitView;
        for (int i = 0; i < 2; ++i) {
            // The push scales with the class's thruster distance, 8 * 0.9 = 7.2 here. A second of
            // listening follows each hop, so the second one gives sounds of its own.
            mech.Knock(8 * cyclops.ThrusterDistance, 0, -1, 0.5f);
            listener.Run(mech, 1);
        }
    };
    Listener cockpit(true), chase(true);
    hop(cockpit, true);
    hop(chase, false);
    const SoundEventRecord thrust = cockpit.First("VernierThrust"), rumble = cockpit.First("CabinRumble");
    // The mech faces along z, so a negative z is behind it; the thrusters must be heard more than
    // 1.5 m back. The rumble has no position because it is all around the player.
    CheckReport(checker,
                fmt::format("two vernier hops in the cockpit view: the thrusters at the pack each time ({}, 3D, {:.1f} "
                            "m behind the feet) and the cabin's rumble ({}, 2D)",
                            cockpit.Count("VernierThrust"), -thrust.Position.z, cockpit.Count("CabinRumble")),
                cockpit.Count("VernierThrust") == 2 && thrust.HasPosition && thrust.Position.z < -1.5f &&
                    cockpit.Count("CabinRumble") == 2 && !rumble.HasPosition);
    CheckReport(checker,
                fmt::format("the same in the chase view: the thrusters ({}), no rumble ({})",
                            chase.Count("VernierThrust"), chase.Count("CabinRumble")),
                chase.Count("VernierThrust") == 2 && chase.Count("CabinRumble") == 0);
}

void CheckCabinAmbience(Checker& checker, const MechClass& cyclops, const MechClass& medium) {
    Listener listener(true);
    MechController mech = PlaceMech(cyclops);
    // Mech and director carry on from call to call, so each call is a change of view in one
    // sitting and not a fresh start.
    const auto sit = [&](bool cockpitView) {
        listener.Director.InCockpitView = cockpitView;
        listener.Run(mech, 0.3f);
        return listener.Director.Ambience.Playing;
    };
    // The chase view has to come first: the count taken right after it shows that nothing started
    // before the player sat down.
    const bool before = sit(false);
    const int early = listener.Count("CabinAmbience");
    const bool inside = sit(true);
    const SoundEventRecord first = listener.First("CabinAmbience");
    // Declarators are worked out from left to right, so the player leaves the cockpit view first
    // and then returns.
    const bool after = sit(false), again = sit(true);
    const int starts = listener.Count("CabinAmbience");
    // Two starts for two entries: the loop is logged when it begins, not while it goes on, and
    // leaving the view must end it or the return wouldn't start it again.
    CheckReport(checker,
                fmt::format("the monitor cockpit's ambience loops while the player sits in a Cyclops's cockpit view "
                            "({}), not in the chase view ({}), off again on leaving it ({}), back on returning ({} "
                            "starts)",
                            YesNo(inside), before ? "heard" : "quiet", YesNo(!after), starts),
                !before && early == 0 && inside && first.Loop && !first.HasPosition && !after && again && starts == 2);

    Listener other(true);
    MechController standard = PlaceMech(medium);
    other.Director.InCockpitView = true;
    other.Run(standard, 0.3f);
    CheckReport(checker,
                fmt::format("the Medium's cockpit view has no such ambience ({})", other.Count("CabinAmbience")),
                !other.Director.Ambience.Playing && other.Count("CabinAmbience") == 0);
}

void CheckHeatAxe(Checker& checker, const MechClass& cyclops, const WeaponDef& axe) {
    MechController mech = PlaceMech(cyclops);
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(axe, MechSection::LeftArm, 3)});
    Listener listener(false);
    // The button is down in the first step only, where time is exactly 0, so each call is a single
    // swing. The result is the running total of ignitions, not those of this call.
    const auto swing = [&](float seconds) {
        for (float time = 0; time < seconds; time += kCheckStep) {
            weapons.Update(kCheckStep, mech, nullptr, {.Melee = time == 0}, {}, {});
            listener.Director.Update(kCheckStep, mech.State(), weapons, nullptr, nullptr);
        }
        return listener.Count("HeatAxeIgnite");
    };
    // The first wait outlasts the cooldown by half a second, so the second swing isn't refused.
    // The second lasts 6.5 s, longer than the 5 s after which the axe is put away, so the third
    // has to ignite it again. The totals therefore go 1, 1, 2.
    const int first = swing(std::max(2.0f, axe.CooldownSeconds + 0.5f)), second = swing(6.5f), third = swing(1);
    const int swings = listener.Count("HeatAxeFire");
    const SoundEventRecord ignition = listener.First("HeatAxeIgnite");
    // The mech is never stepped in this check, so the arm is still where it was when the axe
    // ignited.
    const XMFLOAT3 arm = BodyPoint(mech.State(), MechSection::LeftArm);
    const float off = std::hypot(ignition.Position.x - arm.x, ignition.Position.y - arm.y, ignition.Position.z - arm.z);
    CheckReport(checker,
                fmt::format("the heat axe ignites as it comes out, at the left arm ({} after the first swing, {} after "
                            "a second within {:.0f} s, {} after one once it was put away); the swings' own sound each "
                            "time ({})",
                            first, second, 5.0f, third, swings),
                first == 1 && second == 1 && third == 2 && swings == 3 && ignition.HasPosition && off < 0.5f);
}

// ---- The eye -------------------------------------------------------------------------------------------------------

/// The eye searches for a second, then finds a target 50 degrees to its right.
struct EyeRun {
    EyeRun(const MechClass& cyclops, bool cockpitView) : Sounds(true) {
        Sounds.Director.InCockpitView = cockpitView;
        MechController mech = PlaceMech(cyclops);
        const WeaponSystem unarmed;
        // Only the target's place on the ground comes from the distance and bearing; its height is
        // set to 8 m, a little below the eye at 11.5 m.
        const XMFLOAT3 ground = PointAt(100, 50), target{ground.x, 8, ground.z};
        // The eye is tracked before the director hears of it, so a lock is sounded in the step
        // where it happens.
        const auto look = [&](EyeTracker& eye, bool hasTarget) {
            TrackEye(eye, kCheckStep, 0, {0, 11.5f, 0}, hasTarget ? std::optional(target) : std::nullopt);
            Sounds.Director.Update(kCheckStep, mech.State(), unarmed, nullptr, &eye);
        };
        // Two trackers: the one that searches ends wherever its sweep took it, while the other
        // starts from rest, so the time to the target doesn't depend on the sweep.
        EyeTracker searching, eye;
        for (float time = 0; time < 1; time += kCheckStep) {
            look(searching, false);
            // Remembers whether the servo played at any time during the search, as a single look
            // at the end could fall into a pause.
            ServoRan |= Sounds.Director.EyeServo.Playing;
        }
        SearchGlow = EyeGlow(searching);
        for (float time = 0; time < 1; time += kCheckStep) {
            look(eye, true);
            Fastest = std::max(Fastest, std::abs(eye.TurnSpeed));
            // The values below are overwritten at each landing. Landings tells whether there was
            // just one, and the check insists on that.
            if (!eye.JustLocked) continue;
            ++Landings;
            // Counted to the end of the step in which the eye landed.
            LandTime = time + kCheckStep;
            Flash = eye.LockPulse;
            LandGlow = EyeGlow(eye);
        }
        SettledGlow = EyeGlow(eye);
        ServoOn = Sounds.Director.EyeServo.Playing;
    }

    Listener Sounds;
    // A LandTime of -1 means that the eye never landed; the check asks for 0 or more before it
    // looks at the upper limit.
    float LandTime = -1, Flash = 0, LandGlow = 0, SettledGlow = 0, SearchGlow = 0, Fastest = 0;
    int Landings = 0;
    bool ServoRan = false, ServoOn = false;
};

void CheckPlayerEye(Checker& checker, const MechClass& cyclops) {
    const EyeRun cockpit(cyclops, true), chase(cyclops, false);
    // At 900 degrees a second the 50 degrees take 0.056 s, within the 0.1 s allowed. The glow goes
    // from 3 while searching to 10 on landing and back to 6, so the flash stands out from both.
    CheckReport(checker,
                fmt::format("the player's eye snaps onto the lock: on a target 50 degrees right at {:.2f} s (at {:.0f} "
                            "deg/s), landing once ({}), its glow flashing from {:.1f} to {:.1f} ({:.1f} searching) and "
                            "settling at {:.1f}",
                            cockpit.LandTime, cockpit.Fastest, cockpit.Landings, 6.0f, cockpit.LandGlow,
                            cockpit.SearchGlow, cockpit.SettledGlow),
                cockpit.LandTime >= 0 && cockpit.LandTime <= 0.1f && IsNear(cockpit.Fastest, 900, 1) &&
                    cockpit.Landings == 1 && IsNear(cockpit.Flash, 1) && IsNear(cockpit.LandGlow, 10) &&
                    IsNear(cockpit.SettledGlow, 6) && IsNear(cockpit.SearchGlow, 3));
    const int snaps = cockpit.Sounds.Count("MonoEyeSnap");
    CheckReport(checker,
                fmt::format("in the cockpit view its track servo runs while it sweeps ({}) and stops on the target "
                            "({}); the snap sounds once, in the cockpit ({})",
                            YesNo(cockpit.ServoRan), cockpit.ServoOn ? "still on" : "off", snaps),
                cockpit.ServoRan && !cockpit.ServoOn && cockpit.Sounds.Count("MonoEyeServo") > 0 && snaps == 1 &&
                    !cockpit.Sounds.First("MonoEyeSnap").HasPosition);
    // The snap is kept in the chase view while the servo isn't, so the view silences one and not
    // the other.
    CheckReport(checker,
                fmt::format("in the chase view no servo ({}) but the snap ({})", chase.Sounds.Count("MonoEyeServo"),
                            chase.Sounds.Count("MonoEyeSnap")),
                !chase.ServoRan && chase.Sounds.Count("MonoEyeServo") == 0 && chase.Sounds.Count("MonoEyeSnap") == 1);
}

void CheckEnemyEye(Checker& checker, const MechClass& cyclops) {
    PilotField field(PointAt(200, 50), 180);
    EnemyMech& enemy = field.AddEnemy(cyclops, CyclopsLoadout());
    // A fixed seed, made from the enemy's id, gives the same run each time.
    enemy.Weapons.Reseed(enemy.Id + 1900);
    const MechState& mech = enemy.Controller.State();
    Listener listener(false);
    // The times start at -1 for not yet, as 0 is a valid time: the enemy may see the player in the
    // first step.
    float seen = -1, landed = -1, flash = 0, off = 0;
    int landings = 0;
    for (float time = 0; time < 4; time += kFieldStep) {
        field.Step();
        listener.Director.Update(kFieldStep, mech, enemy.Weapons, nullptr, &enemy.Eye);
        if (enemy.Pilot.Foe.Seen && seen < 0) seen = time;
        // JustLocked adds 0 or 1. This stands before the continue so that later landings are
        // counted too, although only the first one is recorded below.
        landings += enemy.Eye.JustLocked;
        if (!enemy.Eye.JustLocked || landed >= 0) continue;
        landed = time;
        flash = enemy.Eye.LockPulse;
        // 50 degrees is the player's bearing. The torso must still be more than 20 off it when the
        // eye lands, which shows that the eye got there on its own and wasn't carried by the
        // torso.
        off = std::abs(Wrap180(mech.TorsoHeading - 50));
    }
    const SoundEventRecord snap = listener.First("MonoEyeSnap");
    const int snaps = listener.Count("MonoEyeSnap");
    // seen has to be tested by itself: if nothing happened at all, both times would be -1 and
    // their difference of 0 would look like an instant lock. The snap belongs at the head, 0.92 of
    // the height, or 11.5 m on a mech standing 12.5 m tall.
    CheckReport(checker,
                fmt::format("the enemy's eye snaps onto the player: it sees it (50 degrees right, 200 m) at {:.2f} s "
                            "and the eye lands {:.2f} s later, flashing ({:.2f}), the torso still {:.0f} degrees off; "
                            "the snap is heard once at its head ({}, {:.1f} m up)",
                            seen, landed - seen, flash, off, snaps, snap.Position.y),
                seen >= 0 && landed >= seen && landed - seen <= 0.1f && IsNear(flash, 1) && off > 20 && snaps == 1 &&
                    snap.HasPosition && IsNear(snap.Position.y, 0.92f * mech.CurrentHeight() + mech.Position.y, 0.5f) &&
                    landings == 1 && enemy.Eye.Locked);
}

// ---- The bank ------------------------------------------------------------------------------------------------------

void CheckFeelBank(Checker& checker) {
    const std::filesystem::path bank = Engine::FindAssetPath("Sounds/sounds.json");
    // Without the bank there is nothing to load or list, so this one failure replaces the other
    // checks of the section.
    if (bank.empty()) return CheckReport(checker, "the sound bank is found (Assets/Sounds/sounds.json)", false);
    Engine::SoundSystem system(48000, 64);
    std::vector<std::string> messages;
    const bool loaded = system.LoadBankFile(bank, messages);
    // Each event with whether it has to loop. The sounds held for as long as something lasts do;
    // the single hits don't, and would never end if the bank made them.
    constexpr std::pair<const char*, bool> kEvents[] = {
        {"CyclopsFootstep", false}, {"GroundThud", false},   {"CyclopsServo", true},
        {"VernierThrust", false},   {"CabinRumble", false},  {"MonoEyeServo", true},
        {"MonoEyeSnap", false},     {"CabinAmbience", true}, {"HeatAxeIgnite", false}};
    std::string missing, wrong;
    for (const auto& [name, loops] : kEvents) {
        const Engine::SoundDef* sound = system.Bank.Find(name);
        // An event listed without any files would be silent, so it counts as missing.
        if (!sound || sound->Files.empty())
            missing += fmt::format(" {}", name);
        else if (sound->Loop != loops)
            wrong += fmt::format(" {}", name);
    }
    // Any message from the loader fails the check, even if all nine events turned out right.
    CheckReport(checker,
                fmt::format("the feel's 9 events are in the bank (the servos and the ambience looping){}{}",
                            missing.empty() ? "" : ", missing:" + missing,
                            wrong.empty() ? "" : ", wrong loop:" + wrong),
                loaded && messages.empty() && missing.empty() && wrong.empty());

    constexpr std::string_view kNew[] = {"cyclops_footstep.wav", "vernier_thrust.wav", "cabin_ambience_loop.wav",
                                         "heat_axe_ignite.wav"};
    std::size_t total = 0, added = 0;
    int files = 0, found = 0;
    for (const SoundFile& file : ListSoundFiles(bank.parent_path())) {
        // Music is left out before anything is added up, so it uses none of the effects' budget.
        if (file.IsMusic()) continue;
        ++files;
        total += file.Bytes;
        if (std::ranges::find(kNew, file.Name) == std::end(kNew)) continue;
        ++found;
        added += file.Bytes;
    }
    CheckReport(checker,
                fmt::format("the 4 new sound files add {} KB; the sound effects are {} files, {} KB of the {} KB "
                            "budget ({} KB left)",
                            added / 1024, files, total / 1024, kSoundBudget / 1024,
                            total < kSoundBudget ? (kSoundBudget - total) / 1024 : 0),
                found == 4 && total <= kSoundBudget);
}

} // namespace

int RunCyclopsFeelChecks(const CheckRun& run) {
    Checker checker{"CyclopsFeel"};
    const MechClass* found = FindClass(run.Classes, "Cyclops");
    CheckReport(checker, "the Cyclops class loads (Assets/Mechs/Cyclops.json)", found);
    // Falls back on the design when the class didn't load, so the remaining checks still run; the
    // failure is already counted.
    const MechClass cyclops = found ? *found : CyclopsDesignClass(), medium = run.Medium();
    CheckFeelNumbers(checker, cyclops, medium, run.Classes);
    CheckMeasuredDrive(checker, cyclops, medium);
    CheckCyclopsFootsteps(checker, cyclops, medium);
    CheckOwnServo(checker, cyclops, medium);
    CheckVernierHops(checker, cyclops);
    CheckCabinAmbience(checker, cyclops, medium);
    // A weapon file that doesn't load costs one failure and the axe's own check, and the rest of
    // the suite goes on.
    if (const std::optional<WeaponDef> axe = LoadWeaponDef("HeatAxe"))
        CheckHeatAxe(checker, cyclops, *axe);
    else
        CheckReport(checker, "the heat axe's file loads (Assets/Weapons/HeatAxe.json)", false);
    CheckPlayerEye(checker, cyclops);
    CheckEnemyEye(checker, cyclops);
    CheckFeelBank(checker);
    if (checker.Failures == 0) LogGame("CyclopsFeel: all checks pass");
    // The failure count is the result, so 0 means that all passed.
    return checker.Failures;
}
