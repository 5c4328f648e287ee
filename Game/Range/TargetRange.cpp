/*
 * Keeps the target dummies of a map as fighters on the battlefield and books what shots do to
 * them. A reset settles their class and places, Enter then hands them to the battlefield under
 * consecutive ids, and TakeHit finds the dummy again by such an id. Hits write to Record, whose
 * clock runs with UpdateProvingGround and whose log is emptied by a reset or a repair. With the
 * right options, the range also fires test shots at the player on a timer.
 */
#include "Range/TargetRange.h"

#include "Bodies/MechBody.h"
#include "Combat/PlayerLoadout.h"
#include "Controls/GameOptions.h"
#include "Mech/FighterIds.h"
#include "Player/Player.h"
#include "World/Battlefield.h"

#include "Input/InputSystem.h"
#include "View/SceneView.h"

#include <algorithm>

// A class that the roster doesn't have gives a negative index and falls back to the standard
// Medium. Class and Placements come before Reset, which takes no arguments and can only go by what
// is already set.
void TargetRange::ResetTargetRange(const Player& player, const Battlefield& battlefield) {
    const int index = player.Mech.FindClass(m_Options.DummyMech);
    Dummies.Class = index >= 0 ? player.Mech.Roster[static_cast<std::size_t>(index)] : StandardClass("Medium");
    Dummies.Placements = battlefield.World.Dummies;
    Dummies.Reset();
    Record.Log.Lines.clear();
}

void TargetRange::Enter(Battlefield& battlefield) {
    for (std::size_t i = 0; i < Dummies.Dummies.size(); ++i) {
        TargetDummy& dummy = Dummies.Dummies[i];
        // The entry points into the elements of Dummies.Dummies, so it holds only as long as that
        // container leaves them where they are.
        battlefield.Enter({.Id = kFirstDummyId + static_cast<int>(i),
                           .Kind = FighterKind::Dummy,
                           .Label = fmt::format("DUMMY {}", i + 1),
                           .Name = "Target dummy",
                           .Boxes = dummy.Boxes,
                           .Room = this,
                           .Mech = &dummy.Controller,
                           .Health = &dummy.Health,
                           .Heat = &dummy.Heat});
    }
}

void TargetRange::Move(float dt, const Battlefield& battlefield) {
    // Those that walk stop before a mech: they would push it along their whole track.
    std::vector<Aabb> obstacles;
    battlefield.CollectObstacles(FighterKind::Dummy, obstacles);
    Dummies.Update(dt, obstacles, battlefield.World.HalfExtent);
}

DamageResult TargetRange::TakeHit(int id, const IncomingHit& hit, Feedback& out) {
    TargetDummy* dummy = Dummies.Find(id);
    if (!dummy) return {};
    // The factor goes on a copy, as DescribeLanded below still gets the hit as it came. A damage
    // of 40 with a factor of 1.5 becomes 60.
    IncomingHit incoming = hit;
    incoming.Damage *= hit.SurpriseFactor; // dummies never notice who shoots at them
    // These hits bypass the record, the marker and the status line. The :: is needed because the
    // member of the same name hides the free function.
    if (hit.Attacker > kPlayerId)          // strays of a fight are nothing that the player did
        return ::TakeHit(dummy->Controller, dummy->Health, dummy->Heat, nullptr, incoming);
    const DummyHitReport report = HitDummy(*dummy, incoming, hit.From, Record);
    if (hit.Attacker == kPlayerId) out.MarkHit(DescribeLanded(hit, report.Result));
    if (report.Result.PilotKilled) out.ShowStatus("PILOT KILLED: a shot through the open hatch");
    out.Show(report.Status, 2);
    return report.Result;
}

// ---- The proving ground ----

int TargetRange::DestroyedCount() const {
    return static_cast<int>(
        std::ranges::count_if(Dummies.Dummies, [](const TargetDummy& dummy) { return !dummy.IsAlive(); }));
}

// Record.Clock is left alone, so the time of the books runs on across a repair.
void TargetRange::RepairDummies() {
    Dummies.Reset();
    Record.Log.Lines.clear();
}

void TargetRange::UpdateProvingGround(const GameStep& step, Player& player, const Battlefield& battlefield) {
    Record.Clock += step.Dt;
    if (step.Input.GetAction("TurnDummies").IsPressed()) {
        // The last facing, Count - 1, wraps round to 0.
        const auto next = (static_cast<int>(Dummies.Facing) + 1) % static_cast<int>(DummyFacing::Count);
        Dummies.SetFacing(static_cast<DummyFacing>(next), player.Mech.Controller.State().Position);
        step.Out.ShowStatus(fmt::format("Static dummies: {}", DummyFacingName(Dummies.Facing)), 2);
    }
    if (!m_Options.HitMe || m_Options.CapturePath.empty() || step.Clock < 1) return;
    m_HitMeTimer -= step.Dt;
    if (m_HitMeTimer > 0) return;
    HitMe(player, battlefield, step.Out);
    // Set anew, not added to: steps of 0.4 take it through 1.1, 0.7 and 0.3 to -0.1, so the next
    // shot comes after 1.6. It starts at 0, which lets the first shot go as soon as the clock
    // reaches 1.
    m_HitMeTimer = 1.5f;
}

void TargetRange::HitMe(Player& player, const Battlefield& battlefield, Feedback& out) const {
    const std::vector<HitTarget> targets = battlefield.CollectHitTargets(-1);
    const auto target = std::ranges::find(targets, kPlayerId, &HitTarget::Id);
    if (target == targets.end()) return;
    // Has no value until CastTestShot fills it, so it is read only after a hit.
    DirectX::XMFLOAT3 muzzle;
    const std::optional<Hit> hit =
        CastTestShot(Dummies, *target, player.Mech.Controller.State().Position, &battlefield.World.Collision, &muzzle);
    if (!hit) return;
    IncomingHit incoming{.Where = *hit, .Damage = 40};
    incoming.From = muzzle;
    player.TakeHit(kPlayerId, incoming, out);
}

void TargetRange::PlaceBeforeNearestDummy(Player& player, float range) const {
    const std::optional<DummyApproach> place =
        FindApproach(Dummies, player.Mech.Controller.State().Position, player.Mech.Weapons.Mounts, range);
    if (place) player.Mech.PlaceAt(place->Position, place->Heading);
}

// There is no test of IsAlive here: destroyed dummies are drawn as well.
void TargetRange::AppendDraws(Engine::SceneView& view) const {
    constexpr DirectX::XMFLOAT4 kPaint{0.75f, 0.3f, 0.12f, 1};
    for (const TargetDummy& dummy : Dummies.Dummies)
        BuildGreyboxWithHatch(dummy.Controller.State(), view.Items.Of(&dummy),
                              {.Paint = &kPaint, .Health = &dummy.Health});
}
