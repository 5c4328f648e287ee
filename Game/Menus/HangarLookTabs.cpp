/*
 * Builds the hangar's paint and motion lists from widgets whose callbacks act on the HangarHall. A
 * click on a scheme stores it in State and sets Dirty, so that the list is built again with the
 * new mark. The motion controls change the preview and the viewer directly and read them back
 * through getters, so they need no rebuild and save nothing. The callbacks hold the hall by
 * reference: it must outlive the widgets, and State must be set when a scheme is clicked.
 */
#include "Menus/HangarTabs.h"

#include "Mech/GameLog.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>

using namespace Engine::UI;

namespace {

// In the order of the "Speed" choices in BuildMotions, which use the index of one for the other.
constexpr float kSpeeds[] = {0.25f, 0.5f, 1};

/// From light to what the screen shows.
Engine::Color ToDisplay(const Engine::Color& color) {
    // Clamped first, because a negative base with a broken exponent gives no number. A channel of
    // 0.5 comes out as about 0.73.
    const auto encode = [](float channel) { return std::pow(std::clamp(channel, 0.0f, 1.0f), 1 / 2.2f); };
    return {encode(color.R), encode(color.G), encode(color.B), 1};
}

void DrawSwatch(PaintContext& context, const Rect& rect, const PaintScheme& scheme) {
    const float radius = 5 * context.Scale;
    context.Draw.FillRect(rect, ToDisplay(scheme.Hull), radius);
    // Drawn over the hull, so the order matters. On a swatch 64 wide the trim starts at about 39.7
    // and takes the last 24.3.
    context.Draw.FillRect({rect.X + rect.Width * 0.62f, rect.Y, rect.Width * 0.38f, rect.Height},
                          ToDisplay(scheme.Trim), radius);
    context.Draw.StrokeRect(rect, {1, 1, 1, 80 / 255.0f}, context.Scale, radius);
}

Widget* AddColumn(Widget& parent, float gap) {
    Widget* column = parent.AddChild(std::make_unique<Widget>(WidgetKind::Stack));
    column->Gap = gap;
    // Takes the spare room beside a swatch; BuildMotionCard sets it back to 0 for a card that lies
    // in the list itself.
    column->Grow = 1;
    return column;
}

/// A name on the left, and something short on the right.
void AddTitle(Widget& parent, std::string_view name, std::string_view note, std::string_view noteStyle) {
    Widget* row = AddHorizontalStack(parent);
    row->Gap = 10;
    AddText(*row, name, "text")->Grow = 1;
    if (!note.empty()) AddText(*row, note, noteStyle);
}

} // namespace

// ---- Paint ----

namespace {

void ApplyPaint(HangarHall& hall, const std::string& id) {
    // Set before the lookup, so an unknown id still reaches the turntable but isn't saved in
    // State.
    hall.PaintId = id;
    hall.Dirty = true;
    const PaintScheme* scheme = hall.Data.FindScheme(id);
    if (!scheme) return;
    hall.State->Paint = id;
    hall.Result.StateChanged = true;
    hall.Status = fmt::format("{} applied to the {}", scheme->Name, hall.Shown().Name);
    LogGame("Hangar: paint {} ({})", id, scheme->Name);
}

} // namespace

void BuildPaint(HangarHall& hall, Widget& list) {
    AddSeparator(list, "Paint schemes");
    if (hall.Data.Schemes.empty()) AddText(list, "No paint schemes (Assets/Hangar/Paint.json)", "hint");
    for (const PaintScheme& scheme : hall.Data.Schemes) {
        Widget* row = AddHorizontalStack(list, "card", "paint." + scheme.Id);
        row->Focusable = true;
        row->Gap = 14;
        // The id is copied, and so is the scheme for the painter below, so neither depends on the
        // table's entry later on.
        row->OnClick = [&hall, id = scheme.Id] { ApplyPaint(hall, id); };
        CustomWidget* swatch = AddCustom(*row, {});
        swatch->PreferredWidth = 64;
        swatch->PreferredHeight = 36;
        swatch->AlignSelf = Align::Centre;
        swatch->Painter = [scheme](PaintContext& context, const Rect& rect) { DrawSwatch(context, rect, scheme); };
        Widget* column = AddColumn(*row, 2);
        AddTitle(*column, scheme.Name, scheme.Id == hall.State->Paint ? "APPLIED" : "", "mech-label");
        AddText(*column, scheme.Note, "hint");
    }
    AddSeparator(list, "Markings");
    AddButton(list, "paint.decals", "Decals, emblems: not yet", {}, "button-row")->Enabled = false;
    AddText(list,
            "A scheme recolours the hull on the turntable and in the game; the trim is the swatch's second colour, for "
            "the day the shapes take two.",
            "hint");
}

// ---- Motions ----

