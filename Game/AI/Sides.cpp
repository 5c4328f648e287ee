/*
 * Settles which factions meet in a fight and how they stand to each other, and turns hits by the
 * player's side into warnings or open hostility. SetSides needs a filled Book and comes before the
 * rest: it builds Relations, hands them to Standings and keeps the result for ForgetGrudges.
 * During the fight ProvokeFaction feeds hits to Standings and UpdateProvocation lets grudges run
 * out. Between reads Relations, so a change made in Standings has to be copied back before anybody
 * asks.
 */
#include "AI/Sides.h"

#include "AI/FactionDoctrine.h"
#include "Controls/GameOptions.h"
#include "Mech/FighterIds.h"
#include "Mech/GameLog.h"
#include "World/Battlefield.h"

// Works on its own copy and changes ASCII letters only, 'a' (97) to 'A' (65); other bytes, such as
// those of accented letters in UTF-8, stay as they are.
std::string UpperCase(std::string text) {
    std::ranges::transform(text, text.begin(),
                           [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
    return text;
}

void Sides::SetSides(const std::optional<MissionSides>& sides) {
    Current = sides ? *sides : Book.DefaultSides();
    // An empty option leaves the side as the mission or the book has it. One that is given also
    // turns the styling on, even if it names the same faction.
    const auto choose = [&](const std::string& option, std::string& side) {
        if (option.empty()) return;
        side = Book.NameOf(option);
        Current.Styled = true;
    };
    choose(m_Options.PlayerFaction, Current.Player);
    choose(m_Options.EnemyFaction, Current.Enemy);
    choose(m_Options.ThirdFaction, Current.Third);
    if (Current.Enemy == Current.Player) {
        // If the player has taken the book's usual enemy, the book's usual player side becomes the
        // enemy, so the two swap places.
        Current.Enemy = Book.Enemy != Current.Player ? Book.Enemy : Book.Player;
        WarnGame("Sides: {} can't fight itself: the enemy is {}", Current.Player, Current.Enemy);
    }
    for (const std::string& id : {Current.Player, Current.Enemy, Current.Third})
        if (!id.empty() && !Book.Factions.empty() && !Book.Find(id))
            WarnGame("Sides: no faction '{}' in Assets/Factions (it fights, unstyled)", id);
    if (m_Options.FactionLineup) Current.Styled = true;

    // The book's relations come first, because the options below overwrite single pairs of them.
    Relations = Book.RelationsFor(Current);
    if (m_Options.FactionLineup)
        for (const Faction& a : Book.Factions)
            for (const Faction& b : Book.Factions)
                if (a.Id != b.Id) Relations.Set(a.Id, b.Id, Relation::Neutral);
    if (!m_Options.ThirdRelation.empty() && !Current.Third.empty()) {
        const std::string& wish = m_Options.ThirdRelation;
        const std::optional<Relation> relation = ParseRelationName(wish);
        // Parsing alone isn't enough: the wish must also be spelt as one of these three words, or
        // it is reported and changes nothing.
        if (relation && (wish == "neutral" || wish == "hostile" || wish == "allied")) {
            Relations.Set(Current.Player, Current.Third, *relation);
            Relations.Set(Current.Third, Current.Player, *relation);
        } else {
            WarnGame("--third-relation: '{}' isn't neutral, hostile or allied", wish);
        }
    }
    if (m_Options.Provoke && !Current.Third.empty()) {
        // A grudge that a short run sees the end of.
        FactionRelation option{.A = Current.Third, .B = Current.Player};
        // The same rule is set for both directions by swapping A and B, so the grudge lasts 12
        // seconds whichever of the two it is looked up from.
        option.Rules = Engine::JsonValue::MakeObject();
        option.Rules.Set("grudgeSeconds", 12);
        Relations.SetOption(option);
        std::swap(option.A, option.B);
        Relations.SetOption(option);
    }
    // Standings must know the new relations, and whether it is enabled, before the two corrections
    // below, which ask it who can answer and change relations through it.
    Standings.Reset(Relations, &Book);
    m_ProvokeClock = 0;
    Standings.Enabled = !m_Options.FactionLineup;

    std::vector<std::string> ids{Current.Player, Current.Enemy};
    if (Current.HasThird()) ids.push_back(Current.Third);
    std::vector<std::string> everybody = ids; // The map's units can be of any faction.
    // The three sides alone go into the log, but the check for one-sided wars covers the book's
    // other factions too. The search keeps a faction from being listed twice.
    for (const Faction& faction : Book.Factions)
        if (std::ranges::find(ids, faction.Id) == ids.end()) everybody.push_back(faction.Id);
    EndOneSidedWars(everybody);
    EndFalsePeace();
    // Saved after the corrections, so a restart of the fight doesn't bring back a war that only
    // one side wages.
    m_AtFirst = Relations;
    LogGame("Sides: {}{}; relations: {}", Current.Describe(), Current.Styled ? " (styled: paint and doctrine)" : "",
            DescribeRelations(Relations, ids));
}

void Sides::ForgetGrudges() {
    // Both are set back together; otherwise the next copy from Standings would bring the old
    // grudges back into Relations.
    Relations = m_AtFirst;
    Standings.Reset(Relations, &Book);
}

/// A side that is shot at must be able to shoot back, at once or when it has had enough.
void Sides::EndOneSidedWars(std::span<const std::string> ids) {
    if (!Standings.Enabled) return;
    for (const std::string& attacker : ids)
        for (const std::string& victim : ids) {
            // A faction paired with itself drops out here, since the same relation can't be both
            // hostile and not.
            const bool oneSided =
                Between(attacker, victim) == Relation::Hostile && Between(victim, attacker) != Relation::Hostile;
            // Only the hits of the player's side are ever held against it.
            if (!oneSided || (attacker == Current.Player && Standings.CanAnswer(victim, attacker))) continue;
            WarnGame("Sides: {} is at war with {}, which could never answer: they are at war both ways", attacker,
                     victim);
            Standings.SetRelation(attacker, victim, Relation::Hostile);
            // Copied at once, because Between reads Relations and later pairs in these loops must
            // see the change.
            Relations = Standings.Relations();
        }
}

/// The player's enemy must be one, at once or when he has had enough.
void Sides::EndFalsePeace() {
    const std::string &player = Current.Player, &enemy = Current.Enemy;
    if (!Standings.Enabled || Between(enemy, player) == Relation::Hostile || Standings.CanAnswer(enemy, player)) return;
    WarnGame("Sides: {} is {} to {}, its enemy, whatever happens: they are at war", enemy,
             RelationName(Between(enemy, player)), player);
    Standings.SetRelation(enemy, player, Relation::Hostile);
    Relations = Standings.Relations();
}

// The reference leads into Current or into the fighter, so it is good only as long as that string
// is.
const std::string& Sides::FactionOf(const Fighter& fighter) const {
    const bool isOurs = fighter.Kind == FighterKind::Player || fighter.Kind == FighterKind::Wingman;
    return isOurs ? Current.Player : fighter.Faction;
}

// Null means that the machine keeps its own paint: for the player's faction in an unstyled fight,
// and for a faction that the book doesn't have.
const DirectX::XMFLOAT4* Sides::PaintOf(std::string_view faction) const {
    if (!Current.Styled && faction == Current.Player) return nullptr;
    const Faction* known = Book.Find(faction);
    return known ? &known->Hull : nullptr;
}

EnemyPilotTuning Sides::TuningFor(std::string_view faction, const EnemyPilotTuning& base) const {
    // The rule of PaintOf again: without styling, the player's faction keeps the base numbers
    // while the others still get their doctrine.
    const Faction* known = Current.Styled || faction != Current.Player ? Book.Find(faction) : nullptr;
    return known ? PaintOver(*known, base) : base;
}

std::string Sides::StartupStyle() const {
    const Faction* own = Book.Find(Current.Player);
    return own ? own->Startup : std::string();
}

// The view points into the book's faction, unlike StartupStyle's copy, so it mustn't outlive that
// entry. It is empty for an unknown faction.
std::string_view Sides::GripStyle() const {
    const Faction* own = Book.Find(Current.Player);
    return own ? std::string_view(own->Sticks) : std::string_view();
}

// ---- Provocation ----

void Sides::UpdateProvocation(const GameStep& step, const Battlefield& battlefield) {
    const auto events = Standings.Update(step.Dt);
    // Comes before the loop, whose log lines read the restored relation through Between.
    if (!events.empty()) Relations = Standings.Relations();
    for (const StandingEvent& event : events) {
        step.Out.ShowStatus(fmt::format("{} stands down", UpperCase(NameOf(event.Victim))));
        step.Out.RadioBlip();
        LogGame("Provocation: {} stands down toward {}: {} again", event.Victim, event.Provoker,
                RelationName(Between(event.Victim, event.Provoker)));
    }
    if (m_Options.Provoke && step.Scripted && !Current.Third.empty()) PlayProvocation(step, battlefield);
}

/// The player hits the third side's nearest mech, first lightly, then in earnest.
void Sides::PlayProvocation(const GameStep& step, const Battlefield& battlefield) {
    // Keeps the clock from before this step beside the advanced one, so that a hit falls in the
    // one step that crosses its time. With 0.02 s steps, going from 1.99 to 2.01 sets off the hit
    // at 2 s; the next step starts at 2.01 and skips it.
    const float before = std::exchange(m_ProvokeClock, m_ProvokeClock + step.Dt);
    for (const auto& [time, amount] : {std::pair{2.0f, 14.0f}, std::pair{5.0f, 30.0f}}) {
        if (before >= time || m_ProvokeClock < time) continue;
        const Fighter* player = battlefield.Find(kPlayerId);
        const Fighter* nearest = nullptr;
        for (const Fighter& fighter : battlefield.Fighters())
            if (fighter.Kind == FighterKind::Enemy && fighter.Faction == Current.Third && !fighter.IsDestroyed() &&
                player &&
                (!nearest || GroundDistance(player->Position(), fighter.Position()) <
                                 GroundDistance(player->Position(), nearest->Position())))
                nearest = &fighter;
        // Without a player nearest stays null as well, so he isn't dereferenced below. A hit that
        // finds no target is dropped, since the clock has already passed its time.
        if (!nearest) continue;
        LogGame("Provocation: --provoke: your scripted hits on {}'s mech {}", Current.Third, nearest->Id);
        ProvokeFaction({.Faction = Current.Third,
                        .Point = nearest->Position(),
                        .From = player->Position(),
                        .ShooterId = kPlayerId,
                        .Amount = amount},
                       step.Out);
    }
}

void Sides::ProvokeFaction(const Provocation& p, Feedback& out) {
    // A wingman's hits don't feed a grudge that is there already.
    if (p.ShooterId != kPlayerId && Standings.GrudgeSecondsLeft(p.Faction, Current.Player) > 0) return;
    // Standings weighs the hit and says what came of it. A warning is shown and changes no
    // relation; a result that is neither Warned nor Provoked ends without a word.
    const ProvocationResult result = Standings.Provoke(Current.Player, p.Faction, p.Amount, p.Splash, p.Kill);
    const ProvocationRules rules = Standings.ProvocationRules(p.Faction, Current.Player);
    const std::string name = UpperCase(NameOf(p.Faction));
    if (result == ProvocationResult::Warned) {
        out.ShowStatus(fmt::format("{}: {}, hold your fire", name, NameOf(Current.Player)));
        out.RadioBlip();
        LogGame("Provocation: {} warns {} (meter {:.0f}% of {:.0f})", p.Faction, Current.Player,
                100 * Standings.MeterShare(p.Faction, Current.Player), rules.Threshold);
    }
    if (result != ProvocationResult::Provoked) return;
    // Updated before the alarm goes out, so that a handler that asks Between already finds the
    // faction hostile.
    Relations = Standings.Relations();
    out.ShowStatus(fmt::format("{} IS HOSTILE", name));
    out.RadioBlip();

    // With no handler set, nobody is told and the log counts 0 mechs.
    const int alarmed = OnAlarm ? OnAlarm({p.Faction, p.Point, p.From, rules.AlarmMeters, p.ShooterId}) : 0;
    // A huge number stands for a grudge without end: above 1e8 the log says "for good", while 12
    // gives "12 s".
    const float left = Standings.GrudgeSecondsLeft(p.Faction, Current.Player);
    LogGame("Provocation: {} provoked by {}{}: hostile both ways for {}; {} of its mechs alarmed within {:.0f} m",
            p.Faction, Current.Player, p.Kill ? " (a kill)" : "",
            left > 1e8f ? std::string("good") : fmt::format("{:.0f} s", left), alarmed, rules.AlarmMeters);
}
