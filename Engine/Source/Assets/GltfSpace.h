#pragma once

#include "Assets/GltfFile.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {

/// Takes what a node of a glTF file holds into the engine's left-handed space: through the node's transform, then with
/// z the other way round. What isn't finite becomes zero, for one such number would spoil the whole picture.
class GltfSpace {
public:
    explicit GltfSpace(const DirectX::XMFLOAT4X4& world) : m_World(DirectX::XMLoadFloat4x4(&world)) {
        DirectX::XMVECTOR determinant;
        const DirectX::XMMATRIX inverse = DirectX::XMMatrixInverse(&determinant, m_World);
        m_Determinant = DirectX::XMVectorGetX(determinant);
        // A flattened node has no inverse; its own axes are as good as any for what is left of its surface.
        m_Normals = std::isnormal(m_Determinant) ? DirectX::XMMatrixTranspose(inverse) : m_World;
    }

    DirectX::XMFLOAT3 Point(const float* p) const {
        return Convert(DirectX::XMVector3TransformCoord(Load(p), m_World));
    }
    DirectX::XMFLOAT3 Normal(const float* n) const {
        return Convert(DirectX::XMVector3Normalize(DirectX::XMVector3TransformNormal(Load(n), m_Normals)));
    }
    DirectX::XMFLOAT3 Direction(const float* d) const {
        return Convert(DirectX::XMVector3Normalize(DirectX::XMVector3TransformNormal(Load(d), m_World)));
    }
    bool IsMirrored() const { return m_Determinant < 0; }

private:
    static DirectX::XMVECTOR Load(const float* v) { return DirectX::XMVectorSet(v[0], v[1], v[2], 0); }
    static DirectX::XMFLOAT3 Convert(DirectX::FXMVECTOR v) {
        DirectX::XMFLOAT3 result;
        DirectX::XMStoreFloat3(&result, v);
        result.z = -result.z;
        return std::isfinite(result.x + result.y + result.z) ? result : DirectX::XMFLOAT3{};
    }

    DirectX::XMMATRIX m_World, m_Normals;
    float m_Determinant = 1;
};

/// Places the vertices of a primitive: at its node or, where it has a rig, each as its joints hold it in the file.
class GltfPose {
public:
    GltfPose(const GltfFile& file, const GltfFile::Node& node, const GltfFile::Primitive& primitive)
        : m_Space(node.World), m_Skin(file.FindSkin(node.Skin)) {
        if (!m_Skin) return;
        m_Joints = file.ReadFloats(primitive.Joints, 4);
        m_Weights = file.ReadFloats(primitive.Weights, 4);
        if (m_Skin->empty() || m_Joints.empty() || m_Weights.empty()) m_Skin = nullptr;
    }

    /// Holds until the next call.
    const GltfSpace& At(std::size_t vertex) {
        if (m_Skin) m_Space = GltfSpace(Blend(4 * vertex));
        return m_Space;
    }

private:
    /// The joints' transforms by their weights; what hangs on none goes with the first.
    DirectX::XMFLOAT4X4 Blend(std::size_t first) const {
        DirectX::XMFLOAT4X4 sum{};
        float total = 0;
        const std::size_t end = std::min({first + 4, m_Joints.size(), m_Weights.size()});
        for (std::size_t i = first; i < end; ++i) {
            const float joint = m_Joints[i], weight = m_Weights[i];
            if (!(weight > 0 && joint >= 0 && joint < static_cast<float>(m_Skin->size()))) continue;
            const DirectX::XMFLOAT4X4& transform = (*m_Skin)[static_cast<std::size_t>(joint)];
            for (int row = 0; row < 4; ++row)
                for (int column = 0; column < 4; ++column) sum.m[row][column] += weight * transform.m[row][column];
            total += weight;
        }
        if (total == 0) return m_Skin->front();
        for (auto& row : sum.m)
            for (float& number : row) number /= total;
        return sum;
    }

    GltfSpace m_Space;
    const GltfFile::Skin* m_Skin;
    std::vector<float> m_Joints, m_Weights; ///< Four a vertex.
};

} // namespace Engine
