#pragma once

#include "Physics/ContactCache.h"
#include "Physics/ContactPacket.h"
#include "Physics/Contacts.h"
#include "Physics/PhysicsWorld.h"

#include <span>
#include <vector>

namespace Engine {

/// Two sides that touch or may touch within the step, and what the solver made of it.
struct Contact {
    static constexpr std::uint32_t kStatic = 0xFFFFFFFF, kCharacter = 0xFFFFFFFE; ///< For B.

    std::uint32_t A = 0; ///< A body.
    std::uint32_t B = 0; ///< A body, kStatic or kCharacter.
    const ContactManifold* Manifold = nullptr;
    const CachedContact* Cached = nullptr; ///< The same contact in the last step, or null.
    std::uint64_t Key = 0;
    float Friction = 0;
    float Restitution = 0;
    float MaxImpulse = 0;

    bool Solved = false;
    float Impulse = 0;       ///< Over the whole step.
    float ApproachSpeed = 0; ///< Before it.
    float SlideSpeed = 0;    ///< After it.
};

/// Solves contacts and motion of some islands over one fixed step, in four sub-steps.
///
/// The contacts of an island act on each other, so their order decides the result. Here they are solved eight at a
/// time, but never before an earlier contact of the same body: every number comes out as if they had been solved one by
/// one, in their order. That also makes the result independent of how islands are shared out among groups.
class SolverGroup {
public:
    struct Setup {
        std::span<PhysicsWorld::Body> Bodies;
        std::span<Contact> Contacts;
        std::span<CachedContact> Fresh; ///< By contact: filled in for the next step.
        std::span<std::uint32_t> Rows;  ///< By body: for the group's own use. Bodies of other groups aren't touched.
        DirectX::XMFLOAT3 Gravity;
        DirectX::XMFLOAT3 CharacterCenter, CharacterVelocity;
    };

    void Clear();
    void AddBody(std::uint32_t body) { m_Bodies.push_back(body); }
    /// Contacts must be added in their order.
    void AddContact(std::uint32_t contact) { m_Contacts.push_back(contact); }

    /// Moves the bodies and gives them their new velocities.
    void Solve(const Setup& setup);

private:
    void AddBodyRow(const PhysicsWorld::Body& body, const DirectX::XMFLOAT3& gravity);
    std::uint32_t AddPusherRow(const Pose& pose, const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& linear,
                               const DirectX::XMFLOAT3& angular);
    std::uint32_t FindRow(const Setup& setup, std::uint32_t side);
    void MakePackets(const Setup& setup);
    void ApplyForces();
    void Move();
    void StoreBodies(const Setup& setup) const;

    std::vector<std::uint32_t> m_Bodies, m_Contacts;
    SolverRows m_Rows;
    std::uint32_t m_BodyRowsEnd = 0; ///< Behind them stand the sides that move but can't be pushed.

    struct Placed {
        std::uint32_t RowA, RowB, Wave;
    };
    std::vector<Placed> m_Placed;          ///< By contact of the group.
    std::vector<std::uint32_t> m_NextWave; ///< By row: the first wave in which it is free.
    std::vector<std::uint32_t> m_WaveFill; ///< By wave: contacts, then the next free lane.
    std::vector<ContactPacket> m_Packets;
    std::vector<ContactPacketNotes> m_Notes;
};

} // namespace Engine
