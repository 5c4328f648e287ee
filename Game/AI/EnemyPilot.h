#pragma once

#include "AI/PilotRecords.h"
#include "AI/PilotTuning.h"
#include "Scene/Perception.h"

#include <random>

enum class PilotState : std::int32_t { Hold, Advance, SeekCover, Engage, Cool, Flank, CloseIn, Destroyed };
/// "seek cover"; "hold" for other numbers.
const char* PilotStateName(PilotState state);

/// What a pilot remembers of somebody hostile.
struct PilotContact {
    int Id = -1;
    bool Present = false, Alive = true;
    bool Visible = false; ///< At the last look.
    bool Seen = false;    ///< Now, with his eyes.
    bool Sensed = false;  ///< Now, with his sensors.
    int SensedBy = SensorMode::Off;
    float SeenFor = 0, UnseenFor = 1e9f;
    bool Known = false; ///< The last position means something.
    DirectX::XMFLOAT3 LastPosition;
    float Score = 0;
    float SinceHitMe = 1e9f;
};

/// How much of a mech a spot hides from the threat.
struct CoverSpot {
    bool LegsHidden = false, BodyHidden = false, EyeHidden = false;
    bool ArmShot = false; ///< A gun arm has a free line to the threat.
    float Firepower = 0;  ///< The share of the arms' damage per second that has one.

    bool HidesAll() const { return LegsHidden && BodyHidden && EyeHidden; }
    int Hides() const { return 2 * BodyHidden + LegsHidden + EyeHidden; }
};

/// Where a pilot would shoot through the target's open hatch. None for easy ones, out of their reach, and when the
/// hatch is shut or turned away.
std::optional<DirectX::XMFLOAT3> HatchAimPoint(const MechController& target, const DirectX::XMFLOAT3& eye,
                                               int difficulty, const EnemyPilotTuning& tuning);

/// Flies one AI mech. He knows what he sees, hears, senses or is told, remembers it, and picks one thing to do at a
/// time; the states' rules are tested from top to bottom in ChooseState, and the first that applies decides.
///
///     pilot.Brief(seed, playerStart);
///     PilotOrders orders = pilot.Think(dt, self, world); // once a frame
class EnemyPilot {
public:
    /// Starts afresh, with the tuning, the faction and the kind of pilot that he has. One who isn't directed knows
    /// where the enemy was last, and goes there.
    void Brief(int seed, const DirectX::XMFLOAT3& enemyPosition);
    /// Forgets the fight before a mission starts.
    void ResetForMission();
    PilotOrders Think(float dt, const PilotSelf& self, const PilotWorld& world);

    // News from outside.
    /// A noise with its reach in metres. The source's id, if one is known, tells him who made it.
    void Hear(std::string_view name, const DirectX::XMFLOAT3& position, float loudness, int sourceId = -1);
    /// He was hit, and saw from where.
    void FeelHitFrom(int shooterId, const DirectX::XMFLOAT3& position);
    /// Somebody has just made an enemy of his faction, before his eyes. He thinks again whom to fight.
    void TurnOn(int shooterId, const DirectX::XMFLOAT3& position);
    PilotContact& Remember(int id);

    /// His cover once he is on his way there: what his squad mates keep clear of.
    DirectX::XMFLOAT3 StandsOrWillStand(const DirectX::XMFLOAT3& here) const {
        return RouteActive && State == PilotState::SeekCover ? RouteGoal : here;
    }

    // Cover as he judges it, for the threat of this frame.
    CoverSpot FindCover(const PilotSelf& self, const PilotWorld& world, const DirectX::XMFLOAT3& spot, bool crouched);
    /// The best spot behind something tall. A firing spot hides a crouched mech and leaves an arm its shot; a plain one
    /// hides a standing mech.
    std::optional<DirectX::XMFLOAT3> SearchCover(const PilotSelf& self, const PilotWorld& world, bool firingSpot);

    EnemyPilotTuning Tuning;
    std::string Faction = "corvane";
    bool Directed = false; ///< Follows a PilotDirective and does nothing without one.

    PilotState State = PilotState::Hold;
    float TimeInState = 0;
    std::string Status; ///< Why he is in it.

