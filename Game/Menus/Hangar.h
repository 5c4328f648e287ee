#pragma once

#include "Menus/HangarTabs.h"
#include "UI/System.h"

#include <optional>
#include <string>
#include <string_view>

/// The hall between missions: a mech on a turntable, and a panel of six tabs to choose it, look into it, paint it and
/// see it move. The game opens it, calls Update every frame while it is open, and draws it with Draw.
class Hangar {
public:
    enum Tab : int { TabMechs, TabLoadout, TabArmour, TabPaint, TabPilot, TabMotions, kTabs };

    void Initialize(Engine::UI::System& ui);
    void Open(int tab, const HangarInfo& info, HangarState& state);
    /// One step back: shows a hidden panel, ends typing, or closes. False when the hangar isn't open.
    bool Close();
    bool IsOpen() const { return m_Open; }
    HangarResult Update(float dt, HangarState& state, const HangarInfo& info, const Engine::InputSystem& input);
    Engine::UI::Screen& GetScreen() { return m_Screen; }

    // ---- For the command line ----

    /// With a hold time the motion stands still there. False when the mech has no such motion.
    bool PlayMotion(std::string_view name, std::optional<float> hold);
    void HidePanel(bool hidden) { m_PanelHidden = hidden; }

    // ---- The picture ----

    /// An automatic exposure follows the dark hall, and bleaches the paint of the mech in its lamps.
    static void FixExposure(Engine::RenderOptions& render);
    Engine::Camera CameraPose() const;
    void Draw(Engine::SceneView& view) const;
    /// The hull's colour of a saved paint; nothing for the unit's own coat.
    std::optional<DirectX::XMFLOAT4> PaintColour(std::string_view scheme) const;

    HangarHall Hall;

private:
    void Bind(Engine::UI::Screen& screen);
    void SetTab(int tab, bool dropFocus);
    void BuildTab(Engine::UI::Widget& list);
    void RebuildList();
    void Refresh();
    void SetText(std::string_view id, std::string_view text);
    std::string MechLine() const;
    std::string_view PaintName() const;
    void HandleInput(float dt, const Engine::InputSystem& input);
    void HandleMouse();

    Engine::UI::System* m_Ui = nullptr;
    Engine::UI::Screen m_Screen{"TarvekHangar"};
    HangarPilotTab m_Pilot{Hall, m_Screen};
    bool m_Open = false;
    int m_Tab = TabMechs;
    bool m_PanelHidden = false;
    int m_BuiltTab = -1; ///< Whose rows stand in the list.
};
