/*
 * Counts the damage one faction takes from another and turns it into a grudge that runs out with
 * time. Reset comes first and takes the base relations and the rules; then Provoke fills the meter
 * of a pair of victim and provoker, and Update drains meters, runs grudges down and erases settled
 * pairs. Grudges never enter m_Relations: Relations lays them over a copy as hostility both ways.
 * CanProvoke therefore still sees the base relation during a grudge, which is what lets Provoke
 * refresh it.
 */
#include "Factions/FactionStandings.h"

#include "Factions/FactionBook.h"

using Engine::JsonValue;

namespace {

constexpr float kForever = 1e9f;
// A grudge above zero is the mark of fighting, so rules with zero seconds must still yield a
// little.
constexpr float kLeastGrudgeSeconds = 0.1f;
constexpr float kWarnPauseSeconds = 10;
constexpr float kBlinkSeconds = 10;
constexpr float kAlliesPatience = 3;
constexpr float kMostPatience = 195; // points: a Light mech's torso is shot through by then

} // namespace

std::string_view ProvocationResultName(ProvocationResult result) {
    constexpr std::string_view kNames[] = {"none", "warned", "provoked", "refreshed", "stood down"};
    const auto index = static_cast<std::size_t>(result);
    // The names follow the order of the enum; a negative value turns into a huge index and gives
    // "?" too.
    return index < std::size(kNames) ? kNames[index] : "?";
}

void FactionStandings::Reset(const FactionRelations& relations, const FactionBook* book) {
    m_Relations = relations;
    m_Pairs.clear();
    m_Tempers.clear();
    m_Provocation = JsonValue::MakeObject();
    if (!book) return;
    m_Provocation = book->Provocation;
    for (const Faction& faction : book->Factions)
        if (faction.Provocation.IsObject()) m_Tempers.emplace_back(faction.Id, faction.Provocation);
}

// ---- The rules of a pair -------------------------------------------------------------------------------------------

ProvocationRules FactionStandings::ProvocationRules(std::string_view victim, std::string_view provoker) const {
    ::ProvocationRules rules;
    // All layers are read into one struct, so their order decides which wins.
    ReadProvocationRules(m_Provocation, rules);
    for (const auto& [id, temper] : m_Tempers)
        if (id == victim) ReadProvocationRules(temper, rules);
    if (const FactionRelation* option = m_Relations.FindOption(victim, provoker))
        ReadProvocationRules(option->Rules, rules);
    return rules;
}

bool FactionStandings::CanProvoke(std::string_view victim, std::string_view provoker) const {
    if (!Enabled || victim.empty() || provoker.empty() || victim == provoker) return false;
    const FactionRelation* option = m_Relations.FindOption(victim, provoker);
    if (option && !option->Provoke) return false;
    const Relation relation = m_Relations.Between(victim, provoker);
    return relation == Relation::Neutral || (relation == Relation::Allied && ProvocationRules(victim, provoker).Allies);
}

bool FactionStandings::CanAnswer(std::string_view victim, std::string_view provoker) const {
    // An ally's threshold counts three times: 65 gives 195 and can still answer, 70 gives 210 and
    // can't.
    return CanProvoke(victim, provoker) &&
           EffectiveThreshold(victim, provoker, ProvocationRules(victim, provoker)) <= kMostPatience;
}

float FactionStandings::EffectiveThreshold(std::string_view victim, std::string_view provoker,
                                           const ::ProvocationRules& rules) const {
    const bool allied = m_Relations.Between(victim, provoker) == Relation::Allied;
    // The floor keeps MeterShare from dividing by zero.
    return std::max(0.001f, rules.Threshold * (allied ? kAlliesPatience : 1));
}

// ---- Grudges -------------------------------------------------------------------------------------------------------

ProvocationResult FactionStandings::Provoke(std::string_view provoker, std::string_view victim, float amount,
                                            bool splash, bool kill) {
    // Written as !(amount > 0) so that NaN is turned away too; a kill counts even without points.
    if (!CanProvoke(victim, provoker) || (!(amount > 0) && !kill)) return ProvocationResult::None;
    const ::ProvocationRules rules = ProvocationRules(victim, provoker);
    const float grudge = std::max(kLeastGrudgeSeconds, rules.GrudgeSeconds);
    // The key has the victim first, though the parameters have the provoker first.
    PairState& state = m_Pairs[{std::string(victim), std::string(provoker)}];
    if (state.Grudge > 0) {
        // Set anew, not added up: with grudges of 20 seconds and 5 left, a hit makes it 20.
        state.Grudge = state.Permanent ? kForever : grudge;
        return ProvocationResult::Refreshed;
    }

    const float threshold = EffectiveThreshold(victim, provoker, rules);
    state.Meter += std::max(0.0f, amount) * (splash ? rules.SplashShare : 1);
    // Say the threshold is 100 and WarnShare and SplashShare are 0.5: a splash of 60 adds 30 and
    // gives None, a direct 30 makes 60 and warns, another 40 makes 100 and provokes.
    if (!(kill && rules.KillProvokes) && state.Meter < threshold) {
        if (state.Meter < rules.WarnShare * threshold || state.WarnCooldown > 0) return ProvocationResult::None;
        state.WarnCooldown = kWarnPauseSeconds;
        return ProvocationResult::Warned;
    }

    const FactionRelation* option = m_Relations.FindOption(victim, provoker);
    state.Permanent = option && option->Permanent;
    state.Grudge = state.Permanent ? kForever : grudge;
    // Cuts off what went over, or fills up after a kill, so MeterShare reads 1 while the rules
    // stay the same.
    state.Meter = threshold;
    return ProvocationResult::Provoked;
}

