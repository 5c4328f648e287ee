#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>

namespace Engine {

enum class HitArc : std::uint8_t { Front, Side, Rear };

/// The side from which a hit came, seen from above. `direction` is where the hit travels; the arcs are full widths in
/// degrees. The angle, when asked for, is signed and in degrees: 0 from straight ahead, and 0 where there is none.
HitArc IsInsideArc(const DirectX::XMFLOAT3& direction, const DirectX::XMFLOAT3& forward, const DirectX::XMFLOAT3& up,
                   float frontArcDegrees, float rearArcDegrees, float* angleDegrees = nullptr);

} // namespace Engine
