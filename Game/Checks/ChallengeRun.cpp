#include "Checks/ChallengeRun.h"

ChallengeRun::ChallengeRun(const Course& course, const Engine::Scene& scene) {
    Triggers.LoadFromScene(scene);
    Runner.Load(course, Triggers);
}

void ChallengeRun::TravelTo(const DirectX::XMFLOAT3& point) {
    const float distance = std::hypot(point.x - Player.x, point.z - Player.z);
    Step(static_cast<int>(distance / kTravelSpeed / kCourseStep) - 1);
    StepAt(point.x, point.z);
}

void ChallengeRun::DriveTo(std::initializer_list<int> gates) {
    for (const int gate : gates)
        if (const int zone = Triggers.FindGate(gate); zone >= 0) TravelTo(Triggers.Zones()[zone].Position);
}
