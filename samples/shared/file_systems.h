// What the file system of a folder can do that many on networks can't. It is asked once.
#pragma once

bool IsOnOwnDisk(int folder);     // its server isn't somewhere else
bool HasChangeTimes(int folder);  // st_ctim is kept, and isn't made up
