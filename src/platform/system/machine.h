// The machine whose drives the file functions see. The process's own has one drive: C: is the host's "/".
// A test plays another machine for as long as the object lives:
//
//   Machine machine("/tmp/test-17");       // C:\a is now /tmp/test-17/a
//   machine.SetDriveFolder('X', "/tmp/other");
//
// Any thread may call; machines end in the reverse order of their making.
#pragma once

#include <array>
#include <shared_mutex>
#include <string>

namespace tarn::platform {

class Machine {
 public:
  explicit Machine(std::string folder_of_c);
  ~Machine();
  Machine(const Machine&) = delete;
  Machine& operator=(const Machine&) = delete;

  static Machine& Current();

  std::string DriveFolder(char letter) const;  // in either case; empty when there is no such drive
  void SetDriveFolder(char letter, std::string folder);

 private:
  Machine();

  Machine* const previous_;
  mutable std::shared_mutex mutex_;  // guards drive_folders_
  std::array<std::string, 26> drive_folders_;
};

}  // namespace tarn::platform
