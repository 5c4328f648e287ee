#pragma once

#include "Physics/CollisionShape.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace Engine {

class CollisionWorld;

enum class MotionType : std::uint8_t {
    Static,    ///< Never moves.
    Kinematic, ///< Follows its velocity or its target and pushes others, but nothing pushes it.
    Moving,    ///< Falls, collides and is pushed.
};

/// Rigid bodies: crates, props and debris that fall, stack, come to rest and sleep.
///
///     PhysicsWorld physics;
///     const std::uint32_t crate = physics.AddBox({0, 5, 0}, {1, 1, 1});
///     physics.Step(frameSeconds);
///     DrawUnitCube(physics.GetInterpolatedPose(crate));
///
/// Steps have a fixed length of 1/60 s and give the same poses, to the bit, with any number of job workers. Units are
/// metres, kilograms, seconds and radians; y points up.
class PhysicsWorld {
public:
    static constexpr std::uint32_t kNoBody = 0xFFFFFFFF;
    static constexpr float kStepSeconds = 0.016666668f;

    /// A shape and where it stands in its body; for static shapes of the world, where it stands in the world.
    struct BodyShape {
        CollisionShape Shape;
        Pose Local;
    };

    struct BodyDesc {
        CollisionShape Shape;          ///< The body's one shape, unless Shapes has any.
        std::vector<BodyShape> Shapes; ///< At most 255.
        DirectX::XMFLOAT3 Position;
        DirectX::XMFLOAT4 Rotation{0, 0, 0, 1};
        DirectX::XMFLOAT3 LinearVelocity;
        DirectX::XMFLOAT3 AngularVelocity; ///< Radians a second about the world's axes.
        MotionType Motion = MotionType::Moving;
        float Mass = 0;       ///< 0 takes the density instead.
        float Density = 1000; ///< Kilograms a cubic metre.
        float Friction = 0.5f;
        float Restitution = 0.1f; ///< 0 doesn't bounce, 1 keeps all speed.
        float LinearDamping = 0;  ///< Share of the speed lost a second.
        float AngularDamping = 0;
        float GravityScale = 1;
        bool CanSleep = true;
        bool StartAsleep = false;
        std::uint8_t Layer = 3;
        std::uint32_t Mask = 0xFFFFFFFF; ///< Layers to collide with; bit 0 is also the ground and the static boxes.
    };

    struct Body {
        std::vector<BodyShape> Shapes;
        MotionType Motion = MotionType::Moving;
        DirectX::XMFLOAT3 Position;
        DirectX::XMFLOAT4 Rotation{0, 0, 0, 1};
        DirectX::XMFLOAT3 PreviousPosition; ///< The pose before the last fixed step.
        DirectX::XMFLOAT4 PreviousRotation{0, 0, 0, 1};
        DirectX::XMFLOAT3 LinearVelocity; ///< Of the centre of mass.
        DirectX::XMFLOAT3 AngularVelocity;
        DirectX::XMFLOAT3 LocalCenterOfMass;
        float Mass = 0;
        DirectX::XMFLOAT3X3 InverseInertia; ///< About the centre of mass, in the body's frame.
        float Friction = 0.5f;
        float Restitution = 0.1f;
        float LinearDamping = 0;
        float AngularDamping = 0;
        float GravityScale = 1;
        bool CanSleep = true;
        bool Awake = true;
        float RestTime = 0;             ///< Seconds it has been nearly still.
        std::uint32_t Island = kNoBody; ///< The group that it sleeps in.
        std::uint8_t Layer = 3;
        std::uint32_t Mask = 0xFFFFFFFF;
        enum class DrawAs : std::uint8_t { Nothing, Box, Sphere } Draw = DrawAs::Nothing;
        DirectX::XMFLOAT3 DrawSize; ///< A box's full size; a sphere's radius, three times.
        float BoundingRadius = 0;   ///< Around the centre of mass.
        Bounds WorldBounds;         ///< With the margin.
        float BoundsMargin = 0;     ///< How far it may get within a step.

        /// A kinematic body with a target reaches it within the next fixed step.
        bool HasTarget = false;
        Pose Target;

        Pose GetPose() const { return {Position, Rotation}; }
    };

    struct StaticBox {
        DirectX::XMFLOAT3 Min, Max;
    };

    /// A blow or a scrape that happened during the last Step call, for sounds and dust.
    struct ContactEvent {
        enum class Type : std::uint32_t { Impact, Slide };

        Type Kind = Type::Impact;
        std::uint32_t BodyA = 0;
        std::int32_t BodyB = -1; ///< -1 for anything that isn't a body.
        DirectX::XMFLOAT3 Point;
        DirectX::XMFLOAT3 Normal; ///< From B towards A.
        float Impulse = 0;        ///< N s over the fixed step.
        float Speed = 0;          ///< m/s: approach for an impact, sliding for a slide.
    };

