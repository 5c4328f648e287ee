/*
 * Drives a mech through a Kyrell control model frame by frame, without the game around it, and
 * records what happens. The scene owns the input system and the profiles; a rig takes the model
 * out of the scene, so that several rigs can exist side by side. In each step the scripted keys
 * reach the model, its requests go to the reactor, its input moves the mech, the camera follows,
 * and the counters are updated last. Checks set the rig's public fields before stepping and read
 * the totals afterwards.
 */
#include "Checks/KyrellRig.h"

#include <algorithm>

// Class() reads Classes, so Classes must stay declared before Mech: members are initialized in the
// order of their declaration.
KyrellScene::KyrellScene(std::span<const MechClass> classes) : Classes(classes), Mech(Class("Medium")) {
    BindingsLoaded = LoadPlayingBindings(Input);
    RegisterKyrellControlModels();
    Profiles.Load();
}

KyrellControlModel* KyrellScene::Select(std::string_view profile) {
    if (!Profiles.ApplyControlProfile(Profiles.Find(profile), Input)) return nullptr;
    const ControlProfile& current = *Profiles.CurrentProfile();
    // Falls back to a fresh CameraTuning, or the camera of the profile selected before would stay
    // in force.
    Camera = current.HasOwnCamera ? current.Camera : CameraTuning{};
    return dynamic_cast<KyrellControlModel*>(Profiles.Model.get());
}

// The cast is unchecked, so the name must be that of a Kyrell profile. Profiles.Model is empty
// afterwards, until a profile is applied again.
std::unique_ptr<KyrellControlModel> KyrellScene::TakeModel(std::string_view profile) {
    Select(profile);
    return std::unique_ptr<KyrellControlModel>(static_cast<KyrellControlModel*>(Profiles.Model.release()));
}

const ControlProfile& KyrellScene::Profile(std::string_view name) const {
    // The name must exist: a negative index would turn into a huge one in the cast.
    return Profiles.Profiles[static_cast<std::size_t>(Profiles.Find(name))];
}

// TakeModel runs before m_Player is built, so the player starts on this profile's bindings. It
// also sets scene.Camera, which the body copies.
KyrellRig::KyrellRig(KyrellScene& scene, std::string_view profile, const MechClass& mechClass)
    : Mech(PlaceMech(mechClass)), Model(scene.TakeModel(profile)), m_Player(scene.Input, "Kyrell") {
    Heat.Reset(mechClass);
    Health.Reset(mechClass);
    Model->Apply(Mech);
    Camera.Tuning = scene.Camera;
}

void KyrellRig::Step(const PlayerInput& held) {
    m_Player.Play(held);
    // Kept from before the update, so that Watch can tell a boost that starts in this frame from
    // one that goes on.
    const KyrellAction before = Action();
    const ControlFrame frame{.Input = &m_Player.Input(),
                             .Dt = kPlayStep,
                             .AimEnabled = true,
                             .Mech = &Mech,
                             .Heat = ForcedHeat.value_or(Heat.Heat),
                             .ShieldCanBash = ShieldCanBash,
                             .ShieldLeadAngle = ShieldLeadAngle};
    Model->Update(frame);
    const MechInput input = Model->MakeInput(frame);
    // The frame above was filled before this, so the model decides on the heat the last step left,
    // not on what its own requests add now.
    StepReactor(Model->Requests());
    Mech.Update(kPlayStep, input, Obstacles, kOpenGround);
    Camera.Update(kPlayStep, Mech.State(), nullptr, 1);
    Watch(before);
}

void KyrellRig::Run(float seconds, const PlayerInput& held) {
    for (long frames = std::max(1L, std::lround(seconds / kPlayStep)); frames > 0; --frames) Step(held);
}

void KyrellRig::RunToLanding(const PlayerInput& held, int frames) {
    for (const int landings = Mech.State().Landings; Mech.State().Landings == landings && frames > 0; --frames)
        Step(held);
}

void KyrellRig::StepReactor(const ControlRequests& requests) {
    HopHeat += requests.HopHeat;
    BoostHeat += requests.ThrusterHeat;
    Shake += requests.CameraShake;
    HighestDetectability = std::max(HighestDetectability, requests.Detectability);
    WasInvulnerable |= requests.Invulnerable;
    AskedBash |= requests.BashArmed;

    Heat.AddHeat(requests.HopHeat, HeatSource::Hop);
    Heat.AddHeat(requests.ThrusterHeat, HeatSource::Boost);
    // The heat asked for goes in before the update, so HighestHeat is sampled after the reactor's
    // own step. HopHeat and BoostHeat stay plain sums of the requests.
    Heat.Update(Mech, Health, kPlayStep, OverrideHeld);
    HighestHeat = std::max(HighestHeat, Heat.Heat);
}

void KyrellRig::Watch(KyrellAction before) {
    const KyrellAction action = Action();
    const int steps = static_cast<int>(Mech.State().Footsteps.size());
    Footfalls += steps;
    if (action == KyrellAction::Hop || action == KyrellAction::Boost) BurnFootfalls += steps;
    if (Mech.State().Airborne) AirFootfalls += steps;
    WasAirborne |= Mech.State().Airborne;
    if (action == KyrellAction::Boost && before != action) ++Bursts;
    HighestThrust = std::max(HighestThrust, Mech.State().DriftSpeed());
    if (Model->Moves().Thrusters.Sputtering && SputterHeat < 0) SputterHeat = Heat.Heat;
    // Time is still the start of this frame here. The -1 means not yet, so only the first time at
    // 99% of the walk is kept.
    if (Mech.State().Speed >= 0.99f * Mech.State().TopSpeed() * Model->Tuning().WalkShare && WalkReachedAt < 0)
        WalkReachedAt = Time;
    Time += kPlayStep;
    // Ten numbers a frame, in a fixed order, so two runs can be compared number by number.
    Samples.insert(Samples.end(), {Mech.State().Position.x, Mech.State().Position.z, Mech.State().LegHeading,
                                   Mech.State().TorsoHeading, Mech.State().SightHeading, Mech.State().Speed,
                                   Mech.State().LateralSpeed, Camera.Position.x, Camera.Position.z, Camera.Follow.Yaw});
}

bool HasBinding(const Engine::InputSystem& input, std::string_view action, bool pad) {
    const Engine::InputAction* found = input.FindAction(action);
    return found && !found->Bindings.empty() &&
           (!pad || std::ranges::any_of(found->Bindings, &Engine::InputBinding::IsPad));
}
