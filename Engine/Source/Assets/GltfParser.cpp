/*
 * Turns the bytes of a glTF document, plain JSON or the binary container, into a GltfFile.
 * GltfFile::Parse hands them to a GltfParser, which first reads what the JSON alone tells, then
 * the buffers, then what points into them, and last weighs how much memory the scene would take.
 * The order matters, as later steps look up what earlier ones stored in m_File. A fatal problem
 * puts its reason into the caller's GltfError and ends the parse; lesser ones leave an item empty
 * or are noted in Ignored or UnknownExtensions. Buffers are views into strings that m_Storage
 * owns.
 */
#include "Assets/GltfFile.h"
#include "Assets/ModelData.h"

#include "Core/Files.h"
#include "Core/HexDigit.h"
#include "Core/Json.h"
#include "Core/JsonMember.h"
#include "Platform/Math/DirectXMath.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace Engine {

using namespace DirectX;

namespace {

constexpr std::string_view kBinaryMagic = "glTF";
constexpr std::string_view kTextureTransform = "KHR_texture_transform";
/// What is read, what models look right without, and what `Ignored` names.
constexpr std::string_view kKnownExtensions[] = {"KHR_materials_emissive_strength", "KHR_mesh_quantization",
                                                 "KHR_materials_unlit", "KHR_lights_punctual", kTextureTransform};
// Vertices packed by these are not decoded here; FindCompressedMeshes names them when a mesh has
// no plain positions.
constexpr std::string_view kCompressedMeshes[] = {"KHR_draco_mesh_compression", "EXT_meshopt_compression"};

// The caller must have checked that four bytes follow the offset. Copying them avoids a misaligned
// read, and they are taken in the byte order of the machine.
std::uint32_t ReadWord(std::string_view bytes, std::size_t offset) {
    std::uint32_t word = 0;
    std::memcpy(&word, bytes.data() + offset, sizeof word);
    return word;
}

// ---- Members of an object ----

std::uint64_t ToCount(const JsonValue& object, std::string_view key) {
    // Negative numbers become 0 before the cast, or a count of -1 would turn into 2^64 - 1.
    return static_cast<std::uint64_t>(std::max<std::int64_t>(SaturateToInt64(JsonMember(object, key).AsNumber()), 0));
}

// What is absent, not a number, negative or too large becomes kNoGltfItem, so that callers need
// just one comparison with a size. Fractions are cut off: 2.7 gives 2.
std::uint32_t ToIndex(const JsonValue& value) {
    const double number = value.AsNumber(-1);
    return number >= 0 && number < kNoGltfItem ? static_cast<std::uint32_t>(number) : kNoGltfItem;
}
std::uint32_t ToIndex(const JsonValue& object, std::string_view key) {
    return ToIndex(JsonMember(object, key));
}

/// False, with the numbers as they were, when there are not exactly as many.
bool ToFloats(const JsonValue& object, std::string_view key, float* numbers, std::size_t count) {
    const JsonValue::Array& values = JsonMember(object, key).AsArray();
    if (values.size() != count) return false;
    // An element that isn't a number leaves the caller's default in its place.
    for (std::size_t i = 0; i < count; ++i) numbers[i] = values[i].AsFloat(numbers[i]);
    return true;
}

// ---- Factors of a surface: one far beyond its range would spoil every picture that the surface gets into ----

float ToFactor(const JsonValue& object, std::string_view key, float most = 1) {
    // An absent factor counts as 1. With the usual limit, 3 becomes 1 and -0.5 becomes 0.
    return std::clamp(JsonMember(object, key).AsFloat(1), 0.0f, most);
}
// Unlike ToFactor, an absent list, or one of the wrong length, leaves the defaults that the
// caller's structure already holds.
void ToFactors(const JsonValue& object, std::string_view key, float* numbers, std::size_t count) {
    if (!ToFloats(object, key, numbers, count)) return;
    for (std::size_t i = 0; i < count; ++i) numbers[i] = std::clamp(numbers[i], 0.0f, 1.0f);
}

// ---- Texts ----

/// Ends at a zero byte: no file name holds one.
std::string DecodeUri(std::string_view uri) {
    std::string text;
    for (std::size_t i = 0; i < uri.size(); ++i) {
        char c = uri[i];
        // Both digits must lie within the text: "a%20b" becomes "a b", while a "%4" at the end, or
        // a percent sign before other letters, stays as it is.
        if (c == '%' && i + 2 < uri.size()) {
            const int high = HexDigit(uri[i + 1]), low = HexDigit(uri[i + 2]);
            if (high >= 0 && low >= 0) {
                c = static_cast<char>(high << 4 | low);
                i += 2;
            }
        }
        // Tested after decoding, so that "%00" ends the text as well as a plain zero byte.
        if (c == '\0') break;
        text += c;
    }
    return text;
}

// Four digits of 6 bits make three bytes. Padding is dropped first, so the digits left over tell
// how many bytes the last group holds. Anything outside the alphabet, line breaks included, makes
// the whole text fail.
std::optional<std::string> DecodeBase64(std::string_view text) {
    static constexpr auto kValues = [] {
        constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
        std::array<std::uint8_t, 256> values{};
        // Marks what is no digit. Real digits stay below 64, which the test after the loop relies
        // on.
        values.fill(0xFF);
        for (std::size_t i = 0; i < kDigits.size(); ++i)
            values[static_cast<unsigned char>(kDigits[i])] = static_cast<std::uint8_t>(i);
        return values;
    }();
    while (text.ends_with('=')) text.remove_suffix(1);
    std::string bytes;
    // Whole groups give three bytes for four digits, and a last partial one adds two at most, so
    // the string needn't grow.
    bytes.reserve(text.size() / 4 * 3 + 3);
    std::uint32_t bits = 0, wrong = 0;
    int pending = 0;
    for (const char c : text) {
        const std::uint8_t value = kValues[static_cast<unsigned char>(c)];
        wrong |= value;
        // Bits of earlier groups are never cleared: they move up and out, and the casts to char
        // below keep just the lowest 8.
        bits = bits << 6 | value;
        if (++pending < 4) continue;
        bytes += static_cast<char>(bits >> 16);
        bytes += static_cast<char>(bits >> 8);
        bytes += static_cast<char>(bits);
        pending = 0;
    }
    // Values of digits, joined by OR, can't exceed 63, so one 0xFF among them shows here without a
    // branch in the loop. A single digit left over holds 6 bits, too few for a byte.
    if (wrong > 63 || pending == 1) return std::nullopt;
    // Two digits hold 12 bits, of which the lowest 4 are filler; three hold 18, with 2 of filler.
    // "TQ" is 19 and 16, so bits is 1232, and shifted by 4 that is 77, an "M".
    if (pending >= 2) bytes += static_cast<char>(bits >> (pending == 2 ? 4 : 10));
    if (pending == 3) bytes += static_cast<char>(bits >> 2);
    return bytes;
}

bool IsDataUri(std::string_view uri) {
    return uri.starts_with("data:");
}

std::optional<std::string> DecodeDataUri(std::string_view uri) {
    const std::size_t comma = uri.find(',');
    // The media type before ";base64" is not looked at. Data URIs in percent encoding are refused.
    if (comma == std::string_view::npos || !uri.substr(0, comma).ends_with(";base64")) return std::nullopt;
    return DecodeBase64(uri.substr(comma + 1));
}

} // namespace

