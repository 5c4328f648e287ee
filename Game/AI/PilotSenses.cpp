#include "AI/EnemyPilot.h"

#include "AI/PilotMath.h"
#include "Mech/GameLog.h"

#include <charconv>

using DirectX::XMFLOAT3;
using Engine::operator-;

// What a pilot knows: damage, sight, sensors, noises, his squad's news, and whom he therefore fights.

namespace {

constexpr float kSightSeconds = 0.2f;
constexpr float kSightRange = 1500, kSightHalfAngle = 75, kAllRoundRange = 60;
constexpr float kFeltRange = 60;  ///< So near, a mech shakes the ground under one that can't see it.
constexpr float kNoiseRange = 60; ///< Around a noise whose maker isn't known.
constexpr float kEyeHeight = 0.92f;
constexpr float kHeavyHit = 20;
constexpr float kFireDamage = 12; ///< Points per second: a hot reactor eats away less than that.

} // namespace

/// Those whom the pilot's faction is at war with. A world without relations lists hostile mechs only.
std::span<const WorldMech> EnemyPilot::FindHostiles(const PilotWorld& world) {
    m_Hostiles.clear();
    if (world.Relations && !world.Mechs.empty()) {
        for (const WorldMech& mech : world.Mechs)
            if (world.Relations->Between(Faction, mech.Faction) == Relation::Hostile) m_Hostiles.push_back(mech);
        return m_Hostiles;
    }
    if (!world.Mechs.empty() || !world.Player) return world.Mechs;
    AddWorldMech(m_Hostiles, 0, *world.Player, nullptr, world.PlayerCollider, {},
                 Directed ? "the target" : "the player")
        .Marked = true;
    return m_Hostiles;
}

PilotContact& EnemyPilot::Remember(int id) {
    for (PilotContact& contact : Memory)
        if (contact.Id == id) return contact;
    return Memory.emplace_back(PilotContact{.Id = id});
}

void EnemyPilot::FeelHitFrom(int shooterId, const XMFLOAT3& position) {
    Remember(shooterId).SinceHitMe = 0;
    m_PendingHit = HitReport{shooterId, position};
}

void EnemyPilot::TurnOn(int shooterId, const XMFLOAT3& position) {
    FeelHitFrom(shooterId, position);
    Remember(shooterId).Visible = true;
    m_SenseTimer = kSightSeconds;
    m_RethinkTimer = 0;
}

void EnemyPilot::FeelDamage(float dt, const PilotSelf& self) {
    float points = 0;
    for (int section = 0; section < MechSection::Count; ++section) {
        points += self.Health.Structure[section];
        for (const float armour : self.Health.Armour[section]) points += armour;
    }
    const float lost = m_HealthBefore >= 0 ? m_HealthBefore - points : 0;
    m_HealthBefore = points;
    SinceHitTaken = lost > kFireDamage * dt ? 0 : SinceHitTaken + dt;
    SinceHeavyHit = lost >= kHeavyHit ? 0 : SinceHeavyHit + dt;
}

// ---- Eyes and sensors ----------------------------------------------------------------------------------------------

void EnemyPilot::Sense(float dt, const PilotSelf& self, const PilotWorld& world) {
    m_SenseTimer -= dt;
    const bool look = m_SenseTimer <= 0;
    if (look) m_SenseTimer += kSightSeconds;

    // With the sensors' rules he sees what his cameras show, unless he looks out of the hatch.
    const bool byCameras = world.Sensing && self.Cockpit && !ByEye;
    for (PilotContact& contact : Memory) contact.Present = false;
    for (const WorldMech& mech : world.Mechs) {
        PilotContact& contact = Remember(mech.Id);
        contact.Present = true;
        contact.Alive = mech.Alive;
        if (look || !contact.Alive) {
            const SensedContact* sensed = nullptr;
            if (world.Sensing && world.Sensing->Tuning)
                for (const SensedContact& entry : world.Sensing->Contacts)
                    if (entry.Id == mech.Id) sensed = &entry;
            contact.Visible = contact.Alive && !(sensed && sensed->InSmoke) && Look(self, world, mech, byCameras);
            contact.Sensed = contact.Alive && !contact.Visible && sensed && AskSensors(self, world, mech, *sensed);
            contact.SensedBy = contact.Sensed ? world.Sensing->Mode : SensorMode::Off;
            if (byCameras && contact.Alive && !contact.Visible &&
                GroundDistance(self.Mech.Position, mech.Position) <= kFeltRange) {
                contact.Known = true;
                contact.LastPosition = mech.Position;
            }
        }
        contact.Seen = contact.Visible;
        if (contact.Seen || contact.Sensed) {
            contact.Known = true;
            contact.LastPosition = mech.Position;
        }
        contact.SeenFor = contact.Seen ? contact.SeenFor + dt : 0;
        contact.UnseenFor = contact.Seen ? 0 : contact.UnseenFor + dt;
        contact.SinceHitMe += dt;
    }

    if (m_PendingHit && !world.Mechs.empty()) {
        const auto shooter = std::ranges::find(world.Mechs, m_PendingHit->ShooterId, &WorldMech::Id);
        PilotContact& contact = Remember(shooter != world.Mechs.end() ? shooter->Id : world.Mechs.front().Id);
        if (!contact.Seen && !contact.Sensed) {
            contact.Known = true;
            contact.LastPosition = m_PendingHit->From;
        }
        m_PendingHit.reset();
    }
    Listen(dt, self, world);
    TakeSharedContacts(world);
}

