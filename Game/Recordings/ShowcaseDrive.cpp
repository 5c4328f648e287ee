/*
 * Plays a script by faking the state of pad, keys and mouse, and picks a camera for each moment of
 * the film. Setup comes first: it ties the script's roles to actions of the input system, then
 * chooses the script, which depends on those roles. After that MakeInput finds the beat for the
 * given time and works the bindings of its actions, and MakeShot chooses a view by the share of
 * the film that has passed. Both remember their last call, so they expect one call a frame, in
 * order of time. The roles are pointers into the input system's actions, which must stay in place
 * while the film runs.
 */
#include "Recordings/ShowcaseDrive.h"

#include "Controls/ControlProfile.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Mech/MechState.h"

#include "Core/NameTable.h"
#include "Input/InputSystem.h"

#include <algorithm>
#include <cmath>
#include <iterator>

using Engine::BindingPart;
using Engine::BindingType;
using Engine::InputAction;
using Engine::InputBinding;
using Engine::InputState;

namespace {

// Presses add up, so two roles on one axis combine, and the clamp keeps the sum in range: 0.7 and
// 0.7 give 1.
void AddToAxis(InputState& state, int axis, float value) {
    float& position = state.Pad.Axes[static_cast<std::size_t>(axis)];
    position = std::clamp(position + value, -1.0f, 1.0f);
}

/// True when the pad has a control for the action.
bool PressPad(const InputAction& action, float x, float y, InputState& state) {
    // Set even when the button isn't worked by this value: an action with a pad control must not
    // fall through to keys and mouse. Buttons for single directions let the loop go on, since each
    // has its share.
    bool found = false;
    for (const InputBinding& binding : action.Bindings) {
        if (binding.Type == BindingType::PadButton) {
            if (BindingPartActive(binding.Part, x, y)) state.Pad.Buttons |= 1u << binding.Code;
            found = true;
            if (binding.Part == BindingPart::All) return true;
        } else if (binding.Type == BindingType::PadAxis) {
            const float value = binding.Part == BindingPart::Y ? y : x;
            // Axes from the left trigger on take the size only, so a push of -1 still pulls the
            // trigger.
            AddToAxis(state, binding.Code, binding.Code >= Engine::PadLeftTrigger ? std::abs(value) : value);
            return true;
        } else if (binding.Type == BindingType::PadStick) {
            // A stick owns two neighbouring axes: stick 1 has 2 for x and 3 for y.
            AddToAxis(state, binding.Code * 2, x);
            AddToAxis(state, binding.Code * 2 + 1, y);
            return true;
        }
    }
    return found;
}

void PressKey(const InputBinding& binding, InputState& state) {
    // The virtual key codes of Windows. A binding with modifiers needs them held in the same state
    // as its key.
    constexpr int kShift = 16, kCtrl = 17, kAlt = 18;
    state.KeyDown[static_cast<std::size_t>(binding.Code)] = 1;
    if (binding.Modifiers & Engine::ModifierCtrl) state.KeyDown[kCtrl] = 1;
    if (binding.Modifiers & Engine::ModifierShift) state.KeyDown[kShift] = 1;
    if (binding.Modifiers & Engine::ModifierAlt) state.KeyDown[kAlt] = 1;
}

// A control counts as pressed only in the call where it goes down. The old state is overwritten
// here, so a second call in the same frame would find no edges.
template <std::size_t Count>
void FindEdges(const std::array<std::uint8_t, Count>& down, std::array<std::uint8_t, Count>& previous,
               std::array<std::uint8_t, Count>& pressed) {
    for (std::size_t i = 0; i < Count; ++i) pressed[i] = down[i] && !previous[i];
    previous = down;
}

} // namespace

// Directions need more than half a push, the others just a value that isn't zero. With (1, 1) both
// Up and Right are active, so a diagonal holds two keys; with (0.5, 0) Right is not, but X and All
// are.
bool BindingPartActive(BindingPart part, float x, float y) {
    switch (part) {
    case BindingPart::All:
        return x != 0 || y != 0;
    case BindingPart::Up:
        return y > 0.5f;
    case BindingPart::Down:
        return y < -0.5f;
    case BindingPart::Left:
        return x < -0.5f;
    case BindingPart::Right:
        return x > 0.5f;
    case BindingPart::X:
        return x != 0;
    case BindingPart::Y:
        return y != 0;
    }
    return false;
}

