/*
 * Fills the option list for the open tab, giving each row a reference to the player's value, so
 * that rows read and write the settings directly. BuildList picks the page by the tab in the
 * shared state and hands the game's own pages a callback that raises the settings request, while
 * sound, display and graphics get rows without one. WatchDevices compares a snapshot of the window
 * or pads with the last one and marks the page dirty when they differ, which asks for a new build.
 * The conditions gathered during a build are evaluated afterwards by EnableRows. The game's pages
 * need non-null settings in the context, and those settings must outlive the rows.
 */
#include "Menus/OptionsPages.h"

#include "Hud/HudPalette.h"
#include "Input/Window.h"
#include "Mech/GameLog.h"
#include "Menus/GameSettingsFile.h"
#include "Menus/PadOutline.h"

#include <algorithm>

// The pages that edit the game's own settings, row by row.

using namespace Engine::UI;

namespace {

// The value is the reach to either side, hence the double sign: 35 reads "±35°".
std::string FormatCone(float value) {
    return fmt::format("±{:.0f}°", value);
}

// Expects centimetres, so rows that keep metres must pass a scale of 100. The plus flag in the
// format keeps the direction visible: 5 reads "+5 cm" and -12 reads "-12 cm".
std::string FormatCentimetres(float value) {
    return fmt::format("{:+.0f} cm", value);
}

} // namespace

// The list must come in empty, since rows are only added here. The conditions of the previous
// build go first, or EnableRows would go on evaluating rows that this page doesn't have.
void OptionsPages::BuildList(Widget& list) {
    m_Conditions.clear();
    // The row builders are locals and end with this call. The widgets keep copies of the callback,
    // which holds only the pages object, so it still works when a value changes later.
    OptionsRows rows(list, m_Conditions, [this] { m_State.Requests.SettingsChanged = true; });
    OptionsRows engineRows(list, m_Conditions); // the engine follows its records by itself
    switch (m_State.Tab) {
    case TabGame:
        return BuildGame(rows);
    case TabGameplay:
        return BuildGameplay(rows);
    case TabControls:
        return BuildControls(rows);
    case TabController:
        return BuildController(rows);
    case TabCamera:
        return BuildCamera(rows);
    case TabHud:
        return BuildHud(rows);
    case TabAccessibility:
        return BuildAccessibility(rows);
    case TabAudio:
        return BuildAudio(engineRows);
    case TabDisplay:
        return BuildDisplay(engineRows);
    case TabGraphics:
        return BuildGraphics(engineRows);
    case TabAi:
        return BuildAi(rows);
    // The keybindings tab has no case and ends here too, with no rows added: its page is built
    // elsewhere.
    default:
        return;
    }
}

// Only the fields that matter to the open tab are filled; the others keep their defaults. A
// resized window therefore causes no rebuild on the camera page. Changing tabs can itself change
// the snapshot: going from the camera to the controller tab without a pad takes the pad count from
// -1 to 0.
OptionsPages::Devices OptionsPages::LookAtDevices() const {
    Devices devices;
    if (const Engine::Window* window = m_State.Context.Window; window && m_State.Tab == TabDisplay) {
        devices.Width = window->GetWidth();
        devices.Height = window->GetHeight();
        devices.Fullscreen = window->IsFullscreen();
    }
    if (m_State.Tab == TabController) {
        devices.PadCount = m_State.Context.PadCount;
        devices.PadStyle = m_State.Context.PadStyle;
        devices.PadName = m_State.Context.PadName;
    }
    return devices;
}

// The new snapshot is stored along with raising the flag, so one change asks for one rebuild and
// not for one in every later call. BuildController also reads the stored snapshot, to decide
// whether to log.
void OptionsPages::WatchDevices() {
    if (Devices devices = LookAtDevices(); devices != m_Devices) {
        m_Devices = std::move(devices);
        m_State.Dirty = true;
    }
}

// Sets the state both ways, so a row comes back as soon as its condition holds again. The
// conditions read live values, which is why this has to run again after a change and not just
// after a build. A row that no longer exists gives null and is passed over without asking its
// condition.
void OptionsPages::EnableRows() {
    for (const OptionsRows::Condition& condition : m_Conditions)
        if (Widget* row = condition.Row.Get()) row->Enabled = condition.Holds();
}

