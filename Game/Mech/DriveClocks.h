#pragma once

/// A rate, measured while something runs at full tilt.
struct RateMeter {
    float Rate = 0; ///< Per second; of the last run that lasted a quarter of a second.

    /// Takes one frame of the run; a frame short of full tilt ends it.
    void Measure(float dt, float amount, bool full);

private:
    float m_Sum = 0, m_Seconds = 0;
};

/// The stopwatches on a mech's drive, for the readouts.
struct DriveClocks {
    float TopSpeedSeconds = 0; ///< From a stand to the top speed, the last time.
    float StopSeconds = 0;     ///< From the top speed to a stand.
    RateMeter Turn;            ///< Degrees of the legs.
    RateMeter Twist;           ///< Degrees of the torso.

    /// Once a frame before the speed changes, and after it. Speeds are m/s; the target is the one that is asked for.
    void Start(float speed, float target, float top);
    void Finish(float dt, float speed, float target, float top);

private:
    // Seconds; -1 while idle.
    float m_ToTop = -1, m_ToStop = -1;
};
