/*
 * Finds where bodies touch each other, the static world and the character's capsule, and turns
 * that into the solver's contact list. FindContacts runs in parallel and fills one slot per pair
 * and one per body, so its tasks share no output. GatherContacts then walks those slots on one
 * thread in key order, looks up what the caches kept of the same contact, and points each contact
 * at its manifold. The manifolds stay in the work lists, which therefore must not be resized while
 * the contacts are in use.
 */
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Physics/BoxContacts.h"
#include "Physics/CollisionWorld.h"
#include "Physics/PhysicsStep.h"

namespace Engine {
namespace {

constexpr XMFLOAT3 kUp{0, 1, 0};
constexpr float kGroundFriction = 0.6f;

/// The mech's capsule at the start of the step, and its box for the whole of it.
struct PlacedCapsule {
    // Position is at the feet and belongs to the end of the step: half the height leads up to the
    // middle, and a step's travel is taken back. Height 1.8 and Radius 0.3 give a half height of
    // 0.6; the floor of 0.001 keeps a capsule that is no taller than wide from degenerating.
    explicit PlacedCapsule(const PhysicsWorld::CharacterCapsule& character)
        : Shape(CollisionShape::MakeCapsule(
              character.Radius, std::max(0.001f, std::max(0.0f, character.Height * 0.5f - character.Radius)))),
          Center(character.Position + XMFLOAT3{0, character.Height * 0.5f, 0} - character.Velocity * (1.0f / 60)),
          Reach(Length(character.Velocity) * (1.0f / 60)),
          Box(Shape.WorldBounds({Center}).Grown(Reach)) {}

