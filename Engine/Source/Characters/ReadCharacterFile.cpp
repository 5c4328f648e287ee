/*
 * Turns the JSON of a character into a CharacterFile, or into nothing once an error turns up. The
 * sections of the root object are read by small functions that take a CharacterObjectReader and
 * fill one struct, while problems pile up in a shared report, so that one load can list many of
 * them. The fields come first; file.Parse then works on the result, and runs only if reading added
 * no error. LoadCharacterFile adds the steps around this: reading the text from disk, parsing it
 * and logging the report.
 */
#include "Characters/CharacterObjectReader.h"

#include "Core/Files.h"
#include "Core/Log.h"

namespace Engine {

namespace {

constexpr int kNewestVersion = 1;

void ReadLeg(CharacterObjectReader& read, LegRole& leg) {
    read.Required("hip", leg.Hip);
    read.Required("knee", leg.Knee);
    read.Required("ankle", leg.Ankle);
    read.Optional("toe", leg.Toe);
    read.Optional("phase", leg.Phase);
}

void ReadArm(CharacterObjectReader& read, ArmRole& arm) {
    read.Required("shoulder", arm.Shoulder);
    read.Required("elbow", arm.Elbow);
    read.Required("hand", arm.Hand);
    // A phase of 0 may be given or may be the default. BuildRig has to know which, since an arm
    // without a phase of its own takes that of a leg on its side.
    arm.HasPhase = read.Has("phase");
    read.Optional("phase", arm.Phase);
}

} // namespace

void ReadJoint(CharacterObjectReader& read, CharacterJoint& joint) {
    read.Required("name", joint.Name);
    read.Optional("parent", joint.Parent);
    read.Optional("offset", joint.Offset);
    read.Optional("rotation", joint.Rotation);
}

void ReadRoles(CharacterObjectReader& read, CharacterRoles& roles) {
    read.Optional("root", roles.Root);
    read.Optional("pelvis", roles.Pelvis);
    read.Array("spine", [&](const JsonValue& joint, const std::string& path) {
        if (joint.IsString())
            roles.Spine.push_back(joint.AsString());
        else
            AddLine(read.Report().Errors, path, "expected a string (a joint name)");
    });
    read.Optional("neck", roles.Neck);
    read.Optional("head", roles.Head);
    read.Records("legs", roles.Legs, ReadLeg, kMostLimbs);
    read.Records("arms", roles.Arms, ReadArm, kMostLimbs);
}

void ReadShape(CharacterObjectReader& read, CharacterShape& shape) {
    std::string type;
    read.Optional("name", shape.Name);
    read.Required("type", type);
    // An empty type isn't passed to Choice, so a missing one isn't reported twice. The fields that
    // all types share are still read before the function gives up, so that their errors show in
    // the same run.
    const bool isKnown = !type.empty() && read.Choice("type", type, shape.Type, {"tube", "capsule", "box", "sphere"});
    read.Required("joint", shape.Joint);
    read.Color("color", shape.Color);
    read.Optional("roughness", shape.Roughness);
    if (!isKnown) return;

    // Each type has its own measures; those of the others are unknown fields.
    if (shape.Type == ShapeType::Tube) {
        read.Optional("from", shape.From);
        read.Required("to", shape.To);
        read.Range("radius", shape.Radius, shape.RadiusEnd);
        read.Optional("blendWith", shape.BlendWith);
        return;
    }
    read.Optional("offset", shape.Offset);
    // A sphere looks the same however it is turned, so it takes no rotation. Further down a box
    // takes a size, a sphere a radius, and a capsule a radius, a length and blendWith.
    if (shape.Type != ShapeType::Sphere) read.Optional("rotation", shape.Rotation);
    if (shape.Type == ShapeType::Box) return read.Required("size", shape.Size);
    read.Required("radius", shape.Radius);
    if (shape.Type == ShapeType::Sphere) return;
    read.Required("length", shape.Length);
    read.Optional("blendWith", shape.BlendWith);
}

void ReadMesh(CharacterObjectReader& read, CharacterMesh& mesh) {
    read.Required("name", mesh.Name);
    read.Required("file", mesh.File);
    read.Optional("weights", mesh.Weights);
    read.Optional("offset", mesh.Offset);
    read.Optional("rotation", mesh.Rotation);
    read.Optional("scale", mesh.Scale);
}

std::optional<CharacterFile> ReadCharacterFile(const JsonValue& root, CharacterFileReport* report) {
    CharacterFileReport ownReport;
    // Errors decide the result below, so they are gathered even when the caller doesn't ask for
    // them.
    if (!report) report = &ownReport;
    std::vector<std::string>& errors = report->Errors;
    // The caller's report may already hold errors. Only growth counts: with 2 lines before and 3
    // after, this file has failed.
    const std::size_t errorsBefore = errors.size();

    if (!root.IsObject()) {
        errors.emplace_back("the file is not a JSON object");
        return std::nullopt;
    }
    if (std::string error; !CheckJsonVersion(root, "character file", kNewestVersion, &error).Ok) {
        AddLine(errors, "version", error);
        return std::nullopt;
    }

    CharacterFile file;
    {
        CharacterObjectReader read(root, "", *report);
        read.Find("version");
        read.Optional("name", file.Name);
        read.Records("skeleton", file.Skeleton, ReadJoint);
        read.Records("shapes", file.Shapes, ReadShape);
        read.Records("meshes", file.Meshes, ReadMesh);
        read.Object("roles", [&](CharacterObjectReader& roles) { ReadRoles(roles, file.Roles); });
        read.Records("clips", file.Clips, ReadClip);
        read.Object("animator", [&](CharacterObjectReader& animator) { ReadAnimator(animator, file); });
        if (!read.Has("skeleton")) read.Error("skeleton", "missing (an array of joints)");
    }
    // Parse relies on fields that were read without errors, and can add errors of its own to the
    // same list. That is why the count is compared a second time after it.
    if (errors.size() == errorsBefore) file.Parse(errors);
    if (errors.size() != errorsBefore) return std::nullopt;
    return file;
}

std::optional<CharacterFile> LoadCharacterFile(const std::filesystem::path& path) {
    const std::string name = ToUtf8(path.filename());
    const std::optional<std::string> text = ReadFile(path);
    if (!text) {
        Log(LogLevel::Error, LogCategory::Assets, "Can't load the character {}: file not found ({})", name,
            ToUtf8(path));
        return std::nullopt;
    }
    std::string error;
    const std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
    if (!root) {
        Log(LogLevel::Error, LogCategory::Assets, "Can't load the character {}: invalid JSON: {}", name, error);
        return std::nullopt;
    }

    // The report starts empty here, so the number of errors logged at the end is that of this
    // file. Warnings are logged too when the character loads.
    CharacterFileReport report;
    std::optional<CharacterFile> file = ReadCharacterFile(*root, &report);
    for (const std::string& line : report.Warnings)
        Log(LogLevel::Warn, LogCategory::Assets, "Character {}: {}", name, line);
    for (const std::string& line : report.Errors)
        Log(LogLevel::Error, LogCategory::Assets, "Character {}: {}", name, line);
    if (!file)
        Log(LogLevel::Error, LogCategory::Assets, "Can't load the character {}: {} error(s)", name,
            report.Errors.size());
    return file;
}

} // namespace Engine
