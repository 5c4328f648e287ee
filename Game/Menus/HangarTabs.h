#pragma once

#include "Menus/CallsignEntry.h"
#include "Menus/HangarHall.h"
#include "UI/Screen.h"

// The tabs of the hangar's panel. Each fills an empty list; its rows then work on the hall, which must outlive them.

// About the machine (HangarMechTabs.cpp): which one, what it carries, how its armour lies.
void BuildMechs(HangarHall& hall, const Engine::UI::Screen& screen, Engine::UI::Widget& list);
void BuildLoadout(HangarHall& hall, Engine::UI::Widget& list);
void BuildArmour(HangarHall& hall, Engine::UI::Widget& list);

// About its looks (HangarLookTabs.cpp): paint, and how it moves.
void BuildPaint(HangarHall& hall, Engine::UI::Widget& list);
void BuildMotions(HangarHall& hall, Engine::UI::Widget& list);

/// The pilot: his callsign, and the skills that he may earn one day.
class HangarPilotTab {
public:
    HangarPilotTab(HangarHall& hall, Engine::UI::Screen& screen) : m_Hall(hall), m_Screen(screen) {}

    void BuildPilot(Engine::UI::Widget& list);
    /// The player types.
    void UpdateCallsignTyping();
    bool IsTyping() const { return m_Entry.IsOpen(); }
    void StopTyping() { m_Entry.Cancel(); }

private:
    void BuildSkills(Engine::UI::Widget& list);
    std::string Callsign() const;
    void ShowCallsign();
    void TakeNextCallsign();

    HangarHall& m_Hall;
    Engine::UI::Screen& m_Screen;
    CallsignEntry m_Entry;
    int m_PresetIndex = -1; ///< Of the callsign taken last.
};