std::vector<StandingEvent> FactionStandings::Update(float dt) {
    dt = std::max(0.0f, dt);
    std::vector<StandingEvent> events;
    for (auto pair = m_Pairs.begin(); pair != m_Pairs.end();) {
        const auto& [victim, provoker] = pair->first;
        PairState& state = pair->second;
        state.WarnCooldown = std::max(0.0f, state.WarnCooldown - dt);
        bool over = false;
        if (state.Grudge > 0) {
            if (!state.Permanent) state.Grudge -= dt;
            over = state.Grudge <= 0;
            // The event takes copies of the names, since the erase below destroys the key they
            // refer to.
            if (over) events.push_back({ProvocationResult::StoodDown, victim, provoker});
        } else {
            state.Meter = std::max(0.0f, state.Meter - ProvocationRules(victim, provoker).DecayPerSecond * dt);
            // A drained pair stays until its warning pause has run out; erased sooner, it could
            // warn again at the next hits.
            over = state.Meter == 0 && state.WarnCooldown == 0;
        }
        pair = over ? m_Pairs.erase(pair) : std::next(pair);
    }
    return events;
}

FactionRelations FactionStandings::Relations() const {
    FactionRelations relations = m_Relations;
    for (const auto& [pair, state] : m_Pairs) {
        if (state.Grudge <= 0) continue;
        relations.Set(pair.first, pair.second, Relation::Hostile);
        relations.Set(pair.second, pair.first, Relation::Hostile);
    }
    return relations;
}

void FactionStandings::SetRelation(std::string_view a, std::string_view b, Relation relation) {
    m_Relations.Set(a, b, relation);
    if (a != b) m_Relations.Set(b, a, relation);
    // Without this an old grudge would still show as hostility over the new relation. No StoodDown
    // event comes of it.
    m_Pairs.erase({std::string(a), std::string(b)});
    m_Pairs.erase({std::string(b), std::string(a)});
}

// ---- Questions -----------------------------------------------------------------------------------------------------

const FactionStandings::PairState* FactionStandings::Find(std::string_view victim, std::string_view provoker) const {
    // The pointer holds until Update, SetRelation or Reset removes the pair.
    const auto pair = m_Pairs.find({std::string(victim), std::string(provoker)});
    return pair == m_Pairs.end() ? nullptr : &pair->second;
}

bool FactionStandings::HasGrudge(std::string_view victim, std::string_view provoker) const {
    return GrudgeSecondsLeft(victim, provoker) > 0;
}

float FactionStandings::GrudgeSecondsLeft(std::string_view victim, std::string_view provoker) const {
    const PairState* state = Find(victim, provoker);
    return state ? std::max(0.0f, state->Grudge) : 0;
}

float FactionStandings::MeterShare(std::string_view victim, std::string_view provoker) const {
    const PairState* state = Find(victim, provoker);
    return state ? state->Meter / EffectiveThreshold(victim, provoker, ProvocationRules(victim, provoker)) : 0;
}

bool FactionStandings::IsProvoked(std::string_view victim, std::string_view provoker) const {
    const PairState* state = Find(victim, provoker);
    if (!state) return false;
    // A permanent grudge never blinks, as no peace is coming.
    if (state->Grudge > 0) return !state->Permanent && state->Grudge <= kBlinkSeconds;
    return MeterShare(victim, provoker) >= ProvocationRules(victim, provoker).WarnShare;
}

std::vector<std::string> FactionStandings::GrudgesAgainst(std::string_view provoker) const {
    std::vector<std::string> victims;
    // The map is sorted by victim first, so a provoker can't be looked up directly; the victims
    // come out in order of id.
    for (const auto& [pair, state] : m_Pairs)
        if (pair.second == provoker && state.Grudge > 0) victims.push_back(pair.first);
    return victims;
}
