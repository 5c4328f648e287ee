#pragma once

#include "Controls/ControlModel.h"

struct ClassicTuning {
    MechHandling Handling; ///< The torso lock and the turn scale have no keys.
    float MouseSensitivity = 1;
    float PadSensitivity = 1;
};

/// The walking tank: a throttle with detents, legs and torso steered apart.
class ClassicControlModel : public ControlModel {
public:
    std::string_view Id() const override { return "classic"; }
    std::string_view Description() const override;
    void LoadTuning(const Engine::JsonValue& tuning) override;
    Engine::JsonValue SaveTuning() const override;
    void ResetTuning() override { Tuning = {}; }
    std::vector<TuningSlider> TuningSliders() override;
    void Apply(MechController& mech) override { mech.SetHandling(Tuning.Handling); }
    void Update(const ControlFrame&) override {}
    MechInput MakeInput(const ControlFrame& frame) override;
    ControlRequests Requests() const override { return {}; }

    ClassicTuning Tuning;
};
