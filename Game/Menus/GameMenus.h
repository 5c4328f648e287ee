#pragma once

#include "Menus/CampaignRun.h"
#include "Menus/FrontEnd.h"
#include "Menus/Hangar.h"
#include "Menus/OptionsMenu.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
class Renderer;
}
class PlayerView;
class Sortie;
struct GameOptions;

/// The map of free play.
inline constexpr std::string_view kProvingGround = "ProvingGround";

/// What the player chose in the menus, for the game to do after the frame.
struct MenuRequests {
    std::optional<int> Profile; ///< Other controls, by their place in the game's list.
    bool ApplyOptions = false;
    bool Resume = false; ///< Back to play.
    std::string Map;     ///< Free play there.
    const CampaignMission* Mission = nullptr;
    bool LeaveGame = false; ///< For the main menu.
    bool BackToMenu = false, BackToTitle = false;
    bool Quit = false;
    bool ReportProblem = false;
    bool Benchmark = false; ///< Measure the game's speed.
};

/// Every menu of the game: pause menu and options, main menu, campaign and hangar. They take the frame while they are
/// open; the mouse is the player's then.
///
///     menus.OpenPause(-1, sortie.Unfinished());
///     const MenuRequests chosen = menus.Update(dt, isPlaying); // every frame while IsOpen
class GameMenus {
public:
    /// What the menus show and change.
    struct Rooms {
        const GameOptions& Options;
        GameSettings& Settings;
        ::Sortie& Sortie;
        const PlayerView& View;
        Engine::InputSystem& Input;
        Engine::InputDevices& Devices;
        Engine::AudioSettings& Audio;
        Engine::GraphicsPresetSelector& Presets;
        Engine::AdapterIdentity& PreferredAdapter; ///< For the next start.
        bool& ShowPerformance;
    };
    explicit GameMenus(const Rooms& rooms) : Campaign(rooms.Options), m_Rooms(rooms) {}

    void Initialize(Engine::UI::System& ui, Engine::Window& window, const Engine::Renderer& renderer);

    /// The pause menu, or the options at a tab. It asks before the player leaves something unfinished.
    void OpenPause(int tab, std::string_view unfinished);
    void OpenHangar(int tab);
    /// The main menu, or what the command line wants to see in its place.
    void OpenMain();
    /// Something stands in place of play.
    bool IsOpen() const { return Options.IsOpen() || Hangar.IsOpen(); }

    MenuRequests Update(float dt, bool playing);
    /// The main menu with all that was opened from it, while nobody plays.
    MenuRequests UpdateMain();

    ::FrontEnd FrontEnd;
    CampaignRun Campaign;
    OptionsMenu Options;
    ::Hangar Hangar;

private:
    OptionsMenuContext DescribeOptions();
    void DescribeControls(OptionsMenuContext& context);
    void DescribePad(OptionsMenuContext& context) const;
    void UpdateOptions(bool playing, MenuRequests& out);
    void ActOn(const OptionsMenuRequests& asked, MenuRequests& out);
    void TakeAdapter(const Engine::AdapterIdentity& adapter);

    HangarInfo DescribeHangar() const;
    void UpdateHangar(float dt, bool playing, MenuRequests& out);
    MainMenuInfo MakeMainMenuInfo();
    /// The game's own keys wait, and its sounds with them.
    void LeavePlay(std::string_view inputMap);

    Rooms m_Rooms;
    Engine::Window* m_Window = nullptr;
    const Engine::Renderer* m_Renderer = nullptr;
    std::string m_ChallengeBest;
    std::string m_Unfinished;                      ///< While the game is paused.
    std::vector<int> m_OfferedProfiles;            ///< Those in the options, by their place in the list.
    std::vector<Engine::GpuAdapterId> m_Adapters;  ///< Asked for once.
    bool m_JustOpened = false;                     ///< The key that opened a menu must not close it again.
    bool m_LeftHangar = false;                     ///< For the main menu, which goes on at its row.
    bool m_MenuSeen = false, m_HangarSeen = false; ///< What the command line wants counts the first time only.
};
