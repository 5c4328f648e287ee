#pragma once

#include "RHI/Direct3D.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine::RHI {

/// One adapter of the machine, in the system's order.
struct AdapterInfo {
    std::uint32_t Index = 0; ///< The number that --adapter= takes.
    std::string Name;
    std::uint32_t VendorId = 0, DeviceId = 0;
    std::uint64_t DedicatedVideoMemory = 0, SharedSystemMemory = 0;
    std::string Driver;
    bool Software = false;
    bool FeatureLevel12 = false; ///< Can do Direct3D 12 at feature level 12_0.
};

/// Which adapter was asked for, by the command line or by the settings.
struct AdapterRequest {
    enum class Kind : std::uint8_t { Default, Index, Name, Warp };

    Kind Type = Kind::Default;
    std::uint32_t Index = 0;
    std::string Text; ///< Trimmed and in lower case.
    std::uint32_t SavedVendorId = 0, SavedDeviceId = 0;
    std::string SavedName;
};

struct AdapterChoice {
    std::uint32_t Index = 0;
    bool Found = false, Warp = false;
    std::string Reason;
    std::vector<std::string> Warnings;
};

/// Understands a number, part of a name or "warp".
AdapterRequest ParseAdapterRequest(std::string_view text);
/// Falls back to the default, with a warning, when what was asked for isn't there or can't be used.
AdapterChoice ChooseAdapter(std::span<const AdapterInfo> adapters, const AdapterRequest& request);

std::string VendorName(std::uint32_t vendorId);
std::string DriverVersion(IDXGIAdapter1* adapter);

struct EnumeratedAdapters {
    std::vector<AdapterInfo> Infos;
    std::vector<ComPtr<IDXGIAdapter1>> Adapters;
};
/// Lists and logs every adapter.
EnumeratedAdapters EnumerateAdapters(IDXGIFactory6* factory);

} // namespace Engine::RHI
