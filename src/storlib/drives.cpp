#include "storlib/drives.h"

#include <memory>

#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/modules/volumes.h"
#include "platform/system/notices.h"
#include "platform/text/ascii.h"
#include "platform/threads/events.h"
#include "platform/threads/thread.h"

namespace tarn {

namespace {

constexpr int kNoLetter = -1, kFirstFree = 3, kLetters = 26;

int LetterIndex(char16_t c) {
  char16_t lower = platform::ToLowerAscii(c);
  return lower >= u'a' && lower <= u'z' ? lower - u'a' : kNoLetter;
}

}  // namespace

bool StorLibIsDriveName(std::u16string_view name) {
  return name.size() == 2 && name[1] == u':' && LetterIndex(name[0]) != kNoLetter;
}

bool StorLibIsValidMountingPointName(std::u16string_view name, bool strict) {
  if (name.empty()) return false;
  if (name.size() >= 2 && name[1] == u':') {
    if (!StorLibIsDriveName(name.substr(0, 2))) return false;
    name.remove_prefix(2);
    if (!name.empty() && (strict || (name[0] != u'\\' && name[0] != u'/'))) return false;
  }
  return name.find_first_of(u":*?\"<>|") == name.npos;
}

bool StorLibFindFreeDriveLetter(std::u16string* drive) {
  uint32_t used = platform::GetLogicalDrives();
  for (int i = kFirstFree; i < kLetters; ++i) {
    if (used >> i & 1) continue;
    *drive = {static_cast<char16_t>(u'A' + i), u':'};
    return true;
  }
  platform::SetLastError(platform::SystemError::kNoSystemResources);
  return false;
}

void StorLibShellNotifyDrive(char16_t letter, bool arrival) {
  constexpr uint32_t kAdded = 0x100, kRemoved = 0x80;
  char16_t upper = static_cast<char16_t>(u'A' + LetterIndex(letter));
  platform::SHChangeNotify(arrival ? kAdded : kRemoved, std::u16string{upper, u':'});
}

void StorLibSendSymLinkBroadcastNotification(char16_t letter, bool arrival, bool asynchronous) {
  constexpr uint32_t kArrived = 0x8000, kRemoved = 0x8004;
  constexpr uint32_t kPatience = 12'000;  // milliseconds
  int index = LetterIndex(letter);
  if (!kStorLibBroadcasts || index == kNoLetter) return;
  // A program that doesn't answer holds up this thread and no other.
  auto done = std::make_shared<platform::Event>(platform::EventReset::kManual);
  bool started = platform::RunOnThreadOfItsOwn([=] {
    platform::BroadcastDeviceChange(arrival ? kArrived : kRemoved, 1u << index);
    done->Set();
  });
  if (!started)
    DsLogCallFailure("CreateThread");
  else if (!asynchronous)
    done->Wait(kPatience);
}

}  // namespace tarn
