/*
 * Works out where values lie in memory under each Packing, by recursion over the types of a SPIR-V
 * module. Sizes rest on strides and member offsets, and these rest on the sizes of the inner
 * types, so a change to one rule moves everything built on it. AppendLeaves walks a type with the
 * same strides and offsets, which keeps its leaves in step with SizeOf. Nothing is stored between
 * calls.
 */
#include "Platform/ShaderCompiler/TypeLayout.h"

#include <stdexcept>

namespace Platform::Shaders {
namespace {

constexpr std::uint32_t kRow = 16; // bytes in a row of constants

// Rounds up to a whole row: 20 gives 35 / 16 * 16 = 32, while 16 stays 16.
std::uint32_t ToRow(std::uint32_t offset) {
    return (offset + kRow - 1) / kRow * kRow;
}

} // namespace

std::uint32_t TypeLayout::SizeOf(Id id, Packing packing, bool transposed) const {
    const TypeInfo& type = m_Module.Type(id);
    switch (type.Kind) {
    case TypeKind::Bool:
    case TypeKind::Int:
    case TypeKind::Float:
        return packing == Packing::Slots ? 1 : 4;
    case TypeKind::Vector:
        return type.Count * SizeOf(type.Element, packing);
    case TypeKind::Matrix: {
        const std::uint32_t rows = m_Module.Type(type.Element).Count, unit = packing == Packing::Slots ? 1 : 4;
        if (packing != Packing::Constants) return type.Count * rows * unit;
        // The last row or column isn't padded. Four columns of three rows take 3 * 16 + 12 = 60
        // bytes, or transposed 2 * 16 + 16 = 48.
        return transposed ? (rows - 1) * kRow + type.Count * 4 : (type.Count - 1) * kRow + rows * 4;
    }
    case TypeKind::Array:
        // The last element counts without padding, so three floats in Constants take 2 * 16 + 4 =
        // 36 bytes. Count must be at least 1.
        return (type.Count - 1) * StrideOf(id, packing, transposed) + SizeOf(type.Element, packing, transposed);
    case TypeKind::RuntimeArray:
        // The length isn't part of the type, so a structure that ends in such an array measures
        // only what comes before it.
        return 0;
    case TypeKind::Struct: {
        if (type.Members.empty()) return 0;
        const auto last = std::uint32_t(type.Members.size() - 1);
        return MemberOffset(id, last, packing) +
               SizeOf(type.Members[last], packing, m_Module.DecorationsOf(id, last).Transposed);
    }
    default:
        throw std::runtime_error("a resource can't be stored in memory");
    }
}

std::uint32_t TypeLayout::StrideOf(Id id, Packing packing, bool transposed) const {
    const TypeInfo& type = m_Module.Type(id);
    if (type.Kind == TypeKind::Matrix) {
        const std::uint32_t rows = m_Module.Type(type.Element).Count;
        // Slots ignore transposition, so this test has to come before the one for it.
        if (packing == Packing::Slots) return rows;
        if (transposed) return 4;
        return packing == Packing::Constants ? kRow : rows * 4;
    }
    const std::uint32_t size = SizeOf(type.Element, packing, transposed);
    return packing == Packing::Constants && type.Kind != TypeKind::Vector ? ToRow(size) : size;
}

std::uint32_t TypeLayout::ComponentStride(Id matrix, Packing packing, bool transposed) const {
    if (packing == Packing::Slots) return 1;
    if (!transposed) return 4;
    // Transposed, the next component of a column lies one row further. With three tightly packed
    // columns that is 12 bytes, so column 1, row 2 is at 1 * 4 + 2 * 12 = 28.
    return packing == Packing::Constants ? kRow : m_Module.Type(matrix).Count * 4;
}

// Where a member of this type goes that could begin at an offset.
std::uint32_t TypeLayout::Place(Id id, Packing packing, bool transposed, std::uint32_t offset) const {
    if (packing != Packing::Constants) return offset;
    const TypeKind kind = m_Module.Type(id).Kind;
    const std::uint32_t size = SizeOf(id, packing, transposed);
    // The comparison relies on the order of TypeKind: scalars before Vector, the other kinds after
    // it. A matrix that fits in one row is placed like a vector.
    const bool single = kind <= TypeKind::Vector || (kind == TypeKind::Matrix && size <= kRow);
    // A single value may share a row but not cross into the next: at offset 8, 8 bytes stay there,
    // while 12 bytes move to 16.
    return !single || offset % kRow + size > kRow ? ToRow(offset) : offset;
}

std::uint32_t TypeLayout::MemberOffset(Id structure, std::uint32_t member, Packing packing) const {
    const TypeInfo& type = m_Module.Type(structure);
    std::uint32_t offset = 0;
    // The member must exist, as nothing else ends the loop. In Constants, members of 12, 8 and 4
    // bytes land at 0, 16 and 24.
    for (std::uint32_t i = 0;; ++i) {
        const bool transposed = m_Module.DecorationsOf(structure, i).Transposed;
        offset = Place(type.Members[i], packing, transposed, offset);
        if (i == member) return offset;
        offset += SizeOf(type.Members[i], packing, transposed);
    }
}

void TypeLayout::AppendLeaves(Id id, Packing packing, bool transposed, std::uint32_t offset,
                              std::vector<Leaf>& leaves) const {
    const TypeInfo& type = m_Module.Type(id);
    switch (type.Kind) {
    case TypeKind::Bool:
    case TypeKind::Int:
    case TypeKind::Float:
        leaves.push_back({offset, type.Kind});
        break;
    case TypeKind::Vector:
    case TypeKind::Array: {
        const std::uint32_t stride = StrideOf(id, packing, transposed);
        for (std::uint32_t i = 0; i < type.Count; ++i)
            AppendLeaves(type.Element, packing, transposed, offset + i * stride, leaves);
        break;
    }
    case TypeKind::Matrix: {
        const std::uint32_t stride = StrideOf(id, packing, transposed);
        const std::uint32_t step = ComponentStride(id, packing, transposed);
        const TypeInfo& column = m_Module.Type(type.Element);
        // Leaves come column after column even when transposed; only their offsets change.
        for (std::uint32_t i = 0; i < type.Count; ++i)
            for (std::uint32_t j = 0; j < column.Count; ++j)
                AppendLeaves(column.Element, packing, false, offset + i * stride + j * step, leaves);
        break;
    }
    case TypeKind::Struct:
        for (std::uint32_t i = 0; i < type.Members.size(); ++i)
            AppendLeaves(type.Members[i], packing, m_Module.DecorationsOf(id, i).Transposed,
                         offset + MemberOffset(id, i, packing), leaves);
        break;
    default:
        throw std::runtime_error("a resource can't be stored in memory");
    }
}

} // namespace Platform::Shaders
