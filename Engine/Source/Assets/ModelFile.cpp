/*
 * Turns a model into a string of bytes and back. The Transfer functions name the fields once, and
 * the writer and the reader offer the same calls, so both directions keep the same order. The
 * reader remembers its first failure and yields nothing from then on, which lets ReadModelFile go
 * through the whole file and judge it once at the end. It also checks that indices stay within
 * their vertices before it returns a model.
 */
#include "Assets/ModelFile.h"

#include "Platform/System/LargeMemory.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <type_traits>

// Little-endian, without gaps: "MRVM", the version, the number of parts; each part followed by its mesh; then the
// bounds, the number of triangles and the collision mesh. Every list begins with its length.
namespace Engine {

using DirectX::XMFLOAT3;

namespace {

constexpr std::string_view kMagic = "MRVM";
// Has to change with the Transfer functions and with the layout of the structs that are stored as
// raw bytes, such as MeshVertex. Files with another number are refused, not converted.
constexpr std::uint32_t kVersion = 2;
// Limits for Items, which builds its entries one by one and can't compare their total size with
// the remaining bytes beforehand as List does.
constexpr std::uint32_t kMostParts = 1'000'000;
constexpr std::uint32_t kMostLods = 64;

// ---- Names are stored in UTF-16 ----

constexpr char32_t kReplacement = 0xFFFD;

std::u16string ToUtf16(std::string_view text) {
    std::u16string units;
    for (std::size_t i = 0; i < text.size();) {
        const auto first = static_cast<unsigned char>(text[i++]);
        // The first byte tells how many more belong to the character: 0xE2 is followed by two.
        const int more = first < 0x80 ? 0 : first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
        // Keeps the payload bits of the first byte. For E2 82 AC that is 2, and the loop below
        // makes it 0x82 and then 0x20AC.
        char32_t code = more == 0 ? first : first & (0x3F >> more);
        int missing = more;
        for (; missing > 0 && i < text.size() && (text[i] & 0xC0) == 0x80; --missing)
            code = code << 6 | (text[i++] & 0x3F);
        // A sequence that breaks off becomes one replacement character. The byte that ended it
        // hasn't been consumed and starts the next character.
        if (missing > 0 || code > 0x10FFFF) code = kReplacement;
        if (code >= 0x10000) {
            // Beyond 16 bits a character takes two units: 0x1F600 becomes 0xD83D and 0xDE00. The
            // lower half needs no subtraction, since 0x10000 doesn't touch the last ten bits.
            units += static_cast<char16_t>(0xD800 + ((code - 0x10000) >> 10));
            code = 0xDC00 + (code & 0x3FF);
        }
        units += static_cast<char16_t>(code);
    }
    return units;
}

std::string ToUtf8(std::u16string_view units) {
    // Includes the bounds check, so a first half at the very end counts as unpaired.
    const auto isLow = [&](std::size_t i) { return i < units.size() && (units[i] & 0xFC00) == 0xDC00; };
    std::string text;
    for (std::size_t i = 0; i < units.size(); ++i) {
        char32_t code = units[i];
        // Joins the two halves and skips the second. A half without its partner has no form in
        // UTF-8 and is replaced in the next branch.
        if ((code & 0xFC00) == 0xD800 && isLow(i + 1))
            code = 0x10000 + ((code & 0x3FF) << 10) + (units[++i] & 0x3FF);
        else if ((code & 0xF800) == 0xD800)
            code = kReplacement;
        // The number of bytes after the first. 0x20AC needs two and is written as E2 82 AC, six
        // bits in each byte that follows.
        const int more = code < 0x80 ? 0 : code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
        constexpr unsigned char kLeads[] = {0, 0xC0, 0xE0, 0xF0};
        text += static_cast<char>(kLeads[more] | code >> 6 * more);
        for (int k = more - 1; k >= 0; --k) text += static_cast<char>(0x80 | (code >> 6 * k & 0x3F));
    }
    return text;
}

// ---- Both directions share one description of the file ----

class ModelFileWriter {
public:
    template <typename Value>
    void Field(const Value& value) {
        static_assert(std::is_trivially_copyable_v<Value>);
        m_Bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    template <typename Item>
    void List(const std::vector<Item>& items) {
        Field(static_cast<std::uint32_t>(items.size()));
        m_Bytes.append(reinterpret_cast<const char*>(items.data()), items.size() * sizeof(Item));
    }
    void Text(const std::string& text) {
        const std::u16string units = ToUtf16(text);
        // The length counts UTF-16 units, not bytes: "Door" is stored as 4 and then 8 bytes.
        Field(static_cast<std::uint32_t>(units.size()));
        m_Bytes.append(reinterpret_cast<const char*>(units.data()), units.size() * sizeof(char16_t));
    }
    /// Calls each(item) for every item, after their number.
    template <typename Item, typename Function>
    void Items(const std::vector<Item>& items, std::uint32_t, const Function& each) {
        // The limit is a matter for the reader; it is in the signature so that the Transfer
        // functions can call either class alike.
        Field(static_cast<std::uint32_t>(items.size()));
        for (const Item& item : items) each(item);
    }

    std::string Take() { return std::move(m_Bytes); }

private:
    std::string m_Bytes;
};

/// Once something is missing, everything reads as nothing.
class ModelFileReader {
public:
    explicit ModelFileReader(std::string_view bytes) : m_Bytes(bytes) {}

