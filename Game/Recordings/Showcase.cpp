/*
 * Records one clip for each chosen control profile, driven by a script instead of a pilot. Start
 * makes the list of clips; TakeNextProfile then closes a clip that is full and names the next
 * profile, which the caller makes current before StartClip. In each frame BeginFrame supplies
 * sound and made-up input, Shoot picks the camera, and EndFrame counts. When no clip is left,
 * TakeOutcome reports once. The manifest is written anew after each clip.
 */
#include "Recordings/Showcase.h"

#include "Controls/ControlProfile.h"
#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Mech/MechState.h"
#include "Player/Player.h"
#include "Range/TargetRange.h"

#include "Core/Files.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

// Each run of other characters becomes one dash, and only once a letter or digit follows: "Mk. II"
// gives "mk-ii". A run at the start or the end leaves nothing.
std::string ShowcaseSlug(std::string_view id) {
    std::string slug;
    bool broken = false;
    for (const char c : Engine::ToLowerAscii(id)) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
            if (std::exchange(broken, false) && !slug.empty()) slug += '-';
            slug += c;
        } else {
            broken = true;
        }
    }
    return slug;
}

// Angles are in degrees, and yaw is 0 along +z and 90 along +x. Without a living dummy, the target
// angles keep the defaults of ShowcaseAim.
ShowcaseAim AimAtNearestDummy(const MechState& mech, const TargetRange& range) {
    constexpr float kAimShare = 0.6f, kEyeShare = 0.92f; // of a mech's height
    constexpr float kAbove = 1;                          // degrees
    ShowcaseAim aim{.Yaw = mech.SightHeading, .Pitch = mech.AimPitch};
    float nearest = 3.4e38f;
    for (const TargetDummy& dummy : range.Dummies.Dummies) {
        if (!dummy.IsAlive()) continue;
        const DirectX::XMFLOAT3& place = dummy.Controller.State().Position;
        const float dx = place.x - mech.Position.x, dz = place.z - mech.Position.z;
        const float distance = std::hypot(dx, dz);
        if (!(distance < nearest)) continue;
        nearest = distance;
        // Positive when the eye is above the aim point, so a positive pitch looks down. Two mechs
        // 10 high on level ground give 9.2 - 6 = 3.2; at a distance of 32 that is about 5.7
        // degrees, less kAbove 4.7.
        const float drop = mech.Position.y + kEyeShare * mech.CurrentHeight() - place.y -
                           kAimShare * dummy.Controller.State().CurrentHeight();
        aim.TargetYaw = std::atan2(dx, dz) * kDegreesPerRadian;
        // The distance counts as at least 1, which keeps the pitch from going straight down when
        // the mech stands on the dummy's spot.
        aim.TargetPitch = std::atan2(drop, std::max(1.0f, distance)) * kDegreesPerRadian - kAbove;
    }
    return aim;
}

// ---- The run ----

bool Showcase::Start(const ControlProfileList& profiles) {
    // Stays as the reason in the log when the file isn't found, since then nothing is loaded that
    // could set another. Bindings that fail are logged but don't stop the run.
    std::string error = "not found";
    const std::filesystem::path bindings = Engine::FindAssetPath("Input/Tarvek.json");
    if (bindings.empty() || !Input.LoadBindingsFile(bindings, &error))
        ErrorGame("Showcase: Assets/Input/Tarvek.json didn't load: {}", error);
    Input.SetActiveMap("Playing");

    m_Folder = m_Options.CaptureVideoPath;
    // A path to an .mp4 stands for the folder that it lies in, as there is one film for each
    // profile.
    if (Engine::EqualsIgnoringCase(m_Folder.extension().string(), ".mp4")) m_Folder = m_Folder.parent_path();
    std::error_code ignored; // the recorder tells what it can't write
    std::filesystem::create_directories(m_Folder, ignored);

    std::vector<std::string> names = m_Options.ShowcaseMechs;
    if (names.empty())
        for (const ControlProfile& profile : profiles.Profiles) names.push_back(profile.Id);
    for (const std::string& name : names) {
        const int index = profiles.Find(name);
        if (index < 0) {
            WarnGame("Showcase: no control profile '{}' (Assets/Controls/Profiles.json): skipped", name);
            continue;
        }
        // Compared by index, so a profile that is named twice is filmed once.
        if (std::ranges::find(m_Clips, index, &ShowcaseClip::Profile) != m_Clips.end()) continue;
        const ControlProfile& profile = profiles.Profiles[static_cast<std::size_t>(index)];
        m_Clips.push_back({.Profile = index,
                           .Id = profile.Id,
                           .Title = profile.DisplayName,
                           .Description = profile.Description,
                           .VideoPath = m_Folder / ("showcase-" + ShowcaseSlug(profile.Id) + ".mp4"),
                           .Facts = ShowcaseFacts(profile)});
    }
    if (m_Clips.empty()) {
        ErrorGame("Showcase: no control profile to record");
        // Keeps TakeNextProfile and TakeOutcome quiet afterwards; the false returned here is the
        // only word of the failure.
        m_Finished = true;
        return false;
    }
    m_FramesPerClip = std::max(1, static_cast<int>(std::lround(m_Options.ClipSeconds / FilmSound::kFrameTime)));
    m_Studio.Open();
    LogGame("Showcase: {} clips of {:.0f} s at {}x{} into {}", m_Clips.size(), m_Options.ClipSeconds,
            m_Options.VideoWidth, m_Options.VideoHeight, Engine::ToUtf8(m_Folder));
    return true;
}