void OptionsPages::BuildGame(OptionsRows& rows) {
    rows.Section("@options.section.camera");
    // The share is kept as 0 to 1 and shown as 0 to 100. The accessibility page edits the same
    // value through a row with another id.
    rows.Percent("opt.shake", "@options.cameraShake", 0, 100, 5, m_State.Context.Settings->CameraShake);
    rows.Hint("More in the Accessibility tab: flash reduction, hold instead of toggle, text size.");
    // The jump goes through OnJump, which the owner has to set before a button is pressed: calling
    // an empty std::function throws.
    rows.Button("opt.toAccessibility", "Open Accessibility", [this] { OnJump(TabAccessibility); });
    rows.Section("Start");
    AddToggle(rows.List(), "opt.skipIntros", "Skip the intro cards", &m_State.Context.Settings->SkipIntros);
}

void OptionsPages::BuildGameplay(OptionsRows& rows) {
    GameplayOptions& gameplay = m_State.Context.Settings->Options.Gameplay;
    rows.Section("Difficulty");
    // The pick handler runs after the new index has been written, so the log names the tier just
    // chosen. It captures the reference to the settings, not a copy, and runs long after this
    // function has returned.
    rows.Choice("opt.difficulty", "Difficulty", {"Easy", "Normal", "Hard"}, gameplay.Difficulty,
                [&gameplay] { LogGame("Options: difficulty {}", DifficultyName(gameplay.Difficulty)); });
    rows.Hint("The enemy pilot's tier: its aim, reaction time, how it holds a laser and how readily it takes cover. "
              "The mechs never change. Applies to the enemies in the field and the next ones; --difficulty= overrides "
              "it for one run.");

    rows.Section("Aiming and weapons");
    rows.Toggle("opt.aimAssist", "Aim assist (pad)", gameplay.AimAssist);
    rows.Hint("Not yet: a stub, saved. KF-Modern's soft assist near a lockable enemy is the profile's own rule.");
    rows.Toggle("opt.autoReload", "Auto-reload", gameplay.AutoReload);
    rows.Hint("On: an empty magazine reloads by itself. Off: it waits for the reload key (R under the Kyrell-style "
              "profiles; a profile without one reloads by itself).");
    // The stored value is the position in this list: 0 leaves it to the profile, 1 is always, 2 is
    // never. Reordering the labels would change what a stored number means, here and in the other
    // choice rows.
    rows.Choice("opt.fireLocked", "Fire only when locked", {"The profile's rule", "Always", "Never"},
                gameplay.FireOnlyWhenLocked);
    rows.Hint("Under the Kyrell-style profiles: the profile's rule (KF-Faithful needs a lock, KF-Modern fires free), "
              "or your own. Classic always fires free.");

    rows.Section("Missions");
    rows.Choice("opt.missionStart", "Mission start", {"Full", "Short", "Off"}, gameplay.MissionStart);
    rows.Hint("Missions open in the dark cockpit with the briefing on the main screen. Full: the whole startup "
              "sequence at launch (about 7.5 s; retries and restarts use the short one). Short: 3 s, displays and "
              "actuators only. Off: no startup, the cockpit lit.");

    rows.Section("Help");
    rows.Toggle("opt.tutorialHints", "Tutorial hints", gameplay.TutorialHints);
    rows.Hint("Saved for the tutorial, which isn't written yet. The HUD's key hints are in the HUD tab.");

    rows.Section("Control profile");
    // This is the profile in play, which can differ from the chosen one that the controls page
    // shows.
    rows.Text(m_State.Context.Profiles.empty() ? "No control profiles" : "Active: " + m_State.Context.ProfileName);
    rows.Button("opt.toControls", "Open Controls", [this] { OnJump(TabControls); });
}

// Gives null without profiles, which also keeps the clamp from getting an upper bound of -1.
// Otherwise an index out of range lands on the nearest profile: with three profiles, 5 gives the
// last and -1 the first. The pointer leads into the context's vector, so it must not be kept
// beyond the build, as the context is filled anew for every frame.
const OptionsMenuContext::Profile* OptionsPages::ChosenProfile() const {
    const int count = static_cast<int>(m_State.Context.Profiles.size());
    if (count == 0) return nullptr;
    return &m_State.Context.Profiles[static_cast<std::size_t>(std::clamp(m_State.Context.ChosenProfile, 0, count - 1))];
}

