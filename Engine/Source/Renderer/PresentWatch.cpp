/*
 * Judges each present by its duration and decides when to stop waiting for the display. Record
 * keeps a run of slow presents and hands them to RecordSlow, which suspends VSync, warns or
 * declares the run stalled. ShouldSync reads the state they leave, so each present's result has to
 * be recorded before the next decision.
 */
#include "Renderer/PresentWatch.h"

#include "Core/Log.h"

namespace Engine {

namespace {

constexpr double kSlowMilliseconds = 100;
constexpr double kRetrySeconds = 5, kWarningSeconds = 10;
constexpr int kSuspendAfter = 3, kGiveUpAfter = 50;

} // namespace

void PresentWatch::Record(double milliseconds, bool synced, double now) {
    if (milliseconds > kSlowMilliseconds) {
        ++m_Count;
        m_Sum += milliseconds;
        RecordSlow(synced, now);
        return;
    }
    // One quick present ends the run, but only a quick synced one ends the suspension, since an
    // unsynced one says nothing about the display.
    m_Count = 0;
    m_Sum = 0;
    if (synced && m_Suspended) {
        m_Suspended = false;
        Log(LogLevel::Info, LogCategory::Renderer, "Present answers again ({:.1f} ms with VSync): VSync back on",
            milliseconds);
    }
}

void PresentWatch::RecordSlow(bool synced, double now) {
    const double average = m_Sum / m_Count;
    // Three slow synced presents in a row suspend VSync. While suspended, a single slow retry is
    // enough to push the next try five seconds on, without logging again.
    if (synced && (m_Suspended || m_Count >= kSuspendAfter)) {
        if (!m_Suspended)
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Present blocked {:.0f} ms a frame for {} frames in a row waiting for the display (asleep or switched "
                "off?): presenting without VSync until it answers again (tried every {:.0f} s)",
                average, m_Count, kRetrySeconds);
        m_Suspended = true;
        m_Retry = now + kRetrySeconds;
        m_Count = 0;
        m_Sum = 0;
    } else if (!synced && m_Unattended && m_Count >= kGiveUpAfter && !m_Stalled) {
        m_Stalled = true;
        Log(LogLevel::Error, LogCategory::Renderer,
            "Present stalled: blocked {:.0f} ms a frame for {} frames in a row even without VSync (the display is "
            "probably asleep or switched off). Stopping this unattended run instead of letting it crawl into its "
            "timeout: wake the display, or keep it on, and run it again",
            average, m_Count);
    } else if (!synced && m_Count == kSuspendAfter && now - m_LastWarning >= kWarningSeconds) {
        m_LastWarning = now;
        Log(LogLevel::Warn, LogCategory::Renderer,
            "Present blocked {:.0f} ms a frame for {} frames in a row, without VSync (display asleep or switched off, "
            "or the GPU far behind?): frames will be slow{}",
            average, kSuspendAfter,
            m_Unattended ? fmt::format("; this unattended run gives up after {} in a row", kGiveUpAfter) : "");
    }
}

} // namespace Engine
