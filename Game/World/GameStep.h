#pragma once

#include "Combat/HitMarkers.h"
#include "Combat/PadRumble.h"

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Engine {
class InputSystem;
}

/// Whom the player's weapons hit in this step: somebody who still stood, and no wingman.
struct StruckTarget {
    int Id = -1;
    bool SectionDestroyed = false;
    bool IsShare = false; ///< Of a beam that burns on.
};

/// What the rooms of the game ask of the player's side: lines to read, a pad that rumbles, a view that shakes. The
/// application passes it on after each step.
class Feedback {
public:
    /// Logs the text and shows it on the status line.
    void ShowStatus(std::string text, float seconds = 2.5f);
    /// Shows it without a word in the log.
    void Show(std::string text, float seconds);
    /// Says what a fight brings all the time: it gives way to every other line, and covers none.
    void Mention(std::string text);
    /// Names the blow that ended the player: no other news covers it.
    void ShowEnd(std::string text);
    void Rumble(const PadRumble& rumble) { Rumbles.push_back(rumble); }
    /// Shakes the view by 0..1.
    void Shake(float amount) { Shakes += amount > 0 ? amount : 0; }
    /// Marks a hit of the player's at his sight.
    void MarkHit(const LandedHit& hit) { Landed.push_back(hit); }
    /// Somebody speaks on the radio.
    void RadioBlip() { Radio = true; }
    /// Jolts the pilot in his seat by 0..1.
    void Jolt(float amount) { Jolts.push_back(amount); }
    /// Shows the pilot's hand at the control that does an action, such as "CoolantFlush".
    void Work(std::string_view action) { Works.emplace_back(action); }

    std::string Status;
    float StatusSeconds = 0; ///< 0: nothing new.
    bool IsMention = false;  ///< The status may be covered, and covers nothing.
    bool IsEnd = false;      ///< The status names what ended the player.
    std::vector<PadRumble> Rumbles;
    std::vector<StruckTarget> Struck;
    float Shakes = 0;
    std::vector<float> Jolts;
    std::vector<LandedHit> Landed;
    bool Radio = false;
    std::vector<std::string> Works;
};

/// One step of the game, as every room gets it.
struct GameStep {
    float Dt = 0;
    float Clock = 0; ///< Seconds played since the program's start, the title's and the demo's included.
    bool Playing = false;
    bool Scripted = false; ///< Nobody plays: the command line drives.
    bool Missions = true;  ///< A map brings its mission; not where a film shows the controls.
    bool MouseAims = false;
    bool MouseFires = false;
    int ZoomLevel = 0;
    Engine::InputSystem& Input;
    Feedback& Out;
};