/// Turns one document into a GltfFile. Each function returns whether the file can still be used.
class GltfParser {
public:
    // Both are kept as references, so path and error must outlive the parser.
    GltfParser(const std::filesystem::path& path, GltfError& error) : m_Path(path), m_Error(error) {}

    // Good for one call: it fills m_File and moves it out at the end.
    std::optional<GltfFile> Parse(std::string bytes) {
        // The bytes go into m_Storage before anything is read, because m_Binary and the first
        // buffer may point into them for as long as the file lives. The strings there must keep
        // their addresses while more are added and when the file is moved.
        m_File.Source = m_File.m_Storage.emplace_back(std::move(bytes));
        std::string_view json = m_File.Source;
        // Without the magic the whole text is the document; with it, SplitBinary narrows json to
        // the chunk that holds it.
        if (json.starts_with(kBinaryMagic) && !SplitBinary(json)) return std::nullopt;

        std::string problem;
        const std::optional<JsonValue> root = JsonValue::Parse(json, &problem);
        if (!root) {
            Fail(std::move(problem));
            return std::nullopt;
        }
        if (!ReadDocument(*root)) return std::nullopt;
        // Stays set when ReadBuffers fails, which tells the caller that the trouble lies in the
        // buffers. It is cleared again before CheckSize, whose failure is about the scene.
        m_Error.InBuffers = true;
        if (!ReadBuffers(*root)) return std::nullopt;
        // From here on nothing fails: views need the buffers, accessors name views, skins need
        // accessors and the nodes' World, and the two searches need the accessors' counts.
        ReadViews(*root);
        ReadAccessors(*root);
        ReadSkins(*root);
        FindCompressedMeshes(*root);
        FindSparseTriangles();
        ReadImages(*root);
        m_Error.InBuffers = false;
        if (!CheckSize()) return std::nullopt;
        // The move has to be spelled out, as a member would otherwise be copied.
        return std::move(m_File);
    }

private:
    // Returns false so that callers can leave with the reason in one statement or put it after an
    // "or".
    bool Fail(std::string reason) {
        m_Error.Reason = std::move(reason);
        return false;
    }