void PressAction(const InputAction& action, float x, float y, InputState& state) {
    constexpr float kMouseCounts = 8; // of a full push, each step
    if (PressPad(action, x, y, state)) return;
    for (const InputBinding& binding : action.Bindings) {
        const bool active = BindingPartActive(binding.Part, x, y);
        if (binding.Type == BindingType::Key) {
            if (active) PressKey(binding, state);
            // Ends the search even when the key stays up: further bindings are other ways to do
            // the same, and a player uses one.
            if (binding.Part == BindingPart::All) return; // W, A, S and D each have their share
        } else if (binding.Type == BindingType::MouseButton) {
            if (active) state.MouseDown[static_cast<std::size_t>(binding.Code)] = 1;
            return;
        } else if (binding.Type == BindingType::MouseMove) {
            state.MouseX += kMouseCounts * x;
            // Up is positive for an action but negative for the mouse: a y of 0.5 moves it by -4.
            state.MouseY -= kMouseCounts * y;
            return;
        }
    }
}

// ---- Roles and script ----

void ShowcaseDrive::Setup(const ControlProfile& profile, Engine::InputSystem& input) {
    // Without this, a key still held at the end of one film would give no press at the start of
    // the next. The -1 matches no plan, so the first shot counts as a cut.
    m_PreviousKeys = {};
    m_PreviousButtons = {};
    m_LastShot = -1;
    ResolveRoles(input);
    Script = ChooseScript(profile);

    std::string roles;
    for (std::size_t i = 0; i < kShowcaseRoles; ++i)
        if (const auto role = static_cast<ShowcaseRole>(i); IsBound(role))
            roles += fmt::format("{}{}={}", roles.empty() ? "" : ", ", ShowcaseRoleName(role), ActionOf(role)->Name);
    LogGame("Showcase: {} drives with the {} script (model {}); roles: {}", profile.Id, ShowcaseScriptName(Script),
            profile.Model, roles.empty() ? "none" : roles);
    if (const std::vector<std::string_view> unbound = UnboundRoles(); !unbound.empty())
        WarnGame("Showcase: {} doesn't bind {}: those beats are skipped (the time still passes)", profile.Id,
                 fmt::join(unbound, ", "));
}

void ShowcaseDrive::ResolveRoles(Engine::InputSystem& input) {
    for (std::size_t role = 0; role < kShowcaseRoles; ++role) {
        m_Roles[role] = nullptr;
        // The names come in order of preference. An action without bindings is passed over, so
        // that a later name can still fill the role.
        for (const std::string_view name : ShowcaseRoleActions(static_cast<ShowcaseRole>(role))) {
            const auto action = std::ranges::find_if(input.Actions(), [name](const InputAction& candidate) {
                return Engine::EqualsIgnoringCase(candidate.Name, name);
            });
            if (action == input.Actions().end() || action->Bindings.empty()) continue;
            m_Roles[role] = &*action;
            break;
        }
    }
    // Scripts press Move and Strafe, or Move and Backstep, in the same beat to suit either kind of
    // profile. With everything on one stick, Move alone does it.
    if (MovesByStick())
        m_Roles[static_cast<std::size_t>(ShowcaseRole::Strafe)] =
            m_Roles[static_cast<std::size_t>(ShowcaseRole::Backstep)] = nullptr;
}

bool ShowcaseDrive::MovesByStick() const {
    const InputAction* move = ActionOf(ShowcaseRole::Move);
    return move && move->Type == Engine::ActionType::Vector2;
}

ShowcaseScript ShowcaseDrive::ChooseScript(const ControlProfile& profile) const {
    const std::string model = Engine::ToLowerAscii(profile.Model);
    if (model == "classic") return ShowcaseScript::Classic;
    // Asked by name, apart from the resolved roles, as a role may be filled by an action that
    // isn't among these names.
    const std::vector<std::string> own = ProfileActionNames(profile, true);
    const auto binds = [&own](std::initializer_list<std::string_view> names) {
        return std::ranges::find_first_of(own, names, Engine::EqualsIgnoringCase) != own.end();
    };
    if (!model.starts_with("kyrell") &&
        !binds({"move", "walk", "strafe", "sight", "look", "run", "backstep", "vernierbackstep"}))
        return ShowcaseScript::Generic;
    // A Dash or Zoom must be both resolved and among these names. A "kyrell" model whose Dash role
    // fell to an action called "Vernier" therefore stays with the plain Kyrell script.
    const bool modern = model.ends_with("modern") ||
                        (IsBound(ShowcaseRole::Dash) && binds({"dash", "thrusterdash", "thrust", "boost"})) ||
                        (IsBound(ShowcaseRole::Zoom) && binds({"zoom"}));
    return modern ? ShowcaseScript::KyrellModern : ShowcaseScript::Kyrell;
}

