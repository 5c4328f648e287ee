/*
 * Checks a character that is already in memory: names must resolve to existing joints, clips,
 * states and parameters, and numbers must lie in their ranges. Parse hands itself and the caller's
 * error list to a checker, whose Run walks the skeleton, shapes, meshes, roles, clips and animator
 * layers in that order. Findings are appended as lines of path and message, and the walk goes on
 * after an error, so one pass reports problems from all sections. The lookups FindJoint, FindClip
 * and FindState yield the first match, and the duplicate checks for joints, clips and states are
 * built on that.
 */
#include "Characters/CharacterObjectReader.h"
#include "Characters/Recipes.h"

#include <fmt/format.h>

#include <algorithm>

namespace Engine {

namespace {

/// A thing that is there hundreds of times says so only this often.
constexpr std::size_t kMostRepeats = 16;

/// The second pass over a file: names must lead somewhere, and values keep their ranges.
class CharacterFileChecker {
public:
    // Both references are kept, so the file and the list must outlive the checker.
    CharacterFileChecker(const CharacterFile& file, std::vector<std::string>& errors)
        : m_File(file), m_Errors(errors) {}

    // Later sections are checked even if the skeleton is broken, so no check may assume that a
    // name found its target.
    void Run() {
        CheckSkeleton();
        ForEach("shapes", m_File.Shapes, &CharacterFileChecker::CheckShape);
        CheckMeshes();
        CheckRoles();
        for (std::size_t i = 0; i < m_File.Clips.size(); ++i) CheckClip(IndexPath("clips", i), m_File.Clips[i]);
        ForEach("animator.layers", m_File.Layers, &CharacterFileChecker::CheckLayer);
    }

private:
    void Add(std::string_view path, std::string_view key, std::string_view message) {
        AddLine(m_Errors, JoinPath(path, key), message);
    }

    // The check is a member function that gets the element's own path, such as "shapes[2]", and
    // the element.
    template <typename Record>
    void ForEach(std::string_view path, const std::vector<Record>& records,
                 void (CharacterFileChecker::*check)(const std::string&, const Record&)) {
        for (std::size_t i = 0; i < records.size(); ++i) (this->*check)(IndexPath(path, i), records[i]);
    }

    // ---- What several sections need ----

    void CheckJoint(std::string_view path, std::string_view key, const std::string& name, bool mayBeEmpty = false) {
        // An empty name is an error only where the joint is required. A name that is given must
        // exist in either case.
        if (name.empty() && !mayBeEmpty)
            Add(path, key, "missing (a joint name)");
        else if (!name.empty() && m_File.FindJoint(name) < 0)
            Add(path, key, fmt::format("unknown joint {}", QuoteName(name)));
    }
    void CheckClipName(std::string_view path, const std::string& name) {
        if (m_File.FindClip(name)) return;
        Add(path, "clip", name.empty() ? "missing (a clip name)" : fmt::format("unknown clip {}", QuoteName(name)));
    }
    // There is no exception for an empty name here, so callers with an optional parameter must
    // test for that first.
    void CheckParameter(std::string_view path, std::string_view key, const std::string& name) {
        if (!FindParameter(m_File.Parameters, name))
            Add(path, key, fmt::format("unknown parameter {} (declare it in animator.parameters)", QuoteName(name)));
    }
    void CheckPositive(std::string_view path, std::string_view key, float value) {
        // Written as a negation so that not-a-number fails as well; value <= 0 would let it
        // through.
        if (!(value > 0)) Add(path, key, "must be greater than 0");
    }
    void CheckNotNegative(std::string_view path, std::string_view key, float value) {
        if (value < 0) Add(path, key, "must not be negative");
    }
    void CheckPhase(std::string_view path, float phase) {
        // Both ends are allowed, 0 as well as 1.
        if (phase < 0 || phase > 1) Add(path, "phase", "must be 0..1 (a fraction of the gait cycle)");
    }
    // Times must rise strictly, and each key is compared only with the one before it. Times 0, 2,
    // 1, 1.5 give one message, for key 2, because 1.5 is again later than 1. A key gets at most
    // one message, and an empty list passes.
    void CheckKeyTimes(std::string_view path, std::string_view key, const std::vector<ClipKey>& keys) {
        for (std::size_t i = 0; i < keys.size(); ++i) {
            if (keys[i].Time < 0)
                Add(path, IndexPath(key, i), "time must not be negative");
            else if (i > 0 && !(keys[i].Time > keys[i - 1].Time))
                Add(path, IndexPath(key, i), "times must increase");
        }
    }

