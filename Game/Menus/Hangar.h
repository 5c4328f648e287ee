#pragma once

#include "Controls/GameSettings.h"
#include "Menus/CallsignEntry.h"
#include "Menus/HangarData.h"
#include "Menus/HangarPreviewMech.h"
#include "Menus/HangarViewer.h"
#include "UI/System.h"

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// The hall between missions: a mech on a turntable, and a panel of six tabs to choose it, look into it, paint it and
/// see it move. The game opens it, calls Update every frame while it is open, and draws it with Draw.
class Hangar {
public:
    enum Tab : int { TabMechs, TabLoadout, TabArmour, TabPaint, TabPilot, TabMotions, kTabs };

    /// What the hangar shows, handed in anew each frame.
    struct Info {
        std::span<const MechClass> Classes;
        int CurrentClass = 0; ///< That the player drives.
        int OwnClass = -1;    ///< That he started with: it is never locked.
        std::function<std::vector<WeaponMount>(const MechClass&)> LoadoutOf;
        std::string LoadoutVariant; ///< Of the current control profile; fire groups are saved for it.
        bool PadPrompts = false;
        const Engine::InputDevices* Devices = nullptr;
        float Aspect = 16.0f / 9;
    };

    /// What the player did in a frame.
    struct Result {
        std::optional<int> PickedClass; ///< It goes into the bay and plays the next mission.
        bool Closed = false;
        bool StateChanged = false; ///< Something that the settings keep.
    };

    void Initialize(Engine::UI::System& ui);
    void Open(int tab, const Info& info, HangarState& state);
    /// One step back: shows a hidden panel, ends typing, or closes. False when the hangar isn't open.
    bool Close();
    bool IsOpen() const { return m_Open; }
    Result Update(float dt, HangarState& state, const Info& info, const Engine::InputSystem& input);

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

    const HangarData& GetData() const { return m_Data; }

    HangarViewer Viewer;

private:
    // ---- The screen (Hangar.cpp) ----

    void Bind(Engine::UI::Screen& screen);
    void SetTab(int tab, bool dropFocus);
    void ShowOnTurntable(int classIndex);
    void Refresh();
    void RebuildList();
    void SetText(std::string_view id, std::string_view text);
    std::string MechLine() const;
    void HandleInput(float dt);
    void HandleMouse();
    const MechClass& TurntableClass() const { return m_Classes[static_cast<std::size_t>(m_TurntableClass)]; }
    std::string_view PaintName() const;

    // ---- The tabs (HangarMechTabs.cpp, HangarPilotTabs.cpp) ----

    void BuildMechs(Engine::UI::Widget& list);
    void BuildMechCard(Engine::UI::Widget& list, int index);
    void PickChassis(int index, bool unlocked, const std::string& name);
    void BuildLoadout(Engine::UI::Widget& list);
    void BuildBudgets(Engine::UI::Widget& list);
    void BuildMount(Engine::UI::Widget& list, int index);
    void BuildArmouryList(Engine::UI::Widget& list, int index);
    void SetFireGroup(int index, int choice);
    void BuildArmour(Engine::UI::Widget& list);

    void BuildPaint(Engine::UI::Widget& list);
    void ApplyPaint(const std::string& id);
    void BuildPilot(Engine::UI::Widget& list);
    void BuildSkills(Engine::UI::Widget& list);
    void BuildMotions(Engine::UI::Widget& list);
    void BuildMotionCard(Engine::UI::Widget& list, int index);
    void PlayFromStart(int index);
    std::string Callsign() const;
    void ShowCallsign();
    void TakeNextCallsign();
    void UpdateCallsign();

    Engine::UI::System* m_Ui = nullptr;
    Engine::UI::Screen m_Screen{"TarvekHangar"};
    HangarData m_Data;
    HangarPreviewMech m_Preview;

    bool m_Open = false;
    int m_Tab = TabMechs;
    bool m_Dirty = true; ///< The tab has to be built again.
    std::string m_Status;
    std::string m_PaintId;                    ///< Shown on the turntable.
    Engine::UI::WidgetPointer m_ScrollTarget; ///< To be brought into sight.

    std::vector<WeaponMount> m_Mounts; ///< Of the class on the turntable.
    int m_TurntableClass = 0;
    int m_BayClass = -1;             ///< That the game plays.
    std::vector<bool> m_ArmouryOpen; ///< By mount.

    bool m_PanelHidden = false;
    CallsignEntry m_Entry;
    int m_PresetIndex = -1; ///< Of the callsign taken last.

    // As handed in last; the pointers hold during a call.
    std::span<const MechClass> m_Classes;
    float m_Aspect = 16.0f / 9;
    HangarState* m_State = nullptr;
    const Info* m_Info = nullptr;
    const Engine::InputSystem* m_Input = nullptr;
    Result m_Result;
};

std::string_view HangarTabName(int tab);
