/*
 * Builds the cockpit shell for three cockpit kinds with one camera number at a time set to a huge
 * angle, and bounds the number of parts, so that a bad value in a cockpit definition can't turn
 * into an endless pile of them.
 */
#include "Cockpit/CockpitShell.h"

#include "Cockpit/ControlDeflections.h"
#include "Mech/CockpitDef.h"

#include <gtest/gtest.h>

TEST(CockpitShell, WildAnglesInAFileStayAHandfulOfParts) {
    for (const CockpitKind kind : {CockpitKind::Canopy, CockpitKind::Panoramic, CockpitKind::Periscope}) {
        for (const float angle : {-1e9f, -1e6f, 3e8f, 3e38f}) {
            for (float CockpitCamera::*const number :
                 {&CockpitCamera::Yaw, &CockpitCamera::Pitch, &CockpitCamera::FovH, &CockpitCamera::FovV}) {
                CockpitDef cockpit{.Kind = kind, .Cameras = {CockpitCamera{}}};
                // The other three numbers keep their defaults, so a failure points at a single
                // one.
                cockpit.Cameras.front().*number = angle;
                GreyboxParts parts;
                BuildShell(cockpit, DirectX::XMMatrixIdentity(), {}, "", {}, parts);
                EXPECT_LT(parts.size(), 1000u) << static_cast<int>(kind) << " " << angle;
            }
        }
    }
}
