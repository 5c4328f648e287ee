#pragma once

#include "Physics/CollisionShape.h"
#include "Physics/ConvexView.h"

namespace Engine {

// Rays against single forms in their own frame. Directions may have any length, and distances count in lengths of it.
// An origin inside a solid gives distance 0 and a normal against the ray.

bool RaySphere(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, const DirectX::XMFLOAT3& center,
               float radius, float maxDistance, RayHit& hit);
/// Along the y axis, around the origin.
bool RayCapsule(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float halfHeight, float radius,
                float maxDistance, RayHit& hit);
bool RayBox(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, const DirectX::XMFLOAT3& halfExtents,
            float maxDistance, RayHit& hit);
bool RayHull(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, const ConvexHull& hull,
             float maxDistance, RayHit& hit);
/// From either side.
bool RayTriangle(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, const DirectX::XMFLOAT3& a,
                 const DirectX::XMFLOAT3& b, const DirectX::XMFLOAT3& c, float maxDistance, float& distance);

/// Narrows [start, end] to the part of the ray inside the box; false when none is.
bool ClipRayToBox(const Bounds& box, const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float& start,
                  float& end);

} // namespace Engine
