/*
 * Checks that a batch of queued pipelines reaches its owners whole or not at all. Add takes a
 * target and a description, Run throws if a shader in the batch can't be built, and Install hands
 * over the results, so they are called in that order. A batch with one missing entry point leaves
 * both targets empty, and a good batch through the same queue then succeeds.
 */
#include "Engine/Renderer/SceneFixture.h"
#include "RHI/Device.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RootSignature.h"

#include <gtest/gtest.h>

using namespace Engine;

namespace {

/// With room for whatever a pass reads and writes.
ComPtr<ID3D12RootSignature> MakeSignature(ID3D12Device* device) {
    using namespace RendererDetail;
    // Both ranges can start at register 0 because SRVs and UAVs are numbered apart, here t0 to t15
    // and u0 to u15.
    const D3D12_DESCRIPTOR_RANGE reads{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 16, 0, 0, 0};
    const D3D12_DESCRIPTOR_RANGE writes{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 16, 0, 0, 0};
    const D3D12_ROOT_PARAMETER parameters[] = {RootView(D3D12_ROOT_PARAMETER_TYPE_CBV, 0), RootConstants(2, 4),
                                               RootTable(1, &reads), RootTable(1, &writes)};
    const D3D12_STATIC_SAMPLER_DESC samplers[] = {
        StaticSampler(1, D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP),
        StaticSampler(2, D3D12_FILTER_MIN_MAG_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_CLAMP)};
    D3D12_ROOT_SIGNATURE_DESC desc;
    desc.NumParameters = std::size(parameters);
    desc.pParameters = parameters;
    desc.NumStaticSamplers = std::size(samplers);
    desc.pStaticSamplers = samplers;
    return CreateRootSignature(device, desc, "Test");
}

TEST(PipelineQueue, ReplacesAllPipelinesOrNone) {
    SceneRenderer renderer(64, 36);
    ID3D12Device* device = renderer->GetDevice().Get();
    const ComPtr<ID3D12RootSignature> signature = MakeSignature(device);
    // Declared before the queue, so these targets outlive it.
    ComPtr<ID3D12PipelineState> first, second;
    PipelineQueue queue(device);
    const auto add = [&](ComPtr<ID3D12PipelineState>& pipeline, const char* entry) {
        queue.Add(pipeline, ComputePipelineDesc{
                                "Test", {"Denoise/TemporalAccumulation.hlsl", entry, "cs_5_1", {}}, signature.Get()});
    };
    add(first, "CSMain");
    add(second, "NoSuchFunction");
    EXPECT_THROW(queue.Run(), std::exception);
    queue.Install();
    EXPECT_FALSE(first || second) << "half of an edit must not be drawn";

    // The failed entry must have left the queue by now, or the next Run would throw again.
    add(first, "CSMain");
    queue.Run();
    EXPECT_FALSE(first) << "it waits for the others";
    queue.Install();
    EXPECT_TRUE(first);
}

} // namespace
