#pragma once

#include "Platform/ShaderCompiler/SpirvModule.h"

namespace Platform::Shaders {

/// How values lie in memory. The front end's own offsets follow another graphics interface and aren't used.
enum class Packing : std::uint8_t {
    Constants, // constant buffers: rows of 16 bytes; arrays, matrices and structures begin a new row
    Tight,     // structured buffers and group-shared memory: one 32-bit value after the other
    Slots      // a shader's own arrays: as Tight, counted in values instead of bytes
};

/// One 32-bit value inside a larger one.
struct Leaf {
    std::uint32_t Offset;
    TypeKind Kind; // Bool, Int or Float
};

class TypeLayout {
public:
    explicit TypeLayout(const SpirvModule& module) : m_Module(module) {}

    /// Bytes (Slots: values) from the first to behind the last value. Transposed: matrices are stored row after row.
    std::uint32_t SizeOf(Id type, Packing packing, bool transposed = false) const;
    /// From an element of an array, or a column of a matrix, to the next.
    std::uint32_t StrideOf(Id type, Packing packing, bool transposed = false) const;
    /// From a component of a vector, or of a matrix column, to the next.
    std::uint32_t ComponentStride(Id matrix, Packing packing, bool transposed) const;
    std::uint32_t MemberOffset(Id structure, std::uint32_t member, Packing packing) const;
    /// All values inside, in the order of their components.
    void AppendLeaves(Id type, Packing packing, bool transposed, std::uint32_t offset, std::vector<Leaf>& leaves) const;

    std::uint32_t LeafCount(Id type) const { return SizeOf(type, Packing::Slots); }

private:
    std::uint32_t Place(Id type, Packing packing, bool transposed, std::uint32_t offset) const;

    const SpirvModule& m_Module;
};

} // namespace Platform::Shaders
