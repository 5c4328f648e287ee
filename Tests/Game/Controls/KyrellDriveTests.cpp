/*
 * Drives both variants of the Kyrell model through a Rig and compares distances, speeds, headings
 * and times with figures worked out by hand. Tests hold keys or sticks for a time, let go, then
 * read the mech's state, the model's current action and the reason for its last refusal. Many
 * times are a boost's 0.12 s of ignition plus the burn that is meant. Since a drive's state
 * carries over, a test that needs a clean start builds another Rig.
 */
#include "Rig.h"

#include "Game/Mech/ChangeMech.h"

namespace {

// Rig takes pad buttons as a mask, so the button's index becomes a bit.
constexpr std::uint32_t kLeftShoulder = 1u << Engine::PadLeftShoulder;

// How far the sight is ahead of the legs, wrapped so that 179 against -175 gives -6 and not 354.
float Lead(const Rig& rig) {
    return Wrap180(rig.Mech.State().SightHeading - rig.Mech.State().LegHeading);
}

/// How far a boost of some length carries.
DirectX::XMFLOAT3 Boost(const char* keys, float burn) {
    // The mech starts at the origin, so its final position is the distance. A burn of 0 means a
    // press of one frame; others get 0.12 s on top, because ignition comes before the burn.
    Rig rig("KF-Modern");
    if (burn <= 0)
        rig.Step({.Keys = keys});
    else
        rig.Run(burn + 0.12f, {.Keys = keys});
    // The glide counts towards the distance, so the mech comes to rest before it is measured.
    rig.Run(3);
    return rig.Mech.State().Position;
}

} // namespace

TEST(KyrellFaithful, WalksRunsStrafesAndBacksteps) {
    Rig rig("KF-Faithful");
    const float top = rig.Mech.State().TopSpeed(), walk = top * 0.5f;
    rig.Run(1.5f, {.Keys = "W"});
    // Speed builds up over seconds: after 1.5 s it is still short of 95 percent of a walk, and
    // after 6 s it is within 3 percent.
    EXPECT_LT(rig.Mech.State().Speed, 0.95f * walk);
    rig.Run(4.5f, {.Keys = "W"});
    EXPECT_NEAR(rig.Mech.State().Speed, walk, walk * 0.03f);
    EXPECT_EQ(ThrottleDetentName(rig.Mech.State()), "");
    // Requests are those of the last frame, so this is read while the walk still goes on. Running
    // doubles the value.
    EXPECT_EQ(rig.Requests.Detectability, 1);
    rig.Run(5, {.Keys = "W Shift"});
    EXPECT_NEAR(rig.Mech.State().Speed, top, top * 0.02f);
    EXPECT_EQ(rig.Requests.Detectability, 2);
    rig.Run(3);
    EXPECT_EQ(rig.Mech.State().Speed, 0);
    rig.Run(4, {.Keys = "A"});
    EXPECT_NEAR(rig.Mech.State().LateralSpeed, -walk * 0.6f, 0.05f);
    rig.Run(3);
    rig.Run(4, {.Keys = "S"});
    EXPECT_NEAR(rig.Mech.State().Speed, -walk * 0.4f, 0.05f);
    // Strafing and backing move the mech without turning it, so the legs still point where they
    // started.
    EXPECT_EQ(rig.Mech.State().LegHeading, 0);
}

TEST(KyrellFaithful, TheBodyFollowsTheSightAsOne) {
    Rig rig("KF-Faithful");
    rig.Run(1, {.RightX = 1});
    EXPECT_NEAR(rig.Mech.State().SightHeading, 90, 2);
    // The stick is let go, so the sight stays near 90 while the legs come after it: about 50
    // degrees after two seconds, and the remaining 40 within the next three.
    rig.Run(1);
    EXPECT_NEAR(rig.Mech.State().LegHeading, 50, 4);
    // The torso is locked to the legs in this variant, so the two match exactly and not just
    // nearly.
    EXPECT_EQ(rig.Mech.State().TorsoHeading, rig.Mech.State().LegHeading);
    rig.Run(3);
    EXPECT_LT(std::abs(Lead(rig)), 1.5f);
    EXPECT_NEAR(rig.Camera.Follow.Yaw, rig.Mech.State().SightHeading, 1);
    EXPECT_NEAR(rig.Camera.EffectiveFov(), 60, 0.05f);
}

