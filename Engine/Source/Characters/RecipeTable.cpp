/*
 * Holds the fixed table of recipes with the default, range and unit of their parameters, and
 * checks a clip's recipe against it. CheckRecipe looks up the recipe by its type, then looks up
 * each given parameter in that recipe's own list and tests its value, and last tests whether the
 * character has the limbs that the recipe needs. Problems are added to the caller's list as lines
 * with a path, and the check goes on after a bad parameter. The tables are constants, so the spans
 * and pointers handed out stay valid for the whole run.
 */
#include "Characters/Recipes.h"

#include "Characters/CharacterObjectReader.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace Engine {

namespace {

/// What a gait starts from.
struct GaitDefaults {
    // MakeGait's callers fill these by position, so a new or moved field means changing both of
    // them.
    float Speed, Cycle, Stride, Knee, ArmSwing, Elbow, Lean, Bob, Duty;
};

// Walk and run share one list of parameters and differ in nine defaults. The values in a row are
// default, lowest and highest, in that order. The array's size has to follow the number of rows:
// with too few rows the rest would be parameters with empty names.
constexpr std::array<RecipeParameter, 14> MakeGait(const GaitDefaults& gait) {
    return {{
        {"speed", "m/s", gait.Speed, 0, 15, "Root motion: how fast the character moves"},
        {"cycle", "s", gait.Cycle, 0.2f, 4, "One full gait cycle (every leg steps once)"},
        {"stride", "degrees", gait.Stride, 0, 80, "How far the legs swing forward and back from the hip"},
        {"knee", "degrees", gait.Knee, 0, 150, "How much a knee bends as its leg swings forward"},
        {"armSwing", "degrees", gait.ArmSwing, 0, 90, "How far the arms swing, against the legs on their side"},
        {"elbow", "degrees", gait.Elbow, 0, 150, "Elbow bend"},
        {"armOut", "degrees", 6, 0, 60, "Arms held out from the sides"},
        {"lean", "degrees", gait.Lean, -30, 45, "Forward lean of the spine (the head looks level again)"},
        {"bob", "m", gait.Bob, 0, 0.3f, "How far the pelvis dips at each footfall"},
        {"hipSway", "degrees", 6, 0, 45, "The pelvis turning with the legs"},
        {"twist", "degrees", 5, 0, 45, "The chest turning against the pelvis (the head follows a little)"},
        {"footLift", "m", 0, 0, 0.5f, "Extra height of a swinging foot (through the leg IK)"},
        {"plantFeet", "bool", 1, 0, 1, "The leg IK holds each foot where it landed while it's down"},
        {"duty", "x", gait.Duty, 0.2f, 0.8f, "Share of the cycle each foot is down (with plantFeet)"},
    }};
}

// Read by position, this is 1.4 m/s, a cycle of 1 s, a stride of 24 degrees, a knee bend of 45, an
// arm swing of 18, an elbow bend of 15, a lean of 3, a bob of 0.022 m and a duty of 0.5.
constexpr auto kWalk = MakeGait({1.4f, 1, 24, 45, 18, 15, 3, 0.022f, 0.5f});
constexpr auto kRun = MakeGait({3.8f, 0.7f, 42, 95, 40, 80, 12, 0.05f, 0.35f});

constexpr RecipeParameter kIdle[] = {
    {"cycle", "s", 2, 0.5f, 10, "One breath (and one look around)"},
    {"breathing", "degrees", 1.5f, 0, 10, "How much the spine and arms move with each breath"},
    {"sway", "m", 0, 0, 0.1f, "The pelvis swaying from side to side"},
    {"look", "degrees", 6, 0, 90, "The head turning left and right"},
    {"armOut", "degrees", 7, 0, 60, "Arms held out from the sides"},
    {"elbow", "degrees", 8, 0, 150, "Elbow bend"},
    {"knee", "degrees", 3, 0, 60, "Knee bend (the hips and ankles follow)"},
};

// There is no cycle in this list, so a jump that is given one is reported as having an unknown
// parameter.
constexpr RecipeParameter kJump[] = {
    {"crouch", "degrees", 45, 0, 90, "How deep the crouch before take-off and after landing is"},
    {"tuck", "degrees", 50, 0, 120, "How far the legs tuck in the air"},
    {"airTime", "s", 0.4f, 0.1f, 2, "From take-off to landing"},
    {"armRaise", "degrees", 150, 0, 180, "How high the arms swing up"},
};

constexpr RecipeParameter kWave[] = {
    {"side", "side", 1, -1, 1, "The arm: 1 = right, -1 = left"},
    {"cycle", "s", 1.2f, 0.2f, 4, "One wave, there and back"},
    {"raise", "degrees", 150, 0, 180, "How high the arm is raised to the side"},
    {"wave", "degrees", 25, 0, 90, "How far the forearm waves"},
};

constexpr RecipeParameter kPoint[] = {
    {"side", "side", 1, -1, 1, "The arm: 1 = right, -1 = left"},
    {"cycle", "s", 1, 0.2f, 10, "The clip's length (the pose holds)"},
    {"raise", "degrees", 85, 0, 180, "How high the arm is raised forward"},
    {"elbow", "degrees", 5, 0, 150, "Elbow bend"},
    {"look", "degrees", 10, 0, 60, "The head turning toward the pointing arm"},
};

constexpr RecipeParameter kTurn[] = {
    {"cycle", "s", 0.8f, 0.2f, 4, "One step of every leg"},
    {"knee", "degrees", 40, 0, 120, "How high each leg steps (knee bend)"},
    {"twist", "degrees", 10, -45, 45, "The body twisting toward the turn: + right, - left"},
    {"armSwing", "degrees", 5, 0, 45, "How far the arms swing"},
};

// A name added here also needs an entry in the table of bakers in BakeRecipeClip, which counts on
// finding one for any recipe that passed CheckRecipe.
constexpr RecipeInfo kRecipes[] = {
    {"walk", "A walking gait cycle with root motion and footsteps", RecipeNeeds::Legs, kWalk},
    {"run", "A running gait cycle: the walk with faster, bigger defaults", RecipeNeeds::Legs, kRun},
    {"idle", "Standing: breathing, swaying and looking around", RecipeNeeds::None, kIdle},
    {"jump", "Crouch, take off, tuck in the air and land, in place", RecipeNeeds::None, kJump},
    {"wave", "One arm raised and waving (an upper-body layer)", RecipeNeeds::Arms, kWave},
    {"point", "One arm pointing forward", RecipeNeeds::Arms, kPoint},
    {"turn", "Stepping on the spot while the body twists toward the turn", RecipeNeeds::Legs, kTurn},
};

// Works for recipes and for parameters, as both have a Name. The comma goes in front of a name
// once the list has something in it, which gives "walk, run, idle" without one at the end.
template <typename Record>
std::string ListNames(std::span<const Record> records) {
    std::string list;
    for (const Record& record : records) list += fmt::format("{}{}", list.empty() ? "" : ", ", record.Name);
    return list;
}

/// What is wrong with a parameter's value, or nothing.
std::string CheckValue(const RecipeParameter& parameter, const JsonValue& value) {
    // A bool has to become 1 or 0 here to pass through the range test at the end; a JSON number
    // takes its place in the next line.
    float number = value.AsBool() ? 1.0f : 0.0f;
    const bool isNumber = ReadNumber(value, number);
    // For the unit "bool" the values true, false, 0 and 1 pass, while 0.5 is turned down here
    // although it lies within 0..1.
    if (parameter.Unit == "bool") {
        if (!value.IsBool() && !(isNumber && (number == 0 || number == 1))) return "expected true or false";
    } else if (!isNumber) {
        return "expected a number";
    }
    // Both ends belong to the range. A duty of 0.2 passes, and 0.9 gives "must be 0.2..0.8 (x)".
    if (number >= parameter.Min && number <= parameter.Max) return {};
    return fmt::format("must be {}..{} ({})", parameter.Min, parameter.Max, parameter.Unit);
}

} // namespace

