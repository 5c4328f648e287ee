#pragma once

#include "Physics/CollisionShape.h"

/// An axis-aligned box in metres: an obstacle, cover, or the clearance around a mech.
using Aabb = Engine::Bounds;
