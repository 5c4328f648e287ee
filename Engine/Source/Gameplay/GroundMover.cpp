/*
 * Moves a standing capsule by casting it through the collision world. Move first frees it from
 * overlaps, then applies any upward part, then lifts it by the step height, slides it sideways and
 * drops it onto the ground again; a step that turns out badly is undone and repeated without the
 * lift. Position is the shared state: each stage casts from where the last one left it, so their
 * order matters. Grounded is carried from one move to the next and decides whether the mover may
 * step up and follow the ground down.
 */
#include "Gameplay/GroundMover.h"

#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {

namespace {

constexpr XMFLOAT3 kUp{0, 1, 0};
constexpr XMFLOAT3 kDown{0, -1, 0};
constexpr float kCeilingNormal = -0.3f; ///< A surface that faces down more than this is a ceiling.

float HorizontalLength(const XMFLOAT3& v) {
    return std::sqrt(v.x * v.x + v.z * v.z);
}

} // namespace

bool GroundMover::IsWalkable(const XMFLOAT3& normal) const {
    // The y of a unit normal is the cosine of the slope, so a limit of 45 degrees accepts 0.707
    // and up. The small tolerance keeps a slope exactly at the limit walkable.
    return normal.y >= std::cos(DirectX::XMConvertToRadians(MaxSlope)) - 1e-4f;
}

float GroundMover::FullHeight() const {
    // A capsule can't be lower than its two round ends; a smaller Height makes it a sphere.
    return std::max(2.0f * Radius, Height);
}
XMFLOAT3 GroundMover::Centre() const {
    return Position + kUp * (FullHeight() * 0.5f);
}
CollisionShape GroundMover::Capsule() const {
    // Takes half the length of the straight part: height 1.75 and radius 0.35 give 0.875 - 0.35 =
    // 0.525.
    return CollisionShape::MakeCapsule(Radius, std::max(0.0f, FullHeight() * 0.5f - Radius));
}
QueryFilter GroundMover::Filter() const {
    return {.LayerMask = LayerMask, .Ignore = Ignore, .Accept = {}};
}

std::optional<QueryHit> GroundMover::Cast(const CollisionWorld& world, XMFLOAT3 direction, float distance) const {
    return world.ShapeCast(Capsule(), {.Position = Centre()}, direction, distance, Filter());
}

void GroundMover::AddContact(const QueryHit& hit) {
    Contacts.push_back({hit.Collider, hit.Owner, hit.Layer, hit.Point, hit.Normal});
}

