/*
 * Plays long games through ScriptedGame with keys and mouse movements, and checks what comes back
 * as speeds, texts, sounds, rumbles and points. A Pilot owns the game and gathers the feedback of
 * a press, step by step, while the game plays. The tests read those gatherings and also reach into
 * the game directly, to place mechs, set heat or land a hit that would be slow to play out. One
 * game runs through most of a test, so a block starts from the mech, map, target and settings that
 * the blocks before it left, and can't simply be moved. Some tests write rebinds or course records
 * to the saved folder and remove them again.
 */
#include "Game/Missions/ScriptedGame.h"

#include "Controls/Rebinds.h"

#include "Combat/KyrellLock.h"
#include "View/SceneView.h"
#include "World/GroundSurfaces.h"

#include <fmt/format.h>

#include <gtest/gtest.h>

#include <fstream>
#include <numeric>
#include <set>

// A few long games, played with the keys. Each looks at what a player would notice.

namespace {

// Gives the options by value, so a test can still change them before it builds its Pilot: one
// names a mech class, another clears MissionStart to get the briefing first.
GameOptions OnMap(std::string map, std::string profile) {
    GameOptions options;
    options.MapName = std::move(map);
    options.ControlProfile = std::move(profile);
    options.MissionStart = 2; // at once
    return options;
}

/// What is left of a mech, all together.
float StrengthOf(const MechHealth& health) {
    // Structure is summed first, and its total is the start value for the armour of one section
    // after another. The 0.0f matters: with a plain 0 the sum would be an int and lose its
    // fractions at each addition. The tests mostly use the difference of two calls, which is the
    // damage taken.
    float sum = std::accumulate(health.Structure.begin(), health.Structure.end(), 0.0f);
    for (const auto& section : health.Armour) sum = std::accumulate(section.begin(), section.end(), sum);
    return sum;
}

/// Whether a blade is out of its rest.
bool IsStriking(const Player& player) {
    // Whatever phase isn't Idle counts, so a blade on its way back is still out. Other kinds of
    // weapon are passed over.
    return std::ranges::any_of(player.Mech.Weapons.Mounts, [](const WeaponMount& mount) {
        return mount.Def.Is(WeaponKind::Melee) && mount.Phase != SwingPhase::Idle;
    });
}

/// A table's rows without its time and its blanks.
std::string JoinRows(const std::vector<std::string>& rows) {
    // Makes a debrief comparable with a fixed text. The time differs from run to run and the
    // blanks depend on the column widths, so neither may count.
    std::string text;
    for (const std::string& row : rows)
        if (!row.starts_with("Time")) text += row + "\n";
    // Two neighbours are merged when both are blanks. Plain std::unique would also turn "Kills"
    // into "Kils" and swallow empty lines.
    const auto isGap = [](char a, char b) { return a == ' ' && b == ' '; };
    text.erase(std::unique(text.begin(), text.end(), isGap), text.end());
    return text;
}

/// A pilot at the keys, and what he sees, hears and feels.
struct Pilot {
    // The mech writes its sounds into this object's own m_Sounds through a pointer. A Pilot that
    // was copied or moved would leave that pointer at the old one, so the tests keep it as a
    // local.
    explicit Pilot(GameOptions options) : Game(std::move(options)) { You.Mech.Sounds.EventLog = &m_Sounds; }

    /// Holds keys for a while, and takes in what happens.
    bool Press(const std::string& keys, float seconds = ScriptedGame::kStep, const std::function<bool()>& isDone = {}) {
        return Press(Hands(keys), seconds, isDone);
    }
    bool Press(const Engine::InputState& hands, float seconds, const std::function<bool()>& isDone = {}) {
        // What was gathered belongs to one press. A check after a second press can't see what the
        // first one brought, and several tests below use this to tell whether something happened
        // at the push of a key or at its release.
        Texts.clear();
        Heard.clear();
        Worked.clear();
        Shaken = Jolted = 0;
        Rumbled = Landed = 0;
        // TakeIn runs before the caller's condition, so a condition may look at Heard or at the
        // damage done and see the current step. Without a condition the lambda gives false and the
        // press goes on for its full time.
        return Game.Play(hands, seconds, [&] {
            TakeIn();
            return isDone && isDone();
        });
    }
    void TakeIn() {
        const Feedback& said = Game.Said;
        // Texts gets one line for each status taken in, in the order they came. A message that was
        // said twice therefore stands there twice, and the exact comparisons below would fail.
        if (said.StatusSeconds > 0) Texts += said.Status + "\n";
        Shaken += said.Shakes;
        Rumbled += static_cast<int>(said.Rumbles.size());
        Landed += static_cast<int>(said.Landed.size());
        for (const float jolt : said.Jolts) Jolted += jolt;
        // Worked and Heard are sets: they tell that something happened, not how often.
        Worked.insert(said.Works.begin(), said.Works.end());
        for (const SoundEventRecord& sound : m_Sounds) Heard.insert(sound.Name);
        // The log has to be emptied once it is read. Otherwise the sounds of this press would be
        // heard again in the next one.
        m_Sounds.clear();
    }
    bool HasRead(std::string_view text) const { return Texts.find(text) != std::string::npos; }
    const MechState& Mech() const { return You.Mech.Controller.State(); }
    float Speed() const { return Mech().Velocity().Length(); }
    /// A hit by an enemy, from ahead. Gives what it took.
    float TakeHit(float damage) {
        // Strikes through the field, as a shot would, but with section, damage and attacker fixed,
        // so no aim or spread comes in. The result is what the mech really lost. That can be more
        // than the damage, as 60 for 40 with the blade still out, or less behind a raised shield.
        const float before = StrengthOf(You.Mech.Health);
        WeaponDef gun{.Name = "Test gun"};
        gun.Damage = damage;
        Hit where{.TargetId = kPlayerId, .Section = MechSection::CenterTorso};
        // The last step's feedback has been taken in already. If it stayed here, TakeIn below
        // would count its rumbles and texts a second time. The gatherings themselves aren't
        // cleared, so the hit's feedback is added to that of the press before.
        Game.Said = {};
        Game.Round.Field.Strike({.Where = where,
                                 .Damage = damage,
                                 .FullDamage = damage,
                                 .Weapon = &gun,
                                 .Attacker = kFirstEnemyId,
                                 .From = {Mech().Position.x + 100, 0, Mech().Position.z}},
                                Game.Said);
        TakeIn();
        return before - StrengthOf(You.Mech.Health);
    }

    ScriptedGame Game;
    // Refers into Game and so has to be declared after it. It stays good when a map is loaded,
    // because the Round remains the same object.
    Player& You = Game.Round.You;

    // During the last press.
    std::string Texts;
    // The transparent std::less<> lets contains take a string_view or a literal without building a
    // string.
    std::set<std::string, std::less<>> Heard, Worked; ///< Worked: by his hands.
    float Shaken = 0, Jolted = 0;
    int Rumbled = 0, Landed = 0;

private:
    std::vector<SoundEventRecord> m_Sounds;
};

} // namespace