    /// The binary form: a header, the document, and the bytes of the first buffer.
    bool SplitBinary(std::string_view& json) {
        constexpr std::uint32_t kVersion = 2, kJson = 0x4E4F534A, kBinary = 0x004E4942;
        constexpr std::size_t kHeader = 12, kChunkHeader = 8;
        std::string_view bytes = m_File.Source;
        // Makes the reads at offsets 4 and 8 below stay inside: a file needs at least 12 + 8
        // bytes.
        if (bytes.size() < kHeader + kChunkHeader) return Fail("cut off within its header");
        if (ReadWord(bytes, 4) != kVersion)
            return Fail(fmt::format("version {} of the binary form", ReadWord(bytes, 4)));
        if (ReadWord(bytes, 8) > bytes.size()) return Fail("cut off");
        // Bytes after the stated length are dropped. A length too short for a chunk leaves the
        // loop nothing to do, and the file fails for having no document.
        bytes = bytes.substr(0, ReadWord(bytes, 8));

        // It still shows the whole file, and the loop takes a document only while json is empty.
        json = {};
        // A chunk of 100 bytes at 12 has its content at 20 and the next chunk at 120. A rest
        // shorter than a chunk header ends the loop.
        for (std::size_t at = kHeader; bytes.size() >= at + kChunkHeader;) {
            const std::size_t size = ReadWord(bytes, at);
            const std::uint32_t type = ReadWord(bytes, at + 4);
            at += kChunkHeader;
            // The loop's condition ensures that at is no larger than the size here, so the
            // subtraction can't wrap.
            if (size > bytes.size() - at) return Fail("a chunk reaches beyond its end");
            const std::string_view chunk = bytes.substr(at, size);
            // The first chunk with content wins for either kind; further ones and those of other
            // types are skipped.
            if (json.empty() && type == kJson)
                json = chunk;
            else if (m_Binary.empty() && type == kBinary)
                m_Binary = chunk;
            at += size;
        }
        return !json.empty() || Fail("no document inside");
    }