bool EnemyPilot::Look(const PilotSelf& self, const PilotWorld& world, const WorldMech& mech, bool byCameras) const {
    const XMFLOAT3 eye = Above(self.Mech.Position, kEyeHeight * self.Mech.Class.Height);
    const GroundVector ahead = ForwardOf(self.Mech.TorsoHeading);
    const float range = Blind ? std::min(kSightRange, Tuning.BlindSightMeters) : kSightRange;
    static const float s_Cone = std::cos(kSightHalfAngle * kRadiansPerDegree);
    // The head first, then the chest: half a mech behind a wall is still seen.
    for (const float share : {0.9f, 0.6f}) {
        const XMFLOAT3 point = Above(mech.Position, share * mech.Height);
        const float distance = std::hypot(GroundDistance(eye, point), point.y - eye.y);
        const float along = (point.x - eye.x) * ahead.X + (point.z - eye.z) * ahead.Z;
        if (distance > range) return false;
        if (!byCameras && distance > kAllRoundRange && along / distance < s_Cone) return false;
        if (IsLineClear(world.Collision, eye, point, 0.15f) && (!byCameras || self.Cockpit->Sees(self.Mech, point)))
            return true;
    }
    return false;
}

bool EnemyPilot::AskSensors(const PilotSelf& self, const PilotWorld& world, const WorldMech& mech,
                            const SensedContact& contact) const {
    const PilotSensing& head = *world.Sensing;
    const XMFLOAT3 eye = Above(self.Mech.Position, kEyeHeight * self.Mech.Class.Height);
    const XMFLOAT3 point = Above(mech.Position, 0.6f * mech.Height);
    const float distance = Engine::Length(point - eye);
    if (distance > SensorRange(head.Mode, head, *head.Tuning)) return false;
    SensorSight sight;
    if (head.Mode != SensorMode::Sonar)
        sight = SensorLineOfSight(world.Collision, eye, point, head.Tuning->ThermalBlockHeight);
    return ::Sense({.Id = mech.Id,
                    .Distance = distance,
                    .HiddenFromRadar = sight.AnythingHit,
                    .ThermalBlocked = sight.Blocked,
                    .SpeedShare = contact.SpeedShare,
                    .SecondsSinceShot = contact.SecondsSinceShot,
                    .Heat = contact.Heat},
                   head, *head.Tuning)
        .Detected;
}

// ---- Ears, and what others tell ------------------------------------------------------------------------------------

void EnemyPilot::Hear(std::string_view name, const XMFLOAT3& position, float loudness, int sourceId) {
    m_Perception.ReportEvent(position, loudness,
                             sourceId >= 0 ? fmt::format("{}#{}", name, sourceId) : std::string(name));
}

void EnemyPilot::Listen(float dt, const PilotSelf& self, const PilotWorld& world) {
    if (m_Perception.Watchers.empty())
        m_Perception.AddWatcher({.SightRange = kSightRange,
                                 .HalfAngleDegrees = kSightHalfAngle,
                                 .NearDistance = kAllRoundRange,
                                 .EyeHeight = kEyeHeight * self.Mech.Class.Height,
                                 .Interval = kSightSeconds});
    Engine::Perception::Watcher& ears = m_Perception.Watchers.front();
    ears.Position = self.Mech.Position;
    ears.Yaw = self.Mech.TorsoHeading * kRadiansPerDegree;
    ears.Settings.HearingScale = ByEye ? std::max(1.0f, Tuning.HatchHearing) : 1.0f;
    m_Perception.Update(dt, world.Collision);
    if (ears.HeardTime <= m_LastNoiseTime || world.Mechs.empty()) return;
    m_LastNoiseTime = ears.HeardTime;

    // Who made it: it is said, or there is somebody near it, or it fits whom he is looking for.
    int id = -1;
    if (const std::size_t mark = ears.HeardName.rfind('#'); mark != std::string::npos)
        std::from_chars(ears.HeardName.data() + mark + 1, ears.HeardName.data() + ears.HeardName.size(), id);
    const auto isListed = [&](int other) {
        return std::ranges::find(world.Mechs, other, &WorldMech::Id) != world.Mechs.end();
    };
    if (id >= 0 && !isListed(id)) return; // A friend.
    if (id < 0) {
        float nearest = kNoiseRange;
        for (const WorldMech& mech : world.Mechs) {
            const float distance = GroundDistance(mech.Position, ears.HeardPosition);
            if (distance >= nearest) continue;
            nearest = distance;
            id = mech.Id;
        }
        if (id < 0) id = isListed(TargetId) ? TargetId : world.Mechs.front().Id;
    }
    PilotContact& contact = Remember(id);
    if (contact.Seen || !contact.Alive) return;
    contact.Known = true;
    contact.LastPosition = ears.HeardPosition;
}