void OptionsPages::BuildControls(OptionsRows& rows) {
    rows.Section("Control profile");
    if (const OptionsMenuContext::Profile* chosen = ChosenProfile()) {
        std::vector<std::string> names;
        for (const OptionsMenuContext::Profile& profile : m_State.Context.Profiles) names.push_back(profile.Name);
        // The distance from the start of the vector gives back the index after clamping, which may
        // differ from the number in the context.
        const int index = static_cast<int>(chosen - m_State.Context.Profiles.data());
        // The pick isn't written to the settings but left as a request for the game. Until that is
        // taken, the row shows the requested index, otherwise the one from the time of the build.
        // The index is captured by value because the pointer to the profile may not last. This
        // overload doesn't call the change callback, so SettingsChanged stays as it was, and the
        // final argument lets the choice wrap round at its ends.
        rows.Choice(
            "opt.controlProfile", "Profile", std::move(names),
            [this, index] { return m_State.Requests.Profile.value_or(index); },
            [this](int picked) {
                // The hint beneath the row describes a single profile, so the page has to be built
                // again to follow the pick. It shows the new description once the context carries
                // the new choice.
                m_State.Requests.Profile = picked;
                m_State.Message.clear();
                m_State.Dirty = true;
            },
            true);
        rows.Hint(chosen->Description);
    } else {
        rows.Hint("No control profiles (Assets/Controls/Profiles.json)");
    }
    rows.Hint("F6 in the game cycles the profiles. Classic is the approved walking tank; the others are prototypes to "
              "compare.");
    rows.Hint("The keys and buttons of the active profile: the Keybindings tab.");
    rows.Button("opt.toKeybindings", "Open Keybindings", [this] { OnJump(TabKeybindings); });
}

void OptionsPages::BuildController(OptionsRows& rows) {
    // Both are required: a count without a pad state, or a state with a count of zero, gives the
    // page for no controller.
    const bool hasPad = m_State.Context.PadCount > 0 && m_State.Context.Pad;
    const std::string& name = m_State.Context.PadName;
    // The page is built again for many reasons, a pick elsewhere among them, so the log line is
    // written only when the devices differ from those last logged. The empty optional is unequal
    // to any snapshot, which makes the first build log.
    if (m_LoggedPad != m_Devices) {
        m_LoggedPad = m_Devices;
        LogGame("Options: controller page: {}, {} pad(s), {}{}",
                hasPad ? PadStyleName(m_State.Context.PadStyle) : "no controller", m_State.Context.PadCount,
                m_State.Context.PadInput, hasPad && !name.empty() ? fmt::format(", \"{}\"", name) : "");
    }

    rows.Section("Controller");
    Widget* row = AddHorizontalStack(rows.List());
    row->Gap = 18;
    CustomWidget* picture = AddCustom(*row, "opt.controllerOutline", "row");
    picture->PreferredWidth = 390;
    picture->PreferredHeight = 260;
    // Runs whenever the picture is painted, long after the build, so it reads the pad's state,
    // style and count from the context each time instead of capturing the locals above. A captured
    // pad pointer could be stale by then, and the outline wouldn't follow the buttons.
    picture->Painter = [this](PaintContext& context, const Rect& rect) {
        DrawPadOutline(context.Draw, rect, m_State.Context.PadStyle,
                       m_State.Context.PadCount > 0 ? m_State.Context.Pad : nullptr, context.Theme.ColorOrWhite("text"),
                       context.Theme.ColorOrWhite("accent"), context.Scale);
    };
    // The row takes ownership of the new column and hands back a plain pointer, used here only to
    // set it up and fill it.
    Widget* column = row->AddChild(std::make_unique<Widget>(WidgetKind::Stack));
    column->Gap = 6;
    column->Grow = 1;
    // A second builder puts the texts in the column beside the picture, while `rows` goes on
    // adding below both. It needs no change callback because it adds nothing that can be edited.
    OptionsRows texts(*column, m_Conditions);
    if (hasPad) {
        texts.Text(PadStyleName(m_State.Context.PadStyle));
        if (!name.empty()) texts.Hint(name);
        const int count = m_State.Context.PadCount;
        // One pad reads "1 controller connected", three read "3 controllers connected".
        texts.Hint(fmt::format("{} connected", count == 1 ? "1 controller" : fmt::format("{} controllers", count)));
        texts.Hint(fmt::format("Input: {}", m_State.Context.PadInput));
        texts.Hint("Press buttons, pull the triggers and move the sticks: the outline lights up with what the game "
                   "receives.");
    } else {
        texts.Text("No controller");
        texts.Hint("Plug in a gamepad: it is picked up while the game runs.");
        texts.Hint(fmt::format("Input: {}", m_State.Context.PadInput));
    }
    rows.Hint("The outline is the style of the last pad used (Xbox-style, PlayStation-style or generic), not a picture "
              "of the exact model.");
    rows.Hint("The stick's dead zone and sensitivity are in the Camera tab; the buttons in Keybindings.");
}

