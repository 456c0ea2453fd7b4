// Where files can't change places, as on NFS, SMB and sshfs, who saves one looks at the old one first and replaces it then. Of two who do
// that at once the second would replace what he hasn't seen. So they take turns, by a hidden file beside the one that they save:
//
//   SaveLock lock(folder, "letter.txt");
//   if (int error = lock.Take()) return error;
//   …                                          // look
//   if (lock.IsOver()) return EEXIST;          // take it anew, and look again
//   …                                          // replace
//
// Whoever was killed leaves it, so it counts for some seconds only. One that others may have by then isn't deleted.
//
// Who gives a new file a free name needs none, as that takes nobody's place. But others may have looked at the one that had the name, and
// would still replace what comes next:
//
//   SaveLock::NoteFreed("letter.txt");               // it was renamed or deleted
//   if (SaveLock::IsNeededFor("letter.txt")) …
#pragma once

#include <sys/stat.h>

#include <chrono>
#include <string>

#include "version.h"

class SaveLock {
 public:
  SaveLock(int folder, const std::string& name);
  ~SaveLock() { Release(); }
  SaveLock(const SaveLock&) = delete;
  SaveLock& operator=(const SaveLock&) = delete;

  int Take();  // 0, EBUSY after a minute, or the errno with which the folder refuses it
  bool IsOver() const;

  static void NoteFreed(const std::string& name);  // in whichever folder
  static bool IsNeededFor(const std::string& name);

 private:
  int TakeWithin(std::chrono::nanoseconds time);
  Version Look() const;
  void Break(const Version& left) const;
  void Release();

  const int folder_;
  const std::string lock_;
  std::chrono::nanoseconds end_{};  // 0 without a turn
  Version own_;
};

// What sshfs has told of a file it may go on telling for long, while others are written beside it. Of a new name it knows nothing yet.
int GetStatusByNewName(int folder, const char* name, struct stat* status);
