#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

class JsonValue;
struct HardwareProfile;

/// What a GPU can be asked to do. The recommended graphics preset follows from it.
enum class GpuClass : std::uint8_t {
    Software,
    IntegratedLow,
    IntegratedHigh,
    DiscreteEntry,
    DiscreteMid,
    DiscreteHigh,
    DiscreteEnthusiast,
};
inline constexpr int kGpuClassCount = 7;

std::string_view GpuClassName(GpuClass gpuClass);
/// Case-insensitive.
std::optional<GpuClass> ParseGpuClassName(std::string_view text);

/// Known GPUs of one class, by device ids or by parts of the adapter's name.
struct GpuClassRow {
    std::uint32_t Vendor = 0;
    std::vector<std::uint32_t> Devices;
    std::vector<std::string> Names; ///< In lower case.
    GpuClass Class = GpuClass::Software;
    std::string Label;
};

/// The table in Assets/Render/GpuClasses.json; empty when there is no usable file.
std::vector<GpuClassRow> LoadGpuClassTable();
/// Bad rows are skipped and told in the problems.
std::vector<GpuClassRow> ParseGpuClassRows(const JsonValue& root, std::string* problems = nullptr);
/// A number, or up to 8 hexadecimal digits with or without "0x".
std::optional<std::uint32_t> ParseHexId(const JsonValue& value);

/// By the table where it may be used and knows the adapter, else by memory and features. The reason says which.
GpuClass ClassifyGpu(const HardwareProfile& profile, const std::vector<GpuClassRow>& table, bool useTable,
                     std::string* reason = nullptr);

} // namespace Engine
