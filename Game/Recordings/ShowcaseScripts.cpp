/*
 * Holds the showcase's scripts as fixed tables, with the action names that can fill each role, and
 * answers lookups in them. An enum value serves directly as an index, so rows must stand in the
 * order of their enum. A script is a row of beats played back to back: a beat starts where the
 * durations before it end, so a longer one shifts all that follow. What the lookups return points
 * into these tables and stays valid while the program runs.
 */
#include "Recordings/ShowcaseScripts.h"

#include <vector>

namespace {

using enum ShowcaseRole;

// The name is for the log; the actions are tried from first to last, whatever their case.
struct RoleNames {
    std::string_view Name;
    std::vector<std::string_view> Actions;
};
// The array's size doesn't guard the order: two rows swapped would still compile and drive the
// wrong controls. "Vernier" stands in two rows, so one action of that name can fill both roles
// when the names before it aren't bound. The vectors are built at program start, so other static
// initialisers must not rely on this table.
const std::array<RoleNames, kShowcaseRoles> kRoles{{
    {"Move", {"Move", "Walk", "Drive"}},
    {"Strafe", {"Strafe"}},
    {"Backstep", {"Backstep", "Reverse"}},
    {"Run", {"Run", "Sprint"}},
    {"VernierBackstep", {"VernierBackstep", "Vernier", "BackstepHop", "ThrusterBackstep", "Hop"}},
    {"Dash", {"Dash", "ThrusterDash", "Thrust", "Boost", "Vernier"}},
    {"Sight", {"Sight", "Look", "Aim"}},
    {"Zoom", {"Zoom"}},
    {"Fire", {"FireGroup1", "Fire", "Attack"}},
    {"Brace", {"Brace"}},
    {"Crouch", {"Crouch"}},
    {"FullStop", {"FullStop", "Stop"}},
    {"CenterTorso", {"CenterTorso", "Center"}},
}};

constexpr bool kTap = true, kAim = true;
// Role, x and y, then whether it is a tap. Without the last, the control is held for the whole
// beat.
constexpr ShowcasePress kForward{Move, 0, 1}, kBack{Move, 0, -1}, kRight{Move, 1, 0}, kLeft{Move, -1, 0};
// Crouch is a tap because it toggles: the classic script taps it once to go down and again to
// stand up.
constexpr ShowcasePress kRun{Run, 1, 0}, kFire{Fire, 1, 0}, kCrouch{Crouch, 1, 0, kTap};

// Each throttle step needs a beat of its own, since a tap goes down only in a beat's first frame.
// An empty caption leaves the one before on the screen. The beats add up to 24 s.
constexpr ShowcaseBeat kClassic[] = {
    {0.5f, "The approved walking tank: throttle detents, legs and torso steered apart"},
    {1.8f, "Throttle: a tap steps up a detent, 1/3; it stays put when you let go", {{{Move, 0, 1, kTap}}}},
    {1.2f, "Another tap: 2/3", {{{Move, 0, 1, kTap}}}},
    {2.8f, "Full: the mech ramps up to its top speed over seconds", {{{Move, 0, 1, kTap}}}},
    {2.2f, "Legs: the left stick (A / D) turns the legs; the torso keeps its heading", {{kRight}}},
    {2, "Torso: the right stick (mouse) aims it, up to the twist limit", {{{Sight, 0.6f, 0}}}},
    {0.5f, "", {{{Sight, 0, -0.5f}}}},
    {2, "Center torso: back in line with the legs", {{{CenterTorso, 1, 0, kTap}}}},
    {2, "Legs left, still at full throttle", {{kLeft}}},
    {2.8f, "Crouch: a quarter lower, capped at a third of the speed", {{kCrouch}}},
    {2, "Full stop: up again, and the mech brakes to a halt", {{kCrouch, {FullStop, 1, 0, kTap}}}},
    {1.2f, "Brace: feet planted, 40% less recoil", {{{Brace, 1, 0, kTap}}}, kAim},
    {3, "A cannon shot at the 100 m dummy", {{kFire}}, kAim},
};

// Strafe and Backstep go along with a push of Move for profiles that have them as separate
// actions; where Move is a stick, only Move counts. Their x of 1 or -1 gives the side, or just
// presses a button. The beats add up to 24 s.
constexpr ShowcaseBeat kKyrell[] = {
    {0.5f, "Kyrell Front style: the stick moves the mech directly, no throttle"},
    {2, "Walk: stick forward, half the top speed", {{kForward}}},
    {2.5f, "Diagonal: forward and right blend the walk and the strafe, never faster than straight", {{{Move, 1, 1}}}},
    {2, "Strafe right, still facing forward", {{kRight, {Strafe, 1, 0}}}},
    {2, "Strafe left", {{kLeft, {Strafe, -1, 0}}}},
    {3.5f, "Sight: the right stick aims, and the body turns to follow it", {{kForward, {Sight, 0.5f, 0}}}},
    {3, "Run: hold the bumper (Shift) for full speed, and more noise", {{kForward, kRun}}},
    {2, "Backstep: stick back, slow, facing forward", {{kBack, {Backstep, 1, 0}}}},
    {3, "Vernier backstep: a thruster hop back, off balance before and after", {{{VernierBackstep, 1, 0, kTap}}}},
    {3.5f, "The sight on the dummy: the lock, the circle shrinking, a shot", {{kFire}}, kAim},
};

// The feathered bursts need the short beats without Dash between them: if two beats in a row held
// it, the button would stay down and there would be no second press. Dash comes with a push of
// Move when it should go somewhere, and alone for the jumps, which want the stick centred.
constexpr ShowcaseBeat kKyrellModern[] = {
    {0.5f, "Kyrell style, modernised: direct stick, a held thruster boost any way, the boost jump, zoom"},
    {1.25f, "Walk: stick forward, half the top speed", {{kForward}}},
    {1, "Diagonal: forward and right, between the walk and the strafe, never faster", {{{Move, 1, 1}}}},
    {1.25f, "Strafe right, facing forward", {{kRight, {Strafe, 1, 0}}}},
    {1.25f, "Boost tap: a quick sidestep left, still facing forward", {{{Dash, -1, 0, kTap}, kLeft}}},
    {1, "Sight: the body follows the right stick, the torso leading", {{kForward, {Sight, 0.5f, 0}}}},
    {1, "", {{kForward, {Sight, -0.5f, 0}}}},
    {1.25f, "Run: hold the bumper for full speed", {{kForward, kRun}}},
    {0.5f, "Boost forward while running...", {{{Dash, 0, 1}, kForward, kRun}}},
    {1, "...and come out of it still running: no recovery (forward only)", {{kForward, kRun}}},
    {1, "Hold the boost: the thrust builds toward 16 m/s, the burn meter climbing", {{{Dash, 0, 1}, kForward}}},
    {0.75f, "Let go without Run: it glides out through the recovery", {{kForward}}},
    {0.3f, "Feather it: short bursts to the right, the burn memory fading between them", {{{Dash, 1, 0}, kRight}}},
    {0.3f, "", {{kRight}}},
    {0.3f, "", {{{Dash, 1, 0}, kRight}}},
    {0.3f, "", {{kRight}}},
    {0.3f, "", {{{Dash, 1, 0}, kRight}}},
    {0.3f, "", {{kRight}}},
    // Long enough to have landed: legs that are still busy refuse the next jump.
    {1.85f, "Jump: Boost with the stick centred; a tap hops a car's height", {{{Dash, 1, 0, kTap}}}},
    {1.3f, "Hold it: the thrusters climb to 10 m, a mech's height", {{{Dash, 1, 0}}}},
    {1.65f, "Let go at the top and fall..."},
    {2, "...then burn late: the landing burn brakes the fall, a short recovery", {{{Dash, 1, 0}}}},
    {1.5f, "Back boost: Run and the stick back, a short burn", {{kRun, kBack}}},
    {2.5f, "Zoom in on the dummy and fire", {{{Zoom, 1, 0, kTap}, kFire}}, kAim},
};

// Needs no more than Move, Sight and Fire, so it suits profiles that share little with the other
// scripts. The last two beats aim: the first brings the sight onto the target, the second keeps it
// there while firing.
constexpr ShowcaseBeat kGeneric[] = {
    {0.5f, "A scripted drive through this profile's own bindings"},
    {5.5f, "Forward", {{kForward}}},
    {3, "A turn to the right", {{{Move, 1, 1}}}},
    {3, "An aim sweep right...", {{kForward, {Sight, 0.5f, 0}}}},
    {3, "...and back left", {{kForward, {Sight, -0.5f, 0}}}},
    {3, "The aim onto the 100 m dummy", {{kForward}}, kAim},
    {6, "Fire", {{kFire}}, kAim},
};

struct Script {
    std::string_view Name;
    std::span<const ShowcaseBeat> Beats;
    std::string_view Description;
};
// Row for row in the order of ShowcaseScript; a new script needs its enum value at the same place
// and a larger array size.
constexpr std::array<Script, 4> kScripts{{
    {"classic", kClassic,
     "Today's walking tank: throttle detents up and down, leg turns with the torso aimed separately, center torso, "
     "crouch, a full stop, and a braced cannon shot at the 100 m dummy."},
    {"kyrell", kKyrell,
     "Kyrell Front style: the stick moves the mech directly and strafes or backsteps facing forward, the right stick's "
     "sight turns the body, hold to run, a vernier backstep hop, then a shot at the dummy."},
    {"kyrell-modern", kKyrellModern,
     "Kyrell Front style, modernised: direct stick movement, a boost tap sideways facing forward, the sight-follow "
     "turn, a run with a forward boost that comes out still running, a held boost and its glide, feathered bursts with "
     "the burn meter, the boost jump (a tap hop, the full climb, a late landing burn), the back boost, then zoom and a "
     "shot at the dummy."},
    {"generic", kGeneric,
     "A scripted drive through the profile's own bindings: forward, a turn, an aim sweep and a shot at the 100 m "
     "dummy."},
}};

// The index isn't checked, so the value must be one of the enum's scripts.
const Script& ScriptOf(ShowcaseScript script) {
    return kScripts[static_cast<std::size_t>(script)];
}

} // namespace

