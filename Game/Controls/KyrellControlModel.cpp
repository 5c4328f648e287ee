#include "Controls/KyrellControlModel.h"

#include "Mech/GameLog.h"

#include <cmath>
#include <utility>

// The model and its frame: timers, landings, requests, legs and sight. KyrellThrusters.cpp burns.

KyrellControlModel::KyrellControlModel(int variant) : m_Variant(variant), m_Tuning(KyrellTuning::Defaults(variant)) {
    m_State.ThrusterGauge = m_Tuning.ThrusterCapacity;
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
    m_State.ThrusterGauge = std::min(m_State.ThrusterGauge, m_Tuning.ThrusterCapacity);
}

Engine::JsonValue KyrellControlModel::SaveTuning() const {
    Engine::JsonValue object = Engine::JsonValue::MakeObject();
    WriteKyrellTuning(object, m_Tuning);
    return object;
}

void KyrellControlModel::ResetTuning() {
    m_Tuning = KyrellTuning::Defaults(m_Variant);
    m_State.ThrusterGauge = std::min(m_State.ThrusterGauge, m_Tuning.ThrusterCapacity);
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

    const Pilot pilot = ReadPilot(frame);
    if (frame.Mech && frame.Mech->Walker().IsDriving() && !std::exchange(m_State.WalkerWarned, true))
        WarnGame("Control model {}: the engine walker trial has no direct drive; the mech won't move. Use Tarvek's "
                 "drive",
                 Id());

    // What time brings.
    StepTimers(pilot.Dt);
    m_State.ClassThrustHeat = frame.Mech ? frame.Mech->State().Class.ThrusterHeat : 1;
    m_State.ThrustFactor = 0;
    m_State.Sputtering = false;
    const bool launching = std::exchange(m_State.Launching, false);
    if (frame.Mech) WatchLandings(frame.Mech->State(), launching);
    FinishTimedAction(pilot);

    // What the pilot wants.
    const MoveRequest request = ReadRequest(pilot);
    if (request.Move != KyrellMove::None && frame.Mech) ServeRequest(request, pilot);
    StepBash(pilot, frame);

    // What the thrusters do.
    StepBurn(pilot);
    if (m_State.Action == KyrellAction::JumpIgnition && m_State.ActionLength > 0)
        m_Input.Shake = Limit(m_State.ActionTime / m_State.ActionLength, 0, 1) * 0.8f;
    StepFlight(pilot);
    if (m_State.BashArmed && frame.Mech) LeadShoulder(frame.Mech->State());
    StepLunge(pilot.Dt);

    // What legs and sight do.
    DriveLegs(pilot);
    Aim(frame);
    if (frame.Input) PressButtons(*frame.Input);
    FillRequests();
}

void KyrellControlModel::Begin(KyrellAction action, float length) {
    m_State.Action = action;
    m_State.ActionTime = 0;
    m_State.ActionLength = length;
    m_State.LandingRecovery = false;
}

void KyrellControlModel::ShakeCamera(float amount) {
    m_Requests.CameraShake = std::max(m_Requests.CameraShake, amount);
}

void KyrellControlModel::StepTimers(float dt) {
    const auto countDown = [dt](float& timer) { timer = std::max(0.0f, timer - dt); };
    m_State.SinceThrusters += dt;
    m_State.SinceMelee += dt;
    if (m_State.PushTimer >= 0) m_State.PushTimer += dt;
    for (float* timer : {&m_State.HopCooldown, &m_State.Lockout, &m_State.RefusalLeft, &m_State.HandOffTimer})
        countDown(*timer);
    if (m_State.RefusalLeft <= 0) m_State.Refusal = "";

    if (IsModern() && m_State.Lockout <= 0 && m_State.SinceThrusters >= m_Tuning.ThrusterRecoveryDelay)
        m_State.ThrusterGauge += dt * m_Tuning.ThrusterRecoveryRate;
    m_State.ThrusterGauge = std::min(m_State.ThrusterGauge, m_Tuning.ThrusterCapacity);

    if (m_State.Action != KyrellAction::Boost && !m_State.ThrustOn)
        m_State.BurnMemory = std::max(0.0f, m_State.BurnMemory - dt * m_Tuning.BoostBurnRecovery);
}

