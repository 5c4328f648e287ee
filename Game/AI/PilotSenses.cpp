/*
 * Keeps a pilot's memory of the other mechs: whom he sees or senses, where he last knew them to
 * be, and for how long. Each frame Update measures damage, then looks, and only then takes in
 * reports, noises and the squad's contacts, so that hearsay never moves somebody he sees. Reports
 * and noises may come in at any time between; they wait in m_News and m_Ears for the next Update.
 * Looking is costly and happens five times a second, while places and clocks move on every frame.
 */
#include "AI/PilotSenses.h"

#include "AI/PilotMath.h"
#include "AI/PilotTuning.h"

#include <charconv>
#include <fmt/format.h>

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr float kSightSeconds = 0.2f;
constexpr float kSightRange = 1500, kSightHalfAngle = 75, kAllRoundRange = 60;
constexpr float kFeltRange = 60; ///< So near, a mech shakes the ground under one that can't see it.
constexpr float kFollowSeconds = 2;
constexpr float kNoiseRange = 60; ///< Around a noise whose maker isn't known.
constexpr float kHeavyHit = 20;
constexpr float kFireDamage = 12; ///< Points per second: a hot reactor eats away less than that.

// Needs both the sensing and its tuning; Watch hands over a contact only when it has them. The
// range is tested first, which saves the ray for those too far off.
bool AskSensors(const PilotFrame& now, const WorldMech& mech, const SensedContact& contact) {
    const PilotSensing& head = *now.World.Sensing;
    const XMFLOAT3 eye = Above(now.Here(), kMechEye * now.Self.Mech.Class.Height);
    const XMFLOAT3 point = Above(mech.Position, 0.6f * mech.Height);
    const float distance = Engine::Length(point - eye);
    if (distance > SensorRange(head.Mode, head, *head.Tuning)) return false;
    SensorSight sight;
    // Sonar goes without the ray, so the sight keeps its defaults.
    if (head.Mode != SensorMode::Sonar)
        sight = SensorLineOfSight(now.World.Collision, eye, point, head.Tuning->ThermalBlockHeight);
    return Sense({.Id = mech.Id,
                  .Distance = distance,
                  .HiddenFromRadar = sight.AnythingHit,
                  .ThermalBlocked = sight.Blocked,
                  .SpeedShare = contact.SpeedShare,
                  .SecondsSinceShot = contact.SecondsSinceShot,
                  .Heat = contact.Heat},
                 head, *head.Tuning)
        .Detected;
}

} // namespace

void PilotSenses::Update(const PilotFrame& now, int wantedId) {
    FeelDamage(now);
    const ClassCockpit* cockpit = now.Self.Cockpit;
    // Both flags must stand before Watch and Listen run: Blind shortens the sight, and ByEye
    // chooses between cameras and eyes and sharpens the ears. Without a cockpit he is never blind.
    Blind = cockpit && (cockpit->Report(now.Self.Mech).Blind || !cockpit->SeesAhead());
    ByEye = now.Self.Mech.HatchOpen >= 0.5f;
    Watch(now);
    TakeNews(now);
    Listen(now, wantedId);
    TakeSharedContacts(now);
}

PilotContact& PilotSenses::Remember(int id) {
    for (PilotContact& contact : Memory)
        if (contact.Id == id) return contact;
    return Memory.emplace_back(PilotContact{.Id = id});
}

// The contacts stay, with their clocks, but none counts as known. The noise mark goes back
// together with the ears, or a noise timed by the new ones could pass for an old one.
void PilotSenses::Forget() {
    for (PilotContact& contact : Memory) contact.Known = false;
    m_News.clear();
    m_Ears = {};
    m_LastNoiseTime = -1;
}

void PilotSenses::Lose(int id) {
    PilotContact& contact = Remember(id);
    contact.Known = false;
    // From here TakeSharedContacts measures whether a report is fresher than his vain search. Lost
    // 5 s ago, a sighting 8 s old near the same place is ignored, and one 3 s old sends him back.
    contact.SinceNews = 0;
}

void PilotSenses::Tell(int id, const XMFLOAT3& position) {
    // One report for each id: the latest replaces the one that still waits.
    std::erase_if(m_News, [&](const News& news) { return news.Id == id; });
    m_News.push_back({id, position});
}

// ---- Damage --------------------------------------------------------------------------------------------------------

void PilotSenses::FeelHitFrom(int shooterId, const XMFLOAT3& position) {
    Remember(shooterId).SinceHitMe = 0;
    Tell(shooterId, position);
    // Tell has just put this report at the back.
    m_News.back().IsHit = true;
}