void EnemyPilot::TakeSharedContacts(const PilotWorld& world) {
    Role = world.Squad ? world.Squad->Role : SquadRole::None;
    if (!world.Squad || !Tuning.SquadShareContacts) return;
    for (const SharedContact& shared : world.Squad->Contacts) {
        PilotContact& contact = Remember(shared.Id);
        if (contact.Seen || contact.Sensed || !contact.Alive || !contact.Present) continue;
        if (contact.Known && contact.UnseenFor <= shared.Age) continue;
        contact.Known = true;
        contact.LastPosition = shared.Position;
    }
}

// ---- Whom he fights ------------------------------------------------------------------------------------------------

float EnemyPilot::ScoreOf(const PilotSelf& self, const PilotWorld& world, const WorldMech& mech,
                          const PilotContact& contact) const {
    float score = mech.Weight;
    if (contact.Seen)
        score += Tuning.TargetSeenBonus;
    else if (!contact.Sensed)
        score -= Tuning.TargetSeenBonus;
    if (contact.SinceHitMe < Tuning.TargetHitSeconds) score += Tuning.TargetHitBonus;
    if (mech.Marked || (world.Squad && world.Squad->MarkedTarget == mech.Id)) score += Tuning.TargetMarkBonus;
    if (contact.Seen && mech.Mech) {
        const XMFLOAT3 eye = Above(self.Mech.Position, kEyeHeight * self.Mech.CurrentHeight());
        if (Tuning.Difficulty >= 2 && HatchAimPoint(*mech.Mech, eye, Tuning.Difficulty, Tuning))
            score += Tuning.HatchTargetBonus;
        if (mech.Mech->Stance == MechStance::PoweredDown) score += Tuning.ShutdownTargetBonus;
    }
    score -= GroundDistance(self.Mech.Position, contact.LastPosition) / std::max(1.0f, Tuning.TargetDistanceMeters);
    return mech.Id == TargetId ? score + Tuning.TargetSwitchMargin : score;
}

void EnemyPilot::ChooseTarget(const PilotSelf& self, const PilotWorld& world) {
    const PilotContact* current = TargetId >= 0 ? &Remember(TargetId) : nullptr;
    if (!current || !current->Present || !current->Alive || !current->Known || m_RethinkTimer <= 0) {
        m_RethinkTimer = Tuning.TargetRethinkSeconds;
        float best = -1e9f;
        const WorldMech* chosen = nullptr;
        for (const WorldMech& mech : world.Mechs) {
            PilotContact& contact = Remember(mech.Id);
            if (!contact.Alive || !contact.Known) continue;
            contact.Score = ScoreOf(self, world, mech, contact);
            if (contact.Score <= best) continue;
            best = contact.Score;
            chosen = &mech;
        }
        const int id = chosen ? chosen->Id : -1;
        if (id != TargetId) {
            if (chosen && TargetId >= 0) {
                ++TargetSwitches;
                LogGame("{} {} pilot: target {} -> {} (score {:.2f})", Faction, Directed ? "wingman" : "enemy",
                        Target ? Target->Label : "?", chosen->Label.empty() ? "?" : chosen->Label, best);
            }
            TargetId = id;
            VulnerableFor = 0;
            Vulnerability.clear();
        }
    }

    Target.reset();
    const auto mech = std::ranges::find(world.Mechs, TargetId, &WorldMech::Id);
    if (mech != world.Mechs.end()) Target = MakePilotTarget(*mech);
    const PilotContact none;
    const PilotContact& contact = Target ? Remember(TargetId) : none;
    TargetSeen = contact.Seen;
    TargetSensed = contact.Sensed;
    TargetKnown = contact.Known;
    SeenFor = contact.SeenFor;
    UnseenFor = contact.UnseenFor;
    if (TargetKnown) LastKnown = contact.LastPosition;
}

/// A target that can't answer quickly invites a flank.
void EnemyPilot::JudgeVulnerability(float dt, const PilotSelf& self, const PilotWorld& world) {
    Vulnerability.clear();
    if (Target && !Target->Destroyed && Role != SquadRole::Suppress && !Directed) {
        if (Target->ShutDown)
            Vulnerability = "shut down";
        else if (Target->Braced)
            Vulnerability = "braced";
        else if (Target->Crouched)
            Vulnerability = "crouched";
        else if (world.Squad) {
            const auto off = [&](const XMFLOAT3& point) {
                return std::abs(Wrap180(BearingTo(Target->Position, point) - Target->TorsoHeading));
            };
            const bool facesMate =
                std::ranges::any_of(world.Squad->Mates, [&](const XMFLOAT3& mate) { return off(mate) <= 30; });
            if (facesMate && off(self.Mech.Position) > Tuning.FlankEngagedDegrees)
                Vulnerability = "engaged with another target";
        }
    }
    VulnerableFor = !Vulnerability.empty() && TargetSeen ? VulnerableFor + dt : 0;
}
