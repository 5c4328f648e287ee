#pragma once

#include "AI/PilotTuning.h"
#include "Factions/FactionBook.h"
#include "Factions/FactionStandings.h"
#include "Factions/MissionSides.h"
#include "World/GameStep.h"

#include <functional>

class Battlefield;
struct Fighter;
struct GameOptions;

/// As names are called out on the radio.
std::string UpperCase(std::string text);

/// Who fights whom. The factions of this fight, how they stand to each other, and what the player's side makes of it: a
/// neutral faction that is hit too often takes sides.
class Sides {
public:
    explicit Sides(const GameOptions& options) : m_Options(options) {}

    /// Reads the factions' files.
    void LoadFactions() { Book.LoadFactions(); }
    /// For the coming fight. A mission brings its own sides; the command line has the last word.
    void SetSides(const std::optional<MissionSides>& sides);
    /// The fight begins again: everybody stands to the others as at first.
    void ForgetGrudges();

    Relation Between(std::string_view a, std::string_view b) const { return Relations.Between(a, b); }
    bool IsHostileToPlayer(std::string_view faction) const {
        return Between(Current.Player, faction) == Relation::Hostile;
    }
    /// Whom somebody on the battlefield fights for. The player's own record leaves it to his side.
    const std::string& FactionOf(const Fighter& fighter) const;
    /// The display name; the id itself for a faction that nobody knows.
    std::string NameOf(std::string_view faction) const { return std::string(Book.DisplayName(faction)); }
    /// The paint that the faction's machines wear; none when they keep their own.
    const DirectX::XMFLOAT4* PaintOf(std::string_view faction) const;
    /// The pilots' numbers with the faction's doctrine.
    EnemyPilotTuning TuningFor(std::string_view faction, const EnemyPilotTuning& base) const;
    /// The variant of the weapons that mechs of the others carry.
    const std::string& LoadoutOr(const std::string& usual) const { return Loadout.empty() ? usual : Loadout; }
    /// The startup style of the player's faction.
    std::string StartupStyle() const;
    /// The style of the grips in the player's cockpit, as his faction likes them.
    std::string_view GripStyle() const;

    // ---- Provocation ----

    /// What the player's side did to somebody.
    struct Provocation {
        std::string Faction; ///< Of the one who was hit.
        DirectX::XMFLOAT3 Point;
        DirectX::XMFLOAT3 From; ///< Where the shooter stands.
        int ShooterId = 0;
        float Amount = 0;
        bool Splash = false, Kill = false;
    };
    /// A faction turned hostile: those of its mechs that are near enough take notice.
    struct Alarm {
        std::string Faction;
        DirectX::XMFLOAT3 Point, From;
        float Radius = 0;
        int ShooterId = 0;
    };
    /// The player's side hit somebody: his faction may turn on it, and his friends nearby with it.
    void ProvokeFaction(const Provocation& provocation, Feedback& out);
    /// Grudges age. A scripted run may provoke the third side.
    void UpdateProvocation(const GameStep& step, const Battlefield& battlefield);
    /// Tells the mechs on the battlefield, and gives how many heard it.
    std::function<int(const Alarm&)> OnAlarm;

    FactionBook Book;
    MissionSides Current;
    FactionRelations Relations; ///< As they are now, grudges included.
    FactionStandings Standings;
    std::string Loadout; ///< The variant that a mission arms everybody but the player with; empty: none of its own.

private:
    void EndOneSidedWars(std::span<const std::string> ids);
    void EndFalsePeace();
    void PlayProvocation(const GameStep& step, const Battlefield& battlefield);

    const GameOptions& m_Options;
    FactionRelations m_AtFirst;
    float m_ProvokeClock = 0; ///< Of scripted provocations.
};
