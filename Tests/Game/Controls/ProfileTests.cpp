/*
 * Checks that the shipped control profiles, their bindings and the files made from them agree with
 * the code. Selecting a profile puts its bindings on the shared input system, so several tests
 * take a Snapshot before a change and compare it afterwards. Others take the pad layer, the saved
 * rebinds and the code that unlocks Classic through their full round, back to where they began.
 * Asset and source paths are relative or looked up, so the tests rely on the folder they run in.
 */
#include "Rig.h"

#include "Controls/PadLayer.h"
#include "Controls/Rebinds.h"
#include "Controls/UnlockCode.h"

#include "Core/Files.h"

#include "Support/TemporaryFolder.h"

#include <algorithm>
#include <set>

namespace {

// An action that exists but has no bindings counts as unbound. With pad set, at least one of its
// bindings has to be on the pad.
bool IsBound(const Rig& rig, const char* action, bool pad = false) {
    const Engine::InputAction* found = rig.Input.FindAction(action);
    return found && std::ranges::any_of(found->Bindings, [pad](const auto& b) { return !pad || b.IsPad(); });
}

using Bindings = std::map<std::string, std::vector<Engine::InputBinding>>;
// Copies the bindings by action name, so later changes to the input system leave the copy alone
// and the order of actions doesn't matter.
Bindings Snapshot(const Engine::InputSystem& input) {
    Bindings all;
    for (const Engine::InputAction& action : input.Actions()) all[action.Name] = action.Bindings;
    return all;
}

} // namespace

TEST(Profiles, ShippedOnesCarryTheirModelsDefaults) {
    Rig rig("Classic");
    ASSERT_EQ(rig.Profiles.Count(), 3);
    EXPECT_EQ(rig.Profiles.DefaultIndex, rig.Profiles.Find("classic"));
    // The loaded camera remembers its file, so the expected one gets the same Source before the
    // two are compared whole.
    EXPECT_EQ(rig.Profiles.Profiles[0].Camera, [&] {
        CameraTuning defaults;
        defaults.Source = rig.Profiles.Profiles[0].Path;
        return defaults;
    }());
    for (const int variant : {0, 1}) {
        rig.Select(variant ? "KF-Modern" : "KF-Faithful");
        ASSERT_TRUE(rig.Kyrell);
        EXPECT_EQ(rig.Kyrell->Tuning(), KyrellTuning::Defaults(variant));
        // Equal tuning alone would also pass if the file left out a key that has the right
        // default, so each key is looked up in the file's own data.
        for (const std::string& key : KyrellTuningKeys())
            EXPECT_TRUE(rig.Profiles.CurrentProfile()->Tuning.Find(key)) << key;
        EXPECT_EQ(rig.Camera.Tuning.RightOffset, static_cast<float>(variant));
        EXPECT_EQ(rig.Mech.State().Handling.TorsoLocked, variant == 0);
    }
}

TEST(Profiles, BindingsComeAndGoWithTheProfile) {
    Rig rig("Classic");
    const Bindings classic = Snapshot(rig.Input);
    for (const char* action : {"Brace", "FullStop", "Crouch", "CenterTorso", "Drive", "Aim", "Pause"})
        EXPECT_TRUE(IsBound(rig, action, true)) << action;
    EXPECT_FALSE(IsBound(rig, "Run"));

    // Faithful comes round a second time, after Modern, to show that nothing of Modern's stays
    // behind.
    for (const char* profile : {"KF-Faithful", "KF-Modern", "KF-Faithful"}) {
        rig.Select(profile);
        for (const char* action : {"Drive", "Aim", "Run", "CycleSensors", "SupportItem", "OrderRadial", "FireGroup3"})
            EXPECT_TRUE(IsBound(rig, action, true)) << profile << " " << action;
        for (const char* action : {"Vernier", "ManualReload", "OrderAttack", "Map", "TeamNext", "LaunchBattleCode"})
            EXPECT_TRUE(IsBound(rig, action)) << profile << " " << action;
        for (const char* action : {"Brace", "FullStop", "RaiseShield", "Boost"})
            EXPECT_FALSE(IsBound(rig, action)) << profile << " " << action;
        for (const char* action : {"Crouch", "Zoom", "CenterTorso"})
            EXPECT_EQ(IsBound(rig, action, true), rig.Kyrell->IsModern()) << profile << " " << action;
        for (const char* action : {"Vernier", "OrderRadial"})
            for (const Engine::InputBinding& binding : rig.Input.FindAction(action)->Bindings)
                EXPECT_TRUE(rig.Input.FindConflicts(*rig.Input.FindAction(action), binding).empty()) << action;
    }

    // Back on Classic, its keys are back and the others' are gone.
    rig.Select("Classic");
    // Actions that came with another profile may remain in the list, but they must have no
    // bindings left.
    for (const auto& [name, bindings] : Snapshot(rig.Input))
        EXPECT_EQ(bindings, classic.contains(name) ? classic.at(name) : std::vector<Engine::InputBinding>{}) << name;
}