// Gives nothing while a clip runs. Between clips it gives the same profile again until StartClip
// is called, since only a clip that was being filmed moves m_Clip on.
std::optional<int> Showcase::TakeNextProfile() {
    if (m_Finished || (m_Filming && m_Frame < m_FramesPerClip)) return std::nullopt;
    if (m_Filming) {
        // Sound comes one step after its picture, so the last portion must be added before Finish
        // closes the film, and before Silence, which would throw it away.
        m_Studio.AddSound(); // of the last picture
        m_Clips[m_Clip].Saved = m_Studio.Finish();
        m_Studio.Silence();
        // Written after each clip, so a run that is cut short still leaves a list of the clips
        // before.
        WriteShowcaseManifest();
        ++m_Clip;
        m_Filming = false;
    }
    if (m_Clip < m_Clips.size()) return m_Clips[m_Clip].Profile;
    return std::nullopt;
}

// The profile from TakeNextProfile must be the current one by now: the drive is set up from
// CurrentProfile, not from the clip's own index.
void Showcase::StartClip(const ControlProfileList& profiles) {
    ShowcaseClip& clip = m_Clips[m_Clip];
    m_Frame = 0;
    m_Filming = true;
    m_Drive.Setup(*profiles.CurrentProfile(), Input);
    // Marks the clip as begun; the manifest leaves out clips without a script.
    clip.Script = m_Drive.Script;
    m_Studio.Start("Showcase " + ShowcaseSlug(clip.Id), clip.VideoPath);
    LogGame("Showcase: clip {} of {}: {} ({} script) -> {}", m_Clip + 1, m_Clips.size(), clip.Title,
            ShowcaseScriptName(*clip.Script), Engine::ToUtf8(clip.VideoPath));
}

// Waits until m_Clip has passed the last clip, which happens in TakeNextProfile. One failed clip
// makes the whole run count as failed, though the others are kept.
std::optional<FilmOutcome> Showcase::TakeOutcome() {
    if (m_Finished || m_Clip < m_Clips.size()) return std::nullopt;
    m_Finished = true;
    m_Studio.Close();
    const auto failed = std::ranges::count(m_Clips, false, &ShowcaseClip::Saved);
    if (failed == 0)
        LogGame("Showcase: {} clips saved to {} with showcase.json", m_Clips.size(), Engine::ToUtf8(m_Folder));
    else
        ErrorGame("Showcase: {} of {} clips failed (above)", failed, m_Clips.size());
    return FilmOutcome{.Done = true, .Failed = failed != 0};
}

// ---- A frame ----

GameStep Showcase::BeginFrame(const GameStep& step, const Player& player, const TargetRange& range) {
    m_Studio.AddSound();
    Engine::InputState state;
    // The drive moves on by the fixed frame time, so the script keeps pace with the film however
    // long a picture takes.
    m_Drive.MakeInput(state, Time(), FilmSound::kFrameTime, AimAtNearestDummy(player.Mech.Controller.State(), range));
    Input.Update(state);
    // Time, zoom and output come from the caller's step, but the input is the showcase's own, so
    // the real keys don't reach the game through this step.
    return {.Dt = step.Dt,
            .Clock = step.Clock,
            .Playing = true,
            .Missions = false,
            .MouseAims = true,
            .ZoomLevel = step.ZoomLevel,
            .Input = Input,
            .Out = step.Out};
}

