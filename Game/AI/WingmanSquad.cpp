/*
 * Runs a squad of wingmen: places them, turns the shared orders into a directive for each, and
 * gathers what they have to say. Each frame, Update pools the known contacts and then takes the
 * members in turn: Direct writes the directive, TellWorld lists hostiles and sensor contacts, the
 * mech acts on both, and Report compares the new status with the one last told. Command and Order
 * change the shared Orders, which the next Update acts on. Spoken lines gather in Reports over
 * many frames, while Impacts holds those of one frame.
 */
#include "AI/WingmanSquad.h"

#include "AI/PilotMath.h"
#include "Combat/MechHits.h"
#include "Mech/GameLog.h"

using DirectX::XMFLOAT3;

namespace {

constexpr float kNewsSeconds = 6;
constexpr float kBeamSeconds = 1;       ///< That a beam burns: nobody should walk into it.
constexpr float kScoutMeters = 40;      ///< Before the leader, and from one to the next.
constexpr float kOrderedWeight = 1.25f; ///< Of whom the order names: only who attacks from much nearer comes first.

bool IsContact(WingmanStatus status) {
    return status == WingmanStatus::Find || status == WingmanStatus::Battle;
}

} // namespace

std::string_view WingmanStatusName(WingmanStatus status) {
    constexpr std::string_view kNames[] = {"MOVE", "WAIT", "FIND", "BATTLE", "CODE"};
    const auto index = static_cast<std::size_t>(status);
    // An unknown value reads as WAIT, the idle status.
    return kNames[index < std::size(kNames) ? index : 1];
}

WingmanStatus WingmanStatusOf(const EnemyPilot& pilot, const PilotDirective& directive) {
    if (pilot.State == PilotState::Destroyed) return WingmanStatus::Wait;
    // A foe out of sight and off the sensors still counts for MemorySeconds, so a short break in
    // contact doesn't end the status.
    const bool recent = pilot.Foe.Seen || pilot.Foe.Sensed || pilot.Foe.UnseenFor < directive.MemorySeconds;
    // Contact goes before movement: a pilot who walks to his post while he sees a foe is in
    // BATTLE, not in MOVE.
    if (pilot.Foe.Known && recent) return pilot.Foe.Seen ? WingmanStatus::Battle : WingmanStatus::Find;
    if (pilot.Legs.Active) return WingmanStatus::Move;
    return directive.AwaitBattleCode ? WingmanStatus::Code : WingmanStatus::Wait;
}

std::string_view ContactReport(WingmanStatus before, WingmanStatus now) {
    using enum WingmanStatus;
    if (now == Battle) return "Contact, engaging";
    // FIND has two meanings for the listener: after a battle the foe has slipped away, otherwise
    // somebody was sensed but not yet seen.
    if (now == Find) return before == Battle ? "Lost contact" : "Contact somewhere, can't see it";
    // An empty line means that there is nothing to say, as when a wingman merely goes from WAIT to
    // MOVE. Report relies on this.
    return IsContact(before) ? "Clear" : "";
}

std::string WeaponsText(std::span<const WeaponMount> weapons) {
    std::string text;
    for (const WeaponMount& mount : weapons) {
        const WeaponDef& def = mount.Def;
        // Mounts that are no guns are left out before the comma is set, so they leave no gap in
        // the list.
        if (!def.IsGun()) continue;
        if (!text.empty()) text += ", ";
        if (mount.Destroyed)
            text += fmt::format("{} lost", def.Name);
        else if (def.Magazine > 0)
            text +=
                fmt::format("{} {}/{} x{}", def.Name, mount.Loaded, def.Magazine, WeaponSystem::MagazinesLeft(mount));
        else
            text += def.Ammo > 0 ? fmt::format("{} {}", def.Name, mount.AmmoLeft) : def.Name;
    }
    return text;
}

// ---- The squad -----------------------------------------------------------------------------------------------------

