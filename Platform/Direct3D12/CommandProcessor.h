#pragma once

#include "Platform/Direct3D12/CommandStream.h"
#include "Platform/Direct3D12/DebugLayer.h"
#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/Rasterizer.h"
#include "Platform/Direct3D12/RootArguments.h"

#include <array>
#include <optional>

namespace SoftwareDevice {

class CommandQueue;
class SceneStructure;

/// Carries out recorded commands, on its queue's thread. Draws are gathered and drawn together; everything else waits
/// for them first.
class CommandProcessor {
public:
    explicit CommandProcessor(Device& device);

    void Execute(const Recording& recording, ID3D12GraphicsCommandList* list, const std::string& name,
                 CommandQueue& queue);
    /// Ends an execution of command lists.
    void Finish();

private:
    void ResetState();
    void Run(Command::Op op, const std::byte* record);

    void Draw(const Command::Draw& draw);
    void Dispatch(const Command::Dispatch& dispatch);
    void ExecuteIndirect(const Command::ExecuteIndirect& command);
    RootArguments& GetArguments(bool compute) { return compute ? m_Compute : m_Graphics; }
    void SetView(RootArguments& arguments, UINT parameter, UINT64 address);
    AddressPlace FindBuffer(UINT64 address);
    void SetVertexBuffer(UINT slot, const D3D12_VERTEX_BUFFER_VIEW& view);
    void SetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view);
    void WaitForStructure();
    void BuildStructure(const Command::BuildStructure& build, const std::byte* geometries);

    std::optional<DrawCall> PrepareDraw(UINT count, bool indexed);
    bool CheckDraw();
    void CheckTargets();
    void CheckProgram(const BoundProgram& program, const RootArguments& arguments, D3D12_RESOURCE_STATES readState);

    Device& m_Device;
    Rasterizer m_Rasterizer;
    Arena m_Arena; ///< what the commands of one execution need until it ends
    std::optional<StateChecker> m_Checker;

    /// Where buffers of earlier draws were found: the same ones are drawn from frame after frame.
    struct KnownPlace {
        UINT64 Address = 0;
        AddressPlace Place;
    };
    std::array<KnownPlace, 4096> m_KnownPlaces;
    UINT64 m_KnownSince = 0; ///< the device's count of buffer changes then

    // The list's state.
    const PipelineState* m_Pipeline = nullptr;
    RootArguments m_Graphics, m_Compute;
    const ResourceRange *m_VertexResources = nullptr, *m_PixelResources = nullptr;
    bool m_PipelineChanged = true;
    struct {
        const std::byte* Data;
        UINT64 Size;
        UINT Stride;
    } m_VertexBuffers[32] = {};
    struct {
        const std::byte* Data;
        UINT64 Size;
        UINT IndexBytes;
    } m_IndexBuffer = {};
    bool m_StreamsChanged = true;
    const VertexStream* m_Streams = nullptr;
    D3D12_PRIMITIVE_TOPOLOGY m_Topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
    D3D12_VIEWPORT m_Viewport;
    D3D12_RECT m_Scissor;
    float m_BlendFactor[4] = {1, 1, 1, 1};
    std::atomic<UINT64>* m_SampleCounter = nullptr;
    const SceneStructure* m_BuiltLast = nullptr; ///< the structure that may still be in work

    UINT64 m_ExecutedLists = 0;
};

} // namespace SoftwareDevice
