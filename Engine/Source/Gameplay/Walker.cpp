/*
 * Runs a walker's state machine and the order of its update, and saves and restores its state.
 * Requests, from the input or straight from the owner, pass the current state's rules before they
 * change the state. Update then advances throttle, state, speed, turn, aim, movement, gait and
 * stillness, each step reading what the earlier ones left in the shared members. State changes go
 * through SetState, which records an event and restarts the state's clocks.
 */
#include "Gameplay/Walker.h"

#include "Core/Log.h"
#include "Gameplay/Angles.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

// In ascending order, which both loops of NextDetent rely on.
constexpr float kDetents[] = {-1.0f, 0.0f, 1.0f / 3.0f, 2.0f / 3.0f, 1.0f};
constexpr float kPush = 0.5f; ///< An axis beyond this is a push, which steps to the next detent.
constexpr float kDeadZone = 0.15f;
constexpr int kSaveVersion = 1;

// Upwards the first detent above wins, downwards the last one below: from 0.4 a push leads to 2/3
// or back to 1/3. The tolerance of 0.001 keeps a throttle that rests on a detent from finding that
// same one. Past either end the throttle comes back unchanged.
float NextDetent(float throttle, float direction) {
    float next = throttle;
    if (direction > 0) {
        for (const float detent : kDetents)
            if (detent > throttle + 0.001f) return detent;
    } else {
        for (const float detent : kDetents)
            if (detent < throttle - 0.001f) next = detent;
    }
    return next;
}

/// Calls visit(key, member) for every saved member, in the order of the saved form.
template <typename WalkerType, typename Visitor>
void VisitState(WalkerType& walker, const Visitor& visit) {
    // Saving and loading share this one list, so a member added here is handled both ways. The
    // keys are the saved form: a renamed key no longer finds its value in older saves.
    visit("x", walker.Position.x);
    visit("y", walker.Position.y);
    visit("z", walker.Position.z);
    visit("legYaw", walker.LegYaw);
    visit("torsoTwist", walker.TorsoTwist);
    visit("aimYaw", walker.AimYaw);
    visit("aimPitch", walker.AimPitch);
    visit("centering", walker.Centering);
    visit("throttle", walker.Throttle);
    visit("speed", walker.Speed);
    visit("windUp", walker.WindUp);
    visit("speedCap", walker.SpeedCap);
    visit("state", walker.State);
    visit("stateSeconds", walker.StateSeconds);
    visit("stillSeconds", walker.StillSeconds);
    visit("leavingBrace", walker.LeavingBrace);
    visit("braceAmount", walker.BraceAmount);
    visit("crouching", walker.Crouching);
    visit("crouchAmount", walker.CrouchAmount);
    visit("stompHit", walker.StompHit);
    visit("stompCooldown", walker.StompCooldown);
    visit("boostCooldown", walker.BoostCooldown);
    visit("boostX", walker.BoostDirection.x);
    visit("boostZ", walker.BoostDirection.y);
    visit("boostTravelled", walker.BoostTravelled);
    visit("knockedDown", walker.KnockedDown);
    visit("restarting", walker.Restarting);
    visit("restartSeconds", walker.RestartSeconds);
    visit("verticalSpeed", walker.VerticalSpeed);
    visit("grounded", walker.Grounded);
    visit("stepDistance", walker.StepDistance);
    visit("leftNext", walker.LeftNext);
    visit("gaitDirection", walker.GaitDirection);
}

struct StateWriter {
    JsonValue& Object;

    void operator()(const char* key, float value) const { SetJsonFloat(Object, key, value); }
    void operator()(const char* key, bool value) const { Object.Set(key, value); }
    // The state is stored as its number, so reordering WalkerState changes the meaning of existing
    // saves.
    void operator()(const char* key, WalkerState value) const { JsonSetInt(Object, key, static_cast<int>(value)); }
};

struct StateReader {
    const JsonValue& Object;

    void operator()(const char* key, float& value) const { GetJsonFloat(Object, key, value); }
    void operator()(const char* key, bool& value) const { JsonGetBool(Object, key, value); }
    void operator()(const char* key, WalkerState& value) const {
        // Starts from the current state, which a missing key therefore keeps. A number outside the
        // enum, such as -1, becomes Standing.
        int number = static_cast<int>(value);
        JsonGetInt(Object, key, number);
        const bool known = number >= 0 && number < static_cast<int>(WalkerState::Count);
        value = known ? static_cast<WalkerState>(number) : WalkerState::Standing;
    }
};

} // namespace

