#pragma once

#include "Platform/Direct3D12/CommandStream.h"
#include "Platform/Direct3D12/DebugLayer.h"
#include "Platform/Direct3D12/Rasterizer.h"

#include <optional>

namespace SoftwareDevice {

class CommandQueue;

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
    /// What the shaders of a draw or dispatch see through the root signature.
    struct RootArguments {
        const RootSignature* Signature = nullptr;
        UINT Constants[RootSignature::kMaxConstants] = {};
        const UINT* Snapshot = nullptr; ///< of the constants, as long as none changes
        struct Argument {
            UINT64 Address = 0;                 ///< of a view or a table
            UINT64 BytesLeft = 0;               ///< behind a view's address
            const ResourceView* View = nullptr; ///< the descriptor that stands for a root view
        } Arguments[RootSignature::kMaxParameters];
        bool Changed = true;
    };

    void ResetState();
    void Run(Command::Op op, const std::byte* record);

    void Draw(const Command::Draw& draw);
    void Dispatch(const Command::Dispatch& dispatch);
    void ExecuteIndirect(const Command::ExecuteIndirect& command);
    void SetView(const Command::SetRootView& set);
    void SetVertexBuffer(UINT slot, const D3D12_VERTEX_BUFFER_VIEW& view);
    void SetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view);
    void SetConstants(RootArguments& arguments, UINT parameter, UINT offset, UINT count, const void* values);
    void BuildStructure(const Command::BuildStructure& build, const std::byte* geometries);

    /// Finds the data of every register of a program.
    const ResourceRange* Resolve(const BoundProgram& program, RootArguments& arguments);
    /// Gives memory in which a whole constant buffer can be read, even if the program bound less.
    const void* EnsureReadable(const void* data, UINT64 bytes, UINT wanted);

    std::optional<DrawCall> PrepareDraw(UINT count, bool indexed);
    bool CheckDraw();
    void CheckTargets();
    void CheckProgram(const BoundProgram& program, const RootArguments& arguments, D3D12_RESOURCE_STATES readState);

    Device& m_Device;
    Rasterizer m_Rasterizer;
    Arena m_Arena; ///< what the commands of one execution need until it ends
    std::optional<StateChecker> m_Checker;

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

    UINT64 m_ExecutedLists = 0;
};

} // namespace SoftwareDevice
