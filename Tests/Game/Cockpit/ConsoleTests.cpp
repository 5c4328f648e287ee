/*
 * Checks the console layout and the grips against the code that uses them. ConsoleFootprints turns
 * the console controls into rectangles in their console's own plane, and the layout test compares
 * these in pairs. Other tests walk the shared control, action and grip tables in both directions,
 * step the pilot's hands through a change of mech and a wreck, and feed ParseGrip small texts to
 * pin its messages.
 */
#include "Cockpit/CockpitControls.h"
#include "Cockpit/CockpitDimensions.h"
#include "Cockpit/CockpitHands.h"
#include "Cockpit/ControlShapes.h"
#include "Cockpit/GripSet.h"

#include "Physics/VectorMath.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

// The shipped consoles and grips, in what the game's own checks don't look at.

namespace {

/// What a control covers of its console, along the console's axes.
struct Footprint {
    std::string Name;
    int Console;
    float Left, Right, Back, Front;

    // Rectangles on different consoles never touch, and the strict comparisons let two on one
    // console share an edge.
    bool Touches(const Footprint& other) const {
        return Console == other.Console && Left < other.Right && other.Left < Right && Back < other.Front &&
               other.Back < Front;
    }
};

// Gives the full width, then the full depth. Kinds without a case of their own get a square of
// 0.026.
DirectX::XMFLOAT2 FootOf(ControlKind kind) {
    switch (kind) {
    case ControlKind::GuardedButton:
    case ControlKind::GuardedToggle:
        return {0.042f, 0.045f};
    case ControlKind::Toggle:
        return {0.018f, 0.026f};
    case ControlKind::Knob:
        return {0.024f, 0.024f};
    case ControlKind::Lever:
        return {0.022f, 0.07f};
    case ControlKind::Handle:
        return {0.04f, 0.07f};
    case ControlKind::Throttle:
        return {0.055f, 0.18f};
    case ControlKind::Selector:
        return {0.032f, 0.032f};
    case ControlKind::OrderButtons:
        return {0.03f, 0.038f};
    default:
        return {0.026f, 0.026f};
    }
}

std::vector<Footprint> ConsoleFootprints() {
    std::vector<Footprint> footprints;
    for (const CockpitControl& control : SharedCockpitControls().Controls) {
        // Place serves below as the index into Consoles, so whatever stands on the floor has to
        // drop out first.
        if (control.Place == ControlPlace::Floor) continue;
        const int side = static_cast<int>(control.Place);
        const CockpitRect& console = StandardCockpitDimensions().Consoles[static_cast<std::size_t>(side)];
        for (int element = 0; element < control.Count; ++element) {
            using Engine::operator-;
            // The dot products with the console's axes give the element's place relative to the
            // console's centre. A knob at x = 0.05 is 0.024 wide and so covers 0.038 to 0.062.
            const DirectX::XMFLOAT3 off = ControlPoint(control, element) - console.Centre;
            const float x = Engine::Dot(off, console.Right), y = Engine::Dot(off, console.Up);
            const auto [width, depth] = FootOf(control.Kind);
            footprints.push_back({fmt::format("{} {}", control.Id, element), side, x - width / 2, x + width / 2,
                                  y - depth / 2, y + depth / 2});
        }
    }
    return footprints;
}

} // namespace

TEST(Consoles, EveryControlHasItsOwnPlaceOnItsConsole) {
    const std::vector<Footprint> footprints = ConsoleFootprints();
    ASSERT_FALSE(footprints.empty());
    for (std::size_t i = 0; i < footprints.size(); ++i) {
        const Footprint& here = footprints[i];
        // The larger of -Left and Right is the control's reach from the centre line on its worse
        // side, so one limit serves both edges.
        EXPECT_LE(std::max({-here.Left, here.Right}), 0.111f) << here.Name;
        EXPECT_LE(std::max({-here.Back, here.Front}), 0.181f) << here.Name;
        // Stopping below i compares each pair once and no footprint with itself.
        for (std::size_t j = 0; j < i; ++j)
            EXPECT_FALSE(here.Touches(footprints[j])) << here.Name << " stands in " << footprints[j].Name;
    }
}