TEST(Profiles, KeysOnlyClashWhereTheyMean) {
    Engine::InputSystem input;
    ASSERT_TRUE(input.LoadBindingsFile(Engine::FindAssetPath("Input/Engine.json")));
    ASSERT_TRUE(input.LoadBindingsFile(Engine::FindAssetPath("Input/Tarvek.json")));
    // The click that fires is also the one that takes the mouse, and the data say so.
    EXPECT_EQ(input.DescribeConflicts(), std::vector<std::string>());
}

TEST(Profiles, SomeCodeAnswersEveryAction) {
    std::string sources;
    for (const char* folder : {"Engine/Source", "Game"})
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
            if (entry.is_regular_file() && entry.path().parent_path() != "Game/Checks")
                sources += Engine::ReadFile(entry.path()).value_or("");

    Rig rig("KF-Modern");
    ASSERT_TRUE(rig.Input.LoadBindingsFile(Engine::FindAssetPath("Input/Engine.json")));
    for (const Engine::InputAction& action : rig.Input.Actions()) {
        // An action of the pad layer is handled under the name of its target, so that is the name
        // to look for.
        const std::string_view target = LayerTarget(action);
        const std::string name(target.empty() ? std::string_view(action.Name) : target);
        // The quotes make it a whole name: Run isn't found inside a longer one that merely
        // contains it.
        EXPECT_NE(sources.find('"' + name + '"'), std::string::npos) << action.Name;
    }
}

TEST(Profiles, SurviveAFileAndRefuseNewerOnes) {
    const TemporaryFolder folder;
    Rig rig("KF-Modern");
    // A reference into the rig's own list, so the rig must keep this profile for the rest of the
    // test.
    const ControlProfile& saved = *rig.Profiles.CurrentProfile();
    ASSERT_TRUE(SaveControlProfile(saved, folder / "Mine.profile.json"));
    const auto loaded = LoadControlProfile(folder / "Mine.profile.json");
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->Id, "Mine");
    EXPECT_EQ(loaded->Tuning.Dump(), saved.Tuning.Dump());
    EXPECT_EQ(loaded->Bindings.Dump(), saved.Bindings.Dump());
    EXPECT_EQ(loaded->Camera.FollowAim, 1);
    // A version above the known one gives no profile at all, rather than one read in part.
    EXPECT_FALSE(LoadControlProfile(folder.Write("New.profile.json", R"({"version": 2})")));
    // The Id is the file name up to its first dot. An empty hud falls back to classic, and a
    // camera that is a number counts as none.
    const auto bare = LoadControlProfile(folder.Write("Bare.x.profile.json", R"({"hud": "", "camera": 3})"));
    ASSERT_TRUE(bare);
    EXPECT_EQ(bare->Id, "Bare");
    EXPECT_EQ(bare->Hud, "classic");
    EXPECT_FALSE(bare->HasOwnCamera);
}

