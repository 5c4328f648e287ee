#pragma once

#include "Checks/CourseFixtures.h"
#include "Missions/CourseUnitSpawner.h"
#include "Units/UnitManager.h"
#include "World/GameWorld.h"

inline constexpr float kTravelSpeed = 7.2222223f; ///< Metres per second: 26 km/h.

/// A player who travels the challenge course from gate to gate, at a walker's pace but straight through everything. Its
/// guns and tanks are real, its enemy mechs are not.
struct ChallengeRun : CourseFixture {
    ChallengeRun(const Course& course, const Engine::Scene& scene);

    /// Waits as long as the way takes and then stands there.
    void TravelTo(const DirectX::XMFLOAT3& point);
    void DriveTo(std::initializer_list<int> gates);
    /// Destroys a unit or a group, whatever it is.
    void Destroy(std::string_view name);
    int CountUnits(UnitKind kind) const;
    UnitSpawner& Spawner() override { return m_Spawner; }

    UnitManager Units;

private:
    CourseUnitSpawner m_Spawner{Units, &Mechs};
};
