/*
 * Fires the head guns for two seconds at 10 and at 60 frames a second and checks that the director
 * logs one firing sound for each shot the weapons report.
 */
#include "World/MechSoundDirector.h"

#include "Game/Combat/CombatFixture.h"

#include <algorithm>

TEST(MechSounds, EveryShotIsHeardHoweverSlowTheFrames) {
    for (const float frames : {10.0f, 60.0f}) {
        Shooter shooter;
        shooter.Weapons.Heat = nullptr;
        shooter.Arm(LoadMount("HeadGuns", MechSection::Head, 1));
        std::vector<SoundEventRecord> heard;
        MechSoundDirector director("", false);
        director.EventLog = &heard;
        int shots = 0;
        for (int i = 0; i < static_cast<int>(2 * frames); ++i) {
            shooter.Weapons.Update(1 / frames, shooter.Mech, nullptr, {.Group1 = true}, shooter.Aim, shooter.World);
            // A frame of 0.1 s can hold more than one shot, so shots are summed rather than frames
            // counted.
            shots += shooter.Weapons.ShotsThisFrame;
            director.Update(1 / frames, shooter.Mech.State(), shooter.Weapons, nullptr, nullptr);
        }
        EXPECT_GT(shots, 10);
        EXPECT_EQ(std::ranges::count_if(heard, [](const SoundEventRecord& e) { return e.Name.ends_with("Fire"); }),
                  shots)
            << frames << " frames a second";
    }
}