TEST(PlayedGame, KyrellControlsOnTheRange) {
    // He has put the verniers on another key.
    const std::filesystem::path keys = RebindFilePath(Engine::GetSavedFolder(), "KF-Modern");
    std::filesystem::create_directories(keys.parent_path());
    // The file must be there before the game is made, as the profile's keys are read then. It is
    // removed right afterwards, so that a later switch back to KF-Modern finds the profile's own
    // keys, and so that other tests aren't played with M for the verniers. The odd key for Enemy
    // serves a later check that Classic doesn't take it over.
    std::ofstream(keys) << R"({"version": 1, "bindings": {"Vernier": ["M"], "Enemy": ["F12"]}})";
    Pilot pilot(OnMap("ProvingGround", "KF-Modern"));
    std::filesystem::remove(keys);
    ScriptedGame& game = pilot.Game;
    Player& you = pilot.You;
    EXPECT_EQ(you.Mech.Class().Name, "Cyclops") << "the mech of these controls";
    const auto loudness = [&] { return game.Round.Field.Find(kPlayerId)->FootstepLoudness; };

    pilot.Press("W Space", 2);
    EXPECT_LT(pilot.Speed(), 5) << "a walk: the key isn't his any more";
    EXPECT_EQ(you.Mech.Heat.Heat, 0);
    EXPECT_EQ(loudness(), 1);
    pilot.Press("W Shift", 2);
    EXPECT_GT(pilot.Speed(), 5);
    EXPECT_GT(loudness(), 1);
    pilot.Press("W M", 1);
    EXPECT_GT(pilot.Speed(), 12);
    EXPECT_GT(you.Mech.Heat.Heat, 1);
    EXPECT_GT(pilot.Shaken, 0);
    EXPECT_TRUE(pilot.Heard.contains("VernierIgnite") && pilot.Heard.contains("CabinRumble"));
    Engine::SceneView view;
    you.Mech.Flame.AppendDraws(view.Particles, view.Lights);
    EXPECT_FALSE(view.Particles.empty());
    // Heat is set by hand, as flying until the thrusters are this hot would take long and depend
    // on the tuning.
    you.Mech.Heat.Heat = 86;
    const float& flame = you.Mech.Flame.Strength;
    // A sputter lasts moments, so it is looked for during the press and not at its end. With a
    // BoostAmount of 1 a flame of 0.2 would do, one of 0.4 not, and one of 0 neither, as that is
    // no flame at all.
    EXPECT_TRUE(pilot.Press("W M", 1, [&] { return flame > 0 && flame < 0.3f * pilot.Mech().BoostAmount; }))
        << "hot thrusters sputter";
    you.Mech.Heat.Heat = 0;

    // A hit is felt, and worse for a pilot whose blade is still out.
    pilot.Press("", 2);
    EXPECT_FLOAT_EQ(pilot.TakeHit(40), 40);
    EXPECT_TRUE(pilot.HasRead("Enemy Test gun hit you: Center torso (front): armor -40")) << pilot.Texts;
    EXPECT_GT(pilot.Rumbled, 0);
    EXPECT_GT(pilot.Jolted, 0);
    EXPECT_TRUE(pilot.Heard.contains("HitOnYou"));
    // An ASSERT, because the next line reads the first entry and there must be one.
    ASSERT_EQ(you.Hits.Incoming.size(), 1u);
    EXPECT_EQ(you.Hits.Incoming[0].ScreenAngle(0), 90) << "it points to where that came from";
    // The press stops in the very step in which the recovery begins. No step lies between that and
    // the hit, so the blade is surely still out, and 40 becomes 60, one and a half times as much.
    EXPECT_TRUE(pilot.Press("F", 3, [&] { return you.Targeting.Lock.MeleeRecovering; }));
    EXPECT_FLOAT_EQ(pilot.TakeHit(40), 60);

    pilot.Press("Mouse.Left", 1);
    pilot.Press("R");
    EXPECT_TRUE(pilot.Worked.contains("ManualReload"));

    // On to a mech with a claw. What it holds can't get away.
    for (int time = 0; time < 9 && you.Mech.Class().Name != "Bulwark"; ++time) pilot.Press("F4");
    EXPECT_FALSE(you.Claw.Grab.IsHolding());
    game.Round.Range.PlaceBeforeNearestDummy(you, 0);
    pilot.Press("G");
    EXPECT_TRUE(pilot.HasRead("Grabbed dummy 1")) << pilot.Texts;
    EXPECT_TRUE(pilot.Heard.contains("ClawGrab"));
    EXPECT_GT(pilot.Rumbled, 0);
    pilot.Press("", 2);
    // Two seconds after the grab the claw still holds. Further down, six seconds are enough for
    // the dummy to break free, so the hold has to end somewhere between.
    EXPECT_TRUE(you.Claw.Grab.IsHolding());
    EXPECT_TRUE(pilot.HasRead("Power Claw hit dummy 1"));
    EXPECT_TRUE(you.Hits.Incoming.empty()) << "long ago";
    pilot.Press("F", 1);
    EXPECT_TRUE(pilot.HasRead("Threw dummy 1")) << pilot.Texts;
    EXPECT_FALSE(IsStriking(you)) << "the key that throws doesn't strike";
    EXPECT_GT(pilot.Rumbled, 0);
    // A fresh grab from a known place, whatever became of the last one: thrown, broken free or
    // dropped. It returns whether the claw holds, so it also serves where a grab has to fail.
    const auto grab = [&] {
        pilot.Press("", 2);
        game.Round.Range.PlaceBeforeNearestDummy(you, 0);
        pilot.Press("G");
        return you.Claw.Grab.IsHolding();
    };
    EXPECT_TRUE(grab());
    pilot.Press("", 6);
    EXPECT_TRUE(pilot.HasRead("dummy 1 broke free of the claw")) << pilot.Texts;
    EXPECT_TRUE(grab());
    // The grab ended with G down. The key is let go for a step, so that the next G comes as a
    // press of its own and drops the dummy.
    pilot.Press("");
    pilot.Press("G");
    EXPECT_TRUE(pilot.HasRead("Dropped dummy 1")) << pilot.Texts;
    EXPECT_TRUE(grab());

    // Back to the Classic controls: he keeps his mech, and it its own weapons and armour.
    const auto magazine = [&] { return you.Mech.Weapons.Mounts[0].Def.Magazine; };
    EXPECT_NE(magazine(), you.Mech.Mounts()[0].Def.Magazine);
    const float rear = you.Mech.Health.RearShare();
    you.SwitchControlProfile(you.Controls.Profiles.Find("Classic"), game.Input, true, game.Round.Field);
    pilot.Press("");
    EXPECT_EQ(game.Input.BindingText("Enemy", false), "F5") << "each profile has its own keys";
    EXPECT_EQ(you.Mech.Class().Name, "Bulwark");
    EXPECT_EQ(magazine(), you.Mech.Mounts()[0].Def.Magazine);
    EXPECT_NE(you.Mech.Health.RearShare(), rear);
    EXPECT_FALSE(you.Mech.Weapons.MeleeTimes || you.Mech.Weapons.AutoBlock);
    EXPECT_FALSE(you.Claw.Grab.IsHolding()) << "weapons that are fitted anew hold nothing";

    // Without its arm the claw holds nothing. Nor does it on another map.
    EXPECT_TRUE(grab());
    you.Mech.Health.Structure[MechSection::LeftArm] = 0;
    pilot.Press("");
    // The second grab is tried if the first hold is gone, and it has to fail as well. Thus the
    // claw must both let go when the arm is lost and refuse to take hold without it.
    EXPECT_FALSE(you.Claw.Grab.IsHolding() || grab());
    you.Repair();
    // The repair has given the arm back. This grab also sets up the next check, which needs a claw
    // that holds something when the map changes.
    EXPECT_TRUE(grab()) << pilot.Texts;
    game.Round.LoadMap("LanternHill");
    game.Round.Start(game.Said);
    EXPECT_FALSE(you.Claw.Grab.IsHolding());
    pilot.Press("", 1);
    EXPECT_LT(GroundDistance(pilot.Mech().Position, game.Round.Field.World.Spawn), 1);

    // He has taken his own keys back, and hops away from what comes.
    you.SwitchControlProfile(you.Controls.Profiles.Find("KF-Modern"), game.Input, true, game.Round.Field);
    // The rebind file is gone by now, so the switch has read the keys again and found the
    // profile's own Space instead of M.
    EXPECT_EQ(game.Input.BindingText("Vernier", false), "Space");
    you.SwitchControlProfile(you.Controls.Profiles.Find("KF-Faithful"), game.Input, true, game.Round.Field);
    you.Mech.Heat.Heat = 0;
    pilot.Press("Space", 1);
    EXPECT_GT(you.Mech.Heat.Heat, 5);
    EXPECT_GT(GroundDistance(pilot.Mech().Position, game.Round.Field.World.Spawn), 4);
    Engine::InputState mouse;
    mouse.MouseX = 20;
    pilot.Press(mouse, 0.5f);
    // Headings go round, so their plain difference won't do: 359 and 1 degrees are 2 apart, not
    // 358.
    EXPECT_NEAR(Wrap180(pilot.Mech().TorsoHeading - pilot.Mech().LegHeading), 0, 0.1f) << "with these he turns as one";

    // Turrets belong to their map.
    you.SwitchControlProfile(you.Controls.Profiles.Find("Classic"), game.Input, true, game.Round.Field);
    game.Round.LoadMap("LanternHillSnow");
    game.Round.Start(game.Said);
    ASSERT_FALSE(game.Round.Units.Manager.Units.empty());
    GroundUnit& turret = *game.Round.Units.Manager.Units.front();
    // The damage goes straight to the unit, far more than it can bear. After a step the field,
    // asked by the turret's id, must tell the same as the unit.
    turret.ApplyHit({.Section = MechSection::CenterTorso}, 5000, DamageType::Ballistic);
    pilot.Press("");
    EXPECT_TRUE(game.Round.Field.Find(turret.Id)->IsDestroyed());
    pilot.Press("F7");
    EXPECT_FALSE(turret.Destroyed);
    // Heading 0 looks along +z, so the turret stands 15 m straight ahead. Ending with a smaller z
    // means that he was stopped before it and hasn't come out behind it.
    you.Mech.PlaceAt({turret.Position.x, 0, turret.Position.z - 15}, 0);
    pilot.Press("W", 10);
    EXPECT_LT(pilot.Mech().Position.z, turret.Position.z) << "no way through it";
}

