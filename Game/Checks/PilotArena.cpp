/*
 * Runs a small fight in fixed steps of a sixtieth of a second and measures how the enemy's pilot
 * behaves in it. A scenario fills the world with Build or LoadMap, places the player, and then the
 * enemy, who turns to where the player stands. Step moves the player and the wingman first, brings
 * their colliders and hit boxes up to date, and then updates the enemy against them. Hits come
 * back through TakeHit, and Record gathers the rest at the end of the step. Nothing here sets the
 * counters back, so they add up over all the steps of an arena.
 */
#include "Checks/PilotArena.h"

#include "AI/PilotMath.h"
#include "Combat/MechHits.h"
#include "Mech/BodyGeometry.h"
#include "Mech/Loadout.h"
#include "Mech/WorldCast.h"
#include "Scene/SceneColliders.h"

using DirectX::XMFLOAT3;

EnemyPilotTuning TunedTo(int difficulty) {
    EnemyPilotTuning tuning;
    tuning.Difficulty = difficulty;
    return tuning;
}

std::string SplitText(const PowerSplit& split) {
    return fmt::format("{}/{}/{}", split[0], split[1], split[2]);
}

void StripFront(MechHealth& health, std::initializer_list<int> sections) {
    // The damage is the armour the section has left at its front, read just before the hit, so a
    // section listed twice doesn't get the full amount again.
    for (const int section : sections)
        health.ApplyDamage(section, MechFacing::Front, health.Armour[section][MechFacing::Front],
                           DamageType::Ballistic);
}

PilotArena::PilotArena(const MechClass& mechClass) : Class(mechClass), Loadout(DefaultLoadout()) {}

void PilotArena::Build(std::vector<Aabb> boxes, float halfExtent) {
    // The order matters: the colliders are built from the stored boxes, and the navmesh from the
    // world that holds those colliders.
    Obstacles = std::move(boxes);
    HalfExtent = halfExtent;
    BuildBoxColliders(World, Obstacles);
    Navmesh.Build(World, HalfExtent, Class);
}

bool PilotArena::LoadMap(std::string_view name) {
    static GameWorld s_Map; // The time to kill loads the same one more than a hundred times.
    const std::filesystem::path path = FindMapPath(name);
    // The map stays loaded between arenas and is read again only when the path differs. The arena
    // copies what it needs from it below, so a later load of another map leaves this arena's
    // obstacles and spawn alone.
    if (path.empty() || (s_Map.Path != path && !s_Map.LoadMap(path))) return false;
    Engine::SceneColliders().Sync(s_Map.Scene, World);
    Obstacles = s_Map.Obstacles;
    HalfExtent = s_Map.HalfExtent;
    Spawn = s_Map.Spawn;
    SpawnHeading = s_Map.SpawnHeading;
    for (const DummyPlacement& dummy : s_Map.Dummies) Dummies.push_back(dummy.Position);
    Navmesh.Build(World, HalfExtent, Class);
    return true;
}

void PilotArena::PlacePlayer(const XMFLOAT3& position, float heading) {
    Player.Reset(Class, position, heading);
    PlayerHealth.Reset(Class);
}

void PilotArena::PlaceEnemy(const XMFLOAT3& position, const EnemyPilotTuning& tuning) {
    // The bearing and the last argument both read the player's current position, so PlacePlayer
    // has to come first.
    Enemy.Setup(Class, Loadout, position, BearingTo(position, Player.State().Position), tuning,
                Player.State().Position);
}

void PilotArena::PlaceWingman(const XMFLOAT3& position, float heading) {
    HasWingman = true;
    Wingman.Reset(Class, position, heading);
    WingmanHealth.Reset(Class);
}

PilotWorld PilotArena::MakePilotWorld() {
    // The list is rebuilt for every call, since the wingman may have been placed in the meantime.
    // Step syncs the colliders before it calls this, so that Find looks up colliders of the
    // current step.
    m_Mechs.clear();
    AddWorldMech(m_Mechs, kPlayerId, Player.State(), &PlayerHealth, Colliders.Find(kPlayerId), "greyline", "you");
    if (HasWingman)
        AddWorldMech(m_Mechs, kFirstWingmanId, Wingman.State(), &WingmanHealth, Colliders.Find(kFirstWingmanId),
                     "greyline", "Wingman 1");
    return {.Collision = &World,
            .Navmesh = &Navmesh,
            .Player = &Player.State(),
            .PlayerCollider = Colliders.Find(kPlayerId),
            .Mechs = m_Mechs};
}

