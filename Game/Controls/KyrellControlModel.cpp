/*
 * Turns one frame of controls into the mech's input and the requests that go with it, for a plain
 * and a modernised scheme told apart by the variant. Update clears both results, reads the stick,
 * lets the moves claim the legs, then fills in walking, aiming, buttons and requests around what
 * they decided. MakeInput and Requests hand out what the last Update left, so Update has to run
 * before them in a frame.
 */
#include "Controls/KyrellControlModel.h"

#include "Mech/GameLog.h"

#include <cmath>
#include <utility>

KyrellControlModel::KyrellControlModel(int variant) : m_Variant(variant), m_Tuning(KyrellTuning::Defaults(variant)) {
    // The gauge starts full here, since loading or resetting the tuning only caps it and never
    // fills it.
    m_Moves.Thrusters.Gauge = m_Tuning.ThrusterCapacity;
}

std::string_view KyrellControlModel::Id() const {
    return IsModern() ? "kyrell-modern" : "kyrell-faithful";
}

std::string_view KyrellControlModel::Description() const {
    if (IsModern())
        return "Kyrell Front, modernised (#118, #135): the stick drives the body, the right stick is the sight and "
               "camera, the torso leads and the body follows at 1.5x; hold Run; a held, feathered thruster boost in "
               "any stick direction (Space / A, steered by the stick; the stick pushed twice: a short burn), its heat "
               "growing with the burn; the boost jump (Space / A with the stick centred, #181: hold to climb, again in "
               "the air to brake the landing); crouch, zoom, shoulder swap";
    return "Kyrell Front as the manual has it (#118): the stick walks, strafes and backsteps the body, the right stick "
           "is the sight and camera, the body turns to follow it (one yaw); hold Run (louder); vernier backstep with "
           "balance loss; no dash, jump, hover or crouch";
}

void KyrellControlModel::LoadTuning(const Engine::JsonValue& tuning) {
    ResetTuning();
    if (tuning.IsObject()) ReadKyrellTuning(tuning, m_Tuning);
    // A smaller tank cuts the gauge, a larger one adds nothing: 80 stays 80 under a capacity of
    // 100 and becomes 60 under 60.
    m_Moves.Thrusters.Gauge = std::min(m_Moves.Thrusters.Gauge, m_Tuning.ThrusterCapacity);
}

Engine::JsonValue KyrellControlModel::SaveTuning() const {
    Engine::JsonValue object = Engine::JsonValue::MakeObject();
    WriteKyrellTuning(object, m_Tuning);
    return object;
}

void KyrellControlModel::ResetTuning() {
    m_Tuning = KyrellTuning::Defaults(m_Variant);
    m_Moves.Thrusters.Gauge = std::min(m_Moves.Thrusters.Gauge, m_Tuning.ThrusterCapacity);
}

std::vector<TuningSlider> KyrellControlModel::TuningSliders() {
    return KyrellTuningSliders(m_Tuning, m_Variant);
}

void KyrellControlModel::Apply(MechController& mech) {
    mech.SetHandling({.AimPitchUp = m_Tuning.AimPitchUp,
                      .AimPitchDown = m_Tuning.AimPitchDown,
                      .TorsoLocked = !IsModern(),
                      .TurnScale = m_Tuning.TurnFactor});
}

void KyrellControlModel::Update(const ControlFrame& frame) {
    m_Input = {};
    m_Input.Gravity = m_Tuning.Gravity;
    m_Input.DriftDamping = m_Tuning.BoostGlideSeconds;
    m_Requests = {};

    const KyrellPilot pilot = m_Stick.Read(frame, m_Tuning, IsModern());
    // The exchange comes last, so the flag is spent only by a mech that really is on the walker,
    // and the warning appears once per model.
    if (frame.Mech && frame.Mech->Walker().IsDriving() && !std::exchange(m_WalkerWarned, true))
        WarnGame("Control model {}: the engine walker trial has no direct drive; the mech won't move. Use Tarvek's "
                 "drive",
                 Id());

    // The moves go first: the steps below ask Action(), which may change in here.
    m_Moves.Update({frame, pilot, m_Tuning, IsModern(), m_Input, m_Requests});
    DriveLegs(pilot);
    Aim(frame);
    if (frame.Input) PressButtons(*frame.Input);
    FillRequests();
}

