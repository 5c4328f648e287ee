/*
 * Finds places where a mech is hidden from a threat or can shoot at it, and decides when a damaged
 * pilot should move to one. JudgeSpot is the common measure: it casts rays from the threat's eye
 * to the mech's legs, body and eye, then from its arms to the threat. Search tries points behind
 * the level's boxes and scores them, while SearchShot takes the first acceptable point around the
 * pilot or the threat. Update refreshes the judgement of where he stands and runs the timers, and
 * SeekBetter compares that place with what Search offers. Spots that he left or gave up are
 * remembered and kept out of Search.
 */
#include "AI/PilotCover.h"

#include "AI/PilotGuns.h"
#include "AI/PilotMath.h"
#include "AI/PilotTuning.h"
#include "Combat/WeaponSystem.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

constexpr std::uint32_t kLevel = 1u << Engine::kLayerWorld | 1u << Engine::kLayerProps;
constexpr std::uint32_t kLevelAndMechs = kLevel | 1u << Engine::kLayerPlayer;
constexpr float kJudgeSeconds = 0.5f;
constexpr float kAvoidSeconds = 20, kAvoidMeters = 6;
constexpr std::size_t kMostGivenUp = 8;
constexpr float kNearestShot = 20;   ///< To the threat, wherever he steps for a shot.
constexpr float kOffMesh = 3;        ///< What he would move a spot to reach it.
constexpr float kSameScore = 0.001f; ///< Rounding must not choose between two spots.

/// Whether a teammate stands there, or is on his way.
bool IsTaken(const PilotFrame& now, const XMFLOAT3& spot) {
    // Room for two mechs side by side and 2 m between them: with a radius of 4 m, a spot less than
    // 10 m from a mate's is taken.
    const float room = 2 * now.Self.Mech.Class.Radius() + 2;
    return now.World.Squad && std::ranges::any_of(now.World.Squad->Mates, [&](const XMFLOAT3& mate) {
               return GroundDistance(mate, spot) < room;
           });
}

/// Of the front armour and the structure.
float DamageShare(const MechHealth& health) {
    float now = 0, full = 0;
    for (int section = 0; section < MechSection::Count; ++section) {
        now += health.Armour[section][MechFacing::Front] + health.Structure[section];
        full += health.MaxArmour[section][MechFacing::Front] + health.MaxStructure[section];
    }
    // Zero is a whole mech and one a mech with nothing left: 60 points of a full 100 give 0.4.
    return 1 - now / std::max(1.0f, full);
}

} // namespace

CoverSpot JudgeSpot(const PilotSelf& self, const PilotWorld& world, const PilotTarget& threat, const XMFLOAT3& spot,
                    bool crouched) {
    const MechClass& own = self.Mech.Class;
    // Bent legs take the whole upper body down by the same way, guns included.
    const float scale = own.Height / 12, drop = crouched ? own.CrouchHeight * own.Height : 0;
    const XMFLOAT3 eye = Above(threat.Position, kMechEye * threat.Height);
    const float toThreat = BearingTo(spot, threat.Position);

    const auto hidden = [&](float height) {
        // Three rays go to the middle and to 0.6 of the radius on either side. A single clear one
        // is enough to count the part as seen, so a narrow post hides nobody.
        for (const float side : {0.0f, -1.0f, 1.0f}) {
            const XMFLOAT3 probe = Above(Offset(spot, toThreat, 0, side * 0.6f * own.Radius()), height);
            if (LineClear(world.Collision, eye, probe, 0.2f)) return false;
        }
        return true;
    };
    CoverSpot cover;
    // Crouching shortens the legs in proportion but lowers what is above them by a fixed drop. For
    // a mech 12 m high with a CrouchHeight of 0.25, the legs are probed at 2.25 m instead of 3,
    // and the body 3 m lower.
    cover.LegsHidden = hidden(3 * scale * (crouched ? 1 - own.CrouchHeight : 1));
    cover.BodyHidden = hidden(kMechBody * scale - drop);
    cover.EyeHidden = !LineClear(world.Collision, eye, Above(spot, 10.9f * scale - drop), 0.2f);

    // At a corner an arm may peek out where the eyes don't: then he has nothing to shoot at.
    const XMFLOAT3 head = Above(spot, kMechEye * own.Height);
    if (!LineClear(world.Collision, head, Above(threat.Position, 0.9f * threat.Height), 0.2f)) return cover;

    const float range = GroundDistance(spot, threat.Position);
    const XMFLOAT3 body = Above(threat.Position, kMechBody * threat.Height / 12);
    for (const int arm : {MechSection::LeftArm, MechSection::RightArm}) {
        // An arm counts only if it carries a usable gun that reaches the threat, so the same
        // corner may be good for one side and useless for the other.
        if (std::ranges::none_of(self.Weapons.Mounts, [&](const WeaponMount& mount) {
                return mount.Slot == arm && IsUsableGun(mount) && mount.Def.Range >= range;
            }))
            continue;
        const float side = arm == MechSection::LeftArm ? -3.1f : 3.1f;
        const XMFLOAT3 muzzle = Above(Offset(spot, toThreat, 3.3f * scale, side * scale), 8.2f * scale - drop);
        if (world.Collision) {
            const XMFLOAT3 line = body - muzzle;
            const auto hit = world.Collision->RayCast(muzzle, line, Engine::Length(line) - 0.2f,
                                                      {.LayerMask = kLevelAndMechs, .Ignore = self.Collider});
            // A ray that ends on the threat, or on something else that counts as a target, is a
            // shot. Anything else in the way rules out this arm, but the other one is still tried.
            if (hit && hit->Collider != threat.Collider && !world.IsTarget(hit->Collider)) continue;
        }
        cover.ArmShot = true;
        break;
    }
    return cover;
}

