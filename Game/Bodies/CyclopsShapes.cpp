/*
 * Describes the Cyclops's solids as signed distance functions, negative inside, and meshes them
 * into the model. Each function joins, cuts or blends simple shapes, and a table pairs it with its
 * part, resolution and extents. BuildModel meshes the table in parallel, mirrors two left parts to
 * the right, sweeps the hoses along curves and finally counts the triangles. The mirrored parts
 * need their left originals first, and the count needs the finished parts.
 */
#include "Bodies/DistanceMesher.h"
#include "Bodies/DistanceShapes.h"

#include "Core/ParallelFor.h"

#include <numeric>

// The solids of the Cyclops, each in its own frame: metres of a 12 m mech, x across, y up, z forward.

namespace {

using namespace Shapes;

float Head(const V3& p) {
    float d = SmoothUnion(Ellipsoid(p, {1.05f, 0.95f, 1.15f}), RoundBox(p, {0.85f, 0.7f, 0.9f}, 0.4f), 0.3f);
    const float brow = RoundBox(p - V3{0, 0.4f, 0.55f}, {1.0f, 0.16f, 0.5f}, 0.12f);
    const float jaw = RoundBox(p - V3{0, -0.5f, 0.55f}, {0.6f, 0.28f, 0.45f}, 0.18f);
    const float crest = RoundBox(p - V3{0, 0.95f, -0.15f}, {0.07f, 0.4f, 0.6f}, 0.05f);
    // The brow and jaw melt into the skull, while the plain minimum leaves the crest with a sharp
    // seam.
    d = std::min(SmoothUnion(SmoothUnion(d, brow, 0.15f), jaw, 0.2f), crest);
    // The slot that the eye travels in.
    const float slot = std::max({std::abs(p.y - 0.05f) - 0.2f, -0.2f - p.z, 0.74f - std::sqrt(p.x * p.x + p.z * p.z)});
    // The negated slot is its outside, so the maximum carves it out of the head.
    return std::max(d, -slot);
}

float HeadTrack(const V3& p) {
    return RoundCylinder(p, 0.78f, 0.19f, 0.03f);
}

float Chest(const V3& p) {
    const float d = SmoothUnion(RoundBox(p, {1.25f, 1.45f, 1.5f}, 0.6f), Ellipsoid(p, {1.6f, 1.85f, 1.95f}), 0.4f);
    const float keel = RoundBox(p - V3{0, 0.2f, 1.7f}, {0.28f, 1.1f, 0.3f}, 0.14f);
    const float neck = RoundCylinder(p - V3{0, 1.65f, 0}, 1.0f, 0.35f, 0.15f);
    return SmoothUnion(SmoothUnion(d, keel, 0.2f), neck, 0.3f);
}

float FlankLeft(const V3& p) {
    const float d = SmoothUnion(RoundBox(p, {0.85f, 1.3f, 1.4f}, 0.55f), Ellipsoid(p, {1.1f, 1.65f, 1.8f}), 0.4f);
    // The raised block sits at negative x, the outer side of the left flank, and the mirrored copy
    // carries it to the right.
    return SmoothUnion(d, RoundBox(p - V3{-0.55f, 0.9f, 0.6f}, {0.4f, 0.35f, 0.7f}, 0.15f), 0.25f);
}

float Collar(const V3& p) {
    return RoundCylinder(p, 1.25f, 0.22f, 0.1f);
}

float Pack(const V3& p) {
    float d = RoundBox(p, {1.45f, 1.35f, 0.62f}, 0.32f);
    // Three ribs cross the rear face. Each is blended into the result so far, which keeps the
    // joins soft.
    for (const float y : {-0.6f, 0.0f, 0.6f})
        d = SmoothUnion(d, RoundBox(p - V3{0, y, -0.6f}, {1.3f, 0.12f, 0.12f}, 0.08f), 0.1f);
    return d;
}

float Thruster(const V3& p) {
    // The cone widens from 0.36 to 0.52 towards negative z, so the thruster opens to the rear
    // before it is tilted into place.
    return std::min(RoundCylinderZ(p - V3{0, 0, 0.25f}, 0.38f, 0.25f, 0.08f),
                    CappedCone(p, {0, 0, 0.1f}, {0, 0, -0.55f}, 0.36f, 0.52f));
}

float Pelvis(const V3& p) {
    return SmoothUnion(RoundBox(p, {1.6f, 0.58f, 1.25f}, 0.36f),
                       RoundBox(p - V3{0, 0, 1.1f}, {0.5f, 0.42f, 0.25f}, 0.12f), 0.15f);
}

float FrontSkirt(const V3& p) {
    return SmoothUnion(RoundBox(p, {1.15f, 0.85f, 0.3f}, 0.2f),
                       RoundBox(p - V3{0, 0.1f, 0.3f}, {0.5f * 1.15f, 0.55f * 0.85f, 0.1f}, 0.08f), 0.1f);
}

float RearSkirt(const V3& p) {
    return RoundBox(p, {1.1f, 0.75f, 0.3f}, 0.2f);
}

float SideSkirtLeft(const V3& p) {
    return SmoothUnion(RoundBox(p, {0.32f, 0.95f, 1.2f}, 0.22f),
                       RoundBox(p - V3{-0.3f, 0.1f, 0}, {0.1f, 0.5f, 0.7f}, 0.08f), 0.1f);
}

float SpikedPauldron(const V3& p) {
    // The directions are worked out once and shared by later calls. Initialising a local static is
    // thread-safe, which matters because the mesher may run on several workers.
    static const std::array<V3, 3> spikes = {UnitOrUp({-0.85f, 0.25f, 0.55f}), UnitOrUp({-0.85f, 0.25f, -0.55f}),
                                             UnitOrUp({-0.6f, 0.85f, 0})};
    float d = SmoothUnion(RoundBox(p, {0.9f, 0.7f, 1.0f}, 0.45f), Ellipsoid(p, {1.15f, 0.95f, 1.3f}), 0.35f);
    // Each spike starts inside the body at 0.5 and narrows from 0.28 to 0.03 at 2.2 along its
    // direction, so its root is buried and leaves no gap.
    for (const V3& spike : spikes) d = SmoothUnion(d, CappedCone(p, spike * 0.5f, spike * 2.2f, 0.28f, 0.03f), 0.12f);
    return d;
}

float ShieldPauldron(const V3& p) {
    return SmoothUnion(RoundBox(p, {0.85f, 0.65f, 0.95f}, 0.4f), Ellipsoid(p, {1.0f, 0.9f, 1.2f}), 0.35f);
}

float ShieldPlate(const V3& p) {
    // The plate is a unit cube because AddShieldPlate scales it to the real size; another size
    // here would change that result. The boss reaches x 0.55 and so stands 0.05 proud of the outer
    // face.
    return SmoothUnion(RoundBox(p, {0.5f, 0.5f, 0.5f}, 0.04f),
                       RoundBox(p - V3{0.4f, 0, 0}, {0.15f, 0.28f, 0.28f}, 0.06f), 0.06f);
}

float UpperArm(const V3& p) {
    return SmoothUnion(RoundBox(p - V3{0, 0.3f, 0}, {0.55f, 0.45f, 0.7f}, 0.25f), RoundCylinderZ(p, 0.6f, 0.95f, 0.3f),
                       0.3f);
}

float JointRoll(const V3& p) {
    return RoundCylinderX(p, 0.5f, 0.55f, 0.14f);
}

float Forearm(const V3& p) {
    const float d = SmoothUnion(Ellipsoid(p, {0.78f, 0.8f, 1.15f}), RoundBox(p, {0.72f, 0.74f, 1.0f}, 0.34f), 0.3f);
    return SmoothUnion(d, RoundCylinderZ(p - V3{0, 0, -0.8f}, 0.82f, 0.16f, 0.08f), 0.12f);
}

float Fist(const V3& p) {
    float d = RoundBox(p, {0.4f, 0.46f, 0.34f}, 0.15f);
    for (const float x : {-0.26f, -0.09f, 0.09f, 0.26f}) d = SmoothUnion(d, Sphere(p, {x, 0.2f, 0.3f}, 0.11f), 0.08f);
    return d;
}

float MachineGun(const V3& p) {
    const float receiver = RoundBox(p, {0.27f, 0.34f, 0.9f}, 0.07f);
    const float barrel = Capsule(p, {0, 0.08f, 0.6f}, {0, 0.08f, 2.3f}, 0.13f);
    const float muzzle = RoundCylinderZ(p - V3{0, 0.08f, 2.3f}, 0.19f, 0.2f, 0.04f);
    const float rail = RoundBox(p - V3{0, 0.44f, -0.1f}, {0.08f, 0.14f, 0.45f}, 0.05f);
    const float stock = RoundBox(p - V3{0, -0.2f, -1.15f}, {0.18f, 0.24f, 0.4f}, 0.06f);
    const float grip = RoundBox(p - V3{0, -0.55f, -0.35f}, {0.11f, 0.3f, 0.16f}, 0.05f);
    // The gun's pieces are joined without blending, so they keep hard edges where they meet.
    return std::min({receiver, barrel, muzzle, rail, stock, grip});
}

float Drum(const V3& p) {
    return SmoothUnion(RoundCylinderX(p, 0.62f, 0.2f, 0.07f), RoundCylinderX(p - V3{0.12f, 0, 0}, 0.4f, 0.16f, 0.05f),
                       0.08f);
}

float AxeBlade(const V3& p) {
    // It tapers towards its edge.
    const float half = 0.1f - 0.07f * std::clamp((p.x + 0.65f) / 1.3f, 0.0f, 1.0f);
    return std::max(RoundBox(p, {0.65f, 0.09f, 0.58f}, 0.04f), std::abs(p.y) - half);
}

float AxeBack(const V3& p) {
    return RoundBox(p, {0.26f, 0.17f, 0.24f}, 0.06f);
}

float Thigh(const V3& p) {
    const float d = SmoothUnion(RoundCylinder(p, 0.72f, 1.3f, 0.35f),
                                RoundBox(p - V3{0, 0.1f, 0.45f}, {0.6f, 1.05f, 0.45f}, 0.28f), 0.3f);
    return SmoothUnion(d, Ellipsoid(p - V3{0, 0.9f, 0}, {0.85f, 0.6f, 0.9f}), 0.3f);
}

float Calf(const V3& p) {
    // Subtracting 0.1 from the distance grows the cone by that much in all directions and rounds
    // its rims.
    const float d = SmoothUnion(CappedCone(p, {0, 1.15f, 0}, {0, -1.15f, 0}, 0.95f, 0.58f) - 0.1f,
                                RoundBox(p - V3{0, 0.15f, 0.6f}, {0.5f, 1.0f, 0.3f}, 0.22f), 0.25f);
    // The ellipsoid behind the axis forms the muscle of the calf; the box in front forms the shin.
    return SmoothUnion(d, Ellipsoid(p - V3{0, 0.5f, -0.5f}, {0.65f, 0.8f, 0.55f}), 0.3f);
}

float Foot(const V3& p) {
    const float sole = SmoothUnion(RoundBox(p - V3{0, 0.25f, 0.2f}, {0.8f, 0.25f, 1.25f}, 0.14f),
                                   Ellipsoid(p - V3{0, 0.32f, 1.25f}, {0.75f, 0.32f, 0.55f}), 0.15f);
    return SmoothUnion(sole, RoundBox(p - V3{0, 0.6f, -0.1f}, {0.5f, 0.38f, 0.55f}, 0.16f), 0.2f);
}

// A part that is evaluated as a distance field. Rounded picks the sphere or the cube that replaces
// a missing mesh, and Origin shifts the region for solids that aren't centred on their frame, such
// as the foot, whose sole starts at y 0.
struct FieldRecipe {
    CyclopsPartId Id;
    const char* Name;
    DistanceFunction Shape;
    int Resolution;
    V3 HalfExtents;
    bool Rounded = true;
    V3 Origin{};
};

// The ids must differ, since workers write to the slots they name at the same time. The right
// flank, the right side skirt and the hoses are absent here because BuildModel makes them
// separately: 25 entries, 2 mirrored parts and 6 hoses fill the 33 slots.
constexpr FieldRecipe kFieldParts[] = {
    {CyclopsPartId::Head, "Head", Head, 20, {1.1f, 1.2f, 1.2f}},
    {CyclopsPartId::HeadTrack, "HeadTrack", HeadTrack, 10, {0.8f, 0.25f, 0.8f}},
    {CyclopsPartId::Chest, "Chest", Chest, 20, {1.6f, 1.9f, 2.0f}},
    {CyclopsPartId::FlankLeft, "FlankLeft", FlankLeft, 16, {1.1f, 1.7f, 1.8f}},
    {CyclopsPartId::Collar, "Collar", Collar, 12, {1.3f, 0.3f, 1.3f}},
    {CyclopsPartId::Pack, "Pack", Pack, 12, {1.5f, 1.4f, 0.8f}, false},
    {CyclopsPartId::Thruster, "Thruster", Thruster, 10, {0.55f, 0.55f, 0.7f}},
    {CyclopsPartId::Pelvis, "Pelvis", Pelvis, 12, {1.6f, 0.7f, 1.3f}, false},
    {CyclopsPartId::FrontSkirt, "FrontSkirt", FrontSkirt, 10, {1.2f, 0.9f, 0.4f}, false},
    {CyclopsPartId::RearSkirt, "RearSkirt", RearSkirt, 8, {1.1f, 0.8f, 0.4f}, false},
    {CyclopsPartId::SideSkirtLeft, "SideSkirtLeft", SideSkirtLeft, 10, {0.4f, 1.0f, 1.2f}, false},
    {CyclopsPartId::SpikedPauldron, "SpikedPauldron", SpikedPauldron, 20, {1.6f, 1.4f, 1.5f}},
    {CyclopsPartId::ShieldPauldron, "ShieldPauldron", ShieldPauldron, 14, {1.0f, 0.9f, 1.2f}},
    {CyclopsPartId::ShieldPlate, "ShieldPlate", ShieldPlate, 10, {0.6f, 0.5f, 0.5f}, false},
    {CyclopsPartId::UpperArm, "UpperArm", UpperArm, 12, {0.65f, 0.75f, 1.0f}},
    {CyclopsPartId::JointRoll, "JointRoll", JointRoll, 10, {0.6f, 0.5f, 0.5f}},
    {CyclopsPartId::Forearm, "Forearm", Forearm, 14, {0.85f, 0.85f, 1.2f}},
    {CyclopsPartId::Fist, "Fist", Fist, 10, {0.45f, 0.5f, 0.45f}},
    {CyclopsPartId::MachineGun, "MachineGun", MachineGun, 16, {0.3f, 0.5f, 2.5f}, false},
    {CyclopsPartId::Drum, "Drum", Drum, 12, {0.35f, 0.65f, 0.65f}},
    {CyclopsPartId::AxeBlade, "AxeBlade", AxeBlade, 10, {0.7f, 0.12f, 0.6f}, false},
    {CyclopsPartId::AxeBack, "AxeBack", AxeBack, 6, {0.3f, 0.2f, 0.3f}, false},
    {CyclopsPartId::Thigh, "Thigh", Thigh, 16, {0.9f, 1.4f, 1.0f}},
    {CyclopsPartId::Calf, "Calf", Calf, 16, {1.0f, 1.4f, 1.1f}},
    {CyclopsPartId::Foot, "Foot", Foot, 14, {0.9f, 0.8f, 1.5f}, true, {0, 0.4f, 0.2f}},
};

struct HoseRecipe {
    CyclopsPartId Left, Right;
    const char *LeftName, *RightName;
    V3 P0, P1, P2; ///< Of the right hose.
    float Radius;
    int Ribs;

