/*
 * Turns a pipeline description into the state that draws and dispatches run from, or into a
 * sentence that says why it can't. Graphics pipelines go through checks of the fixed settings,
 * then each shader is bound to the root signature, then the input layout is linked to the vertex
 * shader and the vertex shader to the pixel shader, and at last raster, depth and blend state are
 * taken over. The links read the programs that binding has loaded, so this order must hold. An
 * empty string means success throughout. A failure leaves the object partly filled, and the lists
 * are only appended to, so an object is meant for one Set.
 */
#include "Platform/Direct3D12/PipelineState.h"

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/TestPrograms.h"
#include "Platform/ShaderCompiler/ShaderCompiler.h"

#include <fmt/format.h>

#include <algorithm>
#include <strings.h>

namespace SoftwareDevice {

using Platform::Shaders::Interpolation;
using Platform::Shaders::Stage;
using Platform::Shaders::StageElement;
using Platform::Shaders::SystemValue;

namespace {

// The name is compared without regard to case, as HLSL treats semantics, and the index must match
// too. The result points into the list, or is null when nothing matches.
const StageElement* FindElement(const Platform::Shaders::List<StageElement>& list, const char* semantic, UINT index) {
    for (const StageElement& element : list)
        if (strcasecmp(element.Semantic, semantic) == 0 && element.SemanticIndex == index) return &element;
    return nullptr;
}

// Relies on the numbers of ResourceKind: 0 gives b, 1 t, 2 u and 3 s. Reordering that enumeration
// would put wrong registers into the messages.
char RegisterLetter(ResourceKind kind) {
    return "btus"[int(kind)];
}

} // namespace

// Loads the program, checks its stage and adds one entry for each resource that it declares,
// telling where in the root signature the data is found. The first resource without a fitting
// place ends the work with a message.
std::string BoundProgram::Bind(const D3D12_SHADER_BYTECODE& bytecode, Stage stage, const RootSignature& signature) {
    const std::span bytes(static_cast<const std::byte*>(bytecode.pShaderBytecode), bytecode.BytecodeLength);
    // Test programs are looked up first, so the loader only sees bytes that aren't one of them.
    Code = FindTestProgram(bytes);
    if (!Code) Code = Platform::Shaders::Load(bytes);
    if (!Code) return "the bytecode is no shader of this device";
    if (Code->Kind != stage) return "the bytecode is a shader of another stage";
    if (Code->InputSlots > kMaxStageSlots) return "the shader has more than 32 input registers";

    // Compute has no visibility of its own in Direct3D 12, so its resources are looked up with
    // ALL.
    const auto visibility = stage == Stage::Vertex  ? D3D12_SHADER_VISIBILITY_VERTEX
                            : stage == Stage::Pixel ? D3D12_SHADER_VISIBILITY_PIXEL
                                                    : D3D12_SHADER_VISIBILITY_ALL;
    for (const Platform::Shaders::ShaderResource& resource : Code->Resources) {
        const auto source = signature.Find(resource.Kind, resource.Register, resource.Space, visibility);
        if (!source)
            return fmt::format("the root signature doesn't have {}{} of space {} ({})", RegisterLetter(resource.Kind),
                               resource.Register, resource.Space, resource.Name);
        // The signature may offer more than the shader declares, but not less: 4 wanted of 3 is
        // refused, 3 wanted of 4 is fine.
        if (resource.Count > source->Count)
            return fmt::format("the root signature has {} descriptors for {}, which wants {}", source->Count,
                               resource.Name, resource.Count);
        Entries.push_back({resource.Kind, *source, resource.ConstantSize});
        // The entry shrinks to what the shader declares: from a source of 8 descriptors and a
        // shader that wants 3, it keeps 3. A declared count of 0 leaves the signature's count in
        // place.
        if (resource.Count) Entries.back().Source.Count = resource.Count;
    }
    return {};
}

// The signature must not be null, as both Set methods dereference it.
PipelineState::PipelineState(Device* device, RootSignature* signature)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_PIPELINE_STATE), m_Keep(signature), m_Signature(signature) {}

std::string PipelineState::Set(const D3D12_COMPUTE_PIPELINE_STATE_DESC& description) {
    return Compute.Bind(description.CS, Stage::Compute, *m_Signature);
}

