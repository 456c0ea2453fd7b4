// Which processes may open files of a volume, while its restrictions are on: those on the denied list may not, unless
// they are on the granted list too. Any thread may call.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "platform/driver/tasks/control_call.h"

namespace tarn::platform::driver {

struct ProcessRule {
  uint32_t flags = 0;
  uint32_t process = 0;   // 0 for a rule by name
  uint64_t start = 0;     // of that process
  std::u16string name{};  // the program's file name, or its path

  bool SameSubject(const ProcessRule& other) const { return process == other.process && name == other.name; }
};

class ProcessRules {
 public:
  // Control codes 0x92100 to 0x9213C. False for any other code.
  bool Control(ControlCall& call, int* error);

  void SetEnabled(bool enabled) { is_enabled_ = enabled; }
  bool MayOpen(uint32_t process) const;

 private:
  using List = std::vector<ProcessRule>;

  int Change(const ProcessRule& rule, bool adds, List* list);
  static int AnswerRule(ControlCall& call, const List& list, bool by_name);
  static bool Names(const List& list, uint32_t process, const std::u16string& program);

  std::atomic<bool> is_enabled_{false};
  mutable std::mutex mutex_;  // guards the lists
  List granted_;
  List denied_;
};

}  // namespace tarn::platform::driver