void WingmanSquad::Spawn(int count, const MechClass& mechClass, std::vector<WeaponMount> loadout,
                         const LeaderState& leader, const EnemyPilotTuning& pilotTuning, MechNavmesh* navmesh,
                         const KyrellWingmenTuning& tuning, std::vector<XMFLOAT3> spawnPoints) {
    Members.clear();
    // The class, the loadout, the tuning and the spawn points are kept because Reset sets the same
    // mechs up again through Place, without being given them anew.
    m_Class = mechClass;
    m_Loadout = std::move(loadout);
    m_PilotTuning = pilotTuning;
    m_SpawnPoints = std::move(spawnPoints);
    Orders.Reset(tuning);
    LastCommand.reset();
    Selected = 0;
    for (int k = 0; k < std::clamp(count, 0, kMax); ++k) {
        // Members are held by pointer, so their addresses stay the same while the vector grows.
        Members.push_back(
            std::make_unique<Member>(Member{.Sounds = MechSoundDirector(fmt::format("wingman {}", k + 1), false),
                                            .Name = fmt::format("Wingman {}", k + 1)}));
        EnemyMech& mech = Members.back()->Mech;
        mech.Id = kFirstWingmanId + k;
        mech.Seed = 120 + k;
        mech.Pilot.Directed = true;
        // The squad is still growing here, so Place sees a smaller count than the final one. The
        // rally wedge depends on the index alone, so the slots come out the same; a formation
        // centred on the count would not.
        Place(static_cast<std::size_t>(k), leader, navmesh, tuning);
    }
}

void WingmanSquad::Place(std::size_t i, const LeaderState& leader, MechNavmesh* navmesh,
                         const KyrellWingmenTuning& tuning) {
    constexpr float kMarkerReach = 100; // the map's places are beside its start, but the leader may begin elsewhere
    XMFLOAT3 place;
    if (i < m_SpawnPoints.size() && GroundDistance(m_SpawnPoints[i], leader.Position) < kMarkerReach) {
        place = m_SpawnPoints[i];
    } else {
        // Default orders mean a rally, which always has a slot, so the optional can be read
        // unchecked. With Attack or Halt as the default it would be empty.
        place = *FormationSlot({}, static_cast<int>(i), static_cast<int>(Members.size()), leader, tuning);
        // Without walkable ground close by, the unsnapped slot is used.
        if (navmesh) place = navmesh->Snap(place, tuning.FormationMeters / 2).value_or(place);
    }
    EnemyMech& mech = Members[i]->Mech;
    mech.Pilot.Faction = Faction;
    mech.Setup(m_Class, m_Loadout, place, leader.Heading, m_PilotTuning, leader.Position);
}

// Puts the same members back at their places and forgets what they were told, so no old post,
// target or status reaches into the new start. The selection and the reports waiting to be read
// are left as they are.
void WingmanSquad::Reset(const LeaderState& leader, MechNavmesh* navmesh, const KyrellWingmenTuning& tuning) {
    for (std::size_t i = 0; i < Members.size(); ++i) {
        Place(i, leader, navmesh, tuning);
        Member& member = *Members[i];
        member.Directive = {};
        member.Sensing = {};
        member.Hostiles.clear();
        // With the timer at zero, the next Direct takes a fresh post.
        member.RepathTimer = 0;
        member.TargetId = -1;
        member.Status = member.ToldStatus = WingmanStatus::Wait;
    }
    Orders.Reset(tuning);
    LastCommand.reset();
}

void WingmanSquad::Clear(Engine::CollisionWorld& world, MechColliders& colliders) {
    for (auto& member : Members) {
        member->Sounds.StopAll();
        // The colliders are found by the mechs' ids, so they have to go before the members do.
        colliders.Remove(world, member->Mech.Id);
    }
    Members.clear();
    Impacts.clear();
    Reports.clear();
}

// ---- Each frame ----------------------------------------------------------------------------------------------------