    // ---- Body ----

    void CheckSkeleton() {
        if (m_File.Skeleton.empty()) AddLine(m_Errors, "skeleton", "needs at least one joint");
        for (std::size_t i = 0; i < m_File.Skeleton.size(); ++i) {
            const CharacterJoint& joint = m_File.Skeleton[i];
            const std::string path = IndexPath("skeleton", i);
            const int index = static_cast<int>(i);
            // FindJoint gives the first joint of a name, so the first holder finds itself and
            // passes, while each later one finds a smaller index and is reported.
            if (m_File.FindJoint(joint.Name) != index)
                Add(path, "name", fmt::format("duplicate joint name {}", QuoteName(joint.Name)));
            CheckJoint(path, "parent", joint.Parent, true);
            // An unknown parent gives -1, which is below any index, so it isn't reported a second
            // time here. A joint that names itself finds its own index and fails. With parents
            // strictly earlier, the hierarchy can't contain a loop.
            if (!joint.Parent.empty() && m_File.FindJoint(joint.Parent) >= index)
                Add(path, "parent",
                    fmt::format("{} must come before its children in the skeleton", QuoteName(joint.Parent)));
        }
    }

    void CheckShape(const std::string& path, const CharacterShape& shape) {
        CheckJoint(path, "joint", shape.Joint);
        CheckJoint(path, "blendWith", shape.BlendWith, true);
        // The smaller of the two radii stands for both: if it is above 0, so is the other. The box
        // below does the same with its three sides.
        if (shape.Type == ShapeType::Tube)
            CheckPositive(path, "radius", std::min(shape.Radius, shape.RadiusEnd));
        else if (shape.Type != ShapeType::Box)
            CheckPositive(path, "radius", shape.Radius);
        if (shape.Type == ShapeType::Capsule) CheckPositive(path, "length", shape.Length);
        if (shape.Type == ShapeType::Box)
            CheckPositive(path, "size", std::min({shape.Size.x, shape.Size.y, shape.Size.z}));
        if (shape.Roughness < 0 || shape.Roughness > 1) Add(path, "roughness", "must be 0..1");
    }

    void CheckMeshes() {
        for (std::size_t i = 0; i < m_File.Meshes.size(); ++i) {
            const CharacterMesh& mesh = m_File.Meshes[i];
            const std::string path = IndexPath("meshes", i);
            // Only meshes before this one are counted, so the first of a name passes. Each repeat
            // adds one line per earlier namesake: three meshes of one name give 0, 1 and 2 lines.
            // The cap keeps a mesh with 20 earlier namesakes at 16. Meshes without a name are
            // never duplicates.
            const auto earlier = m_File.Meshes.begin() + static_cast<std::ptrdiff_t>(i);
            const auto repeats = static_cast<std::size_t>(
                mesh.Name.empty() ? 0 : std::count_if(m_File.Meshes.begin(), earlier, [&](const CharacterMesh& other) {
                    return other.Name == mesh.Name;
                }));
            for (std::size_t n = 0; n < std::min(repeats, kMostRepeats); ++n)
                Add(path, "name", fmt::format("duplicate mesh name {}", QuoteName(mesh.Name)));
            CheckPositive(path, "scale", mesh.Scale);
        }
    }

    void CheckRoles() {
        const CharacterRoles& roles = m_File.Roles;
        // These four roles may be left empty, but an entry in the spine list must name a joint.
        CheckJoint("roles", "root", roles.Root, true);
        CheckJoint("roles", "pelvis", roles.Pelvis, true);
        CheckJoint("roles", "neck", roles.Neck, true);
        CheckJoint("roles", "head", roles.Head, true);
        for (std::size_t i = 0; i < roles.Spine.size(); ++i) CheckJoint("roles", IndexPath("spine", i), roles.Spine[i]);
        ForEach("roles.legs", roles.Legs, &CharacterFileChecker::CheckLeg);
        ForEach("roles.arms", roles.Arms, &CharacterFileChecker::CheckArm);
    }

