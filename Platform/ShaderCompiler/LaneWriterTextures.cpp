/*
 * Turns SPIR-V texture instructions into C++ text. Handles, made by loads and joined by
 * OpSampledImage, say which texture and sampler an access uses, so they have to be recorded before
 * the access is written. Most writers build a snippet that fills an array "o" from a "view", add
 * the lines that copy "o" into fresh names, and hand it to ForEachView, which supplies the view
 * and the lanes it applies to. Common cases get a narrow helper and the rest a general one.
 * Samples through a marker are not texture reads but ray queries, and branch off to WriteRays.
 */
#include "Platform/ShaderCompiler/LaneWriter.h"

#include <stdexcept>

namespace Platform::Shaders {
namespace {

// Counts the coordinates without the array slice. A cube has three because it is sampled by a
// direction; WriteSizeQuery sets that to two, as its faces have just width and height.
int DimensionsOf(const TypeInfo& image) {
    switch (image.Dimension) {
    case spv::Dim1D:
    case spv::DimBuffer:
        return 1;
    case spv::Dim2D:
        return 2;
    case spv::Dim3D:
    case spv::DimCube:
        return 3;
    default:
        throw std::runtime_error("a kind of texture isn't supported");
    }
}

/// The optional operands that follow the fixed ones of a texture access.
struct ImageOperands {
    // Zero stands for an absent operand, as no SPIR-V id is zero.
    Id Bias = 0, Level = 0, Dx = 0, Dy = 0, Offset = 0;

