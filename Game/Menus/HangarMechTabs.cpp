/*
 * Builds the hangar's mech, loadout and armour lists. A click on a mech card shows the class on
 * the turntable and, when it is unlocked, takes it into the bay; the other two lists deal with the
 * class on the turntable. Choices go into State at once, and Result.StateChanged reports that
 * there is something to keep. Texts are fixed when a list is built, so picking a chassis or
 * opening an armoury sets Dirty, while sliders and choices read their values through getters.
 * State must be set while the lists are built and while their callbacks run.
 */
#include "Menus/HangarTabs.h"

#include "Combat/HangarLoadout.h"
#include "Mech/CockpitDef.h"
#include "Mech/GameLog.h"
#include "Menus/CockpitCard.h"
#include "Menus/HangarTexts.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>

using namespace Engine::UI;

namespace {

/// A card that can be focused and picked; its lines lie below one another.
Widget* AddCard(Widget& list, std::string id) {
    Widget* card = list.AddChild(std::make_unique<Widget>(WidgetKind::Stack));
    card->Id = std::move(id);
    card->StyleClass = "card";
    card->Focusable = true;
    card->Gap = 2;
    return card;
}

/// As the settings call them, in the order of the MechSections.
constexpr const char* kArmourSections[] = {"head",    "centerTorso", "leftTorso", "rightTorso",
                                           "leftArm", "rightArm",    "legs"};

} // namespace

// ---- Mechs ----

namespace {

// A locked class, or one that is in the bay already, only changes the status line: nothing is
// stored or reported. Otherwise State keeps the class by name, while the caller gets its index
// through PickedClass.
void PickChassis(HangarHall& hall, int index, bool unlocked, const std::string& name) {
    // Tested first, so a locked class that is in the bay is reported as locked.
    if (!unlocked) {
        const std::string_view rule = hall.Data.ChassisRuleText(name);
        hall.Status = fmt::format("The {} is locked: {}. Not yet.", name, rule);
        LogGame("Hangar: the {} is locked ({})", name, rule);
        return;
    }
    if (index == hall.BayClass) {
        hall.Status = fmt::format("The {} is in the bay already", name);
        return;
    }
    hall.BayClass = index;
    hall.State->Mech = name;
    hall.Result.PickedClass = index;
    hall.Result.StateChanged = true;
    hall.Status = fmt::format("The {} is yours: it flies the next mission", name);
    LogGame("Hangar: picked the {}", name);
    // Moves the "IN THE BAY" mark, which BuildMechCard writes as plain text, to the new card.
    hall.Dirty = true;
}

void BuildMechCard(HangarHall& hall, const Screen& screen, Widget& list, int index) {
    const MechClass& mechClass = hall.Info.Classes[static_cast<std::size_t>(index)];
    // Worked out when the card is built and kept by the click handler, so new campaign progress
    // shows only after the list is built again.
    const bool unlocked = hall.Data.IsChassisUnlocked(mechClass.Name, hall.State->MissionsCompleted);
    const char* dim = unlocked ? "hud-dim" : "hint";
    Widget* card = AddCard(list, fmt::format("mech.{}", index));
    const auto show = [&hall, index] {
        // Showing a class again would fetch its mounts anew and close the armoury lists that are
        // open, so the class already on the turntable is left alone.
        if (index != hall.ShownClass) hall.ShowOnTurntable(index);
    };
    card->OnFocus = [&screen, show] {
        // Focus turns the turntable to this class only when the screen reports it as chosen; a
        // click does so in either case. The screen is held by reference and must outlive the card.
        if (screen.IsFocusChosen()) show();
    };
    // The name is copied, because mechClass leads into Info, which is handed in anew each frame.
    // Showing comes before picking, so a locked class can still be looked at.
    card->OnClick = [&hall, index, unlocked, show, name = mechClass.Name] {
        show();
        PickChassis(hall, index, unlocked, name);
    };

    Widget* title = AddHorizontalStack(*card);
    title->Gap = 10;
    AddText(*title, mechClass.Name, unlocked ? "text" : "hint")->Grow = 1;
    const bool inBay = index == hall.BayClass;
    // The bay comes before the lock: a locked class that the game plays reads "IN THE BAY".
    AddText(*title, inBay ? "IN THE BAY" : unlocked ? "" : "LOCKED", inBay ? "mech-label" : "hint");
    AddText(*card,
            fmt::format("{:.3g} m · {:.0f} t · {:.0f} km/h · turn {:.0f}°/s · twist {:.0f}°/s", mechClass.Height,
                        mechClass.Mass, mechClass.TopSpeedKmh, mechClass.LegTurnRate, mechClass.TorsoTwistRate),
            dim);
    AddText(*card,
            fmt::format("Armour {:.0f} · Heat {:.0f} · Tonnage {:.0f} t · {}", mechClass.CenterTorsoArmor,
                        mechClass.HeatCapacity, mechClass.Tonnage, CountOf(mechClass.Slots, "slot")),
            dim);
    CustomWidget* coverage = AddCustom(*card, fmt::format("coverage.{}", index));
    coverage->PreferredWidth = 220;
    coverage->PreferredHeight = 96;
    // The coverage is worked out once, here, and kept in the painter, so that a repaint only draws
    // it.
    coverage->Painter = [cameras = CameraCoverage(CockpitFor(mechClass.Name))](
                            PaintContext& context, const Rect& rect) { cameras.Draw(context, rect); };
    AddText(*card, DescribeCockpitCameras(mechClass), dim);
    const std::string_view rule = hall.Data.ChassisRuleText(mechClass.Name);
    AddText(*card, unlocked ? std::string(rule) : fmt::format("Locked · {} · not yet", rule), "hint");
}

} // namespace

