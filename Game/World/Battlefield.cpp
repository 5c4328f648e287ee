/*
 * Keeps the fight on one map together: its world, weather, effects and the list of fighters. Rooms
 * enter their fighters by id, and obstacles, hit targets, contacts and things to grab are worked
 * out from that list whenever somebody asks. Strike goes the other way and takes a hit to the room
 * of the fighter it struck. Answers are as fresh as the last entries, so rooms have to enter their
 * fighters again after moving them.
 */
#include "World/Battlefield.h"

#include "Combat/WeaponDraws.h"
#include "Combat/WeaponSystem.h"
#include "Controls/GameOptions.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "World/GroundSurfaces.h"

#include "Gameplay/EffectLibrary.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "View/SceneView.h"

#include <algorithm>
#include <chrono>
#include <cmath>

// ---- The map ----

void Battlefield::LoadMap(std::string_view name) {
    // Hitboxes and capsules live in the old map's collision world.
    ClearFighters();
    Hitboxes.Sets.clear();
    Colliders.Clear();
    m_Scorches.clear();
    for (HitEffectPool& pool : m_Effects) pool.Clear();
    // A name such as "yard.scene.json" is taken as a path as it stands, while a plain "yard" is
    // looked up.
    std::filesystem::path path = name.ends_with(".scene.json") ? std::filesystem::path(name) : FindMapPath(name);
    if (path.empty()) path = name; // so that the log says what is missing
    World.LoadMap(path);
    // The preset is read by World.Path, so the map has to be loaded before.
    ApplyWeather();
}

void Battlefield::ApplyWeather() {
    // Three layers, the later one winning: the map's own preset, then the one from the options as
    // a whole, then the temperature alone. A preset that isn't known leaves the map's weather as
    // it was.
    WeatherPreset weather = LoadWeatherPreset(World.Path);
    if (!m_Options.Weather.empty()) {
        if (const std::optional<WeatherPreset> preset = MakeWeatherPreset(m_Options.Weather))
            weather = *preset;
        else
            WarnGame("--weather={}: not clear, mist, rain, snow or fog: ignored", m_Options.Weather);
    }
    weather.Temperature = m_Options.Temperature.value_or(weather.Temperature);
    Weather.Apply(weather);
    LogGame("Weather: {} (rain {:.2f}, snow {:.2f}, fog {:.2f}, {:.0f} C, humidity {:.2f})", weather.Name, weather.Rain,
            weather.Snow, weather.Fog, weather.Temperature, weather.Humidity);
}

std::string Battlefield::MapStem() const {
    const std::string file = World.Path.filename().string();
    // Cuts at the first dot: "yard.scene.json" becomes "yard". Without a dot, find returns npos
    // and the whole name stays.
    return file.substr(0, file.find('.'));
}

void Battlefield::BuildMechNavmesh() {
    if (!Navmesh.IsBuilt()) Navmesh.Build(World.Collision, World.HalfExtent, Walker);
}

void Battlefield::ApplyGround(MechController& mech) const {
    // The factors depend on the surface under the mech and on the rain, so they are out of date as
    // soon as he walks on or the weather changes.
    const GroundSurface& surface = SurfaceAt(World.SurfaceUnder(mech.State().Position));
    mech.StandOn(SurfaceFactors(surface, mech.State().Class, 0, Weather.Preset().Rain));
}

// ---- Who is there ----

void Battlefield::Enter(Fighter fighter) {
    // A known id is overwritten in its slot, which keeps the order of the list. A new one is
    // appended, which can move the list in memory: pointers from Find mustn't be kept across an
    // entry.
    const auto known = std::ranges::find(m_Fighters, fighter.Id, &Fighter::Id);
    if (known != m_Fighters.end())
        *known = std::move(fighter);
    else
        m_Fighters.push_back(std::move(fighter));
}

const Fighter* Battlefield::Find(int id) const {
    const auto found = std::ranges::find(m_Fighters, id, &Fighter::Id);
    return found != m_Fighters.end() ? &*found : nullptr;
}