    // The first word is a mask, and the operands follow in the order of its bits, so the tests
    // below have to keep that order. With a level and an offset, the level is args[1] and the
    // offset args[2]. Operands of higher bits come after these and don't shift them.
    explicit ImageOperands(std::span<const std::uint32_t> args) {
        // An access without optional operands has no mask word either, and leaves each field at
        // zero.
        if (args.empty()) return;
        std::size_t next = 1;
        if (args[0] & spv::ImageOperandsBiasMask) Bias = args[next++];
        if (args[0] & spv::ImageOperandsLodMask) Level = args[next++];
        if (args[0] & spv::ImageOperandsGradMask) {
            Dx = args[next++];
            Dy = args[next++];
        }
        if (args[0] & (spv::ImageOperandsConstOffsetMask | spv::ImageOperandsOffsetMask)) Offset = args[next++];
    }
};

} // namespace

// Returns false for an instruction that isn't a texture operation. Joining handles and forming
// texel pointers emits nothing; it just records what later accesses look up.
bool LaneWriter::WriteTexture(const Instruction& instruction) {
    const auto& args = instruction.Args;
    switch (instruction.Op) {
    case spv::OpSampledImage: {
        // A copy, because the same image may be joined with several samplers.
        Handle handle = m_Handles.at(args[0]);
        const Handle& sampler = m_Handles.at(args[1]);
        handle.Sampler = sampler.Sampler;
        handle.SamplerElement = sampler.SamplerElement;
        m_Handles[instruction.Result] = handle;
        return true;
    }
    case spv::OpImage:
        // The sampler half stays in the handle; fetches and size queries don't look at it.
        m_Handles[instruction.Result] = m_Handles.at(args[0]);
        return true;
    case spv::OpImageSampleImplicitLod:
    case spv::OpImageSampleExplicitLod:
    case spv::OpImageSampleDrefImplicitLod:
    case spv::OpImageSampleDrefExplicitLod:
    case spv::OpImageGather:
    case spv::OpImageDrefGather:
    case spv::OpImageQueryLod:
        WriteSample(instruction);
        return true;
    case spv::OpImageFetch:
    case spv::OpImageRead:
        WriteFetch(instruction);
        return true;
    case spv::OpImageWrite:
        WriteTexelStore(instruction);
        return true;
    // Keeps the texture and the text of the place for WriteAtomic, which finds them by the result
    // id.
    case spv::OpImageTexelPointer: {
        const Pointer& pointer = PointerTo(args[0]);
        Handle handle;
        handle.Image = pointer.Type;
        handle.Resource = m_Interface.ResourceOf(pointer.Root->Result);
        handle.Element = pointer.Element;
        m_Texels[instruction.Result] = {handle, TexelPlaceOf(pointer.Type, args[1], "V(0)")};
        return true;
    }
    case spv::OpImageQuerySize:
    case spv::OpImageQuerySizeLod:
    case spv::OpImageQueryLevels:
    case spv::OpImageQuerySamples:
        WriteSizeQuery(instruction);
        return true;
    default:
        return false;
    }
}

// Element zero has a ready name, "s" and the resource number. A varying element is reduced to that
// of the first active lane, so one sampler serves the whole call.
std::string LaneWriter::SamplerText(const Handle& handle) const {
    if (handle.SamplerElement.Text == "0") return fmt::format("s{}", handle.Sampler);
    const std::string element = handle.SamplerElement.Varying
                                    ? fmt::format("first({}, {})", handle.SamplerElement.Text, Mask())
                                    : handle.SamplerElement.Text;
    return fmt::format("samplerof(context.Resources[{}], {})", handle.Sampler, element);
}

// Wraps the code in a block where "view" is the texture and "lanes" marks the lanes that read from
// it. The code is passed as an argument and not as a format, so its braces need no doubling.
void LaneWriter::ForEachView(const Handle& handle, const std::string& code) {
    if (!handle.Element.Varying) {
        const std::string view = handle.Element.Text == "0" ? fmt::format("r{}", handle.Resource)
                                                            : fmt::format("viewof(context.Resources[{}], {})",
                                                                          handle.Resource, handle.Element.Text);
        Line("{{ const ResourceView& view = {}; const I lanes = V(true);\n{}\n}}", view, code);
        return;
    }
    // Runs once per distinct index among the active lanes: indices 2 2 5 2 2 5 2 2 take two
    // passes, for 2 and then for 5. Each pass removes at least the lane it took the index from, so
    // the loop ends.
    Line("for (I rest = {}; any(rest);) {{", Mask());
    // The comparison isn't limited to active lanes: an inactive lane with the same index is marked
    // too. Code that changes memory therefore has to combine "lanes" with WriteMask().
    Line("const int which = first({}, rest); const I lanes = {} == which; rest &= ~lanes;", handle.Element.Text,
         handle.Element.Text);
    Line("const ResourceView& view = viewof(context.Resources[{}], which);\n{}\n}}", handle.Resource, code);
}

// Makes a fresh name for each part of the result and the code that fills it from "o". That code
// has to follow the texture call inside the same block, while the names outlive it.
std::pair<LaneWriter::Value, std::string> LaneWriter::Results(const Instruction& instruction, const Handle& handle) {
    const std::vector<TypeKind> kinds = PartKinds(instruction.Type);
    Value value;
    std::string code;
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        const std::string name = Fresh("F");
        // With several passes, sel keeps what earlier passes wrote for other lanes; a plain
        // assignment would lose it.
        code += handle.Element.Varying ? fmt::format("{0} = sel(lanes, o[{1}], {0}); ", name, i)
                                       : fmt::format("{} = o[{}]; ", name, i);
        // The array "o" holds floats whatever the format, so the bits of integer results are
        // reinterpreted and not converted.
        value.push_back({kinds[i] == TypeKind::Float ? name : fmt::format("asint({})", name), true});
    }
    return {value, code};
}

