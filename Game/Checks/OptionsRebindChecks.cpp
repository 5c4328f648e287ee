/*
 * Replays what a player does with rebinding: capturing a key or pad button, putting it on an
 * action, meeting conflicts, saving, loading and resetting. One InputSystem is carried through the
 * steps, so the J on Brace and the C on FullStop left by the key checks are what the save step
 * later expects to find. The rebinds go to a scratch folder that is emptied before saving and
 * removed at the end. Results are reported to the Checker as labelled passes or failures, so a
 * failed step doesn't stop the ones after it.
 */
#include "Checks/ControlFixtures.h"
#include "Checks/MenuChecks.h"
#include "Checks/TempCheckDirectory.h"

#include "Controls/ControlProfile.h"
#include "Controls/Rebinds.h"
#include "Core/Files.h"

#include <algorithm>
#include <functional>

using namespace Engine;

namespace {

// Windows virtual-key codes. Letters have their upper-case ASCII value there, which is why 'J' and
// 'C' serve as codes directly.
constexpr int kKeyShift = 16, kKeyEscape = 27;
const InputBinding kKeyJ{.Type = BindingType::Key, .Code = 'J'}, kKeyC{.Type = BindingType::Key, .Code = 'C'};

/// What a player does on the keybindings page, with the game's files and Classic's profile.
class RebindTrial {
public:
    explicit RebindTrial(Checker& checker)
        : m_Checker(checker), m_Folder(TempCheckDirectory() / "Tarvek-OptionsChecks") {
        // The list must be loaded before Find, whose result is an index into it; a negative one is
        // treated as "no Classic" throughout.
        m_Profiles.Load();
        m_Classic = m_Profiles.Find("Classic");
    }
    ~RebindTrial() {
        // The error_code overload keeps a failed removal from throwing out of the destructor.
        std::error_code ignored;
        std::filesystem::remove_all(m_Folder, ignored);
    }

    void Run() {
        InputSystem input;
        Expect("Tarvek.json and Classic load for the replay", Load(input));
        CaptureKeys(input);
        CaptureOthers(input);
        SaveAndLoad(input);
        const std::vector<std::string> names =
            m_Classic < 0 ? std::vector<std::string>() : ProfileActionNames(m_Profiles.Profiles[Index()]);
        const auto has = [&](const char* name) { return std::ranges::find(names, name) != names.end(); };
        Expect(fmt::format("Classic names {} actions, Brace and Drive among them", names.size()),
               has("Brace") && has("Drive"));
    }

private:
    // Valid only while m_Classic isn't negative, since the cast would turn -1 into a huge index;
    // Run tests for that before calling it.
    std::size_t Index() const { return static_cast<std::size_t>(m_Classic); }
    void Expect(const std::string& label, bool ok) { CheckReport(m_Checker, "rebind: " + label, ok); }

    bool Load(InputSystem& input) {
        // The && chain stops at the first failure, so ApplyControlProfile is never given a
        // negative index. The Playing map is made active either way.
        const bool loaded =
            LoadPlayingBindings(input) && m_Classic >= 0 && m_Profiles.ApplyControlProfile(m_Classic, input);
        input.SetActiveMap("Playing");
        return loaded;
    }

    /// A frame of rest, then one in which something is pressed.
    static void Press(InputSystem& input, const std::function<void(InputState&)>& press) {
        // The rest frame separates this press from the one before it, so that pressing J twice in
        // a row counts as two presses.
        Idle(input);
        InputState state;
        state.FrameTime = kPlayStep;
        press(state);
        input.Update(state);
    }
    static void PressKey(InputSystem& input, int key) {
        Press(input, [key](InputState& state) {
            // Sets both the held state and the press of this very frame, as a real key does in the
            // frame it goes down.
            state.KeyDown[static_cast<std::size_t>(key)] = state.KeyPressed[static_cast<std::size_t>(key)] = 1;
        });
    }
    // The pointer leads into the action's own list, so it shows later changes to the binding and
    // must not be kept once the list may be rebuilt. Null if the action is missing or has no
    // bindings.
    static const InputBinding* First(InputSystem& input, const char* action) {
        const InputAction* found = input.FindAction(action);
        return found && !found->Bindings.empty() ? &found->Bindings.front() : nullptr;
    }
    // Only the front binding is exchanged and further ones stay. A missing action is left to the
    // check that follows to report.
    static void ReplaceFirst(InputSystem& input, const char* action, const InputBinding& binding) {
        InputAction* found = input.FindAction(action);
        if (found && !found->Bindings.empty()) found->Bindings.front() = binding;
    }