void PilotSenses::FeelDamage(const PilotFrame& now) {
    float points = 0;
    for (int section = 0; section < MechSection::Count; ++section) {
        points += now.Self.Health.Structure[section];
        for (const float armour : now.Self.Health.Armour[section]) points += armour;
    }
    // A negative mark means that there is nothing to compare with yet. Repairs make the loss
    // negative, which counts as no hit.
    const float lost = m_HealthBefore >= 0 ? m_HealthBefore - points : 0;
    m_HealthBefore = points;
    // The threshold grows with the frame: at 0.02 s more than 0.24 points must go. A heavy hit is
    // measured by the whole loss of one frame instead.
    SinceHitTaken = lost > kFireDamage * now.Dt ? 0 : SinceHitTaken + now.Dt;
    SinceHeavyHit = lost >= kHeavyHit ? 0 : SinceHeavyHit + now.Dt;
}

// ---- Eyes and sensors ----------------------------------------------------------------------------------------------

void PilotSenses::Notice(int id) {
    Remember(id).Visible = true;
    // Restarting the timer keeps the next look from taking the sighting back at once.
    m_LookTimer = kSightSeconds;
}

void PilotSenses::Watch(const PilotFrame& now) {
    m_LookTimer -= now.Dt;
    const bool look = m_LookTimer <= 0;
    // Added, not set, so that an overrun carries over: at -0.02 the next look comes after 0.18 s.
    if (look) m_LookTimer += kSightSeconds;

    // With the sensors' rules he sees what his cameras show, unless he looks out of the hatch.
    const PilotSensing* sensing = now.World.Sensing;
    const bool byCameras = sensing && now.Self.Cockpit && !ByEye;
    for (PilotContact& contact : Memory) contact.Present = false;
    for (const WorldMech& mech : now.World.Mechs) {
        PilotContact& contact = Remember(mech.Id);
        contact.Present = true;
        contact.Alive = mech.Alive;
        // The dead don't wait for the next look: they lose sight and sensor marks in this very
        // frame.
        if (look || !contact.Alive) {
            const SensedContact* sensed = nullptr;
            if (sensing && sensing->Tuning)
                for (const SensedContact& entry : sensing->Contacts)
                    if (entry.Id == mech.Id) sensed = &entry;
            // Read before it is overwritten. Following needs an earlier sighting, so somebody who
            // first turns up off the cameras isn't picked up that way.
            const bool wasVisible = contact.Visible;
            const Sight sight =
                contact.Alive && !(sensed && sensed->InSmoke) ? Look(now, mech, byCameras) : Sight::None;
            contact.OffCameraFor = sight == Sight::OffCamera ? contact.OffCameraFor + kSightSeconds : 0;
            // Whom he saw he follows off his cameras for a moment, and as long as he feels him.
            const bool follows = wasVisible && (contact.OffCameraFor < kFollowSeconds ||
                                                GroundDistance(now.Here(), mech.Position) <= kFeltRange);
            contact.Visible = sight == Sight::Clear || (sight == Sight::OffCamera && follows);
            contact.Sensed = contact.Alive && !contact.Visible && sensed && AskSensors(now, mech, *sensed);
            contact.SensedBy = contact.Sensed ? sensing->Mode : SensorMode::Off;
            // Feeling gives the place alone, even through a wall: Visible stays false, and with it
            // Seen.
            if (byCameras && contact.Alive && !contact.Visible &&
                GroundDistance(now.Here(), mech.Position) <= kFeltRange)
                contact.PlaceAt(mech.Position);
        }
        contact.SinceNews += now.Dt;
        contact.Seen = contact.Visible;
        // Between looks the last verdict stands, but the place is the present one, so it doesn't
        // lag by up to 0.2 s.
        if (contact.Seen || contact.Sensed) contact.PlaceAt(mech.Position);
        contact.SeenFor = contact.Seen ? contact.SeenFor + now.Dt : 0;
        contact.UnseenFor = contact.Seen ? 0 : contact.UnseenFor + now.Dt;
        contact.SinceHitMe += now.Dt;
        contact.PassedOverFor = std::max(0.0f, contact.PassedOverFor - now.Dt);
    }
}

// Clear ends the search at once; OffCamera means that a line is free but no camera shows that
// point. With byCameras there must be a cockpit, and the cameras replace the forward cone.
PilotSenses::Sight PilotSenses::Look(const PilotFrame& now, const WorldMech& mech, bool byCameras) const {
    const MechState& own = now.Self.Mech;
    const XMFLOAT3 eye = Above(own.Position, kMechEye * own.Class.Height);
    const GroundVector ahead = ForwardOf(own.TorsoHeading);
    const float range = Blind ? std::min(kSightRange, now.Tuning.BlindSightMeters) : kSightRange;
    static const float s_Cone = std::cos(kSightHalfAngle * kRadiansPerDegree);
    Sight sight = Sight::None;
    // The head first, then the chest: half a mech behind a wall is still seen.
    for (const float share : {0.9f, 0.6f}) {
        const XMFLOAT3 point = Above(mech.Position, share * mech.Height);
        const float distance = std::hypot(GroundDistance(eye, point), point.y - eye.y);
        const float along = (point.x - eye.x) * ahead.X + (point.z - eye.z) * ahead.Z;
        // Returns what the head gave, which may already be OffCamera.
        if (distance > range) return sight;
        // The cosine of 75 degrees is about 0.26. At 200 m and 80 degrees to the side the share is
        // 0.17, so he misses it; at 50 m the cone isn't asked. That order also keeps a distance of
        // zero out of the division.
        if (!byCameras && distance > kAllRoundRange && along / distance < s_Cone) return sight;
        if (!HasClearSight(eye, point, now.World.Collision)) continue;
        if (!byCameras || now.Self.Cockpit->Sees(own, point)) return Sight::Clear;
        sight = Sight::OffCamera;
    }
    return sight;
}