    bool ReadDocument(const JsonValue& root) {
        const std::string& version = JsonMember(JsonMember(root, "asset"), "version").AsString();
        if (!version.starts_with("2.")) return Fail(version.empty() ? "not glTF 2.0" : "glTF version " + version);
        // An extension that isn't known doesn't end the parse; the caller finds its name in
        // UnknownExtensions and decides.
        for (const JsonValue& extension : JsonMember(root, "extensionsRequired").AsArray())
            if (std::ranges::find(kKnownExtensions, extension.AsString()) == std::end(kKnownExtensions))
                m_File.UnknownExtensions.push_back(extension.AsString());

        // Must be filled before the materials are read, since ImageOf looks textures up here. One
        // entry for each texture, even without a source, keeps the indices right.
        for (const JsonValue& texture : JsonMember(root, "textures").AsArray())
            m_TextureImages.push_back(ToIndex(texture, "source"));
        for (const JsonValue& material : JsonMember(root, "materials").AsArray()) ReadMaterial(material);
        for (const JsonValue& mesh : JsonMember(root, "meshes").AsArray()) ReadMesh(mesh);
        return ReadNodes(JsonMember(root, "nodes").AsArray());
    }

    // ---- Surfaces ----

    /// The image that a material's texture shows.
    std::uint32_t ImageOf(const JsonValue& object, std::string_view key) {
        const JsonValue& use = JsonMember(object, key);
        const JsonValue* transform = JsonMember(use, "extensions").Find(kTextureTransform);
        if (transform) m_File.Ignored.insert("the offset, scale and rotation of textures");
        // A set named inside the transform takes the place of the one beside the index, so only
        // the one that counts is tested.
        const JsonValue* set = transform ? transform->Find("texCoord") : nullptr;
        if ((set ? *set : JsonMember(use, "texCoord")).AsInt(0) != 0)
            m_File.Ignored.insert("further sets of texture coordinates");
        const std::uint32_t texture = ToIndex(use, "index");
        return texture < m_TextureImages.size() ? m_TextureImages[texture] : kNoTexture;
    }

    void ReadMaterial(const JsonValue& source) {
        constexpr float kMostRelief = 16, kMostGlow = 10'000;
        GltfFile::Material& material = m_File.Materials.emplace_back();
        MaterialData& data = material.Data;
        // Without this block the base colour, metallic and roughness values keep the defaults of
        // MaterialData.
        if (const JsonValue* surface = source.Find("pbrMetallicRoughness")) {
            material.HasMetallicRoughness = true;
            ToFactors(*surface, "baseColorFactor", &data.BaseColorFactor.x, 4);
            data.Metallic = ToFactor(*surface, "metallicFactor");
            data.Roughness = ToFactor(*surface, "roughnessFactor");
            data.BaseColorTexture = ImageOf(*surface, "baseColorTexture");
            data.MetallicRoughnessTexture = ImageOf(*surface, "metallicRoughnessTexture");
        }
        data.NormalTexture = ImageOf(source, "normalTexture");
        const float relief = JsonMember(JsonMember(source, "normalTexture"), "scale").AsFloat(1);
        // A negative scale turns the relief inside out and is kept, hence a range on both sides of
        // zero: -20 becomes -16.
        data.NormalScale = std::clamp(relief, -kMostRelief, kMostRelief);
        data.OcclusionTexture = ImageOf(source, "occlusionTexture");
        data.OcclusionStrength = ToFactor(JsonMember(source, "occlusionTexture"), "strength");
        data.EmissiveTexture = ImageOf(source, "emissiveTexture");
        ToFactors(source, "emissiveFactor", &data.EmissiveColor.x, 3);
        const JsonValue& strength = JsonMember(JsonMember(source, "extensions"), "KHR_materials_emissive_strength");
        // Without the extension this is 1, which leaves the emissive colour as it is.
        data.EmissiveStrength = ToFactor(strength, "emissiveStrength", kMostGlow);

        const std::string& alpha = JsonMember(source, "alphaMode").AsString();
        material.IsMask = alpha == "MASK";
        if (material.IsMask) data.AlphaCutoff = JsonMember(source, "alphaCutoff").AsFloat(0.5f);
        // Blending is turned into a cut-out at one half. IsMask stays false, so a reader can still
        // tell it from a true mask.
        if (alpha == "BLEND") data.AlphaCutoff = 0.5f;
        data.DoubleSided = JsonMember(source, "doubleSided").AsBool();
    }

