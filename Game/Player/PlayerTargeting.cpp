/*
 * Decides what the player's mech is aiming at and how that bends aim and weapons. There are two
 * ways: UpdateTargetCycling keeps a simple selection, while UpdateLock senses contacts, runs the
 * Kyrell lock on them and hands back the triggers that the lock lets through. UpdateLock also puts
 * its rules on weapons and armour, which EndKyrellRules takes off again. DragAim slows the aim by
 * the assist found in the last lock update. Both ways need working sensors.
 */
#include "Player/PlayerTargeting.h"

#include "Combat/KyrellWeapons.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Controls/KyrellControlModel.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Player/PlayerMech.h"
#include "World/Battlefield.h"

#include <algorithm>
#include <cmath>

namespace {

int CycleStep(const Engine::InputSystem& input) {
    // When both keys are pressed in one step, the next target wins.
    if (input.GetAction("TargetNext").IsPressed()) return 1;
    return input.GetAction("TargetPrevious").IsPressed() ? -1 : 0;
}

bool SensorsUp(const PlayerMech& mech) {
    return (mech.Heat.Startup.SystemsUp() & MechSystem::Sensors) != 0;
}

/// Nothing gives every class its own share back, but for the wingmen's.
void RescaleRearArmour(const Battlefield& battlefield, std::optional<float> share) {
    for (const Fighter& fighter : battlefield.Fighters()) {
        // Without a share each class gets its own back, but wingmen are skipped, as are fighters
        // that lack health or a mech.
        if (!fighter.Health || !fighter.Mech || (!share && fighter.Kind == FighterKind::Wingman)) continue;
        const float wanted = share.value_or(fighter.Mech->State().Class.RearArmorShare);
        // Called every frame under Kyrell rules, so armour is rescaled only when the share
        // differs.
        if (fighter.Health->RearShare() != wanted) fighter.Health->RescaleArmour(wanted);
    }
}

/// The picture follows the sight, ahead of the torso that turns after it. Of who stands close it may show only the
/// head.
bool IsInPicture(const MechState& mech, const Fighter& fighter) {
    constexpr float kHalfHeight = 40; // degrees
    const DirectX::XMFLOAT3 eye = PilotEye(mech);
    const auto isIn = [&](const DirectX::XMFLOAT3& point) {
        // Positive when the point is above the eye, while the aim pitch is positive downward. That
        // is why they are added below: a point 10 degrees up, seen with a pitch of -10, is at the
        // centre.
        const float up = std::atan2(point.y - eye.y, GroundDistance(point, eye)) * kDegreesPerRadian;
        // The difference is wrapped, so a bearing of 350 and a heading of 10 are 20 degrees apart
        // and not 340.
        return std::abs(Wrap180(BearingTo(eye, point) - mech.SightHeading)) <= kTargetHalfAngle &&
               std::abs(up + mech.AimPitch) <= kHalfHeight;
    };
    return isIn(fighter.AimPoint()) || std::ranges::any_of(fighter.Boxes, [&](const SectionBox& box) {
               return isIn({box.Centre.x, box.Centre.y + box.HalfExtents.y, box.Centre.z});
           });
}

} // namespace

void PlayerTargeting::Clear() {
    // The sensor mode, the sensitivity and the items left are kept; only what refers to things on
    // the field goes.
    Selection.Clear();
    Lock.Reset();
    Contacts.clear();
    Sensors.SmokeClouds.clear();
    Sensors.Pods.clear();
}

void PlayerTargeting::UpdateTargetCycling(const GameStep& step, const Battlefield& battlefield, const PlayerMech& mech,
                                          bool kyrell) {
    // The selection is dropped and not just paused: when sensors or camera come back, the player
    // has to pick again.
    if (kyrell || !SensorsUp(mech) || !mech.Sight.Lock) return Selection.Clear();

    const MechState& body = mech.Controller.State();
    const std::vector<TargetContact> contacts = battlefield.Contacts(kPlayerId, PilotEye(body));
    int cycle = CycleStep(step.Input);
    // A scripted run asks for a target from the first second on, again each step until it has one.
    if (m_Options.LockOn && step.Scripted && Selection.Id < 0 && step.Clock >= 1) cycle = 1;
    if (cycle != 0 && CycleTarget(Selection, contacts, body.Position, body.SightHeading, cycle))
        LogGame("Target: {}", battlefield.GrabTargetLabel(Selection.Id));
    KeepTarget(Selection, contacts, body.Position, step.Dt);
}

TapOrHold::Result TapOrHold::Update(float dt, bool isDown) {
    constexpr float kHoldSeconds = 0.4f;
    // Must look at the time before the next line clears it. A tap is known only on release, a hold
    // as soon as 0.4 s are reached with the key still down.
    const bool wasTapped = !isDown && m_Seconds > 0 && !m_Told;
    m_Seconds = isDown ? m_Seconds + dt : 0.0f;
    const bool isHeld = m_Seconds >= kHoldSeconds && !m_Told;
    // Keeps a hold from repeating and its release from counting as a tap. With steps of 0.25 s the
    // second one tells Hold, later ones None, and so does the release, which clears the flag for
    // the next press.
    m_Told = isDown && (m_Told || isHeld);
    return isHeld ? Hold : wasTapped ? Tap : None;
}

