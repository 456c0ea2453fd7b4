/*
 * Decides whether a process may open files, from two lists of rules that control calls fill and
 * read back. Control picks the list and the action from the code. Change and MayOpen take the lock
 * themselves, while AnswerRule relies on its caller to hold it. A rule goes by name or by process
 * number, and a name that isn't empty is what tells the two apart.
 */
#include "platform/driver/volume/process_rules.h"

#include <algorithm>

#include "platform/driver/tasks/programs.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

// The code for the granted list; the same for the denied one lies 0x20 above.
struct Code {
  enum : uint32_t {
    kAddByName = 0x92100,
    kRemoveByName = 0x92104,
    kAddById = 0x92108,
    kRemoveById = 0x9210C,
    kGetByName = 0x92118,
    kGetById = 0x9211C,
    kDenied = 0x20,
  };
};

struct RuleRecord {
  enum : uint32_t { kFlags = 0, kProcess = 4, kNameBytes = 4, kName = 8 };
};

std::u16string_view FileNameOf(std::u16string_view program) {
  // Without a slash rfind gives npos, and adding 1 wraps to 0, so the whole string is the name.
  return program.substr(program.rfind(u'/') + 1);
}

int ReadRule(const ControlCall& call, bool by_name, ProcessRule* rule) {
  if (call.input.size() < RuleRecord::kName) return SystemError::kInvalidParameter;
  rule->flags = call.Input<uint32_t>(RuleRecord::kFlags);
  if (!by_name) {
    rule->process = call.Input<uint32_t>(RuleRecord::kProcess);
    // Process numbers are used again, so the start time ties the rule to this one process.
    rule->start = StartOfProcess(rule->process);
    return 0;
  }
  auto bytes = call.Input<uint32_t>(RuleRecord::kNameBytes);
  // The size was checked above, so the subtraction can't wrap.
  if (bytes == 0 || bytes % 2 != 0 || bytes > call.input.size() - RuleRecord::kName)
    return SystemError::kInvalidParameter;
  rule->name.resize(bytes / 2);
  std::memcpy(rule->name.data(), call.input.data() + RuleRecord::kName, bytes);
  return 0;
}

}  // namespace

bool ProcessRules::Control(ControlCall& call, int* error) {
  bool is_denied = (call.code & Code::kDenied) != 0;
  List* list = is_denied ? &denied_ : &granted_;
  // With the list's bit cleared one switch serves both: 0x92124 becomes 0x92104, a removal by name
  // from the denied list.
  uint32_t code = call.code & ~uint32_t{Code::kDenied};
  bool by_name = code == Code::kAddByName || code == Code::kRemoveByName || code == Code::kGetByName;
  switch (code) {
    case Code::kAddByName:
    case Code::kRemoveByName:
    case Code::kAddById:
    case Code::kRemoveById: {
      ProcessRule rule;
      *error = ReadRule(call, by_name, &rule);
      if (*error == 0) *error = Change(rule, code == Code::kAddByName || code == Code::kAddById, list);
      return true;
    }
    case Code::kGetByName:
    case Code::kGetById: {
      std::lock_guard lock(mutex_);
      *error = AnswerRule(call, *list, by_name);
      return true;
    }
  }
  return false;
}

int ProcessRules::Change(const ProcessRule& rule, bool adds, List* list) {
  std::lock_guard lock(mutex_);
  // An equal subject goes first even when adding, so a new rule replaces the old one and its
  // flags.
  size_t removed = std::erase_if(*list, [&](const ProcessRule& other) { return other.SameSubject(rule); });
  if (adds) list->push_back(rule);
  return adds || removed > 0 ? 0 : SystemError::kFileNotFound;
}

int ProcessRules::AnswerRule(ControlCall& call, const List& list, bool by_name) {
  if (call.input.size() < sizeof(uint16_t)) return SystemError::kInvalidParameter;
  int index = call.Input<uint16_t>();
  for (const ProcessRule& rule : list) {
    // The index counts rules of the wanted kind only. With the rules name A, process, name B,
    // index 1 by name passes A and falls to 0, skips the process without counting it, and answers
    // B.
    if (rule.name.empty() == by_name || index-- > 0) continue;
    call.Answer(rule.flags);
    if (!by_name) return call.Answer(rule.process);
    auto bytes = static_cast<uint32_t>(rule.name.size() * 2);
    call.Answer(bytes);
    return call.Answer(rule.name.data(), bytes);
  }
  return SystemError::kEndOfFile;
}

bool ProcessRules::MayOpen(uint32_t process) const {
  if (!is_enabled_) return true;
  std::u16string program;
  const bool is_known = ProgramOf(process, &program) == 0;
  if (!is_known) program.clear();
  std::lock_guard lock(mutex_);
  // A process whose program can't be found out is compared with the denied names by MayBeProgram.
  // Its empty program matches no granted name, so only a granted rule by process number can let it
  // in.
  const bool is_denied =
      Names(denied_, process, program) || (!is_known && std::ranges::any_of(denied_, [&](const auto& rule) {
        return MayBeProgram(process, FileNameOf(rule.name));
      }));
  return !is_denied || Names(granted_, process, program);
}

bool ProcessRules::Names(const List& list, uint32_t process, const std::u16string& program) {
  const std::u16string_view file_name = FileNameOf(program);
  return std::ranges::any_of(list, [&](const ProcessRule& rule) {
    if (!rule.name.empty()) return rule.name == program || rule.name == file_name;
    return rule.process == process && rule.start == StartOfProcess(process);
  });
}

}  // namespace tarn::platform::driver
