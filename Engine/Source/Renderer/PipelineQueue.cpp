/*
 * Compiles shaders and builds pipelines on several threads, and holds the results back until they
 * are installed together. Add stores a closure and the address of the pointer to fill, Run carries
 * the closures out, and Install writes the results to those addresses. The calls must come in that
 * order, and the targets must stay where they are until Install. Builds that need the same shader
 * share one compilation through a map of futures.
 */
#include "Renderer/PipelineQueue.h"

#include "Platform/System/Threads.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <fmt/format.h>
#include <iterator>
#include <memory>
#include <thread>
#include <utility>

namespace Engine {

namespace {

// The result points into the blob, which must outlive its use. No blob gives an empty stage.
D3D12_SHADER_BYTECODE Bytecode(ID3DBlob* blob) {
    return blob ? D3D12_SHADER_BYTECODE{blob->GetBufferPointer(), blob->GetBufferSize()} : D3D12_SHADER_BYTECODE{};
}

} // namespace

D3D12_GRAPHICS_PIPELINE_STATE_DESC GraphicsPipelineDesc::BaseState(ID3D12RootSignature* signature) {
    D3D12_GRAPHICS_PIPELINE_STATE_DESC state;
    state.pRootSignature = signature;
    for (D3D12_RENDER_TARGET_BLEND_DESC& target : state.BlendState.RenderTarget)
        target.RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
    state.SampleMask = 0xFFFFFFFF;
    state.RasterizerState.FillMode = D3D12_FILL_MODE_SOLID;
    state.RasterizerState.CullMode = D3D12_CULL_MODE_BACK;
    state.RasterizerState.DepthClipEnable = TRUE;
    state.DepthStencilState.DepthEnable = TRUE;
    state.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL;
    // Nearer means larger here, and an equal depth fails, so drawing the same surface again
    // changes nothing.
    state.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_GREATER;
    state.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
    state.NumRenderTargets = 1;
    state.RTVFormats[0] = DXGI_FORMAT_R16G16B16A16_FLOAT;
    state.DSVFormat = DXGI_FORMAT_D32_FLOAT;
    state.SampleDesc.Count = 1;
    return state;
}

void PipelineQueue::Add(ComPtr<ID3D12PipelineState>& target, const GraphicsPipelineDesc& description) {
    // The description is copied, since the caller's is often a local that is gone by the time of
    // Run. Its names and file strings are bare pointers and must live that long.
    const auto build = [this, description] {
        const ComPtr<ID3DBlob> vertex = GetShader(description.Vertex), pixel = GetShader(description.Pixel);
        ID3D12Device* device = m_Device;
        D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = description.State;
        desc.VS = Bytecode(vertex.Get());
        desc.PS = Bytecode(pixel.Get());
        ComPtr<ID3D12PipelineState> pipeline;
        D3D_CHECK(device->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipeline)));
        pipeline->SetName(description.Name);
        return pipeline;
    };
    // ComPtr may overload the & operator, so the address is taken with std::addressof.
    m_Tasks.push_back({std::addressof(target), build});
}

void PipelineQueue::Add(ComPtr<ID3D12PipelineState>& target, const ComputePipelineDesc& description) {
    const auto build = [this, description] {
        const ComPtr<ID3DBlob> shader = GetShader(description.Shader);
        ID3D12Device* device = m_Device;
        D3D12_COMPUTE_PIPELINE_STATE_DESC desc;
        desc.pRootSignature = description.Signature;
        desc.CS = Bytecode(shader.Get());
        ComPtr<ID3D12PipelineState> pipeline;
        D3D_CHECK(device->CreateComputePipelineState(&desc, IID_PPV_ARGS(&pipeline)));
        pipeline->SetName(description.Name);
        return pipeline;
    };
    m_Tasks.push_back({std::addressof(target), build});
}

void PipelineQueue::Run() {
    // Hands out each index once, so every result is written by one thread and needs no lock.
    std::atomic<std::size_t> next = 0;
    std::mutex mutex;
    std::exception_ptr failure;
    const auto work = [&] {
        for (std::size_t i; (i = next++) < m_Tasks.size();) {
            try {
                m_Tasks[i].Result = m_Tasks[i].Build();
            } catch (...) {
                std::scoped_lock lock(mutex);
                // Only the first failure is kept, and the remaining tasks still run.
                if (!failure) failure = std::current_exception();
            }
        }
    };

    std::vector<std::thread> threads;
    // The core count may be reported as 0, hence the max. The caller works too: 8 cores and 3
    // tasks start two threads, and no tasks start none.
    const std::size_t count = std::min<std::size_t>(std::max(1u, std::thread::hardware_concurrency()), m_Tasks.size());
    for (std::size_t i = 1; i < count; ++i)
        threads.emplace_back([&work] {
            Platform::BeginThread("Pipelines");
            work();
        });
    work();
    for (std::thread& thread : threads) thread.join();
    // Emptied before the rethrow, so a failed Run drops its whole batch and nothing of it reaches
    // Install.
    std::vector<Task> done = std::exchange(m_Tasks, {});
    if (failure) std::rethrow_exception(failure);
    std::ranges::move(done, std::back_inserter(m_Built));
}

void PipelineQueue::Install() {
    // This releases the old pipeline, so the GPU must be done with it.
    for (Task& task : m_Built) *task.Target = std::move(task.Result);
    m_Built.clear();
}

ComPtr<ID3DBlob> PipelineQueue::GetShader(const ShaderSource& source) {
    if (!source.File) return {};
    // The key lists all that tells shaders apart within one queue. The same defines in another
    // order count as another shader.
    std::string key = fmt::format("{} {} {}", source.File, source.Entry, source.Target);
    for (const RHI::ShaderDefine& define : source.Defines) key += fmt::format(" {}={}", define.Name, define.Value);

    // The first to ask compiles; the others wait for it.
    std::promise<ComPtr<ID3DBlob>> promise;
    std::shared_future<ComPtr<ID3DBlob>> future;
    {
        // The lock covers the map alone; compiling happens outside it, so that different shaders
        // can compile at the same time. A new entry gets its future under the same lock, so nobody
        // finds an empty one.
        std::scoped_lock lock(m_Mutex);
        const auto [found, isNew] = m_Shaders.try_emplace(key);
        if (!isNew) {
            future = found->second;
        } else {
            found->second = promise.get_future().share();
        }
    }
    // Valid only if another thread came first. If its compilation failed, get throws the same
    // error here.
    if (future.valid()) return future.get();
    try {
        ComPtr<ID3DBlob> blob = RHI::CompileShader(source.File, source.Entry, source.Target, source.Defines, m_Sources);
        promise.set_value(blob);
        return blob;
    } catch (...) {
        // Passes the real error to those waiting. The entry stays in the map, so trying again
        // takes a new queue.
        promise.set_exception(std::current_exception());
        throw;
    }
}

} // namespace Engine