void PlayerTargeting::UpdateSensorKeys(const GameStep& step, Battlefield& battlefield, const PlayerMech& mech,
                                       const KyrellSensorTuning& tuning) {
    const auto read = [&](TapOrHold& key, const char* name) {
        // A profile may lack the action: the key then reads as up.
        const Engine::InputAction* action = step.Input.FindAction(name);
        return key.Update(step.Dt, action && action->IsDown());
    };
    switch (read(m_SensorKey, "CycleSensors")) {
    case TapOrHold::Tap:
        Sensors.Mode = NextSensorMode(Sensors.Mode);
        step.Out.ShowStatus(Sensors.Mode == SensorMode::Off
                                ? std::string("Sensors off")
                                : fmt::format("Sensors: {} {:.0f} m", SensorModeName(Sensors.Mode),
                                              SensorRange(Sensors.Mode, Sensors, tuning)));
        break;
    case TapOrHold::Hold: {
        Sensors.Sensitivity = NextSensitivity(Sensors.Sensitivity);
        // Both tables are indexed by the sensitivity, so 0, 1 and 2 must stay low, normal and
        // high.
        const float factors[] = {tuning.SensitivityLow, 1, tuning.SensitivityHigh};
        constexpr const char* kNames[] = {"LOW", "NORMAL", "HIGH"};
        step.Out.ShowStatus(
            fmt::format("Sensor sensitivity: {} (x{:.1f})", kNames[Sensors.Sensitivity], factors[Sensors.Sensitivity]));
        break;
    }
    default:
        break;
    }
    switch (read(m_ItemKey, "SupportItem")) {
    case TapOrHold::Tap: {
        std::string message;
        const DirectX::XMFLOAT3& place = mech.Controller.State().Position;
        // Smoke appears on the field only if the item was really used; the message is shown either
        // way.
        if (Sensors.UseSupportItem(place, AiSensorMode(tuning), tuning, &message) &&
            Sensors.SelectedItem == SupportItem::Smoke)
            battlefield.ShowSmoke(place);
        step.Out.ShowStatus(std::move(message));
        step.Out.Work("SupportItem");
        break;
    }
    case TapOrHold::Hold:
        // After the last item comes the first again.
        Sensors.SelectedItem = (Sensors.SelectedItem + 1) % SupportItem::Count;
        step.Out.ShowStatus(fmt::format("Support item: {} x{}", SupportItemName(Sensors.SelectedItem),
                                        Sensors.ItemsLeft[static_cast<std::size_t>(Sensors.SelectedItem)]));
        break;
    default:
        break;
    }
}

void PlayerTargeting::UpdateLock(const GameStep& step, Battlefield& battlefield, PlayerMech& mech,
                                 KyrellControlModel& model, WeaponTriggers& triggers) {
    // A copy, so that the player's setting below doesn't change the profile's tuning. There 0
    // leaves the profile's rule, 1 demands a lock for firing and other values lift that demand.
    KyrellLockTuning tuning = model.Tuning().Lock;
    if (const int only = m_Settings.Options.Gameplay.FireOnlyWhenLocked; only != 0)
        tuning.FireOnlyWhenLocked = only == 1 ? 1.0f : 0.0f;
    const KyrellSensorTuning& sensorTuning = model.Tuning().Sensors;
    KyrellRules = true;
    // Keys come before sensing, so a new mode or sensitivity counts in this frame.
    UpdateSensorKeys(step, battlefield, mech, sensorTuning);
    // Applied again each frame, so that weapons mounted and fighters added meanwhile follow the
    // rules too.
    ApplyKyrellWeaponRules(mech.Weapons, tuning);
    RescaleRearArmour(battlefield, tuning.RearArmorShare);

    Contacts = SenseContacts(step, battlefield, mech, sensorTuning);
    // Sensing runs first even when the sensors are down, so the memory of contacts keeps its time;
    // the lock just gets an empty list.
    if (!SensorsUp(mech)) Contacts.clear();

    const MechState& body = mech.Controller.State();
    const bool boosts = model.Action() == KyrellAction::Boost || body.Boosting;
    KyrellLockInput input;
    input.Dt = step.Dt;
    input.Eye = PilotEye(body);
    input.Position = body.Position;
    input.SightHeading = body.SightHeading;
    input.SightPitch = body.AimPitch;
    input.Running = model.IsRunning() || boosts || body.ThrustShare > 0;
    // Not the opposite of running: a mech that walks is neither. Sideways speed counts too, and a
    // boost rules out standing still even before the speed has risen.
    input.StandingStill = std::abs(body.Speed) < 0.1f && std::abs(body.LateralSpeed) < 0.1f && !boosts;
    input.Contacts = Contacts;
    // Without a camera for the lock the coverage is 0.
    input.CameraCoverage = mech.Sight.Lock ? mech.Sight.LockRangeScale : 0;
    input.Mounts = mech.Weapons.Mounts;
    input.Cycle = CycleStep(step.Input);
    input.Triggers = triggers;
    input.ManualReload = step.Input.GetAction("ManualReload").IsPressed();

    // Kept to notice a change, as the update below overwrites the lock.
    const int before = Lock.TargetId;
    UpdateKyrellLock(Lock, input, tuning);
    // The lock may find a lead point, but without a camera for it the point isn't valid.
    Lock.LeadValid &= mech.Sight.Lead;
    if (Lock.TargetId != before) {
        if (Lock.Locked && Lock.HasTarget())
            LogGame("Lock: {} at {:.0f} m ({})", Lock.Locked->Label, Lock.Distance, AlertName(Lock.Locked->Alert));
        else
            LogGame("Lock broken");
    }
    // The caller's triggers went in as wishes and come back as the lock decided.
    triggers = Lock.Triggers;
    if (Lock.LungeRequested) {
        model.Moves().RequestLunge(Lock.LungeDistance, Lock.LungeSeconds);
        LogGame("Auto-melee: a lunge of {:.1f} m at {}", Lock.LungeDistance,
                Lock.Locked ? Lock.Locked->Label : std::string("the target"));
    }
    // A negative factor would turn the spread around, so it stops at 0.
    mech.Weapons.SpreadScale = std::max(0.0f, Lock.SpreadFactor);
}