    // ---- Meshes and nodes ----

    void ReadMesh(const JsonValue& source) {
        constexpr int kTriangles = 4, kStrip = 5, kFan = 6;
        GltfFile::Mesh& mesh = m_File.Meshes.emplace_back();
        mesh.Name = JsonMember(source, "name").AsString();
        mesh.IsGround = JsonMember(JsonMember(source, "extras"), "ground").AsBool();
        for (const JsonValue& element : JsonMember(source, "primitives").AsArray()) {
            const JsonValue& attributes = JsonMember(element, "attributes");
            GltfFile::Primitive& primitive = mesh.Primitives.emplace_back();
            // Accessors haven't been read yet, so these indices are only stored; an absent
            // attribute becomes kNoGltfItem.
            primitive.Position = ToIndex(attributes, "POSITION");
            primitive.Normal = ToIndex(attributes, "NORMAL");
            primitive.Tangent = ToIndex(attributes, "TANGENT");
            primitive.Uv = ToIndex(attributes, "TEXCOORD_0");
            primitive.Joints = ToIndex(attributes, "JOINTS_0");
            primitive.Weights = ToIndex(attributes, "WEIGHTS_0");
            if (attributes.Find("COLOR_0")) m_File.Ignored.insert("vertex colours");
            primitive.Indices = ToIndex(element, "indices");
            primitive.Material = ToIndex(element, "material");
            const int mode = JsonMember(element, "mode").AsInt(kTriangles);
            // Other primitives are kept with this flag false. Strips and fans get a note, points
            // and lines none.
            primitive.IsTriangles = mode == kTriangles;
            if (mode == kStrip || mode == kFan) m_File.Ignored.insert("triangles in strips and fans");
        }
    }

    static XMMATRIX LocalTransform(const JsonValue& node) {
        // The file writes columns for column vectors: the same 16 numbers as rows for row vectors.
        XMFLOAT4X4 matrix = kIdentity4x4;
        // A full matrix takes precedence over separate scale, rotation and translation.
        if (ToFloats(node, "matrix", &matrix.m[0][0], 16)) return XMLoadFloat4x4(&matrix);
        XMFLOAT3 scale{1, 1, 1}, translation;
        XMFLOAT4 rotation{0, 0, 0, 1};
        ToFloats(node, "scale", &scale.x, 3);
        ToFloats(node, "rotation", &rotation.x, 4);
        ToFloats(node, "translation", &translation.x, 3);
        return XMMatrixAffineTransformation(XMLoadFloat3(&scale), XMLoadFloat4(&rotation), XMLoadFloat3(&translation));
    }

    // First finds the parent of each node and refuses bad links, then walks from the roots
    // downwards, so that World can be made from a parent's finished one. With node 0 above 2 and 2
    // above 1, the order is 0, 2, 1.
    bool ReadNodes(const JsonValue::Array& source) {
        const std::size_t count = source.size();
        std::vector<std::uint32_t> parents(count, kNoGltfItem);
        for (std::uint32_t i = 0; i < count; ++i)
            for (const JsonValue& element : JsonMember(source[i], "children").AsArray()) {
                const std::uint32_t child = ToIndex(element);
                if (child >= count) return Fail(fmt::format("node {} has a child that isn't there", i));
                // One parent at most means that a node enters the order at most once, so the walk
                // below ends. A child listed twice by the same node is caught too.
                if (parents[child] != kNoGltfItem) return Fail(fmt::format("node {} has two parents", child));
                parents[child] = i;
            }

        // Parents come before their children. Nodes in a ring are never reached.
        std::vector<std::uint32_t> order;
        order.reserve(count);
        for (std::uint32_t i = 0; i < count; ++i)
            if (parents[i] == kNoGltfItem) order.push_back(i);
        m_File.Nodes.resize(count);
        // The list grows within the loop, so it is walked by index and its size is read anew each
        // time.
        for (std::size_t i = 0; i < order.size(); ++i) {
            const std::uint32_t index = order[i];
            GltfFile::Node& node = m_File.Nodes[index];
            node.Mesh = ToIndex(source[index], "mesh");
            node.Skin = ToIndex(source[index], "skin");
            XMMATRIX world = LocalTransform(source[index]);
            // With row vectors the node's own transform comes first and the parent's second;
            // swapped, children would land in the wrong place.
            if (parents[index] != kNoGltfItem) world = world * XMLoadFloat4x4(&m_File.Nodes[parents[index]].World);
            XMStoreFloat4x4(&node.World, world);
            for (const JsonValue& child : JsonMember(source[index], "children").AsArray())
                order.push_back(ToIndex(child));
        }
        // Of three nodes where 1 and 2 are children of each other, only 0 has no parent, so the
        // order holds 1 entry instead of 3.
        return order.size() == count || Fail("nodes that are their own parents");
    }