    // The target, and what is known of it.
    std::optional<PilotTarget> Target;
    int TargetId = -1, TargetSwitches = 0;
    bool TargetSeen = false, TargetSensed = false, TargetKnown = false;
    float SeenFor = 0, UnseenFor = 1e9f;
    DirectX::XMFLOAT3 LastKnown;
    std::vector<PilotContact> Memory;
    std::string Vulnerability; ///< Why the target is open to a flank.
    float VulnerableFor = 0;
    SquadRole Role = SquadRole::None;

    // Cover and route.
    float CoverTimer = 0;
    bool InCover = false;      ///< Stands where something hides it.
    bool CoverExposed = false; ///< Looked and found none: he fights from where he is.
    bool CoverUnreachable = false;
    std::vector<DirectX::XMFLOAT3> Route;
    std::size_t RouteIndex = 0;
    bool RouteActive = false, FlankRoute = false, BackingOff = false, WalksBackward = false;
    DirectX::XMFLOAT3 RouteGoal;

    // Orders.
    bool Engaging = false, FirePermitted = false; ///< What a directed pilot made of his directive.
    bool MovingToPost = false;

    // Eyes, ears and aim.
    bool Blind = false; ///< Every main camera is lost.
    bool ByEye = false; ///< His hatch is open.
    bool AimsAtHatch = false, AimsAtHead = false;
    bool FireAligned = false;
    float BeamError = 0; ///< Degrees that a burning beam is off the point that it is meant for.
    float SinceHitTaken = 1e9f, SinceHeavyHit = 1e9f;

private:
    struct Angles {
        float Yaw = 0, Pitch = 0;
    };

    void SetState(PilotState state, std::string status);
    float Roll() { return static_cast<float>(m_Random() >> 8) * 0x1p-24f; }

    // What he knows: PilotSenses.cpp
    std::span<const WorldMech> FindHostiles(const PilotWorld& world);
    void FeelDamage(float dt, const PilotSelf& self);
    void Sense(float dt, const PilotSelf& self, const PilotWorld& world);
    bool Look(const PilotSelf& self, const PilotWorld& world, const WorldMech& mech, bool byCameras) const;
    bool AskSensors(const PilotSelf& self, const PilotWorld& world, const WorldMech& mech,
                    const SensedContact& contact) const;
    void Listen(float dt, const PilotSelf& self, const PilotWorld& world);
    void TakeSharedContacts(const PilotWorld& world);
    void ChooseTarget(const PilotSelf& self, const PilotWorld& world);
    float ScoreOf(const PilotSelf& self, const PilotWorld& world, const WorldMech& mech,
                  const PilotContact& contact) const;
    void JudgeVulnerability(float dt, const PilotSelf& self, const PilotWorld& world);

    // What he does: EnemyPilot.cpp, and PilotDirected.cpp for those who are led
    void ChooseState(const PilotSelf& self, const PilotWorld& world);
    void StartCooling(const PilotSelf& self, const PilotWorld& world, std::string why);
    bool CloseIn(const PilotSelf& self, const PilotWorld& world);
    bool Flank(const PilotSelf& self, const PilotWorld& world);
    bool HasLookedThere(float distance) const;
    void Pursue(const PilotSelf& self, const PilotWorld& world);
    void Hide(const PilotSelf& self, const PilotWorld& world);
    bool SeekBetterCover(const PilotSelf& self, const PilotWorld& world);
    bool KeepSpacing(const PilotSelf& self, const PilotWorld& world);
    void Idle(const PilotSelf& self, const PilotWorld& world);
    void FollowDirective(const PilotSelf& self, const PilotWorld& world);
    bool GoToPost(const PilotSelf& self, const PilotWorld& world);

    // Where he stands and walks: PilotCover.cpp, PilotMovement.cpp
    void JudgeSpot(float dt, const PilotSelf& self, const PilotWorld& world);
    const PilotTarget* Threat(const PilotWorld& world);
    DirectX::XMFLOAT3 ThreatPosition() const;
    float DamageShare(const MechHealth& health) const;
    bool PlanPath(const PilotSelf& self, const PilotWorld& world);
    void RouteTo(const PilotSelf& self, const PilotWorld& world, const DirectX::XMFLOAT3& goal);
    bool PlanFlankRoute(const PilotSelf& self, const PilotWorld& world);
    bool CanTargetTurnTo(const PilotSelf& self) const;
    void EndRoute();
    void Move(float dt, const PilotSelf& self, const PilotWorld& world, PilotOrders& orders);
    void FollowRoute(float dt, const PilotSelf& self, const PilotWorld& world, bool mayWalk, PilotOrders& orders);
    void StepAside(const PilotSelf& self, const PilotWorld& world);