void WingmanSquad::Update(const Frame& frame, const ShooterHitHandler& onHit) {
    if (!frame.Tuning || Members.empty()) return;
    Impacts.clear();
    // Pooled once before anybody moves, so that all members get the same list, whatever their
    // place in the loop.
    const std::vector<SharedContact> known = PoolContacts(frame);
    for (std::size_t i = 0; i < Members.size(); ++i) {
        Member& member = *Members[i];
        EnemyMech& mech = member.Mech;
        // Both calls have to come before mech.Update, which gets pointers to the directive and the
        // sensing that they fill. Direct still sees the pilot as the last frame left him.
        Direct(i, frame);
        TellWorld(member, frame);

        // Built anew for each member, since his own bounds must not stand in his way. Those who
        // come earlier in the loop have already moved.
        m_Obstacles.assign(frame.Obstacles.begin(), frame.Obstacles.end());
        for (const auto& other : Members)
            if (other.get() != &member) other->Mech.AppendBounds(m_Obstacles);
        // A copy for this member alone: its handler adds the shooter's mech to each hit, which the
        // squad's shared handler couldn't tell otherwise.
        ShotWorld shots = frame.Shots;
        shots.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
            if (onHit) onHit(mech, hit, damage, type, weapon);
        };
        std::vector<XMFLOAT3> mates, spared;
        const auto spare = [&](const XMFLOAT3& place, const GroundVector& velocity) {
            // With friendly fire turned off nobody needs to be spared, and the list stays empty.
            if (FriendlyFireFactor(*frame.Tuning) <= 0) return;
            const GroundVector way = velocity * kBeamSeconds;
            spared.push_back(place);
            // Two points for each friend, where he is and where he will be when the beam ends: at
            // 20 m/s along x, from 100 to 120.
            spared.push_back({place.x + way.X, place.y, place.z + way.Z});
        };
        if (!frame.Leader.Destroyed) {
            mates.push_back(frame.Leader.Position);
            spare(frame.Leader.Position, frame.Leader.Velocity);
        }
        for (const auto& other : Members) {
            if (other.get() == &member) continue;
            const MechState& mate = other->Mech.Controller.State();
            if (!other->Mech.CanFight()) {
                // His wreck takes the shots at whoever stands far behind it.
                const XMFLOAT3& here = mech.Controller.State().Position;
                // A wreck is spared only if it lies in the nearer half of the way to the foe. With
                // the foe at 200 m, one at 80 m is spared and one at 120 m is not. It doesn't
                // move, so both of its points are the same.
                if (2 * GroundDistance(here, mate.Position) < GroundDistance(here, mech.Pilot.Foe.Place()))
                    spare(mate.Position, {});
                continue;
            }
            const PilotLegs& legs = other->Mech.Pilot.Legs;
            // A mate under way counts where he is going, so that two don't pick the same spot;
            // spare still takes him where he is now.
            mates.push_back(legs.Active ? legs.Goal : mate.Position);
            spare(mate.Position, mate.Velocity());
        }
        // A destroyed leader is passed as null, and his place is in neither of the two lists.
        const SquadMemberPlan squad{.Contacts = known,
                                    .Mates = mates,
                                    .Leader = frame.Leader.Destroyed ? nullptr : &frame.Leader.Position,
                                    .Spared = spared};
        const PilotWorld world{.Collision = frame.Collision,
                               .Navmesh = frame.Navmesh,
                               .Directive = &member.Directive,
                               .Sensing = member.Sensing.Tuning ? &member.Sensing : nullptr,
                               .Mechs = member.Hostiles,
                               .Squad = &squad,
                               .Relations = frame.Relations};
        const Engine::ColliderId collider = frame.Colliders ? frame.Colliders->Find(mech.Id) : Engine::ColliderId();
        mech.Update(frame.Dt, world, collider, m_Obstacles, frame.HalfExtent, shots);
        member.Sounds.Update(frame.Dt, mech.Controller.State(), mech.Weapons, nullptr, nullptr);
        Impacts.insert(Impacts.end(), mech.Weapons.Impacts.begin(), mech.Weapons.Impacts.end());
        // Comes after the mech's update, so that the status is this frame's and not the last
        // one's.
        Report(member, frame.Dt);
    }
}

