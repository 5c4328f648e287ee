#pragma once

#include "Physics/ContactCache.h"
#include "Physics/ContactSolver.h"
#include "Physics/Contacts.h"
#include "Physics/PhysicsWorld.h"
#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {

inline constexpr float kContactMargin = 0.01f; ///< Metres around every body in which contacts are found.
inline constexpr float kSleepSeconds = 0.5f;   ///< An island that rests this long sleeps.
inline constexpr float kRestSpeed = 0.05f;     ///< Metres a second at most, also at the rim of a turning body.

inline Pose Compose(const Pose& outer, const Pose& inner) {
    return {ToWorld(outer, inner.Position), NormalizeQuaternion(MultiplyQuaternions(outer.Rotation, inner.Rotation))};
}

inline XMFLOAT3 CenterOfMass(const PhysicsWorld::Body& body) {
    return ToWorld(body, body.LocalCenterOfMass);
}

/// Two bodies that may touch within the step.
struct BodyPair {
    std::uint32_t A, B; ///< A < B.
};

/// What a pair's shapes found of each other. Mostly it's one manifold: it lies in the first two cache lines.
struct alignas(64) PairManifolds {
    static constexpr int kMax = 4;

    int Count = 0;
    std::uint8_t Shapes[kMax];   ///< Of the first body.
    std::uint8_t Features[kMax]; ///< Tells the manifolds of one shape apart, the same from step to step.
    ContactManifold Manifolds[kMax];
};

/// What a body found around it.
struct StaticManifolds {
    static constexpr int kMax = 8;
    static constexpr std::uint32_t kGround = 0x7FFFFF, kCharacter = 0x7FFFFE, kFirstBox = 0x700000;

    /// When all places are taken, a deeper manifold takes the one of the shallowest.
    void Add(const ContactManifold& manifold, std::uint32_t id, std::size_t shape, int feature, float friction);

    int Count = 0;
    std::uint32_t Ids[kMax];
    std::uint8_t Shapes[kMax];
    std::uint8_t Features[kMax];
    float Friction[kMax];
    ContactManifold Manifolds[kMax];
};

/// What one shape found around it.
struct StaticContact {
    ContactManifold Manifold;
    std::uint32_t Id;
    int Feature;
    ShapePose Solid; ///< Without a shape when it has no edges to stumble over.
};

/// Moving bodies that touch each other.
struct Island {
    bool Awake = false;
    float RestTime = FLT_MAX;                   ///< Of its most restless body.
    std::uint32_t Size = 0;                     ///< Bodies and contacts.
    std::uint32_t Slot = PhysicsWorld::kNoBody; ///< Where it sleeps.
    std::uint32_t Solver = 0;
};

struct PhysicsWorld::Work {
    /// A body's shape in the world, as of the start of the step.
    struct PlacedShape : ShapePose {
        Bounds Box;
    };

    void AddShapes(const Body& body);
    std::span<const PlacedShape> ShapesOf(std::uint32_t body) const {
        return {Shapes.data() + FirstShape[body], FirstShape[body + 1] - FirstShape[body]};
    }

    std::vector<PlacedShape> Shapes;
    std::vector<std::uint32_t> FirstShape = {0}; ///< By body, and one more for the end.

    /// Boxes by where they begin along x, each number in a column of its own.
    struct Sweep {
        void Resize(std::size_t count);

        std::vector<std::uint64_t> Order; ///< The low half is the body.
        std::vector<float> MinX, MaxX, MinY, MaxY, MinZ, MaxZ;
    } SweepBoxes;
    std::vector<BodyPair> Pairs, SortedPairs;
    std::vector<std::uint32_t> PairCounts;

    std::vector<PairManifolds> PairContacts;     ///< By pair.
    std::vector<StaticManifolds> StaticContacts; ///< By body.
    DirectX::XMFLOAT3 CharacterCenter;
    std::vector<Contact> Contacts; ///< Of pairs in their order, then of bodies with their surroundings in theirs.
    ContactCache PairCache, StaticCache;

    std::vector<std::uint32_t> IslandOf; ///< By body; kNoBody for those that don't move.
    std::vector<Island> Islands;
    std::vector<std::uint32_t> AwakeIslands; ///< The largest first.
    std::vector<ContactSolver> Solvers;
    std::vector<std::uint32_t> SolverLoad;
    std::vector<std::uint32_t> Movers; ///< By body, for the solvers.
};

/// One fixed step. Each phase reads what the phases before it left in the world's work lists.
class PhysicsStep {
public:
    explicit PhysicsStep(PhysicsWorld& world) : m_World(world), m_Work(*world.m_Work) {}
    void Run();

private:
    using Body = PhysicsWorld::Body;

    void BeginStep();
    void UpdateBounds();
    void FindPairs();
    void SortPairs();
    void WakeTouchedIslands();

    void FindContacts();
    void FindPairContacts(int first, int end);
    void FindPairContacts(const BodyPair& pair, PairManifolds& contacts) const;
    void FindStaticContacts(std::uint32_t body, std::vector<StaticContact>& found);
    void FindStaticContacts(const ShapePose& shape, const Bounds& box, std::uint32_t mask, float margin,
                            std::vector<StaticContact>& found) const;
    void FindCapsuleContacts(std::uint32_t body, const CollisionShape& capsule, const DirectX::XMFLOAT3& center,
                             float reach, const Bounds& capsuleBox);
    void GatherContacts();
    void GatherPairContacts();
    void GatherStaticContacts();

    void BuildIslands();
    bool IsPusher(std::uint32_t side) const;
    std::uint32_t IslandOfContact(const Contact& contact) const;
    void FallAsleep(std::uint32_t body, Island& island);
    void SolveIslands();

    void FinishBodies();
    void FinishContacts();

    bool IsMoving(std::uint64_t body) const {
        return body < m_World.m_Bodies.size() && m_World.m_Bodies[body].Motion == MotionType::Moving;
    }

    PhysicsWorld& m_World;
    PhysicsWorld::Work& m_Work;
};

} // namespace Engine
