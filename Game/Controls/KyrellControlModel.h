#pragma once

#include "Controls/ControlModel.h"
#include "Controls/KyrellTuning.h"

#include <cstdint>
#include <string_view>

/// What a Kyrell model's mech is busy with. Only in Free do its legs take orders.
enum class KyrellAction : std::int32_t {
    Free,
    Balance, ///< Stands before a vernier backstep.
    Hop,     ///< Slides.
    Recovery,
    BoostIgnition,
    Boost,        ///< Burns.
    JumpIgnition, ///< The spring before a jump.
    Airborne,
};

/// The move that an action belongs to.
enum class KyrellMove : std::int32_t { None, Backstep, Boost };

/// The stick walks the body, the sight leads and the body turns after it. The plain scheme hops back with its verniers;
/// the modernised one boosts, jumps and bashes.
class KyrellControlModel : public ControlModel {
public:
    static constexpr int kFaithful = 0;
    static constexpr int kModern = 1;

    explicit KyrellControlModel(int variant);

    std::string_view Id() const override;
    std::string_view Description() const override;
    void LoadTuning(const Engine::JsonValue& tuning) override;
    Engine::JsonValue SaveTuning() const override;
    void ResetTuning() override;
    std::vector<TuningSlider> TuningSliders() override;
    void Apply(MechController& mech) override;
    void Update(const ControlFrame& frame) override;
    MechInput MakeInput(const ControlFrame&) override { return m_Input; }
    ControlRequests Requests() const override { return m_Requests; }

    int Variant() const { return m_Variant; }
    bool IsModern() const { return m_Variant == kModern; }
    const KyrellTuning& Tuning() const { return m_Tuning; }
    KyrellTuning& Tuning() { return m_Tuning; }
    void SetTuning(const KyrellTuning& tuning) { m_Tuning = tuning; }

    // ---- Orders of the player's combat ----

    /// A step forward toward a melee target, taken as soon as the legs are free.
    void RequestLunge(float distance, float seconds);
    /// The running boost ends on a bash that connected.
    void EndBoostOnBash();

    // ---- What the HUD and the checks read ----

    KyrellAction Action() const { return m_State.Action; }
    float ActionTime() const { return m_State.ActionTime; }
    float ActionLength() const { return m_State.ActionLength; }
    bool IsRunning() const { return m_State.Running; }
    bool IsCrouchToggled() const { return m_State.CrouchToggle; }
    int HudPage() const { return m_State.HudPage; }
    float HopCooldownLeft() const { return m_State.HopCooldown; }
    float ThrusterGauge() const { return m_State.ThrusterGauge; }
    float LockoutLeft() const { return m_State.Lockout; }
    bool IsLockedOut() const { return m_State.Lockout > 0; }
    float BoostSide() const { return m_State.MoveSide; }
    float BoostForward() const { return m_State.MoveForward; }
    /// Why the last request was refused, for a second; else empty.
    std::string_view RefusalText() const { return m_State.Refusal; }
    float BurnMemory() const { return m_State.BurnMemory; }
    float BurnTime() const { return m_State.BurnTime; }
    float ClimbTime() const { return m_State.ClimbTime; }
    bool IsThrustOn() const { return m_State.ThrustOn; }
    bool IsClimbing() const { return m_State.Climbing; }
    float ThrustFactor() const { return m_State.ThrustFactor; }
    bool IsSputtering() const { return m_State.Sputtering; }
    float ClassThrustHeat() const { return m_State.ClassThrustHeat; }
    bool InLandingRecovery() const { return m_State.Action == KyrellAction::Recovery && m_State.LandingRecovery; }
    /// Whether a boost press would cut the landing recovery short now.
    bool CanStepOut() const { return InLandingRecovery() && m_State.ActionTime <= m_Tuning.StepOutWindow; }
    float LandingSpeed() const { return m_State.LandingSpeed; }
    float LastLandingRecovery() const { return m_State.LastLandingRecovery; }
    int StepOuts() const { return m_State.StepOuts; }
    int HandOffs() const { return m_State.HandOffs; }
    float HandOffTimer() const { return m_State.HandOffTimer; }
    float LungeLeft() const { return m_State.LungeLeft; }
    int BashMisses() const { return m_State.BashMisses; }
    int BashHits() const { return m_State.BashHits; }

    /// The share of the forward boost that a direction gets.
    float BoostShare(float side, float forward) const;
    /// Heat per second of a burn now.
    float BurnHeatRate() const;
    float LandingRecoverySeconds(float landingSpeed, float mass, bool overheated) const;

private:
    /// What the drive remembers from frame to frame.
    struct DriveState {
        bool Running = false;
        bool CrouchToggle = false;
        int HudPage = 0;

