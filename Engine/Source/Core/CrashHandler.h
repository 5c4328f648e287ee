#pragma once

#include "Platform/System/Crash.h"

#include <string>

namespace Engine {

/// From now on a crash is logged with its stack, written to a dump and kept in the session record.
void InstallCrashHandler();

/// One line that says what happened, where, and to which address.
std::string DescribeException(const Platform::ExceptionRecord& exception);
/// The module and the place in it, or the bare address.
std::string DescribeAddress(const void* address);

/// Keeps the newest dumps only.
void TrimCrashDumps();

/// Ways to end the program that the crash handler must survive, to try it out.
enum class TestCrash { None, AccessViolation, Terminate, PureCall, Exception, Abort };

/// What --test-crash asks for; alone it means an access violation.
TestCrash RequestedTestCrash();
[[noreturn]] void CrashOnPurpose(TestCrash crash);

} // namespace Engine
