#pragma once

class GameWorld;

/// What stands on the map muffles the sounds behind it, and the place answers them: open country late and dull, a yard
/// at once. The world must outlive it, or be forgotten first.
void ShapeAcoustics(const GameWorld& world);
void ForgetAcoustics();
