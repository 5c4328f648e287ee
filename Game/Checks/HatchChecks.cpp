/*
 * Checks when a hit through a cockpit hatch kills the pilot, and what that does to the mech's
 * health and to the score. Each class takes one frontal shot by ray cast, with the hatch judged
 * open and then shut. The Cyclops alone goes on to the limits of the kill rule, where hits are
 * built by hand from the hatch's own frame, so that place, angle, opening, damage and blast
 * distance can change one at a time. The failures gather in one Checker, whose count
 * RunHatchChecks returns.
 */
#include "Checks/ScreenChecks.h"

#include "Controls/KyrellTuning.h"
#include "Mech/Hatch.h"
#include "Mech/MechController.h"
#include "Mech/MechMath.h"
#include "Mech/Melee.h"
#include "Mech/WorldCast.h"
#include "Missions/MissionScore.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

// The verdict's number is the index, so the texts must keep the order of the enum. A number past
// the end is clamped to the last text.
std::string_view VerdictText(HatchVerdict verdict) {
    constexpr std::string_view kTexts[] = {"kills",
                                           "the hatch isn't open enough",
                                           "outside the kill box",
                                           "off the arc",
                                           "too small",
                                           "the blast too far"};
    return kTexts[std::min<std::size_t>(5, static_cast<std::size_t>(verdict))];
}

void CheckFromTheFront(Checker& checks, const MechClass& mechClass) {
    MechController mech;
    mech.Reset(mechClass, {}, 20);
    mech.SetHatch(1);
    // The target below holds a pointer to this array, so the array has to stay in scope until the
    // ray is cast.
    std::array<SectionBox, 9> boxes;
    mech.State().SectionBoxes(boxes);
    const CockpitDef& cockpit = CockpitFor(mechClass.Name);
    const HatchOpening opening = CockpitFrame(mech.State());
    const HitTarget target{.Boxes = boxes.data(), .BoxCount = boxes.size(), .Heading = mech.State().TorsoHeading};
    // The ray starts 40 m in front of the opening and runs 60 m back along its axis, so it reaches
    // 20 m beyond it. No level is passed, so nothing but the mech can stop it.
    const std::optional<Hit> hit =
        CastRay(opening.Centre + opening.Forward * 40, -opening.Forward, 60, nullptr, {&target, 1});
    // The same hit is judged for different openings. A miss becomes "outside the box", so the
    // first report can be made without reading an empty hit.
    const auto judge = [&](float open) {
        return hit ? JudgeHatchHit(*hit, 50, DamageType::Ballistic, opening, cockpit.Hatch, open)
                   : HatchVerdict::OutsideBox;
    };
    CheckReport(checks,
                fmt::format("the {}'s hatch is on its {}: a shot at it from the front hits {} and {}", mechClass.Name,
                            SectionName(cockpit.Section), hit ? SectionName(hit->Section) : "nothing",
                            VerdictText(judge(1))),
                hit && hit->Section == cockpit.Section && judge(1) == HatchVerdict::Kills);
    CheckReport(checks, fmt::format("the {}'s shut hatch kills no one", mechClass.Name),
                judge(0) != HatchVerdict::Kills);
}

