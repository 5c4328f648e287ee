/*
 * Turns armour shapes into meshes in the renderer and keeps each for later use. UploadPlates has
 * to find the texture sheet first; until then PlateMesh returns no mesh. PlateMesh looks up a
 * shape and size in a shared table, and on a miss UploadShape runs the shape function four times,
 * once for each level of detail. The functions in Plates describe a shape as a chain of blocks and
 * drums scaled from the size they get. Their first solid should stand for the whole, as it alone
 * is left at the farthest level.
 */
#include "Bodies/Plates.h"

#include "Bodies/PlateMesher.h"

#include "Assets/TextureImport.h"
#include "Core/Paths.h"
#include "Mech/GameLog.h"
#include "Renderer/Renderer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <tuple>

using DirectX::XMFLOAT3;

// ---- The meshes ----------------------------------------------------------------------------------------------------

namespace {

/// A shape and its size in millimetres.
using PlateKey = std::tuple<PlateShape, int, int, int>;

// The renderer pointer doubles as the sign that plates are ready: it is set only once the sheet
// was found. It is not owned, so ForgetPlates has to run before the renderer goes away.
struct UploadedPlates {
    Engine::Renderer* Renderer = nullptr;
    std::int32_t Texture = -1;
    std::map<PlateKey, Engine::MeshHandle> Meshes;
};
// No lock guards this, so the functions below must not run on two threads at once.
UploadedPlates g_Plates;

// The shape runs once for each level, so it has to depend on nothing but the mesher and the size,
// or the levels would not match.
Engine::MeshHandle UploadShape(PlateShape shape, const XMFLOAT3& size) {
    const auto upload = [&](int level) {
        PlateMesher mesher(level);
        shape(mesher, size);
        return g_Plates.Renderer->QueueMesh(mesher.GetVertices(), mesher.GetIndices(), "Plate");
    };
    const Engine::MeshHandle mesh = upload(0);
    // The last is 0.4 m off, but it lacks the dark joints, which are seen from twice as far.
    const Engine::MeshLevel levels[] = {{upload(1), 0.04f}, {upload(2), 0.12f}, {upload(3), 0.8f}};
    // Ties the coarser meshes to the first one, so the caller needs a single handle for all four.
    g_Plates.Renderer->SetMeshLods(mesh, levels);
    return mesh;
}

} // namespace

// Does nothing while a renderer is set. After a missing sheet none is set, so a later call tries
// again.
void UploadPlates(Engine::Renderer& renderer) {
    if (g_Plates.Renderer) return;
    std::optional<Engine::TextureData> sheet = Engine::ImportTexture(Engine::FindAssetPath("Models/Plating.png"));
    if (!sheet) {
        WarnGame("Models/Plating.png is missing: mechs show their plain boxes");
        return;
    }
    g_Plates.Texture = static_cast<std::int32_t>(
        renderer.QueueTexture(std::move(*sheet), "Plating", Engine::TextureResidency::Resident));
    // Comes last, because the other functions take it to mean that the texture index is there too.
    g_Plates.Renderer = &renderer;
}

// Drops the handles along with the pointer, so a handle of the old renderer is never given out for
// a new one. UploadPlates may then be called afresh.
void ForgetPlates() {
    g_Plates = {};
}

Engine::MeshHandle PlateMesh(PlateShape shape, const XMFLOAT3& size) {
    if (!g_Plates.Renderer) return Engine::kNoMesh;
    const auto millimetres = [](float metres) { return static_cast<int>(std::lround(metres * 1000)); };
    // Whole millimetres make a stable key where floats might differ in the last digit: 1.2341 and
    // 1.2344 both give 1234 and share the mesh built for whichever came first.
    const PlateKey key{shape, millimetres(size.x), millimetres(size.y), millimetres(size.z)};
    const auto found = g_Plates.Meshes.find(key);
    if (found != g_Plates.Meshes.end()) return found->second;
    // The right side runs before the table makes its entry, so an upload that throws leaves no
    // empty handle behind.
    return g_Plates.Meshes[key] = UploadShape(shape, size);
}

// True once the sheet is found, even before a single mesh is built.
bool HasPlates() {
    return g_Plates.Renderer;
}

// Gives -1 while no sheet is loaded.
std::int32_t PlateTexture() {
    return g_Plates.Texture;
}

// ---- The shapes ----------------------------------------------------------------------------------------------------

