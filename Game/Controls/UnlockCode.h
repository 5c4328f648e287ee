#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

enum class UnlockStep : std::uint8_t { Up, Down, Left, Right, Confirm };

/// Watches the title screen for the code that brings back the Classic controls.
class UnlockCodeDetector {
public:
    static constexpr std::size_t kSteps = 7;

    /// Letters, or arrows and Enter, by their virtual-key codes.
    static std::optional<UnlockStep> StepFromKey(int virtualKey);
    static std::optional<UnlockStep> StepFromPadButton(int button);

    /// Whether the step was the one that the code expects next.
    bool Feed(UnlockStep step);
    /// The same for a key or a pad's button; one that is no step starts over.
    bool FeedKey(int virtualKey) { return FeedOrStartOver(StepFromKey(virtualKey)); }
    bool FeedPadButton(int button) { return FeedOrStartOver(StepFromPadButton(button)); }
    /// Forgets a code that was begun and left.
    void Update(float dt);
    /// Whether the code has just been completed; true once.
    bool TakeUnlockEvent();

    int Progress = 0;
    std::vector<UnlockStep> Window; ///< The last steps, oldest first.
    float IdleSeconds = 0;
    bool Unlocked = false;
    bool JustUnlocked = false;

private:
    bool FeedOrStartOver(std::optional<UnlockStep> step);
    void StartOver();
};

// What the unlock banner says; the first word is the badge's.
inline constexpr const char* kUnlockBadgeText = "CLASSIC";
inline constexpr const char* kUnlockTitleText = "The original 2026 walking tank.";
inline constexpr const char* kUnlockLineText =
    "Throttle detents, legs and torso steered apart, the chase camera as first approved.";

/// How visible the unlock banner is at a time: it fades in, holds and is gone at 5 s.
float UnlockBannerAlpha(float seconds);
