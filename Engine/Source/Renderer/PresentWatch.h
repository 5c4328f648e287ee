#pragma once

#include <cstdint>

namespace Engine {

/// Keeps a sleeping display from stalling the program: when presents that wait for it block, frames go on without
/// waiting until it answers again, and an unattended run gives up in the end.
class PresentWatch {
public:
    explicit PresentWatch(bool unattended = false) : m_Unattended(unattended) {}

    /// Whether this frame waits for the display, when the settings ask for that.
    bool ShouldSync(bool vsync, double now) const { return vsync && !m_Unattended && (!m_Suspended || now >= m_Retry); }
    /// Tells how long a present took.
    void Record(double milliseconds, bool synced, double now);

    bool IsSuspended() const { return m_Suspended; }
    /// The run can't go on in reasonable time.
    bool IsStalled() const { return m_Stalled; }

private:
    void RecordSlow(bool synced, double now);

    bool m_Unattended;
    bool m_Suspended = false, m_Stalled = false;
    double m_Retry = -1e30;
    std::int32_t m_Count = 0; ///< Slow presents in a row ...
    double m_Sum = 0;         ///< ... and their milliseconds.
    double m_LastWarning = -1e9;
};

} // namespace Engine
