/*
 * Reads the table of graphics presets from a JSON asset and applies its entries to render options.
 * LoadGraphicsPresets finds and parses the file, and TableReader fills the table, gathering
 * complaints instead of giving up at the first bad entry. ApplyGraphicsPreset lays an entry over
 * existing options, and MatchesGraphicsPreset uses the same step to test whether options still
 * agree with it. Both ignore presets that aren't fixed, so callers have to resolve Auto first.
 */
#include "Settings/GraphicsPresets.h"

#include "Core/Files.h"
#include "Core/JsonMember.h"
#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"

#include <algorithm>

namespace Engine {

namespace {

// The enum's value is the index here and in kLabels, so both lists must keep the enum's order.
constexpr std::array<std::string_view, kGraphicsPresets> kNames{"auto", "minimum", "low",   "medium",
                                                                "high", "ultra",   "custom"};
constexpr std::array<std::string_view, kGraphicsPresets> kLabels{"Auto", "Minimum", "Low",   "Medium",
                                                                 "High", "Ultra",   "Custom"};

const char* NameOf(const std::array<std::string_view, kGraphicsPresets>& names, GraphicsPreset preset) {
    const auto index = static_cast<std::size_t>(preset);
    // A value outside the enum falls back to the first name, auto. Passing data() on as a C string
    // works because the views come from literals, which end in a null character.
    return names[index < names.size() ? index : 0].data();
}

// Stricter than ParseGraphicsPreset: auto and custom are valid names but carry no options of their
// own, so they are refused here.
std::optional<GraphicsPreset> ParseFixedPreset(std::string_view text) {
    const auto preset = ParseGraphicsPreset(text);
    return preset && IsFixedPreset(*preset) ? preset : std::nullopt;
}

std::uint32_t Count(const JsonValue& object, std::string_view key, std::uint32_t most) {
    // Saturating comes before the limit, so a huge number can't wrap around. With a limit of
    // 1000000, a value of 2000000 gives 1000000.
    return std::min(SaturateToUint(JsonMember(object, key).AsNumber()), most);
}

/// Reads the file into the table and collects what is wrong with it.
class TableReader {
public:
    // Holds a reference and a pointer, so both targets must outlive the reader. A null errors
    // pointer drops the complaints.
    TableReader(GraphicsPresetTable& table, std::string* errors) : m_Table(table), m_Errors(errors) {}

    void Read(const JsonValue& root) {
        std::string versionError;
        // A version that doesn't fit ends the reading here, and the table keeps its defaults.
        if (!CheckJsonVersion(root, "graphics preset table", 1, &versionError).Ok) return Complain(versionError);
        for (const auto& [name, value] : JsonMember(root, "presets").AsObject()) ReadPreset(name, value);
        for (const auto& [name, text] : JsonMember(root, "pendingFeatures").AsObject())
            m_Table.PendingFeatures.emplace_back(name, text.AsString());
        // Needs the presets and the pending features, so it comes after both loops.
        CheckPending();
        ReadAutomaticChoice(JsonMember(root, "auto"));
    }

private:
    void Complain(std::string_view message) {
        if (m_Errors) *m_Errors += fmt::format("{}{}", m_Errors->empty() ? "" : "; ", message);
    }

    void ReadPreset(const std::string& name, const JsonValue& value) {
        const auto preset = ParseFixedPreset(name);
        // A bad name costs only its own entry; the loop in Read goes on with the next.
        if (!preset || !value.IsObject())
            return Complain(fmt::format("'{}' isn't a fixed preset (minimum, low, medium, high, ultra)", name));

        GraphicsPresetTable::Entry& entry = m_Table.Presets[static_cast<std::size_t>(*preset)];
        // Set before the parts are read, so an entry counts as defined even if it has no
        // overrides.
        entry.Defined = true;
        if (const JsonValue* render = value.Find("render"))
            entry.Render = FilterRenderOptionOverrides(*render, name, m_Errors);
        if (const JsonValue* render = value.Find("withoutRaytracing"))
            entry.WithoutRaytracing = FilterRenderOptionOverrides(*render, name + ".withoutRaytracing", m_Errors);
        if (const JsonValue& pending = JsonMember(value, "pending"); pending.IsObject()) entry.Pending = pending;
        entry.MinBudgetMB = Count(value, "minBudgetMB", 1'000'000);
        entry.MinPerformanceCores = Count(value, "minPerformanceCores", 256);
    }

    // Catches misspelled names by looking each pending entry up in the list of features. An
    // unknown one is reported but stays in the table.
    void CheckPending() {
        for (std::size_t preset = 0; preset < m_Table.Presets.size(); ++preset) {
            for (const auto& [name, value] : m_Table.Presets[preset].Pending.AsObject()) {
                const auto& known = m_Table.PendingFeatures;
                if (std::none_of(known.begin(), known.end(),
                                 [&](const auto& feature) { return feature.first == name; }))
                    Complain(fmt::format("{}: pending '{}' isn't in pendingFeatures", kNames[preset], name));
            }
        }
    }

