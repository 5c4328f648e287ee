#pragma once

#include "Input/InputSystem.h"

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