void KyrellControlModel::WatchLandings(const MechState& mech, bool launching) {
    // A count that fell belongs to a mech that was put somewhere else.
    const bool landed = m_State.LandingsSeen >= 0 && mech.Landings > m_State.LandingsSeen;
    m_State.LandingsSeen = mech.Landings;

    const bool interruptible = m_State.Action == KyrellAction::Free || m_State.Action == KyrellAction::Recovery ||
                               m_State.Action == KyrellAction::Airborne;
    if (landed && IsModern() && interruptible) {
        const bool overheated = m_State.OverheatedInAir || mech.Stance == MechStance::PoweredDown;
        m_State.LandingSpeed = mech.LandingSpeed;
        m_State.LastLandingRecovery =
            LandingRecoverySeconds(mech.LandingSpeed, mech.Class.Mass, overheated) * mech.Ground.Landing;
        Begin(KyrellAction::Recovery, m_State.LastLandingRecovery);
        m_State.LandingRecovery = true;
        m_State.ThrustOn = m_State.Climbing = false;
        m_State.Move = KyrellMove::None;
        ShakeCamera(m_Tuning.HopShake * mech.Class.ThrusterShake * std::min(1.5f, mech.LandingSpeed / 10.0f));
    }

    if (IsModern() && m_State.Action == KyrellAction::Free && mech.Airborne) {
        Begin(KyrellAction::Airborne);
        m_State.OverheatedInAir = false;
    }
    if (m_State.Action == KyrellAction::Airborne && !mech.Airborne && !launching) {
        Begin(KyrellAction::Free);
        m_State.ThrustOn = m_State.Climbing = false;
    }
}

void KyrellControlModel::FinishTimedAction(const Pilot& pilot) {
    const KyrellAction action = m_State.Action;
    if (action == KyrellAction::Free || action == KyrellAction::Boost || action == KyrellAction::Airborne) return;
    m_State.ActionTime += pilot.Dt;
    if (m_State.ActionTime < m_State.ActionLength) return;

    // What is left of the frame belongs to the next action.
    const float rest = m_State.ActionTime - m_State.ActionLength;
    switch (action) {
    case KyrellAction::Balance:
        Hop(pilot);
        break;
    case KyrellAction::Hop:
        RecoverFromHop(pilot);
        break;
    case KyrellAction::BoostIgnition:
        Begin(KyrellAction::Boost);
        m_State.BurnTime = 0;
        if (pilot.Mech) ShakeCamera(m_Tuning.HopShake * pilot.Mech->State().Class.ThrusterShake);
        break;
    case KyrellAction::JumpIgnition:
        Jump(pilot);
        break;
    default:
        Begin(KyrellAction::Free);
        if (std::exchange(m_State.BashArmed, false)) ++m_State.BashMisses;
    }
    m_State.ActionTime = rest;
}

void KyrellControlModel::Hop(const Pilot& pilot) {
    const float distanceFactor = pilot.Mech ? pilot.Mech->State().Class.ThrusterDistance : 1;
    const float shakeFactor = pilot.Mech ? pilot.Mech->State().Class.ThrusterShake : 1;
    Begin(KyrellAction::Hop, m_Tuning.HopSeconds);
    m_Input.DashDistance = distanceFactor * m_Tuning.HopDistance;
    m_Input.DashSeconds = m_Tuning.HopSeconds;
    m_Input.DashForward = m_State.MoveForward;
    m_Input.DashLateral = m_State.MoveSide;
    m_Requests.HopHeat = m_Tuning.HopHeat;
    ShakeCamera(shakeFactor * m_Tuning.HopShake);
}

/// A hop off an edge stiffens the legs for longer.
void KyrellControlModel::RecoverFromHop(const Pilot& pilot) {
    const float fall = pilot.Mech ? std::max(0.0f, m_State.StartHeight - pilot.Mech->State().Position.y) : 0;
    const float share = Limit(fall / std::max(0.01f, m_Tuning.LandingStiffnessHeight), 0, 1);
    Begin(KyrellAction::Recovery, ((m_Tuning.LandingStiffnessMax - 1.0f) * share + 1.0f) * m_Tuning.RecoverySeconds);
}