namespace Plates {

using enum Finish;

// Also the farthest level of shapes whose own first solid would not fill the size.
void Plain(PlateMesher& mesher, const XMFLOAT3& size) {
    mesher.Add(PlateBlock{.Size = size, .Bevel = 0.07f});
}

void Chest(PlateMesher& mesher, const XMFLOAT3& s) {
    // Half sizes: places are given in these, from the middle outwards, while Size takes full
    // lengths. A block of 0.18 * s.z centred on 0.86 * d thus runs from 0.68 to 1.04 of d.
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The names in the braces pick the overload: Centre or Size means a block, From a drum. They
    // have to follow the order in which the struct declares them, and what is left out takes its
    // default.
    mesher
        .Add({.Centre = {0, 0, -0.05f * d}, .Size = {s.x, s.y * 0.97f, s.z * 0.92f}, .Bevel = 0.1f, .Top = {1, 0.84f}})
        .Add({.Centre = {0, 0.4f * h, 0.86f * d},
              .Size = {s.x * 0.84f, s.y * 0.48f, 0.18f * s.z},
              .Pitch = -10}) // the glacis
        .Add({.Centre = {0, -0.45f * h, 0.9f * d}, .Size = {s.x * 0.7f, s.y * 0.3f, 0.1f * s.z}, .Face = Grille})
        .Add({.Centre = {0, -0.86f * h, 0.6f * d}, .Size = {s.x * 0.8f, s.y * 0.12f, s.z * 0.3f}, .Skin = Metal})
        .Add({.Centre = {0, 0.1f * h, -d}, .Size = {s.x * 0.84f, s.y * 0.62f, 0.12f * s.z}, .Back = Grille})
        .Add({.From = {0, 0.94f * h, -0.25f * d}, .To = {0, 1.03f * h, -0.25f * d}, .Radius = 0.6f * w, .End = Hatch});
}

// Far off it becomes the plain box, because the first block covers just -0.5 to 0.94 of h and
// would leave the lower part missing.
void RightFlank(PlateMesher& mesher, const XMFLOAT3& s) {
    if (mesher.IsFar()) return Plain(mesher, s);
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The second block widens upwards to meet the first: 0.66 * 1.4 = 0.92 of the width and 0.6 *
    // 1.45 = 0.87 of the depth. They overlap by 0.05 of h, so no gap shows. Thicknesses given as
    // bare numbers are metres and do not grow with the size.
    mesher
        .Add({.Centre = {-0.04f * s.x, 0.22f * h, -0.03f * d},
              .Size = {s.x, s.y * 0.72f, s.z * 0.92f},
              .Bevel = 0.12f,
              .Top = {0.86f, 0.8f}})
        .Add({.Centre = {-0.13f * s.x, -0.72f * h, -0.03f * d},
              .Size = {s.x * 0.66f, s.y * 0.27f, s.z * 0.6f},
              .Bevel = 0.1f,
              .Top = {1.4f, 1.45f}}) // towards the waist
        .Add({.Centre = {0.88f * w, 0.2f * h, 0}, .Size = {0.24f, s.y * 0.5f, s.z * 0.7f}, .Bevel = 0.08f, .Roll = 3})
        .Add({.Centre = {0.86f * w, -0.42f * h, 0.1f * d}, .Size = {0.3f, 0.3f, s.z * 0.5f}, .Skin = Metal})
        .Add({.Centre = {0, 0.36f * h, 0.84f * d},
              .Size = {s.x * 0.7f, s.y * 0.3f, 0.16f * s.z},
              .Pitch = -8,
              .Face = Grille})
        .Add({.From = {0.05f * w, -0.42f * h, 0.8f * d},
              .To = {0.05f * w, -0.42f * h, 0.99f * d},
              .Radius = 0.26f * s.x / 1.6f,
              .End = Lens})
        .Add({.From = {0, 0.3f * h, -0.8f * d},
              .To = {0, 0.42f * h, -1.12f * d},
              .Radius = 0.2f * s.x,
              .EndRadius = 0.24f * s.x,
              .End = Tube})
        .Add({.From = {0, -0.25f * h, -0.8f * d},
              .To = {0, -0.13f * h, -1.12f * d},
              .Radius = 0.2f * s.x,
              .EndRadius = 0.24f * s.x,
              .End = Tube});
}

// Mirror turns over all that the mesher holds, so this needs an empty one, as UploadShape
// provides. It mirrors the vertices afterwards, so a change to the right flank carries over by
// itself.
void LeftFlank(PlateMesher& mesher, const XMFLOAT3& size) {
    RightFlank(mesher, size);
    mesher.Mirror();
}

void Cabin(PlateMesher& mesher, const XMFLOAT3& s) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The lean sets the upper side back by a twentieth of the depth. The two thin drums at the end
    // stand on the right alone, since they use Add and not AddPair; they rise to 2.6 and 1.7 of h,
    // well above the given size.
    mesher
        .Add({.Centre = {0, -0.06f * h, -0.06f * d},
              .Size = {s.x * 0.94f, s.y * 0.9f, s.z * 0.9f},
              .Bevel = 0.12f,
              .Top = {0.78f, 0.72f},
              .Lean = -0.05f * s.z})
        .Add({.Centre = {0, 0.12f * h, 0.78f * d}, .Size = {s.x * 0.9f, s.y * 0.46f, s.z * 0.22f}})
        .Add({.Centre = {0, 0.68f * h, 0.72f * d},
              .Size = {s.x * 0.94f, s.y * 0.13f, s.z * 0.36f},
              .Pitch = 7}) // the brow
        .Add({.Centre = {0, -0.66f * h, 0.76f * d}, .Size = {s.x * 0.5f, s.y * 0.28f, s.z * 0.24f}, .Face = Grille})
        .Add({.Centre = {0, 0.1f * h, -0.96f * d}, .Size = {s.x * 0.55f, s.y * 0.5f, s.z * 0.14f}, .Back = Grille})
        .AddPair(PlateDrum{
            .From = {0.84f * w, 0, -0.16f * d}, .To = {1.06f * w, 0, -0.16f * d}, .Radius = 0.27f * s.y, .End = Hatch})
        .Add({.From = {0.6f * w, 0.5f * h, -0.6f * d},
              .To = {0.7f * w, 2.6f * h, -0.9f * d},
              .Radius = 0.05f,
              .EndRadius = 0.02f,
              .Sides = 5})
        .Add({.From = {0.36f * w, 0.5f * h, -0.6f * d},
              .To = {0.38f * w, 1.7f * h, -0.7f * d},
              .Radius = 0.045f,
              .EndRadius = 0.03f,
              .Sides = 5});
}