TEST(KyrellFaithful, VernierHopsBackAndCoolsDown) {
    Rig rig("KF-Faithful");
    // D is held as well, yet the hop goes 8 m backwards.
    rig.Step({.Keys = "D Space"});
    EXPECT_EQ(rig.Kyrell->Action(), KyrellAction::Balance);
    // Two frames past 0.8 s, so that rounding to whole frames can't leave the hop unfinished.
    rig.Run(0.3f + 0.5f + 2 / 60.0f);
    EXPECT_NEAR(rig.Mech.State().Position.z, -8, 0.1f);
    EXPECT_EQ(rig.Kyrell->Action(), KyrellAction::Recovery);
    rig.Run(0.7f);
    rig.Step({.Keys = "Space"});
    EXPECT_EQ(rig.Kyrell->Moves().Refusal, "cooldown");
    // The refusal is cleared in time, without another press of the key.
    rig.Run(1.1f);
    EXPECT_EQ(rig.Kyrell->Moves().Refusal, "");
    EXPECT_FALSE(rig.Mech.State().Airborne);
}

TEST(KyrellModern, TheTorsoLeadsTheBody) {
    Rig rig("KF-Modern");
    rig.Run(1, {.RightX = 1});
    // The legs lag in this variant, but the torso may twist ahead of them, so part of the turn
    // shows here before the body has made it.
    const float twist = Wrap180(rig.Mech.State().TorsoHeading - rig.Mech.State().LegHeading);
    EXPECT_GT(twist, 10);
    EXPECT_NEAR(rig.Mech.State().LegHeading, 25 * 1.5f, 6);
    rig.Run(4);
    EXPECT_LT(std::abs(Wrap180(rig.Mech.State().TorsoHeading - rig.Mech.State().LegHeading)), 1.5f);
}

TEST(KyrellModern, BoostsGoAsFarAsThePhysicsSay) {
    // The burn time adds plain distance once top speed is reached: from 0.5 s to 1.5 s is one more
    // second at 16 m/s, which is 25.96 - 9.96.
    const float tap = Boost("W Space", 0).z, half = Boost("W Space", 0.5f).z, longer = Boost("W Space", 1.5f).z;
    // v = 16 m/s after 0.356 s at 45 m/s², then a glide of 0.3 s.
    EXPECT_NEAR(tap, 2.53f, 0.25f);
    // Speeding up covers 16 * 0.356 / 2 = 2.84 m, the other 0.144 s at 16 m/s give 2.3 m and the
    // glide 16 * 0.3 = 4.8 m, together about 9.96.
    EXPECT_NEAR(half, 9.96f, 1);
    EXPECT_NEAR(longer, 25.96f, 2.6f);
    const DirectX::XMFLOAT3 right = Boost("D Space", 0.5f), back = Boost("S Space", 0.5f);
    // A sideways boost carries three quarters as far, about 7.5 m, while a backward one loses
    // nothing.
    EXPECT_NEAR(right.x, half * 0.75f, half * 0.05f);
    EXPECT_NEAR(right.z, 0, 0.1f);
    EXPECT_NEAR(-back.z, half, half * 0.05f);
}

