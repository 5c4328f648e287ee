#pragma once

#include "Combat/Sensors.h"
#include "Combat/WeaponTriggers.h"
#include "Factions/FactionRelations.h"
#include "Mech/ClassCockpit.h"
#include "Mech/ClawGrab.h"
#include "Mech/MechHealth.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"
#include "Mech/MechState.h"
#include "Physics/CollisionWorld.h"
#include "World/MechNavmesh.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct EnemyPilotTuning;
class WeaponSystem;

// What an AI pilot is told each frame, and what he answers. He never reaches into the game. Pointers, spans and texts
// are borrowed for the frame.

// ---- The world -----------------------------------------------------------------------------------------------------

/// Anybody on the battlefield, the pilot's own mech included.
struct WorldMech {
    int Id = -1;
    const MechState* Mech = nullptr; ///< None for what doesn't walk.
    const MechHealth* Health = nullptr;
    DirectX::XMFLOAT3 Position;
    float Height = 0, Radius = 0;
    float Heading = 0;
    Engine::ColliderId Collider;
    std::string_view Faction;
    float Weight = 1; ///< Points that it gets as a target before anything else.
    bool Alive = true;
    bool Marked = false; ///< By the squad, as the one to shoot at.
    std::string_view Label;
    const CameraReport* Cameras = nullptr;
};

/// Adds a mech to the list, with the numbers of its controller.
WorldMech& AddWorldMech(std::vector<WorldMech>& mechs, int id, const MechState& mech, const MechHealth* health,
                        Engine::ColliderId collider, std::string_view faction, std::string_view label,
                        float weight = 1);

/// A pilot's own copy of the one that he fights.
struct PilotTarget {
    int Id = -1;
    const MechState* Mech = nullptr;
    const MechHealth* Health = nullptr;
    DirectX::XMFLOAT3 Position;
    float Height = 10; ///< Now: a crouch takes its share.
    float Radius = 2.5f;
    float Scale = 1; ///< Of the body, in units of 12 m.
    float LegHeading = 0, TorsoHeading = 0;
    float Speed = 0;
    float TwistRange = 100; ///< To either side of the legs.
    bool Braced = false, Crouched = false, ShutDown = false, Destroyed = false;
    Engine::ColliderId Collider;
    std::string Label = "the target";
    const CameraReport* Cameras = nullptr;
};
PilotTarget MakePilotTarget(const WorldMech& mech);

// ---- Orders and news -----------------------------------------------------------------------------------------------

/// What a directed pilot is to do. To an enemy only its post matters, while he knows of nobody.
struct PilotDirective {
    std::optional<DirectX::XMFLOAT3> Post; ///< The point to hold.
    bool PostMoves = false;                ///< With a leader.
    float PostRadius = 4, ArrivalRadius = 6;
    float SpeedScale = 1; ///< Of the throttle on the way to the post.
    bool Halt = false;    ///< Stand still.
    bool Chase = false;   ///< Go after a target up to ChaseRange.
    float ChaseRange = 250;
    bool WeaponsFree = false;
    bool ReturnFire = false; ///< Shoot only within ReturnFireSeconds of a hit.
    float ReturnFireSeconds = 5;
    float EngageRange = 300;
    float MemorySeconds = 6; ///< For how long a target that is out of sight still counts.
    bool CoverShots = true;
    bool AwaitBattleCode = false;
};

/// What a pilot's sensors could find out about one contact.
struct SensedContact {
    int Id = -1;
    float SpeedShare = 0; ///< Of its top speed.
    float SecondsSinceShot = 1e9f;
    float Heat = 0;
    bool InSmoke = false; ///< It, or the line to it: eyes are of no use.
};

/// The sensors of a mech under the Kyrell rules, and what they can find.
struct PilotSensing : SensorHead {
    std::vector<SensedContact> Contacts;
    const KyrellSensorTuning* Tuning = nullptr;
};

enum class SquadRole : std::int32_t { None, Suppress, Flank };

struct SharedContact {
    int Id = -1;
    DirectX::XMFLOAT3 Position;
    float Age = 0; ///< Seconds since somebody saw it.
};

/// A squad member's share of the plan.
struct SquadMemberPlan {
    SquadRole Role = SquadRole::None;
    int MarkedTarget = -1;
    std::span<const SharedContact> Contacts;
    std::span<const DirectX::XMFLOAT3> Mates;
    const DirectX::XMFLOAT3* Leader = nullptr; ///< Whose line of fire they keep free.
    float Spacing = 25;
    float SinceMateOpened = 1e9f; ///< Seconds since somebody else of the squad opened fire.
    /// Whom his shots would hurt: where they stand, and where they will in a moment. Enemies let each other's through.
    std::span<const DirectX::XMFLOAT3> Spared;
};

// ---- One frame -----------------------------------------------------------------------------------------------------

struct PilotWorld {
    /// See MechNavmesh.
    std::optional<DirectX::XMFLOAT3> Snap(const DirectX::XMFLOAT3& point, float reach) const {
        return Navmesh ? Navmesh->Snap(point, reach) : point;
    }
    /// Whether a shot that meets the collider strikes somebody listed.
    bool IsTarget(Engine::ColliderId collider) const {
        return std::ranges::any_of(Mechs,
                                   [&](const WorldMech& mech) { return mech.Alive && mech.Collider == collider; });
    }

    const Engine::CollisionWorld* Collision = nullptr;
    MechNavmesh* Navmesh = nullptr;
    const MechState* Player = nullptr; ///< Counts only when the list of mechs is empty.
    Engine::ColliderId PlayerCollider;
    const PilotDirective* Directive = nullptr;
    const PilotSensing* Sensing = nullptr; ///< None: he sees with his eyes alone.
    std::span<const WorldMech> Mechs;
    const SquadMemberPlan* Squad = nullptr;
    const FactionRelations* Relations = nullptr; ///< None: everybody listed is hostile.
};

struct PilotSelf {
    const MechState& Mech;
    const MechHealth& Health;
    const MechHeat& Heat;
    const WeaponSystem& Weapons;
    const MechPower& Power;
    const ClawGrab* Claw = nullptr;
    Engine::ColliderId Collider;
    const ClassCockpit* Cockpit = nullptr;
    bool OneStance = false; ///< The mech can't crouch while it braces, nor the other way round.
};

inline constexpr float kFarPost = 60; ///< So far from his post a directed pilot goes back, fight or not.

/// One frame, as every part of a pilot gets it.
struct PilotFrame {
    float Dt = 0;
    const PilotSelf& Self;
    const PilotWorld& World; ///< With hostile mechs only.
    const EnemyPilotTuning& Tuning;
    std::string_view Faction;
    bool Directed = false; ///< He follows the world's directive.

    /// Whether he may fight from there: one who is led stays near his post.
    bool MayFightAt(const DirectX::XMFLOAT3& place) const;
    SquadRole Role() const { return World.Squad ? World.Squad->Role : SquadRole::None; }
    const DirectX::XMFLOAT3& Here() const { return Self.Mech.Position; }
};

/// What a pilot asks of his mech in one frame.
struct PilotOrders {
    MechInput Drive;
    float Throttle = 0;
    WeaponTriggers Triggers;
    bool ClosingIn = false; ///< Raises the shields.
    bool Grab = false, LetGo = false;
    bool FlushCoolant = false;
    bool Override = false;
    bool OpenHatch = false;
    std::optional<PowerSplit> Power;
};
