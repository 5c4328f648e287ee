#pragma once

#include "Controls/CameraTuning.h"
#include "Controls/ControlModel.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// A control model with its tuning, and what else belongs to a way of playing.
struct ControlProfile {
    std::string Id;
    std::string DisplayName;
    std::string Description;
    std::string Model = "classic";
    std::string Hud = "classic"; ///< "classic" or "kyrell".
    std::string DefaultMech;     ///< The class that the profile suggests.
    std::string LoadoutVariant;
    Engine::JsonValue Tuning = Engine::JsonValue::MakeObject();
    Engine::JsonValue Bindings = Engine::JsonValue::MakeObject(); ///< In the form of a bindings file.
    CameraTuning Camera;                                          ///< Counts only with HasOwnCamera.
    bool HasOwnCamera = false;
    std::filesystem::path Path;
};

std::optional<ControlProfile> LoadControlProfile(const std::filesystem::path& file);
bool SaveControlProfile(const ControlProfile& profile, const std::filesystem::path& file);
/// The names of the actions that a profile's bindings list. An empty list of keys only takes another profile's away.
std::vector<std::string> ProfileActionNames(const ControlProfile& profile, bool onlyBound = false);

/// The control profiles of the game, the one in use and its control model.
class ControlProfileList {
public:
    /// Reads Assets/Controls/Profiles.json and the profiles that it lists; there is always at least one.
    void Load();
    /// The profile's index, in any letter case, or -1.
    int Find(std::string_view id) const;
    /// Whether the player may choose it: Classic can be hidden until its code is entered.
    bool IsAvailable(int index) const;
    int NextAvailable(int index) const;
    /// The profile of this name when the player may choose it, else the default one.
    int FindAvailable(std::string_view id) const;
    /// How many profiles are available.
    int Count() const;
    /// Makes a profile current: its model with its tuning, and its bindings merged into the input system.
    bool ApplyControlProfile(int index, Engine::InputSystem& input);

    const ControlProfile* CurrentProfile() const;

    std::vector<ControlProfile> Profiles;
    int DefaultIndex = 0;
    int Current = -1;
    bool ClassicHidden = false;
    bool ClassicUnlocked = false;
    std::unique_ptr<ControlModel> Model;

private:
    void AddProfile(const std::string& id);
    void MergeProfileBindings(const ControlProfile& profile, Engine::InputSystem& input);
    void AddProfileMap(const ControlProfile& profile, const Engine::InputMap& map, Engine::InputSystem& input);

    std::vector<std::string> m_AddedActions; ///< Brought by profiles, kept across applies.
};
