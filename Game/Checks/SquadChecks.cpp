/*
 * Tests the wingmen from the bottom up: tuning numbers and key bindings, formation points, the
 * order radial, fire and target rules, radio texts, and last whole fights. The early checks call
 * the order functions directly with a set of orders, a leader and a tuning. The fights use
 * SquadSim, which calls the same functions on each step and hands the resulting directive to a
 * simulated mech. Within a check one object is often changed from one assertion to the next, so
 * their sequence matters.
 */
#include "Checks/AiChecks.h"
#include "Checks/AudioFixtures.h"
#include "Checks/KyrellRig.h"
#include "Checks/PilotArena.h"

#include "AI/PilotMath.h"
#include "AI/WingmanSquad.h"
#include "Core/Paths.h"
#include "Mech/Loadout.h"
#include "Mech/Melee.h"

using DirectX::XMFLOAT3;

// The player's wingmen: their numbers, their orders, and short fights of one of them.

namespace {

// Compares x and z one by one and ignores the height. The slack covers the rounding of values like
// kSlot.
bool IsAt(const XMFLOAT3& point, float x, float z, float slack = 0.05f) {
    return std::abs(point.x - x) <= slack && std::abs(point.z - z) <= slack;
}
constexpr float kSlot = 21.213203f; ///< 30 m at 45 degrees.

void CheckSquadTuning(Checker& checker, std::span<const MechClass> classes) {
    // Exact comparison works because these defaults are whole numbers. Whoever changes a default
    // has to change it here and in both profile files, which are compared with the defaults below.
    const KyrellWingmenTuning defaults;
    CheckReport(checker,
                "the squad defaults are the research's (wedge 30 m / 45 deg, repath 2 s, scatter 40 m, retreat 100 m, "
                "engage 300 m, friendly fire 1, 2 wingmen)",
                defaults.FormationMeters == 30 && defaults.FormationAngleDegrees == 45 &&
                    defaults.FormationRepathSeconds == 2 && defaults.ScatterMeters == 40 &&
                    defaults.RetreatMeters == 100 && defaults.EngageMeters == 300 && defaults.FriendlyFire == 1 &&
                    defaults.Wingmen == 2);
    std::vector<std::string> keys;
    KyrellWingmenTuning::Keys(keys);
    // A new tunable changes this count, and it also needs an entry in both profile files and a
    // slider.
    CheckReport(checker, fmt::format("the squad tuning has {} keys", keys.size()), keys.size() == 21);

    KyrellScene scene(classes);
    for (const char* name : {kFaithfulProfile, kModernProfile}) {
        const bool listed = scene.Profiles.Find(name) >= 0;
        // Selects only a profile that was found. Without a model the rest of this round is
        // skipped, as it reads the model's tuning.
        KyrellControlModel* model = listed ? scene.Select(name) : nullptr;
        CheckReport(checker, fmt::format("{} loads and selects", name), listed);
        CheckReport(checker, fmt::format("{} selects a kyrell model", name), model != nullptr);
        if (!model) continue;
        const Engine::JsonValue& file = scene.Profile(name).Tuning;
        // Looks in the file's JSON itself, so a key that is absent shows up even when the model's
        // number equals the default.
        const auto missing = std::ranges::count_if(keys, [&](const std::string& key) { return !file.Find(key); });
        CheckReport(checker,
                    fmt::format("{}'s file names every squad tunable ({} keys){}", name, keys.size(),
                                missing ? fmt::format(", {} missing", missing) : ""),
                    missing == 0);
        CheckReport(checker, fmt::format("{}'s squad numbers are the defaults", name),
                    model->Tuning().Wingmen == defaults);

        const std::vector<TuningSlider> sliders = model->TuningSliders();
        // Each key needs a slider of the same name. The test against end() comes first, so a
        // missing slider fails the check instead of being read.
        const bool shown = std::ranges::all_of(keys, [&](const std::string& key) {
            const auto slider = std::ranges::find_if(sliders, [&](const TuningSlider& s) { return s.Key == key; });
            return slider != sliders.end() && slider->DefaultValue >= slider->MinValue &&
                   slider->DefaultValue <= slider->MaxValue;
        });
        CheckReport(
            checker,
            fmt::format("{}: every squad tunable is a panel slider ({}) with its default in range", name, keys.size()),
            shown);
    }
    const bool bound = std::ranges::all_of(
        std::initializer_list<const char*>{"OrderRadial", "OrderAttack", "OrderRally", "OrderScatter", "OrderHalt",
                                           "OrderRetreat", "OrderFireAtWill", "TeamNext", "TeamPrevious", "OrderPick"},
        [&](const char* name) { return !HasNoBinding(scene.Input, name); });
    CheckReport(checker, "the Kyrell map binds the radial, the six order keys, the team keys and the d-pad pick",
                bound);
}

// Most points are worked out for a leader at the origin with heading 0, so that ahead is +z and
// right is +x. Changes to the leader's heading and shutdown are undone after use because the later
// checks count on this.
void CheckFormations(Checker& checker) {
    const KyrellWingmenTuning tuning;
    WingmanOrders orders;
    LeaderState leader;
    // A missing slot turns into the origin, which is not among the points expected, so it fails
    // the check.
    const auto slot = [&](int i, int n) { return FormationSlot(orders, i, n, leader, tuning).value_or(XMFLOAT3{}); };
    const auto goal = [&](int i, int n) {
        return WingmanDirective(orders, i, n, leader, 0, tuning).Post.value_or(XMFLOAT3{});
    };

    // Wingmen take turns left and right, and the third starts a second row on the left: (-21.2,
    // -21.2), (21.2, -21.2), then (-42.4, -42.4).
    const XMFLOAT3 first = slot(0, 3);
    CheckReport(checker,
                fmt::format("wingman 1's slot is 30 m behind-left at 45 degrees ({:.1f}, {:.1f}), wingman 2's "
                            "behind-right, 3's twice as far",
                            first.x, first.z),
                IsAt(first, -kSlot, -kSlot) && IsAt(slot(1, 3), kSlot, -kSlot) &&
                    IsAt(slot(2, 3), -2 * kSlot, -2 * kSlot));
    // Facing +x, behind is -x and left is +z, so (-21.2, -21.2) turns into (-21.2, 21.2).
    leader.Heading = 90;
    CheckReport(checker, "the slot turns with the leader's legs (facing +x: behind-left is -x, +z)",
                IsAt(slot(0, 1), -kSlot, kSlot));
    leader.Heading = 0;

    leader.ShutDown = true;
    const float ahead = tuning.CoverMeters, apart = tuning.SpreadMeters;
    // The threat lies along +x, so the cover points sit at x = CoverMeters, with half of
    // SpreadMeters to each side in z. Without a threat the leader's heading decides, and a single
    // wingman stands straight ahead on +z.
    const XMFLOAT3 threat{200, 0, 0};
    const XMFLOAT3 one = CoverPoint(0, 2, leader, threat, tuning), two = CoverPoint(1, 2, leader, threat, tuning);
    CheckReport(checker,
                fmt::format("covering a shut-down leader (#187): {:.0f} m toward the threat, {:.0f} m apart ({:.1f}, "
                            "{:.1f} / {:.1f}, {:.1f}); no threat: ahead",
                            ahead, apart, one.x, one.z, two.x, two.z),
                IsAt(one, ahead, apart / 2) && IsAt(two, ahead, -apart / 2) &&
                    IsAt(CoverPoint(0, 1, leader, {}, tuning), 0, ahead));
    leader.ShutDown = false;

    orders.Reset(tuning);
    CheckReport(checker, "the starting orders are Rally, >ATTACK, weapons free",
                orders.Order == SquadOrder::Rally && orders.Code == AdvanceCode::Attack && orders.FireAtWill);
    CheckReport(checker, "Rally's goal is the formation slot", IsAt(goal(0, 1), -kSlot, -kSlot));
    orders.Order = SquadOrder::Scatter;
    // Only the distance of 40 m and the quarter behind-left are tested, which leaves the exact
    // angle open.
    const XMFLOAT3 third = goal(2, 3);
    CheckReport(checker, "Scatter spreads to 40 m: left, right, then behind-left",
                IsAt(goal(0, 3), -40, 0) && IsAt(goal(1, 3), 40, 0) &&
                    std::abs(std::hypot(third.x, third.z) - 40) <= 0.05f && third.x < -1 && third.z < -1);
    orders.Order = SquadOrder::Retreat;
    // The line is centered on the leader: two wingmen 12 m apart stand at x = -6 and 6.
    CheckReport(checker, "Retreat is a line 100 m behind the leader, 12 m apart",
                IsAt(goal(0, 2), -6, -100) && IsAt(goal(1, 2), 6, -100));
    orders.Order = SquadOrder::MoveTo;
    // The same spread, but around the mark: 100 - 6 = 94 and 100 + 6 = 106.
    orders.Mark = {100, 0, 200};
    CheckReport(checker, "Move to the mark spreads across the mark",
                IsAt(goal(0, 2), 94, 200) && IsAt(goal(1, 2), 106, 200));
    // Leaves its order set in the shared orders, which is why they are reset before the pace
    // checks.
    const auto sendsNowhere = [&](SquadOrder order) {
        orders.Order = order;
        return !WingmanDirective(orders, 0, 1, leader, 0, tuning).Post;
    };
    CheckReport(checker, "Halt and Attack send nowhere (they stand, or go for the target)",
                sendsNowhere(SquadOrder::Halt) && sendsNowhere(SquadOrder::Attack));

    orders.Reset(tuning);
    leader.PaceShare = 0.5f;
    KyrellWingmenTuning free = tuning;
    free.MatchPace = 0;
    const float near = PaceCap(orders, leader, 5, tuning);
    // Near the slot the cap is 0.5 + 0.15 = 0.65. At 60 m behind, or with MatchPace at 0, a
    // wingman may go at full speed.
    bool paces =
        IsNear(near, 0.65f) && PaceCap(orders, leader, 60, tuning) == 1 && PaceCap(orders, leader, 5, free) == 1;
    leader.PaceShare = 0.1f;
    // 0.1 + 0.15 would be 0.25, so the lower bound of a third applies.
    paces &= IsNear(PaceCap(orders, leader, 5, tuning), 1 / 3.0f);
    orders.Pace = SquadPace::Walk;
    // The leader's share is still 0.1 here, so the 0.5 can come only from the walk order.
    paces &= PaceCap(orders, leader, 5, tuning) == 0.5f;
    CheckReport(checker,
                fmt::format("the pace cap near the slot is the leader's share + 0.15 ({:.2f}), 1 when 60 m behind, 1 "
                            "with matchPace off, 0.5 for #121's walk, 1/3 at least",
                            near),
                paces);
}

void CheckRadial(Checker& checker) {
    using Input = SquadOrderRadial::Input;
    const KyrellWingmenTuning tuning;
    bool picksAll = true;
    std::vector<SquadCommand> picks;
    // kNoSlice is the number just past the last slice, so it serves as the end of the loop.
    for (int slice = 0; slice < SquadOrderRadial::kNoSlice; ++slice) {
        SquadOrderRadial radial;
        // Sine for x and cosine for y make the angle run clockwise from the top: slice 2 is 90
        // degrees, the stick at (1, 0), which is Halt.
        const float angle = static_cast<float>(slice) * 45 * kRadiansPerDegree;
        radial.Update({.Held = true, .StickX = std::sin(angle), .StickY = std::cos(angle), .Dt = 0.1f}, tuning);
        // An input without Held is the release, and the pick is reported by that update alone.
        const auto result = radial.Update({.Dt = 0.1f}, tuning);
        picksAll &= result.Picked && result.Slice == slice;
        picks.push_back(static_cast<SquadCommand>(result.Slice));
    }
    CheckReport(checker,
                "each of the eight slices is picked by its angle clockwise from the top (attack up, halt right, "
                "retreat down, code left)",
                picksAll && picks[0] == SquadCommand::Attack && picks[2] == SquadCommand::Halt &&
                    picks[4] == SquadCommand::Retreat && picks[6] == SquadCommand::ToggleCode);

    // From here on one radial is carried through a whole press, so each update starts from the
    // state the last one left.
    SquadOrderRadial radial;
    radial.Update({.Held = true, .Dt = 0.1f}, tuning);
    CheckReport(checker, "holding opens the radial with nothing picked",
                radial.Open && radial.Slice == SquadOrderRadial::kNoSlice);
    radial.Update({.Held = true, .StickY = 0.3f, .Dt = 0.1f}, tuning);
    CheckReport(checker, "the stick inside the dead zone (0.3 of 0.5) picks nothing",
                radial.Slice == SquadOrderRadial::kNoSlice);
    radial.Update({.Held = true, .StickY = 1, .Dt = 0.1f}, tuning);
    const int lit = radial.Slice;
    // The stick is back at the center while the button is still held; the slice lit before has to
    // stay.
    radial.Update({.Held = true, .Dt = 0.1f}, tuning);
    const int kept = radial.Slice;
    const auto picked = radial.Update({.Dt = 0.1f}, tuning);
    CheckReport(checker,
                "the stick up lights Attack, the pick holds when the stick is let go, and the release "
                "confirms it",
                lit == 0 && kept == 0 && picked.Picked && picked.Slice == 0);

    // Held for a time without a pick.
    const auto hold = [&](float seconds, const Input& input, bool consumed) {
        // Splits the time between the press and the release: a tap of 0.1 s is 0.05 s in each
        // update. Consumed is set between the two, as a key order given during the hold would do.
        SquadOrderRadial held;
        Input pressed = input;
        pressed.Held = true;
        pressed.Dt = seconds / 2;
        held.Update(pressed, tuning);
        held.Consumed = consumed;
        return held.Update({.Dt = seconds / 2}, tuning);
    };
    constexpr float kTap = 0.1f;
    const auto tap = hold(kTap, {}, false), longHold = hold(1, {}, false);
    CheckReport(checker, fmt::format("a tap ({:.2f} s, nothing picked) repeats the last order", kTap),
                tap.Tap && !tap.Picked);
    CheckReport(checker, "a long hold with nothing picked cancels", !longHold.Tap && !longHold.Picked);
    // Held for 0.5 s, and the 5 degrees come in a single update, past the 4 that are needed.
    const auto mouse = hold(0.5f, {.MouseX = 5}, false);
    CheckReport(checker, "the mouse moved 5 degrees right (past 4) picks Halt",
                mouse.Picked && mouse.Slice == static_cast<int>(SquadCommand::Halt));
    // As short as the tap above, which did repeat the last order, so the flag alone makes the
    // difference.
    const auto consumed = hold(kTap, {}, true);
    CheckReport(checker, "a key order while the radial is held consumes its release (nothing picked, no repeat)",
                !consumed.Picked && !consumed.Tap);
}

void CheckFireGate(Checker& checker, const MechClass& mechClass) {
    const KyrellWingmenTuning tuning;
    WingmanOrders orders;
    const LeaderState leader;
    // Works out a new directive from the orders as they are at the call, so each change below
    // needs a new call before it shows.
    const auto directive = [&] { return WingmanDirective(orders, 0, 1, leader, 0, tuning); };
    PilotDirective d = directive();
    CheckReport(checker,
                "Rally under >ATTACK: the slot as the goal, weapons free within 300 m, no return-fire-only, not "
                "holding, not attacking",
                d.Post && d.WeaponsFree && d.EngageRange == 300 && !d.ReturnFire && !d.Halt && !d.Chase);
    orders.Code = AdvanceCode::Avoid;
    d = directive();
    CheckReport(checker, ">AVOID: holds fire unless fired upon (return fire for 5 s after a hit)",
                !d.WeaponsFree && d.ReturnFire && d.ReturnFireSeconds == 5);
    orders.FireAtWill = false;
    // Kept aside because the code is switched next: fire at will stays off, and both codes are
    // judged in one check.
    const PilotDirective avoid = directive();
    orders.Code = AdvanceCode::Attack;
    d = directive();
    CheckReport(checker, "hold fire shuts the gate under either code",
                !avoid.WeaponsFree && !avoid.ReturnFire && !d.WeaponsFree && !d.ReturnFire);
    // Assigning a whole new value puts the fields not named here back to their defaults, which
    // also ends the hold fire from above.
    orders = {.Order = SquadOrder::Attack, .Code = AdvanceCode::Avoid};
    d = directive();
    CheckReport(checker, "an Attack order closes to 250 m and fires, even under >AVOID",
                d.Chase && d.ChaseRange == 250 && d.WeaponsFree);
    orders = {.Order = SquadOrder::Halt};
    CheckReport(checker, "Halt holds where it is", directive().Halt);
    orders = {.BattleCodeArmed = true};
    const bool waits = directive().AwaitBattleCode;
    orders.BattleCodeLaunched = true;
    CheckReport(checker, "a battle code (#121) waits at the goal until launched",
                waits && !directive().AwaitBattleCode);

    // The dummy is the nearer of the two, so a choice by distance alone would pick it, and the
    // checks would notice.
    MechController enemy = PlaceMech(mechClass, {0, 0, 100}), dummy = PlaceMech(mechClass, {0, 0, 50});
    // The contacts point at the mechs' states, so moving a mech later moves its contact too,
    // without building the list again.
    const HostileContact contacts[] = {
        {.Id = kFirstEnemyId, .Mech = &enemy.State(), .Label = "ENEMY MECH"},
        {.Id = kFirstDummyId, .Mech = &dummy.State(), .IsDummy = true, .Label = "DUMMY 1"}};
    const auto choose = [&](int lock) { return orders.ChooseTarget(contacts, lock, {}, tuning); };
    orders = {};
    // The argument is the leader's lock, with -1 for none. Even a lock on the dummy has to give
    // the enemy.
    bool chooses =
        choose(-1) == kFirstEnemyId && choose(kFirstEnemyId) == kFirstEnemyId && choose(kFirstDummyId) == kFirstEnemyId;
    orders = {.Order = SquadOrder::Attack, .TargetId = kFirstDummyId};
    chooses &= choose(-1) == kFirstDummyId;
    orders = {};
    // One meter past 2 * 300 = 600. The dummy is still 50 m away, so the -1 also shows that it is
    // not taken as a substitute.
    enemy.CarryTo({enemy.State().Position.x, 0, 601});
    chooses &= choose(-1) == -1;
    CheckReport(checker,
                "the target: the nearest enemy mech with no lock, the enemy and never a dummy as the leader's lock, "
                "the dummy under an Attack order on it, none beyond 2 x 300 m",
                chooses);
    // Values above 1 are cut off, so a setting of 2 still gives plain damage.
    const auto friendly = [](float value) {
        KyrellWingmenTuning t;
        t.FriendlyFire = value;
        return FriendlyFireFactor(t);
    };
    CheckReport(checker, "the friendly-fire multiplier is 0 / 0.5 / 1 (clamped to 1)",
                friendly(0) == 0 && friendly(0.5f) == 0.5f && friendly(1) == 1 && friendly(2) == 1);
}

void CheckRadio(Checker& checker) {
    using enum WingmanStatus;
    std::string names;
    for (const WingmanStatus status : {Move, Wait, Find, Battle, Code}) {
        names += WingmanStatusName(status);
        names += ' ';
    }
    CheckReport(checker, "the statuses read MOVE / WAIT / FIND / BATTLE / CODE",
                names == "MOVE WAIT FIND BATTLE CODE ");
    CheckReport(checker, "the codes read >ATTACK / >AVOID",
                AdvanceCodeName(AdvanceCode::Attack) == ">ATTACK" && AdvanceCodeName(AdvanceCode::Avoid) == ">AVOID");

    WingmanSquad squad;
    // Clears the old reports first and expects exactly one new one. None or several give an empty
    // string, which matches no reply in the table.
    const auto answer = [&](SquadCommand command) {
        squad.Reports.clear();
        squad.Command(command, {}, kFirstEnemyId);
        return squad.Reports.size() == 1 ? squad.Reports.front() : std::string();
    };
    // The sequence matters because one squad answers all of them. The first ToggleFire turns fire
    // off and the second turns it on again, and the code toggles do the same with >AVOID and
    // >ATTACK.
    const std::pair<SquadCommand, const char*> kReplies[] = {
        {SquadCommand::Attack, "Squad: Roger, attacking your target"},
        {SquadCommand::Scatter, "Squad: Roger, scattering"},
        {SquadCommand::Halt, "Squad: Roger, holding here"},
        {SquadCommand::Retreat, "Squad: Roger, falling back"},
        {SquadCommand::MoveTo, "Squad: Roger, moving to the mark"},
        {SquadCommand::Rally, "Squad: Roger, forming up on you"},
        {SquadCommand::ToggleFire, "Squad: Holding fire"},
        {SquadCommand::ToggleFire, "Squad: Weapons free"},
        {SquadCommand::ToggleCode, "Squad: >AVOID: holding fire unless fired upon"},
        {SquadCommand::ToggleCode, "Squad: >ATTACK: engaging anything in range"}};
    CheckReport(checker, "every order has its own acknowledgement, and the fire and code toggles theirs",
                std::ranges::all_of(kReplies, [&](const auto& reply) { return answer(reply.first) == reply.second; }));
    // The report depends on the change from one status to the next; going from MOVE to WAIT says
    // nothing.
    CheckReport(checker, "a wingman reports a contact, a lost contact and clear",
                ContactReport(Wait, Battle) == "Contact, engaging" && ContactReport(Battle, Find) == "Lost contact" &&
                    ContactReport(Find, Wait) == "Clear" && ContactReport(Move, Wait).empty());

    Engine::SoundBank bank;
    std::vector<std::string> errors;
    bank.LoadFile(Engine::FindAssetPath("Sounds/sounds.json"), errors);
    const Engine::SoundDef* blip = bank.Find("RadioBlip");
    // The pointer is tested first, so a blip that is not in the bank fails the check without being
    // read.
    CheckReport(checker, "the radio blip (RadioBlip, radio_blip.wav) is in the bank, short and not a loop",
                blip && blip->Files == std::vector<std::string>{"radio_blip.wav"} && !blip->Loop &&
                    SoundSeconds(*blip) > 0 && SoundSeconds(*blip) <= kLongestSound);
}

/// One wingman, the leader at the origin, and perhaps somebody hostile ahead.
struct SquadSim {
    // The leader is placed here and not stepped afterward, so in Rally the wingman's slot stays at
    // (-21.2, -21.2) for the whole run.
    SquadSim(const MechClass& mechClass, float x, float z, const WingmanOrders& orders = {})
        : Class(mechClass), Orders(orders) {
        Leader.Reset(Class, {}, 0);
        Wingman.Id = kFirstWingmanId;
        Wingman.Pilot.Directed = true;
        Wingman.Pilot.Faction = "greyline";
        Wingman.Setup(Class, DefaultLoadout(), {x, 0, z}, 0, {}, {});
    }
    SquadSim(const SquadSim&) = delete;

