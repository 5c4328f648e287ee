#pragma once

#include "Controls/CameraTuning.h"
#include "Controls/GameSettings.h"
#include "Core/HardwareProfile.h"
#include "UI/System.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
struct AudioSettings;
struct GpuAdapterId;
class Window;
} // namespace Engine

enum OptionsTab : int {
    TabGame,
    TabGameplay,
    TabControls,
    TabKeybindings,
    TabController,
    TabCamera,
    TabHud,
    TabAccessibility,
    TabAudio,
    TabDisplay,
    TabGraphics,
    TabAi,
    kOptionsTabs
};

/// What the options show and edit. The game fills it for every frame; what is null is missing in this run.
struct OptionsMenuContext {
    struct Profile {
        std::string Name, Description;
    };

    std::string_view Unfinished; ///< What ends when the player leaves: "mission". Empty: he may go without a question.

    GameSettings* Settings = nullptr;
    Engine::AudioSettings* Audio = nullptr;
    Engine::InputSystem* Input = nullptr;

    Engine::Window* Window = nullptr;
    bool WindowLocked = false; ///< The run needs the window as it is.
    std::span<const Engine::GpuAdapterId> Adapters;
    Engine::AdapterIdentity PreferredAdapter; ///< For the next start.
    const Engine::GraphicsPresetSelector* Presets = nullptr;
    bool HasRaytracing = false, HasHdrOutput = false;
    bool* ShowPerformance = nullptr; ///< The engine's overlay with the frame rate.

    std::vector<Profile> Profiles; ///< Those that the player may choose.
    int ChosenProfile = 0, DefaultProfile = 0;
    std::string ProfileName; ///< Of the current one: a campaign mission may play with another than the chosen.
    bool IsClassic = false;
    std::vector<std::string> ProfileActions; ///< That the current profile binds.
    std::optional<CameraTuning> Camera;      ///< The current profile's.

    int PadCount = 0;
    Engine::PadStyle PadStyle = Engine::PadStyle::Xbox;
    const Engine::GamepadState* Pad = nullptr;
    std::string PadName;
    std::string PadInput; ///< How pads are read.
};

/// What the game does for the menu after a frame.
struct OptionsMenuRequests {
    bool Resume = false;
    bool MainMenu = false;       ///< Leave the game.
    bool BackToFrontEnd = false; ///< The options were opened from there.
    bool Quit = false, ReportProblem = false;
    bool Benchmark = false;                         ///< Measure the game's speed.
    std::optional<Engine::AdapterIdentity> Adapter; ///< For the next start; empty is automatic.
    std::optional<Engine::GraphicsPreset> Preset;
    std::optional<int> Profile; ///< An index into the context's profiles.
    bool SettingsChanged = false, BindingsChanged = false;
};

/// What the options menu shares with its pages.
struct OptionsState {
    void ShowMessage(std::string text, bool warning = false) {
        Message = std::move(text);
        MessageIsWarning = warning;
        Dirty = true;
    }
    /// A text of the engine's, in the player's language.
    std::string Text(std::string_view id, const std::vector<std::string>& arguments = {}) const {
        return Ui->GetContext().Texts.GetFormatted(id, arguments);
    }

    Engine::UI::System* Ui = nullptr;
    OptionsMenuContext Context; ///< Of the last frame.
    OptionsMenuRequests Requests;
    int Tab = TabGame;
    bool FromMainMenu = false;
    bool Dirty = true; ///< The page has to be built again.
    std::string Message;
    bool MessageIsWarning = false;
    std::string NextFocus; ///< On the page when it is built again; empty: as before.
};
