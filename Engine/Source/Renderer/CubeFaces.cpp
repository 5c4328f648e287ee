/*
 * Gives the direction and the view projection for each of the six faces of a cube, with the second
 * built on the first.
 */
#include "Renderer/CubeFaces.h"

#include <algorithm>

namespace Engine::RendererDetail {

using namespace DirectX;

void CubeFaceBasis(std::uint32_t face, XMFLOAT3& forward, XMFLOAT3& up) {
    static constexpr XMFLOAT3 kForward[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    // The faces along y need an up direction along z, since up must not be parallel to forward.
    static constexpr XMFLOAT3 kUp[] = {{0, 1, 0}, {0, 1, 0}, {0, 0, -1}, {0, 0, 1}, {0, 1, 0}, {0, 1, 0}};
    // A face number above 5 is taken as 5.
    forward = kForward[std::min(face, 5u)];
    up = kUp[std::min(face, 5u)];
}

XMFLOAT4X4 CubeFaceViewProjection(const XMFLOAT3& position, std::uint32_t face, bool reversed) {
    XMFLOAT3 forward, up;
    CubeFaceBasis(face, forward, up);
    // The scale of 1 in x and y gives a square view of 90 degrees, so six faces meet without gaps.
    // Reversed depth is 1 at 0.05 and 0 at 3000; ordinary depth runs the other way.
    constexpr float kNear = 0.05f, kFar = 3000, kDepth = kFar - kNear;
    const XMMATRIX projection = reversed ? XMMatrixSet(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -kNear / kDepth, 1, //
                                                       0, 0, kNear * kFar / kDepth, 0)
                                         : XMMatrixSet(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, kFar / kDepth, 1, //
                                                       0, 0, -kNear * kFar / kDepth, 0);
    XMFLOAT4X4 result;
    XMStoreFloat4x4(&result,
                    XMMatrixLookToLH(XMLoadFloat3(&position), XMLoadFloat3(&forward), XMLoadFloat3(&up)) * projection);
    return result;
}

} // namespace Engine::RendererDetail