/// Whom an order to attack can send them at: everybody whom one of them or their leader knows of.
std::vector<SharedContact> WingmanSquad::PoolContacts(const Frame& frame) const {
    std::vector<SharedContact> known;
    // Under any other order the pool stays empty, and contacts aren't passed from one wingman to
    // another through it.
    if (Orders.Order != SquadOrder::Attack) return known;
    for (const HostileContact& contact : frame.Contacts)
        if (contact.KnownToLeader && contact.IsUsable() && !contact.IsDummy)
            known.push_back({contact.Id, contact.Position()});
    // What a wingman knows goes into the pool only while he can fight; a wreck passes nothing on.
    for (const auto& member : Members)
        if (member->Mech.CanFight()) ShareContacts(member->Mech.Pilot.Senses, known);
    return known;
}

/// The member's directive: his order's, or guarding a leader who is shut down.
void WingmanSquad::Direct(std::size_t i, const Frame& frame) {
    Member& member = *Members[i];
    const KyrellWingmenTuning& tuning = *frame.Tuning;
    const auto index = static_cast<int>(i), count = static_cast<int>(Members.size());
    const XMFLOAT3& here = member.Mech.Controller.State().Position;

    const auto slot = FormationSlot(Orders, index, count, frame.Leader, tuning);
    // Without a slot the distance is 0. That does no harm, as PaceCap reads it only for a rally,
    // and a rally always has a slot.
    PilotDirective directive =
        WingmanDirective(Orders, index, count, frame.Leader, slot ? GroundDistance(here, *slot) : 0, tuning);
    // Who is sent at whatever he finds, and knows of nobody, goes before his leader.
    if (directive.Chase && !member.Mech.Pilot.Engaging) {
        // Spreads the scouts evenly about the leader's line: three of them walk at -40, 0 and 40
        // m, each 40 m ahead.
        const float across = (static_cast<float>(index) - static_cast<float>(count - 1) / 2) * kScoutMeters;
        directive.Post = Offset(frame.Leader.Position, frame.Leader.Heading, kScoutMeters, across);
    }
    if (directive.Post) {
        constexpr float kEdge = 10; // metres that the ways over the map end before it does
        // With a half extent of 500 the posts stay within 490 either way. The lower bound of 0
        // keeps the range from turning over on a tiny map.
        const float most = std::max(0.0f, frame.HalfExtent - kEdge);
        directive.Post = XMFLOAT3{Limit(directive.Post->x, -most, most), 0, Limit(directive.Post->z, -most, most)};
    }
    member.RepathTimer -= frame.Dt;
    // The old post is held until the timer runs out, so that the path isn't sought anew for each
    // step of the leader. A change between having a post and having none goes through at once, as
    // when a scout meets a foe.
    if (member.RepathTimer > 0 && member.Directive.Post.has_value() == directive.Post.has_value())
        directive.Post = member.Directive.Post;
    else
        member.RepathTimer = tuning.FormationRepathSeconds;

    // Guarding a leader who is shut down overrides the order. It comes after the repath timer on
    // purpose: the cover point follows the nearest threat each frame.
    if (frame.Leader.ShutDown) {
        std::optional<XMFLOAT3> threat;
        float nearest = 1e9f;
        for (const HostileContact& contact : frame.Contacts) {
            if (!contact.IsUsable() || contact.IsDummy) continue;
            const float distance = GroundDistance(frame.Leader.Position, contact.Position());
            if (distance >= nearest) continue;
            nearest = distance;
            threat = contact.Position();
        }
        directive.Post = CoverPoint(index, count, frame.Leader, threat, tuning);
        directive.PostMoves = true;
        directive.SpeedScale = 1;
        // A halt would keep the wingman from the cover point and a chase would draw him away from
        // it. ReturnFire isn't needed either, because WeaponsFree now follows FireAtWill alone,
        // whatever the advance code says.
        directive.Halt = directive.Chase = directive.ReturnFire = directive.AwaitBattleCode = false;
        directive.WeaponsFree = Orders.FireAtWill;
    }
    member.Directive = directive;
}

