/*
 * Decides which contacts get a mark, where each mark appears, and which rectangles of the window
 * the marks fill. FindMarks joins the steps: it takes the filtered list, moves each contact to its
 * shown place, projects that to pixels and collects the boxes. Points without a place in the
 * window add nothing.
 */
#include "Hud/ContactMarks.h"

#include "Cockpit/ScreenPlane.h"
#include "Combat/Targeting.h"
#include "Hud/SightMarks.h"
#include "Mech/MechState.h"
#include "World/Battlefield.h"

#include <algorithm>

std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts) {
    const KyrellLockState* lock = readouts.Lock;
    // A locked target goes before a candidate. The one found is left out of the list; -1 stands
    // for nobody.
    const int toldOf = !lock ? -1 : lock->HasTarget() ? lock->TargetId : lock->Candidate ? lock->Candidate->Id : -1;
    std::vector<const LockContact*> contacts;
    for (const LockContact& contact : readouts.Contacts)
        if (!contact.Destroyed && contact.Id != toldOf && (contact.InSight || contact.OnSensor))
            contacts.push_back(&contact);
    // Nearest first, and equal distances keep the order of the readouts. The pointers lead into
    // the readouts' contacts, so they must not outlive them.
    std::ranges::stable_sort(contacts, {}, [&](const LockContact* contact) {
        return GroundDistance(readouts.Mech->Position, contact->Position);
    });
    return contacts;
}

DirectX::XMFLOAT3 ShownPlace(const LockContact& contact, const ScreenReadouts& readouts) {
    if (contact.InSight || !readouts.Sensors || !readouts.SensorTuning) return contact.Position;
    const float noise = HalvorneNoise(readouts.Sensors->HalvorneDensity, *readouts.SensorTuning);
    // The seed depends only on the frame count and the contact, so repeated calls within a frame
    // agree, and the place holds for four frames: 8 to 11 all give 2.
    const std::uint32_t seed =
        readouts.FrameCount / 4 * 0x85ebca77u ^ static_cast<std::uint32_t>(contact.Id) * 0x9e3779b1u;
    const auto draw = [&](std::uint32_t salt) {
        std::uint32_t bits = seed ^ salt;
        bits = (bits ^ bits >> 15) * 0x85ebca77u;
        // Maps 16 bits to -noise..noise: 0 gives -noise and 65535 gives +noise.
        return (static_cast<float>((bits ^ bits >> 13) & 0xffff) / 32767.5f - 1) * noise;
    };
    return {contact.Position.x + draw(0xc2b2ae3du), contact.Position.y, contact.Position.z + draw(0x85655c7au)};
}

std::vector<Engine::UI::Rect> FindMarks(const ScreenReadouts& readouts, const Battlefield& field, float width,
                                        float height) {
    std::vector<Engine::UI::Rect> marks;
    const auto placeOf = [&](const DirectX::XMFLOAT3& point) {
        return PlaceInWindow(point, readouts.ViewProjection, width, height);
    };
    const auto addSquare = [&](const DirectX::XMFLOAT3& point, float size) {
        if (const auto at = placeOf(point)) marks.push_back({at->x - size / 2, at->y - size / 2, size, size});
    };
    constexpr float kSight = 0.08f, kContact = 0.026f, kBrackets = 0.045f, kGap = 0.007f; // of the window's height
    const auto addBody = [&](std::span<const SectionBox> boxes) {
        const std::optional<Engine::UI::Rect> body = PlaceOfBody(boxes, placeOf);
        if (!body) return;
        // At a height of 1000, a body of 20 x 60 grows by 7 on each side to 34 x 74, and the
        // minimum then widens it to 45 x 74.
        const float across = std::max(body->Width + 2 * kGap * height, kBrackets * height);
        const float down = std::max(body->Height + 2 * kGap * height, kBrackets * height);
        marks.push_back({body->CentreX() - across / 2, body->CentreY() - down / 2, across, down});
    };
    addSquare(readouts.FarAim, kSight * height);
    if (!readouts.ShowsSight()) return marks;
    for (const LockContact* contact : ListMarkedContacts(readouts)) {
        addSquare(ShownPlace(*contact, readouts), kContact * height);
        // A contact known by sensor alone gets no body box, which would lie at its true place
        // instead of the shown one.
        const Fighter* fighter = contact->InSight ? field.Find(contact->Id) : nullptr;
        if (fighter) addBody(fighter->Boxes);
    }
    if (readouts.Target) addBody(readouts.Target->Boxes);
    return marks;
}