        KyrellAction Action = KyrellAction::Free;
        float ActionTime = 0, ActionLength = 0;
        KyrellMove Move = KyrellMove::None;
        float MoveSide = 0, MoveForward = -1; ///< Unit direction in the body's frame.
        float StartHeight = 0;
        float HopCooldown = 0;
        float ThrusterGauge = 0;
        float SinceThrusters = 0;
        float Lockout = 0;

        float LastStickForward = 0, LastStickLength = 0;
        float PushTimer = -1; ///< Since the last push-out of the stick; -1: none pending.
        float PushSide = 0, PushForward = 0;

        const char* Refusal = "";
        float RefusalLeft = 0;

        float LungeDistance = 0, LungeSeconds = 0, LungeLeft = 0;
        bool LungePending = false;
        bool WalkerWarned = false;

        float CarryShare = -1; ///< Of the top speed, carried from a boost into the walk.
        float HandOffTimer = 0;
        int HandOffs = 0;

        bool HeldBoost = false; ///< Burns while the button is held.
        float FixedBurn = 0, BurnTime = 0, BurnMemory = 0;
        float ThrustFactor = 0;
        bool Sputtering = false;
        float ClassThrustHeat = 1;
        bool ScriptHeldLast = false;

        bool ThrustOn = false, Climbing = false, Launching = false;
        bool OverheatedInAir = false, LandingRecovery = false;
        float ClimbTime = 0;
        int LandingsSeen = -1;
        float LandingSpeed = 0, LastLandingRecovery = 0;
        int StepOuts = 0;

        bool BashArmed = false, BashArmedThisBoost = false;
        float SinceMelee = 1000000;
        float ShieldLeadAngle = 0;
        float BashHitRecovery = 0.35f, BashMissRecovery = 0.25f;
        int BashMisses = 0, BashHits = 0;
    };

    /// The frame as the rules below see it.
    struct Pilot {
        float Dt = 0;
        float Heat = 0;
        MechController* Mech = nullptr;
        bool ShutDown = false;
        bool Able = false;           ///< A mech that isn't shut down or held by a claw.
        float Side = 0, Forward = 0; ///< The drive stick past its dead zone.
        float RawForward = 0;
        float MoveX = 0, MoveY = 0; ///< The stick for boosts and hops, without a dead zone.
        float MoveLength = 0;
        float MoveSide = 0, MoveForward = 1; ///< Its direction.
        bool Run = false;
        bool BoostPressed = false, BoostHeld = false;

        bool IsCentred() const { return MoveLength <= 0.5f; }
    };

    /// A move asked for in this frame.
    struct MoveRequest {
        KyrellMove Move = KyrellMove::None;
        float Side = 0, Forward = 0;
        bool Held = false; ///< Burns while the button is held.
    };

    void StepTimers(float dt);
    void WatchLandings(const MechState& mech, bool launching);
    void FinishTimedAction(const Pilot& pilot);
    void Hop(const Pilot& pilot);
    void RecoverFromHop(const Pilot& pilot);
    void Jump(const Pilot& pilot);

    Pilot ReadPilot(const ControlFrame& frame);
    GroundVector PastDeadZone(float x, float y) const;
    MoveRequest ReadRequest(const Pilot& pilot);
    MoveRequest PressBoost(const Pilot& pilot);
    bool IsDoublePush(const Pilot& pilot);
    void ServeRequest(const MoveRequest& request, const Pilot& pilot);
    const char* WhyRefused(const MoveRequest& request, const Pilot& pilot) const;
    float ThrusterCost(const MoveRequest& request) const;
    void StartBackstep(const Pilot& pilot);
    void StartBoost(const MoveRequest& request);

    void StepBash(const Pilot& pilot, const ControlFrame& frame);
    void StepBurn(const Pilot& pilot);
    void SteerBurn(const Pilot& pilot);
    void EndBurn(const Pilot& pilot);
    bool CanHandOff(const Pilot& pilot) const;
    void AddBurnHeat(const Pilot& pilot);
    void StepFlight(const Pilot& pilot);
    void StepThrust(const Pilot& pilot);

    void LeadShoulder(const MechState& mech);
    void StepLunge(float dt);
    void DriveLegs(const Pilot& pilot);
    void Aim(const ControlFrame& frame);
    void PressButtons(const Engine::InputSystem& input);
    void FillRequests();

    void Begin(KyrellAction action, float length = 0);
    void ShakeCamera(float amount);

    int m_Variant;
    KyrellTuning m_Tuning;
    MechInput m_Input;
    ControlRequests m_Requests;
    DriveState m_State;
};

/// Registers "kyrell-faithful" and "kyrell-modern".
void RegisterKyrellControlModels();
