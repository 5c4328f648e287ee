#include "Hud/ContactMarks.h"

#include "Combat/Targeting.h"
#include "Hud/ScreenReadouts.h"
#include "Mech/MechController.h"

#include <algorithm>

std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts) {
    const KyrellLockState* lock = readouts.Lock;
    const int toldOf = !lock ? -1 : lock->HasTarget() ? lock->TargetId : lock->Candidate ? lock->Candidate->Id : -1;
    std::vector<const LockContact*> contacts;
    for (const LockContact& contact : readouts.Contacts)
        if (!contact.Destroyed && contact.Id != toldOf && (contact.InSight || contact.OnSensor))
            contacts.push_back(&contact);
    std::ranges::stable_sort(contacts, {}, [&](const LockContact* contact) {
        return GroundDistance(readouts.Mech->Position, contact->Position);
    });
    return contacts;
}

TargetTexts PlaceTargetTexts(const ScreenReadouts& readouts, const ScreenPoint& middle, float focal, float scale) {
    constexpr float kMechHeight = 12, kLetter = 8, kLines = 34; // metres; pixels at scale 1
    if (!readouts.Target) return {};
    const TargetReadout& target = *readouts.Target;
    const float half = std::max(14 * scale, kMechHeight / 2 * focal / std::max(1.0f, target.Distance)) + 6 * scale;
    const float width = kLetter * scale * static_cast<float>(target.Label.size() + 8) / 2;
    return {{middle.X - width, middle.Y - half - kLines * scale, middle.X + width, middle.Y - half},
            {middle.X - width, middle.Y + half, middle.X + width, middle.Y + half + kLines * scale}};
}
