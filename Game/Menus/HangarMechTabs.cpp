#include "Menus/Hangar.h"

#include "Combat/HangarLoadout.h"
#include "Mech/CockpitDef.h"
#include "Mech/GameLog.h"
#include "Menus/CockpitCard.h"
#include "Menus/HangarTexts.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>

// The tabs about the machine: which one, what it carries, how its armour lies.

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

struct ArmourSection {
    const char *Key, *Label;
};
constexpr ArmourSection kArmourSections[] = {{"head", "Head"},
                                             {"centerTorso", "Centre torso"},
                                             {"leftTorso", "Left torso"},
                                             {"rightTorso", "Right torso"},
                                             {"leftArm", "Left arm"},
                                             {"rightArm", "Right arm"},
                                             {"legs", "Legs"}};

} // namespace

// ---- Mechs ----

void Hangar::BuildMechs(Widget& list) {
    const int missions = m_State->MissionsCompleted;
    AddText(list, fmt::format("Campaign progress: {} completed", CountOf(missions, "mission")), "hint");
    AddSeparator(list, "Chassis");
    bool hasBonusHeading = false;
    for (int i = 0; i < static_cast<int>(m_Classes.size()); ++i) {
        const ChassisRule* rule = m_Data.FindChassisRule(m_Classes[static_cast<std::size_t>(i)].Name);
        if (rule && rule->Bonus && !std::exchange(hasBonusHeading, true)) AddSeparator(list, "Bonus units");
        BuildMechCard(list, i);
    }
    AddText(list,
            "Focus a card to see it on the turntable; Enter / A takes it into the bay. The game plays the mech in the "
            "bay unless --mech= or the class keys pick another.",
            "hint");
}

void Hangar::BuildMechCard(Widget& list, int index) {
    const MechClass& mechClass = m_Classes[static_cast<std::size_t>(index)];
    const bool unlocked =
        index == m_Info->OwnClass || m_Data.IsChassisUnlocked(mechClass.Name, m_State->MissionsCompleted);
    const char* dim = unlocked ? "hud-dim" : "hint";
    Widget* card = AddCard(list, fmt::format("mech.{}", index));
    card->OnFocus = [this, index] {
        if (index != m_TurntableClass) ShowOnTurntable(index);
    };
    card->OnClick = [this, index, unlocked, name = mechClass.Name] { PickChassis(index, unlocked, name); };

    Widget* title = AddHorizontalStack(*card);
    title->Gap = 10;
    AddText(*title, mechClass.Name, unlocked ? "text" : "hint")->Grow = 1;
    const bool inBay = index == m_BayClass;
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
    coverage->Painter = [cameras = CameraCoverage(CockpitFor(mechClass.Name))](Context& context, const Rect& rect) {
        cameras.Draw(context, rect);
    };
    AddText(*card, DescribeCockpitCameras(mechClass), dim);
    const std::string_view rule = index == m_Info->OwnClass ? "From the start" : m_Data.ChassisRuleText(mechClass.Name);
    AddText(*card, unlocked ? std::string(rule) : fmt::format("Locked · {} · not yet", rule), "hint");
}

void Hangar::PickChassis(int index, bool unlocked, const std::string& name) {
    if (!unlocked) {
        const std::string_view rule = m_Data.ChassisRuleText(name);
        m_Status = fmt::format("The {} is locked: {}. Not yet.", name, rule);
        LogGame("Hangar: the {} is locked ({})", name, rule);
        return;
    }
    if (index == m_BayClass) {
        m_Status = fmt::format("The {} is in the bay already", name);
        return;
    }
    m_BayClass = index;
    m_State->Mech = name;
    m_Result.PickedClass = index;
    m_Result.StateChanged = true;
    m_Status = fmt::format("The {} is yours: it flies the next mission", name);
    LogGame("Hangar: picked the {}", name);
    m_Dirty = true;
}

// ---- Loadout ----

void Hangar::BuildLoadout(Widget& list) {
    AddSeparator(list, fmt::format("{} · budgets", TurntableClass().Name));
    BuildBudgets(list);
    for (int i = 0; i < static_cast<int>(m_Mounts.size()); ++i) BuildMount(list, i);
    AddText(list,
            "Groups 1 and 2 are the triggers, 3 the melee swing, 4 a throw (under a Kyrell profile). Saved per class "
            "and applied when the mech is loaded; tonnage and slots are the design's placeholders.",
            "hint");
}

