/*
 * Films are made here from frames painted in memory and then read back from a temporary folder, to
 * check the recorder, the choice of film, the game clip and the showcase. Draw stands in for the
 * renderer and hands pixels to the recorder; Probe opens the finished film to compare its width
 * and length with the frames that went in. The clip and showcase tests run the loop of the
 * application: ask the film what comes next, draw one frame, go on until an outcome arrives. Sixty
 * frames make a second throughout.
 */
#include "Recordings/Recordings.h"

#include "Audio/Audio.h"
#include "Controls/ControlProfile.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Media/FilmFile.h"
#include "Player/Player.h"
#include "Range/TargetRange.h"

#include "Support/TemporaryFolder.h"

#include <array>

namespace {

// Of each row of 160 bytes, the film takes 32 pixels of 4 bytes, which is 128. Column 33 and the
// last bytes of the row are filler.
constexpr std::uint32_t kWidth = 33, kHeight = 24, kPitch = 160; // the odd column and the rows' ends stay out

/// Draws a frame into the recorder. What lies outside of the film may be anything.
void Draw(AttractRecorder& recorder, int frame, std::uint8_t outside = 0, std::uint32_t height = kHeight) {
    // The whole buffer gets the filler first, so that whatever the loop below leaves alone keeps
    // it.
    std::vector<std::uint8_t> pixels(std::size_t{kPitch} * height, outside);
    // kWidth & ~1u turns 33 into 32, so bytes 0 to 127 of a row are painted. The sum wraps at 256,
    // which does no harm: the picture only has to differ from frame to frame.
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < (kWidth & ~1u) * 4; ++x)
            pixels[y * kPitch + x] = static_cast<std::uint8_t>(frame * 3 + static_cast<int>(x));
    recorder.OnFrame(kWidth, height, pixels.data(), kPitch);
}

Engine::Mp4ClipInfo Probe(const std::filesystem::path& path) {
    std::string error;
    // A film that can't be read fails the test with the prober's own words, yet the test goes on
    // with what it got.
    const Engine::Mp4ClipInfo info = Engine::ProbeMp4Clip(path, &error);
    EXPECT_TRUE(info.Ok) << error;
    return info;
}

} // namespace

TEST(AttractRecorder, RecordsOneFilmAfterAnother) {
    const TemporaryFolder folder;
    AttractRecorder recorder;
    EXPECT_TRUE(recorder.Finish(nullptr)) << "nothing was being recorded";
    // Room for 800 samples in two channels. At sixty frames a second, 800 is the sound of one
    // frame at 48000 samples a second.
    const std::array<float, 1600> silence{};
    // Both films come from the same recorder, so Start has to clear what the first one left
    // behind.
    for (const char* name : {"a", "b"}) {
        const std::filesystem::path film = folder / (std::string(name) + ".mp4");
        recorder.Start(nullptr, film, folder / (std::string(name) + ".jpg"), {});
        for (int frame = 0; frame < 6; ++frame) {
            recorder.AddAudio(silence.data(), 800);
            // The request stands from frame 2 to the last frame, and the poster must still be a
            // single proper picture.
            recorder.PosterRequested = frame >= 2;
            Draw(recorder, frame, *name == 'a' ? 0 : 255);
        }
        // A seventh block of sound for six frames: the film must still last 6 / 60 = 0.1 seconds.
        recorder.AddAudio(silence.data(), 800);
        EXPECT_TRUE(recorder.Finish(nullptr));
        EXPECT_EQ(Probe(film).Width, 32u);
        EXPECT_NEAR(Probe(film).Duration, 0.1, 0.002);
        // A JPEG file begins with the bytes FF D8.
        EXPECT_TRUE(TextOf(folder / (std::string(name) + ".jpg")).starts_with("\xFF\xD8"));
    }
    // The two films differ only in their filler, 0 and 255. Equal posters show that none of it got
    // into the picture.
    EXPECT_EQ(TextOf(folder / "a.jpg"), TextOf(folder / "b.jpg"));
}

TEST(AttractRecorder, FailsWithoutHarm) {
    const TemporaryFolder folder;
    AttractRecorder recorder;
    recorder.Start(nullptr, folder / "film.mp4", {}, {});
    EXPECT_FALSE(recorder.Finish(nullptr)) << "no frames were drawn";

    // Each case starts the same recorder again right after a failure, which must not stand in its
    // way.
    recorder.Start(nullptr, folder / "film.mp4", {}, {});
    Draw(recorder, 0);
    Draw(recorder, 1, 0, kHeight - 8); // another size would be read past its end
    // A good frame after the bad one doesn't save the film: Finish still has to report the
    // failure.
    Draw(recorder, 2);
    EXPECT_FALSE(recorder.Finish(nullptr));

    // An ordinary file stands where the film's folder would be, so the film can't be created.
    // Start returns nothing to check, and the failure is looked for in Finish.
    recorder.Start(nullptr, folder.Write("file", "") / "film.mp4", {}, {});
    Draw(recorder, 0);
    EXPECT_FALSE(recorder.Finish(nullptr));
}