TEST(PlayedGame, ClassicControlsOnTheRange) {
    GameOptions options = OnMap("ProvingGround", "Classic");
    options.MechClass = "Paragon";
    // Marks the class as asked for, which puts it before the mech chosen in the hangar. The end of
    // this test clears the mark and gets the hangar's Heavy.
    options.MechClassGiven = true;
    Pilot pilot(options);
    ScriptedGame& game = pilot.Game;
    Player& you = pilot.You;
    const auto target = [&] { return you.Targeting.Selection.Id; };
    // Taken before the first hit. After the repair further down the sum must be exactly this
    // again.
    const float unhurt = StrengthOf(you.Mech.Health);
    const auto works = [&](std::string_view action) { return pilot.Worked.contains(action); };

    pilot.Press("W", 3);
    EXPECT_GT(pilot.Speed(), 3);
    EXPECT_TRUE(pilot.Heard.contains("MechFootstep"));
    EXPECT_GT(pilot.Rumbled, 0);
    pilot.Press("W", 5);
    const float hard = pilot.Speed();
    int& ground = game.Round.Field.World.Ground;
    // The world's ground is swapped for mud under his feet, and its own kept to be put back. If he
    // made 10 on hard ground, he has to be below 8 here. Left as mud, it would slow the walks that
    // follow.
    const int ownGround = std::exchange(ground, FindSurface("mud", 0));
    pilot.Press("", 5);
    EXPECT_LT(pilot.Speed(), 0.8f * hard) << "through mud";
    ground = ownGround;
    pilot.Press("X", 5);
    EXPECT_EQ(pilot.Speed(), 0);

    pilot.Press("E");
    const int first = target();
    EXPECT_GE(first, kFirstDummyId);
    pilot.Press("E");
    EXPECT_GT(target(), first);
    pilot.Press("Q");
    // E went on to a greater id, and Q has to find the way back to the very same target.
    EXPECT_EQ(target(), first);

    pilot.Press("", 1);
    EXPECT_TRUE(pilot.Heard.contains("MonoEyeSnap")) << "the mech's eye follows the target";

    // He can't walk through anybody, and shots leave their marks.
    game.Round.Range.PlaceBeforeNearestDummy(you, 10);
    // The reference is kept for the shooting further down, where the dummies are repaired between
    // shots. It counts on the repair mending them where they are stored.
    const TargetDummy& dummy = *game.Round.Range.Dummies.Find(kFirstDummyId);
    pilot.Press("W", 8);
    EXPECT_GT(GroundDistance(pilot.Mech().Position, dummy.Controller.State().Position), 4);
    // The distance alone would also be right for someone who had walked through and on. The
    // smaller z shows that he is still on the near side.
    EXPECT_LT(pilot.Mech().Position.z, dummy.Controller.State().Position.z);
    pilot.Press("X");
    game.Round.Range.PlaceBeforeNearestDummy(you, 20);
    Engine::InputState mouse;
    mouse.MouseY = 5;
    pilot.Press(mouse, 0.2f);
    EXPECT_GT(pilot.Mech().AimPitch, 1) << "down, from his high seat";
    EXPECT_TRUE(pilot.Heard.contains("CarCrush")) << "there was a car where he stands now";
    EXPECT_GT(pilot.Mech().SlowDistance, 0) << "which holds his stride up";
    pilot.Press("Mouse.Left", 2);
    EXPECT_TRUE(pilot.Heard.contains("LaserFire"));
    EXPECT_GT(pilot.Landed, 0);
    EXPECT_GT(you.Mech.Heat.Heat, 5);
    pilot.Press("Mouse.Right", 2);
    EXPECT_TRUE(pilot.Heard.contains("CannonFire"));
    EXPECT_TRUE(pilot.HasRead("Head Guns hit dummy 1"));
    Engine::SceneView view;
    game.Round.Field.AppendDraws(view);
    EXPECT_FALSE(view.Particles.empty());
    EXPECT_GT(pilot.Rumbled, 5);
    pilot.Press("H");
    EXPECT_TRUE(works("CoolantFlush"));
    EXPECT_EQ(you.Mech.Heat.CoolantCharges, 1);
    pilot.Press("Tab");
    EXPECT_TRUE(you.PowerMenuRow());
    pilot.Press("Tab 5", 2);
    // Split is the power as it is now, which needs time to follow the keys, hence the two seconds.
    // The six pips are shared out: 4 and 1 and 1 here, 2 and 2 and 2 when even.
    EXPECT_EQ(you.Mech.Power.Split, (PowerSplit{4, 1, 1}));
    // Gives what was asked for, which changes with the key press, so a single step is enough. Tab
    // stays down throughout, as the menu is open while it is held.
    const auto power = [&](const char* key) {
        pilot.Press(std::string("Tab ") + key);
        return pilot.You.Mech.Power.Requested;
    };
    EXPECT_EQ(power("4"), (PowerSplit{2, 2, 2}));
    EXPECT_EQ(power("1")[PowerSystem::Weapons], 3);
    // Evens the pips out again. So the legs start from 2 as the weapons did, and one more makes 3.
    power("4");
    EXPECT_EQ(power("2")[PowerSystem::Legs], 3);
    EXPECT_EQ(power("6"), (PowerSplit{1, 4, 1}));
    // May be read without a check because Tab was down in the last press and the menu is open.
    // After the 4 this row has 2 pips, and Down has to leave it 1.
    const int row = *you.PowerMenuRow();
    const int pips = power("4")[row];
    EXPECT_EQ(power("Down")[row], pips - 1);
    pilot.Press("Tab Right", 1);
    // Held for a second, Right still moves by one row: a held key doesn't repeat.
    EXPECT_EQ(you.PowerMenuRow(), row + 1);
    pilot.Press("");
    EXPECT_FALSE(you.PowerMenuRow());

    // Too hot, the reactor goes on only for who holds it. It starts sooner for who presses in time.
    const StartupState& reactor = you.Mech.Heat.Startup;
    you.Mech.Heat.Heat = 130;
    pilot.Press("O", 0.5f);
    // At a heat of 130 holding the key has kept the reactor on. Half a second after he lets go it
    // must be out.
    EXPECT_EQ(reactor.Phase, StartupPhase::Running);
    pilot.Press("", 0.5f);
    EXPECT_NE(reactor.Phase, StartupPhase::Running);
    pilot.Press("E");
    EXPECT_EQ(target(), -1) << "without sensors";
    EXPECT_TRUE(pilot.Press("", 60, [&] { return reactor.Phase == StartupPhase::Starting; }));
    pilot.Press("O");
    // The press counts as on time or as early, depending on the startup's own timing. The sum is
    // checked so that the test holds for both: one press, counted once.
    EXPECT_EQ(reactor.OnTimePresses + reactor.EarlyPresses, 1);
    EXPECT_EQ(pilot.Texts, "") << "the reactor's own instruments tell of it";
    you.Repair();

    // More power, more damage. What lies destroyed is no target for long, until the range is made new.
    const auto shoot = [&] {
        pilot.Press("", 5);
        game.Round.Range.RepairDummies();
        const float before = StrengthOf(dummy.Health);
        pilot.Press("Mouse.Left", 1);
        return before - StrengthOf(dummy.Health);
    };
    const float weak = shoot();
    pilot.Press("Tab");
    pilot.Press("Tab 5", 2);
    // If the first burst took 20, the second has to take more than 22. The margin keeps small
    // differences between two bursts from passing as an effect.
    EXPECT_GT(shoot(), 1.1f * weak);
    pilot.Press("E");
    // Holds the id of the target as it is now. The id is used again after the selection is long
    // gone, to destroy the same dummy once more and to find it after a new start.
    const Hit chest{.TargetId = target(), .Section = MechSection::CenterTorso};
    game.Round.Field.Strike({.Where = chest, .Damage = 5000, .Attacker = kPlayerId}, game.Said);
    pilot.Press("", 5);
    EXPECT_EQ(target(), -1);

    // A raised shield takes the hits, until it is broken. The repair key brings it back.
    const auto shield = [&] { return you.Mech.Weapons.Mounts.back().ShieldHealth; };
    const float whole = shield();
    pilot.Press("B", 1);
    EXPECT_LT(pilot.TakeHit(50), 50);
    EXPECT_LT(shield(), whole);
    pilot.Press("B", 1);
    EXPECT_EQ(pilot.TakeHit(50), 50);
    // Gives the repair some heat to take away. Otherwise the check for 0 might be true without it.
    you.Mech.Heat.Heat = 50;
    pilot.Press("F7");
    EXPECT_TRUE(pilot.HasRead("Dummies reset, your mech repaired"));
    EXPECT_TRUE(game.Round.Range.Record.Log.Lines.empty());
    EXPECT_EQ(shield(), whole);
    EXPECT_EQ(StrengthOf(you.Mech.Health), unhurt);
    EXPECT_EQ(you.Mech.Heat.Heat, 0);
    EXPECT_EQ(you.Mech.Power.Split, (PowerSplit{2, 2, 2}));
    EXPECT_TRUE(you.Hits.Incoming.empty());

    pilot.Press("F5");
    EXPECT_TRUE(game.Round.Enemies.IsActive());
    pilot.Press("F5");
    EXPECT_FALSE(game.Round.Enemies.IsActive());
    pilot.Press("F8");
    EXPECT_TRUE(pilot.HasRead("Static dummies: front"));
    for (const auto& [key, name] : {std::pair{"F1", "Light"}, {"F2", "Medium"}, {"F3", "Heavy"}, {"F4", "Paragon"}}) {
        pilot.Press(key);
        EXPECT_EQ(you.Mech.Class().Name, name);
        // The class is kept in several places: by the mech, its controller, its power and its
        // heat. A change of mech has to reach each of them, or it would walk as one class and heat
        // up as another.
        EXPECT_EQ(pilot.Mech().Class.Name, name);
        EXPECT_EQ(you.Mech.Power.Class.Name, name);
        EXPECT_EQ(you.Mech.Heat.Class.Name, name);
    }

    // Who would rather load his guns himself.
    while (you.Mech.Class().Name != "Warden") pilot.Press("F4");
    game.Settings.Options.Gameplay.AutoReload = false;
    // The changed setting has to be handed to the player. Writing it into the settings alone isn't
    // relied on here.
    you.ApplyOptions(game.Input);
    // Taken after the last change of mech, since a new mech brings new mounts.
    const WeaponMount& gun = you.Mech.Weapons.Mounts[0];
    pilot.Press("Mouse.Left", 20);
    // The gun has been shot empty and stays so while the trigger is held. With automatic reloading
    // there would be rounds in it again at some point.
    EXPECT_EQ(gun.Loaded, 0);
    pilot.Press("R");
    EXPECT_TRUE(works("ManualReload"));
    EXPECT_TRUE(pilot.Press("", 20, [&] { return gun.Loaded > 0; }));

    // Blind cameras pick no targets, and a new start has none.
    pilot.Press("E");
    EXPECT_GE(target(), 0);
    game.Round.Field.Strike({.Where = chest, .Damage = 5000, .Attacker = kPlayerId}, game.Said);
    game.Round.Start(game.Said);
    EXPECT_FALSE(game.Round.Range.Dummies.Find(chest.TargetId)->Health.IsDestroyed());
    EXPECT_EQ(target(), -1);
    you.Mech.Sight.Lock = false;
    pilot.Press("E");
    EXPECT_EQ(target(), -1);

    // The hangar's mech waits for the next game.
    game.Settings.Hangar.Mech = "Heavy";
    game.Options.MechClassGiven = false;
    // The choice is made while the classes are loaded, so they are loaded again here. With no
    // class asked for by the options, the hangar's mech is the one to come.
    you.Mech.LoadClasses();
    EXPECT_EQ(you.Mech.Class().Name, "Heavy");
}

