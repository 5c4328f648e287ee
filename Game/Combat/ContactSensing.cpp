/*
 * Fills a contact's sensor and smoke flags and counts how long it has been detected without a gap.
 * BeginFrame must run once before the frame's Sense calls, since it supplies their time step and
 * judges the marks that the last frame's calls left.
 */
#include "Combat/ContactSensing.h"

#include "Physics/VectorMath.h"

#include <cmath>

using Engine::operator-;

void ContactMemory::BeginFrame(float dt) {
    m_Dt = dt;
    // Missing one frame costs a contact all its seconds, though its entry stays.
    for (auto& [id, spotted] : m_Spotted)
        if (!std::exchange(spotted.InThisFrame, false)) spotted.Seconds = 0;
}

void ContactMemory::Sense(LockContact& contact, const ContactFacts& facts, const DirectX::XMFLOAT3& eye,
                          const SensorState& sensors, const Engine::CollisionWorld* world,
                          const KyrellSensorTuning& tuning) {
    const SensorSight sight = SensorLineOfSight(world, eye, contact.Position, tuning.ThermalBlockHeight);
    contact.InSmoke = sensors.InSmoke(contact.Position) || SmokeBlocksLine(eye, contact.Position, sensors.SmokeClouds);
    // Smoke must take away the sight before the sensors are asked, as they get it as Visible.
    if (contact.InSmoke) contact.InSight = false;

    const SensorResult result = ::Sense({.Id = contact.Id,
                                         .Distance = Engine::Length(contact.Position - eye),
                                         .Visible = contact.InSight,
                                         .HiddenFromRadar = sight.AnythingHit,
                                         .ThermalBlocked = sight.Blocked,
                                         .SpeedShare = facts.SpeedShare,
                                         .SecondsSinceShot = facts.SecondsSinceShot,
                                         .Heat = facts.Heat},
                                        sensors, tuning);
    contact.Detected = result.Detected;
    contact.OnSensor = result.Detected && !result.SeenDirectly;
    contact.Sensor = result.Mode;

    if (result.Detected && contact.Id >= 0) {
        Spotted& spotted = m_Spotted[contact.Id];
        // A second call for the same contact in one frame would count the step twice. With steps
        // of 0.1 s and 0.25 s needed, the time suffices on the third frame in a row.
        spotted.Seconds += m_Dt;
        spotted.InThisFrame = true;
    }
    const auto spotted = m_Spotted.find(contact.Id);
    contact.Unidentified = !result.Identified || spotted->second.Seconds < tuning.FeedIdentifySeconds;
}

bool IsShownFriendly(bool hostile, bool provoked, double clock, bool flashes) {
    // For a provoked contact the hostile flag isn't looked at. With flashes, clock 1.1 leaves 0.1
    // and shows friendly; 1.3 leaves 0.3 and doesn't.
    return provoked ? flashes && std::fmod(clock, 0.5) < 0.25 : !hostile;
}
