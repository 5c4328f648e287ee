#pragma once

#include "Platform/Math/DirectXMath.h"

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

} // namespace Engine
