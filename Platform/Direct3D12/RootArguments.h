#pragma once

#include "Platform/Direct3D12/Arena.h"
#include "Platform/Direct3D12/PipelineState.h"

namespace SoftwareDevice {

using Platform::Shaders::ResourceRange;
using Platform::Shaders::ResourceView;

/// What the shaders of a draw or dispatch see through the root signature.
class RootArguments {
public:
    struct Argument {
        UINT64 Address = 0;                 ///< of a view or a table
        UINT64 BytesLeft = 0;               ///< behind a view's address
        const ResourceView* View = nullptr; ///< the descriptor that stands for a root view
    };

    /// Forgets every argument, unless the signature is the one already set.
    void SetSignature(const RootSignature* signature);
    void SetConstants(UINT parameter, UINT offset, UINT count, const void* values);
    void SetTable(UINT parameter, UINT64 address);

    /// Sets a root view. False when no buffer lies at the address.
    bool SetView(Device& device, Arena& arena, UINT parameter, UINT64 address);

    const RootSignature* GetSignature() const { return m_Signature; }
    const Argument& Get(UINT parameter) const { return m_Arguments[parameter]; }

    /// Whether an argument changed since the last call.
    bool TakeChange() { return std::exchange(m_Changed, false); }

    /// Finds the data of every register of a program. What it gives lives in the arena, and so do the arguments.
    const ResourceRange* Resolve(const BoundProgram& program, Arena& arena);

private:
    const RootSignature* m_Signature = nullptr;
    UINT m_Constants[RootSignature::kMaxConstants] = {};
    const UINT* m_Snapshot = nullptr; ///< of the constants, as long as none changes
    Argument m_Arguments[RootSignature::kMaxParameters];
    bool m_Changed = true;
};

} // namespace SoftwareDevice
