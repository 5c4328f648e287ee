#pragma once

#include "Mech/Aabb.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

namespace Engine {
class CollisionWorld;
class Walker;
struct WalkerParams;
} // namespace Engine
struct MechClass;
struct MechInput;
struct MechState;

/// Which drive moves a mech: the game's own, or the engine's walker (a trial, "--controller=engine").
enum class DriveMode : std::int32_t { Game, EngineWalker };

/// The drive mode that new controllers take.
DriveMode GetDefaultDriveMode();
void SetDefaultDriveMode(DriveMode mode);
/// "tarvek" or "engine", in any letter case.
std::optional<DriveMode> ParseControllerKind(std::string_view text);

/// The engine's walker in place of the game's own drive. The mech's state goes in, the frame's result comes back into
/// it, so that everybody else reads a mech the same way. Copying clones the walker.
class WalkerDrive {
public:
    WalkerDrive();
    ~WalkerDrive();
    WalkerDrive(const WalkerDrive& other);
    WalkerDrive(WalkerDrive&& other) noexcept;
    WalkerDrive& operator=(const WalkerDrive& other);
    WalkerDrive& operator=(WalkerDrive&& other) noexcept;

    DriveMode Mode = GetDefaultDriveMode();
    const Engine::CollisionWorld* World = nullptr; ///< None: the obstacles of each frame are all there is.
    std::size_t FirstDynamic = 0;                  ///< Of the world's obstacles, the first that moves.
    bool Moved = false;                            ///< A claw or a teleport moved the mech, and the walker must follow.

    bool IsDriving() const { return Mode == DriveMode::EngineWalker; }
    /// None until the first frame.
    Engine::Walker* Get() const { return m_Walker.get(); }

    /// Makes the walker stand and move as the mech does.
    void PushWalkerState(const MechState& mech);
    void DeleteWalker();
    /// Advances the mech by one frame. False when it had to be put back where it stood.
    bool DriveWalker(MechState& mech, float dt, const MechInput& input, std::span<const Aabb> obstacles,
                     float halfExtent);

private:
    void TakePosition(const MechState& mech);
    void RequestState(const MechState& mech);
    void Slide(MechState& mech, float dt, const Engine::CollisionWorld* world);

    std::unique_ptr<Engine::Walker> m_Walker;
};

/// A class as the engine's walker understands it.
Engine::WalkerParams MakeWalkerClass(const MechClass& mechClass);
