/*
 * Turns a parsed glTF file into the engine's meshes, parts, bounds and collision triangles. The
 * builder walks the nodes and takes each triangle primitive from placed vertices to checked
 * indices, then to collision, part and mesh; one without a usable triangle is dropped before it
 * leaves a trace. Copies are found beforehand by a second walk over the same nodes. The two walks
 * are joined only by the running number of the part, so they must skip the same primitives in the
 * same order.
 */
#include "Assets/ModelGeometry.h"

#include "Assets/GltfFile.h"
#include "Assets/GltfSpace.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cfloat>
#include <map>
#include <optional>

namespace Engine {

using namespace DirectX;

namespace {

// Without a material the part keeps its defaults, and HasMaterial stays false. The texture slots
// still hold indices of the file's images here.
ModelPart MakePart(const GltfFile::Material* source) {
    ModelPart part;
    if (!source) return part;
    const MaterialData& material = source->Data;
    part.HasMaterial = true;
    part.Material = material;
    part.BaseColor = material.BaseColorFactor;
    part.Texture = material.BaseColorTexture;
    part.AlphaCutoff = material.AlphaCutoff;
    part.DoubleSided = material.DoubleSided != 0;
    part.Roughness = material.Roughness;
    const XMFLOAT3& glow = material.EmissiveColor;
    // Strength times the brightest channel: a glow of (0.2, 0.5, 0.1) with strength 4 gives 2.
    part.Emissive = material.EmissiveStrength * std::max({glow.x, glow.y, glow.z});
    // Rough surfaces that aren't metal reflect too little to be worth a ray.
    const bool isDull = material.Metallic < 0.5f && material.Roughness > 0.7f;
    // Blends from 0.04 for non-metals to 0.9 for metals: metallic 0.5 gives 0.02 + 0.45 = 0.47,
    // and isn't dull, as the test above wants less than 0.5.
    part.Reflectance = isDull ? 0 : (1 - material.Metallic) * 0.04f + material.Metallic * 0.9f;
    return part;
}

/// Gives vertices without a normal that of their triangle, the last one of several. None stays without: one that
/// points nowhere would spoil the whole picture.
void MakeMissingNormals(ModelMesh& mesh) {
    // Remembered apart, because the first loop overwrites the zero that marks a missing normal.
    std::vector<char> isMissing(mesh.Vertices.size());
    for (std::size_t i = 0; i < isMissing.size(); ++i)
        if ((isMissing[i] = mesh.Vertices[i].Normal == XMFLOAT3{})) mesh.Vertices[i].Normal = {0, 1, 0};
    for (std::size_t i = 2; i < mesh.Indices.size(); i += 3) {
        const auto corner = [&](std::size_t k) -> MeshVertex& { return mesh.Vertices[mesh.Indices[i - 2 + k]]; };
        const XMFLOAT3& origin = corner(0).Position;
        // A triangle without area gives zero here and is skipped, so its corners keep the normal
        // of another triangle or the upward one from above.
        const XMFLOAT3 normal = NormalizeOr(Cross(corner(1).Position - origin, corner(2).Position - origin), {}, 0);
        if (normal == XMFLOAT3{}) continue;
        for (std::size_t k = 0; k < 3; ++k)
            if (isMissing[mesh.Indices[i - 2 + k]]) corner(k).Normal = normal;
    }
}

/// A primitive's vertices, and which of their members the file gave.
struct Corners {
    std::vector<MeshVertex> Vertices;
    bool HasTangents = false, HasUvs = false;
};

// The positions decide how many vertices there are. Where another attribute is absent or ends
// early, the vertices beyond it keep their defaults.
Corners ReadVertices(const GltfFile& file, const GltfFile::Primitive& primitive, GltfPose& pose) {
    const std::vector<float> positions = file.ReadFloats(primitive.Position, 3);
    const std::vector<float> normals = file.ReadFloats(primitive.Normal, 3);
    const std::vector<float> tangents = file.ReadFloats(primitive.Tangent, 4);
    const std::vector<float> uvs = file.ReadFloats(primitive.Uv, 2);

    std::vector<MeshVertex> vertices(positions.size() / 3);
    for (std::size_t i = 0; i < vertices.size(); ++i) {
        MeshVertex& vertex = vertices[i];
        const GltfSpace& space = pose.At(i);
        vertex.Position = space.Point(&positions[3 * i]);
        if (3 * i < normals.size()) vertex.Normal = space.Normal(&normals[3 * i]);
        if (2 * i < uvs.size()) vertex.Uv = {uvs[2 * i], uvs[2 * i + 1]};
        if (4 * i >= tangents.size()) continue;
        const XMFLOAT3 tangent = space.Direction(&tangents[4 * i]);
        // Flipping z mirrors the space and so changes the tangent's side; a mirrored node changes
        // it back. A w of 1 becomes -1 under a plain node and 1 under a mirrored one.
        const float side = space.IsMirrored() ? 1.0f : -1.0f;
        vertex.Tangent = {tangent.x, tangent.y, tangent.z, tangents[4 * i + 3] < 0 ? -side : side};
    }
    return {std::move(vertices), !tangents.empty(), !uvs.empty()};
}

/// Only whole triangles with all their vertices.
std::vector<std::uint32_t> ReadTriangles(const GltfFile& file, const GltfFile::Primitive& primitive,
                                         std::size_t vertexCount) {
    // Unreadable corners count as none, which makes the caller drop the primitive.
    std::vector<std::uint32_t> indices = file.ReadCorners(primitive).value_or(std::vector<std::uint32_t>());
    std::size_t kept = 0;
    for (std::size_t i = 2; i < indices.size(); i += 3) {
        if (std::max({indices[i - 2], indices[i - 1], indices[i]}) >= vertexCount) continue;
        // Packs the kept triangles in place; the write position never passes the triangle being
        // read. With 4 vertices, 0 1 2, 3 9 1, 2 shrinks to 0 1 2: 9 is out of range and the last
        // 2 has no partners.
        for (std::size_t k = i - 2; k <= i; ++k) indices[kept++] = indices[k];
    }
    indices.resize(kept);
    return indices;
}

// Must agree with what AddPrimitive keeps, or every later part would get its neighbour's copy
// entry. It needs only the number of positions, so no vertex is placed.
bool HasTriangles(const GltfFile& file, const GltfFile::Primitive& primitive) {
    return primitive.IsTriangles &&
           !ReadTriangles(file, primitive, file.ReadFloats(primitive.Position, 3).size() / 3).empty();
}

/// A part that others may be copies of.
struct Original {
    std::uint32_t Part = 0;
    XMMATRIX Back; ///< From its place in the file to where the file models it.