bool Battlefield::HasEnemies() const {
    return std::ranges::any_of(m_Fighters, [](const Fighter& fighter) {
        const bool takesPart = fighter.Kind == FighterKind::Enemy || fighter.Kind == FighterKind::Unit;
        return takesPart && fighter.Hostile && !fighter.IsDestroyed();
    });
}

void Battlefield::CollectObstacles(int id, std::vector<Aabb>& obstacles) const {
    // assign throws away what the vector held, so callers can pass the same one each time. The
    // fighter asked for is left out, or his own box would block him where he stands.
    obstacles.assign(World.Obstacles.begin(), World.Obstacles.end());
    for (const Fighter& fighter : m_Fighters)
        if (fighter.Id != id)
            if (const std::optional<Aabb> box = fighter.Blocks()) obstacles.push_back(*box);
}

void Battlefield::CollectObstacles(FighterKind kind, std::vector<Aabb>& obstacles) const {
    obstacles.assign(World.Obstacles.begin(), World.Obstacles.end());
    // Leaves out everybody of one kind instead of one fighter, so those of that kind are no
    // obstacles to each other.
    for (const Fighter& fighter : m_Fighters)
        if (fighter.Kind != kind)
            if (const std::optional<Aabb> box = fighter.Blocks()) obstacles.push_back(*box);
}

std::vector<HitTarget> Battlefield::CollectHitTargets(int shooter) const {
    std::vector<HitTarget> targets;
    for (const Fighter& fighter : m_Fighters) {
        if (fighter.Id == shooter) continue;
        HitTarget& target = targets.emplace_back(fighter.AsTarget());
        // Fighters without built hitboxes keep what AsTarget gave them. For the others the target
        // points into the set, so the list mustn't outlive a change of the sets.
        const auto hitboxes = Hitboxes.Sets.find(fighter.Id);
        if (hitboxes != Hitboxes.Sets.end() && hitboxes->second.Set->IsBuilt())
            target.Hitboxes = &hitboxes->second.Set->Registration;
    }
    return targets;
}

std::vector<GrabTarget> Battlefield::GrabTargets(int grabber) const {
    std::vector<GrabTarget> targets;
    for (const Fighter& fighter : m_Fighters) {
        if (!fighter.Mech || fighter.Id == grabber) continue;
        // This holds for the player alone: another grabber does get the wingmen as targets.
        if (grabber == kPlayerId && fighter.Kind == FighterKind::Wingman) continue;
        targets.push_back({.Id = fighter.Id,
                           .Mech = fighter.Mech,
                           .Destroyed = fighter.IsDestroyed(),
                           .Position = fighter.Mech->State().Position,
                           .Radius = fighter.Mech->State().Class.Radius(),
                           .Mass = fighter.Mech->State().Class.Mass});
    }

    const std::vector<Engine::PhysicsWorld::Body>& bodies = World.Physics.Bodies();
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        if (bodies[i].Motion != Engine::MotionType::Moving) continue;
        const DirectX::XMFLOAT3& size = bodies[i].DrawSize;
        const bool isBall = bodies[i].Draw == Engine::PhysicsWorld::Body::DrawAs::Sphere;
        // The id is the body's index moved up by kFirstPropId, so it means the same prop only
        // while the order of the bodies stays. World.Props must run parallel to them. A ball's
        // size is its radius, a box's its full edges: 2 by 1 by 1 gives radius 1. A mass of 2500
        // becomes 2.5.
        targets.push_back({.Id = kFirstPropId + static_cast<int>(i),
                           .Kind = GrabKind::Prop,
                           .Body = static_cast<int>(i),
                           .Owner = World.Props[i],
                           .Position = bodies[i].Position,
                           .Radius = std::max({size.x, size.y, size.z}) * (isBall ? 1.0f : 0.5f),
                           .Mass = bodies[i].Mass / 1000});
    }
    return targets;
}

