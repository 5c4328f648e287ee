/*
 * Reads up to four pads through XInput or from pads set by code, and presents them as one. Each
 * Poll refills the slots, shapes sticks and triggers, then merges the slots and takes silenced
 * controls out of the result. Merging also settles which pad was used last, and that pad receives
 * the rumble. Start picks the back end and Stop returns everything to rest; the two back ends
 * share all the steps after reading.
 */
#include "Input/Gamepads.h"

#include "Core/Log.h"
#include "Core/NameTable.h"

#include "Platform/Gamepad/Gamepad.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Engine {

namespace {

// Indexed by GamepadBackend, so the order must match the enum.
constexpr std::array<std::string_view, 4> kBackendNames{"auto", "xinput", "none", "fake"};
constexpr float kUsedAxis = 0.25f;
constexpr float kProbeInterval = 1; // seconds
constexpr std::uint16_t kPlayStationVendor = 0x054C;

/// In the order of PadButton.
constexpr std::array<std::uint16_t, kPadButtons> kButtonBits{0x1000, 0x2000, 0x4000, 0x8000, 0x0100, 0x0200, 0x0020,
                                                             0x0010, 0x0040, 0x0080, 0x0001, 0x0002, 0x0004, 0x0008};

const char* StyleWord(PadStyle style) {
    return style == PadStyle::Xbox ? "Xbox" : style == PadStyle::PlayStation ? "PlayStation" : "generic";
}

std::string NameOrDefault(std::string_view name, PadStyle style) {
    if (!name.empty()) return std::string(name);
    return style == PadStyle::Xbox          ? "Xbox controller"
           : style == PadStyle::PlayStation ? "PlayStation controller"
                                            : "Gamepad";
}

const char* NameOfKind(int kind) {
    switch (kind) {
    case 2:
        return "Racing wheel";
    case 3:
        return "Arcade stick";
    case 4:
        return "Flight stick";
    case 5:
        return "Dance pad";
    case 6:
    case 7:
    case 11:
        return "Guitar";
    case 8:
        return "Drum kit";
    case 19:
        return "Arcade pad";
    default:
        return "Xbox controller";
    }
}

/// The pad's buttons by their bits, then its axes. A stick is held with both of its axes.
std::uint32_t HeldControls(const GamepadState& pad) {
    std::uint32_t held = pad.Buttons;
    for (std::size_t axis = 0; axis < pad.Axes.size(); ++axis) {
        // Flipping the lowest bit pairs axes 0 with 1 and 2 with 3. A silenced stick that rolls
        // from sideways to forward therefore stays silenced, as both bits remain set until it is
        // centred.
        const std::size_t other = axis < PadLeftTrigger ? axis ^ 1 : axis;
        if (pad.Axes[axis] != 0 || pad.Axes[other] != 0) held |= 1u << (kPadButtons + axis);
    }
    return held;
}

// Keeps strengths within 0 to 1, which Shake needs to scale them into 16 bits. Negative values and
// NaN give 0.
float Strength(float value) {
    return value > 0 ? std::min(value, 1.0f) : 0;
}

} // namespace

std::optional<GamepadBackend> ParseGamepadBackend(std::string_view text) {
    return FindName<GamepadBackend>(kBackendNames, text);
}

const char* GamepadBackendName(GamepadBackend backend) {
    return kBackendNames[static_cast<std::size_t>(backend)].data();
}

void Gamepads::Start(const GamepadDesc& desc) {
    // Clears the slots, silencing and rumble of the previous back end, so a change starts from
    // rest.
    Stop();
    m_Backend = desc.Backend;
    m_Reason = "asked for";
    // That library belongs to another platform: the automatic choice falls back, as it does wherever it is missing.
    if (m_Backend == GamepadBackend::Auto) {
        m_Backend = GamepadBackend::XInput;
        m_Reason = desc.Library + " not found";
    }
    Log(LogLevel::Info, LogCategory::Core, "Gamepads: {} ({})", BackendName(), m_Reason);
}