void Launcher(PlateMesher& mesher, const XMFLOAT3& s) {
    // The first block fills the whole size, so the farthest level needs no case of its own.
    mesher.Add({.Size = s, .Bevel = 0.08f})
        .Add({.Centre = {0, 0.52f * s.y, -0.1f * s.z}, .Size = {s.x * 0.3f, 0.1f, s.z * 0.7f}, .Skin = Metal})
        .Add({.Centre = {0, 0, -0.52f * s.z}, .Size = {s.x * 0.7f, s.y * 0.6f, 0.12f}, .Back = Hazard});
    for (int row = 0; row < 2; ++row)
        for (int column = 0; column < 3; ++column) {
            // Columns sit at -0.3, 0 and 0.3 of the width, rows at -0.21 and 0.21 of the height.
            // With a radius of 0.13 of the width, neighbours in a row keep 0.04 apart. A launcher
            // lower than about 0.62 of its width would make the rows touch.
            const float x = static_cast<float>(column - 1) * 0.3f * s.x,
                        y = (static_cast<float>(row) - 0.5f) * 0.42f * s.y;
            // Starts inside the block, whose front is at 0.5 * s.z, so the rear cap is hidden and
            // the mouth stands 0.04 of the length proud.
            mesher.Add({.From = {x, y, 0.45f * s.z},
                        .To = {x, y, 0.54f * s.z},
                        .Radius = 0.13f * s.x,
                        .End = Tube,
                        .Sides = 8});
        }
}

void Sleeve(PlateMesher& mesher, const XMFLOAT3& s) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The flare brings the front to the full size: 0.82 * 1.22 is 1. The drum lies across, from
    // left to right, so its End picture shows on the right and its Skin on the left. The metal
    // block, from -0.66 to 0.06 of d, bridges the gap between the two.
    mesher
        .Add({.Centre = {0, 0, 0.36f * d},
              .Size = {s.x * 0.82f, s.y * 0.82f, s.z * 0.58f},
              .Bevel = 0.1f,
              .Front = {1.22f, 1.22f}})
        .Add({.From = {-1.05f * w, 0.1f * h, -0.68f * d},
              .To = {1.05f * w, 0.1f * h, -0.68f * d},
              .Radius = 0.6f * s.y,
              .End = Hatch,
              .Sides = 12})
        .Add({.Centre = {0, 0, -0.3f * d}, .Size = {s.x * 0.62f, s.y * 0.62f, s.z * 0.36f}, .Skin = Metal})
        .AddPair(PlateBlock{.Centre = {0.96f * w, 0, 0.34f * d}, .Size = {0.14f, s.y * 0.5f, s.z * 0.4f}});
}

