#pragma once

#include "AI/Sides.h"
#include "AI/WingmanSquad.h"
#include "Combat/KyrellLock.h"
#include "World/Battlefield.h"

/// What the wingmen are told of the player each step. He belongs to another room.
struct WingmenLeader {
    LeaderState State;
    int LockId = -1;
    std::span<const LockContact> Contacts;       ///< What his mech knows of the others.
    DirectX::XMFLOAT3 Mark;                      ///< What his sight rests on: he can send them there.
    const KyrellWingmenTuning* Tuning = nullptr; ///< Of his Kyrell controls; none under others, and no wingmen either.
    const KyrellSensorTuning* SensorTuning = nullptr;
    float SurpriseFactor = 1; ///< Of his side's hits on those who never noticed it.
    std::span<const SmokeCloud> Smoke;
    float HalvorneDensity = 0;
};

/// The wingmen on the battlefield, and the player's orders to them. Friend and foe they meet on the battlefield alone:
/// they see its fighters, and strike through it. Of the player they know what he tells them as their leader.
class Wingmen : public HitTaker {
public:
    Wingmen(const GameOptions& options, Sides& sides) : m_Options(options), m_Sides(sides) {}

    /// Brings as many beside the player as he is to have, or sends them away. Their weapons come from files: they are
    /// asked for only when somebody comes.
    void FormUpWingmen(const GameStep& step, const WingmenLeader& leader, const MechClass& mechClass,
                       const std::function<std::vector<WeaponMount>()>& loadMounts, std::string_view profile,
                       const EnemyPilotTuning& pilots, Battlefield& battlefield);
    void Dismiss(Battlefield& battlefield);
    /// The order radial and the order keys. True while the radial is open: the sticks then pick an order.
    bool UpdateSquadOrders(const GameStep& step, const WingmenLeader& leader, const Battlefield& battlefield);
    /// An order of the player's. His lock counts only on somebody whom they fight.
    void Command(SquadCommand command, const WingmenLeader& leader, const Battlefield& battlefield);
    void Enter(Battlefield& battlefield);
    void Update(const GameStep& step, const WingmenLeader& leader, Battlefield& battlefield);
    DamageResult TakeHit(int id, const IncomingHit& hit, Feedback& out) override;
    void AppendDraws(Engine::SceneView& view) const;
    /// They fall silent until the next step.
    void StopSounds();

    WingmanSquad Squad;
    SquadOrderRadial Radial;
    bool RadialShut = false; ///< Its button was pressed for something else, and has to come up first.
    int Lost = 0;            ///< Since the mission began.

private:
    std::vector<HostileContact> ListHostiles(const WingmenLeader& leader, const Battlefield& battlefield) const;

    const GameOptions& m_Options;
    Sides& m_Sides;
    float m_FriendlyFire = 1;
    GroundVector m_Walk; ///< How the player drove when he opened the radial, as far as he still does.
};