TEST(KyrellModern, AHeldBoostIsSteeredGlidesAndRecovers) {
    Rig rig("KF-Modern");
    rig.Run(0.72f, {.Keys = "W Space"});
    EXPECT_EQ(rig.Kyrell->Action(), KyrellAction::Boost);
    // A boost moves the mech through its drift velocity; the walking speed stays at 0 meanwhile.
    EXPECT_EQ(rig.Mech.State().Speed, 0);
    rig.Run(1.2f, {.Keys = "D Space"});
    // X comes first in atan2 because headings are measured from +Z towards +X. A quarter turn of
    // the drift from W to D is therefore 90.
    EXPECT_NEAR(std::atan2(rig.Mech.State().DriftVelocity.X, rig.Mech.State().DriftVelocity.Z) * kDegreesPerRadian, 90,
                8);
    EXPECT_NEAR(rig.MaxThrust, 16, 0.5f);
    const float speed = rig.Mech.State().DriftSpeed();
    rig.Step();
    EXPECT_EQ(rig.Kyrell->Action(), KyrellAction::Recovery);
    rig.Run(0.3f);
    // The glide fades by a factor of e every 0.3 s, so 12 m/s would be down to about 4.4 here.
    EXPECT_NEAR(rig.Mech.State().DriftSpeed(), speed / 2.718f, speed * 0.04f);
    rig.Run(0.5f);
    EXPECT_EQ(rig.Kyrell->Action(), KyrellAction::Free);
}

TEST(KyrellModern, DoublePushesBurnOnceAndMustAgree) {
    Rig rig("KF-Modern");
    rig.Run(0.1f, {.Keys = "W"});
    rig.Run(0.1f);
    // W followed by D is no double push, since the directions differ. This first D can still open
    // a pair with the one below.
    rig.Run(0.1f, {.Keys = "D"});
    EXPECT_EQ(rig.Kyrell->Action(), KyrellAction::Free);
    rig.Run(0.1f);
    rig.Step({.Keys = "D"});
    EXPECT_EQ(rig.Kyrell->Action(), KyrellAction::BoostIgnition);
    EXPECT_GT(rig.Kyrell->Moves().Boost.Side, 0.99f);
    // D stays down for 1.1 s, but a boost from a double push burns for 0.4 s however long the key
    // is held.
    rig.Run(1.1f, {.Keys = "D"});
    EXPECT_NEAR(rig.Kyrell->Moves().Boost.Time, 0.4f, 0.017f);

    // An empty gauge locks the double push out; the button's boost goes by heat alone.
    Rig empty("KF-Modern");
    // At this price one dash takes the whole gauge, so the first double push below succeeds and
    // leaves it empty.
    empty.Kyrell->Tuning().ThrusterDashCost = 100;
    for (int push = 0; push < 2; ++push) {
        // Letting the stick go first makes each push a new one; otherwise both would run together
        // into a single hold.
        empty.Run(0.1f);
        empty.Run(0.1f, {.LeftY = 1});
    }
    EXPECT_TRUE(empty.Kyrell->Moves().Thrusters.IsLockedOut());
    EXPECT_NEAR(empty.Kyrell->Moves().Thrusters.Gauge, 0, 0.001f);
    empty.Run(1.5f);
    for (int push = 0; push < 2; ++push) {
        empty.Run(0.1f);
        empty.Run(0.1f, {.LeftY = 1});
    }
    EXPECT_EQ(empty.Kyrell->Moves().Refusal, "lockout");
    empty.Run(0.1f);
    // The same empty gauge doesn't stop a boost from the button, which ignites at once.
    empty.Step({.Keys = "D Space"});
    EXPECT_EQ(empty.Kyrell->Action(), KyrellAction::BoostIgnition);
}

TEST(KyrellModern, ARunTakesTheBoostOver) {
    Rig rig("KF-Modern");
    rig.Run(5, {.Keys = "W Shift"});
    // 0.12 s of ignition and half a second of burn, with the run held all the way through.
    rig.Run(0.62f, {.Keys = "W Shift Space"});
    // Starts above any speed the mech reaches, so the first frame replaces it.
    float slowest = 100;
    for (int frame = 0; frame < 54; ++frame) {
        rig.Step({.Keys = "W Shift"});
        EXPECT_NE(rig.Kyrell->Action(), KyrellAction::Recovery);
        slowest = std::min(slowest, rig.Mech.State().Velocity().Z);
        // About half a second after Space is let go the hand-off is still under way; by the end of
        // the 54 frames, 0.9 s, it has run out.
        if (frame == 30) {
            EXPECT_GT(rig.Kyrell->Moves().HandOffLeft, 0);
        }
    }
    EXPECT_EQ(rig.Kyrell->Moves().HandOffLeft, 0) << "then it is a run like any other";
    EXPECT_EQ(rig.Kyrell->Moves().HandOffs, 1);
    EXPECT_GE(slowest, 0.98f * rig.Mech.State().TopSpeed());

    // Walking is not enough: without Shift the same boost ends in the usual recovery.
    Rig walking("KF-Modern");
    walking.Run(3, {.Keys = "W"});
    walking.Run(0.62f, {.Keys = "W Space"});
    walking.Run(0.1f, {.Keys = "W"});
    EXPECT_EQ(walking.Kyrell->Action(), KyrellAction::Recovery);
    EXPECT_EQ(walking.Kyrell->Moves().HandOffs, 0);
}

