/*
 * Builds the numbers of a mech class from its name. Each design starts as a default MechClass and
 * overwrites only what differs, so a change to those defaults reaches every design that doesn't
 * set the field. DesignClass picks the builder and ApplyFitting adds tonnage and slots;
 * StandardClass then lays thruster, slope and ground numbers over the result. Names are compared
 * exactly, and an unknown one gives the plain defaults under that name.
 */
#include "Mech/MechClass.h"

#include <cmath>

namespace {

/// Scales all armour and structure, in whole points.
void ScaleProtection(MechClass& design, float scale) {
    // The loop multiplies whatever the design holds at the moment, so a second call would scale
    // twice, and values assigned later are not scaled. Halves round away from zero: 110 at 0.75 is
    // 82.5 and becomes 83. The side and rear shares stay out of it, because MechHealth::Reset
    // derives those plates from the scaled front armour.
    for (float MechClass::*points :
         {&MechClass::HeadArmor, &MechClass::HeadStructure, &MechClass::CenterTorsoArmor,
          &MechClass::CenterTorsoStructure, &MechClass::SideTorsoArmor, &MechClass::SideTorsoStructure,
          &MechClass::ArmArmor, &MechClass::ArmStructure, &MechClass::LegsArmor, &MechClass::LegsStructure})
        design.*points = std::round(design.*points * scale);
}

/// The thruster numbers that come on top of a design.
struct Thrusters {
    const char* Name;
    float Distance, Heat, Jump;
};
// Warden, Cyclops and Bulwark have no row, since their builders set thruster numbers themselves. A
// row added for one of them would override its builder in StandardClass.
constexpr Thrusters kThrusters[] = {
    {"Light", 1.15f, 0.85f, 1.2f},
    {"Medium", 1, 1, 1},
    {"Heavy", 0.85f, 1.15f, 0.8f},
    {"Paragon", 1, 0.9f, 1.1f},
};

struct Fitting {
    const char* Name;
    // Separate from Mass: a Light has a Mass of 55 and a Tonnage of 12.
    float Tonnage;
    int Slots;
};
// A design without a row keeps the Tonnage and Slots of a default MechClass, with no warning.
constexpr Fitting kFittings[] = {
    {"Light", 12, 4},   {"Medium", 20, 6},  {"Heavy", 30, 8},   {"Warden", 8, 3},
    {"Paragon", 16, 6}, {"Cyclops", 18, 6}, {"Bulwark", 24, 4},
};

// AccelerationSeconds is the time to top speed that StepSpeed works from: 32 km/h is 8.9 m/s, so 4
// seconds mean about 2.2 m/s² on average.
void MakeLight(MechClass& design) {
    design.Height = 10;
    design.Mass = 55;
    design.StrideLength = 4;
    design.TopSpeedKmh = 32;
    design.ReverseSpeedKmh = 12;
    design.AccelerationSeconds = 4;
    design.LegTurnRate = 35;
    design.TorsoTwistRange = 120;
    design.TorsoTwistRate = 70;
    design.MaxSlope = 35;
    design.StepOverHeight = 1.5f;
    design.StartupTimeScale = 0.75f;
    // Nothing above sets armour or structure, so this scales the defaults to three quarters.
    ScaleProtection(design, 0.75f);
}

void MakeHeavy(MechClass& design) {
    design.Height = 13;
    design.Mass = 95;
    design.StrideLength = 5;
    design.TopSpeedKmh = 20;
    design.ReverseSpeedKmh = 8;
    design.AccelerationSeconds = 8;
    design.LegTurnRate = 18;
    design.TorsoTwistRange = 90;
    design.TorsoTwistRate = 40;
    design.MaxSlope = 25;
    design.StepOverHeight = 2;
    design.StartupTimeScale = 1.25f;
    ScaleProtection(design, 1.3f);
}

// Protection isn't scaled here; a Paragon has the default armour and structure.
void MakeParagon(MechClass& design) {
    design.Height = 13;
    design.Mass = 60;
    design.StrideLength = 4.8f;
    design.TopSpeedKmh = 30;
    design.ReverseSpeedKmh = 12;
    design.AccelerationSeconds = 5;
    design.LegTurnRate = 32;
    design.TorsoTwistRange = 120;
    design.TorsoTwistRate = 70;
    design.MaxSlope = 32;
    design.StepOverHeight = 1.9f;
}

} // namespace

void ApplyFitting(MechClass& mechClass) {
    for (const Fitting& fitting : kFittings) {
        if (mechClass.Name != fitting.Name) continue;
        mechClass.Tonnage = fitting.Tonnage;
        mechClass.Slots = fitting.Slots;
    }
}

