#pragma once

#include <fmt/format.h> // for the labels

#include <string>
#include <string_view>

/// Counts what a suite of self-checks found wrong, and logs each expectation as one line:
///
///     Checker checker{"Heat"};
///     CheckReport(checker, "a cold mech runs", heat.IsRunning()); // "Heat: a cold mech runs: yes"
///     return checker.Failures;
struct Checker {
    std::string Prefix; ///< Begins every line: the suite's word, or the name of the class under test.
    int Failures = 0;
};

/// For what a label tells.
inline const char* YesNo(bool value) {
    return value ? "yes" : "no";
}

/// "{prefix}: {label}: yes", or an error that ends in NO and counts.
void CheckReport(Checker& checker, std::string_view label, bool ok);
/// The same for a number that should be within 3 % of its design value.
void CheckNear(Checker& checker, std::string_view label, float measured, float expected, std::string_view unit);
/// "{label}: {measured} (expected {expected})": holds within 3 % of the expected value and the slack.
void CheckExpected(Checker& checker, std::string_view label, float measured, float expected, float slack);
