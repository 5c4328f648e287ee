/*
 * Answers a request for help, or else describes the launch to the engine and hands it a way to
 * build the app.
 */
#include "App/GameCommandLine.h"
#include "App/TarvekApp.h"
#include "Application/Launcher.h"
#include "Checks/CheckDispatcher.h"
#include "Core/CommandLine.h"

#include <fmt/format.h>

namespace {

void PrintHelp() {
    fmt::print("Tarvek starts without options. Most of them are for pictures, tests and quick ways into the game; "
               "Assets/README.md shows the useful ones at work.\n"
               "What a machine does by itself, such as --walk or --lock, it does in runs that nobody plays: with "
               "--capture, --frames or a film.\n\n{}\n"
               "The engine's own, for the window, the picture, sound, input and the log:\n\n{}",
               DescribeGameOptions(), Engine::DescribeEngineOptions());
}

} // namespace

int main() {
    // Help is printed before anything is launched, so it returns 0 without starting the engine's
    // application.
    if (Engine::CommandLine::Has("--help")) {
        PrintHelp();
        return 0;
    }
    Engine::LaunchDesc desc;
    desc.KnownOptions = GameOptionNames();
    desc.ProductName = "Tarvek";
    if (Engine::CommandLine::Has("--no-gamepad")) desc.GamepadMode = Engine::GamepadBackend::None;
    // The options are parsed only when the engine calls this factory, and the result of
    // RunApplication becomes the exit code.
    return Engine::RunApplication(
        "Tarvek", [] { return std::make_unique<TarvekApp>(ParseGameCommandLine(), RunAllChecks); }, desc);
}
