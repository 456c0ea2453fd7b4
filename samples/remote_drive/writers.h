// Whether programs of this machine have a file open to change it bit by bit: what others have saved can't take its place under them. The
// volume's events don't tell, since it opens every file to read and write. Who only adds to a file doesn't count, as to a log.
#pragma once

#include <string>

// `file` is its whole path. What other users run may not show.
bool IsOpenToChange(const std::string& file);
