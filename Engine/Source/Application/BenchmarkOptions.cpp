/*
 * Turns the benchmark options of the command line into a plan, starting from the default preset.
 * An option that is present makes the benchmark start at once, even if its value is then refused.
 * The preset's name is read first, because Full() replaces the whole plan and would undo the
 * changes that the later options make to it. A refused value adds a message to the problems and
 * leaves the plan as it was.
 */
#include "Application/BenchmarkOptions.h"

#include "Application/RenderSizes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <fmt/format.h>

namespace Engine {

namespace {

// Empty pieces are dropped: "a,,b," gives a and b.
std::vector<std::string> SplitList(std::string_view text) {
    std::vector<std::string> parts;
    while (!text.empty()) {
        const std::size_t comma = std::min(text.find(','), text.size());
        if (comma > 0) parts.emplace_back(text.substr(0, comma));
        // The last piece has no comma behind it. There comma equals the size, and comma + 1 would
        // reach past the end.
        text.remove_prefix(std::min(comma + 1, text.size()));
    }
    return parts;
}

std::optional<int> ParseCap(const std::string& text) {
    constexpr int kHighest = 1000;
    if (text == "uncapped") return 0;
    int cap = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), cap);
    // The whole text has to be the number: "60fps" parses as 60 but stops at the f, and is
    // refused.
    if (error != std::errc{} || end != text.data() + text.size() || cap < 0 || cap > kHighest) return std::nullopt;
    return cap;
}

std::optional<float> ParseSeconds(const std::string& text) {
    constexpr float kLongest = 3600;
    char* end = nullptr;
    const float seconds = std::strtof(text.c_str(), &end);
    // Written as a negation so that NaN, which compares false with everything, is refused too.
    // Text behind the number, as in "5s", leaves end on a character other than the final zero.
    if (text.empty() || *end || !(seconds > 0) || seconds > kLongest) return std::nullopt;
    return seconds;
}

} // namespace

BenchmarkOptions ReadBenchmarkOptions(const std::function<std::optional<std::string>(std::string_view)>& valueOf,
                                      std::vector<std::string>& problems) {
    BenchmarkOptions options;
    BenchmarkPreset& preset = options.Preset;
    const auto refuse = [&](std::string_view option, const std::string& value, const char* expected) {
        problems.push_back(fmt::format("Ignoring {}{}: expected {}", option, value, expected));
    };
    const auto read = [&](std::string_view option, const auto& take) {
        const std::optional<std::string> value = valueOf(option);
        if (!value) return;
        options.StartsAtOnce = true;
        take(*value);
    };

    read("--benchmark=", [&](const std::string& name) {
        if (name == "full")
            preset = BenchmarkPreset::Full();
        else if (name != "quick")
            refuse("--benchmark=", name, "quick or full");
    });
    read("--benchmark-tests=", [&](const std::string& list) { preset.Tests = SplitList(list); });
    read("--benchmark-caps=", [&](const std::string& list) {
        std::vector<int> caps;
        for (const std::string& text : SplitList(list)) {
            if (const std::optional<int> cap = ParseCap(text))
                caps.push_back(*cap);
            else
                refuse("--benchmark-caps=", text, "frames a second, 0 for uncapped");
        }
        // Without one usable cap the preset keeps its own.
        if (caps.empty()) return;
        preset.Caps.clear();
        // A repeated cap must not be toggled a second time: of 30,60,30 the last 30 is skipped.
        for (const int cap : caps)
            if (std::ranges::find(preset.Caps, cap) == preset.Caps.end()) preset.ToggleCap(cap);
    });
    const auto readSeconds = [&](std::string_view option, float& seconds) {
        read(option, [&](const std::string& text) {
            const std::optional<float> value = ParseSeconds(text);
            if (!value) return refuse(option, text, "seconds");
            seconds = *value;
            preset.Name = "Custom";
        });
    };
    readSeconds("--benchmark-warmup=", preset.WarmupSeconds);
    readSeconds("--benchmark-measure=", preset.MeasureSeconds);
    read("--benchmark-resolution=", [&](const std::string& text) {
        const std::optional<RenderSize> size = ParseRenderSize(text);
        if (!size) return refuse("--benchmark-resolution=", text, "WxH, e.g. 1920x1080");
        preset.Width = size->Width;
        preset.Height = size->Height;
    });
    return options;
}

} // namespace Engine
