/*
 * Lists the graphics adapters of the machine and decides which one to use. Text from the command
 * line becomes a request in ParseAdapterRequest, EnumerateAdapters gathers the facts about the
 * adapters, and ChooseAdapter applies the request to them without touching DXGI itself. A request
 * by number or name goes before the GPU saved in the settings, and a rule that finds nothing
 * usable leaves a warning and gives way to the default. The result names an adapter by its index,
 * which is also its position in the enumerated lists.
 */
#include "RHI/Adapters.h"

#include "Core/Log.h"

#include <algorithm>

namespace Engine::RHI {

namespace {

// Changes ASCII letters only, 'A' (65) to 'a' (97) for example; all other bytes stay as they are.
std::string ToLower(std::string_view text) {
    std::string lower(text);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + 32);
    return lower;
}

// The text must already be in lower case, as ParseAdapterRequest leaves it, because only the
// adapter's side is converted here. The vendor counts too, so "intel" finds an adapter whose own
// name doesn't mention it.
bool Matches(const AdapterInfo& adapter, const std::string& text) {
    return ToLower(adapter.Name).find(text) != std::string::npos ||
           ToLower(VendorName(adapter.VendorId)).find(text) != std::string::npos;
}

/// Collects the outcome while the rules try one adapter after the other.
class Chooser {
public:
    // Holds the request by reference and the adapters as a span, so both must outlive the chooser.
    Chooser(std::span<const AdapterInfo> adapters, const AdapterRequest& request)
        : m_Adapters(adapters), m_Request(request) {}

    AdapterChoice Choose() {
        using Kind = AdapterRequest::Kind;
        if (m_Request.Type == Kind::Warp) {
            // WARP isn't picked from the list, so Index and Found keep their defaults; the caller
            // has to look at Warp first.
            m_Choice.Warp = true;
            m_Choice.Reason = m_Request.Text == "warp" ? "command line --adapter=warp" : "command line --warp";
            return m_Choice;
        }
        // One filled field is enough to count as a saved GPU. With none, the default is taken
        // without a warning that something has gone missing.
        const bool saved = m_Request.SavedVendorId || m_Request.SavedDeviceId || !m_Request.SavedName.empty();
        const bool taken = m_Request.Type == Kind::Index  ? ByIndex()
                           : m_Request.Type == Kind::Name ? ByName()
                                                          : saved && BySavedGpu();
        if (!taken) Default();
        return m_Choice;
    }

private:
    // The only check is the feature level. A software adapter is accepted, so an explicit request
    // can reach one although the default rule passes over it.
    bool Take(const AdapterInfo& adapter, const std::string& reason) {
        if (!adapter.FeatureLevel12) {
            m_Choice.Warnings.push_back(fmt::format(
                "adapter {} ({}), asked for by {}, can't do D3D12 feature level 12_0: using the default instead",
                adapter.Index, adapter.Name, reason));
            return false;
        }
        m_Choice.Index = adapter.Index;
        m_Choice.Found = true;
        m_Choice.Reason = reason;
        return true;
    }

    // An adapter with the exact index decides the matter, even when Take refuses it. Only when no
    // index fits are the digits looked up in the names: with two adapters, 1234 is no index but
    // may be part of a name. The first such match is final as well.
    bool ByIndex() {
        const std::string reason = fmt::format("command line --adapter={}", m_Request.Index);
        for (const AdapterInfo& adapter : m_Adapters)
            if (adapter.Index == m_Request.Index) return Take(adapter, reason);
        // A number can be part of a name as well.
        for (const AdapterInfo& adapter : m_Adapters)
            if (Matches(adapter, m_Request.Text)) return Take(adapter, reason);
        m_Choice.Warnings.push_back(
            fmt::format("There is no adapter {} ({} listed) and no name contains it: using the default instead",
                        m_Request.Index, m_Adapters.size()));
        return false;
    }

    // Goes on after a match that Take refuses, so a vendor's older adapter doesn't hide a usable
    // one further down the list.
    bool ByName() {
        const std::string reason = fmt::format("command line --adapter={}", m_Request.Text);
        bool matched = false;
        for (const AdapterInfo& adapter : m_Adapters) {
            if (!Matches(adapter, m_Request.Text)) continue;
            matched = true;
            if (Take(adapter, reason)) return true;
        }
        // When something matched but was refused, Take has already added a warning.
        if (!matched)
            m_Choice.Warnings.push_back(
                fmt::format("No adapter's name or vendor contains \"{}\": using the default instead", m_Request.Text));
        return false;
    }

    // Vendor and device id must both fit. The name only settles which of several such adapters is
    // meant; if no name is equal, the first with the right ids is used, so a changed name doesn't
    // lose the saved choice.
    bool BySavedGpu() {
        const AdapterInfo* candidate = nullptr;
        for (const AdapterInfo& adapter : m_Adapters) {
            if (adapter.VendorId != m_Request.SavedVendorId || adapter.DeviceId != m_Request.SavedDeviceId) continue;
            if (adapter.Name == m_Request.SavedName) {
                candidate = &adapter;
                break;
            }
            if (!candidate) candidate = &adapter;
        }
        if (candidate) return Take(*candidate, "saved in the settings");
        m_Choice.Warnings.push_back(fmt::format(
            "The GPU saved in the settings ({}, {:04X}:{:04X}) isn't there any more: using the default instead",
            m_Request.SavedName, m_Request.SavedVendorId, m_Request.SavedDeviceId));
        return false;
    }

