/*
 * Moves the simulated player and destroys targets for the course checks, turning distances into
 * simulation steps so that the runner's clock advances as if the player had travelled.
 */
#include "Checks/ChallengeRun.h"

ChallengeRun::ChallengeRun(const Course& course, const Engine::Scene& scene) {
    Units.SoundsEnabled = false;
    Triggers.LoadFromScene(scene);
    Runner.Load(course, Triggers);
}

void ChallengeRun::TravelTo(const DirectX::XMFLOAT3& point) {
    const float distance = std::hypot(point.x - Player.x, point.z - Player.z);
    // One step is held back for StepAt at the destination: 100 m at 20 m/s in steps of 0.25 s
    // would be 20 - 1 = 19.
    Step(static_cast<int>(distance / kTravelSpeed / kCourseStep) - 1);
    StepAt(point.x, point.z);
}

void ChallengeRun::DriveTo(std::initializer_list<int> gates) {
    for (const int gate : gates)
        if (const int zone = Triggers.FindGate(gate); zone >= 0) TravelTo(Triggers.Zones()[zone].Position);
}

void ChallengeRun::Destroy(std::string_view name) {
    for (const auto& unit : Units.Units) {
        const std::string& unitName = unit->Spawn.Name;
        // Compares only the part before " (", or the whole name if there is none, and passes over
        // wrecks.
        if (!unit->Destroyed && UnitMatches(std::string_view(unitName).substr(0, unitName.find(" (")), name))
            unit->ApplyHit({.Section = MechSection::CenterTorso}, 1000000, DamageType::Ballistic);
    }
    Mechs.Kill(name);
}

int ChallengeRun::CountUnits(UnitKind kind) const {
    return static_cast<int>(std::ranges::count_if(
        Units.Units, [&](const auto& unit) { return unit->Design.Kind == kind && !unit->Destroyed; }));
}
