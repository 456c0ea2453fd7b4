// What a file has beside its bytes, permission bits and times: its access control list (setfacl), and what programs have noted with
// it (user.…).
#pragma once

#include "beneath.h"

// For a file that is about to replace the other one, before its permissions are set. EACCES if it can't have the other's list:
// then the group's bits would let in more than that one.
[[nodiscard]] int TakeAttributes(const Descriptor& file, const Descriptor& other);
bool HasAccessList(const Descriptor& file);  // then the group's bits are the most for all that it names
void RemoveAccessList(const Descriptor& file);