std::vector<std::string_view> ShowcaseDrive::UnboundRoles() const {
    // One slot more than there are roles, because the loop below marks presses without leaving out
    // None. The report stops before that slot.
    std::array<bool, kShowcaseRoles + 1> needed{};
    // Beats that aim work the sight without listing it as a press.
    needed[static_cast<std::size_t>(ShowcaseRole::Sight)] = true;
    for (const ShowcaseBeat& beat : ShowcaseBeats(Script))
        for (const ShowcasePress& press : beat.Presses) needed[static_cast<std::size_t>(press.Role)] = true;
    if (MovesByStick()) {
        // The stick does these in another way.
        needed[static_cast<std::size_t>(ShowcaseRole::Strafe)] = false;
        needed[static_cast<std::size_t>(ShowcaseRole::Backstep)] = false;
        if (IsBound(ShowcaseRole::Run)) needed[static_cast<std::size_t>(ShowcaseRole::VernierBackstep)] = false;
        if (Script == ShowcaseScript::KyrellModern) needed[static_cast<std::size_t>(ShowcaseRole::Dash)] = false;
    }
    std::vector<std::string_view> unbound;
    for (std::size_t role = 0; role < kShowcaseRoles; ++role)
        if (needed[role] && !m_Roles[role]) unbound.push_back(ShowcaseRoleName(static_cast<ShowcaseRole>(role)));
    return unbound;
}

// ---- The devices ----

void ShowcaseDrive::MakeInput(InputState& state, float time, float dt, const ShowcaseAim& aim) {
    // Nothing carries over from the last frame: a held control is pressed anew each time, and one
    // no longer pressed is thereby released.
    state = {};
    state.FrameTime = dt;
    state.UsingPad = state.Pad.Connected = true;

    float start = 0;
    for (const ShowcaseBeat& beat : ShowcaseBeats(Script)) {
        // Half a step of tolerance absorbs rounding in the summed times: at 0.4999 a beat that
        // ends at 0.5 is already over, so a frame meant for the next beat doesn't land in this
        // one.
        if (start + beat.Seconds - dt / 2 <= time) {
            start += beat.Seconds;
            continue;
        }
        // With steps of dt, exactly one frame lies within half a step of the start, so a tap is
        // down for a single frame.
        const bool first = time < start + dt / 2;
        for (const ShowcasePress& press : beat.Presses)
            if (press.Role != ShowcaseRole::None) Press(press, first, time - start, state);
        if (beat.Aim && aim.TargetYaw && IsBound(ShowcaseRole::Sight)) {
            // Wrapped, the sight takes the short way round: from -170 to 170 it turns by -20, not
            // by 340.
            const float yaw = Wrap180(*aim.TargetYaw - aim.Yaw);
            const float pitch = aim.TargetPitch ? *aim.TargetPitch - aim.Pitch : 0;
            // The push shrinks with the distance, so the sight settles instead of swinging past:
            // 20 degrees or more give 0.8, 10 give 0.4. It adds to what the beat itself does with
            // the sight.
            PressAction(*ActionOf(ShowcaseRole::Sight), 0.8f * std::clamp(yaw / 20, -1.0f, 1.0f),
                        -0.5f * std::clamp(pitch / 15, -1.0f, 1.0f), state);
        }
        break;
    }
    FindEdges(state.KeyDown, m_PreviousKeys, state.KeyPressed);
    FindEdges(state.MouseDown, m_PreviousButtons, state.MousePressed);
}

