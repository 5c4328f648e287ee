/*
 * Collects what a shader module takes from and gives to the outside: its resources with their
 * registers, and its inputs and outputs with their semantics and slots. The constructor walks the
 * module's variables once and sends each by storage class to AddResource or AddElements, which
 * appends to the public tables. The order of the variables matters, because free registers and
 * slots are given out from what has been added so far. ResourceOf and Slots then lead from a
 * variable back to its entry.
 */
#include "Platform/ShaderCompiler/ProgramInterface.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

namespace Platform::Shaders {
namespace {

/// Platform.hlsli declares its markers in this register space.
constexpr std::uint32_t kRayMarkerSpace = 60;

// A pixel output without a built-in is a colour; depth carries one and goes through SystemOf
// instead.
bool IsScreenTarget(const Decorations& decorations, Stage stage) {
    return stage == Stage::Pixel && !decorations.BuiltIn;
}

// Asked only for outputs that aren't screen targets. No built-in means an ordinary value passed
// on; a built-in without a case here stops the translation with an exception.
SystemValue SystemOf(const Decorations& decorations) {
    if (!decorations.BuiltIn) return SystemValue::None;
    switch (*decorations.BuiltIn) {
    case spv::BuiltInPosition:
        return SystemValue::Position;
    case spv::BuiltInFragDepth:
        return SystemValue::Depth;
    case spv::BuiltInClipDistance:
        return SystemValue::ClipDistance;
    case spv::BuiltInLayer:
        return SystemValue::RenderTargetIndex;
    case spv::BuiltInViewportIndex:
        return SystemValue::ViewportIndex;
    default:
        throw std::runtime_error(fmt::format("{} can't be written", decorations.Semantic));
    }
}

} // namespace

ProgramInterface::ProgramInterface(const SpirvModule& module, const TypeLayout& layout, Stage stage) {
    for (const Variable& variable : module.Variables) {
        switch (variable.Storage) {
        case spv::StorageClassUniform:
        case spv::StorageClassStorageBuffer:
        case spv::StorageClassUniformConstant:
            AddResource(module, layout, variable);
            break;
        case spv::StorageClassInput:
        case spv::StorageClassOutput:
            AddElements(module, variable, stage);
            break;
        default:
            break;
        }
    }
}

// For a variable that AddResource left out, find gives the end, so the result equals
// Resources.size(), which is what IsRayMarker tests. The answer for such a variable is only
// meaningful once the constructor has added everything.
std::size_t ProgramInterface::ResourceOf(Id variable) const {
    return std::size_t(std::ranges::find(Resources, variable, &Resource::Variable) - Resources.begin());
}

// The variable's type is a pointer, so its Element is the type of the resource itself. Arrays are
// unwrapped once, and the kind is then read from the element type. A plain resource has the count
// 1, an array of four the count 4, and 0 stands for an array without a length.
void ProgramInterface::AddResource(const SpirvModule& module, const TypeLayout& layout, const Variable& variable) {
    const Decorations& decorations = module.DecorationsOf(variable.Result);
    if (decorations.Set == kRayMarkerSpace) return;
    Id type = module.Type(variable.Type).Element;
    std::uint32_t count = 1;
    if (const TypeInfo& array = module.Type(type);
        array.Kind == TypeKind::Array || array.Kind == TypeKind::RuntimeArray) {
        // The front end gives an array without a length the length 1.
        count = array.Count > 1 ? array.Count : 0;
        type = array.Element;
    }

    Resource resource{variable.Result,
                      module.Names.contains(variable.Result) ? module.Names.at(variable.Result) : "",
                      ResourceKind::ShaderResource,
                      0,
                      decorations.Set.value_or(0),
                      count,
                      0};
    // The kind starts as ShaderResource and changes only on evidence. A Block outside the
    // StorageBuffer class is a constant buffer, its size rounded up to whole 16-byte registers: 20
    // bytes become (20 + 15) / 16 * 16 = 32. Any other buffer is writable unless NonWritable
    // stands on the variable or at index 0 of its type.
    const TypeInfo& info = module.Type(type);
    if (info.Kind == TypeKind::Sampler) {
        resource.Kind = ResourceKind::Sampler;
    } else if (info.Kind == TypeKind::Image) {
        if (info.Writable) resource.Kind = ResourceKind::UnorderedAccess;
    } else if (module.DecorationsOf(type).Block && variable.Storage != spv::StorageClassStorageBuffer) {
        resource.Kind = ResourceKind::ConstantBuffer;
        resource.ConstantSize = (layout.SizeOf(type, Packing::Constants) + 15) / 16 * 16;
        if (resource.Name.empty() && module.Names.contains(type)) resource.Name = module.Names.at(type);
    } else if (!decorations.NonWritable && !module.DecorationsOf(type, 0).NonWritable) {
        resource.Kind = ResourceKind::UnorderedAccess;
    }

    if (decorations.Binding) {
        resource.Register = *decorations.Binding;
    } else {
        // Without a register: the first free one, as the platform's compiler gives it.
        const auto taken = [&](const Resource& other) {
            return other.Kind == resource.Kind && other.Space == resource.Space && other.Register == resource.Register;
        };
        while (std::ranges::any_of(Resources, taken)) ++resource.Register;
    }
    Resources.push_back(std::move(resource));
}

// Built-in inputs get neither an element nor an entry in Slots; built-in outputs get both.
void ProgramInterface::AddElements(const SpirvModule& module, const Variable& variable, Stage stage) {
    const Decorations& decorations = module.DecorationsOf(variable.Result);
    const bool isInput = variable.Storage == spv::StorageClassInput;
    if (isInput && decorations.BuiltIn) return;

    std::uint32_t& next = isInput ? InputSlots : OutputSlots;
    // Must be noted before AddElement moves the counter on.
    Slots[variable.Result] = next;
    // The front end passes the elements of an array one by one, all with the semantic of the first.
    std::uint32_t semanticIndex = 0;
    // A name that ends in "[2]" starts at index 2; strtoul stops at the closing bracket. Without a
    // bracket the index stays 0.
    if (const auto name = module.Names.find(variable.Result); name != module.Names.end())
        if (const std::size_t bracket = name->second.rfind('['); bracket != std::string::npos)
            semanticIndex = std::uint32_t(std::strtoul(name->second.c_str() + bracket + 1, nullptr, 10));
    AddElement(module, module.Type(variable.Type).Element, decorations, stage, isInput, semanticIndex);
}

// Arrays and matrices are taken apart until scalars and vectors remain, each becoming one element.
// The index is passed by reference so that it keeps counting through nested arrays: a matrix of
// four float4 with the semantic TEXCOORD1 gives TEXCOORD with indices 1 to 4.
void ProgramInterface::AddElement(const SpirvModule& module, Id type, const Decorations& decorations, Stage stage,
                                  bool isInput, std::uint32_t& semanticIndex) {
    const TypeInfo& info = module.Type(type);
    if (info.Kind == TypeKind::Array || info.Kind == TypeKind::Matrix) {
        for (std::uint32_t i = 0; i < info.Count; ++i)
            AddElement(module, info.Element, decorations, stage, isInput, semanticIndex);
        return;
    }
    if (info.Kind == TypeKind::Struct) throw std::runtime_error("a structure can't be passed between stages whole");

    const TypeInfo& scalar = info.Kind == TypeKind::Vector ? module.Type(info.Element) : info;
    const std::string& text = decorations.Semantic;
    // Splits off the trailing number: "TEXCOORD12" gives 8 and the index 12. For an empty text,
    // npos + 1 wraps to 0, so the name is empty and the index 0.
    const std::size_t digits = text.find_last_not_of("0123456789") + 1;
    const std::uint32_t index = digits < text.size() ? std::uint32_t(std::stoul(text.substr(digits))) : 0;

    std::uint32_t& next = isInput ? InputSlots : OutputSlots;
    Element element;
    element.Semantic = text.substr(0, digits);
    element.SemanticIndex = index + semanticIndex++;
    element.System = isInput                              ? SystemValue::None
                     : IsScreenTarget(decorations, stage) ? SystemValue::Target
                                                          : SystemOf(decorations);
    element.Type = scalar.Kind == TypeKind::Float ? ComponentType::Float
                   : scalar.Signed                ? ComponentType::Int
                                                  : ComponentType::Uint;
    element.Mode = decorations.Flat            ? Interpolation::Flat
                   : decorations.NoPerspective ? Interpolation::Linear
                                               : Interpolation::Perspective;
    element.Components = info.Kind == TypeKind::Vector ? info.Count : 1;
    // Slots count single components, not registers of four: a float3 followed by a float2 takes
    // slots 0 and 3 and leaves the counter at 5.
    element.Slot = next;
    next += element.Components;
    (isInput ? Inputs : Outputs).push_back(std::move(element));
}

} // namespace Platform::Shaders
