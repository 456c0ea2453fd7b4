#include "tarnapi/rules.h"

#include <vector>

#include "drvsuplib/errors.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "storlib/bus.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr size_t kHeader = 8;  // two numbers ahead of the name
constexpr uint32_t kMostRules = 0x10000;
constexpr int kInvalidIndex = 1413;

// Of the list of granted processes; the one of denied processes has its own, a fixed distance further.
struct RuleControl {
  enum : uint32_t {
    kAddName = 0x92100,
    kRemoveName = 0x92104,
    kAddId = 0x92108,
    kRemoveId = 0x9210C,
    kGetName = 0x92118,
    kGetId = 0x9211C,
    kToDenied = 0x20,
  };
};

uint32_t CodeFor(TarnRuleList list, uint32_t code) {
  return list == TarnRuleList::kDenied ? code + RuleControl::kToDenied : code;
}

uint32_t Pack(const TarnRuleEffect& effect) {
  return (effect.on ? 1 : 0) | (effect.access_mask & 3) << 1;
}

TarnRuleEffect Unpack(uint32_t flags) {
  return {(flags & 1) != 0, flags >> 1 & 3};
}

bool SendName(uint32_t storage, uint32_t code, uint32_t flags, std::u16string_view name) {
  if (name.empty()) return Fail(SystemError::kInvalidParameter);
  std::vector<uint8_t> record(kHeader + name.size() * sizeof(char16_t));
  StoreLittle(&record[0], flags);
  StoreLittle(&record[4], static_cast<uint32_t>(name.size() * sizeof(char16_t)));
  StoreText(&record[kHeader], name);
  return StorLibStorageDeviceIoControl(storage, code, record.data(), static_cast<uint32_t>(record.size()));
}

bool SendId(uint32_t storage, uint32_t code, uint32_t flags, uint32_t process_id) {
  uint32_t record[] = {flags, process_id};
  return StorLibStorageDeviceIoControl(storage, code, record, sizeof record);
}

}  // namespace

bool TarnApplyProcessRuleByName(uint32_t storage, TarnRuleList list, std::u16string_view name,
                                const TarnRuleEffect& effect) {
  return SendName(storage, CodeFor(list, RuleControl::kAddName), Pack(effect), name);
}

bool TarnApplyProcessRuleById(uint32_t storage, TarnRuleList list, uint32_t process_id,
                              const TarnRuleEffect& effect) {
  return SendId(storage, CodeFor(list, RuleControl::kAddId), Pack(effect), process_id);
}

bool TarnRemoveProcessRuleByName(uint32_t storage, TarnRuleList list, std::u16string_view name) {
  return SendName(storage, CodeFor(list, RuleControl::kRemoveName), 0, name);
}

bool TarnRemoveProcessRuleById(uint32_t storage, TarnRuleList list, uint32_t process_id) {
  return SendId(storage, CodeFor(list, RuleControl::kRemoveId), 0, process_id);
}

bool TarnGetProcessRuleByName(uint32_t storage, TarnRuleList list, uint32_t index, std::u16string* name,
                              TarnRuleEffect* effect) {
  constexpr size_t kFirstNameBytes = 520;
  if (index >= kMostRules) return Fail(kInvalidIndex);
  std::vector<uint8_t> answer(kHeader + kFirstNameBytes);
  for (;;) {
    bool sent =
        StorLibStorageDeviceIoControl(storage, CodeFor(list, RuleControl::kGetName), &index, sizeof index,
                                      answer.data(), static_cast<uint32_t>(answer.size()));
    size_t bytes = LoadLittle<uint32_t>(&answer[4]);
    if (!sent) {
      bool is_short = platform::GetLastError() == SystemError::kMoreData && bytes > answer.size() - kHeader;
      if (!is_short) return false;
      answer.assign(kHeader + bytes, 0);
      continue;
    }
    *effect = Unpack(LoadLittle<uint32_t>(&answer[0]));
    *name = LoadText(&answer[kHeader], std::min(bytes, answer.size() - kHeader));
    return true;
  }
}

bool TarnGetProcessRuleById(uint32_t storage, TarnRuleList list, uint32_t index, uint32_t* process_id,
                            TarnRuleEffect* effect) {
  if (index >= kMostRules) return Fail(kInvalidIndex);
  auto short_index = static_cast<uint16_t>(index);
  uint32_t answer[2] = {};
  if (!StorLibStorageDeviceIoControl(storage, CodeFor(list, RuleControl::kGetId), &short_index,
                                     sizeof short_index, answer, sizeof answer))
    return false;
  *effect = Unpack(answer[0]);
  *process_id = answer[1];
  return true;
}

}  // namespace tarn
