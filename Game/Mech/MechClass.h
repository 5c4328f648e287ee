#pragma once

#include "Core/Json.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// The design numbers of one kind of mech. The defaults are the Medium's. The order is the class file's key order.
struct MechClass {
    std::string Name = "Medium";

    // Body and drive.
    float Height = 12;         ///< Metres; body dimensions scale with height / 12.
    float Mass = 75;           ///< Tonnes.
    float StrideLength = 4.5f; ///< Metres per footstep.
    float TopSpeedKmh = 26;    ///< Forward.
    float ReverseSpeedKmh = 10;
    float AccelerationSeconds = 6; ///< From rest to top speed.
    float LegTurnRate = 25;        ///< Degrees per second at a standstill.
    float TorsoTwistRange = 100;   ///< Degrees to either side of the legs.
    float TorsoTwistRate = 55;     ///< Degrees per second.
    float MaxSlope = 30;           ///< Steepest walkable slope, degrees.
    float StepOverHeight = 1.8f;   ///< Obstacles this low are stepped over.
    float WindUpSeconds = 0.3f;    ///< Over which acceleration builds up from rest.
    float BrakeFraction = 0.6f;    ///< Braking time as a share of AccelerationSeconds.
    float FullSpeedTurn = 0.7f;    ///< Leg turn rate at top speed, as a share.
    float CenterTorsoRate = 1.5f;  ///< Twist rate factor while the torso centres itself.
    float BraceSeconds = 1;
    float CrouchHeight = 0.25f; ///< Share of the height lost when fully crouched.
    float CrouchSpeedCap = 0.33333334f;
    float CrouchSeconds = 0.6f;
    float Footfall = 1; ///< Footstep strength factor.

    // Thrusters, read by the control models.
    float ThrusterDistance = 1;
    float ThrusterShake = 1;
    float ThrusterHeat = 1;
    float JumpFactor = 1; ///< 0: the class can't jump.

    // Armour (front) and structure of each section, in points.
    float HeadArmor = 60, HeadStructure = 40;
    float CenterTorsoArmor = 160, CenterTorsoStructure = 100;
    float SideTorsoArmor = 120, SideTorsoStructure = 80;
    float ArmArmor = 80, ArmStructure = 60;
    float LegsArmor = 140, LegsStructure = 100;
    float SideArmorShare = 0.7f;
    float RearArmorShare = 0.4f;

    // Heat and reactor.
    float HeatCapacity = 100;
    float HeatDissipationRest = 6; ///< Per second, standing still.
    float HeatDissipationFull = 4; ///< Per second, at full speed.
    float HeatTwistPenalty = 0.15f;
    float OverheatDamage = 2; ///< Centre torso structure per second from heat 80.
    float PowerDownSeconds = 1.5f;
    float MinDarkSeconds = 3;
    float RestartHeat = 50; ///< A restart is allowed below this.
    float DarkCoolingFactor = 1.5f;
    float StartupTimeScale = 1;
    float OverrideDamage = 10; ///< Structure per second while a trip is overridden.
    float OverrideEndHeat = 90;
    float CoolantFlushHeat = 40;
    int CoolantCharges = 2;

    // Power split: what a pip above or below 2 gives or takes.
    float PowerChangeSeconds = 1;
    float PowerDamageUp = 0.1f;
    float PowerShotHeatUp = 0.05f;
    float PowerDamageDown = 0.15f;
    float PowerSpeedUp = 0.1f;
    float PowerTurnUp = 0.1f;
    float PowerSpeedDown = 0.2f;
    float PowerCoolingUp = 1;
    float PowerCoolingDown = 1;

    // Footprint and ground, read by the ground handling.
    float CollisionRadius = 0; ///< Metres; 0 or less: from the height, see Radius().
    float GroundPressure = 1;
    float SlopeUphill = 0.15f;
    float SlopeUphillMax = 0.5f;
    float SlopeDownhill = 0.05f;
    float SlopeDownhillGrip = 0.2f;
    float SlopeClimbHeat = 2;

    // Fitting limits of the hangar.
    float Tonnage = 20;
    int Slots = 6;

    /// The file that the class was read from; empty for a built-in class.
    std::filesystem::path File;

    /// The footprint against walls and other mechs, in metres.
    float Radius() const { return CollisionRadius > 0 ? CollisionRadius : Height / 12.0f * 2.5f; }
    /// Forward top speed in m/s.
    float TopSpeed() const { return TopSpeedKmh / 3.6f; }
};

/// One number of the class file: its key and its member, of which exactly one is set.
struct MechClassField {
    const char* Key;
    float MechClass::*Float;
    int MechClass::*Int;

    double Get(const MechClass& mechClass) const { return Float ? mechClass.*Float : mechClass.*Int; }
};

/// The 68 numbers after the name, in the order of the record and the file.
std::span<const MechClassField> MechClassFields();

/// Takes the members that the object holds as numbers (the name: as a string); the others keep their values.
void ReadMechClassFields(const Engine::JsonValue& object, MechClass& mechClass);
void WriteMechClassFields(Engine::JsonValue& object, const MechClass& mechClass);

std::optional<MechClass> LoadMechClass(const std::filesystem::path& file);
bool SaveMechClass(const MechClass& mechClass, const std::filesystem::path& file);

/// The seven classes under Assets/Mechs in roster order, less those that don't load; never empty.
std::vector<MechClass> LoadMechClasses();

/// The built-in class of a name, whole: what its class file holds too. An unknown name gives the Medium's numbers.
MechClass StandardClass(std::string_view name);
/// The design numbers alone, without the thruster and slope numbers that StandardClass adds.
MechClass DesignClass(std::string_view name);
MechClass CyclopsDesignClass();
MechClass BulwarkDesignClass();
MechClass WardenDesignClass();
/// Sets the tonnage and slots that belong to the class's own name.
void ApplyFitting(MechClass& mechClass);
