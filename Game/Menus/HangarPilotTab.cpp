/*
 * Lays out the pilot page and edits the callsign on it. BuildPilot makes the row whose handlers
 * open the typed entry or take a preset; while the entry is open, UpdateCallsignTyping has to keep
 * running, as it feeds the devices to the entry and copies the name into the hall's state. A
 * changed name raises Result.StateChanged, and ShowCallsign rewrites the value text in place.
 */
#include "Menus/HangarTabs.h"

#include "Mech/GameLog.h"
#include "UI/WidgetBuilders.h"

using namespace Engine::UI;

// An open entry wins over the saved name, so the row follows the typing. An empty saved name shows
// the default without storing it.
std::string HangarPilotTab::Callsign() const {
    if (m_Entry.IsOpen()) return m_Entry.Name;
    return m_Hall.State->PilotName.empty() ? m_Hall.Data.DefaultCallsign : m_Hall.State->PilotName;
}

void HangarPilotTab::BuildPilot(Widget& list) {
    AddSeparator(list, "Pilot");
    Widget* row = AddHorizontalStack(list, "row", "pilot.name");
    row->Focusable = true;
    row->OnClick = [this] {
        m_Entry.Toggle(Callsign());
        ShowCallsign();
    };
    row->OnSecondary = [this] { TakeNextCallsign(); };
    AddText(*row, "Callsign", "text")->Grow = 1;
    AddText(*row, "", "mech-value")->Id = "pilot.value";
    ShowCallsign();
    AddText(list,
            m_Hall.Info.PadPrompts
                ? "X on the callsign steps through the preset callsigns; a keyboard types one (Enter "
                  "keeps it)."
                : "Enter on the callsign types a new one (letters, digits, a hyphen; Enter keeps it); "
                  "Delete steps through the presets.",
            "hint");
    AddText(list, fmt::format("Level 1 · 0 / {} XP", m_Hall.Data.XpPerLevel), "text");
    AddText(list, "Credits: 0", "text");
    AddText(list,
            "Nothing earned yet: missions pay XP and credits once the campaign exists. Each level grants one point in "
            "a skill line below.",
            "hint");
    BuildSkills(list);
}

void HangarPilotTab::BuildSkills(Widget& list) {
    if (m_Hall.Data.Lines.empty()) AddText(list, "No skill tree (Assets/Hangar/Skills.json)", "hint");
    for (const SkillLine& line : m_Hall.Data.Lines) {
        AddSeparator(list, fmt::format("{} · 0 of {} · not yet earned", line.Name, line.Nodes.size()));
        int number = 0;
        for (const SkillNode& node : line.Nodes) {
            // The id takes the number before the increment and the label the one after: the first
            // node of a line gets id 0 and reads "1.".
            const std::string id = fmt::format("skill.{}.{}", line.Name, number++);
            AddButton(list, id, fmt::format("{}. {} · {}", number, node.Name, node.Effect), {}, "button-row")->Enabled =
                false;
        }
    }
}

// Finds the text by its id on each call and does nothing when the screen has none. While typing,
// "Ace" shows as "Ace_".
void HangarPilotTab::ShowCallsign() {
    if (auto* value = m_Screen.Find<TextWidget>("pilot.value"))
        value->SetText(Callsign() + (m_Entry.IsOpen() ? "_" : ""));
}

void HangarPilotTab::TakeNextCallsign() {
    if (m_Hall.Data.Callsigns.empty()) return;
    // Wraps at the end: with 3 presets, 2 goes to (2 + 1) % 3 = 0. The check above keeps the
    // modulo from dividing by zero.
    m_PresetIndex = (m_PresetIndex + 1) % static_cast<int>(m_Hall.Data.Callsigns.size());
    m_Hall.State->PilotName = m_Hall.Data.Callsigns[static_cast<std::size_t>(m_PresetIndex)];
    // An entry left open would hide the preset, because Callsign() prefers its text.
    m_Entry.Cancel();
    m_Hall.Result.StateChanged = true;
    LogGame("Hangar: callsign {}", m_Hall.State->PilotName);
    ShowCallsign();
}

void HangarPilotTab::UpdateCallsignTyping() {
    m_Entry.Rest();
    if (!m_Entry.IsOpen()) return;
    const Widget* focus = m_Screen.GetFocus();
    // Typing needs devices and the focus on the row. Letters typed before the focus left stay,
    // since each update has already copied them into the state.
    if (!m_Hall.Info.Devices || !focus || focus->Id != "pilot.name") {
        m_Entry.Cancel();
        m_Hall.Dirty = true;
        return;
    }
    const bool isDone = m_Entry.Update(*m_Hall.Info.Devices, m_Hall.Data.DefaultCallsign);
    // Compared first, so that an update without a change doesn't mark the state as changed.
    if (m_Hall.State->PilotName != m_Entry.Name) {
        m_Hall.State->PilotName = m_Entry.Name;
        m_Hall.Result.StateChanged = true;
    }
    if (isDone) {
        LogGame("Hangar: callsign {}", m_Hall.State->PilotName);
        m_Hall.Dirty = true;
    }
    ShowCallsign();
}
