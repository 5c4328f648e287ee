/*
 * Owns the ground units: builds them from the map's markers or on request, updates them once a
 * frame and reports on them. Both ways of building go through Spawn, which gives id, name, weapon,
 * seed and side. Update notes the ground that the units take up, runs them in turn and passes on
 * their sounds and impacts, which stay readable until the next Update. SpawnFromMarkers starts
 * units, ids and counts afresh but keeps the weapons and sides.
 */
#include "Units/UnitManager.h"

#include "Units/LightVehicle.h"
#include "Units/Tank.h"
#include "Units/Turret.h"

#include "Audio/Audio.h"
#include "Mech/GameLog.h"

// ---- Coming and going ----------------------------------------------------------------------------------------------

bool UnitManager::LoadWeapons() {
    // In the order of UnitKind, as Spawn picks a weapon by the kind's number.
    constexpr const char* kFiles[kUnitKinds] = {"TurretCannon", "TankGun", "LightGun"};
    m_WeaponsLoaded = true;
    for (std::size_t i = 0; i < Weapons.size(); ++i) {
        std::optional<WeaponDef> weapon = LoadWeaponDef(kFiles[i]);
        if (!weapon) {
            m_WeaponsLoaded = false;
            // A file that fails leaves a default weapon with a cooldown of 1e9 s, over thirty
            // years, so units can still be built. The flag stays false, so the next Spawn tries to
            // load again.
            weapon.emplace();
            weapon->Name = kFiles[i];
            weapon->CooldownSeconds = 1e9f;
        }
        Weapons[i] = std::move(*weapon);
    }
    return m_WeaponsLoaded;
}

void UnitManager::SpawnFromMarkers(std::span<const UnitSpawn> markers, int seed) {
    Units.clear();
    Impacts.clear();
    ShotsThisFrame = 0;
    m_NextId = kFirstUnitId;
    m_KindCounts = {};
    m_Seed = seed;
    for (const UnitSpawn& marker : markers) Spawn(marker);
    if (!Units.empty()) LogGame("Units: {} from the map's markers", Summary());
}

GroundUnit* UnitManager::Spawn(UnitSpawn spawn) {
    // A negative kind becomes a huge index, so one comparison turns away both ends.
    const auto kind = static_cast<std::size_t>(spawn.Kind);
    if (Units.size() >= kMaxUnits || kind >= kUnitKinds) {
        WarnGame("Units: no room for another {} (the map has {} units already)", UnitKindWord(spawn.Kind),
                 Units.size());
        return nullptr;
    }
    if (!m_WeaponsLoaded) LoadWeapons();

    // Counts the units spawned of this kind since the markers were read, and a despawn doesn't
    // lower it: with the first tank gone, the next nameless one is still "Tank 2".
    const int index = m_KindCounts[kind]++;
    if (spawn.Name.empty()) {
        spawn.Name = fmt::format("{} {}", UnitKindWord(spawn.Kind), index + 1);
        spawn.Name[0] += 'A' - 'a';
    }
    // Neighbouring ids get seeds 131 apart, so units of one kind don't share one.
    const int id = TakeId(), seed = id * 131 + m_Seed;
    std::unique_ptr<GroundUnit> unit;
    switch (spawn.Kind) {
    case UnitKind::Turret:
        unit = std::make_unique<Turret>(id, std::move(spawn), Weapons[kind], seed);
        break;
    case UnitKind::Tank:
        unit = std::make_unique<Tank>(id, std::move(spawn), Weapons[kind], seed);
        break;
    case UnitKind::LightVehicle:
        unit = std::make_unique<LightVehicle>(id, std::move(spawn), Weapons[kind], seed, index);
        break;
    }
    ApplySide(*unit);
    // Units live on the heap, so this pointer survives the vector's growth. Despawn and
    // SpawnFromMarkers end it.
    return Units.emplace_back(std::move(unit)).get();
}

/// Counts up, then takes what has become free: groups that come again and again would run out of ids.
int UnitManager::TakeId() {
    if (IsUnitId(m_NextId)) return m_NextId++;
    // So many units can't hold one id more than their number, so the search ends, at the lowest
    // free id.
    int id = kFirstUnitId;
    while (Find(id)) ++id;
    return id;
}

bool UnitManager::Despawn(std::string_view name) {
    // Names needn't be unique: the first match goes and the others stay.
    const auto unit = std::ranges::find_if(Units, [&](const auto& u) { return u->Spawn.Name == name; });
    if (unit == Units.end()) return false;
    Units.erase(unit);
    return true;
}

GroundUnit* UnitManager::Find(int id) const {
    const auto unit = std::ranges::find_if(Units, [&](const auto& u) { return u->Id == id; });
    return unit == Units.end() ? nullptr : unit->get();
}

void UnitManager::SetSides(std::string defaultFaction, PaintLookup paint, FactionLookup idOf) {
    m_DefaultFaction = std::move(defaultFaction);
    m_Paint = std::move(paint);
    m_IdOf = std::move(idOf);
    // Units already there change sides at once; later ones get theirs in Spawn.
    for (const auto& unit : Units) ApplySide(*unit);
}

void UnitManager::ApplySide(GroundUnit& unit) const {
    const std::string& named = unit.Spawn.Faction;
    // Without a faction of its own the unit gets the default. A named one goes through the lookup
    // if there is one, else it is used as written.
    unit.Faction = named.empty() ? m_DefaultFaction : m_IdOf ? m_IdOf(named) : named;
    unit.Paint = m_Paint ? m_Paint(unit.Faction) : nullptr;
}