TEST(Recordings, FollowTheCommandLine) {
    // Options are only added and never taken back, so each step shows which one wins over those
    // before it: the handling report over the showcase, that over the boot, and that over direct
    // play.
    GameOptions options;
    EXPECT_EQ(ChooseFilm(options), FilmKind::None);
    options.CaptureVideoPath = "film.mp4";
    EXPECT_EQ(ChooseFilm(options), FilmKind::Boot);
    options.PlayDirectly = true;
    EXPECT_EQ(ChooseFilm(options), FilmKind::GameClip);
    options.Boot = true;
    EXPECT_EQ(ChooseFilm(options), FilmKind::Boot);
    options.Showcase = true;
    EXPECT_EQ(ChooseFilm(options), FilmKind::Showcase);
    options.HandlingReport = true;
    EXPECT_EQ(ChooseFilm(options), FilmKind::None);

    EXPECT_EQ(PosterPathOf("a/clip.mp4"), "a/clip.jpg");
    EXPECT_EQ(PosterPathOf("a/clip.jpg"), "a/clip.jpg.jpg") << "the film itself must not be painted over";
}

TEST(GameClip, LastsAsLongAsAsked) {
    const TemporaryFolder folder;
    GameOptions options;
    options.CaptureVideoPath = folder / "attract.mp4";
    options.ClipSeconds = 0.2f;
    // A wait of 0.1 seconds adds 6 frames to the 12 of the clip, 18 in all, but the film lasts 0.2
    // seconds both times: the wait isn't filmed.
    for (const float after : {0.0f, 0.1f}) {
        options.CaptureAfterGiven = after > 0;
        options.CaptureAfterSeconds = after;
        FilmStudio studio(options, nullptr);
        GameClip clip(options, studio);
        clip.StartGameClip();
        FilmOutcome outcome;
        int frames = 0;
        // The step comes before the drawing, so the step that reports Done has no frame of its own
        // and isn't counted.
        for (; !(outcome = clip.StepGameClip(0)).Done; ++frames) Draw(studio.Recorder, frames);
        EXPECT_FALSE(outcome.Failed);
        EXPECT_EQ(frames, 12 + static_cast<int>(after * 60));
        // The film is called clip.mp4 in the folder of the path that was asked for, whatever name
        // that path ends in.
        EXPECT_NEAR(Probe(folder / "clip.mp4").Duration, 0.2, 0.001);
        EXPECT_TRUE(std::filesystem::exists(folder / "clip.jpg"));
    }
}

TEST(Showcase, FilmsProfilesAndListsThem) {
    const TemporaryFolder folder;
    GameOptions options;
    options.CaptureVideoPath = folder / "films" / "any.MP4";
    options.ClipSeconds = 0.1f;
    // Four names make two films: one profile doesn't exist, and the last name is the first in
    // other letters.
    options.ShowcaseMechs = {"kf-faithful", "Nope", "Classic", "KF-Faithful"};
    GameSettings settings;
    Player player(options, settings);
    const TargetRange range(options);
    player.Controls.Load();
    ControlProfileList& profiles = player.Controls.Profiles;
    Engine::StartAudio({.SilentReason = "a test", .BankPath = folder / "none.json"});
    Engine::AudioMixer& mixer = Engine::Audio::Get().System->Mixer();
    // The echo lasts far longer than a film of 0.1 seconds, so it would be heard in the next one
    // if it weren't cut off.
    mixer.SetReverb({.Decay = 2, .Wet = 1}, true);
    const auto shot = std::make_shared<Engine::SoundBuffer>();
    // A square wave: samples 0 to 49 are 0.5, samples 50 to 99 are -0.5, and so on. At 800 samples
    // a frame it lasts 60 frames, ten times a film.
    for (int i = 0; i < 48000; ++i) shot->Samples.push_back(i / 50 % 2 == 0 ? 0.5f : -0.5f);
    FilmStudio studio(options, nullptr);
    Showcase showcase(options, studio);
    ASSERT_TRUE(showcase.Start(profiles));

    const auto readManifest = [&] {
        return Engine::JsonValue::Parse(TextOf(folder / "films" / "showcase.json")).value_or(Engine::JsonValue());
    };
    std::vector<std::size_t> listed;
    // A new profile has to be applied to the showcase's own input before StartClip. BeginFrame,
    // Shoot, the drawing and EndFrame then follow in this order for each frame.
    for (int frame = 0;; ++frame) {
        if (const std::optional<int> profile = showcase.TakeNextProfile()) {
            // Notes how many films the manifest holds when the next one is about to begin.
            if (frame > 0) listed.push_back(readManifest().Find("clips")->AsArray().size());
            ASSERT_TRUE(profiles.ApplyControlProfile(*profile, showcase.Input));
            showcase.StartClip(profiles);
        }
        if (const std::optional<FilmOutcome> outcome = showcase.TakeOutcome()) {
            EXPECT_FALSE(outcome->Failed);
            // Two films of 6 frames each fill frames 0 to 11.
            EXPECT_EQ(frame, 12);
            break;
        }
        // Frame 2 belongs to the first film, which covers frames 0 to 5. The second must not hear
        // this shot.
        if (frame == 2) mixer.StartVoice({.Is3D = true, .Spatial = {.ReverbSend = 1}}, shot);
        Feedback unheard;
        showcase.BeginFrame({.Input = showcase.Input, .Out = unheard}, player, range);
        // Shoot says no on the second and fifth frame of each film, which are 1, 4, 7 and 10 here.
        EXPECT_EQ(showcase.Shoot(player.Mech.Controller.State(), {}), frame % 6 != 1 && frame % 6 != 4);
        Draw(studio.Recorder, frame);
        showcase.EndFrame();
    }
    Engine::ShutdownAudio();
    EXPECT_EQ(listed, std::vector<std::size_t>{1}) << "a run cut short leaves the films that are done";

    const Engine::JsonValue manifest = readManifest();
    const Engine::JsonValue::Array& clips = manifest.Find("clips")->AsArray();
    ASSERT_EQ(clips.size(), 2u);
    // The manifest spells the name as the profile does, not as it was typed.
    EXPECT_EQ(clips[0].Find("profile")->AsString(), "KF-Faithful");
    EXPECT_EQ(clips[0].Find("drive")->AsString(), "kyrell");
    EXPECT_EQ(clips[0].Find("file")->AsString(), "showcase-kf-faithful.mp4");
    EXPECT_EQ(clips[0].Find("poster")->AsString(), "showcase-kf-faithful.jpg");
    std::vector<float> peaks;
    for (const Engine::JsonValue& clip : clips) {
        EXPECT_TRUE(clip.Find("saved")->AsBool());
        const std::filesystem::path film = folder / "films" / clip.Find("file")->AsString();
        EXPECT_NEAR(Probe(film).Duration, 0.1, 0.001);
        const Engine::ClipAudioLevels sound = Engine::MeasureClipAudio(film);
        EXPECT_GE(sound.Duration, 0.1) << "it ends with the picture";
        peaks.push_back(sound.Peak);
        EXPECT_TRUE(std::filesystem::exists(folder / "films" / clip.Find("poster")->AsString()));
    }
    EXPECT_GT(peaks[0], 0.1f);
    EXPECT_LT(peaks[1], 0.001f) << "the shot in the film before";

    // With no known profile left there is nothing to film, and Start says so.
    options.ShowcaseMechs = {"Nope"};
    EXPECT_FALSE(Showcase(options, studio).Start(profiles));
    EXPECT_EQ(ShowcaseSlug(" My Profile 2!"), "my-profile-2");
}

