/*
 * Turns hits and blasts into damage to the zones of registered targets, and reports what came of
 * it. A direct hit goes from collider to hitbox to zone, and the facing is worked out from its
 * direction; a hit on an unregistered entity is passed to the receivers instead. A splash hit is
 * first shared out among the zones it reaches, and falls back to the touched zone if it reaches
 * none. Registrations hold plain pointers, so hitboxes and zone states must outlive them.
 */
#include "Gameplay/DamageSystem.h"

#include "Gameplay/Shot.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

// Hitboxes without a definition get 90 for both arcs.
HitArc FacingOf(const Hitboxes& hitboxes, const XMFLOAT3& direction, float* angle = nullptr) {
    const float front = hitboxes.Def ? hitboxes.Def->FrontArc : 90.0f;
    const float rear = hitboxes.Def ? hitboxes.Def->RearArc : 90.0f;
    return IsInsideArc(direction, hitboxes.Forward, hitboxes.Up, front, rear, angle);
}

} // namespace

// The distance from the point to the shape's surface, and 0 inside it. The point is moved into the
// shape's own space, so each case can work around the origin without rotation. Other kinds are
// measured to their centre.
float ShapeDistance(const CollisionShape& shape, const XMFLOAT3& position, const XMFLOAT4& rotation,
                    const XMFLOAT3& point) {
    const XMFLOAT3 local = ToLocal(Pose{position, rotation}, point);
    switch (shape.Kind) {
    case ShapeKind::Sphere:
        return std::max(0.0f, Length(local) - shape.Radius);
    case ShapeKind::Capsule: {
        // The nearest point on the capsule's axis, which runs along local y. With half height 1
        // and radius 0.5, a point at y = 3 on the axis is 2 from that point and so 1.5 from the
        // surface.
        const float nearest = std::clamp(local.y, -shape.HalfHeight, shape.HalfHeight);
        return std::max(0.0f, Length({local.x, local.y - nearest, local.z}) - shape.Radius);
    }
    case ShapeKind::Box:
        // Counts only what sticks out on each axis: for half extents of 1, the point (4, 5, 0)
        // leaves (3, 4, 0), a distance of 5.
        return Length({std::max(0.0f, std::fabs(local.x) - shape.HalfExtents.x),
                       std::max(0.0f, std::fabs(local.y) - shape.HalfExtents.y),
                       std::max(0.0f, std::fabs(local.z) - shape.HalfExtents.z)});
    default:
        return Length(local);
    }
}

// A second call for the same target replaces its entry, so a target has at most one and Find may
// stop at the first. With a null argument nothing is registered.
void DamageSystem::Register(Entity target, const Hitboxes* hitboxes, ZoneDamageState* zones, std::string name) {
    if (!target || !hitboxes || !zones) return;
    Registration registration{target, hitboxes, zones, std::move(name)};
    const auto existing = std::ranges::find(Registrations, target, &Registration::Target);
    if (existing != Registrations.end())
        *existing = std::move(registration);
    else
        Registrations.push_back(std::move(registration));
}

void DamageSystem::Unregister(Entity target) {
    std::erase_if(Registrations, [target](const Registration& registration) { return registration.Target == target; });
}

// The pointer leads into Registrations and is good only until that changes.
const DamageSystem::Registration* DamageSystem::Find(Entity target) const {
    const auto found = std::ranges::find(Registrations, target, &Registration::Target);
    return found == Registrations.end() ? nullptr : &*found;
}

void DamageSystem::ReceiveHit(const ProjectileHit& hit) {
    if (Find(hit.Target))
        Apply(hit);
    else
        for (DamageReceiver* receiver : Receivers) receiver->ReceiveHit(hit);
}

std::size_t DamageSystem::Apply(const ProjectileHit& hit) {
    const Registration* target = Find(hit.Target);
    // Written as !(x > 0) so that NaN is turned away too; a test for x <= 0 would let it pass.
    if (!target || !target->Zones->Def || !(hit.Damage > 0)) return 0;

    const HitboxInstance* struck = target->Hitboxes->FindCollider(hit.Collider);
    // With -1 a direct hit does nothing, but a splash can still reach other zones.
    const std::int32_t zone = struck ? struck->Zone : -1;

    // A blast that reaches no hitbox still hurts the one that the shot touched.
    const float radius = hit.Radius > 0 ? hit.Radius : hit.Shot ? hit.Shot->BlastRadius : 0.0f;
    if (hit.Splash && radius > 0) {
        // Without a shot the blast weakens in a straight line with distance.
        const float falloff = hit.Shot ? hit.Shot->BlastFalloff : 1.0f;
        const std::size_t zones =
            ApplySplash(hit.Target, hit.Origin, radius, hit.Damage, falloff, hit.DamageType, hit.Source, hit.Shot);
        if (zones > 0) return zones;
    }
    if (zone < 0) return 0;

    const XMFLOAT3 direction = NormalizeOr(hit.Direction, target->Hitboxes->Forward);
    float angle = 0;
    const HitArc facing = FacingOf(*target->Hitboxes, direction, &angle);
    DamageReport report = target->Zones->ApplyDamage(zone, hit.Damage, hit.DamageType, facing);
    report.Target = hit.Target;
    report.Splash = hit.Splash;
    report.Angle = angle;
    report.Point = hit.Point;
    report.Direction = direction;
    report.Source = hit.Source;
    report.Shot = hit.Shot;
    PushReport(report);
    return 1;
}

