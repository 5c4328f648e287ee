/*
 * Turns the triangles of a glTF file into parts that each have one colour and roughness, in the
 * engine's space. LoadCharacterMesh finds the file, LoadGltfMeshParts walks its nodes and gives
 * every usable primitive to AddPrimitive, and PlaceCharacterMesh then moves the finished vertices
 * onto the character. Primitives are appended to the part that FindPart picks, so the order of
 * nodes and primitives decides the order of vertices, which skin weights rely on.
 */
#include "Assets/CharacterMesh.h"

#include "Assets/GltfFile.h"
#include "Assets/GltfSpace.h"
#include "Core/Files.h"
#include "Core/Paths.h"

#include <algorithm>
#include <span>

namespace Engine {

using namespace DirectX;

namespace {

/// The part with the surface of the primitive, made when there is none yet.
CharacterMeshPart& FindPart(CharacterMeshParts& parts, const GltfFile::Material* material, const std::string& name) {
    // A missing material, or one without metallic roughness, leaves the defaults, so such
    // primitives share a part. Values have to be exactly equal to match.
    CharacterMeshPart wanted;
    if (material && material->HasMetallicRoughness) {
        wanted.Color = material->Data.BaseColorFactor;
        wanted.Roughness = material->Data.Roughness;
    }
    const auto found = std::ranges::find_if(parts, [&](const CharacterMeshPart& part) {
        return part.Color == wanted.Color && part.Roughness == wanted.Roughness;
    });
    if (found != parts.end()) return *found;
    wanted.Name = name;
    // The reference holds until the next part is added, since the vector may then move its parts.
    // The caller uses it for one AddPrimitive call.
    return parts.emplace_back(std::move(wanted));
}

// Expects at least one position. Corners count from the primitive's own first vertex.
void AddPrimitive(const GltfFile& file, const GltfFile::Primitive& primitive, GltfPose pose,
                  const std::vector<float>& positions, const std::vector<std::uint32_t>& corners,
                  CharacterMeshPart& part) {
    const std::vector<float> normals = file.ReadFloats(primitive.Normal, 3), uvs = file.ReadFloats(primitive.Uv, 2);
    const std::size_t firstVertex = part.Vertices.size(), firstIndex = part.Indices.size();
    const std::size_t count = positions.size() / 3;

    part.Vertices.resize(firstVertex + count);
    for (std::size_t i = 0; i < count; ++i) {
        MeshVertex& vertex = part.Vertices[firstVertex + i];
        const GltfSpace& space = pose.At(i);
        vertex.Position = space.Point(&positions[3 * i]);
        // Normals and uvs may be missing or fewer than the positions; the vertices beyond them
        // keep their defaults.
        if (3 * i < normals.size()) vertex.Normal = space.Normal(&normals[3 * i]);
        if (2 * i < uvs.size()) vertex.Uv = {uvs[2 * i], uvs[2 * i + 1]};
    }

    // The flipped z turns faces inside out, as a mirrored node does; the other order of the corners turns them back.
    const std::size_t second = pose.At(0).IsMirrored() ? 1 : 0, third = 1 - second;
    // The part may already hold other primitives, so corners are shifted: with 100 vertices there
    // before, corner 3 becomes index 103.
    const auto base = static_cast<std::uint32_t>(firstVertex);
    // Starting at the third corner leaves out an unfinished triangle at the end: 7 corners make
    // two triangles.
    for (std::size_t k = 2; k < corners.size(); k += 3) {
        // Checked before the shift, as a corner that is too large would otherwise name a vertex
        // outside this primitive.
        if (std::max({corners[k - 2], corners[k - 1], corners[k]}) >= count) continue;
        // Corners 4, 5, 6 go in as 4, 6, 5, or as they are when the node is mirrored.
        for (const std::size_t i : {k - 2, k - second, k - third}) part.Indices.push_back(base + corners[i]);
    }
    // Has to follow the loop above, because it works from the indices just added and their final
    // order.
    if (normals.empty()) part.ComputeNormals(firstVertex, firstIndex);
    // One that points nowhere would spoil the whole picture.
    for (MeshVertex& vertex : std::span(part.Vertices).subspan(firstVertex))
        if (vertex.Normal == XMFLOAT3{}) vertex.Normal = {0, 1, 0};
}

} // namespace

// Sums the face normals at the corners that triangles share by index. The triangles must use
// vertices from firstVertex on, because earlier ones are neither cleared nor normalized here.
void CharacterMeshPart::ComputeNormals(std::size_t firstVertex, std::size_t firstIndex) {
    const auto added = std::span(Vertices).subspan(firstVertex);
    for (MeshVertex& vertex : added) vertex.Normal = {};
    for (std::size_t i = firstIndex; i + 2 < Indices.size(); i += 3) {
        const auto corner = [&](std::size_t k) { return XMLoadFloat3(&Vertices[Indices[i + k]].Position); };
        // The length of the cross product is twice the triangle's area, so large faces weigh more
        // in the sum.
        const XMVECTOR face =
            XMVector3Cross(XMVectorSubtract(corner(1), corner(0)), XMVectorSubtract(corner(2), corner(0)));
        for (std::size_t k = 0; k < 3; ++k) {
            XMFLOAT3& normal = Vertices[Indices[i + k]].Normal;
            XMStoreFloat3(&normal, XMVectorAdd(XMLoadFloat3(&normal), face));
        }
    }
    // A vertex without any triangle keeps a zero normal, which AddPrimitive then replaces.
    for (MeshVertex& vertex : added) XMStoreFloat3(&vertex.Normal, XMVector3Normalize(XMLoadFloat3(&vertex.Normal)));
}

std::optional<CharacterMeshParts> LoadGltfMeshParts(const std::filesystem::path& path, std::string* error) {
    const auto fail = [error](std::string text) {
        if (error) *error = std::move(text);
        return std::nullopt;
    };
    GltfError problem;
    const std::optional<GltfFile> file = GltfFile::Read(path, problem);
    if (!file && problem.InBuffers) return fail("can't load the buffers of " + ToUtf8(path));
    if (!file) return fail("can't read " + ToUtf8(path) + " as glTF");

    CharacterMeshParts parts;
    // A mesh that two nodes name is added twice, once in the pose of each node.
    for (const GltfFile::Node& node : file->Nodes) {
        const GltfFile::Mesh* mesh = file->FindMesh(node.Mesh);
        if (!mesh) continue;
        for (const GltfFile::Primitive& primitive : mesh->Primitives) {
            if (!primitive.IsTriangles) continue;
            const std::vector<float> positions = file->ReadFloats(primitive.Position, 3);
            const std::optional<std::vector<std::uint32_t>> corners = file->ReadCorners(primitive);
            // One unreadable primitive is passed over, and the rest of the file still loads.
            if (positions.empty() || !corners) continue;
            const std::string name = mesh->Name.empty() ? ToUtf8(path.stem()) : mesh->Name;
            AddPrimitive(*file, primitive, GltfPose(*file, node, primitive), positions, *corners,
                         FindPart(parts, file->FindMaterial(primitive.Material), name));
        }
    }
    if (parts.empty()) {
        std::string text = ToUtf8(path) + " has no triangle meshes";
        // A needed extension that isn't read may be why nothing was found, so the error names it.
        for (const std::string& extension : file->UnknownExtensions) text += ", and " + extension + " isn't supported";
        return fail(std::move(text));
    }
    return parts;
}

std::filesystem::path ResolveCharacterPath(std::string_view text) {
    return FindAssetPath(FromUtf8(text));
}

std::optional<CharacterMeshParts> LoadCharacterMesh(const CharacterMesh& mesh, std::string* error) {
    const std::filesystem::path file = ResolveCharacterPath(mesh.File);
    if (file.empty()) {
        if (error) *error = "no file Assets/" + mesh.File;
        return std::nullopt;
    }
    std::optional<CharacterMeshParts> parts = LoadGltfMeshParts(file, error);
    if (parts) PlaceCharacterMesh(mesh, *parts);
    return parts;
}

// Changes the vertices in place, so a second call would add to the first. LoadCharacterMesh has
// already made it for the parts it returns.
void PlaceCharacterMesh(const CharacterMesh& mesh, CharacterMeshParts& parts) {
    constexpr float kRadians = 0.017453292f;
    const XMFLOAT3& turn = mesh.Rotation;
    // Vectors are rows, so the leftmost matrix acts first: with scale 2, no turn and offset (0, 1,
    // 0), the point (1, 0, 0) becomes (2, 0, 0), then (2, 1, 0).
    const XMMATRIX place = XMMatrixScaling(mesh.Scale, mesh.Scale, mesh.Scale) *
                           XMMatrixRotationRollPitchYaw(turn.x * kRadians, turn.y * kRadians, turn.z * kRadians) *
                           XMMatrixTranslation(mesh.Offset.x, mesh.Offset.y, mesh.Offset.z);
    for (CharacterMeshPart& part : parts)
        for (MeshVertex& vertex : part.Vertices) {
            XMStoreFloat3(&vertex.Position, XMVector3TransformCoord(XMLoadFloat3(&vertex.Position), place));
            // Normals take the turn but not the offset. The scale is the same along all three
            // axes, so normalizing is enough to remove it.
            XMStoreFloat3(&vertex.Normal,
                          XMVector3Normalize(XMVector3TransformNormal(XMLoadFloat3(&vertex.Normal), place)));
        }
}

} // namespace Engine
