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

// Of the user whose rights the program has.
std::string HomeFolder();

class Machine {
 public:
  explicit Machine(std::string folder_of_c);
  ~Machine();
  Machine(const Machine&) = delete;
  Machine& operator=(const Machine&) = delete;

  static Machine& Current();

  // Where the machine keeps what is its own: the registry, once something was installed (state_file.h), the trusted roots
  // of what may be installed (`roots.pem`), and the system's folder `Windows`. For a test's machine that is C: itself.
  std::string StateFolder() const;      // the host's path; it may not be there yet
  std::string MakeStateFolder() const;  // the same; it is there unless it can't be made, for its owner alone
  std::u16string WindowsDirectory() const;  // C:\…\Windows

  // The computer's restart: drivers stop, pending file operations run, and what starts by itself does (setup/restart.h).
  static void Restart();

  std::string DriveFolder(char letter) const;  // in either case; empty when there is no such drive
  void SetDriveFolder(char letter, std::string folder);

  // A drive that is a mounted volume of this process: the folder where the host has it, or empty. Whoever mounts volumes
  // gives the function that knows.
  using VolumeFinder = std::string (*)(char letter);
  static void SetVolumeFinder(VolumeFinder find);
  static std::string VolumeFolder(char letter);

 private:
  Machine();

  const std::string state_folder_;
  Machine* const previous_;
  mutable std::shared_mutex mutex_;  // guards drive_folders_
  std::array<std::string, 26> drive_folders_;
};

}  // namespace tarn::platform
