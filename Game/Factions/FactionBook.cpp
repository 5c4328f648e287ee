/*
 * Loads the factions, their relations and the usual two sides from JSON files, and answers lookups
 * on them. LoadFactions finds the book and clears the old contents; ReadBook then reads the sides
 * and general rules, each listed faction's file, the relations and last the check of the sides.
 * That order matters, because relations and sides are checked against the factions already loaded.
 * Most faults in the data don't stop the load: Complain logs them and collects them in Problems,
 * and only the faulty part is mended or left out.
 */
#include "Factions/FactionBook.h"

#include "Factions/ProvocationRules.h"

#include "Core/Files.h"
#include "Core/JsonMember.h"
#include "Core/NameTable.h"
#include "Core/Trim.h"
#include "Mech/GameLog.h"

using DirectX::XMFLOAT4;
using Engine::JsonValue;

namespace {

constexpr const char* kBookFile = "Factions/Factions.json";
constexpr int kNewestVersion = 1;

// An empty result comes with a reason in error, whether the file couldn't be read or couldn't be
// parsed.
std::optional<JsonValue> ReadJson(const std::filesystem::path& path, std::string& error) {
    const std::optional<std::string> text = Engine::ReadFile(path);
    if (!text) {
        error = "can't read " + Engine::ToUtf8(path);
        return std::nullopt;
    }
    std::string reason;
    std::optional<JsonValue> json = JsonValue::Parse(*text, &reason);
    if (!json) error = fmt::format("{} isn't valid JSON: {}", Engine::ToUtf8(path), reason);
    return json;
}

// ---- Members of a faction's file -----------------------------------------------------------------------------------

void ReadColour(const JsonValue& group, const char* key, XMFLOAT4& colour) {
    const JsonValue* value = group.Find(key);
    // With fewer than three parts the colour keeps the value it had. Three parts make it opaque:
    // [0.1, 0.2, 0.3] gets an alpha of 1.
    if (!value || value->AsArray().size() < 3) return;
    const JsonValue::Array& parts = value->AsArray();
    colour = {parts[0].AsFloat(), parts[1].AsFloat(), parts[2].AsFloat(), parts.size() > 3 ? parts[3].AsFloat(1) : 1};
}

void ReadShare(const JsonValue& group, const char* key, float& share) {
    if (const JsonValue* value = group.Find(key)) share = value->AsFloat();
}

std::vector<std::string> ReadTexts(const JsonValue& group, const char* key) {
    std::vector<std::string> texts;
    // Entries that aren't texts are passed over without a complaint.
    for (const JsonValue& text : Engine::JsonMember(group, key).AsArray())
        if (text.IsString()) texts.push_back(text.AsString());
    return texts;
}

/// Holds the numbers that mean shares within 0 and 1, and names the groups where that was needed.
std::vector<std::string> MendNumbers(Faction& faction) {
    std::vector<std::string> mended;
    const auto hold = [&](const char* group, std::initializer_list<float*> numbers) {
        bool good = true;
        for (float* number : numbers) {
            // Tested before the clamp, which would hide the fault. A share of 1.5 becomes 1 and
            // its group is named once, however many of its numbers were out of range.
            good &= *number >= 0 && *number <= 1;
            *number = std::clamp(*number, 0.0f, 1.0f);
        }
        if (!good) mended.push_back(group);
    };
    const auto holdColours = [&](const char* group, std::initializer_list<XMFLOAT4*> colours) {
        bool good = true;
        for (XMFLOAT4* colour : colours)
            for (float* part : {&colour->x, &colour->y, &colour->z, &colour->w}) {
                // Alpha is held to the same range as the three colours.
                good &= *part >= 0 && *part <= 1;
                *part = std::clamp(*part, 0.0f, 1.0f);
            }
        if (!good) mended.push_back(group);
    };
    holdColours("paint", {&faction.Hull, &faction.Trim, &faction.Accent, &faction.Glow});
    holdColours("screen",
                {&faction.ScreenBackground, &faction.ScreenInk, &faction.ScreenAccent, &faction.ScreenWarning});
    hold("weapons", {&faction.Ballistic, &faction.Energy, &faction.Explosive});
    return mended;
}

} // namespace