/// Whom the member knows of, with his target marked, and what his sensors could find.
void WingmanSquad::TellWorld(Member& member, const Frame& frame) {
    const XMFLOAT3& here = member.Mech.Controller.State().Position;
    member.TargetId = Orders.ChooseTarget(frame.Contacts, frame.LeaderLock, here, *frame.Tuning);
    member.TargetName.clear();
    member.TargetAlert = 0;
    member.TargetDistance = 0;
    member.Hostiles.clear();
    member.Sensing.Contacts.clear();
    // A null tuning marks the sensing as unusable, and Update then hands the pilot none at all.
    member.Sensing.Tuning = frame.Sensors ? frame.SensorTuning : nullptr;
    // Copies just the SensorHead part; the member's own contact list and tuning pointer stay.
    if (frame.Sensors) static_cast<SensorHead&>(member.Sensing) = *frame.Sensors;
    // His line names whom he fights, and before that whom he should.
    const EnemyPilot& pilot = member.Mech.Pilot;
    const int named = pilot.Engaging ? pilot.Foe.Id : member.TargetId;
    for (const HostileContact& contact : frame.Contacts) {
        const bool isTarget = contact.Id == member.TargetId;
        if (contact.Id == named) {
            member.TargetName = contact.Label;
            member.TargetAlert = contact.Alert;
            member.TargetDistance = GroundDistance(here, contact.Position());
        }
        // Below, a contact without a unit is read through its mech, so one with neither is
        // dropped. A dummy is told of only when it is the target, or pilots would fight dummies
        // unasked.
        if ((!contact.Mech && !contact.Unit) || (contact.IsDummy && !isTarget)) continue;
        const Engine::ColliderId collider = frame.Colliders ? frame.Colliders->Find(contact.Id) : Engine::ColliderId();
        // Whom he is sent after his leader has before him, and tells him where.
        if (isTarget && Orders.Order == SquadOrder::Attack && contact.Id == frame.LeaderLock)
            member.Mech.Pilot.Senses.Tell(contact.Id, contact.Position());
        // The reference points into Hostiles and holds only until the next entry is added, so the
        // entry is finished within this turn of the loop.
        WorldMech& hostile = contact.Unit ? member.Hostiles.emplace_back(*contact.Unit)
                                          : AddWorldMech(member.Hostiles, contact.Id, *contact.Mech, contact.Health,
                                                         collider, contact.Faction, contact.Label);
        hostile.Marked = isTarget;
        // The extra weight belongs to the target that the order named. A later lock of the
        // leader's may be marked as target, but gets no such bonus.
        if (isTarget && Orders.Order == SquadOrder::Attack && contact.Id == Orders.TargetId)
            hostile.Weight += kOrderedWeight;
        hostile.Cameras = contact.Cameras;
        const XMFLOAT3& there = contact.Position();
        // Smoke at either end hides as well as smoke between them.
        const bool smoke = contact.InSmoke || SmokeCoversPoint(there, frame.Smoke) ||
                           SmokeCoversPoint(here, frame.Smoke) || SmokeBlocksLine(here, there, frame.Smoke);
        member.Sensing.Contacts.push_back(
            {contact.Id, contact.SpeedShare, contact.SecondsSinceShot, contact.Heat, smoke});
    }
}

