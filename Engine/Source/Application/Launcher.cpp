/*
 * Takes a program from its first step to its exit code. RunApplication sets folders and names,
 * opens the session, checks the arguments, starts the job system and then runs either the headless
 * function or the application. RunGuarded turns a std::exception into the result -1, so the jobs
 * and the session are still ended in order afterwards.
 */
#include "Application/Launcher.h"

#include "Application/Application.h"
#include "Application/LaunchSettings.h"
#include "Core/CommandLine.h"
#include "Core/Files.h"
#include "Core/JobSystem.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Session.h"

#include "Platform/System/Process.h"
#include "Platform/Window/ErrorBox.h"
#include "Platform/Window/Monitors.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace Engine {

namespace {

// More than logging: this call also mounts the paks.
void LogDataFolders() {
    const DataRoots& roots = GetDataRoots();
    if (roots.Engine != roots.Game)
        LogInfo(LogCategory::Core, "Data folders: game {}, engine {}", ToUtf8(roots.Game), ToUtf8(roots.Engine));
    if (const int paks = MountPaks(); paks > 0)
        LogInfo(LogCategory::Core, "Packaged game: {} paks in {}; the user's files in {}", paks,
                ToUtf8(GetExecutableFolder() / "Content"), ToUtf8(GetUserFolder()));
}

void StartJobs() {
    // Stays -1 without the option. A given value can't produce -1, as it is clamped to 0 at least:
    // "-5" and "abc" both mean no workers.
    int workers = -1;
    if (const std::optional<std::string> text = CommandLine::Value("--job-workers="))
        workers = std::clamp(std::atoi(text->c_str()), 0, 1024);
    JobSystem::Start(workers);
    LogInfo(LogCategory::Core, "Job system: {} worker threads", std::max(JobSystem::ThreadCount() - 1, 0));
}

/// In a box, or on the console where none can be shown.
void ShowFatalError(std::string_view name, const char* error) {
    const std::string title = fmt::format("Mirevault {} - Fatal Error", name);
    const std::string text = fmt::format("{}\n\nThe log is in {}\nNext time it starts, {} offers to report this.",
                                         error, ToUtf8(Logger::Get().FilePath()), name);
    if (!Platform::ShowErrorBox(title, text)) fmt::print(stderr, "{}\n\n{}\n", title, text);
}

/// A logout is no crash: the next start has nothing to ask.
void EndWithoutDisplay() {
    Log(LogLevel::Warn, LogCategory::Core, "The display is gone");
    // Has to come before _Exit, which runs no destructors and no atexit handlers that could end
    // the session later.
    EndSession(EXIT_FAILURE);
    std::_Exit(EXIT_FAILURE);
}

int RunGuarded(std::string_view name, const std::function<std::unique_ptr<Application>()>& factory,
               const LaunchDesc& desc) {
    try {
        if (desc.Headless) {
            LogInfo(LogCategory::Core, "Headless: no window, no renderer");
            return desc.Headless();
        }
        // The factory is called inside the try, so a failure to build the application is reported
        // like one while it runs. The application is destroyed within this statement, before
        // RunApplication stops the job system.
        return factory()->Run();
    } catch (const std::exception& error) {
        RecordFatalError(error.what());
        if (desc.ShowFatalErrorDialog && !IsUnattendedRun()) ShowFatalError(name, error.what());
        return -1;
    }
}

} // namespace

LaunchSettings& GetLaunchSettings() {
    // Made by the first call, so it doesn't depend on the order in which other statics are set up.
    static LaunchSettings s_Settings;
    return s_Settings;
}

int RunApplication(std::string_view name, const std::function<std::unique_ptr<Application>()>& factory,
                   const LaunchDesc& desc) {
    Platform::CatchQuitSignals();
    Platform::SetDisplayLostHandler(EndWithoutDisplay);
    Platform::KeepFreedMemory();
    SetEngineFolder(desc.EngineFolder);
    SetProductName(desc.ProductName);
    if (!desc.UserRoot.empty()) SetUserRoot(desc.UserRoot);
    StartSession(name);
    LogDataFolders();

    // Filled before the factory runs, so that the application finds it complete.
    GetLaunchSettings() = {desc.GamepadMode, desc.SupportPage, desc.ReportUploader};
    // Both lists of names are added before the arguments are checked.
    CommandLine::AddKnownOptions(ApplicationOptionNames());
    CommandLine::AddKnownOptions(desc.KnownOptions);
    const ArgumentCheck arguments = CheckArguments();
    // Merged arguments alone don't stop a start; it takes an unattended benchmark as well. No jobs
    // run yet, so there is just the session to end.
    if (!arguments.Merged.empty() && IsUnattendedRun() && CommandLine::Has("--benchmark")) {
        Log(LogLevel::Error, LogCategory::Core,
            "Not running the benchmark: an unattended run with merged arguments (see the warnings above). Pass each "
            "option as its own argument, e.g. with PowerShell's & $exe @arguments.");
        EndSession(2);
        return 2;
    }

    StartJobs();
    const int result = RunGuarded(name, factory, desc);
    // Works off the jobs that are left, on this thread, before the system stops.
    while (JobSystem::RunOneJob(0)) {
    }
    JobSystem::Stop();
    EndSession(result);
    return result;
}

} // namespace Engine
