#pragma once

#include "Input/InputState.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace Engine {

enum class GamepadBackend : std::uint8_t { Auto, XInput, None, Fake };

/// "auto", "xinput", "none" or "fake" in any case.
std::optional<GamepadBackend> ParseGamepadBackend(std::string_view text);
const char* GamepadBackendName(GamepadBackend backend);

struct GamepadDesc {
    GamepadBackend Backend = GamepadBackend::Auto;
    std::string Library = "GameInput.dll"; ///< what the automatic choice would rather use
};

struct PadInfo {
    bool Connected = false;
    std::string Name;
    std::uint16_t VendorId = 0, ProductId = 0;
    PadStyle Style = PadStyle::Generic;
    std::string Backend = "none"; ///< "XInput", "Fake" or "none"
};

/// A pad that code presses, for unattended runs and tests.
struct FakePad {
    bool Connected = false;
    PadStyle Style = PadStyle::Generic;
    std::string Name;
    std::uint16_t VendorId = 0, ProductId = 0;
    std::uint32_t Held = 0;  ///< buttons
    std::uint32_t Pulse = 0; ///< buttons that are down for the next poll only
    std::array<float, kPadAxes> Axes{};
    float RumbleLow = 0, RumbleHigh = 0;
    std::uint32_t RumbleRequests = 0;
};

/// Up to four gamepads, read as one. Main thread only.
class Gamepads {
public:
    static constexpr int kSlots = 4;

    Gamepads() = default;
    ~Gamepads() { Stop(); }
    Gamepads(const Gamepads&) = delete;
    Gamepads& operator=(const Gamepads&) = delete;

    /// May be called again to change the back end.
    void Start(const GamepadDesc& desc);
    void Stop();
    bool IsRunning() const { return m_Backend != GamepadBackend::None; }
    bool IsFake() const { return m_Backend == GamepadBackend::Fake; }
    /// "XInput", "Fake" or "none".
    const char* BackendName() const;
    /// Why this back end was taken.
    const std::string& Reason() const { return m_Reason; }

    /// Reads the pads. Without the window's focus they are connected, but at rest and silent.
    void Poll(float frameTime, bool focused);
    /// All pads as one, but for what is silenced.
    const GamepadState& Merged() const { return m_Merged; }
    /// With that, for a window that lies over the program.
    const GamepadState& Unsilenced() const { return m_All; }
    /// Takes what is held now out of the merged pad, until it is let go.
    void Silence();
    /// Whether a pad was used in the last poll, and the style of the one used last.
    bool WasUsed() const { return m_Used; }
    PadStyle LastStyle() const { return m_LastStyle; }

    int ConnectedCount() const;
    PadInfo GetPadInfo(int index) const;
    /// The pad used last, else the first that is connected.
    PadInfo ActivePadInfo() const;

    /// Shakes the pad used last; strengths from 0 to 1. Without the window's focus nothing shakes.
    void Rumble(float low, float high, float seconds);
    bool IsRumbling() const { return m_RumbleTime > 0; }

    void ConnectFakePad(int index, PadStyle style, std::string_view name, std::uint16_t vendorId = 0,
                        std::uint16_t productId = 0);
    void DisconnectFakePad(int index);
    /// Null unless the fake back end runs.
    FakePad* GetFakePad(int index);

    float StickDeadZone = 0.15f, TriggerDeadZone = 0.08f;
    float ResponseExponent = 1.6f;

private:
    void PollXInput(float frameTime, bool focused);
    void PollFake(bool focused);
    void Shape(GamepadState& pad) const;
    void Shake(int index, float low, float high);
    void Merge(const std::array<std::uint32_t, kSlots>& previousButtons);
    void DropSilenced();

    GamepadBackend m_Backend = GamepadBackend::None; ///< never Auto
    std::string m_Reason;
    std::array<GamepadState, kSlots> m_Slots;
    std::array<PadInfo, kSlots> m_Infos;
    std::array<FakePad, kSlots> m_Fakes;
    GamepadState m_All, m_Merged;
    std::uint32_t m_Silenced = 0; ///< As HeldControls has them.
    int m_LastIndex = 0;
    PadStyle m_LastStyle = PadStyle::Xbox;
    bool m_Used = false;
    int m_ShakingIndex = 0;
    float m_RumbleTime = 0;
    bool m_Focused = true; ///< At the last poll.
    float m_ProbeTime = 0; ///< until unconnected users are asked again
};

} // namespace Engine
