/*
 * Stands in for starting programs and for mailslots, using what tests register. TestProgram and
 * Mailslot add entries to one Shell and remove them when they end; ShellExecuteExW and
 * WriteMailslot look them up under its mutex.
 */
#include "platform/modules/shell32.h"

#include <deque>
#include <map>
#include <mutex>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

struct Shell {
  std::mutex mutex;  // guards what follows
  std::map<std::u16string, TestProgram::Run> programs;
  std::map<std::u16string, std::deque<uint32_t>> mailslots;
};
Shell& TheShell() {
  static auto& shell = *new Shell;
  return shell;
}

// Null counts as empty text, since a std::u16string can't be made from a null pointer.
std::u16string TextOf(const char16_t* text) {
  return text ? text : u"";
}

}  // namespace

int32_t ShellExecuteExW(ShellExecuteInfo* info) {
  TestProgram::Run run;
  {
    std::lock_guard lock(TheShell().mutex);
    auto found = TheShell().programs.find(TextOf(info->file));
    if (found != TheShell().programs.end()) run = found->second;
  }
  // The lock is released by now and run is a copy. The program may therefore call WriteMailslot,
  // which takes the same mutex and would otherwise deadlock.
  if (!run) return SetLastError(SystemError::kFileNotFound), false;
  info->exit_code = run(TextOf(info->verb), TextOf(info->parameters));
  return true;
}

std::span<const EntryPoint> Shell32EntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {EntryPointOf<ShellExecuteExW>("ShellExecuteExW")};
  return kEntryPoints;
}

TestProgram::TestProgram(std::u16string file, Run run) : file_(std::move(file)) {
  std::lock_guard lock(TheShell().mutex);
  TheShell().programs[file_] = std::move(run);
}

TestProgram::~TestProgram() {
  std::lock_guard lock(TheShell().mutex);
  TheShell().programs.erase(file_);
}

Mailslot::Mailslot(std::u16string name) : name_(std::move(name)) {
  std::lock_guard lock(TheShell().mutex);
  // Indexing creates the empty queue, and from then on WriteMailslot finds the slot.
  TheShell().mailslots[name_];
}

Mailslot::~Mailslot() {
  std::lock_guard lock(TheShell().mutex);
  TheShell().mailslots.erase(name_);
}

bool Mailslot::Read(uint32_t* message) {
  std::lock_guard lock(TheShell().mutex);
  std::deque<uint32_t>& messages = TheShell().mailslots[name_];
  if (messages.empty()) return false;
  *message = messages.front();
  messages.pop_front();
  return true;
}

int WriteMailslot(const std::u16string& name, uint32_t message) {
  std::lock_guard lock(TheShell().mutex);
  // Uses find, since indexing would create a slot that nobody has made.
  auto found = TheShell().mailslots.find(name);
  if (found == TheShell().mailslots.end()) return FailWith(SystemError::kFileNotFound);
  found->second.push_back(message);
  return 0;
}

}  // namespace tarn::platform
