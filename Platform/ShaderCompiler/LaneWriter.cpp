/*
 * Writes the blocks of a SPIR-V module as C++ text made of labels and gotos, with lanes that part
 * ways tracked as masks. For a masked block n, p{n} collects the lanes that arrive and m{n} holds
 * those that run it. Write first records types and offsets, then writes the blocks into m_Code,
 * and puts the head before them last, because declarations pile up while blocks are written.
 * Values are lists of component expressions: ValueOf hands them out, Define and Alias record them,
 * and Call joins them into larger ones.
 */
#include "Platform/ShaderCompiler/LaneWriter.h"

#include <bit>
#include <cmath>
#include <stdexcept>

namespace Platform::Shaders {
namespace {

// Nine significant digits bring a finite float back to the same bits. Text with neither point nor
// exponent gets ".0", since 1f is no C++ literal: 0x3F800000 becomes 1.0f. Negative numbers, minus
// zero included, are bracketed so that a minus sign before them can't merge into "--". Infinities
// and not-a-numbers have no literal and go by their bits.
std::string FloatText(std::uint32_t bits) {
    const float value = std::bit_cast<float>(bits);
    if (!std::isfinite(value)) return fmt::format("asfloat(int(0x{:X}))", bits);
    std::string text = fmt::format("{:.9g}", value);
    if (text.find_first_of(".e") == std::string::npos) text += ".0";
    return value < 0 || std::signbit(value) ? "(" + text + "f)" : text + "f";
}

const char* TypeText(TypeKind kind, bool varying) {
    if (kind == TypeKind::Float) return varying ? "F" : "float";
    if (kind == TypeKind::Bool) return varying ? "I" : "bool";
    return varying ? "I" : "int";
}

std::string VariableName(Id id, std::size_t part) {
    return fmt::format("v{}_{}", id, part);
}

} // namespace

// Members are built in the order of their declaration: m_Interface takes the finished m_Layout,
// and m_Pairs reads m_CanPair.
LaneWriter::LaneWriter(const SpirvModule& module, Stage stage, SimdLevel processor, bool forPixelPairs)
    : m_Module(module),
      m_Stage(stage),
      m_Layout(module),
      m_Interface(module, m_Layout, stage),
      m_Flow(module),
      m_CanPair(CanPair(processor)),
      m_Pairs(m_CanPair && (stage == Stage::Compute || forPixelPairs)) {}

// Call it once per object, since shared offsets, declarations and the parts of phis are added to
// what the members already hold.
std::string LaneWriter::Write() {
    for (const Variable& variable : m_Module.Variables) {
        m_Pointers[variable.Result] = {&variable, m_Module.Type(variable.Type).Element};
        if (variable.Storage == spv::StorageClassWorkgroup) {
            // Workgroup variables lie one behind the other: with sizes of 4 and 16 bytes, the
            // offsets are 0 and 4 and m_SharedSize ends at 20.
            m_SharedOffsets[variable.Result] = m_SharedSize;
            m_SharedSize += m_Layout.SizeOf(m_Module.Type(variable.Type).Element, Packing::Tight);
        }
    }
    for (const Block& block : m_Module.Blocks) {
        for (const Instruction& phi : block.Phis) m_Types[phi.Result] = phi.Type;
        for (const Instruction& instruction : block.Body) m_Types[instruction.Result] = instruction.Type;
    }
    // Phis are read before the ways that set them have all been written.
    for (const FlowBlock& block : m_Flow.Blocks())
        for (const Instruction& phi : block.Source->Phis) {
            const std::vector<TypeKind> kinds = PartKinds(phi.Type);
            const bool varying = m_Flow.Varies(phi.Result);
            for (std::size_t i = 0; i < kinds.size(); ++i) {
                m_Declarations[TypeText(kinds[i], varying)] += VariableName(phi.Result, i) + ", ";
                m_Values[phi.Result].push_back({VariableName(phi.Result, i), varying});
            }
        }
    for (int place = 0; place < int(m_Flow.Blocks().size()); ++place) WriteBlock(place);

    const std::string body = std::move(m_Code);
    std::string file = m_Pairs ? "#define SHADER_LANES 16\n" : "";
    file += "#include \"Platform/ShaderCompiler/ShaderRuntime.h\"\n\n";
    file +=
        fmt::format("static_assert(kAbiVersion == {}, \"the headers for shaders are newer or older than this program: "
                    "build it again\");\n",
                    kAbiVersion);
    file += WriteTables();
    file += WritePrologue();
    // All variables are declared ahead of the first label, because C++ forbids a goto past an
    // initialised one. The lists end in ", ", which the substr cuts off.
    for (const auto& [type, names] : m_Declarations)
        file += fmt::format("{} {};\n", type, std::string_view(names).substr(0, names.size() - 2));
    for (int place = 0; place < int(m_Flow.Blocks().size()); ++place)
        if (place > 0 && m_Flow.Blocks()[place].Kind == Entry::Masked)
            file += fmt::format("I m{0}, p{0} = {{}};\n", place);
    file += body;
    file += WriteEntry();
    return file;
}

// ---- Blocks --------------------------------------------------------------------------------------------------------

void LaneWriter::WriteBlock(int place) {
    // Mask() depends on m_Place, so it must be set before anything of this block is written.
    const FlowBlock& block = m_Flow.Blocks()[place];
    m_Place = place;
    Line("L{}:", place);
    if (block.Kind == Entry::Masked && place > 0) {
        Line("if (!any(p{})) {{", place);
        // WriteGoOn looks from the place after its argument, hence the - 1: with a LoopEnd of 7 it
        // searches from 7. With no lane waiting, the whole loop or subtree is skipped.
        WriteGoOn(block.LoopEnd ? block.LoopEnd - 1 : block.SubtreeEnd - 1);
        Line("}}");
        // Emptying p lets the lanes of the next turn of a loop gather from nothing; otherwise
        // those of this turn would run again.
        Line("m{0} = p{0}; p{0} = I{{}};", place);
    }
    for (const Instruction& instruction : block.Source->Body) WriteInstruction(instruction);
    WriteEnd(place);
}

void LaneWriter::WriteGoOn(int place) {
    const int next = m_Flow.NextInOrder(place + 1);
    if (next < int(m_Flow.Blocks().size()))
        Line("goto L{};", next);
    else
        Line("goto done;");
}

void LaneWriter::WriteEnd(int place) {
    const FlowBlock& block = m_Flow.Blocks()[place];
    const Instruction& end = block.Source->End;
    // Discarded lanes leave "live" but not the mask of the block. The function can end early once
    // no lane is live.
    if (end.Op == spv::OpKill || end.Op == spv::OpTerminateInvocation) {
        m_Discards = true;
        Line("live &= ~{};", Mask());
        Line("if (!any(live)) goto done;");
    }
    // Under the mask of block 0 the end of a block is the end of the function. Under another mask,
    // lanes may still wait in later blocks, so control goes on to those.
    if (block.Successors.empty()) {
        if (block.Owner == 0)
            Line("goto done;");
        else
            WriteGoOn(place);
        return;
    }
    if (block.Successors.size() == 1) {
        WriteEdge(place, block.Successors[0], Mask(), true);
        return;
    }
    if (end.Op == spv::OpSwitch) {
        WriteSwitch(place);
        return;
    }

    const Part condition = ValueOf(end.Args[0])[0];
    const int yes = m_Flow.PlaceOf(end.Args[1]), no = m_Flow.PlaceOf(end.Args[2]);
    if (!m_Flow.Varies(end.Args[0])) {
        Line("if ({}) {{", condition.Text);
        WriteEdge(place, yes, Mask(), true);
        Line("}} else {{");
        WriteEdge(place, no, Mask(), true);
        Line("}}");
        return;
    }
    // Both masks are computed before either edge is written, because the moves of the first edge
    // may overwrite a phi that the condition reads. With a mask of 1110 and a condition of 0110,
    // taken is 0110 and left is 1000.
    const std::string taken = Fresh("I"), left = Fresh("I");
    Line("{} = {} & {};", taken, Mask(), Wide(condition));
    Line("{} = {} & ~{};", left, Mask(), Wide(condition));
    WriteEdge(place, yes, taken, false);
    WriteEdge(place, no, left, false);
    // A way back is jumped to at once, while lanes bound for the other target stay in its p. If no
    // lane wants another turn, the test at the top of a masked loop leads out behind it.
    if (yes <= place || no <= place)
        Line("goto L{};", yes <= place ? yes : no);
    else
        WriteGoOn(place);
}

void LaneWriter::WriteSwitch(int place) {
    const Instruction& end = m_Flow.Blocks()[place].Source->End;
    const Part selector = ValueOf(end.Args[0])[0];
    const int otherwise = m_Flow.PlaceOf(end.Args[1]);
    // Grouping by target lets values that share a block share one edge, and the map yields the
    // targets in ascending place.
    std::map<int, std::vector<std::uint32_t>> cases; // per target
    for (std::size_t i = 2; i + 1 < end.Args.size(); i += 2)
        cases[m_Flow.PlaceOf(end.Args[i + 1])].push_back(end.Args[i]);

    if (!m_Flow.Varies(end.Args[0])) {
        Line("switch ({}) {{", selector.Text);
        for (const auto& [target, values] : cases) {
            if (target == otherwise) continue;
            // Case values are raw bits, so -1 appears as int(4294967295u). No break is needed, as
            // a uniform edge ends in a goto.
            for (std::uint32_t value : values) Line("case int({}u):", value);
            WriteEdge(place, target, Mask(), true);
        }
        Line("default:");
        WriteEdge(place, otherwise, Mask(), true);
        Line("}}");
        return;
    }
    // The selector can be a component that all lanes share, of a vector that varies.
    const std::string rest = Fresh("I"), chosen = Wide(selector);
    // "rest" starts with all lanes and loses those of each case. For selectors 3, 5, 3, 9 and
    // cases 3 and 5, the taken masks are 1010 and 0100, and 0001 is left for the default.
    Line("{} = {};", rest, Mask());
    for (const auto& [target, values] : cases) {
        if (target == otherwise) continue;
        std::string equal;
        for (std::uint32_t value : values)
            equal += fmt::format("{}({} == int({}u))", equal.empty() ? "" : " | ", chosen, value);
        const std::string taken = Fresh("I");
        Line("{} = {} & ({});", taken, Mask(), equal);
        Line("{} &= ~{};", rest, taken);
        WriteEdge(place, target, taken, false);
    }
    WriteEdge(place, otherwise, rest, false);
    WriteGoOn(place);
}

// The mask is or-ed into p because lanes from several blocks can meet there. A uniform edge jumps
// straight to a Jumped or earlier target, but otherwise goes on in order, since blocks in between
// may have lanes waiting.
void LaneWriter::WriteEdge(int from, int to, const std::string& mask, bool uniform) {
    const FlowBlock& target = m_Flow.Blocks()[to];
    WriteMoves(from, to, mask);
    if (target.Kind == Entry::Masked) Line("p{} |= {};", to, mask);
    if (!uniform) return;
    if (target.Kind == Entry::Jumped || to <= from)
        Line("goto L{};", to);
    else
        WriteGoOn(from);
}

void LaneWriter::WriteMoves(int from, int to, const std::string& mask) {
    const FlowBlock& target = m_Flow.Blocks()[to];
    if (target.Source->Phis.empty()) return;
    // Lanes that haven't arrived yet will bring their own values, so the first ones to come may write all lanes. Behind
    // a loop others may wait since an earlier turn.
    const bool alone = target.Kind == Entry::Jumped || to <= from ||
                       (!m_Flow.LeavesLoop(from, to) &&
                        std::ranges::all_of(target.Predecessors, [&](int other) { return other >= from; }));
    // Phis of a block take their values at the same moment, so all sources are read into t0, t1
    // and so on before the first is assigned. Two phis that swap their values would otherwise both
    // end up with one of them. The braces let each edge count from t0 again.
    std::vector<std::string> moves;
    Line("{{");
    for (const Instruction& phi : target.Source->Phis) {
        Id source = 0;
        for (std::size_t i = 0; i < phi.Args.size(); i += 2)
            if (phi.Args[i + 1] == m_Flow.Blocks()[from].Source->Label) source = phi.Args[i];
        // An undefined source needs no move: the variable may keep whatever it holds.
        if (m_Module.Constants.contains(source) && m_Module.Constants.at(source).Op == spv::OpUndef) continue;
        const Value incoming = ValueOf(source);
        const bool varying = m_Flow.Varies(phi.Result);
        for (std::size_t i = 0; i < incoming.size(); ++i) {
            if (incoming[i].Varying && !varying) throw std::runtime_error("a value varies that should not");
            const std::string name = VariableName(phi.Result, i),
                              value = varying ? Wide(incoming[i]) : incoming[i].Text;
            const std::string kept = fmt::format("t{}", moves.size());
            Line("const auto {} = {};", kept, value);
            // A latched phi goes through sel even where the edge could write all lanes, so lanes
            // outside the mask keep their value.
            moves.push_back(!alone || m_Flow.IsLatched(phi.Result)
                                ? fmt::format("{0} = sel({1}, {2}, {0});", name, mask, kept)
                                : fmt::format("{} = {};", name, kept));
        }
    }
    for (const std::string& move : moves) Line("{}", move);
    Line("}}");
}

// ---- Values --------------------------------------------------------------------------------------------------------

TypeKind LaneWriter::ScalarKind(Id id) const {
    // Relies on the scalar kinds coming first in TypeKind, up to Float; other types are followed
    // through their elements, as from matrix to column to number.
    const TypeInfo& type = m_Module.Type(id);
    return type.Kind <= TypeKind::Float ? type.Kind : ScalarKind(type.Element);
}

// Leaves come in the order in which a Value lists its parts, so kinds[i] belongs to part i.
std::vector<TypeKind> LaneWriter::PartKinds(Id type) const {
    std::vector<Leaf> leaves;
    m_Layout.AppendLeaves(type, Packing::Slots, false, 0, leaves);
    std::vector<TypeKind> kinds;
    for (const Leaf& leaf : leaves) kinds.push_back(leaf.Kind);
    return kinds;
}

// Constants are turned into text at their first use and kept. The caller gets a copy that it may
// change or move from.
LaneWriter::Value LaneWriter::ValueOf(Id id) {
    const auto found = m_Values.find(id);
    if (found != m_Values.end()) return found->second;
    return m_Values[id] = ConstantValue(id);
}

LaneWriter::Value LaneWriter::ConstantValue(Id id) {
    const auto found = m_Module.Constants.find(id);
    if (found == m_Module.Constants.end()) throw std::runtime_error(fmt::format("the value {} isn't known", id));
    const Instruction& constant = found->second;
    if (constant.Op == spv::OpConstantComposite) {
        Value value;
        for (Id part : constant.Args)
            for (Part& component : ValueOf(part)) value.push_back(std::move(component));
        return value;
    }
    Value value;
    // A constant without bits of its own counts as zero in every part, so a null vector of three
    // floats becomes 0.0f three times.
    const std::uint32_t bits = m_Module.ConstantBits(id).value_or(0);
    for (TypeKind kind : PartKinds(constant.Type))
        value.push_back({kind == TypeKind::Float  ? FloatText(bits)
                         : kind == TypeKind::Bool ? (bits ? "true" : "false")
                                                  : fmt::format("int({}u)", bits),
                         false});
    return value;
}

Id LaneWriter::TypeOf(Id value) const {
    const auto constant = m_Module.Constants.find(value);
    return constant != m_Module.Constants.end() ? constant->second.Type : m_Types.at(value);
}

std::string LaneWriter::Fresh(const char* type) {
    std::string name = fmt::format("x{}", m_Next++);
    m_Declarations[type] += name + ", ";
    return name;
}

// A latched result is wide even if its expression is uniform, because sel mixes it lane by lane
// with the older value. Later readers see that from the recorded part.
void LaneWriter::Define(const Instruction& instruction, std::size_t part, TypeKind kind, const std::string& text,
                        bool varying) {
    const std::string name = VariableName(instruction.Result, part);
    const bool wide = varying || m_Flow.IsLatched(instruction.Result);
    m_Declarations[TypeText(kind, wide)] += name + ", ";
    Line("{}", Assignment(instruction, part, text, varying));
    Value& value = m_Values[instruction.Result];
    if (value.size() <= part) value.resize(part + 1);
    value[part] = {name, wide};
}

std::string LaneWriter::Assignment(const Instruction& instruction, std::size_t part, const std::string& text,
                                   bool varying) const {
    const std::string name = VariableName(instruction.Result, part);
    if (!m_Flow.IsLatched(instruction.Result)) return fmt::format("{} = {};", name, text);
    return fmt::format("{0} = sel({1}, {2}, {0});", name, Mask(), varying ? text : "V(" + text + ")");
}

void LaneWriter::DefineAll(const Instruction& instruction, const Value& value) {
    const std::vector<TypeKind> kinds = PartKinds(instruction.Type);
    for (std::size_t i = 0; i < kinds.size(); ++i) Define(instruction, i, kinds[i], value[i].Text, value[i].Varying);
}

// Without a latch no code is written: the result merely shares the expressions of its source. A
// latched result needs variables of its own to keep older lanes.
void LaneWriter::Alias(const Instruction& instruction, Value value) {
    if (m_Flow.IsLatched(instruction.Result))
        DefineAll(instruction, value);
    else
        m_Values[instruction.Result] = std::move(value);
}

// Builds text and writes nothing. A name that starts with a letter becomes a call, anything else
// an operator in brackets: "*" on a varying v5_0 and a uniform 2.0f gives (v5_0 * V(2.0f)).
LaneWriter::Part LaneWriter::Call(std::string_view operation, std::span<const Part> operands) {
    Part result;
    for (const Part& operand : operands) result.Varying |= operand.Varying;
    const auto text = [&](const Part& operand) { return result.Varying ? Wide(operand) : operand.Text; };

    if (std::isalpha(static_cast<unsigned char>(operation[0]))) {
        result.Text = fmt::format("{}(", operation);
        for (std::size_t i = 0; i < operands.size(); ++i) result.Text += (i ? ", " : "") + text(operands[i]);
        result.Text += ')';
    } else if (operands.size() == 1) {
        result.Text = fmt::format("({}{})", operation, text(operands[0]));
    } else {
        result.Text = fmt::format("({} {} {})", text(operands[0]), operation, text(operands[1]));
    }
    return result;
}

} // namespace Platform::Shaders