void Walker::SetThrottle(float value) {
    Throttle = std::clamp(value, -1.0f, 1.0f);
}

// TopSpeed is in km/h and Speed in m/s: with a top speed of 36, a Speed of -5 gives 5 / 10 = 0.5.
// A top speed of zero gives 0 instead of a division by zero.
float Walker::SpeedFraction() const {
    return Params.TopSpeed > 0 ? std::clamp(std::fabs(Speed) / (Params.TopSpeed / 3.6f), 0.0f, 1.0f) : 0.0f;
}

// The target counts too, so a walker at rest is moving as soon as it is told to go. UpdateSpeed
// needs that: the wind-up has to grow before there is any speed.
bool Walker::IsMoving() const {
    return std::fabs(Speed) >= 0.01f || std::fabs(TargetSpeed) >= 0.01f;
}

void Walker::AddEvent(WalkerEvent::Type kind, DirectX::XMFLOAT3 position, float value, std::uint8_t request) {
    Events.push_back({kind, State, State, request, position, value});
}

// Setting the current state again does nothing: no event, and the clocks run on. A caller that
// needs them restarted within the same state, as Land does, must reset them itself.
void Walker::SetState(WalkerState state) {
    if (state == State) return;
    Events.push_back({WalkerEvent::Type::StateChange, State, state, 0, Position, 0});
    State = state;
    StateSeconds = 0;
    StillSeconds = 0;
}

void Walker::EndByMotion() {
    SetState(IsMoving() ? WalkerState::Walking : WalkerState::Standing);
}

// Crouching outlives a stomp, boost, brace or power-down, so a walker that went into one crouched
// comes back crouched.
void Walker::EndCrouchedOrByMotion() {
    if (Crouching)
        SetState(WalkerState::Crouched);
    else
        EndByMotion();
}

bool Walker::Request(WalkerRequest request, DirectX::XMFLOAT2 direction) {
    const auto number = static_cast<std::uint32_t>(request);
    // Bit n of the state's Requests allows request number n. The test against 32 comes first
    // because a shift by the full width or more is undefined.
    const bool allowed = number < 32 && (Params.Rules(State).Requests >> number & 1) != 0;
    if (!allowed || (request == WalkerRequest::Stomp && StompCooldown > 0) ||
        (request == WalkerRequest::Boost && BoostCooldown > 0)) {
        AddEvent(WalkerEvent::Type::Refused, Position, 0, static_cast<std::uint8_t>(request));
        return false;
    }

    switch (request) {
    case WalkerRequest::Brace:
        // Read before SetState, which would make every walker look braced. A first request braces,
        // a second starts leaving, and a third, while the brace is still being released, takes it
        // back.
        LeavingBrace = State == WalkerState::Braced && !LeavingBrace;
        SetState(WalkerState::Braced);
        return true;
    case WalkerRequest::Crouch:
        // Goes by the state and not by the flag, so a request from any state other than Crouched
        // asks for a crouch.
        Crouching = State != WalkerState::Crouched;
        EndCrouchedOrByMotion();
        return true;
    case WalkerRequest::Stomp:
        SetState(WalkerState::Stomping);
        StompCooldown = Params.StompCooldown;
        StompHit = false;
        return true;
    case WalkerRequest::Boost: {
        const float length = std::hypot(direction.x, direction.y);
        // The direction is relative to the legs, y ahead and x to the right; one too short to
        // normalise means straight ahead.
        const DirectX::XMFLOAT2 unit =
            length < 1e-4f ? DirectX::XMFLOAT2{0, 1} : DirectX::XMFLOAT2{direction.x / length, direction.y / length};
        const float yaw = DirectX::XMConvertToRadians(LegYaw);
        // Turned into world axes once, so later leg turns don't bend the boost. At LegYaw 90 the
        // direction (0, 1) becomes x = 1, z = 0.
        BoostDirection = {unit.x * std::cos(yaw) + unit.y * std::sin(yaw),
                          unit.y * std::cos(yaw) - unit.x * std::sin(yaw)};
        SetState(WalkerState::Boosting);
        BoostCooldown = Params.BoostCooldown;
        BoostTravelled = 0;
        return true;
    }
    case WalkerRequest::PowerDown:
        SetState(WalkerState::PoweredDown);
        Restarting = false;
        return true;
    case WalkerRequest::Restart:
        // Asking again during a restart doesn't set its clock back.
        if (!Restarting) RestartSeconds = 0;
        Restarting = true;
        return true;
    case WalkerRequest::KnockDown:
        SetState(WalkerState::Falling);
        // Marks a fall that ends in getting up; LeaveGround clears the flag for a plain fall,
        // which ends on landing.
        KnockedDown = true;
        Crouching = false;
        return true;
    case WalkerRequest::Destroy:
        SetState(WalkerState::Destroyed);
        return true;
    case WalkerRequest::Count:
        break;
    }
    return false;
}