namespace {

// The index must be a valid place in Preview.Motions, as Current() is used below without a check.
void PlayFromStart(HangarHall& hall, int index) {
    hall.Preview.SelectMotion(index);
    hall.Preview.Paused = false;
    LogGame("Hangar: playing {} on the {}", hall.Preview.Current()->Name, hall.Shown().Name);
}

void BuildMotionCard(HangarHall& hall, Widget& list, int index) {
    const Motion& motion = hall.Preview.Motions[static_cast<std::size_t>(index)];
    Widget* card = AddColumn(list, 4);
    card->Grow = 0;
    card->Id = "motion." + motion.Id;
    card->StyleClass = "card";
    card->Focusable = true;
    card->OnClick = [&hall, index] { PlayFromStart(hall, index); };
    card->OnSecondary = [&hall, index] {
        // On the current motion this switches the pause; on another card it selects that motion
        // and doesn't touch Paused itself.
        if (index == hall.Preview.MotionIndex)
            hall.Preview.Paused = !hall.Preview.Paused;
        else
            hall.Preview.SelectMotion(index);
    };
    AddTitle(*card, motion.Name, fmt::format("{:.1f} s{}", motion.Seconds, motion.Loop ? " · loops" : ""), "hud-dim");
    auto* progress = card->Add(std::make_unique<ProgressWidget>());
    progress->Get = [&hall, index] {
        const Motion* current = hall.Preview.Current();
        // Cards other than the current one show an empty bar. The test of Seconds keeps the
        // division from a zero length; 1.5 s into a motion of 6 s gives 0.25.
        const bool isPlaying = index == hall.Preview.MotionIndex && current && current->Seconds > 0;
        return isPlaying ? std::clamp(hall.Preview.Time / current->Seconds, 0.0f, 1.0f) : 0.0f;
    };
}

} // namespace

void BuildMotions(HangarHall& hall, Widget& list) {
    AddSeparator(list, fmt::format("{} · viewer", hall.Shown().Name));
    CheckboxWidget* spin = list.Add(std::make_unique<CheckboxWidget>());
    spin->Id = "motions.spin";
    spin->Label = "Spin";
    spin->Get = [&hall] { return hall.Viewer.Table.Spinning; };
    spin->Set = [&hall](bool on) { hall.Viewer.Table.SetSpin(on); };

    // The slider ends one step short of 360, at 345, because a whole turn is the same facing as 0.
    constexpr float kStep = 15;
    AddSlider(
        list, "motions.facing", "Facing", 0, 360 - kStep, kStep,
        [&hall] {
            // A hair less than no turn would be nearly a whole one.
            const float turn = hall.Viewer.View.Yaw - hall.Viewer.Table.TargetYaw();
            // Rounding has to come before wrapping: a turn of -0.001 becomes 0 here, but wrapped
            // first it would put the slider near its far end.
            return WrapTurn(std::round(turn * 100) / 100);
        },
        [&hall](float value) {
            // The reverse of the getter: facing is the view's yaw less the table's, so the table's
            // yaw is the view's less the facing. A value of 92 snaps to 90, and with the view at
            // 180 the table goes to 90.
            hall.Viewer.Table.SnapTo(hall.Viewer.View.Yaw - WrapTurn(std::round(value / kStep) * kStep));
        },
        [](float value) {
            const float turn = WrapTurn(std::round(value));
            const int facing = FacingAt(0, turn, 0.5f);
            return facing >= 0 ? std::string(TurntableFacingName(facing)) : fmt::format("{:.0f}°", turn);
        });
    AddChoice(
        list, "motions.speed", "Speed", {"0.25x", "0.5x", "1x"},
        [&hall] {
            const auto isNear = [&hall](float speed) { return std::abs(hall.Preview.Speed - speed) < 0.001f; };
            // A speed that matches none of the three shows as 0.25x.
            return isNear(kSpeeds[2]) ? 2 : isNear(kSpeeds[1]) ? 1 : 0;
        },
        [&hall](int choice) { hall.Preview.Speed = kSpeeds[std::clamp(choice, 0, 2)]; });
    AddToggle(list, "motions.loop", "Loop", &hall.Preview.Loop);
    AddText(list,
            hall.Info.PadPrompts
                ? "A plays a motion (again: from the start), X pauses it; Y turns the mech to the next facing."
                : "Enter plays a motion (again: from the start), P or Delete pauses it; V turns the mech to the next "
                  "facing.",
            "hint");

    // Starts empty, so the first group gets its heading too. A heading is added at each change of
    // group, so motions of one group must lie side by side in the catalogue or it would appear
    // twice.
    std::string_view group;
    for (int i = 0; i < static_cast<int>(hall.Preview.Motions.size()); ++i) {
        const Motion& motion = hall.Preview.Motions[static_cast<std::size_t>(i)];
        if (motion.Group != group) AddSeparator(list, group = motion.Group);
        BuildMotionCard(hall, list, i);
    }
    AddText(list,
            "The motions play in place on the turntable (walking is a treadmill) with the weapons dry: nothing leaves "
            "the muzzle, nothing is saved, and the turntable keeps turning as you set it.",
            "hint");
}
