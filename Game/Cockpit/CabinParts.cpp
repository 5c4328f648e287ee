/*
 * Builds cabin parts out of scaled boxes and balls and appends them to m_Parts. Boxes and balls
 * given by centre and size go through Place; beams and links given by two end points go through
 * AddBetween, which works out their axes. Both ways end in Add, which moves the part from the
 * cabin's current frame into the world and sets its material, so m_Frame and m_Reflectivity must
 * be set beforehand.
 */
#include "Cockpit/CabinParts.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr float kGlassReflectivity = 0.2f; // of whatever glows
constexpr float kBead = 0.06f;             // a ball up to this size has too many triangles for its little shadow

XMMATRIX Place(const XMFLOAT3& centre, const XMFLOAT3& size) {
    return XMMatrixScaling(size.x, size.y, size.z) * XMMatrixTranslation(centre.x, centre.y, centre.z);
}

} // namespace

GreyboxPart& CabinParts::Add(int mesh, FXMMATRIX place, const CabinSurface& surface) {
    GreyboxPart& part = AddGreyboxPart(m_Parts);
    part.Mesh = mesh;
    XMMATRIX world = place * m_Frame;
    // A face's own space is mirrored, which would turn the mesh inside out. Boxes and balls look the same either way.
    if (XMVectorGetX(XMVector3Dot(XMVector3Cross(world.r[0], world.r[1]), world.r[2])) < 0)
        world.r[2] = XMVectorNegate(world.r[2]);
    XMStoreFloat4x4(&part.World, world);
    part.Color = surface.Color;
    part.Reflectivity = surface.Glow > 0 ? kGlassReflectivity : m_Reflectivity;
    part.Emission = surface.Glow;
    part.Roughness = surface.Roughness;
    // Glowing parts cast no shadow.
    part.CastsShadows = surface.Glow <= 0;
    part.SceneStatic = false;
    return part;
}

void CabinParts::AddBox(const XMFLOAT3& centre, const XMFLOAT3& size, const CabinSurface& surface) {
    Add(kBox, Place(centre, size), surface);
}

void CabinParts::AddBall(const XMFLOAT3& centre, const XMFLOAT3& size, const CabinSurface& surface) {
    GreyboxPart& part = Add(kBall, Place(centre, size), surface);
    // This can take the shadow away but not give it back to a glowing ball.
    part.CastsShadows = part.CastsShadows && std::max({size.x, size.y, size.z}) > kBead;
}

void CabinParts::AddBeam(const XMFLOAT3& from, const XMFLOAT3& to, float thickness, const CabinSurface& surface,
                         const XMFLOAT3& reference) {
    AddBetween(kBox, from, to, thickness, 0, reference, surface);
}

void CabinParts::AddLink(const XMFLOAT3& from, const XMFLOAT3& to, float thickness, const CabinSurface& surface) {
    // The overlap stretches the ball to 1.4 times the distance, so each rounded end reaches 0.2 of
    // it past its point.
    AddBetween(kBall, from, to, thickness, 0.4f * Engine::Length(to - from), {0, 1, 0}, surface);
}

void CabinParts::AddBetween(int mesh, const XMFLOAT3& from, const XMFLOAT3& to, float thickness, float overlap,
                            const XMFLOAT3& reference, const CabinSurface& surface) {
    const XMFLOAT3 along = to - from;
    const float length = Engine::Length(along);
    // Points that nearly coincide have no direction, and the division below would blow up, so no
    // part is added.
    if (length < 0.0001f) return;
    const XMFLOAT3 axis = along * (1 / length);
    // An axis within about 18 degrees of the reference gives a poor cross product, or none, so
    // world z steps in.
    const bool parallel = std::abs(Engine::Dot(axis, reference)) > 0.95f;
    const XMFLOAT3 side = Engine::Normalize(Engine::Cross(axis, parallel ? XMFLOAT3{0, 0, 1} : reference));
    // The mesh's y runs along the line and carries the length; x and z carry the thickness. The
    // part is centred between the points, so the overlap is shared by both ends.
    const XMFLOAT3 x = side * thickness, y = along + axis * overlap, z = Engine::Cross(side, axis) * thickness;
    const XMFLOAT3 middle = (from + to) * 0.5f;
    Add(mesh, {XMLoadFloat3(&x), XMLoadFloat3(&y), XMLoadFloat3(&z), XMVectorSet(middle.x, middle.y, middle.z, 1)},
        surface);
}
