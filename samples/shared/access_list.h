// What a file's access control list (setfacl) leaves of its permission bits, for who can show nothing but those. The group's are the
// most that the list gives to anybody it names, and not what the group may do.
#pragma once

#include <sys/stat.h>

#include "beneath.h"
#include "owner.h"

// Nobody gets more by these than by the list; whom it lets in by name may get less.
mode_t WithinAccessList(const Descriptor& file, mode_t mode);

// Of an open one, with what its list says.
Owner OwnerOf(const Descriptor& file);

// What the folder's default list leaves of a new file's or folder's permissions; all, when it has none. The system sees to that when
// one is made, but not when it gets its permissions later.
mode_t WithinDefaultList(const Descriptor& folder, mode_t mode);