void Hangar::BuildBudgets(Widget& list) {
    const MechClass& mechClass = TurntableClass();
    float mass = 0, heat = 0;
    int slots = 0;
    for (const WeaponMount& mount : m_Mounts) {
        const WeaponDef& weapon = mount.Def;
        mass += weapon.Mass;
        slots += weapon.Slots;
        if (weapon.IsGun()) heat += weapon.HeatPerShot / std::max(weapon.CooldownSeconds, 0.001f) + weapon.SpinHeat;
    }
    const bool tooHeavy = mass > mechClass.Tonnage + 0.001f, tooMany = slots > mechClass.Slots;

    auto* tonnage = list.Add(std::make_unique<ProgressWidget>());
    tonnage->Id = "loadout.tonnage";
    tonnage->StyleClass = "hud-heat";
    tonnage->Label = fmt::format("Tonnage {:.3g} / {:.0f} t", mass, mechClass.Tonnage);
    tonnage->Value = std::clamp(mass / std::max(1.0f, mechClass.Tonnage), 0.0f, 1.0f);
    if (tooHeavy) tonnage->FillColor = Engine::Color{1, 0.353f, 0.29f, 1};
    AddText(list,
            fmt::format("Hardpoints: {} of {} used{}", slots, CountOf(mechClass.Slots, "slot"),
                        tooMany    ? " · over the budget"
                        : tooHeavy ? " · over the tonnage"
                                   : ""),
            tooMany || tooHeavy ? "mech-label" : "hint");
    if (m_Mounts.empty()) {
        AddText(list, "No weapons: the class has no loadout file and the prototype loadout did not load.", "hint");
        return;
    }

    const float rate = heat * 100 / (mechClass.HeatCapacity < 1 ? 1 : mechClass.HeatCapacity);
    const float excess = rate - mechClass.HeatDissipationRest;
    AddText(list,
            fmt::format("Heat: every gun firing {:.3g} heat/s against {:.3g} shed standing ({:.3g} at full throttle){}",
                        rate, mechClass.HeatDissipationRest, mechClass.HeatDissipationFull,
                        excess > 0 ? fmt::format(": +{:.3g} heat/s while they all fire", excess) : ""),
            excess > 0 ? "mech-label" : "hint");
}

void Hangar::BuildMount(Widget& list, int index) {
    const auto mountIndex = static_cast<std::size_t>(index);
    const WeaponMount& mount = m_Mounts[mountIndex];
    AddSeparator(list, fmt::format("{} · {}", mount.Def.Name, SectionLabel(mount.Slot)));
    AddText(list, DescribeWeapon(mount.Def), "hint");
    if (mount.Def.Is(WeaponKind::Shield)) {
        AddText(list,
                mount.Def.Passive ? "A passive shield: no fire group, always up"
                                  : "A shield: no fire group, raised with its key (B / pad X)",
                "text");
    } else {
        AddChoice(
            list, fmt::format("group.{}", index), "Fire group", {"1", "2", "3", "4"},
            [this, mountIndex] { return std::clamp(m_Mounts[mountIndex].Group, 1, 4) - 1; },
            [this, index](int choice) { SetFireGroup(index, choice); });
    }
    AddButton(
        list, fmt::format("swap.{}", index),
        m_ArmouryOpen[mountIndex] ? "Swap weapon: close the armoury" : "Swap weapon…",
        [this, mountIndex] {
            m_ArmouryOpen[mountIndex] = !m_ArmouryOpen[mountIndex];
            m_Dirty = true;
        },
        "button-row");
    if (m_ArmouryOpen[mountIndex]) BuildArmouryList(list, index);
}

void Hangar::BuildArmouryList(Widget& list, int index) {
    AddText(list, "Credits and the armoury: not yet. The weapons the design knows, for the record:", "mech-label");
    if (m_Data.Armoury.empty()) AddText(list, "No armoury (Assets/Hangar/Armoury.json)", "hint");
    int number = 0;
    for (const WeaponDef& weapon : m_Data.Armoury)
        AddButton(list, fmt::format("armoury.{}.{}", index, number++),
                  fmt::format("{} · {} · {:.3g} t · {} · not yet", weapon.Name, TraitsOf(weapon.Kind).Word, weapon.Mass,
                              CountOf(weapon.Slots, "slot")),
                  {}, "button-row")
            ->Enabled = false;
}

void Hangar::SetFireGroup(int index, int choice) {
    WeaponMount& mount = m_Mounts[static_cast<std::size_t>(index)];
    mount.Group = std::clamp(choice, 0, 3) + 1;
    const std::string& name = TurntableClass().Name;
    StoreHangarGroups(*m_State, name, m_Info->LoadoutVariant, m_Mounts);
    m_Result.StateChanged = true;
    LogGame("Hangar: {} on the {}: group {}", mount.Def.Name, name, mount.Group);
}

// ---- Armour ----

void Hangar::BuildArmour(Widget& list) {
    constexpr float kStep = 5;
    const MechClass& mechClass = TurntableClass();
    AddSeparator(list, fmt::format("{} · front / rear split", mechClass.Name));
    AddText(list,
            fmt::format("Not yet applied: the damage model keeps one rear share per class (the {}: {:.0f}% of the "
                        "front). The split is saved for when it takes one per section.",
                        mechClass.Name, mechClass.RearArmorShare * 100),
            "mech-label");
    for (const ArmourSection& section : kArmourSections) {
        const auto get = [this, name = mechClass.Name, key = section.Key] {
            return static_cast<float>(ArmourFrontShare(*m_State, name, key));
        };
        const auto set = [this, name = mechClass.Name, key = section.Key](float value) {
            const int share = static_cast<int>(std::round(value / kStep) * kStep);
            m_State->Armor[name][key] = std::clamp(share, kMinFrontShare, kMaxFrontShare);
            m_Result.StateChanged = true;
        };
        AddSlider(list, fmt::format("armor.{}", section.Key), section.Label, kMinFrontShare, kMaxFrontShare, kStep, get,
                  set, [](float front) { return fmt::format("{:.0f} / {:.0f}", front, 100 - front); });
    }
    AddText(list, "Front share / rear share of the section's armour, in steps of 5. The design's default is 60 / 40.",
            "hint");
}