TEST(KyrellModern, LongBurnsOverheatAndSputter) {
    Rig rig("KF-Modern");
    // Three seconds of burn after the ignition are enough to fill the heat and shut the mech down.
    rig.Run(3.12f, {.Keys = "W Space"});
    EXPECT_GE(rig.MaxHeat, 99);
    EXPECT_EQ(rig.Mech.State().Stance, MechStance::PoweredDown);
    EXPECT_NE(rig.Kyrell->Action(), KyrellAction::Boost);
    rig.Run(1);
    rig.Step({.Keys = "Space"});
    EXPECT_EQ(rig.Kyrell->Moves().Refusal, "shut down");

    // The loss sets in between 84 and 86 of heat. Above it the top boost speed is 0.6 of 16, or
    // 9.6 m/s.
    for (const auto& [heat, top] : {std::pair{86.0f, 9.6f}, std::pair{84.0f, 16.0f}}) {
        Rig hot("KF-Modern");
        // Only the model reads the forced value, so it stays put during the burn while the mech's
        // real heat goes its own way.
        hot.ForcedHeat = heat;
        hot.Run(1.62f, {.Keys = "W Space"});
        EXPECT_NEAR(hot.MaxThrust, top, top * 0.03f);
    }

    // Feathered, the same thrusters stay cool.
    Rig feathered("KF-Modern");
    for (int burst = 0; burst < 9; ++burst) {
        feathered.Run(0.3f, {.Keys = "W Space"});
        feathered.Run(0.3f);
    }
    EXPECT_LT(feathered.MaxHeat, 30);
    EXPECT_GT(feathered.Mech.State().Position.z, 20);
}

TEST(KyrellModern, JumpsClimbWithTheHoldAndLandHard) {
    Rig full("KF-Modern");
    // Space without a direction jumps instead of boosting.
    full.Run(1.65f, {.Keys = "Space"});
    full.RunToLanding();
    EXPECT_NEAR(full.Mech.State().LastRise, 10.5f, 0.5f);
    EXPECT_NEAR(full.Mech.State().LastFlightSeconds, 3.4f, 0.15f);
    // RunToLanding stops on the frame of the landing, so its two footsteps are still listed.
    EXPECT_EQ(full.Mech.State().Footsteps.size(), 2u);
    full.Step();
    EXPECT_TRUE(full.Kyrell->Moves().InLandingRecovery());
    EXPECT_NEAR(full.Kyrell->Moves().LastLandingRecovery, 0.86f, 0.05f);
    // A shorter fall costs less time: a landing value of 8 gives 0.5 s and one of 2 gives 0.2 s.
    EXPECT_NEAR(LandingRecoverySeconds(full.Kyrell->Tuning(), 8, 75, false), 0.5f, 0.005f);
    EXPECT_NEAR(LandingRecoverySeconds(full.Kyrell->Tuning(), 2, 75, false), 0.2f, 0.005f);

    Rig tap("KF-Modern");
    tap.Step({.Keys = "Space"});
    tap.RunToLanding();
    EXPECT_GT(tap.Mech.State().LastRise, 1.6f);

    // A burn against the fall lands softly.
    Rig soft("KF-Modern");
    // Falls freely until it is below 7 m on the way down, then holds Space again to brake.
    soft.Run(1.65f, {.Keys = "Space"});
    while (soft.Mech.State().VerticalSpeed > 0 || soft.Mech.State().Position.y > 7) soft.Step();
    soft.RunToLanding({.Keys = "Space"});
    EXPECT_LT(soft.Mech.State().LandingSpeed, 3);

    // This class answers the same key with a boost, where the Medium one leaves the ground.
    Rig bulwark("KF-Modern", StandardClass("Bulwark"));
    bulwark.Step({.Keys = "Space"});
    EXPECT_EQ(bulwark.Kyrell->Action(), KyrellAction::BoostIgnition);
}

