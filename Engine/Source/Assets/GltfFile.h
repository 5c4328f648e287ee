#pragma once

#include "View/MeshData.h"

#include <cstdint>
#include <deque>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// A reference of a glTF file that leads nowhere.
inline constexpr std::uint32_t kNoGltfItem = 0xFFFFFFFF;

/// Why a glTF file was refused.
struct GltfError {
    bool InBuffers = false; ///< The file itself was fine.
    std::string Reason;
};

/// A glTF 2.0 file, text or binary, with its buffers: what the engine draws of it, in the file's own right-handed
/// space. Whatever a file claims, reading from it stays within its bytes and allocates no more than they explain.
///
///     GltfError error;
///     const std::optional<GltfFile> file = GltfFile::Read(path, error);
///     for (const GltfFile::Node& node : file->Nodes) ...
class GltfFile {
public:
    /// One attribute set and how its vertices are joined. The members but the last two are accessors.
    struct Primitive {
        std::uint32_t Position = kNoGltfItem, Normal = kNoGltfItem, Tangent = kNoGltfItem, Uv = kNoGltfItem;
        std::uint32_t Joints = kNoGltfItem, Weights = kNoGltfItem;
        std::uint32_t Indices = kNoGltfItem;
        std::uint32_t Material = kNoGltfItem;
        bool IsTriangles = true;
    };
    struct Mesh {
        std::string Name;
        std::vector<Primitive> Primitives;
        bool IsGround = false; ///< See GreyboxPart.
    };
    struct Node {
        std::uint32_t Mesh = kNoGltfItem, Skin = kNoGltfItem;
        DirectX::XMFLOAT4X4 World = DirectX::kIdentity4x4; ///< With its parents', for row vectors.
    };
    /// What each joint does to the vertices that hang on it, wherever the node of their mesh is.
    using Skin = std::vector<DirectX::XMFLOAT4X4>;
    struct Material {
        MaterialData Data; ///< Texture slots hold images. Blended surfaces have an alpha cutoff of one half.
        bool HasMetallicRoughness = false;
        bool IsMask = false;
    };
    struct Image {
        std::string Uri;        ///< Decoded; empty for an embedded image.
        std::string_view Bytes; ///< Of an embedded image.
    };

    GltfFile() = default;
    GltfFile(GltfFile&&) = default;
    GltfFile& operator=(GltfFile&&) = default;

    static std::optional<GltfFile> Read(const std::filesystem::path& path, GltfError& error);
    /// The same from the file's bytes; the path says where its other files lie.
    static std::optional<GltfFile> Parse(std::string bytes, const std::filesystem::path& path, GltfError& error);

    /// The mesh, skin or material, or null when there is none with this index.
    const Mesh* FindMesh(std::uint32_t index) const { return At(Meshes, index); }
    const Skin* FindSkin(std::uint32_t index) const { return At(Skins, index); }
    const Material* FindMaterial(std::uint32_t index) const { return At(Materials, index); }

    /// Whether the bytes are a part of the file itself.
    bool IsWithinSource(std::string_view bytes) const {
        return bytes.data() >= Source.data() && bytes.data() < Source.data() + Source.size();
    }

    /// Of the file and its buffers.
    std::uint64_t ByteCount() const;
    /// How many elements an accessor has; 0 when it can't be read.
    std::size_t CountOf(std::uint32_t accessor) const;
    /// The accessor's numbers one after the other. Empty when it has another number of components or lies outside its
    /// buffer.
    std::vector<float> ReadFloats(std::uint32_t accessor, int components) const;
    /// The corners of a primitive's triangles: its indices, or each vertex in turn when it has none. Nothing when the
    /// indices lie outside their buffer.
    std::optional<std::vector<std::uint32_t>> ReadCorners(const Primitive& primitive) const;

    std::vector<Node> Nodes;
    std::vector<Mesh> Meshes;
    std::vector<Skin> Skins;
    std::vector<Material> Materials;
    std::vector<Image> Images;
    std::vector<std::string_view> Buffers; ///< Empty where the file names no data.
    std::string_view Source;               ///< The bytes of the file itself.
    /// Extensions that the file can't do without and that aren't read, such as compressed meshes.
    std::vector<std::string> UnknownExtensions;
    /// What else isn't read though the surfaces show it, in words.
    std::set<std::string> Ignored;

private:
    friend class GltfParser;

    enum class Component : std::uint32_t { I8 = 5120, U8, I16, U16, U32 = 5125, F32 };
    struct View {
        std::string_view Bytes;
        std::uint64_t Stride = 0; ///< 0: element after element.
    };
    struct Accessor {
        std::uint32_t View = kNoGltfItem;
        std::uint64_t Offset = 0, Count = 0;
        Component Type = Component::F32;
        int Components = 0;
        bool Normalized = false;
        /// Elements that take another value.
        std::uint64_t SparseCount = 0;
        std::uint32_t SparseIndices = kNoGltfItem, SparseValues = kNoGltfItem; ///< Views.
        std::uint64_t SparseIndicesOffset = 0, SparseValuesOffset = 0;
        Component SparseIndicesType = Component::U32;
    };
    /// Elements that lie whole within their buffer.
    struct Elements {
        const char* First = nullptr;
        std::size_t Stride = 0;
    };

    template <typename Item>
    static const Item* At(const std::vector<Item>& items, std::uint32_t index) {
        return index < items.size() ? &items[index] : nullptr;
    }
    static std::size_t SizeOf(Component type);
    static std::uint32_t ReadUnsigned(Component type, const char* bytes);
    static void ReadFloats(Component type, bool normalized, const char* bytes, int components, float* output);
    std::optional<Elements> Locate(std::uint32_t view, std::uint64_t offset, std::uint64_t count,
                                   std::size_t elementSize) const;
    /// Whether all elements are zero but those that take another value. No file has use for more of them than it has
    /// bytes: its triangles have to name them.
    bool IsOnlySparse(const Accessor& accessor) const;
    bool ApplySparse(const Accessor& accessor, std::vector<float>& numbers) const;

    std::deque<std::string> m_Storage; ///< What the views lead to; its strings never move.
    std::vector<View> m_Views;
    std::vector<Accessor> m_Accessors;
};

/// The file that a uri of a model names: below the asset folder that holds the model, else below the model's own
/// folder. An empty path for anything that leads elsewhere.
std::filesystem::path ResolveGltfUri(const std::filesystem::path& model, std::string_view uri);

} // namespace Engine
