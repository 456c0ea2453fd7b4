#include "platform/system/machine.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace tarn::platform {

namespace {

std::atomic<Machine*> current{nullptr};

int DriveIndex(char letter) {
  int index = (letter | 0x20) - 'a';
  return index >= 0 && index < 26 ? index : -1;
}

}  // namespace

Machine::Machine() : previous_(nullptr) {
  drive_folders_[DriveIndex('C')] = "/";
}

Machine::Machine(std::string folder_of_c) : previous_(current) {
  drive_folders_[DriveIndex('C')] = std::move(folder_of_c);
  current = this;
}

Machine::~Machine() {
  current = previous_;
}

Machine& Machine::Current() {
  static Machine& own = *new Machine;  // never destroyed: threads may run until the process is gone
  Machine* machine = current;
  return machine ? *machine : own;
}

std::string Machine::DriveFolder(char letter) const {
  int index = DriveIndex(letter);
  if (index < 0) return {};
  std::shared_lock lock(mutex_);
  return drive_folders_[index];
}

void Machine::SetDriveFolder(char letter, std::string folder) {
  int index = DriveIndex(letter);
  if (index < 0) return;
  std::unique_lock lock(mutex_);
  drive_folders_[index] = std::move(folder);
}

}  // namespace tarn::platform