void OptionsPages::BuildCamera(OptionsRows& rows) {
    CameraOptions& camera = m_State.Context.Settings->Options.Camera;
    // Without a current profile the defaults of CameraTuning stand in. The rows below copy these
    // numbers when they are built, so a change of profile shows only after a rebuild.
    const CameraTuning profile = m_State.Context.Camera.value_or(CameraTuning());
    const std::string name = m_State.Context.ProfileName.empty() ? "the profile" : m_State.Context.ProfileName;

    rows.Section("Chase camera");
    // Override rounds to multiples of the step but doesn't clamp, so the limits of these rows have
    // to be multiples of their step. A minimum of 52 with a step of 5 could otherwise store 50.
    rows.Override("opt.chaseFov", "Field of view", 50, 100, 1, camera.ChaseFov, profile.Fov, FormatDegrees);
    rows.Override("opt.chaseDistance", "Distance behind the cockpit", 8, 40, 0.5f, camera.Distance, profile.Distance,
                  FormatMeters);
    rows.Override("opt.chaseHeight", "Height above the cockpit", 2, 15, 0.5f, camera.Height, profile.Height,
                  FormatMeters);
    rows.Hint(fmt::format("{} sets {:.0f}°, {:.1f} m back and {:.1f} m up; the camera still pulls in at walls. Reset "
                          "puts the profile's numbers back.",
                          name, profile.Fov, profile.Distance, profile.Height));
    rows.Toggle("opt.idleOrbit", "Orbit while standing", camera.IdleOrbit);
    rows.Hint("Standing still in the chase view, the mouse or the right stick swings the camera all the way round your "
              "unit instead of turning the torso; moving again brings it back behind you. Bracing keeps the aim.");

    rows.Section("Cockpit camera");
    rows.Override("opt.cockpitFov", "Field of view", 60, 110, 1, camera.CockpitFov, profile.CockpitFov, FormatDegrees);
    // The settings and the profile hold metres and the slider shows centimetres, so the limits are
    // multiplied by 100 and the same scale is passed on. Showing 12 stores 0.12.
    rows.Override("opt.headForward", "Head forward", -0.3f * 100, 0.3f * 100, 1, camera.HeadForward,
                  profile.CockpitHeadForward, FormatCentimetres, 100);
    rows.Override("opt.headUp", "Head up", -0.2f * 100, 0.2f * 100, 1, camera.HeadUp, profile.CockpitHeadUp,
                  FormatCentimetres, 100);
    rows.Override("opt.lookCone", "Look-around cone", 10, 90, 5, camera.LookCone, profile.CockpitLookCone, FormatCone);
    rows.Choice("opt.freeLook", "Free look key", {"Tap toggles, hold holds", "Hold only", "Tap toggles only"},
                camera.FreeLook);
    rows.Override("opt.lookYaw", "Look around: turn (interior)", 60, 150, 5, camera.LookYaw, profile.CockpitLookYaw,
                  FormatCone);
    rows.Override("opt.lookUp", "Look around: up (interior)", 20, 80, 5, camera.LookUp, profile.CockpitLookUp,
                  FormatDegrees);
    rows.Override("opt.lookDown", "Look around: down (interior)", 30, 85, 5, camera.LookDown, profile.CockpitLookDown,
                  FormatDegrees);
    rows.Choice("opt.padFreeLook", "Free look (pad)",
                {"Hold View (a tap switches the camera)", "Hold the right stick's click", "Off"}, camera.PadFreeLook);
    rows.Hint(
        "Hold L (or the pad's button) to look round the cockpit. In the Cyclops's monitor cockpit the head turns "
        "over the shoulder, up to the overhead panel and down to your own chest, hands and pedals; the plain view "
        "keeps the cone.");
    rows.Choice("opt.lensEffects", "Lens effects", {"Full", "Reduced (half, no ice)", "Off"}, camera.LensEffects);
    rows.Hint(
        "Rain, mist, frost and mud on the cockpit's lens or glass. Reduced: half as much and no ice; the readable "
        "middle is kept clear either way. K cleans the lens.");

    rows.Section("Aim");
    rows.Toggle("opt.invertMouse", "Invert pitch (mouse)", camera.InvertMouse);
    rows.Toggle("opt.invertPad", "Invert pitch (pad)", camera.InvertPad);
    rows.Factor("opt.mouseSens", "Mouse sensitivity", 0.25f, 3, 0.05f, camera.MouseSensitivity);
    rows.Factor("opt.padSens", "Pad sensitivity", 0.25f, 3, 0.05f, camera.PadSensitivity);
    // Kept as a share, 0.05 to 0.4. The lower limit means that this row can't turn the dead zone
    // off.
    rows.Percent("opt.padDeadZone", "Stick dead zone", 5, 40, 1, camera.PadDeadZone);
    rows.Hint("Times the profile's own aim sensitivities. The dead zone is the engine's: of the stick's travel, round "
              "the centre.");
}

