#include "Combat/MechHits.h"

#include <gtest/gtest.h>

TEST(MechHits, AFrameOfABeamIsntAWholeHit) {
    WeaponDef laser, cannon;
    laser.Kind = WeaponKind::Beam;
    laser.Damage = cannon.Damage = 60;
    const Hit where;
    const auto isWhole = [&](const WeaponDef* weapon, float damage) {
        return IncomingHit{.Where = where, .Damage = damage, .Weapon = weapon}.IsWhole();
    };
    EXPECT_FALSE(isWhole(&laser, 0.5f));
    EXPECT_TRUE(isWhole(&laser, 60));
    EXPECT_TRUE(isWhole(&cannon, 30)) << "from afar, but all there is of it";
    EXPECT_TRUE(isWhole(nullptr, 40));
}
