#pragma once

#include "Physics/Contacts.h"

namespace Engine {

/// Gathers the contacts of a convex shape with many triangles into a few manifolds, one for each direction.
///
/// A triangle alone doesn't know that the surface goes on behind its edges. A crate that slides over a floor would stub
/// itself on every edge ahead, so contacts with edges and corners wait until all triangles around them are known.
class TriangleContacts {
public:
    /// The triangles stand in the frame of the collider. Both poses must stay.
    TriangleContacts(const ShapePose& shape, const Pose& collider, float margin);

    /// Ground pushes up what has sunk below it.
    void Add(const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b, const DirectX::XMFLOAT3& c, bool isGround);
    /// Returns the number of manifolds, the deepest first.
    int Write(std::span<ContactManifold> manifolds);

private:
    static constexpr int kMaxGroups = 8, kMaxGroupPoints = 64;
    static constexpr int kMaxTriangles = 256; ///< Edges of further triangles count as if they stood alone.

    /// Contacts in one direction.
    struct Group {
        Group() {}
        void Open(const DirectX::XMFLOAT3& normal);
        void DropHoveringPoints();

        DirectX::XMFLOAT3 Normal;
        union {
            ContactManifold::Point Points[kMaxGroupPoints];
        };
        int Count = 0;
        float Deepest = FLT_MAX;
    };

    struct Triangle {
        DirectX::XMFLOAT3 Normal() const;
        bool HasCorner(const DirectX::XMFLOAT3& point) const;
        /// How far it rises above a point, in a direction.
        float RiseAbove(const DirectX::XMFLOAT3& point, const DirectX::XMFLOAT3& direction) const;

        DirectX::XMFLOAT3 Corners[3];
    };

    /// A contact whose normal isn't that of its triangle.
    struct EdgeContact {
        int Triangle;
        DirectX::XMFLOAT3 Normal;
        ContactManifold::Point Point;
    };

    void AddToGroup(const ContactManifold& manifold);
    Group* FindGroup(const ContactManifold& manifold);
    bool FindPiercingEnd(const Triangle& triangle, ContactManifold& manifold) const;
    bool FindCapsuleEnds(const Triangle& triangle, const DirectX::XMFLOAT3& towards, ContactManifold& manifold) const;
    void AddEdgeContact(const EdgeContact& contact);
    void MoveToFace(const Triangle& triangle, ContactManifold& manifold) const;

    const ShapePose& m_Shape;
    const Pose& m_Collider;
    DirectX::XMFLOAT3 m_Up;
    float m_Margin;

    // Unions, so that nobody clears what is mostly unused.
    Group m_Groups[kMaxGroups];
    union {
        Triangle m_Triangles[kMaxTriangles];
    };
    union {
        EdgeContact m_EdgeContacts[kMaxTriangles];
    };
    int m_GroupCount = 0, m_TriangleCount = 0, m_EdgeContactCount = 0;
};

} // namespace Engine