    // How he fights: PilotAim.cpp, PilotFire.cpp
    void RollAimError(const PilotSelf& self);
    DirectX::XMFLOAT3 AimPoint(const PilotSelf& self, const DirectX::XMFLOAT3& eye);
    Angles FollowWithBeam(float dt, const Angles& aim);
    float ProtectAngle(const MechHealth& health) const;
    void Aim(float dt, const PilotSelf& self, PilotOrders& orders);
    void Fire(float dt, const PilotSelf& self, const PilotWorld& world, PilotOrders& orders);
    bool SuitsRange(const PilotSelf& self, const WeaponMount& mount, float distance) const;
    bool HoldsBurst(const PilotSelf& self, const WeaponMount& mount) const;
    bool IsLineOfFireFree(const PilotSelf& self, const PilotWorld& world, const WeaponMount& mount) const;
    float FightRange(const PilotSelf& self) const;
    bool MayFire() const;
    bool IsKillShot(const PilotSelf& self) const;
    bool GunComesUp(const PilotSelf& self, float seconds) const;
    const WeaponMount* BestBlade(const PilotSelf& self) const;
    bool CanStrike(const PilotSelf& self) const;
    void UseClaw(const PilotSelf& self, PilotOrders& orders) const;
    void ChooseStance(float dt, const PilotSelf& self, PilotOrders& orders);

    std::mt19937 m_Random{19};
    std::vector<WorldMech> m_Hostiles;
    std::optional<PilotTarget> m_FirstHostile; ///< Whom he hides from before he has a target.
    Engine::Perception m_Perception;           ///< His ears.
    double m_LastNoiseTime = -1;
    struct HitReport {
        int ShooterId = 0;
        DirectX::XMFLOAT3 From;
    };
    std::optional<HitReport> m_PendingHit;
    float m_RethinkTimer = 0, m_SenseTimer = 0, m_JudgeTimer = 0;
    float m_HealthBefore = -1;

    float m_RepathTimer = 0, m_RouteFor = 0, m_StuckFor = 0, m_FailedCoverFor = 0, m_SpacingWait = 0;
    int m_StuckCount = 0;
    bool m_StartsOffMesh = false;
    std::optional<DirectX::XMFLOAT3> m_CoverPoint, m_FailedCover;
    float m_FlankSide = 0;
    DirectX::XMFLOAT3 m_MeleeAnchor;
    float m_PostSpeed = 1;

    Angles m_AimError, m_BeamOffset, m_HeldAim;
    bool m_Rolled = false, m_Following = false;
    float m_MisaimedFor = 0;
    float m_HatchHeldFor = 0;
    float m_BurnTime = 0;
    std::array<float, 4> m_Phases{};
    std::vector<float> m_Cooldowns; ///< As last seen: one that rose has fired.
    bool m_OpenedFire = false;      ///< Since he last lost his target.
    float m_SinceFlush = 1e9f, m_OverrideTimer = 0;

    float m_StillFor = 0;
    CoverSpot m_Upright, m_Crouched; ///< Where he stands, as judged last.
    bool m_HasShot = true;           ///< By that judgement some gun arm has a line.
    float m_NoShotFor = 0;           ///< That he has fought from a place without one.
    float m_BlockedFor = 0;          ///< That an aimed gun was held back by something in its way, since the last shot.
};

/// A gun that still works and has something to fire, now or after its reload.
inline bool IsUsableGun(const WeaponMount& mount) {
    const bool gun = mount.Def.IsGun();
    return gun && !mount.Destroyed && (mount.Def.Ammo <= 0 || mount.AmmoLeft >= 1);
}
/// He fights within his range, and goes after a target that is so much farther away.
inline constexpr float kLeaveRange = 1.15f;
