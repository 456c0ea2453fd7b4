// What programs of this machine do with a file that they have open, or mapped. The volume's events don't tell, since it opens every file to
// read and write; and what others have saved can't take the file's place under each of them.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

struct Use {
  enum Access {
    kUnseen,  // there may be one all the same: in a container, or another user's
    kReads,
    kAdds,  // to its end, as to a log
    kChanges,
  };
  Access access = kUnseen;      // the last one of these that is true for any
  bool is_locked = false;       // by one of them
  int64_t read_to = INT64_MAX;  // by the one that has come least far, as far as that can be seen

  // One of those that may change it, and how it has the file open.
  pid_t process = 0;
  int descriptor = -1;
  std::string name;
};

constexpr std::chrono::milliseconds kLongestLook{1000};

// `file` is its whole path, below the folder in which its file system is mounted. While it takes longer to find who has mapped it, it
// counts as changed.
Use UseOf(const std::string& folder, const std::string& file,
          std::chrono::milliseconds longest = kLongestLook);

// The same for a mapping alone, which may be written to.
bool MayChangeMapping(const std::string& folder, const std::string& file);

// Whether this one has it open. True for one that can't be seen.
bool HasOpen(pid_t program, const std::string& folder, const std::string& file);

std::chrono::nanoseconds StartOf(pid_t program);  // by Now(); 0 for one that can't be seen
std::vector<pid_t> WithStarters(pid_t program);   // itself, who has started it, and so on

// Of what a process has open: a name that the system had to ask for once more counts as deleted there.
std::string WithoutMark(std::string name);
