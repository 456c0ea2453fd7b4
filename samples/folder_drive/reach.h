// Who can change a folder directly, while your drive serves it to everybody, gets your rights: the system checks his rights to
// one file, he swaps the names, and the drive opens another. So others may reach it through the drive alone.
#pragma once

#include <string>

// Why the folder can't be served to everybody: by which path other users may reach it, or what is mounted in it. Empty when it
// can. It has to lie below a folder of yours that nobody else may enter: its own permissions can be changed through the drive.
// Other machines, containers, and what is mounted later aren't looked at.
std::string WhyNotForEverybody(int folder);
