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

/// Builds pipelines side by side, since compiling a shader takes a core about a second. A pipeline's old object is
/// replaced when the new one is done, so a mistake in a shader leaves it in place.
class PipelineQueue {
public:
    explicit PipelineQueue(ID3D12Device* device) : m_Device(device) {}

    void Add(ComPtr<ID3D12PipelineState>& pipeline, const GraphicsPipelineDesc& desc);
    void Add(ComPtr<ID3D12PipelineState>& pipeline, const ComputePipelineDesc& desc);
    /// Builds what was added. Throws the first failure, after all others are done.
    void Run();

private:
    ComPtr<ID3DBlob> GetShader(const ShaderSource& source);

    ID3D12Device* m_Device;
    std::vector<std::function<void()>> m_Tasks;
    std::mutex m_Mutex;
    std::map<std::string, std::shared_future<ComPtr<ID3DBlob>>> m_Shaders; ///< Many pipelines share theirs.
};

} // namespace Engine