// Tries the narrow helpers first and falls through to the general query. The conditions build on
// each other, so moving a branch can change which accesses reach the later ones.
void LaneWriter::WriteSample(const Instruction& instruction) {
    const auto& args = instruction.Args;
    const Handle& handle = m_Handles.at(args[0]);
    // Has to come before anything else, since a marker stands for no real sampler.
    if (m_Interface.IsRayMarker(handle.Sampler)) {
        WriteRays(instruction, handle);
        return;
    }

    const spv::Op op = instruction.Op;
    const bool compares = op == spv::OpImageSampleDrefImplicitLod || op == spv::OpImageSampleDrefExplicitLod ||
                          op == spv::OpImageDrefGather;
    const bool gathers = op == spv::OpImageGather || op == spv::OpImageDrefGather;
    // A comparison value or a gather component takes the third place and moves the optional
    // operands back by one.
    const ImageOperands operands(std::span<const std::uint32_t>(args).subspan(compares || gathers ? 3 : 2));
    const TypeInfo& image = m_Module.Type(handle.Image);
    const int dimensions = DimensionsOf(image);
    const Value coordinates = ValueOf(args[1]);
    const std::string sampler = SamplerText(handle);
    const auto [value, results] = Results(instruction, handle);

    const bool isPlain = image.Dimension == spv::Dim2D && !image.Arrayed && !compares && !gathers &&
                         op != spv::OpImageQueryLod && !operands.Offset;
    // Without an explicit level, pixels choose it from how the coordinates change, by given
    // gradients or by differences between neighbours.
    if (m_Pairs && m_Stage == Stage::Pixel && isPlain && !operands.Level) {
        const std::string u = Wide(coordinates[0]), v = Wide(coordinates[1]);
        // Both forms list the changes in the same order: u and v along x, then u and v along y.
        const std::string changes =
            operands.Dx ? fmt::format("{}, {}, {}, {}", Wide(ValueOf(operands.Dx)[0]), Wide(ValueOf(operands.Dx)[1]),
                                      Wide(ValueOf(operands.Dy)[0]), Wide(ValueOf(operands.Dy)[1]))
                        : fmt::format("ddx({0}), ddx({1}), ddy({0}), ddy({1})", u, v);
        const char* choice = operands.Dx ? "Gradients" : operands.Bias ? "Bias" : "Derivatives";
        // The "F{}" for a missing bias is an argument and not part of the format, so it reaches
        // the emitted code as it stands.
        ForEachView(handle, fmt::format("F o[4]; samplepixels(view, {}, LevelChoice::{}, {}, {}, {}, {}, o); {}",
                                        sampler, choice, u, v, changes,
                                        operands.Bias ? Wide(ValueOf(operands.Bias)[0]) : "F{}", results));
        DefineAll(instruction, value);
        return;
    }
    if (isPlain && !operands.Bias && !operands.Dx) {
        const std::string uv = fmt::format("{}, {}", Wide(coordinates[0]), Wide(coordinates[1]));
        // Compares the bits of the constant, so 0.0 matches, while -0.0 or a level known only at
        // run time doesn't and takes the way below.
        if (m_Pairs && handle.Element.Text == "0" && operands.Level && m_Module.ConstantBits(operands.Level) == 0u) {
            // The emitted call names "t" and the resource number, so the resource has to be noted
            // here. That name belongs to the resource as a whole, which is why the element must be
            // zero.
            m_Screens.insert(handle.Resource);
            ForEachView(handle, fmt::format("F o[4]; sampletop(t{}, view, {}, {}, o); {}", handle.Resource, sampler, uv,
                                            results));
            DefineAll(instruction, value);
            return;
        }
        ForEachView(handle, operands.Level
                                ? fmt::format("F o[4]; samplelevel2d(view, {}, {}, {}, o); {}", sampler, uv,
                                              Wide(ValueOf(operands.Level)[0]), results)
                                : fmt::format("F o[4]; sample2d(view, {}, {}, o); {}", sampler, uv, results));
        DefineAll(instruction, value);
        return;
    }

    // A shadow lookup at the top level. It yields a single number, so "o" needs one entry and the
    // result code reads just o[0].
    if (m_Pairs && op == spv::OpImageSampleDrefExplicitLod && image.Dimension == spv::Dim2D && !image.Arrayed &&
        !operands.Offset && !operands.Dx && m_Module.ConstantBits(operands.Level) == 0u) {
        ForEachView(handle,
                    fmt::format("const F o[1] = {{comparetop(view, {}, {}, {}, {})}}; {}", sampler,
                                Wide(coordinates[0]), Wide(coordinates[1]), Wide(ValueOf(args[2])[0]), results));
        DefineAll(instruction, value);
        return;
    }

    if (m_Pairs && image.Dimension == spv::Dim3D && op == spv::OpImageSampleExplicitLod && !operands.Offset &&
        !operands.Dx && m_Module.ConstantBits(operands.Level) == 0u) {
        ForEachView(handle, fmt::format("F o[4]; samplevolume(view, {}, {}, {}, {}, o); {}", sampler,
                                        Wide(coordinates[0]), Wide(coordinates[1]), Wide(coordinates[2]), results));
        DefineAll(instruction, value);
        return;
    }

    // The general form: each operand present sets its field of the query, and the others keep
    // their defaults.
    std::string code = "Query q; F o[4];\n";
    for (int i = 0; i < dimensions; ++i) code += fmt::format("q.Coordinates[{}] = {}; ", i, Wide(coordinates[i]));
    // The slice follows the coordinates proper: it is number 2 for an array of 2D textures and
    // number 3 for an array of cubes.
    if (image.Arrayed) code += fmt::format("q.Slice = {}; q.Arrayed = true; ", Wide(coordinates[dimensions]));
    // Bias and level share one field, and Choice tells them apart, so the two have to be set
    // together.
    if (operands.Bias)
        code += fmt::format("q.Level = {}; q.Choice = LevelChoice::Bias; ", Wide(ValueOf(operands.Bias)[0]));
    if (operands.Level)
        code += fmt::format("q.Level = {}; q.Choice = LevelChoice::Level; ", Wide(ValueOf(operands.Level)[0]));
    if (operands.Dx) {
        const Value dx = ValueOf(operands.Dx), dy = ValueOf(operands.Dy);
        code += "q.Choice = LevelChoice::Gradients; ";
        for (std::size_t i = 0; i < dx.size(); ++i)
            code += fmt::format("q.Dx[{0}] = {1}; q.Dy[{0}] = {2}; ", i, Wide(dx[i]), Wide(dy[i]));
    }
    // The offset is one number for all lanes, so a varying one is taken from the first active
    // lane.
    if (operands.Offset) {
        const Value offset = ValueOf(operands.Offset);
        for (std::size_t i = 0; i < offset.size(); ++i)
            code +=
                fmt::format("q.Offset[{}] = {}; ", i,
                            offset[i].Varying ? fmt::format("first({}, {})", offset[i].Text, Mask()) : offset[i].Text);
    }
    if (compares) code += fmt::format("q.Reference = {}; ", Wide(ValueOf(args[2])[0]));
    if (op == spv::OpImageGather) code += fmt::format("q.Component = {}; ", ValueOf(args[2])[0].Text);

    const auto call = [&](const char* format) { return fmt::format(fmt::runtime(format), sampler); };
    // A comparing gather satisfies "compares" too, so it has to be tested before the plain
    // comparison.
    code += op == spv::OpImageGather       ? call("services->Gather(view, {}, q, o); ")
            : op == spv::OpImageDrefGather ? call("services->GatherCompare(view, {}, q, o); ")
            : op == spv::OpImageQueryLod   ? call("services->QueryLevel(view, {}, q, o); ")
            : compares                     ? call("o[0] = compare(view, {}, q); ")
                                           : call("sample(view, {}, q, o); ");
    ForEachView(handle, code + results);
    DefineAll(instruction, value);
}

