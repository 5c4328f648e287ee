#pragma once

#include "Characters/AnimationClip.h"

#include <span>

namespace Engine {

enum class RecipeNeeds : std::uint8_t { None, Legs, Arms };

struct RecipeParameter {
    std::string_view Name;
    std::string_view Unit; ///< "bool" takes true and false too.
    float DefaultValue = 0, Min = 0, Max = 0;
    std::string_view Description;
};

/// A procedural motion that a clip can name in place of keys.
struct RecipeInfo {
    std::string_view Name;
    std::string_view Description;
    RecipeNeeds Needs = RecipeNeeds::None;
    std::span<const RecipeParameter> Parameters;

    const RecipeParameter* Find(std::string_view name) const;
};

/// walk, run, idle, jump, wave, point and turn.
std::span<const RecipeInfo> RecipeTable();
/// None when there is no recipe of that name.
const RecipeInfo* FindRecipe(std::string_view name);

/// Checks a clip's recipe and its parameters; a clip without one passes. True when it added no error.
bool CheckRecipe(const CharacterFile& file, const CharacterClip& clip, std::string_view path,
                 std::vector<std::string>& errors);

/// Makes the clip of a recipe. Nothing, with the first problem as the error, when the recipe isn't a sound one.
std::optional<AnimationClip> BakeRecipeClip(const CharacterFile& file, const CharacterClip& clip,
                                            const Skeleton& skeleton, std::string* error = nullptr);

} // namespace Engine
