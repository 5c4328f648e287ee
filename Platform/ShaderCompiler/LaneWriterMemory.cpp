/*
 * Turns SPIR-V loads, stores, atomics, barriers and access chains into C++ text that works on a
 * whole set of lanes at once. An access chain writes no line itself: it folds its indices into a
 * record in m_Pointers, constant parts as a number and variable parts as text. Later instructions
 * look that record up, so a chain has to be written before its users. The storage class of the
 * root variable then picks the emitted form: local arrays, constant buffers, group-shared bytes or
 * resource views. Stores and atomics carry a lane mask, so that inactive lanes leave memory alone.
 */
#include "Platform/ShaderCompiler/LaneWriter.h"

#include <stdexcept>

namespace Platform::Shaders {
namespace {

// The names are spliced into the emitted text behind "AtomicOperation::". Increment and decrement
// share a name with add and subtract because WriteAtomic gives them an operand of one. An opcode
// without an entry makes WriteAtomic return false.
const std::unordered_map<int, const char*> kAtomics = {
    {spv::OpAtomicIAdd, "Add"},
    {spv::OpAtomicIIncrement, "Add"},
    {spv::OpAtomicISub, "Sub"},
    {spv::OpAtomicIDecrement, "Sub"},
    {spv::OpAtomicAnd, "And"},
    {spv::OpAtomicOr, "Or"},
    {spv::OpAtomicXor, "Xor"},
    {spv::OpAtomicExchange, "Exchange"},
    {spv::OpAtomicSMin, "Min"},
    {spv::OpAtomicSMax, "Max"},
    {spv::OpAtomicUMin, "UMin"},
    {spv::OpAtomicUMax, "UMax"},
    {spv::OpAtomicCompareExchange, "CompareExchange"},
};

// Uniform storage alone doesn't tell a constant buffer from other buffers, which is why PackingOf
// also asks for the kind of the resource.
bool IsBuffer(const Variable& variable) {
    return variable.Storage == spv::StorageClassUniform || variable.Storage == spv::StorageClassStorageBuffer;
}

} // namespace

// Gives the unit and layout in which offsets below this variable are counted. WriteAccessChain and
// LeavesOf both ask for it through the pointer's root and add up each other's offsets, so they
// have to get the same answer.
Packing LaneWriter::PackingOf(const Variable& variable) const {
    if (variable.Storage == spv::StorageClassWorkgroup) return Packing::Tight;
    // Here an offset counts scalars and not bytes: it directly indexes the emitted arrays and the
    // input slots.
    if (!IsBuffer(variable)) return Packing::Slots;
    const auto& resource = m_Interface.Resources[m_Interface.ResourceOf(variable.Result)];
    return resource.Kind == ResourceKind::ConstantBuffer ? Packing::Constants : Packing::Tight;
}

// Throws for an id that no earlier step has recorded. The reference leads into m_Pointers itself,
// so a caller that wants to change the pointer has to copy it first, as WriteAccessChain does;
// other chains may start from the same base.
const LaneWriter::Pointer& LaneWriter::PointerTo(Id id) {
    const auto found = m_Pointers.find(id);
    if (found == m_Pointers.end()) throw std::runtime_error("a pointer can't be followed");
    return found->second;
}

// Walks down the type one index at a time. With a stride of 16, a constant index 3 adds 48 to
// Offset, while an index with the text x adds "x * 16" to the Uniform or Varying text.
void LaneWriter::WriteAccessChain(const Instruction& instruction) {
    Pointer pointer = PointerTo(instruction.Args[0]);
    const Packing packing = PackingOf(*pointer.Root);
    for (std::size_t i = 1; i < instruction.Args.size(); ++i) {
        const Id index = instruction.Args[i];
        const TypeInfo& type = m_Module.Type(pointer.Type);
        const std::optional<std::uint32_t> known = m_Module.ConstantBits(index);
        // SPIR-V demands constant member indices, so the optional is read without a test. The row
        // or column order of a matrix is a decoration of the member and not of the matrix type, so
        // it has to be picked up here, before the type moves on.
        if (type.Kind == TypeKind::Struct) {
            pointer.Offset += m_Layout.MemberOffset(pointer.Type, *known, packing);
            pointer.Transposed = m_Module.DecorationsOf(pointer.Type, *known).Transposed;
            pointer.Type = type.Members[*known];
            continue;
        }
        const TypeKind inner = m_Module.Type(type.Element).Kind;
        // Indexing an array of resources selects a resource and not a place in memory, so the
        // index goes to Element and leaves the offset alone. The comparison relies on the opaque
        // kinds standing from Image onwards in TypeKind.
        if (inner >= TypeKind::Image || m_Module.DecorationsOf(type.Element).BufferBlock ||
            m_Module.DecorationsOf(type.Element).Block) {
            pointer.Element = ValueOf(index)[0];
            pointer.Type = type.Element;
            continue;
        }

        // The components of a matrix column need not be neighbours. If columns are 4 bytes apart
        // and components 16, column 2 and component 1 give 2 * 4 + 1 * 16 = 24; the usual stride
        // of a vector would miss that place.
        const std::uint32_t stride = type.Kind == TypeKind::Vector && pointer.Step
                                         ? pointer.Step
                                         : m_Layout.StrideOf(pointer.Type, packing, pointer.Transposed);
        // Set just for the column directly below a matrix. Another step down resets it to zero,
        // which stands for the ordinary layout.
        pointer.Step =
            type.Kind == TypeKind::Matrix ? m_Layout.ComponentStride(pointer.Type, packing, pointer.Transposed) : 0;
        pointer.Type = type.Element;
        if (known) {
            pointer.Offset += *known * stride;
            continue;
        }
        const Part part = ValueOf(index)[0];
        // Terms that agree across lanes are kept apart from those that differ, so that the emitted
        // code can add them as single numbers and widen the sum once.
        std::string& sum = part.Varying ? pointer.Varying : pointer.Uniform;
        sum += fmt::format("{}{} * {}", sum.empty() ? "" : " + ", part.Text, stride);
    }
    m_Pointers[instruction.Result] = std::move(pointer);
}

// Breaks the pointed-to value into scalars with their places. The order matters: leaf i belongs to
// part i of the value that is loaded or stored.
std::vector<Leaf> LaneWriter::LeavesOf(const Pointer& pointer) const {
    std::vector<Leaf> leaves;
    const Packing packing = PackingOf(*pointer.Root);
    // A matrix column is spread out by hand. Offset 8, step 16 and four components give leaves at
    // 8, 24, 40 and 56.
    if (pointer.Step) {
        const TypeInfo& column = m_Module.Type(pointer.Type);
        for (std::uint32_t i = 0; i < column.Count; ++i)
            leaves.push_back({pointer.Offset + i * pointer.Step, ScalarKind(pointer.Type)});
    } else {
        m_Layout.AppendLeaves(pointer.Type, packing, pointer.Transposed, pointer.Offset, leaves);
    }
    return leaves;
}

/// What is added to the known offset: of eight lanes, single, or nothing.
std::string LaneWriter::OffsetText(const Pointer& pointer) {
    // When both texts are empty the result is empty too, which callers read as a place fully known
    // while writing.
    if (pointer.Varying.empty()) return pointer.Uniform;
    if (pointer.Uniform.empty()) return pointer.Varying;
    return fmt::format("V({}) + {}", pointer.Uniform, pointer.Varying);
}

// Gives the expression for one scalar of an input and tells whether it differs between lanes. The
// flag has to fit the expression, because it decides whether later code treats the text as a
// single number or widens it.
LaneWriter::Part LaneWriter::InputPart(const Variable& variable, std::uint32_t leaf) {
    const Decorations& decorations = m_Module.DecorationsOf(variable.Result);
    if (decorations.BuiltIn) {
        static const char* const kThread[] = {"threadx", "thready", "threadz"};
        const std::uint32_t* const size = m_Module.GroupSize;
        // A row of the group that eight threads fill shares everything but x.
        const bool sharesRow = size[0] % kLanes == 0;
        // With 16 threads along x, 16 % 8 is 0 and eight lanes stay within one row, so y and z are
        // single numbers. With 4 along x the lanes reach into further rows and each component
        // varies.
        const bool varies = leaf == 0 || !sharesRow;
        switch (*decorations.BuiltIn) {
        case spv::BuiltInFragCoord: {
            static const char* const kPosition[] = {"pixelx", "pixely", "in.Depth", "in.W"};
            return {kPosition[leaf], true};
        }
        case spv::BuiltInFrontFacing:
            return {"in.FrontFace", false};
        case spv::BuiltInPrimitiveId:
            return {"int(in.PrimitiveId)", false};
        case spv::BuiltInLayer:
            return {"int(in.RenderTargetIndex)", false};
        case spv::BuiltInSampleId:
            return {"V(0)", true};
        case spv::BuiltInSampleMask:
            // The coverage bits are spread over the lanes and cut to one bit each, which fits a
            // single sample, as does the sample number of zero above.
            return {"(lanes(in.Coverage) & 1)", true};
        case spv::BuiltInVertexIndex:
        case spv::BuiltInVertexId:
            return {"in.VertexId", true};
        case spv::BuiltInInstanceIndex:
        case spv::BuiltInInstanceId:
            return {"int(in.InstanceId)", false};
        case spv::BuiltInWorkgroupId:
            return {fmt::format("int(call.Group[{}])", leaf), false};
        case spv::BuiltInLocalInvocationId:
            return {kThread[leaf], varies};
        case spv::BuiltInLocalInvocationIndex:
            return {"threadindex", true};
        // Group number times group size plus the thread's place: group 3 of size 8 and thread 5
        // give 29. The first term is widened just where the thread's part varies, so a shared y or
        // z stays a single number.
        case spv::BuiltInGlobalInvocationId:
            return {
                fmt::format("({}(int(call.Group[{}] * {})) + {})", varies ? "V" : "", leaf, size[leaf], kThread[leaf]),
                varies};
        default:
            throw std::runtime_error(fmt::format("{} can't be read", decorations.Semantic));
        }
    }

    // Slots count scalars: for a variable that starts at slot 4, leaf 2 reads slot 6.
    const std::uint32_t slot = m_Interface.Slots.at(variable.Result) + leaf;
    if (m_Stage == Stage::Vertex) return {fmt::format("in.Inputs[{}]", slot), true};
    if (decorations.Flat) return {fmt::format("in.Attributes[{}].Origin", slot), false};
    // Collected over the whole shader; one input without perspective is enough to set it.
    m_UsesLinear |= decorations.NoPerspective;
    const char* weights = decorations.NoPerspective ? "in.Linear1, in.Linear2" : "in.Barycentric1, in.Barycentric2";
    return {fmt::format("interpolate(in.Attributes[{}], {})", slot, weights), true};
}

void LaneWriter::WriteLoad(const Instruction& instruction) {
    const Pointer& pointer = PointerTo(instruction.Args[0]);
    const TypeKind kind = m_Module.Type(instruction.Type).Kind;
    // Images and samplers have no bits to load. The result becomes a handle that names one half,
    // the resource or the sampler, and OpSampledImage joins the halves later.
    if (kind >= TypeKind::Image) {
        Handle handle;
        handle.Image = instruction.Type;
        const std::size_t resource = m_Interface.ResourceOf(pointer.Root->Result);
        (kind == TypeKind::Sampler ? handle.Sampler : handle.Resource) = resource;
        (kind == TypeKind::Sampler ? handle.SamplerElement : handle.Element) = pointer.Element;
        m_Handles[instruction.Result] = handle;
        return;
    }

    const Variable& root = *pointer.Root;
    const std::vector<Leaf> leaves = LeavesOf(pointer);
    const std::string offset = OffsetText(pointer);
    const bool varying = !pointer.Varying.empty();
    const auto defineAll = [&](const std::function<std::string(const Leaf&)>& text, bool varies) {
        for (std::size_t i = 0; i < leaves.size(); ++i) Define(instruction, i, leaves[i].Kind, text(leaves[i]), varies);
    };

    if (root.Storage == spv::StorageClassInput) {
        // Each leaf's slot is picked while writing, so a place known only at run time has no form
        // here.
        if (!offset.empty()) throw std::runtime_error("inputs can't be indexed by a variable");
        for (std::size_t i = 0; i < leaves.size(); ++i) {
            const Part part = InputPart(root, leaves[i].Offset);
            const char* cast = leaves[i].Kind == TypeKind::Float ? "asfloat"
                               : leaves[i].Kind == TypeKind::Int ? "asint"
                                                                 : "";
            Define(instruction, i, leaves[i].Kind, fmt::format("{}({})", cast, part.Text), part.Varying);
        }
        return;
    }

    if (!IsBuffer(root) && root.Storage != spv::StorageClassWorkgroup) {
        // A table holds the same contents for all lanes, so its value varies just when the index
        // does. Other arrays hold a value per lane and vary even at a fixed place.
        const bool table = m_Flow.ConstantContents(root.Result) != 0;
        const std::uint32_t size = m_Layout.LeafCount(m_Module.Type(root.Type).Element);
        defineAll(
            [&](const Leaf& leaf) {
                // The arrays hold integer bits, so floats are cast back on the way out. With a
                // variable index, pick also gets the number of scalars in the whole variable as
                // its bound.
                const std::string value =
                    offset.empty() ? fmt::format("a{}[{}]", root.Result, leaf.Offset)
                                   : fmt::format("pick(a{}, {} + {}, {})", root.Result, offset, leaf.Offset, size);
                if (leaf.Kind == TypeKind::Float) return fmt::format("asfloat({})", value);
                if (leaf.Kind == TypeKind::Bool && table && !varying) return fmt::format("({} != 0)", value);
                return value;
            },
            !table || varying);
        return;
    }

    // One range that covers all leaves lets a single bounds check serve the whole load. Leaves at
    // 16, 20 and 24 give begin 16, end 28 and 12 bytes.
    std::uint32_t begin = ~0u, end = 0;
    for (const Leaf& leaf : leaves) {
        begin = std::min(begin, leaf.Offset);
        end = std::max(end, leaf.Offset + 4);
    }
    const std::uint32_t bytes = end - begin;
    std::string base;                                      // where the leaf at "begin" lies
    std::string shared;                                    // the same for lanes that agree
    const std::string offsets = varying ? Fresh("I") : ""; // of the lanes, from the base on
    const std::string valid = varying ? Fresh("I") : "";   // the lanes whose bytes lie inside

    const bool constants = PackingOf(root) == Packing::Constants;
    if (constants || root.Storage == spv::StorageClassWorkgroup) {
        const std::size_t resource = constants ? m_Interface.ResourceOf(root.Result) : 0;
        const std::uint32_t size = constants ? m_Interface.Resources[resource].ConstantSize : m_SharedSize;
        base = constants ? fmt::format("c{}", resource) : "shared";
        // The known part of the place moves into the base, so the bound shrinks by as much: with
        // 256 bytes and a start of 16, the variable part is held against 240. A group-shared
        // variable also begins at its own offset in the common block.
        const std::uint32_t first = begin + (constants ? 0 : m_SharedOffsets.at(root.Result));
        if (first) base += fmt::format(" + {}", first);
        if (varying) {
            // The result of inside is used without a further test, so each lane counts as valid.
            // The branch for views differs: there within gives a mask that the gather has to
            // respect.
            Line("{} = inside({}, {}, {}); {} = V(true);", offsets, offset, bytes, size - first, valid);
            shared = fmt::format("{} + first({}, {})", base, offsets, Mask());
        } else if (!offset.empty()) {
            const std::string place = Fresh("Bytes");
            Line("{} = {} + inside({}, {}, {});", place, base, offset, bytes, size - first);
            base = place;
        }
    } else {
        const std::string view = ViewText(root, pointer.Element);
        if (varying) {
            // The size of a view is known only at run time. Here begin is part of the lane offsets
            // and not of the base, but valueText needs no change, as it adds only the distance
            // from begin.
            Line("{} = {} + {}; {} = within({}, {}, {});", offsets, offset, begin, valid, view, offsets, bytes);
            base = fmt::format("data({})", view);
            shared = fmt::format("at({}, first({}, {}), {})", view, offsets, Mask(), bytes);
        } else {
            base = Fresh("Bytes");
            Line("{} = at({}, {}{}{}, {});", base, view, offset, offset.empty() ? "" : " + ", begin, bytes);
        }
    }
    // Text for one leaf, read from an address or gathered by lane. With begin at 16, the leaf at
    // 24 becomes the place plus 8. Memory holds a bool as a number, hence the comparison with
    // zero.
    const auto valueText = [&](const Leaf& leaf, const std::string& from, bool gathers) {
        const char type = leaf.Kind == TypeKind::Float ? 'f' : 'i';
        const std::string place = leaf.Offset == begin ? from : fmt::format("{} + {}", from, leaf.Offset - begin);
        const std::string value = gathers ? fmt::format("gather{}({}, {}, {})", type, place, offsets, valid)
                                          : fmt::format("load{}({})", type, place);
        return leaf.Kind == TypeKind::Bool ? fmt::format("({} != 0)", value) : value;
    };
    // Neighbouring pixels mostly look at the same record, such as a light of their part of the screen.
    const bool mayAgree = varying && leaves.size() > 1;
    // If the active lanes share an offset, each leaf is loaded once and spread over the lanes;
    // otherwise each is gathered. Both arms assign the same results. One test can spare three
    // gathers for a float3, but just one for a scalar, which skips it.
    if (mayAgree) {
        Line("if (agree({}, {})) {{ const Bytes one = {};", offsets, Mask(), shared);
        for (std::size_t i = 0; i < leaves.size(); ++i)
            Line("{}", Assignment(instruction, i, "V(" + valueText(leaves[i], "one", false) + ")", true));
        Line("}} else {{");
    }
    defineAll([&](const Leaf& leaf) { return valueText(leaf, base, varying); }, varying);
    if (mayAgree) Line("}}");
}

// Element zero has a ready name, "r" and the resource number; others are looked up in the context.
// A varying element is refused because the emitted gathers and scatters work from one base address
// for all lanes.
std::string LaneWriter::ViewText(const Variable& variable, const Part& element) {
    if (element.Varying) throw std::runtime_error("an array of buffers can't be indexed by what varies");
    const std::size_t resource = m_Interface.ResourceOf(variable.Result);
    if (element.Text == "0") return fmt::format("r{}", resource);
    return fmt::format("viewof(context.Resources[{}], {})", resource, element.Text);
}

// Serves plain and atomic stores alike. Parts of the value are matched to the leaves by position.
void LaneWriter::WriteStore(const Pointer& pointer, const Value& value) {
    const Variable& root = *pointer.Root;
    const std::vector<Leaf> leaves = LeavesOf(pointer);
    const std::string offset = OffsetText(pointer);

    if (!IsBuffer(root) && root.Storage != spv::StorageClassWorkgroup) {
        if (m_Flow.ConstantContents(root.Result)) return; // a table: written down as such
        const std::uint32_t size = m_Layout.LeafCount(m_Module.Type(root.Type).Element);
        for (std::size_t i = 0; i < leaves.size(); ++i) {
            const std::string bits =
                leaves[i].Kind == TypeKind::Float ? fmt::format("asint({})", Wide(value[i])) : Wide(value[i]);
            const std::string place = fmt::format("a{}[{}]", root.Result, leaves[i].Offset);
            // A variable index goes through put, which gets the bound and the mask. In a block
            // with an owner, sel keeps the old contents of lanes outside the mask, which a plain
            // assignment would overwrite.
            if (!offset.empty())
                Line("put(a{}, {} + {}, {}, {}, {});", root.Result, offset, leaves[i].Offset, size, bits, Mask());
            else if (m_Flow.Blocks()[m_Place].Owner == 0)
                Line("{} = {};", place, bits);
            else
                Line("{0} = sel({1}, {2}, {0});", place, Mask(), bits);
        }
        return;
    }

    const bool isShared = root.Storage == spv::StorageClassWorkgroup;
    const std::string offsets = Fresh("I"), lanes = Fresh("I");
    // Unlike in a load, the leaf offsets stay out of the base and are added in each scatter, so
    // the check has to reach from zero to the end of the last leaf.
    std::uint32_t end = 0;
    for (const Leaf& leaf : leaves) end = std::max(end, leaf.Offset + 4);
    const std::string wide = offset.empty() ? "V(0)" : pointer.Varying.empty() ? "V(" + offset + ")" : offset;
    std::string base;
    // The comparison is unsigned, so a negative offset fails as well. With 256 shared bytes, a
    // variable at 64 and an end of 16, the limit is 176: 64 + 176 + 16 just fills the block.
    if (isShared) {
        base = fmt::format("shared + {}", m_SharedOffsets.at(root.Result));
        Line("{} = {}; {} = {} & leu({}, V(int({}u)));", offsets, wide, lanes, Mask(), offsets,
             m_SharedSize - m_SharedOffsets.at(root.Result) - end);
    } else {
        // Writes to views are noted in m_Writes and masked with WriteMask(); group-shared memory
        // uses the plain Mask() and leaves the flag alone.
        m_Writes = true;
        const std::string view = ViewText(root, pointer.Element);
        base = fmt::format("data({})", view);
        Line("{} = {}; {} = {} & within({}, {}, {});", offsets, wide, lanes, WriteMask(), view, offsets, end);
    }
    for (std::size_t i = 0; i < leaves.size(); ++i) {
        // Keeps one bit of a bool, so memory receives 0 or 1, which a load turns back by comparing
        // with zero.
        const std::string stored = leaves[i].Kind == TypeKind::Bool ? "(" + Wide(value[i]) + " & 1)" : Wide(value[i]);
        Line("scatter({} + {}, {}, {}, {});", base, leaves[i].Offset, offsets, stored, lanes);
    }
}

// Returns false for an instruction that isn't a memory operation; that answer comes from
// WriteAtomic, where unmatched opcodes end up.
bool LaneWriter::WriteMemory(const Instruction& instruction) {
    const auto& args = instruction.Args;
    switch (instruction.Op) {
    case spv::OpAccessChain:
    case spv::OpInBoundsAccessChain:
        WriteAccessChain(instruction);
        return true;
    case spv::OpLoad:
        WriteLoad(instruction);
        return true;
    case spv::OpStore:
        WriteStore(PointerTo(args[0]), ValueOf(args[1]));
        return true;
    case spv::OpArrayLength: {
        const Pointer& pointer = PointerTo(args[0]);
        // The second operand is a literal member number and not an id, so it indexes the members
        // directly.
        const Id array = m_Module.Type(pointer.Type).Members[args[1]];
        Define(instruction, 0, TypeKind::Int,
               fmt::format("int({}.Size / {})", ViewText(*pointer.Root, pointer.Element),
                           m_Layout.StrideOf(array, Packing::Tight)),
               false);
        return true;
    }
    case spv::OpControlBarrier:
        m_Barriers = true;
        Line("services->Barrier();");
        return true;
    // Orders memory accesses without waiting for other threads, so a fence is enough and
    // m_Barriers stays as it is.
    case spv::OpMemoryBarrier:
        Line("__atomic_thread_fence(__ATOMIC_SEQ_CST);");
        return true;
    default:
        return WriteAtomic(instruction);
    }
}

// Takes one of three ways: atomic loads and stores become plain ones, texels go through a service
// call, and buffers or shared memory use the atomics template.
bool LaneWriter::WriteAtomic(const Instruction& instruction) {
    const auto& args = instruction.Args;
    if (instruction.Op == spv::OpAtomicLoad) {
        // WriteLoad reads just the first operand, the pointer, so the scope and semantics that
        // follow it do no harm.
        Instruction load = instruction;
        load.Op = spv::OpLoad;
        WriteLoad(load);
        return true;
    }
    if (instruction.Op == spv::OpAtomicStore) {
        WriteStore(PointerTo(args[0]), ValueOf(args[3]));
        return true;
    }
    const auto known = kAtomics.find(instruction.Op);
    if (known == kAtomics.end()) return false;

    // Operands: pointer, scope, semantics, then the value; a comparison has two semantics, the value and the expected.
    const bool compares = instruction.Op == spv::OpAtomicCompareExchange;
    // Increment and decrement end after the semantics, so three operands or fewer mean an implied
    // one.
    const std::string value = args.size() > 3 ? Wide(ValueOf(args[compares ? 4 : 3])[0]) : "V(1)";
    const std::string expected = compares ? Wide(ValueOf(args[5])[0]) : "V(0)";

    // Texel pointers are recorded by WriteTexture in m_Texels and not in m_Pointers, so this
    // lookup has to come first; PointerTo would throw for them.
    if (const auto texel = m_Texels.find(args[0]); texel != m_Texels.end()) {
        m_Writes = true;
        const std::string name = Fresh("I");
        // Needs a start value because the sel below reads the old one, and with a varying texture
        // index the code runs once per view.
        Line("{} = I{{}};", name);
        ForEachView(texel->second.first,
                    fmt::format("{0} = sel(lanes, services->TexelAtomic(view, {1}, AtomicOperation::{2}, {3}, {4}, "
                                "bits(lanes & {5})), {0});",
                                name, texel->second.second, known->second, value, expected, WriteMask()));
        Define(instruction, 0, TypeKind::Int, name, true);
        return true;
    }

    // An atomic touches one scalar of 4 bytes, so the pointer's own offset is enough and no leaves
    // are needed.
    const Pointer& pointer = PointerTo(args[0]);
    const Variable& root = *pointer.Root;
    const std::string offset = OffsetText(pointer);
    const std::string offsets = Fresh("I"), lanes = Fresh("I");
    const std::string wide = offset.empty() ? "V(0)" : pointer.Varying.empty() ? "V(" + offset + ")" : offset;
    std::string base;
    if (root.Storage == spv::StorageClassWorkgroup) {
        // Here the known offset sits in the base and is taken off the limit; for a view it is
        // added to the lane offsets instead. Doing both would count it twice.
        base = fmt::format("shared + {}", m_SharedOffsets.at(root.Result) + pointer.Offset);
        Line("{} = {}; {} = {} & leu({}, V(int({}u)));", offsets, wide, lanes, Mask(), offsets,
             m_SharedSize - m_SharedOffsets.at(root.Result) - pointer.Offset - 4);
    } else if (IsBuffer(root)) {
        m_Writes = true;
        const std::string view = ViewText(root, pointer.Element);
        base = fmt::format("data({})", view);
        Line("{} = {} + {}; {} = {} & within({}, {}, 4);", offsets, wide, pointer.Offset, lanes, WriteMask(), view,
             offsets);
    } else {
        throw std::runtime_error("atomic operations need a buffer, a texture or group-shared memory");
    }
    // Marked as varying even when the lanes share an address, since each lane gets the value found
    // by its own operation.
    Define(instruction, 0, TypeKind::Int,
           fmt::format("atomics<AtomicOperation::{}>({}, {}, {}, {}, {})", known->second, base, offsets, value,
                       expected, lanes),
           true);
    return true;
}

} // namespace Platform::Shaders