namespace {

// Both arms share this and differ in the mouth alone, so they keep the same outline.
void AddArm(PlateMesher& mesher, const XMFLOAT3& s, Finish mouth) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The armour ends at 0.68 of d and the barrel starts at 0.6, inside it, so its rear cap stays
    // out of sight. The next drum is a collar round the barrel, 0.07 of the width thicker.
    mesher
        .Add({.Centre = {0, 0, 0.24f * d},
              .Size = {s.x * 0.96f, s.y * 0.96f, s.z * 0.44f},
              .Bevel = 0.1f,
              .Front = {0.84f, 0.84f}})
        .Add({.From = {-1.05f * w, 0.1f * h, -0.68f * d},
              .To = {1.05f * w, 0.1f * h, -0.68f * d},
              .Radius = 0.56f * s.y,
              .End = Hatch,
              .Sides = 12})
        .Add({.Centre = {0, 0, -0.3f * d}, .Size = {s.x * 0.66f, s.y * 0.66f, s.z * 0.3f}, .Skin = Metal})
        .AddPair(PlateBlock{.Centre = {0.98f * w, 0.1f * h, 0.2f * d}, .Size = {0.12f, s.y * 0.56f, s.z * 0.3f}})
        .Add({.Centre = {0, 0.98f * h, 0.16f * d}, .Size = {s.x * 0.36f, 0.14f, s.z * 0.3f}, .Skin = Metal})
        .Add({.From = {0, 0.05f * h, 0.6f * d}, .To = {0, 0.05f * h, d}, .Radius = 0.24f * s.x, .End = mouth})
        .Add({.From = {0, 0.05f * h, 0.76f * d}, .To = {0, 0.05f * h, 0.86f * d}, .Radius = 0.31f * s.x})
        .Add({.From = {0, -0.8f * h, -0.1f * d}, .To = {0, -0.7f * h, 0.8f * d}, .Radius = 0.1f * s.x, .Sides = 6});
}

} // namespace

void GunArm(PlateMesher& mesher, const XMFLOAT3& size) {
    AddArm(mesher, size, Tube);
}

// Being a function of its own gives it its own entry in the mesh table, apart from GunArm.
void LensArm(PlateMesher& mesher, const XMFLOAT3& size) {
    AddArm(mesher, size, Lens);
}

void Pelvis(PlateMesher& mesher, const XMFLOAT3& s) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The side drums begin at 0.5 of w, inside this block, which reaches 0.6, so their inner caps
    // are buried. The last drum rises to 1.4 of h, beyond the given size, on purpose for the part
    // above.
    mesher.Add({.Size = {s.x * 0.6f, s.y * 0.92f, s.z * 0.9f}, .Bevel = 0.1f, .Top = {1.1f, 0.9f}})
        .Add({.Centre = {0, 0.2f * h, 0}, .Size = {s.x * 0.94f, s.y * 0.6f, s.z * 0.6f}, .Skin = Metal})
        .AddPair(PlateDrum{.From = {0.5f * w, -0.5f * h, 0},
                           .To = {1.02f * w, -0.5f * h, 0},
                           .Radius = 0.44f * s.y,
                           .End = Hatch,
                           .Sides = 12})
        .Add({.Centre = {0, -0.3f * h, 0.95f * d},
              .Size = {s.x * 0.34f, s.y, 0.24f},
              .Front = {0.8f, 0.86f},
              .Pitch = -9})
        .Add({.Centre = {0, -0.2f * h, -0.95f * d}, .Size = {s.x * 0.4f, s.y * 0.8f, 0.22f}, .Pitch = 9})
        .Add({.From = {0, 0, 0}, .To = {0, 1.4f * h, 0}, .Radius = 0.36f * s.z}); // the waist, into the torso
}

namespace {

/// Stands for a bone that is hidden in its guard.
void AddSpeck(PlateMesher& mesher) {
    // An empty mesher never leaves out its first solid, so even this tiny drum stays. It runs at
    // the farthest level, where sides are halved but not below four: 34 vertices and 16 triangles.
    mesher.Add({.From = {0, -0.01f, 0}, .To = {0, 0.01f, 0}, .Radius = 0.01f, .Sides = 3});
}

} // namespace

void Thigh(PlateMesher& mesher, const XMFLOAT3& s) {
    // The guard turns into a full box at this level and hides what is beneath.
    if (mesher.IsFar()) return AddSpeck(mesher);
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The last two drums form one piston: the thick one ends at -0.2 of h, exactly where the thin
    // one begins. Move both points together or they come apart.
    mesher.Add({.Size = {s.x * 0.66f, s.y * 0.94f, s.z * 0.66f}, .Skin = Metal})
        .Add({.From = {-1.12f * w, -h, 0}, .To = {1.12f * w, -h, 0}, .Radius = 0.48f * s.z, .End = Hatch, .Sides = 12})
        .Add({.From = {0, 0.7f * h, -0.84f * d}, .To = {0, -0.2f * h, -0.84f * d}, .Radius = 0.15f * s.x, .Sides = 8})
        .Add({.From = {0, -0.2f * h, -0.84f * d}, .To = {0, -0.8f * h, -0.7f * d}, .Radius = 0.08f * s.x, .Sides = 6});
}

