/*
 * Takes a SPIR-V word stream apart in a single pass. The constructor cuts it into instructions and
 * hands them to ReadInstruction until the first OpFunction has been counted, and from then on to
 * ReadInFunction, which fills the basic blocks. Types, constants and decorations land in tables
 * keyed by id, which the lookup methods read later. The pass relies on SPIR-V declaring types and
 * constants before their use. The define has to precede the include, as it makes spirv.hpp provide
 * HasResultAndType.
 */
#define SPV_ENABLE_UTILITY_CODE
#include "Platform/ShaderCompiler/SpirvModule.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace Platform::Shaders {
namespace {

// SPIR-V packs text four bytes to a word, ends it with a zero and pads the last word. Text without
// a zero stops at the end of the operands.
std::string ReadText(std::span<const std::uint32_t> words) {
    const char* text = reinterpret_cast<const char*>(words.data());
    return std::string(text, strnlen(text, words.size_bytes()));
}

} // namespace

SpirvModule::SpirvModule(std::span<const std::uint32_t> words) {
    // Of the five header words only the magic number is checked.
    constexpr std::size_t kHeader = 5;
    if (words.size() < kHeader || words[0] != spv::MagicNumber) throw std::runtime_error("this is no SPIR-V");

    for (std::size_t i = kHeader; i < words.size();) {
        // The first word holds the length in its upper half and the opcode in its lower.
        // 0x0004002B is an OpConstant of four words: this one, type, result and one operand.
        const std::uint32_t length = words[i] >> 16;
        // A length of zero would keep the loop in place for ever.
        if (length == 0 || length > words.size() - i) throw std::runtime_error("SPIR-V ends inside an instruction");
        Instruction instruction;
        instruction.Op = spv::Op(words[i] & 0xFFFF);
        bool hasResult = false, hasType = false;
        spv::HasResultAndType(instruction.Op, &hasResult, &hasType);
        std::size_t at = i + 1;
        // The type, where there is one, precedes the result.
        if (hasType) instruction.Type = words[at++];
        if (hasResult) instruction.Result = words[at++];
        instruction.Args.assign(words.begin() + at, words.begin() + i + length);
        i += length;

        // OpFunction itself still goes through ReadInstruction, which raises the count, so the
        // switch takes effect with the instruction after it.
        if (m_Functions)
            ReadInFunction(std::move(instruction));
        else
            ReadInstruction(instruction);
    }
}

// Ids without decorations share one empty record, so callers can read the fields without a check,
// and asking adds nothing to the table.
const Decorations& SpirvModule::DecorationsOf(Id id) const {
    static const Decorations kNone;
    const auto found = Decorated.find(id);
    return found == Decorated.end() ? kNone : found->second;
}

const Decorations& SpirvModule::DecorationsOf(Id type, std::uint32_t member) const {
    static const Decorations kNone;
    const auto found = DecoratedMembers.find({type, member});
    return found == DecoratedMembers.end() ? kNone : found->second;
}

// A float comes back as its pattern, 1.0 as 0x3F800000. Null and undefined values count as 0 if
// their type is a scalar, while a null vector gives none.
std::optional<std::uint32_t> SpirvModule::ConstantBits(Id id) const {
    const auto found = Constants.find(id);
    if (found == Constants.end()) return std::nullopt;
    switch (found->second.Op) {
    case spv::OpConstant:
        return found->second.Args[0];
    case spv::OpConstantTrue:
        return 1;
    case spv::OpConstantFalse:
    case spv::OpConstantNull:
    case spv::OpUndef: {
        const TypeKind kind = Type(found->second.Type).Kind;
        if (kind == TypeKind::Bool || kind == TypeKind::Int || kind == TypeKind::Float) return 0;
        return std::nullopt;
    }
    default:
        return std::nullopt;
    }
}

void SpirvModule::ReadInstruction(const Instruction& instruction) {
    const auto& args = instruction.Args;
    switch (instruction.Op) {
    case spv::OpName:
        Names[args[0]] = ReadText(std::span(args).subspan(1));
        break;
    case spv::OpDecorate:
    case spv::OpDecorateString:
        // The subscript creates the record on first use, so several decorations of one id gather
        // in the same one.
        ReadDecoration(Decorated[args[0]], std::span(args).subspan(1));
        break;
    case spv::OpMemberDecorate:
        ReadDecoration(DecoratedMembers[{args[0], args[1]}], std::span(args).subspan(2));
        break;
    case spv::OpExecutionMode:
        // The operands are the entry point, the mode and then the three sizes.
        if (args[1] == spv::ExecutionModeLocalSize) std::copy_n(args.begin() + 2, 3, GroupSize);
        if (args[1] == spv::ExecutionModeEarlyFragmentTests) EarlyFragmentTests = true;
        break;
    case spv::OpConstant:
    case spv::OpConstantTrue:
    case spv::OpConstantFalse:
    case spv::OpConstantNull:
    case spv::OpConstantComposite:
    case spv::OpUndef:
        Constants[instruction.Result] = instruction;
        break;
    case spv::OpVariable:
        // An initialiser of 0 means none, as 0 is no valid id in SPIR-V.
        Variables.push_back(
            {instruction.Result, instruction.Type, spv::StorageClass(args[0]), args.size() > 1 ? args[1] : 0});
        break;
    case spv::OpFunction:
        ++m_Functions;
        break;
    default:
        // The opcodes of the types read here are consecutive. Whatever else has no case is
        // ignored.
        if (instruction.Op >= spv::OpTypeVoid && instruction.Op <= spv::OpTypePointer) ReadType(instruction);
        break;
    }
}