TEST(KyrellModern, StepsOutOfALandingOnlyAtOnce) {
    for (const bool soon : {true, false}) {
        Rig rig("KF-Modern");
        rig.Run(1.65f, {.Keys = "Space"});
        rig.RunToLanding();
        // Both moments lie inside the landing's recovery, so only the time since touching down
        // decides whether the step is allowed.
        rig.Run(soon ? 0.1f : 0.4f);
        rig.Step({.Keys = "D Space"});
        EXPECT_EQ(rig.Kyrell->Action(), soon ? KyrellAction::BoostIgnition : KyrellAction::Recovery);
        EXPECT_EQ(rig.Kyrell->Moves().StepOuts, soon ? 1 : 0);
        EXPECT_EQ(rig.Kyrell->Moves().Refusal, soon ? "" : "busy");
    }
}

TEST(KyrellModern, LandsOnRoofsAndWalksOffThem) {
    Rig rig("KF-Modern");
    // The roof is 5 m up and begins 8 m ahead. The jump goes straight up first, and W carries the
    // mech over it in the air.
    rig.Obstacles = {{{-10, 0, 8}, {10, 5, 22}}};
    rig.Run(1.15f, {.Keys = "Space"});
    rig.RunToLanding({.Keys = "W"});
    EXPECT_NEAR(rig.Mech.State().Position.y, 5, 0.001f);
    // Waits out the landing's recovery, and shows that standing on the roof doesn't let the mech
    // sink.
    rig.Run(1.5f);
    EXPECT_NEAR(rig.Mech.State().Position.y, 5, 0.001f);
    rig.RunToLanding({.Keys = "W"});
    EXPECT_EQ(rig.Mech.State().Position.y, 0);
    EXPECT_NEAR(rig.Mech.State().LandingDrop, 5, 0.1f);
}

TEST(KyrellModern, TheShieldBashArmsAndRecovers) {
    const std::uint32_t melee = 1u << Engine::PadRightShoulder;
    Rig rig("KF-Modern");
    rig.CanBash = true;
    rig.Step({.Keys = "W Space", .PadButtons = melee});
    rig.Run(0.4f, {.Keys = "W Space"});
    EXPECT_TRUE(rig.AskedBash);
    // The Rig gives the shield a lead angle of 90, so the torso turns that far left to bring it
    // forward while the sight stays on the line of travel.
    EXPECT_NEAR(Wrap180(rig.Mech.State().TorsoHeading - rig.Mech.State().LegHeading), -90, 1);
    EXPECT_LT(std::abs(Lead(rig)), 1);
    rig.Step();
    const float missed = rig.Kyrell->Moves().ActionLength;
    // A miss costs 0.25 s on top of the usual recovery. After 0.3 s of burn that is 0.15 + 0.09 +
    // 0.25 = 0.49 s; from 1.5 s of burn on, the cap holds it at 0.85.
    EXPECT_NEAR(missed, std::min(0.6f, 0.15f + 0.3f * rig.Kyrell->Moves().Boost.Time) + 0.25f, 0.001f);
    rig.Run(missed + 0.1f);
    EXPECT_EQ(rig.Kyrell->Moves().Bash.Misses, 1);

    rig.Step({.Keys = "W Space", .PadButtons = melee});
    rig.Run(0.2f, {.Keys = "W Space"});
    // Stands for the contact, which nothing in the Rig would report. It must come during the burn,
    // and it counts as a hit with a short recovery rather than as a miss.
    rig.Kyrell->Moves().EndBoostOnBash();
    EXPECT_NEAR(rig.Kyrell->Moves().ActionLength, 0.35f, 0.001f);
    rig.Run(1);
    EXPECT_EQ(rig.Kyrell->Moves().Bash.Misses, 1);
    EXPECT_EQ(rig.Kyrell->Moves().Bash.Hits, 1);

    // A shield that can bash changes nothing in this variant.
    Rig faithful("KF-Faithful");
    faithful.CanBash = true;
    faithful.Run(0.5f, {.Keys = "W Space", .PadButtons = melee});
    EXPECT_FALSE(faithful.AskedBash);
}