void BuildMechs(HangarHall& hall, const Screen& screen, Widget& list) {
    const int missions = hall.State->MissionsCompleted;
    AddText(list, fmt::format("Campaign progress: {} completed", CountOf(missions, "mission")), "hint");
    AddSeparator(list, "Chassis");
    bool hasBonusHeading = false;
    for (int i = 0; i < static_cast<int>(hall.Info.Classes.size()); ++i) {
        const ChassisRule* rule = hall.Data.FindChassisRule(hall.Info.Classes[static_cast<std::size_t>(i)].Name);
        // The exchange gives back the old flag and sets it, so the heading comes once, before the
        // first bonus unit. It has to stand last in the condition, or an ordinary class would use
        // it up. Ordinary classes listed after a bonus unit would land under this heading.
        if (rule && rule->Bonus && !std::exchange(hasBonusHeading, true)) AddSeparator(list, "Bonus units");
        BuildMechCard(hall, screen, list, i);
    }
    AddText(list,
            "Focus a card to see it on the turntable; Enter / A takes it into the bay. The game plays the mech in the "
            "bay unless --mech= or the class keys pick another.",
            "hint");
}

// ---- Loadout ----

namespace {

void BuildBudgets(HangarHall& hall, Widget& list) {
    const MechClass& mechClass = hall.Shown();
    float mass = 0, heat = 0;
    int slots = 0;
    for (const WeaponMount& mount : hall.Mounts) {
        const WeaponDef& weapon = mount.Def;
        mass += weapon.Mass;
        slots += weapon.Slots;
        // Heat per shot over the cooldown gives heat per second: 6 heat every 2 s is 3, and the
        // heat of spinning is added on top. The lower limit keeps a cooldown of 0 from dividing by
        // zero. Weapons that aren't guns count towards mass and slots but not heat.
        if (weapon.IsGun()) heat += weapon.HeatPerShot / std::max(weapon.CooldownSeconds, 0.001f) + weapon.SpinHeat;
    }
    // The small margin absorbs rounding in the sum of masses, so a loadout that exactly fills the
    // tonnage isn't called too heavy.
    const bool tooHeavy = mass > mechClass.Tonnage + 0.001f, tooMany = slots > mechClass.Slots;

    auto* tonnage = list.Add(std::make_unique<ProgressWidget>());
    tonnage->Id = "loadout.tonnage";
    tonnage->StyleClass = "hud-heat";
    tonnage->Label = fmt::format("Tonnage {:.3g} / {:.0f} t", mass, mechClass.Tonnage);
    // Stops at full, so the bar's length can't show an overload; the label and the red fill do.
    // Too many slots don't colour the bar.
    tonnage->Value = std::clamp(mass / std::max(1.0f, mechClass.Tonnage), 0.0f, 1.0f);
    if (tooHeavy) tonnage->FillColor = Engine::Color{1, 0.353f, 0.29f, 1};
    // When both limits are broken, the text names the slots; the tonnage shows on the bar above.
    AddText(list,
            fmt::format("Hardpoints: {} of {} used{}", slots, CountOf(mechClass.Slots, "slot"),
                        tooMany    ? " · over the budget"
                        : tooHeavy ? " · over the tonnage"
                                   : ""),
            tooMany || tooHeavy ? "mech-label" : "hint");
    if (hall.Mounts.empty()) {
        AddText(list, "No weapons: the class has no loadout file and the prototype loadout did not load.", "hint");
        return;
    }

    // Turned into a share of the class's capacity in percent: 12 heat a second against a capacity
    // of 60 is 20. The dissipation values are compared with it as they are, so they have to be on
    // the same scale of 0 to 100. A capacity below 1 counts as 1.
    const float rate = heat * 100 / (mechClass.HeatCapacity < 1 ? 1 : mechClass.HeatCapacity);
    // Measured against the rate at a standstill; the one at full throttle is only shown.
    const float excess = rate - mechClass.HeatDissipationRest;
    AddText(list,
            fmt::format("Heat: every gun firing {:.3g} heat/s against {:.3g} shed standing ({:.3g} at full throttle){}",
                        rate, mechClass.HeatDissipationRest, mechClass.HeatDissipationFull,
                        excess > 0 ? fmt::format(": +{:.3g} heat/s while they all fire", excess) : ""),
            excess > 0 ? "mech-label" : "hint");
}

void SetFireGroup(HangarHall& hall, int index, int choice) {
    WeaponMount& mount = hall.Mounts[static_cast<std::size_t>(index)];
    // Choices count from 0 and groups from 1, so the third choice is group 3.
    mount.Group = std::clamp(choice, 0, 3) + 1;
    const std::string& name = hall.Shown().Name;
    // Stores the groups of the whole mount list, so the change above has to come first.
    // ShowOnTurntable applies them again under the same class name and variant. No rebuild is
    // needed, as the choice reads its group from the mount.
    StoreGroups(*hall.State, name, hall.Info.LoadoutVariant, hall.Mounts);
    hall.Result.StateChanged = true;
    LogGame("Hangar: {} on the {}: group {}", mount.Def.Name, name, mount.Group);
}

// The index of the mount only keeps ids apart: with two lists open, their first buttons are
// armoury.0.0 and armoury.1.0.
void BuildArmouryList(HangarHall& hall, Widget& list, int index) {
    AddText(list, "Credits and the armoury: not yet. The weapons the design knows, for the record:", "mech-label");
    if (hall.Data.Armoury.empty()) AddText(list, "No armoury (Assets/Hangar/Armoury.json)", "hint");
    int number = 0;
    for (const WeaponDef& weapon : hall.Data.Armoury)
        AddButton(list, fmt::format("armoury.{}.{}", index, number++),
                  fmt::format("{} · {} · {:.3g} t · {} · not yet", weapon.Name, TraitsOf(weapon.Kind).Word, weapon.Mass,
                              CountOf(weapon.Slots, "slot")),
                  {}, "button-row")
            ->Enabled = false;
}

// The callbacks keep the index and look the mount up at each call, because ShowOnTurntable
// replaces the vector and a reference into it would dangle.
void BuildMount(HangarHall& hall, Widget& list, int index) {
    const auto mountIndex = static_cast<std::size_t>(index);
    const WeaponMount& mount = hall.Mounts[mountIndex];
    AddSeparator(list, fmt::format("{} · {}", mount.Def.Name, SectionLabel(mount.Slot)));
    AddText(list, DescribeWeapon(mount.Def), "hint");
    if (mount.Def.Is(WeaponKind::Shield)) {
        AddText(list,
                mount.Def.Passive ? "A passive shield: no fire group, always up"
                                  : "A shield: no fire group, raised with its key (B / pad X)",
                "text");
    } else {
        // The getter undoes the step in SetFireGroup: group 3 is choice 2. A stored group outside
        // 1 to 4 shows as the nearest of them.
        AddChoice(
            list, fmt::format("group.{}", index), "Fire group", {"1", "2", "3", "4"},
            [&hall, mountIndex] { return std::clamp(hall.Mounts[mountIndex].Group, 1, 4) - 1; },
            [&hall, index](int choice) { SetFireGroup(hall, index, choice); });
    }
    AddButton(
        list, fmt::format("swap.{}", index),
        hall.ArmouryOpen[mountIndex] ? "Swap weapon: close the armoury" : "Swap weapon…",
        [&hall, mountIndex] {
            // Each mount has its own flag, so several lists can be open at once. The button's
            // label and the list below it come from BuildMount, hence the rebuild.
            hall.ArmouryOpen[mountIndex] = !hall.ArmouryOpen[mountIndex];
            hall.Dirty = true;
        },
        "button-row");
    if (hall.ArmouryOpen[mountIndex]) BuildArmouryList(hall, list, index);
}

} // namespace