std::optional<XMFLOAT3> PilotCover::Search(const PilotFrame& now, const PilotTarget& threat, bool firingSpot) const {
    const PilotWorld& world = now.World;
    const EnemyPilotTuning& tuning = now.Tuning;
    if (!world.Collision) return std::nullopt;
    const MechState& mech = now.Self.Mech;
    const XMFLOAT3 &here = mech.Position, &from = threat.Position;
    const float radius = mech.Class.Radius();
    const float clearance =
        world.Navmesh && world.Navmesh->IsBuilt() ? world.Navmesh->GetNavigation().Settings.AgentRadius : 4;
    const float cone = tuning.FrontConeDegrees + mech.Class.TorsoTwistRange;

    std::optional<XMFLOAT3> best;
    float bestScore = 0;
    const auto consider = [&](const XMFLOAT3& wish) {
        // The cheap tests of distance and memory come first, since JudgeSpot casts several rays
        // for each spot and a box brings up to nine wishes.
        const float walk = GroundDistance(here, wish), range = GroundDistance(from, wish);
        if (walk > tuning.CoverRadius || range < tuning.MinRange) return;
        if (Avoids(wish)) return;
        // A braced threat is taken to cover only what its torso can reach, with 10 degrees to
        // spare. With a TwistRange of 90, spots up to 100 degrees to either side of its legs'
        // heading are dropped.
        if (threat.Braced && std::abs(Wrap180(BearingTo(from, wish) - threat.LegHeading)) <= threat.TwistRange + 10)
            return;
        const auto spot = world.Snap(wish, kOffMesh);
        if (!spot || IsTaken(now, *spot) || !now.MayFightAt(*spot) || IsInLeadersWay(now, threat, *spot)) return;

        // A spot to shoot from is judged crouched, one to hide in upright.
        const CoverSpot cover = JudgeSpot(now.Self, world, threat, *spot, firingSpot);
        const float hides = (cover.BodyHidden ? 14.0f : 0.0f) + (cover.LegsHidden ? 10.0f : 0.0f);
        // A spot that hides neither legs nor body is no cover, however near it is. For a firing
        // spot an arm must have a shot as well, with no mate endangered by it.
        if (hides == 0 || (firingSpot && (!cover.ArmShot || EndangersMate(now, threat, *spot)))) return;
        float score;
        if (firingSpot)
            score = hides - std::abs(range - tuning.PreferredRange) * 0.01f;
        else
            score = (cover.BodyHidden && cover.LegsHidden ? 40 : cover.EyeHidden ? 6 + hides : hides) + 0.02f * range;

        // A long way costs, above all one that he walks backward.
        float cost = 0.15f * walk;
        // Beyond the cone he can't keep his front to the threat and walk forward, so the way costs
        // more by the ratio of his speeds. At 60 km/h forward and 40 back, 40 m cost 9 points
        // instead of 6.
        if (tuning.KeepFront && std::abs(Wrap180(BearingTo(here, *spot) - BearingTo(here, from))) > cone)
            cost *= mech.Class.TopSpeedKmh / std::max(1.0f, mech.Class.ReverseSpeedKmh);
        score -= cost;
        // Each metre that a mate is too near takes half a point: with a Spacing of 30 m, a mate 20
        // m from the spot costs 5. This only shifts the choice, while IsTaken rules a spot out.
        if (world.Squad)
            for (const XMFLOAT3& mate : world.Squad->Mates)
                score -= 0.5f * std::max(0.0f, world.Squad->Spacing - GroundDistance(mate, *spot));
        if (!best || score > bestScore + kSameScore) {
            best = spot;
            bestScore = score;
        }
    };

    // The box searched is wider than the walk allowed, because a large building may have its near
    // edge within reach and its middle far outside. The walk itself is checked for each wish.
    const float reach = tuning.CoverRadius + 40;
    const Engine::Bounds area{{here.x - reach, -1, here.z - reach}, {here.x + reach, 60, here.z + reach}};
    world.Collision->ForEachInBox(area, [&](std::uint32_t, const Engine::ColliderDesc& collider) {
        if (collider.Shape.Kind != Engine::ShapeKind::Box || (kLevel >> collider.Layer & 1) == 0) return;
        const Engine::Bounds box = collider.Shape.WorldBounds(collider.GetPose());
        if (box.Max.y - box.Min.y < tuning.CoverMinHeight) return;
        const XMFLOAT3 centre{(box.Min.x + box.Max.x) / 2, 0, (box.Min.z + box.Max.z) / 2};
        const float heading = BearingTo(from, centre);
        const GroundVector along = ForwardOf(heading);
        const float halfX = (box.Max.x - box.Min.x) / 2, halfZ = (box.Max.z - box.Min.z) / 2;
        // Half the box's extent along the line from the threat, plus room for the mech. A box with
        // half sides of 10 and 5 m, seen along its longer side, gives 10 m before the clearance
        // and a half width of 5; at 45 degrees both are about 10.6.
        const float depth = std::abs(along.X) * halfX + std::abs(along.Z) * halfZ + clearance + 1;
        const float width = std::abs(along.Z) * halfX + std::abs(along.X) * halfZ;
        consider(Offset(centre, heading, depth, 0));
        // At a corner only one arm peeks out. Of two that are equally good the first counts: the one on his right,
        // where mechs usually carry their heavier gun.
        for (const float side : {width / 2, width - 0.6f * radius - 0.5f, width, width + 0.7f * clearance}) {
            // The heading runs away from the threat, so its left is the right of a pilot who faces
            // the threat. This call must stay before the other one for a tie to go to that side.
            consider(Offset(centre, heading, depth, -side));
            consider(Offset(centre, heading, depth, side));
        }
    });
    return best;
}

