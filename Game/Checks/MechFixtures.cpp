/*
 * Builds mechs for the checks and moves them in steps of kCheckStep. PlaceMech puts a class on the
 * ground, and the reactor and target fixtures start from its result. A target's boxes are a
 * snapshot of its mech's state, so once that mech has moved, Refresh has to run before the target
 * is used again.
 */
#include "Checks/MechFixtures.h"

#include <algorithm>
#include <ctime>

const MechClass* FindClass(std::span<const MechClass> classes, std::string_view name) {
    const auto found = std::ranges::find(classes, name, &MechClass::Name);
    // The pointer leads into the caller's classes and is good only as long as they are.
    return found != classes.end() ? &*found : nullptr;
}

MechClass ClassOrDesign(std::span<const MechClass> classes, std::string_view name) {
    const MechClass* found = FindClass(classes, name);
    return found ? *found : StandardClass(name);
}

MechController PlaceMech(const MechClass& mechClass, const DirectX::XMFLOAT3& position, float heading) {
    MechController mech;
    mech.Reset(mechClass, position, heading);
    return mech;
}

void DriveFor(MechController& mech, float seconds, const MechInput& input, std::span<const Aabb> obstacles) {
    constexpr float kLongest = 600;
    for (float time = 0; time < std::min(seconds, kLongest); time += kCheckStep)
        mech.Update(kCheckStep, input, obstacles, kOpenGround);
}

WeaponMount MakeMount(const WeaponDef& weapon, int slot, int group) {
    WeaponMount mount;
    mount.Def = weapon;
    mount.Slot = slot;
    mount.Group = group;
    return mount;
}

ReactorMech::ReactorMech(const MechClass& mechClass) : Mech(PlaceMech(mechClass)) {
    Health.Reset(mechClass);
    Heat.Reset(mechClass);
}

void ReactorMech::Step(const MechInput& input, bool overrideHeld) {
    Heat.Update(Mech, Health, kCheckStep, overrideHeld);
    Mech.Update(kCheckStep, input, {}, kOpenGround);
}

TargetMech::TargetMech(const MechClass& mechClass, const DirectX::XMFLOAT3& position, float heading, int id)
    : Mech(PlaceMech(mechClass, position, heading)) {
    Target.Id = id;
    Refresh();
}

void TargetMech::Refresh() {
    Mech.State().SectionBoxes(Boxes);
    // Target points into this object's own Boxes. A copy would still point at the boxes of the
    // first one, which is why copying is ruled out.
    Target.Boxes = Boxes.data();
    Target.BoxCount = Boxes.size();
    Target.Heading = Mech.State().TorsoHeading;
}

DirectX::XMFLOAT3 PointAt(float distance, float bearing) {
    const GroundVector way = ForwardOf(bearing) * distance;
    return {way.X, 0, way.Z};
}

TargetMech MakeDummy(const MechClass& mechClass, float distance, float bearing, float turned, int id) {
    // A bearing of 90 without a turn gives a heading of 270, back toward the origin. The braces
    // build the result in place, as it can't be copied.
    return {mechClass, PointAt(distance, bearing), bearing + 180 + turned, id};
}

double ThreadMilliseconds() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return 1e3 * static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_nsec);
}