void BuildLoadout(HangarHall& hall, Widget& list) {
    AddSeparator(list, fmt::format("{} · budgets", hall.Shown().Name));
    BuildBudgets(hall, list);
    for (int i = 0; i < static_cast<int>(hall.Mounts.size()); ++i) BuildMount(hall, list, i);
    AddText(list,
            "Groups 1 and 2 are the triggers, 3 the melee swing, 4 a throw (under a Kyrell profile). Saved per class "
            "and applied when the mech is loaded; tonnage and slots are the design's placeholders.",
            "hint");
}

// ---- Armour ----

void BuildArmour(HangarHall& hall, Widget& list) {
    constexpr float kStep = 5;
    const MechClass& mechClass = hall.Shown();
    AddSeparator(list, fmt::format("{} · front / rear split", mechClass.Name));
    AddText(list,
            fmt::format("Not yet applied: the damage model keeps one rear share per class (the {}: {:.0f}% of the "
                        "front). The split is saved for when it takes one per section.",
                        mechClass.Name, mechClass.RearArmorShare * 100),
            "mech-label");
    int section = 0;
    // The key says where a share is saved, and the running number says which label the slider
    // gets. The two must keep the same order, or a slider would show one section's name and change
    // another's share.
    for (const char* key : kArmourSections) {
        const auto get = [&hall, name = mechClass.Name, key] {
            return static_cast<float>(ArmourFrontShare(*hall.State, name, key));
        };
        const auto set = [&hall, name = mechClass.Name, key](float value) {
            // Rounds to the nearest step before the limits are applied: 62 becomes 60 and 63
            // becomes 65.
            const int share =
                std::clamp(static_cast<int>(std::round(value / kStep) * kStep), kMinFrontShare, kMaxFrontShare);
            // Also keeps an untouched section out of State: the write below makes an entry where
            // there is none, and it is reached only when the share differs from the one in force.
            if (share == ArmourFrontShare(*hall.State, name, key)) return; // a slider that is held still
            hall.State->Armor[name][key] = share;
            hall.Result.StateChanged = true;
        };
        AddSlider(list, fmt::format("armor.{}", key), SectionLabel(section++), kMinFrontShare, kMaxFrontShare, kStep,
                  get, set, [](float front) { return fmt::format("{:.0f} / {:.0f}", front, 100 - front); });
    }
    AddText(list, "Front share / rear share of the section's armour, in steps of 5. The design's default is 60 / 40.",
            "hint");
}
