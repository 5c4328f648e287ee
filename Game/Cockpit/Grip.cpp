/*
 * Builds grips from parsed JSON or from fixed values, and answers where their buttons stand and
 * what they do. ParseGrip goes through ReadShape and ReadSpot and returns either a whole grip or
 * none. Points stay as stored until ForHand flips them for the left hand, while actions are held
 * apart for each hand and found through HandIndex. ListGripBindings flattens two grips into the
 * kind of list that GripButtonPresses takes.
 */
#include "Cockpit/Grip.h"

#include "Core/JsonMember.h"
#include "Core/NameTable.h"
#include "Physics/VectorMath.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>

using DirectX::XMFLOAT3;
using Engine::JsonValue;

namespace {

// These names stand in the order of their enums, and the hands and inputs below in the order of
// the Actions arrays, so a new value needs its name at the same place.
constexpr std::string_view kMounts[] = {"floor", "armrest", "console", "lever"};
constexpr std::string_view kStyles[] = {"pistol", "sidestick", "handle", "tee", "lever"};
constexpr std::string_view kKinds[] = {"trigger", "thumb",  "side",  "hat4",    "hat5",    "wheel",
                                       "rocker",  "switch", "pinky", "squeeze", "mushroom"};
constexpr std::string_view kFingers[] = {"thumb", "index", "middle", "ring", "little"};
constexpr const char* kHands[] = {"left", "right"};
constexpr const char* kInputs[] = {"press", "up", "right", "down", "left"};
constexpr XMFLOAT3 kUp{0, 1, 0};

void ReadPoint(const JsonValue& object, const char* key, XMFLOAT3& point) {
    const JsonValue* member = object.Find(key);
    // A missing point, or one with fewer than three numbers, leaves the caller's default.
    if (!member || member->AsArray().size() < 3) return;
    const JsonValue::Array& numbers = member->AsArray();
    point = {numbers[0].AsFloat(), numbers[1].AsFloat(), numbers[2].AsFloat()};
}

void ReadShape(const JsonValue& object, GripShape& shape) {
    // An unknown style falls back to a pistol, whereas an unknown kind or finger makes ReadSpot
    // refuse the button.
    shape.Style = Engine::FindName<GripShapeStyle>(kStyles, Engine::JsonMember(object, "style").AsString())
                      .value_or(GripShapeStyle::Pistol);
    for (const auto& [key, member] : {std::pair{"height", &GripShape::Height},
                                      {"width", &GripShape::Width},
                                      {"depth", &GripShape::Depth},
                                      {"tilt", &GripShape::Tilt},
                                      {"boot", &GripShape::Boot},
                                      {"shaft", &GripShape::Shaft}})
        Engine::GetJsonFloat(object, key, shape.*member);
    Engine::JsonGetBool(object, "guard", shape.Guard);
    Engine::JsonGetBool(object, "palmRest", shape.PalmRest);
}

std::optional<GripSpot> ReadSpot(const JsonValue& object) {
    GripSpot spot;
    spot.Id = Engine::JsonMember(object, "id").AsString();
    const auto kind = Engine::FindName<GripSpotKind>(kKinds, Engine::JsonMember(object, "kind").AsString());
    const auto finger = Engine::FindName<GripFinger>(kFingers, Engine::JsonMember(object, "finger").AsString());
    if (spot.Id.empty() || !kind || !finger) return std::nullopt;
    spot.Kind = *kind;
    spot.Finger = *finger;
    ReadPoint(object, "at", spot.At);
    ReadPoint(object, "normal", spot.Normal);
    // A normal without length becomes straight up, so the spot still has a direction.
    spot.Normal = Engine::NormalizeOr(spot.Normal, kUp);
    Engine::GetJsonFloat(object, "size", spot.Size);

    // Actions keep the file's order, which decides the one that GripSpotAction shows. Empty names
    // are dropped, and a hand or input that the file leaves out has an empty list.
    for (std::size_t hand = 0; hand < 2; ++hand) {
        const JsonValue* inputs = object.Find(kHands[hand]);
        if (!inputs) continue;
        for (std::size_t input = 0; input < kGripInputs; ++input)
            if (const JsonValue* actions = inputs->Find(kInputs[input]))
                for (const JsonValue& action : actions->AsArray())
                    if (!action.AsString().empty()) spot.Actions[hand][input].push_back(action.AsString());
    }
    return spot;
}

std::size_t HandIndex(int hand) {
    return hand > 0 ? 1 : 0;
}

XMFLOAT3 ForHand(const XMFLOAT3& point, int hand) {
    return {hand > 0 ? point.x : -point.x, point.y, point.z};
}

} // namespace

bool GripBindsAction(const GripSpot& spot, int hand, std::string_view action) {
    return std::ranges::any_of(spot.Actions[HandIndex(hand)], [&](const std::vector<std::string>& actions) {
        return std::ranges::find(actions, action) != actions.end();
    });
}

// The spot must be a valid index into Spots, here and in SpotNormal.
XMFLOAT3 Grip::SpotPoint(int hand, int spot) const {
    return ForHand(Spots[static_cast<std::size_t>(spot)].At, hand);
}