void Shin(PlateMesher& mesher, const XMFLOAT3& s) {
    if (mesher.IsFar()) return AddSpeck(mesher);
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The pistons here come in pairs and share the joint at -0.3 of h in the same way. The thin
    // ends draw in from 0.5 to 0.4 of w, and AddPair mirrors that slant.
    mesher.Add({.Size = {s.x * 0.7f, s.y * 0.96f, s.z * 0.7f}, .Top = {1.1f, 1.1f}, .Skin = Metal})
        .Add({.From = {-0.95f * w, -h, 0}, .To = {0.95f * w, -h, 0}, .Radius = 0.44f * s.z, .End = Hatch})
        .AddPair(PlateDrum{.From = {0.5f * w, 0.6f * h, -0.95f * d},
                           .To = {0.5f * w, -0.3f * h, -0.95f * d},
                           .Radius = 0.14f * s.x,
                           .Sides = 7})
        .AddPair(PlateDrum{.From = {0.5f * w, -0.3f * h, -0.95f * d},
                           .To = {0.4f * w, -0.9f * h, -0.7f * d},
                           .Radius = 0.07f * s.x,
                           .Sides = 5});
}

void Foot(PlateMesher& mesher, const XMFLOAT3& s) {
    const float h = s.y / 2, d = s.z / 2;
    // The paired toes span 0.06 to 0.48 of the width, which leaves a gap of 0.12 between them.
    // Halving the front's height would lift its underside, so Drop lowers it again: the back's
    // lower edge is at -0.42 of s.y from the toe's middle, the front's at -0.21 - 0.2 = -0.41, and
    // the sole stays almost level.
    mesher.Add({.Centre = {0, -0.3f * h, -0.12f * d}, .Size = {s.x * 0.84f, s.y * 0.7f, s.z * 0.7f}, .Skin = Metal})
        .AddPair(PlateBlock{.Centre = {0.27f * s.x, -0.14f * h, 0.72f * d},
                            .Size = {s.x * 0.42f, s.y * 0.84f, s.z * 0.4f},
                            .Front = {0.8f, 0.5f},
                            .Drop = 0.2f * s.y})
        .Add({.Centre = {0, -0.2f * h, -0.84f * d}, .Size = {s.x * 0.5f, s.y * 0.78f, s.z * 0.2f}})
        .Add({.Centre = {0, 0.9f * h, -0.1f * d}, .Size = {s.x * 0.56f, s.y * 0.8f, s.z * 0.42f}, .Top = {0.7f, 0.6f}});
}

void ThighGuard(PlateMesher& mesher, const XMFLOAT3& s) {
    // The full box also stands in for the thigh, which has shrunk to a speck by now; the first
    // block below would cover just -0.5 to 0.74 of h. Keep this test in step with the one in
    // Thigh.
    if (mesher.IsFar()) return Plain(mesher, s);
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    mesher
        .Add({.Centre = {0, 0.12f * h, 0.34f * d},
              .Size = {s.x * 1.08f, s.y * 0.62f, s.z * 0.86f},
              .Bevel = 0.09f,
              .Top = {1.06f, 1.1f}})
        .AddPair(PlateBlock{.Centre = {1.04f * w, 0.16f * h, 0.2f * d}, .Size = {0.14f, s.y * 0.4f, s.z * 0.66f}});
}

void ShinGuard(PlateMesher& mesher, const XMFLOAT3& s) {
    if (mesher.IsFar()) return Plain(mesher, s);
    const float h = s.y / 2, d = s.z / 2;
    // Widens upwards to 1.12 * 1.22 = 1.37 of the width, and the knee block rises to 1.18 of h, so
    // the guard is larger than the size it is given.
    mesher
        .Add({.Centre = {0, 0.02f * h, 0.2f * d},
              .Size = {s.x * 1.12f, s.y * 0.7f, s.z * 1.1f},
              .Bevel = 0.1f,
              .Top = {1.22f, 1.2f}})
        .Add({.Centre = {0, 0.1f * h, 0.92f * d}, .Size = {s.x * 0.5f, s.y * 0.62f, 0.2f * s.z}, .Pitch = 3})
        .Add({.Centre = {0, 0.92f * h, 0.72f * d},
              .Size = {s.x * 1.2f, s.y * 0.26f, s.z * 0.5f},
              .Bevel = 0.1f,
              .Top = {0.8f, 0.7f}}); // the knee
}