std::string Battlefield::GrabTargetLabel(int id) const {
    if (id == kPlayerId) return "you";
    if (id == kFirstEnemyId) return "the enemy mech";
    if (IsDummyId(id)) return fmt::format("dummy {}", TargetDummies::NumberOf(id));
    // Everything from kFirstPropId up counts as a prop, so a fighter with such an id would never
    // be looked up below.
    if (id >= kFirstPropId) return "a prop";
    const Fighter* fighter = Find(id);
    return fighter ? fighter->Label : "somebody";
}

std::vector<TargetContact> Battlefield::Contacts(int observer, const DirectX::XMFLOAT3& eye) const {
    std::vector<TargetContact> contacts;
    for (const Fighter& fighter : m_Fighters) {
        if (fighter.Id == observer || fighter.Kind == FighterKind::Wingman) continue;
        TargetContact& contact = contacts.emplace_back();
        contact.Id = fighter.Id;
        contact.Position = fighter.AimPoint();
        contact.Destroyed = fighter.IsDestroyed();
        // The hidden and the destroyed stay in the list with their flags, so callers have to check
        // both.
        contact.Visible = HasClearSight(eye, contact.Position, &World.Collision);
    }
    return contacts;
}

DamageResult Battlefield::Strike(const IncomingHit& hit, Feedback& out) const {
    const Fighter* fighter = Find(hit.Where.TargetId);
    if (!fighter || !fighter->Room) return {};
    // Works on a copy, since the caller's hit is const. The faction comes from the attacker's
    // entry; if he isn't on the list, the one that the caller gave stands.
    IncomingHit known = hit;
    if (const Fighter* attacker = Find(hit.Attacker)) known.Faction = attacker->Faction;
    return fighter->Room->TakeHit(fighter->Id, known, out);
}

// ---- Bodies in the collision world ----

void Battlefield::SyncColliders() {
    for (const Fighter& fighter : m_Fighters)
        if (fighter.Mech) Colliders.Sync(World.Collision, fighter.Id, fighter.Mech->State());
    Colliders.Prune(World.Collision);
}

void Battlefield::PoseHitboxes(float dt) {
    const auto start = std::chrono::steady_clock::now();
    for (const Fighter& fighter : m_Fighters) {
        if (!fighter.Mech) continue;
        // A mech without weapons is posed with zeroed arm angles.
        ArmAngles arms{};
        if (fighter.Weapons)
            arms = {fighter.Weapons->ArmAngle(MechSection::LeftArm), fighter.Weapons->ArmAngle(MechSection::RightArm)};
        RegisterMechHitboxes(Hitboxes, World.Collision, fighter.Id, fighter.Mech->State(), arms, fighter.Health,
                             fighter.Name);
    }
    PruneMechHitboxes(Hitboxes);

    m_PoseSeconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    // Written this way round, the test also stops a NaN, which would otherwise stay in the clock.
    if (!(dt > 0)) return;
    ++m_PoseFrames;
    m_PoseClock += dt;
    if (m_PoseClock < 10) return;
    // The mean since the last line: 0.3 seconds over 600 frames make 0.5 ms. At least one frame
    // has been counted above, so nothing divides by zero.
    LogGame("Hitboxes: {} mechs, posing them {:.4f} ms a frame ({} frames)", Hitboxes.Sets.size(),
            1000 * m_PoseSeconds / m_PoseFrames, m_PoseFrames);
    m_PoseSeconds = 0;
    m_PoseClock = 0;
    m_PoseFrames = 0;
}

// ---- What is to be seen ----

void Battlefield::FollowView(float dt, const MechState& player, const DirectX::XMFLOAT3& camera,
                             const DirectX::XMFLOAT3& look) {
    World.Update(dt, player, camera);
    Weather.Update(dt, camera, look, player.Position.y);
}

