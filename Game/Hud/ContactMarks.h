#pragma once

#include "Platform/Math/Storage.h"

#include <vector>

struct LockContact;
struct ScreenReadouts;

/// The contacts that get a mark over the view: neither destroyed nor told of by the lock. The nearest come first, for
/// the names of farther ones give way to theirs.
std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts);
/// Where the player is shown a contact. Halvorne in the air makes what only the sensors know dance about its place,
/// anew every fourth frame.
DirectX::XMFLOAT3 ShownPlace(const LockContact& contact, const ScreenReadouts& readouts);
