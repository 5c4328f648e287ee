#pragma once

#include "Platform/Math/Storage.h"

#include "UI/DrawList.h"

#include <vector>

class Battlefield;
struct LockContact;
struct ScreenReadouts;

/// The contacts that get a mark over the view: neither destroyed nor told of by the lock. The nearest come first, for
/// the names of farther ones give way to theirs.
std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts);
/// What the sight, the target and the contacts cover in a window of this size: their marks, and whom the pilot sees.
std::vector<Engine::UI::Rect> FindMarks(const ScreenReadouts& readouts, const Battlefield& field, float width,
                                        float height);
/// Where the player is shown a contact. Halvorne in the air makes what only the sensors know dance about its place,
/// anew every fourth frame.
DirectX::XMFLOAT3 ShownPlace(const LockContact& contact, const ScreenReadouts& readouts);