    void CaptureKeys(InputSystem& input) {
        Idle(input);
        input.StartCapture(false);
        PressKey(input, 'J');
        const std::optional<InputBinding> captured = input.TakeCapturedBinding();
        Expect("a key press is captured (J)",
               captured && captured->Type == BindingType::Key && captured->Code == 'J' && !input.IsCapturing());
        // Without a capture Brace keeps its old binding and the next check fails, instead of an
        // empty optional being read.
        if (captured) ReplaceFirst(input, "Brace", *captured);

        PressKey(input, 'J');
        const InputAction* brace = input.FindAction("Brace");
        const auto isShift = [](const InputBinding& binding) {
            return binding.Type == BindingType::Key && binding.Code == kKeyShift;
        };
        Expect("Brace answers to J, and no longer to Shift",
               brace && brace->IsPressed() && std::ranges::none_of(brace->Bindings, isShift));
        Expect("Brace differs from the profile's defaults (Reset would be offered)",
               brace && brace->Bindings != brace->DefaultBindings);

        const InputAction* stop = input.FindAction("FullStop");
        // Asked while FullStop still has its old binding, as the page must warn before the player
        // accepts the new key.
        const std::vector<const InputAction*> conflicts =
            stop ? input.FindConflicts(*stop, kKeyC) : std::vector<const InputAction*>();
        Expect("binding Full stop to C reports the conflict with Center the torso",
               std::ranges::any_of(conflicts, [](const InputAction* other) { return other->Name == "CenterTorso"; }));
        // Now the clash really exists in the bindings, and SaveAndLoad gets its second rebind.
        ReplaceFirst(input, "FullStop", kKeyC);
        Expect("the conflict is listed among all conflicts", !input.DescribeConflicts().empty());
    }

    void CaptureOthers(InputSystem& input) {
        input.StartCapture(false);
        PressKey(input, kKeyEscape);
        Expect("Esc cancels the capture", !input.IsCapturing() && !input.TakeCapturedBinding());

        // True asks for a pad button, where false above asked for a key.
        input.StartCapture(true);
        Press(input, [](InputState& state) {
            state.Pad.Connected = true;
            // Buttons takes the button's bit, while the captured Code is compared with PadA
            // itself.
            state.Pad.Buttons = PadBit(PadA);
        });
        const std::optional<InputBinding> captured = input.TakeCapturedBinding();
        Expect("a pad button is captured (A)",
               captured && captured->Type == BindingType::PadButton && captured->Code == PadA);
    }

    void SaveAndLoad(InputSystem& input) {
        std::error_code ignored;
        // Leftovers of an earlier run would otherwise make the checks on existing and absent files
        // meaningless.
        std::filesystem::remove_all(m_Folder, ignored);
        const std::filesystem::path file = RebindFilePath(m_Folder, "Classic");
        const bool saved = SaveRebinds(input, "Classic", m_Folder) && std::filesystem::is_regular_file(file, ignored);
        Expect(fmt::format("the rebinds save to {}", ToUtf8(file)), saved);

        InputSystem fresh;
        Load(fresh);
        const InputBinding* before = First(fresh, "Brace");
        // Kept as a bool because loading the rebinds below may change what the pointer leads to.
        const bool hadShift = before && before->Code == kKeyShift;
        if (saved) fresh.LoadSavedBindings(file);
        const InputBinding *brace = First(fresh, "Brace"), *stop = First(fresh, "FullStop");
        Expect("a fresh Classic has Shift for Brace; its saved rebinds load back (J for Brace, C for Full stop)",
               hadShift && saved && brace && brace->SameInput(kKeyJ) && stop && stop->SameInput(kKeyC));
        Expect("no file for a profile without rebinds",
               !std::filesystem::exists(RebindFilePath(m_Folder, "Prototype"), ignored));

        // The rebind file is still on disk here. Resetting and applying the profile must give the
        // same bindings as a new InputSystem that never loaded it.
        fresh.ResetBindings();
        if (m_Classic >= 0) m_Profiles.ApplyControlProfile(m_Classic, fresh);
        InputSystem files;
        Load(files);
        // The loop walks only the actions of one side, so comparing the sizes first catches extra
        // ones on the other.
        bool same = fresh.Actions().size() == files.Actions().size();
        for (const InputAction& action : files.Actions()) {
            const InputAction* other = fresh.FindAction(action.Name);
            same &= other && other->Bindings == action.Bindings;
        }
        Expect("Classic selected from its file runs on the files' bindings with a rebind saved (the golden's path is "
               "untouched)",
               same);
        // The bindings were just reset to the profile's own, so there is nothing left to store.
        SaveRebinds(fresh, "Classic", m_Folder);
        Expect("saving with nothing changed removes the profile's file", !std::filesystem::exists(file, ignored));
    }

    Checker& m_Checker;
    std::filesystem::path m_Folder;
    ControlProfileList m_Profiles;
    int m_Classic = -1;
};

} // namespace

void CheckRebinding(Checker& checker) {
    // The trial is a temporary, so its folder is removed as soon as Run returns.
    RebindTrial(checker).Run();
}
