#pragma once

#include "Input/InputBinding.h"

#include <bitset>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Engine {

enum class ActionType : std::uint8_t { Button, Axis, Vector2 };

/// Something the player can do, by name. The state is that of the last InputSystem::Update; it only counts while the
/// action is active, as the operations below see to.
struct InputAction {
    std::string Name, DisplayName;
    std::string Map;
    ActionType Type = ActionType::Button;
    std::vector<InputBinding> Bindings, DefaultBindings;
    bool Development = false; ///< never bound
    bool SharesKeys = false;  ///< meant to work with the same keys as others

    bool Active = false; ///< its map is active, and no key is being captured
    bool Down = false, Pressed = false, Released = false;
    float X = 0, Y = 0;

    bool IsDown() const { return Active && Down; }
    bool IsPressed() const { return Active && Pressed; }
    bool IsReleased() const { return Active && Released; }
    float ValueX() const { return Active ? X : 0; }
    float ValueY() const { return Active ? Y : 0; }
};

/// A named group of actions that are active together.
struct InputMap {
    std::string Name, DisplayName;
    bool Global = false; ///< active unless a modal context is set
    bool Always = false; ///< active even then
    int File = 0;        ///< which bindings file brought it, from 0: the engine's
    std::vector<std::string> Actions;
};

/// A name under which several maps are active at once.
struct InputContext {
    std::string Name;
    std::vector<std::string> Maps;
};

/// Turns keys, buttons and sticks into named actions. Which maps are active follows the top of a stack of context
/// names.
class InputSystem {
public:
    // ---- Reading actions ----

    /// The action, or an empty one that is never active, with one warning for each unknown name.
    const InputAction& GetAction(std::string_view name) const;
    InputAction* FindAction(std::string_view name);
    const InputAction* FindAction(std::string_view name) const;
    /// Every action in the order of the files. Callers may change the bindings.
    std::vector<InputAction>& Actions() { return m_Actions; }
    const std::vector<InputAction>& Actions() const { return m_Actions; }
    const std::vector<InputMap>& Maps() const { return m_Maps; }

    // ---- Contexts: each name stands for the context so called, else for the map ----

    /// Replaces the top of the stack.
    void SetActiveMap(std::string_view name);
    void PushContext(std::string_view name);
    /// Takes the name off the stack; when another one is on top, warns and leaves the stack alone.
    void PopContext(std::string_view name);
    const std::vector<std::string>& ContextStack() const { return m_Stack; }
    /// The maps that were active at the last update.
    const std::vector<std::string>& ActiveMaps() const { return m_ActiveMaps; }
    bool IsMapActive(std::string_view name) const;

    /// While not empty, only this context's maps and those that are always active count.
    std::string ModalContext;
    /// Keys without Ctrl or Alt do nothing, because the player is typing.
    bool KeysBlocked = false;
    /// The pad belongs to the application and doesn't move the debug windows' focus.
    bool PadReserved = false;

    // ---- Each frame ----

    void Update(const InputState& state);
    /// Whether the last device used was a pad, and how its buttons are called.
    bool UsingPad = false;
    PadStyle PadLabelStyle = PadStyle::Xbox;

    // ---- Texts ----

    /// The action's keys (or pad controls) for the player, such as "WASD"; "-" when it has none.
    std::string BindingText(std::string_view action, bool pad) const;
    /// What "<key=Fire>" in a text becomes for the device in use. Pad controls that no action moves go by their names
    /// in bindings files: "<key=Pad.LeftShoulder>" is "LB" or "L1".
    std::string KeyLabel(std::string_view name) const;
    /// For the device in use: "[E] Enter   [F] Fire" for pairs of action and label.
    std::string PromptText(const std::vector<std::pair<std::string, std::string>>& prompts) const;
    /// The text with each "<key=Action>" replaced by that action's binding for the device in use.
    std::string PromptText(std::string_view text) const;

    // ---- Changing bindings ----

    /// The other actions that a binding would also work.
    std::vector<const InputAction*> FindConflicts(const InputAction& action, const InputBinding& binding) const;
    std::vector<std::string> DescribeConflicts() const;
    /// Gives the action its default bindings again; every action when the name is empty.
    void ResetBindings(std::string_view action = {});

    /// Waits for the next key or mouse button, or the next button (or stick) of a pad. Esc ends it without a result.
    void StartCapture(bool pad, bool stick = false);
    void StopCapture() { m_Capturing = false; }
    bool IsCapturing() const { return m_Capturing; }
    /// The captured binding, once.
    std::optional<InputBinding> TakeCapturedBinding();

    // ---- Files ----

    /// Adds a bindings document's maps, actions and contexts. What is sound is kept even when the result is false.
    bool ParseBindings(const JsonValue& root, std::string& errors);
    bool LoadBindingsFile(const std::filesystem::path& path, std::string* error = nullptr);
    /// The bindings that differ from the defaults, for the player's file.
    JsonValue SaveBindings() const;
    void ApplySavedBindings(const JsonValue& root);
    void LoadSavedBindings(const std::filesystem::path& path);

private:
    struct Evaluation {
        bool Down = false, Pressed = false;
        float X = 0, Y = 0;
    };
    struct NameHash {
        using is_transparent = void;
        std::size_t operator()(std::string_view name) const { return std::hash<std::string_view>{}(name); }
    };

    /// True when the contexts changed.
    bool CollectActiveMaps();
    void AddMapsOf(std::string_view name);
    void FindHiddenInputs();
    Evaluation Evaluate(const InputBinding& binding, const InputState& state) const;
    void UpdateAction(InputAction& action, const InputState& state, bool blocked) const;
    bool CanConflict(const InputAction& a, const InputAction& b) const;
    void ParseMap(const JsonValue& value, std::vector<std::string>& errors);

    void StepCapture(const InputState& state);
    std::optional<InputBinding> CapturePad(const InputState& state) const;
    std::optional<InputBinding> CaptureKey(const InputState& state);

    std::vector<InputMap> m_Maps;
    std::vector<InputAction> m_Actions;
    std::unordered_map<std::string, std::size_t, NameHash, std::equal_to<>> m_ActionIndices;
    std::vector<InputContext> m_Contexts;
    std::vector<std::string> m_Stack, m_ActiveMaps;
    std::string m_LastModalContext;
    bool m_ContextsChanged = true; ///< Since the last update.
    int m_Files = 0;

    int m_IdleUpdates = 0;          ///< In a row.
    std::uint8_t m_Modifiers = 0;   ///< Held this frame.
    std::bitset<256> m_HiddenKeys;  ///< An active binding with the held modifiers has them.
    std::bitset<3> m_HiddenButtons; ///< The same for mouse buttons.
    std::uint32_t m_PreviousPadButtons = 0;
    std::array<float, kPadAxes> m_PreviousPadAxes{};

    bool m_Capturing = false, m_CapturesPad = false, m_CapturesStick = false;
    bool m_AllReleased = false; ///< A frame with nothing held has been seen since the capture began.
    int m_PendingModifier = 0;  ///< Captured itself when it is let go alone.
    std::optional<InputBinding> m_Captured;
};

} // namespace Engine