TEST(PlayedGame, ACourseWithAMissionRoundIt) {
    Pilot pilot(OnMap("ChallengeCourse", "KF-Modern"));
    ScriptedGame& game = pilot.Game;
    Player& you = pilot.You;
    CourseRun& run = game.Round.Course;
    MissionRun& mission = game.Round.Mission;
    // The course is written out here instead of read from the game's data, so that the times and
    // points below can be worked out from these numbers.
    Course course;
    course.Name = "barrels";
    course.WingmenParFactor = 0.8f;
    course.Stations = {{.Name = "Barrels", .StartGate = "7", .EndGate = "8", .TimeLimit = 3600, .Par = 60}};
    course.Stations[0].PenaltyProp = "Barrel";
    course.Stations[0].PenaltySeconds = 7;
    course.Stations[0].PointsForFinish = 500;
    course.Stations.push_back({.Name = "Shots", .StartGate = "9", .EndGate = "10", .Par = 60});
    course.Stations[1].Spawns = {{.Name = "Guard", .Kind = "tank", .Marker = "Tank 1"}};
    course.Stations[1].PointsPerKill = 50;
    course.Stations[1].PointsPerHit = 5;
    course.Stations[1].PointsPerObjective = 160;
    course.Stations[1].Objectives = {
        {.Kind = ObjectiveKind::Destroy, .Text = "Destroy it", .Units = {"Target dummy 200 m"}}};
    course.Stations[1].Relations = {{"greyline", "corvane", "neutral"}};
    run.Runner.Load(course, run.Triggers);
    // The places are points on the ChallengeCourse map, near its gates, barrels and repair
    // station. They have to be moved along if the map changes. He looks along +z, so W walks him
    // that way.
    const auto goTo = [&](float x, float z) { you.Mech.PlaceAt({x, 0, z}, 0); };
    pilot.Press("");
    EXPECT_EQ(mission.State.TimeLeft, 78 * 60) << "the course's own, and time to get there";
    mission.LaunchMission(true, game.Said);

    // His wingmen listen and answer. A tap says the last order again.
    const WingmanSquad& squad = game.Round.Wingmen.Squad;
    pilot.Press("4", 1);
    EXPECT_TRUE(pilot.HasRead("Wingman")) << pilot.Texts;
    for (const auto& [order, button] :
         {std::pair{SquadCommand::ToggleCode, "OrderFireAtWill"}, std::pair{SquadCommand::MoveTo, "OrderRally"},
          std::pair{SquadCommand::Rally, "OrderRally"}}) {
        game.Round.Wingmen.Squad.LastCommand = order;
        pilot.Press("Mouse.Middle", 0.1f);
        // The push lasted a tenth of a second, and this step is the release. A press clears
        // Worked, so finding the button there afterwards shows that the order goes out on release,
        // when a tap can be told from a hold.
        pilot.Press("");
        EXPECT_EQ(squad.LastCommand, order);
        EXPECT_TRUE(pilot.Worked.contains(button)) << button;
    }
    pilot.Press(".");
    EXPECT_EQ(squad.Selected, 1);

    goTo(-820, -330);
    pilot.Press("W", 5);
    EXPECT_TRUE(pilot.HasRead("Station 1/2: Barrels (par 01:00, limit 60:00)")) << pilot.Texts;
    goTo(-812, -120);
    pilot.Press("W", 8);
    EXPECT_TRUE(pilot.HasRead("Barrel knocked over: +7 s")) << pilot.Texts;
    EXPECT_EQ(run.Runner.PropsKnocked, 2);

    const float unhurt = StrengthOf(you.Mech.Health);
    // At a repair station everybody is repaired, by and by.
    goTo(-784, 292);
    pilot.Press("", 2);
    goTo(-784, 330);
    // He has left after two of the ten seconds. The repair is called off, and the time counts from
    // the start when he comes back.
    pilot.Press("");
    EXPECT_TRUE(pilot.HasRead("Repair at Net Loft cancelled: you left the station")) << pilot.Texts;
    goTo(-784, 292);
    pilot.TakeHit(100);
    you.Mech.Heat.Heat = 90;
    WeaponMount& gun = you.Mech.Weapons.Mounts.front();
    // Both are set: the one round that is loaded is also the last he has. The repair has to bring
    // the full ammunition back.
    gun.AmmoLeft = gun.Loaded = 1;
    MechHealth& friendly = game.Round.Wingmen.Squad.Members[0]->Mech.Health;
    friendly.DamageStructure(MechSection::LeftArm, 10);
    // Stops just short of the ten seconds. The hit that follows must still show, as nothing has
    // been repaired yet. The next 0.3 s take him to 10.1, and then the repair has to be done.
    pilot.Press("", 9.8f);
    EXPECT_TRUE(pilot.HasRead("Repair station Net Loft: hold still 10 s")) << pilot.Texts;
    pilot.TakeHit(10);
    EXPECT_LT(StrengthOf(you.Mech.Health), unhurt);
    const int placements = you.Mech.Placements;
    pilot.Press("", 0.3f);
    EXPECT_TRUE(you.Hits.Incoming.empty());
    EXPECT_GT(you.Mech.Placements, placements) << "his cameras are whole, too";
    EXPECT_TRUE(pilot.HasRead("Repaired at Net Loft: armor, structure, heat, coolant and magazines (and 2 wingmen)"));
    EXPECT_EQ(friendly.Structure, friendly.MaxStructure);
    EXPECT_EQ(you.Mech.Heat.Heat, 0);
    EXPECT_EQ(gun.AmmoLeft, gun.Def.Ammo);

    goTo(-836, -270);
    pilot.Press("W", 3);
    EXPECT_TRUE(pilot.HasRead("(0 of 0 objectives, 500 pts)")) << pilot.Texts;

    // The next one wants its gates in order, and something done.
    const auto readAt = [&](float x, float z) {
        goTo(x, z);
        pilot.Press("", 1);
        return pilot.Texts;
    };
    EXPECT_EQ(readAt(-836, -152), "Gate 10 out of order: gate 9 is next\n");
    // The station's par of 60 s times the course's factor for wingmen of 0.8 makes 48.
    EXPECT_EQ(readAt(-804, -204), "Station 2/2: Shots (par 00:48)\n");
    EXPECT_FALSE(game.Round.Sides.IsHostileToPlayer("corvane")) << "the station's own sides";
    EXPECT_EQ(game.Round.Unfinished(), "course");
    // Gate 10 is now the next in order, but the dummy still stands, so the same place gives
    // another answer than before.
    EXPECT_EQ(readAt(-836, -152), "Finish the station's objectives before its end gate\n");
    game.Round.Range.PlaceBeforeNearestDummy(you, 20);
    pilot.Press("Mouse.Left", 1);
    // Landed holds the hits of the last press and Hits those since the station began. The two can
    // be compared because these are the first shots at this station.
    EXPECT_EQ(run.Runner.Hits, pilot.Landed);
    EXPECT_GT(pilot.Landed, 2);
    pilot.Press("F2");
    // AimPitchLeft is the turn still to be made, not the angle to reach. With the aim at 2 degrees
    // it becomes 3, and a second later he looks 5 degrees down.
    you.Controls.AimPitchLeft = 5 - pilot.Mech().AimPitch;
    pilot.Press("", 1);
    const int hits = run.Runner.Hits;
    pilot.Press("Mouse.Right", 1.5f);
    EXPECT_TRUE(pilot.Heard.contains("LaserFire"));
    EXPECT_EQ(run.Runner.Hits, hits + 1) << "a burn is one hit";
    const std::vector<std::string> targets{"Target dummy 200 m", "Guard"};
    EXPECT_TRUE(pilot.Press("Mouse.Left", 20, [&] { return run.Runner.Sections > 0; }));
    EXPECT_EQ(run.DestroyTargets(targets, game.Said), 1) << "one of them is already";

    // The last gate ends the course, and the mission with it. The result stays.
    const int points = 500 + 160 + 50 + 5 * run.Runner.Hits;
    EXPECT_EQ(readAt(-836, -152), fmt::format("Course complete: {} pts, rank D (a new best)\n", points));
    EXPECT_FALSE(run.JustFinished);
    EXPECT_EQ(mission.State.EndReason, MissionEnd::Complete);
    EXPECT_TRUE(mission.State.Tally.ObjectivesDone);
    CourseRecords records;
    // Reads the records from disk into a fresh object, which shows that the run was saved and not
    // just remembered.
    records.Load(CourseRecordsPath());
    ASSERT_TRUE(records.Find("barrels"));
    EXPECT_EQ(records.Find("barrels")->BestSeconds, run.Runner.CourseTime);
    // The course time includes the penalties: two barrels at 7 s are 14, and the shooting and
    // waiting took more than 20 besides.
    EXPECT_GT(run.Runner.CourseTime, 2 * 7 + 20);
    game.Round.LoadMap("ProvingGround");
    game.Round.Start(game.Said);
    EXPECT_FALSE(run.IsActive());
    EXPECT_EQ(run.Triggers.NextGate(), -1);
    EXPECT_TRUE(game.Round.Sides.IsHostileToPlayer("corvane")) << "as ever";
    ScriptedGame next(game.Options);
    EXPECT_EQ(next.Round.Course.Records, records);

    // Whoever is to survive and doesn't has lost.
    course.Stations = {{.Name = "Siege", .Par = 60}};
    course.Stations[0].Objectives = {{.Kind = ObjectiveKind::Survive, .Text = "Survive", .Seconds = 60}};
    const CourseRunner& siege = next.Round.Course.Runner;
    next.Round.Course.Runner.Load(course, next.Round.Course.Triggers);
    next.Step();
    next.Round.Mission.LaunchMission(true, next.Said);
    next.Step();
    EXPECT_EQ(siege.State, CourseRunnerState::Running);
    next.Round.You.Mech.Health.Destroyed = true;
    // A few steps have passed of the 60 seconds to survive, so it is the loss of the mech that
    // ends the run, not the clock.
    next.Step();
    EXPECT_EQ(siege.State, CourseRunnerState::Finished);
    EXPECT_EQ(next.Round.Course.Records.Find("barrels")->BestSeconds, records.Find("barrels")->BestSeconds)
        << "who lost set no time";
    // A record left behind would greet the next run of this test, which counts on its time being a
    // new best.
    std::filesystem::remove(CourseRecordsPath());
}