    // A side of 1 gives the stored curve and -1 its mirror image: a start at x 0.35 moves to
    // -0.35, with y and z unchanged.
    HoseCurve Curve(float side) const {
        return {{P0.x * side, P0.y, P0.z}, {P1.x * side, P1.y, P1.z}, {P2.x * side, P2.y, P2.z}};
    }
};

// In the upper body's frame.
constexpr HoseRecipe kHoses[] = {
    {CyclopsPartId::ChinHoseLeft,
     CyclopsPartId::ChinHoseRight,
     "ChinHoseLeft",
     "ChinHoseRight",
     {0.35f, 3.85f, 1.3f},
     {0.8f, 3.5f, 2.05f},
     {1, 2.85f, 1.85f},
     0.17f,
     6},
    {CyclopsPartId::ChestHoseLeft,
     CyclopsPartId::ChestHoseRight,
     "ChestHoseLeft",
     "ChestHoseRight",
     {0.45f, 2.9f, 1.95f},
     {1.65f, 2.5f, 2.4f},
     {2.15f, 1.2f, 1.25f},
     0.21f,
     8},
    {CyclopsPartId::WaistHoseLeft,
     CyclopsPartId::WaistHoseRight,
     "WaistHoseLeft",
     "WaistHoseRight",
     {0.9f, 0.25f, 1.45f},
     {2.15f, 0.35f, 1.0f},
     {2.05f, 0.2f, -1.2f},
     0.2f,
     8},
};

} // namespace

