#pragma once

#include "App/TarvekApp.h"
#include "Audio/Audio.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "Renderer/Renderer.h"
#include "UI/System.h"
#include "UI/Widgets.h"

#include "Physics/VectorMath.h"
#include "Platform/Window/Messages.h"
#include "Platform/Window/Monitors.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

/// The whole game, with a script as its player: it presses keys and clicks at what the screens show.
///
///     PlayedApp::Play({}, [](PlayedApp& game) {
///         game.Click("provingGround");
///         game.Press('V');
///         EXPECT_TRUE(game.Stage().Seat.View.InCockpit());
///     });
class PlayedApp : public TarvekApp {
public:
    /// From the main menu, or another stage, to the end of the program. With titles it begins as for a player.
    static void Play(GameOptions options, std::function<void(PlayedApp&)> script) {
        Platform::DisableDisplay();
        Engine::GetSessionState().ProductName = "Tarvek"; // whose keys are read
        if (!options.FirstStage && !options.Boot) options.FirstStage = BootStage::Menu;
        PlayedApp game(std::move(options), std::move(script));
        EXPECT_EQ(game.Run(), 0);
    }

    void Frames(int count) {
        for (; count > 0; --count) ASSERT_TRUE(RunFrame());
    }
    /// Frames until something holds.
    bool WaitFor(const std::function<bool()>& isDone, float seconds = 20) {
        for (float time = 0; time < seconds && !isDone(); time += kFrame) Frames(1);
        return isDone();
    }
    /// Lets time pass in a menu.
    void Wait(float seconds) {
        SetFixedFrameTime(seconds);
        Frames(1);
        SetFixedFrameTime(kFrame);
        Frames(1);
    }
    /// Presses a key, and lets it go after some frames, in each of which the mouse may move.
    void Press(int key, int frames = 1, float mouse = 0) {
        Post(Platform::WM_KEYDOWN, static_cast<std::uintptr_t>(key));
        MoveMouse(mouse, 0, frames);
        Post(Platform::WM_KEYUP, static_cast<std::uintptr_t>(key));
        Frames(1);
    }
    /// Goes to another window while a key is down, and comes back before it is let go.
    void PressAcrossWindows(int key) {
        Post(Platform::WM_KEYDOWN, static_cast<std::uintptr_t>(key));
        Frames(1);
        Post(Platform::WM_KILLFOCUS);
        Frames(2);
        Post(Platform::WM_SETFOCUS);
        Press(key);
    }
    /// Moves the mouse by so many counts in each frame.
    void MoveMouse(float x, float y, int frames) {
        for (; frames > 0; --frames) {
            m_Devices.MouseX += x;
            m_Devices.MouseY += y;
            Frames(1);
        }
    }
    /// Moves the mouse over a widget of the screen that is open.
    void PointAt(std::string_view id) {
        Frames(2); // a new page has to be laid out
        Engine::UI::Widget* widget = Shown() ? Shown()->Find(id) : nullptr;
        ASSERT_TRUE(widget) << id;
        widget->ScrollIntoView();
        Frames(1);
        const Engine::UI::Rect place = Shown()->Find(id)->GetRect();
        const auto [width, height] = m_FixedRenderSize;
        const int x = static_cast<int>(place.CentreX() * static_cast<float>(m_Window->GetWidth()) / width),
                  y = static_cast<int>(place.CentreY() * static_cast<float>(m_Window->GetHeight()) / height);
        Post(Platform::WM_MOUSEMOVE, 0, Platform::MakeWords(x, y));
        Frames(2); // what is read about it comes with the next one
    }
    /// Presses the left button where the mouse is.
    void PressMouse(int frames = 1) {
        Post(Platform::WM_LBUTTONDOWN);
        Frames(frames);
        Post(Platform::WM_LBUTTONUP);
        Frames(1);
    }
    void Click(std::string_view id) {
        PointAt(id);
        PressMouse();
        Frames(1);
    }