// ---- The frame -----------------------------------------------------------------------------------------------------

void UnitManager::Update(UnitFrame frame) {
    Impacts.clear();
    ShotsThisFrame = 0;
    m_Blockers.clear();
    // One entry per unit in the same order, because the loop below writes back by index. Units
    // mustn't be added or removed while it runs. The frame gets a view of this list, so a
    // destination written there reaches the units that come later.
    for (const auto& unit : Units)
        m_Blockers.push_back({unit->Id, unit->Position, unit->Radius(), unit->Destination()});
    frame.Blockers = m_Blockers;

    for (std::size_t i = 0; i < Units.size(); ++i) {
        const auto& unit = Units[i];
        // Its update forgets the hits that came since the last one.
        if (unit->DestroyedThisFrame)
            PlayUnitSound("UnitWreck", unit->Center());
        else if (unit->HitThisFrame)
            PlayUnitSound("UnitHit", unit->Center());

        Current = unit.get();
        unit->Update(frame);
        Current = nullptr;
        m_Blockers[i].Destination = unit->Destination(); // The next ones choose another place.
        TellOf(*unit);
    }
}

/// The shots and impacts of its gun.
void UnitManager::TellOf(const GroundUnit& unit) {
    const UnitWeapon& weapon = unit.Weapon;
    if (weapon.ShotsThisFrame > 0) {
        std::string sound = weapon.Def.Name + "Fire";
        // A weapon called "Tank Gun" asks for the sound "TankGunFire".
        std::erase(sound, ' ');
        PlayUnitSound(sound, weapon.LastMuzzle);
        ShotsThisFrame += weapon.ShotsThisFrame;
    }
    for (const ShotImpact& impact : weapon.Impacts) {
        Impacts.push_back(impact);
        PlayUnitSound(impact.HitTarget ? "ImpactShellArmor" : "ImpactShellGround", impact.Point,
                      impact.Small ? 0.3f : 1.0f, impact.Small ? 1.8f : 1.0f);
    }
}

void UnitManager::PlayUnitSound(std::string_view name, const DirectX::XMFLOAT3& position, float volume, float pitch) {
    if (!SoundsEnabled) return;
    if (SoundCounts[std::string(name)]++ == 0) LogGame("Sound event: {} (units, 3D, first time)", name);
    Engine::PlaySound3D(name, position, {.Volume = volume, .Pitch = pitch});
}

// ---- For others ----------------------------------------------------------------------------------------------------

void UnitManager::AppendObstacles(std::vector<Aabb>& obstacles) const {
    for (const auto& unit : Units)
        if (unit->IsObstacle()) obstacles.push_back(unit->Bounds());
}

void UnitManager::AppendHitTargets(std::vector<HitTarget>& targets) const {
    // Wrecks are included. The pointers lead into the unit's own boxes, so a target list mustn't
    // be used after the unit is gone.
    for (const auto& unit : Units)
        targets.push_back({unit->Id, unit->HitBoxes().data(), unit->HitBoxes().size(), unit->Yaw});
}

std::vector<GroundContact> UnitManager::GetContacts() const {
    std::vector<GroundContact> contacts;
    std::array<int, kUnitKinds> counts{};
    for (const auto& unit : Units) {
        const UnitKind kind = unit->Design.Kind;
        // Numbered by who is there now, unlike the spawn names: once the first tank is despawned,
        // "TANK 2" becomes "TANK 1".
        std::string label = fmt::format("{} {}", UnitKindWord(kind), ++counts[static_cast<std::size_t>(kind)]);
        for (char& c : label)
            if (c >= 'a' && c <= 'z') c += 'A' - 'a';
        contacts.push_back({unit->Id, kind, std::move(label), unit->Center(), unit->Position, unit->Yaw, unit->Speed(),
                            unit->Destroyed, unit->TargetId >= 0, unit->Faction});
    }
    return contacts;
}

std::vector<std::string> UnitManager::Factions() const {
    std::vector<std::string> factions;
    for (const auto& unit : Units)
        if (std::ranges::find(factions, unit->Faction) == factions.end()) factions.push_back(unit->Faction);
    return factions;
}

std::string UnitManager::Summary() const {
    std::string text;
    // Wrecks count in both numbers: one turret and three tanks, one of them a wreck, give "1
    // turret, 3 tanks (1 destroyed)".
    for (int kind = 0; kind < kUnitKinds; ++kind) {
        int count = 0, destroyed = 0;
        for (const auto& unit : Units)
            if (static_cast<int>(unit->Design.Kind) == kind) {
                ++count;
                destroyed += unit->Destroyed;
            }
        if (count == 0) continue;
        text += fmt::format("{}{} {}{}", text.empty() ? "" : ", ", count, UnitKindWord(static_cast<UnitKind>(kind)),
                            count == 1 ? "" : "s");
        if (destroyed > 0) text += fmt::format(" ({} destroyed)", destroyed);
    }
    return text.empty() ? "none" : text;
}

void UnitManager::LogUnits() const {
    LogGame("Units: {}", Summary());
    for (const auto& unit : Units) LogGame("Units: [{}] {}", unit->Id, unit->Describe());
}