// Speeds and acceleration time stay at the defaults; the design differs in how it gets going,
// stops and turns.
MechClass CyclopsDesignClass() {
    MechClass design;
    design.Name = "Cyclops";
    design.Height = 12.5f;
    design.Mass = 70;
    design.StrideLength = 5;
    design.LegTurnRate = 24;
    design.TorsoTwistRate = 60;
    design.StepOverHeight = 1.9f;
    design.WindUpSeconds = 0.45f;
    design.BrakeFraction = 0.7f;
    // The share of the leg turn rate left at top speed: 24 degrees per second standing become 15.6
    // at full speed.
    design.FullSpeedTurn = 0.65f;
    design.Footfall = 1.2f;
    design.ThrusterDistance = 0.9f;
    design.ThrusterShake = 1.5f;
    design.JumpFactor = 0.95f;
    ScaleProtection(design, 1.1f);
    ApplyFitting(design);
    return design;
}

MechClass BulwarkDesignClass() {
    MechClass design;
    design.Name = "Bulwark";
    design.Height = 8;
    design.Mass = 90;
    design.StrideLength = 3;
    design.TopSpeedKmh = 16;
    design.ReverseSpeedKmh = 6;
    design.AccelerationSeconds = 9;
    design.LegTurnRate = 15;
    design.TorsoTwistRange = 60;
    design.TorsoTwistRate = 30;
    design.MaxSlope = 25;
    design.StepOverHeight = 1.6f;
    design.ThrusterDistance = 0.7f;
    design.ThrusterHeat = 1.25f;
    design.JumpFactor = 0;
    // Armour and structure are absolute numbers here, so changed defaults don't reach them.
    design.HeadArmor = 240;
    design.HeadStructure = 110;
    design.CenterTorsoArmor = 300;
    design.CenterTorsoStructure = 160;
    design.SideTorsoArmor = 240;
    design.SideTorsoStructure = 120;
    design.ArmArmor = 150;
    design.ArmStructure = 100;
    design.LegsArmor = 240;
    design.LegsStructure = 160;
    // Shares of the front armour: the centre torso's 300 give 165 on the side and, with the 0.2
    // below, 60 at the rear.
    design.SideArmorShare = 0.55f;
    design.RearArmorShare = 0.2f;
    design.StartupTimeScale = 1.3f;
    design.CollisionRadius = 3.6f;
    ApplyFitting(design);
    return design;
}

MechClass WardenDesignClass() {
    MechClass design;
    design.Name = "Warden";
    design.Height = 9;
    design.Mass = 40;
    design.StrideLength = 3.6f;
    design.TopSpeedKmh = 32;
    design.ReverseSpeedKmh = 12;
    design.AccelerationSeconds = 3.5f;
    design.LegTurnRate = 40;
    design.TorsoTwistRange = 110;
    design.TorsoTwistRate = 75;
    design.MaxSlope = 35;
    design.StepOverHeight = 1.4f;
    design.ThrusterDistance = 1.15f;
    design.ThrusterHeat = 0.85f;
    design.JumpFactor = 1.2f;
    // Has to work on the defaults, like the other scaled designs; the heat numbers after it are
    // absolute.
    ScaleProtection(design, 0.65f);
    design.HeatCapacity = 80;
    design.HeatDissipationRest = 9;
    design.HeatDissipationFull = 7;
    design.StartupTimeScale = 0.8f;
    ApplyFitting(design);
    return design;
}

MechClass DesignClass(std::string_view name) {
    // These three builders return finished designs, with name and fitting. The rest share the path
    // below.
    if (name == "Warden") return WardenDesignClass();
    if (name == "Cyclops") return CyclopsDesignClass();
    if (name == "Bulwark") return BulwarkDesignClass();

    MechClass design;
    design.Name = name;
    // Medium has no builder: it is the default class with its own fitting.
    if (name == "Light") MakeLight(design);
    if (name == "Heavy") MakeHeavy(design);
    if (name == "Paragon") MakeParagon(design);
    ApplyFitting(design);
    return design;
}

MechClass StandardClass(std::string_view name) {
    MechClass design = DesignClass(name);
    // The row replaces the thruster numbers, it doesn't multiply them. Names without a row keep
    // what DesignClass gave them.
    for (const Thrusters& thrusters : kThrusters) {
        if (name != thrusters.Name) continue;
        design.ThrusterDistance = thrusters.Distance;
        design.ThrusterHeat = thrusters.Heat;
        design.JumpFactor = thrusters.Jump;
    }
    // Other classes keep the default slope and ground numbers.
    if (name == "Light") {
        design.SlopeUphill = 0.12f;
        design.SlopeUphillMax = 0.4f;
    } else if (name == "Heavy") {
        design.SlopeUphill = 0.18f;
        design.SlopeUphillMax = 0.6f;
    } else if (name == "Bulwark") {
        design.GroundPressure = 0.7f;
    }
    return design;
}
