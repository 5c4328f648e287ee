#pragma once

#include "Mech/MechController.h"
#include "Mech/MechInput.h"

#include "Core/Json.h"
#include "Input/InputSystem.h"

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

/// One row of the tuning panel. The value points into the model, so a slider edits it live.
struct TuningSlider {
    const char* Key = "";
    const char* Label = "";
    float* Value = nullptr;
    float DefaultValue = 0;
    float MinValue = 0;
    float MaxValue = 0;
    const char* Format = ""; ///< Printf style: "%.2f s".
};

/// What a control model sees of one frame.
struct ControlFrame {
    const Engine::InputSystem* Input = nullptr;
    float Dt = 0;
    bool DriveEnabled = true; ///< Off while the sticks pick an order for the wingmen; so is the aim.
    bool AimEnabled = false;  ///< A pad was used last, or the game holds the mouse.
    float AimDivisor = 1;     ///< The view's zoom: a zoomed view aims finer.
    MechController* Mech = nullptr;
    float Heat = 0;

    // Unattended test drives press these; they are neutral in play.
    bool ScriptedBoost = false;
    float ScriptedStickX = 0;
    float ScriptedStickY = 0;
    float ScriptedForward = 0;

    // The first mounted shield that can bash.
    bool ShieldCanBash = false;
    float ShieldLeadAngle = 0; ///< Degrees, negative for a shield on the left.
    float BashHitRecovery = 0.35f;
    float BashMissRecovery = 0.25f;
    bool ScriptedMelee = false;
};

/// What a control model asks of the game beside the drive. The defaults ask for nothing.
struct ControlRequests {
    float HopHeat = 0;      ///< Booked as HeatSource::Hop.
    float ThrusterHeat = 0; ///< Booked as HeatSource::Boost.
    float CameraShake = 0;
    float Detectability = 1; ///< How much louder the footsteps are heard.
    bool Invulnerable = false;
    float ShoulderSide = 1; ///< Below 0: the camera looks over the left shoulder.
    bool BashArmed = false;

    bool operator==(const ControlRequests&) const = default;
};

/// Turns the frame's input actions into a mech's drive. Each frame: Update, MakeInput, then Requests.
class ControlModel {
public:
    virtual ~ControlModel() = default;
    /// The registry's id, in lower case.
    virtual std::string_view Id() const = 0;
    virtual std::string_view Description() const = 0;
    /// The defaults, then the numbers that the object holds.
    virtual void LoadTuning(const Engine::JsonValue& tuning) = 0;
    virtual Engine::JsonValue SaveTuning() const = 0;
    virtual void ResetTuning() = 0;
    virtual std::vector<TuningSlider> TuningSliders() = 0;
    /// Writes the model's handling into a mech; when a profile is applied, never per frame.
    virtual void Apply(MechController& mech) = 0;
    virtual void Update(const ControlFrame& frame) = 0;
    virtual MechInput MakeInput(const ControlFrame& frame) = 0;
    virtual ControlRequests Requests() const = 0;
};

using ControlModelFactory = std::function<std::unique_ptr<ControlModel>()>;

/// Adds a model, or gives a known id another factory. "classic" is there from the start.
void RegisterControlModel(std::string_view id, ControlModelFactory factory);
/// Ids in any letter case; an unknown one is logged and gives none.
std::unique_ptr<ControlModel> CreateControlModel(std::string_view id);
