#pragma once

#include "Combat/KyrellLock.h"
#include "Combat/Sensors.h"

#include <unordered_map>

/// What the game knows of one possible target before sensors and smoke are asked.
struct ContactFacts {
    float SpeedShare = 0; ///< Of its top speed.
    float SecondsSinceShot = 1e9f;
    float Heat = 0;
};

/// Remembers which contacts the player's sensors found, and for how long.
class ContactMemory {
public:
    /// Starts a frame: contacts that aren't found in it begin anew.
    void BeginFrame(float dt);
    /// Asks the sensors about a contact and fills its detection, smoke and identification. Its id, position,
    /// destruction and line of sight must be set.
    void Sense(LockContact& contact, const ContactFacts& facts, const DirectX::XMFLOAT3& eye,
               const SensorState& sensors, const Engine::CollisionWorld* world, const KyrellSensorTuning& tuning);

private:
    struct Spotted {
        float Seconds = 0;
        bool InThisFrame = false;
    };

    std::unordered_map<int, Spotted> m_Spotted;
    float m_Dt = 0;
};

/// Who isn't hostile is shown as friendly. While his side is about to turn or to stand down he blinks, or for who wants
/// no flashes looks hostile.
bool IsShownFriendly(bool hostile, bool provoked, double clock, bool flashes);
