// Keeps all programs from an SQLite database for a moment, as one of them would that changes it. To open it here would ask this drive for
// that: so a descriptor is borrowed from a program that has it open.
//
//   const DatabaseLock lock(UseOf(folder, file));   // not in an event of the volume: its end asks the drive, too
//   if (lock.IsRefused()) return EAGAIN;            // they are at work
#pragma once

#include "../shared/beneath.h"
#include "programs.h"

class DatabaseLock {
 public:
  explicit DatabaseLock(const Use& use);
  ~DatabaseLock();  // who comes next sees what is there now
  DatabaseLock(const DatabaseLock&) = delete;
  DatabaseLock& operator=(const DatabaseLock&) = delete;
  // False also where nobody lends one, as in containers: then there is no lock.
  bool IsRefused() const { return is_refused_; }

 private:
  Descriptor file_;
  bool is_refused_ = false;
};
