#pragma once

#include "Platform/Direct3D12/RootSignature.h"
#include "Platform/Direct3D12/Texels.h"

#include <array>

namespace SoftwareDevice {

using Platform::Shaders::Program;

/// Components that a stage takes in at most: 32 registers.
inline constexpr UINT kMaxStageSlots = 128;

/// One compiled shader with the places that its registers read from.
struct BoundProgram {
    struct Entry {
        ResourceKind Kind;
        RegisterSource Source;
        UINT ConstantSize = 0;
    };

    std::shared_ptr<const Program> Code;
    std::vector<Entry> Entries; ///< in the order of Program::Resources

    explicit operator bool() const { return Code != nullptr; }

    /// Loads the bytecode and finds its registers. Gives what is wrong, or nothing.
    std::string Bind(const D3D12_SHADER_BYTECODE& bytecode, Platform::Shaders::Stage stage,
                     const RootSignature& signature);
};

/// Reads one attribute of eight vertices.
using VertexReader = void (*)(const std::byte* const vertices[8], Float8* components);

/// One input of a vertex shader: where it lies in its vertex buffer.
struct VertexElement {
    VertexReader Read = nullptr;
    UINT16 Slot = 0; ///< of the program's input array
    UINT16 Buffer = 0;
    UINT Offset = 0, Bytes = 0;
    bool PerInstance = false;
    UINT StepRate = 0;
};

/// The reader that fills so many components; the missing ones become 0, 0, 0, 1. Null when vertices can't have the
/// format.
VertexReader GetVertexReader(DXGI_FORMAT format, UINT components);

class PipelineState final : public DeviceChild<ID3D12PipelineState> {
public:
    PipelineState(Device* device, RootSignature* signature);

    /// Takes the description over. Gives what is wrong with it, or nothing.
    std::string Set(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& description);
    std::string Set(const D3D12_COMPUTE_PIPELINE_STATE_DESC& description);

    bool IsCompute() const { return bool(Compute); }
    const RootSignature& GetSignature() const { return *m_Signature; }

    // What draws read. Nothing changes after creation.

    BoundProgram Vertex, Pixel, Compute;

    std::vector<VertexElement> Elements;
    UINT PositionSlot = 0;          ///< of the vertex program's outputs
    std::vector<UINT16> Attributes; ///< for each input slot of the pixel program, the vertex output that feeds it
    std::vector<UINT8> FlatSlots;   ///< for each input slot, whether it isn't interpolated
    bool HasFlatSlots = false;

    D3D12_CULL_MODE Cull = D3D12_CULL_MODE_NONE;
    bool FrontCounterClockwise = false, DepthClip = true;
    int DepthBias = 0;
    float DepthBiasClamp = 0, SlopeScaledDepthBias = 0;

    bool DepthTest = false, DepthWrite = false;
    D3D12_COMPARISON_FUNC DepthFunction = D3D12_COMPARISON_FUNC_ALWAYS;

    /// One target that the pixel shader writes.
    struct Output {
        UINT Target = 0;
        BlockWriter Write = nullptr;
        BlendRule Blend;
    };
    std::vector<Output> Outputs;
    std::array<DXGI_FORMAT, 8> TargetFormats = {};
    UINT TargetCount = 0;
    DXGI_FORMAT DepthFormat = DXGI_FORMAT_UNKNOWN;

private:
    std::string LinkVertexInputs(const D3D12_INPUT_LAYOUT_DESC& layout);
    std::string LinkAttributes();

    ComPtr<ID3D12RootSignature> m_Keep;
    RootSignature* m_Signature;
};

} // namespace SoftwareDevice