void Gamepads::Stop() {
    // Must come before the back end is reset, because Rumble does nothing once IsRunning is false
    // and the motors would keep their last strength.
    if (IsRunning()) Rumble(0, 0, 0);
    if (m_Backend == GamepadBackend::XInput) Platform::CloseGamepads();
    m_Backend = GamepadBackend::None;
    m_Reason.clear();
    m_Slots = {};
    m_Infos = {};
    m_Fakes = {};
    m_All = m_Merged = {};
    m_Silenced = 0;
    m_LastIndex = m_ShakingIndex = 0;
    m_LastStyle = PadStyle::Xbox;
    m_Used = false;
    m_RumbleTime = m_ProbeTime = 0;
    m_Focused = true;
}

const char* Gamepads::BackendName() const {
    return m_Backend == GamepadBackend::XInput ? "XInput" : m_Backend == GamepadBackend::Fake ? "Fake" : "none";
}

void Gamepads::Poll(float frameTime, bool focused) {
    m_Focused = focused;
    std::array<std::uint32_t, kSlots> previousButtons{};
    // Copied before the slots are overwritten; Merge needs the old buttons to tell a new press
    // from one still held.
    for (std::size_t slot = 0; slot < m_Slots.size(); ++slot) previousButtons[slot] = m_Slots[slot].Buttons;

    if (m_Backend == GamepadBackend::XInput) PollXInput(frameTime, focused);
    if (m_Backend == GamepadBackend::Fake) PollFake(focused);
    Merge(previousButtons);

    if (m_RumbleTime > 0) {
        m_RumbleTime -= frameTime;
        // Losing focus ends the rumble for good, as the call also sets the remaining time to 0.
        if (m_RumbleTime <= 0 || !focused) Rumble(0, 0, 0);
    }
}

void Gamepads::PollXInput(float frameTime, bool focused) {
    // Asking for a pad that isn't there is slow.
    m_ProbeTime -= frameTime;
    // Stop leaves the timer at 0, so the first poll after a start asks for all pads at once.
    // Connected pads are read in every poll regardless.
    const bool probe = m_ProbeTime <= 0;
    if (probe) m_ProbeTime = kProbeInterval;

    for (int user = 0; user < kSlots; ++user) {
        PadInfo& info = m_Infos[static_cast<std::size_t>(user)];
        GamepadState& pad = m_Slots[static_cast<std::size_t>(user)];
        if (!pad.Connected && !probe) continue;

        // Cleared before reading, so a pad that has gone or a window without focus leaves the slot
        // at rest.
        pad = {};
        Platform::GamepadReading reading;
        const bool connected = Platform::ReadGamepad(user, reading);
        // The slot was just cleared, so the info still tells whether the pad was there before.
        // That way each change is logged once.
        if (connected && !info.Connected) {
            // Pads with other labels come this way too here, and their players look for those labels.
            const bool isPlayStation = Platform::GetGamepadVendor(user) == kPlayStationVendor;
            info = {true, NameOfKind(Platform::GetGamepadKind(user)), 0, 0, PadStyle::Xbox, "XInput"};
            if (isPlayStation) info.Style = PadStyle::PlayStation, info.Name = NameOrDefault("", info.Style);
            Log(LogLevel::Info, LogCategory::Core, "Gamepad {} connected (XInput): \"{}\"", user + 1, info.Name);
        } else if (!connected && info.Connected) {
            info = {};
            Log(LogLevel::Info, LogCategory::Core, "Gamepad {} disconnected (XInput)", user + 1);
        }
        pad.Connected = connected;
        pad.Style = info.Connected ? info.Style : PadStyle::Xbox;
        if (!connected || !focused) continue;

        // Moves each platform bit to its PadButton position: 0x1000, the first entry, becomes bit
        // 0.
        for (int button = 0; button < kPadButtons; ++button)
            if (reading.Buttons & kButtonBits[static_cast<std::size_t>(button)]) pad.Buttons |= 1u << button;
        // The range is lopsided: -32768 / 32767 falls just below -1 and is held there.
        const auto stick = [](std::int16_t value) { return std::max(static_cast<float>(value) / 32767, -1.0f); };
        pad.Axes = {stick(reading.LeftX),
                    stick(reading.LeftY),
                    stick(reading.RightX),
                    stick(reading.RightY),
                    static_cast<float>(reading.LeftTrigger) / 255,
                    static_cast<float>(reading.RightTrigger) / 255};
        Shape(pad);
    }
}

