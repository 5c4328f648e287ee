#pragma once

#include "Combat/ImpactEffects.h"
#include "Combat/MechHitboxes.h"
#include "Combat/Targeting.h"
#include "Mech/ClawGrab.h"
#include "Mech/HitEffectPool.h"
#include "World/Fighter.h"
#include "World/GameWorld.h"
#include "World/MechColliders.h"
#include "World/MechNavmesh.h"
#include "World/Weather.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

struct GameOptions;

/// The map with its weather, and one list of everybody who stands on it.
///
/// At the start of each step every room enters its fighters. Whoever wants to know of others asks the list, and hits go
/// back the same way:
///
///     battlefield.ClearFighters();
///     player.Enter(battlefield);
///     range.Enter(battlefield);
///     battlefield.CollectObstacles(kPlayer, obstacles);
///     battlefield.Strike({.Where = hit, .Damage = 40}, feedback);
class Battlefield {
public:
    explicit Battlefield(const GameOptions& options) : m_Options(options) {}

    /// Replaces the map, by its name or its scene file, and its weather. Nobody stands on the new one yet.
    void LoadMap(std::string_view name);
    /// The map's weather, or what the command line makes of it.
    void ApplyWeather();
    /// The map's file name without its endings.
    std::string MapStem() const;
    bool IsProvingGround() const { return MapStem().starts_with("ProvingGround"); }
    /// Finds the ways over the map, if nobody has yet.
    void BuildMechNavmesh();
    /// What the ground under a mech does to it.
    void ApplyGround(MechController& mech) const;

    void ClearFighters() { m_Fighters.clear(); }
    /// Adds a fighter, or replaces the one of the same id.
    void Enter(Fighter fighter);
    /// Takes a room's fighters off the list. Whoever deletes fighters calls it first: the list points at them.
    void Leave(const HitTaker& room) {
        std::erase_if(m_Fighters, [&](const Fighter& f) { return f.Room == &room; });
    }
    std::span<const Fighter> Fighters() const { return m_Fighters; }
    /// Null for ids that nobody has.
    const Fighter* Find(int id) const;
    /// Whether somebody still stands who is hostile to the player's side. Dummies aren't.
    bool HasEnemies() const;

    /// What blocks a mech: the level and everybody else.
    void CollectObstacles(int id, std::vector<Aabb>& obstacles) const;
    /// What blocks all mechs of a kind: each other they see to themselves.
    void CollectObstacles(FighterKind kind, std::vector<Aabb>& obstacles) const;
    /// Whom the shots of a fighter can strike.
    std::vector<HitTarget> CollectHitTargets(int shooter) const;
    /// What the claw of a fighter can take: mechs and loose things. The player's leaves his wingmen alone.
    std::vector<GrabTarget> GrabTargets(int grabber) const;
    /// What to call one of them: "you", "the enemy mech", "dummy 3", "a prop", or a fighter's own label.
    std::string GrabTargetLabel(int id) const;
    /// Whom a pilot can pick as his target.
    std::vector<TargetContact> Contacts(int observer, const DirectX::XMFLOAT3& eye) const;

    /// Gives a hit to whom it struck; the level takes none.
    DamageResult Strike(const IncomingHit& hit, Feedback& out) const;

    /// Moves everybody's capsule in the collision world to where he stands now.
    void SyncColliders();
    /// Poses everybody's hitboxes. Without time it is a second pose of the same step.
    void PoseHitboxes(float dt);

    /// After a step: loose things, dust and weather about the player's view.
    void FollowView(float dt, const MechState& player, const DirectX::XMFLOAT3& camera, const DirectX::XMFLOAT3& look);
    /// The effects of shots.
    void ShowImpact(ImpactEffect effect, const DirectX::XMFLOAT3& point);
    /// Of a mech's shots in this step. All beams together leave one mark at a time.
    void ShowImpacts(std::span<const ShotImpact> impacts);
    /// The cloud of a smoke charge.
    void ShowSmoke(const DirectX::XMFLOAT3& point) { m_Effects[kSmokeClouds].Spawn(point); }
    void UpdateEffects(float dt);
    void LoadEffects();
    /// Haze and weather. Small maps have thicker air, so that their end isn't seen.
    void FillAir(Engine::SceneView& view) const;
    void AppendDraws(Engine::SceneView& view) const;

    GameWorld World;
    WeatherState Weather;
    MechColliders Colliders;
    MechHitboxTable Hitboxes;
    MechNavmesh Navmesh;                        ///< Built when somebody first needs it on a map.
    MechClass Walker = StandardClass("Medium"); ///< Whose ways they are: everybody's, whatever he drives.

private:
    const GameOptions& m_Options;
    std::vector<Fighter> m_Fighters;
    enum { kExplosions, kBurns, kEarthBursts, kEarthSpurts, kGunSmoke, kSmokeClouds, kEffects };
    std::array<HitEffectPool, kEffects> m_Effects;
    ImpactEffects m_ImpactEffects;
    std::vector<DirectX::XMFLOAT3> m_Scorches; ///< Where shells burst on the ground, the oldest first.

    // How long posing takes, for the log.
    double m_PoseSeconds = 0;
    float m_PoseClock = 0;
    int m_PoseFrames = 0;
};