bool Faction::Fields(std::string_view mechClass) const {
    // The class may be in either list, in any case of letters; Units isn't asked.
    const auto isClass = [&](const std::string& name) { return Engine::EqualsIgnoringCase(name, mechClass); };
    return std::ranges::any_of(Mechs, isClass) || std::ranges::any_of(Signature, isClass);
}

std::optional<Faction> ParseFaction(const JsonValue& json, std::string& error) {
    if (!json.IsObject()) {
        error = "not an object";
        return std::nullopt;
    }
    Faction faction;
    Engine::GetJsonString(json, "id", faction.Id);
    if (faction.Id.empty()) {
        error = "no \"id\"";
        return std::nullopt;
    }
    faction.Id = Engine::ToLowerAscii(faction.Id);
    // Each name is first set to the one before it and then overwritten if the file has its own.
    // With only the id "Red", all three are "red"; with the name "Red Guard" as well, the short
    // name is "Red Guard" too.
    faction.Name = faction.Id;
    Engine::GetJsonString(json, "name", faction.Name);
    faction.ShortName = faction.Name;
    Engine::GetJsonString(json, "shortName", faction.ShortName);
    Engine::GetJsonString(json, "who", faction.Who);
    Engine::GetJsonString(json, "emblem", faction.Emblem);
    Engine::GetJsonString(json, "callsign", faction.Callsign);
    Engine::GetJsonString(json, "voiceTag", faction.VoiceTag);

    const JsonValue& paint = Engine::JsonMember(json, "paint");
    ReadColour(paint, "hull", faction.Hull);
    ReadColour(paint, "trim", faction.Trim);
    ReadColour(paint, "accent", faction.Accent);
    ReadColour(paint, "glow", faction.Glow);

    const JsonValue& roster = Engine::JsonMember(json, "roster");
    faction.Mechs = ReadTexts(roster, "mechs");
    faction.Signature = ReadTexts(roster, "signature");
    faction.Units = ReadTexts(roster, "units");

    const JsonValue& style = Engine::JsonMember(json, "style");
    Engine::GetJsonString(style, "cockpit", faction.Cockpit);
    Engine::GetJsonString(style, "cameraLayout", faction.CameraLayout);
    Engine::GetJsonString(style, "sticks", faction.Sticks);
    Engine::GetJsonString(style, "startup", faction.Startup);

    const JsonValue& screen = Engine::JsonMember(json, "screen");
    ReadColour(screen, "background", faction.ScreenBackground);
    ReadColour(screen, "ink", faction.ScreenInk);
    ReadColour(screen, "accent", faction.ScreenAccent);
    ReadColour(screen, "warning", faction.ScreenWarning);
    Engine::GetJsonString(screen, "font", faction.ScreenFont);

    const JsonValue& weapons = Engine::JsonMember(json, "weapons");
    ReadShare(weapons, "ballistic", faction.Ballistic);
    ReadShare(weapons, "energy", faction.Energy);
    ReadShare(weapons, "explosive", faction.Explosive);
    Engine::GetJsonString(weapons, "note", faction.WeaponsNote);

    // Anything but an object is ignored, so Doctrine keeps its initial value.
    if (Engine::JsonMember(json, "doctrine").IsObject()) faction.Doctrine = Engine::JsonMember(json, "doctrine");
    faction.DoctrineNotes = ReadTexts(json, "doctrineNotes");
    if (Engine::JsonMember(json, "provocation").IsObject())
        faction.Provocation = Engine::JsonMember(json, "provocation");
    // The numbers are still as the file has them; ReadFaction holds them to their range
    // afterwards.
    return faction;
}

// ---- Looking things up ---------------------------------------------------------------------------------------------

const Faction* FactionBook::Find(std::string_view reference) const {
    // Without this an empty reference could match a faction whose name was given as an empty text.
    if (reference.empty()) return nullptr;
    // The first match in load order wins, even if a later faction has the reference as its id. The
    // pointer given back leads into Factions and is only good until that list changes.
    const auto faction = std::ranges::find_if(Factions, [&](const Faction& f) {
        return Engine::EqualsIgnoringCase(f.Id, reference) || Engine::EqualsIgnoringCase(f.ShortName, reference) ||
               Engine::EqualsIgnoringCase(f.Name, reference);
    });
    return faction == Factions.end() ? nullptr : &*faction;
}

