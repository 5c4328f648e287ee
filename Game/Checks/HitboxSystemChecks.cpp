/*
 * Registers a battle's worth of mechs with the engine's damage system and checks that it agrees
 * with the game's own rules on hits, facings and health, then measures what posing and casting
 * cost. CheckDamageSystem builds one Battle and hands it from check to check, and the later ones
 * leave it changed: a torso twisted, a dummy damaged, and at last a mech taken out and the world
 * cleared. That is why the chest rays go first and the removal last. CheckHitboxCost uses a world
 * and mechs of its own.
 */
#include "Checks/HitboxFixtures.h"

#include "Mech/GameLog.h"
#include "Mech/WorldCast.h"

#include <deque>

using DirectX::XMFLOAT3;

namespace {

constexpr int kBoxesPerMech = 9;

struct BattleMech : TargetMech {
    BattleMech(int id, const MechClass& mechClass, const XMFLOAT3& position, float heading)
        : TargetMech(mechClass, position, heading, id) {
        Health.Reset(mechClass);
    }
    MechHealth Health;
};

/// A player, an enemy with seven more, and twelve dummies of every class.
struct Battle {
    // Needs at least one class, as the first stands in for a name that isn't found. The order of
    // the mechs matters, because the checks pick them by index: 0 is the player, 1 the enemy, 2 to
    // 8 the seven more, 9 to 20 the dummies.
    explicit Battle(std::span<const MechClass> classes) {
        const auto named = [&](std::string_view name) {
            const MechClass* found = FindClass(classes, name);
            return found ? *found : classes.front();
        };
        Mechs.emplace_back(0, named("Medium"), XMFLOAT3{}, 0.0f);
        Mechs.emplace_back(50, named("Warden"), XMFLOAT3{0, 0, 400}, 180.0f);
        for (int i = 0; i < 7; ++i)
            Mechs.emplace_back(51 + i, named("Cyclops"), XMFLOAT3{static_cast<float>(60 * i - 210), 0, 400}, 180.0f);
        for (int i = 0; i < 12; ++i)
            Mechs.emplace_back(100 + i, classes[static_cast<std::size_t>(i) % classes.size()],
                               XMFLOAT3{static_cast<float>(60 * i - 330), 0, 200}, static_cast<float>(30 * i));
    }

    void Register(const BattleMech& mech) {
        RegisterMechHitboxes(Table, World, mech.Target.Id, mech.Mech.State(), {}, &mech.Health, "Mech");
    }
    // Null matches no mech, so it registers them all.
    void RegisterAllBut(const BattleMech* missing) {
        for (const BattleMech& mech : Mechs)
            if (&mech != missing) Register(mech);
    }
    std::size_t Registered() const { return Table.Damage.Registrations.size(); }
    // Both counts must agree: 21 mechs make 21 registrations and 189 colliders. Colliders left
    // behind by a mech that went would show here.
    bool Holds(std::size_t mechs) const {
        return Registered() == mechs && World.ColliderCount() == mechs * kBoxesPerMech;
    }

