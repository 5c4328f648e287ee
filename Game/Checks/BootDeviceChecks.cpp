/*
 * Checks how the game copes with controllers that are absent, plugged in or pulled out, without
 * real hardware. Key presses go in as window messages and pads come from a fake backend; Poll then
 * runs one frame of the devices and returns what the game would see. The hints are tested with
 * input states made by hand, and the cockpit's sticks with deflection inputs. Each check makes its
 * own objects, so none depends on what another left plugged in or held.
 */
#include "Checks/ControlFixtures.h"
#include "Checks/MenuChecks.h"

#include "Cockpit/ControlDeflections.h"
#include "Input/InputDevices.h"

#include "Platform/Window/Messages.h"

#include <algorithm>
#include <cmath>

using namespace Engine;

namespace {

constexpr int kSpace = 32;

void PressKey(InputDevices& devices, int key) {
    // Sends the key-down with a repeat count of 1 and no key-up after it, so the key isn't
    // released again on these devices.
    devices.HandleMessage(Platform::WM_KEYDOWN, static_cast<std::uintptr_t>(key), 1);
}

/// A frame of the devices, as the game sees it.
InputState Poll(InputDevices& devices) {
    // The order matters: the pads are read before the snapshot, so that it holds this frame's
    // state, and the frame is cleared after the snapshot has been taken.
    devices.PollGamepads(kPlayStep, true);
    InputState state;
    devices.Snapshot(state, kPlayStep);
    devices.ClearFrame();
    return state;
}

void CheckWithoutPad(Checker& checker) {
    // Never started, so it has no backend. Polling and rumble must still be harmless to call.
    Gamepads none;
    none.Poll(kPlayStep, true);
    none.Rumble(1, 1, 1);
    CheckReport(checker,
                fmt::format("no controller: pads with no backend read as none (backend '{}', {} connected, not used, "
                            "rumble a no-op)",
                            none.BackendName(), none.ConnectedCount()),
                std::string_view(none.BackendName()) == "none" && none.ConnectedCount() == 0 && !none.WasUsed() &&
                    !none.IsRumbling());

    InputDevices devices;
    const InputState first = Poll(devices);
    PressKey(devices, kSpace);
    const InputState second = Poll(devices);
    CheckReport(
        checker,
        "no controller: the last device starts as keyboard and mouse, the frame's pad disconnected, a key keeps "
        "it there",
        !first.UsingPad && !first.Pad.Connected && second.KeyDown[kSpace] && !second.UsingPad);
}

void CheckHints(Checker& checker) {
    InputSystem input;
    const bool loaded = LoadPlayingBindings(input);
    Idle(input);
    const std::string keys = input.BindingText("Pause", false), pad = input.BindingText("Pause", true);
    // Asks again at each call, so the same expression shows the hint before and after the device
    // changes.
    const auto shown = [&] { return input.BindingText("Pause", input.UsingPad); };
    // The two texts must differ, or the comparisons below couldn't tell which device's hint is
    // shown. A "-" doesn't count as a binding.
    CheckReport(
        checker,
        fmt::format("no controller: the hints name the keys before any pad is used ([{}] pause, not [{}])", keys, pad),
        loaded && shown() == keys && keys != pad && keys != "-" && pad != "-");

    InputState state;
    state.FrameTime = kPlayStep;
    state.Pad.Connected = state.UsingPad = true;
    state.Pad.Buttons = PadBit(PadA);
    input.Update(state);
    CheckReport(checker, fmt::format("hot plug: a pad's first input switches the hints to it ([{}] pause)", shown()),
                shown() == pad);

    // The pad is emptied while UsingPad stays true: a controller pulled out in the middle of play,
    // before another device is touched.
    state.Pad = {};
    input.Update(state);
    const bool rests = std::ranges::none_of(input.Actions(), [](const InputAction& action) {
        return action.IsDown() || action.ValueX() != 0 || action.ValueY() != 0;
    });
    // Kept now, because the next update changes what shown() returns.
    const bool keepsPad = shown() == pad;
    // Stands for the key press that makes the keyboard the last device again.
    state.UsingPad = false;
    input.Update(state);
    CheckReport(checker,
                "unplug: nothing stays held, the pad's hints stay until the next key press brings the keys back",
                rests && keepsPad && shown() == keys);
}

void CheckFakePads(Checker& checker) {
    InputDevices devices;
    Gamepads& pads = devices.Pads;
    pads.Start({.Backend = GamepadBackend::Fake});
    // A frame with the backend running but nothing plugged in, to show that the pad's later
    // appearance comes from connecting it.
    Poll(devices);
    const bool absent = !pads.ActivePadInfo().Connected;
    pads.ConnectFakePad(0, PadStyle::PlayStation, "Test pad", 0x054c, 0x0ce6);
    Poll(devices);
    const PadInfo info = pads.ActivePadInfo();
    const bool named = info.Connected && info.Name == "Test pad" && info.VendorId == 0x054c &&
                       info.ProductId == 0x0ce6 && pads.ConnectedCount() == 1;
    FakePad* fake = pads.GetFakePad(0);
    fake->Held = PadBit(PadA);
    const bool taken = Poll(devices).UsingPad;
    // The button is let go before the key is pressed; a pad still held could claim to be the last
    // device again.
    fake->Held = 0;
    pads.Rumble(0.5f, 1, 0.2f);
    // Read straight from the fake pad, which shows that the rumble got through to the device.
    const bool shakes = fake->RumbleLow > 0 && fake->RumbleHigh > 0;
    PressKey(devices, kSpace);
    const bool keysAgain = !Poll(devices).UsingPad;
    CheckReport(checker,
                fmt::format("hot plug (fake pad): plugged in it reads as connected, named '{}' ({} pad(s), "
                            "{:04x}:{:04x}); its press makes it the last device, rumble reaches it, a key brings "
                            "keyboard and mouse back",
                            info.Name, pads.ConnectedCount(), info.VendorId, info.ProductId),
                absent && named && taken && shakes && keysAgain);

    pads.DisconnectFakePad(0);
    // Another slot than before, and an empty name, for which the check expects the name of the
    // pad's style.
    pads.ConnectFakePad(1, PadStyle::Xbox, "");
    pads.GetFakePad(1)->Held = PadBit(PadA);
    Poll(devices);
    // The button and the name are read before the pad is pulled, and it is pulled with the button
    // still held, so the merged state has to drop it.
    const bool held = pads.Merged().Buttons != 0;
    const std::string name = pads.ActivePadInfo().Name;
    pads.DisconnectFakePad(1);
    Poll(devices);
    CheckReport(checker,
                fmt::format("hot plug (fake pad): a pad with no name of its own is '{}'; pulled, the pads read as none "
                            "({} connected, name '{}')",
                            name, pads.ConnectedCount(), pads.ActivePadInfo().Name),
                name == "Xbox controller" && held && pads.ConnectedCount() == 0 && pads.Merged().Buttons == 0 &&
                    !pads.ActivePadInfo().Connected);
}

void CheckCockpitSticks(Checker& checker) {
    ControlDeflections controls;
    ControlDeflectionInput held;
    held.Dt = kPlayStep;
    held.Pad = true;
    held.PadLeft = {0.8f, -0.6f};
    held.PadRight = {-0.5f, 0.4f};
    // Half a second with the sticks held steady, long enough for the smoothed deflections to come
    // within 0.01 of the pad.
    for (int frame = 0; frame < 30; ++frame) controls.Update(held);
    // Reads the sticks at the time of the call, so it serves both the mirrored and the centred
    // position.
    const auto areAt = [&](float leftX, float leftY, float rightX, float rightY, float slack) {
        return std::abs(controls.Stick[0].x - leftX) < slack && std::abs(controls.Stick[0].y - leftY) < slack &&
               std::abs(controls.Stick[1].x - rightX) < slack && std::abs(controls.Stick[1].y - rightY) < slack;
    };
    const bool mirrored = areAt(0.8f, -0.6f, -0.5f, 0.4f, 0.01f);
    // With its other values left at their defaults, this input has no pad and no deflection, as
    // after unplugging.
    ControlDeflectionInput gone;
    gone.Dt = kPlayStep;
    // 60 frames make the second that the text promises; by then each axis must be within 0.02 of
    // the centre.
    for (int frame = 0; frame < 60; ++frame) controls.Update(gone);
    CheckReport(checker,
                fmt::format("unplug: the cockpit's sticks mirrored the pad ({}) and centre within a second of it going "
                            "({:.2f}, {:.2f} / {:.2f}, {:.2f})",
                            YesNo(mirrored), controls.Stick[0].x, controls.Stick[0].y, controls.Stick[1].x,
                            controls.Stick[1].y),
                mirrored && areAt(0, 0, 0, 0, 0.02f));
}

} // namespace

void CheckBootDevices(Checker& checker) {
    CheckWithoutPad(checker);
    CheckHints(checker);
    CheckFakePads(checker);
    CheckCockpitSticks(checker);
}