// Unlike Search, this asks for no cover and doesn't look at the spots he avoids. The order of the
// candidates is the preference, as nothing is scored.
std::optional<XMFLOAT3> PilotCover::SearchShot(const PilotFrame& now, const PilotTarget& threat) const {
    const XMFLOAT3& here = now.Here();
    const float toThreat = BearingTo(here, threat.Position);
    // In a close fight the usual distance would rule out every spot around him.
    const float nearest =
        std::max(kNearestShot, std::min(now.Tuning.MinRange, GroundDistance(here, threat.Position) - 10));
    // At 50 m from the threat with a MinRange of 80, a spot may be as near as 40 m; at 200 m the
    // limit is 80, and at 25 m it is 20. The rays of JudgeSpot come last, after the cheaper
    // reasons to refuse.
    const auto hasShot = [&](const std::optional<XMFLOAT3>& spot) {
        return spot && GroundDistance(*spot, threat.Position) >= nearest && !IsTaken(now, *spot) &&
               now.MayFightAt(*spot) && !EndangersMate(now, threat, *spot) && !IsInLeadersWay(now, threat, *spot) &&
               JudgeSpot(now.Self, now.World, threat, *spot, false).ArmShot;
    };
    // Short steps come before long ones, and at each distance the way toward the threat before the
    // sides and the way back.
    for (const float distance : {8.0f, 16.0f, 28.0f, 40.0f})
        for (const float turn : {0.0f, 45.0f, -45.0f, 90.0f, -90.0f, 135.0f, -135.0f, 180.0f}) {
            const auto spot = now.World.Snap(Offset(here, toThreat + turn, distance, 0), kOffMesh);
            if (hasShot(spot)) return spot;
        }
    if (!now.World.Squad || now.World.Squad->Spared.empty()) return std::nullopt;
    // Whom he spares may stand right beside the threat: then only another side will do.
    const XMFLOAT3 centre{threat.Position.x, here.y, threat.Position.z};
    // Adding 180 gives the bearing from the threat back to him, so these spots lie on a circle
    // round the threat at his present distance, up to a quarter turn to either side.
    for (const float turn : {30.0f, -30.0f, 60.0f, -60.0f, 90.0f, -90.0f}) {
        const auto spot =
            now.World.Snap(Offset(centre, toThreat + 180 + turn, GroundDistance(here, centre), 0), kOffMesh);
        if (hasShot(spot)) return spot;
    }
    return std::nullopt;
}

