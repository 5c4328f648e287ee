/*
 * Loads the grips, styles and legends that an index file lists, picks the grip for a cockpit or a
 * hand, and works out how its stick and buttons move. LoadGrips puts in the built-in grip and
 * style, then calls ReadIndex and reads the grip files; SharedGripSet does this once and keeps the
 * result. DefaultGrip, GripFor and StyleOrDefault fall back step by step to the built-ins, so they
 * can answer even after a failed load. ControlDeflections carries the movement: GripButtonPresses
 * eases its Press and Hat, and GripBaseTransform leans a grip by its Stick.
 */
#include "Cockpit/GripSet.h"

#include "Cockpit/CockpitDimensions.h"

#include "Core/Files.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::JsonValue;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr const char* kIndexFile = "Cockpits/Grips/Grips.json";
constexpr float kSteepest = 45; // degrees that any grip tilts

std::optional<JsonValue> ReadJsonFile(const std::filesystem::path& path, std::string& error) {
    const std::optional<std::string> text = Engine::ReadFile(path);
    if (!text) {
        error = "can't read " + Engine::ToUtf8(path);
        return std::nullopt;
    }
    std::string problem;
    std::optional<JsonValue> root = JsonValue::Parse(*text, &problem);
    if (!root) error = fmt::format("{} isn't valid JSON: {}", Engine::ToUtf8(path), problem);
    return root;
}

void ReadColor(const JsonValue& object, const char* key, XMFLOAT4& color) {
    const JsonValue* member = object.Find(key);
    // With fewer than three numbers the colour keeps its default; a fourth is ignored, as alpha is
    // set to 1.
    if (!member || member->AsArray().size() < 3) return;
    const JsonValue::Array& parts = member->AsArray();
    color = {parts[0].AsFloat(), parts[1].AsFloat(), parts[2].AsFloat(), 1};
}

void ReadLowerCase(const JsonValue& object, const char* key, std::string& text) {
    Engine::GetJsonString(object, key, text);
    text = Engine::ToLowerAscii(text);
}

/// What a member of the index lists; empty when it is missing.
const JsonValue::Object& MembersOf(const JsonValue& root, const char* key) {
    // Static, so that the returned reference stays valid after the call.
    static const JsonValue::Object none;
    const JsonValue* member = root.Find(key);
    return member ? member->AsObject() : none;
}

/// Stands a grip on its foot and leans it as far as its stick is pushed.
GripFrame StandGrip(const XMFLOAT3& foot, const XMFLOAT3& top, int hand, const ControlDeflections& controls) {
    // Taken before the lean, so the palm end swings round the foot and the stick keeps its length.
    const float length = Engine::Length(top - foot);
    XMFLOAT3 axis = Engine::NormalizeOr(top - foot, {0, 1, 0});
    const std::size_t side = hand > 0 ? 1 : 0;
    const auto lean = [](float travel, float stick) {
        // Pushing the end of an upright axis of length 1 aside by the tangent leans it by the full
        // travel: 20 degrees add 0.364, and half a stick adds 0.182, about 10 degrees.
        return std::tan(Limit(travel, 0, kSteepest) * kRadiansPerDegree) * Limit(stick, -1, 1);
    };
    axis.x += lean(controls.Travel.x, controls.Stick[side].x + controls.StickOffset[side].x);
    axis.z += lean(controls.Travel.y, controls.Stick[side].y + controls.StickOffset[side].y);
    axis = Engine::NormalizeOr(axis, {0, 1, 0});

    // For an upright axis this gives +x as right and +z as forward. Right has no z part however
    // the grip leans, and the axis must not lie along z, or right would have no length. The
    // frame's origin is the top of the stick, not the foot.
    const XMFLOAT3 right = Engine::Normalize(Engine::Cross(axis, {0, 0, 1}));
    const XMFLOAT3 forward = Engine::Cross(right, axis), origin = foot + axis * length;
    return {{XMLoadFloat3(&right), XMLoadFloat3(&axis), XMLoadFloat3(&forward),
             XMVectorSet(origin.x, origin.y, origin.z, 1)},
            length};
}