    // The distance counts from the wingman's slot, not from the leader: 200 puts the hostile at z
    // = 178.8, straight ahead of the slot and facing back at it. It is not stepped either, so it
    // stands still and does not shoot.
    void PlaceHostile(float ahead) {
        Hostile.Reset(Class, {-kSlot, 0, ahead - kSlot}, 180);
        HostileHealth.Reset(Class);
        HasHostile = true;
    }

    void Run(float seconds) {
        // Counts whole steps, 720 for 12 s, instead of adding up a float time, so two runs of the
        // same length do the same number. It takes 60 steps for a second, so kArenaStep has to be
        // 1/60 s.
        for (int step = static_cast<int>(std::lround(seconds * 60)); step > 0; --step) Step();
    }

    void Step() {
        const LeaderState leader{.Position = Leader.State().Position, .Heading = Leader.State().LegHeading};
        const auto slot = FormationSlot(Orders, 0, 1, leader, Tuning);
        // An order without a slot counts as a distance of 0.
        const float distance = slot ? GroundDistance(Wingman.Controller.State().Position, *slot) : 0;
        // Worked out anew on each step, so an order changed between two runs takes effect at the
        // next step.
        const PilotDirective directive = WingmanDirective(Orders, 0, 1, leader, distance, Tuning);
        std::vector<WorldMech> mechs;
        std::vector<HitTarget> targets;
        if (HasHostile) {
            Hostile.State().SectionBoxes(Boxes);
            targets.push_back({kHostileId, Boxes.data(), Boxes.size(), Hostile.State().TorsoHeading});
            AddWorldMech(mechs, kHostileId, Hostile.State(), &HostileHealth, {}, "corvane", "ENEMY MECH");
        }
        const ShotWorld shots{
            nullptr, targets, -1, {}, [&](const Hit& hit, float damage, DamageType type, const WeaponDef&) {
                // Only hits on the hostile count and do damage, and they come in while the
                // wingman's update below is running.
                if (hit.TargetId != kHostileId) return;
                ++Hits;
                ApplyMeleeHit(HostileHealth, nullptr, hit, damage, type, Hostile.State().TorsoHeading, nullptr);
            }};
        Wingman.Update(kArenaStep, {.Directive = &directive, .Mechs = mechs}, {}, {}, 2000, shots);
        // Counts frames with fire in them, not shots: two shots in one frame add 1.
        FiringFrames += Wingman.Weapons.ShotsThisFrame > 0;
        Status = WingmanStatusOf(Wingman.Pilot, directive);
        // Collects one bit for each status seen, so a short one is still known after the run: a
        // status with the value 3 sets the bit 8.
        Shown |= 1 << static_cast<int>(Status);
    }

