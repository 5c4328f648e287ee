/*
 * Turns a root signature description into a device object, and fills in the parameters that such a
 * description is made of. The parameter helpers return plain structs; gathered in an array, they
 * go into the description that CreateRootSignature serialises and hands to the device.
 */
#include "Renderer/RootSignature.h"

#include <stdexcept>
#include <string>

namespace Engine::RendererDetail {

ComPtr<ID3D12RootSignature> CreateRootSignature(ID3D12Device* device, const D3D12_ROOT_SIGNATURE_DESC& desc,
                                                const char* name, const char* failure) {
    ComPtr<ID3DBlob> serialized, error;
    // A failure may come without an error blob, so the message then ends in "unknown error".
    if (FAILED(D3D12SerializeRootSignature(&desc, D3D_ROOT_SIGNATURE_VERSION_1_0, &serialized, &error)))
        throw std::runtime_error(failure + (error ? std::string(static_cast<const char*>(error->GetBufferPointer()))
                                                  : std::string("unknown error")));
    ComPtr<ID3D12RootSignature> rootSignature;
    D3D_CHECK(device->CreateRootSignature(0, serialized->GetBufferPointer(), serialized->GetBufferSize(),
                                          IID_PPV_ARGS(&rootSignature)));
    rootSignature->SetName(name);
    return rootSignature;
}

D3D12_ROOT_PARAMETER RootConstants(UINT shaderRegister, UINT count) {
    // Zeroed, so ShaderVisibility is D3D12_SHADER_VISIBILITY_ALL and the parameter reaches all
    // shader stages.
    D3D12_ROOT_PARAMETER parameter{};
    parameter.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
    // Register, space 0, then the count in 32-bit values, not bytes: a 4x4 float matrix takes 16.
    parameter.Constants = {shaderRegister, 0, count};
    return parameter;
}

D3D12_ROOT_PARAMETER RootView(D3D12_ROOT_PARAMETER_TYPE type, UINT shaderRegister, UINT space) {
    D3D12_ROOT_PARAMETER parameter{};
    // Must be CBV, SRV or UAV, the types for which Direct3D reads Descriptor from the union.
    parameter.ParameterType = type;
    parameter.Descriptor = {shaderRegister, space};
    return parameter;
}

D3D12_ROOT_PARAMETER RootTable(UINT count, const D3D12_DESCRIPTOR_RANGE* ranges) {
    D3D12_ROOT_PARAMETER parameter{};
    parameter.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE;
    // Only the pointer is stored: the ranges must stay alive until the description has been
    // serialised.
    parameter.DescriptorTable = {count, ranges};
    return parameter;
}

D3D12_STATIC_SAMPLER_DESC StaticSampler(UINT shaderRegister, D3D12_FILTER filter, D3D12_TEXTURE_ADDRESS_MODE address) {
    D3D12_STATIC_SAMPLER_DESC sampler;
    sampler.Filter = filter;
    sampler.AddressU = sampler.AddressV = sampler.AddressW = address;
    sampler.MaxLOD = D3D12_FLOAT32_MAX;
    sampler.ShaderRegister = shaderRegister;
    return sampler;
}

} // namespace Engine::RendererDetail
