#pragma once

#include "Physics/ContactCache.h"
#include "Physics/Lanes.h"

#include <cstdint>
#include <vector>

namespace Engine {

struct Contact;

/// Eight numbers of one body.
struct alignas(32) SolverRow {
    Lanes Values{};
};

/// What the solver knows of bodies, each by row. Row 0 stands for everything that stands still.
struct SolverRows {
    void Clear();
    std::uint32_t Add();
    std::uint32_t Count() const { return static_cast<std::uint32_t>(Velocity.size()); }

    std::vector<SolverRow> Velocity; ///< Linear, 0, angular, 0.
    std::vector<SolverRow> Delta;    ///< Way since the step's start, 0, then the turn as a quaternion.
    std::vector<SolverRow> Pose;     ///< At the step's start: position, 0, rotation.
    std::vector<SolverRow> Mass;     ///< Centre of mass, inverse mass; xx, xy, xz and yy of the inverse inertia.
    std::vector<SolverRow> Inertia;  ///< Its yz and zz.
    std::vector<SolverRow> Push;     ///< Added to the velocity in every sub-step ...
    std::vector<SolverRow> Damping;  ///< ... which is then divided by this.
};

/// A symmetric matrix.
struct LanesSymmetric {
    Lanes xx{}, xy{}, xz{}, yy{}, yz{}, zz{};

    Lanes3 operator*(const Lanes3& v) const {
        return {xx * v.x + xy * v.y + xz * v.z, xy * v.x + yy * v.y + yz * v.z, xz * v.x + yz * v.y + zz * v.z};
    }
};

/// What is only needed before and after the sub-steps.
struct ContactPacketNotes {
    Contact* Contacts[kLaneCount] = {};
    CachedContact* Fresh[kLaneCount] = {};
    Lanes PointCount{};
    Lanes Restitution{};
    Lanes3 LocalA[4];
    Lanes ApproachVelocity[4]{};
};

/// Eight contacts that share no body that they could push. Normals point from A to B.
struct ContactPacket {
    void SetLane(int lane, Contact& contact, CachedContact& fresh, std::uint32_t rowA, std::uint32_t rowB,
                 std::uint32_t scratchRow, bool pushesA, bool pushesB, ContactPacketNotes& notes);
    void Prepare(const SolverRows& rows, ContactPacketNotes& notes);

    void WarmStart(SolverRows& rows);
    /// Softly, contacts push bodies apart that penetrate; else they only stop them.
    template <bool kSoft>
    void Solve(SolverRows& rows);
    void Bounce(SolverRows& rows, const ContactPacketNotes& notes);
    void Store(const SolverRows& rows, const ContactPacketNotes& notes) const;

    struct Velocities {
        Lanes3 LinearA, AngularA, LinearB, AngularB;
    };
    struct Point {
        Lanes3 ArmA, ArmB;  ///< From the centres of mass.
        Lanes Separation{}; ///< Less what the arms contribute.
        Lanes NormalMass{}, TangentMass1{}, TangentMass2{};
        Lanes NormalImpulse{}, TangentImpulse1{}, TangentImpulse2{}, TotalImpulse{};
    };

    Velocities Load(const SolverRows& rows) const;
    void Save(SolverRows& rows, const Velocities& velocities) const;
    void LoadCachedImpulses(const ContactPacketNotes& notes);
    void FindNormalVelocities(const Velocities& velocities, Lanes (&normalVelocity)[4]) const;
    void ApplyNormalImpulses(Velocities& velocities, const Lanes (&impulses)[4]);

    std::uint32_t ReadA[kLaneCount] = {}, ReadB[kLaneCount] = {};
    std::uint32_t WriteA[kLaneCount], WriteB[kLaneCount]; ///< A row that nobody reads for sides that can't be pushed.
    int MaxPoints = 0;
    LaneMask HasSeveralPoints{};
    Lanes3 Normal, Tangent1, Tangent2;
    Lanes Friction{}, MaxImpulse{};
    Lanes InverseMassA{}, InverseMassB{};
    LanesSymmetric InverseInertiaA, InverseInertiaB;
    Lanes Coupling[4][4]{}; ///< Velocity at a point for an impulse at another, along the normal.
    Point Points[4];
};

} // namespace Engine
