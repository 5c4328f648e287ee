/*
 * Fills the paint, pilot and motion lists and handles what is chosen there. The builders hang
 * handlers on the widgets. Choices that belong to the player go into m_State and raise
 * m_Result.StateChanged, while the motion controls work Viewer and m_Preview directly and mark
 * nothing as changed. A typed callsign runs over many updates: the row opens m_Entry, and
 * UpdateCallsign feeds it until it is done or the focus leaves.
 */
#include "Menus/Hangar.h"

#include "Mech/GameLog.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>

// The tabs about looks: paint, the pilot's name, and how the machine moves.

using namespace Engine::UI;

namespace {

// In the order of the labels of the "motions.speed" choice, which uses its position there as the
// index here.
constexpr float kSpeeds[] = {0.25f, 0.5f, 1};

/// From light to what the screen shows.
Engine::Color ToDisplay(const Engine::Color& color) {
    // The clamp comes first, since std::pow of a negative base with a fractional exponent gives
    // NaN. A channel of 0.5 becomes about 0.73; 0 and 1 stay.
    const auto encode = [](float channel) { return std::pow(std::clamp(channel, 0.0f, 1.0f), 1 / 2.2f); };
    return {encode(color.R), encode(color.G), encode(color.B), 1};
}

// The order matters: the hull fills the whole rect, the trim covers its right end, and the outline
// goes over both. On a rect 100 wide the trim runs from 62 to 100.
void DrawSwatch(Context& context, const Rect& rect, const PaintScheme& scheme) {
    const float radius = 5 * context.Scale;
    context.Draw.FillRect(rect, ToDisplay(scheme.Hull), radius);
    context.Draw.FillRect({rect.X + rect.Width * 0.62f, rect.Y, rect.Width * 0.38f, rect.Height},
                          ToDisplay(scheme.Trim), radius);
    context.Draw.StrokeRect(rect, {1, 1, 1, 80 / 255.0f}, context.Scale, radius);
}

// Grow lets the column take the width that its neighbours in a row leave over.
Widget* AddColumn(Widget& parent, float gap) {
    Widget* column = parent.AddChild(std::make_unique<Widget>(WidgetKind::Stack));
    column->Gap = gap;
    column->Grow = 1;
    return column;
}

/// A name on the left, and something short on the right.
void AddTitle(Widget& parent, std::string_view name, std::string_view note, std::string_view noteStyle) {
    Widget* row = AddHorizontalStack(parent);
    row->Gap = 10;
    // The growing name pushes the note to the right edge.
    AddText(*row, name, "text")->Grow = 1;
    if (!note.empty()) AddText(*row, note, noteStyle);
}

} // namespace

// ---- Paint ----

void Hangar::BuildPaint(Widget& list) {
    AddSeparator(list, "Paint schemes");
    if (m_Data.Schemes.empty()) AddText(list, "No paint schemes (Assets/Hangar/Paint.json)", "hint");
    for (const PaintScheme& scheme : m_Data.Schemes) {
        Widget* row = AddHorizontalStack(list, "card", "paint." + scheme.Id);
        row->Focusable = true;
        row->Gap = 14;
        // The id is copied into the handler, and the whole scheme into the painter below, because
        // both run after this loop has ended and mustn't lean on its reference.
        row->OnClick = [this, id = scheme.Id] { ApplyPaint(id); };
        CustomWidget* swatch = AddCustom(*row, {});
        swatch->PreferredWidth = 64;
        swatch->PreferredHeight = 36;
        swatch->AlignSelf = Align::Centre;
        swatch->Painter = [scheme](Context& context, const Rect& rect) { DrawSwatch(context, rect, scheme); };
        Widget* column = AddColumn(*row, 2);
        // AddTitle leaves out an empty note, so a scheme that isn't applied gets no label.
        AddTitle(*column, scheme.Name, scheme.Id == m_State->Paint ? "APPLIED" : "", "mech-label");
        AddText(*column, scheme.Note, "hint");
    }
    AddSeparator(list, "Markings");
    AddButton(list, "paint.decals", "Decals, emblems: not yet", {}, "button-row")->Enabled = false;
    AddText(list,
            "A scheme recolours the hull on the turntable and in the game; the trim is the swatch's second colour, for "
            "the day the shapes take two.",
            "hint");
}

// An id without a scheme stops at the check: m_PaintId and m_Dirty are set by then, but the
// player's saved paint, the status and the log stay as they were.
void Hangar::ApplyPaint(const std::string& id) {
    m_PaintId = id;
    m_Dirty = true;
    const PaintScheme* scheme = m_Data.FindScheme(id);
    if (!scheme) return;
    m_State->Paint = id;
    m_Result.StateChanged = true;
    m_Status = fmt::format("{} applied to the {}", scheme->Name, TurntableClass().Name);
    LogGame("Hangar: paint {} ({})", id, scheme->Name);
}