    void CheckLeg(const std::string& path, const LegRole& leg) {
        CheckJoint(path, "hip", leg.Hip);
        CheckJoint(path, "knee", leg.Knee);
        CheckJoint(path, "ankle", leg.Ankle);
        CheckJoint(path, "toe", leg.Toe, true);
        CheckPhase(path, leg.Phase);
    }

    void CheckArm(const std::string& path, const ArmRole& arm) {
        CheckJoint(path, "shoulder", arm.Shoulder);
        CheckJoint(path, "elbow", arm.Elbow);
        CheckJoint(path, "hand", arm.Hand);
        // Without HasPhase the value of Phase is not looked at.
        if (arm.HasPhase) CheckPhase(path, arm.Phase);
    }

    // ---- Clips ----

    void CheckClip(const std::string& path, const CharacterClip& clip) {
        // Compares addresses, not contents: the clip must be the element inside m_File.Clips,
        // since a copy would be reported as a duplicate.
        if (m_File.FindClip(clip.Name) != &clip)
            Add(path, "name", fmt::format("duplicate clip name {}", QuoteName(clip.Name)));
        // Writes to the same error list, so what it adds there makes Parse fail too.
        CheckRecipe(m_File, clip, path, m_Errors);
        CheckNotNegative(path, "duration", clip.Duration);
        const std::string keys = JoinPath(path, "keys");
        // The whole list and an index are passed because a track is compared with those before it.
        for (std::size_t i = 0; i < clip.Keys.size(); ++i) CheckTrack(keys, clip.Keys, i);
        for (std::size_t i = 0; i < clip.Events.size(); ++i)
            CheckNotNegative(path, IndexPath("events", i) + ".time", clip.Events[i].Time);
    }

    void CheckTrack(const std::string& keys, const std::vector<JointTrack>& tracks, std::size_t index) {
        const JointTrack& track = tracks[index];
        const std::string path = IndexPath(keys, index);
        CheckJoint(path, "joint", track.Joint);
        std::size_t repeats = 0;
        // Looks back for tracks of the same joint and names each one, up to the cap: if keys[0],
        // keys[1] and keys[2] share a joint, keys[2] gets two lines. An empty joint skips the
        // loop, as it was already reported as missing.
        for (std::size_t i = 0; i < index && repeats < kMostRepeats && !track.Joint.empty(); ++i) {
            if (tracks[i].Joint != track.Joint) continue;
            Add(path, "joint", fmt::format("{} already has keys in {}", QuoteName(track.Joint), IndexPath(keys, i)));
            ++repeats;
        }
        // Each channel has its own timeline, so times need not agree between them.
        CheckKeyTimes(path, "translation", track.Translation);
        CheckKeyTimes(path, "rotation", track.Rotation);
        CheckKeyTimes(path, "scale", track.Scale);
    }

    // ---- Animator ----

    void CheckLayer(const std::string& path, const AnimatorLayer& layer) {
        if (layer.States.empty()) Add(path, "states", "needs at least one state");
        // A mask of one joint is reported as "mask", a longer one with its position, as in
        // "mask[1]".
        for (std::size_t i = 0; i < layer.Mask.size(); ++i)
            CheckJoint(path, layer.Mask.size() == 1 ? "mask" : IndexPath("mask", i), layer.Mask[i].Joint);
        if (!layer.DefaultState.empty()) CheckStateName(layer, path, "defaultState", layer.DefaultState);
        for (std::size_t i = 0; i < layer.States.size(); ++i)
            CheckState(layer, JoinPath(path, IndexPath("states", i)), i);
        for (std::size_t i = 0; i < layer.Transitions.size(); ++i)
            CheckTransition(layer, JoinPath(path, IndexPath("transitions", i)), layer.Transitions[i]);
    }

