#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

/// How much of the reactor's startup a mission begins with: all of it, a short one, or none.
inline constexpr std::array<std::string_view, 3> kMissionStartNames{"full", "short", "off"};

inline std::string_view MissionStartName(int mode) {
    return kMissionStartNames[static_cast<std::size_t>(std::clamp(mode, 0, 2))];
}
/// Lower case only.
inline std::optional<int> ParseMissionStart(std::string_view text) {
    const auto found = std::find(kMissionStartNames.begin(), kMissionStartNames.end(), text);
    if (found == kMissionStartNames.end()) return std::nullopt;
    return static_cast<int>(found - kMissionStartNames.begin());
}
