#include "Physics/ContactSolver.h"

#include "Core/ParallelFor.h"
#include "Physics/MatrixMath.h"
#include "Physics/PhysicsStep.h"

#include <algorithm>

namespace Engine {
namespace {

constexpr int kSubSteps = 4;
constexpr float kSubStep = 0.004166667f; ///< Seconds.
constexpr float kMaxLinearSpeed = 300, kMaxAngularSpeed = 200;

/// Advances a rotation by an angular velocity.
Lanes4 Turn(const Lanes4& q, const Lanes3& angular, float seconds) {
    const Lanes half = 0.5f * seconds;
    const Lanes x = q.x + half * (angular.x * q.w + angular.y * q.z - angular.z * q.y);
    const Lanes y = q.y + half * (angular.y * q.w + angular.z * q.x - angular.x * q.z);
    const Lanes z = q.z + half * (angular.z * q.w + angular.x * q.y - angular.y * q.x);
    const Lanes w = q.w - half * (angular.x * q.x + angular.y * q.y + angular.z * q.z);
    const Lanes scale = 1 / SquareRoot(x * x + y * y + z * z + w * w);
    return {x * scale, y * scale, z * scale, w * scale};
}

Lanes3 LimitLength(const Lanes3& v, float limit) {
    const Lanes length = SquareRoot(Dot(v, v));
    return v * Select(length > limit, limit / length, 1);
}

} // namespace

/// In no particular order, on all workers: a large island keeps only one of them busy otherwise.
template <typename Body>
void SolverGroup::ForEachPacket(const Body& body) {
    ParallelFor("Physics packets", static_cast<int>(m_PacketCount), 16, [&](int first, int end) {
        for (int i = first; i < end; ++i) body(m_Packets[i]);
    });
}

void SolverGroup::Clear() {
    m_Bodies.clear();
    m_Contacts.clear();
}

void SolverGroup::Solve(const Setup& setup) {
    m_BodyRowsEnd = static_cast<std::uint32_t>(m_Bodies.size()) + 1;
    m_Rows.Resize(0);
    m_Rows.Resize(m_BodyRowsEnd);
    for (std::uint32_t row = 1; row < m_BodyRowsEnd; ++row) {
        setup.Rows[m_Bodies[row - 1]] = row;
        SetBodyRow(row, setup.Bodies[m_Bodies[row - 1]], setup.Gravity);
    }
    MakePackets(setup);

    const std::span packets(m_Packets.data(), m_PacketCount);
    for (int i = 0; i < kSubSteps; ++i) {
        ApplyForces();
        for (ContactPacket& packet : packets) packet.WarmStart(m_Rows);
        for (ContactPacket& packet : packets) packet.Solve(m_Rows, true);
        Move();
        for (ContactPacket& packet : packets) packet.Solve(m_Rows, false);
    }
    for (ContactPacket& packet : packets) packet.Bounce(m_Rows);
    ForEachPacket([this](const ContactPacket& packet) { packet.Store(m_Rows); });
    StoreBodies(setup);
}

void SolverGroup::SetBodyRow(std::uint32_t row, const PhysicsWorld::Body& body, const XMFLOAT3& gravity) {
    const XMFLOAT3 &p = body.Position, &v = body.LinearVelocity, &w = body.AngularVelocity;
    const XMFLOAT4& q = body.Rotation;
    const XMFLOAT3 center = CenterOfMass(body), push = gravity * (body.GravityScale * kSubStep);
    const XMFLOAT3X3 inertia = RotateInertia(RotationMatrix(q), body.InverseInertia);
    const float linear = 1 + body.LinearDamping * kSubStep, angular = 1 + body.AngularDamping * kSubStep;
    m_Rows.Velocity[row] = {{v.x, v.y, v.z, 0, w.x, w.y, w.z, 0}};
    m_Rows.Pose[row] = {{p.x, p.y, p.z, 0, q.x, q.y, q.z, q.w}};
    m_Rows.Mass[row] = {{center.x, center.y, center.z, 1 / body.Mass, inertia.m[0][0], inertia.m[0][1], inertia.m[0][2],
                         inertia.m[1][1]}};
    m_Rows.Inertia[row] = {{inertia.m[1][2], inertia.m[2][2]}};
    m_Rows.Push[row] = {{push.x, push.y, push.z}};
    m_Rows.Damping[row] = {{linear, linear, linear, linear, angular, angular, angular, angular}};
}

/// A side that moves on its own way, whatever it meets.
std::uint32_t SolverGroup::AddPusherRow(const Pose& pose, const XMFLOAT3& center, const XMFLOAT3& linear,
                                        const XMFLOAT3& angular) {
    if (linear == XMFLOAT3{} && angular == XMFLOAT3{}) return 0;
    const std::uint32_t row = m_Rows.Count();
    m_Rows.Resize(row + 1);
    const XMFLOAT3& p = pose.Position;
    const XMFLOAT4& q = pose.Rotation;
    m_Rows.Pose[row] = {{p.x, p.y, p.z, 0, q.x, q.y, q.z, q.w}};
    m_Rows.Velocity[row] = {{linear.x, linear.y, linear.z, 0, angular.x, angular.y, angular.z, 0}};
    m_Rows.Mass[row] = {{center.x, center.y, center.z}};
    return row;
}

std::uint32_t SolverGroup::FindRow(const Setup& setup, std::uint32_t side) {
    if (side == Contact::kStatic) return 0;
    if (side == Contact::kCharacter)
        return AddPusherRow({setup.CharacterCenter}, setup.CharacterCenter, setup.CharacterVelocity, {});
    const PhysicsWorld::Body& body = setup.Bodies[side];
    switch (body.Motion) {
    case MotionType::Moving:
        return setup.Rows[side];
    case MotionType::Kinematic:
        return AddPusherRow(body.GetPose(), CenterOfMass(body), body.LinearVelocity, body.AngularVelocity);
    case MotionType::Static:
        break;
    }
    return 0;
}

/// Shares the contacts out in waves. A contact comes one wave after the last earlier one that pushes the same body, so
/// the contacts of a wave have nothing to do with each other.
void SolverGroup::MakePackets(const Setup& setup) {
    const auto isPushed = [this](std::uint32_t row) { return row > 0 && row < m_BodyRowsEnd; };
    m_Placed.clear();
    m_WaveFill.clear();
    m_NextWave.assign(m_BodyRowsEnd, 0);
    for (const std::uint32_t index : m_Contacts) {
        const Contact& contact = setup.Contacts[index];
        const std::uint32_t a = FindRow(setup, contact.A), b = FindRow(setup, contact.B);
        const std::uint32_t wave = std::max(isPushed(a) ? m_NextWave[a] : 0, isPushed(b) ? m_NextWave[b] : 0);
        if (isPushed(a)) m_NextWave[a] = wave + 1;
        if (isPushed(b)) m_NextWave[b] = wave + 1;
        if (wave == m_WaveFill.size()) m_WaveFill.push_back(0);
        ++m_WaveFill[wave];
        m_Placed.push_back({a, b, wave});
    }

    std::uint32_t packets = 0;
    for (std::uint32_t& fill : m_WaveFill) {
        const std::uint32_t first = packets;
        packets += (fill + kLaneCount - 1) / kLaneCount;
        fill = first * kLaneCount;
    }
    m_PacketCount = packets;
    if (m_Packets.size() < packets) m_Packets.resize(packets);

    const std::uint32_t scratchRow = m_Rows.Count();
    m_Rows.Resize(scratchRow + 1);
    for (std::uint32_t i = 0; i < packets; ++i) m_Packets[i].Clear(scratchRow);
    for (std::size_t i = 0; i < m_Contacts.size(); ++i) {
        const Placed& placed = m_Placed[i];
        const std::uint32_t slot = m_WaveFill[placed.Wave]++;
        m_Packets[slot / kLaneCount].SetLane(static_cast<int>(slot % kLaneCount), setup.Contacts[m_Contacts[i]],
                                             placed.RowA, placed.RowB, isPushed(placed.RowA), isPushed(placed.RowB));
    }
    ForEachPacket([this](ContactPacket& packet) { packet.Prepare(m_Rows); });
}

void SolverGroup::ApplyForces() {
    for (std::uint32_t row = 1; row < m_BodyRowsEnd; ++row) {
        float* velocity = m_Rows.Velocity[row].Values;
        const Lanes pushed = Lanes::Load(velocity) + Lanes::Load(m_Rows.Push[row].Values);
        (pushed / Lanes::Load(m_Rows.Damping[row].Values)).Store(velocity);
    }
}

void SolverGroup::Move() {
    for (std::uint32_t first = 1; first < m_Rows.Count(); first += kLaneCount) {
        const auto rowIn = [&](std::vector<SolverRows::Row>& rows) {
            return
                [&rows, first](int lane) { return first + lane < rows.size() ? rows[first + lane].Values : nullptr; };
        };
        const auto read = [&](std::vector<SolverRows::Row>& rows, Lanes(&values)[8]) {
            LoadRecords(values,
                        [&](int lane) { return rows[std::min<std::size_t>(first + lane, rows.size() - 1)].Values; });
        };
        Lanes v[8], d[8];
        read(m_Rows.Velocity, v);
        read(m_Rows.Delta, d);
        const Lanes3 linear = LimitLength({v[0], v[1], v[2]}, kMaxLinearSpeed);
        const Lanes3 angular = LimitLength({v[4], v[5], v[6]}, kMaxAngularSpeed);
        const Lanes4 turn = Turn({d[4], d[5], d[6], d[7]}, angular, kSubStep);
        StoreRecords({linear.x, linear.y, linear.z, {}, angular.x, angular.y, angular.z, {}}, rowIn(m_Rows.Velocity));
        StoreRecords({d[0] + linear.x * kSubStep,
                      d[1] + linear.y * kSubStep,
                      d[2] + linear.z * kSubStep,
                      {},
                      turn.x,
                      turn.y,
                      turn.z,
                      turn.w},
                     rowIn(m_Rows.Delta));
    }
}

void SolverGroup::StoreBodies(const Setup& setup) const {
    for (std::size_t i = 0; i < m_Bodies.size(); ++i) {
        PhysicsWorld::Body& body = setup.Bodies[m_Bodies[i]];
        const float *v = m_Rows.Velocity[i + 1].Values, *d = m_Rows.Delta[i + 1].Values;
        const XMFLOAT3 center = CenterOfMass(body) + XMFLOAT3{d[0], d[1], d[2]};
        body.LinearVelocity = {v[0], v[1], v[2]};
        body.AngularVelocity = {v[4], v[5], v[6]};
        body.Rotation = NormalizeQuaternion(MultiplyQuaternions({d[4], d[5], d[6], d[7]}, body.Rotation));
        body.Position = center - RotateByQuaternion(body.Rotation, body.LocalCenterOfMass);
    }
}

} // namespace Engine
