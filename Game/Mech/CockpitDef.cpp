/*
 * Reads the cockpits of mechs from JSON files, lays them over the built-in design, and writes them
 * back. CockpitFor is the usual way in: it loads a unit on first request and keeps the result.
 * LoadCockpitFile takes the plain design when there is no file to read, and ReadCockpit starts
 * from that same design, so a file needs to name only what differs. Readers and writers share the
 * name lists and number tables below, which keeps both sides of the format alike.
 */
#include "Mech/CockpitDef.h"

#include "Mech/DataFile.h"
#include "Mech/GameLog.h"

#include "Core/NameTable.h"

#include <algorithm>
#include <map>
#include <span>

using Engine::JsonValue;

namespace {

// NameOf uses the enum's value as the index into these lists, so their order has to match the
// enums. A name put in the middle would shift those after it.
constexpr std::string_view kKinds[] = {"plain", "canopy", "monitor", "panoramic", "periscope"};
constexpr std::string_view kRoles[] = {"main", "feed", "emergency"};
constexpr std::string_view kColors[] = {"full", "monoGreen", "thermal"};
constexpr std::string_view kHinges[] = {"bottom", "top", "left", "right", "upForward"};
constexpr std::string_view kSections[] = {"head",    "centerTorso", "leftTorso", "rightTorso",
                                          "leftArm", "rightArm",    "legs"};

/// One number of a record under its key.
template <typename Record>
struct NumberField {
    const char* Key;
    float Record::*Member;
};

// Each row serves reading and writing alike, so a number added here is loaded and saved under one
// key.
constexpr NumberField<CockpitHatch> kHatchNumbers[] = {{"openSeconds", &CockpitHatch::OpenSeconds},
                                                       {"killMargin", &CockpitHatch::KillMargin},
                                                       {"killArcDegrees", &CockpitHatch::KillArcDegrees},
                                                       {"killDepth", &CockpitHatch::KillDepth},
                                                       {"minOpen", &CockpitHatch::MinOpen},
                                                       {"minDamage", &CockpitHatch::MinDamage},
                                                       {"blastReach", &CockpitHatch::BlastReach}};
constexpr NumberField<CockpitCamera> kCameraAngles[] = {{"yaw", &CockpitCamera::Yaw},
                                                        {"pitch", &CockpitCamera::Pitch},
                                                        {"fovH", &CockpitCamera::FovH},
                                                        {"fovV", &CockpitCamera::FovV},
                                                        {"tiltUp", &CockpitCamera::TiltUp},
                                                        {"tiltDown", &CockpitCamera::TiltDown},
                                                        {"refreshHz", &CockpitCamera::RefreshHz}};

/// Whether the value was a name of the list, or no text at all. The name itself goes into `text`.
template <typename Value>
bool ReadName(const JsonValue& object, const char* key, std::span<const std::string_view> names, Value& value,
              std::string* text = nullptr) {
    const JsonValue* member = object.Find(key);
    // An absent key is no mistake, so it counts as success and the value stays.
    if (!member || !member->IsString()) return true;
    // Copied before the lookup, so that the caller's warning can quote a name that isn't in the
    // list.
    if (text) *text = member->AsString();
    const std::optional<Value> found = Engine::FindName<Value>(names, member->AsString());
    // An unknown name leaves the value as it was: a kind of "dome" returns false and the design's
    // kind stands.
    value = found.value_or(value);
    return found.has_value();
}

template <typename Value>
std::string_view NameOf(std::span<const std::string_view> names, Value value, std::string_view otherwise) {
    // A negative value turns into a huge index, so the one test below catches both ends: -1 gives
    // the fallback name.
    const auto index = static_cast<std::size_t>(value);
    return index < names.size() ? names[index] : otherwise;
}

template <typename Record>
void ReadNumbers(const JsonValue& object, std::span<const NumberField<Record>> fields, Record& record) {
    for (const NumberField<Record>& field : fields) Engine::GetJsonFloat(object, field.Key, record.*field.Member);
}

template <typename Record>
void WriteNumbers(JsonValue& object, std::span<const NumberField<Record>> fields, const Record& record) {
    for (const NumberField<Record>& field : fields) object.Set(field.Key, record.*field.Member);
}

void ReadHatch(const JsonValue& object, CockpitHatch& hatch) {
    ReadVec3Member(object, "center", hatch.Center);
    Engine::GetJsonFloat(object, "width", hatch.Width);
    Engine::GetJsonFloat(object, "height", hatch.Height);
    ReadName(object, "hinge", kHinges, hatch.Hinge);
    // The record type is spelled out because a span parameter can't deduce it from an array.
    ReadNumbers<CockpitHatch>(object, kHatchNumbers, hatch);
}

JsonValue WriteHatch(const CockpitHatch& hatch) {
    JsonValue object = JsonValue::MakeObject();
    SetJsonPoint(object, "center", hatch.Center);
    object.Set("width", hatch.Width);
    object.Set("height", hatch.Height);
    object.Set("hinge", HatchHingeName(hatch.Hinge));
    WriteNumbers<CockpitHatch>(object, kHatchNumbers, hatch);
    return object;
}

} // namespace