// Builds a place from three coordinates and a level, with zeros for what the texture lacks. The
// slice sits in the third position whatever the dimension: an array of 1D textures gives x, 0 and
// the slice.
std::string LaneWriter::TexelPlaceOf(Id imageType, Id coordinates, const std::string& level) {
    const TypeInfo& image = m_Module.Type(imageType);
    const int dimensions = DimensionsOf(image);
    const Value value = ValueOf(coordinates);
    std::string places[3] = {"V(0)", "V(0)", "V(0)"};
    for (int i = 0; i < dimensions; ++i) places[i] = Wide(value[i]);
    if (image.Arrayed) places[2] = Wide(value[dimensions]);
    return fmt::format("Place{{{}, {}, {}, {}}}", places[0], places[1], places[2], level);
}

// Goes from the narrowest form to the general one: buffer, top level of a 2D texture, a given
// level of it, and last a full place. The final part depends on whether the result varies.
void LaneWriter::WriteFetch(const Instruction& instruction) {
    const Handle& handle = m_Handles.at(instruction.Args[0]);
    const TypeInfo& image = m_Module.Type(handle.Image);
    const ImageOperands operands(std::span<const std::uint32_t>(instruction.Args).subspan(2));
    const Value coordinates = ValueOf(instruction.Args[1]);
    const Part level = operands.Level ? ValueOf(operands.Level)[0] : Part{"0", false};

    std::string call;
    if (image.Dimension == spv::DimBuffer) {
        // The only form here whose call receives the mask itself.
        call = fmt::format("F o[4]; fetch(view, {}, {}, o); ", Wide(coordinates[0]), Mask());
    } else if (image.Dimension == spv::Dim2D && !image.Arrayed && !operands.Offset && !handle.Element.Varying &&
               (!operands.Level || m_Module.ConstantBits(operands.Level) == 0u)) {
        // The row is passed as it is and not widened, so the emitted call sees whether the lanes
        // share one.
        if (coordinates[0].Varying || coordinates[1].Varying) {
            const bool isAlone = handle.Element.Text == "0"; // and not one of an array
            if (isAlone) m_Screens.insert(handle.Resource);
            call = fmt::format("F o[4]; fetch2d({}, view, {}, {}, o); ",
                               isAlone ? fmt::format("t{}", handle.Resource) : "rowsof(view)", Wide(coordinates[0]),
                               coordinates[1].Text);
        } else {
            // The lanes agree on both coordinates, so a single texel is read.
            call = fmt::format("F o[4]; fetchone(view, {}, {}, o); ", coordinates[0].Text, coordinates[1].Text);
        }
    } else if (image.Dimension == spv::Dim2D && !image.Arrayed && !operands.Offset && !level.Varying) {
        call = fmt::format("F o[4]; fetch2d(view, {}, {}, {}, o); ", Wide(coordinates[0]), Wide(coordinates[1]),
                           level.Text);
    } else {
        // Arrays, volumes, offsets and varying levels end up here. Offsets are applied to the
        // finished place, and those not given count as zero.
        std::string place = TexelPlaceOf(handle.Image, instruction.Args[1], Wide(level));
        if (operands.Offset) {
            std::string offsets[3] = {"0", "0", "0"};
            const Value offset = ValueOf(operands.Offset);
            for (std::size_t i = 0; i < offset.size(); ++i) offsets[i] = offset[i].Text;
            place = fmt::format("moved({}, {}, {}, {})", place, offsets[0], offsets[1], offsets[2]);
        }
        call = fmt::format("F o[4]; fetch(view, {}, o); ", place);
    }
    // Here the names hold a value per lane; below, where the lanes agree, the first lane's value
    // is kept as a single float and marked as not varying, so that later code can go on with
    // single numbers.
    if (m_Flow.Varies(instruction.Result)) {
        const auto [value, results] = Results(instruction, handle);
        ForEachView(handle, call + results);
        DefineAll(instruction, value);
        return;
    }
    const std::vector<TypeKind> kinds = PartKinds(instruction.Type);
    std::string results;
    Value value;
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        const std::string name = Fresh("float");
        results += fmt::format("{} = o[{}][0]; ", name, i);
        value.push_back({kinds[i] == TypeKind::Float ? name : fmt::format("asint({})", name), false});
    }
    ForEachView(handle, call + results);
    DefineAll(instruction, value);
}