void KyrellControlModel::DriveLegs(const KyrellPilot& pilot) {
    const float top = pilot.Mech ? pilot.Mech->State().TopSpeed() : 0;
    const bool free = Action() == KyrellAction::Free;
    m_Running = pilot.Run && free && (pilot.Side != 0 || pilot.Forward != 0);
    m_Input.SpeedMode = true;
    if (free) {
        // With a top speed of 20, WalkShare 0.5 and BackstepShare 0.6, a full push asks for 10, a
        // full pull for -6 and a full push while running for 20.
        const float pace = (m_Running ? 1.0f : m_Tuning.WalkShare) * top;
        m_Input.RequestedSpeed = pace * pilot.Forward * (pilot.Forward >= 0 ? 1.0f : m_Tuning.BackstepShare);
        m_Input.RequestedLateral = pace * pilot.Side * (m_Tuning.DiagonalMode >= 0.5f ? 1.0f : m_Tuning.StrafeShare);
    }
    // Walking pace is reached in AccelToWalkSeconds: top 20, share 0.5 and 2 seconds give 5 per
    // second, and a BrakeFraction of 0.5 then brakes at 10. The floors of 0.05 keep a zero in the
    // tuning from becoming a divisor.
    m_Input.AccelRate = top * m_Tuning.WalkShare / std::max(0.05f, m_Tuning.AccelToWalkSeconds);
    m_Input.BrakeRate = m_Input.AccelRate / std::max(0.05f, m_Tuning.BrakeFraction);

    // In a claw's grip the stick can only struggle. Otherwise the body turns after the sight.
    if (pilot.Mech && pilot.Mech->State().Held) {
        m_Input.ThrottleAxis = std::hypot(pilot.Side, pilot.Forward);
    } else if (pilot.Mech && (free || Action() == KyrellAction::Airborne)) {
        const float lead = Wrap180(pilot.Mech->State().SightHeading - pilot.Mech->State().LegHeading);
        // The turn grows with the sight's lead and is full from FollowDeadband degrees on: a lead
        // of 10 with a deadband of 20 gives 0.5.
        m_Input.TurnAxis = Limit(lead / std::max(0.1f, m_Tuning.FollowDeadband), -1, 1);
    }
}

void KyrellControlModel::Aim(const ControlFrame& frame) {
    if (!frame.Input || !frame.AimEnabled) return;
    const Engine::InputAction& aim = frame.Input->GetAction("Aim");
    const float scale = (frame.Input->UsingPad ? m_Tuning.PadSensitivity : m_Tuning.MouseSensitivity) /
                        std::max(0.001f, frame.AimDivisor);
    m_Input.AimYawDelta = aim.ValueX() * scale;
    m_Input.AimPitchDelta = aim.ValueY() * scale;
}

void KyrellControlModel::PressButtons(const Engine::InputSystem& input) {
    if (IsModern()) {
        m_Input.CrouchToggle = input.GetAction("Crouch").IsPressed();
        m_Input.CentreTorso = input.GetAction("CenterTorso").IsPressed();
    }
    if (input.GetAction("HudPanel").IsPressed()) m_HudPage = (m_HudPage + 1) % 3;
}

void KyrellControlModel::FillRequests() {
    m_Requests.Detectability = m_Running ? m_Tuning.RunDetectability : 1;
    // Covers the slide and the burn but not the ignition or recovery around them; the tuning
    // number serves as a switch at 0.5.
    m_Requests.Invulnerable =
        m_Tuning.HopInvulnerable >= 0.5f && (Action() == KyrellAction::Hop || Action() == KyrellAction::Boost);
    m_Requests.ShoulderSide = IsModern() && m_Tuning.ShoulderSide < 0 ? -1.0f : 1.0f;
    m_Requests.BashArmed = m_Moves.Bash.Armed;
}

void RegisterKyrellControlModels() {
    // A throwaway model supplies the id, whose view of a literal outlives it. The factory copies
    // the variant, as the loop's variable is gone when it is called.
    for (const int variant : {KyrellControlModel::kFaithful, KyrellControlModel::kModern})
        RegisterControlModel(KyrellControlModel(variant).Id(),
                             [variant] { return std::make_unique<KyrellControlModel>(variant); });
}
