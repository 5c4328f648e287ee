#pragma once

#include "Core/Json.h"
#include "Platform/Math/Storage.h"

#include <cstdint>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// What stands on the cockpit's consoles, and how the pilot's hands work it: Assets/Cockpits/Controls.json. A control
// has one element or a row of them; an action names what the hand does there. Main thread only.
//
//     if (const CockpitControl* knobs = FindCockpitControl("powerKnobs")) ...

enum class ControlKind : std::int32_t {
    Button,
    GuardedButton,
    Toggle,
    GuardedToggle,
    Knob,
    Lever,
    Handle,
    Throttle,
    Selector,
    OrderButtons,
    Pedal
};

enum class HandGesture : std::int32_t {
    None,
    Ride,
    Grip,
    Poke,
    Flip,
    GuardedFlip,
    GuardedHold,
    Turn,
    Pull,
    Press,
    Stamp,
    Scripted
};
std::string_view HandGestureName(HandGesture gesture);

enum class ControlPlace : std::int32_t { Floor = -1, LeftConsole, RightConsole };

struct CockpitControl {
    std::string Id;
    ControlKind Kind = ControlKind::Button;
    ControlPlace Place = ControlPlace::RightConsole;
    DirectX::XMFLOAT2 At;   ///< Of the first element, along the console's axes from its middle, metres.
    DirectX::XMFLOAT2 Step; ///< From one element to the next.
    int Count = 1;
    int Detents = 2;       ///< Of a knob.
    bool Latching = false; ///< Stays where it is put, instead of springing back.
    bool BuiltIn = false;  ///< A part of the cabin itself.
    std::vector<std::string> Legends;
    std::string Sound;
    int FirstElement = -1; ///< In ControlDeflections::Elements; -1: none.
};

struct CockpitAction {
    std::string Name;
    std::string Control; ///< Empty: as the grips' file says.
    HandGesture Gesture = HandGesture::None;
    float Seconds = 0.2f;
    bool Hold = false;        ///< The hand stays while the action goes on.
    bool AcceptPress = false; ///< The key alone sets the hand going.
    bool GripOnly = false;
    std::string NotDiegetic; ///< Why no hand does it.
    std::string Note;
};

struct CockpitTiming {
    float ReachSeconds = 0.18f;
    float ReturnSeconds = 0.2f;
    float LiftMetres = 0.06f; ///< How high a travelling hand arcs.
    int Queue = 2;            ///< How many requests wait for each hand.
    float ThrottleIdleSeconds = 0.6f;
    float FlinchSeconds = 0.2f;
    float FlinchMetres = 0.04f;
    float BoostPressMetres = 0.03f;
    float BoostPressSeconds = 0.12f;
    float ThrustShare = 0.5f;
    float ThrustSeconds = 0.25f;
    float RecoilShare = 0.06f; ///< Of a stick's travel, for each degree of recoil.
    float PedalStampSeconds = 0.15f;
    float ShoulderLeanMetres = 0.12f;
};

struct CockpitControls {
    std::vector<CockpitControl> Controls;
    std::vector<CockpitAction> Actions;
    CockpitTiming Timing;
    int ElementCount = 0;
    std::vector<std::pair<ControlKind, std::string>> Sounds;
    std::vector<std::string> Problems;

    /// The sound of the first control of a kind.
    std::string_view SoundOf(ControlKind kind) const;
};

/// Reads the file; false when that gives no control.
bool LoadCockpitControls(CockpitControls& cockpit);
/// The file's controls, read at the first call.
const CockpitControls& SharedCockpitControls();

// Among the shared ones.

/// -1 when there is none.
int CockpitControlIndex(std::string_view id);
const CockpitControl* FindCockpitControl(std::string_view id);
const CockpitAction* FindCockpitAction(std::string_view name);
/// The control that performs an action: the action's own, else the one of the grips' file. May be empty.
std::string_view ControlForAction(std::string_view name);