    void ReadAutomaticChoice(const JsonValue& choice) {
        for (const auto& [name, value] : JsonMember(choice, "byClass").AsObject()) {
            const auto gpuClass = ParseGpuClassName(name);
            if (!gpuClass) {
                Complain(fmt::format("auto.byClass: unknown GPU class '{}'", name));
                continue;
            }
            // The two keys are read independently: if raster is missing or not a fixed preset,
            // that complaint leaves its default in place while raytracing still takes effect.
            const auto read = [&](const char* key, GraphicsPreset& preset) {
                if (const auto fixed = ParseFixedPreset(JsonMember(value, key).AsString()))
                    preset = *fixed;
                else
                    Complain(fmt::format("auto.byClass.{}: '{}' needs a fixed preset", name, key));
            };
            read("raytracing", m_Table.RaytracingPresetByClass[static_cast<std::size_t>(*gpuClass)]);
            read("raster", m_Table.RasterPresetByClass[static_cast<std::size_t>(*gpuClass)]);
        }
        if (const JsonValue& pixels = JsonMember(choice, "largeDisplayPixels"); pixels.IsNumber())
            m_Table.LargeDisplayPixels =
                static_cast<std::uint64_t>(std::max<std::int64_t>(0, SaturateToInt64(pixels.AsNumber())));
        // An absent key is fine and keeps the default; only an unknown name is reported.
        if (const JsonValue* name = choice.Find("largeDisplayClass")) {
            if (const auto gpuClass = ParseGpuClassName(name->AsString()))
                m_Table.LargeDisplayClass = *gpuClass;
            else
                Complain(fmt::format("auto.largeDisplayClass: unknown GPU class '{}'", name->AsString()));
        }
    }

    GraphicsPresetTable& m_Table;
    std::string* m_Errors;
};

} // namespace

const char* GraphicsPresetName(GraphicsPreset preset) {
    return NameOf(kNames, preset);
}
const char* GraphicsPresetLabel(GraphicsPreset preset) {
    return NameOf(kLabels, preset);
}

std::optional<GraphicsPreset> ParseGraphicsPreset(std::string_view text) {
    return FindName<GraphicsPreset>(kNames, text);
}

void ParseGraphicsPresetTable(GraphicsPresetTable& table, const JsonValue& root, std::string* errors) {
    // Clears the table first, so reading into a used one doesn't mix old entries with new ones.
    table = {};
    TableReader(table, errors).Read(root);
}

// A table comes back even on failure. A missing or unreadable file and broken JSON leave it at its
// defaults, while faults in single entries cost a warning and keep the rest.
GraphicsPresetTable LoadGraphicsPresets() {
    GraphicsPresetTable table;
    const std::filesystem::path path = FindAssetPath("Render/GraphicsPresets.json");
    const std::optional<std::string> text = path.empty() ? std::nullopt : ReadFile(path);
    std::string errors, reason = "no Assets/Render/GraphicsPresets.json";
    if (text) {
        if (const auto root = JsonValue::Parse(*text, &errors)) {
            // The same string collects the table's complaints next, and whatever is in it decides
            // about the warning.
            errors.clear();
            ParseGraphicsPresetTable(table, *root, &errors);
            if (!errors.empty())
                Log(LogLevel::Warn, LogCategory::Renderer, "Graphics presets {}: {}", ToUtf8(path), errors);
            return table;
        }
        reason = ToUtf8(path) + ": " + errors;
    }
    Log(LogLevel::Warn, LogCategory::Renderer, "Graphics presets: {}: every preset is the defaults (Ultra)", reason);
    return table;
}

void ApplyGraphicsPreset(const GraphicsPresetTable& table, GraphicsPreset preset, bool raytracing,
                         RenderOptions& options) {
    if (!IsFixedPreset(preset)) return;
    const GraphicsPresetTable::Entry& entry = table.Presets[static_cast<std::size_t>(preset)];
    options.FromJson(entry.Render);
    if (raytracing) return;
    // Laid over the normal values, so it has to come second to win.
    options.FromJson(entry.WithoutRaytracing);
    // Switched off last, so no override in the file can leave a ray traced effect on when ray
    // tracing isn't available.
    options.RaytracedShadows = options.RaytracedReflections = options.RaytracedRefraction = options.SoftShadows = false;
    options.AmbientOcclusion = options.GlobalIllumination = options.GlossyReflections = options.Caustics = false;
}

bool MatchesGraphicsPreset(const GraphicsPresetTable& table, GraphicsPreset preset, bool raytracing,
                           const RenderOptions& options) {
    if (!IsFixedPreset(preset)) return false;
    // Options match if applying the preset to a copy changes nothing. Fields that the preset
    // doesn't set are the same on both sides and can't spoil the match: if it only sets
    // renderScale to 100, a value of 80 fails but other fields are free.
    RenderOptions applied = options;
    ApplyGraphicsPreset(table, preset, raytracing, applied);
    return applied == options;
}

} // namespace Engine