void Barrel(PlateMesher& mesher, const XMFLOAT3& s) {
    // Takes the smaller side, so the barrel stays round and inside the size when the two differ.
    const float radius = 0.5f * std::min(s.x, s.y), d = s.z / 2;
    // Stops at 0.98 of d, just behind the end of the muzzle ring, so the two flat ends do not
    // flicker at the same depth.
    mesher.Add({.From = {0, 0, -d}, .To = {0, 0, 0.98f * d}, .Radius = 0.78f * radius, .End = Tube})
        .Add({.From = {0, 0, 0.66f * d}, .To = {0, 0, d}, .Radius = radius, .End = Tube})
        .Add({.From = {0, 0, -d}, .To = {0, 0, -0.4f * d}, .Radius = radius, .End = Metal});
}

void Stack(PlateMesher& mesher, const XMFLOAT3& s) {
    const float radius = 0.5f * std::min(s.x, s.z), h = s.y / 2;
    // Here the ring stops short, at 0.97 of h, and the pipe itself forms the mouth at the top.
    mesher.Add({.From = {0, -h, 0}, .To = {0, h, 0}, .Radius = 0.86f * radius, .End = Tube, .Sides = 12})
        .Add({.From = {0, 0.82f * h, 0}, .To = {0, 0.97f * h, 0}, .Radius = radius, .End = Tube, .Sides = 12})
        .Add({.From = {0, 0.1f * h, 0}, .To = {0, 0.2f * h, 0}, .Radius = radius, .Sides = 12});
}

void Vent(PlateMesher& mesher, const XMFLOAT3& size) {
    // Face and Back are left at Plating, which takes the skin, so the grille covers all six sides.
    mesher.Add({.Size = size, .Skin = Grille});
}

void Fist(PlateMesher& mesher, const XMFLOAT3& s) {
    // Reaches ahead to 0.1 of the length, while the fingers start at 0, so they are rooted in the
    // palm.
    mesher.Add({.Centre = {0, 0, -0.2f * s.z}, .Size = {s.x, s.y, s.z * 0.6f}, .Skin = Metal});
    for (int finger = 0; finger < 4; ++finger) {
        // Gives -0.375, -0.125, 0.125 and 0.375 of the height. Each finger is 0.2 high, so gaps of
        // 0.05 stay between them.
        const float y = (static_cast<float>(finger) - 1.5f) * 0.25f * s.y;
        mesher.Add({.Centre = {0, y, 0.25f * s.z}, .Size = {s.x * 0.9f, 0.2f * s.y, s.z * 0.5f}, .Skin = Metal});
    }
}

void Bust(PlateMesher& mesher, const XMFLOAT3& s) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // Deepens upwards from 0.78 to 0.98 of the length, so the upper edge hangs over the lower.
    mesher.Add({.Size = {s.x, s.y, s.z * 0.78f}, .Bevel = 0.1f, .Top = {1, 1.26f}})
        .Add({.Centre = {0, 0.5f * h, 0.86f * d},
              .Size = {s.x * 0.7f, s.y * 0.4f, s.z * 0.16f},
              .Top = {0.8f, 1},
              .Pitch = 8})
        .Add({.Centre = {0, -0.5f * h, 0.74f * d}, .Size = {s.x * 0.76f, s.y * 0.4f, s.z * 0.1f}, .Face = Grille})
        .Add({.From = {0, 0.9f * h, -0.4f * d}, .To = {0, 1.06f * h, -0.4f * d}, .Radius = 0.55f * w, .End = Hatch});
}

void Breast(PlateMesher& mesher, const XMFLOAT3& s) {
    const float h = s.y / 2, d = s.z / 2;
    // Top brings the upper side out to nearly the full size: 0.94 * 1.06 of the width and 0.8 *
    // 1.2 of the depth.
    mesher.Add({.Size = {s.x * 0.94f, s.y, s.z * 0.8f}, .Bevel = 0.12f, .Top = {1.06f, 1.2f}})
        .Add({.Centre = {0, 0.24f * h, 0.9f * d},
              .Size = {s.x * 0.74f, s.y * 0.46f, s.z * 0.16f},
              .Bevel = 0.08f,
              .Pitch = 6,
              .Face = Grille})
        .Add({.Centre = {0, -0.5f * h, 0.8f * d}, .Size = {s.x * 0.8f, s.y * 0.3f, s.z * 0.1f}, .Pitch = 8})
        .Add({.Centre = {0, 0.1f * h, -0.96f * d}, .Size = {s.x * 0.6f, s.y * 0.5f, 0.14f}, .Back = Grille});
}

