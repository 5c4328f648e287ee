#pragma once

#include <functional>
#include <span>

class Player;
struct CameraTuning;
struct GameOptions;
struct MechClass;

/// Runs every self-check suite over the game's classes and gives the number of failed checks.
using CheckRunner =
    std::function<int(std::span<const MechClass>, const CameraTuning& classicCamera, bool recordGolden)>;

/// The game's own check run, on the controller that the command line chooses. Gives the program's exit code.
int ReportHandling(const GameOptions& options, const Player& player, const CheckRunner& runAllChecks);