std::string FactionBook::NameOf(std::string_view reference) const {
    const Faction* faction = Find(reference);
    // An unknown reference still gets the form of an id, trimmed and in lower case, so it can be
    // compared with others.
    return faction ? faction->Id : Engine::ToLowerAscii(Engine::Trimmed(reference));
}

std::string_view FactionBook::DisplayName(std::string_view id) const {
    const Faction* faction = Find(id);
    // The view points either into the book or at the caller's own text, so both must outlive it.
    return faction ? std::string_view(faction->Name) : id;
}

MissionSides FactionBook::DefaultSides() const {
    MissionSides sides;
    sides.Player = Player;
    sides.Enemy = Enemy;
    return sides;
}

FactionRelations FactionBook::RelationsFor(const MissionSides& sides) const {
    // Works on a copy: a mission's relations are merged over the book's, which stay as they were
    // for the next mission.
    FactionRelations relations = Relations;
    relations.MergeFrom(sides.Relations);
    return relations;
}

// ---- Loading -------------------------------------------------------------------------------------------------------

void FactionBook::Complain(std::string problem) {
    ErrorGame("Factions: {}", problem);
    Problems.push_back(std::move(problem));
}

bool FactionBook::LoadFactions(const FileFinder& findFile) {
    const std::filesystem::path file = findFile(kBookFile);
    if (file.empty()) {
        Problems.push_back(fmt::format("Assets/{} not found", kBookFile));
        WarnGame("Factions: Assets/{} not found: no factions (the two-way defaults)", kBookFile);
        return false;
    }
    // Cleared so that a second load doesn't add to the first. Player and Enemy aren't reset here,
    // so they keep their values where the new book names none.
    Factions.clear();
    Relations = {};
    Problems.clear();
    // Stays an object even if the book has no "provocation", as the check of the rules runs on it
    // either way.
    Provocation = JsonValue::MakeObject();
    if (!ReadBook(file, findFile)) return false;

    std::vector<std::string> ids;
    for (const Faction& faction : Factions) ids.push_back(faction.Id);
    LogGame("Factions: {} loaded (player {}, enemy {}); relations: {}", Factions.size(), Player, Enemy,
            DescribeRelations(Relations, ids));
    // Problems alone don't make the load fail; it takes a single faction that could be used.
    return !Factions.empty();
}

bool FactionBook::ReadBook(const std::filesystem::path& path, const FileFinder& findFile) {
    std::string error;
    const std::string file = Engine::ToUtf8(path);
    const std::optional<JsonValue> json = ReadJson(path, error);
    if (!json) {
        Complain(std::move(error));
        return false;
    }
    if (!json->IsObject()) {
        Complain(file + ": not an object");
        return false;
    }
    // A book without a version counts as 1. A version of 2 is turned down before any of its
    // contents are read.
    int version = 1;
    Engine::JsonGetInt(*json, "version", version);
    if (version > kNewestVersion) {
        Complain(fmt::format("{}: version {} is newer than this game's {}", file, version, kNewestVersion));
        return false;
    }

    Engine::GetJsonString(*json, "player", Player);
    Engine::GetJsonString(*json, "enemy", Enemy);
    Player = Engine::ToLowerAscii(Player);
    Enemy = Engine::ToLowerAscii(Enemy);
    if (Engine::JsonMember(*json, "provocation").IsObject()) Provocation = Engine::JsonMember(*json, "provocation");
    // Bad rules are only reported here; they aren't removed from Provocation.
    for (const std::string& key : FindBadProvocationRules(Provocation))
        Complain(fmt::format("{}: \"provocation\": \"{}\" isn't a rule with a sound value", file, key));

    // Must come before the relations and the sides, which would otherwise report every faction as
    // missing.
    for (const std::string& id : ReadTexts(*json, "factions")) ReadFaction(id, findFile);
    if (const JsonValue* relations = json->Find("relations")) ReadRelations(*relations, file);
    CheckSides(file);
    return true;
}

