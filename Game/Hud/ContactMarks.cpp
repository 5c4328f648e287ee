#include "Hud/ContactMarks.h"

#include "Combat/Targeting.h"
#include "Hud/ScreenReadouts.h"
#include "Mech/MechState.h"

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