std::string PipelineState::Set(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& d) {
    if (d.PrimitiveTopologyType != D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE) return "the device draws triangles only";
    if (d.SampleDesc.Count != 1) return "the device draws with one sample a pixel";
    if (d.SampleMask != 0xFFFFFFFF && d.SampleMask != 1) return "the sample mask hides every pixel";
    if (d.DepthStencilState.StencilEnable) return "the device has no stencil";
    if (d.NumRenderTargets > 8) return "there are more than eight render targets";
    if (d.RasterizerState.FillMode != D3D12_FILL_MODE_SOLID) return "the fill mode isn't solid";
    if (d.RasterizerState.CullMode < D3D12_CULL_MODE_NONE || d.RasterizerState.CullMode > D3D12_CULL_MODE_BACK)
        return "the cull mode is missing";

    if (const std::string mistake = Vertex.Bind(d.VS, Stage::Vertex, *m_Signature); !mistake.empty())
        return "vertex shader: " + mistake;
    // Without a pixel shader the pipeline can still write depth: LinkAttributes stops after
    // finding the position, and no target gets an output.
    if (d.PS.BytecodeLength)
        if (const std::string mistake = Pixel.Bind(d.PS, Stage::Pixel, *m_Signature); !mistake.empty())
            return "pixel shader: " + mistake;
    if (const std::string mistake = LinkVertexInputs(d.InputLayout); !mistake.empty()) return mistake;
    if (const std::string mistake = LinkAttributes(); !mistake.empty()) return mistake;

    Cull = d.RasterizerState.CullMode;
    FrontCounterClockwise = d.RasterizerState.FrontCounterClockwise;
    DepthClip = d.RasterizerState.DepthClipEnable;
    DepthBias = d.RasterizerState.DepthBias;
    DepthBiasClamp = d.RasterizerState.DepthBiasClamp;
    SlopeScaledDepthBias = d.RasterizerState.SlopeScaledDepthBias;

    DepthFormat = d.DSVFormat;
    if (DepthFormat != DXGI_FORMAT_UNKNOWN && DepthFormat != DXGI_FORMAT_D32_FLOAT)
        return "depth is drawn as D32_FLOAT";
    // Enabling depth without a depth format isn't an error; the test just stays as it was
    // initialised. The comparison is likewise checked only here, so a description with depth off
    // may leave it at 0.
    if (d.DepthStencilState.DepthEnable && DepthFormat != DXGI_FORMAT_UNKNOWN) {
        DepthTest = true;
        DepthWrite = d.DepthStencilState.DepthWriteMask == D3D12_DEPTH_WRITE_MASK_ALL;
        DepthFunction = d.DepthStencilState.DepthFunc;
        if (DepthFunction < D3D12_COMPARISON_FUNC_NEVER || DepthFunction > D3D12_COMPARISON_FUNC_ALWAYS)
            return "the depth comparison is missing";
    }

    TargetCount = d.NumRenderTargets;
    std::copy_n(d.RTVFormats, 8, TargetFormats.begin());
    for (UINT i = 0; i < TargetCount; ++i) {
        if (TargetFormats[i] == DXGI_FORMAT_UNKNOWN) continue;
        if (!GetFormatFacts(TargetFormats[i]).RenderTarget)
            return fmt::format("the device can't draw to the format of target {}", i);
        // Output slots count components, four to a target: slots 4 to 7 belong to target 1, so
        // slot 6 is its blue.
        const bool named = Pixel && std::ranges::any_of(Pixel.Code->Outputs, [&](const StageElement& output) {
                               return output.System == SystemValue::Target && output.Slot / 4u == i;
                           });
        // A target that the shader doesn't name gets no output, so draws leave its contents alone.
        if (!named) continue;
        const auto& from = d.BlendState.RenderTarget[d.BlendState.IndependentBlendEnable ? i : 0];
        Output output;
        output.Target = i;
        output.Blend = {from.BlendEnable != FALSE,
                        UINT8(from.RenderTargetWriteMask & 15),
                        from.SrcBlend,
                        from.DestBlend,
                        from.BlendOp,
                        from.SrcBlendAlpha,
                        from.DestBlendAlpha,
                        from.BlendOpAlpha};
        if (output.Blend.WriteMask == 0) continue;
        // Components that the format doesn't have need no protection.
        const UINT8 all = UINT8((1 << GetFormatFacts(TargetFormats[i]).Components) - 1);
        // With two components all is (1 << 2) - 1 = 3, so a mask of 3 or 7 becomes 15, while a
        // mask of 1 stays and keeps green protected. This has to come before the writer is chosen,
        // which depends on the mask.
        if ((output.Blend.WriteMask & all) == all) output.Blend.WriteMask = 15;
        output.Write = GetBlockWriter(TargetFormats[i], output.Blend);
        // Skipped targets leave no gap in this list, so an output's index may differ from its
        // target's number; use Target for that.
        Outputs.push_back(output);
    }
    return {};
}

