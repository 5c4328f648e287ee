/*
 * Bakes a character file into meshes with skin weights, clips and bounds. CharacterBaker builds
 * the skeleton and the bind-pose places of its joints first, because shapes, weights and clips all
 * refer to them; the bounds come last, as they span the vertices of all meshes. A mesh that can't
 * be loaded is logged and left out, and a recipe clip that can't be baked stays as an empty one,
 * so the rest of the character still comes through. LoadMannequin does this once for a fixed asset
 * and keeps the result.
 */
#include "Characters/BakedCharacter.h"

#include "Characters/AutomaticWeights.h"
#include "Characters/Recipes.h"

#include "Core/Log.h"
#include "Core/Paths.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cfloat>

using namespace DirectX;

namespace Engine {

namespace {

XMFLOAT3 PointIn(FXMMATRIX frame, const XMFLOAT3& point) {
    XMFLOAT3 placed;
    XMStoreFloat3(&placed, XMVector3TransformCoord(XMLoadFloat3(&point), frame));
    return placed;
}

/// Turns a character file into a character, one thing after the other.
class CharacterBaker {
public:
    CharacterBaker(const CharacterFile& file, std::span<const SkinWeights> preloaded)
        : m_File(file), m_Preloaded(preloaded) {}

    // Moves the character out at the end, so a baker is good for one call.
    BakedCharacter Bake() {
        m_Character.Skeleton = BuildSkeleton(m_File);
        m_Character.Skeleton.ModelSpaceMatrices({}, m_Places);
        for (const CharacterShape& shape : m_File.Shapes) AddShape(shape);
        for (const CharacterMesh& mesh : m_File.Meshes) AddMesh(mesh);
        for (const CharacterClip& clip : m_File.Clips) m_Character.Clips.push_back(BakeClip(clip));
        FindBounds();
        return std::move(m_Character);
    }

private:
    // ---- Shapes: those of one colour and roughness share a mesh ----

    BakedMesh& FindShapeMesh(const CharacterShape& shape) {
        std::vector<BakedMesh>& meshes = m_Character.Meshes;
        const auto found = std::ranges::find_if(meshes, [&](const BakedMesh& mesh) {
            return mesh.Color == shape.Color && mesh.Roughness == shape.Roughness;
        });
        // The reference holds only until the next mesh is added, which may move the vector's
        // contents.
        if (found != meshes.end()) return *found;
        const std::string name = m_File.Name.empty() ? "Character" : m_File.Name;
        // The first mesh has the plain name, later ones a number: Knight, Knight_1, Knight_2.
        return meshes.emplace_back(BakedMesh{.Name = meshes.empty() ? name : fmt::format("{}_{}", name, meshes.size()),
                                             .Color = shape.Color,
                                             .Roughness = shape.Roughness});
    }

    void AddShape(const CharacterShape& shape) {
        const int joint = m_File.FindJoint(shape.Joint);
        if (joint < 0) return;
        // -1 stands for no second joint to blend with.
        const int blendJoint = shape.BlendWith.empty() ? -1 : m_File.FindJoint(shape.BlendWith);
        const XMMATRIX jointPlace = XMLoadFloat4x4(&m_Places[static_cast<std::size_t>(joint)]);
        XMMATRIX place = EulerDegreesToMatrix(shape.Rotation);
        // Row vectors are transformed from left to right: the shape's own rotation, then this
        // offset, then the joint's place. The rotation therefore doesn't turn the offset.
        place.r[3] = XMVectorSet(shape.Offset.x, shape.Offset.y, shape.Offset.z, 1);
        place = place * jointPlace;

        BakedMesh& mesh = FindShapeMesh(shape);
        switch (shape.Type) {
        case ShapeType::Tube:
            // The ends of a tube are given in the space of its joint; its offset and rotation play
            // no part.
            return mesh.AddTube(PointIn(jointPlace, shape.From), PointIn(jointPlace, shape.To), shape.Radius,
                                shape.RadiusEnd, joint, blendJoint);
        case ShapeType::Capsule:
            // A capsule lies along its own Y axis, centred on the offset: a length of 0.4 puts the
            // ends at 0.2 and -0.2.
            return mesh.AddTube(PointIn(place, {0, shape.Length / 2, 0}), PointIn(place, {0, -shape.Length / 2, 0}),
                                shape.Radius, shape.Radius, joint, blendJoint);
        case ShapeType::Box: {
            XMFLOAT4X4 box;
            XMStoreFloat4x4(&box, place);
            return mesh.AddBox(box, shape.Size, joint);
        }
        case ShapeType::Sphere:
            // Rotation makes no difference to a sphere, so moving its centre is enough.
            return mesh.AddSphere(PointIn(jointPlace, shape.Offset), shape.Radius, joint);
        }
    }

    // ---- glTF meshes ----

    void AddMesh(const CharacterMesh& mesh) {
        std::string error;
        std::optional<std::vector<CharacterMeshPart>> parts = LoadCharacterMesh(mesh, &error);
        if (!parts)
            return Log(LogLevel::Warn, LogCategory::Assets, "Character {}: mesh {}: {}", m_File.Name, mesh.Name, error);
        std::size_t vertexCount = 0;
        for (const CharacterMeshPart& part : *parts) vertexCount += part.Vertices.size();

        // One list for all parts, in their order; the loop below cuts it into a piece for each
        // part.
        const std::vector<VertexWeights> weights =
            BindSkinWeights(FindWeights(mesh, *parts, vertexCount), m_Character.Skeleton);
        auto next = weights.begin();
        for (CharacterMeshPart& part : *parts) {
            // Has to be worked out before the vertices are moved away.
            const auto end = next + static_cast<std::ptrdiff_t>(part.Vertices.size());
            m_Character.Meshes.push_back({.Name = parts->size() == 1 ? mesh.Name : mesh.Name + "_" + part.Name,
                                          .Vertices = std::move(part.Vertices),
                                          .Weights = {next, end},
                                          .Indices = std::move(part.Indices),
                                          .Color = part.Color,
                                          .Roughness = part.Roughness});
            next = end;
        }
    }