    /// The way from it to another place, in the engine's space. Nothing when it would turn the mesh inside out or blow
    /// up its rounding errors.
    std::optional<XMFLOAT4X4> FindWay(const XMMATRIX& world) const {
        // How many times longer an axis may become.
        constexpr float kMostGrowth = 8;
        const XMMATRIX flipped = XMMatrixScaling(1, 1, -1);
        XMFLOAT4X4 way;
        // Vectors are rows, so the product reads from left to right: out of the engine's space,
        // back from the original's place, on to the new one, into the engine's space. From z = 2
        // to z = 5 in the file the way moves by -3 in z.
        XMStoreFloat4x4(&way, flipped * Back * world * flipped);
        const auto axis = [&way](int row) { return XMFLOAT3{way(row, 0), way(row, 1), way(row, 2)}; };
        // Compares squared lengths with 64. The negated test also refuses NaN.
        for (int row = 0; row < 3; ++row)
            if (!(LengthSquared(axis(row)) < kMostGrowth * kMostGrowth)) return std::nullopt;
        // A positive triple product means that the faces keep their winding. Two places that are
        // both mirrored pass, as only the way between them counts.
        return Dot(Cross(axis(0), axis(1)), axis(2)) > 0 ? std::optional(way) : std::nullopt;
    }
};

// Good for one Build, which moves the model out. The file is held by reference and must outlive
// the builder.
class ModelBuilder {
public:
    explicit ModelBuilder(const GltfFile& file) : m_File(file), m_Copies(FindModelCopies(file)) {
        // Inside out at first, so that the first vertex sets both ends.
        m_Model.BoundsMin = {FLT_MAX, FLT_MAX, FLT_MAX};
        m_Model.BoundsMax = -m_Model.BoundsMin;
    }