    template <typename Value>
    void Field(Value& value) {
        // When the bytes are missing, the value stays as it was.
        if (const char* bytes = Take(sizeof value)) std::memcpy(static_cast<void*>(&value), bytes, sizeof value);
    }
    // A bool may only hold 0 or 1, so the byte is read as a number first and anything but 0 counts
    // as true.
    void Field(bool& value) {
        std::uint8_t byte = 0;
        Field(byte);
        value = byte != 0;
    }
    template <typename Item>
    void List(std::vector<Item>& items) {
        std::uint32_t count = 0;
        Field(count);
        // The product is formed in 64 bits and can't overflow. A count larger than the rest of the
        // file fails here, before memory is reserved for it.
        const char* bytes = Take(std::uint64_t{count} * sizeof(Item));
        if (!bytes) return;
        Platform::ReserveLarge(items, count);
        // Lists can begin at any address in the file, where an Item might not be aligned. Stored
        // consists of chars and has no such demand; assign converts each one into an Item.
        const auto* stored = reinterpret_cast<const Stored<Item>*>(bytes);
        items.assign(stored, stored + count);
    }
    void Text(std::string& text) {
        std::vector<char16_t> units;
        List(units);
        text = ToUtf8({units.data(), units.size()});
    }
    template <typename Item, typename Function>
    void Items(std::vector<Item>& items, std::uint32_t most, const Function& each) {
        std::uint32_t count = 0;
        Field(count);
        if (count > most) m_Failed = true;
        // Also stops once an item fails, so a file that is cut short doesn't fill the list with
        // empty entries up to its count.
        for (std::uint32_t i = 0; i < count && !m_Failed; ++i) each(items.emplace_back());
    }

    // Bytes left over at the end count as an error as well.
    bool IsComplete() const { return !m_Failed && m_Bytes.empty(); }

private:
    /// An item as it lies in the file, at any address.
    template <typename Item>
    struct Stored {
        std::array<char, sizeof(Item)> Bytes;
        operator Item() const { return std::bit_cast<Item>(Bytes); }
    };

    const char* Take(std::uint64_t size) {
        // A failure is final: even a smaller request that would still fit gets nothing, as the
        // position in the file no longer means anything.
        m_Failed = m_Failed || size > m_Bytes.size();
        if (m_Failed) return nullptr;
        const char* bytes = m_Bytes.data();
        m_Bytes.remove_prefix(size);
        return bytes;
    }

    std::string_view m_Bytes; ///< What is left.
    bool m_Failed = false;
};

template <typename File, typename Part>
void TransferPart(File& file, Part& part) {
    // The order here is the order in the file. Mesh and MaterialIndex are left out, since the
    // upload sets them.
    file.Field(part.BaseColor);
    file.Field(part.Texture);
    file.Field(part.AlphaCutoff);
    file.Field(part.Reflectance);
    file.Field(part.Roughness);
    file.Field(part.Emissive);
    file.Field(part.DoubleSided);
    file.Field(part.HasMaterial);
    file.Field(part.Material);
}

template <typename File, typename Mesh>
void TransferMesh(File& file, Mesh& mesh) {
    file.Text(mesh.Name);
    file.List(mesh.Vertices);
    file.List(mesh.Indices);
    // The item is const when writing and not when reading, hence auto.
    file.Items(mesh.Lods, kMostLods, [&file](auto& lod) {
        file.Field(lod.Error);
        file.List(lod.Vertices);
        file.List(lod.Indices);
    });
}

template <typename File, typename Model>
void TransferRest(File& file, Model& model) {
    file.Field(model.BoundsMin);
    file.Field(model.BoundsMax);
    file.Field(model.TriangleCount);
    file.List(model.CollisionVertices);
    file.List(model.CollisionIndices);
}

template <typename Vertex>
bool AreWithin(const std::vector<std::uint32_t>& indices, const std::vector<Vertex>& vertices) {
    return std::ranges::all_of(indices, [size = vertices.size()](std::uint32_t index) { return index < size; });
}

bool HasItsVertices(const ModelMesh& mesh) {
    return AreWithin(mesh.Indices, mesh.Vertices) &&
           std::ranges::all_of(mesh.Lods, [](const MeshLod& lod) { return AreWithin(lod.Indices, lod.Vertices); });
}

} // namespace

std::string WriteModelFile(const ModelData& model) {
    ModelFileWriter file;
    // Written character by character, without a length, as ReadModelFile expects the mark at the
    // very start.
    for (const char c : kMagic) file.Field(c);
    file.Field(kVersion);
    // Advances in step with the parts, so the model must have at least as many meshes as parts.
    auto mesh = model.Meshes.begin();
    file.Items(model.Parts, kMostParts, [&](const ModelPart& part) {
        TransferPart(file, part);
        TransferMesh(file, *mesh++);
    });
    TransferRest(file, model);
    return file.Take();
}

std::optional<ModelData> ReadModelFile(std::string_view bytes) {
    std::uint32_t version = 0;
    if (!bytes.starts_with(kMagic)) return std::nullopt;
    ModelFileReader file(bytes.substr(kMagic.size()));
    file.Field(version);
    // Tested before anything else is read, because the layout of the rest depends on it. In a file
    // too short for a version it is still 0 and fails too.
    if (version != kVersion) return std::nullopt;

    ModelData model;
    file.Items(model.Parts, kMostParts, [&](ModelPart& part) {
        TransferPart(file, part);
        // Adds one mesh for each part, so both lists end up equally long and share their indices.
        TransferMesh(file, model.Meshes.emplace_back());
    });
    TransferRest(file, model);
    // After this, users of the model can follow its indices without checking them again.
    const bool isWhole = file.IsComplete() && std::ranges::all_of(model.Meshes, HasItsVertices) &&
                         AreWithin(model.CollisionIndices, model.CollisionVertices);
    return isWhole ? std::optional(std::move(model)) : std::nullopt;
}

} // namespace Engine
