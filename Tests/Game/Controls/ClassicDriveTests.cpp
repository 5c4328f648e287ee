/*
 * Drives the classic model through a Rig, then checks its tuning and the model registry without
 * one. The drive is one long sequence in which throttle, headings and stances build on each other,
 * so a changed step shifts the numbers after it.
 */
#include "Rig.h"

#include "Controls/ClassicControlModel.h"

TEST(ClassicControls, DetentsLegsTorsoAndStances) {
    Rig rig("Classic");
    rig.Step({.Keys = "W"});
    EXPECT_EQ(ThrottleDetentName(rig.Mech.State()), "1/3");
    // An empty step lets go of W; a key still held would not count as a new press for the next
    // detent.
    rig.Step();
    rig.Step({.Keys = "W"});
    rig.Step();
    rig.Step({.Keys = "W"});
    rig.Run(7);
    EXPECT_FLOAT_EQ(rig.Mech.State().Speed, rig.Mech.State().TopSpeed());
    rig.Run(2, {.Keys = "D"});
    EXPECT_NEAR(rig.Mech.State().LegHeading, 35, 1);
    rig.Run(1, {.MouseX = 10});
    EXPECT_NEAR(rig.Mech.State().SightHeading, 48, 0.1f);
    rig.Run(1, {.RightX = 1});
    EXPECT_NEAR(Wrap180(rig.Mech.State().SightHeading - rig.Mech.State().LegHeading), 100, 0.1f);
    rig.Step({.Keys = "X"});
    EXPECT_EQ(rig.Mech.State().Throttle, 0);
    rig.Run(2, {.Keys = "Ctrl"});
    EXPECT_TRUE(rig.Mech.State().IsCrouched()) << "holding the key toggles once";
    rig.Step({.Keys = "Shift"});
    rig.Run(1.1f);
    EXPECT_EQ(rig.Mech.State().Stance, MechStance::Braced);
    // Requests holds what the last frame asked for, and here that is nothing beyond the defaults.
    EXPECT_EQ(rig.Requests, ControlRequests{});
}

TEST(ClassicControls, TuningTakesNumbersOnly) {
    ClassicControlModel model;
    model.LoadTuning(*Engine::JsonValue::Parse(R"({"throttleStep": "fast", "aimPitchUp": 30})"));
    EXPECT_EQ(model.Tuning.Handling.ThrottleStep, 0.5f);
    EXPECT_EQ(model.Tuning.Handling.AimPitchUp, 30);
    EXPECT_EQ(model.SaveTuning().AsObject().size(), 8u);
    // Loading starts again from the defaults, so data without a single key turns the 30 back into
    // 15.
    model.LoadTuning(Engine::JsonValue::MakeArray());
    EXPECT_EQ(model.Tuning.Handling.AimPitchUp, 15);
    for (const TuningSlider& slider : model.TuningSliders()) {
        EXPECT_LE(slider.MinValue, slider.DefaultValue);
        EXPECT_LE(slider.DefaultValue, slider.MaxValue);
    }
}

TEST(ControlModels, TheRegistryKnowsIdsInAnyCase) {
    RegisterKyrellControlModels();
    EXPECT_EQ(CreateControlModel("CLASSIC")->Id(), "classic");
    EXPECT_EQ(CreateControlModel("Kyrell-Modern")->Id(), "kyrell-modern");
    EXPECT_EQ(CreateControlModel("tank"), nullptr);
}
