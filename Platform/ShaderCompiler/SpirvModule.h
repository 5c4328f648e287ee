#pragma once

#include <glslang/SPIRV/spirv.hpp>

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace Platform::Shaders {

using Id = std::uint32_t;

struct Instruction {
    spv::Op Op = spv::OpNop;
    Id Type = 0, Result = 0;         // 0: none
    std::vector<std::uint32_t> Args; // the operands after type and result
};

enum class TypeKind : std::uint8_t {
    Void,
    Bool,
    Int,
    Float,
    Vector,
    Matrix, // columns of vectors
    Array,
    RuntimeArray,
    Struct,
    Pointer,
    Image,
    Sampler,
    SampledImage
};

struct TypeInfo {
    TypeKind Kind = TypeKind::Void;
    bool Signed = false;
    Id Element = 0;          // of vectors, matrices, arrays and pointers; an image's sampled type
    std::uint32_t Count = 0; // components, columns or elements
    std::vector<Id> Members; // of structures
    spv::StorageClass Storage = spv::StorageClassMax; // of pointers
    spv::Dim Dimension = spv::Dim2D;                  // of images
    bool Arrayed = false, Writable = false;
};

struct Decorations {
    std::optional<std::uint32_t> Set, Binding, Location, BuiltIn;
    std::string Semantic;
    bool Flat = false, NoPerspective = false, NonWritable = false, Block = false, BufferBlock = false;
    bool Transposed = false; // matrices stored row after row
};

struct Variable {
    Id Result = 0, Type = 0; // the type is the pointer's
    spv::StorageClass Storage = spv::StorageClassMax;
    Id Initialiser = 0;
};

/// A basic block: the phis, what it computes, and how it ends.
struct Block {
    Id Label = 0;
    std::vector<Instruction> Phis, Body;
    Instruction End;
    Id Merge = 0, Continue = 0; // of the construct that the block opens; Continue only for loops
};

/// A SPIR-V module with one function, as the front end leaves it, taken apart.
struct SpirvModule {
    std::unordered_map<Id, TypeInfo> Types;
    std::unordered_map<Id, Instruction> Constants;
    std::unordered_map<Id, std::string> Names;
    std::unordered_map<Id, Decorations> Decorated;
    std::map<std::pair<Id, std::uint32_t>, Decorations> DecoratedMembers;
    std::vector<Variable> Variables; // module scope first, then the function's
    std::vector<Block> Blocks;       // the entry first
    std::uint32_t GroupSize[3] = {1, 1, 1};
    bool EarlyFragmentTests = false;

    /// Throws std::runtime_error when the words hold something that this reader doesn't know.
    explicit SpirvModule(std::span<const std::uint32_t> words);

    const TypeInfo& Type(Id id) const { return Types.at(id); }
    const Decorations& DecorationsOf(Id id) const;
    const Decorations& DecorationsOf(Id type, std::uint32_t member) const;
    /// The value of a scalar constant as its bits; none for anything else.
    std::optional<std::uint32_t> ConstantBits(Id id) const;

private:
    void ReadInstruction(const Instruction& instruction);
    void ReadType(const Instruction& instruction);
    void ReadDecoration(Decorations& target, std::span<const std::uint32_t> args);
    void ReadInFunction(Instruction instruction);

    std::uint32_t m_Functions = 0;
};

} // namespace Platform::Shaders
