#pragma once

#include "Mech/Hit.h"
#include "Mech/MechController.h"
#include "Mech/MechHeat.h"
#include "Mech/WeaponMount.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <span>
#include <string_view>
#include <vector>

// What the checks of mechs and weapons share.

/// Seconds of a step. Times are summed up from it in single precision, as the expectations count on.
inline constexpr float kCheckStep = 1 / 120.0f;
/// The side of the square on which mechs without a map walk about, less a half.
inline constexpr float kOpenGround = 10000;

inline bool IsNear(float a, float b, float slack = 0.001f) {
    return std::abs(a - b) <= slack;
}

/// The first class of that name, or null.
const MechClass* FindClass(std::span<const MechClass> classes, std::string_view name);
/// The first class of that name, the built-in one when there is none.
MechClass ClassOrDesign(std::span<const MechClass> classes, std::string_view name);

MechController PlaceMech(const MechClass& mechClass, const DirectX::XMFLOAT3& position = {}, float heading = 0);
/// Drives a mech over open ground with the same input in every step. A class file may hold a rate of 0, so that
/// something would take for ever: nobody drives longer than ten minutes.
void DriveFor(MechController& mech, float seconds, const MechInput& input = {}, std::span<const Aabb> obstacles = {});

/// Mechs made during its life move by the game's own drive, whatever the run chose.
class GameDriveScope {
public:
    GameDriveScope() { SetDefaultDriveMode(DriveMode::Game); }
    ~GameDriveScope() { SetDefaultDriveMode(m_Before); }
    GameDriveScope(const GameDriveScope&) = delete;

private:
    DriveMode m_Before = GetDefaultDriveMode();
};

WeaponMount MakeMount(const WeaponDef& weapon, int slot, int group);

/// A mech with its sections and its reactor.
struct ReactorMech {
    explicit ReactorMech(const MechClass& mechClass);
    /// One step of the reactor, then one of the drive.
    void Step(const MechInput& input = {}, bool overrideHeld = false);

    MechController Mech;
    MechHealth Health;
    MechHeat Heat;
};

/// Seconds; a reactor that isn't back by then never will be.
inline constexpr float kLongestWait = 40;

/// Steps until the condition holds and gives the seconds that it took.
template <typename Condition>
float StepUntil(ReactorMech& mech, const Condition& condition) {
    float time = 0;
    for (; !condition() && time < kLongestWait; time += kCheckStep) mech.Step();
    return time;
}

/// A mech that can be hit. It has no hitboxes of its own: shots meet its nine section boxes.
struct TargetMech {
    TargetMech(const MechClass& mechClass, const DirectX::XMFLOAT3& position, float heading, int id = 7);
    TargetMech(const TargetMech&) = delete;
    /// Brings boxes and target to where the mech is now.
    void Refresh();

    MechController Mech;
    std::array<SectionBox, 9> Boxes;
    HitTarget Target;
};

/// A mech at a bearing from the origin that looks back at it, or turned by so many degrees.
TargetMech MakeDummy(const MechClass& mechClass, float distance, float bearing = 0, float turned = 0, int id = 7);

/// A point on the ground, seen from the origin: a heading of 90 degrees lies toward +x.
DirectX::XMFLOAT3 PointAt(float distance, float bearing);

/// Random numbers that are the same on every run. Draw them one by one: arguments of one call have no order.
class CheckRandom {
public:
    explicit CheckRandom(std::uint32_t seed) : m_Generator(seed) {}
    /// From 0 to below 1.
    float Share() { return static_cast<float>(m_Generator() >> 8) * 0x1p-24f; }
    float Between(float low, float high) { return Share() * (high - low) + low; }
    std::size_t Index(std::size_t count) { return m_Generator() % count; }

private:
    std::mt19937 m_Generator;
};

/// The processor's time of this thread alone: what other programs do doesn't count.
double ThreadMilliseconds();

/// Times the same work several times over. The median stays true when the machine has other things to do.
class Stopwatch {
public:
    template <typename Work>
    void Time(const Work& work) {
        const double start = ThreadMilliseconds();
        work();
        m_Passes.push_back(static_cast<float>(ThreadMilliseconds() - start));
    }
    float Milliseconds() {
        const auto middle = m_Passes.begin() + static_cast<std::ptrdiff_t>(m_Passes.size() / 2);
        std::nth_element(m_Passes.begin(), middle, m_Passes.end());
        return *middle;
    }

private:
    std::vector<float> m_Passes;
};