PilotSelf PilotArena::EnemySelf() const {
    return {Enemy.Controller.State(), Enemy.Health, Enemy.Heat, Enemy.Weapons, Enemy.Power, &Enemy.Claw,
            Colliders.Find(Enemy.Id)};
}

void PilotArena::Step(const MechInput& input) {
    // A destroyed mech is restored at the start of the next step, not at the hit, so a scenario
    // can still see the wreck between two steps. Only the health is reset; position and heat carry
    // on.
    if (KeepPlayerAlive && PlayerHealth.IsDestroyed()) PlayerHealth.Reset(Class);
    if (HasWingman && KeepWingmanAlive && WingmanHealth.IsDestroyed()) WingmanHealth.Reset(Class);
    Player.Update(kArenaStep, input, Obstacles, HalfExtent);
    Player.State().SectionBoxes(PlayerBoxes);
    Colliders.Sync(World, kPlayerId, Player.State());
    const Engine::ColliderId collider = Colliders.Sync(World, Enemy.Id, Enemy.Controller.State());
    // The enemy must also walk around the other mechs, so their boxes join a copy of the fixed
    // ones. Obstacles itself stays as it is, or a box would be left behind at every step. The
    // player and the wingman are moved against Obstacles alone.
    m_FrameObstacles = Obstacles;
    m_FrameObstacles.push_back(ObstacleBox(Player.State()));
    // The targets point into PlayerBoxes and WingmanBoxes, which must be filled before the enemy
    // fires and stay in place while it does.
    std::vector<HitTarget> targets{{kPlayerId, PlayerBoxes.data(), PlayerBoxes.size(), Player.State().TorsoHeading}};
    if (HasWingman) {
        Wingman.Update(kArenaStep, {}, Obstacles, HalfExtent);
        Wingman.State().SectionBoxes(WingmanBoxes);
        Colliders.Sync(World, kFirstWingmanId, Wingman.State());
        m_FrameObstacles.push_back(ObstacleBox(Wingman.State()));
        targets.push_back({kFirstWingmanId, WingmanBoxes.data(), WingmanBoxes.size(), Wingman.State().TorsoHeading});
    }
    const ShotWorld shots{
        &World, targets, -1, {}, [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
            TakeHit(hit, damage, type, weapon);
        }};
    Enemy.Update(kArenaStep, MakePilotWorld(), collider, m_FrameObstacles, HalfExtent, shots);
    // The clock moves on after the enemy's update, so Record stamps the end of the step while a
    // strike during the update gets its start. In the first step that is 1/60 s against 0.
    Time += kArenaStep;
    Record();
}

void PilotArena::TakeHit(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
    const IncomingHit incoming{.Where = hit, .Damage = damage, .Type = type, .Weapon = &weapon};
    // A hit on the wingman is applied and counted, and then leaves at the next test, so the damage
    // and strike figures below are the player's alone. The leading :: is needed because this
    // method hides the free function of the same name.
    if (hit.TargetId == kFirstWingmanId) {
        ::TakeHit(Wingman, WingmanHealth, WingmanHeat, nullptr, incoming);
        ++WingmanHits;
    }
    if (hit.TargetId != kPlayerId) return;
    ++PlayerHits;
    ::TakeHit(Player, PlayerHealth, PlayerHeat, nullptr, incoming);
    if (weapon.Is(WeaponKind::Shell)) CannonHits.push_back(damage);
    if (weapon.Is(WeaponKind::Beam)) {
        BeamDamage += damage;
        if (hit.Section == MechSection::CenterTorso) BeamCenterDamage += damage;
    }
    if (weapon.Is(WeaponKind::Melee)) {
        ++Strikes;
        if (FirstStrikeTime < 0) FirstStrikeTime = Time;
    }
}

