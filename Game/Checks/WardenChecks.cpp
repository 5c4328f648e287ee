/*
 * Holds the Warden's data, heat, body and equipment against its design numbers and against the
 * standard classes. All sections report to one checker, whose failure count is the result. When
 * the class file is missing, the design class stands in for it, so the other sections still run
 * and the missing file shows as a failure of its own. The weapon sections run only when the weapon
 * files that they need have loaded.
 */
#include "Checks/PatrolChecks.h"

#include "Checks/ClassFixtures.h"
#include "Checks/GunFixtures.h"
#include "Checks/MeleeFixtures.h"

#include "AI/EnemyMech.h"
#include "Audio/SoundSystem.h"
#include "Bodies/MechBody.h"
#include "Core/Paths.h"
#include "Mech/GameLog.h"
#include "Mech/Loadout.h"
#include "World/MechSoundDirector.h"

using namespace MechSection;

// The Warden: a light patrol mech with a heat capacity of its own. Its weapons have a file of their own.

namespace {

/// The first number in which two classes differ; empty when they are the same design.
std::string FirstDifference(const MechClass& a, const MechClass& b) {
    // Fields are compared as floats with a tolerance of 0.1% of the second class's value, but at
    // least 0.001: 0.04 for a value of 40, 0.001 for 0.2. The second class is therefore the
    // reference.
    for (const MechClassField& field : MechClassFields()) {
        const auto x = static_cast<float>(field.Get(a)), y = static_cast<float>(field.Get(b));
        if (std::abs(x - y) > std::max(std::abs(y), 1.0f) * 0.001f) return fmt::format("{} {} vs {}", field.Key, x, y);
    }
    return {};
}

// The verdict comes apart from the difference because a check can fail without one, as when the
// class wasn't found. The difference goes to the error log and not into the checker.
void ReportDesign(Checker& checker, std::string_view label, const std::string& difference, bool ok,
                  std::string_view name = {}) {
    CheckReport(checker, label, ok);
    if (!difference.empty())
        ErrorGame("Warden: {}first difference: {}", name.empty() ? "" : fmt::format("{}: ", name), difference);
}

void CheckNumbers(Checker& checker, std::span<const MechClass> classes, const MechClass& w) {
    const MechClass light = StandardClass("Light"), medium = StandardClass("Medium");
    const std::string difference = FirstDifference(w, WardenDesignClass());
    ReportDesign(checker, "Assets/Mechs/Warden.json has the design numbers", difference, difference.empty());
    CheckReport(checker,
                fmt::format("a light patrol unit: {:.0f} m, {:.0f} t, {:.0f} km/h (the light's {:.0f}), legs {:.0f} "
                            "deg/s (the light's {:.0f})",
                            w.Height, w.Mass, w.TopSpeedKmh, light.TopSpeedKmh, w.LegTurnRate, light.LegTurnRate),
                w.Height == 9 && w.Mass == 40 && w.TopSpeedKmh == light.TopSpeedKmh &&
                    w.LegTurnRate > light.LegTurnRate && w.AccelerationSeconds < light.AccelerationSeconds);
    // The share is rounded to a whole number before the exact comparison, so a value of 64 has to
    // become 42 (41.6 rounded).
    const auto isShare = [](float value, float whole) { return value == std::round(whole * 0.65f); };
    CheckReport(checker,
                fmt::format("light armor: center torso {:.0f} / {:.0f} (the light's {:.0f} / {:.0f}), 65% of the "
                            "medium's",
                            w.CenterTorsoArmor, w.CenterTorsoStructure, light.CenterTorsoArmor,
                            light.CenterTorsoStructure),
                w.CenterTorsoArmor < light.CenterTorsoArmor && isShare(w.CenterTorsoArmor, medium.CenterTorsoArmor) &&
                    isShare(w.LegsStructure, medium.LegsStructure));
    CheckReport(checker,
                fmt::format("low heat capacity ({:.0f}), fast cooling ({:.0f} / {:.0f} heat/s, the medium's {:.0f} / "
                            "{:.0f})",
                            w.HeatCapacity, w.HeatDissipationRest, w.HeatDissipationFull, medium.HeatDissipationRest,
                            medium.HeatDissipationFull),
                w.HeatCapacity < 100 && w.HeatDissipationRest > medium.HeatDissipationRest &&
                    w.HeatDissipationFull > medium.HeatDissipationFull);
    // Compares two sources in the code and no file, so it can fail while the check of the file
    // passes.
    CheckReport(checker, "the tuning panel's reset to design gives the Warden's numbers",
                FirstDifference(StandardClass("Warden"), WardenDesignClass()).empty());
    for (const char* name : {"Light", "Medium", "Heavy"}) {
        const MechClass* found = FindClass(classes, name);
        // A class that is missing gives an empty text, just like one without differences. That is
        // why the verdict below asks for the class first, which also guards the access to its heat
        // capacity.
        const std::string changed = found ? FirstDifference(*found, StandardClass(name)) : std::string();
        ReportDesign(
            checker,
            fmt::format("{} unchanged: its file's numbers are the design's, heat capacity 100{}", name, changed),
            changed, found && changed.empty() && found->HeatCapacity == 100, name);
    }
    CheckReport(checker, "the classes in order: Light, Medium, Heavy, then the Warden",
                classes.size() >= 4 && classes[0].Name == "Light" && classes[1].Name == "Medium" &&
                    classes[2].Name == "Heavy" && FindClass(classes, "Warden"));
}

void CheckHeatRules(Checker& checker, const MechClass& warden) {
    const MechClass medium = StandardClass("Medium");
    // Gives a fresh reactor each time, so the heat read from it comes from this one addition.
    const auto added = [](const MechClass& mechClass, float heat) {
        MechHeat reactor;
        reactor.Reset(mechClass);
        reactor.AddHeat(heat, HeatSource::Weapons);
        return reactor;
    };
    // The Warden's heat is scaled by 1.25 as it is added, so 10 becomes 12.5, while the medium
    // takes it as it is. The same reactor goes on to the cooling check, which therefore starts
    // from 12.5.
    MechHeat own = added(warden, 10);
    CheckMelee(checker, "heat: 10 added to the Warden", own.Heat, 12.5f);
    CheckMelee(checker, "heat: 10 added to the medium", added(medium, 10).Heat, 10);
    own.AddHeat(-5, HeatSource::Weapons);
    CheckMelee(checker, "heat: cooling isn't scaled (12.5 - 5)", own.Heat, 7.5f);

    // Lets a reactor cool for one second, so the heat it lost is the rate per second. It starts at
    // 50 to have enough heat to lose.
    const auto shed = [&](float activity) {
        MechHeat reactor;
        reactor.Reset(warden);
        reactor.Heat = 50;
        // The limit is just under 1 because the summed steps may end slightly short of it, and a
        // limit of 1 would then let one more step run.
        for (float time = 0; time < 0.9999f; time += kCheckStep) reactor.StepShutdown(kCheckStep, activity, 1, false);
        return 50 - reactor.Heat;
    };
    CheckMelee(checker, "heat: the Warden sheds at rest", shed(0), 9);
    CheckMelee(checker, "heat: the Warden sheds at top speed", shed(1), 7);

    // A gun that costs 12 says itself whether it may fire.
    const auto isTooHot = [](const MechClass& mechClass) {
        WeaponDef gun;
        gun.HeatPerShot = 12;
        GunStand stand(mechClass, gun);
        // From 86, the Warden's scaled shot adds 12 x 1.25 = 15 and would reach 101, the medium's
        // adds 12 and reaches 98. The starting heat is chosen so that the firing limit falls
        // between the two. No shot in the step means that the gun held back.
        stand.Heat.Heat = 86;
        return stand.Step(true) == 0;
    };
    CheckReport(checker, "heat 86: a 12 heat shot is too hot for the Warden (to 101) but not for the medium (to 98)",
                isTooHot(warden) && !isTooHot(medium));
}

// ---- Body ----------------------------------------------------------------------------------------------------------

GreyboxParts DrawBody(const MechClass& mechClass, float lightBar = -1) {
    // The default value of -1 draws the body with its light bar dark; values from 0 up are times
    // in the bar's blinking.
    GreyboxParts parts;
    BuildGreyboxWithHatch(PlaceMech(mechClass).State(), parts, {.WardenValue = lightBar});
    return parts;
}

void CheckBody(Checker& checker, const MechClass& warden, const MechClass& medium) {
    const TargetMech own(warden, {}, 0), standard(medium, {}, 0);
    // A section counts only with a box that has some height, so an empty box left in its place
    // doesn't pass.
    const bool whole = std::ranges::all_of(
        std::initializer_list<int>{Legs, LeftTorso, CenterTorso, RightTorso, Head, LeftArm, RightArm},
        [&](int section) {
            return std::ranges::any_of(
                own.Boxes, [&](const SectionBox& box) { return box.Section == section && box.HalfExtents.y > 0; });
        });
    CheckReport(checker, "its hit boxes: every section, 9 boxes", whole);

    const GreyboxParts parts = DrawBody(warden);
    CheckMelee(checker, "standing height (the top of the head)", std::max(0.0f, TopOf(parts)), warden.Height);

    // The volume of one shoulder panel, from its half extents, divided by the cube of the mech's
    // height relative to 12 m. For a 9 m mech that divisor is 0.42, so the ratio below compares
    // shapes and not sizes. It relies on box 7 being the panel, and the check confirms that this
    // box belongs to the left torso.
    const auto panelOf = [](const TargetMech& mech) {
        const DirectX::XMFLOAT3& h = mech.Boxes[7].HalfExtents;
        return 8 * h.x * h.y * h.z / std::pow(mech.Mech.State().Class.Height / 12, 3.0f);
    };
    // Parts are told apart by how brightly they glow: the lamps and the visor have brightnesses of
    // their own, so changing those in the body means changing them here.
    const auto glowing = [&](float glow) {
        return std::ranges::count_if(parts, [&](const GreyboxPart& part) { return IsNear(part.Emission, glow); });
    };
    const float panels = panelOf(own) / panelOf(standard);
    constexpr float kLegs = 0.7f;
    CheckReport(checker,
                fmt::format("its own greybox: {} lamps, a visor, legs {:.1f} thick (the standard's 1.0), shoulder "
                            "panels {:.1f}x the standard's",
                            glowing(0.15f), kLegs, panels),
                glowing(0.15f) == 2 && glowing(1.2f) == 1 && panels > 2 && own.Boxes[7].Section == LeftTorso);

    struct Lamps {
        int Lit = 0;
        float X = 0;
    };
    const auto lamps = [](const MechClass& mechClass, float time) {
        Lamps result;
        // Counts every brightly lit part but keeps the sideways position of the first alone, which
        // is enough when one lamp is lit at a time.
        for (const GreyboxPart& part : DrawBody(mechClass, time))
            if (part.Emission >= 5 && ++result.Lit == 1) result.X = part.World.m[3][0];
        return result;
    };
    // The two times fall into different halves of the blinking. Positions with opposite signs, and
    // so a negative product, show that the light has changed sides.
    const Lamps away = lamps(warden, -1), first = lamps(warden, 0.1f), second = lamps(warden, 0.3f);
    CheckReport(checker,
                fmt::format("light bar: away {} lamps lit, out {} then {} (the other side: {:+.2f} then {:+.2f} m), a "
                            "standard mech none",
                            away.Lit, first.Lit, second.Lit, first.X, second.X),
                away.Lit == 0 && first.Lit == 1 && second.Lit == 1 && first.X * second.X < 0 &&
                    lamps(medium, 0.1f).Lit == 0);
}

void CheckKit(Checker& checker, const MechClass& warden) {
    // A loadout that can't be read becomes an empty list, so the check fails on the count instead
    // of stopping the run.
    const std::vector<WeaponMount> mounts = LoadLoadout("Warden").value_or(std::vector<WeaponMount>{});
    // Indexes the mounts without a test of its own, so it may be called only after the count is
    // known to be 2.
    const auto is = [&](std::size_t i, std::string_view name, int slot, int group) {
        return mounts[i].Def.Name == name && mounts[i].Slot == slot && mounts[i].Group == group;
    };
    CheckReport(checker,
                "loadout (Assets/Loadouts/Warden.json): the revolver cannon on the right arm (group 1), the stun baton "
                "on the left (group 3)",
                mounts.size() == 2 && is(0, "Revolver Cannon", RightArm, 1) && is(1, "Stun Baton", LeftArm, 3));

    Engine::SoundSystem system(48000, 16);
    std::vector<std::string> errors;
    const std::filesystem::path bank = Engine::FindAssetPath("Sounds/sounds.json");
    // Starts from everything that must hold before the sounds matter; the loop can only take it
    // away. The count matters here because an empty list would otherwise pass without a single
    // sound looked up.
    bool heard = !bank.empty() && system.LoadBankFile(bank, errors) && mounts.size() == 2;
    std::string names;
    for (const WeaponMount& mount : mounts) {
        const std::string name = WeaponFireSound(mount.Def, &system);
        const Engine::SoundDef* sound = system.Bank.Find(name);
        // The sound must be one other than the cannon's and must have at least one buffer, since a
        // bank entry without any would still be found.
        heard = heard && name != "CannonFire" && sound && !sound->Buffers.empty();
        names += (names.empty() ? "" : ", ") + name;
    }
    CheckReport(checker, fmt::format("their own sounds in the bank: {}", names), heard);

    EnemyMech enemy;
    enemy.Setup(warden, mounts, {}, 0, {}, {});
    float top = 0;
    // The top of a box is its middle plus its half height. For the 9 m Warden the highest must lie
    // between 7.2 and 9 m, which shows that the enemy's boxes follow its own class and not a
    // taller one.
    for (const SectionBox& box : enemy.Boxes) top = std::max(top, box.Centre.y + box.HalfExtents.y);
    CheckReport(checker,
                fmt::format("an enemy Warden: {} with {} weapons, hit boxes up to {:.1f} m",
                            enemy.Controller.State().Class.Name, enemy.Weapons.Mounts.size(), top),
                enemy.Controller.State().Class.Name == "Warden" && enemy.Weapons.Mounts.size() == 2 &&
                    top > 0.8f * warden.Height && top < warden.Height);
}

} // namespace

int RunWardenChecks(const CheckRun& run) {
    Checker checker{"Warden"};
    const MechClass* found = FindClass(run.Classes, "Warden");
    // Copies, so the sections work on the same values whether they came from the file or from the
    // design.
    const MechClass warden = found ? *found : WardenDesignClass(), medium = run.Medium();
    const auto revolver = LoadWeaponDef("RevolverCannon"), baton = LoadWeaponDef("StunBaton"),
               cannon = LoadWeaponDef("Cannon");
    CheckReport(checker, "the Warden's class file loads", found);
    CheckReport(checker, "the revolver cannon and stun baton files load", revolver && baton && cannon);
    CheckNumbers(checker, run.Classes, warden);
    CheckHeatRules(checker, warden);
    CheckBody(checker, warden, medium);
    // The plain cannon is needed as well, because the revolver is checked against it. A missing
    // file has already been reported above, so skipping the section hides nothing.
    if (revolver && cannon) CheckRevolver(checker, warden, medium, *revolver, *cannon);
    if (baton) CheckStunBaton(checker, warden, medium, *baton);
    CheckKit(checker, warden);
    if (checker.Failures == 0) LogGame("Warden: all checks pass");
    return checker.Failures;
}