    ModelData Build() {
        for (const GltfFile::Node& node : m_File.Nodes)
            if (const GltfFile::Mesh* mesh = m_File.FindMesh(node.Mesh))
                for (const GltfFile::Primitive& primitive : mesh->Primitives)
                    if (primitive.IsTriangles) AddPrimitive(*mesh, primitive, GltfPose(m_File, node, primitive));
        return std::move(m_Model);
    }

private:
    void AddPrimitive(const GltfFile::Mesh& source, const GltfFile::Primitive& primitive, GltfPose pose) {
        Corners corners = ReadVertices(m_File, primitive, pose);
        std::vector<std::uint32_t> indices = ReadTriangles(m_File, primitive, corners.Vertices.size());
        if (indices.empty()) return;

        // Bounds and collision are in world space and have no notion of copies, so copies go
        // through these steps as well.
        for (const MeshVertex& vertex : corners.Vertices) Extend(vertex.Position);
        const GltfFile::Material* material = m_File.FindMaterial(primitive.Material);
        // Done before the winding is swapped below: the collision triangles keep the file's order
        // of corners.
        if (!material || !material->IsMask) AppendCollisionTriangles(corners.Vertices, indices);
        m_Model.TriangleCount += static_cast<std::uint32_t>(indices.size() / 3);

        // A part and its mesh are added together, so both have the same index.
        ModelPart& part = m_Model.Parts.emplace_back(MakePart(material));
        part.Material.IsGround = source.IsGround;
        ModelMesh& mesh = m_Model.Meshes.emplace_back();
        mesh.Name = source.Name.empty() ? "glTF mesh" : source.Name;
        // The part was just added, so its index is the size less one. The list is empty when no
        // mesh is used twice.
        if (!m_Copies.empty()) part.Copy = m_Copies[m_Model.Parts.size() - 1];
        // A copy leaves its mesh without vertices or indices, but the mesh must be there to keep
        // the indices in step.
        if (part.Copy.Original != kNoPart) return;

        // The flipped z turned the faces inside out; a mirrored node turns them back.
        if (!pose.At(0).IsMirrored())
            for (std::size_t i = 2; i < indices.size(); i += 3) std::swap(indices[i - 1], indices[i]);
        mesh.Vertices = std::move(corners.Vertices);
        mesh.Indices = std::move(indices);
        // Needs the final winding, which decides where a triangle's normal points; the tangents in
        // turn need the normals.
        MakeMissingNormals(mesh);
        if (!corners.HasTangents && corners.HasUvs && part.Material.NormalTexture != kNoTexture)
            GenerateTangents(mesh.Vertices, mesh.Indices);
    }

    void Extend(const XMFLOAT3& p) {
        XMFLOAT3 &low = m_Model.BoundsMin, &high = m_Model.BoundsMax;
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }

    void AppendCollisionTriangles(const std::vector<MeshVertex>& vertices, const std::vector<std::uint32_t>& indices) {
        // Indices count from the primitive's own first vertex: after 100 earlier vertices, index 3
        // becomes 103.
        const auto base = static_cast<std::uint32_t>(m_Model.CollisionVertices.size());
        for (const MeshVertex& vertex : vertices) m_Model.CollisionVertices.push_back(vertex.Position);
        for (const std::uint32_t index : indices) m_Model.CollisionIndices.push_back(base + index);
    }