// Works in two passes. Offsets are found for the whole layout first, because an appended element
// depends on those before it, even on ones that the shader never reads. Then each input of the
// shader looks up its element; elements that no input asks for are ignored.
std::string PipelineState::LinkVertexInputs(const D3D12_INPUT_LAYOUT_DESC& layout) {
    UINT next[32] = {};
    std::vector<UINT> offsets;
    for (UINT i = 0; i < layout.NumElements; ++i) {
        const D3D12_INPUT_ELEMENT_DESC& element = layout.pInputElementDescs[i];
        if (element.InputSlot >= 32) return "an input slot is above 31";
        const UINT bytes = GetFormatFacts(element.Format).Bytes;
        // Three appended elements of 12, 2 and 4 bytes in one slot land at 0, 12 and 16, the last
        // one rounded up from 14.
        const UINT offset = element.AlignedByteOffset == D3D12_APPEND_ALIGNED_ELEMENT
                                ? (next[element.InputSlot] + 3) / 4 * 4
                                : element.AlignedByteOffset;
        // An explicit offset moves this mark as well, even backwards, so an appended element
        // follows the last one listed for its slot, not the furthest.
        next[element.InputSlot] = offset + bytes;
        offsets.push_back(offset);
    }

    for (const StageElement& input : Vertex.Code->Inputs) {
        // System values don't come from vertex buffers, so the layout needn't name them.
        if (input.System != SystemValue::None) continue;
        UINT i = 0;
        while (i < layout.NumElements && (strcasecmp(layout.pInputElementDescs[i].SemanticName, input.Semantic) != 0 ||
                                          layout.pInputElementDescs[i].SemanticIndex != input.SemanticIndex))
            ++i;
        if (i == layout.NumElements)
            return fmt::format("the input layout lacks {}{} of the vertex shader", input.Semantic, input.SemanticIndex);
        const D3D12_INPUT_ELEMENT_DESC& element = layout.pInputElementDescs[i];
        // The reader depends on the stored format and on how many components the shader takes; a
        // null one means that the pair isn't supported.
        const VertexReader read = GetVertexReader(element.Format, input.Components);
        if (!read) return fmt::format("vertices can't have the format of {}{}", input.Semantic, input.SemanticIndex);
        Elements.push_back(
            {read, input.Slot, UINT16(element.InputSlot), offsets[i], GetFormatFacts(element.Format).Bytes,
             element.InputSlotClass == D3D12_INPUT_CLASSIFICATION_PER_INSTANCE_DATA, element.InstanceDataStepRate});
    }
    return {};
}

// Maps each input slot of the pixel shader to the vertex shader's output slot that feeds it. The
// position is looked for even without a pixel shader, since rasterizing needs it.
std::string PipelineState::LinkAttributes() {
    bool position = false;
    for (const StageElement& output : Vertex.Code->Outputs) {
        if (output.System == SystemValue::Position) {
            PositionSlot = output.Slot;
            position = true;
        } else if (output.System != SystemValue::None) {
            return fmt::format("the device has no {}", output.Semantic);
        }
    }
    if (!position) return "the vertex shader gives no SV_Position";
    if (!Pixel) return {};

    // Sized by the pixel shader's slots, not by its inputs. Slots of the system values skipped
    // below keep 0 and count as not flat.
    Attributes.assign(Pixel.Code->InputSlots, 0);
    FlatSlots.assign(Pixel.Code->InputSlots, 0);
    for (const StageElement& input : Pixel.Code->Inputs) {
        if (input.System != SystemValue::None) continue;
        const StageElement* output = FindElement(Vertex.Code->Outputs, input.Semantic, input.SemanticIndex);
        // The vertex shader may give more than is read: a float4 can feed a float2, but not the
        // other way round.
        if (!output || output->Components < input.Components)
            return fmt::format("the vertex shader doesn't give {}{} to the pixel shader", input.Semantic,
                               input.SemanticIndex);
        for (UINT c = 0; c < input.Components; ++c) {
            // Components are mapped one by one: a two-component input at slot 4 fed from output
            // slot 8 sets Attributes[4] to 8 and Attributes[5] to 9.
            Attributes[input.Slot + c] = UINT16(output->Slot + c);
            FlatSlots[input.Slot + c] = input.Mode == Interpolation::Flat;
            HasFlatSlots |= input.Mode == Interpolation::Flat;
        }
    }
    return {};
}

} // namespace SoftwareDevice