void Gamepads::PollFake(bool focused) {
    for (std::size_t slot = 0; slot < m_Fakes.size(); ++slot) {
        FakePad& fake = m_Fakes[slot];
        GamepadState& pad = m_Slots[slot];
        // Taken out even when the pad is unconnected or the window has no focus, so a pulse never
        // waits for a later poll.
        const std::uint32_t pulse = std::exchange(fake.Pulse, 0);
        pad = {};
        pad.Connected = fake.Connected;
        pad.Style = fake.Connected ? fake.Style : PadStyle::Xbox;
        if (!fake.Connected || !focused) continue;
        pad.Buttons = fake.Held | pulse;
        pad.Axes = fake.Axes;
        Shape(pad);
    }
}

// Treats each stick as a whole, so its direction is kept and the dead zone is round. With a dead
// zone of 0.15 and an exponent of 1.6, a push of 0.575 is half the remaining travel and comes out
// as about 0.33. A corner at (1, 1) is cut back to length 1.
void Gamepads::Shape(GamepadState& pad) const {
    for (std::size_t x = 0; x < 4; x += 2) {
        const float length = std::hypot(pad.Axes[x], pad.Axes[x + 1]);
        float scale = 0;
        // Within the dead zone the scale stays 0, which also avoids dividing by a length of 0.
        if (length > StickDeadZone) {
            const float travel = std::min(1.0f, (length - StickDeadZone) / (1 - StickDeadZone));
            scale = std::pow(travel, ResponseExponent) / length;
        }
        pad.Axes[x] *= scale;
        pad.Axes[x + 1] *= scale;
    }
    for (std::size_t trigger = PadLeftTrigger; trigger <= PadRightTrigger; ++trigger) {
        const float value = pad.Axes[trigger];
        // Triggers are rescaled without the response curve: with a dead zone of 0.08, 0.54 becomes
        // 0.46 / 0.92 = 0.5.
        pad.Axes[trigger] =
            value > TriggerDeadZone ? std::min(1.0f, (value - TriggerDeadZone) / (1 - TriggerDeadZone)) : 0;
    }
}

void Gamepads::Merge(const std::array<std::uint32_t, kSlots>& previousButtons) {
    m_All = {};
    m_Used = false;
    for (std::size_t slot = 0; slot < m_Slots.size(); ++slot) {
        const GamepadState& pad = m_Slots[slot];
        if (!pad.Connected) continue;
        m_All.Connected = true;
        m_All.Buttons |= pad.Buttons;
        // Only a new press counts as use, so a button held on one pad doesn't take the lead back
        // from another.
        bool used = (pad.Buttons & ~previousButtons[slot]) != 0;
        for (std::size_t axis = 0; axis < pad.Axes.size(); ++axis) {
            // The stronger deflection wins with its sign; adding them could go past 1. On a tie
            // the lower slot stays.
            if (std::abs(pad.Axes[axis]) > std::abs(m_All.Axes[axis])) m_All.Axes[axis] = pad.Axes[axis];
            used |= std::abs(pad.Axes[axis]) > kUsedAxis;
        }
        if (!used) continue;
        m_Used = true;
        // When several pads are used in the same poll, the highest slot wins. When none is, the
        // last index and style stay as they were.
        m_LastIndex = static_cast<int>(slot);
        m_LastStyle = pad.Style;
    }
    m_All.Style = m_LastStyle;
    DropSilenced();
}

void Gamepads::Silence() {
    // Taken from the unsilenced state, so controls that were already silenced and are still held
    // remain so.
    m_Silenced = HeldControls(m_All);
    DropSilenced();
}

void Gamepads::DropSilenced() {
    // A control that has been let go loses its bit here and counts again at its next press. Bits
    // are only removed, so a control pressed after Silence gets through.
    m_Silenced &= HeldControls(m_All);
    m_Merged = m_All;
    m_Merged.Buttons &= ~m_Silenced;
    for (std::size_t axis = 0; axis < m_Merged.Axes.size(); ++axis)
        if (m_Silenced >> (kPadButtons + axis) & 1) m_Merged.Axes[axis] = 0;
}