void Walker::Update(float dt, const WalkerInput& given, const CollisionWorld* world) {
    Footfalls.clear();
    // Drops just the events that the last update had already reported. With 2 reported and 1 added
    // since by the owner's Request, the third survives into this update. The minimum covers an
    // owner that emptied the list itself.
    Events.erase(Events.begin(),
                 Events.begin() + static_cast<std::ptrdiff_t>(std::min(m_ReportedEvents, Events.size())));
    m_ReportedEvents = 0;
    AimLimited = false;
    m_BoostAdvance = 0;
    // Written this way round to catch NaN as well. UpdateTurn divides by dt and counts on this
    // check.
    if (!(dt > 0)) return;

    const WalkerInput input = State == WalkerState::Destroyed ? WalkerInput{} : given;
    if (input.Brace) Request(WalkerRequest::Brace);
    if (input.Crouch) Request(WalkerRequest::Crouch);
    if (input.Stomp) Request(WalkerRequest::Stomp);
    if (input.Boost) Request(WalkerRequest::Boost, input.BoostDirection);

    // The order matters: UpdateState sets the boost's advance and the state whose rules limit
    // speed, turn and aim. The aim is held against the new LegYaw, and the move uses both speed
    // and yaw.
    UpdateThrottle(dt, input);
    UpdateState(dt);
    UpdateSpeed(dt);
    UpdateTurn(dt, input);
    UpdateAim(dt, input);
    const float distance = world ? MoveThroughWorld(dt, *world) : MoveOnPlane(dt);
    // Turning moves the feet as well: the arc at the hip counts as distance, so a turn of 90
    // degrees with a HipOffset of 2 adds about 3.14 m, even on the spot.
    UpdateGait(distance + std::fabs(DirectX::XMConvertToRadians(LegTurn)) * Params.HipOffset);
    UpdateStillness(dt);
    m_ReportedEvents = Events.size();
}

void Walker::UpdateThrottle(float dt, const WalkerInput& input) {
    // Stop comes first, so a push in the same step sets out from zero.
    if (input.Stop) Throttle = 0;
    const float axis = std::clamp(input.ThrottleAxis, -1.0f, 1.0f);
    const float direction = axis < 0 ? -1.0f : 1.0f;
    const float ramp = Params.ThrottleRate * direction * dt;

    if (std::fabs(axis) > kPush) {
        // A push is fresh if the last axis wasn't beyond the threshold in this direction. From 0.6
        // to 0.8 it is held; from -0.9 to 0.9 it is fresh and steps at once. A held push ramps
        // after HoldDelay, while a lighter one ramps immediately.
        const bool fresh = m_PreviousAxis * direction <= kPush;
        if (fresh) {
            Throttle = NextDetent(Throttle, direction);
            m_HoldSeconds = 0;
        } else {
            m_HoldSeconds += dt;
            if (m_HoldSeconds > Params.HoldDelay) Throttle += ramp;
        }
    } else if (std::fabs(axis) > kDeadZone) {
        Throttle += ramp;
    }
    m_PreviousAxis = axis;
    SetThrottle(Throttle);
}

