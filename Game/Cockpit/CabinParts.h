#pragma once

#include "Cockpit/CockpitDimensions.h"

#include "Platform/Math/DirectXMath.h"
#include "View/GreyboxPart.h"

/// What a part of the cabin is made of.
struct CabinSurface {
    DirectX::XMFLOAT4 Color{1, 1, 1, 1};
    float Glow = 0;
    float Roughness = 0.7f;
};

/// Appends the parts of a cabin in its own space:
///
///     CabinParts parts(cabinToWorld, view.Items.Of(this));
///     parts.AddBox({0, 0.5f, 0}, {0.6f, 0.1f, 0.6f}, {kSeat});
///     parts.On(dimensions.LowerConsole).AddBall({0, 0, 0.01f}, {0.02f, 0.02f, 0.01f}, {kAmber, 1});
///
/// Sizes are full extents. What glows throws no shadow, and a bead neither.
class CabinParts {
public:
    CabinParts(DirectX::FXMMATRIX frame, GreyboxParts& parts, float reflectivity = 0.04f)
        : m_Frame(frame), m_Parts(parts), m_Reflectivity(reflectivity) {}

    /// The same list in a frame within this one.
    CabinParts In(DirectX::FXMMATRIX frame) const { return {frame * m_Frame, m_Parts, m_Reflectivity}; }
    /// On a face: x along its width, y along its height, z towards the pilot.
    CabinParts On(const CockpitRect& face) const { return In(face.Frame()); }

    void AddBox(const DirectX::XMFLOAT3& centre, const DirectX::XMFLOAT3& size, const CabinSurface& surface);
    void AddBall(const DirectX::XMFLOAT3& centre, const DirectX::XMFLOAT3& size, const CabinSurface& surface);
    /// A square bar between two points; two of its sides face along the reference.
    void AddBeam(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to, float thickness,
                 const CabinSurface& surface, const DirectX::XMFLOAT3& reference = {0, 1, 0});
    /// A ball drawn out between two points, a little beyond both.
    void AddLink(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to, float thickness,
                 const CabinSurface& surface);
    /// A box or a ball of 1 m, placed by a matrix.
    GreyboxPart& Add(int mesh, DirectX::FXMMATRIX place, const CabinSurface& surface);

    static constexpr int kBox = 1, kBall = 2;

private:
    void AddBetween(int mesh, const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to, float thickness,
                    float overlap, const DirectX::XMFLOAT3& reference, const CabinSurface& surface);

    DirectX::XMMATRIX m_Frame;
    GreyboxParts& m_Parts;
    float m_Reflectivity;
};
