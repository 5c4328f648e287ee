#pragma once

#include "Platform/Math/Storage.h"

#include "UI/DrawList.h"

#include <vector>

struct LockContact;
struct ScreenReadouts;

/// The contacts that get a mark over the view: neither destroyed nor told of by the lock. The nearest come first, for
/// the names of farther ones give way to theirs.
std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts);
/// What the sight and the marks on target and contacts cover in a window of this size.
std::vector<Engine::UI::Rect> FindMarks(const ScreenReadouts& readouts, float width, float height);
/// Where the player is shown a contact. Halvorne in the air makes what only the sensors know dance about its place,
/// anew every fourth frame.
DirectX::XMFLOAT3 ShownPlace(const LockContact& contact, const ScreenReadouts& readouts);