MoveResult GroundMover::Move(const CollisionWorld& world, XMFLOAT3 displacement) {
    MoveResult result;
    Contacts.clear();
    const XMFLOAT3 start = Position;
    const bool wasGrounded = Grounded;

    Depenetrate(world);
    // Only the upward part is applied here. A downward part is left to SnapDown, which has to
    // decide whether the mover lands.
    if (displacement.y > 0) Slide(world, {0, displacement.y, 0}, SlideMode::Plain, result);

    // A mover that walks follows the ground down as far as its slope limit and step height allow.
    const XMFLOAT3 horizontal{displacement.x, 0, displacement.z};
    const float length = HorizontalLength(horizontal);
    // The highest rise or fall the slope limit allows over this distance. The cap of 80 degrees
    // keeps the tangent from growing without bound near 90.
    const float slopeRise = std::tan(DirectX::XMConvertToRadians(std::min(80.0f, MaxSlope))) * length;
    const float down = std::max(0.0f, -displacement.y);
    // Zero in the air or while rising, otherwise a jump would be pulled straight back to the
    // ground. Moving 0.1 at a limit of 45 degrees with steps of 0.35 searches 0.45 down.
    const float reach = wasGrounded && displacement.y <= 0 ? slopeRise + StepHeight : 0.0f;

    if (length > 1e-5f) {
        // Saved after the overlaps and the upward part are dealt with, so undoing a step keeps
        // those.
        const XMFLOAT3 before = Position;
        const std::size_t contactsBefore = Contacts.size();
        const MoveResult resultBefore = result;

        const float rise = wasGrounded && StepHeight > 0 ? StepUp(world, StepHeight, result) : 0.0f;
        Slide(world, horizontal, SlideMode::Walkable, result);
        // The lift is added to the fall, so it is given back in full when nothing lies below.
        SnapDown(world, down + rise, reach);

        // A step that ends in the air or too high up never happened.
        const float climb = Position.y - before.y;
        const float allowed = StepHeight + 0.001f;
        // Grounded is tested before GroundHeight, which SnapDown leaves at an old value when it
        // finds no ground. GroundHeight is tested besides the climb because the round foot can
        // rest on an edge lower than the surface beyond it.
        if (rise > 0 && wasGrounded && (!Grounded || climb > allowed || GroundHeight - before.y > allowed)) {
            Position = before;
            Contacts.resize(contactsBefore);
            result = resultBefore;
            Slide(world, horizontal, SlideMode::Walkable, result);
            SnapDown(world, down, reach);
        } else if (climb > 0.001f && rise > 0) {
            // At 0.1 travelled under a 45 degree limit, the climb has to exceed 0.05. The floor of
            // 0.02 keeps tiny rises from being reported in slow moves.
            result.Stepped = climb > 0.5f * std::min(StepHeight, slopeRise) && climb > 0.02f;
        }
    } else {
        SnapDown(world, down, reach);
    }

    result.Moved = Position - start;
    result.Grounded = Grounded;
    result.Landed = Grounded && !wasGrounded;
    result.LeftGround = !Grounded && wasGrounded;
    return result;
}

void GroundMover::Depenetrate(const CollisionWorld& world) {
    // A slightly smaller capsule leaves resting contacts alone.
    const float radius = std::max(0.5f * Radius, Radius - Skin);
    // Works out to the same straight part as in Capsule, so the shape shrinks by the skin on all
    // sides.
    const float halfSegment = std::max(0.0f, (FullHeight() - 2.0f * (Radius - radius)) * 0.5f - radius);
    const CollisionShape shape = CollisionShape::MakeCapsule(radius, halfSegment);
    // Leaving the deepest overlap can change the others, so they are queried afresh each round.
    // After four rounds the mover goes on even if some overlap is left.
    for (int round = 0; round < 4; ++round) {
        if (world.Overlap(shape, {.Position = Centre()}, m_Overlaps, Filter()) == 0) return;
        const auto deepest = std::max_element(m_Overlaps.begin(), m_Overlaps.end(),
                                              [](const auto& a, const auto& b) { return a.Depth < b.Depth; });
        // The skin that the smaller capsule ignored is added back: a depth of 0.02 with a skin of
        // 0.01 moves 0.03.
        Position += deepest->Normal * (deepest->Depth + Skin);
    }
}

float GroundMover::StepUp(const CollisionWorld& world, float rise, MoveResult& result) {
    if (const auto hit = Cast(world, kUp, rise)) {
        rise = hit->Distance;
        if (hit->Normal.y < kCeilingNormal) result.HitCeiling = true;
    }
    Position.y += rise;
    // The height really gained, which a ceiling can cut short; Move has to lower by this and not
    // by the full step.
    return rise;
}

