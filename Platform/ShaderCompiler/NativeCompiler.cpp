/*
 * Turns C++ source text into the bytes of a shared object by running g++ as a child process.
 * CompileNative writes the sources into a temporary folder, runs the compiler on them with its
 * output going to a log, and reads the result into memory before the folder is deleted.
 * HasNativeCompiler is asked first and keeps its first answer for the life of the process. When
 * there is no compiler, or it fails, the caller gets an empty vector and a line added to the
 * messages.
 */
#include "Platform/ShaderCompiler/NativeCompiler.h"

#include <fmt/format.h>

#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

namespace Platform::Shaders {
namespace {

const std::filesystem::path& SourceRoot() {
    static const std::filesystem::path kRoot = TARVEK_SOURCE_ROOT;
    return kRoot;
}

/// A folder of its own in the system's place for temporary files, gone when this goes.
struct TemporaryFolder {
    std::filesystem::path Path;

    TemporaryFolder() {
        // mkdtemp overwrites the six X in place with the name it chose, so the pattern has to be a
        // string of our own that can be written to.
        std::string pattern = (std::filesystem::temp_directory_path() / "shader-XXXXXX").string();
        if (mkdtemp(pattern.data())) Path = pattern;
    }
    ~TemporaryFolder() {
        // With an error code, a failed deletion is ignored instead of being thrown out of a
        // destructor.
        std::error_code ignored;
        if (!Path.empty()) std::filesystem::remove_all(Path, ignored);
    }
};

std::string ReadText(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

/// Runs a program to its end with all its output in a file. False when it can't be started or fails.
bool RunProgram(const std::vector<std::string>& arguments, const std::filesystem::path& output) {
    // The pointers borrow the strings in arguments, which must stay unchanged until the spawn. The
    // null at the end marks the end of the list.
    std::vector<char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, output.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    // This has to follow the opening of the output: actions run in order, and stderr must copy the
    // redirected stdout, not the one inherited from this process.
    posix_spawn_file_actions_adddup2(&actions, STDOUT_FILENO, STDERR_FILENO);
    pid_t child = 0;
    // Returns the error number itself instead of setting errno. The name has no slash, so it is
    // looked up in PATH, the same list that HasNativeCompiler searches.
    const int error = posix_spawnp(&child, pointers[0], &actions, nullptr, pointers.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error) return false;

    int status = 0;
    // A signal can interrupt the wait while the child still runs; only then is it tried again.
    while (waitpid(child, &status, 0) < 0)
        if (errno != EINTR) return false;
    // A compiler killed by a signal has no exit status and counts as failed.
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

} // namespace

bool HasNativeCompiler() {
    // Worked out on the first call only; a later change of PATH isn't noticed.
    static const bool kHas = [] {
        if (!std::filesystem::exists(SourceRoot() / "Platform/ShaderCompiler/ShaderRuntime.h")) return false;
        const char* path = std::getenv("PATH");
        for (std::string_view rest = path ? path : ""; !rest.empty();) {
            const std::string_view folder = rest.substr(0, rest.find(':'));
            // Drops the folder and its colon. For "/usr/bin:/bin" that is 9 characters, then 4:
            // the last folder has no colon, and the minimum keeps the prefix within the text.
            rest.remove_prefix(std::min(folder.size() + 1, rest.size()));
            if (access((std::filesystem::path(folder) / "g++").c_str(), X_OK) == 0) return true;
        }
        return false;
    }();
    return kHas;
}

// Both instruction levels have fused multiply-add, so contraction is switched on or off
// explicitly. With -fwrapv, signed overflow wraps around instead of being undefined. Symbols are
// hidden unless the generated code marks them visible, as it does for BindShader.
std::vector<std::byte> CompileNative(const std::vector<std::string>& files, SimdLevel processor, bool fuses,
                                     std::string& messages) {
    if (!HasNativeCompiler()) {
        messages += "error: this machine has no C++ compiler (g++) to make native shaders with\n";
        return {};
    }
    const TemporaryFolder folder;
    const std::filesystem::path output = folder.Path / "shader.so", log = folder.Path / "log.txt";

    // No standard library: the code needs none, and linking and loading take a fraction of the time.
    std::vector<std::string> arguments = {"g++",
                                          "-std=c++20",
                                          "-O3",
                                          processor == SimdLevel::AVX512 ? "-march=x86-64-v4" : "-march=x86-64-v3",
                                          fuses ? "-ffp-contract=fast" : "-ffp-contract=off",
                                          "-fno-math-errno",
                                          "-fno-trapping-math",
                                          "-fwrapv",
                                          "-fno-exceptions",
                                          "-fno-rtti",
                                          "-fno-asynchronous-unwind-tables",
                                          "-fno-stack-protector",
                                          "-fvisibility=hidden",
                                          "-fPIC",
                                          "-shared",
                                          "-nostdlib",
                                          "-Wl,-Bsymbolic,--build-id=none,-s",
                                          "-w",
                                          "-pipe",
                                          "-I" + SourceRoot().string(),
                                          "-o",
                                          output.string()};
    // The growing argument count makes each file name unique. The stream is a temporary that
    // closes at the end of its statement, so the text is on disk before g++ starts.
    for (const std::string& file : files) {
        const std::filesystem::path input = folder.Path / fmt::format("shader{}.cpp", arguments.size());
        std::ofstream(input, std::ios::binary) << file;
        arguments.push_back(input.string());
    }
    if (!RunProgram(arguments, log)) {
        messages += "error: the C++ compiler refused the translated shader:\n" + ReadText(log);
        return {};
    }
    const std::string bytes = ReadText(output);
    std::vector<std::byte> result(bytes.size());
    std::memcpy(result.data(), bytes.data(), bytes.size());
    return result;
}

} // namespace Platform::Shaders