void SpirvModule::ReadType(const Instruction& instruction) {
    const auto& args = instruction.Args;
    // The entry is created before the switch, so types without a case are still found by Type(),
    // with the kind Void.
    TypeInfo& type = Types[instruction.Result];
    switch (instruction.Op) {
    case spv::OpTypeBool:
        type.Kind = TypeKind::Bool;
        break;
    case spv::OpTypeInt:
        type.Kind = TypeKind::Int;
        type.Signed = args[1] != 0;
        // ConstantBits hands out a single word, which holds a whole value only at this width.
        if (args[0] != 32) throw std::runtime_error(fmt::format("integers of {} bits aren't supported", args[0]));
        break;
    case spv::OpTypeFloat:
        type.Kind = TypeKind::Float;
        if (args[0] != 32) throw std::runtime_error(fmt::format("numbers of {} bits aren't supported", args[0]));
        break;
    case spv::OpTypeVector:
    case spv::OpTypeMatrix:
        type.Kind = instruction.Op == spv::OpTypeVector ? TypeKind::Vector : TypeKind::Matrix;
        type.Element = args[0];
        type.Count = args[1];
        break;
    case spv::OpTypeArray:
        type.Kind = TypeKind::Array;
        type.Element = args[0];
        // The length is the id of a constant rather than a number. Where ConstantBits can't tell
        // its value, the count becomes 1.
        type.Count = ConstantBits(args[1]).value_or(1);
        break;
    case spv::OpTypeRuntimeArray:
        type.Kind = TypeKind::RuntimeArray;
        type.Element = args[0];
        break;
    case spv::OpTypeStruct:
        type.Kind = TypeKind::Struct;
        type.Members.assign(args.begin(), args.end());
        break;
    case spv::OpTypePointer:
        type.Kind = TypeKind::Pointer;
        type.Storage = spv::StorageClass(args[0]);
        type.Element = args[1];
        break;
    case spv::OpTypeImage:
        type.Kind = TypeKind::Image;
        type.Element = args[0];
        type.Dimension = spv::Dim(args[1]);
        type.Arrayed = args[3] != 0;
        // The sixth operand says how the image is used, and 2 stands for reading and writing
        // without a sampler.
        type.Writable = args[5] == 2;
        break;
    case spv::OpTypeSampler:
        type.Kind = TypeKind::Sampler;
        break;
    case spv::OpTypeSampledImage:
        type.Kind = TypeKind::SampledImage;
        type.Element = args[0];
        break;
    default:
        break;
    }
}

// The first word names the decoration and its operands follow. Decorations without operands just
// set a flag, and unknown ones leave the target as it was.
void SpirvModule::ReadDecoration(Decorations& target, std::span<const std::uint32_t> args) {
    switch (args[0]) {
    case spv::DecorationDescriptorSet:
        target.Set = args[1];
        break;
    case spv::DecorationBinding:
        target.Binding = args[1];
        break;
    case spv::DecorationLocation:
        target.Location = args[1];
        break;
    case spv::DecorationBuiltIn:
        target.BuiltIn = args[1];
        break;
    case spv::DecorationUserSemantic:
        target.Semantic = ReadText(args.subspan(1));
        break;
    case spv::DecorationFlat:
        target.Flat = true;
        break;
    case spv::DecorationNoPerspective:
        target.NoPerspective = true;
        break;
    case spv::DecorationNonWritable:
        target.NonWritable = true;
        break;
    case spv::DecorationBlock:
        target.Block = true;
        break;
    case spv::DecorationBufferBlock:
        target.BufferBlock = true;
        break;
    case spv::DecorationRowMajor:
        target.Transposed = true;
        break;
    default:
        break;
    }
}

// Takes the instruction by value so that its operands can be moved into the block. Blocks.back()
// is the block of the latest OpLabel.
void SpirvModule::ReadInFunction(Instruction instruction) {
    switch (instruction.Op) {
    case spv::OpFunction:
        // The first OpFunction never gets here, so this one is a second function.
        throw std::runtime_error("a function could not be inlined (recursion isn't allowed)");
    case spv::OpLabel:
        Blocks.emplace_back().Label = instruction.Result;
        break;
    case spv::OpVariable:
        Variables.push_back({instruction.Result, instruction.Type, spv::StorageClass(instruction.Args[0]),
                             instruction.Args.size() > 1 ? instruction.Args[1] : 0});
        break;
    case spv::OpUndef:
        // Joins the constants of the module, so that an undefined value is looked up in the same
        // table wherever it was declared.
        Constants[instruction.Result] = std::move(instruction);
        break;
    case spv::OpPhi:
        Blocks.back().Phis.push_back(std::move(instruction));
        break;
    case spv::OpSelectionMerge:
        // Merge instructions describe the construct and compute nothing, so they go into fields of
        // the block and not into its body. Continue stays 0 for a selection, which tells it from a
        // loop.
        Blocks.back().Merge = instruction.Args[0];
        break;
    case spv::OpLoopMerge:
        Blocks.back().Merge = instruction.Args[0];
        Blocks.back().Continue = instruction.Args[1];
        break;
    case spv::OpBranch:
    case spv::OpBranchConditional:
    case spv::OpSwitch:
    case spv::OpReturn:
    case spv::OpKill:
    case spv::OpTerminateInvocation:
    case spv::OpUnreachable:
        // Kept apart from the body, as it says where control goes next.
        Blocks.back().End = std::move(instruction);
        break;
    // Parameters stand before the first label, when there is no block yet, so they mustn't reach
    // the default case.
    case spv::OpFunctionParameter:
    case spv::OpFunctionEnd:
    case spv::OpLine:
    case spv::OpNoLine:
    case spv::OpNop:
        break;
    default:
        Blocks.back().Body.push_back(std::move(instruction));
        break;
    }
}

} // namespace Platform::Shaders
