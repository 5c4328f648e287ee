/*
 * Sorts a GPU into one of seven classes, from a table of known adapters or, failing that, from its
 * memory and features. LoadGpuClassTable reads the JSON file and hands it to ParseGpuClassRows,
 * which turns each usable entry into a row through ReadRow. ClassifyGpu then takes those rows with
 * a hardware profile and returns the class together with the reason for it. The table isn't kept
 * here: the caller holds it and passes it in.
 */
#include "Core/GpuClasses.h"

#include "Core/Files.h"
#include "Core/HardwareProfile.h"
#include "Core/Json.h"
#include "Core/JsonMember.h"
#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace Engine {

namespace {

// In the order of GpuClass, since GpuClassName uses the enumerator's value as the index. A new
// class needs its name at the same position and a higher kGpuClassCount.
constexpr std::array<std::string_view, kGpuClassCount> kNames = {"Software",          "IntegratedLow", "IntegratedHigh",
                                                                 "DiscreteEntry",     "DiscreteMid",   "DiscreteHigh",
                                                                 "DiscreteEnthusiast"};

GpuClass ClassifyByRule(const GpuInfo& gpu) {
    constexpr std::uint32_t kFeatureLevel12_2 = 0xC200, kTier1_1 = 11;
    if (gpu.Uma) {
        const bool isModern = gpu.RaytracingTier >= kTier1_1 && gpu.FeatureLevel >= kFeatureLevel12_2;
        return isModern ? GpuClass::IntegratedHigh : GpuClass::IntegratedLow;
    }
    // The limits lie half a gigabyte below the usual sizes, as adapters report a little less than
    // they carry. With ray tracing tier 1.1, 12000 MB are 11.7 here and give DiscreteHigh; with
    // tier 1.0 the same memory falls through to DiscreteMid.
    const double gigabytes = static_cast<double>(gpu.DedicatedMemory) / (1 << 30);
    if (gpu.RaytracingTier >= kTier1_1 && gigabytes >= 19.5) return GpuClass::DiscreteEnthusiast;
    if (gpu.RaytracingTier >= kTier1_1 && gigabytes >= 11.5) return GpuClass::DiscreteHigh;
    return gigabytes >= 7.5 ? GpuClass::DiscreteMid : GpuClass::DiscreteEntry;
}

// The vendor must agree; after that an exact device id or a part of the name is enough. Both the
// row's names and `lowerName` have to be in lower case already.
bool Matches(const GpuClassRow& row, const GpuInfo& gpu, const std::string& lowerName) {
    if (row.Vendor != gpu.VendorId) return false;
    return std::find(row.Devices.begin(), row.Devices.end(), gpu.DeviceId) != row.Devices.end() ||
           std::any_of(row.Names.begin(), row.Names.end(),
                       [&](const std::string& name) { return lowerName.find(name) != std::string::npos; });
}

// Fills the row, or gives the reason why it can't be used.
std::string ReadRow(const JsonValue& object, GpuClassRow& row) {
    const std::optional<std::uint32_t> vendor = ParseHexId(JsonMember(object, "vendor"));
    if (!vendor) return "no vendor id";
    const std::optional<GpuClass> gpuClass = ParseGpuClassName(JsonMember(object, "class").AsString());
    if (!gpuClass) return "unknown class";
    row.Vendor = *vendor;
    row.Class = *gpuClass;

    // An unreadable id is dropped without a word, and the row lives on with what is left.
    for (const JsonValue& device : JsonMember(object, "devices").AsArray())
        if (const auto id = ParseHexId(device)) row.Devices.push_back(*id);
    // An empty name must not get in: it is found in every string, so the row would match all
    // adapters of its vendor.
    for (const JsonValue& name : JsonMember(object, "names").AsArray())
        if (!name.AsString().empty()) row.Names.push_back(ToLowerAscii(name.AsString()));
    if (row.Devices.empty() && row.Names.empty()) return "no devices or names";

    row.Label = JsonMember(object, "label").AsString();
    // The check above guarantees a device when there are no names, so front() is valid. Vendor
    // 0x1234 with device 0xAB is labelled "1234:00AB".
    if (row.Label.empty())
        row.Label =
            row.Names.empty() ? fmt::format("{:04X}:{:04X}", row.Vendor, row.Devices.front()) : row.Names.front();
    return {};
}

} // namespace

