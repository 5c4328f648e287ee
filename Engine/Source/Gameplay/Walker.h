#pragma once

#include "Core/Json.h"
#include "Gameplay/GroundMover.h"
#include "Gameplay/WalkerCollision.h"
#include "Gameplay/WalkerParams.h"

#include <functional>
#include <vector>

namespace Engine {

/// A foot that came down during a step.
struct Footfall {
    DirectX::XMFLOAT3 Position;
    bool Left = false;
    float Mass = 0;
    float Speed = 0;         ///< m/s, never negative.
    float SpeedFraction = 0; ///< Of the top speed.
};

struct WalkerEvent {
    enum class Type : std::uint8_t { StateChange, StompImpact, Bump, Landing, Refused };

    Type Kind = Type::StateChange;
    WalkerState Before = WalkerState::Standing;
    WalkerState After = WalkerState::Standing;
    std::uint8_t Request = 0; ///< The refused request.
    DirectX::XMFLOAT3 Position;
    float Value = 0; ///< Speed lost in a bump, impact speed of a landing.
};

/// The speed that an obstacle leaves: the squarer it is met (1: head on), the more it takes. What it leaves of the
/// wanted speed stays for as long as one leans on it, so that a walker slides along a wall, at any frame rate.
float SpeedAgainstObstacle(float speed, float wanted, float squareness);

/// The drive of a walking tank: throttle with detents, leg turn, torso twist and aim, bracing, crouching, stomping,
/// boosting, falling and getting up, on flat ground or through a collision world.
///
///     Walker walker(params);
///     walker.Update(dt, input, world);
///     for (const Footfall& foot : walker.Footfalls) ...
///
/// The state is open: its owner reads it every frame and may set it between updates.
class Walker {
public:
    Walker() = default;
    explicit Walker(WalkerParams params) : Params(std::move(params)) {}

    /// Advances by dt seconds. Without a world the ground is the plane y = 0.
    void Update(float dt, const WalkerInput& input, const CollisionWorld* world);

    /// Held within -1..1.
    void SetThrottle(float value);
    /// False, with a Refused event, when the current state doesn't allow it or it hasn't cooled down.
    bool Request(WalkerRequest request, DirectX::XMFLOAT2 direction = {0, 1});

    JsonValue SaveState() const;
    /// Keys that are missing keep their values. A refused state is logged and changes nothing.
    bool LoadState(const JsonValue& saved);

    /// Back to a newly built walker of the same class; the collision cache stays.
    void ResetState();

    /// |Speed| as a share of the top speed, 0..1.
    float SpeedFraction() const;
    bool IsMoving() const;

    /// The world that this walker meets in this step: see WalkerCollision.
    const CollisionWorld* SyncCollision(std::span<const Bounds> obstacles, float halfExtent,
                                        const CollisionWorld* level, std::size_t firstDynamic) {
        return Collision.Sync(obstacles, halfExtent, level, firstDynamic);
    }

    WalkerParams Params;

    // ---- The saved state ----
    DirectX::XMFLOAT3 Position;
    float LegYaw = 0;     ///< Degrees, -180..180; 0 faces +Z, 90 faces +X.
    float TorsoTwist = 0; ///< Against the legs.
    float AimYaw = 0;
    float AimPitch = 0; ///< Positive downwards.
    bool Centering = false;
    float Throttle = 0;
    float Speed = 0; ///< m/s, negative in reverse.
    float WindUp = 0;
    float SpeedCap = 1; ///< Share of the top speed allowed from outside.
    WalkerState State = WalkerState::Standing;
    float StateSeconds = 0;
    float StillSeconds = 0;
    bool LeavingBrace = false;
    float BraceAmount = 0;
    bool Crouching = false;
    float CrouchAmount = 0;
    bool StompHit = false;
    float StompCooldown = 0;
    float BoostCooldown = 0;
    DirectX::XMFLOAT2 BoostDirection{0, 1}; ///< World x and z.
    float BoostTravelled = 0;
    bool KnockedDown = false;
    bool Restarting = false;
    float RestartSeconds = 0;
    float VerticalSpeed = 0;
    bool Grounded = true;
    float StepDistance = 0; ///< Since the last footfall.
    bool LeftNext = true;
    float GaitDirection = 1;

    // ---- Of the last step ----
    bool AimLimited = false; ///< The aim ran into the twist limit.
    bool Bumped = false;     ///< Stands against an obstacle.
    bool SlopeLimited = false;
    float TargetSpeed = 0;
    float LegTurn = 0;  ///< Degrees.
    float TurnRate = 0; ///< Degrees per second.
    DirectX::XMFLOAT3 GroundNormal{0, 1, 0};
    std::vector<Footfall> Footfalls;
    std::vector<WalkerEvent> Events; ///< Stay until the end of the next update.

    /// Gives the forward distance of a step in place of dt * Speed, for walkers that animation moves.
    std::function<float(float dt, const Walker& walker)> MotionHook;

    WalkerCollision Collision; ///< Never copied with the walker.

private:
    void SetState(WalkerState state);
    void EndByMotion();
    void EndCrouchedOrByMotion();
    void AddEvent(WalkerEvent::Type kind, DirectX::XMFLOAT3 position, float value, std::uint8_t request = 0);

    void UpdateThrottle(float dt, const WalkerInput& input);
    void UpdateState(float dt);
    void UpdateSpeed(float dt);
    void UpdateTurn(float dt, const WalkerInput& input);
    void UpdateAim(float dt, const WalkerInput& input);
    float MoveOnPlane(float dt);
    float MoveThroughWorld(float dt, const CollisionWorld& world);
    void UpdateGait(float distance);
    void UpdateStillness(float dt);

    float ForwardDistance(float dt) const;
    void LeaveGround();
    void Land(float impactSpeed);
    void Bump(float blockedX, float blockedZ);

    float m_HoldSeconds = 0;
    float m_PreviousAxis = 0;
    float m_BoostAdvance = 0;
    std::size_t m_ReportedEvents = 0;
    GroundMover m_Mover;
};

} // namespace Engine
