#pragma once

#include "Factions/MissionSides.h"

#include "Core/Paths.h"
#include "Platform/Math/Storage.h"

#include <functional>

/// One side of the war, as its file tells of it.
struct Faction {
    std::string Id; ///< In lower case, as everywhere.
    std::string Name, ShortName;
    std::string Who; ///< A line about its people.
    std::string Emblem, Callsign, VoiceTag;

    // The paint of its machines.
    DirectX::XMFLOAT4 Hull{0.3f, 0.3f, 0.3f, 1}, Trim{0.5f, 0.5f, 0.5f, 1};
    DirectX::XMFLOAT4 Accent{0.8f, 0.8f, 0.8f, 1}, Glow{1.0f, 0.6f, 0.2f, 1};

    std::vector<std::string> Mechs, Signature; ///< Mech classes: what it has, and what it is known for.
    std::vector<std::string> Units;            ///< "tank", "turret", "light vehicle"

    // Its cockpits: names of styles.
    std::string Cockpit = "monitor", CameraLayout = "placeholder", Sticks = "placeholder", Startup = "placeholder";
    DirectX::XMFLOAT4 ScreenBackground{0.02f, 0.03f, 0.03f, 1}, ScreenInk{0.7f, 0.9f, 0.7f, 1};
    DirectX::XMFLOAT4 ScreenAccent{1.0f, 0.7f, 0.2f, 1}, ScreenWarning{1.0f, 0.25f, 0.2f, 1};
    std::string ScreenFont = "default";

    float Ballistic = 0.5f, Energy = 0.25f, Explosive = 0.25f; ///< Shares of its weapons.
    std::string WeaponsNote;

    Engine::JsonValue Doctrine = Engine::JsonValue::MakeObject(); ///< What its pilots do otherwise than most.
    std::vector<std::string> DoctrineNotes;
    Engine::JsonValue Provocation; ///< Its temper, or null.

    /// Whether its list of mechs has this class, in any case.
    bool Fields(std::string_view mechClass) const;
};

/// Nothing without an id.
std::optional<Faction> ParseFaction(const Engine::JsonValue& json, std::string& error);

/// All factions and what they think of each other.
///
///     FactionBook book;
///     book.LoadFactions();
///     if (const Faction* faction = book.Find("Syndicate")) Paint(faction->Hull);
class FactionBook {
public:
    /// Gives the place of a file under the assets, or nothing.
    using FileFinder = std::function<std::filesystem::path(const std::filesystem::path& relative)>;

    /// Reads the folder Factions anew; false when no faction is left. Pointers into the old ones end.
    bool LoadFactions(const FileFinder& findFile = Engine::FindAssetPath);

    /// By id, short name or name, in any case.
    const Faction* Find(std::string_view reference) const;
    /// The id of the one that is meant; of an unknown one the reference itself, trimmed and in lower case.
    std::string NameOf(std::string_view reference) const;
    /// What players read: its name, or the id when nobody knows it.
    std::string_view DisplayName(std::string_view id) const;

    MissionSides DefaultSides() const;
    /// The usual relations with the mission's own on top.
    FactionRelations RelationsFor(const MissionSides& sides) const;

    std::vector<Faction> Factions;
    FactionRelations Relations;
    std::string Player = "greyline", Enemy = "corvane";
    std::vector<std::string> Problems;                               ///< All that went wrong in the last load.
    Engine::JsonValue Provocation = Engine::JsonValue::MakeObject(); ///< The rules for those who have no others.

private:
    void Complain(std::string problem);
    bool ReadBook(const std::filesystem::path& path, const FileFinder& findFile);
    void ReadFaction(const std::string& id, const FileFinder& findFile);
    void ReadRelations(const Engine::JsonValue& json, const std::string& file);
    void CheckSides(const std::string& file);
};