    const GltfFile& m_File;
    const std::vector<ModelCopy> m_Copies;
    ModelData m_Model;
};

} // namespace

ModelData BuildModelMeshes(const GltfFile& file) {
    return ModelBuilder(file).Build();
}

// Gives one entry for each part that the builder will make, in its order. An entry without an
// original means that the part has its own mesh.
std::vector<ModelCopy> FindModelCopies(const GltfFile& file) {
    std::vector<std::uint32_t> uses(file.Meshes.size());
    for (const GltfFile::Node& node : file.Nodes)
        if (node.Mesh < uses.size()) ++uses[node.Mesh];
    // Spares reading any geometry when there can't be a copy.
    if (std::ranges::none_of(uses, [](std::uint32_t count) { return count > 1; })) return {};

    constexpr std::size_t kMostOriginals = 16; // each further part is compared with all of them
    struct Source {
        bool IsPart = false;
        std::vector<Original> Originals;
    };
    // Keyed by address, which works as the file doesn't change during the walk.
    std::map<const GltfFile::Primitive*, Source> sources;
    std::vector<ModelCopy> copies;
    for (const GltfFile::Node& node : file.Nodes) {
        const GltfFile::Mesh* const mesh = file.FindMesh(node.Mesh);
        if (!mesh) continue;
        const XMMATRIX world = XMLoadFloat4x4(&node.World);
        XMVECTOR determinant;
        const XMMATRIX back = XMMatrixInverse(&determinant, world);
        // A determinant that is zero, denormal, infinite or NaN has no usable inverse, so back is
        // used only when this holds.
        const bool isRigid = !file.FindSkin(node.Skin) && std::isnormal(XMVectorGetX(determinant));
        for (const GltfFile::Primitive& primitive : mesh->Primitives) {
            const auto [known, isNew] = sources.try_emplace(&primitive);
            Source& source = known->second;
            // Reads the geometry, so it is done once for each primitive and not for each node.
            if (isNew) source.IsPart = HasTriangles(file, primitive);
            // No entry is added here, just as the builder adds no part.
            if (!source.IsPart) continue;
            const auto part = static_cast<std::uint32_t>(copies.size());
            ModelCopy& copy = copies.emplace_back();
            if (!isRigid) continue; // bent by its joints, or flat
            // Only parts with their own mesh are in this list, so a copy never points at another
            // copy. If the second place mirrors the first, it becomes an original too, and a third
            // place mirrored like it can copy it.
            for (const Original& original : source.Originals)
                if (const std::optional<XMFLOAT4X4> way = original.FindWay(world)) {
                    copy = {original.Part, *way};
                    break;
                }
            // Once the list is full, a part that fits none of them just keeps its own mesh.
            if (copy.Original == kNoPart && source.Originals.size() < kMostOriginals)
                source.Originals.push_back({part, back});
        }
    }
    return copies;
}

// Sums the texture directions of the triangles at each vertex, then makes them perpendicular to
// the normal. It replaces every tangent, even that of a vertex without triangles.
void GenerateTangents(std::span<MeshVertex> vertices, std::span<const std::uint32_t> indices) {
    // The directions in which u and v grow, over all triangles of a vertex.
    struct Axes {
        XMFLOAT3 U, V;
    };
    std::vector<Axes> axes(vertices.size());
    for (std::size_t i = 2; i < indices.size(); i += 3) {
        const std::uint32_t corners[] = {indices[i - 2], indices[i - 1], indices[i]};
        if (std::ranges::max(corners) >= vertices.size()) continue;
        const MeshVertex &a = vertices[corners[0]], &b = vertices[corners[1]], &c = vertices[corners[2]];
        const XMFLOAT3 e1 = b.Position - a.Position, e2 = c.Position - a.Position;
        const float u1 = b.Uv.x - a.Uv.x, v1 = b.Uv.y - a.Uv.y, u2 = c.Uv.x - a.Uv.x, v2 = c.Uv.y - a.Uv.y;
        const float determinant = u1 * v2 - u2 * v1;
        // Near zero the triangle has no area in the texture, and dividing would blow up; NaN is
        // refused too.
        if (!(std::fabs(determinant) >= 1e-12f)) continue;
        // Solves e1 = u1 * U + v1 * V and e2 = u2 * U + v2 * V. With (u1, v1) = (1, 0) and (u2,
        // v2) = (0, 1) that is U = e1 and V = e2.
        const XMFLOAT3 u = (e1 * v2 - e2 * v1) * (1 / determinant), v = (e2 * u1 - e1 * u2) * (1 / determinant);
        for (const std::uint32_t corner : corners) {
            axes[corner].U += u;
            axes[corner].V += v;
        }
    }

    for (std::size_t i = 0; i < vertices.size(); ++i) {
        MeshVertex& vertex = vertices[i];
        const XMFLOAT3 normal = NormalizeOr(vertex.Normal, {}, 0);
        // Takes away the part along the normal.
        XMFLOAT3 tangent = axes[i].U - normal * Dot(axes[i].U, normal);
        if (!(LengthSquared(tangent) >= 1e-20f)) {
            // Any direction across the normal will do; the axis is chosen not to run along it. The
            // normal (0, 1, 0) gives (0, 0, 1).
            const XMFLOAT3 axis = std::fabs(normal.x) < 0.9f ? XMFLOAT3{1, 0, 0} : XMFLOAT3{0, 1, 0};
            tangent = Cross(axis, normal);
        }
        tangent = NormalizeOr(tangent, {1, 0, 0}, 0);
        // For the normal (0, 1, 0) and tangent (1, 0, 0) the cross product is (0, 0, -1): a V of
        // (0, 0, 1) gives w = 1, the opposite V gives -1.
        const bool isMirrored = Dot(Cross(normal, tangent), axes[i].V) > 0;
        vertex.Tangent = {tangent.x, tangent.y, tangent.z, isMirrored ? -1.0f : 1.0f};
    }
}

} // namespace Engine