void ReadIndex(const JsonValue& root, GripSet& set) {
    // The defaults come first, since a style that names no family takes DefaultGripId.
    ReadLowerCase(root, "default", set.DefaultGripId);
    ReadLowerCase(root, "defaultStyle", set.DefaultStyleId);
    if (const JsonValue* tuning = root.Find("tuning"))
        for (const auto& [key, member] : {std::pair{"pressDepth", &GripTuning::PressDepth},
                                          {"triggerDegrees", &GripTuning::TriggerDegrees},
                                          {"hatDegrees", &GripTuning::HatDegrees},
                                          {"switchDegrees", &GripTuning::SwitchDegrees},
                                          {"leverDegrees", &GripTuning::LeverDegrees},
                                          {"wheelDegrees", &GripTuning::WheelDegrees},
                                          {"pressSeconds", &GripTuning::PressSeconds},
                                          {"returnSeconds", &GripTuning::ReturnSeconds}})
            Engine::GetJsonFloat(*tuning, key, set.Tuning.*member);

    for (const auto& [id, object] : MembersOf(root, "styles")) {
        GripStyle style{.Id = Engine::ToLowerAscii(id), .Family = set.DefaultGripId};
        ReadLowerCase(object, "family", style.Family);
        for (const auto& [key, member] : {std::pair{"body", &GripStyle::Body},
                                          {"rubber", &GripStyle::Rubber},
                                          {"metal", &GripStyle::Metal},
                                          {"button", &GripStyle::Button},
                                          {"lamp", &GripStyle::Lamp}})
            ReadColor(object, key, style.*member);
        set.Styles.push_back(std::move(style));
    }
    for (const auto& [action, object] : MembersOf(root, "actions")) {
        // An action without a legend of its own shows its name.
        GripActionLegend legend{.Action = action, .Legend = action};
        Engine::GetJsonString(object, "legend", legend.Legend);
        ReadColor(object, "color", legend.Color);
        set.Legends.push_back(std::move(legend));
    }
    for (const auto& [action, control] : MembersOf(root, "console"))
        if (control.IsString()) set.Console.emplace_back(action, control.AsString());
    if (const JsonValue* actions = root.Find("notDiegetic"))
        for (const JsonValue& action : actions->AsArray())
            if (action.IsString()) set.NotDiegetic.push_back(action.AsString());
}

} // namespace

bool LoadGrips(GripSet& set) {
    set.BuiltInGrip = BuiltInFoundryGrip();
    set.BuiltInStyle = {.Id = "worn-twin-sticks", .Family = "foundry"};

    const std::filesystem::path index = Engine::FindAssetPath(kIndexFile);
    std::string error = fmt::format("Assets/{} is missing", kIndexFile);
    // An empty path leaves the message above in error; otherwise ReadJsonFile replaces it if the
    // read fails.
    const std::optional<JsonValue> root = index.empty() ? std::nullopt : ReadJsonFile(index, error);
    if (!root) {
        set.Problems.push_back(error);
        WarnGame("Grips: {}; the built-in Foundry grip only", error);
        return false;
    }
    ReadIndex(*root, set);

    const JsonValue* files = root->Find("grips");
    // Without the member an empty array stands in, and the loop keeps that temporary alive until
    // it ends.
    for (const JsonValue& name : files ? files->AsArray() : JsonValue::Array()) {
        if (!name.IsString()) continue;
        // Only files beside the index: a name can't lead elsewhere.
        const std::filesystem::path file = std::filesystem::path(name.AsString() + ".grip.json").filename();
        const std::filesystem::path path = index.parent_path() / file;
        const std::optional<JsonValue> contents = ReadJsonFile(path, error);
        std::optional<Grip> grip = contents ? ParseGrip(*contents, &error) : std::nullopt;
        // A bad file costs just its own grip. Whichever step failed has written error anew, so the
        // message is about this file.
        if (!grip) {
            set.Problems.push_back(fmt::format("{}: {}", Engine::ToUtf8(path.filename()), error));
            WarnGame("Grips: {}", set.Problems.back());
            continue;
        }
        grip->SourcePath = path;
        set.Grips.push_back(*std::move(grip));
    }
    LogGame("Grips: {} grip files, {} faction styles", set.Grips.size(), set.Styles.size());
    // False leaves the set usable, with the built-in grip as the default.
    return !set.Grips.empty();
}

// Ids go before file names across all grips, and the first match is taken. Taking the stem twice
// turns foundry.grip.json into foundry. The pointer is good as long as Grips doesn't change.
const Grip* GripSet::FindGrip(std::string_view name) const {
    for (const Grip& grip : Grips)
        if (Engine::EqualsIgnoringCase(grip.Id, name)) return &grip;
    for (const Grip& grip : Grips)
        if (Engine::EqualsIgnoringCase(Engine::ToUtf8(grip.SourcePath.stem().stem()), name)) return &grip;
    return nullptr;
}

const Grip& GripSet::DefaultGrip() const {
    if (const Grip* grip = FindGrip(DefaultGripId)) return *grip;
    return Grips.empty() ? BuiltInGrip : Grips.front();
}

const GripStyle* GripSet::FindStyle(std::string_view name) const {
    const auto found = std::ranges::find_if(
        Styles, [name](const GripStyle& style) { return Engine::EqualsIgnoringCase(style.Id, name); });
    return found == Styles.end() ? nullptr : &*found;
}

const GripStyle& GripSet::StyleOrDefault(std::string_view name) const {
    if (const GripStyle* style = FindStyle(name)) return *style;
    if (const GripStyle* style = FindStyle(DefaultStyleId)) return *style;
    return Styles.empty() ? BuiltInStyle : Styles.front();
}

