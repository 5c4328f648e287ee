/*
 * Creates a depth texture together with a view for drawing into it and, if a place is given, one
 * for reading it in shaders.
 */
#include "Renderer/DepthMap.h"

namespace Engine {

void DepthMap::Create(ID3D12Device* device, std::uint32_t width, std::uint32_t height, const char* name,
                      D3D12_CPU_DESCRIPTOR_HANDLE depthView, D3D12_CPU_DESCRIPTOR_HANDLE shaderView) {
    Texture = RHI::CreateDepthTexture(device, width, height, name);
    State = D3D12_RESOURCE_STATE_DEPTH_WRITE;
    Size = RHI::AllocationSize(device, Texture.Get());

    D3D12_DEPTH_STENCIL_VIEW_DESC dsv{};
    dsv.Format = DXGI_FORMAT_D32_FLOAT;
    dsv.ViewDimension = D3D12_DSV_DIMENSION_TEXTURE2D;
    device->CreateDepthStencilView(Texture.Get(), &dsv, depthView);
    if (!shaderView.ptr) return;
    // Shader views can't use the D32 format, so the same bits are read as R32.
    const D3D12_SHADER_RESOURCE_VIEW_DESC srv = RHI::DescribeView(DXGI_FORMAT_R32_FLOAT);
    device->CreateShaderResourceView(Texture.Get(), &srv, shaderView);
}

} // namespace Engine