    /// The caller's set, else the file's, else one of our own.
    SkinWeights FindWeights(const CharacterMesh& mesh, std::span<const CharacterMeshPart> parts,
                            std::size_t vertexCount) const {
        // Goes backwards, so the last of several sets with one name wins. The vertex counts must
        // agree, because weights belong to vertices by position in the list alone.
        for (auto set = m_Preloaded.rbegin(); set != m_Preloaded.rend(); ++set)
            if (set->Name == mesh.Name && set->Vertices.size() == vertexCount) return *set;

        const std::filesystem::path file = ResolveCharacterPath(mesh.Weights);
        // No path means no set and no warning. A set made for another number of vertices is
        // reported and passed over.
        if (std::optional<SkinWeights> set = file.empty() ? std::nullopt : ReadSkinWeightsFile(file)) {
            if (set->Vertices.size() == vertexCount) return std::move(*set);
            Log(LogLevel::Warn, LogCategory::Assets,
                "Character {}: {} is for {} vertices, the mesh has {}: automatic weights", m_File.Name, mesh.Weights,
                set->Vertices.size(), vertexCount);
        }
        return ComputeAutomaticWeights(m_File, mesh, parts);
    }

    // ---- Clips ----

    AnimationClip BakeClip(const CharacterClip& clip) {
        if (!clip.Recipe) return BuildKeyedClip(clip, m_Character.Skeleton);
        // The message for a clip that is refused below without being tried.
        std::string error = "the character has too much motion";
        std::optional<AnimationClip> baked;
        // Looks only at the clips before this one: the clip that crosses the limit is still baked,
        // and later recipes are refused. Clips with keys of their own aren't counted.
        if (m_Motion < kMostMotion) baked = BakeRecipeClip(m_File, clip, m_Character.Skeleton, &error);
        if (!baked) {
            Log(LogLevel::Error, LogCategory::Assets, "Can't bake the clip {}: {}", clip.Name, error);
            // An empty clip under the same name keeps the place, so clip numbers still match the
            // file.
            return {.Name = clip.Name};
        }
        // The rotation keys of the first track stand for the sample count of the whole clip. With
        // 60 samples, 25 tracks and 2 legs, the clip costs 60 * 25 * 3 = 4500.
        const std::size_t samples = baked->Tracks.empty() ? 0 : baked->Tracks.front().RotationTimes.size();
        m_Motion += samples * baked->Tracks.size() * (1 + m_File.Roles.Legs.size());
        return std::move(*baked);
    }

    void FindBounds() {
        XMVECTOR low = XMVectorReplicate(FLT_MAX), high = XMVectorReplicate(-FLT_MAX);
        bool isEmpty = true;
        for (const BakedMesh& mesh : m_Character.Meshes) {
            for (const MeshVertex& vertex : mesh.Vertices) {
                low = XMVectorMin(low, XMLoadFloat3(&vertex.Position));
                high = XMVectorMax(high, XMLoadFloat3(&vertex.Position));
            }
            isEmpty = isEmpty && mesh.Vertices.empty();
        }
        // Without vertices the limits are still inside out, from FLT_MAX to -FLT_MAX, so the
        // bounds keep their initial values.
        if (isEmpty) return;
        XMStoreFloat3(&m_Character.BoundsMin, low);
        XMStoreFloat3(&m_Character.BoundsMax, high);
    }

    /// Keys, each counted with the work of its legs. A few lines of a file can ask for hours of motion on a thousand
    /// joints; a person's walk takes about four thousand.
    static constexpr std::size_t kMostMotion = 16'000'000;

    const CharacterFile& m_File;
    std::span<const SkinWeights> m_Preloaded;
    BakedCharacter m_Character;
    std::vector<XMFLOAT4X4> m_Places; ///< Of the joints in the bind pose.
    std::size_t m_Motion = 0;
};

} // namespace

// Keeps the joints in the order of the file, so a number from CharacterFile::FindJoint also fits
// the skeleton and its matrices.
Skeleton BuildSkeleton(const CharacterFile& file) {
    Skeleton skeleton;
    for (const CharacterJoint& joint : file.Skeleton)
        skeleton.Joints.push_back({.Name = joint.Name,
                                   .Parent = joint.Parent.empty() ? -1 : file.FindJoint(joint.Parent),
                                   .Bind = {joint.Offset, EulerDegreesToQuaternion(joint.Rotation)}});
    // Runs once all joints are in place.
    skeleton.ComputeInverseBind();
    return skeleton;
}

BakedCharacter BakeCharacter(const CharacterFile& file, std::span<const SkinWeights> preloaded) {
    return CharacterBaker(file, preloaded).Bake();
}

const BakedCharacter& LoadMannequin() {
    // Initialised on the first call, and only once even if several threads arrive together. A
    // failure is kept as well: later calls return the same empty character and don't look for the
    // file again.
    static const BakedCharacter mannequin = []() -> BakedCharacter {
        constexpr const char* kFile = "Characters/Mannequin.character.json";
        const std::filesystem::path path = FindAssetPath(kFile);
        if (path.empty()) {
            Log(LogLevel::Error, LogCategory::Assets, "Assets/{} is missing: no mannequin", kFile);
            return {};
        }
        const std::optional<CharacterFile> file = LoadCharacterFile(path);
        return file ? BakeCharacter(*file) : BakedCharacter();
    }();
    return mannequin;
}

} // namespace Engine
