/*
 * Turns expectations into log lines and counts those that fail. A failure is logged as an error
 * and the suite goes on.
 */
#include "Checks/Checker.h"

#include "Core/Log.h"

#include <cmath>

namespace {

// A share of the expected value, so 3 %.
constexpr float kTolerance = 0.03f;

template <typename... Arguments>
void Report(Checker& checker, bool ok, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    // The one place that counts, so no failure is counted twice.
    if (!ok) ++checker.Failures;
    Engine::Log(ok ? Engine::LogLevel::Info : Engine::LogLevel::Error, Engine::LogCategory::Game, format,
                std::forward<Arguments>(arguments)...);
}

} // namespace

void CheckReport(Checker& checker, std::string_view label, bool ok) {
    Report(checker, ok, "{}: {}: {}", checker.Prefix, label, ok ? "yes" : "NO");
}

void CheckNear(Checker& checker, std::string_view label, float measured, float expected, std::string_view unit) {
    // The extra 0.001 matters when 0 is expected, where 3 % would allow nothing. For 30 the limit
    // is 0.901.
    if (std::abs(measured - expected) <= std::abs(expected) * kTolerance + 0.001f)
        Report(checker, true, "{}: {} {:.2f} {} (spec {:.2f})", checker.Prefix, label, measured, unit, expected);
    else
        Report(checker, false, "{}: {} {:.2f} {}, spec {:.2f} (off by more than {:.0f}%)", checker.Prefix, label,
               measured, unit, expected, 100 * kTolerance);
}

// Slack is in the measured unit and widens the 3 %.
void CheckExpected(Checker& checker, std::string_view label, float measured, float expected, float slack) {
    CheckReport(checker, fmt::format("{}: {:.3f} (expected {:.3f})", label, measured, expected),
                std::abs(measured - expected) <= std::abs(expected) * kTolerance + slack);
}