    /// Puts a gamepad into the player's hands.
    Engine::FakePad& TakePad() {
        m_Devices.Pads.Start({.Backend = Engine::GamepadBackend::Fake});
        m_Devices.Pads.ConnectFakePad(0, Engine::PadStyle::Xbox, "");
        return *m_Devices.Pads.GetFakePad(0);
    }
    using TarvekApp::ReleaseMouse;

    std::string Focus() { return Shown() ? Shown()->GetFocusId() : ""; }
    std::string TextOf(std::string_view id) {
        const auto* widget = Shown() ? Shown()->Find<Engine::UI::TextWidget>(id) : nullptr;
        return widget ? widget->Text : "";
    }

    GameStage& Stage() { return m_Stage; }
    GameMenus& Menus() { return m_Menus; }
    GameSettings& Settings() { return m_GameSettings; }
    Engine::GraphicsPresetSelector& Presets() { return m_PresetSelector; }
    /// That the next frame is drawn with.
    const Engine::RenderSettings& Post() const { return m_Renderer->GetSettings().Post; }
    Engine::UI::System& Ui() { return *m_Ui; }
    const std::string& Card() const { return m_Hardware.Gpu.Name; }
    Engine::SceneView Seen; ///< In the last frame.
    std::string HandWork;   ///< What the pilot's hands and feet have begun, by the names of the actions.
    /// Whether the last frame had parts of this owner.
    bool Draws(const void* owner) const {
        return std::ranges::any_of(Seen.Items.GetRuns(), [owner](const Engine::SceneItems::Run& run) {
            return run.Owner == reinterpret_cast<std::uintptr_t>(owner);
        });
    }
    /// What shines near the eye, all together.
    DirectX::XMFLOAT3 LightAtEye() const {
        DirectX::XMFLOAT3 sum;
        for (const Engine::Light& light : Seen.Lights) {
            if (Engine::Length(light.Position - Seen.CameraPosition) > 2) continue;
            sum = sum + light.Color * light.Intensity;
        }
        return sum;
    }
    const Engine::InputSystem& Input() const { return m_Input; }
    const Engine::Gamepads& Pads() const { return m_Devices.Pads; }
    bool WantsToEnd() const { return m_QuitRequested; }
    bool Reports() const { return IsReportingProblem(); }
    bool Measures() const { return IsBenchmarking(); }
    bool IsMouseCaptured() const { return m_Devices.MouseCaptured; }
    /// Whether this sound of the bank plays: then a voice shares its samples.
    static bool Hears(std::string_view sound) {
        return std::ranges::any_of(Engine::Audio::Get().System->Bank.Find(sound)->Buffers,
                                   [](const auto& samples) { return samples.use_count() > 1; });
    }

protected:
    void OnStartup() override {
        TarvekApp::OnStartup();
        SetFixedFrameTime(kFrame);
        m_GameSettings.Render.Vsync = false; // nobody watches
        ChangeRenderSize({640, 360});
        Frames(2);
        m_Script(*this);
        m_QuitRequested = true;
    }
    void RenderScene(Engine::SceneView& view) override {
        TarvekApp::RenderScene(view);
        Seen = view;
        view.Items = {}; // the script looks at what was asked for: drawing it would take most of the time
        view.StaticFirst = view.StaticCount = 0;
        view.Lights.clear();
        view.Particles.clear();
        for (const ControlEvent& event : m_Stage.Seat.Cockpit.Hands.Events()) HandWork += event.Action;
    }

private:
    static constexpr float kFrame = 1.0f / 30;

    PlayedApp(GameOptions options, std::function<void(PlayedApp&)> script)
        : TarvekApp(std::move(options), {}), m_Script(std::move(script)) {}

    Engine::UI::Screen* Shown() {
        return m_Menus.Hangar.IsOpen()    ? &m_Menus.Hangar.GetScreen()
               : m_Menus.Options.IsOpen() ? &m_Menus.Options.GetScreen()
                                          : m_Menus.FrontEnd.CurrentScreen();
    }
    void Post(std::uint32_t message, std::uintptr_t wParam = 0, std::intptr_t lParam = 0) {
        Platform::PostMessage(*m_Window->GetHandle(), message, wParam, lParam);
    }

    std::function<void(PlayedApp&)> m_Script;
};
