#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace Platform {

/// The running program's file, also when it was replaced on the disk since.
std::filesystem::path ExecutablePath();
/// All arguments as passed, the program's name first.
std::vector<std::string> CommandLineArguments();

std::uint32_t ProcessId();
/// Whether a live process has this id and runs this executable.
bool IsProcessRunning(std::uint32_t processId, const std::filesystem::path& executable);

/// From now on the first Ctrl+C, kill or logout only asks the program to quit; a later one ends it. Writing to a closed
/// pipe is an error like any other, not the end.
void CatchQuitSignals();
/// Whether the program was asked to quit.
bool IsQuitAsked();

/// From now on freed memory stays with the process: taking it from the system again costs more than most of its uses.
void KeepFreedMemory();

} // namespace Platform
