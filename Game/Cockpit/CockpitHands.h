#pragma once

#include "Cockpit/CockpitControls.h"
#include "Cockpit/ControlDeflections.h"

#include <array>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

/// What the mech and its pilot do in one frame, as far as hands and feet show it.
struct CockpitInputs {
    float Dt = 0;
    int Placement = 0; ///< Another number: the pilot sits in a new mech, and its controls stand as it is.
    bool Dead = false; ///< The pilot works nothing more.
    float Throttle = 0;
    bool ThrottleActive = false; ///< The pilot has his hand on it.
    bool Crouched = false;
    bool Brace = false;
    bool Vernier = false;
    bool Run = false;
    bool Override = false;
    bool Hatch = false;     ///< Wanted open, or more than half open.
    bool CleanLens = false; ///< A cleaning has just begun.
    int SensorMode = 0;
    int Camera = 0;                         ///< The selected cockpit camera, counted from 1.
    std::array<int, 3> PowerSplit{2, 2, 2}; ///< Weapons, legs, systems.
    int StartupStage = -1;                  ///< -1: not starting.
    bool StartupDark = false;
    bool ThrustKick = false; ///< A thrust has just begun.
    float Recoil = 0;        ///< Degrees.
};

/// What the pilot's body does besides sitting there.
struct PilotReach {
    struct Hand {
        float Reach = 0; ///< 0 on the grip .. 1 at the control.
        DirectX::XMFLOAT3 Palm;
        DirectX::XMFLOAT3 Target, TargetNormal; ///< What the fingers touch.
        HandGesture Gesture = HandGesture::None;
        float Press = 0; ///< How far the work has come.
    };
    std::array<Hand, 2> Hands;
    float Flinch = 0;     ///< The upper body is thrown back, metres.
    float BoostPress = 0; ///< The whole body is pressed into the seat, metres.
};

/// A hand has reached its control; here it clicks.
struct ControlEvent {
    std::string_view Action, Control;
    HandGesture Gesture = HandGesture::None;
    int Hand = 0; ///< 0 left, 1 right, 2 the feet.
    std::string_view Sound;
};

/// The pilot's hands and feet. Whatever the mech does shows as a hand that works a control; what has no such sign is
/// asked for by name:
///
///     hands.RequestAction("CoolantFlush");
///     hands.Update(inputs, controls); // once a frame
///     PosePilot(pose, controls, clock, &hands.Reach());
///
/// An action that a button of the grip does needs no reach. Main thread only.
class CockpitControlState {
public:
    /// False when nothing in the cockpit does the action.
    bool RequestAction(std::string_view name, int element = 0, float value = 1);
    void Update(const CockpitInputs& inputs, ControlDeflections& controls);
    /// A hit throws the pilot about, 0..1.
    void Flinch(float strength);

    bool HandBusy(int hand) const { return HandOf(hand).State != HandState::Idle; }
    int QueueLength(int hand) const { return static_cast<int>(HandOf(hand).Queue.size()); }
    const PilotReach& Reach() const { return m_Reach; }
    /// Of the last update.
    const std::vector<ControlEvent>& Events() const { return m_Events; }

    bool Active = true; ///< False: the hands stay on the grips, and every request takes effect at once.

private:
    enum class HandState : std::int32_t { Idle, Reaching, Working, Returning };
    struct Request {
        const CockpitAction* Action = nullptr;
        const CockpitControl* Control = nullptr;
        int Element = 0;
        float Value = 0;

        bool IsSameElement(const Request& other) const { return Control == other.Control && Element == other.Element; }
        ConsoleElement* StateIn(ControlDeflections& controls) const;
        std::size_t Slot() const { return static_cast<std::size_t>(Control->FirstElement + Element); }
    };
    struct Hand {
        HandState State = HandState::Idle;
        float Timer = 0; ///< In the state.
        Request Work;
        float StartValue = 0; ///< Of the element when the work began.
        float WorkSeconds = 0;
        std::deque<Request> Queue;
        DirectX::XMFLOAT3 LastPalm; ///< Where it left the control.
    };

    const Hand& HandOf(int hand) const { return m_Hands[hand > 0 ? 1 : 0]; }
    void TakeStartValues(const CockpitInputs& inputs, ControlDeflections& controls);
    void RequestChanges(const CockpitInputs& inputs);
    void RequestThrottle(const CockpitInputs& inputs);
    void HandOut(ControlDeflections& controls);
    void ApplyControlAtOnce(const Request& request, ControlDeflections& controls);
    void LetGo(float dt, ControlDeflections& controls);
    void Start(Hand& hand, const Request& request);
    void StepHand(int index, const CockpitInputs& inputs, float dt, ControlDeflections& controls);
    void BeginWork(int index, ControlDeflections& controls);
    bool StaysOn(const Hand& hand, const CockpitInputs& inputs) const;
    void Animate(const Hand& hand, float progress, ControlDeflections& controls);
    void PoseHand(int index, const ControlDeflections& controls);
    void StepFeet(const CockpitInputs& inputs, float dt, ControlDeflections& controls);
    void StepBody(const CockpitInputs& inputs, float dt, ControlDeflections& controls);

    std::array<Hand, 2> m_Hands;
    std::vector<Request> m_Requests; ///< Since the last update.
    std::array<float, kConsoleElements> m_Latched{};
    std::array<const Grip*, 2> m_Grips{};
    PilotReach m_Reach;
    std::vector<ControlEvent> m_Events;

    bool m_Started = false;
    CockpitInputs m_Last;
    float m_ThrottleIdle = 10; ///< Seconds since the lever was touched.
    float m_FlinchTimer = 0, m_FlinchStrength = 0;
    float m_ThrustTimer = 0;
    float m_StampTimer = 0;
};
