/*
 * Keeps how factions stand to each other as two flat lists of directed entries, relations and
 * provocation options, and turns them to and from JSON and log text. Set and SetOption overwrite
 * the entry of the same direction or append one, so a table filled through them has at most one
 * per direction and the later word wins. ParseRelations and MergeFrom both go through these two,
 * which lets several sources be laid over each other in order. Ids are compared exactly; only
 * ParseRelations puts them in lower case, so other callers must pass them that way.
 */
#include "Factions/FactionRelations.h"

#include "Core/NameTable.h"

using Engine::JsonValue;

namespace {

std::string ReadId(const JsonValue& entry, const char* key) {
    std::string id;
    Engine::GetJsonString(entry, key, id);
    return Engine::ToLowerAscii(id);
}

/// The entry of one direction, or the end.
auto FindPair(auto& entries, std::string_view a, std::string_view b) {
    // The auto& parameter keeps the list's constness, so const lookups and the setters that write
    // through the iterator share one search.
    return std::ranges::find_if(entries, [&](const auto& entry) { return entry.A == a && entry.B == b; });
}

/// What an entry of a file says about provocation; none when it doesn't speak of it.
std::optional<FactionRelation> ReadOption(const JsonValue& entry, const std::string& a, const std::string& b) {
    const JsonValue* provoke = entry.Find("provoke");
    const JsonValue* permanent = entry.Find("permanent");
    // Without either key the caller sets no option, and one from an earlier entry stays in force.
    if (!provoke && !permanent) return std::nullopt;
    // Starts from the defaults, not from an earlier option: an entry with only "permanent" also
    // puts Provoke back to true and drops the old Rules.
    FactionRelation option{a, b};
    if (provoke) option.Provoke = provoke->AsBool(true);
    if (provoke && provoke->IsObject()) option.Rules = *provoke;
    if (permanent) option.Permanent = permanent->AsBool();
    return option;
}

} // namespace

std::string_view RelationName(Relation relation) {
    switch (relation) {
    case Relation::Allied:
        return "allied";
    case Relation::Neutral:
        return "neutral";
    case Relation::Hostile:
        return "hostile";
    }
    return "?";
}

std::optional<Relation> ParseRelationName(std::string_view text) {
    const std::string name = Engine::ToLowerAscii(text);
    if (name == "allied" || name == "ally") return Relation::Allied;
    if (name == "neutral") return Relation::Neutral;
    if (name == "hostile" || name == "enemy") return Relation::Hostile;
    return std::nullopt;
}

// ---- The table -----------------------------------------------------------------------------------------------------

Relation FactionRelations::Between(std::string_view a, std::string_view b) const {
    const auto pair = FindPair(Pairs, a, b);
    if (pair != Pairs.end()) return pair->Relation;
    // Without an entry "greyline" is allied with itself, but two empty ids are hostile, so having
    // no faction doesn't make friends.
    return !a.empty() && a == b ? Relation::Allied : Relation::Hostile;
}

const FactionRelation* FactionRelations::FindOption(std::string_view a, std::string_view b) const {
    const auto option = FindPair(Options, a, b);
    // Points into Options; a SetOption that appends can move the list and end it.
    return option == Options.end() ? nullptr : &*option;
}

void FactionRelations::Set(std::string_view a, std::string_view b, Relation relation) {
    const auto pair = FindPair(Pairs, a, b);
    if (pair != Pairs.end())
        pair->Relation = relation;
    else
        Pairs.push_back({std::string(a), std::string(b), relation});
}

void FactionRelations::SetOption(FactionRelation option) {
    const auto earlier = FindPair(Options, option.A, option.B);
    if (earlier != Options.end())
        *earlier = std::move(option);
    else
        Options.push_back(std::move(option));
}

void FactionRelations::MergeFrom(const FactionRelations& other) {
    for (const RelationPair& pair : other.Pairs) Set(pair.A, pair.B, pair.Relation);
    for (const FactionRelation& option : other.Options) SetOption(option);
}

// ---- Files and logs ------------------------------------------------------------------------------------------------

bool ParseRelations(FactionRelations& table, const JsonValue& json, std::string& error) {
    if (!json.IsArray()) {
        error = "relations: not an array";
        return false;
    }
    bool good = true;
    for (const JsonValue& entry : json.AsArray()) {
        const std::string a = ReadId(entry, "a"), b = ReadId(entry, "b");
        std::string word;
        Engine::GetJsonString(entry, "relation", word);
        const std::optional<Relation> relation = ParseRelationName(word);
        if (a.empty() || b.empty() || !relation) {
            error = fmt::format("relations: an entry needs \"a\", \"b\" and a \"relation\" (allied, neutral, hostile): "
                                "'{}' '{}'",
                                a, b);
            good = false;
            continue;
        }
        if (a == b && relation == Relation::Hostile) {
            error = fmt::format("relations: '{}' can't be hostile to itself", a);
            good = false;
            continue;
        }
        bool symmetric = true;
        Engine::JsonGetBool(entry, "symmetric", symmetric);
        symmetric &= a != b;

        // A later one-way entry can override half of an earlier symmetric one: neutral between a
        // and b, then a to b hostile with "symmetric" false, leaves b to a neutral.
        table.Set(a, b, *relation);
        if (symmetric) table.Set(b, a, *relation);
        if (std::optional<FactionRelation> option = ReadOption(entry, a, b)) {
            // Copied here, because the same object is then turned round and moved in for the other
            // direction.
            table.SetOption(*option);
            std::swap(option->A, option->B);
            if (symmetric) table.SetOption(std::move(*option));
        }
    }
    return good;
}

JsonValue WriteRelations(const FactionRelations& table) {
    JsonValue entries = JsonValue::MakeArray();
    for (const RelationPair& pair : table.Pairs) {
        JsonValue entry;
        entry.Set("a", pair.A);
        entry.Set("b", pair.B);
        entry.Set("relation", RelationName(pair.Relation));
        // Each direction is written as its own entry; read back as symmetric, it would overwrite
        // the opposite one.
        entry.Set("symmetric", false);
        // Options go out with their pair's entry, so one whose direction has no pair isn't
        // written.
        if (const FactionRelation* option = table.FindOption(pair.A, pair.B)) {
            if (!option->Provoke)
                entry.Set("provoke", false);
            else if (option->Rules.IsObject())
                entry.Set("provoke", option->Rules);
            if (option->Permanent) entry.Set("permanent", true);
        }
        entries.Append(std::move(entry));
    }
    return entries;
}

std::string DescribeRelations(const FactionRelations& table, std::span<const std::string> ids) {
    std::string text;
    for (const std::string& a : ids) {
        text += (text.empty() ? "" : "; ") + a + ":";
        for (const std::string& b : ids)
            if (b != a) text += fmt::format(" {} {}", b, RelationName(table.Between(a, b)));
    }
    return text;
}