std::string_view GpuClassName(GpuClass gpuClass) {
    const auto index = static_cast<std::size_t>(gpuClass);
    return index < kNames.size() ? kNames[index] : "Unknown";
}

std::optional<GpuClass> ParseGpuClassName(std::string_view text) {
    return FindName<GpuClass>(kNames, text);
}

// A JSON number counts by its value, a string by its hexadecimal digits: 4096 is 0x1000, but
// "4096" is 0x4096.
std::optional<std::uint32_t> ParseHexId(const JsonValue& value) {
    if (value.IsNumber()) return SaturateToUint(value.AsNumber());
    std::string_view text = value.AsString();
    if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
    std::uint32_t id = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), id, 16);
    // from_chars stops at the first character that is no digit, so "12G4" would pass as 0x12
    // without the look at the end. Empty text, or "0x" alone, is an error already.
    const bool isWhole = error == std::errc() && end == text.data() + text.size() && text.size() <= 8;
    return isWhole ? std::optional(id) : std::nullopt;
}

std::vector<GpuClassRow> LoadGpuClassTable() {
    const std::filesystem::path path = FindAssetPath("Render/GpuClasses.json");
    const std::optional<std::string> text = path.empty() ? std::nullopt : ReadFile(path);
    if (!text) {
        Log(LogLevel::Warn, LogCategory::Core,
            "No GPU class table Assets/Render/GpuClasses.json: every GPU is classified by the rule");
        return {};
    }
    std::string problems;
    const std::optional<JsonValue> root = JsonValue::Parse(*text, &problems);
    if (!root) {
        Log(LogLevel::Warn, LogCategory::Core, "GPU class table {}: {}", ToUtf8(path), problems);
        return {};
    }
    std::vector<GpuClassRow> rows = ParseGpuClassRows(*root, &problems);
    if (!problems.empty())
        Log(LogLevel::Warn, LogCategory::Core, "GPU class table {}: rows skipped: {}", ToUtf8(path), problems);
    return rows;
}

std::vector<GpuClassRow> ParseGpuClassRows(const JsonValue& root, std::string* problems) {
    std::vector<GpuClassRow> rows;
    const JsonValue* list = root.Find("gpus");
    if (!list) return rows;

    // Counts bad rows too, so that a message gives the position in the file, starting at 1: "row
    // 2: no vendor id; row 4: unknown class".
    int number = 0;
    for (const JsonValue& object : list->AsArray()) {
        ++number;
        GpuClassRow row;
        const std::string problem = ReadRow(object, row);
        if (problem.empty())
            rows.push_back(std::move(row));
        else if (problems)
            *problems += fmt::format("{}row {}: {}", problems->empty() ? "" : "; ", number, problem);
    }
    return rows;
}

GpuClass ClassifyGpu(const HardwareProfile& profile, const std::vector<GpuClassRow>& table, bool useTable,
                     std::string* reason) {
    const auto because = [&](std::string text, GpuClass gpuClass) {
        if (reason) *reason = std::move(text);
        return gpuClass;
    };
    const GpuInfo& gpu = profile.Gpu;
    // Comes before the table and the rule, so neither can put a software adapter into another
    // class.
    if (gpu.Software) return because("software adapter", GpuClass::Software);
    // A row stands for the real device whatever its limits, so lowered limits would have no effect
    // through the table.
    if (!useTable) return because("rule (simulated limits)", ClassifyByRule(gpu));

    const std::string lowerName = ToLowerAscii(gpu.Name);
    // The first match wins. A row for "x70 ti" has to stand before one for "x70", which is part of
    // the same names.
    for (const GpuClassRow& row : table)
        if (Matches(row, gpu, lowerName)) return because("table: " + row.Label, row.Class);
    return because("rule", ClassifyByRule(gpu));
}

} // namespace Engine