void Battlefield::LoadEffects() {
    m_Effects[kExplosions].Init("Explosion", 6, 3.5f);
    m_Effects[kBurns].Init("Laser Burn", 16, 0.6f);
    m_Effects[kEarthBursts].Init("Ground Burst", 6, 3.5f);
    m_Effects[kEarthSpurts].Init("Ground Spurt", 16, 1.2f);
    m_Effects[kGunSmoke].Init("Gun Smoke", 8, 2);
    m_Effects[kSmokeClouds].Init("Smoke Cloud", 3, 21);
    Engine::LoadEffect("Wreck Fire"); // its pictures are there before anything burns
}

void Battlefield::ShowImpact(ImpactEffect effect, const DirectX::XMFLOAT3& point) {
    if (effect == ImpactEffect::None) return;
    const bool explodes = effect == ImpactEffect::Explosion;
    // A shell at height 0.2 on soil gives an explosion, a burst of earth and a scorch, at 0.3 or
    // higher the explosion alone. A small hit at 0.2 gives a burn and a spurt, but no scorch.
    m_Effects[explodes ? kExplosions : kBurns].Spawn(point);

    constexpr float kGround = 0.3f; // Metres; what strikes lower throws up earth or water.
    if (point.y >= kGround) return;
    const int surface = World.SurfaceUnder(point);
    // Leaves before the scorches, so that no soot lies on water.
    if (SurfaceAt(surface).Name == "water") return World.RaiseDust(point, explodes ? 1.1f : 0.5f, surface);
    m_Effects[explodes ? kEarthBursts : kEarthSpurts].Spawn(point);
    if (!explodes) return;

    constexpr std::size_t kMostScorches = 24;
    // New ones go to the back, so the front is the oldest: the 25th scorch pushes out the first.
    if (m_Scorches.size() == kMostScorches) m_Scorches.erase(m_Scorches.begin());
    m_Scorches.push_back(point);
}

void Battlefield::ShowImpacts(std::span<const ShotImpact> impacts) {
    for (const ShotImpact& impact : impacts) ShowImpact(m_ImpactEffects.Choose(impact), impact.Point);
}

void Battlefield::UpdateEffects(float dt) {
    m_ImpactEffects.Advance(dt);
    for (const Fighter& fighter : m_Fighters) {
        if (!fighter.Mech || !fighter.Weapons || fighter.IsDestroyed()) continue;
        // Fired is only read here, not reset. Two calls for the same shot would make two clouds.
        for (const WeaponMount& mount : fighter.Weapons->Mounts)
            if (mount.Fired && mount.Def.FiresShells() && mount.Def.Damage >= kHeavyDamage)
                m_Effects[kGunSmoke].Spawn(FindMuzzle(mount, fighter.Mech->State()));
    }
    for (HitEffectPool& pool : m_Effects) pool.Update(dt);
}

void Battlefield::FillAir(Engine::SceneView& view) const {
    // Up to a half extent of 500 the density is 0.003, beyond that it falls with size: 1000 gives
    // 0.0015. It is set before ApplyToView, which would otherwise have its own value overwritten
    // if it sets one.
    view.FogDensity = std::min(500 / World.HalfExtent, 1.0f) * 0.003f;
    Weather.ApplyToView(view);
}

void Battlefield::AppendDraws(Engine::SceneView& view) const {
    Weather.AppendDraws(view);
    World.AppendDraws(view);
    for (const HitEffectPool& pool : m_Effects) pool.AppendDraws(view.Particles, view.Lights);
    if (m_Scorches.empty()) return;
    const std::int32_t soot = Engine::ParticleTextureRegistry::Instance().FindSlot("scorch.png");
    // A negative slot means that there is no such picture, and then no scorch is drawn.
    if (soot < 0) return;
    for (const DirectX::XMFLOAT3& place : m_Scorches) {
        Engine::Decal& scorch = view.Decals.emplace_back();
        scorch.Position = place;
        // Sine and cosine of one angle make a flat vector of length 1. The angle comes from the
        // place, so a scorch lies the same way in each frame without anything being stored.
        scorch.Tangent = {std::sin(place.x), 0, std::cos(place.x)}; // no two lie alike
        scorch.Width = scorch.Height = 9;
        scorch.Texture = static_cast<std::uint32_t>(soot);
    }
}