    // ---- Bytes ----

    bool ReadBuffers(const JsonValue& root) {
        for (const JsonValue& source : JsonMember(root, "buffers").AsArray()) {
            std::string_view& buffer = m_File.Buffers.emplace_back();
            const std::uint64_t size = ToCount(source, "byteLength");
            const JsonValue* uri = source.Find("uri");
            // Only the first buffer may stand for the binary chunk. Others without a URI stay
            // empty but keep their place, so that views still find theirs by index.
            if (!uri && (m_File.Buffers.size() > 1 || m_Binary.empty())) continue;
            if (uri) {
                std::optional<std::string> bytes = IsDataUri(uri->AsString())
                                                       ? DecodeDataUri(uri->AsString())
                                                       : ReadFile(ResolveGltfUri(m_Path, DecodeUri(uri->AsString())));
                // A data URI may be megabytes long, so the message shows just its start.
                if (!bytes) return Fail(fmt::format("can't read {}", uri->AsString().substr(0, 100)));
                buffer = m_File.m_Storage.emplace_back(std::move(*bytes));
            } else {
                buffer = m_Binary;
            }
            if (buffer.size() < size)
                return Fail(fmt::format("buffer {} has {} bytes in place of {}", m_File.Buffers.size() - 1,
                                        buffer.size(), size));
            // The source may be longer than stated, for example by padding; views must not reach
            // into the rest.
            buffer = buffer.substr(0, size);
        }
        return true;
    }

    void ReadViews(const JsonValue& root) {
        for (const JsonValue& source : JsonMember(root, "bufferViews").AsArray()) {
            GltfFile::View& view = m_File.m_Views.emplace_back();
            const std::uint32_t buffer = ToIndex(source, "buffer");
            const std::uint64_t offset = ToCount(source, "byteOffset"), length = ToCount(source, "byteLength");
            view.Stride = ToCount(source, "byteStride");
            // A view with a bad buffer or range stays in the list, empty, because accessors and
            // images name views by position.
            if (buffer >= m_File.Buffers.size()) continue;
            const std::string_view bytes = m_File.Buffers[buffer];
            // Written as a subtraction since offset + length could wrap. In 100 bytes, offset 90
            // leaves 10, so a length of 20 is refused.
            if (offset <= bytes.size() && length <= bytes.size() - offset) view.Bytes = bytes.substr(offset, length);
        }
    }

