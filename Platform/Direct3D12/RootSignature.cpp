/*
 * Checks root signatures, writes them to bytes and reads them back, and finds the root argument
 * behind a shader register. D3D12SerializeRootSignature passes a description through FindMistake,
 * copies it into RootSignatureData and writes that out. Deserialise takes the opposite way and
 * applies the same check to what it has read. RootSignature then owns such data, lays out the root
 * constants one after another and answers Find. Serialise and Deserialise have to agree on the
 * order and size of every record.
 */
#include "Platform/Direct3D12/RootSignature.h"

#include "Platform/Direct3D12/DescriptorHeap.h"

#include <fmt/format.h>

#include <algorithm>

namespace SoftwareDevice {

namespace {

// Leads the bytes and is tested first when reading. Records are stored as raw memory, so a change
// to their layout calls for another value.
constexpr UINT kMagic = 0x31535253; // "SRS1"

// Appends the raw memory of each value, so it suits only plain types without pointers.
class Writer {
public:
    template <typename T>
    void Put(const T& value) {
        const auto* bytes = reinterpret_cast<const BYTE*>(&value);
        m_Bytes.insert(m_Bytes.end(), bytes, bytes + sizeof(T));
    }
    std::vector<BYTE> Take() { return std::move(m_Bytes); }

private:
    std::vector<BYTE> m_Bytes;
};

// Reads from the front of bytes it does not own. A failed Get for lack of bytes consumes nothing.
// GetCount divides the remaining size instead of multiplying the count, so a huge count cannot
// overflow: with 100 bytes left and records of 12, at most 8 pass.
class Reader {
public:
    explicit Reader(std::span<const BYTE> bytes) : m_Bytes(bytes) {}
    template <typename T>
    bool Get(T& value) {
        if (m_Bytes.size() < sizeof(T)) return false;
        std::memcpy(&value, m_Bytes.data(), sizeof(T));
        m_Bytes = m_Bytes.subspan(sizeof(T));
        return true;
    }
    /// A count of records that the rest can hold.
    bool GetCount(UINT& count, SIZE_T recordSize) { return Get(count) && count <= m_Bytes.size() / recordSize; }

private:
    std::span<const BYTE> m_Bytes;
};

// Returns the first mistake as a message, or an empty string when there is none. Both writing and
// reading rely on it.
std::string FindMistake(const D3D12_ROOT_SIGNATURE_DESC& d) {
    if (d.NumParameters > RootSignature::kMaxParameters)
        return fmt::format("{} root parameters are too many", d.NumParameters);
    // Constants cost a word each, a table one and a root view two. 16 constants, 2 tables and 3
    // root views make 16 + 2 + 6 = 24.
    UINT words = 0;
    for (UINT i = 0; i < d.NumParameters; ++i) {
        const D3D12_ROOT_PARAMETER& p = d.pParameters[i];
        switch (p.ParameterType) {
        case D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS:
            words += p.Constants.Num32BitValues;
            break;
        case D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE:
            words += 1;
            if (p.DescriptorTable.NumDescriptorRanges == 0)
                return fmt::format("root parameter {} is an empty table", i);
            for (UINT k = 0; k < p.DescriptorTable.NumDescriptorRanges; ++k) {
                const auto type = p.DescriptorTable.pDescriptorRanges[k].RangeType;
                // The first range decides whether this is a sampler table, and every other range
                // has to agree with it.
                const bool sampler =
                    p.DescriptorTable.pDescriptorRanges[0].RangeType == D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER;
                if (type > D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER ||
                    (type == D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER) != sampler)
                    return fmt::format("root parameter {} mixes samplers with other descriptors", i);
                if (p.DescriptorTable.pDescriptorRanges[k].NumDescriptors == 0)
                    return fmt::format("range {} of root parameter {} is empty", k, i);
            }
            break;
        case D3D12_ROOT_PARAMETER_TYPE_CBV:
        case D3D12_ROOT_PARAMETER_TYPE_SRV:
        case D3D12_ROOT_PARAMETER_TYPE_UAV:
            words += 2;
            break;
        default:
            return fmt::format("root parameter {} has no known type", i);
        }
        if (words > RootSignature::kMaxConstants) return "the root parameters take more than 64 words";
    }
    return {};
}

ResourceKind KindOf(D3D12_DESCRIPTOR_RANGE_TYPE type) {
    switch (type) {
    case D3D12_DESCRIPTOR_RANGE_TYPE_SRV:
        return ResourceKind::ShaderResource;
    case D3D12_DESCRIPTOR_RANGE_TYPE_UAV:
        return ResourceKind::UnorderedAccess;
    case D3D12_DESCRIPTOR_RANGE_TYPE_CBV:
        return ResourceKind::ConstantBuffer;
    // Samplers are the one type left, because FindMistake refuses range types beyond them.
    default:
        return ResourceKind::Sampler;
    }
}

// Owns the data, so the description it gives out is valid only as long as this object lives.
class Deserializer final : public FreeObject<ID3D12RootSignatureDeserializer> {
public:
    explicit Deserializer(std::unique_ptr<RootSignatureData> data) : m_Data(std::move(data)) {}
    const D3D12_ROOT_SIGNATURE_DESC* GetRootSignatureDesc() override { return &m_Data->Get(); }

private:
    std::unique_ptr<RootSignatureData> m_Data;
};

} // namespace

// Makes a deep copy, after which the caller's arrays may go away. The description handed out
// points into the vectors of this object.
RootSignatureData::RootSignatureData(const D3D12_ROOT_SIGNATURE_DESC& d)
    : m_Parameters(d.pParameters, d.pParameters + d.NumParameters),
      m_Samplers(d.pStaticSamplers, d.pStaticSamplers + d.NumStaticSamplers) {
    for (D3D12_ROOT_PARAMETER& parameter : m_Parameters) {
        if (parameter.ParameterType != D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) continue;
        D3D12_ROOT_DESCRIPTOR_TABLE& table = parameter.DescriptorTable;
        m_Ranges.emplace_back(table.pDescriptorRanges, table.pDescriptorRanges + table.NumDescriptorRanges);
        // The copied parameter still points at the caller's ranges, so it is turned to the copy
        // here.
        table.pDescriptorRanges = m_Ranges.back().data();
    }
    // Comes last because it stores raw pointers, and the vectors must not grow after that.
    m_Description = {UINT(m_Parameters.size()), m_Parameters.data(), UINT(m_Samplers.size()), m_Samplers.data(),
                     d.Flags};
}

// Writes the mark, flags, parameter count, parameters, sampler count and samplers. A signature
// with no parameters or samplers takes 16 bytes. Table ranges are written in place of their
// pointer.
std::vector<BYTE> RootSignatureData::Serialise() const {
    Writer out;
    out.Put(kMagic);
    out.Put(UINT(m_Description.Flags));
    out.Put(UINT(m_Parameters.size()));
    for (const D3D12_ROOT_PARAMETER& p : m_Parameters) {
        out.Put(p.ParameterType);
        out.Put(p.ShaderVisibility);
        if (p.ParameterType != D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
            // Root views are read through Constants as well, since register and space lie at the
            // same place in both structures.
            out.Put(p.Constants.ShaderRegister);
            out.Put(p.Constants.RegisterSpace);
            // A root view has no such count, but the 0 keeps all records other than tables at
            // three words, which is what the reader takes in one piece.
            out.Put(p.ParameterType == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS ? p.Constants.Num32BitValues : 0u);
            continue;
        }
        out.Put(p.DescriptorTable.NumDescriptorRanges);
        for (UINT i = 0; i < p.DescriptorTable.NumDescriptorRanges; ++i)
            out.Put(p.DescriptorTable.pDescriptorRanges[i]);
    }
    out.Put(UINT(m_Samplers.size()));
    for (const D3D12_STATIC_SAMPLER_DESC& sampler : m_Samplers) out.Put(sampler);
    return out.Take();
}

// Gives null for bytes that are too short, carry another mark or describe a signature with a
// mistake.
std::unique_ptr<RootSignatureData> RootSignatureData::Deserialise(std::span<const BYTE> bytes) {
    Reader in(bytes);
    UINT magic = 0, flags = 0, count = 0;
    // 12 bytes is the smallest parameter record: type, visibility and the range count of a table.
    // It bounds the count before memory is reserved for it.
    if (!in.Get(magic) || magic != kMagic || !in.Get(flags) || !in.GetCount(count, 12)) return nullptr;
    std::vector<D3D12_ROOT_PARAMETER> parameters(count);
    // Has its full size from the start, so the pointers taken from its elements stay valid through
    // the loop.
    std::vector<std::vector<D3D12_DESCRIPTOR_RANGE>> ranges(count);
    for (UINT i = 0; i < count; ++i) {
        D3D12_ROOT_PARAMETER& p = parameters[i];
        if (!in.Get(p.ParameterType) || !in.Get(p.ShaderVisibility)) return nullptr;
        if (p.ParameterType != D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
            if (!in.Get(p.Constants)) return nullptr;
            continue;
        }
        UINT rangeCount = 0;
        if (!in.GetCount(rangeCount, sizeof(D3D12_DESCRIPTOR_RANGE))) return nullptr;
        ranges[i].resize(rangeCount);
        for (D3D12_DESCRIPTOR_RANGE& range : ranges[i])
            if (!in.Get(range)) return nullptr;
        p.DescriptorTable = {rangeCount, ranges[i].data()};
    }
    UINT samplerCount = 0;
    if (!in.GetCount(samplerCount, sizeof(D3D12_STATIC_SAMPLER_DESC))) return nullptr;
    std::vector<D3D12_STATIC_SAMPLER_DESC> samplers(samplerCount);
    for (D3D12_STATIC_SAMPLER_DESC& sampler : samplers)
        if (!in.Get(sampler)) return nullptr;

    const D3D12_ROOT_SIGNATURE_DESC description = {count, parameters.data(), samplerCount, samplers.data(),
                                                   D3D12_ROOT_SIGNATURE_FLAGS(flags)};
    // Lengths alone do not make a signature: an empty table, for example, reads well but is
    // refused here.
    if (!FindMistake(description).empty()) return nullptr;
    // The description points at local vectors, which is fine because the constructor copies them
    // before they are destroyed.
    return std::make_unique<RootSignatureData>(description);
}

RootSignature::RootSignature(Device* device, std::unique_ptr<RootSignatureData> data)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_PIPELINE_STATE), m_Data(std::move(data)) {
    for (const D3D12_ROOT_PARAMETER& parameter : GetParameters()) {
        // Every parameter gets an entry, even without constants, so that the index stays the
        // parameter's. 4 constants, a table and 8 constants give the offsets 0, 4 and 4, and a
        // total of 12.
        m_ConstantOffsets.push_back(m_ConstantCount);
        if (parameter.ParameterType == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS)
            m_ConstantCount += parameter.Constants.Num32BitValues;
    }
    const D3D12_ROOT_SIGNATURE_DESC& d = m_Data->Get();
    // Converted once, in the order of the description, so that Find can use one index for both and
    // hand out pointers.
    for (UINT i = 0; i < d.NumStaticSamplers; ++i) m_Samplers.push_back(MakeSampler(d.pStaticSamplers[i]));
}

