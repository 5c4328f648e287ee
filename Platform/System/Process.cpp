#include "Platform/System/Process.h"

#include <fmt/format.h>

#include <atomic>
#include <csignal>
#include <ctime>
#include <fstream>
#include <iterator>
#include <string_view>

#include <malloc.h>
#include <unistd.h>

namespace Platform {

namespace {

std::filesystem::path ExecutableOf(const std::string& process) {
    std::error_code ignored;
    std::string path = std::filesystem::read_symlink("/proc/" + process + "/exe", ignored).string();

    // A program that was rebuilt while it ran still counts as the same one.
    constexpr std::string_view kDeleted = " (deleted)";
    if (path.ends_with(kDeleted)) path.resize(path.size() - kDeleted.size());
    return path;
}

std::atomic<std::int64_t> s_QuitAsked = 0; ///< When, in milliseconds; 0: never.

// A logout, or a killed group of processes, asks several times at once: that is still one wish.
void TakeQuitSignal(int signal) {
    constexpr std::int64_t kTogether = 500;
    timespec time{};
    clock_gettime(CLOCK_MONOTONIC, &time);
    const std::int64_t now = time.tv_sec * 1000 + time.tv_nsec / 1'000'000 + 1;
    std::int64_t asked = 0;
    if (s_QuitAsked.compare_exchange_strong(asked, now) || now - asked < kTogether) return;
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

// The state letter follows the program's name, which may itself hold blanks and brackets.
bool HasEnded(const std::string& process) {
    std::ifstream file("/proc/" + process + "/stat");
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    const std::size_t name = text.rfind(')');
    return name == std::string::npos || name + 2 >= text.size() || text[name + 2] == 'Z' || text[name + 2] == 'X';
}

} // namespace

std::filesystem::path ExecutablePath() {
    return ExecutableOf("self");
}

std::vector<std::string> CommandLineArguments() {
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    std::vector<std::string> arguments;
    for (std::string argument; std::getline(file, argument, '\0');) arguments.push_back(argument);
    return arguments;
}

std::uint32_t ProcessId() {
    return static_cast<std::uint32_t>(getpid());
}

bool IsProcessRunning(std::uint32_t processId, const std::filesystem::path& executable) {
    const std::string process = fmt::format("{}", processId);
    return processId != 0 && !HasEnded(process) && ExecutableOf(process) == executable;
}

void CatchQuitSignals() {
    struct sigaction action {};
    action.sa_handler = TakeQuitSignal;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaction(signal, &action, nullptr);
    std::signal(SIGPIPE, SIG_IGN);
}

bool IsQuitAsked() {
    return s_QuitAsked != 0;
}

void KeepFreedMemory() {
    constexpr int kKept = 256 << 20, kFromSystem = 32 << 20;
    constexpr int kAhead = 16 << 20; // room for large pages
    mallopt(M_TRIM_THRESHOLD, kKept);
    mallopt(M_TOP_PAD, kAhead);
    mallopt(M_MMAP_THRESHOLD, kFromSystem);
}

} // namespace Platform