TEST(KyrellControls, DiagonalsAreNeverFaster) {
    for (const char* profile : {"KF-Faithful", "KF-Modern"}) {
        SCOPED_TRACE(profile);
        const auto speed = [profile](const Held& held) {
            Rig rig(profile);
            rig.Run(6, held);
            return std::hypot(rig.Mech.State().Speed, rig.Mech.State().LateralSpeed);
        };
        const float straight = speed({.Keys = "W"}), diagonal = speed({.Keys = "W D"});
        // Strafing reaches 0.6 of the forward speed, and 0.36 is its square. Half of each square
        // gives sqrt(0.68), about 0.82 of the straight walk.
        EXPECT_NEAR(diagonal, straight * std::sqrt((0.36f + 1) / 2), straight * 0.03f);
        EXPECT_NEAR(speed({.LeftX = 0.71f, .LeftY = 0.71f}), diagonal, diagonal * 0.02f);
        // A stick pushed into the corner has a length of 1.41 but is no faster than one at 0.71
        // each way, whose length is about 1.
        EXPECT_NEAR(speed({.LeftX = 1, .LeftY = 1}), diagonal, diagonal * 0.02f);
        EXPECT_LE(speed({.LeftX = 1, .LeftY = 1, .PadButtons = kLeftShoulder}), speed({.Keys = "W Shift"}) * 1.02f);
    }
}

TEST(KyrellControls, OnlyTheStickStrugglesInAClaw) {
    for (const char* profile : {"KF-Faithful", "KF-Modern"}) {
        Rig rig(profile);
        // The state is changed directly, since no input of the Rig's could put the mech into a
        // claw.
        ChangeMech(rig.Mech, [](MechState& mech) { mech.Held = true; });
        rig.Run(0.5f, {.MouseX = 40});
        EXPECT_EQ(rig.Mech.State().Struggle, 0) << profile;
        rig.Step({.LeftX = -1});
        EXPECT_FLOAT_EQ(rig.Mech.State().Struggle, 1) << profile;
    }
}

TEST(KyrellControls, TuningKeepsItsKeysAndDefaults) {
    EXPECT_EQ(KyrellTuningKeys().size(), 174u);
    for (const int variant : {0, 1}) {
        KyrellControlModel model(variant);
        EXPECT_EQ(model.SaveTuning().AsObject().size(), 174u);
        // Modern shows 68 + 103 = 171 sliders and Faithful 24 + 103 = 127, yet both save all 174
        // keys.
        const std::size_t drive = variant == 1 ? 23 + 45 : 23 + 1;
        const std::vector<TuningSlider> sliders = model.TuningSliders();
        EXPECT_EQ(sliders.size(), drive + 36 + 21 + 19 + 27);
        for (const TuningSlider& slider : sliders) {
            EXPECT_LE(slider.MinValue, slider.DefaultValue) << slider.Key;
            EXPECT_LE(slider.DefaultValue, slider.MaxValue) << slider.Key;
        }
        // Loaded into the opposite variant, the saved tuning must replace each value, or that
        // variant's own defaults would show through.
        KyrellControlModel other(1 - variant);
        other.LoadTuning(model.SaveTuning());
        EXPECT_EQ(other.Tuning(), model.Tuning());
    }
    KyrellControlModel model(1);
    // A number in quotes is still a string, so walkShare keeps its default and only the cone
    // changes.
    model.LoadTuning(*Engine::JsonValue::Parse(R"({"walkShare": "0.7", "lockConeDegrees": 4})"));
    KyrellTuning expected = KyrellTuning::Defaults(1);
    expected.Lock.LockConeDegrees = 4;
    EXPECT_EQ(model.Tuning(), expected);
}