// The cockpit's own grip goes first, then the family of the style, then the default. A name that
// finds nothing falls through to the next step.
const Grip& GripSet::GripFor(const CockpitDef& cockpit, std::string_view style) const {
    if (!cockpit.Grips.empty())
        if (const Grip* grip = FindGrip(cockpit.Grips)) return *grip;
    if (const GripStyle* found = style.empty() ? nullptr : FindStyle(style))
        if (const Grip* grip = FindGrip(found->Family)) return *grip;
    return DefaultGrip();
}

// Upper and lower case must match, here and in ConsoleControl, unlike in the searches for grips
// and styles.
const GripActionLegend* GripSet::FindLegend(std::string_view action) const {
    const auto found = std::ranges::find(Legends, action, &GripActionLegend::Action);
    return found == Legends.end() ? nullptr : &*found;
}

std::string_view GripSet::ConsoleControl(std::string_view action) const {
    const auto found = std::ranges::find(Console, action, &std::pair<std::string, std::string>::first);
    return found == Console.end() ? std::string_view() : found->second;
}

// Loads at the first call and then hands out the same set. The result of LoadGrips can be ignored
// because of the built-ins.
const GripSet& SharedGripSet() {
    static const GripSet grips = [] {
        GripSet loaded;
        LoadGrips(loaded);
        return loaded;
    }();
    return grips;
}

const Grip& GripForHand(const ControlDeflections& controls, int hand) {
    const Grip* grip = controls.Grips[hand > 0 ? 1 : 0];
    return grip ? *grip : SharedGripSet().DefaultGrip();
}

void GripButtonPresses(ControlDeflections& controls, std::span<const GripBinding> bindings,
                       std::span<const std::uint8_t> held, const GripTuning& tuning, float dt) {
    // Targets start at zero, so a button that isn't held goes back. Bindings set a target instead
    // of adding to it: two that press one button still give 1, and with Up and Down both held the
    // later in the list wins.
    decltype(controls.Press) press{};
    decltype(controls.Hat) hat{};
    // held[i] belongs to bindings[i]; whatever the longer of the two has beyond the other is
    // ignored.
    for (std::size_t i = 0; i < std::min(bindings.size(), held.size()); ++i) {
        const GripBinding& binding = bindings[i];
        if (!held[i] || binding.Spot < 0 || binding.Spot >= kGripSpots) continue;
        const std::size_t hand = binding.Hand > 0 ? 1 : 0, spot = static_cast<std::size_t>(binding.Spot);
        switch (binding.Input) {
        case GripInput::Press:
            press[hand][spot] = 1;
            break;
        case GripInput::Up:
            hat[hand][spot].y = 1;
            break;
        case GripInput::Right:
            hat[hand][spot].x = 1;
            break;
        case GripInput::Down:
            hat[hand][spot].y = -1;
            break;
        case GripInput::Left:
            hat[hand][spot].x = -1;
            break;
        }
    }

    dt = std::max(0.0f, dt);
    const float in = BlendShare(dt, tuning.PressSeconds), out = BlendShare(dt, tuning.ReturnSeconds);
    const auto follow = [in, out](float& value, float target) {
        // Moving further from the middle uses the press share, coming back the return share. With
        // a press share of 0.25, a button goes from 0 to 0.25 and then to 0.4375.
        value += (target - value) * (std::abs(target) > std::abs(value) ? in : out);
        // The blend alone only creeps up on its target, so the last 0.0001 is jumped.
        if (std::abs(value - target) < 1e-4f) value = target;
    };
    for (std::size_t hand = 0; hand < 2; ++hand)
        for (std::size_t spot = 0; spot < kGripSpots; ++spot) {
            follow(controls.Press[hand][spot], press[hand][spot]);
            follow(controls.Hat[hand][spot].x, hat[hand][spot].x);
            follow(controls.Hat[hand][spot].y, hat[hand][spot].y);
        }
}

GripFrame GripBaseTransform(CockpitKind kind, int hand, const ControlDeflections& controls) {
    const float side = hand > 0 ? 1.0f : -1.0f;
    if (kind == CockpitKind::Monitor) {
        // In a monitor cockpit the top of the stick is the hand rest itself, so a change to the
        // dimensions moves the grip too.
        const XMFLOAT3& palm = StandardCockpitDimensions().HandRests[hand > 0 ? 1 : 0].Point;
        return StandGrip(HandRestPoint(hand), palm, hand, controls);
    }
    // The sign of x mirrors both points for the left hand. This stick is about 0.52 long and the
    // one below about 0.17, so the same lean moves the palm some three times as far here.
    if (kind == CockpitKind::Periscope)
        return StandGrip({0.18f * side, -0.75f, 0.33f}, {0.2f * side, -0.24f, 0.25f}, hand, controls);
    return StandGrip({0.34f * side, -0.46f, 0.3f}, {0.32f * side, -0.3f, 0.26f}, hand, controls);
}
