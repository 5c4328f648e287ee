/*
 * Keeps the rigid bodies, builds them from descriptions and moves them on in fixed steps. AddBody
 * settles mass first, then the pose, and from both the bounds and the way to draw it. Step gathers
 * frame time in m_Accumulator and hands whole steps to PhysicsStep; what is left over tells
 * GetInterpolatedPose how far to blend between the last two poses. Sleeping bodies share a list in
 * m_Islands, so whatever disturbs one goes through WakeBody and wakes the whole group. Bodies are
 * named by their place in m_Bodies, which holds until Clear.
 */
#include "Physics/PhysicsWorld.h"

#include "Core/Log.h"
#include "Core/Profile.h"
#include "Physics/ConvexQueries.h"
#include "Physics/DoubleMath.h"
#include "Physics/MatrixMath.h"
#include "Physics/PhysicsStep.h"

#include <algorithm>
#include <utility>

namespace Engine {
namespace {

// Indices end at 0x7FFFFE, so the value with all 23 bits set names no body.
constexpr std::uint32_t kMaxBodies = 0x7FFFFF; ///< Contact keys have 23 bits for a body.
constexpr std::size_t kMaxShapes = 255;
constexpr float kTiny = 1e-12f;

/// Whether the shape lacks the hull, mesh or heights that it is made of.
bool HasNoData(const CollisionShape& shape) {
    // Relies on the order of ShapeKind: kinds from Hull on need data from elsewhere, while those
    // before it pass whatever IsValid says.
    return shape.Kind >= ShapeKind::Hull && !shape.IsValid();
}

/// Sets mass, centre and inertia. A body whose shapes have no volume, or aren't all convex, can't move.
void SetMass(PhysicsWorld::Body& body, const PhysicsWorld::BodyDesc& desc) {
    // First everything is summed at density 1, so the total mass equals the volume. The real
    // density follows at the end as a single factor.
    MassProperties total;
    bool isWhole = true;
    for (const PhysicsWorld::BodyShape& part : body.Shapes) {
        MassProperties properties;
        if (part.Shape.IsValid() && part.Shape.ComputeMass(1, properties))
            total.Add(properties, part.Local);
        else
            isWhole = false;
    }
    // One part without a mass is enough, and kinematic bodies are made static too. Later code must
    // read body.Motion and not desc.Motion.
    if (!isWhole && body.Motion != MotionType::Static) {
        Log(LogLevel::Warn, LogCategory::Physics,
            "A moving body needs convex shapes (sphere, capsule, box, hull): made static");
        body.Motion = MotionType::Static;
    }
    // Written as a negation so that NaN also makes the body static. A kinematic body may go
    // without a volume, as its mass isn't used here.
    if (body.Motion == MotionType::Moving && !(total.Mass > 0)) body.Motion = MotionType::Static;

    // Set for static bodies as well, because SetBounds measures from the centre of mass.
    body.LocalCenterOfMass = total.Center;
    if (body.Motion != MotionType::Moving) return;
    // A given mass wins over the density. Two cubic metres with a mass of 10 get a density of 5,
    // and with mass 0 and density 150 they weigh 300. The floor keeps the mass above 0, which
    // ApplyImpulseAt divides by.
    const float density = desc.Mass > 0 ? desc.Mass / total.Mass : std::max(0.001f, desc.Density);
    body.Mass = density * total.Mass;
    // Inertia grows in proportion to density, so the sum can be scaled instead of computed again.
    for (auto& row : total.Inertia.m)
        for (float& value : row) value *= density;
    body.InverseInertia = Inverse(total.Inertia);
}

// Needs the final pose, the centre of mass and the list of shapes without those that lack data.
void SetBounds(PhysicsWorld::Body& body) {
    const XMFLOAT3 center = CenterOfMass(body);
    // Starting from a point leaves a body without shapes with a small box at its centre instead of
    // an undefined one.
    Bounds box{center, center};
    for (const PhysicsWorld::BodyShape& part : body.Shapes) {
        const Bounds shape = part.Shape.WorldBounds(Compose(body.GetPose(), part.Local));
        box = Union(box, shape);
        // The farthest corner of the shape's box, seen from the centre of mass. The radius holds
        // for any later rotation, since the centre doesn't move within the body. A cube of 1 m
        // gives 0.5 on each axis and a radius of 0.87.
        const XMFLOAT3 low = shape.Min - center, high = shape.Max - center;
        const XMFLOAT3 reach{std::max(std::fabs(low.x), std::fabs(high.x)),
                             std::max(std::fabs(low.y), std::fabs(high.y)),
                             std::max(std::fabs(low.z), std::fabs(high.z))};
        // Only grows, from the 0 of a new body.
        body.BoundingRadius = std::max(body.BoundingRadius, Length(reach));
    }
    body.WorldBounds = box.Grown(kContactMargin);
}

void SetDrawShape(PhysicsWorld::Body& body) {
    // The drawing matrix holds the body's pose alone, so a shape that is shifted or turned within
    // the body can't be drawn with it.
    if (body.Shapes.size() != 1 || body.Shapes[0].Local != Pose{}) return;
    const CollisionShape& shape = body.Shapes[0].Shape;
    if (shape.Kind == ShapeKind::Box) {
        body.Draw = PhysicsWorld::Body::DrawAs::Box;
        body.DrawSize = shape.HalfExtents * 2;
    } else if (shape.Kind == ShapeKind::Sphere) {
        body.Draw = PhysicsWorld::Body::DrawAs::Sphere;
        body.DrawSize = {shape.Radius, shape.Radius, shape.Radius};
    }
}

/// The distance from a point to a body's surface, 0 inside, and the closest point.
struct Closest {
    float Distance;
    XMFLOAT3 Point;
};

Closest FindClosest(const PhysicsWorld::Body& body, const XMFLOAT3& target) {
    constexpr XMFLOAT3 kUp{0, 1, 0};
    // Remains as it is when no shape can be measured. ApplyBlast then finds the distance beyond
    // its radius and skips the body.
    Closest closest{FLT_MAX, CenterOfMass(body)};
    // The target becomes a convex form with one vertex, so that the general distance query can
    // serve. The view refers to the target and doesn't copy it.
    ConvexView point;
    point.Vertices = {&target, 1};
    for (const PhysicsWorld::BodyShape& part : body.Shapes) {
        const ShapeView view(part.Shape, Compose(body.GetPose(), part.Local));
        if (view.Vertices.empty()) continue;
        const GjkResult gjk = GjkDistance(view, point);
        // The query measures to the core without its rounding; a ball is a point with a radius.
        // For a ball of radius 0.5 whose centre is 2 m away, the core distance is 2, the surface
        // point moves 0.5 towards the target and the result is 1.5.
        const float core = gjk.Overlapping ? 0 : static_cast<float>(gjk.Distance);
        // With the target inside the core there is no closest point, so the topmost point stands
        // in.
        XMFLOAT3 surface = gjk.Overlapping ? ToFloat(SupportPoint(view, {0, 1, 0})) : ToFloat(gjk.PointA);
        if (view.Radius > 0) {
            const XMFLOAT3 way = target - surface;
            // Stops at the target when that lies within the rounding.
            surface += NormalizeOr(way, kUp, kTiny) * std::min(Length(way), view.Radius);
        }
        const float distance = std::max(0.0f, core - view.Radius);
        if (distance < closest.Distance) closest = {distance, surface};
    }
    return closest;
}

} // namespace

// These four are defined here because the header only declares Work, and unique_ptr needs the
// whole type to delete it. A world that was moved from has no Work, so it must be assigned to
// before AddBody or Clear.
PhysicsWorld::PhysicsWorld() : m_Work(std::make_unique<Work>()) {}
PhysicsWorld::~PhysicsWorld() = default;
PhysicsWorld::PhysicsWorld(PhysicsWorld&&) noexcept = default;
PhysicsWorld& PhysicsWorld::operator=(PhysicsWorld&&) noexcept = default;

// ---- Bodies -------------------------------------------------------------------------------------------------------

std::uint32_t PhysicsWorld::AddBody(const BodyDesc& desc) {
    if (m_Bodies.size() >= kMaxBodies) return kNoBody;
    const auto index = static_cast<std::uint32_t>(m_Bodies.size());
    // Growing the vector can move all bodies, so references from GetBody don't outlast a call of
    // AddBody.
    Body& body = m_Bodies.emplace_back();
    body.Motion = desc.Motion;
    if (desc.Shapes.empty()) {
        body.Shapes = {{desc.Shape, {}}};
    } else {
        // Shapes beyond the first 255 are dropped and count for neither mass nor bounds.
        body.Shapes.assign(desc.Shapes.begin(), desc.Shapes.begin() + std::min(desc.Shapes.size(), kMaxShapes));
    }
    for (BodyShape& part : body.Shapes) part.Local.Rotation = NormalizeQuaternion(part.Local.Rotation);
    SetMass(body, desc);
    // Must come after SetMass, which has to see the missing parts to make the body static.
    std::erase_if(body.Shapes, [](const BodyShape& part) { return HasNoData(part.Shape); });

    // Both poses are equal, else the body would be drawn sweeping in from the origin until its
    // first step.
    body.Position = body.PreviousPosition = desc.Position;
    body.Rotation = body.PreviousRotation = NormalizeQuaternion(desc.Rotation);
    if (body.Motion != MotionType::Static) {
        body.LinearVelocity = desc.LinearVelocity;
        body.AngularVelocity = desc.AngularVelocity;
    }
    SetBounds(body);
    SetDrawShape(body);

    body.Friction = desc.Friction;
    body.Restitution = desc.Restitution;
    body.LinearDamping = desc.LinearDamping;
    body.AngularDamping = desc.AngularDamping;
    body.GravityScale = desc.GravityScale;
    body.CanSleep = desc.CanSleep;
    body.Layer = desc.Layer;
    body.Mask = desc.Mask;
    // A sleeping body has to belong to a group for WakeIsland to find, so it gets one of its own.
    // Bodies that start asleep in one stack therefore wake one by one and not together.
    if (desc.StartAsleep && body.Motion == MotionType::Moving) {
        body.Awake = false;
        body.RestTime = kSleepSeconds;
        body.LinearVelocity = body.AngularVelocity = {};
        body.Island = static_cast<std::uint32_t>(m_Islands.size());
        m_Islands.push_back({index});
    }
    // Comes last, when the shapes, pose and bounds are final.
    m_Work->AddShapes(body);
    return index;
}

std::uint32_t PhysicsWorld::AddBox(const XMFLOAT3& position, const XMFLOAT3& size, float yawDegrees,
                                   const XMFLOAT3& velocity) {
    // Degrees to radians, then halved for the quaternion: 90 degrees give (0, 0.707, 0, 0.707).
    // The mass of 0 passed on selects the density.
    const float halfYaw = yawDegrees * 0.017453292f * 0.5f;
    return AddBox(position, size, {0, std::sin(halfYaw), 0, std::cos(halfYaw)}, velocity, 0);
}

std::uint32_t PhysicsWorld::AddBox(const XMFLOAT3& position, const XMFLOAT3& size, const XMFLOAT4& rotation,
                                   const XMFLOAT3& velocity, float mass) {
    BodyDesc desc;
    // Sides are at least 1 mm, so even a size of 0 or less gives a box with a volume.
    desc.Shape = CollisionShape::MakeBox(
        {std::max(0.001f, size.x) * 0.5f, std::max(0.001f, size.y) * 0.5f, std::max(0.001f, size.z) * 0.5f});
    desc.Position = position;
    desc.Rotation = rotation;
    desc.LinearVelocity = velocity;
    desc.Mass = mass;
    // A crate of 1 m weighs 150 kg, unless the caller gives a mass above 0.
    desc.Density = 150;
    desc.LinearDamping = 0.02f;
    desc.AngularDamping = 0.1f;
    return AddBody(desc);
}

std::uint32_t PhysicsWorld::AddSphere(const XMFLOAT3& position, float radius, const XMFLOAT3& velocity, float mass) {
    BodyDesc desc;
    desc.Shape = CollisionShape::MakeSphere(std::max(0.001f, radius));
    desc.Position = position;
    desc.LinearVelocity = velocity;
    desc.Mass = mass;
    // With mass 0, a ball of radius 0.5 has 0.52 cubic metres and weighs about 131 kg.
    desc.Density = 250;
    desc.Restitution = 0.45f;
    desc.LinearDamping = 0.02f;
    desc.AngularDamping = 0.3f;
    return AddBody(desc);
}

// The static boxes stay and the step count runs on, but indices handed out before no longer name
// their bodies.
void PhysicsWorld::Clear() {
    m_Bodies.clear();
    m_Islands.clear();
    m_FreeIslands.clear();
    m_Events.clear();
    m_Statistics = {};
    m_Accumulator = 0;
    // Unlike the other settings the character is reset too, so its owner must set Active and the
    // sizes again.
    Character = {};
    *m_Work = {};
}

void PhysicsWorld::SetStaticBoxes(std::span<const StaticBox> boxes) {
    // The old list is kept for the comparison below.
    const std::vector<BodyShape> before = std::exchange(m_StaticShapes, {});
    for (const StaticBox& box : boxes) {
        const XMFLOAT3 half = (box.Max - box.Min) * 0.5f;
        if (half.x > 0 && half.y > 0 && half.z > 0)
            m_StaticShapes.push_back({CollisionShape::MakeBox(half), {(box.Min + box.Max) * 0.5f}});
    }

    // What lay on a box that is gone falls.
    for (std::size_t i = 0; i < before.size(); ++i) {
        // Boxes are compared by place in the list and exactly. A box inserted at the front shifts
        // all others, so sleepers on any box that differs from its new place mate wake as well.
        const XMFLOAT3 &center = before[i].Local.Position, &half = before[i].Shape.HalfExtents;
        if (i < m_StaticShapes.size() && m_StaticShapes[i].Local.Position == center &&
            m_StaticShapes[i].Shape.HalfExtents == half)
            continue;
        // The bounds include the contact margin, so a body that merely rests on the box overlaps
        // it. Waking one wakes its group, including what is stacked above and doesn't touch the
        // box.
        for (std::uint32_t body = 0; body < m_Bodies.size(); ++body)
            if (!m_Bodies[body].Awake && m_Bodies[body].WorldBounds.Overlaps({center - half, center + half}))
                WakeBody(body);
    }
}

void PhysicsWorld::Step(float seconds) {
    const ProfileScope profile("Physics");
    // Cleared even when no step follows, so an event is reported by one call only.
    m_Events.clear();
    if (!(seconds > 0)) return;
    // Time beyond four steps is lost, so a slow frame slows the world instead of piling up work. A
    // frame of 0.1 s runs four steps and drops a third of its time.
    m_Accumulator = std::min(0.06666667f, m_Accumulator + seconds);
    // Counts the full frame time, including what the limit above cuts off.
    if (Character.Active) Character.Elapsed += seconds;
    while (m_Accumulator >= 0.016665f) { // A hair under the step's length: rounding must not lose a step.
        PhysicsStep(*this).Run();
        // A step may start a hair early, which would leave the rest just below 0.
        m_Accumulator = std::max(0.0f, m_Accumulator - kStepSeconds);
    }
}

// ---- Acting on bodies ---------------------------------------------------------------------------------------------

void PhysicsWorld::WakeBody(std::uint32_t index) {
    // Static and kinematic bodies don't sleep here, so there is nothing to wake.
    if (index >= m_Bodies.size() || m_Bodies[index].Motion != MotionType::Moving) return;
    if (!m_Bodies[index].Awake) WakeIsland(index);
    // Also restarts the count towards sleep for a body that was awake already.
    m_Bodies[index].RestTime = 0;
}

void PhysicsWorld::WakeIsland(std::uint32_t index) {
    const std::uint32_t slot = m_Bodies[index].Island;
    // Catches kNoBody too, which is larger than any slot. Such a body wakes alone.
    if (slot >= m_Islands.size()) {
        m_Bodies[index].Awake = true;
        m_Bodies[index].Island = kNoBody;
        return;
    }
    for (const std::uint32_t member : m_Islands[slot]) {
        m_Bodies[member].Awake = true;
        m_Bodies[member].Island = kNoBody;
        m_Bodies[member].RestTime = 0;
    }
    // The slot is emptied and offered for reuse, not erased: erasing would shift the slot numbers
    // that other sleepers hold.
    m_Islands[slot].clear();
    m_FreeIslands.push_back(slot);
}

void PhysicsWorld::ApplyImpulseAt(std::uint32_t index, const XMFLOAT3& impulse, const XMFLOAT3& point) {
    if (index >= m_Bodies.size() || m_Bodies[index].Motion != MotionType::Moving) return;
    WakeBody(index);
    Body& body = m_Bodies[index];
    // The stored inverse is in the body's frame, while the impulse and the arm are in the world's.
    const XMFLOAT3X3 inverseInertia = RotateInertia(RotationMatrix(body.Rotation), body.InverseInertia);
    body.LinearVelocity += impulse * (1 / body.Mass);
    // An impulse through the centre of mass gives no spin. Elsewhere the arm from the centre sets
    // it: 10 N s on 5 kg always adds 2 m/s, and the spin comes on top.
    body.AngularVelocity += Multiply(inverseInertia, Cross(point - CenterOfMass(body), impulse));
}

void PhysicsWorld::SetBodyVelocity(std::uint32_t index, const XMFLOAT3& linear, const XMFLOAT3& angular) {
    // Kinematic bodies are let through, since they follow their velocity.
    if (index >= m_Bodies.size() || m_Bodies[index].Motion == MotionType::Static) return;
    WakeBody(index);
    m_Bodies[index].LinearVelocity = linear;
    m_Bodies[index].AngularVelocity = angular;
}

void PhysicsWorld::ApplyBlast(const XMFLOAT3& center, float radius, float strength) {
    if (!(radius > 0)) return;
    for (std::uint32_t i = 0; i < m_Bodies.size(); ++i) {
        const Body& body = m_Bodies[i];
        if (body.Motion != MotionType::Moving) continue;
        // A cheap test by spheres that spares far bodies the exact distance query.
        if (Length(CenterOfMass(body) - center) > radius + body.BoundingRadius) continue;
        const Closest closest = FindClosest(body, center);
        if (closest.Distance > radius) continue;
        // The lift grows with distance: 0.1 at the surface, 0.9 at 2 m. It also gives a direction
        // when the centre lies exactly on the surface.
        const XMFLOAT3 away = closest.Point - center + XMFLOAT3{0, 0.4f * closest.Distance + 0.1f, 0};
        // Falls off evenly to 0 at the radius. The factor of mass cancels in ApplyImpulseAt, so
        // light and heavy bodies gain the same speed: with radius 4, distance 1 and strength 8
        // that is 6 m/s.
        const float push = (1 - closest.Distance / radius) * strength * body.Mass;
        // Pushing at the closest point rather than the centre makes bodies tumble.
        ApplyImpulseAt(i, NormalizeOr(away, {0, 1, 0}, kTiny) * push, closest.Point);
    }
}

DirectX::XMFLOAT4X4 PhysicsWorld::GetInterpolatedPose(std::uint32_t index) const {
    // The index isn't checked; it must name a body.
    const Body& body = m_Bodies[index];
    // With half a step left over, the pose is halfway between the last two, so what is drawn
    // trails the simulation by up to one step.
    const float alpha = std::clamp(m_Accumulator / kStepSeconds, 0.0f, 1.0f);
    const XMFLOAT3 position = body.PreviousPosition + (body.Position - body.PreviousPosition) * alpha;

    // The shorter way round.
    const XMFLOAT4 &to = body.Rotation, &from = body.PreviousRotation;
    // A quaternion and its negative are the same rotation. Without the flip, a blend between
    // opposite signs would pass near zero and spin the long way.
    const float sign = to.x * from.x + to.y * from.y + to.z * from.z + to.w * from.w < 0 ? -1.0f : 1.0f;
    const auto blend = [&](float a, float b) { return sign * a + (b - sign * a) * alpha; };
    const XMFLOAT4 rotation =
        NormalizeQuaternion({blend(from.x, to.x), blend(from.y, to.y), blend(from.z, to.z), blend(from.w, to.w)});

    XMFLOAT3 scale{1, 1, 1};
    if (body.Draw == Body::DrawAs::Box) scale = body.DrawSize;
    // The sphere drawn is 1 m across, so its scale is the diameter.
    if (body.Draw == Body::DrawAs::Sphere) scale = {2 * body.DrawSize.x, 2 * body.DrawSize.x, 2 * body.DrawSize.x};
    // The rows are the body's scaled axes, with the position in the last row, as DirectXMath
    // multiplies row vectors from the left.
    const XMFLOAT3 x = RotateByQuaternion(rotation, {scale.x, 0, 0});
    const XMFLOAT3 y = RotateByQuaternion(rotation, {0, scale.y, 0});
    const XMFLOAT3 z = RotateByQuaternion(rotation, {0, 0, scale.z});
    return {{{x.x, x.y, x.z, 0}, {y.x, y.y, y.z, 0}, {z.x, z.y, z.z, 0}, {position.x, position.y, position.z, 1}}};
}

} // namespace Engine