XMFLOAT3 Grip::SpotNormal(int hand, int spot) const {
    // Normalized here as well, since a spot that didn't come from ReadSpot may hold a normal of
    // another length.
    return ForHand(Engine::NormalizeOr(Spots[static_cast<std::size_t>(spot)].Normal, kUp), hand);
}

XMFLOAT3 Grip::MountPoint(int hand) const {
    return ForHand(Palm, hand);
}

bool Grip::Binds(int hand, std::string_view action) const {
    return std::ranges::any_of(Spots, [&](const GripSpot& spot) { return GripBindsAction(spot, hand, action); });
}

// Goes through the inputs from Press to Left. With a filter, the button's order decides and not
// the filter's: with A on Press and B on Up, the filter {B, A} still gives A. The text belongs to
// the grip, which must outlive it.
std::string_view GripSpotAction(const Grip& grip, int hand, int spot, const std::vector<std::string>& filter) {
    if (spot < 0 || spot >= static_cast<int>(grip.Spots.size())) return {};
    for (const std::vector<std::string>& actions :
         grip.Spots[static_cast<std::size_t>(spot)].Actions[HandIndex(hand)]) {
        if (actions.empty()) continue;
        if (filter.empty()) return actions.front();
        const auto shown = std::ranges::find_if(
            actions, [&](const std::string& action) { return std::ranges::find(filter, action) != filter.end(); });
        if (shown != actions.end()) return *shown;
    }
    return {};
}

std::optional<Grip> ParseGrip(const JsonValue& root, std::string* error) {
    // Makes each refusal a single return; the error is written only on failure, and only if the
    // caller passed one.
    const auto fail = [error](std::string why) {
        if (error) *error = std::move(why);
        return std::nullopt;
    };
    if (!root.IsObject()) return fail("not an object");

    Grip grip;
    grip.Id = Engine::JsonMember(root, "id").AsString();
    if (grip.Id.empty()) return fail("no id");
    grip.Name = grip.Id;
    Engine::GetJsonString(root, "name", grip.Name);
    grip.Mount =
        Engine::FindName<GripMount>(kMounts, Engine::JsonMember(root, "mount").AsString()).value_or(GripMount::Floor);
    if (const JsonValue* travel = root.Find("travel"); travel && travel->AsArray().size() >= 2)
        grip.Travel = {travel->AsArray()[0].AsFloat(), travel->AsArray()[1].AsFloat()};
    if (const JsonValue* shape = root.Find("shape"); shape && shape->IsObject()) ReadShape(*shape, grip.Shape);
    ReadPoint(root, "palm", grip.Palm);

    // One bad button refuses the whole grip, so a grip is never returned with some of its buttons
    // left out.
    if (const JsonValue* spots = root.Find("spots")) {
        for (const JsonValue& object : spots->AsArray()) {
            std::optional<GripSpot> spot = ReadSpot(object);
            if (!spot)
                return fail(fmt::format("spot '{}': needs an id, a kind and a finger",
                                        Engine::JsonMember(object, "id").AsString()));
            grip.Spots.push_back(*std::move(spot));
        }
    }
    // GripButtonPresses moves kGripSpots buttons for each hand and skips higher indices, so
    // further buttons would stay still.
    if (grip.Spots.size() > kGripSpots)
        return fail(fmt::format("{} spots (at most {})", grip.Spots.size(), kGripSpots));
    return grip;
}

Grip BuiltInFoundryGrip() {
    // The Id keeps its default, foundry, which is also the family of the built-in style in
    // LoadGrips.
    Grip grip;
    grip.Name = "Foundry pistol grip";
    grip.Shape.Guard = true;
    grip.Palm = {0, 0.02f, -0.01f};
    GripSpot trigger{.Id = "trigger", .Kind = GripSpotKind::Trigger, .Finger = GripFinger::Index};
    trigger.At = {0, 0.035f, 0.034f};
    trigger.Normal = {0, 0, 1};
    trigger.Size = 0.022f;
    // The first index is the hand and the second the input, here Press.
    trigger.Actions[0][0] = {"FireGroup2"};
    trigger.Actions[1][0] = {"FireGroup1"};
    grip.Spots.push_back(std::move(trigger));
    return grip;
}

// The order is hand, spot, input, then the action's place in its list. GripButtonPresses matches
// its held flags to bindings by index, so flags made for this list must keep its order.
std::vector<GripBinding> ListGripBindings(const Grip& left, const Grip& right) {
    std::vector<GripBinding> bindings;
    for (int hand = 0; hand < 2; ++hand) {
        const std::vector<GripSpot>& spots = (hand == 0 ? left : right).Spots;
        for (int spot = 0; spot < static_cast<int>(spots.size()); ++spot)
            for (int input = 0; input < kGripInputs; ++input)
                for (const std::string& action :
                     spots[static_cast<std::size_t>(spot)].Actions[HandIndex(hand)][static_cast<std::size_t>(input)])
                    bindings.push_back({hand, spot, static_cast<GripInput>(input), action});
    }
    return bindings;
}