TEST(PlayedGame, AMissionIsWonAndThenLost) {
    GameOptions options = OnMap("ProvingGround", "KF-Modern");
    // With no start given the mission waits for its launch, so the briefing can be looked at
    // first.
    options.MissionStart = std::nullopt;
    options.Enemy = true;
    Pilot pilot(options);
    ScriptedGame& game = pilot.Game;
    MissionRun& mission = game.Round.Mission;
    int time = 0;
    // The same game is played three times, to see that nothing is carried over from a win to a
    // loss or back. It starts anew with the repair key after the first round and by a direct call
    // after the others.
    for (const bool wins : {true, false, true}) {
        // Also counts the rounds. The number picks the expected startup time and score below, so
        // the line is more than a label for failures.
        SCOPED_TRACE(++time);
        const EnemyMech& enemy = game.Round.Enemies.Lead();
        pilot.Press("W Mouse.Left", 2);
        EXPECT_EQ(mission.TakeMapRequest(), BriefingMode::Briefing);
        // Taking a request uses it up. The screen is asked for once, and not again until something
        // new calls for it.
        EXPECT_FALSE(mission.TakeMapRequest());
        EXPECT_EQ(pilot.Speed(), 0) << "his mech is still dark";
        const MissionRun::BriefingText briefing = mission.WriteBriefing();
        EXPECT_EQ(briefing.Orders.size(), 3u);
        EXPECT_EQ(std::ranges::count_if(briefing.Orders, [](const auto& line) { return line.starts_with("- "); }), 2);
        EXPECT_TRUE(briefing.Squad.front().starts_with("YOU  Cyclops  Machine Gun"));
        EXPECT_TRUE(briefing.Squad.back().starts_with("ORDERS  "));
        EXPECT_FALSE(pilot.Heard.contains("CannonFire"));
        EXPECT_TRUE(mission.Sightings.Entries().empty());
        mission.LaunchMission(false, game.Said);
        EXPECT_TRUE(game.Said.Status.starts_with("Mission launched: OBJECTIVE  Destroy the enemy mechs (1 of 1 left)"));
        EXPECT_EQ(std::ranges::count_if(game.Round.Wingmen.Squad.Members,
                                        [](const auto& member) { return member->Mech.CanFight(); }),
                  2);
        const float start = game.Clock;
        EXPECT_TRUE(pilot.Press("W", 30, [&] { return pilot.Speed() > 1; }));
        // Measured from the launch, with W held, to the first real movement: 7.3 s in the first
        // round and 3.6 s in the later ones, give or take 0.2.
        EXPECT_NEAR(game.Clock - start, time == 1 ? 7.3f : 3.6f, 0.2f) << "the second time he knows it";
        EXPECT_EQ(game.Round.Unfinished(), "mission");
        EXPECT_FALSE(mission.TakeMapRequest());
        pilot.Press("N");
        EXPECT_EQ(mission.TakeMapRequest(), BriefingMode::Map);
        pilot.Press("Enter");
        EXPECT_TRUE(pilot.HasRead("Battle code: nothing is holding")) << pilot.Texts;
        if (wins) {
            const DirectX::XMFLOAT3 at = enemy.Controller.State().Position;
            // Puts him 40 m short of the enemy and facing it, so the fight doesn't hang on finding
            // the way there.
            pilot.You.Mech.PlaceAt({at.x, 0, at.z - 40}, 0);
            EXPECT_TRUE(pilot.Press("Mouse.Left Mouse.Right", 120, [&] { return !enemy.CanFight(); }));
            EXPECT_FALSE(mission.Sightings.Entries().empty());
        } else {
            pilot.TakeHit(5000);
            const Hit chest{.TargetId = kFirstWingmanId, .Section = MechSection::CenterTorso};
            // One wingman falls along with the leader. The debrief below counts both: 500 and 1000
            // make the total of -1500.
            game.Round.Field.Strike({.Where = chest, .Damage = 5000, .Attacker = kFirstEnemyId}, game.Said);
        }
        // Everybody is in the picture.
        Engine::SceneView view;
        game.Round.AppendDraws(view, true);
        for (const Fighter& fighter : game.Round.Field.Fighters())
            EXPECT_TRUE(std::ranges::any_of(view.Items, [&](const auto& part) {
                // The fourth row of a part's matrix holds its place in the world. Height is left
                // out, so a fighter counts as drawn if some part of the picture lies within 3 m of
                // it on the ground.
                return GroundDistance({part.World(3, 0), 0, part.World(3, 2)}, fighter.Position()) < 3;
            })) << fighter.Name;
        EXPECT_TRUE(pilot.Press("", 5, [&] { return mission.TakeEnd(); }));
        EXPECT_EQ(mission.TakeMapRequest(), BriefingMode::Debrief);
        // The first time the enemy hears of the pilot when his shells are on their way.
        const std::string won =
            fmt::format(R"(MISSION COMPLETE
[done] Destroy the enemy mechs
[done] Survive until the timer runs out
Kills, target {}
No-loss bonus +1000
Objective bonus +3000
TOTAL {}
RANK B
)",
                        time == 1 ? "unaware (blue) x1 +300" : "engaged (red) x1 +100", time == 1 ? 4300 : 4100);
        // The totals add up from the rows above them: 300 + 1000 + 3000 = 4300 in the first round,
        // and 100 + 1000 + 3000 = 4100 in the third, when the enemy already knew of him.
        EXPECT_EQ(JoinRows(mission.State.DebriefLines(mission.Tuning)), wins ? won : R"(MECH DESTROYED
[failed] Destroy the enemy mechs
[failed] Survive until the timer runs out
Wingmen lost x1 -500
Leader lost -1000
TOTAL -1500
RANK E
)");
        EXPECT_EQ(game.Round.Unfinished(), "");
        if (time == 1) {
            MechHealth& friendly = game.Round.Wingmen.Squad.Members[0]->Mech.Health;
            friendly.DamageStructure(MechSection::LeftArm, 10);
            pilot.Press("F7");
            EXPECT_EQ(friendly.Structure, friendly.MaxStructure);
            const WeaponMount& gun = pilot.You.Mech.Weapons.Mounts[0];
            EXPECT_EQ(gun.Loaded, gun.Def.Magazine);
        } else {
            game.Round.Start(game.Said);
            pilot.You.Rearm(game.Round.Field);
        }
    }

    // Other controls know of no missions.
    pilot.Press("");
    EXPECT_TRUE(mission.IsActive());
    pilot.You.SwitchControlProfile(pilot.You.Controls.Profiles.Find("Classic"), game.Input, true, game.Round.Field);
    pilot.Press("W", 3);
    EXPECT_FALSE(mission.IsActive() || mission.TakeMapRequest());
    // Three seconds are less than the shortest startup after a launch, 3.6 s. He can move by now
    // only if his reactor was running from the switch on.
    EXPECT_GT(pilot.Speed(), 1) << "and his reactor runs";
}