    void ReadAccessors(const JsonValue& root) {
        constexpr std::string_view kTypes[] = {"SCALAR", "VEC2", "VEC3", "VEC4"}, kMatrix = "MAT4";
        for (const JsonValue& source : JsonMember(root, "accessors").AsArray()) {
            GltfFile::Accessor& accessor = m_File.m_Accessors.emplace_back();
            accessor.View = ToIndex(source, "bufferView");
            accessor.Offset = ToCount(source, "byteOffset");
            accessor.Count = ToCount(source, "count");
            accessor.Type = static_cast<GltfFile::Component>(ToIndex(source, "componentType"));
            accessor.Normalized = JsonMember(source, "normalized").AsBool();
            const std::string& name = JsonMember(source, "type").AsString();
            const auto type = std::ranges::find(kTypes, name);
            // The place in kTypes gives the number: VEC3 is at 2 and so has 3 components. Types
            // not listed, except MAT4, keep the default.
            if (type != std::end(kTypes)) accessor.Components = static_cast<int>(type - kTypes) + 1;
            if (name == kMatrix) accessor.Components = 16;

            const JsonValue& sparse = JsonMember(source, "sparse");
            const JsonValue &indices = JsonMember(sparse, "indices"), &values = JsonMember(sparse, "values");
            // Without a sparse part this is 0, which is how FindSparseTriangles tells the two
            // kinds apart.
            accessor.SparseCount = ToCount(sparse, "count");
            accessor.SparseIndices = ToIndex(indices, "bufferView");
            accessor.SparseIndicesOffset = ToCount(indices, "byteOffset");
            accessor.SparseIndicesType = static_cast<GltfFile::Component>(ToIndex(indices, "componentType"));
            accessor.SparseValues = ToIndex(values, "bufferView");
            accessor.SparseValuesOffset = ToCount(values, "byteOffset");
        }
    }

    void ReadSkins(const JsonValue& root) {
        for (const JsonValue& source : JsonMember(root, "skins").AsArray()) {
            GltfFile::Skin& skin = m_File.Skins.emplace_back();
            const JsonValue::Array& joints = JsonMember(source, "joints").AsArray();
            const std::uint32_t accessor = ToIndex(source, "inverseBindMatrices");
            std::vector<float> toJoints;
            // Used only when there is one matrix for each joint; otherwise the joints go by their
            // nodes' World alone.
            if (m_File.CountOf(accessor) == joints.size()) toJoints = m_File.ReadFloats(accessor, 16);
            for (std::size_t i = 0; i < joints.size(); ++i) {
                // Every joint gets an entry, even when its node doesn't exist, because vertices
                // name joints by their position in this list.
                XMFLOAT4X4& joint = skin.emplace_back(kIdentity4x4);
                if (const std::uint32_t node = ToIndex(joints[i]); node < m_File.Nodes.size())
                    joint = m_File.Nodes[node].World;
                if (toJoints.empty()) continue;
                XMFLOAT4X4 toJoint;
                std::copy_n(&toJoints[16 * i], 16, &toJoint.m[0][0]);
                // A vertex goes from the mesh into the joint's space and from there into the
                // world, in that order. The 16 numbers of joint 2 start at 32.
                XMStoreFloat4x4(&joint, XMLoadFloat4x4(&toJoint) * XMLoadFloat4x4(&joint));
            }
        }
    }

    /// A file may call their compression optional and yet hold no other vertices.
    void FindCompressedMeshes(const JsonValue& root) {
        // One primitive without positions is enough to go on; a file with no meshes counts as
        // whole.
        const bool isWhole = std::ranges::all_of(m_File.Meshes, [this](const GltfFile::Mesh& mesh) {
            return std::ranges::all_of(mesh.Primitives, [this](const GltfFile::Primitive& primitive) {
                return m_File.CountOf(primitive.Position) > 0;
            });
        });
        if (isWhole) return;
        std::vector<std::string>& unknown = m_File.UnknownExtensions;
        // Names already there through extensionsRequired are not added twice.
        for (const JsonValue& extension : JsonMember(root, "extensionsUsed").AsArray())
            if (std::ranges::find(kCompressedMeshes, extension.AsString()) != std::end(kCompressedMeshes) &&
                std::ranges::find(unknown, extension.AsString()) == unknown.end())
                unknown.push_back(extension.AsString());
    }

    /// Sparse accessors may hold vertices, but not say how they are joined.
    void FindSparseTriangles() {
        for (const GltfFile::Mesh& mesh : m_File.Meshes)
            for (const GltfFile::Primitive& primitive : mesh.Primitives)
                if (const auto* indices = GltfFile::At(m_File.m_Accessors, primitive.Indices);
                    indices && indices->SparseCount > 0)
                    m_File.Ignored.insert("triangles in sparse accessors");
    }