// Serves both the HUD and the accessibility page, which pass different ids for rows that edit the
// same value.
void OptionsPages::AddPaletteRow(OptionsRows& rows, std::string_view id) {
    HudOptions& hud = m_State.Context.Settings->Options.Hud;
    std::vector<std::string> labels;
    // The labels are added in palette order, so that the row's index is the palette's index and
    // can be stored without a table.
    for (int index = 0; index < static_cast<int>(kHudPaletteNames.size()); ++index)
        labels.emplace_back(HudPaletteLabel(index));
    rows.Choice(id, "Colour-blind palette", std::move(labels), hud.Palette, [&hud] {
        hud.SavedPalette.reset(); // the player's own choice is for keeps
        LogGame("Options: HUD palette {}", HudPaletteName(hud.Palette));
    });
}

void OptionsPages::BuildHud(OptionsRows& rows) {
    HudOptions& hud = m_State.Context.Settings->Options.Hud;
    rows.Section("@options.section.hud");
    // Size and opacity pass a unit of 5, so they are stored in steps of five percent: 88 becomes
    // 90 and is kept as 0.9. The other percent rows use the default unit of 1.
    rows.Percent("opt.hudScale", "HUD size", 75, 125, 5, hud.Scale, 5);
    rows.Percent("opt.hudOpacity", "HUD opacity", 40, 100, 5, hud.Opacity, 5);
    rows.Toggle("opt.hints", "Key hints", hud.Hints);
    rows.Toggle("opt.hitMarkers", "Hit markers", hud.HitMarkers);
    rows.Toggle("opt.damageNumbers", "Damage numbers", hud.DamageNumbers);
    rows.Hint("Hit markers: your hits on the reticle and the hit direction indicators. Damage numbers: the hit line "
              "under the sight.");

    rows.Section("Colours");
    AddPaletteRow(rows, "opt.palette");
    rows.Hint("The HUD's and the cockpit displays' alert colours: enemies, friendlies, the armour facings, the "
              "warnings. The menus follow with a safe palette.");

    rows.Section("Cockpit");
    rows.Toggle("opt.diegetic", "Cockpit screens carry the HUD", hud.Diegetic);
    rows.Hint("In the Cyclops's monitor cockpit the screens, gauges and lamps are the HUD. Off: the usual overlay in "
              "the cockpit view.");
    rows.Choice("opt.reticle", "Reticle style", {"Standard", "Dot (not yet)", "Cross (not yet)"}, hud.Reticle);
    rows.Hint("Only the standard reticle is drawn yet; the choice is saved.");
}

void OptionsPages::BuildAccessibility(OptionsRows& rows) {
    AccessibilityOptions& options = m_State.Context.Settings->Options.Accessibility;
    rows.Section("Motion and flashing");
    // The same share as on the game page, under its own id. Both rows read it by reference, so a
    // change made on one page shows on the other without any copying.
    rows.Percent("opt.shake2", "@options.cameraShake", 0, 100, 5, m_State.Context.Settings->CameraShake);
    rows.Hint("0% removes every camera shake: footsteps, hits, recoil, the vernier hop.");
    rows.Toggle("opt.flashReduction", "Flash reduction", options.FlashReduction);
    rows.Hint("The cockpit's warning lamps and the heat warning stay lit instead of blinking; hit flashes are dimmed.");

    rows.Section("Hold instead of toggle");
    rows.Toggle("opt.holdBrace", "Brace while held", options.HoldBrace);
    rows.Toggle("opt.holdCrouch", "Crouch while held", options.HoldCrouch);
    rows.Toggle("opt.holdZoom", "Zoom while held", options.HoldZoom);
    rows.Hint("The keys toggle by default: press once to brace, again to stand. Held: braced, crouched or zoomed only "
              "while the key is down.");

    rows.Section("Text and colour");
    // The index is stored, not the size: 0 is small, 1 normal and 2 large. The percentages in the
    // hint are plain text and have to be kept in step by hand.
    rows.Choice("opt.textSize", "Text size", {"Small", "Normal", "Large"}, options.TextSize);
    rows.Hint("The menus and the HUD: 85%, 100% or 120%.");
    // Its own id tells this row from the one on the HUD page; picking here has the same effects,
    // the reset of the saved palette included.
    AddPaletteRow(rows, "opt.palette2");
    rows.Hint("The same palette row as the HUD tab's.");

    rows.Section("Subtitles");
    rows.Toggle("opt.subtitles", "Subtitles", options.Subtitles);
    rows.Hint("No voice yet: the choice is saved for when there is.");
}
