/*
 * Turns booked heat and cooling into a level from 0 to 100, and that level into reactor trips,
 * structure damage and limits on the controller. Update runs a frame: it takes speed and ground
 * from the controller, books climbing heat, lets StepShutdown trip, cool and advance the startup
 * state, then hands the damage to the centre torso and the state of the systems back to the
 * controller. Heat and Startup are the shared state, and the order matters because the later steps
 * read what the earlier ones left there.
 */
#include "Mech/MechHeat.h"

#include "Mech/MechController.h"
#include "Mech/MechHealth.h"

#include <cmath>

namespace {

constexpr float kTripHeat = 100;
constexpr float kOverheat = 80;  // from here on the structure suffers
constexpr float kTwistHeat = 60; // from here on the torso twists slower
constexpr float kSlotSeconds = 0.5f;

} // namespace

void MechHeat::Reset(const MechClass& mechClass) {
    MechHeat fresh;
    fresh.SetClass(mechClass);
    // Charges are filled here and not in SetClass, so changing class in mid-fight refills nothing.
    fresh.CoolantCharges = std::max(0, mechClass.CoolantCharges);
    fresh.Startup.Style = Startup.Style;
    *this = std::move(fresh);
}

void MechHeat::SetClass(const MechClass& mechClass) {
    Class = mechClass;
    Startup.PowerDownSeconds = std::max(0.0f, mechClass.PowerDownSeconds);
    Startup.MinDarkSeconds = std::max(0.0f, mechClass.MinDarkSeconds);
    Startup.RestartHeat = mechClass.RestartHeat;
    Startup.DarkCoolingFactor = std::max(0.0f, mechClass.DarkCoolingFactor);
    Startup.StartupTimeScale = std::max(0.0f, mechClass.StartupTimeScale);
}

void MechHeat::AddHeat(float amount, int source) {
    // Limit passes not-a-number through, so one bad amount would stick in Heat for good.
    if (std::isnan(amount)) return;
    // With a capacity of 200, 10 points of heat raise the level by 5. Cooling skips this scaling.
    if (amount > 0) amount *= 100.0f / std::max(1.0f, Class.HeatCapacity);
    const float before = Heat;
    Heat = Limit(Heat + amount, 0, 100);
    // Books the rise after clamping: 10 points added at 95 count as 5.
    if (Heat > before && source >= 0 && source < HeatSource::Count) {
        Recent[source][RecentSlot] += Heat - before;
        SourceTotals[source] += Heat - before;
    }
}

bool MechHeat::FlushCoolant() {
    if (CoolantCharges <= 0 || Heat <= 0) return false;
    --CoolantCharges;
    AddHeat(-Class.CoolantFlushHeat, HeatSource::Weapons);
    return true;
}

float MechHeat::SourceTotal(int source) const {
    return source >= 0 && source < HeatSource::Count ? SourceTotals[source] : 0;
}

void MechHeat::TripOrOverride(bool overrideHeld) {
    const StartupPhase phase = Startup.Phase;
    // Heat is capped at 100, so this must run before the step's cooling, or the trip level would
    // be missed.
    if (Heat < kTripHeat || (phase != StartupPhase::Running && phase != StartupPhase::Starting)) return;
    // Only a running reactor can be overridden; one that is starting trips even with the override
    // held. Letting go at 100 trips it as well.
    Override = overrideHeld && phase == StartupPhase::Running;
    if (!Override) Startup.Trip();
}

void MechHeat::StepSlots(float dt) {
    RecentClock += dt;
    if (RecentClock >= kSlotSeconds * kSlots) {
        // Everything is older than the slots reach.
        for (auto& slots : Recent) slots.fill(0);
        // The remainder is under half a second, so the loop below has nothing left to do: 5.3 s
        // leaves 0.3.
        RecentClock = std::fmod(RecentClock, kSlotSeconds);
    }
    while (RecentClock >= kSlotSeconds) {
        RecentClock -= kSlotSeconds;
        RecentSlot = (RecentSlot + 1) % kSlots;
        // The slot being entered still holds heat from ten slots ago.
        for (auto& slots : Recent) slots[RecentSlot] = 0;
    }
}

float MechHeat::StepShutdown(float dt, float activity, float cooling, bool overrideHeld) {
    TripOrOverride(overrideHeld);
    const float elapsed = std::max(0.0f, dt);
    StepSlots(elapsed);
    FireFlash = std::max(0.0f, FireFlash - elapsed / 0.35f);

    // Shed heat: less at speed and without side torsos, more in the dark.
    const float atRest = Class.HeatDissipationRest;
    float rate = atRest + (Class.HeatDissipationFull - atRest) * Limit(activity, 0, 1) + DissipationBonus;
    rate = std::max(0.0f, rate) * std::max(0.0f, cooling);
    // Added after the torso share, so lost torsos don't shrink the ground's effect. Hot ground can
    // stop the cooling but not reverse it.
    if (DissipationModifier != 0) rate = std::max(0.0f, rate + DissipationModifier);
    if (Startup.Phase == StartupPhase::Dark) rate *= Startup.DarkCoolingFactor;
    Heat = std::max(0.0f, Heat - rate * dt);

    Startup.Step(elapsed, Heat);

    // What running this hot costs.
    if (Override) {
        // Below 100 the override lasts until this level, held or not, and the step that ends it
        // still costs damage.
        if (Heat < Class.OverrideEndHeat) Override = false;
        return dt * Class.OverrideDamage;
    }
    return Heat >= kOverheat ? dt * Class.OverheatDamage : 0;
}

void MechHeat::Update(MechController& controller, MechHealth& health, float dt, bool overrideHeld) {
    const MechState& mech = controller.State();
    const float top = mech.TopSpeed();
    const float share = top > 0 ? std::abs(mech.Speed) / top : 0;
    DissipationModifier = mech.Ground.Cooling;
    if (mech.Ground.ClimbHeat > 0 && mech.Speed > 0.1f && !mech.Airborne)
        AddHeat(std::min(1.0f, share) * mech.Ground.ClimbHeat * dt, HeatSource::Movement);

    // Both side torsos lost leave 0.6 of the cooling.
    float cooling = 1;
    for (const int torso : {MechSection::LeftTorso, MechSection::RightTorso})
        if (health.Structure[torso] <= 0) cooling -= 0.2f;
    const float damage = StepShutdown(dt, share, cooling, overrideHeld && !mech.Destroyed);
    if (damage > 0 && !health.IsDestroyed()) health.DamageStructure(MechSection::CenterTorso, damage);

    RunController(controller);

    controller.FeelDamage(health);
}

/// Without actuators a mech stands dark and takes no orders; heat slows its torso.
void MechHeat::RunController(MechController& controller) const {
    const bool starting = Startup.Phase == StartupPhase::Starting &&
                          Startup.CurrentStage == Startup.StageUnlocking(MechSystem::Actuators);
    // The floor also keeps a starting stage distinct from the 0 that is passed outside it.
    constexpr float kShortest = 0.05f; // A class file may leave a stage no time at all.
    const float seconds = Startup.StageDuration(Startup.CurrentStage) + Startup.StagePenalty;
    controller.StartActuators(starting ? std::max(kShortest, seconds) : 0);

    const int systems = Startup.SystemsUp();
    if (systems & MechSystem::Actuators)
        controller.PowerUp();
    else
        controller.PowerDown();
    // A twist penalty of 0.3 leaves 0.7 of the twist from heat 60 on.
    controller.SetSystems((systems & MechSystem::Weapons) != 0,
                          Heat >= kTwistHeat ? 1.0f - Limit(Class.HeatTwistPenalty, 0, 1) : 1.0f);
}
