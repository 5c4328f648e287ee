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

/// Remembers which contacts the player's sensors found, for how long and when last.
class ContactMemory {
public:
    /// Starts a frame: contacts that aren't found in it begin anew.
    void BeginFrame(float dt, double clock);
    /// Asks the sensors about a contact and fills its detection, smoke and identification. Its id, position,
    /// destruction and line of sight must be set.
    void Sense(LockContact& contact, const ContactFacts& facts, const DirectX::XMFLOAT3& eye,
               const SensorState& sensors, const Engine::CollisionWorld* world, const KyrellSensorTuning& tuning);
    /// 1e9 for contacts that were never found.
    float SecondsSinceSpotted(int id) const;

private:
    struct Spotted {
        float Seconds = 0;
        double LastSeen = 0;
        bool InThisFrame = false;
    };

    std::unordered_map<int, Spotted> m_Spotted;
    double m_Clock = 0;
    float m_Dt = 0;
};

/// Neutral contacts are shown as friendly, and blink while they are provoked.
bool IsShownFriendly(bool hostile, bool provoked, double clock);