KyrellControlModel::Pilot KyrellControlModel::ReadPilot(const ControlFrame& frame) {
    Pilot pilot;
    pilot.Dt = std::max(0.0f, frame.Dt);
    pilot.Heat = frame.Heat;
    pilot.Mech = frame.Mech;
    pilot.ShutDown = frame.Mech && frame.Mech->State().Stance == MechStance::PoweredDown;
    pilot.Able = frame.Mech && !pilot.ShutDown && !frame.Mech->State().Held;

    float x = 0, y = 0;
    bool pressed = false, held = false;
    if (frame.Input) {
        const Engine::InputAction& drive = frame.Input->GetAction("Drive");
        x = Limit(drive.ValueX(), -1, 1);
        y = Limit(drive.ValueY(), -1, 1);
        pilot.Run = frame.Input->GetAction("Run").IsDown();
        const Engine::InputAction& vernier = frame.Input->GetAction("Vernier");
        pressed = vernier.IsPressed();
        if (IsModern()) {
            const Engine::InputAction& boost = frame.Input->GetAction("Boost");
            pressed = pressed || boost.IsPressed();
            held = vernier.IsDown() || boost.IsDown();
        }
    }
    if (frame.ScriptedForward != 0) {
        x = 0;
        y = Limit(frame.ScriptedForward, -1, 1);
    }
    const GroundVector stick = PastDeadZone(x, y);
    pilot.Side = stick.X;
    pilot.Forward = stick.Z;
    pilot.RawForward = y;

    pilot.MoveX = frame.ScriptedBoost ? frame.ScriptedStickX : x;
    pilot.MoveY = frame.ScriptedBoost ? frame.ScriptedStickY : y;
    pilot.MoveLength = std::hypot(pilot.MoveX, pilot.MoveY);
    if (pilot.MoveLength > 0.001f) {
        pilot.MoveSide = pilot.MoveX / pilot.MoveLength;
        pilot.MoveForward = pilot.MoveY / pilot.MoveLength;
    }

    const bool scriptHeld = IsModern() && frame.ScriptedBoost;
    pilot.BoostPressed = pressed || (scriptHeld && !m_State.ScriptHeldLast);
    pilot.BoostHeld = held || scriptHeld;
    m_State.ScriptHeldLast = scriptHeld;
    return pilot;
}

GroundVector KyrellControlModel::PastDeadZone(float x, float y) const {
    const float length = std::hypot(x, y);
    const float deadZone = m_Tuning.StickDeadZone;
    if (length <= deadZone || length <= 0.000001f) return {};
    const float scale = std::min(1.0f, (length - deadZone) / std::max(0.001f, 1.0f - deadZone)) / length;
    return {x * scale, y * scale};
}

KyrellControlModel::MoveRequest KyrellControlModel::ReadRequest(const Pilot& pilot) {
    MoveRequest request;
    if (pilot.BoostPressed && pilot.Mech)
        request = IsModern() ? PressBoost(pilot) : MoveRequest{KyrellMove::Backstep, 0, -1};

    // Run with the stick pulled back, then the double push. The button comes first: it says how long to burn.
    const bool pulledBack = pilot.Run && pilot.RawForward < -0.6f && m_State.LastStickForward >= -0.6f;
    const bool doublePush = IsModern() && IsDoublePush(pilot);
    m_State.LastStickForward = pilot.RawForward;
    m_State.LastStickLength = pilot.MoveLength;
    if (request.Move != KyrellMove::None || pilot.BoostPressed) return request;
    if (doublePush) return {KyrellMove::Boost, pilot.MoveSide, pilot.MoveForward};
    if (pulledBack) return {IsModern() ? KyrellMove::Boost : KyrellMove::Backstep, 0, -1};
    return request;
}

/// Two pushes of the stick the same way, soon after each other.
bool KyrellControlModel::IsDoublePush(const Pilot& pilot) {
    if (pilot.MoveLength <= 0.6f || m_State.LastStickLength > 0.6f) return false;
    const bool soon = m_State.PushTimer >= 0 && m_State.PushTimer <= m_Tuning.DoubleTapSeconds;
    const float alike = pilot.MoveSide * m_State.PushSide + pilot.MoveForward * m_State.PushForward;
    m_State.PushTimer = 0;
    m_State.PushSide = pilot.MoveSide;
    m_State.PushForward = pilot.MoveForward;
    return soon && alike >= 0.5f;
}

void KyrellControlModel::ServeRequest(const MoveRequest& request, const Pilot& pilot) {
    if (const char* refusal = WhyRefused(request, pilot)) {
        m_State.Refusal = refusal;
        m_State.RefusalLeft = 1;
        return;
    }
    m_State.Move = request.Move;
    m_State.MoveSide = request.Side;
    m_State.MoveForward = request.Forward;
    m_State.SinceThrusters = 0;
    if (request.Move == KyrellMove::Backstep)
        StartBackstep(pilot);
    else
        StartBoost(request);
}