// Passes four parts whatever the value has: one with two parts is filled up with two zeros.
// Integers travel as float bits, the reverse of what Results does.
void LaneWriter::WriteTexelStore(const Instruction& instruction) {
    m_Writes = true;
    const Handle& handle = m_Handles.at(instruction.Args[0]);
    const Value value = ValueOf(instruction.Args[2]);
    // The brace opened here is closed by the doubled one at the start of either format below.
    std::string code = "const F o[4] = {";
    for (std::size_t i = 0; i < 4; ++i)
        code += i < value.size() ? fmt::format("asfloat({}), ", Wide(value[i])) : "F{}, ";
    const TypeInfo& image = m_Module.Type(handle.Image);
    // With element zero ForEachView marks all lanes, so the write mask alone is enough. The other
    // form may run once per view and has to add "lanes", or a pass would write texels that belong
    // to another texture.
    if (image.Dimension == spv::Dim2D && !image.Arrayed && handle.Element.Text == "0") {
        m_Screens.insert(handle.Resource);
        const Value place = ValueOf(instruction.Args[1]);
        code += fmt::format("}}; store2d(t{}, view, {}, {}, o, bits({}));", handle.Resource, Wide(place[0]),
                            Wide(place[1]), WriteMask());
    } else {
        code += fmt::format("}}; store(view, {}, o, bits(lanes & {}));",
                            TexelPlaceOf(handle.Image, instruction.Args[1], "V(0)"), WriteMask());
    }
    ForEachView(handle, code);
}