void Walker::UpdateState(float dt) {
    StateSeconds += dt;
    StompCooldown = std::max(0.0f, StompCooldown - dt);
    BoostCooldown = std::max(0.0f, BoostCooldown - dt);
    const bool bracing = State == WalkerState::Braced && !LeavingBrace;
    // Falls back in every other state too, not just while leaving the brace. At 0.5 s for the
    // whole way, a step of 0.1 s moves it by 0.2.
    BraceAmount = Approach(BraceAmount, bracing ? 1.0f : 0.0f, dt / std::max(0.001f, Params.BraceSeconds));
    CrouchAmount = Approach(CrouchAmount, Crouching ? 1.0f : 0.0f, dt / std::max(0.001f, Params.CrouchSeconds));

    switch (State) {
    case WalkerState::Braced:
        // The exact comparison depends on Approach landing on its target without overshooting.
        if (LeavingBrace && BraceAmount == 0) EndCrouchedOrByMotion();
        break;
    case WalkerState::Stomping:
        // Checked before the end of the stomp, so that one long step past both times still gives
        // the impact, and StompHit keeps it to one.
        if (!StompHit && StateSeconds >= Params.StompImpactSeconds) {
            StompHit = true;
            const float yaw = DirectX::XMConvertToRadians(LegYaw), reach = 0.25f * Params.Stride;
            AddEvent(WalkerEvent::Type::StompImpact,
                     {Position.x + std::sin(yaw) * reach, Position.y, Position.z + std::cos(yaw) * reach}, 0);
        }
        if (StateSeconds >= Params.StompSeconds) EndCrouchedOrByMotion();
        break;
    case WalkerState::Boosting: {
        const float ratio = StateSeconds / std::max(0.001f, Params.BoostSeconds);
        const float share = std::clamp(ratio, 0.0f, 1.0f);
        // Smoothstep over the boost's time, slow at both ends. With 2 strides of 4 m, a quarter of
        // the time covers 1.25 m and half of it 4 m. Moving by the difference from the last total
        // makes the steps add up to the full length at any frame rate.
        const float travelled = (3.0f - 2.0f * share) * share * share * Params.BoostStrides * Params.Stride;
        m_BoostAdvance = travelled - BoostTravelled;
        BoostTravelled = travelled;
        if (ratio >= 1) EndCrouchedOrByMotion();
        break;
    }
    case WalkerState::Falling:
        // One knocked down in the air has to land before it can get up.
        if (KnockedDown && Grounded && StateSeconds >= Params.GetUpDelay) SetState(WalkerState::GettingUp);
        break;
    case WalkerState::GettingUp:
        if (StateSeconds >= Params.GetUpSeconds) {
            KnockedDown = false;
            EndByMotion();
        }
        break;
    case WalkerState::PoweredDown:
        if (!Restarting) break;
        RestartSeconds += dt;
        if (RestartSeconds >= Params.RestartSeconds) {
            Restarting = false;
            EndCrouchedOrByMotion();
        }
        break;
    default:
        break;
    }
}

void Walker::UpdateStillness(float dt) {
    // Turning the legs counts as motion, though it needs no speed.
    const bool still = !IsMoving() && std::fabs(LegTurn) < 1e-5f;
    if (State == WalkerState::Standing) {
        if (!still) SetState(WalkerState::Walking);
    } else if (State == WalkerState::Walking) {
        // Walking starts at once but ends only after an unbroken rest: with StillSeconds 0.5 and
        // steps of 0.25 s, two still steps in a row. A short pause doesn't flip the state back and
        // forth.
        StillSeconds = still ? StillSeconds + dt : 0.0f;
        if (StillSeconds >= Params.StillSeconds) SetState(WalkerState::Standing);
    }
}

void Walker::ResetState() {
    // A new walker has just the parameters, so the hook has to be carried over by hand.
    Walker fresh(Params);
    fresh.MotionHook = MotionHook;
    *this = std::as_const(fresh); // Copying leaves the collision cache alone.
}

JsonValue Walker::SaveState() const {
    JsonValue saved = JsonValue::MakeObject();
    JsonSetInt(saved, "version", kSaveVersion);
    saved.Set("class", Params.ClassName);
    VisitState(*this, StateWriter{saved});
    return saved;
}

bool Walker::LoadState(const JsonValue& saved) {
    std::string error;
    // Checked before any member is written, which is what leaves a refused walker untouched.
    if (!CheckJsonVersion(saved, "the save's walker state", kSaveVersion, &error).Ok) {
        Log(LogLevel::Warn, LogCategory::Game, "Walker '{}': {}: its state is unchanged", Params.ClassName, error);
        return false;
    }
    VisitState(*this, StateReader{saved});
    LegYaw = WrapDegrees(LegYaw);
    AimYaw = WrapDegrees(AimYaw);
    // A negative limit would cross the bounds of the clamp, which is undefined.
    const float limit = std::max(0.0f, Params.TwistLimit);
    TorsoTwist = std::clamp(TorsoTwist, -limit, limit);
    // Events and footfalls from before the load don't belong to the restored state. The count of
    // reported events refers to the list and is reset with it.
    Footfalls.clear();
    Events.clear();
    m_ReportedEvents = 0;
    return true;
}

} // namespace Engine
