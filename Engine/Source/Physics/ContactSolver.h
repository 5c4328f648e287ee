#pragma once

#include "Physics/ContactPacket.h"
#include "Physics/PhysicsWorld.h"

#include <span>
#include <vector>

namespace Engine {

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
        std::span<std::uint32_t> Rows; ///< By body: for the group's own use. Bodies of other groups aren't touched.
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
    void SetBodyRow(std::uint32_t row, const PhysicsWorld::Body& body, const DirectX::XMFLOAT3& gravity);
    std::uint32_t AddPusherRow(const Pose& pose, const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& linear,
                               const DirectX::XMFLOAT3& angular);
    std::uint32_t FindRow(const Setup& setup, std::uint32_t side);
    void MakePackets(const Setup& setup);
    template <typename Body>
    void ForEachPacket(const Body& body);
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
    std::size_t m_PacketCount = 0; ///< In use; the others keep their memory.
};

} // namespace Engine
