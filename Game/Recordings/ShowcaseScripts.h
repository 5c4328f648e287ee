#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

/// What a script can ask of the mech, whatever the profile's actions are called.
enum class ShowcaseRole : std::uint8_t {
    Move,
    Strafe,
    Backstep,
    Run,
    VernierBackstep,
    Dash,
    Sight,
    Zoom,
    Fire,
    Brace,
    Crouch,
    FullStop,
    CenterTorso,
    None
};
inline constexpr std::size_t kShowcaseRoles = static_cast<std::size_t>(ShowcaseRole::None);

/// A role's name, and the actions that may play it, the likeliest first.
std::string_view ShowcaseRoleName(ShowcaseRole role);
std::span<const std::string_view> ShowcaseRoleActions(ShowcaseRole role);

/// A control held for a beat, or tapped in its first step.
struct ShowcasePress {
    ShowcaseRole Role = ShowcaseRole::None;
    float X = 0, Y = 0;
    bool Tap = false;
};

/// One thing that a film shows, with the words to it. An empty caption leaves the one before.
struct ShowcaseBeat {
    float Seconds = 0;
    std::string_view Caption;
    std::array<ShowcasePress, 4> Presses{};
    bool Aim = false; ///< At the target.
};

enum class ShowcaseScript : std::uint8_t { Classic, Kyrell, KyrellModern, Generic };
std::string_view ShowcaseScriptName(ShowcaseScript script);
/// The whole film in a sentence.
std::string_view ShowcaseScriptDescription(ShowcaseScript script);
std::span<const ShowcaseBeat> ShowcaseBeats(ShowcaseScript script);

/// The words to a moment of the film; empty when the script has none yet.
std::string_view ShowcaseCaptionAt(ShowcaseScript script, float time);
