#pragma once

#include "Recordings/FilmStudio.h"
#include "Recordings/ShowcaseCard.h"
#include "Recordings/ShowcaseDrive.h"
#include "World/GameStep.h"

#include "Input/InputSystem.h"

#include <optional>
#include <string>
#include <vector>

class ControlProfileList;
class Player;
class TargetRange;

/// One film of the showcase: a control profile, driven by its script.
struct ShowcaseClip {
    int Profile = 0; ///< In the list of profiles.
    std::string Id, Title, Description;
    std::filesystem::path VideoPath;
    std::vector<ShowcaseFact> Facts;
    std::optional<ShowcaseScript> Script; ///< Nothing before the film has begun.
    bool Saved = false;
};

/// Films a short drive with every control profile, and lists the films for whoever shows them. Each frame:
///
///     if (const std::optional<int> profile = showcase.TakeNextProfile()) {
///         ... a fresh scene, and that profile on showcase.Input ...
///         showcase.StartClip(profiles);
///     }
///     step = showcase.BeginFrame(step, player, range); // ... the game's step ...
///     showcase.Shoot(mech, chaseCamera);
///     showcase.DrawCaption(context);
///     showcase.EndFrame();
class Showcase {
public:
    Showcase(const GameOptions& options, FilmStudio& studio) : m_Options(options), m_Studio(studio) {}

    /// Chooses the films. False when there is no profile to film.
    bool Start(const ControlProfileList& profiles);
    /// Ends a film that is full. The profile that is due next, once; nothing while a film goes on.
    std::optional<int> TakeNextProfile();
    void StartClip(const ControlProfileList& profiles);
    /// Once, after the last film.
    std::optional<FilmOutcome> TakeOutcome();
    bool IsFinished() const { return m_Finished; }

    /// The frame's step, with the script at the controls.
    GameStep BeginFrame(const GameStep& step, const Player& player, const TargetRange& range);
    /// After the step. True when the picture cuts to another view.
    bool Shoot(const MechState& mech, const Engine::Camera& chase);
    void DrawCaption(Engine::UI::PaintContext& context);
    void EndFrame();

    Engine::InputSystem Input; ///< As the script holds the controls.
    Engine::Camera Camera;
    bool ShowsHud = false;

private:
    float Time() const { return static_cast<float>(m_Frame) / FilmSound::kFramesPerSecond; }
    void WriteShowcaseManifest() const;

    const GameOptions& m_Options;
    FilmStudio& m_Studio;
    std::filesystem::path m_Folder;
    std::vector<ShowcaseClip> m_Clips;
    std::size_t m_Clip = 0; ///< Being filmed, or due.
    int m_Frame = 0, m_FramesPerClip = 0;
    bool m_Filming = false, m_Finished = false;
    ShowcaseDrive m_Drive;
    ShowcaseCard m_Card;
};

/// A profile's id as part of a file name: "KF-Faithful" as "kf-faithful".
std::string ShowcaseSlug(std::string_view id);
/// Where the sight is, and how it gets to the nearest target that still stands.
ShowcaseAim AimAtNearestDummy(const MechState& mech, const TargetRange& range);