    bool HasShown(WingmanStatus status) const { return Shown >> static_cast<int>(status) & 1; }
    float DistanceFrom(float x, float z) const {
        return GroundDistance(Wingman.Controller.State().Position, {x, 0, z});
    }

    // Has to differ from the wingman's own id, because hits are told apart by it.
    static constexpr int kHostileId = 99;

    MechClass Class;
    KyrellWingmenTuning Tuning;
    WingmanOrders Orders;
    MechController Leader, Hostile;
    MechHealth HostileHealth;
    // A member because the hit targets point into it while the wingman updates; it is filled again
    // on each step.
    std::array<SectionBox, 9> Boxes;
    EnemyMech Wingman;
    bool HasHostile = false;
    int FiringFrames = 0, Hits = 0;
    WingmanStatus Status = WingmanStatus::Wait;
    int Shown = 0; ///< One bit for each status.
};

void CheckFights(Checker& checker, const MechClass& mechClass) {
    using enum WingmanStatus;
    {
        // Starts ahead and to the right of the leader, about 115 m from its slot, so it has to
        // walk past the leader to get there.
        SquadSim sim(mechClass, 60, 60);
        sim.Run(60);
        const float off = sim.DistanceFrom(-kSlot, -kSlot);
        // The low speed at the end shows that it has stopped and is not just passing through the
        // slot.
        CheckReport(checker,
                    fmt::format("Rally: a wingman walks to its slot and stops there ({:.1f} m off after 60 s; MOVE on "
                                "the way, WAIT at the end, no shots)",
                                off),
                    off < 8 && sim.HasShown(Move) && sim.Status == Wait && sim.FiringFrames == 0 &&
                        std::abs(sim.Wingman.Controller.State().Speed) < 0.5f);
    }
    {
        SquadSim sim(mechClass, 30, 30, {.Order = SquadOrder::Halt});
        sim.Run(5);
        const float moved = sim.DistanceFrom(30, 30);
        CheckReport(checker, fmt::format("Halt: it stands where it is ({:.2f} m moved in 5 s, WAIT)", moved),
                    moved < 0.5f && sim.Status == Wait);
    }

    // Both start in their slot and get the same calls, so a difference can come only from
    // something that is not repeatable in the simulation.
    SquadSim first(mechClass, -kSlot, -kSlot), again(mechClass, -kSlot, -kSlot);
    for (SquadSim* sim : {&first, &again}) {
        sim->PlaceHostile(200);
        sim->Run(12);
    }
    CheckReport(checker,
                fmt::format(">ATTACK, weapons free: a hostile 200 m ahead is engaged from where it stands ({} firing "
                            "frames, {} hits in 12 s, BATTLE, stayed within 10 m)",
                            first.FiringFrames, first.Hits),
                first.FiringFrames > 0 && first.HasShown(Battle) && first.Wingman.Pilot.Engaging &&
                    first.DistanceFrom(-kSlot, -kSlot) < 10);
    const MechController &a = first.Wingman.Controller, &b = again.Wingman.Controller;
    // The counts have to match exactly, while position and heading get a tiny tolerance.
    CheckReport(checker, "two replays are identical (position, firing frames, hits)",
                first.FiringFrames == again.FiringFrames && first.Hits == again.Hits &&
                    GroundDistance(a.State().Position, b.State().Position) < 0.0001f &&
                    std::abs(a.State().LegHeading - b.State().LegHeading) < 0.0001f);

    {
        SquadSim sim(mechClass, -kSlot, -kSlot, {.FireAtWill = false});
        sim.PlaceHostile(200);
        sim.Run(12);
        const MechState& mech = sim.Wingman.Controller.State();
        // How far the torso points away from the hostile. Within 5 degrees the wingman is plainly
        // tracking it, so the missing shots come from the closed gate and not from a lost target.
        const float off = Wrap180(mech.TorsoHeading - BearingTo(mech.Position, sim.Hostile.State().Position));
        CheckReport(checker, "hold fire: the same hostile, no shots (its fire gate shut, still facing it)",
                    sim.FiringFrames == 0 && !sim.Wingman.Pilot.FirePermitted && std::abs(off) < 5);
    }
    {
        SquadSim sim(mechClass, -kSlot, -kSlot, {.Code = AdvanceCode::Avoid});
        sim.PlaceHostile(200);
        sim.Run(10);
        const int before = sim.FiringFrames;
        // The blow goes into the wingman's own health, with no call to its pilot. It has to notice
        // from there that it was fired upon.
        const Hit hit{.TargetId = kFirstWingmanId, .Section = MechSection::CenterTorso, .Direction = {0, 0, -1}};
        ApplyMeleeHit(sim.Wingman.Health, nullptr, hit, 10, DamageType::Ballistic,
                      sim.Wingman.Controller.State().TorsoHeading, nullptr);
        // As long as the 5 s of return fire that >AVOID allows after a hit.
        sim.Run(5);
        const int after = sim.FiringFrames - before;
        CheckReport(checker,
                    fmt::format(">AVOID: no shots for 10 s in sight of the hostile ({}), then it fires back once hit "
                                "({} firing frames in the 5 s after)",
                                before, after),
                    before == 0 && after >= 1);
    }
    SquadSim sim(mechClass, -kSlot, -kSlot);
    // Past the 300 m engage range, so from the slot it should neither shoot nor set off; idle legs
    // show that it has no walk under way.
    sim.PlaceHostile(400);
    sim.Run(10);
    const int shots = sim.FiringFrames;
    const bool stayed = sim.DistanceFrom(-kSlot, -kSlot) < 5 && !sim.Wingman.Pilot.Legs.Active;
    // The same simulation goes on, so only the order explains the change. FiringFrames keeps
    // adding up, which is why the earlier count is subtracted below.
    sim.Orders.Order = SquadOrder::Attack;
    sim.Orders.TargetId = SquadSim::kHostileId;
    sim.Run(45);
    const float distance = GroundDistance(sim.Wingman.Controller.State().Position, sim.Hostile.State().Position);
    // The wingman has to cover about 150 m to reach its chase range of 250. The band from 200 to
    // 265 leaves room for where it stops.
    CheckReport(checker,
                fmt::format(">ATTACK: a hostile 400 m off (past 300) is left alone from the slot ({} shots, stayed: "
                            "{}); an Attack order closes to {:.0f} m and fires ({} firing frames)",
                            shots, YesNo(stayed), distance, sim.FiringFrames - shots),
                shots == 0 && stayed && distance > 200 && distance < 265 && sim.FiringFrames > shots);
}

} // namespace

// Returns the number of failed checks, so 0 means that everything held. The checks share just the
// checker and build their own orders and mechs.
int RunKyrellSquadChecks(const CheckRun& run) {
    Checker checker{"KyrellSquad"};
    const MechClass medium = run.Medium();
    CheckSquadTuning(checker, run.Classes);
    CheckFormations(checker);
    CheckRadial(checker);
    CheckFireGate(checker, medium);
    CheckRadio(checker);
    CheckFights(checker, medium);
    return checker.Failures;
}