TEST(PlayedGame, AKyrellPilotLocksStrikesAndBashes) {
    Pilot pilot(OnMap("ProvingGround", "KF-Modern"));
    ScriptedGame& game = pilot.Game;
    Player& you = pilot.You;
    const KyrellLockState& lock = you.Targeting.Lock;
    // Puts him before the nearest dummy and turns the aim by what is missing to the wanted angle.
    // The second that follows lets the aim arrive and the lock settle.
    const auto goBeforeDummy = [&](float metres, float degreesDown) {
        game.Round.Range.PlaceBeforeNearestDummy(you, metres);
        you.Controls.AimPitchLeft = degreesDown - pilot.Mech().AimPitch;
        pilot.Press("", 1);
    };
    // Gives the degrees that a movement of the mouse turns the sight. The half second without
    // movement lets the aim come to rest, so that the whole turn is measured.
    const auto turn = [&](float counts) {
        const float before = pilot.Mech().SightHeading;
        Engine::InputState mouse;
        mouse.MouseX = counts;
        pilot.Press(mouse, 0.2f);
        pilot.Press("", 0.5f);
        return pilot.Mech().SightHeading - before;
    };

    // The sight locks whom it rests on. That slows the aim, and steadies the guns of a mech that stands.
    you.Mech.PlaceAt({0, 0, -650}, 180);
    pilot.Press("", 1);
    EXPECT_FALSE(lock.Locked);
    // The measure for the turns below, taken with nobody under the sight. If it were 10 degrees, a
    // locked sight would have to turn less than 6, double sensitivity more than 11, and the zoomed
    // view less than 3.
    const float counts = 5, free = turn(counts);
    goBeforeDummy(60, 5);
    ASSERT_TRUE(lock.Locked);
    EXPECT_EQ(lock.Locked->Label, "DUMMY 1");
    EXPECT_TRUE(lock.LeadValid);
    EXPECT_LT(turn(counts), 0.6f * free);
    // Turns back by as much, so that the sight rests on the dummy again and the next turn is
    // measured under the same lock.
    turn(-counts);
    EXPECT_GT(turn(1), 0.08f * free) << "a slow hand still turns him";
    turn(-1);
    game.Settings.Options.Camera.MouseSensitivity = 2;
    EXPECT_GT(turn(counts), 1.1f * free);
    turn(-counts);
    game.Settings.Options.Camera.MouseSensitivity = 1;
    game.ZoomLevel = 2;
    EXPECT_LT(turn(counts), 0.3f * free) << "a zoomed view aims finer";
    game.ZoomLevel = 0;
    for (const bool inverted : {false, true}) {
        game.Settings.Options.Camera.InvertMouse = inverted;
        const float before = pilot.Mech().AimPitch;
        Engine::InputState mouse;
        mouse.MouseY = 20;
        pilot.Press(mouse, 0.1f);
        // A larger AimPitch looks further down. Moving the mouse by the same 20 counts must make
        // it smaller in the inverted round and not in the other.
        EXPECT_EQ(pilot.Mech().AimPitch < before, inverted);
    }
    game.Settings.Options.Camera.InvertMouse = false;
    goBeforeDummy(60, 5);
    const float steady = you.Mech.Weapons.SpreadScale;
    EXPECT_LT(steady, 1);
    pilot.Press("W Shift", 1);
    EXPECT_GT(you.Mech.Weapons.SpreadScale, steady);

    // Near enough, the trigger strikes, and the mech steps up to its target.
    goBeforeDummy(0, 15);
    // A copy, as the mech's own position moves on while it strikes.
    const DirectX::XMFLOAT3 from = pilot.Mech().Position;
    pilot.Press("Mouse.Left", 1.5f);
    EXPECT_TRUE(pilot.HasRead("Heat Axe hit dummy 1")) << pilot.Texts;
    EXPECT_GT(GroundDistance(pilot.Mech().Position, from), 1);
    goBeforeDummy(60, 5);
    pilot.Press("E");
    EXPECT_NE(lock.Locked->Label, "DUMMY 1") << "on to the next";

    // Taps and holds.
    const auto tap = [&](const char* key) {
        pilot.Press(key);
        pilot.Press("");
        return pilot.Texts;
    };
    const auto hold = [&](const char* key) {
        pilot.Press(key, 0.5f);
        // Kept before the release clears it. So a hold has to answer while the key is still down,
        // which sets it apart from a tap.
        const std::string texts = pilot.Texts;
        pilot.Press("");
        return texts;
    };
    EXPECT_EQ(tap("T"), "Sensors: THERMAL 350 m\n");
    EXPECT_EQ(tap("T"), "Sensors: SONAR 1500 m\n");
    EXPECT_EQ(hold("T"), "Sensor sensitivity: HIGH (x1.3)\n");
    EXPECT_EQ(tap("Y"), "Smoke: a 30 m cloud for 20 s\n");
    EXPECT_EQ(you.Targeting.Sensors.SmokeClouds.size(), 1u);
    EXPECT_TRUE(pilot.Worked.contains("SupportItem"));
    EXPECT_EQ(hold("Y"), "Support item: SENSOR BOOSTER x1\n");
    EXPECT_EQ(tap("Y"), "Sensor booster: SONAR +30% for 60 s\n");
    // The cloud lasts 20 s and was laid several steps ago, so another 20 outlast it.
    pilot.Press("", 20);
    EXPECT_TRUE(you.Targeting.Sensors.SmokeClouds.empty());

    // A shield at the head of a boost.
    goBeforeDummy(14, 0);
    pilot.Press("W Space F", 2);
    EXPECT_TRUE(pilot.HasRead("Shoulder Shield bash hit dummy")) << pilot.Texts;
    EXPECT_TRUE(pilot.Heard.contains("ShieldBash"));
    EXPECT_GT(pilot.Shaken, 0.6f);
    EXPECT_EQ(pilot.Landed, 1);
    const WeaponMount& shield = you.Mech.Weapons.Mounts.back();
    EXPECT_LT(shield.ShieldHealth, shield.Def.ShieldArmor);

    // The grenade has a key of its own.
    const int grenades = you.Mech.Weapons.Mounts[3].AmmoLeft;
    pilot.Press("B", 1);
    EXPECT_LT(you.Mech.Weapons.Mounts[3].AmmoLeft, grenades);

    // Who wants to fire only at what he has locked.
    game.Settings.Options.Gameplay.FireOnlyWhenLocked = 1;
    // Far off and looking away from the dummies, so the sight has nobody to lock.
    you.Mech.PlaceAt({0, 0, -650}, 180);
    pilot.Press("", 4);
    EXPECT_FALSE(lock.Locked);
    for (const bool only : {true, false}) {
        game.Settings.Options.Gameplay.FireOnlyWhenLocked = only ? 1 : 2;
        pilot.Press("Mouse.Left", 1);
        EXPECT_EQ(pilot.Heard.contains("CannonFire"), !only);
    }

    // Who hasn't noticed him suffers twice. A wall stops his shots.
    const TargetDummy& dummy = game.Round.Range.Dummies.Dummies[1];
    const DirectX::XMFLOAT3 at = dummy.Controller.State().Position;
    you.Mech.PlaceAt({at.x, 0, at.z - 30}, 0);
    pilot.Press("", 1);
    const float whole = StrengthOf(dummy.Health);
    // Ends with the first shell that does damage. A second one would spoil the exact comparison
    // with twice the damage of a single shot.
    EXPECT_TRUE(pilot.Press("Mouse.Left", 1, [&] { return StrengthOf(dummy.Health) < whole; }));
    EXPECT_EQ(whole - StrengthOf(dummy.Health), 2 * you.Mech.Weapons.Mounts[0].Def.Damage);
    // The newest line stands at the front of the log. Earlier hits in this test came from other
    // distances.
    EXPECT_NEAR(game.Round.Range.Record.Log.Lines.front().Distance, 30, 5);
    const std::vector<Aabb>& obstacles = game.Round.Field.World.Obstacles;
    // Looks for a box that reaches the ground, is higher than 15 m and wider than 8 m. He can
    // neither shoot over it nor slip past it from the middle.
    const auto wall = std::ranges::find_if(
        obstacles, [](const Aabb& box) { return box.Min.y < 1 && box.Max.y > 15 && box.Max.x - box.Min.x > 8; });
    ASSERT_NE(wall, obstacles.end());
    // Stands at the middle of the wall's width, 15 m before its near side. For a wall from x 10 to
    // 30 that is x 20.
    const auto goBeforeWall = [&] { you.Mech.PlaceAt({(wall->Min.x + wall->Max.x) / 2, 0, wall->Min.z - 15}, 0); };
    goBeforeWall();
    EXPECT_TRUE(pilot.Press("W Space F", 3, [&] { return pilot.Heard.contains("ShieldBash"); }));
    EXPECT_GT(pilot.Mech().StaggerTimer, 0) << "a wall gives nothing back but the blow";
    EXPECT_FALSE(IsStriking(you)) << "the key that rams doesn't strike";
    // Gives the stagger from the blow time to pass, so that it doesn't get into the shooting that
    // follows.
    pilot.Press("", 3);
    goBeforeWall();
    pilot.Press("Mouse.Left", 1);
    EXPECT_NEAR(you.AimPoint.z, wall->Min.z, 0.5f);
    EXPECT_TRUE(pilot.Heard.contains("ImpactShellGround"));
    Engine::SceneView view;
    game.Round.AppendDraws(view, true);
    EXPECT_TRUE(std::ranges::any_of(view.Particles, [&](const auto& particle) {
        return GroundDistance(particle.Position, you.AimPoint) < 5;
    })) << "where his shots strike";
    you.Mech.Sight.Lock = false;
    goBeforeDummy(60, 5);
    pilot.Press("E");
    EXPECT_FALSE(lock.Locked) << "without the camera that aims";

    // The same mech carries less under the Classic controls.
    you.Mech.ClassChosen = true;
    const std::size_t weapons = you.Mech.Weapons.Mounts.size();
    you.SwitchControlProfile(you.Controls.Profiles.Find("Classic"), game.Input, true, game.Round.Field);
    EXPECT_LT(you.Mech.Weapons.Mounts.size(), weapons);

    // Where other cameras stand in for a lost one, whoever is in the picture ahead can be locked.
    you.SwitchControlProfile(you.Controls.Profiles.Find("KF-Modern"), game.Input, true, game.Round.Field);
    you.SetMechClass(you.Mech.FindClass("Paragon"), game.Round.Field);
    const CockpitDef& cockpit = CockpitFor("Paragon");
    CameraHealth cameras;
    cameras.Reset(cockpit);
    cameras.SetHealth(cockpit.FirstMainCamera()->Id, 0);
    // The mech gets a pointer to this local, so the cameras have to live on through the presses
    // below.
    you.Mech.CameraStates = &cameras;
    // The aiming camera was switched off further up. Left so, it would prevent the lock for a
    // reason that has nothing to do with the cockpit.
    you.Mech.Sight.Lock = true;
    goBeforeDummy(60, 5);
    EXPECT_TRUE(lock.Locked);
    you.Mech.Heat.Startup.GoDark(true);
    pilot.Press("");
    EXPECT_FALSE(lock.Locked) << "a dark mech sees nobody";
}
