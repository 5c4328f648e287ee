#pragma once

#include "Menus/AttractDemo.h"
#include "Recordings/ShowcaseScripts.h"

#include "Input/InputState.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace Engine {
class InputSystem;
struct InputAction;
struct InputBinding;
enum class BindingPart : std::uint8_t;
} // namespace Engine
struct MechState;
struct ControlProfile;

/// Where the sight is and where it should go, in degrees. Without a target the script doesn't aim.
struct ShowcaseAim {
    std::optional<float> TargetYaw, TargetPitch;
    float Yaw = 0, Pitch = 0;
};

/// Drives the mech by a script, through the keys, buttons and sticks of a control profile: the film shows what the
/// profile really does. It also chooses the camera.
class ShowcaseDrive {
public:
    /// Finds the profile's actions for the script's roles and the script that suits it.
    void Setup(const ControlProfile& profile, Engine::InputSystem& input);
    /// What the script would need and the profile doesn't have.
    std::vector<std::string_view> UnboundRoles() const;

    /// The devices as they are at a moment of the film.
    void MakeInput(Engine::InputState& state, float time, float dt, const ShowcaseAim& aim);
    AttractShot MakeShot(float time, float length, const MechState& mech);

    ShowcaseScript Script = ShowcaseScript::Generic;

private:
    Engine::InputAction* ActionOf(ShowcaseRole role) const { return m_Roles[static_cast<std::size_t>(role)]; }
    bool IsBound(ShowcaseRole role) const { return ActionOf(role) != nullptr; }
    /// Forward, back and sideways on one stick.
    bool MovesByStick() const;
    void ResolveRoles(Engine::InputSystem& input);
    ShowcaseScript ChooseScript(const ControlProfile& profile) const;
    void Press(const ShowcasePress& press, bool first, float seconds, Engine::InputState& state) const;

    std::array<Engine::InputAction*, kShowcaseRoles> m_Roles{};
    std::array<std::uint8_t, 256> m_PreviousKeys{};
    std::array<std::uint8_t, 3> m_PreviousButtons{};
    int m_LastShot = -1;
};

/// Works the controls of an action as a player would: those of its pad, or else keys and mouse.
void PressAction(const Engine::InputAction& action, float x, float y, Engine::InputState& state);
/// Whether a control for this share of an action is worked by the value.
bool BindingPartActive(Engine::BindingPart part, float x, float y);
