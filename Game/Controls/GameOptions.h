#pragma once

#include "Mech/MechPower.h"
#include "Mech/WalkerDrive.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// The screens between the game's start and play, in their order.
enum class BootStage : std::uint8_t { Studio, Engine, Notice, Title, Attract, Menu, Game };
inline constexpr std::array<std::string_view, 7> kBootStageNames{"studio",  "engine", "notice", "title",
                                                                 "attract", "menu",   "game"};
inline std::string_view BootStageName(BootStage stage) {
    return kBootStageNames[static_cast<std::size_t>(stage)];
}

/// How the hangar's camera stands about the mech. Angles are degrees.
struct HangarView {
    float Yaw = 0;
    float Pitch = 0;
    float Zoom = 1;

    bool operator==(const HangarView&) const = default;
};

/// A direction to look in, in degrees.
struct ViewAngles {
    float Yaw = 0, Pitch = 0;
};

/// What the game's command line asks of one run. Every room of the game reads the options that are its own.
struct GameOptions {
    // Pictures, films and the end of the run.
    std::filesystem::path CapturePath;
    float CaptureAfterSeconds = 2;
    bool CaptureAfterGiven = false;
    int FrameLimit = 0; ///< 0: none.
    bool HandlingReport = false;
    bool RecordControlsGolden = false;
    std::filesystem::path CyclopsModelPath;
    std::filesystem::path CaptureVideoPath;
    int VideoWidth = 1920, VideoHeight = 1080;
    int VideoBitrate = 0; ///< Bits per second; 0: the recorder's own.
    bool GameClip = false;
    bool Showcase = false;
    std::vector<std::string> ShowcaseMechs;
    float ClipSeconds = 24;

    // The view.
    bool CockpitView = false;
    bool ShowTuning = false;
    float AimYaw = 40, AimPitch = 0; ///< Fed into the aim of scripted runs at their start, degrees.
    std::optional<ViewAngles> Look, Orbit;
    std::string ViewCamera;
    bool HatchOpen = false;
    bool FlatScreens = false;
    bool SideScreensData = false;
    std::string CameraDamage;

    // The player's mech and what scripts do with it.
    std::string MechClass = "Medium";
    bool MechClassGiven = false;
    DriveMode Controller = DriveMode::Game;
    std::string ControlProfile;
    bool ClassicHidden = false;
    std::optional<PowerSplit> Power;
    bool PowerMenu = false;
    std::optional<float> Heat;
    bool Walk = false, Boost = false, Jump = false, Bash = false;
    bool Shoot = false;
    std::vector<int> ShootTriggers; ///< Each 1, 2 or 4.
    bool LockOn = false, HitMe = false, Melee = false, Grab = false;
    std::vector<std::string> CockpitActions;

    // The world and who is in it.
    std::string MapName;
    std::optional<float> TimeOfDay;
    std::string Weather;
    std::optional<float> Temperature;
    std::optional<int> LensEffects; ///< 0 full, 1 reduced, 2 off.
    std::optional<float> MudSplash; ///< Metres ahead.
    std::optional<float> TankAhead; ///< Metres ahead.
    std::string DummyMech = "Medium";
    bool Enemy = false;
    std::string EnemyMech;
    int EnemyCount = 1;
    std::string PlayerFaction, EnemyFaction, ThirdFaction, ThirdRelation;
    bool Provoke = false;
    bool FactionLineup = false;
    float LineupDistance = 100;
    std::optional<int> Wingmen;
    std::optional<float> HalvorneDensity; ///< 0..1.
    std::optional<int> Difficulty;        ///< 0 easy, 1 normal, 2 hard.
    bool UnitsDebug = false;

    // Missions and courses.
    bool Briefing = false, Debrief = false;
    std::optional<int> MissionStart; ///< 0 full, 1 short, 2 off.
    std::string Mission;
    std::string Course, CoursePilot;
    int Station = 0;
    bool UnlockAll = false;
    int CampaignDone = -1;

    // Boot and menus.
    bool PlayDirectly = false; ///< Some option only makes sense in play: no boot, no menus.
    bool Boot = false, SkipIntros = false;
    std::optional<BootStage> FirstStage;
    float AttractIdleSeconds = 30, AttractSeconds = 75;
    std::string Menu;
    int OptionsTab = -1;
    bool PauseMenu = false;
    std::optional<int> HudPalette;
    bool HangarMenu = false;
    int HangarTab = -1;
    std::optional<::HangarView> HangarView;
    std::optional<float> HangarFacing;
    std::string HangarMotion;
    std::optional<float> HangarMotionTime;
    bool HangarTour = false, HangarHidePanel = false;

    // Gamepads.
    std::optional<int> PadStyle; ///< -1 shows none.
    bool PadPrompt = false;
    bool NoGamepad = false, NoGameInput = false;

    /// Nobody plays this run: it captures, counts frames, checks or films. It neither captures the mouse nor pauses.
    bool IsScripted(bool recordsGameClip) const {
        return !CapturePath.empty() || FrameLimit > 0 || HandlingReport || recordsGameClip;
    }
};
