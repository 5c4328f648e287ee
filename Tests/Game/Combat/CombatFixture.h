/*
 * Sets up a shooter and its targets for the combat tests. A test arms a Shooter, gives its World
 * the targets and calls Run, which steps the weapons with the triggers held, while the OnHit
 * callback gathers what was struck in Hits. TargetMech keeps a mech together with the boxes its
 * HitTarget refers to.
 */
#pragma once

#include "Combat/WeaponSystem.h"

#include "Mech/MechClass.h"
#include "Mech/MechController.h"
#include "Mech/MechHeat.h"

#include "Game/Mech/ChangeMech.h"

#include <gtest/gtest.h>

#include <array>
#include <string_view>
#include <vector>

inline constexpr float kStep = 1.0f / 120;

inline MechController PlaceMech(std::string_view mechClass, const DirectX::XMFLOAT3& position, float heading) {
    MechController mech;
    mech.Reset(StandardClass(mechClass), position, heading);
    return mech;
}

/// A mech to shoot at.
struct TargetMech {
    TargetMech(int id, const DirectX::XMFLOAT3& position, float heading)
        : Controller(PlaceMech("Medium", position, heading)) {
        // The boxes are taken once, here. They don't follow a controller that is moved later.
        Controller.State().SectionBoxes(Boxes);
        Target.Id = id;
        Target.Boxes = Boxes.data();
        Target.BoxCount = Boxes.size();
        Target.Heading = heading;
    }
    // Target.Boxes points into this object's own array, and a copy would still point into the
    // first one.
    TargetMech(const TargetMech&) = delete;

    MechController Controller;
    std::array<SectionBox, 9> Boxes;
    HitTarget Target;
};

inline WeaponMount MakeMount(const WeaponDef& weapon, int slot, int group) {
    WeaponMount mount;
    mount.Def = weapon;
    mount.Slot = slot;
    mount.Group = group;
    return mount;
}

inline WeaponMount LoadMount(std::string_view weapon, int slot, int group) {
    const auto def = LoadWeaponDef(weapon);
    // A missing weapon fails the test but lets it go on with a default definition.
    EXPECT_TRUE(def) << weapon;
    return MakeMount(def.value_or(WeaponDef{}), slot, group);
}

/// A mech at the origin that looks along +z and fires at what is put before it.
struct Shooter {
    Shooter() {
        Heat.Reset(Mech.State().Class);
        Weapons.Heat = &Heat;
        World.OwnId = 1;
        World.OnHit = [this](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
            Hits.push_back({hit, damage, type, weapon.Name});
        };
    }
    // Weapons.Heat and the OnHit callback hold addresses within this object, which a copy would
    // share.
    Shooter(const Shooter&) = delete;

    void Arm(WeaponMount mount) { Weapons.SetMounts({std::move(mount)}); }
    // Needs a mount, so Arm or SetMounts comes first.
    WeaponMount& Mount() { return Weapons.Mounts.front(); }

    /// Steps for a time and returns the shots fired.
    int Run(float seconds, const WeaponTriggers& triggers = {}) {
        int shots = 0;
        // Half a second comes to about 60 steps, and the triggers stay as given in each of them.
        for (float time = 0; time < seconds; time += kStep) {
            Weapons.Update(kStep, Mech, nullptr, triggers, Aim, World);
            shots += Weapons.ShotsThisFrame;
        }
        return shots;
    }

    float TotalDamage() const {
        float sum = 0;
        for (const Record& record : Hits) sum += record.Damage;
        return sum;
    }

    struct Record {
        Hit Where;
        float Damage;
        DamageType Type;
        std::string Weapon;
    };

    MechController Mech = PlaceMech("Medium", {}, 0);
    MechHeat Heat;
    WeaponSystem Weapons;
    ShotWorld World;
    DirectX::XMFLOAT3 Aim{0, 8, 400};
    std::vector<Record> Hits;
};
