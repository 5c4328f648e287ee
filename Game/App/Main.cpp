#include "App/GameCommandLine.h"
#include "App/TarvekApp.h"
#include "Application/Launcher.h"
#include "Checks/CheckDispatcher.h"
#include "Core/CommandLine.h"

int main() {
    Engine::LaunchDesc desc;
    desc.KnownOptions = GameOptionNames();
    desc.ProductName = "Tarvek";
    if (Engine::CommandLine::Has("--no-gamepad")) desc.GamepadMode = Engine::GamepadBackend::None;
    return Engine::RunApplication(
        "Tarvek", [] { return std::make_unique<TarvekApp>(ParseGameCommandLine(), RunAllChecks); }, desc);
}