void CheckKillBox(Checker& checks, const MechClass& cyclops) {
    MechController mech;
    // The mech stands off the origin and turned, so a hit placed along the world's axes instead of
    // the hatch's would land elsewhere.
    mech.Reset(cyclops, {5, 0, 5}, -35);
    mech.SetHatch(1);
    const CockpitHatch& hatch = CockpitFor(cyclops.Name).Hatch;
    // The binding follows the order in which HatchOpening declares its members; a new order there
    // would swap these values without an error where the types agree.
    const auto [o, r, u, f, width, height] = CockpitFrame(mech.State());
    // Half the kill box: half the opening less the margin. With the 1.8 m width that the report's
    // figures imply, that is 0.9 - 0.15 = 0.75 m, so the side tests below hit at 0.74 and 0.76 m.
    const float a = width / 2 - hatch.KillMargin, b = height / 2 - hatch.KillMargin;
    CheckReport(checks,
                fmt::format("the Cyclops's kill box is {:.2f} x {:.2f} m (1.5 x 1.3: the opening less 0.15 m a side)",
                            2 * a, 2 * b),
                std::abs(2 * a - 1.5f) < 0.001f && std::abs(2 * b - 1.3f) < 0.001f);

    // The defaults make a shot that kills when it goes straight into the middle, so a test names
    // just what it varies. The shots are initialised by position, so the order of the fields
    // matters.
    struct Shot {
        XMFLOAT3 Point, Direction;
        float Open = 1, Damage = 50;
        DamageType Type = DamageType::Ballistic;
        bool Blast = false;
    };
    const auto kills = [&](const Shot& shot) {
        // For a blast, the shot's point is the centre of the explosion, and the hit itself is put
        // in the middle of the opening.
        const Hit hit{.Point = shot.Blast ? o : shot.Point,
                      .Section = MechSection::CenterTorso,
                      .Direction = shot.Direction,
                      .Blast = shot.Blast,
                      .BlastCentre = shot.Point};
        return JudgeHatchHit(hit, shot.Damage, shot.Type, CockpitFrame(mech.State()), hatch, shot.Open) ==
               HatchVerdict::Kills;
    };
    // A direction turned sideways from straight in: 0 degrees gives -f, 90 degrees gives r.
    const auto off = [&](float degrees) {
        return r * std::sin(degrees * kRadiansPerDegree) - f * std::cos(degrees * kRadiansPerDegree);
    };
    CheckReport(checks, "a hit in the middle of the open hatch kills", kills({o, -f}));
    CheckReport(checks, "1 cm inside the margin kills, 1 cm outside doesn't (across)",
                kills({o + r * (a - 0.01f), -f}) && !kills({o + r * (a + 0.01f), -f}));
    CheckReport(checks, "1 cm inside the margin kills, 1 cm outside doesn't (up and down)",
                kills({o - u * (b - 0.01f), -f}) && !kills({o + u * (b + 0.01f), -f}));
    CheckReport(checks, "a hit 1.4 m deep kills, 1.6 m doesn't",
                kills({o - f * 1.4f, -f}) && !kills({o - f * 1.6f, -f}));
    CheckReport(checks, "from 55 degrees off straight in it kills, from 70 it doesn't",
                kills({o, off(55)}) && !kills({o, off(70)}));
    CheckReport(checks, "a hatch 40% open doesn't, 60% does", !kills({o, -f, 0.4f}) && kills({o, -f, 0.6f}));
    CheckReport(checks, "a 4-damage round doesn't, a 5-damage one does", !kills({o, -f, 1, 4}) && kills({o, -f, 1, 5}));
    // The damage of 1 is below what a ballistic round needs in the check above, so this passes
    // only if an impact is exempt from that minimum.
    CheckReport(checks, "a light melee strike into the opening kills",
                kills({o - f * 0.3f, -f, 1, 1, DamageType::Impact}));
    CheckReport(checks, "a blast 0.9 m from the opening kills, 1.1 m doesn't",
                kills({o + f * 0.9f, -f, 1, 20, DamageType::Explosive, true}) &&
                    !kills({o + f * 1.1f, -f, 1, 20, DamageType::Explosive, true}));

    const Hit hit{.Point = o, .Section = MechSection::CenterTorso, .Direction = -f};
    // The first shot destroys its mech, so the shut hatch needs a second, undamaged health.
    MechHealth health, second;
    health.Reset(cyclops);
    second.Reset(cyclops);
    // The state is read at the moment of the call, so the same shot gives another result once
    // SetHatch has shut the hatch.
    const auto shoot = [&](MechHealth& at) {
        return ApplyMeleeHit(at, nullptr, hit, 60, DamageType::Ballistic, mech.State().TorsoHeading, &mech.State());
    };
    const DamageResult killed = shoot(health);
    const auto front = [](const auto& armour) { return armour[MechSection::CenterTorso][MechFacing::Front]; };
    CheckReport(checks,
                "a shot through the open hatch: PILOT KILLED, the mech destroyed, its hull untouched and not burnt",
                killed.PilotKilled && killed.MechDestroyed && health.Destroyed && killed.ArmourTaken == 0 &&
                    front(health.Armour) == front(health.MaxArmour));
    mech.SetHatch(0);
    const DamageResult shut = shoot(second);
    CheckReport(checks, "the same shot on the shut hatch is an ordinary hit",
                !shut.PilotKilled && !second.Destroyed && second.Structure[MechSection::CenterTorso] > 0 &&
                    shut.ArmourTaken > 0);
    health.Reset(cyclops);
    CheckReport(checks, "a reset brings the pilot back", !health.IsDestroyed());
}

void CheckPilotKillScore(Checker& checks) {
    const KyrellBriefingTuning tuning;
    // The sheet is built with the same tuning that the expected points come from, so a change of
    // the default score doesn't break the check.
    const ScoreSheet sheet = BuildScoreSheet({.KillsBlue = 1, .PilotKills = 1}, tuning);
    CheckReport(checks, "a pilot kill scores its own debrief line on top of the kill",
                std::ranges::any_of(sheet.Rows, [&](const ScoreSheet::Row& row) {
                    return row.Label.starts_with("Pilot kills") &&
                           row.Points == static_cast<int>(tuning.ScorePilotKill);
                }));
}

} // namespace

int RunHatchChecks(const CheckRun& run) {
    const std::span<const MechClass> classes = run.Classes;
    Checker checks{"Cockpit"};
    for (const MechClass& mechClass : classes) CheckFromTheFront(checks, mechClass);
    for (const MechClass& mechClass : classes) {
        if (mechClass.Name != "Cyclops") continue;
        CheckKillBox(checks, mechClass);
        CheckHatchAim(checks, mechClass);
    }
    CheckPilotKillScore(checks);
    return checks.Failures;
}
