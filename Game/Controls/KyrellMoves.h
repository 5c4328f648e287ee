#pragma once

#include "Controls/KyrellStick.h"
#include "Controls/KyrellThrusters.h"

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

/// A frame of the moves: who asks for them, under which numbers, and where they write what they do.
struct KyrellFrame {
    const ControlFrame& Control;
    const KyrellPilot& Pilot;
    const KyrellDriveTuning& Tuning;
    bool Modern = false; ///< The modernised scheme boosts, jumps and bashes; the plain one hops back.
    MechInput& Input;
    ControlRequests& Requests;

    void ShakeCamera(float amount) const { Requests.CameraShake = std::max(Requests.CameraShake, amount); }
};

/// The moves that take a mech's legs from its pilot for a time: backsteps, boosts, jumps, landings, bashes and lunges.
class KyrellMoves {
public:
    void Update(const KyrellFrame& frame);

    /// A step forward toward a melee target, taken as soon as the legs are free.
    void RequestLunge(float distance, float seconds) { m_Lunge = {distance, seconds}; }
    /// The running boost ends on a bash that connected.
    void EndBoostOnBash();

    bool InLandingRecovery() const { return Action == KyrellAction::Recovery && m_Landed; }
    /// Whether a boost press would cut the landing recovery short now.
    bool CanStepOut(const KyrellDriveTuning& tuning) const {
        return InLandingRecovery() && ActionTime <= tuning.StepOutWindow;
    }

    KyrellAction Action = KyrellAction::Free;
    float ActionTime = 0, ActionLength = 0;
    float HopCooldown = 0;
    std::string_view Refusal; ///< Why the last request was refused, for a second; else empty.
    KyrellThrusters Thrusters;

    /// A burn along the ground.
    struct {
        float Side = 0, Forward = -1; ///< Unit direction in the body's frame.
        bool Held = false;            ///< Burns while the button is held.
        float Fixed = 0;              ///< Seconds that it burns in any case.
        float Time = 0;
    } Boost;

    struct {
        bool Thrusting = false, Climbing = false;
        float ClimbTime = 0;
        bool Launching = false; ///< The mech leaves the ground in the next frame.
        bool Overheated = false;
    } Flight;

    float LandingSpeed = 0, LastLandingRecovery = 0;
    int StepOuts = 0; ///< Landings cut short.
    int HandOffs = 0; ///< Boosts that went on into a run.
    // Seconds that the pilot is told of them.
    float HandOffLeft = 0, LungeLeft = 0;

    struct {
        bool Armed = false, ArmedThisBoost = false;
        float SinceMelee = 1000000;
        float HitRecovery = 0.35f;
        int Misses = 0, Hits = 0;
    } Bash;

private:
    enum class Move : std::uint8_t { None, Backstep, Boost };
    /// A move asked for in this frame.
    struct Request {
        Move Kind = Move::None;
        float Side = 0, Forward = 0;
        bool Held = false;
    };
    struct Lunge {
        float Distance = 0, Seconds = 0;
    };

    void StepTimers(const KyrellFrame& frame);
    void WatchLandings(const KyrellFrame& frame);
    void FinishTimedAction(const KyrellFrame& frame);
    void Begin(KyrellAction action, float length = 0);

    Request ReadRequest(const KyrellFrame& frame);
    Request PressBoost(const KyrellFrame& frame);
    void Serve(const Request& request, const KyrellFrame& frame);
    const char* WhyRefused(const Request& request, const KyrellFrame& frame) const;
    static float CostOf(const Request& request, const KyrellDriveTuning& tuning);

    void Hop(const KyrellFrame& frame);
    void Jump(const KyrellFrame& frame);
    void ArmBash(const KyrellFrame& frame);
    void StepBurn(const KyrellFrame& frame);
    void EndBurn(const KyrellFrame& frame);
    void StepFlight(const KyrellFrame& frame);
    void StepThrust(const KyrellFrame& frame);
    void LeadShoulder(const KyrellFrame& frame) const;

    float m_StartHeight = 0; ///< Of a hop.
    float m_RefusalLeft = 0;
    int m_LandingsSeen = -1;
    bool m_Landed = false; ///< The recovery is a landing's.
    Lunge m_Lunge;
};

float LandingRecoverySeconds(const KyrellDriveTuning& tuning, float landingSpeed, float mass, bool overheated);
