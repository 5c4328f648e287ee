#pragma once

#include "Units/GroundUnit.h"

#include "Mech/FighterIds.h"

#include <functional>
#include <map>

/// A unit as the HUD and the pilots know it.
struct GroundContact {
    int Id = -1;
    UnitKind Kind = UnitKind::Turret;
    std::string Label; ///< "TANK 1"
    DirectX::XMFLOAT3 Center, Position;
    float Facing = 0, Speed = 0;
    bool Destroyed = false, HasTarget = false;
    std::string Faction;
};

/// All ground units of a map.
///
///     units.SpawnFromMarkers(FindUnitMarkers(scene), seed);
///     units.Update(frame); // every frame
class UnitManager {
public:
    /// Reads the kinds' guns again; false when one is missing, which then never fires. The next unit has them read
    /// again.
    bool LoadWeapons();
    /// Replaces all units.
    void SpawnFromMarkers(std::span<const UnitSpawn> markers, int seed);
    /// Null when the map is full or the kind unknown. Without a name it gets one, such as "Tank 1".
    GroundUnit* Spawn(UnitSpawn spawn);
    /// Removes the first unit of that name.
    bool Despawn(std::string_view name);
    GroundUnit* Find(int id) const;

    using PaintLookup = std::function<const DirectX::XMFLOAT4*(const std::string& faction)>;
    /// The id of the faction that a marker or a course means.
    using FactionLookup = std::function<std::string(std::string_view reference)>;
    /// The side of the units whose markers name none, and the colours of all. Without a lookup of factions, markers
    /// name them by id.
    void SetSides(std::string defaultFaction, PaintLookup paint, FactionLookup idOf = {});

    void Update(UnitFrame frame);

    /// What blocks mechs.
    void AppendObstacles(std::vector<Aabb>& obstacles) const;
    /// The targets point into the units: use them in the same frame.
    void AppendHitTargets(std::vector<HitTarget>& targets) const;
    std::vector<GroundContact> GetContacts() const;
    std::vector<std::string> Factions() const;
    /// "2 tanks (1 destroyed), 1 light vehicle"
    std::string Summary() const;
    void LogUnits() const;

    std::vector<std::unique_ptr<GroundUnit>> Units;
    std::array<WeaponDef, kUnitKinds> Weapons;
    std::vector<ShotImpact> Impacts; ///< Of this frame.
    int ShotsThisFrame = 0;
    const GroundUnit* Current = nullptr; ///< Being updated: whose shot a hit comes from.
    bool SoundsEnabled = true;
    std::map<std::string, int, std::less<>> SoundCounts;

private:
    int TakeId();
    void ApplySide(GroundUnit& unit) const;
    void TellOf(const GroundUnit& unit);
    void PlayUnitSound(std::string_view name, const DirectX::XMFLOAT3& position, float volume = 1, float pitch = 1);

    bool m_WeaponsLoaded = false;
    int m_NextId = kFirstUnitId;
    std::array<int, kUnitKinds> m_KindCounts{}; ///< Spawned on this map so far.
    int m_Seed = 166;
    std::string m_DefaultFaction = "corvane";
    PaintLookup m_Paint;
    FactionLookup m_IdOf;
    std::vector<UnitBlocker> m_Blockers;
};
