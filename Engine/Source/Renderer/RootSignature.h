#pragma once

#include "RHI/Direct3D.h"

namespace Engine::RendererDetail {

/// Throws with the serialiser's own words when the description is wrong.
ComPtr<ID3D12RootSignature> CreateRootSignature(ID3D12Device* device, const D3D12_ROOT_SIGNATURE_DESC& desc,
                                                const char* name,
                                                const char* failure = "Root signature serialization failed: ");

// One line for each kind of root parameter.
D3D12_ROOT_PARAMETER RootConstants(UINT shaderRegister, UINT count);
D3D12_ROOT_PARAMETER RootView(D3D12_ROOT_PARAMETER_TYPE type, UINT shaderRegister, UINT space = 0);
D3D12_ROOT_PARAMETER RootTable(UINT count, const D3D12_DESCRIPTOR_RANGE* ranges);
D3D12_STATIC_SAMPLER_DESC StaticSampler(UINT shaderRegister, D3D12_FILTER filter, D3D12_TEXTURE_ADDRESS_MODE address);

} // namespace Engine::RendererDetail
