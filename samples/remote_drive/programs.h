// What programs of this machine do with a file that they have open. The volume's events don't tell, since it opens every file to read and
// write; and what others have saved can't take the file's place under each of them.
#pragma once

#include <string>

enum class Use {
  kNone,     // none has it open, but one may have mapped it, or run it; or it belongs to another user
  kReads,    // only that
  kAdds,     // to its end, as to a log
  kChanges,  // anything in it
};

// The last one of these that is true. `file` is its whole path.
Use UseOf(const std::string& file);
