#pragma once

#include "Settings/GraphicsPresetSelector.h"
#include "Settings/RenderOptions.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

// What the player chose in menus and hangar, with the values of a fresh install. The fields are named by their keys in
// the settings file.

/// "options"."camera". An absent number leaves the camera tuning's own.
struct CameraOptions {
    std::optional<float> ChaseFov, CockpitFov, Distance, Height, HeadForward, HeadUp;
    std::optional<float> LookCone, LookYaw, LookUp, LookDown;
    int FreeLook = 0;
    int PadFreeLook = 0;
    int LensEffects = 0; ///< 0 full, 1 reduced, 2 off.
    bool IdleOrbit = true;
    bool InvertMouse = false;
    bool InvertPad = false;
    float MouseSensitivity = 1;
    float PadSensitivity = 1;
    float PadDeadZone = 0.15f;

    bool operator==(const CameraOptions&) const = default;
};

/// "options"."hud"
struct HudOptions {
    float Scale = 1;
    float Opacity = 1;
    bool Hints = true;
    bool HitMarkers = true;
    bool DamageNumbers = true;
    int Palette = 0;                 ///< 0 standard; written by name.
    std::optional<int> SavedPalette; ///< The file's own, while one given for this run stands in for it.
    bool Diegetic = true;
    int Reticle = 0;

    bool operator==(const HudOptions&) const = default;
};

/// "options"."accessibility"
struct AccessibilityOptions {
    bool FlashReduction = false;
    bool HoldBrace = false;
    bool HoldCrouch = false;
    bool HoldZoom = false;
    int TextSize = 1; ///< 0 to 2.
    bool Subtitles = false;

    bool operator==(const AccessibilityOptions&) const = default;
};

/// "options"."gameplay"
struct GameplayOptions {
    int Difficulty = 1; ///< 1 normal; written by name.
    bool AimAssist = false;
    bool AutoReload = true;
    int FireOnlyWhenLocked = 0;
    bool TutorialHints = true;
    int MissionStart = 0; ///< 0 full .. 2; written by name.

    bool operator==(const GameplayOptions&) const = default;
};

struct PlayerOptions {
    CameraOptions Camera;
    HudOptions Hud;
    AccessibilityOptions Accessibility;
    GameplayOptions Gameplay;

    bool operator==(const PlayerOptions&) const = default;
};

/// "ai"."tier"
enum class AiTier : std::uint8_t { Auto, Off, Low, Medium, High };

/// "hangar": what the hangar remembers between runs.
struct HangarState {
    std::string Mech;                                        ///< Empty: no class chosen.
    std::map<std::string, std::vector<int>> Groups;          ///< Fire groups by loadout, in mount order.
    std::map<std::string, std::map<std::string, int>> Armor; ///< Front share in percent, by class and section.
    std::string Paint = "stock";
    std::string PilotName;
    int MissionsCompleted = 0;

    bool operator==(const HangarState&) const = default;
};

/// The game's part of the settings file.
struct GameSettings {
    float CameraShake = 1; ///< 0..1.
    bool SkipIntros = false;
    std::string ControlProfile; ///< Empty until the player chooses one: the default one of the list.
    bool ClassicUnlocked = false;
    AiTier Ai = AiTier::Auto;
    Engine::GraphicsSettings Graphics;
    Engine::RenderOptions Render;
    PlayerOptions Options;
    HangarState Hangar;
};
