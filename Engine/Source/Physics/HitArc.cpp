/*
 * Sorts a hit into front, side or rear by the signed angle between the facing and the direction
 * the hit came from, both flattened onto the plane across `up`.
 */
#include "Physics/HitArc.h"

#include "Physics/VectorMath.h"

namespace Engine {

HitArc IsInsideArc(const XMFLOAT3& direction, const XMFLOAT3& forward, const XMFLOAT3& up, float frontArcDegrees,
                   float rearArcDegrees, float* angleDegrees) {
    if (angleDegrees) *angleDegrees = 0;
    const XMFLOAT3 axis = Normalize(up);
    const auto flatten = [&](const XMFLOAT3& v) { return v - axis * Dot(v, axis); };

    const XMFLOAT3 ahead = Normalize(flatten(forward));
    const XMFLOAT3 origin = flatten(-direction);
    const float length = Length(direction);
    // A hit along `up`, one without direction, or a facing without a flat part has no usable
    // angle.
    if (length <= 0.000001f || Length(origin) < 0.001f * length || ahead == XMFLOAT3{}) return HitArc::Side;

    const float angle = std::atan2(Dot(Cross(axis, ahead), origin), Dot(ahead, origin)) * 57.295776f;
    if (angleDegrees) *angleDegrees = angle;
    // A front arc of 90 degrees reaches 45 to either side; a rear arc of 60 begins at 150.
    if (std::fabs(angle) <= 0.5f * frontArcDegrees) return HitArc::Front;
    return std::fabs(angle) >= 180 - 0.5f * rearArcDegrees ? HitArc::Rear : HitArc::Side;
}

} // namespace Engine
