/*
 * Brings a mech to top speed and puts a power split on a reactor mech.
 */
#include "Checks/ClassFixtures.h"

MechController AtTopSpeed(const MechClass& mechClass) {
    MechController mech = PlaceMech(mechClass);
    mech.SetThrottle(1);
    DriveUntil(mech, [&] { return IsAtTopSpeed(mech.State()); });
    return mech;
}

PoweredMech::PoweredMech(const MechClass& mechClass, const PowerSplit& split) : ReactorMech(mechClass) {
    Power.Reset(mechClass);
    Power.SetNow(split);
}

void PoweredMech::Step(const MechInput& input) {
    // Power is updated before the reactor's step, which then runs with it.
    Power.Update(Mech, Heat, kCheckStep);
    ReactorMech::Step(input);
}
