#pragma once

#include "AI/PilotRecords.h"
#include "Controls/KyrellTuning.h"

// What wingmen are ordered, and where that sends each of them. Wingman i of n counts from 0.

enum class SquadOrder : std::int32_t { Rally, Attack, Scatter, Halt, Retreat, MoveTo };
/// "RALLY" ... "MOVE TO"
std::string_view SquadOrderName(SquadOrder order);

/// The slices of the order radial, clockwise from the top.
enum class SquadCommand : std::int32_t { Attack, Scatter, Halt, ToggleFire, Retreat, MoveTo, ToggleCode, Rally };

enum class AdvanceCode : std::int32_t {
    Attack, ///< Engage anything in range.
    Avoid,  ///< Hold fire unless fired upon.
};
/// ">ATTACK" or ">AVOID"
std::string_view AdvanceCodeName(AdvanceCode code);

/// A battle code may set the pace of the squad.
enum class SquadPace : std::int32_t { Free, Walk, Run };

/// What wingmen know of the one whom they follow.
struct LeaderState {
    DirectX::XMFLOAT3 Position;
    float Heading = 0;
    float PaceShare = 0;   ///< Of his top speed.
    GroundVector Velocity; ///< m/s.
    bool ShutDown = false;
    bool Destroyed = false;
};

/// Somebody hostile, or a dummy, as the wingmen are told of him.
struct HostileContact {
    int Id = -1;
    const MechState* Mech = nullptr;
    std::optional<WorldMech> Unit; ///< In place of a mech: a turret, a tank or a light vehicle.
    const MechHealth* Health = nullptr;
    const CameraReport* Cameras = nullptr;
    int Alert = 0; ///< 0 unaware, 1 alerted, 2 engaged.
    bool IsDummy = false;
    std::string Label;
    std::string_view Faction;
    float SpeedShare = 0, SecondsSinceShot = 1e9f, Heat = 0;
    bool InSmoke = false;
    bool KnownToLeader = false; ///< He sees or senses him.

    bool IsUsable() const {
        return Unit ? Unit->Alive : Mech && !Mech->Destroyed && !Mech->Held && !(Health && Health->IsDestroyed());
    }
    /// Only of those who have a body.
    const DirectX::XMFLOAT3& Position() const { return Unit ? Unit->Position : Mech->Position; }
};

struct WingmanOrders {
    void Reset(const KyrellWingmenTuning& tuning);
    /// Forgets the pace and the battle code of a route's leg.
    void LeaveRoute();
    /// Whom a wingman fights, or -1: the order's target, the leader's lock, else the nearest.
    int ChooseTarget(std::span<const HostileContact> contacts, int leaderLock, const DirectX::XMFLOAT3& position,
                     const KyrellWingmenTuning& tuning) const;

    SquadOrder Order = SquadOrder::Rally;
    AdvanceCode Code = AdvanceCode::Attack;
    SquadPace Pace = SquadPace::Free;
    bool FireAtWill = true;
    bool BattleCodeArmed = false, BattleCodeLaunched = false;
    DirectX::XMFLOAT3 Mark; ///< Of the order to move.
    int TargetId = -1;
};

/// Where the order puts the wingman; nowhere for those who stand or hunt.
std::optional<DirectX::XMFLOAT3> FormationSlot(const WingmanOrders& orders, int i, int n, const LeaderState& leader,
                                               const KyrellWingmenTuning& tuning);
/// The most of his throttle that he may give, so that the formation keeps together.
float PaceCap(const WingmanOrders& orders, const LeaderState& leader, float slotDistance,
              const KyrellWingmenTuning& tuning);
/// Between a leader who is shut down and the threat; before him without one.
DirectX::XMFLOAT3 CoverPoint(int i, int n, const LeaderState& leader, const std::optional<DirectX::XMFLOAT3>& threat,
                             const KyrellWingmenTuning& tuning);
PilotDirective WingmanDirective(const WingmanOrders& orders, int i, int n, const LeaderState& leader,
                                float slotDistance, const KyrellWingmenTuning& tuning);
/// The factor of a friendly hit, 0..1.
float FriendlyFireFactor(const KyrellWingmenTuning& tuning);

/// The wheel of orders that opens while its button is held: stick or mouse pick a slice, the release confirms it.
class SquadOrderRadial {
public:
    static constexpr int kNoSlice = 8;

    struct Input {
        bool Held = false;
        float StickX = 0, StickY = 0; ///< y is up.
        float MouseX = 0, MouseY = 0; ///< Degrees, y is up.
        float Dt = 0;
    };
    struct Result {
        bool Picked = false;
        int Slice = kNoSlice;
        bool Tap = false; ///< Pressed and let go: the last order again.
    };
    Result Update(const Input& input, const KyrellWingmenTuning& tuning);

    bool Open = false;
    bool Consumed = false; ///< A key gave an order meanwhile: the release means nothing.
    float HeldSeconds = 0;
    float DirectionX = 0, DirectionY = 0;
    int Slice = kNoSlice;

private:
    float m_MouseX = 0, m_MouseY = 0;
};
