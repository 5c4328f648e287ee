#pragma once

#include "Controls/ControlProfile.h"

#include "Input/InputSystem.h"

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// While a pad's View button is held in the cockpit, the actions LayerX lend their pad bindings to the actions X.
class PadLayer {
public:
    void Raise(Engine::InputSystem& input);
    /// Puts back exactly what Raise changed.
    void Lower(Engine::InputSystem& input);
    /// What was lent, and from which actions it was taken, for the log.
    std::string LogRemaps() const;

    struct Lent {
        std::string Action;
        Engine::InputBinding Binding;
        std::size_t Index = 0; ///< In the action's list when it was taken.
    };

    bool Raised = false;
    std::vector<Lent> Taken, Given;

private:
    void TakeFromOthers(Engine::InputSystem& input, const std::vector<std::string>& names, std::string_view target,
                        const Engine::InputBinding& binding);
};

/// The action that a layer action lends to: "LayerHatch" gives "Hatch", any other action an empty text.
std::string_view LayerTarget(const Engine::InputAction& action);

/// The names of the actions that a profile's bindings list. An empty list of keys only takes another profile's away.
std::vector<std::string> ProfileActionNames(const ControlProfile& profile, bool onlyBound = false);

/// A profile's file of rebound keys below the user's folder; the id can't lead out of it.
std::string RebindFileName(std::string_view profileId);
std::filesystem::path RebindFilePath(const std::filesystem::path& userRoot, std::string_view profileId);
/// Writes the bindings that differ from the defaults, or removes the file when none do.
bool SaveRebinds(const Engine::InputSystem& input, std::string_view profileId, const std::filesystem::path& userRoot);