void Helm(PlateMesher& mesher, const XMFLOAT3& s) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The paired cheek plates get lower towards the front. Drop makes up for most of that at the
    // lower edge, which runs from -0.28 to -0.268 of s.y, so the slope shows on the upper edge.
    mesher.Add({.Size = {s.x * 0.94f, s.y * 0.94f, s.z * 0.94f}, .Bevel = 0.12f, .Top = {0.8f, 0.84f}})
        .AddPair(PlateBlock{.Centre = {0.92f * w, -0.3f * h, 0.2f * d},
                            .Size = {0.14f, s.y * 0.56f, s.z * 0.7f},
                            .Front = {1, 0.6f},
                            .Drop = 0.1f * s.y})
        .Add({.Centre = {0, 0.96f * h, -0.1f * d}, .Size = {s.x * 0.2f, s.y * 0.2f, s.z * 0.8f}, .Front = {1, 0.5f}})
        .Add({.Centre = {0, 0.52f * h, 0.88f * d}, .Size = {s.x * 0.86f, s.y * 0.14f, s.z * 0.2f}, .Pitch = 10})
        .AddPair(PlateDrum{.From = {0.86f * w, 0.2f * h, -0.3f * d},
                           .To = {1.12f * w, 0.2f * h, -0.3f * d},
                           .Radius = 0.2f * s.y,
                           .End = Hatch,
                           .Sides = 8});
}

void Pauldron(PlateMesher& mesher, const XMFLOAT3& s) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // The side plates roll by 10 degrees, which leans the right one's top towards the middle;
    // AddPair uses -10 on the left, so both lean in.
    mesher.Add({.Size = {s.x, s.y, s.z}, .Bevel = 0.13f, .Top = {0.82f, 0.8f}})
        .Add({.Centre = {0, -0.8f * h, 0}, .Size = {s.x * 1.06f, s.y * 0.16f, s.z * 1.05f}, .Skin = Metal})
        .AddPair(
            PlateBlock{.Centre = {0.94f * w, -0.08f * h, 0}, .Size = {0.16f, s.y * 0.46f, s.z * 0.66f}, .Roll = 10})
        .Add({.Centre = {0, 0.02f * h, 0.94f * d}, .Size = {s.x * 0.6f, s.y * 0.4f, 0.14f}, .Pitch = -12})
        .Add({.Centre = {0, h, 0}, .Size = {s.x * 0.34f, 0.12f, s.z * 0.5f}, .Skin = Metal});
}

void Pack(PlateMesher& mesher, const XMFLOAT3& s) {
    const float h = s.y / 2, d = s.z / 2;
    // The paired vents span 0.05 to 0.43 of the width and so stay a tenth of it apart. Their
    // grille is on Back because the pack is seen from behind.
    mesher.Add({.Size = {s.x * 0.94f, s.y, s.z}, .Bevel = 0.1f, .Top = {0.86f, 0.8f}})
        .AddPair(PlateBlock{
            .Centre = {0.24f * s.x, 0.16f * h, -0.9f * d}, .Size = {s.x * 0.38f, s.y * 0.5f, 0.22f}, .Back = Grille})
        .AddPair(PlateDrum{.From = {0.44f * s.x, -0.8f * h, -0.2f * d},
                           .To = {0.44f * s.x, 0.6f * h, -0.2f * d},
                           .Radius = 0.3f * s.z,
                           .End = Hatch});
}

void Nozzle(PlateMesher& mesher, const XMFLOAT3& s) {
    const float w = s.x / 2, h = s.y / 2, d = s.z / 2;
    // Two drums at an angle make the bend. The second starts at 0.2 of h, above the first one's
    // end, and the overlap hides the joint.
    mesher.Add({.From = {0, h, 0.3f * d}, .To = {0, 0, 0}, .Radius = 0.7f * w})
        .Add({.From = {0, 0.2f * h, 0},
              .To = {0, -h, -0.5f * d},
              .Radius = 0.7f * w,
              .EndRadius = 1.05f * w,
              .End = Tube});
}

void Glass(PlateMesher& mesher, const XMFLOAT3& size) {
    // Tells a visor strip from a small pane: 1.6 by 0.4 m is four times as wide as high and gets
    // Visor, 0.6 by 0.4 gets Edge. Exactly three times does not count as wide.
    const bool wide = size.x > 3 * size.y;
    mesher.Add({.Size = size, .Bevel = 0.04f, .Skin = Edge, .Face = wide ? Visor : Edge});
}

void Aerial(PlateMesher& mesher, const XMFLOAT3& s) {
    // Thickness comes from the x size alone; z has no effect.
    mesher.Add(
        {.From = {0, -s.y / 2, 0}, .To = {0, s.y / 2, 0}, .Radius = 0.6f * s.x, .EndRadius = 0.25f * s.x, .Sides = 5});
}