void PlayerTargeting::EndKyrellRules(const Battlefield& battlefield, PlayerMech& mech) {
    KyrellRules = false;
    ClearKyrellWeaponRules(mech.Weapons);
    // No share means that each class gets its own rear armour back.
    RescaleRearArmour(battlefield, std::nullopt);
    Lock.Reset();
    LogGame("Kyrell rules off: the loadout's own magazines, melee timing and shields, the classes' rear armor");
}

void PlayerTargeting::DragAim(const GameStep& step, MechInput& input) const {
    constexpr float kLeastOfMouse = 0.5f;
    const float length = std::hypot(input.AimYawDelta, input.AimPitchDelta);
    // Also keeps the division below away from a length of zero.
    if (!(Lock.AimAssist > 0) || length <= 0.00001f) return;
    // An assist of 30 over 0.02 s takes 0.6 off the movement: of a length of 2 it leaves 0.7, of
    // 0.8 only 0.25. The mouse keeps at least half, while a slow pad can be held still. Both axes
    // shrink alike, so the direction stays.
    const float share = std::max(step.Input.UsingPad ? 0.0f : kLeastOfMouse, 1 - Lock.AimAssist * step.Dt / length);
    input.AimYawDelta *= share;
    input.AimPitchDelta *= share;
}

std::vector<LockContact> PlayerTargeting::SenseContacts(const GameStep& step, const Battlefield& battlefield,
                                                        const PlayerMech& mech, const KyrellSensorTuning& tuning) {
    const MechState& body = mech.Controller.State();
    const DirectX::XMFLOAT3 eye = PilotEye(body);
    const CockpitDef& cockpit = CockpitFor(mech.Class().Name);
    // Once per frame, before the first contact is sensed.
    m_Memory.BeginFrame(step.Dt);

    std::vector<LockContact> contacts;
    for (const Fighter& fighter : battlefield.Fighters()) {
        // The player and the wingmen are never contacts. Wrecks stay in the list, marked as
        // destroyed.
        if (fighter.Kind == FighterKind::Player || fighter.Kind == FighterKind::Wingman) continue;
        LockContact& contact = contacts.emplace_back();
        contact.Id = fighter.Id;
        contact.Label = fighter.Label;
        contact.Position = fighter.AimPoint();
        contact.Destroyed = fighter.IsDestroyed();
        contact.InSight = HasClearSight(eye, contact.Position, &battlefield.World.Collision);
        contact.Alert = fighter.Alert;
        contact.Provoked = fighter.Provoked;
        contact.Hostile = fighter.Hostile;
        contact.ShownFriendly = IsShownFriendly(fighter.Hostile, fighter.Provoked, static_cast<double>(step.Clock),
                                                !m_Settings.Options.Accessibility.FlashReduction);
        const CameraVisibility seen = WhichCameraSees(body, cockpit, mech.Boxes, contact.Position, mech.CameraStates);
        const bool isShown = mech.Sight.Sight && IsInPicture(body, fighter);
        contact.Covered = seen.Seen || isShown;
        // Stricter than being covered: a side camera is enough to see a contact, but a lock needs
        // the main camera or the picture.
        contact.Lockable = seen.SeenOnMain || isShown;
        const ContactFacts facts{.SpeedShare = fighter.PaceShare(),
                                 .SecondsSinceShot = fighter.SecondsSinceShot(),
                                 .Heat = fighter.Heat ? fighter.Heat->Heat : 0.0f};
        // Comes last, as it works on the contact filled in above.
        m_Memory.Sense(contact, facts, eye, Sensors, &battlefield.World.Collision, tuning);
    }
    return contacts;
}
