#pragma once

#include "Combat/ContactSensing.h"
#include "Combat/KyrellLock.h"
#include "Combat/Sensors.h"
#include "Combat/Targeting.h"
#include "World/GameStep.h"

#include <vector>

class Battlefield;
class KyrellControlModel;
class PlayerMech;
struct GameOptions;
struct GameSettings;
struct MechInput;

/// A key that does one thing when it is tapped, and another when it is held.
class TapOrHold {
public:
    enum Result { None, Tap, Hold };
    Result Update(float dt, bool isDown);

private:
    float m_Seconds = 0;
    bool m_Told = false;
};

/// What the player's mech knows of the others: its sensors, the target that the pilot picked, and the lock of the
/// Kyrell controls with the rules that come with it.
class PlayerTargeting {
public:
    PlayerTargeting(const GameOptions& options, const GameSettings& settings)
        : m_Options(options), m_Settings(settings) {}

    /// Forgets everybody.
    void Clear();
    /// The picked or locked target, or -1.
    int Target(bool kyrell) const { return kyrell ? Lock.TargetId : Selection.Id; }

    /// Steps through the targets in sight, without a Kyrell model.
    void UpdateTargetCycling(const GameStep& step, const Battlefield& battlefield, const PlayerMech& mech, bool kyrell);
    /// Holds the triggers to the rules of the lock.
    void UpdateLock(const GameStep& step, Battlefield& battlefield, PlayerMech& mech, KyrellControlModel& model,
                    WeaponTriggers& triggers);
    /// Takes the Kyrell rules off the mech again. The caller then gives it its own weapons back.
    void EndKyrellRules(const Battlefield& battlefield, PlayerMech& mech);
    /// A target under the sight slows the aim down. A mouse still does half of what the hand does with it.
    void DragAim(const GameStep& step, MechInput& input) const;

    TargetSelection Selection;
    KyrellLockState Lock;
    std::vector<LockContact> Contacts; ///< Of the lock, in this frame.
    SensorState Sensors;
    bool KyrellRules = false;

private:
    /// The keys of the sensors and of the support items.
    void UpdateSensorKeys(const GameStep& step, Battlefield& battlefield, const PlayerMech& mech,
                          const KyrellSensorTuning& tuning);
    std::vector<LockContact> SenseContacts(const GameStep& step, const Battlefield& battlefield, const PlayerMech& mech,
                                           const KyrellSensorTuning& tuning);

    const GameOptions& m_Options;
    const GameSettings& m_Settings;
    ContactMemory m_Memory;
    TapOrHold m_SensorKey, m_ItemKey;
};
