#include "Missions/Sortie.h"

#include "Controls/GameOptions.h"
#include "Mech/ClassCockpit.h"
#include "Missions/SquadLeader.h"

namespace {

/// Who is held back does nothing: what his weapons did in the last step isn't seen and heard again.
void ForgetShots(WeaponSystem& weapons) {
    static_cast<WeaponEvents&>(weapons) = {};
    for (WeaponMount& mount : weapons.Mounts) mount.Fired = false;
}

} // namespace

Sortie::Sortie(const GameOptions& options, GameSettings& settings)
    : Field(options),
      You(options, settings),
      Sides(options),
      Enemies(options, Sides, You.Mech.LoadoutVariant),
      Wingmen(options, Sides),
      Units(options, Sides),
      Range(options),
      Course({options, Field, You, Sides, Enemies, Wingmen, Units.Manager}),
      Mission({options, settings, Field, You, Sides, Enemies, Wingmen, Units, Course}),
      CoursePilot(options),
      m_Options(options),
      m_Settings(settings) {}

void Sortie::Prepare(Feedback& out) {
    if (const int medium = You.Mech.FindClass("Medium"); medium >= 0)
        Field.Walker = You.Mech.Roster[static_cast<std::size_t>(medium)];
    You.Mech.LoadWeapons();
    You.Rearm(Field);
    Field.LoadEffects();
    if (m_Options.Power) You.Mech.Power.SetNow(*m_Options.Power);
    if (m_Options.Heat) You.Mech.Heat.Heat = *m_Options.Heat;

    Enemies.LoadTuning(m_Settings);
    Sides.LoadFactions();
    TakeSides(std::nullopt);
    GatherFighters();
    if (m_Options.HandlingReport) return;
    Units.SpawnFromMap(Field);
    if (m_Options.FactionLineup)
        LineUpFactions(out);
    else
        Enemies.Arrive(You.Mech.Roster, Field, out);
    GatherFighters();
    StartCourse(out);
}

void Sortie::LineUpFactions(Feedback& out) {
    const std::string mechs = Enemies.FactionLineup(You.Mech.Roster, Field);
    Units.LineUp(Field);
    out.ShowStatus(fmt::format("Faction lineup: {}; units: {}", mechs, Units.Manager.Summary()));
}

void Sortie::LoadMap(std::string_view name) {
    You.Claw.Drop(Field);
    Field.LoadMap(name);
}

void Sortie::TakeSides(const std::optional<MissionSides>& sides) {
    Sides.SetSides(sides);
    You.Mech.Heat.Startup.Style = &StartupStyleFor(Sides.StartupStyle());
}

void Sortie::Start(Feedback& out) {
    Course.Abandon(); // its opponents leave before others take their places
    Field.ClearFighters();
    You.Mech.PlaceAtSpawn(Field.World);
    Range.ResetTargetRange(You, Field);
    You.Targeting.Clear();
    You.Hits = {};
    Units.SpawnFromMap(Field);
    Enemies.Reset(You.Mech.Roster, Field, out);
    if (m_Options.FactionLineup) LineUpFactions(out);
    Wingmen.Dismiss(Field); // they form up again in the next step
    GatherFighters();
    StartCourse(out);
}

void Sortie::StartCourse(Feedback& out) {
    Mission.Restart();
    Sides.ForgetGrudges();
    Field.World.StandUpProps();
    if (!m_Options.HandlingReport) Course.StartCourse(out);
}

void Sortie::SpawnEnemy(const Opponents::SpawnRequest& request, Feedback& out) {
    Enemies.SpawnEnemy(request, You.Mech.Roster, Field, out);
    GatherFighters();
}

/// Whoever has lost his mech isn't any more.
bool Sortie::IsOnCourse() const {
    return Course.IsActive() && Course.Runner.State != CourseRunnerState::Finished && !You.Mech.Health.IsDestroyed();
}

std::string_view Sortie::Unfinished() const {
    using enum CourseRunnerState;
    const CourseRunnerState course = Course.Runner.State;
    if (IsOnCourse() && (course == Running || course == BetweenStations)) return "course";
    return Mission.State.IsScoring() ? "mission" : "";
}

void Sortie::ToggleEnemy(Feedback& out) {
    if (IsOnCourse()) return out.ShowStatus("Enemy mech: it comes and goes with the course");
    You.Claw.Drop(Field);
    Enemies.Toggle(You.Mech.Roster, Field, out);
    if (!Enemies.IsActive()) Mission.State.EnemiesMax = 0; // whoever was sent away isn't beaten
}

/// Everybody is whole again, and what has ended begins anew. Who is on a course or a mission has to earn his repairs.
void Sortie::RepairEverybody(Feedback& out) {
    if (IsOnCourse() || Mission.State.State == MissionPhase::Running)
        return out.ShowStatus("Repair: use a repair station (F7 is a dev key in a course or mission)");

    Course.Abandon();
    Range.RepairDummies();
    You.Claw.Drop(Field);
    You.Repair();
    You.Hits = {};
    const bool hasEnemies = Enemies.IsActive();
    if (hasEnemies) Enemies.Rebuild(You.Mech.Controller.State().Position, Field);
    const WingmenLeader leader = DescribeLeader(You);
    if (leader.Tuning) Wingmen.Squad.Reset(leader.State, &Field.Navmesh, *leader.Tuning);
    for (const auto& unit : Units.Manager.Units) unit->Reset();
    StartCourse(out);
    if (Course.IsActive()) Course.PlaceAtStation(true);
    GatherFighters(); // the course's own are gone
    out.ShowStatus(
        hasEnemies ? "Dummies and the enemy mech reset, your mech repaired" : "Dummies reset, your mech repaired", 2);
}