/// Somebody who comes out of cover and goes back is no news: only what lasts is worth a word.
void WingmanSquad::Report(Member& member, float dt) {
    const WingmanStatus status = WingmanStatusOf(member.Mech.Pilot, member.Directive);
    if (status != member.Status) {
        LogGame("{}: {} -> {} ({})", member.Name, WingmanStatusName(member.Status), WingmanStatusName(status),
                member.Mech.Pilot.Status);
        // The wait starts again with each change, so a new status has to hold without a break
        // before it is told.
        member.UntoldFor = 0;
    }
    member.Status = status;
    // Back at the status last told, nothing is left to tell and the clock stands at 0. That also
    // ends the method below, since 0 never exceeds the threshold.
    member.UntoldFor = status != member.ToldStatus ? member.UntoldFor + dt : 0;
    const std::string_view line = ContactReport(member.ToldStatus, status);
    // Only a battle out of the quiet is an alarm. From FIND to BATTLE the listener already knows
    // of somebody, so that waits like other news.
    const bool isAlarm = status == WingmanStatus::Battle && !IsContact(member.ToldStatus);
    // Alarms and silent changes pass at once, the rest after six seconds. A foe lost for 4 s and
    // seen again gives no line; lost for longer than 6 s, he gives "Lost contact".
    if (member.UntoldFor <= (isAlarm || line.empty() ? 0 : kNewsSeconds)) return;
    member.ToldStatus = status;
    member.UntoldFor = 0;
    // The status counts as told even if a wreck has nothing to say, so it isn't tried again each
    // frame.
    if (!line.empty() && member.Mech.CanFight()) Reports.push_back(fmt::format("{}: {}", member.Name, line));
}

// ---- Orders --------------------------------------------------------------------------------------------------------

void WingmanSquad::Say(std::string_view text) {
    // The first member who can still fight answers for all; with none left the line comes from
    // "Squad".
    const auto speaker = std::ranges::find_if(Members, [](const auto& member) { return member->Mech.CanFight(); });
    Reports.push_back(fmt::format("{}: {}", speaker != Members.end() ? (*speaker)->Name : "Squad", text));
}

void WingmanSquad::Select(int step) {
    if (Members.empty()) return;
    const auto count = static_cast<int>(Members.size());
    // The remainder of a negative number is negative in C++, hence the second step: from 0 back by
    // 1 with three members gives -1, then 2.
    Selected = ((Selected + step) % count + count) % count;
}

void WingmanSquad::Command(SquadCommand command, const XMFLOAT3& mark, int leaderLock) {
    // The toggles are remembered too, so repeating the last command after one of them switches it
    // back.
    LastCommand = command;
    switch (command) {
    case SquadCommand::Attack:
        return Order(SquadOrder::Attack, mark, leaderLock);
    case SquadCommand::Scatter:
        return Order(SquadOrder::Scatter, mark, leaderLock);
    case SquadCommand::Halt:
        return Order(SquadOrder::Halt, mark, leaderLock);
    case SquadCommand::Retreat:
        return Order(SquadOrder::Retreat, mark, leaderLock);
    case SquadCommand::MoveTo:
        return Order(SquadOrder::MoveTo, mark, leaderLock);
    case SquadCommand::Rally:
        return Order(SquadOrder::Rally, mark, leaderLock);
    case SquadCommand::ToggleFire: {
        Orders.FireAtWill = !Orders.FireAtWill;
        const char* text = Orders.FireAtWill ? "Weapons free" : "Holding fire";
        LogGame("Squad: {}", text);
        return Say(text);
    }
    case SquadCommand::ToggleCode:
        // The toggles don't go through Order: the pace, the battle code, the posts and the current
        // order all stay as they are.
        Orders.Code = Orders.Code == AdvanceCode::Attack ? AdvanceCode::Avoid : AdvanceCode::Attack;
        LogGame("Squad: advance code {}", AdvanceCodeName(Orders.Code));
        return Say(Orders.Code == AdvanceCode::Avoid ? ">AVOID: holding fire unless fired upon"
                                                     : ">ATTACK: engaging anything in range");
    }
}