const RecipeParameter* RecipeInfo::Find(std::string_view name) const {
    const auto found = std::ranges::find(Parameters, name, &RecipeParameter::Name);
    return found == Parameters.end() ? nullptr : &*found;
}

std::span<const RecipeInfo> RecipeTable() {
    return kRecipes;
}

const RecipeInfo* FindRecipe(std::string_view name) {
    const auto found = std::ranges::find(kRecipes, name, &RecipeInfo::Name);
    // Searching a plain array gives a pointer, so the result can be returned as it is.
    return found == std::end(kRecipes) ? nullptr : found;
}

bool CheckRecipe(const CharacterFile& file, const CharacterClip& clip, std::string_view path,
                 std::vector<std::string>& errors) {
    if (!clip.Recipe) return true;
    // The list may already hold errors of other clips, so success is judged by whether it grew.
    const std::size_t before = errors.size();
    const std::string recipePath = JoinPath(path, "recipe");
    const RecipeInfo* recipe = FindRecipe(clip.Recipe->Type);
    // Without a recipe there is no list to hold the parameters against, so the check ends here.
    if (!recipe) {
        AddLine(errors, JoinPath(recipePath, "type"),
                fmt::format("unknown recipe \"{}\" (one of {})", clip.Recipe->Type, ListNames(RecipeTable())));
        return false;
    }

    for (const auto& [name, value] : clip.Recipe->Params.AsObject()) {
        const std::string valuePath = JoinPath(JoinPath(recipePath, "params"), name);
        const RecipeParameter* parameter = recipe->Find(name);
        if (!parameter)
            AddLine(errors, valuePath,
                    fmt::format("unknown parameter ({} takes {})", recipe->Name, ListNames(recipe->Parameters)));
        else if (const std::string problem = CheckValue(*parameter, value); !problem.empty())
            AddLine(errors, valuePath, problem);
    }
    // Looks at the roles in the file, not at the skeleton. A leg whose joints can't be found still
    // passes, and BuildRig then gives it joints of -1.
    if (recipe->Needs == RecipeNeeds::Legs && file.Roles.Legs.empty())
        AddLine(errors, recipePath, fmt::format("{} needs legs (roles.legs)", recipe->Name));
    if (recipe->Needs == RecipeNeeds::Arms && file.Roles.Arms.empty())
        AddLine(errors, recipePath, fmt::format("{} needs arms (roles.arms)", recipe->Name));
    return errors.size() == before;
}

} // namespace Engine
