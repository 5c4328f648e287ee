#pragma once

#include "Checks/CourseFixtures.h"
#include "World/GameWorld.h"

inline constexpr float kTravelSpeed = 7.2222223f; ///< Metres per second: 26 km/h.

/// A player who travels the challenge course from gate to gate, at a walker's pace but straight through everything.
struct ChallengeRun : CourseFixture {
    ChallengeRun(const Course& course, const Engine::Scene& scene);

    /// Waits as long as the way takes and then stands there.
    void TravelTo(const DirectX::XMFLOAT3& point);
    void DriveTo(std::initializer_list<int> gates);
};
