/*
 * Reads numbers and triangle corners out of a glTF file's accessors, and resolves the uris of a
 * model. An accessor names a view, and Locate checks that its elements lie within that view before
 * anything is allocated or read; the functions that read single elements rely on this and check no
 * bounds themselves. Sparse accessors are filled from their view, or with zeros, and ApplySparse
 * then overwrites the elements that differ.
 */
#include "Assets/GltfFile.h"

#include "Core/AssetDatabase.h"
#include "Core/Files.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

namespace Engine {

namespace {

// Copies each number out instead of casting the pointer, as a file's bytes needn't be aligned for
// its type.
template <typename Number>
void ConvertTo(const char* bytes, int components, float one, float* output) {
    for (int i = 0; i < components; ++i) {
        Number number;
        std::memcpy(&number, bytes + static_cast<std::size_t>(i) * sizeof number, sizeof number);
        const float value = static_cast<float>(number) / one;
        // Floats in a file can be NaN or infinite, and would spread through all later sums.
        output[i] = std::isfinite(value) ? value : 0;
    }
}

// Compares the names alone, so both paths should be absolute and normalized. Below /a/b, /a/b/c
// gives "c" and passes; /a/x gives "../x", the folder itself ".", and another drive an empty path.
bool IsBelow(const std::filesystem::path& path, const std::filesystem::path& folder) {
    const std::filesystem::path inside = path.lexically_relative(folder);
    return !inside.empty() && inside != "." && *inside.begin() != "..";
}

} // namespace

std::filesystem::path ResolveGltfUri(const std::filesystem::path& model, std::string_view uri) {
    std::error_code ignored;
    const std::filesystem::path folder = std::filesystem::absolute(model, ignored).lexically_normal().parent_path();
    // An absolute uri replaces the folder here, and ".." may climb out of it. The last line judges
    // the result, whatever its form was.
    const std::filesystem::path path = (folder / FromUtf8(uri)).lexically_normal();
    std::filesystem::path home = folder;
    // With the root /Assets, the model /Assets/Cars/car.gltf may use ../Shared/a.png; outside any
    // root, its own folder would be the limit. If several roots hold the model, the last one
    // counts.
    for (const std::filesystem::path& root : AssetDatabase::Get().AssetRoots())
        if (IsBelow(folder, root)) home = root;
    return IsBelow(path, home) ? path : std::filesystem::path();
}

std::optional<GltfFile> GltfFile::Read(const std::filesystem::path& path, GltfError& error) {
    std::optional<std::string> bytes = ReadFile(path);
    if (bytes) return Parse(std::move(*bytes), path, error);
    // False says that the file itself failed and not its buffers, which LoadGltfMeshParts words
    // differently.
    error = {false, "can't be read"};
    return std::nullopt;
}

std::size_t GltfFile::SizeOf(Component type) {
    switch (type) {
    case Component::I8:
    case Component::U8:
        return 1;
    case Component::I16:
    case Component::U16:
        return 2;
    case Component::U32:
    case Component::F32:
        return 4;
    }
    // A number without a name, such as 5124, has no size, and Locate refuses elements of size 0.
    return 0;
}

// Smaller types fill the low bytes of a zeroed value, which suits little-endian machines. Signed
// and float types aren't valid for indices and give 0.
std::uint32_t GltfFile::ReadUnsigned(Component type, const char* bytes) {
    std::uint32_t value = 0;
    if (type == Component::U8 || type == Component::U16 || type == Component::U32)
        std::memcpy(&value, bytes, SizeOf(type));
    return value;
}

void GltfFile::ReadFloats(Component type, bool normalized, const char* bytes, int components, float* output) {
    // Normalized integers are divided by the largest value of their type, so a U8 of 255 becomes
    // 1; others keep their value. Floats ignore the flag.
    const auto one = [normalized](float largest) { return normalized ? largest : 1; };
    switch (type) {
    case Component::I8:
        return ConvertTo<std::int8_t>(bytes, components, one(127), output);
    case Component::U8:
        return ConvertTo<std::uint8_t>(bytes, components, one(255), output);
    case Component::I16:
        return ConvertTo<std::int16_t>(bytes, components, one(32767), output);
    case Component::U16:
        return ConvertTo<std::uint16_t>(bytes, components, one(65535), output);
    case Component::U32:
        return ConvertTo<std::uint32_t>(bytes, components, one(4294967295.0f), output);
    case Component::F32:
        return ConvertTo<float>(bytes, components, 1, output);
    }
}

std::optional<GltfFile::Elements> GltfFile::Locate(std::uint32_t index, std::uint64_t offset, std::uint64_t count,
                                                   std::size_t elementSize) const {
    const View* view = At(m_Views, index);
    // A count of 0 is refused here, so that count - 1 below can't wrap around.
    if (!view || elementSize == 0 || count == 0) return std::nullopt;
    const std::uint64_t stride = view->Stride ? view->Stride : elementSize, size = view->Bytes.size();
    // The offset is compared first, as the subtraction would wrap around if it were beyond the
    // end.
    if (offset > size || elementSize > size - offset) return std::nullopt;
    // Dividing avoids a product that could overflow. With 100 bytes, offset 4, elements of 12 and
    // stride 16, 84 / 16 = 5 steps fit after the first element, so 6 elements do; the last one
    // ends at byte 96.
    if ((size - offset - elementSize) / stride < count - 1) return std::nullopt;
    return Elements{view->Bytes.data() + offset, static_cast<std::size_t>(stride)};
}

std::uint64_t GltfFile::ByteCount() const {
    std::uint64_t count = Source.size();
    for (const std::string_view buffer : Buffers) count += buffer.size();
    return count;
}

bool GltfFile::IsOnlySparse(const Accessor& accessor) const {
    // No view limits the count of such an accessor, so the size of the file has to, or a few bytes
    // could ask for billions of zeros.
    return accessor.View == kNoGltfItem && accessor.SparseCount > 0 && accessor.Count <= ByteCount();
}

// Makes the checks of ReadFloats without reading. The sparse part isn't among them, so ReadFloats
// may still return nothing for an accessor that has a count.
std::size_t GltfFile::CountOf(std::uint32_t index) const {
    const Accessor* accessor = At(m_Accessors, index);
    if (!accessor) return 0;
    if (IsOnlySparse(*accessor)) return accessor->Count;
    const std::size_t size = SizeOf(accessor->Type) * static_cast<std::size_t>(accessor->Components);
    return Locate(accessor->View, accessor->Offset, accessor->Count, size) ? accessor->Count : 0;
}

std::vector<float> GltfFile::ReadFloats(std::uint32_t index, int components) const {
    const Accessor* accessor = At(m_Accessors, index);
    if (!accessor || accessor->Components != components) return {};
    const std::size_t width = static_cast<std::size_t>(components);
    const auto elements = Locate(accessor->View, accessor->Offset, accessor->Count, SizeOf(accessor->Type) * width);
    // Without a view to read from, the accessor is usable only if its elements are zeros with
    // sparse changes.
    if (!elements && !IsOnlySparse(*accessor)) return {};

    // Starts as zeros, which is already the base of an accessor with sparse values alone.
    std::vector<float> numbers(accessor->Count * width);
    if (elements) {
        const char* bytes = elements->First;
        for (std::size_t i = 0; i < numbers.size(); i += width, bytes += elements->Stride)
            ReadFloats(accessor->Type, accessor->Normalized, bytes, components, &numbers[i]);
    }
    return ApplySparse(*accessor, numbers) ? numbers : std::vector<float>();
}

// Index i says which element value i replaces: with three components, index 2 overwrites numbers 6
// to 8. After a failure some may have been replaced, so ReadFloats throws the whole list away.
bool GltfFile::ApplySparse(const Accessor& accessor, std::vector<float>& numbers) const {
    if (accessor.SparseCount == 0) return true;
    const std::size_t width = static_cast<std::size_t>(accessor.Components);
    const auto indices = Locate(accessor.SparseIndices, accessor.SparseIndicesOffset, accessor.SparseCount,
                                SizeOf(accessor.SparseIndicesType));
    const auto values =
        Locate(accessor.SparseValues, accessor.SparseValuesOffset, accessor.SparseCount, SizeOf(accessor.Type) * width);
    if (!indices || !values) return false;
    for (std::size_t i = 0; i < accessor.SparseCount; ++i) {
        const std::uint32_t target = ReadUnsigned(accessor.SparseIndicesType, indices->First + i * indices->Stride);
        // The index comes from the file and is about to become a place in the output.
        if (target >= accessor.Count) return false;
        ReadFloats(accessor.Type, accessor.Normalized, values->First + i * values->Stride, accessor.Components,
                   &numbers[target * width]);
    }
    return true;
}

std::optional<std::vector<std::uint32_t>> GltfFile::ReadCorners(const Primitive& primitive) const {
    if (primitive.Indices == kNoGltfItem) {
        // Gives 0, 1, 2 and so on. If the positions can't be read, the list is empty, unlike
        // unreadable indices, which give nothing at all.
        std::vector<std::uint32_t> corners(CountOf(primitive.Position));
        std::iota(corners.begin(), corners.end(), 0u);
        return corners;
    }
    const Accessor* accessor = At(m_Accessors, primitive.Indices);
    if (!accessor) return std::nullopt;
    const auto elements = Locate(accessor->View, accessor->Offset, accessor->Count, SizeOf(accessor->Type));
    if (!elements) return std::nullopt;
    std::vector<std::uint32_t> corners(accessor->Count);
    // Sparse indices are as good as none: no exporter writes them.
    if (accessor->SparseCount > 0) return corners;
    // The indices aren't compared with the number of vertices here; AddPrimitive does that for
    // each triangle.
    for (std::size_t i = 0; i < corners.size(); ++i)
        corners[i] = ReadUnsigned(accessor->Type, elements->First + i * elements->Stride);
    return corners;
}

} // namespace Engine