std::size_t DamageSystem::ApplySplash(Entity entity, const XMFLOAT3& centre, float radius, float damage, float falloff,
                                      std::uint8_t damageType, Entity source, const ShotDef* shot) {
    const Registration* target = Find(entity);
    if (!target || !target->Zones->Def || !(radius > 0) || !(damage > 0)) return 0;

    // The nearest hitbox of each zone decides the zone's share.
    const std::size_t zoneCount = target->Zones->Values.size();
    // Scratch members, reset by each call, so ApplySplash must not be entered again before its
    // last loop is done.
    m_ZoneWeights.assign(zoneCount, 0.0f);
    m_ZoneBest.assign(zoneCount, nullptr);
    for (const HitboxInstance& instance : target->Hitboxes->Instances) {
        // A negative zone becomes a huge number in this cast, so the one comparison with zoneCount
        // rejects it as well.
        const auto zone = static_cast<std::size_t>(instance.Zone);
        if (!instance.Collider || zone >= zoneCount) continue;
        const float distance = ShapeDistance(instance.Shape, instance.Position, instance.Rotation, centre);
        if (distance >= radius) continue;
        // For radius 10 and distance 5, a falloff of 1 gives 0.5, 2 gives 0.25, and 0 gives 1
        // everywhere inside. A negative falloff would make the weight grow with distance, hence
        // the lower limit.
        const float weight = std::pow(1.0f - distance / radius, std::max(0.0f, falloff));
        if (weight > m_ZoneWeights[zone]) {
            m_ZoneWeights[zone] = weight;
            m_ZoneBest[zone] = &instance;
        }
    }
    float sum = 0;
    for (const float weight : m_ZoneWeights) sum += weight;
    if (!(sum > 0)) return 0;

    std::size_t zones = 0;
    for (std::size_t i = 0; i < zoneCount; ++i) {
        if (!(m_ZoneWeights[i] > 0)) continue;
        const XMFLOAT3 direction = NormalizeOr(m_ZoneBest[i]->Position - centre, {0, -1, 0});
        float angle = 0;
        const HitArc facing = FacingOf(*target->Hitboxes, direction, &angle);
        // Dividing by the sum shares out the damage without changing its total: 90 with weights
        // 0.5 and 0.25 becomes 60 and 30. Distance therefore decides the split only, and a single
        // reached zone takes the full amount.
        DamageReport report = target->Zones->ApplyDamage(static_cast<std::int32_t>(i), damage * m_ZoneWeights[i] / sum,
                                                         damageType, facing);
        report.Target = entity;
        report.Splash = true;
        report.Angle = angle;
        report.Point = m_ZoneBest[i]->Position;
        report.Direction = direction;
        report.Source = source;
        report.Shot = shot;
        PushReport(report);
        ++zones;
    }
    return zones;
}

// Finds zone and facing for a query in the way Apply does, but deals no damage. Gives nothing for
// other layers, unregistered owners and hitboxes without a zone.
std::optional<ZoneHit> DamageSystem::ResolveHitbox(const QueryHit& query, const XMFLOAT3& direction) const {
    if (query.Layer != kLayerHitboxes) return {};
    const Registration* target = Find(query.Owner);
    if (!target) return {};
    const HitboxInstance* instance = target->Hitboxes->FindCollider(query.Collider);
    if (!instance || instance->Zone < 0) return {};
    const HitArc facing = FacingOf(*target->Hitboxes, NormalizeOr(direction, {0, 0, 1}));
    return ZoneHit{query.Owner, instance->Zone, facing, query.Collider, query.Point, query.Normal, query.Distance};
}

// Each report goes into both lists, but only Recent is cut here, from the front, so it keeps the
// newest kMaxRecent.
void DamageSystem::PushReport(const DamageReport& report) {
    Reports.push_back(report);
    Recent.push_back({report});
    while (Recent.size() > kMaxRecent) Recent.pop_front();
}

} // namespace Engine