int Gamepads::ConnectedCount() const {
    const auto connected = [](const auto& pad) { return pad.Connected; };
    // Fake pads are counted at the source, so one just connected shows up before the next poll.
    return static_cast<int>(IsFake() ? std::count_if(m_Fakes.begin(), m_Fakes.end(), connected)
                                     : std::count_if(m_Slots.begin(), m_Slots.end(), connected));
}

PadInfo Gamepads::GetPadInfo(int index) const {
    if (index < 0 || index >= kSlots || !IsRunning()) return {};
    if (!IsFake()) return m_Infos[static_cast<std::size_t>(index)];
    const FakePad& fake = m_Fakes[static_cast<std::size_t>(index)];
    if (!fake.Connected) return {};
    return {true, NameOrDefault(fake.Name, fake.Style), fake.VendorId, fake.ProductId, fake.Style, "Fake"};
}

PadInfo Gamepads::ActivePadInfo() const {
    PadInfo info = GetPadInfo(m_LastIndex);
    // Ends at the first connected pad; with none, the result is an unconnected default.
    for (int index = 0; index < kSlots && !info.Connected; ++index) info = GetPadInfo(index);
    return info;
}

// A new call replaces the strengths and time of the running one. Poll counts the time down and
// stops the motors when it is used up.
void Gamepads::Rumble(float low, float high, float seconds) {
    if (!IsRunning()) return;
    m_RumbleTime = seconds;
    // The player changed pads: the old one must not shake on.
    if (m_ShakingIndex != m_LastIndex) Shake(m_ShakingIndex, 0, 0);
    m_ShakingIndex = m_LastIndex;
    Shake(m_LastIndex, m_Focused ? Strength(low) : 0, m_Focused ? Strength(high) : 0);
}

void Gamepads::Shake(int index, float low, float high) {
    if (IsFake()) {
        FakePad& fake = m_Fakes[static_cast<std::size_t>(index)];
        if (!fake.Connected) return;
        fake.RumbleLow = low;
        fake.RumbleHigh = high;
        // Counts stops too, since they arrive here as requests of strength 0.
        ++fake.RumbleRequests;
    } else if (m_Infos[static_cast<std::size_t>(index)].Connected) {
        // Scales 0 to 1 onto the full 16 bits: 0.5 becomes 32767.
        Platform::RumbleGamepad(index, static_cast<std::uint16_t>(low * 65535),
                                static_cast<std::uint16_t>(high * 65535));
    }
}

void Gamepads::ConnectFakePad(int index, PadStyle style, std::string_view name, std::uint16_t vendorId,
                              std::uint16_t productId) {
    FakePad* fake = GetFakePad(index);
    if (!fake) return;
    // Connecting a pad that is already there changes its identity but keeps its held buttons and
    // axes, and logs nothing.
    const bool known = std::exchange(fake->Connected, true);
    fake->Style = style;
    fake->Name = name;
    fake->VendorId = vendorId;
    fake->ProductId = productId;
    if (!known)
        Log(LogLevel::Info, LogCategory::Core, "Gamepad {} connected: {} \"{}\" (VID {:04X} PID {:04X}, fake)",
            index + 1, StyleWord(style), NameOrDefault(name, style), vendorId, productId);
}

// Resets the whole pad, including held buttons, axes and the rumble count.
void Gamepads::DisconnectFakePad(int index) {
    FakePad* fake = GetFakePad(index);
    if (!fake || !fake->Connected) return;
    *fake = {};
    Log(LogLevel::Info, LogCategory::Core, "Gamepad {} disconnected (fake)", index + 1);
}

FakePad* Gamepads::GetFakePad(int index) {
    // Points into the member array, so the address stays the same, but Stop and DisconnectFakePad
    // reset what it points to.
    return IsFake() && index >= 0 && index < kSlots ? &m_Fakes[static_cast<std::size_t>(index)] : nullptr;
}

} // namespace Engine