// Returns how many were worked on, not how many were damaged: an unhurt member counts, a wreck is
// neither repaired nor counted.
int WingmanSquad::Repair() {
    int repaired = 0;
    for (const auto& member : Members) {
        EnemyMech& mech = member->Mech;
        if (!mech.CanFight()) continue;
        RepairMech(mech.Class, mech.Health, mech.Heat, mech.Weapons);
        ++repaired;
    }
    return repaired;
}

void WingmanSquad::Order(SquadOrder order, const XMFLOAT3& mark, int leaderLock) {
    // A direct order ends the route's leg. Otherwise a squad set to walk would keep half throttle,
    // and one waiting for its battle code would go on waiting.
    Orders.LeaveRoute();
    Orders.Order = order;
    for (auto& member : Members) {
        // Lets the next Direct take the new post at once instead of holding the old one until the
        // timer runs out.
        member->RepathTimer = 0;
        member->Mech.Pilot.Cover.Covered = false; // who hides comes out for it
    }
    std::string detail;
    const char* reply = "Roger, forming up on you";
    switch (order) {
    case SquadOrder::Attack:
        // Without a lock this is -1, which also clears the target of an earlier attack;
        // ChooseTarget then takes the leader's current lock or the nearest.
        Orders.TargetId = leaderLock;
        // An order to attack lifts a hold on fire, and the orders that follow don't bring it back.
        Orders.FireAtWill = true;
        detail = leaderLock >= 0 ? fmt::format(" (target id {})", leaderLock) : " (no lock: whatever they find)";
        reply = leaderLock >= 0 ? "Roger, attacking your target" : "No target locked: engaging what we find";
        break;
    case SquadOrder::Scatter:
        reply = "Roger, scattering";
        break;
    case SquadOrder::Halt:
        reply = "Roger, holding here";
        break;
    case SquadOrder::Retreat:
        reply = "Roger, falling back";
        break;
    case SquadOrder::MoveTo:
        Orders.Mark = {mark.x, 0, mark.z};
        detail = fmt::format(" ({:.0f}, {:.0f})", mark.x, mark.z);
        reply = "Roger, moving to the mark";
        break;
    case SquadOrder::Rally:
        break;
    }
    LogGame("Squad order: {}{}", SquadOrderName(order), detail);
    Say(reply);
}

std::vector<WingmanRow> WingmanSquad::StatusRows() const {
    std::vector<WingmanRow> rows;
    for (std::size_t i = 0; i < Members.size(); ++i) {
        const Member& member = *Members[i];
        const EnemyMech& mech = member.Mech;
        // Structure and armour are summed over the sections and facings, so 300 points left of 400
        // show as 0.75. A mech without any maximum shows 0 instead of dividing by zero.
        float now = 0, full = 0;
        for (int section = 0; section < MechSection::Count; ++section) {
            now += mech.Health.Structure[section];
            full += mech.Health.MaxStructure[section];
            for (int facing = 0; facing < MechFacing::Count; ++facing) {
                now += mech.Health.Armour[section][facing];
                full += mech.Health.MaxArmour[section][facing];
            }
        }
        rows.push_back({.Name = member.Name,
                        .Dead = !mech.CanFight(),
                        .Selected = static_cast<int>(i) == Selected,
                        .HealthShare = full > 0 ? now / full : 0,
                        .Weapons = WeaponsText(mech.Weapons.Mounts),
                        .Order = Orders.Order,
                        .Status = member.Status,
                        .StateText = mech.Pilot.Status,
                        .GunsFree = member.Directive.WeaponsFree,
                        .HasContact = mech.Pilot.Foe.Known,
                        .HasTarget = member.TargetId >= 0,
                        .TargetName = member.TargetName,
                        .TargetAlert = member.TargetAlert,
                        .TargetDistance = member.TargetDistance});
    }
    return rows;
}