std::string_view CockpitKindName(CockpitKind kind) {
    return NameOf(kKinds, kind, "plain");
}

std::string_view CameraColorName(CameraColor color) {
    return NameOf(kColors, color, "full");
}

std::string_view HatchHingeName(HatchHinge hinge) {
    return NameOf(kHinges, hinge, "top");
}

// Callers may keep the reference, as ClassCockpit does: a map doesn't move its entries when others
// are added, and none is erased here. A vector or a flat map in its place would leave those
// references dangling. A file changed after the first request isn't read again.
const CockpitDef& CockpitFor(std::string_view unit) {
    static std::map<std::string, CockpitDef, std::less<>> cockpits;
    if (const auto found = cockpits.find(unit); found != cockpits.end()) return found->second;
    // The string is built only on a miss; the transparent comparison lets the lookup above work on
    // the view.
    const std::string name(unit);
    return cockpits.emplace(name, LoadCockpitFile(name)).first->second;
}

// Reads the file anew on each call, past the store that CockpitFor keeps.
CockpitDef LoadCockpitFile(const std::string& unit) {
    const std::string relative = fmt::format("Mechs/Cockpits/{}.json", unit);
    DataFile file = ReadDataFile(relative.c_str(), fmt::format("the {} cockpit is the design's", unit));
    CockpitDef cockpit = file.Root ? ReadCockpit(*file.Root, unit) : DesignCockpit(unit);
    // Set on both branches, since ReadCockpit and DesignCockpit know nothing of the file's path.
    cockpit.SourcePath = std::move(file.Path);
    return cockpit;
}

CockpitDef ReadCockpit(const JsonValue& object, const std::string& unit) {
    // The design comes first and the file's fields go over it; the other way round it would wipe
    // out what was read.
    CockpitDef cockpit = DesignCockpit(unit);
    std::string text;
    if (!ReadName(object, "kind", kKinds, cockpit.Kind, &text))
        WarnGame("{}'s cockpit: kind '{}' isn't canopy, monitor or panoramic", unit, text);
    if (!ReadName(object, "section", kSections, cockpit.Section, &text))
        WarnGame("{}'s cockpit: section '{}' isn't a damage section", unit, text);
    ReadVec3Member(object, "offset", cockpit.Offset);
    ReadVec3Member(object, "cabinSize", cockpit.CabinSize);
    Engine::GetJsonFloat(object, "eyeHeight", cockpit.EyeHeight);
    // Only an object can change the hatch, and it does so field by field over the design's.
    if (const JsonValue* hatch = object.Find("hatch"); hatch && hatch->IsObject()) ReadHatch(*hatch, cockpit.Hatch);
    Engine::GetJsonString(object, "layout", cockpit.Layout);
    Engine::GetJsonString(object, "grips", cockpit.Grips);
    ReadVec3Member(object, "look", cockpit.Look);

    const JsonValue* cameras = object.Find("cameras");
    // Without cameras in the file the design's remain; an empty list doesn't mean a cockpit with
    // none.
    if (!cameras || cameras->AsArray().empty()) return cockpit;
    // The file's list replaces the design's, which stays at hand for defaults. If the design has
    // A, B and C and the file lists B and D, then B fills its gaps from the design, D from a blank
    // camera, and A and C are gone.
    const std::vector<CockpitCamera> design = std::exchange(cockpit.Cameras, {});
    for (const JsonValue& camera : cameras->AsArray()) {
        if (!camera.IsObject()) continue;
        std::string id;
        Engine::GetJsonString(camera, "id", id);
        // The id is read ahead of the rest of the camera because it decides which defaults the
        // camera starts from.
        const auto known = std::ranges::find(design, id, &CockpitCamera::Id);
        cockpit.Cameras.push_back(ReadCockpitCamera(camera, known == design.end() ? CockpitCamera{} : *known));
    }
    return cockpit;
}

