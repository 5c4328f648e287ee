/*
 * Drives a ProjectileSystem in fixed steps and checks where shots fly, what they strike and when a
 * shot is refused. A test that needs obstacles builds a CollisionWorld and hands the system a
 * pointer to it, then spawns projectiles or beams directly or through TryFire, steps, and reads
 * Hits, Events, Beams or Projectiles. Hits and Events pile up across steps, so a count taken at
 * the end covers the whole run.
 */
#include "Core/JobSystem.h"
#include "Gameplay/Firing.h"
#include "Gameplay/WalkerCollision.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace Engine {
namespace {

using Event = ProjectileSystem::Event;
constexpr Entity kShooter{1, 1}, kVictim{2, 1};

int CountEvents(const ProjectileSystem& system, Event::Type kind) {
    return static_cast<int>(std::ranges::count(system.Events, kind, &Event::Kind));
}

// Step takes no time argument; the tests count 60 steps to a second. Rounding keeps float error in
// a product such as 1.9f * 60 from dropping the last step.
void Advance(ProjectileSystem& system, float seconds) {
    for (int i = 0; i < std::lround(seconds * 60); ++i) system.Step();
}

TEST(ProjectileTest, FallsLikeAStoneAndExpiresAtItsRange) {
    ProjectileSystem system;
    // 1200 of range at speed 600 lasts two seconds, far less than the lifetime of 600, so it is
    // the range that ends this flight.
    const ShotDef shot{.Range = 1200, .Speed = 600, .Lifetime = 600};
    const std::uint32_t id = system.SpawnProjectile({.Shot = &shot, .Position = {0, 100, 0}, .Velocity = {0, 0, 600}});
    Advance(system, 1.9f);
    const auto state = system.GetProjectile(id);
    ASSERT_TRUE(state);
    EXPECT_NEAR(state->Position.z, 1140, 0.1f);
    // The tolerance is tight on purpose: adding gravity to the velocity once per step and then
    // moving would be off by about 0.5 * 9.81 * 1.9 / 60 = 0.155 here.
    EXPECT_NEAR(state->Position.y, 100 - 0.5f * 9.81f * 1.9f * 1.9f, 0.01f);
    Advance(system, 0.2f);
    EXPECT_FALSE(system.GetProjectile(id));
    EXPECT_EQ(CountEvents(system, Event::Type::Expired), 1);
    EXPECT_TRUE(system.Hits.empty());
}

TEST(ProjectileTest, StrikesWhatStandsInItsWayButNotItsShooter) {
    CollisionWorld world;
    // The shot starts at the centre of this sphere, so it could not leave if colliders of its own
    // shooter counted.
    world.AddCollider({.Shape = CollisionShape::MakeSphere(2), .Layer = kLayerWorld, .Owner = kShooter});
    // The plate is 0.02 thick while the shot covers 900 / 60 = 15 per step, going from 45 to 60 in
    // the fourth. Testing only the end points of steps would miss it.
    world.AddCollider({.Shape = CollisionShape::MakeBox({1, 1, 0.01f}), .Position = {0, 0, 50}, .Owner = kVictim});
    ProjectileSystem system;
    system.World = &world;
    const ShotDef shot{.Damage = 7, .Speed = 900, .GravityScale = 0};
    system.SpawnProjectile({.Shot = &shot, .Velocity = {0, 0, 900}, .Shooter = kShooter});
    Advance(system, 0.1f);
    ASSERT_EQ(system.Hits.size(), 1u);
    EXPECT_EQ(system.Hits[0].Target, kVictim);
    EXPECT_EQ(system.Hits[0].Source, kShooter);
    EXPECT_FLOAT_EQ(system.Hits[0].Damage, 7);
    EXPECT_NEAR(system.Hits[0].Point.z, 49.99f, 1e-3f);

    // The filter lets others through too.
    system.ColliderFilter = [](Entity, const ColliderDesc& collider) { return collider.Owner == kVictim; };
    // True from the filter means that the shot ignores the collider. Hits still holds the first
    // shot's entry, so an unchanged size of 1 shows that this one struck nothing.
    system.SpawnProjectile({.Shot = &shot, .Velocity = {0, 0, 900}, .Shooter = kShooter});
    Advance(system, 0.1f);
    EXPECT_EQ(system.Hits.size(), 1u);
}

TEST(ProjectileTest, RefusesWhatItCannotFly) {
    ProjectileSystem system;
    system.MaxProjectiles = 2;
    const ShotDef shot, beam{.Kind = ShotKind::Beam};
    // An id of 0 stands for a refused spawn. The null shot and the beam are turned down for what
    // they are, the last spawn because both places are taken, which makes three refusals.
    EXPECT_EQ(system.SpawnProjectile({.Shot = nullptr}), 0u);
    EXPECT_EQ(system.SpawnProjectile({.Shot = &beam}), 0u);
    EXPECT_NE(system.SpawnProjectile({.Shot = &shot}), 0u);
    EXPECT_NE(system.SpawnProjectile({.Shot = &shot}), 0u);
    EXPECT_EQ(system.SpawnProjectile({.Shot = &shot}), 0u);
    EXPECT_EQ(system.Statistics.Refused, 3u);
}

TEST(ProjectileTest, BlastsHurtEachTargetOnceAndStopAtWalls) {
    CollisionWorld world;
    const Entity near{5, 1}, hidden{6, 1};
    AddBoxCollider(world, {0, -1, 0}, {50, 1, 50}, false);
    // Two colliders share one owner, so a blast that counted colliders instead of owners would
    // hurt this target twice.
    for (const float y : {1.0f, 2.0f})
        world.AddCollider(
            {.Shape = CollisionShape::MakeSphere(0.5f), .Position = {3, y, 0}, .Layer = 7, .Owner = near});
    world.AddCollider({.Shape = CollisionShape::MakeSphere(0.5f), .Position = {-5, 1, 0}, .Layer = 7, .Owner = hidden});
    // The wall fills x from -3.2 to -2.8 and y from 0 to 4. The hidden target lies well within the
    // blast radius of 8, but the line to it from the impact passes x = -3 at a height of about
    // 0.6, inside the wall.
    AddBoxCollider(world, {-3, 2, 0}, {0.2f, 2, 4}, false);
    ProjectileSystem system;
    system.World = &world;
    const ShotDef shot{.Speed = 60, .BlastRadius = 8, .BlastDamage = 40};
    system.SpawnProjectile({.Shot = &shot, .Position = {0, 2, 0}, .Velocity = {0, -60, 0}});
    Advance(system, 0.1f);
    ASSERT_EQ(system.Hits.size(), 2u) << "the ground by the shell, one target by the blast";
    const ProjectileHit& blast = system.Hits[1];
    EXPECT_EQ(blast.Target, near);
    EXPECT_TRUE(blast.Splash);
    // Damage falls off linearly with the distance to the target's nearest surface. The lower
    // sphere counts: its centre is hypot(3, 0.95) = 3.15 away, less its radius 2.65, giving about
    // 26.8. The upper sphere would give about 24.6, outside the tolerance.
    EXPECT_NEAR(blast.Damage, 40 * (8 - (std::hypot(3.0f, 0.95f) - 0.5f)) / 8, 0.3f);
}

TEST(ProjectileTest, MissilesSteerToTheirTargetAndCanBeShotDown) {
    const ShotDef missile{.Kind = ShotKind::Missile, .Range = 2000, .Speed = 100, .HitPoints = 10};
    ProjectileSystem system;
    // The locator answers with the same fixed point for any entity, so no target has to exist in a
    // world.
    system.TargetLocator = [](Entity) { return DirectX::XMFLOAT3{100, 0, 100}; };
    const auto id =
        system.SpawnProjectile({.Shot = &missile, .Velocity = {0, 0, 100}, .Shooter = kVictim, .Target = kShooter});
    // The target is 141 away and 1.4 seconds at speed 100 cover 140, so the missile is close but
    // has not yet arrived. It set off along z alone, hence an x velocity above 80 can only come
    // from steering.
    Advance(system, 1.4f);
    const auto state = system.GetProjectile(id);
    ASSERT_TRUE(state);
    EXPECT_LT(std::hypot(state->Position.x - 100, state->Position.z - 100), 30);
    EXPECT_GT(state->Velocity.x, 80);

    const ShotDef bullet{.Damage = 6, .Speed = 600, .GravityScale = 0};
    for (int i = 0; i < 2; ++i) {
        // The missile moves on with each step, so its position has to be read again before the
        // next bullet is placed above it.
        const auto now = system.GetProjectile(id);
        ASSERT_TRUE(now);
        DirectX::XMFLOAT3 above = now->Position;
        above.y += 0.7f;
        system.SpawnProjectile({.Shot = &bullet, .Position = above, .Velocity = {0, -600, 0}, .Shooter = kShooter});
        // A bullet covers 10 per step and starts 0.7 above the missile, so one step is enough to
        // meet it. Two hits of 6 use up the 10 hit points; after the first, 4 remain and the
        // lookup above must still succeed.
        system.Step();
    }
    EXPECT_FALSE(system.GetProjectile(id));
    EXPECT_EQ(CountEvents(system, Event::Type::MissileDestroyed), 1);
}

TEST(ProjectileTest, ABeamDoesItsDamageOverItsTime) {
    CollisionWorld world;
    world.AddCollider({.Shape = CollisionShape::MakeSphere(1), .Position = {0, 0, 20}, .Owner = kVictim});
    ProjectileSystem system;
    system.World = &world;
    const ShotDef beam{.Kind = ShotKind::Beam, .Damage = 30, .Range = 100, .BeamSeconds = 0.5f};
    FixedMuzzle muzzle;
    system.SpawnBeam(&beam, &muzzle, 0, kShooter);
    system.Step();
    EXPECT_TRUE(system.Beams[0].HasHit);
    EXPECT_FLOAT_EQ(system.Beams[0].End.z, 19);
    // The beam was given a pointer to the muzzle and follows later changes to it, so the muzzle
    // must outlive the beam. Turned along x it meets nothing and ends at its full range.
    muzzle.Transform.Forward = {1, 0, 0};
    system.Step();
    EXPECT_FLOAT_EQ(system.Beams[0].End.x, 100) << "the beam follows its muzzle";
    muzzle.Transform.Forward = {0, 0, 1};
    Advance(system, 1);
    float damage = 0;
    for (const ProjectileHit& hit : system.Hits) damage += hit.Damage;
    // Damage of 30 over half a second is 1 for each of 30 steps. The step spent pointing along x
    // hurt nobody, which leaves 29.
    EXPECT_NEAR(damage, 29, 1e-3f);
    EXPECT_TRUE(system.Beams.empty());
    EXPECT_EQ(CountEvents(system, Event::Type::BeamEnded), 1);
}

// State points at the Shot beside it, so a test may assign new values to Shot in place and State
// sees them.
struct FiringTest : testing::Test {
    ProjectileSystem System;
    FixedMuzzle Muzzle;
    ShotDef Shot{.Rate = 2, .Pellets = 3, .SpreadPerShot = 1};
    FireState State{.Shot = &Shot, .Rounds = 2, .Rng = 77};
    FireRequest Request{.Shooter = kShooter, .Muzzles = &Muzzle};
};

TEST_F(FiringTest, FiresWhatIsLeftAndThenNothing) {
    EXPECT_EQ(TryFire(State, System, {}), FireResult::NoWeapon);
    // A remainder this small counts as cooled down, so float error in the countdown does not cost
    // a whole step.
    State.Cooldown = 1e-4f;
    EXPECT_EQ(TryFire(State, System, Request), FireResult::Fired);
    // Each pellet uses a round, so a volley of three with two rounds left sends out two. Spread
    // still grows once per volley, not per pellet.
    EXPECT_EQ(System.Projectiles.size(), 2u);
    EXPECT_NEAR(State.Cooldown, 0.5f, 1e-3f);
    EXPECT_FLOAT_EQ(State.Spread, 1);
    // The magazine is empty by now, yet the cooldown is reported first; Empty shows only once it
    // is cleared.
    EXPECT_EQ(TryFire(State, System, Request), FireResult::CoolingDown);
    State.Cooldown = 0;
    EXPECT_EQ(TryFire(State, System, Request), FireResult::Empty);
}

TEST_F(FiringTest, TheSameSeedGivesTheSameShotsWithinTheCone) {
    State.SpreadOverride = [](const SpreadContext&) { return 5.0f; };
    State.Rounds = -1;
    // The copy is taken before the first shot, so both states start with the same random seed and
    // settings.
    FireState other = State;
    ProjectileSystem second;
    for (int i = 0; i < 50; ++i) {
        State.Cooldown = other.Cooldown = 0;
        TryFire(State, System, Request);
        TryFire(other, second, Request);
    }
    float widest = 0;
    for (std::size_t i = 0; i < System.Projectiles.size(); ++i) {
        const DirectX::XMFLOAT3 velocity = System.Projectiles[i].Velocity;
        EXPECT_EQ(velocity, second.Projectiles[i].Velocity);
        // No step has run, so velocities are as fired and z divided by the speed of 800 is the
        // cosine of the angle off the muzzle axis. The lower bound of 4 degrees shows that the
        // cone is really used.
        widest = std::max(widest, DirectX::XMConvertToDegrees(std::acos(velocity.z / 800)));
    }
    EXPECT_LT(widest, 5.01f);
    EXPECT_GT(widest, 4);
}

TEST_F(FiringTest, LobbedShellsComeDownOnTheirTarget) {
    Shot = {.Kind = ShotKind::Lobbed, .Range = 300, .Speed = 60, .MinRange = 50};
    State.Rounds = -1;
    // A lobbed shot without an aim point has nowhere to land and is refused like one that is too
    // near or too far.
    EXPECT_EQ(TryFire(State, System, Request), FireResult::OutOfReach);
    for (const float distance : {20.0f, 310.0f}) {
        Request.AimPoint = {0, 0, distance};
        EXPECT_EQ(TryFire(State, System, Request), FireResult::OutOfReach);
    }
    EXPECT_TRUE(System.Projectiles.empty());
    // The aim point is hypot(120, 160) = 200 away on the ground, between the limits of 50 and 300.
    Request.AimPoint = {120, 10, 160};
    ASSERT_EQ(TryFire(State, System, Request), FireResult::Fired);
    DirectX::XMFLOAT3 last;
    // The shell starts below the target's height of 10, so the first 60 steps run unconditionally
    // to let it climb. After that the loop ends once it has come down to 10, and 2000 steps cap
    // it.
    for (int i = 0; i < 2000 && (i < 60 || System.Projectiles[0].Position.y > 10); ++i) {
        System.Step();
        last = System.Projectiles[0].Position;
    }
    EXPECT_NEAR(last.x, 120, 1);
    EXPECT_NEAR(last.z, 160, 1);
}

TEST_F(FiringTest, SeesWhatBlocksTheShot) {
    CollisionWorld world;
    System.World = &world;
    Request.CheckBlocked = true;
    Request.CheckRange = 10;
    world.AddCollider({.Shape = CollisionShape::MakeSphere(1), .Position = {0, 0, 5}, .Owner = kShooter});
    // A shot in flight ignores its shooter's colliders, but this check reports them.
    EXPECT_EQ(TryFire(State, System, Request), FireResult::Blocked);
    EXPECT_TRUE(State.LastBlock.ByShooter);

    world.Clear();
    world.AddCollider({.Shape = CollisionShape::MakeSphere(1), .Position = {0, 5, 0}, .Owner = kVictim});
    // Firing at once works because the blocked attempt started no cooldown.
    EXPECT_EQ(TryFire(State, System, Request), FireResult::Fired);
    State.Cooldown = 0;
    // The sphere at height 5 is clear of the shot along z but sits between the eye at 10 and the
    // muzzle at 0. The rounds are refilled because the last volley used up both.
    Request.Eye = {0, 10, 0};
    State.Rounds = 5;
    EXPECT_EQ(TryFire(State, System, Request), FireResult::Blocked);
    EXPECT_FALSE(State.LastBlock.ByShooter);
    EXPECT_EQ(State.LastBlock.Blocker, kVictim);
}

TEST(ProjectileTest, AnyNumberOfWorkersGivesTheSameBattle) {
    const auto fight = [](int workers) {
        JobSystem::Stop();
        JobSystem::Start(workers);
        CollisionWorld world;
        AddBoxCollider(world, {0, -1, 0}, {500, 1, 500}, false);
        // Spheres of radius 3 set 5 apart overlap into a row from -100 to 95, resting on the
        // ground.
        for (std::uint32_t i = 0; i < 40; ++i)
            world.AddCollider({.Shape = CollisionShape::MakeSphere(3),
                               .Position = {static_cast<float>(i) * 5 - 100, 3, 120},
                               .Layer = kLayerHitboxes,
                               .Owner = {i, 1}});
        ProjectileSystem system;
        system.World = &world;
        system.QueryMask = 0x81;
        const ShotDef shot{.Pellets = 20, .Speed = 150, .BlastRadius = 6, .BlastDamage = 10};
        FixedMuzzle muzzle;
        muzzle.Transform.Position = {0, 5, 0};
        FireState state{.Shot = &shot, .Rounds = -1, .Rng = 5};
        state.SpreadOverride = [](const SpreadContext&) { return 25.0f; };
        for (int i = 0; i < 120; ++i) {
            state.Cooldown = 0;
            TryFire(state, system, {.Shooter = {900, 1}, .Muzzles = &muzzle});
            system.Step();
        }
        JobSystem::Stop();
        std::vector<float> story;
        // Values are stored in the order of the hits, so a different order fails the comparison as
        // well as a different number.
        for (const ProjectileHit& hit : system.Hits)
            story.insert(story.end(), {hit.Point.x, hit.Point.y, hit.Point.z, hit.Damage});
        for (const auto& projectile : system.Projectiles) story.push_back(projectile.Position.x);
        return story;
    };
    const std::vector<float> alone = fight(0);
    // Two empty battles would also be equal; this makes sure that plenty happened.
    EXPECT_GT(alone.size(), 2000u);
    EXPECT_EQ(alone, fight(3));
}

} // namespace
} // namespace Engine