// There is one such spot at a time, and it is forgotten after 20 seconds. A new one replaces it
// and starts the time again.
void PilotCover::Avoid(const XMFLOAT3& spot) {
    m_Avoided = spot;
    m_AvoidedFor = kAvoidSeconds;
}

void PilotCover::GiveUp(const XMFLOAT3& spot) {
    // Giving up the same place again and again must not push the other spots out of the short
    // list. Only the latest entry is compared. Entries don't expire by time; the oldest makes way
    // when there are eight.
    if (!m_GivenUp.empty() && GroundDistance(m_GivenUp.back(), spot) <= kAvoidMeters) return;
    if (m_GivenUp.size() >= kMostGivenUp) m_GivenUp.erase(m_GivenUp.begin());
    m_GivenUp.push_back(spot);
}

bool PilotCover::Avoids(const XMFLOAT3& spot) const {
    const auto isNear = [&](const XMFLOAT3& other) { return GroundDistance(other, spot) <= kAvoidMeters; };
    return (m_Avoided && m_AvoidedFor > 0 && isNear(*m_Avoided)) || std::ranges::any_of(m_GivenUp, isNear);
}

void PilotCover::Update(const PilotFrame& now, const PilotFoe& foe, bool fights) {
    Timer -= now.Dt;
    m_AvoidedFor = std::max(0.0f, m_AvoidedFor - now.Dt);
    m_JudgeTimer -= now.Dt;
    // The timer runs on while no foe is known, so the first frame after he is found usually judges
    // at once. Until then both judgements keep their old values.
    if (foe.Known && m_JudgeTimer <= 0) {
        m_JudgeTimer = kJudgeSeconds;
        const std::optional<PilotTarget> threat = foe.Threat(now.World);
        const auto judge = [&](bool crouched) {
            return threat ? JudgeSpot(now.Self, now.World, *threat, now.Here(), crouched) : CoverSpot{};
        };
        Upright = judge(false);
        Crouched = judge(true);
    }
    // Having no gun, or nobody in sight, counts as having a shot: moving for a better line
    // wouldn't help. NoShotFor therefore grows only in a fight with a foe whom he sees but has no
    // line to.
    HasShot = !HasUsableGun(now.Self) || !foe.Seen || HasLine();
    NoShotFor = fights && !HasShot ? NoShotFor + now.Dt : 0;
}

std::optional<PilotCover::Move> PilotCover::SeekBetter(const PilotFrame& now, const PilotTarget& threat, bool walks) {
    if (DamageShare(now.Self.Health) < now.Tuning.Of(now.Tuning.CoverDamage)) return std::nullopt;
    const XMFLOAT3& here = now.Here();
    const CoverSpot upright = JudgeSpot(now.Self, now.World, threat, here, false);
    const CoverSpot ducked = JudgeSpot(now.Self, now.World, threat, here, true);
    // A spot that hides it crouched and leaves it a shot is as good as any; one where it has to stand up to shoot will
    // do when there is nothing better.
    const bool fair = upright.LegsHidden && (upright.ArmShot || ducked.ArmShot);
    // Search judges firing spots crouched too, so where this holds there is no reason to look
    // further. While he still walks he isn't yet marked as covered.
    if (ducked.LegsHidden && ducked.ArmShot) {
        if (!walks) Covered = true;
        Exposed = false;
        return std::nullopt;
    }
    const std::optional<XMFLOAT3> spot = Search(now, threat, true);
    const bool isHere = spot && GroundDistance(*spot, here) <= 1;
    // An offer within 2 m of his last choice, while he is within 4 m of it, is the place he
    // already went to. Without this test, small shifts in the score would send him off again and
    // again.
    const bool isSame = spot && m_Chosen && GroundDistance(*spot, *m_Chosen) < 2 && GroundDistance(here, *m_Chosen) < 4;
    if (!spot || isHere || isSame) {
        Covered = fair;
        Exposed = !fair;
        return std::nullopt;
    }
    // What he gives up he doesn't come back to at once, or a target that walks would send him to and fro.
    if (m_Chosen && GroundDistance(here, *m_Chosen) < 6) Avoid(*m_Chosen);
    // The old choice has to be put on the avoided spot before this line overwrites it. Both flags
    // are then cleared, since on the way he is neither settled in cover nor stuck without any.
    m_Chosen = spot;
    Covered = Exposed = false;
    return Move{*spot, upright.LegsHidden ? "its cover has no shot" : "exposed"};
}