std::string_view ShowcaseRoleName(ShowcaseRole role) {
    // Only for real roles: None has no row here, which is why callers leave it out.
    return kRoles[static_cast<std::size_t>(role)].Name;
}

// A view of the row's vector, in order of preference; nothing is copied.
std::span<const std::string_view> ShowcaseRoleActions(ShowcaseRole role) {
    return kRoles[static_cast<std::size_t>(role)].Actions;
}

std::string_view ShowcaseScriptName(ShowcaseScript script) {
    return ScriptOf(script).Name;
}

std::string_view ShowcaseScriptDescription(ShowcaseScript script) {
    return ScriptOf(script).Description;
}

std::span<const ShowcaseBeat> ShowcaseBeats(ShowcaseScript script) {
    return ScriptOf(script).Beats;
}

// Returns the last caption that isn't empty among the beats begun by then. In the classic script a
// silent beat starts at 10.5 s, so at 10.8 s the torso caption of 8.5 s still shows. A beat's
// caption is there from its exact start, the last one stays after the script's end, and a time
// below zero gives an empty text.
std::string_view ShowcaseCaptionAt(ShowcaseScript script, float time) {
    std::string_view caption;
    float start = 0;
    for (const ShowcaseBeat& beat : ShowcaseBeats(script)) {
        if (start > time) break;
        if (!beat.Caption.empty()) caption = beat.Caption;
        start += beat.Seconds;
    }
    return caption;
}