    // The index of the first state with that name, or the number of states when there is none.
    // Compare the result with States.size() before using it as an index.
    static std::size_t FindState(const AnimatorLayer& layer, std::string_view name) {
        return static_cast<std::size_t>(std::ranges::find(layer.States, name, &AnimatorState::Name) -
                                        layer.States.begin());
    }
    void CheckStateName(const AnimatorLayer& layer, std::string_view path, std::string_view key,
                        const std::string& name) {
        if (FindState(layer, name) == layer.States.size())
            Add(path, key, fmt::format("unknown state {}", QuoteName(name)));
    }

    void CheckState(const AnimatorLayer& layer, const std::string& path, std::size_t index) {
        const AnimatorState& state = layer.States[index];
        if (FindState(layer, state.Name) != index)
            Add(path, "name", fmt::format("duplicate state name {}", QuoteName(state.Name)));
        // Kinds other than Clip are handled as blends. Two dimensions need both parameters, and
        // one dimension only the first, so YParameter is not looked at there.
        if (state.Kind == StateKind::Clip) {
            CheckClipName(path, state.Clip);
        } else {
            const bool isFlat = state.Kind == StateKind::Blend2d;
            const std::string blend = JoinPath(path, isFlat ? "blend2d" : "blend1d");
            CheckParameter(blend, isFlat ? "parameters[0]" : "parameter", state.XParameter);
            if (isFlat) CheckParameter(blend, "parameters[1]", state.YParameter);
            if (state.Samples.empty()) Add(blend, "samples", "needs at least one sample");
            for (std::size_t i = 0; i < state.Samples.size(); ++i)
                CheckClipName(JoinPath(blend, IndexPath("samples", i)), state.Samples[i].Clip);
        }
        if (!state.SpeedParameter.empty()) CheckParameter(path, "speedParameter", state.SpeedParameter);
    }

    void CheckTransition(const AnimatorLayer& layer, const std::string& path, const AnimatorTransition& transition) {
        // An empty From is accepted, whereas To must always name a state of this same layer.
        if (!transition.From.empty()) CheckStateName(layer, path, "from", transition.From);
        CheckStateName(layer, path, "to", transition.To);
        CheckNotNegative(path, "duration", transition.Duration);
        for (std::size_t i = 0; i < transition.When.size(); ++i) {
            const TransitionCondition& condition = transition.When[i];
            const std::string key = IndexPath("when", i);
            CheckParameter(path, key, condition.Parameter);
            // Null when the parameter is unknown; CheckParameter has just reported that, so the
            // trigger rule is skipped.
            const AnimatorParameter* parameter = FindParameter(m_File.Parameters, condition.Parameter);
            if (parameter && parameter->Type == ParameterType::Trigger && condition.Op != ConditionOp::Triggered)
                Add(path, key,
                    fmt::format("{} is a trigger: the condition is just its name", QuoteName(condition.Parameter)));
        }
        // A negative ExitTime counts as none. An exit time of 0 is enough to do without
        // conditions.
        if (transition.When.empty() && transition.ExitTime < 0)
            Add(path, "when", "needs a condition or an exitTime (it would always fire)");
    }

    const CharacterFile& m_File;
    std::vector<std::string>& m_Errors;
};

} // namespace

// A linear search that returns the first match, or -1. The checks for duplicates and for the order
// of parents depend on both.
int CharacterFile::FindJoint(std::string_view name) const {
    const auto joint = std::ranges::find(Skeleton, name, &CharacterJoint::Name);
    return joint == Skeleton.end() ? -1 : static_cast<int>(joint - Skeleton.begin());
}

// The pointer leads into Clips, so it is valid only until that vector changes or goes away.
const CharacterClip* CharacterFile::FindClip(std::string_view name) const {
    const auto clip = std::ranges::find(Clips, name, &CharacterClip::Name);
    return clip == Clips.end() ? nullptr : &*clip;
}

// The list may already hold errors from earlier steps. Only growth during this run counts, so true
// means that these checks added nothing, not that the list is empty.
bool CharacterFile::Parse(std::vector<std::string>& errors) const {
    const std::size_t before = errors.size();
    CharacterFileChecker(*this, errors).Run();
    return errors.size() == before;
}

} // namespace Engine
