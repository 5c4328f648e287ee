/*
 * Writes the Kyrell HUD's panel as lines of ImGui text, from the mission's clock down to the key
 * hints. DrawKyrellPanel opens the panel and calls the blocks in turn; a block reads the readouts
 * and prints through a few helpers that start a line, go on in it or add a bar. The place of a
 * text depends on the ImGui item before it, so the order of the calls is the layout. Blocks whose
 * readout is absent are left out, and the functions that draw them rely on that check.
 */
#include "Hud/KyrellHud.h"

#include "Combat/WeaponSystem.h"
#include "Controls/KyrellControlModel.h"
#include "Hud/ControlHints.h"
#include "Hud/NotePanel.h"
#include "Input/InputSystem.h"
#include "Mech/MechHeat.h"
#include "Mech/MechState.h"
#include "Missions/MissionText.h"
#include "UI/PaintContext.h"
#include "World/GroundSurfaces.h"

#include <fmt/format.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <numeric>

// The panel of texts, block by block.

namespace {

using Engine::UI::Rect;

// The value of HudPage() that adds the key hints; DrawKyrellHud leaves the panel out on page 2.
constexpr int kPageWithKeys = 1;
// These values are also keys: Shown compares them to find the palette's name for a colour. Two
// meanings must not share one value, and a new shade stays outside the palette until Shown knows
// it.
constexpr ImU32 kRed = IM_COL32(255, 90, 60, 255), kAmber = IM_COL32(255, 220, 90, 255);
constexpr ImU32 kGreen = IM_COL32(150, 235, 160, 220), kBlue = IM_COL32(110, 200, 255, 220);
constexpr ImU32 kOrange = IM_COL32(255, 170, 60, 230), kSteel = IM_COL32(170, 180, 200, 230);
constexpr ImU32 kGrey = IM_COL32(150, 150, 150, 200), kPlain = IM_COL32(235, 238, 245, 255);
constexpr ImU32 kHint = IM_COL32(191, 199, 214, 255);
// Indexed by AlertIndex, as are the words below, so both lists keep the same order.
constexpr ImU32 kAlertColors[] = {IM_COL32(79, 195, 247, 255), IM_COL32(255, 200, 70, 255), IM_COL32(255, 90, 74, 255)};
constexpr const char* kAlertWords[] = {"UNAWARE", "ALERTED", "ENGAGED"};

// An alert level outside 0..2 takes the nearest one, since the result goes straight into the
// arrays.
std::size_t AlertIndex(int alert) {
    return static_cast<std::size_t>(std::clamp(alert, 0, 2));
}

/// In the player's palette.
ImU32 Shown(ImU32 color) {
    // Matches by exact value, alpha included. Colours without a match, such as blue, grey and the
    // plain white, come back as they are.
    if (color == kGreen) return NoteColour(color, "good");
    if (color == kAmber || color == kOrange || color == kAlertColors[1]) return NoteColour(color, "warn");
    return color == kRed || color == kAlertColors[2] ? NoteColour(color, "danger") : color;
}

// The colour is pushed and popped around one text, so it can't leak into the next. The text goes
// out unformatted: a percent sign in a name or number stays as it is.
void Print(ImU32 color, const std::string& text) {
    ImGui::PushStyleColor(ImGuiCol_Text, Shown(color));
    ImGui::TextUnformatted(text.c_str());
    ImGui::PopStyleColor();
}
// The format is checked against its arguments at compile time, so it must be a literal or another
// constant.
template <typename... Arguments>
void Line(ImU32 color, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Print(color, fmt::format(format, std::forward<Arguments>(arguments)...));
}
template <typename... Arguments>
void MoreOnLine(ImU32 color, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    // Formatted before it is placed, because ContinueNoteLine wants the width of the text that
    // follows.
    const std::string text = fmt::format(format, std::forward<Arguments>(arguments)...);
    ContinueNoteLine(ImGui::CalcTextSize(text.c_str()).x);
    Print(color, text);
}
void Wrapped(ImU32 color, const std::string& text) {
    // ImGui counts the wrap position from the window's left edge, so the start of the content is
    // added to the width.
    ImGui::PushTextWrapPos(ImGui::GetWindowContentRegionMin().x + WidestNoteLine());
    Print(color, text);
    ImGui::PopTextWrapPos();
}
/// Further on in the line, in a column of its own where nothing stands there yet.
void AtColumn(float column, ImU32 color, const std::string& text) {
    // Columns are counted in letter sizes, so they grow with the font: column 14 at letters of 18
    // pixels starts 252 pixels from the window's left.
    const float start = ImGui::GetWindowPos().x + column * ImGui::GetFontSize();
    // The gap runs from the end of the last item to the column. If that item already ends at 300
    // pixels and the column starts at 252, the gap would be negative; the usual spacing takes its
    // place and the text moves on instead of overlapping.
    ContinueNoteLine(ImGui::CalcTextSize(text.c_str()).x,
                     std::max(start - ImGui::GetItemRectMax().x, ImGui::GetStyle().ItemSpacing.x));
    Print(color, text);
}

/// Aligned, it stands on a line of text.
void DrawHudBar(float share, ImU32 color, float width, bool aligned = false) {
    constexpr float kHeight = 10, kRow = 14, kLetters = 18; // pixels at that height of a line
    const float text = ImGui::GetTextLineHeight(), scale = text / kLetters, full = width * scale;
    // Has to come before the cursor is read, since it moves the cursor to the end of the current
    // line.
    if (aligned) ContinueNoteLine(full, ImGui::GetStyle().ItemSpacing.x);
    ImVec2 at = ImGui::GetCursorScreenPos();
    // Centres the bar in its line: 10 pixels in a line of 18 start 4 lower.
    if (aligned) at.y += std::max(0.0f, (text - kHeight * scale) / 2);
    ImDrawList& list = *ImGui::GetWindowDrawList();
    const float bottom = at.y + kHeight * scale;
    list.AddRectFilled(at, {at.x + full, bottom}, ImGui::GetColorU32(IM_COL32(0, 0, 0, 120)));
    list.AddRectFilled(at, {at.x + full * std::clamp(share, 0.0f, 1.0f), bottom}, ImGui::GetColorU32(Shown(color)));
    // Shapes in a draw list take no room in the layout. The dummy reserves it, and gives the next
    // text on the line an item to follow.
    ImGui::Dummy({full, aligned ? text : kRow * scale});
}

// ---- Movement ------------------------------------------------------------------------------------------------------

const char* JumpStateName(KyrellAction action) {
    // In the order of KyrellAction's values. A value beyond the list gives an empty text, as a
    // negative one does, which turns into a huge index.
    constexpr const char* kNames[] = {"",         "BALANCE...", "VERNIER", "RECOVERY...",
                                      "IGNITION", "BOOST",      "JUMP",    "AIRBORNE"};
    const auto index = static_cast<std::size_t>(action);
    return index < std::size(kNames) ? kNames[index] : "";
}

// One text and one bar, whichever control model is in use. The defaults are the ready state, a
// full green bar, so a caller may set the text alone.
struct Movement {
    std::string Text;
    ImU32 Color = kGreen;
    float Share = 1;
    ImU32 BarColor = kGreen;
};

/// Green to yellow to red as the burn goes on.
ImU32 BurnColor(float share) {
    const auto channel = [](float value) { return static_cast<int>(std::clamp(value, 0.0f, 255.0f)); };
    // Both branches meet at 0.5 in 255, 190, 60, so the colour doesn't jump. From there only green
    // falls, to 80 at a share of 1. The clamp keeps a channel from spilling into its neighbours in
    // the packed colour.
    if (share < 0.5f)
        return IM_COL32(channel(150 + 210 * share), channel(235 - 90 * share), channel(160 - 200 * share), 230);
    return IM_COL32(255, channel(190 - 220 * (share - 0.5f)), 60, 230);
}

Movement DescribeBoost(const KyrellControlModel& model) {
    const KyrellMoves& moves = model.Moves();
    // The bar is full at a BurnMemory of 2: 1.5 gives 0.75, and more than 2 stays full.
    const float burn = moves.Thrusters.BurnMemory, share = std::clamp(burn / 2, 0.0f, 1.0f);
    const float rate = model.BurnHeatRate();
    const ImU32 ramp = BurnColor(share);
    // Text and its colour differ from case to case; the bar shows the burn in all of them.
    const auto say = [&](std::string text, ImU32 color) { return Movement{std::move(text), color, share, ramp}; };
    // The first case that holds is shown, so the order is one of urgency. Sputtering stands before
    // the boost, which would otherwise hide it.
    if (moves.Thrusters.Sputtering) return say(fmt::format("SPUTTER  +{:.0f} heat/s", rate), kRed);
    if (moves.Action == KyrellAction::Boost) return say(fmt::format("BOOST  +{:.0f} heat/s", rate), ramp);
    if (moves.Flight.Thrusting)
        return say(fmt::format("{}  +{:.0f} heat/s", moves.Flight.Climbing ? "LIFT" : "BRAKE", rate), ramp);
    // Asked before the general test for an action below, which has only a fixed name to show and
    // neither the speed nor the call to step out.
    if (moves.InLandingRecovery())
        return say(fmt::format("LANDING {:.0f} m/s{}", moves.LandingSpeed,
                               moves.CanStepOut(model.Tuning()) ? "  step out!" : ""),
                   kRed);
    if (moves.Action != KyrellAction::Free) return say(JumpStateName(moves.Action), kRed);
    if (moves.HandOffLeft > 0) return say("RUN", kGreen);
    if (burn > 0) return say(fmt::format("Burn {:.1f} s", burn), ramp);
    return say("Boost ready", kGreen);
}

Movement DescribeVernier(const KyrellControlModel& model) {
    const KyrellMoves& moves = model.Moves();
    if (moves.Action != KyrellAction::Free) {
        const bool hops = moves.Action == KyrellAction::Hop;
        // The floor guards the division against an action without a length. The bar fills as
        // ActionTime falls: 0.3 of 1.2 gives 0.75.
        const float length = std::max(0.01f, moves.ActionLength);
        return {JumpStateName(moves.Action), hops ? kBlue : kRed, 1 - moves.ActionTime / length, hops ? kBlue : kRed};
    }
    // The wait shows only once the action itself is over, and its bar fills up towards the next
    // hop.
    if (const float left = moves.HopCooldown; left > 0) {
        const float full = std::max(0.01f, model.Tuning().HopCooldownSeconds);
        return {fmt::format("Vernier in {:.1f} s", left), kOrange, 1 - left / full, kOrange};
    }
    return {"Vernier ready"};
}

void DrawMovement(const KyrellHudInputs& inputs) {
    const ScreenReadouts& readouts = inputs.Readouts;
    const MechState& mech = *readouts.Mech;
    const KyrellControlModel& model = *readouts.Kyrell;
    const KyrellMoves& moves = model.Moves();
    constexpr float kKmh = 3.6f, kMoving = 0.5f;
    // Both speeds are turned from metres per second into km/h, so 10 reads 36. kMoving is compared
    // after that and thus means half a km/h.
    const float ground = mech.Velocity().Length() * kKmh, thrust = mech.DriftVelocity.Length() * kKmh;
    // One word for the movement, the first that fits. In the air and under thrust the speed is
    // that of the drift; on foot it is the mech's own velocity.
    if (mech.Airborne)
        Line(kAmber, "AIR  {:.0f} km/h", thrust);
    else if (thrust > kMoving)
        Line(kAmber, "THRUST  {:.0f} km/h", thrust);
    else if (model.IsRunning())
        Line(kAmber, "RUN  {:.0f} km/h  (heard x{:.1f})", ground, model.Requests().Detectability);
    else if (ground > kMoving)
        Line(kPlain, "WALK  {:.0f} km/h", ground);
    else
        Line(kPlain, "STAND");

    const Movement movement = model.IsModern() ? DescribeBoost(model) : DescribeVernier(model);
    // Both texts go on in the line of the speed; the bar then starts a line of its own.
    AtColumn(14, movement.Color, movement.Text);
    AtColumn(28, kPlain, fmt::format("{}{}", inputs.ViewLabel, mech.IsLow() ? "   crouched" : ""));
    DrawHudBar(movement.Share, movement.BarColor, 220);

    // A mech in the air shows its height over the ground below it, not over the zero of the map;
    // the bar for the landing can only appear once it is down.
    if (mech.Airborne)
        Line(kAmber, "ALT {:.1f} m   {:+.1f} m/s", mech.Position.y - mech.GroundHeight, mech.VerticalSpeed);
    else if (moves.InLandingRecovery())
        DrawHudBar(1 - moves.ActionTime / std::max(0.01f, moves.ActionLength), kRed, 220);
    if (!moves.Refusal.empty()) Line(kRed, "No hop: {}", moves.Refusal);
    if (mech.TwistLimitTimer > 0) Line(kRed, "Sight at the twist limit: the body is turning");
    // Surface 0 is ordinary ground and gets no line.
    if (mech.Ground.Surface > 0)
        Line(kRed, "GROUND: {}   speed x{:.2f}{}", SurfaceAt(mech.Ground.Surface).Label, mech.Ground.Speed,
             mech.StumbleTimer > 0 ? "   STUMBLE" : "");
}

// ---- Sight and weapons ---------------------------------------------------------------------------------------------

void DrawLock(const KyrellLockState& lock, const KyrellControlModel& model) {
    const KyrellLockTuning& tuning = model.Tuning().Lock;
    // Shows one of three states: something under the sight, nothing there, or a lock. The reason
    // why the guns hold comes after them and doesn't depend on which one it was.
    if (!lock.HasTarget()) {
        if (lock.Candidate) {
            // Out of range replaces the word for the alertness, but the colour still tells it.
            const std::size_t alert = AlertIndex(lock.Candidate->Alert);
            Line(kAlertColors[alert], "SIGHT  {}  {:.0f} m  {}", lock.Candidate->Label, lock.CandidateDistance,
                 lock.CandidateInRange ? kAlertWords[alert] : "OUT OF RANGE");
            Line(kPlain, "Lock range {:.0f} m{}", lock.LockRange, tuning.KfScaleRanges >= 0.5f ? " (KF scale)" : "");
        } else {
            Line(kPlain, "No target under the sight   (lock range {:.0f} m)", lock.LockRange);
        }
    } else if (lock.Locked) {
        const LockContact& target = *lock.Locked;
        const std::size_t alert = AlertIndex(target.Alert);
        Line(target.Destroyed ? kGrey : kAlertColors[alert], "LOCK  {}  {:.0f} m  {}", target.Label, lock.Distance,
             target.Destroyed ? "DESTROYED" : kAlertWords[alert]);
        // Counts down the time out of sight: with LockBreakSeconds at 3 and 1.2 seconds gone it
        // reads 1.8. A destroyed target has no countdown.
        if (!target.Destroyed && !lock.InSight)
            Line(kRed, "Lost: breaks in {:.1f} s", std::max(0.0f, tuning.LockBreakSeconds - lock.OutOfSightSeconds));
        const float most = tuning.CircleLockSpread;
        // Puts the spread on a scale from 0, the tightest at 1, to 1 at the widest. With a widest
        // of 3, a spread of 2 gives 0.5 and half a bar. If the tuning allows no spread, 0 avoids
        // the division by zero and the bar stays full.
        const float open = most > 1 ? (lock.CircleSpread - 1) / (most - 1) : 0;
        Line(kPlain, "Accuracy x{:.2f}{}", lock.CircleSpread, model.IsRunning() ? "  (running)" : "");
        DrawHudBar(1 - open, open < 0.05f ? kGreen : kOrange, 120, true);
        if (lock.LeadValid) MoreOnLine(kPlain, "  lead marked");
    }
    // The pointer may be null and the text may be empty; both mean that nothing holds the guns.
    if (lock.HoldText && *lock.HoldText)
        Line(kRed, "Guns hold: {}", lock.HoldText);
    else if (lock.AimAssist > 0)
        Line(kGreen, "Aim assist");
}

void DrawBlade(const WeaponMount& mount, const KyrellLockState& lock, bool lunges) {
    // Starts from the resting state; the phases of a swing below overwrite it, so a swing in
    // progress hides whether a target is in reach.
    std::string state = lock.MeleeReady ? "IN REACH: fire strikes" : "ready";
    ImU32 color = lock.MeleeReady ? kAmber : kGreen;
    if (mount.Phase == SwingPhase::WindUp) state = lunges ? "LUNGE" : "WIND-UP";
    if (mount.Phase == SwingPhase::Strike) state = "STRIKE";
    if (mount.Phase == SwingPhase::WindUp || mount.Phase == SwingPhase::Strike) color = kAmber;
    if (mount.Phase == SwingPhase::Recovery) {
        color = kRed;
        state = "RECOVERY";
        // The factor is named only when it makes hits worse: at 1.5 the line ends in "(hits on you
        // x1.5)".
        if (lock.DamageFactor > 1) state += fmt::format("  (hits on you x{:.1f})", lock.DamageFactor);
    }
    Line(color, "{}: {}", mount.Def.Name, state);
}

void DrawShield(const WeaponMount& mount, bool blocksByItself) {
    const ImU32 color = mount.ShieldHealth > 0 ? kSteel : kRed;
    Line(color, "{}: {:.0f} / {:.0f}{}", mount.Def.Name, mount.ShieldHealth, mount.Def.ShieldArmor,
         mount.ShieldHealth <= 0 ? "  BROKEN"
         : blocksByItself        ? "  (blocks by itself)"
                                 : "");
    // A shield defined without armour gets an empty bar instead of a division by zero.
    DrawHudBar(mount.Def.ShieldArmor > 0 ? mount.ShieldHealth / mount.Def.ShieldArmor : 0, color, 120, true);
}

void DrawGun(const WeaponMount& mount) {
    const WeaponDef& weapon = mount.Def;
    // Guns without a magazine: with a stock they count rounds, without one they only tell whether
    // they cool.
    if (weapon.Magazine <= 0) {
        if (weapon.Ammo > 0)
            Line(mount.AmmoLeft > 0 ? kGreen : kRed, "{}: {} rounds", weapon.Name, mount.AmmoLeft);
        else
            Line(kGreen, "{}: {}", weapon.Name, mount.Cooldown > 0 ? "cooling" : "ready");
        return;
    }
    const int magazines = WeaponSystem::MagazinesLeft(mount);
    // A gun with a magazine but an Ammo of 0 has no stock to run out: it names no magazines left
    // and is never called spent.
    const bool endless = weapon.Ammo <= 0;
    const bool reloads = WeaponSystem::IsReloading(mount);
    // Spent needs both the loaded magazine and the stock to be empty. With rounds loaded and no
    // magazine behind them the line says "(last)" instead.
    const bool spent = !endless && mount.Loaded <= 0 && magazines == 0;
    Line(reloads ? kOrange
         : spent ? kRed
                 : kGreen,
         "{}: {} / {} rounds{}", weapon.Name, mount.Loaded, weapon.Magazine,
         endless ? std::string()
                 : fmt::format(", {} magazine{} left{}", magazines, magazines == 1 ? "" : "s",
                               magazines == 0 && mount.Loaded > 0 ? "  (last)" : ""));
    if (reloads) {
        MoreOnLine(kOrange, "  Reloading {:.1f} s", mount.Cooldown);
        DrawHudBar(1 - mount.Cooldown / mount.Reload, kOrange, 220);
    } else if (spent) {
        MoreOnLine(kRed, "  OUT OF AMMUNITION");
    }
}

// Needs Lock and Kyrell to be set, for it reads both unchecked; DrawKyrellPanel calls it only when
// there is a lock state.
void DrawWeapons(const ScreenReadouts& readouts) {
    // The tuning holds its switches as numbers; from 0.5 up they count as on.
    const bool blocks = readouts.Kyrell->Tuning().Lock.ShieldAutoBlock >= 0.5f;
    for (const WeaponMount& mount : readouts.Mounts) {
        // The slot is used as an index into the sections' structure, hence the clamp.
        const auto section = static_cast<std::size_t>(std::clamp(mount.Slot, 0, MechSection::Count - 1));
        // A weapon on a lost section shows nothing but that loss. Without health readouts the
        // weapons are shown as if whole.
        if (readouts.Health && readouts.Health->Structure[section] <= 0) {
            Line(kRed, "{}: arm destroyed", mount.Def.Name);
            continue;
        }
        switch (mount.Def.Use()) {
        case WeaponUse::Blade:
            DrawBlade(mount, *readouts.Lock, readouts.Kyrell->Moves().LungeLeft > 0);
            break;
        case WeaponUse::Shield:
            DrawShield(mount, blocks);
            break;
        case WeaponUse::Gun:
            DrawGun(mount);
            break;
        case WeaponUse::None:
            break;
        }
    }
}

void DrawArmour(const ScreenReadouts& readouts) {
    const MechHealth& health = *readouts.Health;
    // Armour is kept by section and side, so the sum goes over two levels; structure has one value
    // for each section and takes the simpler sum below.
    const auto sum = [](const auto& sections) {
        float total = 0;
        for (const auto& sides : sections) total = std::accumulate(sides.begin(), sides.end(), total);
        return total;
    };
    const auto total = [](const auto& values) { return std::accumulate(values.begin(), values.end(), 0.0f); };
    // Shares of the whole mech, so a lost limb may hide in a good total. The floor of 1 guards
    // against a maximum of 0.
    const float armour = 100 * sum(health.Armour) / std::max(1.0f, sum(health.MaxArmour));
    const float structure = 100 * total(health.Structure) / std::max(1.0f, total(health.MaxStructure));
    const bool shutDown = readouts.Heat && !readouts.Heat->IsRunning();
    Line(armour < 30 || structure < 60 ? kRed : kGreen, "Armor {:.0f}%  Structure {:.0f}%{}", armour, structure,
         shutDown ? "  SHUT DOWN" : "");
    // What follows is about the last hit; without one the line ends here.
    if (!readouts.LastHitFacing) return;
    const auto& torso = health.MaxArmour[MechSection::CenterTorso];
    // Tells how thin the back is: a rear of 20 against a front of 80 reads 25%. It is shown only
    // after a hit from behind.
    const float share = 100 * torso[MechFacing::Rear] / std::max(1.0f, torso[MechFacing::Front]);
    MoreOnLine(kRed, "   last hit on your {}{}", FacingName(*readouts.LastHitFacing),
               *readouts.LastHitFacing == MechFacing::Rear ? fmt::format(" (rear armor {:.0f}% of the front)", share)
                                                           : std::string());
}

// ---- Sensors and squad ---------------------------------------------------------------------------------------------

void DrawSensors(const ScreenReadouts& readouts) {
    const SensorState& sensors = *readouts.Sensors;
    const KyrellSensorTuning& tuning = *readouts.SensorTuning;
    // Clamped because it indexes the jam timers; the mode itself is still used as it is for names
    // and comparisons.
    const auto mode = static_cast<std::size_t>(std::clamp(sensors.Mode, 0, SensorMode::Count - 1));
    const float range = SensorRange(sensors.Mode, sensors, tuning), density = sensors.HalvorneDensity;
    if (sensors.Mode == SensorMode::Off) {
        Line(kPlain, "SENSOR OFF   (visual {:.0f} m)", 1500.0f);
    } else if (sensors.JamSeconds[mode] > 0) {
        Line(kRed, "SENSOR {}  JAMMED {:.0f} s", SensorModeName(sensors.Mode), sensors.JamSeconds[mode]);
    } else {
        Line(kBlue, "SENSOR {}  x{:.1f}  {:.0f} m{}{}", SensorModeName(sensors.Mode),
             SensitivityFactor(sensors.Sensitivity, tuning), range,
             sensors.BoosterSeconds > 0 ? fmt::format("  BOOST {:.0f} s", sensors.BoosterSeconds) : std::string(),
             sensors.Mode == SensorMode::Sonar && sensors.Running ? "  (running: halved)" : "");
    }
    // Said only when density is present and the radar's range has come down to 0, so the pilot can
    // tell it from a sensor that finds nothing.
    const bool blind = sensors.Mode == SensorMode::Radar && range <= 0 && density > 0;
    MoreOnLine(kPlain, "   Halvorne {:.0f}%  HSD noise {:.0f} m{}", 100 * density, HalvorneNoise(density, tuning),
               blind ? "   RADAR BLIND" : "");

    const auto item = static_cast<std::size_t>(std::clamp(sensors.SelectedItem, 0, SupportItem::Count - 1));
    Line(kPlain, "ITEM {}  x{}", SupportItemName(sensors.SelectedItem), sensors.ItemsLeft[item]);
    const auto count = [&](const auto& condition) { return std::ranges::count_if(readouts.Contacts, condition); };
    // The two counts overlap: an unidentified contact that is on the sensors but out of sight is
    // in both, so they must not be added up. Destroyed contacts are in neither.
    const auto sensed = count([](const LockContact& c) { return !c.Destroyed && c.OnSensor && !c.InSight; });
    const auto unknown =
        count([](const LockContact& c) { return !c.Destroyed && (c.OnSensor || c.InSight) && c.Unidentified; });
    if (sensed > 0 || unknown > 0) MoreOnLine(kPlain, "   contacts on sensors {}, unknown {}", sensed, unknown);
}

void DrawSquadPanel(const MissionReadout& mission) {
    // Indexed by what the wingman is doing, 0 to 4. The clamp below has to follow when a colour is
    // added.
    constexpr ImU32 kTaskColors[] = {kBlue, kGreen, kAlertColors[1], kAlertColors[2], kAmber};
    ImGui::Separator();
    Line(kPlain, "SQUAD  {}   {}   {}", mission.SquadOrder, mission.SquadAvoids ? ">AVOID" : ">ATTACK",
         mission.SquadFree ? "WEAPONS FREE" : "HOLD FIRE");
    for (const WingmanReadout& wingman : mission.Wingmen) {
        const char* mark = wingman.Selected ? ">" : " ";
        // A lost wingman keeps his line, so the list doesn't shift, but has no bar, task or
        // contact.
        if (wingman.Lost) {
            Line(kGrey, "{} {}  DESTROYED", mark, wingman.Name);
            continue;
        }
        const auto task = static_cast<std::size_t>(std::clamp(wingman.Doing, 0, 4));
        Line(kTaskColors[task], "{} {}  {:<6}", mark, wingman.Name, wingman.TaskName);
        // Health is a share from 0 to 1; below 0.3 the bar turns red.
        DrawHudBar(wingman.Health, wingman.Health < 0.3f ? kRed : kGreen, 90, true);
        MoreOnLine(kPlain, " {}{}", wingman.State, wingman.GunsFree ? "" : "  (guns hold)");
        if (!wingman.Contact.empty())
            MoreOnLine(kAlertColors[AlertIndex(wingman.ContactAlert)], "  -> {} {:.0f} m", wingman.Contact,
                       wingman.ContactDistance);
    }
}

// ---- Keys ----------------------------------------------------------------------------------------------------------

std::vector<KeyHints> ListKeys(const ScreenReadouts& readouts) {
    const bool modern = readouts.Kyrell->IsModern();
    // One inner list is one group handed to DrawKeyHints. The first word is the name of an input
    // action, the second what it does. DrawKeys counts on the first two groups being those of
    // movement.
    std::vector<KeyHints> lines{
        {{"Drive", "walk / strafe / backstep"}, {"Aim", "sight and camera"}, {"Run", "run (hold)"}},
        {{"Vernier", modern ? "boost the stick's way, hold / feather (no stick: jump)" : "vernier backstep"},
         {"Crouch", "crouch"},
         {"Zoom", "zoom"},
         {"CenterTorso", "center torso"}},
        {{"FireGroup1", readouts.Lock ? "fire 1 (melee in reach)" : "fire 1"},
         {"FireGroup2", "fire 2"},
         {"FireGroup3", "melee swing"},
         {"ManualReload", "reload"},
         {"TargetNext", "target"},
         {"TargetPrevious", "back"}},
        {{"PowerMenu", "power (hold)"},
         {"CoolantFlush", "coolant"},
         {"Override", "override (hold)"},
         {"ToggleCamera", "camera"},
         {"HudPanel", "this panel"},
         {"Pause", "menu"}}};
    // Orders make sense only with someone to give them to.
    if (!readouts.Mission.Wingmen.empty())
        lines.push_back({{"OrderRadial", "orders (hold)"},
                         {"OrderAttack", "attack"},
                         {"OrderRally", "rally"},
                         {"OrderScatter", "scatter"},
                         {"OrderHalt", "halt"},
                         {"OrderRetreat", "retreat"},
                         {"OrderFireAtWill", "fire / hold"},
                         {"TeamNext", "wingman"}});
    if (readouts.Sensors)
        lines.push_back({{"CycleSensors", "sensors (hold: sensitivity)"},
                         {"SupportItem", "item (hold: next)"},
                         {"Map", "map"},
                         {"LaunchBattleCode", "launch code"}});
    else
        lines.push_back(
            {{"CycleSensors", "sensors (#121)"}, {"SupportItem", "support item (#121)"}, {"Map", "map (#121)"}});
    return lines;
}

/// In smaller letters than the rest.
void DrawKeys(const KyrellHudInputs& inputs, const NotePanel& panel) {
    // The size holds for what is printed after it, so it is set back at the end; the lines below
    // the keys stand in full size again.
    panel.SetLetters(0.875f);
    ImGui::PushStyleColor(ImGuiCol_Text, kHint);
    const std::vector<KeyHints> lines = ListKeys(inputs.Readouts);
    for (std::size_t i = 0; i < lines.size(); ++i) {
        // After the two groups of movement, gamepad players get the moves that no single button
        // stands for.
        if (i == 2 && inputs.Input.UsingPad)
            Wrapped(kHint, inputs.Readouts.Kyrell->IsModern()
                               ? "push the stick twice the same way: a short boost; LB + left stick down: back boost"
                               : "LB + left stick down: vernier backstep");
        DrawKeyHints(inputs.Input, lines[i]);
    }
    ImGui::PopStyleColor();
    panel.SetLetters(1);
}

} // namespace