TEST(Profiles, ClassicHidesUntilItsCode) {
    ControlProfileList list;
    list.Load();
    list.ClassicHidden = true;
    list.DefaultIndex = 1;
    EXPECT_EQ(list.Count(), 2);
    // The step from 2 wraps round to 0, finds Classic hidden there and goes on to 1. Once
    // unlocked, it stops at 0.
    EXPECT_EQ(list.NextAvailable(2), 1);
    list.ClassicUnlocked = true;
    EXPECT_EQ(list.NextAvailable(2), 0);
    EXPECT_FALSE(list.IsAvailable(-1));

    UnlockCodeDetector code;
    for (const int key : {int{'S'}, 40, int{'D'}}) EXPECT_TRUE(code.FeedKey(key));
    // A wrong key is refused, but S also begins the sequence, so the progress falls to 1 and not
    // to 0. P begins nothing and clears it.
    EXPECT_FALSE(code.FeedKey('S')) << "the first step of a new try";
    EXPECT_EQ(code.Progress, 1);
    EXPECT_FALSE(code.FeedKey('P'));
    EXPECT_EQ(code.Progress, 0);
    code.FeedKey('S');
    // A pause of just over three seconds forgets the keys entered so far.
    code.Update(3.1f);
    EXPECT_EQ(code.Progress, 0);
    constexpr int kButtons[] = {11, 11, 13, 10, 12, 13, 0}, kOther = 2;
    // The stray button comes after three right ones. What follows it is the rest of the sequence
    // and not its start, so nothing is unlocked.
    for (const int button : {11, 11, 13, kOther, 10, 12, 13, 0}) code.FeedPadButton(button);
    EXPECT_FALSE(code.TakeUnlockEvent()) << "another button starts over";
    for (const int button : kButtons) EXPECT_TRUE(code.FeedPadButton(button));
    // Reading the event also clears it, so the unlock is reported once. After that the detector
    // takes no more keys.
    EXPECT_TRUE(code.TakeUnlockEvent());
    EXPECT_FALSE(code.TakeUnlockEvent());
    EXPECT_FALSE(code.FeedKey('S'));
    EXPECT_NEAR(UnlockBannerAlpha(4.8f), 0.5f, 0.001f);
}

TEST(PadLayer, LendsItsButtonsAndGivesThemBack) {
    for (const char* profile : {"Classic", "KF-Faithful", "KF-Modern"}) {
        SCOPED_TRACE(profile);
        Rig rig(profile);
        rig.Step();
        const Bindings before = Snapshot(rig.Input);
        // Profiles may have conflicts of their own, so the layer only has to add none.
        const std::size_t clashes = rig.Input.DescribeConflicts().size();
        PadLayer layer;
        layer.Raise(rig.Input);
        // Raising it twice must do no harm: if the second call noted the lent bindings as the
        // originals, Lower couldn't give the real ones back.
        layer.Raise(rig.Input);
        EXPECT_EQ(layer.Given.size(), 3u);
        EXPECT_LE(rig.Input.DescribeConflicts().size(), clashes);
        // View and Y are held together, and Y then means Hatch instead of what the profile has on
        // it.
        rig.Step({.PadButtons = 1u << Engine::PadView | 1u << Engine::PadY});
        EXPECT_TRUE(rig.Input.GetAction("Hatch").IsDown());
        EXPECT_NE(layer.LogRemaps().find("Hatch <- Pad.Y (from "), std::string::npos);
        layer.Lower(rig.Input);
        EXPECT_EQ(Snapshot(rig.Input), before);
    }
}

TEST(Rebinds, SaveWhatDiffersUnderASafeName) {
    // Slashes and colons become underscores, so a profile's name can't lead to another folder. An
    // empty name still gets a file.
    EXPECT_EQ(RebindFileName("../a:b"), ".._a_b.json");
    EXPECT_EQ(RebindFileName(""), "default.json");

    const TemporaryFolder folder;
    Rig rig("Classic");
    rig.Input.FindAction("Brace")->Bindings[0].Code = 'J';
    ASSERT_TRUE(SaveRebinds(rig.Input, "Classic", folder));
    // A second rig starts from the shipped bindings, so the J can only have come from the file.
    Rig fresh("Classic");
    fresh.Input.LoadSavedBindings(RebindFilePath(folder, "Classic"));
    EXPECT_EQ(fresh.Input.FindAction("Brace")->Bindings[0].Code, 'J');
    rig.Input.ResetBindings();
    // With nothing changed there is nothing to store, and saving removes the earlier file instead
    // of leaving the old J in it.
    ASSERT_TRUE(SaveRebinds(rig.Input, "Classic", folder));
    EXPECT_FALSE(std::filesystem::exists(RebindFilePath(folder, "Classic")));
}