// Sets ShowsHud, which DrawCaption reads, so it has to run first in a frame. The result tells the
// caller of a cut.
bool Showcase::Shoot(const MechState& mech, const Engine::Camera& chase) {
    const AttractShot shot = m_Drive.MakeShot(Time(), m_Options.ClipSeconds, mech);
    Camera = shot.ChaseCamera ? chase : shot.MakeCamera();
    ShowsHud = shot.ShowHud;
    return shot.Cut;
}

// Needs a clip at m_Clip, so it must not be called once the last one is done. Between the script's
// captions, the profile's description fills the line.
void Showcase::DrawCaption(Engine::UI::PaintContext& context) {
    const ShowcaseClip& clip = m_Clips[m_Clip];
    const std::string_view words = ShowcaseCaptionAt(m_Drive.Script, Time());
    m_Card.Draw(context, {.Title = clip.Title,
                          .Subtitle = words.empty() ? std::string_view(clip.Description) : words,
                          .Facts = clip.Facts,
                          .Index = static_cast<int>(m_Clip),
                          .Count = static_cast<int>(m_Clips.size()),
                          .OverHud = ShowsHud});
}

void Showcase::EndFrame() {
    // From here on; the recorder takes one.
    constexpr float kPosterShare = 0.4f; // of the film
    // Set again in each frame after that, which does no harm: the recorder takes one cover per
    // film, and its Start clears the request. A clip of 10 s asks from 4 s on.
    if (Time() >= kPosterShare * m_Options.ClipSeconds) m_Studio.Recorder.PosterRequested = true;
    ++m_Frame;
}

// ---- The list of the films ----

void Showcase::WriteShowcaseManifest() const {
    using Engine::JsonValue;
    JsonValue clips = JsonValue::MakeArray();
    for (const ShowcaseClip& clip : m_Clips) {
        if (!clip.Script) continue;
        JsonValue numbers = JsonValue::MakeArray();
        for (const ShowcaseFact& fact : clip.Facts) {
            JsonValue number;
            number.Set("label", fact.Label);
            number.Set("value", fact.Value);
            numbers.Append(std::move(number));
        }
        JsonValue entry;
        entry.Set("profile", clip.Id);
        entry.Set("title", clip.Title);
        entry.Set("description", clip.Description);
        entry.Set("drive", ShowcaseScriptName(*clip.Script));
        // Names without their folder, so the list stays right when the folder is moved as a whole.
        entry.Set("file", Engine::ToUtf8(clip.VideoPath.filename()));
        entry.Set("poster", Engine::ToUtf8(PosterPathOf(clip.VideoPath).filename()));
        entry.Set("caption", ShowcaseScriptDescription(*clip.Script));
        entry.Set("seconds", m_Options.ClipSeconds);
        entry.Set("saved", clip.Saved);
        entry.Set("numbers", std::move(numbers));
        clips.Append(std::move(entry));
    }
    // Counted here because the array is moved into the manifest below.
    const std::size_t count = clips.AsArray().size();

    JsonValue manifest;
    manifest.Set("version", 1);
    manifest.Set(
        "recorded",
        fmt::format("{:%FT%TZ}", fmt::gmtime(std::chrono::system_clock::to_time_t(std::chrono::system_clock::now()))));
    // The size comes from the recorder's last film, as it was cut to even numbers, not from the
    // options.
    manifest.Set("width", m_Studio.Recorder.GetDesc().Width);
    manifest.Set("height", m_Studio.Recorder.GetDesc().Height);
    manifest.Set("fps", FilmSound::kFramesPerSecond);
    manifest.Set("clips", std::move(clips));

    const std::filesystem::path path = m_Folder / "showcase.json";
    std::string error;
    if (Engine::WriteFileAtomic(path, manifest.Dump() + "\n", false, &error))
        LogGame("Showcase: manifest {} ({} clips)", Engine::ToUtf8(path), count);
    else
        ErrorGame("Showcase: the manifest {} failed: {}", Engine::ToUtf8(path), error);
}
