#pragma once

#include "Physics/ContactPacket.h"
#include "Physics/PhysicsWorld.h"

#include <span>
#include <vector>

namespace Engine {

/// Solves contacts and motion of some islands over one fixed step, in four sub-steps.
///
/// The contacts of an island act on each other, so their order decides the result. Every number comes out here as if
/// they had been solved one by one, in their order, however the islands are shared out among solvers and threads. Still
/// many are solved at once.
///
/// Waves: a contact goes into the wave after the last earlier contact of the same bodies. The contacts of a wave have
/// nothing to do with each other; they are solved eight at a time, in packets.
///
/// Sections: the contacts of one body lie in waves close to each other. So the waves are cut into sections, of which
/// only close ones have bodies in common, and each thread gets some neighbouring sections to work on in turns. While it
/// is at the first of them, so are all others, and nobody touches what somebody else works on.
class ContactSolver {
public:
    struct Setup {
        std::span<PhysicsWorld::Body> Bodies;
        std::span<Contact> Contacts;
        std::span<std::uint32_t> Movers; ///< By body, for the solver's own use. Only those of its bodies are touched.
        DirectX::XMFLOAT3 Gravity;
        DirectX::XMFLOAT3 CharacterCenter, CharacterVelocity;
    };

    void Clear();
    void AddBody(std::uint32_t body) { m_Bodies.push_back(body); }
    /// Contacts must be added in their order.
    void AddContact(std::uint32_t contact) { m_Contacts.push_back(contact); }

    /// Moves the bodies and gives them their new velocities.
    void Solve(const Setup& setup, int threads);

private:
    static constexpr std::uint32_t kStill = 0xFFFFFFFF;

    /// A body; or the other side of one contact, if it moves but can't be pushed.
    struct Mover {
        std::uint32_t Side = 0; ///< As in Contact.
        std::uint32_t FirstWave = 0, EndWave = 0;
    };
    struct PlacedContact {
        std::uint32_t MoverA, MoverB, Wave;
    };
    /// Where a wave ends among the packets, and among the blocks of eight movers, which follow the waves that first
    /// meet them.
    struct WaveEnds {
        std::uint32_t Packets = 0, Blocks = 0;
    };
    /// What is done to all movers and then to all contacts before the next stage.
    struct Stage {
        void (ContactSolver::*OnMovers)(std::uint32_t block) = nullptr;
        void (ContactSolver::*OnContacts)(std::uint32_t packet) = nullptr;
    };
    static std::vector<Stage> ListStages();

    void FindWaves();
    std::uint32_t FindMover(std::uint32_t side);
    void PlaceMovers();
    void PlaceContacts();
    void CutSections(int threads);
    void RunStage(const Stage& stage, std::uint32_t firstWave, std::uint32_t endWave);

    void LoadMovers(std::uint32_t block);
    void ApplyForces(std::uint32_t block);
    void Move(std::uint32_t block);
    void StoreBodies(std::uint32_t block);
    void PrepareContacts(std::uint32_t packet);
    void WarmStart(std::uint32_t packet) { m_Packets[packet].WarmStart(m_Rows); }
    void SolveSoftly(std::uint32_t packet) { m_Packets[packet].Solve(m_Rows, true); }
    void SolveFirmly(std::uint32_t packet) { m_Packets[packet].Solve(m_Rows, false); }
    void Bounce(std::uint32_t packet) { m_Packets[packet].Bounce(m_Rows); }
    void StoreContacts(std::uint32_t packet) { m_Packets[packet].Store(m_Rows); }

    const Setup* m_Setup = nullptr; ///< While it solves.
    std::vector<std::uint32_t> m_Bodies, m_Contacts;

    std::vector<Mover> m_Movers;            ///< The bodies first.
    std::vector<PlacedContact> m_Placed;    ///< By contact of the solver.
    std::vector<WaveEnds> m_Waves;          ///< At least one.
    std::vector<std::uint32_t> m_WaveFill;  ///< By wave: its contacts, then where the next one goes.
    std::vector<std::uint32_t> m_MoverFill; ///< By wave: where the next mover goes that it is the first to meet.
    std::vector<std::uint32_t> m_RowOf;     ///< By mover.
    std::vector<std::uint32_t> m_MoverAt;   ///< By row, without the first block.
    /// How many waves behind the first one of its block the last contact of any mover comes.
    std::uint32_t m_Reach = 0;
    std::vector<std::uint32_t> m_SectionEnds; ///< Waves.

    SolverRows m_Rows;
    std::vector<ContactPacket::Lane> m_Lanes; ///< Of all packets.
    std::vector<ContactPacket> m_Packets;     ///< May be more than are in use.
};

} // namespace Engine