// Looks through the parameters in order, then the static samplers, and takes the first match the
// stage can see. Gives nothing when no argument covers the register.
std::optional<RegisterSource> RootSignature::Find(ResourceKind kind, UINT shaderRegister, UINT space,
                                                  D3D12_SHADER_VISIBILITY stage) const {
    const auto visible = [&](D3D12_SHADER_VISIBILITY v) { return v == D3D12_SHADER_VISIBILITY_ALL || v == stage; };
    const auto parameters = GetParameters();
    for (UINT i = 0; i < parameters.size(); ++i) {
        const D3D12_ROOT_PARAMETER& p = parameters[i];
        if (!visible(p.ShaderVisibility)) continue;
        if (p.ParameterType == D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
            UINT next = 0;
            for (UINT k = 0; k < p.DescriptorTable.NumDescriptorRanges; ++k) {
                const D3D12_DESCRIPTOR_RANGE& range = p.DescriptorTable.pDescriptorRanges[k];
                const UINT offset = range.OffsetInDescriptorsFromTableStart;
                const UINT start = offset == D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND ? next : offset;
                // Has to be updated before a range is skipped, as a later appended range starts
                // where this one ends. Two appended ranges of 3 and 2 descriptors start at 0 and
                // 3.
                next = start + range.NumDescriptors;
                // Wraps around when the register lies before the range, which the comparison with
                // the base register below catches.
                const UINT place = shaderRegister - range.BaseShaderRegister;
                if (KindOf(range.RangeType) != kind || range.RegisterSpace != space ||
                    shaderRegister < range.BaseShaderRegister || place >= range.NumDescriptors)
                    continue;
                // Gives the place in the table and how many descriptors follow to the end of the
                // range. For register 5 in a range of 8 from register 2 that starts at 3, the
                // place is 6 and 5 remain.
                return RegisterSource{RegisterSource::Kind::Table, UINT8(i), start + place,
                                      range.NumDescriptors - place};
            }
            continue;
        }
        if (p.Descriptor.ShaderRegister != shaderRegister || p.Descriptor.RegisterSpace != space) continue;
        const bool constants = p.ParameterType == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
        // Root constants answer to a constant buffer register, just like a root constant buffer
        // view.
        const ResourceKind own = p.ParameterType == D3D12_ROOT_PARAMETER_TYPE_SRV   ? ResourceKind::ShaderResource
                                 : p.ParameterType == D3D12_ROOT_PARAMETER_TYPE_UAV ? ResourceKind::UnorderedAccess
                                                                                    : ResourceKind::ConstantBuffer;
        if (own != kind) continue;
        return RegisterSource{constants ? RegisterSource::Kind::Constants : RegisterSource::Kind::View, UINT8(i),
                              constants ? m_ConstantOffsets[i] : 0};
    }

    const D3D12_ROOT_SIGNATURE_DESC& d = m_Data->Get();
    // The test of the kind is part of the loop condition, so other kinds skip the loop altogether.
    for (UINT i = 0; kind == ResourceKind::Sampler && i < d.NumStaticSamplers; ++i) {
        const D3D12_STATIC_SAMPLER_DESC& sampler = d.pStaticSamplers[i];
        if (visible(sampler.ShaderVisibility) && sampler.ShaderRegister == shaderRegister &&
            sampler.RegisterSpace == space)
            return RegisterSource{RegisterSource::Kind::StaticSampler, 0, 0, 1, &m_Samplers[i]};
    }
    return std::nullopt;
}

} // namespace SoftwareDevice

