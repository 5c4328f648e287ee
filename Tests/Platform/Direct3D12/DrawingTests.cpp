#include "DeviceFixture.h"
#include "TestShaders.h"

namespace {

struct Vertex {
    float X, Y, Z, W, R, G, B, A;
};

class Drawing : public DeviceFixture {
protected:
    void SetUp() override {
        DeviceFixture::SetUp();
        Signature = MakeSignature({});
        Targets = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 8);
        Depths = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
    }

    D3D12_GRAPHICS_PIPELINE_STATE_DESC Describe() {
        static constexpr D3D12_INPUT_ELEMENT_DESC layout[] = {{"POSITION", 0, DXGI_FORMAT_R32G32B32A32_FLOAT, 0, 0},
                                                              {"COLOR", 0, DXGI_FORMAT_R32G32B32A32_FLOAT, 0, 16}};
        D3D12_GRAPHICS_PIPELINE_STATE_DESC d;
        d.pRootSignature = Signature.Get();
        d.VS = TestShaders::GetBytecode(TestShaders::PassVertices());
        d.PS = TestShaders::GetBytecode(TestShaders::ShowColour());
        d.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
        d.SampleMask = UINT(-1);
        d.RasterizerState.FillMode = D3D12_FILL_MODE_SOLID;
        d.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
        d.RasterizerState.DepthClipEnable = TRUE;
        d.InputLayout = {layout, 2};
        d.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
        d.NumRenderTargets = 1;
        d.RTVFormats[0] = DXGI_FORMAT_R8G8B8A8_UNORM;
        d.SampleDesc.Count = 1;
        return d;
    }
    ComPtr<ID3D12PipelineState> MakePipeline(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& d) {
        ComPtr<ID3D12PipelineState> pipeline;
        EXPECT_EQ(Device->CreateGraphicsPipelineState(&d, IID_PPV_ARGS(&pipeline)), S_OK);
        return pipeline;
    }

    ComPtr<ID3D12RootSignature> Signature;
    ComPtr<ID3D12DescriptorHeap> Targets, Depths;
};

TEST_F(Drawing, ShowsATriangle) {
    const auto target = MakeTexture(200, 100, DXGI_FORMAT_R8G8B8A8_UNORM, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
                                    D3D12_RESOURCE_STATE_RENDER_TARGET);
    Device->CreateRenderTargetView(target.Get(), nullptr, GetHandle(Targets));
    const auto pipeline = MakePipeline(Describe());
    const auto vertices = MakeBuffer(std::vector<Vertex>{
        {0, 0.8f, 0, 1, 1, 0, 0, 1}, {0.8f, -0.8f, 0, 1, 0, 1, 0, 1}, {-0.8f, -0.8f, 0, 1, 0, 0, 1, 1}});

    const float clear[] = {0, 0, 0, 1};
    const D3D12_CPU_DESCRIPTOR_HANDLE view = GetHandle(Targets);
    List->ClearRenderTargetView(view, clear, 0, nullptr);
    List->OMSetRenderTargets(1, &view, FALSE, nullptr);
    const D3D12_VIEWPORT viewport = {0, 0, 200, 100, 0, 1};
    const D3D12_RECT scissor = {0, 0, 200, 100};
    List->RSSetViewports(1, &viewport);
    List->RSSetScissorRects(1, &scissor);
    List->SetGraphicsRootSignature(Signature.Get());
    List->SetPipelineState(pipeline.Get());
    List->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    const D3D12_VERTEX_BUFFER_VIEW buffer = {vertices->GetGPUVirtualAddress(), 3 * sizeof(Vertex), sizeof(Vertex)};
    List->IASetVertexBuffers(0, 1, &buffer);
    List->DrawInstanced(3, 1, 0, 0);
    const auto pixels = ReadTexture(target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET);
    if (FILE* f = fopen("/tmp/device/triangle.rgba", "wb")) {
        fwrite(pixels.data(), 1, pixels.size(), f);
        fclose(f);
    }
    const auto at = [&](int x, int y) { return &pixels[(y * 200 + x) * 4]; };
    EXPECT_GT(at(100, 15)[0], 200);
    EXPECT_EQ(at(5, 5)[0], 0);
}

} // namespace