// The camera comes in by value, filled with its defaults; the fields found are written over them
// and the result is returned.
CockpitCamera ReadCockpitCamera(const JsonValue& object, CockpitCamera camera) {
    // Read before the role, whose warning names the camera by this id.
    Engine::GetJsonString(object, "id", camera.Id);
    Engine::GetJsonString(object, "name", camera.Name);
    Engine::GetJsonString(object, "mount", camera.Mount);
    Engine::GetJsonString(object, "resolution", camera.Resolution);
    Engine::GetJsonString(object, "screen", camera.Screen);
    Engine::GetJsonString(object, "lens", camera.Lens);
    std::string text;
    if (!ReadName(object, "role", kRoles, camera.Role, &text))
        WarnGame("Camera '{}': role '{}' isn't main, feed or emergency", camera.Id, text);
    // Unknown sections and colours keep the default and, unlike the role, aren't logged.
    ReadName(object, "section", kSections, camera.Section);
    ReadName(object, "color", kColors, camera.Color);
    ReadVec3Member(object, "offset", camera.Offset);
    ReadNumbers<CockpitCamera>(object, kCameraAngles, camera);
    Engine::GetJsonFloat(object, "halvorneNoise", camera.HalvorneNoise);
    Engine::GetJsonFloat(object, "health", camera.Health);
    Engine::JsonGetBool(object, "direct", camera.Direct);
    return camera;
}

// Writes each field that ReadCockpit reads, so a saved file no longer leans on the design for
// them. The unit goes in as well, though ReadCockpit takes it from its caller. The source path is
// left out.
JsonValue WriteCockpit(const CockpitDef& cockpit) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("unit", cockpit.Unit);
    object.Set("kind", CockpitKindName(cockpit.Kind));
    // A section outside the list is written as the head, so the file holds a name that can be read
    // back.
    object.Set("section", NameOf(kSections, cockpit.Section, "head"));
    SetJsonPoint(object, "offset", cockpit.Offset);
    SetJsonPoint(object, "cabinSize", cockpit.CabinSize);
    object.Set("eyeHeight", cockpit.EyeHeight);
    object.Set("hatch", WriteHatch(cockpit.Hatch));
    object.Set("layout", cockpit.Layout);
    SetJsonPoint(object, "look", cockpit.Look);
    object.Set("grips", cockpit.Grips);
    JsonValue cameras = JsonValue::MakeArray();
    // The order of the list is kept here and by ReadCockpit, so cameras come back in the same
    // places.
    for (const CockpitCamera& camera : cockpit.Cameras) cameras.Append(WriteCockpitCamera(camera));
    object.Set("cameras", std::move(cameras));
    return object;
}

// Counterpart of ReadCockpitCamera: a key added to one belongs in the other too, or the value is
// lost on the way through a file. The angles and the refresh rate come along by their table.
JsonValue WriteCockpitCamera(const CockpitCamera& camera) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("id", camera.Id);
    object.Set("name", camera.Name);
    object.Set("role", NameOf(kRoles, camera.Role, "main"));
    object.Set("mount", camera.Mount);
    object.Set("section", NameOf(kSections, camera.Section, "head"));
    SetJsonPoint(object, "offset", camera.Offset);
    WriteNumbers<CockpitCamera>(object, kCameraAngles, camera);
    object.Set("resolution", camera.Resolution);
    object.Set("color", CameraColorName(camera.Color));
    object.Set("screen", camera.Screen);
    object.Set("halvorneNoise", camera.HalvorneNoise);
    object.Set("lens", camera.Lens);
    object.Set("direct", camera.Direct);
    object.Set("health", camera.Health);
    return object;
}