void Sortie::GatherFighters() {
    Field.ClearFighters();
    You.Enter(Field);
    Range.Enter(Field);
    Enemies.Enter(Field);
    Wingmen.Enter(Field);
    Units.Enter(Field);
}

// ---- A step of play ----

MechInput Sortie::ReadDrive(const GameStep& step, const std::function<void(MechInput&)>& lookAbout) {
    constexpr float kBashRunUp = 16; // metres
    You.UpdatePowerMenu(step.Input);
    if (IsFreePlay()) {
        You.SwitchMech(step.Input, Field);
        if (step.Input.GetAction("Enemy").IsPressed()) ToggleEnemy(step.Out);
    }
    UpdateProvingGround(step);

    GiveOrders(step, You, Wingmen, Field); // first: the sticks may be busy with them
    MechInput drive = You.Controls.ReadDrive(step, You.Mech);
    if (std::exchange(You.Controls.BashRunDue, false)) Range.PlaceBeforeNearestDummy(You, kBashRunUp);
    if (lookAbout) lookAbout(drive);
    if (You.IsKyrell()) You.Targeting.DragAim(step, drive);
    You.ApplyControlRequests(step.Out);
    You.Controls.FeedAim(step.Dt, drive);
    CoursePilot.DriveCoursePilot(step, Course, Units.Manager, You.Mech, Field, drive);
    return drive;
}

void Sortie::Step(const GameStep& step, const MechInput& drive, const PlayerEyes& eyes) {
    if (!step.Playing) You.Mech.Controller.SetHandling({}); // the profile's is for the player's own hands
    Mission.KeepMission(step);
    You.OnMission = Mission.State.State == MissionPhase::Running;
    Move(step, drive);
    Fight(step, eyes.Place);
    You.MakeSounds(step, Field, eyes.InCockpit);
    if (step.Playing) You.LookAround(step, Field);
}

void Sortie::FollowView(float dt, const DirectX::XMFLOAT3& camera, const DirectX::XMFLOAT3& look) {
    Field.FollowView(dt, You.Mech.Controller.State(), camera, look);
    You.HearSteps(Field);
}

void Sortie::UpdateProvingGround(const GameStep& step) {
    if (step.Input.GetAction("ResetDummies").IsPressed()) RepairEverybody(step.Out);
    Range.UpdateProvingGround(step, You, Field);
}

void Sortie::Move(const GameStep& step, const MechInput& drive) {
    GatherFighters();
    You.StepReactor(step, Field); // decides what the mech can do in this step
    You.Move(step, Field, drive);
    Range.Move(step.Dt, Field);
    Field.SyncColliders();
    Field.PoseHitboxes(step.Dt);

    // Whoever else acts does it here, between the two poses of the hitboxes. A mission begins for all at once: nobody
    // shoots at a pilot whose mech still starts up.
    Sides.UpdateProvocation(step, Field);
    FormUpWingmen(step, You, Wingmen, Sides, Enemies.Tuning, Field);
    if (Mission.AllowsFire()) {
        Enemies.Update(step, Field);
        Wingmen.Update(step, DescribeLeader(You), Field);
        Units.UpdateUnits(step, Enemies.Tuning, Field);
    } else {
        for (EnemyMech* mech : Enemies.Mechs()) ForgetShots(mech->Weapons);
        for (const auto& member : Wingmen.Squad.Members) ForgetShots(member->Mech.Weapons);
        for (const auto& unit : Units.Manager.Units) unit->Weapon.Impacts.clear();
    }
    if (step.Playing) UpdateMission(step);
}

/// The course runs through the map's places, the mission through the course.
void Sortie::UpdateMission(const GameStep& step) {
    Mission.UpdateMission(step);
    Course.JustFinished = false;
    if (Mission.AllowsDrive())
        Course.UpdateCourse(step, Mission.IsActive()); // no clock runs while the mech still starts up
    GatherFighters();                                  // a station that ended has sent its units away
    CoursePilot.KillTargets(step, Course);
    if (Course.JustFinished) Mission.FinishCourse(Course.Runner.Passed);
}

/// What the player's weapons do. The camera's place decides what his sight rests on.
void Sortie::Fight(const GameStep& step, const DirectX::XMFLOAT3& camera) {
    Field.PoseHitboxes(0);
    You.Fight(step, Field, camera);
    Enemies.EmitCombatNoises(Field);
    Course.CountHits(step);
    Wrecks.Update(step.Dt, Field);
    Field.UpdateEffects(step.Dt);
}

void Sortie::StopSounds() {
    You.StopSounds();
    Enemies.StopSounds();
    Wingmen.StopSounds();
    Field.World.StopSounds();
}

void Sortie::AppendDraws(Engine::SceneView& view, bool seesPlayer) const {
    Field.AppendDraws(view);
    Wrecks.AppendDraws(view);
    Range.AppendDraws(view);
    Enemies.AppendDraws(view);
    Wingmen.AppendDraws(view);
    Units.AppendDraws(view);
    You.Mech.AppendDraws(view, seesPlayer, You.Claw.Grab.ClawClose);
}
