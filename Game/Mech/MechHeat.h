#pragma once

#include "Mech/MechClass.h"
#include "Mech/StartupState.h"

#include <array>
#include <string>
#include <vector>

class MechController;
class MechHealth;

/// Who booked a mech's heat.
namespace HeatSource {
inline constexpr int Weapons = 0;
inline constexpr int Boost = 1; ///< And the shield bash.
inline constexpr int Hop = 2;
inline constexpr int Hits = 3;
inline constexpr int Movement = 4;
inline constexpr int Count = 5;
} // namespace HeatSource

/// The heat and the reactor of one mech. Heat runs from 0 to 100; at 100 the reactor trips.
class MechHeat {
public:
    static constexpr int kSlots = 10; ///< Half seconds that the recent heat covers.

    /// Cold and running for a class. The startup style stays.
    void Reset(const MechClass& mechClass);
    /// Takes another class as hot as it is, in the middle of whatever its reactor does.
    void SetClass(const MechClass& mechClass);

    /// Adds heat, scaled to the class's capacity; a negative amount cools by so many points. Only rises are booked.
    void AddHeat(float amount, int source);
    /// Spends a coolant charge on the heat. False when there is no charge or nothing to cool.
    bool FlushCoolant();
    /// Heat booked by a source since the last reset.
    float SourceTotal(int source) const;

    /// Cools, trips and restarts. Activity is the share of top speed, cooling the share that the side torsos still
    /// give. Returns the structure damage that the step deals.
    float StepShutdown(float dt, float activity, float cooling, bool overrideHeld);

    /// The frame's step of a mech: movement heat, shutdown, damage, and what heat and startup do to the controller.
    void Update(MechController& controller, MechHealth& health, float dt, bool overrideHeld);

    bool IsRunning() const { return Startup.Phase == StartupPhase::Running; }

    MechClass Class;
    float Heat = 0;
    StartupState Startup;
    bool Override = false; ///< The reactor stays up at 100, at the cost of structure.
    int CoolantCharges = 2;
    float DissipationBonus = 0;    ///< Points per second, from the power split.
    float DissipationModifier = 0; ///< Points per second, from the ground.
    std::array<std::array<float, kSlots>, HeatSource::Count> Recent{};
    int RecentSlot = 0;
    float RecentClock = 0;
    std::array<float, HeatSource::Count> SourceTotals{};
    float FireFlash = 0; ///< 0..1, raised by explosive shots.

private:
    void TripOrOverride(bool overrideHeld);
    void StepSlots(float dt);
    void RunController(MechController& controller) const;
};

struct StartupStageLine {
    enum class StageState : std::int32_t { Done, Current, Pending };

    std::string Label;
    StageState State = StageState::Pending;
    float Progress = 0;
};

/// The cockpit's reactor checklist.
struct StartupStatus {
    bool Active = false;
    std::string Title;
    std::string Detail;
    std::vector<StartupStageLine> Lines;
    bool ShowWindow = false;
    float WindowStart = 0, WindowEnd = 0; ///< As shares of the current stage.
    bool InWindow = false;
};

StartupStatus StartupStatusText(const MechHeat& heat, bool withWindow);
/// "TRIP", "DARK", "START 3.2", or empty when running.
std::string StartupShortText(const MechHeat& heat);
/// "DARK: COOLING", "STARTING  3.2 s", or empty when running.
std::string StartupBannerText(const MechHeat& heat);
