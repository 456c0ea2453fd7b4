// Starting programs as a user would, with other rights if need be, and the mailslots by which such a program answers. No
// program of this system is started so: tests say what there is.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "platform/system/entry_point.h"

namespace tarn::platform {

struct ShellExecuteInfo {
  uint32_t size = sizeof(ShellExecuteInfo);
  uint32_t options = 0;
  const char16_t* verb = nullptr;  // "runas": as an administrator
  const char16_t* file = nullptr;
  const char16_t* parameters = nullptr;
  int32_t show = 0;
  uint32_t exit_code = 0;  // the program has ended when the call returns
};
int32_t ShellExecuteExW(ShellExecuteInfo* info);  // false with the last error: kFileNotFound

std::span<const EntryPoint> Shell32EntryPoints();

// A program that there is while this lives: it gets verb and parameters, and returns its exit code.
class TestProgram {
 public:
  using Run = std::function<uint32_t(const std::u16string& verb, const std::u16string& parameters)>;
  TestProgram(std::u16string file, Run run);
  ~TestProgram();
  TestProgram(const TestProgram&) = delete;
  TestProgram& operator=(const TestProgram&) = delete;

 private:
  const std::u16string file_;
};

// Messages of at most four bytes to whoever has made the slot. It lives as long as the object.
class Mailslot {
 public:
  explicit Mailslot(std::u16string name);
  ~Mailslot();
  Mailslot(const Mailslot&) = delete;
  Mailslot& operator=(const Mailslot&) = delete;

  bool Read(uint32_t* message);  // false when none has come

 private:
  const std::u16string name_;
};
[[nodiscard]] int WriteMailslot(const std::u16string& name,
                                uint32_t message);  // kFileNotFound without the slot

}  // namespace tarn::platform
