#pragma once

#include <vector>

struct LockContact;
struct ScreenReadouts;

/// The contacts that get a mark over the view: neither destroyed nor told of by the lock. The nearest come first, for
/// the names of farther ones give way to theirs.
std::vector<const LockContact*> ListMarkedContacts(const ScreenReadouts& readouts);