    // A deque adds at its end without moving what it holds, so the addresses of mechs and of their
    // health stay good.
    std::deque<BattleMech> Mechs;
    Engine::CollisionWorld World; // before the table, whose hitboxes live in it
    MechHitboxTable Table;
};

/// Whether the engine's own ray finds on a mech's chest what the game's ray finds.
bool FindsSameChest(Battle& battle, const BattleMech& mech) {
    const auto chest = std::ranges::find(mech.Boxes, MechSection::CenterTorso, &SectionBox::Section);
    const GroundVector ahead = ForwardOf(mech.Target.Heading);
    const XMFLOAT3 direction{-ahead.X, 0, -ahead.Z};
    // 30 m ahead of the chest, looking back at it; with a length of 60 the ray reaches well past
    // the mech.
    const XMFLOAT3 origin{chest->Centre.x + ahead.X * 30, chest->Centre.y, chest->Centre.z + ahead.Z * 30};

    constexpr std::uint32_t kLayers = 1u << Engine::kLayerWorld | 1u << Engine::kLayerHitboxes;
    const auto query = battle.World.RayCast(origin, direction, 60, {.LayerMask = kLayers});
    const auto zone = query ? battle.Table.Damage.ResolveHitbox(*query, direction) : std::nullopt;
    HitTarget target = mech.Target;
    const MechHitboxSet* set = FindMechHitboxes(battle.Table, target.Id);
    if (set) target.Hitboxes = &set->Registration;
    // CastRay is offered this one target, while the engine's ray may meet any mech in the world.
    // So the check also asks whose zone it was.
    const std::optional<Hit> hit = CastRay(origin, direction, 60, &battle.World, {&target, 1});
    return zone && hit && zone->Target == MechEntity(target.Id) && zone->Zone == hit->Section &&
           hit->Facing == MechFacing::Front && zone->Facing == Engine::HitArc::Front &&
           IsNear(zone->Distance, hit->Distance);
}

void CheckFacings(Checker& checker, Battle& battle, BattleMech& mech) {
    // The twist is asked for in one step, and the rest of two seconds gives the torso time to
    // turn. Registering afterwards brings the hitboxes to the new heading before the arcs are read
    // from them.
    mech.Mech.Update(kCheckStep, {.AimYawDelta = 40}, {}, kOpenGround);
    DriveFor(mech.Mech, 2 - kCheckStep);
    battle.Register(mech);
    const MechHitboxSet& set = *FindMechHitboxes(battle.Table, mech.Target.Id);
    const float torso = mech.Mech.State().TorsoHeading;
    int tried = 0, same = 0;
    for (int degree = 0; degree < 360; ++degree) {
        // With front and rear arcs of 120 degrees the facing changes at 60, 120, 240 and 300.
        // Leaving out the six multiples of 60 gives 354 bearings to try.
        if (degree % 60 == 0) continue; // there the arcs meet
        const GroundVector from = ForwardOf(torso + static_cast<float>(degree) + 0.25f);
        // Both functions get the direction in which the shot travels, hence the minus signs: from
        // points from the mech to the shooter.
        const Engine::HitArc arc = Engine::IsInsideArc({-from.X, 0, -from.Z}, set.Hitboxes.Forward, set.Hitboxes.Up,
                                                       set.Def.FrontArc, set.Def.RearArc);
        ++tried;
        same += static_cast<int>(arc) == FacingFromBearing(-from.X, -from.Z, torso);
    }
    CheckReport(checker,
                fmt::format("the engine's facing from the torso joint (120 degree front and rear arcs) is Tarvek's all "
                            "round a twisted torso: {} of {} bearings",
                            same, tried),
                tried > 300 && same == tried);
}

void CheckHealth(Checker& checker, Battle& battle, BattleMech& dummy) {
    using namespace MechSection;
    dummy.Health.ApplyDamage(CenterTorso, MechFacing::Front, 60, DamageType::Ballistic);
    // Registering again carries the changed health over to the engine's zones.
    battle.Register(dummy);
    const float armour = dummy.Health.Armour[CenterTorso][MechFacing::Front];
    const float structure = dummy.Health.Structure[CenterTorso];
    const auto* registration = battle.Table.Damage.Find(MechEntity(dummy.Target.Id));
    // Read when the dummy has no registration, so that the report shows -1 and no null pointer is
    // followed.
    const Engine::ZoneValues none{{-1, -1, -1}, -1};
    const Engine::ZoneValues& zone = registration ? registration->Zones->Values[CenterTorso] : none;
    CheckReport(checker,
                fmt::format("after 60 ballistic on a dummy's center torso by Tarvek's rules (armor {:.0f}, structure "
                            "{:.0f}), the engine's model shows the same: {:.0f}, {:.0f}",
                            armour, structure, zone.Armour[0], zone.Structure),
                IsNear(zone.Armour[0], armour) && IsNear(zone.Structure, structure));
}

void CheckComingAndGoing(Checker& checker, Battle& battle) {
    const BattleMech& leaver = battle.Mechs[5];
    const std::size_t others = battle.Mechs.size() - 1;
    // This prune closes the round in which the leaver still registered. In the next round everyone
    // else does, and the second prune must then drop it, leaving 20 mechs and 180 colliders.
    PruneMechHitboxes(battle.Table);
    battle.RegisterAllBut(&leaver);
    PruneMechHitboxes(battle.Table);
    const bool gone = !battle.Table.Damage.Find(MechEntity(leaver.Target.Id)) && battle.Holds(others);

    // Empties the world without telling the table. Registering must then notice that the colliders
    // are gone and make them again.
    for (std::uint32_t index = 0; index < battle.World.Colliders().size(); ++index)
        battle.World.RemoveCollider(battle.World.GetColliderId(index));
    battle.RegisterAllBut(&leaver);
    CheckReport(checker,
                fmt::format("a mech that's gone leaves the world and the damage system ({}); after the world is "
                            "cleared the others come back ({} colliders)",
                            YesNo(gone), battle.World.ColliderCount()),
                gone && battle.Holds(others));
}

} // namespace