// Reads sizes, slices or levels from one service call that fills five numbers, then picks those
// the result needs.
void LaneWriter::WriteSizeQuery(const Instruction& instruction) {
    const Handle& handle = m_Handles.at(instruction.Args[0]);
    const TypeInfo& image = m_Module.Type(handle.Image);
    const bool levels = instruction.Op == spv::OpImageQueryLevels;
    const std::vector<TypeKind> kinds = PartKinds(instruction.Type);
    // Textures have one sample here, so the answer is a constant and no view is needed.
    if (instruction.Op == spv::OpImageQuerySamples) {
        Define(instruction, 0, TypeKind::Int, "1", false);
        return;
    }

    const bool varying = m_Flow.Varies(instruction.Result);
    // Queries without a level operand ask about level zero. A varying level is taken from the
    // first active lane, as one call answers for all of them.
    const Part level = instruction.Args.size() > 1 ? ValueOf(instruction.Args[1])[0] : Part{"0", false};
    std::string code = fmt::format("int o[5]; services->QuerySize(view, {}, o); ",
                                   level.Varying ? fmt::format("first({}, {})", level.Text, Mask()) : level.Text);
    Value value;
    const int dimensions = image.Dimension == spv::DimCube ? 2 : DimensionsOf(image);
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        // Entry 4 holds the number of levels and entry 3 the number of slices. An array of 2D
        // textures therefore reads 0, 1 and 3, and so does an array of cubes.
        const int source = levels ? 4 : int(i) < dimensions ? int(i) : 3;
        const std::string name = Fresh(varying ? "I" : "int");
        code += varying ? fmt::format("{0} = sel(lanes, V(o[{1}]), {0}); ", name, source)
                        : fmt::format("{} = o[{}]; ", name, source);
        value.push_back({name, varying});
    }
    ForEachView(handle, code);
    DefineAll(instruction, value);
}

// Platform.hlsli says "trace" by a gradient sample through its marker: origin and direction, then the range and a word
// of flags, instance mask and scene. A sample at a level below zero names a scene, one at another level asks for the
// rest of what a ray found.
void LaneWriter::WriteRays(const Instruction& instruction, const Handle& handle) {
    // Set for each of the three uses below, even where just a scene is named.
    m_TracesRays = true;
    const auto& args = instruction.Args;
    const ImageOperands operands(std::span<const std::uint32_t>(args).subspan(2));
    const Value coordinates = ValueOf(args[1]);
    // A real resource behind a marker sampler answers with its own number in all four parts:
    // resource 7 gives "7.0f". Nothing is emitted for a texture read.
    if (!m_Interface.IsRayMarker(handle.Resource)) {
        DefineAll(instruction, Value(4, {fmt::format("{}.0f", handle.Resource), false}));
        return;
    }
    if (!operands.Dx) {
        // The ray is found by the exact text of the first coordinate, which has to be the first
        // part of an earlier trace result. A value computed from it has another text and isn't
        // found.
        const auto found = m_Rays.find(coordinates[0].Text);
        if (found == m_Rays.end()) throw std::runtime_error("a ray's result was taken apart before it was read");
        Value value;
        // The order is what the shader receives as x, y, z and w. The fields are passed on as
        // float bits.
        for (const char* part : {"PrimitiveIndex", "InstanceId", "InstanceIndex", "Facts"})
            value.push_back({fmt::format("asfloat({}.{})", found->second, part), true});
        DefineAll(instruction, value);
        return;
    }

    const Value direction = ValueOf(operands.Dx), range = ValueOf(operands.Dy);
    // The hits get a name of their own that outlives the block below, because a later sample may
    // ask for the rest of them.
    const std::string hits = Fresh("Hits");
    // The block keeps "rays" local, so several traces can stand side by side. Its closing brace is
    // in the format of the line that ends it.
    std::string rays = "{Rays rays; ";
    for (int i = 0; i < 3; ++i)
        rays += fmt::format("rays.Origin[{0}] = {1}; rays.Direction[{0}] = {2}; ", i, Wide(coordinates[i]),
                            Wide(direction[i]));
    Line("{}rays.TMin = {}; rays.TMax = {}; trace(context, rays, {}, {}, {});}}", rays, Wide(range[0]), Wide(range[1]),
         Wide(range[2]), Mask(), hits);
    DefineAll(instruction, {{hits + ".T", true},
                            {hits + ".Barycentrics[0]", true},
                            {hits + ".Barycentrics[1]", true},
                            {fmt::format("asfloat({}.GeometryIndex)", hits), true}});
    // Has to come after DefineAll, which puts the result into m_Values; the text found there is
    // what a later sample brings as its coordinate.
    m_Rays[m_Values.at(instruction.Result)[0].Text] = hits;
}

} // namespace Platform::Shaders
