/*
 * Holds the Bulwark's class file and loadout against the coded design and the heavy class, then
 * runs its rotary cannon frame by frame. RunBulwarkChecks gathers the classes, weapons and grab
 * first and gives up early if the loadout or the grab is incomplete, because the later checks
 * index and dereference them. Results go through one Checker, whose failure count is the return
 * value. The cannon check is one continuous timeline on a single stand, so its phases can't be
 * reordered.
 */
#include "Checks/Checker.h"
#include "Checks/ClawGrabChecks.h"
#include "Checks/CombatChecks.h"
#include "Checks/GunFixtures.h"

#include "Combat/WeaponState.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"

#include <algorithm>
#include <cmath>

namespace {

void CheckDesign(Checker& checker, const MechClass& bulwark, const MechClass& heavy) {
    const MechClass design = BulwarkDesignClass();
    // Walks the numbers through member pointers, so another number to compare needs only another
    // entry in the list. The small tolerance lets a value read from text differ from the coded one
    // in its last digits.
    const bool isDesign = std::ranges::all_of(
        std::initializer_list<float MechClass::*>{&MechClass::Height, &MechClass::Mass, &MechClass::TopSpeedKmh,
                                                  &MechClass::TorsoTwistRange, &MechClass::CenterTorsoArmor,
                                                  &MechClass::RearArmorShare, &MechClass::SideArmorShare,
                                                  &MechClass::CollisionRadius},
        [&](auto number) { return std::abs(bulwark.*number - design.*number) < 0.0001f; });
    CheckReport(checker,
                fmt::format("the class file is the design's ({:.0f} m, {:.0f} t, {:.0f} km/h, twist +/-{:.0f}, rear "
                            "armor {:.2f} x front)",
                            bulwark.Height, bulwark.Mass, bulwark.TopSpeedKmh, bulwark.TorsoTwistRange,
                            bulwark.RearArmorShare),
                isDesign);
    // The comparisons with the heavy are strict: a Bulwark exactly as fast as the heavy fails.
    CheckReport(checker,
                fmt::format("heavy, short and very slow: 8 m, 90 t, slower ({:.0f} km/h), turning ({:.0f} deg/s) and "
                            "twisting less (+/-{:.0f}) than the heavy",
                            bulwark.TopSpeedKmh, bulwark.LegTurnRate, bulwark.TorsoTwistRange),
                bulwark.Height == 8 && bulwark.Mass == 90 && heavy.TopSpeedKmh > bulwark.TopSpeedKmh &&
                    heavy.LegTurnRate > bulwark.LegTurnRate && heavy.TorsoTwistRange > bulwark.TorsoTwistRange);
}

void CheckShape(Checker& checker, const MechClass& bulwark) {
    const TargetMech mech(bulwark, {}, 0);
    // The sides start at zero, so the width is measured from the mech's middle outwards even if
    // the sections stood on one side only.
    float tallest = 0, left = 0, right = 0;
    SectionBox head, torso;
    const auto topOf = [](const SectionBox& box) { return box.Centre.y + box.HalfExtents.y; };
    for (const SectionBox& box : mech.Boxes) {
        tallest = std::max(tallest, topOf(box));
        right = std::max(right, box.Centre.x + box.HalfExtents.x);
        left = std::min(left, box.Centre.x - box.HalfExtents.x);
        if (box.Section == MechSection::Head) head = box;
        if (box.Section == MechSection::CenterTorso) torso = box;
    }
    // The mech faces +Z, so a positive distance ahead puts the head in front of the torso's
    // centre, and a positive distance under puts its top below the torso's.
    const float width = right - left, ahead = head.Centre.z - torso.Centre.z, under = topOf(torso) - topOf(head);
    CheckReport(
        checker,
        fmt::format("short and wide: its sections stand {:.1f} m tall (stacks to 8) and {:.1f} m wide", tallest, width),
        tallest <= 7.5f && width > tallest);
    CheckReport(checker,
                fmt::format("no separate head: the sarcophagus is on the body's front ({:.1f} m ahead of the center "
                            "torso, its top {:.1f} m under the body's)",
                            ahead, under),
                ahead > 1.5f && under > 0);
}

void CheckArmor(Checker& checker, const MechClass& bulwark, const MechClass& heavy) {
    using namespace MechFacing;
    // The armour is read from a reset health rather than from the class, because the class holds
    // only a total and shares; Reset works out the points for each facing.
    MechHealth health, heavyHealth;
    health.Reset(bulwark);
    heavyHealth.Reset(heavy);
    const auto& torso = health.MaxArmour[MechSection::CenterTorso];
    const auto& heavyTorso = heavyHealth.MaxArmour[MechSection::CenterTorso];
    // The rear must be weaker than the heavy's as well as the front stronger, so simply adding
    // armour all round fails. The ratio is a lower limit: 200 in front and 50 behind would just
    // pass.
    CheckReport(
        checker,
        fmt::format(
            "very heavy front armor: center torso {:.0f} front, {:.0f} rear ({:.0f}x); the heavy's {:.0f} and {:.0f}",
            torso[Front], torso[Rear], torso[Front] / torso[Rear], heavyTorso[Front], heavyTorso[Rear]),
        torso[Front] > heavyTorso[Front] && torso[Rear] < heavyTorso[Rear] && torso[Front] >= 4 * torso[Rear]);

    const float head = health.MaxArmour[MechSection::Head][Front];
    const float heavyHead = heavyHealth.MaxArmour[MechSection::Head][Front];
    CheckReport(checker,
                fmt::format("the sarcophagus (head) has {:.0f} front armor, the heavy's head {:.0f}", head, heavyHead),
                head > 2 * heavyHead);

    // Strikes a copy each time, so the shell from the front doesn't wear down anything before the
    // one from behind. From the front none of the 120 may reach the structure; from behind more
    // than 50 must.
    const auto structureTaken = [&](int facing) {
        MechHealth struck = health;
        return struck.ApplyDamage(MechSection::CenterTorso, facing, 120, DamageType::Ballistic).StructureTaken;
    };
    const float front = structureTaken(Front), rear = structureTaken(Rear);
    CheckReport(checker,
                fmt::format("a cannon shell from the front: structure -{:.0f}; from behind (the exhausts): structure "
                            "-{:.0f}",
                            front, rear),
                front == 0 && rear > 50);
    CheckReport(checker, "a hit travelling -Z on a Bulwark facing +Z is front, one travelling +Z rear",
                FacingFromBearing(0, -1, 0) == Front && FacingFromBearing(0, 1, 0) == Rear);
}

void CheckRotaryCannon(Checker& checker, const MechClass& bulwark, const WeaponDef& cannon) {
    constexpr float kSlack = 0.02f;
    GunStand stand(bulwark, cannon);
    // A reference, so later reads see the spin as it is then. SetMounts at the end replaces the
    // mounts, and this must not be read after that.
    const WeaponMount& mount = stand.Weapons.Mounts.front();

    float time = 0, heat = 0;
    WeaponState state = WeaponState::Ready;
    // Time is added after the step, so it includes the frame that fires. Heat is noted only on
    // frames without a shot, which keeps the shot's own heat out of the figure. The state is
    // sampled at about 0.3 s, halfway through a spin-up of 0.6 s. The 3 s limit ends the loop if
    // the gun never fires.
    for (bool fired = false; !fired && time < 3;) {
        fired = stand.Step(true) > 0;
        time += kCheckStep;
        if (!fired) heat = stand.Heat.Heat;
        if (!fired && time > 0.3f && time < 0.35f) state = WeaponStateOf(mount, nullptr, false);
    }
    CheckExpected(checker, "spin-up: the first shot after (s)", time, cannon.SpinUpSeconds, kSlack);
    // One step is taken off because the last heat noted is from the frame before the shot.
    CheckExpected(checker, "spin-up: the heat made spinning up", heat,
                  (cannon.SpinUpSeconds - kCheckStep) * cannon.SpinHeat, kSlack);
    CheckReport(checker, fmt::format("the weapon list says \"{}\" while it spins up", WeaponStateName(state)),
                state == WeaponState::SpinningUp);

    int shots = 0;
    // The limit is a little under 2 so that rounding in the summed time can't add one more frame.
    for (time = 0; time < 1.9999f; time += kCheckStep) shots += stand.Step(true);
    // A shot can come only on a frame, so the lower bound lets each one wait up to a step past its
    // cooldown; the upper bound adds one for a shot at the very start. With a cooldown of 0.1 s
    // and steps of 1/60 s, 17 to 21 shots pass.
    CheckReport(
        checker,
        fmt::format("then a long stream: {} shots in the next 2 s, {:.2f} s apart", shots, cannon.CooldownSeconds),
        static_cast<float>(shots) >= std::floor(2 / (cannon.CooldownSeconds + kCheckStep)) &&
            static_cast<float>(shots) <= 2 / cannon.CooldownSeconds + 1);

    for (time = 0; time < 0.2999f; time += kCheckStep) stand.Step(false);
    // Copied by value, since holding the trigger again changes the mount's spin while this number
    // is still needed below.
    const float spin = mount.Spin;
    // Counts down from a full spin of 1, which the stream before has left. With a spin-down of 1.2
    // s, 0.75 is left after 0.3 s, and with a spin-up of 0.6 s the next shot is due after 0.25 x
    // 0.6 = 0.15 s.
    CheckExpected(checker, "let go 0.3 s: the spin left", spin, 1 - 0.3f / cannon.SpinDownSeconds, kSlack);

    // Here time grows only after a frame without a shot, so the firing frame is added in the
    // check.
    for (time = 0; time < 2 && stand.Step(true) == 0;) time += kCheckStep;
    CheckExpected(checker, "held again: the first shot after (s)", time + kCheckStep, (1 - spin) * cannon.SpinUpSeconds,
                  kSlack);

    // Differs from the cannon in its spin-up alone, so the check shows that zero means no wait at
    // all.
    WeaponDef plain = cannon;
    plain.SpinUpSeconds = 0;
    stand.Weapons.SetMounts({MakeMount(plain, MechSection::RightArm, 1)});
    CheckReport(checker, "a weapon without spin-up fires on the first frame", stand.Step(true) > 0);
}

} // namespace