    void Default() {
        const AdapterInfo* best = nullptr;
        // The strict comparison keeps the earlier adapter on a tie: with 8, 8 and 4 GB the first
        // is taken. If no hardware adapter qualifies, Found stays false and the caller must cope
        // with having none.
        for (const AdapterInfo& adapter : m_Adapters)
            if (!adapter.Software && adapter.FeatureLevel12 &&
                (!best || adapter.DedicatedVideoMemory > best->DedicatedVideoMemory))
                best = &adapter;
        if (best) Take(*best, "default: the most dedicated VRAM");
    }

    std::span<const AdapterInfo> m_Adapters;
    const AdapterRequest& m_Request;
    AdapterChoice m_Choice;
};

} // namespace

AdapterRequest ParseAdapterRequest(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n\v\f";
    const std::size_t first = text.find_first_not_of(kBlanks);
    if (first == std::string_view::npos) return {};
    // A character that isn't blank is known to exist, so the search from the end succeeds. For "
    // 12 " first is 1 and the last is 2, which leaves the 2 characters "12".
    text = text.substr(first, text.find_last_not_of(kBlanks) - first + 1);

    AdapterRequest request;
    request.Text = ToLower(text);
    const bool digits = std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; });
    // Six digits give at most 999999, so the sum below can't overflow. Longer runs of digits are
    // treated as part of a name.
    if (digits && text.size() <= 6) {
        request.Type = AdapterRequest::Kind::Index;
        for (const char c : text) request.Index = request.Index * 10 + static_cast<std::uint32_t>(c - '0');
    } else {
        request.Type = request.Text == "warp" ? AdapterRequest::Kind::Warp : AdapterRequest::Kind::Name;
    }
    return request;
}

AdapterChoice ChooseAdapter(std::span<const AdapterInfo> adapters, const AdapterRequest& request) {
    return Chooser(adapters, request).Choose();
}

// An unknown id becomes four or more hexadecimal digits, 0x1AB for instance "0x01AB", so Matches
// and the log always have some text to work with.
std::string VendorName(std::uint32_t vendorId) {
    switch (vendorId) {
    case 0x1002:
        return "AMD";
    case 0x10DE:
        return "NVIDIA";
    case 0x1414:
        return "Microsoft";
    case 0x5143:
        return "Qualcomm";
    case 0x8086:
        return "Intel";
    default:
        return fmt::format("0x{:04X}", vendorId);
    }
}

std::string DriverVersion(IDXGIAdapter1* adapter) {
    LARGE_INTEGER version;
    if (FAILED(adapter->CheckInterfaceSupport(IID_IDXGIDevice, &version))) return "unknown";
    // The version packs four 16-bit parts, the highest first: 0x001F0000000E1234 reads as
    // 31.0.14.4660. The shift binds tighter than the mask.
    const auto part = [&](int shift) { return static_cast<std::uint64_t>(version.QuadPart) >> shift & 0xFFFF; };
    return fmt::format("{}.{}.{}.{}", part(48), part(32), part(16), part(0));
}

// Both result vectors get an entry for every adapter, unusable ones included, so Infos[i] and
// Adapters[i] belong together and Index equals i. Skipping an entry would break the lookup by
// index in Device::TakeAdapter.
EnumeratedAdapters EnumerateAdapters(IDXGIFactory6* factory) {
    EnumeratedAdapters result;
    for (UINT i = 0;; ++i) {
        ComPtr<IDXGIAdapter1> adapter;
        if (FAILED(
                factory->EnumAdapterByGpuPreference(i, DXGI_GPU_PREFERENCE_HIGH_PERFORMANCE, IID_PPV_ARGS(&adapter))))
            break;
        DXGI_ADAPTER_DESC1 desc;
        adapter->GetDesc1(&desc);

        AdapterInfo info;
        info.Index = i;
        info.Name = desc.Description;
        info.VendorId = desc.VendorId;
        info.DeviceId = desc.DeviceId;
        info.DedicatedVideoMemory = desc.DedicatedVideoMemory;
        info.SharedSystemMemory = desc.SharedSystemMemory;
        info.Driver = DriverVersion(adapter.Get());
        info.Software = desc.Flags & DXGI_ADAPTER_FLAG_SOFTWARE;
        // Without a place for the device, D3D12CreateDevice only tests whether it could create
        // one.
        info.FeatureLevel12 =
            SUCCEEDED(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_12_0, IID_ID3D12Device, nullptr));

        Log(LogLevel::Info, LogCategory::RHI, "Adapter {}: {} ({} {:04X}:{:04X}, {} MB VRAM, driver {}){}", i,
            info.Name, VendorName(info.VendorId), info.VendorId, info.DeviceId, info.DedicatedVideoMemory >> 20,
            info.Driver,
            info.Software          ? " - software, only by --warp or --adapter"
            : !info.FeatureLevel12 ? " - can't do D3D12 feature level 12_0"
                                   : "");
        // The info is moved away here, so the log line has to come before.
        result.Infos.push_back(std::move(info));
        result.Adapters.push_back(std::move(adapter));
    }
    return result;
}

} // namespace Engine::RHI