void FactionBook::ReadFaction(const std::string& id, const FileFinder& findFile) {
    const auto complain = [&](std::string_view what) { Complain(fmt::format("Factions/{}.json: {}", id, what)); };
    const std::filesystem::path path = findFile(fmt::format("Factions/{}.json", id));
    // From here to the duplicate check a fault leaves out this faction alone, and the rest of the
    // list is still read.
    if (path.empty()) return complain("not found");

    std::string error;
    const std::optional<JsonValue> json = ReadJson(path, error);
    std::optional<Faction> faction = json ? ParseFaction(*json, error) : std::nullopt;
    if (!faction) return complain(error);
    // The file is sought by the id as the book spells it, but the ids are compared in lower case:
    // "Red" in the list goes with "red" or "RED" in the file.
    if (faction->Id != Engine::ToLowerAscii(id)) return complain(fmt::format("its id is '{}'", faction->Id));
    if (std::ranges::find(Factions, faction->Id, &Faction::Id) != Factions.end()) return complain("listed twice");

    // From here on the faction is kept: numbers out of range have been held to it, and bad rules
    // are merely named.
    for (const std::string& group : MendNumbers(*faction))
        complain(fmt::format("\"{}\" has numbers outside 0 to 1", group));
    for (const std::string& key : FindBadProvocationRules(faction->Provocation))
        complain(fmt::format("\"provocation\": \"{}\" isn't a rule with a sound value", key));
    Factions.push_back(std::move(*faction));
}

/// Entry by entry, to find those that speak against an earlier one.
void FactionBook::ReadRelations(const JsonValue& json, const std::string& file) {
    std::string error;
    if (!json.IsArray()) {
        // Called for its message, which says what is wrong with a value that isn't a list.
        ParseRelations(Relations, json, error);
        return Complain(fmt::format("{}: {}", file, error));
    }
    for (const JsonValue& entry : json.AsArray()) {
        // ParseRelations gets each entry as a list of one, so that what it yields can be compared
        // with the entries before it.
        JsonValue alone = JsonValue::MakeArray();
        alone.Append(entry);
        FactionRelations table;
        // A failure is reported but doesn't end the loop; whatever the table holds is still
        // checked and merged.
        if (!ParseRelations(table, alone, error)) Complain(fmt::format("{}: {}", file, error));
        if (!table.Options.empty()) {
            const FactionRelation& option = table.Options.front();
            for (const std::string& key : FindBadProvocationRules(option.Rules))
                Complain(fmt::format("{}: relations: {} to {}: \"provoke\": \"{}\" isn't a rule with a sound value",
                                     file, option.A, option.B, key));
        }

        for (const RelationPair& pair : table.Pairs) {
            // Pairs match only with A and B in the same order. Saying the same thing twice draws
            // no complaint, only a different relation does.
            const auto earlier = std::ranges::find_if(
                Relations.Pairs, [&](const RelationPair& p) { return p.A == pair.A && p.B == pair.B; });
            if (earlier != Relations.Pairs.end() && earlier->Relation != pair.Relation)
                Complain(fmt::format("{}: relations: {} to {} is both {} and {}: the later entry holds", file, pair.A,
                                     pair.B, RelationName(earlier->Relation), RelationName(pair.Relation)));
            for (const std::string& id : {pair.A, pair.B})
                if (std::ranges::find(Factions, id, &Faction::Id) == Factions.end())
                    Complain(fmt::format("{}: relations: no faction '{}'", file, id));
        }
        // Merged after the comparison, or each pair would find itself as the earlier one.
        Relations.MergeFrom(table);
    }
}

/// The usual battle needs two factions that may fight each other.
void FactionBook::CheckSides(const std::string& file) {
    // Without any factions this is skipped, since every side would then be reported.
    for (const std::string& id : {Player, Enemy})
        if (!Factions.empty() && std::ranges::find(Factions, id, &Faction::Id) == Factions.end())
            Complain(fmt::format("{}: no faction '{}' to play: it fights, unstyled", file, id));
    if (Player != Enemy) return;
    const MissionSides usual;
    // Player is kept and Enemy moves. If both are the usual enemy, the usual player becomes the
    // enemy; with any other shared faction it is the usual enemy.
    Enemy = Player == usual.Enemy ? usual.Player : usual.Enemy;
    Complain(fmt::format("{}: \"player\" and \"enemy\" are both {}: the enemy is {}", file, Player, Enemy));
}