CyclopsModelData BuildModel() {
    CyclopsModelData model;
    const auto partOf = [&model](CyclopsPartId id) -> CyclopsPart& {
        return model.Parts[static_cast<std::size_t>(id)];
    };

    // The work is split by part. The workers share the model without a lock because each recipe
    // touches just its own slot of an array that doesn't change size.
    Engine::ParallelFor("Cyclops model", static_cast<int>(std::size(kFieldParts)), 1, [&](int first, int end) {
        for (int i = first; i < end; ++i) {
            const FieldRecipe& recipe = kFieldParts[i];
            partOf(recipe.Id) = MakeFieldPart(recipe.Name, recipe.Shape, recipe.HalfExtents, recipe.Resolution,
                                              recipe.Rounded, recipe.Origin);
        }
    });
    // Mirroring reuses the finished left mesh, so the shape isn't evaluated again and both sides
    // match.
    partOf(CyclopsPartId::FlankRight) = MirrorPart(model[CyclopsPartId::FlankLeft], "FlankRight");
    partOf(CyclopsPartId::SideSkirtRight) = MirrorPart(model[CyclopsPartId::SideSkirtLeft], "SideSkirtRight");
    for (const HoseRecipe& hose : kHoses) {
        partOf(hose.Left) = MakeHosePart(hose.LeftName, hose.Curve(-1), hose.Radius, hose.Ribs);
        partOf(hose.Right) = MakeHosePart(hose.RightName, hose.Curve(1), hose.Radius, hose.Ribs);
    }

    // The start value makes the sum 64 bits wide, as std::accumulate takes its type from it. Three
    // indices form a triangle.
    model.Triangles =
        std::accumulate(model.Parts.begin(), model.Parts.end(), std::uint64_t{0},
                        [](std::uint64_t sum, const CyclopsPart& part) { return sum + part.Indices.size() / 3; });
    return model;
}