int RunBulwarkChecks(const CheckRun& run) {
    Checker checker{"Bulwark"};
    CheckReport(checker, "the Bulwark's class file loads with the classes", FindClass(run.Classes, "Bulwark"));
    const MechClass bulwark = ClassOrDesign(run.Classes, "Bulwark");
    const MechClass light = ClassOrDesign(run.Classes, "Light"), medium = run.Medium(),
                    heavy = ClassOrDesign(run.Classes, "Heavy");

    const std::vector<WeaponMount> loadout = BulwarkLoadout();
    const std::optional<GrabDef> grab = LoadGrabDef("PowerClaw");
    // Two weapons and a grab are what the rest of the run relies on. It also stands first in the
    // condition below, so a short loadout is reported without being indexed.
    const bool complete = loadout.size() == 2 && grab;
    CheckReport(checker,
                fmt::format("its loadout: {} weapons (the rotary cannon on the right arm, the power claw on the left), "
                            "the claw's grab",
                            loadout.size()),
                complete && loadout[0].Def.SpinUpSeconds > 0 && loadout[0].Slot == MechSection::RightArm &&
                    loadout[1].Def.Is(WeaponKind::Melee) && loadout[1].Slot == MechSection::LeftArm &&
                    !loadout[1].Def.ShowBlade);
    if (!complete) return checker.Failures;

    // These refer into the loadout, which has to outlive the calls below.
    const WeaponDef &cannon = loadout[0].Def, &claw = loadout[1].Def;
    CheckReport(checker,
                fmt::format("the rotary cannon spins up in {:.1f} s and makes {:.0f} heat a second spinning; the claw "
                            "strikes for {:.0f} (the test blade 90)",
                            cannon.SpinUpSeconds, cannon.SpinHeat, claw.Damage),
                std::abs(cannon.SpinUpSeconds - 0.6f) < 0.001f && cannon.SpinHeat > 0 && claw.Damage >= 150);

    CheckDesign(checker, bulwark, heavy);
    CheckShape(checker, bulwark);
    CheckArmor(checker, bulwark, heavy);
    CheckRotaryCannon(checker, bulwark, cannon);
    CheckClawGrab(checker, {bulwark, *grab, claw}, light, medium, heavy);
    CheckClawPilot(checker, bulwark, medium);
    if (checker.Failures == 0) LogGame("Bulwark: all checks pass");
    return checker.Failures;
}
