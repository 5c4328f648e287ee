#pragma once

#include "Controls/GameOptions.h"

#include <optional>
#include <string_view>

/// In any letter case.
std::optional<BootStage> ParseBootStage(std::string_view name);

/// What decides where the game begins.
struct BootLaunch {
    bool BootGiven = false; ///< An unattended run plays the boot, too.
    bool Unattended = false;
    bool GameOptions = false; ///< The command line leads straight into play.
    bool SkipIntros = false;
    std::optional<BootStage> Stage; ///< Asked for by name.
};
BootStage BootStartStage(const BootLaunch& launch);

/// How long the screens of the boot stay, in seconds.
struct BootTimings {
    float Studio = 3.6f, Engine = 3, Notice = 5.5f;
    float Fade = 0.5f;    ///< In and out of each card.
    float TitleIdle = 30; ///< Without a key, until the demo starts.
    float Attract = 75;   ///< The demo's length.
};

/// What a change of stage means to the game around it.
struct BootEvents {
    bool Title = false; ///< The title was entered ...
    bool Attract = false;
    bool BackFromDemo = false; ///< ... from the demo.
    bool Menu = false;
    bool Studio = false;
    bool LoopDone = false; ///< An unattended run has seen everything.

    bool operator==(const BootEvents&) const = default;
};

/// The order of cards, title, demo and menu. In the game stage it rests.
class BootSequence {
public:
    BootEvents Start(BootStage first, const BootTimings& timings, bool unattended);
    BootEvents Enter(BootStage stage);
    /// Advances the clocks; a key skips a card, opens the menu or ends the demo. Unattended runs ignore keys.
    BootEvents Update(float dt, bool key);
    BootEvents BackToTitle() { return Enter(BootStage::Title); }
    /// Goes to the game without a word.
    void Finish();

    bool IsPlaying() const { return Stage == BootStage::Game; }

    BootStage Stage = BootStage::Game;
    BootTimings Timings;
    bool Unattended = false;
    float StageTime = 0;
    float IdleTime = 0; ///< On the title without a key.
    bool DemoPlayedThrough = false;
    bool ClassicBadge = false; ///< The title shows that the Classic controls are unlocked ...
    float BadgeTime = 10;      ///< ... for so long.

private:
    float CardSeconds() const;
};