    void ReadImages(const JsonValue& root) {
        for (const JsonValue& source : JsonMember(root, "images").AsArray()) {
            GltfFile::Image& image = m_File.Images.emplace_back();
            const std::string& uri = JsonMember(source, "uri").AsString();
            // A view takes precedence over a URI. Image files are only named here, not read, and a
            // data URI that can't be decoded leaves the image empty without ending the parse.
            if (const std::uint32_t view = ToIndex(source, "bufferView"); view < m_File.m_Views.size())
                image.Bytes = m_File.m_Views[view].Bytes;
            else if (!IsDataUri(uri))
                image.Uri = DecodeUri(uri);
            else if (std::optional<std::string> bytes = DecodeDataUri(uri))
                image.Bytes = m_File.m_Storage.emplace_back(std::move(*bytes));
        }
    }

    /// A forest may be thousands of nodes that share a tree, yet a small file must not grow into one that fills the
    /// memory.
    bool CheckSize() {
        constexpr std::uint64_t kAlways = 1 << 30, kGrowth = 8; // the latter of plain files, with room to spare
        // Any file may take 1 GiB, plus eight times its own bytes: one of 10 MiB may reach 1 GiB
        // and 80 MiB.
        const std::uint64_t most = kAlways + kGrowth * m_File.ByteCount();

        std::vector<std::uint64_t> sizes;
        for (const GltfFile::Mesh& mesh : m_File.Meshes) {
            // Starts at 1 so that nodes showing an empty mesh still count for something.
            std::uint64_t& size = sizes.emplace_back(1);
            for (const GltfFile::Primitive& primitive : mesh.Primitives) size += BuiltSize(mesh, primitive);
        }
        std::uint64_t total = 0;
        for (const GltfFile::Node& node : m_File.Nodes) {
            // Each node adds its mesh in full, shared or not: 1,000 nodes with a mesh of 2 MB
            // count as 2,000 MB. Nodes without a mesh hold kNoGltfItem, which lies beyond the
            // sizes.
            if (node.Mesh < sizes.size()) total += sizes[node.Mesh];
            if (total > most) return Fail("too many copies of its meshes");
        }
        return true;
    }

    /// The memory that one copy takes, to look at and to bump into.
    std::uint64_t BuiltSize(const GltfFile::Mesh& mesh, const GltfFile::Primitive& primitive) const {
        // A vertex counts once in full and once as a bare position, an index twice: 36 corners
        // take 288 bytes of indices.
        constexpr std::uint64_t kVertex = sizeof(MeshVertex) + sizeof(XMFLOAT3), kIndex = 2 * sizeof(std::uint32_t);
        // Without indices, each position is a corner of its own.
        const std::uint64_t corners =
            m_File.CountOf(primitive.Indices == kNoGltfItem ? primitive.Position : primitive.Indices);
        std::uint64_t vertices = 0; // a list of normals may claim more than there are positions
        for (const std::uint32_t list : {primitive.Position, primitive.Normal, primitive.Tangent, primitive.Uv,
                                         primitive.Joints, primitive.Weights})
            vertices = std::max<std::uint64_t>(vertices, m_File.CountOf(list));
        return sizeof(ModelPart) + sizeof(ModelMesh) + mesh.Name.size() + kVertex * vertices + kIndex * corners;
    }

    const std::filesystem::path& m_Path;
    GltfError& m_Error;
    GltfFile m_File;
    std::string_view m_Binary;                  ///< The binary form's buffer.
    std::vector<std::uint32_t> m_TextureImages; ///< The image of each texture.
};

std::optional<GltfFile> GltfFile::Parse(std::string bytes, const std::filesystem::path& path, GltfError& error) {
    // Cleared first, so that an error used before doesn't carry its old reason into this parse.
    error = {};
    return GltfParser(path, error).Parse(std::move(bytes));
}

} // namespace Engine
