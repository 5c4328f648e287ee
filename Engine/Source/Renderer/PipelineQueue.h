#pragma once

#include "RHI/ShaderCompiler.h"

#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace Engine {

/// One entry point of a shader source. Without a file there is no shader.
struct ShaderSource {
    const char* File = nullptr;
    const char* Entry = nullptr;
    const char* Target = nullptr;
    std::vector<RHI::ShaderDefine> Defines;
};

/// A graphics pipeline by its sources; the description's own shader fields are filled from them.
struct GraphicsPipelineDesc {
    const char* Name = nullptr;
    ShaderSource Vertex, Pixel;
    D3D12_GRAPHICS_PIPELINE_STATE_DESC State;

    /// Solid triangles, reversed depth tested and written, one half-float target: what most pipelines begin with.
    static D3D12_GRAPHICS_PIPELINE_STATE_DESC BaseState(ID3D12RootSignature* signature);
};

struct ComputePipelineDesc {
    const char* Name = nullptr;
    ShaderSource Shader;
    ID3D12RootSignature* Signature = nullptr;
};

/// Builds pipelines side by side, since compiling a shader takes a core about a second. The old ones stay in use until
/// Install replaces them all, so that a mistake in one shader leaves the whole picture as it was.
class PipelineQueue {
public:
    explicit PipelineQueue(ID3D12Device* device, RHI::ShaderSources sources = RHI::ShaderSources::AsBuilt)
        : m_Device(device), m_Sources(sources) {}

    void Add(ComPtr<ID3D12PipelineState>& pipeline, const GraphicsPipelineDesc& desc);
    void Add(ComPtr<ID3D12PipelineState>& pipeline, const ComputePipelineDesc& desc);
    /// Builds what was added since the last call. Throws the first failure, after all others are done, and forgets
    /// them.
    void Run();
    /// Puts everything that was built into its place.
    void Install();

private:
    struct Task {
        ComPtr<ID3D12PipelineState>* Target;
        std::function<ComPtr<ID3D12PipelineState>()> Build;
        ComPtr<ID3D12PipelineState> Result;
    };

    ComPtr<ID3DBlob> GetShader(const ShaderSource& source);

    ID3D12Device* m_Device;
    RHI::ShaderSources m_Sources;
    std::vector<Task> m_Tasks, m_Built;
    std::mutex m_Mutex;
    std::map<std::string, std::shared_future<ComPtr<ID3DBlob>>> m_Shaders; ///< Many pipelines share theirs.
};

} // namespace Engine
