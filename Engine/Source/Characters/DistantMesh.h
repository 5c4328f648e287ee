#pragma once

#include "Characters/BakedCharacter.h"

namespace Engine {

/// The same surface with far fewer triangles, none of them farther off than the error, in metres.
BakedMesh MakeDistantMesh(const BakedMesh& mesh, float error);

} // namespace Engine