// ---- Pilot ----

std::string Hangar::Callsign() const {
    // What is being typed comes before the saved name, and the default stands in for an empty one.
    // BuildPilot hands this same text to the entry as its start.
    if (m_Entry.IsOpen()) return m_Entry.Name;
    return m_State->PilotName.empty() ? m_Data.DefaultCallsign : m_State->PilotName;
}

void Hangar::BuildPilot(Widget& list) {
    AddSeparator(list, "Pilot");
    Widget* row = AddHorizontalStack(list, "row", "pilot.name");
    row->Focusable = true;
    row->OnClick = [this] {
        m_Entry.Toggle(Callsign());
        // Shown at once, because the toggle decides whether the cursor is there.
        ShowCallsign();
    };
    row->OnSecondary = [this] { TakeNextCallsign(); };
    AddText(*row, "Callsign", "text")->Grow = 1;
    AddText(*row, "", "mech-value")->Id = "pilot.value";
    ShowCallsign();
    AddText(list,
            m_Info->PadPrompts ? "X on the callsign steps through the preset callsigns; a keyboard types one (Enter "
                                 "keeps it)."
                               : "Enter on the callsign types a new one (letters, digits, a hyphen; Enter keeps it); "
                                 "Delete steps through the presets.",
            "hint");
    AddText(list, fmt::format("Level 1 · 0 / {} XP", m_Data.XpPerLevel), "text");
    AddText(list, "Credits: 0", "text");
    AddText(list,
            "Nothing earned yet: missions pay XP and credits once the campaign exists. Each level grants one point in "
            "a skill line below.",
            "hint");
    BuildSkills(list);
}

void Hangar::BuildSkills(Widget& list) {
    if (m_Data.Lines.empty()) AddText(list, "No skill tree (Assets/Hangar/Skills.json)", "hint");
    for (const SkillLine& line : m_Data.Lines) {
        AddSeparator(list, fmt::format("{} · 0 of {} · not yet earned", line.Name, line.Nodes.size()));
        int number = 0;
        for (const SkillNode& node : line.Nodes) {
            // The increment sits inside the id, so the label that follows already counts from 1:
            // id 0 goes with "1.".
            const std::string id = fmt::format("skill.{}.{}", line.Name, number++);
            AddButton(list, id, fmt::format("{}. {} · {}", number, node.Name, node.Effect), {}, "button-row")->Enabled =
                false;
        }
    }
}

// The underscore is the typing cursor; it is only displayed and never becomes part of the name.
void Hangar::ShowCallsign() {
    SetText("pilot.value", Callsign() + (m_Entry.IsOpen() ? "_" : ""));
}

void Hangar::TakeNextCallsign() {
    if (m_Data.Callsigns.empty()) return;
    // Steps round the list: with 4 presets, index 3 goes to (3 + 1) % 4 = 0. An empty list has
    // returned above, as a modulo by zero is undefined.
    m_PresetIndex = (m_PresetIndex + 1) % static_cast<int>(m_Data.Callsigns.size());
    m_State->PilotName = m_Data.Callsigns[static_cast<std::size_t>(m_PresetIndex)];
    // Closes the typing before the value is shown; otherwise Callsign() would return the entry's
    // text instead of the preset.
    m_Entry.Cancel();
    m_Result.StateChanged = true;
    LogGame("Hangar: callsign {}", m_State->PilotName);
    ShowCallsign();
}

void Hangar::UpdateCallsign() {
    // Runs on each update, also with the entry closed, so it has to stay above the early return.
    m_Entry.Rest();
    if (!m_Entry.IsOpen()) return;
    const Widget* focus = m_Screen.GetFocus();
    // Without devices or with the focus elsewhere the entry can't go on. The name keeps the
    // letters that earlier updates copied into it.
    if (!m_Info->Devices || !focus || focus->Id != "pilot.name") {
        m_Entry.Cancel();
        m_Dirty = true;
        return;
    }
    const bool isDone = m_Entry.Update(*m_Info->Devices, m_Data.DefaultCallsign);
    // The name is taken over letter by letter, not only at the end, and StateChanged is raised
    // only for a real difference.
    if (m_State->PilotName != m_Entry.Name) {
        m_State->PilotName = m_Entry.Name;
        m_Result.StateChanged = true;
    }
    // Logged once when the entry is finished, not for every letter.
    if (isDone) {
        LogGame("Hangar: callsign {}", m_State->PilotName);
        m_Dirty = true;
    }
    ShowCallsign();
}

// ---- Motions ----