void Shield(PlateMesher& mesher, const XMFLOAT3& s) {
    const float h = s.y / 2, d = s.z / 2;
    // The first two blocks meet at -0.4 of h, where the lower one has widened to 0.56 * 1.78,
    // about the full width. The metal strip at -0.38 lies over that seam on the front, so move all
    // three together.
    mesher
        .Add({.Centre = {0, 0.3f * h, 0}, .Size = {s.x, s.y * 0.7f, s.z * 0.7f}, .Bevel = 0.08f, .Top = {0.84f, 0.8f}})
        .Add({.Centre = {0, -0.7f * h, 0}, .Size = {s.x * 0.56f, s.y * 0.3f, s.z * 0.6f}, .Top = {1.78f, 1.16f}})
        .Add({.Centre = {0, 0.2f * h, 0.7f * d}, .Size = {s.x * 0.56f, s.y * 0.44f, s.z * 0.3f}, .Top = {0.76f, 0.6f}})
        .Add({.Centre = {0, -0.38f * h, 0.5f * d}, .Size = {s.x * 1.02f, s.y * 0.05f, s.z * 0.4f}, .Skin = Metal})
        .Add({.Centre = {0, 0.8f * h, 0.6f * d}, .Size = {s.x * 0.6f, s.y * 0.07f, s.z * 0.3f}, .Face = Hazard});
}

void Blade(PlateMesher& mesher, const XMFLOAT3& s) {
    // Blade and grip meet at -0.3 of the length. The front taper leaves a tip of 0.4 * 0.3 = 0.12
    // of the width and 0.3 of the height.
    mesher
        .Add({.Centre = {0, 0, 0.1f * s.z},
              .Size = {s.x * 0.3f, s.y, s.z * 0.8f},
              .Bevel = 0.05f,
              .Front = {0.4f, 0.3f},
              .Skin = Metal})
        .Add({.From = {0, 0, -0.5f * s.z}, .To = {0, 0, -0.3f * s.z}, .Radius = 0.26f * s.x, .Skin = Grip});
}

void HotBlade(PlateMesher& mesher, const XMFLOAT3& s) {
    const float r = s.x / 2, d = s.z / 2;
    // Grip and guard both end at 0.5 of d, where the blade begins, so the blade takes up the last
    // quarter of the length.
    mesher.Add({.From = {0, 0, -d}, .To = {0, 0, 0.5f * d}, .Radius = 0.5f * r, .Skin = Grip, .End = Grip, .Sides = 8})
        .Add({.From = {0, 0, 0.42f * d}, .To = {0, 0, 0.5f * d}, .Radius = r, .Skin = Grip, .End = Grip, .Sides = 8})
        .Add({.Centre = {0, 0, 0.75f * d},
              .Size = {s.x * 0.5f, s.y, s.z * 0.25f},
              .Bevel = 0.12f,
              .Front = {0.5f, 0.4f},
              .Skin = Metal});
}

void EnergyBlade(PlateMesher& mesher, const XMFLOAT3& s) {
    const float r = s.x / 2, d = s.z / 2;
    // Both drums have the radius r where they meet, at -0.8 of d, so the outline has no step. The
    // tip keeps 0.2 of r because an end radius of 0 would mean no taper at all.
    mesher.Add({.From = {0, 0, -d}, .To = {0, 0, -0.8f * d}, .Radius = 0.5f * r, .EndRadius = r, .Sides = 8})
        .Add({.From = {0, 0, -0.8f * d}, .To = {0, 0, d}, .Radius = r, .EndRadius = 0.2f * r, .Sides = 8});
}

void Beam(PlateMesher& mesher, const XMFLOAT3& s) {
    // Round, with x as its diameter; y is not used.
    mesher.Add({.From = {0, 0, -s.z / 2}, .To = {0, 0, s.z / 2}, .Radius = s.x / 2, .Sides = 8});
}

void Tracer(PlateMesher& mesher, const XMFLOAT3& s) {
    const float r = s.x / 2, d = s.z / 2;
    // The long tail comes first, since it makes up nine tenths of the length and is what remains
    // at the farthest level. It is widest at 0.8 of d, close to the front, and the short nose
    // closes it from there.
    mesher.Add({.From = {0, 0, -d}, .To = {0, 0, 0.8f * d}, .Radius = 0.1f * r, .EndRadius = r, .Sides = 6})
        .Add({.From = {0, 0, 0.8f * d}, .To = {0, 0, d}, .Radius = r, .EndRadius = 0.3f * r, .Sides = 6});
}

} // namespace Plates