void PilotArena::Record() {
    const EnemyPilot& pilot = Enemy.Pilot;
    const MechState& mech = Enemy.Controller.State();
    const int shots = Enemy.Weapons.ShotsThisFrame;
    const bool engaged = pilot.State == PilotState::Engage;
    const bool braced = mech.Stance == MechStance::Braced, crouched = mech.IsCrouched();

    EverSaw |= pilot.Foe.Seen;
    if (pilot.Foe.Seen && FirstSightTime < 0) FirstSightTime = Time;
    if (shots > 0) {
        Shots += shots;
        if (FirstShotTime < 0) FirstShotTime = Time;
        // One error is kept for each step with shots, however many were fired in it. It is
        // measured to where the player really is, not to where the pilot believes him to be.
        ShotErrors.push_back(std::abs(Wrap180(mech.SightHeading - BearingTo(mech.Position, Player.State().Position))));
    }
    bool beam = false;
    m_Cooldowns.resize(Enemy.Weapons.Mounts.size());
    for (std::size_t i = 0; i < m_Cooldowns.size(); ++i) {
        const WeaponMount& mount = Enemy.Weapons.Mounts[i];
        const bool isBeam = mount.Def.Is(WeaponKind::Beam);
        beam |= isBeam && mount.BeamLeft > 0;
        // A cooldown that has gone up since the last step means the mount has fired; between shots
        // it runs down. From 0 to 2 counts as a shot, from 1.5 to 1.48 doesn't, and the 0.01 keeps
        // rounding out.
        if (mount.Cooldown > m_Cooldowns[i] + 0.01f) ++(isBeam ? BeamShots : OtherShots);
        m_Cooldowns[i] = mount.Cooldown;
        ShieldRaised |= mount.Def.Is(WeaponKind::Shield) && !mount.Def.Passive && mount.Raised > 0;
    }
    // Counts a burn only when the beam comes on. On, on, off, on gives two burns but three beam
    // frames.
    Burns += beam && !m_BeamWasOn;
    m_BeamWasOn = beam;
    if (beam) {
        BeamOffSum += pilot.Aim.BeamError;
        ++BeamFrames;
    }

    EverBraced |= braced;
    EverCrouched |= crouched;
    BracedEngaged |= braced && engaged;
    CrouchedEngaged |= crouched && engaged;
    CrouchedInOpen |= crouched && engaged && !pilot.Cover.Covered;
    BracedInOpen |= braced && engaged && !pilot.Cover.Covered;
    MovedCrouchedOrBraced |= std::abs(mech.Speed) > 1 && (crouched || braced);
    if (braced) BracedShots += shots;

    SoughtCover |= pilot.State == PilotState::SeekCover;
    ClosedIn |= pilot.State == PilotState::CloseIn;
    CoverEngaged |= pilot.Cover.Covered && engaged;
    if (pilot.State == PilotState::Flank && FlankTime < 0) FlankTime = Time;
    // Shots add up until the pilot first fights from cover; those of the very step in which it
    // gets there are left out. If it never does, the sum equals Shots.
    if (InCoverTime < 0) {
        if (pilot.Cover.Covered && engaged)
            InCoverTime = Time;
        else
            ShotsBeforeCover += shots;
    }

    // The torso is judged only while the mech walks and sees its foe, and against the pilot's own
    // last known position. InConePercent divides the two counts.
    if (std::abs(mech.Speed) > 0.5f && pilot.Foe.Seen) {
        ++MovingFrames;
        const float off = Wrap180(mech.TorsoHeading - BearingTo(mech.Position, pilot.Foe.LastKnown));
        MovingInConeFrames += std::abs(off) <= pilot.Tuning.FrontConeDegrees;
    }
    Reversed |= pilot.Legs.WalksBackward && mech.Speed < -0.1f;
    if (mech.BumpTimer > 0) BlockedSeconds += kArenaStep;
    ClosestDistance = std::min(ClosestDistance, GroundDistance(mech.Position, Player.State().Position));

    OverrideHeld |= Enemy.Orders.Override;
    FlushFrames += Enemy.Orders.FlushCoolant;
    PeakHeat = std::max(PeakHeat, Enemy.Heat.Heat);
    ++Updates;
    UpdateMsSum += Enemy.UpdateMs;
    UpdateMsMax = std::max(UpdateMsMax, Enemy.UpdateMs);
    PilotMsSum += Enemy.PilotMs;
}
