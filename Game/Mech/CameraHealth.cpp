/*
 * Keeps the health of a cockpit's cameras by id and works out where each lens sits in the world.
 * Reset fills the list from the cockpit, and later calls look ids up in it, so a camera stays
 * unknown until then. The placement part holds no state: it finds the box that carries the camera
 * and goes from its centre along the view to just outside the wall.
 */
#include "Mech/CameraHealth.h"

#include "Mech/MechMath.h"
#include "Mech/MechState.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

const SectionBox* BoxOf(const CockpitCamera& camera, std::span<const SectionBox> boxes) {
    const SectionBox* own = nullptr;
    for (const SectionBox& box : boxes) {
        if (box.Section != camera.Section) continue;
        if (own) return &box;
        own = &box;
        // Other mounts take the first box. A shoulder camera looks on for a second and falls back
        // to the first if there is none.
        if (camera.Mount != "shoulder") break;
    }
    return own;
}

const CameraHealth::Entry* CameraHealth::Find(std::string_view id) const {
    const auto found = std::ranges::find(m_Cameras, id, &Entry::Id);
    return found == m_Cameras.end() ? nullptr : &*found;
}

void CameraHealth::Reset(const CockpitDef& cockpit) {
    m_Cameras.clear();
    for (const CockpitCamera& camera : cockpit.Cameras) {
        // At least 1, so that the divisions in Fraction and StateOf never meet a zero.
        const float full = std::max(1.0f, camera.Health);
        m_Cameras.push_back({camera.Id, full, full});
    }
}

float CameraHealth::Health(std::string_view id) const {
    const Entry* entry = Find(id);
    return entry ? entry->Now : -1;
}

float CameraHealth::Fraction(std::string_view id) const {
    const Entry* entry = Find(id);
    return entry ? entry->Now / entry->Full : 1;
}

void CameraHealth::SetHealth(std::string_view id, float value) {
    // Find returns a const entry, so its index is used to write to the list. An unknown id changes
    // nothing.
    if (const Entry* entry = Find(id))
        m_Cameras[static_cast<std::size_t>(entry - m_Cameras.data())].Now = std::clamp(value, 0.0f, entry->Full);
}

void CameraHealth::Damage(std::string_view id, float amount) {
    // A negative amount can't heal. For an unknown id the -1 from Health is harmless, because
    // SetHealth ignores that id.
    SetHealth(id, Health(id) - std::max(0.0f, amount));
}

CameraState CameraHealth::StateOf(std::string_view id) const {
    const Entry* entry = Find(id);
    if (!entry) return CameraState::Clear;
    if (entry->Now <= 0) return CameraState::Lost;
    // With a full health of 50 a camera is clear above 30, degraded from 30 down and lost at 0.
    return entry->Now / entry->Full <= kDegradedShare ? CameraState::Degraded : CameraState::Clear;
}

XMFLOAT3 ProjectIntoCamera(const MechState& mech, const CockpitCamera& camera, std::span<const SectionBox> boxes) {
    const XMMATRIX cabin = CockpitCabinTransform(mech);
    const auto turned = [&](const XMFLOAT3& v) {
        XMFLOAT3 result;
        // Transformed as a normal, so the cabin turns the vector but its position isn't added.
        XMStoreFloat3(&result, XMVector3TransformNormal(XMVectorSet(v.x, v.y, v.z, 0), cabin));
        return result;
    };
    const XMFLOAT3 direction = Engine::Normalize(turned(camera.Direction()));

    XMFLOAT3 position = mech.Position;
    if (const SectionBox* box = BoxOf(camera, boxes)) {
        // Out through the box's wall, in its own frame.
        const GroundVector flat{direction.x, direction.z};
        // The view split along the box's right, up and forward axes. The box turns about the
        // vertical alone, so the height needs no change.
        const float along[] = {flat.Dot(RightOf(box->YawDegrees)), direction.y, flat.Dot(ForwardOf(box->YawDegrees))};
        float exit = 1e9f;
        // The nearest wall along the view wins. Half extents of 1.3, 0.8 and 1.2 with a level view
        // straight ahead give 1.2, which puts the lens 1.25 from the centre. Axes that the view
        // hardly moves along are skipped to avoid dividing by nearly 0.
        for (int axis = 0; axis < 3; ++axis)
            if (std::abs(along[axis]) > 1e-5f)
                exit = std::min(exit, Engine::At(box->HalfExtents, axis) / std::abs(along[axis]));
        position = box->Centre + direction * (exit + 0.05f);
    }
    // The offset is given in cabin axes, so it is scaled and turned before it is added. If no box
    // carries the camera, it starts from the mech's position.
    return position + turned(camera.Offset * CockpitScale(mech));
}
