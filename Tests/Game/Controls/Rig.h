/*
 * Lets a test drive a mech by saying what is held and for how long, with the real bindings,
 * profiles and models in between. Each frame goes from keys and pad through the input system to
 * the profile's model, whose requests feed the heat and whose input moves the mech, with the
 * camera last. All parts keep their state between calls, so successive runs form one drive. The
 * maxima and AskedBash cover the whole drive, while LastInput and Requests belong to the last
 * frame.
 */
#pragma once

#include "Controls/ChaseCamera.h"
#include "Controls/ControlProfile.h"
#include "Controls/KyrellControlModel.h"
#include "Mech/MechHealth.h"
#include "Mech/MechHeat.h"

#include "Core/Paths.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>
#include <string>
#include <vector>

/// What is held during a stretch of a drive.
struct Held {
    // Key names separated by spaces. It must not be null, since a string stream is built from it.
    const char* Keys = "";
    float LeftX = 0, LeftY = 0, RightX = 0;
    std::uint32_t PadButtons = 0;
    float MouseX = 0;
};

/// The shipped bindings with a shipped profile on them, and a mech that the profile's model drives.
class Rig {
public:
    // The bindings come before the profile, which changes them. Select already applies the model,
    // but Reset then starts the mech afresh, so it is applied once more.
    explicit Rig(const char* profile, const MechClass& mechClass = StandardClass("Medium")) {
        std::string error;
        EXPECT_TRUE(Input.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json"), &error)) << error;
        Input.SetActiveMap("Playing");
        RegisterKyrellControlModels();
        Profiles.Load();
        Select(profile);
        Mech.Reset(mechClass, {}, 0);
        Profiles.Model->Apply(Mech);
        Heat.Reset(mechClass);
        Health.Reset(mechClass);
    }

    void Select(const char* profile) {
        // A failed assertion leaves only this method; the constructor would carry on after it.
        ASSERT_TRUE(Profiles.ApplyControlProfile(Profiles.Find(profile), Input));
        // Null for a model of another type such as Classic's. The list owns the model, so the
        // pointer has to be taken anew after each change of profile.
        Kyrell = dynamic_cast<KyrellControlModel*>(Profiles.Model.get());
        Camera.Tuning = Profiles.CurrentProfile()->Camera;
        Profiles.Model->Apply(Mech);
    }

    void Step(const Held& held = {}) {
        constexpr float kFrame = 1.0f / 60.0f;
        Engine::InputState state;
        std::istringstream words(held.Keys);
        for (std::string word; words >> word;) {
            const int key = Engine::ParseKeyName(word).value();
            state.KeyDown[key] = 1;
            // A press lasts one frame: a key counts as pressed only if the frame before didn't
            // have it down.
            state.KeyPressed[key] = !m_LastKeys[key];
        }
        m_LastKeys = state.KeyDown;
        state.MouseX = held.MouseX;
        state.Pad.Connected = true;
        state.Pad.Buttons = held.PadButtons;
        state.Pad.Axes = {held.LeftX, held.LeftY, held.RightX, 0, 0, 0};
        state.UsingPad = held.LeftX != 0 || held.LeftY != 0 || held.RightX != 0 || held.PadButtons != 0;
        state.FrameTime = kFrame;
        Input.Update(state);

        ControlFrame frame;
        frame.Input = &Input;
        frame.Dt = kFrame;
        frame.AimEnabled = true;
        frame.Mech = &Mech;
        // Replaces the heat the model sees, not the mech's own, which goes on changing below.
        frame.Heat = ForcedHeat >= 0 ? ForcedHeat : Heat.Heat;
        frame.ShieldCanBash = CanBash;
        frame.ShieldLeadAngle = 90;
        Profiles.Model->Update(frame);
        LastInput = Profiles.Model->MakeInput(frame);
        Requests = Profiles.Model->Requests();
        // Requests are overwritten every frame, so a bash asked for in passing has to be
        // remembered.
        AskedBash = AskedBash || Requests.BashArmed;
        Heat.AddHeat(Requests.HopHeat, HeatSource::Hop);
        Heat.AddHeat(Requests.ThrusterHeat, HeatSource::Boost);
        Heat.Update(Mech, Health, kFrame, false);
        Mech.Update(kFrame, LastInput, Obstacles, 10000);
        Camera.Update(kFrame, Mech.State(), nullptr, 1);
        MaxHeat = std::max(MaxHeat, Heat.Heat);
        MaxThrust = std::max(MaxThrust, Mech.State().DriftSpeed());
    }

    // Times are rounded to whole frames, with at least one: 0.12 s is 7 frames and 0.62 s is 37.
    void Run(float seconds, const Held& held = {}) {
        for (long frames = std::max(1l, std::lround(seconds * 60)); frames > 0; --frames) Step(held);
    }

    /// Until the mech has landed once more.
    void RunToLanding(const Held& held = {}) {
        const int landings = Mech.State().Landings;
        // Gives up after 900 frames, 15 s, so a mech that never lands fails the check below
        // instead of hanging the test.
        for (int frame = 0; frame < 900 && Mech.State().Landings == landings; ++frame) Step(held);
        EXPECT_GT(Mech.State().Landings, landings);
    }

    Engine::InputSystem Input;
    ControlProfileList Profiles;
    KyrellControlModel* Kyrell = nullptr;
    MechController Mech;
    MechHeat Heat;
    MechHealth Health;
    ChaseCamera Camera;
    std::vector<Aabb> Obstacles;
    MechInput LastInput;
    ControlRequests Requests;
    bool CanBash = false, AskedBash = false;
    // A negative ForcedHeat means the real heat is used, so 0 can still be forced. MaxThrust is
    // the highest drift speed reached.
    float ForcedHeat = -1, MaxHeat = 0, MaxThrust = 0;

private:
    std::array<std::uint8_t, 256> m_LastKeys{};
};
