/*
 * Runs the suite of the grips and returns its number of failures. It goes from data to motion: the
 * loaded grips, which unit and faction gets which, and the reach of the buttons come first, then
 * the sticks' travel in the cabin and the bindings held one at a time. The presses, budgets and
 * legends declared in the shared fixtures come last. Its checks read one shared grip set and
 * report to one checker, and a failed check doesn't stop the later ones.
 */
#include "Checks/CockpitChecks.h"
#include "Checks/GripFixtures.h"

#include "Cockpit/PilotFigure.h"
#include "Factions/FactionBook.h"

#include <cmath>
#include <set>

using namespace DirectX;
using Engine::Length;
using Engine::operator-;

namespace {

void CheckFiles(Checker& checker) {
    // Both conditions are needed: a set with no grips at all could also have no problems to list.
    const GripSet& set = SharedGripSet();
    std::string names;
    for (const Grip& grip : set.Grips) names += (names.empty() ? "" : ", ") + grip.Id;
    CheckReport(checker, fmt::format("every grip file loads: {} ({} problems)", names, set.Problems.size()),
                set.Grips.size() >= 5 && set.Problems.empty());
}

void CheckFamilies(Checker& checker) {
    constexpr std::pair<const char*, const char*> kFamilies[] = {
        {"Cyclops", "foundry"},          {"Medium", "foundry"},      {"Paragon", "prototypeSideStick"},
        {"Light", "prototypeSideStick"}, {"Warden", "patrolHandle"}, {"Heavy", "heavyTHandle"},
        {"Bulwark", "sarcophagusLever"}};
    // Gathers the grips actually found, not those expected. The seven units share five grips when
    // all are right.
    std::set<std::string> families;
    std::string wrong;
    for (const auto& [unit, family] : kFamilies) {
        const std::string& grip = SharedGripSet().GripFor(CockpitFor(unit), {}).Id;
        families.insert(grip);
        if (grip != family) wrong += fmt::format(" {} has {}", unit, grip);
    }
    CheckReport(
        checker,
        fmt::format("each unit has its family: the Foundry grip in the Cyclops and the Medium, the side-stick in "
                    "the Paragon and the Light, the patrol handle, the T-handle, the sarcophagus levers ({} "
                    "families){}",
                    families.size(), wrong),
        wrong.empty() && families.size() >= 3);
}

void CheckStyles(Checker& checker) {
    const GripSet& set = SharedGripSet();
    FactionBook book;
    book.LoadFactions();
    // Starts false when no faction was loaded, so that an empty loop can't pass.
    bool known = !book.Factions.empty();
    std::string list;
    for (const Faction& faction : book.Factions) {
        const GripStyle* style = set.FindStyle(faction.Sticks);
        list += fmt::format(" {} '{}' -> {};", faction.Id, faction.Sticks, style ? style->Family : "?");
        // A style that wasn't found stops the test before its family is read. The family must also
        // be the Id of a loaded grip.
        known &= style && set.FindGrip(style->Family);
    }
    CheckReport(checker, fmt::format("each faction's sticks style has its family and materials:{}", list), known);
    // This cockpit names no grip, which brings out both fallbacks: a style given by name leads to
    // its family, and an empty one to the default grip.
    const CockpitDef prototype = DesignCockpit("Prototype");
    CheckReport(checker,
                "a unit whose cockpit file names no grip gets its faction style's family (Corvane: the side-stick) or "
                "the default",
                set.GripFor(prototype, "grip-controllers").Id == "prototypeSideStick" &&
                    set.GripFor(prototype, {}).Id == set.DefaultGrip().Id);
}

void CheckReachAndMirror(Checker& checker) {
    int spots = 0;
    float worst = 0;
    bool mirrored = true;
    std::string far;
    for (const Grip& grip : SharedGripSet().Grips)
        for (int i = 0; i < static_cast<int>(grip.Spots.size()); ++i, ++spots) {
            const GripSpot& spot = grip.Spots[static_cast<std::size_t>(i)];
            const XMFLOAT3 right = grip.SpotPoint(1, i), left = grip.SpotPoint(0, i);
            // Reach is measured on the right hand only; the left one is held to it by the mirror
            // test below.
            const float distance = Length(right - grip.MountPoint(1));
            const float limit = spot.Finger == GripFinger::Thumb ? 0.09f : 0.1f;
            // Kept as a share of the limit, so thumb and finger spots can be compared: 8.1 cm of
            // the thumb's 9 is 90%, and 9.5 cm of a finger's 10 is worse at 95%.
            worst = std::max(worst, distance / limit);
            if (distance > limit) far += fmt::format(" {} {} {:.1f} cm", grip.Id, spot.Id, distance * 100);
            // Mirrored means that the two x values cancel out, within a tiny rounding margin.
            mirrored &= std::abs(left.x + right.x) < 0.000001f && left.y == right.y;
        }
    CheckReport(checker,
                fmt::format("all {} button spots are within their finger's reach of the palm (worst {:.0f}% of it){}",
                            spots, worst * 100, far),
                far.empty() && spots >= 15);
    CheckReport(checker, "the left grip is the right one mirrored", mirrored);
}

void CheckTravel(Checker& checker, const Grip& grip) {
    // Rest, the four corners of the travel, and full forward and back. Both sticks lean the same
    // way at once.
    constexpr XMFLOAT2 kLeans[] = {{0, 0}, {1, 1}, {-1, 1}, {1, -1}, {-1, -1}, {0, 1}, {0, -1}};
    std::string touched;
    bool held = true;
    ControlDeflections controls = HoldGrip(&grip);
    for (const XMFLOAT2& lean : kLeans) {
        controls.Stick = {lean, lean};
        for (int hand = 0; hand < 2; ++hand) {
            // The points tried are the grip's origin, the palm's mount and each button spot, all
            // in the grip's own space until the frame below moves them into the cabin.
            std::vector<XMFLOAT3> points{{}, grip.MountPoint(hand)};
            for (int spot = 0; spot < static_cast<int>(grip.Spots.size()); ++spot)
                points.push_back(grip.SpotPoint(hand, spot));
            const XMMATRIX frame = GripBaseTransform(CockpitKind::Monitor, hand, controls).Matrix;
            for (const XMFLOAT3& point : points) {
                const XMFLOAT3 at = TransformPoint(point, frame);
                if (InsideCabinFurniture(at, 0))
                    touched = fmt::format(" (at {:.2f}, {:.2f}, {:.2f} leaning {:.0f}, {:.0f})", at.x, at.y, at.z,
                                          lean.x, lean.y);
            }
        }
        // Posed again for every lean, since the palms move with the sticks. Each hand must be
        // within a centimetre of its palm point.
        const PilotPose pose = PosePilot(&controls, 1);
        held &= pose.HandsOnGrips && Length(pose.Grip[0] - GripPalmPoint(controls, 0)) < 0.01f &&
                Length(pose.Grip[1] - GripPalmPoint(controls, 1)) < 0.01f;
    }
    CheckReport(checker,
                fmt::format("the {} stays clear of the cell's consoles and seat over its {:.0f} / {:.0f} degrees of "
                            "travel{}",
                            grip.Name, grip.Travel.x, grip.Travel.y, touched),
                touched.empty());
    CheckReport(checker, fmt::format("the pilot's hands hold the {}'s palm through its travel", grip.Name), held);
}

// Adds the direction that ButtonsMoved ignores: a hat pushed down when it should go up passes
// there but fails here. It also asks for 0.9 of the travel where that asks for half.
bool MovedRightWay(const ControlDeflections& controls, const GripBinding& binding) {
    const auto hand = static_cast<std::size_t>(binding.Hand), spot = static_cast<std::size_t>(binding.Spot);
    const XMFLOAT2& hat = controls.Hat[hand][spot];
    switch (binding.Input) {
    case GripInput::Press:
        return controls.Press[hand][spot] > 0.9f;
    case GripInput::Up:
        return hat.y > 0.9f;
    case GripInput::Right:
        return hat.x > 0.9f;
    case GripInput::Down:
        return hat.y < -0.9f;
    case GripInput::Left:
        return hat.x < -0.9f;
    }
    // Reached only by a value outside the cases above, which then counts as a failure.
    return false;
}

void CheckBindings(Checker& checker) {
    const GripTuning& tuning = SharedGripSet().Tuning;
    int replayed = 0;
    bool right = true, back = true;
    std::string wrong;
    for (const Grip& grip : SharedGripSet().Grips) {
        const std::vector<GripBinding> bindings = ListGripBindings(grip, grip);
        for (const GripBinding& binding : bindings) {
            ++replayed;
            // Held by action name, so if the grips bind one action in several places, all of those
            // buttons are expected to move together.
            const HeldBindings held(bindings, {binding.Action});
            ControlDeflections controls = PressGripButtons(held);
            if (ButtonsMoved(controls) != held.Buttons()) {
                right = false;
                wrong += fmt::format(" ({} {})", grip.Id, binding.Action);
            }
            right &= MovedRightWay(controls, binding);

            const std::vector<std::uint8_t> none(bindings.size());
            // Goes on from the pressed controls with no flag set, so this measures the way back
            // from a real press.
            for (float time = 0; time < 4 * tuning.ReturnSeconds; time += kCheckStep)
                GripButtonPresses(controls, bindings, none, tuning, kCheckStep);
            // Every button must be below half travel, and the press of the one just let go must be
            // nearly gone.
            back &=
                ButtonsMoved(controls).empty() &&
                controls.Press[static_cast<std::size_t>(binding.Hand)][static_cast<std::size_t>(binding.Spot)] < 0.05f;
        }
    }
    CheckReport(checker,
                fmt::format("each of the {} action bindings on the grips moves only its own button, the right way{}",
                            replayed, wrong),
                right && replayed > 30);
    CheckReport(checker,
                fmt::format("let go, every button is back within 4 x its {:.2f} s return time", tuning.ReturnSeconds),
                back);
}

} // namespace

int RunGripsChecks(const CheckRun& run) {
    Checker checker{"Grips"};
    CheckFiles(checker);
    CheckFamilies(checker);
    CheckStyles(checker);
    CheckReachAndMirror(checker);
    const Grip* foundry = SharedGripSet().FindGrip("foundry");
    for (const Grip* grip : {foundry, SharedGripSet().FindGrip("heavyTHandle")})
        if (grip) CheckTravel(checker, *grip);
    // Without the Foundry grip the travel is 0 / 0, so the report below fails instead of being
    // left out.
    const XMFLOAT2 travel = foundry ? foundry->Travel : XMFLOAT2();
    CheckReport(
        checker,
        fmt::format("the Cyclops's sticks travel 20 / 20 degrees (Foundry: {:.0f} / {:.0f})", travel.x, travel.y),
        travel == XMFLOAT2{20, 20});
    CheckBindings(checker);

    CheckGripPresses(checker, run);
    CheckGripBudgets(checker, run);
    // The legends are judged from the Cyclops's seat, so a run without that class leaves this part
    // out.
    if (const MechClass* cyclops = FindClass(run.Classes, "Cyclops")) CheckGripLegends(checker, *cyclops, run.Camera);
    return checker.Failures;
}
