/*
 * Runs one fixed step of the world: it places shapes and bounds, finds pairs, wakes what is
 * touched, collects and solves contacts, then moves kinematic bodies, counts rest time and reports
 * impacts and slides. The phases pass data on through the work lists, which are indexed by body or
 * by pair, so their order is fixed. Sleeping bodies are skipped by most of the work, and their
 * cached contacts are carried over until they wake.
 */
#include "Physics/PhysicsStep.h"

#include "Core/ParallelFor.h"
#include "Core/Profile.h"

namespace Engine {
namespace {

constexpr float kStepRate = 59.999996f;
constexpr float kMaxBoundsMargin = 50; ///< Metres; what moves faster may pass through things.

bool IsMoved(const PhysicsWorld::Body& body) {
    return body.LinearVelocity != XMFLOAT3{} || body.AngularVelocity != XMFLOAT3{};
}

bool IsNearlyStill(const PhysicsWorld::Body& body) {
    // Spin counts as speed at the rim, with a radius of at least 0.1. Without that floor a body of
    // radius 0.01 would pass as still at almost 5 radians a second; with it the limit is 0.5.
    return Length(body.LinearVelocity) < kRestSpeed &&
           Length(body.AngularVelocity) * std::max(0.1f, body.BoundingRadius) < kRestSpeed;
}

/// Whether what touches the body has to wake.
bool IsInMotion(const PhysicsWorld::Body& body) {
    if (body.Motion == MotionType::Kinematic) return IsMoved(body);
    // An awake body that barely moves wakes nobody, so a settling pile doesn't keep rousing its
    // sleeping neighbours.
    return body.Motion == MotionType::Moving && body.Awake && !IsNearlyStill(body);
}

/// Advances a rotation by an angular velocity.
XMFLOAT4 Turn(const XMFLOAT4& q, const XMFLOAT3& angular, float seconds) {
    // A first-order step in world space. The sum is longer than a unit quaternion, hence the
    // normalizing. From no rotation, 2 radians a second about y for 0.1 seconds gives (0, 0.1, 0,
    // 1) before it, a turn of about 0.199.
    const XMFLOAT4 change = MultiplyQuaternions({angular.x, angular.y, angular.z, 0}, q);
    const float half = 0.5f * seconds;
    return NormalizeQuaternion(
        {q.x + half * change.x, q.y + half * change.y, q.z + half * change.z, q.w + half * change.w});
}

/// Gives a kinematic body the velocity that brings it to its target within the step.
void AimAtTarget(PhysicsWorld::Body& body) {
    XMFLOAT4 turn = MultiplyQuaternions(body.Target.Rotation, Conjugate(body.Rotation));
    // A quaternion and its negative are the same rotation; the one with positive w turns the short
    // way.
    if (turn.w < 0) turn = {-turn.x, -turn.y, -turn.z, -turn.w};
    body.LinearVelocity = (body.Target.Position - body.Position) * kStepRate;
    // The vector part is the axis times the sine of half the angle, so doubling it gives nearly
    // the angle for small turns. FinishBodies sets the exact target, so the error doesn't build
    // up.
    body.AngularVelocity = XMFLOAT3{turn.x, turn.y, turn.z} * (2 * kStepRate);
}

} // namespace

void PhysicsWorld::Work::AddShapes(const Body& body) {
    for (const BodyShape& part : body.Shapes) {
        const Engine::Pose pose = Compose(body.GetPose(), part.Local);
        Shapes.push_back({{&part.Shape, pose}, part.Shape.WorldBounds(pose)});
    }
    // Stores the end of this body's shapes, which is the start of the next one's. Bodies with 2
    // and 1 shapes give 0, 2, 3, so this has to be called once per body in index order, even for
    // one without shapes.
    FirstShape.push_back(static_cast<std::uint32_t>(Shapes.size()));
}

void PhysicsStep::Run() {
    ++m_World.m_StepCount;
    BeginStep();
    UpdateBounds();
    FindPairs();
    WakeTouchedIslands();
    FindContacts();
    GatherContacts();
    BuildIslands();
    SolveIslands();
    const TraceScope trace("Physics finish");
    FinishBodies();
    FinishContacts();
}

void PhysicsStep::BeginStep() {
    for (Body& body : m_World.m_Bodies) {
        body.PreviousPosition = body.Position;
        body.PreviousRotation = body.Rotation;
        if (body.Motion == MotionType::Kinematic && body.HasTarget) AimAtTarget(body);
    }
}

void PhysicsStep::UpdateBounds() {
    const TraceScope trace("Physics bounds");
    ParallelFor("Physics bounds", static_cast<int>(m_World.m_Bodies.size()), 64, [this](int first, int end) {
        for (int i = first; i < end; ++i) {
            Body& body = m_World.m_Bodies[i];
            // Set for bodies that are skipped too; they keep their placed shapes and bounds, since
            // they haven't moved.
            body.BoundsMargin = kContactMargin;
            if (body.Motion == MotionType::Static || (body.Motion == MotionType::Moving && !body.Awake)) continue;

            // Rim speed plus linear speed bounds how fast any point of the body can move.
            const float speed = Length(body.AngularVelocity) * body.BoundingRadius + Length(body.LinearVelocity);
            body.BoundsMargin += std::min(kMaxBoundsMargin, speed * PhysicsWorld::kStepSeconds);
            const XMFLOAT3 center = CenterOfMass(body);
            Bounds box{center, center};
            PhysicsWorld::Work::PlacedShape* placed = &m_Work.Shapes[m_Work.FirstShape[i]];
            for (const PhysicsWorld::BodyShape& part : body.Shapes) {
                placed->Pose = Compose(body.GetPose(), part.Local);
                placed->Box = part.Shape.WorldBounds(placed->Pose);
                box = Union(box, placed->Box);
                ++placed;
            }
            body.WorldBounds = box.Grown(body.BoundsMargin);
        }
    });
}

void PhysicsStep::WakeTouchedIslands() {
    auto& bodies = m_World.m_Bodies;
    const auto isAsleep = [&](std::uint32_t i) { return bodies[i].Motion == MotionType::Moving && !bodies[i].Awake; };
    for (const auto& [a, b] : m_Work.Pairs) {
        // Sleep is read afresh for each pair, so a body woken by an earlier pair isn't woken
        // again.
        if (isAsleep(a) && IsInMotion(bodies[b])) {
            m_World.WakeIsland(a);
        } else if (isAsleep(b) && IsInMotion(bodies[a])) {
            m_World.WakeIsland(b);
        }
    }

    const PhysicsWorld::CharacterCapsule& character = m_World.Character;
    if (character.Active && LengthSquared(character.Velocity) > 1e-4f) {
        const float reach = Length(character.Velocity) * PhysicsWorld::kStepSeconds + character.Radius + 0.02f;
        const Bounds box =
            Bounds{character.Position, character.Position + XMFLOAT3{0, character.Height, 0}}.Grown(reach);
        for (std::uint32_t i = 0; i < bodies.size(); ++i)
            if (isAsleep(i) && bodies[i].WorldBounds.Overlaps(box)) m_World.WakeIsland(i);
    }

    const auto isAwake = [&](std::uint32_t i) { return bodies[i].Motion == MotionType::Moving && bodies[i].Awake; };
    // Has to follow all the waking, or pairs of islands just woken would be lost. Erasing keeps
    // the order, which the contact keys depend on.
    std::erase_if(m_Work.Pairs, [&](const BodyPair& pair) { return !isAwake(pair.A) && !isAwake(pair.B); });
}

void PhysicsStep::FinishBodies() {
    PhysicsWorld::StepStatistics& statistics = m_World.m_Statistics;
    statistics = {.Bodies = static_cast<std::uint32_t>(m_World.m_Bodies.size()),
                  .AwakeIslands = static_cast<std::uint32_t>(m_Work.AwakeIslands.size()),
                  .CandidatePairs = static_cast<std::uint32_t>(m_Work.Pairs.size())};
    for (Body& body : m_World.m_Bodies) {
        if (body.Motion == MotionType::Kinematic) {
            if (body.HasTarget) {
                body.Position = body.Target.Position;
                body.Rotation = body.Target.Rotation;
                body.HasTarget = false;
                // Cleared so that the body stays at its target; without a target, velocity keeps
                // carrying it in later steps.
                body.LinearVelocity = body.AngularVelocity = {};
            } else if (IsMoved(body)) {
                body.Position += body.LinearVelocity * PhysicsWorld::kStepSeconds;
                body.Rotation = Turn(body.Rotation, body.AngularVelocity, PhysicsWorld::kStepSeconds);
            }
        } else if (body.Motion == MotionType::Moving && body.Awake) {
            ++statistics.AwakeBodies;
            // One restless step starts the count again from 0.
            body.RestTime = body.CanSleep && IsNearlyStill(body) ? body.RestTime + PhysicsWorld::kStepSeconds : 0;
        }
    }
}

void PhysicsStep::FinishContacts() {
    constexpr float kImpactSpeed = 0.3f, kSlideSpeed = 0.5f;
    for (const Contact& contact : m_Work.Contacts) {
        if (!(contact.Impulse > 0)) continue;
        ++m_World.m_Statistics.TouchingContacts;
        // Without a cached entry the contact is new and can only be an impact; with one it can
        // only be a slide. A new contact at 0.2 reports nothing.
        const bool isImpact = !contact.Cached && contact.ApproachSpeed > kImpactSpeed;
        const bool isSlide = contact.Cached && contact.SlideSpeed > kSlideSpeed;
        if (!isImpact && !isSlide) continue;

        using Event = PhysicsWorld::ContactEvent;
        const ContactManifold& manifold = *contact.Manifold;
        XMFLOAT3 point;
        for (int i = 0; i < manifold.Count; ++i) point += manifold.Points[i].Position;
        m_World.m_Events.push_back({isImpact ? Event::Type::Impact : Event::Type::Slide, contact.A,
                                    contact.B < m_World.m_Bodies.size() ? static_cast<std::int32_t>(contact.B) : -1,
                                    point * (1.0f / static_cast<float>(manifold.Count)), manifold.Normal,
                                    contact.Impulse, isImpact ? contact.ApproachSpeed : contact.SlideSpeed});
    }

    // Sleeping bodies keep what held them, so that they wake into a pile that stands.
    const auto& bodies = m_World.m_Bodies;
    // IsMoving checks the range first, so an index that is no body counts as neither asleep nor
    // awake.
    const auto sleeps = [&](std::uint64_t body) { return IsMoving(body) && !bodies[body].Awake; };
    const auto isAwake = [&](std::uint64_t body) { return IsMoving(body) && bodies[body].Awake; };
    m_Work.PairCache.EndStep([&](std::uint64_t key) {
        const std::uint64_t a = key >> 40, b = key >> 16 & 0xFFFFFF;
        // With both sides at rest the pair was dropped this step and listed no contacts, so its
        // old entry is all there is. If either is awake, this step's contacts replace it.
        return !isAwake(a) && !isAwake(b) && (sleeps(a) || sleeps(b));
    });
    m_Work.StaticCache.EndStep([&](std::uint64_t key) { return sleeps(key >> 40); });
}

} // namespace Engine
