#pragma once

#include "Platform/ShaderCompiler/ControlFlow.h"
#include "Platform/ShaderCompiler/ProgramInterface.h"
#include "Platform/System/Processor.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <functional>
#include <set>

namespace Platform::Shaders {

/// Writes a module as C++ over eight lanes, in the terms of ShaderRuntime.h. Where the processor can do sixteen, pixel
/// shaders get a second file for two blocks of a triangle, and thread groups that know nothing of each other run in
/// pairs, row by row.
///
/// Vectors, matrices and structures fall apart into their components, so that taking them apart and putting them
/// together costs nothing. What is the same in all lanes is computed once, in ordinary variables.
class LaneWriter {
public:
    LaneWriter(const SpirvModule& module, Stage stage, SimdLevel processor, bool forPixelPairs = false);

    /// Whether the second file is worth having.
    bool HasPixelPairs() const { return m_Stage == Stage::Pixel && m_CanPair; }

    /// The whole source file. Throws std::runtime_error for what can't be translated.
    std::string Write();

private:
    struct Part { // one component of a value: an expression
        std::string Text;
        bool Varying = false;
    };
    using Value = std::vector<Part>;

    /// A place in memory, taken apart.
    struct Pointer {
        const Variable* Root = nullptr;
        Id Type = 0;
        bool Transposed = false;
        std::uint32_t Step = 0;       // between components, where Type is a column of a matrix
        std::uint32_t Offset = 0;     // what is known now
        std::string Uniform, Varying; // what comes on top, as sums
        Part Element{"0", false};     // of an array of resources
    };

    /// A texture or buffer object, with the sampler it is read through.
    struct Handle {
        std::size_t Resource = 0, Sampler = 0;
        Part Element, SamplerElement;
        Id Image = 0; // its type
    };

    // Blocks and the ways between them (LaneWriter.cpp).
    void WriteBlock(int place);
    void WriteEnd(int place);
    void WriteMoves(int from, int to, const std::string& mask);
    /// Sends lanes on to a block; what then jumps there is up to the caller, except for a uniform jump.
    void WriteEdge(int from, int to, const std::string& mask, bool uniform);
    void WriteGoOn(int place);
    void WriteSwitch(int place);
    std::string MaskOf(int place) const { return fmt::format("m{}", m_Flow.Blocks()[place].Owner); }
    std::string Mask() const { return MaskOf(m_Place); }
    /// The lanes whose writes others can see.
    std::string WriteMask() const { return m_Stage == Stage::Pixel ? Mask() + " & live" : Mask(); }

    // Values (LaneWriter.cpp).
    template <typename... Args>
    void Line(fmt::format_string<Args...> format, Args&&... args) {
        fmt::format_to(std::back_inserter(m_Code), format, std::forward<Args>(args)...);
        m_Code += '\n';
    }
    Value ValueOf(Id id);
    Value ConstantValue(Id id);
    Id TypeOf(Id value) const;
    std::string Fresh(const char* type);
    TypeKind ScalarKind(Id type) const;
    std::vector<TypeKind> PartKinds(Id type) const;
    /// Gives a component of a result its variable. An expression of eight lanes must say so.
    void Define(const Instruction& instruction, std::size_t part, TypeKind kind, const std::string& text, bool varying);
    /// The statement that gives it its value.
    std::string Assignment(const Instruction& instruction, std::size_t part, const std::string& text,
                           bool varying) const;
    void Alias(const Instruction& instruction, Value value);
    static std::string Wide(const Part& part) { return part.Varying ? part.Text : "V(" + part.Text + ")"; }
    /// Calls an operation on single components; all of them become eight lanes if one is.
    static Part Call(std::string_view operation, std::span<const Part> operands);

    // Arithmetic (LaneWriterArithmetic.cpp).
    void WriteInstruction(const Instruction& instruction);
    bool WriteComposite(const Instruction& instruction);
    bool WriteMatrix(const Instruction& instruction);
    void WriteExtended(const Instruction& instruction);
    void ComponentWise(const Instruction& instruction, std::string_view operation, std::span<const Id> operands);
    void DefineAll(const Instruction& instruction, const Value& value);
    static Part Sum(const Value& terms);
    Part Dot(const Value& a, const Value& b);
    Part Determinant(Id matrix);
    Part Stored(Part part); // gives an expression that is used again a variable

    // Memory (LaneWriterMemory.cpp).
    bool WriteMemory(const Instruction& instruction);
    const Pointer& PointerTo(Id id);
    void WriteAccessChain(const Instruction& instruction);
    void WriteLoad(const Instruction& instruction);
    void WriteStore(const Pointer& pointer, const Value& value);
    bool WriteAtomic(const Instruction& instruction);
    Packing PackingOf(const Variable& variable) const;
    std::vector<Leaf> LeavesOf(const Pointer& pointer) const;
    Part InputPart(const Variable& variable, std::uint32_t leaf);
    static std::string OffsetText(const Pointer& pointer);
    std::string ViewText(const Variable& variable, const Part& element);

    // Textures and rays (LaneWriterTextures.cpp).
    bool WriteTexture(const Instruction& instruction);
    void WriteSample(const Instruction& instruction);
    void WriteFetch(const Instruction& instruction);
    void WriteTexelStore(const Instruction& instruction);
    void WriteSizeQuery(const Instruction& instruction);
    void WriteRays(const Instruction& instruction, const Handle& handle);
    /// Runs code for each texture that the lanes access, one after the other: it finds the texture as "view", and the
    /// lanes that access it as "lanes".
    void ForEachView(const Handle& handle, const std::string& code);
    std::string TexelPlaceOf(Id image, Id coordinates, const std::string& level);
    std::string SamplerText(const Handle& handle) const;
    /// Variables for what an access gives, and the code that fills them from "o".
    std::pair<Value, std::string> Results(const Instruction& instruction, const Handle& handle);

    // The file around the function (ProgramWriter.cpp).
    /// Whether sixteen lanes can run together.
    bool CanPair(SimdLevel processor) const;
    std::string WriteTables() const;
    std::string WriteEntry() const;
    std::string WritePrologue() const;
    std::uint32_t Flags() const;

    const SpirvModule& m_Module;
    Stage m_Stage;
    TypeLayout m_Layout;
    ProgramInterface m_Interface;
    ControlFlow m_Flow;
    bool m_CanPair, m_Pairs; ///< whether this file has sixteen lanes

    int m_Place = 0; // of the block being written
    int m_Next = 0;  // number of the next nameless variable
    std::string m_Code;
    std::map<std::string, std::string> m_Declarations; // per type, the names
    std::unordered_map<Id, Id> m_Types;                // of the function's values
    std::unordered_map<Id, Value> m_Values;
    std::unordered_map<Id, Pointer> m_Pointers;
    std::unordered_map<Id, Handle> m_Handles;
    std::unordered_map<Id, std::pair<Handle, std::string>> m_Texels; // pointers to texels: texture and place
    std::unordered_map<std::string, std::string> m_Rays; // the result of a ray query, by the name of its first part
    std::uint32_t m_SharedSize = 0;
    std::unordered_map<Id, std::uint32_t> m_SharedOffsets;
    std::set<std::size_t> m_Screens; // textures whose texels may take no call
    bool m_Discards = false, m_Writes = false, m_Barriers = false, m_TracesRays = false, m_UsesLinear = false;
};

} // namespace Platform::Shaders