Rect DrawKyrellPanel(const KyrellHudInputs& inputs) {
    // Mech and Kyrell must be set, as the blocks read them without a check; DrawKyrellHud returns
    // before the call when either is null.
    const ScreenReadouts& readouts = inputs.Readouts;
    constexpr float kRoomy = 1280; // pixels: on narrower pictures letters take a larger share
    // The share depends on the width first: under 1280 pixels it is 0.32 even when the middle is
    // free.
    const float widest = inputs.Context.ViewWidth < kRoomy ? 0.32f : inputs.MiddleFree ? 0.48f : 0.35f;
    // Made before the first text and kept until the end, because the helpers print into whichever
    // ImGui window is current.
    const NotePanel panel("##KyrellHud", inputs.Context, {12, 12}, {0, 0}, widest, inputs.Bottom);

    const MissionReadout& mission = readouts.Mission;
    if (mission.Running) {
        // The clock turns red in the last minute.
        Line(mission.Clock < 60 ? kRed : kAmber, "MISSION {}", FormatClock(mission.Clock));
        const std::string objective = "  " + mission.Objective;
        // The objective goes on behind the clock and may wrap, so it is placed by its full width
        // first and printed by Wrapped.
        ContinueNoteLine(ImGui::CalcTextSize(objective.c_str()).x);
        Wrapped(kAlertColors[2], objective);
    }
    DrawMovement(inputs);
    // The weapons depend on the lock state as well, since a blade shows whether its target is in
    // reach.
    if (readouts.Lock) {
        ImGui::Separator();
        DrawLock(*readouts.Lock, *readouts.Kyrell);
        DrawWeapons(readouts);
    }
    if (readouts.Health) DrawArmour(readouts);
    if (readouts.Sensors && readouts.SensorTuning) {
        ImGui::Separator();
        DrawSensors(readouts);
    }
    if (!mission.Wingmen.empty()) DrawSquadPanel(mission);

    // Needs both the option and the right page. The result also picks the words of the prompt
    // below, which names what the next press does.
    const bool hints = inputs.Hints && readouts.Kyrell->HudPage() == kPageWithKeys;
    if (hints) DrawKeys(inputs, panel);
    Line(kPlain, "{}   zoom {:.0f}x", readouts.ProfileName, readouts.Zoom);
    MoreOnLine(kPlain, "   {}", inputs.Input.PromptText({{"HudPanel", hints ? "hide the panel" : "key hints"}}));
    MoreOnLine(kPlain, "   (F6: next profile)");
    // Only for the mouse: with a gamepad in use a free pointer doesn't matter.
    if (!inputs.MouseCaptured && !inputs.Input.UsingPad) Line(kPlain, "Click to aim");
    return panel.Place();
}
