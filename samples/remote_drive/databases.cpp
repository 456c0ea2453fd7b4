#include "databases.h"

#include <algorithm>
#include <array>
#include <cstring>

bool IsDatabase(std::string_view start) {
  constexpr size_t kVersion = 18;
  constexpr char kWithoutLog = 1;
  return start.size() > kVersion && start.starts_with(kMarkOfDatabase) && start[kVersion] == kWithoutLog;
}

bool IsOpenDatabase(LocalFiles& files, const std::string& path) {
  std::array<char, kStartOfDatabase> start = {};
  struct stat status;
  return files.Look(path, &status) == 0 && status.st_size >= std::ssize(start) &&
         files.cache().ReadFile(path, 0, start.data(), start.size()).empty() &&
         IsDatabase({start.data(), start.size()});
}

uint32_t CountChanges(std::string_view start) {
  constexpr size_t kAt = 24;
  uint32_t count = 0;
  if (start.size() < kStartOfDatabase) return count;
  for (const char byte : start.substr(kAt, sizeof count)) count = count << 8 | static_cast<uint8_t>(byte);
  return count;
}

std::string DatabaseOf(const std::string& path) {
  for (const std::string_view end : {kJournal, kLog, kIndex})
    if (path.ends_with(end)) return path.substr(0, path.size() - end.size());
  return "";
}

static bool IsIndex(std::string_view start) {
  constexpr uint32_t kVersion = 3'007'000;
  uint32_t version = 0;
  if (start.size() >= sizeof version) std::memcpy(&version, start.data(), sizeof version);
  return version == kVersion;
}

// A journal begins with zeros until it is safe on the disk, and the database stays as it is until then: a killed program's says nothing.
// One that is kept for the next transaction has no size of a sector either.
bool IsJournalInUse(std::string_view start, bool is_open) {
  constexpr std::string_view kMark = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7", kNoMark{"\0\0\0\0\0\0\0\0", 8};
  constexpr std::string_view kMarkOfLog = "\x37\x7f\x06";
  constexpr size_t kSectorSize = 20, kCount = 4;
  if (start.starts_with(kMarkOfLog)) return true;
  if (IsIndex(start)) return is_open;  // the next program makes it anew
  if (start.size() < kStartOfJournal ||
      !(start.starts_with(kMark) || (is_open && start.starts_with(kNoMark))))
    return false;
  const std::string_view size = start.substr(kSectorSize, kCount);  // the highest byte first
  return size.front() == 0 && std::ranges::any_of(size, [](char byte) { return byte != 0; });
}

static bool IsNeeded(LocalFiles& files, const std::string& journal) {
  struct stat status;
  std::array<char, kStartOfJournal> start = {};
  const bool may_be = files.Look(journal, &status) == 0 && S_ISREG(status.st_mode) &&
                      status.st_size >= std::ssize(start) && files.HasChanges(journal);
  if (!may_be) return false;
  // Its program was killed, or keeps it for the next transaction.
  const bool is_closed = !files.IsOpen(journal);
  if (is_closed && files.Open(journal) != 0) return true;
  const bool is_in_use = !files.cache().ReadFile(journal, 0, start.data(), start.size()).empty() ||
                         IsJournalInUse({start.data(), start.size()}, !is_closed);
  if (is_closed) files.Close(journal);
  return is_in_use;
}

// With a log the file changes only when that is written back: without it, it is as it was then.
bool HasNewJournal(LocalFiles& files, const std::string& path) {
  const std::string log = path + std::string(kLog);
  return IsNeeded(files, path + std::string(kJournal)) || (!files.IsOpen(log) && IsNeeded(files, log));
}

bool IsWithinTransaction(LocalFiles& files, const std::string& path) {
  const auto is_used = [&](std::string_view end) { return files.HadDatabaseOpen(path + std::string(end)); };
  return (is_used(kJournal) || is_used(kLog)) && HasNewJournal(files, path);
}
