/*
 * Times a mech's drive from the speeds of each frame: Start sets a stopwatch going, Finish
 * advances it and keeps or drops the result.
 */
#include "Mech/DriveClocks.h"

#include <cmath>

void RateMeter::Measure(float dt, float amount, bool full) {
    if (!full) {
        m_Sum = m_Seconds = 0;
        return;
    }
    m_Sum += amount;
    m_Seconds += dt;
    // Written in each later frame of the run too, as the average since its start: 30 degrees in
    // 0.25 seconds give 120.
    if (m_Seconds >= 0.25f) Rate = m_Sum / m_Seconds;
}

void DriveClocks::Start(float speed, float target, float top) {
    if (std::abs(speed) < 0.01f && target > 0.01f && m_ToTop < 0) m_ToTop = 0;
    if (speed >= top - 0.001f && std::abs(target) < 0.01f && m_ToStop < 0) m_ToStop = 0;
}

void DriveClocks::Finish(float dt, float speed, float target, float top) {
    if (m_ToTop >= 0) {
        m_ToTop += dt;
        if (speed >= top - 0.001f) {
            TopSpeedSeconds = m_ToTop;
            m_ToTop = -1;
        } else if (target < top - 0.001f) {
            // The order was eased off before the top speed, so this run doesn't count.
            m_ToTop = -1;
        }
    }
    if (m_ToStop >= 0) {
        m_ToStop += dt;
        if (speed == 0) {
            StopSeconds = m_ToStop;
            m_ToStop = -1;
        } else if (std::abs(target) >= 0.01f) {
            m_ToStop = -1;
        }
    }
}
