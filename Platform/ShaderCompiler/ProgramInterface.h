#pragma once

#include "Platform/ShaderCompiler/ShaderAbi.h"
#include "Platform/ShaderCompiler/TypeLayout.h"

namespace Platform::Shaders {

/// What a shader wants from outside, found in its module: the source of the tables that its Program shows.
struct ProgramInterface {
    struct Resource {
        Id Variable;
        std::string Name;
        ResourceKind Kind;
        std::uint32_t Register, Space, Count, ConstantSize;
    };
    struct Element {
        std::string Semantic;
        std::uint32_t SemanticIndex;
        SystemValue System;
        ComponentType Type;
        Interpolation Mode;
        std::uint32_t Components, Slot;
    };

    std::vector<Resource> Resources;
    std::vector<Element> Inputs, Outputs;
    std::uint32_t InputSlots = 0, OutputSlots = 0;
    std::unordered_map<Id, std::uint32_t> Slots; // the first slot of each input and output variable

    ProgramInterface(const SpirvModule& module, const TypeLayout& layout, Stage stage);

    /// The place of a variable in Resources; behind the last one for the markers of ray queries.
    std::size_t ResourceOf(Id variable) const;

    bool IsRayMarker(std::size_t resource) const { return resource == Resources.size(); }

private:
    void AddResource(const SpirvModule& module, const TypeLayout& layout, const Variable& variable);
    void AddElements(const SpirvModule& module, const Variable& variable, Stage stage);
    void AddElement(const SpirvModule& module, Id type, const Decorations& decorations, Stage stage, bool isInput,
                    std::uint32_t& semanticIndex);
};

} // namespace Platform::Shaders
