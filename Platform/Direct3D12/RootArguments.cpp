/*
 * Records what a program binds through the root signature and turns it into one range of data for
 * each register a shader uses. The setters store arguments by parameter index, and Resolve later
 * follows each entry of a bound program to constants, a root view, a table or a static sampler.
 * SetSignature has to come first, since constants and views are placed with its help. Descriptors,
 * snapshots and results live in the arena, so they must not be used after its memory is given up.
 */
#include "Platform/Direct3D12/RootArguments.h"

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/ResourceImpl.h"
#include "Platform/Direct3D12/SceneStructure.h"

namespace SoftwareDevice {

namespace {

/// Gives memory in which a whole constant buffer can be read, even if the program bound less.
const void* EnsureReadable(Arena& arena, const void* data, UINT64 bytes, UINT wanted) {
    if (data && bytes >= wanted) return data;
    auto* copy = static_cast<std::byte*>(arena.Allocate(wanted));
    // A missing buffer counts as 0 given bytes. With 100 bytes bound and 256 wanted, 100 are
    // copied and 156 zeroed, so the shader reads zeros past the end.
    const SIZE_T given = data ? SIZE_T(bytes) : 0;
    if (given) std::memcpy(copy, data, given);
    std::memset(copy + given, 0, wanted - given);
    return copy;
}

} // namespace

void RootArguments::SetSignature(const RootSignature* signature) {
    if (m_Signature == signature) return;
    *this = {};
    // Must follow the reset, which clears this member too and marks the arguments as changed.
    m_Signature = signature;
}

void RootArguments::SetConstants(UINT parameter, UINT offset, UINT count, const void* values) {
    // The offset counts words within the parameter. If parameter 0 has 4 constants, offset 2 of
    // parameter 1 is word 6.
    std::memcpy(m_Constants + m_Signature->GetConstantOffset(parameter) + offset, values, SIZE_T(count) * 4);
    // Only the pointer is dropped. Ranges resolved earlier keep reading the old copy in the arena.
    m_Snapshot = nullptr;
    m_Changed = true;
}

void RootArguments::SetTable(UINT parameter, UINT64 address) {
    m_Arguments[parameter] = {address, 0, nullptr};
    m_Changed = true;
}

bool RootArguments::SetView(Device& device, Arena& arena, UINT parameter, UINT64 address) {
    Argument& argument = m_Arguments[parameter];
    const auto type = m_Signature->GetParameters()[parameter].ParameterType;
    // Behind an address of a shader resource there may be an acceleration structure by now.
    if (argument.Address == address && argument.View && type != D3D12_ROOT_PARAMETER_TYPE_SRV) return true;

    const AddressPlace place = device.FindAddress(address);
    auto* view = new (arena.Allocate(sizeof(ResourceView))) ResourceView;
    if (type == D3D12_ROOT_PARAMETER_TYPE_SRV && place.Buffer && !place.Buffer->GetStructures().empty()) {
        view->Scene = FindStructure(device, address, true);
        view->Kind = Platform::Shaders::ViewKind::AccelerationStructure;
    } else if (place.Buffer) {
        view->Kind = Platform::Shaders::ViewKind::Buffer;
        view->Data = place.Data;
        // The size is clamped to 32 bits, while the argument keeps the full 64-bit count.
        view->Size = UINT(std::min<UINT64>(place.BytesLeft, 0xFFFFFFFFu));
    }
    argument = {address, place.BytesLeft, view};
    m_Changed = true;
    // Address 0 unbinds the view and counts as success. The argument has been stored either way.
    return place.Buffer || !address;
}

const ResourceRange* RootArguments::Resolve(const BoundProgram& program, Arena& arena) {
    static const ResourceView kNull;
    auto* ranges = arena.Allocate<ResourceRange>(program.Entries.size());
    for (SIZE_T i = 0; i < program.Entries.size(); ++i) {
        const BoundProgram::Entry& entry = program.Entries[i];
        const RegisterSource& source = entry.Source;
        const Argument& argument = m_Arguments[source.Parameter];
        const bool constants = entry.Kind == ResourceKind::ConstantBuffer;
        ranges[i] = {nullptr, source.Count};
        switch (source.From) {
        case RegisterSource::Kind::Constants: {
            const UINT count = m_Signature->GetConstantCount();
            // Copied once and then shared by later calls until a constant changes.
            if (!m_Snapshot) {
                auto* snapshot = arena.Allocate<UINT>(count);
                std::memcpy(snapshot, m_Constants, count * 4);
                m_Snapshot = snapshot;
            }
            // With 12 constants and an offset of 4, 32 bytes are left. A shader buffer of 48 bytes
            // then gets a copy with 16 zero bytes.
            ranges[i].First =
                EnsureReadable(arena, m_Snapshot + source.Offset, (count - source.Offset) * 4, entry.ConstantSize);
            break;
        }
        case RegisterSource::Kind::View: {
            const ResourceView* view = argument.View ? argument.View : &kNull;
            // Constant buffers are given as plain data, other kinds as a pointer to the
            // descriptor.
            ranges[i].First =
                constants ? EnsureReadable(arena, view->Data, argument.BytesLeft, entry.ConstantSize) : view;
            break;
        }
        case RegisterSource::Kind::Table:
            if (!argument.Address) {
                // An unset table reads as zeros for constants and as an empty range for everything
                // else.
                ranges[i] = constants ? ResourceRange{EnsureReadable(arena, nullptr, 0, entry.ConstantSize), 1}
                                      : ResourceRange{&kNull, 0};
            } else if (entry.Kind == ResourceKind::Sampler) {
                ranges[i].First = reinterpret_cast<const SamplerState*>(argument.Address) + source.Offset;
            } else {
                const auto* view = reinterpret_cast<const ResourceView*>(argument.Address) + source.Offset;
                ranges[i].First = constants ? EnsureReadable(arena, view->Data, view->Size, entry.ConstantSize) : view;
            }
            break;
        case RegisterSource::Kind::StaticSampler:
            // Points into the signature, which must therefore outlive the result.
            ranges[i].First = source.Sampler;
            break;
        }
    }
    return ranges;
}

} // namespace SoftwareDevice