// Goes to the first hit, bends what is left of the displacement along the surface and casts again,
// at most four times. Whatever remains after that is dropped.
void GroundMover::Slide(const CollisionWorld& world, XMFLOAT3 displacement, SlideMode mode, MoveResult& result) {
    XMFLOAT3 first, second;
    for (int cast = 0; cast < 4; ++cast) {
        const float length = Length(displacement);
        if (length < 1e-5f) return;
        const XMFLOAT3 direction = displacement * (1.0f / length);
        const auto hit = Cast(world, direction, length);
        if (!hit) {
            Position += displacement;
            return;
        }
        Position += direction * hit->Distance;
        AddContact(*hit);
        XMFLOAT3 normal = hit->Normal;
        if (normal.y < kCeilingNormal) result.HitCeiling = true;

        // What is too steep to walk on stands like a wall, so that nobody slides up it.
        const bool walkable = IsWalkable(normal);
        if (mode == SlideMode::Walkable && !walkable) {
            result.HitSteep = true;
            // A surface with no sideways part, such as a flat overhang, is treated as facing
            // straight against the motion, which stops it.
            normal = NormalizeOr({normal.x, 0, normal.z}, -direction, 1e-4f);
        }

        displacement = displacement * (1.0f - hit->Distance / length);
        if (const float into = Dot(displacement, normal); into < 0) {
            // On walkable ground only y changes, so slopes don't slow the mover: with normal
            // (-0.6, 0.8, 0), 0.4 along x gains 0.3 of height and keeps its 0.4. Plain projection
            // would leave just 0.256 of it.
            if (mode == SlideMode::Walkable && walkable && normal.y > 1e-4f)
                displacement.y = -(normal.z * displacement.z + normal.x * displacement.x) / normal.y;
            else
                displacement -= normal * into;
        }

        // Two planes leave only the crease between them, three leave nothing.
        if (cast == 0) {
            first = normal;
        } else if (cast == 1) {
            // The crease is needed only if following the second surface leads back into the first.
            // Nearly parallel surfaces have no usable crease, so the motion ends there.
            if (Dot(displacement, first) < -1e-6f) {
                const XMFLOAT3 crease = Cross(normal, first);
                const float lengthSquared = LengthSquared(crease);
                displacement = std::sqrt(lengthSquared) < 1e-4f ? XMFLOAT3{}
                                                                : crease * (Dot(crease, displacement) / lengthSquared);
            }
            second = normal;
        } else {
            if (Dot(displacement, first) < -1e-6f || Dot(displacement, second) < -1e-6f) return;
            first = second;
            second = normal;
        }
    }
}

// Down is the fall that really happens; reach is only how much further to look for ground to
// follow. Ground found within the reach pulls the mover onto it, but without a hit it falls by
// down alone.
void GroundMover::SnapDown(const CollisionWorld& world, float down, float reach) {
    Grounded = false;
    GroundNormal = kUp;
    GroundCollider = {};
    if (down + reach <= 0) return;

    const auto hit = Cast(world, kDown, down + reach);
    if (!hit) {
        Position.y -= down;
        return;
    }

    // The round foot touches an edge at an angle: what counts is the surface just beyond it.
    XMFLOAT3 normal = hit->Normal;
    float height = hit->Point.y;
    const XMFLOAT3 outward{hit->Point.x - Position.x, 0, hit->Point.z - Position.z};
    // A contact near the full radius is the capsule's side against a wall, so it isn't probed as
    // an edge. The probe starts 0.1 above the contact and at most 0.05 beyond it, and so sees
    // ground down to 0.15 below the contact.
    if (!IsWalkable(normal) && HorizontalLength(outward) <= 0.95f * Radius) {
        const XMFLOAT3 probe = hit->Point + NormalizeOr(outward, {}) * std::min(0.2f * Radius, 0.05f) + kUp * 0.1f;
        if (const auto ground = world.RayCast(probe, kDown, 0.25f, Filter()); ground && IsWalkable(ground->Normal)) {
            normal = ground->Normal;
            height = ground->Point.y;
        }
    }

    if (IsWalkable(normal)) {
        Position.y -= hit->Distance;
        Grounded = true;
        GroundNormal = normal;
        GroundHeight = height;
        GroundCollider = hit->Collider;
        // Too steep to stand on and further away than the fall, so it plays no part yet.
        AddContact(*hit);
    } else if (hit->Distance > down) {
        Position.y -= down;
    } else {
        Position.y -= hit->Distance;
        AddContact(*hit);
        // The unused fall is turned along the slope: a hit at 0.1 of a fall of 0.3 leaves 0.2 to
        // slide down. Grounded stays false, so the mover keeps slipping on later moves.
        const XMFLOAT3 rest{0, hit->Distance - down, 0};
        MoveResult ignored;
        Slide(world, rest - normal * Dot(rest, normal), SlideMode::Plain, ignored);
    }
}

} // namespace Engine