void Hangar::BuildMotions(Widget& list) {
    AddSeparator(list, fmt::format("{} · viewer", TurntableClass().Name));
    CheckboxWidget* spin = list.Add(std::make_unique<CheckboxWidget>());
    spin->Id = "motions.spin";
    spin->Label = "Spin";
    spin->Get = [this] { return Viewer.Table.Spinning; };
    spin->Set = [this](bool on) { Viewer.Table.SetSpin(on); };

    constexpr float kStep = 15;
    // The facing is the view's yaw less the table's, and the setter solves that for the table.
    // With the view at 200, a value of 47 rounds to 45 and the table snaps to 155; 200 - 155 gives
    // 45 again. The range stops one step short of 360, which would be the same facing as 0.
    AddSlider(
        list, "motions.facing", "Facing", 0, 360 - kStep, kStep,
        [this] { return WrapTurn(Viewer.View.Yaw - Viewer.Table.TargetYaw()); },
        [this](float value) { Viewer.Table.SnapTo(Viewer.View.Yaw - WrapTurn(std::round(value / kStep) * kStep)); },
        [](float value) {
            const float turn = WrapTurn(std::round(value));
            // A negative index means that no named facing lies within the tolerance; the label
            // then gives the degrees.
            const int facing = FacingAt(0, turn, 0.5f);
            return facing >= 0 ? std::string(TurntableFacingName(facing)) : fmt::format("{:.0f}°", turn);
        });
    AddChoice(
        list, "motions.speed", "Speed", {"0.25x", "0.5x", "1x"},
        [this] {
            // Compares with a tolerance, since speeds are floats. A speed that is near neither 1
            // nor 0.5 shows as the first choice.
            const auto isNear = [this](float speed) { return std::abs(m_Preview.Speed - speed) < 0.001f; };
            return isNear(kSpeeds[2]) ? 2 : isNear(kSpeeds[1]) ? 1 : 0;
        },
        [this](int choice) { m_Preview.Speed = kSpeeds[std::clamp(choice, 0, 2)]; });
    AddToggle(list, "motions.loop", "Loop", &m_Preview.Loop);
    AddText(list,
            m_Info->PadPrompts
                ? "A plays a motion (again: from the start), X pauses it; Y turns the mech to the next facing."
                : "Enter plays a motion (again: from the start), P or Delete pauses it; V turns the mech to the next "
                  "facing.",
            "hint");

    // The last heading written. A heading is added when the group changes, so motions of one group
    // have to stand together in the list or their heading appears twice. It views the motion's own
    // string, so Motions mustn't change during the loop.
    std::string_view group;
    for (int i = 0; i < static_cast<int>(m_Preview.Motions.size()); ++i) {
        const Motion& motion = m_Preview.Motions[static_cast<std::size_t>(i)];
        if (motion.Group != group) AddSeparator(list, group = motion.Group);
        BuildMotionCard(list, i);
    }
    AddText(list,
            "The motions play in place on the turntable (walking is a treadmill) with the weapons dry: nothing leaves "
            "the muzzle, nothing is saved, and the turntable keeps turning as you set it.",
            "hint");
}

// The handlers keep the index, not the motion, and look it up when they run. The cards therefore
// fit only the list of motions they were built from.
void Hangar::BuildMotionCard(Widget& list, int index) {
    const Motion& motion = m_Preview.Motions[static_cast<std::size_t>(index)];
    Widget* card = AddColumn(list, 4);
    // Undoes the Grow that AddColumn sets, so the cards don't stretch to fill the list.
    card->Grow = 0;
    card->Id = "motion." + motion.Id;
    card->StyleClass = "card";
    card->Focusable = true;
    card->OnClick = [this, index] { PlayFromStart(index); };
    card->OnSecondary = [this, index] {
        // On the selected card this switches the pause. On another card it selects that motion and
        // leaves the pause as it is, so a paused viewer stays paused at the new motion's start.
        if (index == m_Preview.MotionIndex)
            m_Preview.Paused = !m_Preview.Paused;
        else
            m_Preview.SelectMotion(index);
    };
    AddTitle(*card, motion.Name, fmt::format("{:.1f} s{}", motion.Seconds, motion.Loop ? " · loops" : ""), "hud-dim");
    auto* progress = card->Add(std::make_unique<ProgressWidget>());
    // Asked for anew whenever the bar needs its value. Only the selected motion has progress, and
    // the test for Seconds above 0 guards the division: 1.5 s into a motion of 6 s gives 0.25.
    progress->Get = [this, index] {
        const Motion* current = m_Preview.Current();
        const bool isPlaying = index == m_Preview.MotionIndex && current && current->Seconds > 0;
        return isPlaying ? std::clamp(m_Preview.Time / current->Seconds, 0.0f, 1.0f) : 0.0f;
    };
}

// SelectMotion restarts even the motion that is already selected, but doesn't touch the pause, so
// that is lifted here.
void Hangar::PlayFromStart(int index) {
    m_Preview.SelectMotion(index);
    m_Preview.Paused = false;
    LogGame("Hangar: playing {} on the {}", m_Preview.Current()->Name, TurntableClass().Name);
}