HRESULT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* description, D3D_ROOT_SIGNATURE_VERSION version,
                                    ID3DBlob** blob, ID3DBlob** error) {
    // Cleared before any check, so that a failed call leaves no old pointer behind. The error
    // output is optional, the blob is not.
    if (blob) *blob = nullptr;
    if (error) *error = nullptr;
    if (!description || !blob) return E_INVALIDARG;
    std::string mistake = version == D3D_ROOT_SIGNATURE_VERSION_1 ? SoftwareDevice::FindMistake(*description)
                                                                  : "the device knows version 1.0 only";
    // Copies bytes into a new blob for the caller. Used for both the message and the result.
    const auto hand = [](const void* data, SIZE_T size, ID3DBlob** to) {
        const HRESULT result = D3DCreateBlob(size, to);
        if (SUCCEEDED(result)) std::memcpy((*to)->GetBufferPointer(), data, size);
        return result;
    };
    if (!mistake.empty()) {
        // The extra byte is the terminating zero, so the message can be read as a C string.
        // Failing to make this blob does not change the returned error.
        if (error) hand(mistake.c_str(), mistake.size() + 1, error);
        return E_INVALIDARG;
    }
    const std::vector<BYTE> bytes = SoftwareDevice::RootSignatureData(*description).Serialise();
    return hand(bytes.data(), bytes.size(), blob);
}

HRESULT D3D12CreateRootSignatureDeserializer(const void* data, SIZE_T size, REFIID id, void** deserializer) {
    auto read = SoftwareDevice::RootSignatureData::Deserialise({static_cast<const BYTE*>(data), size});
    if (!read) return E_INVALIDARG;
    return SoftwareDevice::HandOut(new SoftwareDevice::Deserializer(std::move(read)), id, deserializer);
}
