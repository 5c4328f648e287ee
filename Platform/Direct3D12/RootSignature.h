#pragma once

#include "Platform/Direct3D12/Objects.h"
#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <memory>
#include <optional>
#include <span>

namespace SoftwareDevice {

using Platform::Shaders::ResourceKind;
using Platform::Shaders::SamplerState;

/// A root-signature description that owns its lists.
class RootSignatureData {
public:
    explicit RootSignatureData(const D3D12_ROOT_SIGNATURE_DESC& description);
    RootSignatureData(const RootSignatureData&) = delete;

    const D3D12_ROOT_SIGNATURE_DESC& Get() const { return m_Description; }
    std::span<const D3D12_ROOT_PARAMETER> GetParameters() const { return m_Parameters; }

    std::vector<BYTE> Serialise() const;
    /// Nothing when the bytes are no root signature.
    static std::unique_ptr<RootSignatureData> Deserialise(std::span<const BYTE> bytes);

private:
    std::vector<std::vector<D3D12_DESCRIPTOR_RANGE>> m_Ranges;
    std::vector<D3D12_ROOT_PARAMETER> m_Parameters;
    std::vector<D3D12_STATIC_SAMPLER_DESC> m_Samplers;
    D3D12_ROOT_SIGNATURE_DESC m_Description;
};

/// Where a shader's register gets its data from.
struct RegisterSource {
    enum class Kind : UINT8 { Constants, View, Table, StaticSampler } From = Kind::Constants;
    UINT8 Parameter = 0;
    UINT Offset = 0; ///< constants: the first word among all root constants; tables: descriptors from the table's start
    UINT Count = 1;  ///< tables: descriptors from the register to the range's end
    const SamplerState* Sampler = nullptr;
};

class RootSignature final : public DeviceChild<ID3D12RootSignature> {
public:
    static constexpr UINT kMaxParameters = 64;
    static constexpr UINT kMaxConstants = 64; ///< 32-bit words in all

    RootSignature(Device* device, std::unique_ptr<RootSignatureData> data);

    std::span<const D3D12_ROOT_PARAMETER> GetParameters() const { return m_Data->GetParameters(); }
    /// The place of a parameter's first word among all root constants.
    UINT GetConstantOffset(UINT parameter) const { return m_ConstantOffsets[parameter]; }
    UINT GetConstantCount() const { return m_ConstantCount; }

    std::optional<RegisterSource> Find(ResourceKind kind, UINT shaderRegister, UINT space,
                                       D3D12_SHADER_VISIBILITY stage) const;

private:
    std::unique_ptr<RootSignatureData> m_Data;
    std::vector<UINT> m_ConstantOffsets;
    UINT m_ConstantCount = 0;
    std::vector<SamplerState> m_Samplers;
};

} // namespace SoftwareDevice