    /// An upright capsule that its owner moves, here with the player's mech: it shoves bodies and isn't pushed back.
    struct CharacterCapsule {
        bool Active = false;
        DirectX::XMFLOAT3 Position; ///< The lowest point.
        DirectX::XMFLOAT3 Velocity;
        float Radius = 0;
        float Height = 0;
        float PushLimit = 0; ///< How hard it may push.
        float Elapsed = 0;   ///< Seconds stepped since the owner last set this to 0.
    };

    struct StepStatistics {
        std::uint32_t Bodies = 0;
        std::uint32_t AwakeBodies = 0;
        std::uint32_t AwakeIslands = 0;
        std::uint32_t TouchingContacts = 0;
        std::uint32_t CandidatePairs = 0;
    };

    PhysicsWorld();
    ~PhysicsWorld();
    PhysicsWorld(PhysicsWorld&&) noexcept;
    PhysicsWorld& operator=(PhysicsWorld&&) noexcept;

    /// Returns the body's index, which names it until Clear. A moving body needs convex shapes, else it becomes static.
    std::uint32_t AddBody(const BodyDesc& desc);
    /// A crate of 150 kg a cubic metre, turned about the y axis. kNoBody when the world is full.
    std::uint32_t AddBox(const DirectX::XMFLOAT3& position, const DirectX::XMFLOAT3& size, float yawDegrees = 0,
                         const DirectX::XMFLOAT3& velocity = {});
    /// The same, turned in any way; with a mass above 0 it weighs that.
    std::uint32_t AddBox(const DirectX::XMFLOAT3& position, const DirectX::XMFLOAT3& size,
                         const DirectX::XMFLOAT4& rotation, const DirectX::XMFLOAT3& velocity, float mass);
    /// A ball that bounces; with mass 0 it weighs 250 kg a cubic metre. kNoBody when the world is full.
    std::uint32_t AddSphere(const DirectX::XMFLOAT3& position, float radius, const DirectX::XMFLOAT3& velocity = {},
                            float mass = 0);
    /// Removes all bodies; the surroundings and settings stay.
    void Clear();
    /// Replaces the world's solid boxes. Boxes without a volume are left out.
    void SetStaticBoxes(std::span<const StaticBox> boxes);

    /// Advances by the frame's time in whole fixed steps, at most four. The rest is kept for the next call.
    void Step(float seconds);

    // These ignore an index that names no body.
    void WakeBody(std::uint32_t index);
    /// An impulse in N s at a world point; wakes the body.
    void ApplyImpulseAt(std::uint32_t index, const DirectX::XMFLOAT3& impulse, const DirectX::XMFLOAT3& point);
    void SetBodyVelocity(std::uint32_t index, const DirectX::XMFLOAT3& linear, const DirectX::XMFLOAT3& angular);
    /// Throws everything within the radius away from the centre and a little upwards.
    void ApplyBlast(const DirectX::XMFLOAT3& center, float radius, float strength);

    /// The matrix to draw a body with, between its last two poses: for a box on a unit cube, for a ball on a sphere 1 m
    /// across, else without a scale.
    DirectX::XMFLOAT4X4 GetInterpolatedPose(std::uint32_t index) const;

    const std::vector<Body>& Bodies() const { return m_Bodies; }
    Body& GetBody(std::uint32_t index) { return m_Bodies[index]; }
    std::span<const BodyShape> StaticShapes() const { return m_StaticShapes; }
    const std::vector<ContactEvent>& Events() const { return m_Events; }
    const StepStatistics& Statistics() const { return m_Statistics; }
    std::uint64_t StepCount() const { return m_StepCount; } ///< Fixed steps so far.

    // Settings, read by every step.
    const CollisionWorld* Surroundings = nullptr; ///< Its colliders are solid. Not owned.
    std::uint32_t ColliderLayers = 1;             ///< Layers of the surroundings that are solid for bodies.
    bool GroundPlane = true;                      ///< Solid ground at y = 0.
    DirectX::XMFLOAT3 Gravity{0, -9.81f, 0};
    CharacterCapsule Character;

private:
    friend class PhysicsStep;
    struct Work;

    void WakeIsland(std::uint32_t index);

    std::vector<Body> m_Bodies;
    std::vector<BodyShape> m_StaticShapes;
    std::vector<std::vector<std::uint32_t>> m_Islands; ///< Sleeping groups.
    std::vector<std::uint32_t> m_FreeIslands;
    std::vector<ContactEvent> m_Events;
    StepStatistics m_Statistics;
    float m_Accumulator = 0;
    std::uint64_t m_StepCount = 0;
    std::unique_ptr<Work> m_Work; ///< Lists that are kept from step to step.
};

} // namespace Engine