TEST(Consoles, ActionsAndControlsFindEachOther) {
    const CockpitControls& cockpit = SharedCockpitControls();
    const GripSet& grips = SharedGripSet();
    for (const auto& [action, control] : grips.Console) {
        EXPECT_TRUE(FindCockpitAction(action)) << action;
        // The name "sticks" is accepted without a lookup in the control table.
        EXPECT_TRUE(control == "sticks" || FindCockpitControl(control)) << action << " -> " << control;
    }
    for (const CockpitControl& control : cockpit.Controls)
        EXPECT_NE(std::ranges::find(grips.Console, control.Id, &std::pair<std::string, std::string>::second),
                  grips.Console.end())
            << control.Id << " does nothing";
    for (const CockpitAction& action : cockpit.Actions) {
        // A key alone can only push a control that springs back.
        const CockpitControl* control = FindCockpitControl(ControlForAction(action.Name));
        EXPECT_FALSE(action.AcceptPress && control && control->Latching) << action.Name;
        for (const Grip& grip : grips.Grips)
            EXPECT_TRUE(!action.GripOnly || grip.Binds(0, action.Name) || grip.Binds(1, action.Name))
                << action.Name << " isn't on " << grip.Name;
    }
}

TEST(Consoles, LeaveTheHandsAtRestInANewMechAndInAWreck) {
    CockpitControlState hands;
    ControlDeflections controls;
    CockpitInputs inputs{.Dt = 1, .Throttle = 1, .ThrottleActive = true};
    hands.Update(inputs, controls);
    // A new placement arrives together with a throttle that drops from 1 to 0. The hands must take
    // the lever's new position as it is instead of reaching for it.
    inputs.Placement = 1;
    inputs.Throttle = 0;
    hands.Update(inputs, controls);
    EXPECT_FALSE(hands.HandBusy(0)) << "the lever stood elsewhere in the last mech";
    // Override and Run are both asked for in the wreck, and neither may occupy hand 1 or stamp
    // pedal 1.
    inputs.Dead = inputs.Override = inputs.Run = true;
    hands.Update(inputs, controls);
    EXPECT_FALSE(hands.HandBusy(1));
    EXPECT_EQ(controls.PedalStamp[1], 0);
}

TEST(Grips, EveryButtonDoesSomethingInEitherHand) {
    for (const Grip& grip : SharedGripSet().Grips)
        for (int spot = 0; spot < static_cast<int>(grip.Spots.size()); ++spot)
            for (int hand = 0; hand < 2; ++hand)
                EXPECT_FALSE(GripSpotAction(grip, hand, spot, {}).empty()) << grip.Name << " " << spot << " " << hand;
}

TEST(Grips, SayWhatIsWrongWithAFile) {
    // Returns the parser's message, or "fine" when it accepts the text. The text must be valid
    // JSON, because the result of Parse is dereferenced straight away.
    const auto problem = [](const char* text) {
        std::string error;
        return ParseGrip(*Engine::JsonValue::Parse(text), &error) ? std::string("fine") : error;
    };
    EXPECT_EQ(problem("[]"), "not an object");
    EXPECT_EQ(problem(R"({"name": "x"})"), "no id");
    EXPECT_EQ(problem(R"({"id": "x", "spots": [{"id": "a", "kind": "TRIGGER", "finger": "Index"}]})"), "fine");
    EXPECT_EQ(problem(R"({"id": "x", "spots": [{"id": "a", "kind": "trigger"}]})"),
              "spot 'a': needs an id, a kind and a finger");
    const std::string spot = R"({"id": "a", "kind": "thumb", "finger": "thumb"})";
    // Doubled braces come out of fmt as single ones, and {0} repeats the same spot seven times.
    // The count is what gets reported, although the seven also share one id.
    EXPECT_EQ(problem(fmt::format(R"({{"id": "x", "spots": [{0}, {0}, {0}, {0}, {0}, {0}, {0}]}})", spot).c_str()),
              "7 spots (at most 6)");
}