void CheckDamageSystem(Checker& checker, std::span<const MechClass> classes) {
    Battle battle(classes);
    battle.RegisterAllBut(nullptr);
    PruneMechHitboxes(battle.Table);
    const std::size_t count = battle.Mechs.size();
    const bool allKnown = std::ranges::all_of(battle.Mechs, [&](const BattleMech& mech) {
        return battle.Table.Damage.Find(MechEntity(mech.Target.Id)) && FindMechHitboxes(battle.Table, mech.Target.Id);
    });
    CheckReport(checker,
                fmt::format("{} mechs (the player, the enemy and 7 more, 12 dummies of every class) registered with "
                            "the engine's DamageSystem: {} targets, {} hitbox colliders",
                            count, battle.Registered(), battle.World.ColliderCount()),
                allKnown && battle.Holds(count));

    const auto same =
        std::ranges::count_if(battle.Mechs, [&](const BattleMech& mech) { return FindsSameChest(battle, mech); });
    CheckReport(checker,
                fmt::format("the DamageSystem's ray cast at each one's center torso from the front finds what CastRay "
                            "finds: the mech, the section (the center torso, a Bulwark's sarcophagus), the front, the "
                            "distance: {} of {}",
                            same, count),
                same == static_cast<std::ptrdiff_t>(count));
    // CheckFacings follows the pointer from FindMechHitboxes without testing it, so all mechs must
    // be known from here on.
    if (!allKnown) return;
    CheckFacings(checker, battle, battle.Mechs.back());
    CheckHealth(checker, battle, battle.Mechs[9]);
    CheckComingAndGoing(checker, battle);
}

void CheckHitboxCost(Checker& checker, std::span<const MechClass> classes) {
    constexpr int kMechs = 21, kTargets = 12, kRays = 1000;
    Engine::CollisionWorld world;
    MechHitboxTable table;
    std::deque<TargetMech> mechs;
    for (int i = 0; i < kMechs; ++i) {
        const XMFLOAT3 place{static_cast<float>(60 * i - 600), 0, static_cast<float>(100 * (i % 3))};
        mechs.emplace_back(classes[static_cast<std::size_t>(i) % classes.size()], place, 0.0f, 100 + i)
            .Mech.SetThrottle(1);
    }
    Stopwatch posing;
    for (int frame = 0; frame < 600; ++frame) {
        for (TargetMech& mech : mechs) mech.Mech.Update(1 / 60.0f, {}, {}, kOpenGround);
        // The arm angle swings between -50 and 50, so the pose changes from frame to frame. Only
        // the registering is timed, not the walking.
        const ArmAngles arms{0, 50 * std::sin(0.1f * static_cast<float>(frame))};
        posing.Time([&] {
            for (const TargetMech& mech : mechs)
                RegisterMechHitboxes(table, world, mech.Target.Id, mech.Mech.State(), arms);
        });
    }

    std::vector<HitTarget> onBoxes, onHitboxes;
    for (int i = 0; i < kTargets; ++i) {
        TargetMech& mech = mechs[static_cast<std::size_t>(i)];
        // The boxes were left behind while the mechs walked. They must catch up before the targets
        // are copied, so that both lists stand where the last frame put the hitboxes.
        mech.Refresh();
        onBoxes.push_back(mech.Target);
        onHitboxes.push_back(mech.Target);
        if (const MechHitboxSet* set = FindMechHitboxes(table, mech.Target.Id))
            onHitboxes.back().Hitboxes = &set->Registration;
    }
    CheckRandom random(3232);
    std::vector<CheckRay> rays;
    for (int i = 0; i < kRays; ++i)
        rays.push_back(RandomRayAt(mechs[static_cast<std::size_t>(i % kTargets)].Boxes, random));
    const auto castAll = [&](std::span<const HitTarget> targets) {
        Stopwatch watch;
        std::ptrdiff_t hits = 0;
        // hits is set anew in each pass, not added up, so it counts the 1,000 rays once.
        for (int pass = 0; pass < 5; ++pass)
            watch.Time([&] {
                hits = std::ranges::count_if(rays, [&](const CheckRay& ray) {
                    return Strike(CastRay(ray.Origin, ray.Direction, ray.Length, &world, targets)).OnMech();
                });
            });
        return std::pair{watch.Milliseconds(), hits};
    };
    const auto [boxTime, boxHits] = castAll(onBoxes);
    const auto [hitboxTime, hitboxHits] = castAll(onHitboxes);
    const float pose = posing.Milliseconds();
    LogGame("Hitboxes: cost: posing 21 mechs' hitboxes {:.4f} ms a frame; 1,000 rays at 12 dummies {:.3f} ms on "
            "the hitboxes ({} hits), {:.3f} ms on the boxes ({} hits)",
            pose, hitboxTime, hitboxHits, boxTime, boxHits);
    // Only the two hitbox times are judged; the box time and the logged hit counts are there to
    // compare by eye.
    CheckReport(checker,
                fmt::format("the cost in Release: posing 21 mechs {:.4f} ms a frame (under 0.25 ms); 1,000 rays at 12 "
                            "dummies on the hitboxes {:.3f} ms (on the boxes: {:.3f}; under 5 ms)",
                            pose, hitboxTime, boxTime),
                pose < 0.25f && hitboxTime < 5);
}