// ---- Ears, and what others tell ------------------------------------------------------------------------------------

void PilotSenses::TakeNews(const PilotFrame& now) {
    const std::span<const WorldMech> mechs = now.World.Mechs;
    // With nobody listed the reports wait for a later frame.
    if (mechs.empty()) return;
    for (const News& news : m_News) {
        const auto named = std::ranges::find(mechs, news.Id, &WorldMech::Id);
        if (named == mechs.end() && news.IsHit) continue; // A stray, or a turret's: nobody whom he fights.
        // A report that names nobody listed, and is no hit, goes to the first on the list.
        PilotContact& contact = Remember(named != mechs.end() ? named->Id : mechs.front().Id);
        if (!contact.Seen && !contact.Sensed) contact.PlaceAt(news.Position);
    }
    m_News.clear();
}

void PilotSenses::Hear(std::string_view name, const XMFLOAT3& position, float loudness, int sourceId) {
    // Listen takes the number off again: "step" from 7 travels as "step#7".
    m_Ears.ReportEvent(position, loudness, sourceId >= 0 ? fmt::format("{}#{}", name, sourceId) : std::string(name));
}

void PilotSenses::Listen(const PilotFrame& now, int wantedId) {
    const MechState& own = now.Self.Mech;
    // Made on first use, and again after Forget has emptied the ears.
    if (m_Ears.Watchers.empty()) m_Ears.AddWatcher({.EyeHeight = kMechEye * own.Class.Height});
    Engine::Perception::Watcher& ears = m_Ears.Watchers.front();
    ears.Position = own.Position;
    ears.Settings.HearingScale = ByEye ? std::max(1.0f, now.Tuning.HatchHearing) : 1.0f;
    m_Ears.Update(now.Dt, now.World.Collision);
    const std::span<const WorldMech> mechs = now.World.Mechs;
    // Only a noise later than the mark is new. While nobody is listed the mark stays, so the noise
    // can still be taken up afterwards.
    if (ears.HeardTime <= m_LastNoiseTime || mechs.empty()) return;
    m_LastNoiseTime = ears.HeardTime;

    // Who made it: it is said, or there is somebody near it, or it fits whom he is looking for.
    int id = -1;
    // Without a readable number after the last mark the id stays -1, and the search below decides.
    if (const std::size_t mark = ears.HeardName.rfind('#'); mark != std::string::npos)
        std::from_chars(ears.HeardName.data() + mark + 1, ears.HeardName.data() + ears.HeardName.size(), id);
    const auto isListed = [&](int other) { return std::ranges::find(mechs, other, &WorldMech::Id) != mechs.end(); };
    if (id >= 0 && !isListed(id)) return; // A friend.
    if (id < 0) {
        // Shrinks with each nearer mech, so the nearest within 60 m wins, and the first listed on
        // a tie.
        float nearest = kNoiseRange;
        for (const WorldMech& mech : mechs) {
            const float distance = GroundDistance(mech.Position, ears.HeardPosition);
            if (distance >= nearest) continue;
            nearest = distance;
            id = mech.Id;
        }
        if (id < 0) id = isListed(wantedId) ? wantedId : mechs.front().Id;
    }
    PilotContact& contact = Remember(id);
    if (!contact.Seen && contact.Alive) contact.PlaceAt(ears.HeardPosition);
}

void PilotSenses::TakeSharedContacts(const PilotFrame& now) {
    if (!now.World.Squad || !now.Tuning.SquadShareContacts) return;
    for (const SharedContact& shared : now.World.Squad->Contacts) {
        PilotContact& contact = Remember(shared.Id);
        if (contact.Seen || contact.Sensed || !contact.Alive || !contact.Present) continue;
        // The fresher sighting wins: if he last saw it 4 s ago, a report of 3 s is taken and one
        // of 5 s isn't.
        if (contact.Known && contact.UnseenFor <= shared.Age) continue;
        // Where he has looked in vain he looks again only for somebody who has been seen there since.
        if (!contact.Known && contact.SinceNews < shared.Age &&
            GroundDistance(contact.LastPosition, shared.Position) <= kAllRoundRange)
            continue;
        // His own clocks run on, so later reports are still weighed against what he saw himself.
        contact.Known = true;
        contact.LastPosition = shared.Position;
    }
}