TEST(Showcase, FilmsOfAnyLengthHaveACover) {
    const TemporaryFolder folder;
    GameOptions options;
    options.CaptureVideoPath = folder.Path();
    options.ShowcaseMechs = {"Classic"};
    ControlProfileList profiles;
    profiles.Load();
    for (const float seconds : {5.0f, 21.0f, 24.0f}) {
        options.ClipSeconds = seconds;
        FilmStudio studio(options, nullptr);
        Showcase showcase(options, studio);
        ASSERT_TRUE(showcase.Start(profiles));
        ASSERT_TRUE(profiles.ApplyControlProfile(*showcase.TakeNextProfile(), showcase.Input));
        showcase.StartClip(profiles);
        int frame = 0;
        // No picture is drawn: EndFrame alone moves the film on. The limit ends the loop if the
        // poster is never requested.
        for (; !studio.Recorder.PosterRequested && frame < 60 * seconds; ++frame) showcase.EndFrame();
        // The cover is due at two fifths of the film, so at frame 120 of 300 for 5 seconds and 504
        // of 1260 for 21.
        EXPECT_NEAR(frame, 0.4f * 60 * seconds, 2) << seconds;
    }
}

TEST(ShowcaseFacts, AreTheProfilesFirstThreeNumbers) {
    using Facts = std::vector<ShowcaseFact>;
    // A distance of 0 leaves the profile without a camera of its own, and then no fact about it is
    // expected.
    const auto factsOf = [](std::string_view tuning, float cameraDistance = 0) {
        ControlProfile profile;
        profile.Tuning = Engine::JsonValue::Parse(tuning).value();
        profile.HasOwnCamera = cameraDistance > 0;
        profile.Camera.Distance = cameraDistance;
        return ShowcaseFacts(profile);
    };
    EXPECT_EQ(factsOf("{}"), Facts{});
    // The facts have an order of their own: the heat of the hop is written first here and comes
    // last. Numbers are rounded for reading, 2.0000001 to 2.
    EXPECT_EQ(factsOf(R"({"hopHeat": 2.0000001, "mouseSensitivity": 1.25, "throttleStep": 3})"),
              (Facts{{"Throttle step", "3"}, {"Mouse", "x1.25"}, {"Hop heat", "2"}}));
    // A value that isn't a number is passed over, so the run gives no fact.
    EXPECT_EQ(factsOf(R"({"walkShare": 0.30000001, "runShare": "fast"})", 22.5f),
              (Facts{{"Walk", "0.3 of top"}, {"Camera", "22.5 m"}}));
}
