/*
 * Builds the mounts, contacts and sight that the lock checks need and feeds them to
 * UpdateKyrellLock one frame at a time. A rig keeps its own lock state, so what one Step leaves in
 * State is where the next begins. AimAt only turns the sight; the lock sees the new angles at the
 * following Step.
 */
#include "Checks/TargetingFixtures.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kLockStep = 1 / 60.0f;
constexpr float kEyeHeight = 11;

} // namespace

std::vector<WeaponMount> TargetingKit::Guns() const {
    return {MakeMount(Cannon, MechSection::RightArm, 1), MakeMount(Laser, MechSection::LeftArm, 2)};
}

std::vector<WeaponMount> TargetingKit::GunsAndMelee() const {
    std::vector<WeaponMount> mounts = Guns();
    mounts.push_back(MakeMount(Blade, MechSection::RightArm, 3));
    mounts.push_back(MakeMount(Shield, MechSection::LeftArm, 0));
    return mounts;
}

LockContact MakeLockContact(int id, float distance, float bearing, std::string_view name) {
    LockContact contact;
    contact.Id = id;
    contact.Label = name;
    contact.Position = PointAt(distance, bearing);
    contact.Position.y = 9;
    contact.InSight = contact.Covered = contact.Lockable = true;
    return contact;
}

LockRig::LockRig(std::vector<WeaponMount> mounts, std::vector<LockContact> contacts)
    : Mounts(std::move(mounts)), Contacts(std::move(contacts)) {}

// Heading runs from +z towards +x, and Pitch is positive for a point below the eye: a contact at
// height 9, 100 m away, lies 2 under the eye, so Pitch is about 1.1 degrees.
void LockRig::AimAt(const LockContact& contact) {
    const DirectX::XMFLOAT3& point = contact.Position;
    Heading = std::atan2(point.x, point.z) * kDegreesPerRadian;
    Pitch = std::atan2(kEyeHeight - point.y, std::hypot(point.x, point.z)) * kDegreesPerRadian;
}

void LockRig::Step(const KyrellLockTuning& tuning, const LockButtons& buttons) {
    UpdateKyrellLock(State,
                     {.Dt = kLockStep,
                      .Eye = {0, kEyeHeight, 0},
                      .SightHeading = Heading,
                      .SightPitch = Pitch,
                      .Running = buttons.Running,
                      .StandingStill = buttons.StandingStill,
                      .Contacts = Contacts,
                      .Mounts = Mounts,
                      .Cycle = buttons.Cycle,
                      .Triggers = buttons.Triggers,
                      .ManualReload = buttons.ManualReload},
                     tuning);
}

void LockRig::Run(const KyrellLockTuning& tuning, float seconds, const LockButtons& buttons) {
    // Rounds to whole frames: 0.5 s gives 30, and 0 s still gives one. Each frame gets the same
    // buttons, Cycle included.
    const long frames = std::max(1L, std::lround(seconds / kLockStep));
    for (long frame = 0; frame < frames; ++frame) Step(tuning, buttons);
}