void ShowcaseDrive::Press(const ShowcasePress& press, bool first, float seconds, InputState& state) const {
    if (const InputAction* action = ActionOf(press.Role)) {
        if (first || !press.Tap) PressAction(*action, press.X, press.Y, state);
    } else if (!MovesByStick()) {
        return;
    } else if (press.Role == ShowcaseRole::VernierBackstep && IsBound(ShowcaseRole::Run)) {
        // On a stick profile, Run together with the stick pulled back stands in for the missing
        // action.
        PressAction(*ActionOf(ShowcaseRole::Run), 1, 0, state);
        PressAction(*ActionOf(ShowcaseRole::Move), 0, -1, state);
    } else if (press.Role == ShowcaseRole::Dash && Script == ShowcaseScript::KyrellModern) {
        // Two taps of the stick, the second one held.
        if (seconds < 0.1f || (seconds >= 0.2f && seconds < 0.3f)) return;
        // The stick rests until 0.1 s, is pushed until 0.2, rests until 0.3 and then stays pushed,
        // even for a press marked as a tap. The push has full length whatever the press asks: (1,
        // 1) becomes about 0.71 each way, and no direction means forward.
        const float length = std::hypot(press.X, press.Y);
        const bool hasWay = length > 0.001f;
        PressAction(*ActionOf(ShowcaseRole::Move), hasWay ? press.X / length : 0, hasWay ? press.Y / length : 1, state);
    }
}

// ---- The camera ----

AttractShot ShowcaseDrive::MakeShot(float time, float length, const MechState& mech) {
    enum class Kind : std::uint8_t { Chase, SideTrack, Orbit };
    struct Plan {
        float Start; // share of the film
        Kind Camera;
        float Side;
    };
    // Must stay sorted by start for the search below. In a film of 20 s the side view runs from 6
    // to 10 s and the orbit from 14.4 to 17.2 s.
    static constexpr Plan kPlans[] = {{0, Kind::Chase, 0},
                                      {0.3f, Kind::SideTrack, -1},
                                      {0.5f, Kind::Chase, 0},
                                      {0.72f, Kind::Orbit, 1},
                                      {0.86f, Kind::Chase, 0}};
    const float progress = length > 0 ? time / length : 0;
    // Finds the first plan that starts later; the one before it is running. At 0.4 that is the
    // plan at 0.5, so the one at 0.3 is used.
    const auto next = std::ranges::upper_bound(kPlans, progress, {}, &Plan::Start);
    const Plan& plan = next == std::begin(kPlans) ? kPlans[0] : *std::prev(next);

    AttractShot shot;
    shot.Index = static_cast<int>(&plan - kPlans);
    // Compares with the last call and stores the new index in one go, so a cut is reported once.
    shot.Cut = shot.Index != std::exchange(m_LastShot, shot.Index);
    const DirectX::XMFLOAT3& feet = mech.Position;
    const float height = mech.CurrentHeight(), seconds = time - length * plan.Start;
    switch (plan.Camera) {
    case Kind::Chase:
        shot.ChaseCamera = shot.ShowHud = true;
        break;
    case Kind::SideTrack: {
        // Beside the mech, which slowly passes.
        const GroundVector place =
            RightOf(mech.LegHeading) * (26 * plan.Side) + ForwardOf(mech.LegHeading) * (8 - 1.2f * seconds);
        // A side of -1 puts the camera 26 to the left of the legs' heading. It starts 8 ahead and
        // drops back by 1.2 a second: after 5 s it is 2 ahead.
        shot.Position = {feet.x + place.X, feet.y + 0.5f * height, feet.z + place.Z};
        shot.Target = {feet.x, feet.y + 0.72f * height, feet.z};
        shot.Fov = 45;
        break;
    }
    case Kind::Orbit: {
        // Circles at a distance of 17, beginning 35 off the legs' heading and moving on by 6 a
        // second.
        const GroundVector place = ForwardOf(mech.LegHeading + plan.Side * (35 + 6 * seconds)) * 17;
        shot.Position = {feet.x + place.X, feet.y + 2.2f, feet.z + place.Z};
        shot.Target = {feet.x, feet.y + 0.82f * height, feet.z};
        shot.Fov = 52;
        break;
    }
    }
    // Keeps the camera at least 1 above the feet: half of a height of 1.6 would put the side view
    // at 0.8.
    shot.Position.y = std::max(shot.Position.y, feet.y + 1);
    return shot;
}
