/*
 * Writes the C++ text that surrounds a translated shader body: static tables that describe the
 * shader, the head of its run function, and the tail with the Program and the function that hands
 * it out. WritePrologue leaves the function open and WriteEntry closes it at the label done, so
 * the body belongs between the two. The parts are tied together by generated names, such as
 * kResources, a followed by a variable's id, m0 and live, which must be spelled alike in each.
 * When m_Pairs is set, the text is for code that handles two pixel blocks or two thread groups at
 * once.
 */
#include "Platform/ShaderCompiler/LaneWriter.h"

namespace Platform::Shaders {
namespace {

// Flattens a constant into a list of ints, depth first, so that the order follows the parts of
// each composite. A float is given by its bits: 1.0 becomes int(1065353216u). The cast is needed
// because bits above the range of int would otherwise be a narrowing error inside braces. When
// ConstantBits gives nothing, a zero is written for each leaf of the type.
void AppendBits(const SpirvModule& module, const TypeLayout& layout, Id id, std::string& text) {
    const Instruction& constant = module.Constants.at(id);
    if (constant.Op == spv::OpConstantComposite) {
        for (Id part : constant.Args) AppendBits(module, layout, part, text);
        return;
    }
    const std::uint32_t bits = module.ConstantBits(id).value_or(0);
    for (std::uint32_t i = layout.LeafCount(constant.Type); i > 0; --i) text += fmt::format("int({}u), ", bits);
}

// WriteTables puts the result behind "ResourceKind::", so each text must be spelled exactly like
// its enumerator.
const char* NameOf(ResourceKind kind) {
    switch (kind) {
    case ResourceKind::ConstantBuffer:
        return "ConstantBuffer";
    case ResourceKind::ShaderResource:
        return "ShaderResource";
    case ResourceKind::UnorderedAccess:
        return "UnorderedAccess";
    case ResourceKind::Sampler:
        return "Sampler";
    }
    return "";
}

// Enumerators are written as numbers with a cast, so the generated code must be compiled with the
// same definitions of these enums. No elements give no text at all, because C++ has no arrays of
// length zero.
std::string ElementTable(std::string_view name, const std::vector<ProgramInterface::Element>& elements) {
    std::string text = fmt::format("static const StageElement {}[] = {{\n", name);
    for (const auto& element : elements)
        text += fmt::format("{{\"{}\", {}, SystemValue({}), ComponentType({}), Interpolation({}), {}, {}}},\n",
                            element.Semantic, element.SemanticIndex, int(element.System), int(element.Type),
                            int(element.Mode), element.Components, element.Slot);
    return elements.empty() ? "" : text + "};\n";
}

// Counterpart of the tables that are left out when empty: three inputs give "{kInputs, 3}", none
// give "{}", which doesn't name the missing array.
std::string TableList(std::string_view table, std::size_t count) {
    return count ? fmt::format("{{{}, {}}}", table, count) : "{}";
}

} // namespace

// Decides whether the shader may also run on sixteen lanes. One instruction from the list anywhere
// in the module rules it out. A compute shader must have rows exactly kLanes wide, so that the
// upper lanes can be the same row of the next group in x. It may also use no workgroup memory and
// no input except the global thread position.
bool LaneWriter::CanPair(SimdLevel processor) const {
    if (processor != SimdLevel::AVX512 || m_Stage == Stage::Vertex) return false;
    constexpr spv::Op kOnlyForEight[] = {spv::OpImageTexelPointer, spv::OpImageGather, spv::OpImageDrefGather,
                                         spv::OpControlBarrier, spv::OpImageQueryLod};
    for (const Block& block : m_Module.Blocks)
        for (const Instruction& instruction : block.Body)
            if (std::ranges::find(kOnlyForEight, instruction.Op) != std::end(kOnlyForEight)) return false;
    if (m_Stage == Stage::Pixel) return true;
    return m_Module.GroupSize[0] == kLanes && std::ranges::none_of(m_Module.Variables, [&](const Variable& variable) {
               return variable.Storage == spv::StorageClassWorkgroup ||
                      (variable.Storage == spv::StorageClassInput &&
                       m_Module.DecorationsOf(variable.Result).BuiltIn != spv::BuiltInGlobalInvocationId);
           });
}

// Only gathers what other members already hold, so they must be final before WriteEntry puts the
// result into kProgram.
std::uint32_t LaneWriter::Flags() const {
    const Stage stage = m_Stage;
    std::uint32_t flags = 0;
    if (m_Discards) flags |= kDiscards;
    if (m_Writes) flags |= kWritesResources;
    if (m_Module.EarlyFragmentTests) flags |= kForcesEarlyDepth;
    if (m_UsesLinear) flags |= kUsesLinear;
    if (m_TracesRays) flags |= kTracesRays;
    for (const auto& output : m_Interface.Outputs)
        if (stage == Stage::Pixel && output.System == SystemValue::Depth) flags |= kWritesDepth;
    return flags;
}

// Names and lengths here must agree with what WriteEntry puts into kProgram. The entries of
// kResources keep the order of m_Interface.Resources, because WritePrologue reads
// context.Resources by the same index.
std::string LaneWriter::WriteTables() const {
    std::string text;
    if (!m_Interface.Resources.empty()) {
        text += "static const ShaderResource kResources[] = {\n";
        for (const auto& resource : m_Interface.Resources)
            text += fmt::format("{{\"{}\", ResourceKind::{}, {}, {}, {}, {}}},\n", resource.Name, NameOf(resource.Kind),
                                resource.Register, resource.Space, resource.Count, resource.ConstantSize);
        text += "};\n";
    }
    text += ElementTable("kInputs", m_Interface.Inputs);

    // Targets are written where they belong; other outputs of a pixel have members of their own.
    std::vector<ProgramInterface::Element> outputs = m_Interface.Outputs;
    // Works on a copy, since WriteEntry still needs the original slots. In the table, a target's
    // slot follows from its index: target 2 starts at 8, even when the shader writes no other
    // target.
    if (m_Stage == Stage::Pixel) {
        std::erase_if(outputs, [](const auto& output) { return output.System != SystemValue::Target; });
        for (auto& output : outputs) output.Slot = output.SemanticIndex * 4;
    }
    text += ElementTable("kOutputs", outputs);

    // Variables with constant contents become static tables. WritePrologue leaves out the same
    // variables, so each name is declared only once.
    for (const Variable& variable : m_Module.Variables) {
        const Id contents = m_Flow.ConstantContents(variable.Result);
        if (!contents) continue;
        text += fmt::format("static const int a{}[] = {{", variable.Result);
        AppendBits(m_Module, m_Layout, contents, text);
        text += "};\n";
    }

    // Written for every stage, because kProgram always names the group size. Waves are rounded up:
    // 3 x 3 x 1 gives 9 threads and (9 + 7) / 8 = 2 waves.
    const std::uint32_t* const size = m_Module.GroupSize;
    text += fmt::format("constexpr std::uint32_t kGroupX = {}, kGroupY = {}, kGroupZ = {}, kThreads = {};\n", size[0],
                        size[1], size[2], size[0] * size[1] * size[2]);
    text += "constexpr std::uint32_t kWaves = (kThreads + 7) / 8;\n\n";
    return text;
}

// Opens the run function and declares what the body and WriteEntry refer to: the mask m0 of
// running lanes, the position of pixels or threads, the resources and the storage of variables.
// The signature depends on the stage and on m_Pairs, and must fit the way WriteEntry calls the
// function or enters it in kProgram.
std::string LaneWriter::WritePrologue() const {
    std::string text;
    if (m_Stage == Stage::Pixel) {
        text = m_Pairs
                   ? "std::uint32_t RunPair(const ShaderContext& context, const PixelInput* blocks, PixelOutput* out) "
                     "{\nconst Pixels in = Pixels::of(blocks);\n"
                   : "static std::uint32_t Run(const ShaderContext& context, const PixelInput& in, PixelOutput& out) "
                     "{\n";
        // Eight lanes form a block of 4 x 2 pixels: lane 6 has 6 & 3 = 2 and 6 >> 2 & 1 = 1, so it
        // lies two to the right and one down. The half moves the position to the pixel's centre.
        // The mask live is kept apart from m0, because it is what WriteEntry returns.
        text += "const F pixelx = itof(V(in.X) + (kLane & 3)) + 0.5f;\n"
                "const F pixely = itof(V(in.Y) + (kLane >> 2 & 1)) + 0.5f;\n"
                "I live = lanes(in.Coverage);\n"
                "const I m0 = quads(in.Coverage);\n";
    } else if (m_Stage == Stage::Vertex) {
        text = "static void Run(const ShaderContext& context, const VertexInput& in, F* outputs) {\n"
               "const I m0 = lanes(in.Active);\n";
    } else {
        text = "static void Run(const GroupCall& call, std::uint32_t wave) {\n"
               "const ShaderContext& context = *call.Context;\n"
               "char* const shared = reinterpret_cast<char*>(call.Shared);\n";
        // With pairs, Together says how many groups share the call: with rows of 8, one group
        // leaves only lanes 0 to 7 running, two use all sixteen. Otherwise the last wave may be
        // partly empty: with 9 threads, wave 1 begins at thread 8 and only its first lane runs.
        text += m_Pairs ? "const I m0 = kLane < int(call.Together * kGroupX);\n"
                        : "const I threadindex = V(int(wave * 8)) + kLane;\n"
                          "const I m0 = threadindex < int(kThreads);\n";
        // When rows are a multiple of the lanes, a wave never crosses into another row, so y and z
        // are plain ints. For rows of 16 and two rows, wave 3 starts at thread 24: x runs from 8
        // to 15 and y is 1. Other widths need all three for each lane: in a 3 x 3 x 1 group,
        // thread 7 has x = 1 and y = 2.
        if (m_Module.GroupSize[0] % kLanes == 0)
            text += "const I threadx = V(int(wave * 8 % kGroupX)) + kLane;\n"
                    "const int thready = int(wave * 8 / kGroupX % kGroupY), "
                    "threadz = int(wave * 8 / (kGroupX * kGroupY));\n";
        else
            text += "I threadx, thready, threadz;\n"
                    "for (unsigned i = 0; i < 8; ++i) {\n"
                    "const unsigned thread = wave * 8 + i;\n"
                    "threadx[i] = int(thread % kGroupX);\n"
                    "thready[i] = int(thread / kGroupX % kGroupY);\n"
                    "threadz[i] = int(thread / (kGroupX * kGroupY));\n"
                    "}\n";
    }

    // The number in each name is the resource's place in the interface, the same that ResourceOf
    // gives, and the letter tells the kind: c0, r1, s2.
    for (std::size_t i = 0; i < m_Interface.Resources.size(); ++i) {
        const ResourceKind kind = m_Interface.Resources[i].Kind;
        const char letter = kind == ResourceKind::ConstantBuffer ? 'c' : kind == ResourceKind::Sampler ? 's' : 'r';
        const char* type = kind == ResourceKind::ConstantBuffer ? "char"
                           : kind == ResourceKind::Sampler      ? "SamplerState"
                                                                : "ResourceView";
        text +=
            letter == 'c'
                ? fmt::format("const char* const c{0} = static_cast<const char*>(context.Resources[{0}].First);\n", i)
                : fmt::format("const {0}& {1}{2} = *static_cast<const {0}*>(context.Resources[{2}].First);\n", type,
                              letter, i);
    }
    // Has to come after the loop above, because each t is made from the r of the same number.
    for (std::size_t resource : m_Screens) text += fmt::format("const Rows t{0} = rowsof(r{0});\n", resource);
    for (const Variable& variable : m_Module.Variables) {
        const bool own = variable.Storage == spv::StorageClassFunction ||
                         variable.Storage == spv::StorageClassPrivate || variable.Storage == spv::StorageClassOutput;
        if (own && !m_Flow.ConstantContents(variable.Result))
            text += fmt::format("I a{}[{}] = {{}};\n", variable.Result,
                                m_Layout.LeafCount(m_Module.Type(variable.Type).Element));
    }
    return text;
}

// Copies the output variables to the caller, closes the function and adds the wrappers and tables
// through which the shader is reached.
std::string LaneWriter::WriteEntry() const {
    std::string text = "done:\n";
    for (const Variable& variable : m_Module.Variables) {
        if (variable.Storage != spv::StorageClassOutput) continue;
        const std::uint32_t slot = m_Interface.Slots.at(variable.Result);
        const std::uint32_t count = m_Layout.LeafCount(m_Module.Type(variable.Type).Element);
        for (std::uint32_t i = 0; i < count; ++i) {
            const std::string value = fmt::format("asfloat(a{}[{}])", variable.Result, i);
            if (m_Stage != Stage::Pixel) {
                text += fmt::format("outputs[{}] = {};\n", slot + i, value);
                continue;
            }
            // Finds the element that holds this slot, using the interface's own slots and not
            // those in kOutputs. With target 1 at slot 4, the third leaf has slot 6 and goes to
            // Colour[1][2]. Depth has a member of its own.
            for (const auto& element : m_Interface.Outputs) {
                if (slot + i < element.Slot || slot + i >= element.Slot + element.Components) continue;
                const std::string member =
                    element.System == SystemValue::Depth
                        ? "Depth"
                        : fmt::format("Colour[{}][{}]", element.SemanticIndex, slot + i - element.Slot);
                // A pair holds the values of two blocks in one vector, and each half goes to the
                // output of its block.
                text += m_Pairs ? fmt::format("out[0].{0} = half({1}, 0); out[1].{0} = half({1}, 1);\n", member, value)
                                : fmt::format("out.{} = {};\n", member, value);
            }
        }
    }
    text += m_Stage == Stage::Pixel ? "return bits(live);\n}\n\n" : "return;\n}\n\n";

    // Pixel pairs add only RunPair; the Program and BindShader come with the text written without
    // pairs, which declares RunPair and points to it.
    if (m_Pairs && m_Stage == Stage::Pixel) return text;
    if (m_Pairs) {
        // Both counts share one Run and differ only in kTogether, which sets the running lanes. A
        // plain loop over the waves is enough, since CanPair turns down shaders with control
        // barriers or workgroup memory.
        text +=
            "template <std::uint32_t kTogether>\n"
            "static void RunGroups(const ShaderContext& context, std::uint32_t x, std::uint32_t y, std::uint32_t z) "
            "{\nconst GroupCall call{Run, &context, {x, y, z}, kWaves, nullptr, kTogether};\n"
            "for (std::uint32_t wave = 0; wave < kWaves; ++wave) Run(call, wave);\n}\n";
    } else if (m_Stage == Stage::Compute) {
        text += "static void RunGroup(const ShaderContext& context, std::uint32_t x, std::uint32_t y, std::uint32_t z) "
                "{\nGroupCall call{Run, &context, {x, y, z}, kWaves, nullptr};\n";
        // Waves that wait for each other or share memory are handed to the services, which
        // BindShader must have set before. Without either, they can run one after the other to the
        // end.
        text += m_Barriers || m_SharedSize
                    ? fmt::format("services->RunGroup(call, {}, {});\n}}\n", m_SharedSize, m_Barriers)
                    : "for (std::uint32_t wave = 0; wave < kWaves; ++wave) Run(call, wave);\n}\n";
    }

    // Must equal the length of kOutputs, from which WriteTables drops a pixel's outputs that
    // aren't targets: one colour and a depth count as 1, not 2.
    const std::size_t outputs =
        std::size_t(m_Stage == Stage::Pixel ? std::ranges::count(m_Interface.Outputs, SystemValue::Target,
                                                                 &ProgramInterface::Element::System)
                                            : std::ptrdiff_t(m_Interface.Outputs.size()));
    if (HasPixelPairs())
        text += "std::uint32_t RunPair(const ShaderContext& context, const PixelInput* blocks, PixelOutput* out);\n";
    // Entry points of other stages become nullptr. The values are matched by position, so their
    // order must follow the fields of Program; a vertex shader ends in Run and four nullptr.
    const auto entry = [&](Stage stage, const char* function) { return stage == m_Stage ? function : "nullptr"; };
    text += fmt::format("static const Program kProgram = {{kAbiVersion, Stage({}), {}, {}, {}, {}, {}, {}, "
                        "{{kGroupX, kGroupY, kGroupZ}}, {}, {}, {}, {}, {}, {}}};\n",
                        int(m_Stage), Flags(), TableList("kResources", m_Interface.Resources.size()),
                        TableList("kInputs", m_Interface.Inputs.size()), TableList("kOutputs", outputs),
                        m_Interface.InputSlots, m_Interface.OutputSlots, m_SharedSize, entry(Stage::Vertex, "Run"),
                        entry(Stage::Pixel, "Run"), entry(Stage::Compute, m_Pairs ? "RunGroups<1>" : "RunGroup"),
                        entry(Stage::Pixel, m_CanPair ? "RunPair" : "nullptr"),
                        entry(Stage::Compute, m_Pairs ? "RunGroups<2>" : "nullptr"));
    // BindShader is marked visible because CompileNative hides symbols by default. It stores the
    // services before giving out the Program, so code reached through the result finds them set.
    text += "const ShaderServices* services;\n"
            "extern \"C\" __attribute__((visibility(\"default"
            "\"))) const Program* BindShader(const ShaderServices* provided) {\n"
            "services = provided;\nreturn &kProgram;\n}\n";
    return text;
}

} // namespace Platform::Shaders