const char* KyrellControlModel::WhyRefused(const MoveRequest& request, const Pilot& pilot) const {
    if (m_State.Action != KyrellAction::Free || pilot.Mech->State().Held) return "busy";
    if (!IsModern() && m_State.HopCooldown > 0) return "cooldown";
    if (pilot.ShutDown) return "shut down";
    if (request.Move == KyrellMove::Boost && !request.Held) {
        if (IsLockedOut()) return "lockout";
        if (m_State.ThrusterGauge < ThrusterCost(request) - 0.001f) return "thrusters";
    }
    return nullptr;
}

void KyrellControlModel::StartBackstep(const Pilot& pilot) {
    Begin(KyrellAction::Balance, m_Tuning.BalanceSeconds);
    m_State.StartHeight = pilot.Mech->State().Position.y;
    m_State.HopCooldown = m_Tuning.HopCooldownSeconds;
}

void KyrellControlModel::RequestLunge(float distance, float seconds) {
    m_State.LungeDistance = distance;
    m_State.LungeSeconds = seconds;
    m_State.LungePending = true;
}

void KyrellControlModel::StepLunge(float dt) {
    m_State.LungeLeft = std::max(0.0f, m_State.LungeLeft - dt);
    const bool pending = std::exchange(m_State.LungePending, false);
    if (!pending || m_State.Action != KyrellAction::Free) return;
    if (!(m_State.LungeDistance > 0) || !(m_State.LungeSeconds > 0)) return;
    m_Input.DashDistance = m_State.LungeDistance;
    m_Input.DashSeconds = m_State.LungeLeft = m_State.LungeSeconds;
    m_Input.DashForward = 1;
    m_Input.DashLateral = 0;
}

void KyrellControlModel::DriveLegs(const Pilot& pilot) {
    const float top = pilot.Mech ? pilot.Mech->State().TopSpeed() : 0;
    const bool free = m_State.Action == KyrellAction::Free;
    m_State.Running = pilot.Run && free && (pilot.Side != 0 || pilot.Forward != 0);
    m_Input.SpeedMode = true;
    if (free) {
        const float pace = (m_State.Running ? 1.0f : m_Tuning.WalkShare) * top;
        m_Input.RequestedSpeed = pace * pilot.Forward * (pilot.Forward >= 0 ? 1.0f : m_Tuning.BackstepShare);
        m_Input.RequestedLateral = pace * pilot.Side * (m_Tuning.DiagonalMode >= 0.5f ? 1.0f : m_Tuning.StrafeShare);
    }
    m_Input.AccelRate = top * m_Tuning.WalkShare / std::max(0.05f, m_Tuning.AccelToWalkSeconds);
    m_Input.BrakeRate = m_Input.AccelRate / std::max(0.05f, m_Tuning.BrakeFraction);
    if (m_State.CarryShare >= 0) m_Input.DriftToWalk = top * m_State.CarryShare;
    m_State.CarryShare = -1;

    // The body turns after the sight.
    if (pilot.Mech && (free || m_State.Action == KyrellAction::Airborne)) {
        const float lead = Wrap180(pilot.Mech->State().SightHeading - pilot.Mech->State().LegHeading);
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
        if (m_Input.CrouchToggle) m_State.CrouchToggle = !m_State.CrouchToggle;
        m_Input.CentreTorso = input.GetAction("CenterTorso").IsPressed();
    }
    if (input.GetAction("HudPanel").IsPressed()) m_State.HudPage = (m_State.HudPage + 1) % 3;
}

void KyrellControlModel::FillRequests() {
    const KyrellAction action = m_State.Action;
    m_Requests.Detectability = m_State.Running ? m_Tuning.RunDetectability : 1;
    m_Requests.Invulnerable =
        m_Tuning.HopInvulnerable >= 0.5f && (action == KyrellAction::Hop || action == KyrellAction::Boost);
    m_Requests.ShoulderSide = IsModern() && m_Tuning.ShoulderSide < 0 ? -1.0f : 1.0f;
    m_Requests.BashArmed = m_State.BashArmed;
}

void RegisterKyrellControlModels() {
    for (const int variant : {KyrellControlModel::kFaithful, KyrellControlModel::kModern})
        RegisterControlModel(KyrellControlModel(variant).Id(),
                             [variant] { return std::make_unique<KyrellControlModel>(variant); });
}