    // The order of the members matters: Box is built from Shape, Center and Reach, so it has to be
    // declared after them.
    CollisionShape Shape;
    XMFLOAT3 Center;
    float Reach;
    Bounds Box;
};

/// Names a contact from step to step. Keys sort by their first body.
std::uint64_t MakeContactKey(std::uint32_t body, std::uint32_t other, std::uint8_t shape, std::uint8_t feature) {
    // Body takes the bits from 40 up, other the 24 below, then shape and feature eight each;
    // FinishContacts takes keys apart by the same shifts. Body 2, other 3, shape 1 and feature 5
    // give 0x20000030105. An other of more than 24 bits would spill into the body.
    return std::uint64_t{body} << 40 | std::uint64_t{other} << 16 | std::uint64_t{shape} << 8 | feature;
}

/// Keeps the deepest contacts, without those at edges over which the shape should slide.
void LevelSeams(const ShapePose& shape, float margin, std::vector<StaticContact>& found) {
    // A smaller Deepest() is a deeper contact, so the deepest come first and are the ones kept
    // when the places run out.
    std::sort(found.begin(), found.end(), [](const StaticContact& a, const StaticContact& b) {
        return a.Manifold.Deepest() < b.Manifold.Deepest();
    });
    const auto level = [&](StaticContact& contact, const StaticContact& surface) {
        // A contact without a solid shape is left as it is but can still serve as the surface for
        // others. A manifold that has been emptied neither changes nor levels another.
        if (contact.Solid.Shape && contact.Manifold.Count > 0 && surface.Manifold.Count > 0)
            LevelSeam(shape, contact.Solid, surface.Manifold, margin, contact.Manifold);
    };
    const auto first = found.begin();
    auto end = first;
    // The kept contacts fill the front of found itself. Since end never passes next, copying
    // overwrites nothing unread. Each newcomer is levelled against those kept and they against it,
    // then the emptied ones drop out, which may free places for later contacts.
    for (auto next = first; next != found.end() && end - first < StaticManifolds::kMax; ++next) {
        *end = *next;
        for (auto other = first; other != end; ++other) level(*end, *other);
        for (auto other = first; other != end; ++other) level(*other, *end);
        end = std::remove_if(first, end + 1, [](const StaticContact& c) { return c.Manifold.Count == 0; });
    }
    found.erase(end, found.end());
}

} // namespace

void StaticManifolds::Add(const ContactManifold& manifold, std::uint32_t id, std::size_t shape, int feature,
                          float friction) {
    // While there is room the manifold is appended. After that, place becomes the one with the
    // largest Deepest(), and a newcomer that isn't deeper than it is dropped.
    int place = Count;
    if (Count < kMax) {
        ++Count;
    } else {
        place = 0;
        for (int i = 1; i < kMax; ++i)
            if (Manifolds[i].Deepest() > Manifolds[place].Deepest()) place = i;
        if (Manifolds[place].Deepest() <= manifold.Deepest()) return;
    }
    Manifolds[place] = manifold;
    Ids[place] = id;
    Shapes[place] = static_cast<std::uint8_t>(shape);
    Features[place] = static_cast<std::uint8_t>(feature);
    Friction[place] = friction;
}

void PhysicsStep::FindContacts() {
    const TraceScope trace("Physics narrowphase");
    m_Work.PairContacts.resize(m_Work.Pairs.size());
    ParallelFor("Physics pairs", static_cast<int>(m_Work.Pairs.size()), 16,
                [this](int first, int end) { FindPairContacts(first, end); });

    m_Work.StaticContacts.resize(m_World.m_Bodies.size());
    const PlacedCapsule character(m_World.Character);
    m_Work.CharacterCenter = character.Center;
    ParallelFor("Physics static", static_cast<int>(m_World.m_Bodies.size()), 32, [&](int first, int end) {
        std::vector<StaticContact> found;
        for (int i = first; i < end; ++i) {
            // Reset before the skip, because GatherStaticContacts reads the lists of all bodies,
            // and a sleeping one would otherwise bring back old contacts.
            m_Work.StaticContacts[i].Count = 0;
            const Body& body = m_World.m_Bodies[i];
            if (body.Motion != MotionType::Moving || !body.Awake) continue;
            FindStaticContacts(static_cast<std::uint32_t>(i), found);
            // Adds to the same list as the call before it, so the capsule competes with the
            // surroundings for the kMax places.
            if (m_World.Character.Active && body.Mask & 1u << kLayerPlayer)
                FindCapsuleContacts(static_cast<std::uint32_t>(i), character.Shape, character.Center, character.Reach,
                                    character.Box);
        }
    });
}

void PhysicsStep::FindPairContacts(int first, int end) {
    BoxContacts boxes;
    for (int i = first; i < end; ++i) {
        const BodyPair& pair = m_Work.Pairs[i];
        PairManifolds& contacts = m_Work.PairContacts[i];
        const auto shapesA = m_Work.ShapesOf(pair.A), shapesB = m_Work.ShapesOf(pair.B);
        // Only a lone box against a lone box goes into the batch; other pairs are handled at once
        // by the overload below.
        if (shapesA.size() != 1 || shapesB.size() != 1 || shapesA[0].Shape->Kind != ShapeKind::Box ||
            shapesB[0].Shape->Kind != ShapeKind::Box) {
            FindPairContacts(pair, contacts);
            continue;
        }
        contacts.Shapes[0] = contacts.Features[0] = 0;
        // The batch is given pointers into PairContacts, so that vector has to keep its size until
        // Finish has returned.
        boxes.Add({&shapesA[0], &shapesB[0],
                   m_World.m_Bodies[pair.A].BoundsMargin + m_World.m_Bodies[pair.B].BoundsMargin,
                   &contacts.Manifolds[0], &contacts.Count});
    }
    boxes.Finish();
}

void PhysicsStep::FindPairContacts(const BodyPair& pair, PairManifolds& contacts) const {
    contacts.Count = 0;
    const float margin = m_World.m_Bodies[pair.A].BoundsMargin + m_World.m_Bodies[pair.B].BoundsMargin;
    const auto shapesA = m_Work.ShapesOf(pair.A), shapesB = m_Work.ShapesOf(pair.B);
    for (std::size_t j = 0; j < shapesA.size(); ++j) {
        const auto& a = shapesA[j];
        // The margins of both bodies are on this box already, so b.Box is tested without growing
        // it.
        const Bounds box = a.Box.Grown(margin);
        for (std::size_t k = 0; k < shapesB.size() && contacts.Count < PairManifolds::kMax; ++k) {
            const auto& b = shapesB[k];
            if (!box.Overlaps(b.Box)) continue;

            // Only convex shapes can look for contacts with triangles, so the sides may have to swap.
            ContactManifold* found = &contacts.Manifolds[contacts.Count];
            const std::span<ContactManifold> room(found, PairManifolds::kMax - contacts.Count);
            int count = 0;
            if (a.Shape->IsConvex()) {
                count = CollideWithCollider(a, *b.Shape, b.Pose, margin, room);
            } else if (b.Shape->IsConvex()) {
                count = CollideWithCollider(b, *a.Shape, a.Pose, margin, room);
                // Here b was the one looking, so the normals point the wrong way round for a pair
                // ordered a, b.
                for (int i = 0; i < count; ++i) found[i].Normal = -found[i].Normal;
            }
            for (int i = 0; i < count; ++i) {
                contacts.Shapes[contacts.Count] = static_cast<std::uint8_t>(j);
                // At most four manifolds fit, so i stays below 16 and can't run into the next
                // shape of b: k = 2 and i = 1 give 33. Shapes holds the index in a even when the
                // sides were swapped.
                contacts.Features[contacts.Count++] = static_cast<std::uint8_t>(i + 16 * k);
            }
        }
    }
}

void PhysicsStep::FindStaticContacts(std::uint32_t index, std::vector<StaticContact>& found) {
    const Body& body = m_World.m_Bodies[index];
    StaticManifolds& contacts = m_Work.StaticContacts[index];
    // BoundsMargin already holds kContactMargin and the step's travel, so an awake body without
    // speed looks 0.02 around itself.
    const float margin = body.BoundsMargin + kContactMargin;
    const auto shapes = m_Work.ShapesOf(index);
    for (std::size_t s = 0; s < shapes.size(); ++s) {
        found.clear();
        FindStaticContacts(shapes[s], shapes[s].Box.Grown(margin), body.Mask, margin, found);

        // Levelling needs all of one shape's contacts together, so it runs before Add spreads them
        // over the places shared by the whole body.
        LevelSeams(shapes[s], margin, found);
        for (const StaticContact& contact : found)
            contacts.Add(contact.Manifold, contact.Id, s, contact.Feature, kGroundFriction);
    }
}

void PhysicsStep::FindStaticContacts(const ShapePose& shape, const Bounds& box, std::uint32_t mask, float margin,
                                     std::vector<StaticContact>& found) const {
    ContactManifold manifold;
    const bool meetsStatics = mask & 1u << kLayerWorld;
    if (m_World.GroundPlane && meetsStatics && box.Min.y <= 0 && CollidePlane(shape, kUp, 0, margin, manifold))
        found.push_back({manifold, StaticManifolds::kGround, 0, {}});

    const auto& statics = m_World.m_StaticShapes;
    for (std::uint32_t t = 0; meetsStatics && t < statics.size(); ++t) {
        // The bounds leave out the rotation in Local, so this test relies on static boxes that are
        // aligned with the axes.
        const XMFLOAT3 &center = statics[t].Local.Position, &half = statics[t].Shape.HalfExtents;
        if (!box.Overlaps({center - half, center + half})) continue;
        const ShapePose solid{&statics[t].Shape, statics[t].Local};
        // Static box 5 gets the id 0x700005. From 0x100000 on the boxes share kGround, which keeps
        // ids within 24 bits.
        if (CollideConvex(shape, solid, margin, manifold))
            found.push_back(
                {manifold, t < 0x100000 ? StaticManifolds::kFirstBox + t : StaticManifolds::kGround, 0, solid});
    }

    if (!m_World.Surroundings) return;
    m_World.Surroundings->ForEachInBox(box, [&](std::uint32_t collider, const ColliderDesc& desc) {
        const std::uint32_t layer = 1u << (desc.Layer & 31);
        if (!(layer & m_World.ColliderLayers & mask) || desc.Loose) return; // a body would run into itself
        if (!desc.Shape.WorldBounds(desc.GetPose()).Overlaps(box)) return;
        ContactManifold manifolds[StaticManifolds::kMax];
        const int count = CollideWithCollider(shape, desc.Shape, desc.GetPose(), margin, manifolds);
        // Triangle shapes pass no shape, so LevelSeams leaves their contacts alone. For convex
        // ones the pointer outlives this callback: desc has to stay in place until LevelSeams is
        // done.
        const ShapePose solid{desc.Shape.IsConvex() ? &desc.Shape : nullptr, desc.GetPose()};
        // The mask holds collider ids to 0x6FFFFF at most, below kFirstBox.
        for (int i = 0; i < count; ++i) found.push_back({manifolds[i], collider & 0x6FFFFF, i, solid});
    });
}

void PhysicsStep::FindCapsuleContacts(std::uint32_t index, const CollisionShape& capsule, const XMFLOAT3& center,
                                      float reach, const Bounds& capsuleBox) {
    const float margin = m_World.m_Bodies[index].BoundsMargin + kContactMargin;
    const auto shapes = m_Work.ShapesOf(index);
    for (std::size_t s = 0; s < shapes.size(); ++s) {
        ContactManifold manifold;
        if (capsuleBox.Overlaps(shapes[s].Box.Grown(margin)) &&
            CollideConvex(shapes[s], {&capsule, {center}}, reach + margin, manifold))
            m_Work.StaticContacts[index].Add(manifold, StaticManifolds::kCharacter, s, 0, 0);
    }
}

/// Lists what was found as contacts for the solver, with the rough edges of both sides mixed.
void PhysicsStep::GatherContacts() {
    const TraceScope trace("Physics prepare");
    m_Work.Contacts.clear();
    GatherPairContacts();
    const std::size_t pairContacts = m_Work.Contacts.size();
    GatherStaticContacts();

    CachedContact *nextPair = m_Work.PairCache.MakeRoom(), *nextStatic = m_Work.StaticCache.MakeRoom();
    // Every contact was listed together with its key, so counting through both in step gives each
    // its own room. Pairs come first, which makes pairContacts the border between the two caches.
    for (std::size_t i = 0; i < m_Work.Contacts.size(); ++i)
        m_Work.Contacts[i].Next = i < pairContacts ? nextPair++ : nextStatic++;
}

void PhysicsStep::GatherPairContacts() {
    const auto& bodies = m_World.m_Bodies;
    ContactCache::Cursor cursor(m_Work.PairCache);
    for (std::size_t i = 0; i < m_Work.Pairs.size(); ++i) {
        const auto [a, b] = m_Work.Pairs[i];
        const PairManifolds& found = m_Work.PairContacts[i];
        for (int j = 0; j < found.Count; ++j) {
            // Keys rise as long as Pairs is sorted by A and then B, because a pair's manifolds
            // were stored by rising shape and then rising feature.
            const std::uint64_t key = MakeContactKey(a, b, found.Shapes[j], found.Features[j]);
            m_Work.PairCache.Add(key);
            Contact& contact = m_Work.Contacts.emplace_back();
            contact.A = a;
            contact.B = b;
            contact.Manifold = &found.Manifolds[j];
            contact.Cached = cursor.Find(key);
            // The geometric mean: 0.4 against 0.9 gives 0.6, and a side without friction makes it
            // 0.
            contact.Friction = std::sqrt(bodies[a].Friction * bodies[b].Friction);
            contact.Restitution = std::max(bodies[a].Restitution, bodies[b].Restitution);
            contact.MaxImpulse = FLT_MAX;
        }
    }
}

void PhysicsStep::GatherStaticContacts() {
    const auto& bodies = m_World.m_Bodies;
    ContactCache::Cursor cursor(m_Work.StaticCache);
    for (std::uint32_t i = 0; i < bodies.size(); ++i) {
        // In the order of their keys, which is how the cache likes them.
        const StaticManifolds& found = m_Work.StaticContacts[i];
        std::uint64_t keys[StaticManifolds::kMax];
        int order[StaticManifolds::kMax];
        for (int j = 0; j < found.Count; ++j) {
            keys[j] = MakeContactKey(i, found.Ids[j], found.Shapes[j], found.Features[j]);
            int place = j;
            // An insertion sort of indices that leaves the manifolds where they are: keys 30, 10,
            // 20 give the order 1, 2, 0. Bodies are walked by rising index and lead the key, so
            // the whole list rises.
            for (; place > 0 && keys[order[place - 1]] > keys[j]; --place) order[place] = order[place - 1];
            order[place] = j;
        }

        for (int k = 0; k < found.Count; ++k) {
            const int j = order[k];
            const std::uint64_t key = keys[j];
            m_Work.StaticCache.Add(key);
            Contact& contact = m_Work.Contacts.emplace_back();
            contact.A = i;
            contact.B = Contact::kStatic;
            contact.Manifold = &found.Manifolds[j];
            contact.Cached = cursor.Find(key);
            contact.Friction = std::sqrt(bodies[i].Friction * found.Friction[j]);
            contact.Restitution = bodies[i].Restitution;
            contact.MaxImpulse = FLT_MAX;
            if (found.Ids[j] != StaticManifolds::kCharacter) continue;
            contact.B = Contact::kCharacter;
            contact.Restitution = 0;
            // The limit is split over the manifold's points: a PushLimit of 600 gives about 50, or
            // 12.5 for each of four points. The max keeps an empty manifold from dividing by zero.
            contact.MaxImpulse = m_World.Character.PushLimit * 20 * 0.004166667f /
                                 static_cast<float>(std::max(1, found.Manifolds[j].Count));
        }
    }
}

} // namespace Engine
