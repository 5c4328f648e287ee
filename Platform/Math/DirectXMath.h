#pragma once

// The vector, quaternion and matrix operations that the engine uses, under the names it knows from Windows.
//
// Conventions: row vectors (v * M, so A * B applies A first), a left-handed space with +Z forward and +Y up, angles in
// radians. Storage types (XMFLOAT3, XMFLOAT4X4, ...) live in records; XMVECTOR and XMMATRIX live in registers while
// computing.

#include "Platform/Math/Matrix.h"
#include "Platform/Math/Quaternion.h"
#include "Platform/Math/Storage.h"
#include "Platform/Math/Vector.h"
