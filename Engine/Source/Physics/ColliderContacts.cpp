#include "Physics/Contacts.h"

#include "Physics/HeightField.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {
namespace {

/// Gathers the contacts with many triangles into a few manifolds, one for each direction.
class TriangleContacts {
public:
    TriangleContacts(const ShapePose& shape, const Pose& collider, float margin)
        : m_Shape(shape),
          m_Collider(collider),
          m_Up(RotateByQuaternion(collider.Rotation, {0, 1, 0})),
          m_Margin(margin) {}

    /// Corners in the collider's frame.
    void Add(const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c, bool isGround) {
        const auto toWorld = [&](const XMFLOAT3& point) {
            return RotateByQuaternion(m_Collider.Rotation, point) + m_Collider.Position;
        };
        ContactManifold manifold;
        if (!CollideTriangle(m_Shape, toWorld(a), toWorld(b), toWorld(c), isGround ? &m_Up : nullptr, m_Margin,
                             manifold))
            return;
        Group* group = FindGroup(manifold);
        if (!group) return;
        for (int i = 0; i < manifold.Count; ++i) {
            if (group->Count == kMaxGroupPoints)
                group->Count = ReduceContacts({group->Points, kMaxGroupPoints}, group->Normal);
            group->Points[group->Count++] = manifold.Points[i];
            group->Deepest = std::min(group->Deepest, manifold.Points[i].Separation);
        }
    }

    int Write(std::span<ContactManifold> manifolds) {
        std::stable_sort(m_Groups, m_Groups + m_GroupCount,
                         [](const Group& a, const Group& b) { return a.Deepest < b.Deepest; });
        const int count = std::min(m_GroupCount, static_cast<int>(manifolds.size()));
        for (int i = 0; i < count; ++i) {
            Group& group = m_Groups[i];
            manifolds[i].Normal = group.Normal;
            manifolds[i].Count = ReduceContacts({group.Points, static_cast<std::size_t>(group.Count)}, group.Normal);
            std::copy_n(group.Points, manifolds[i].Count, manifolds[i].Points);
        }
        return count;
    }

private:
    static constexpr int kMaxGroups = 8, kMaxGroupPoints = 64;

    struct Group {
        Group() {}
        void Open(const XMFLOAT3& normal) {
            Normal = normal;
            Count = 0;
            Deepest = FLT_MAX;
        }

        XMFLOAT3 Normal;
        union {
            ContactManifold::Point Points[kMaxGroupPoints];
        };
        int Count = 0;
        float Deepest = FLT_MAX;
    };

    /// The group of the manifold's direction. When all are taken, the shallowest makes room for something deeper.
    Group* FindGroup(const ContactManifold& manifold) {
        for (int i = 0; i < m_GroupCount; ++i)
            if (Dot(m_Groups[i].Normal, manifold.Normal) > 0.999f) return &m_Groups[i];
        Group* group = &m_Groups[m_GroupCount];
        if (m_GroupCount < kMaxGroups) {
            ++m_GroupCount;
        } else {
            group = std::max_element(m_Groups, m_Groups + kMaxGroups,
                                     [](const Group& a, const Group& b) { return a.Deepest < b.Deepest; });
            if (manifold.Points[0].Separation >= group->Deepest) return nullptr;
        }
        group->Open(manifold.Normal);
        return group;
    }

    const ShapePose& m_Shape;
    const Pose& m_Collider;
    XMFLOAT3 m_Up;
    float m_Margin;
    Group m_Groups[kMaxGroups];
    int m_GroupCount = 0;
};

/// A world box as a box in the collider's frame that contains it.
Bounds ToLocalBox(const Bounds& box, const Pose& collider) {
    const XMFLOAT4 inverse = Conjugate(collider.Rotation);
    const XMFLOAT3 center = (box.Min + box.Max) * 0.5f;
    return CollisionShape::MakeBox((box.Max - box.Min) * 0.5f)
        .WorldBounds({RotateByQuaternion(inverse, center - collider.Position), inverse});
}

} // namespace

int CollideWithCollider(const ShapePose& shape, const CollisionShape& collider, const Pose& colliderPose, float margin,
                        std::span<ContactManifold> manifolds) {
    if (manifolds.empty()) return 0;
    if (collider.IsConvex()) return CollideConvex(shape, {&collider, colliderPose}, margin, manifolds[0]) ? 1 : 0;

    const Bounds box = ToLocalBox(shape.Shape->WorldBounds(shape.Pose).Grown(margin), colliderPose);
    TriangleContacts contacts(shape, colliderPose, margin);
    if (collider.Kind == ShapeKind::Mesh) {
        collider.Mesh->ForEachInBox(box, [&](const TriangleMesh::Triangle& t) { contacts.Add(t.A, t.B, t.C, false); });
    } else {
        collider.Heights->ForEachInBox(box, [&](const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c,
                                                std::uint32_t) { contacts.Add(a, b, c, true); });
    }
    return contacts.Write(manifolds);
}

} // namespace Engine
