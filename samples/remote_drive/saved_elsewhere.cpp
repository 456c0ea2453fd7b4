#include "saved_elsewhere.h"

#include <unistd.h>

#include <algorithm>
#include <vector>

#include "../shared/now.h"
#include "programs.h"

static constexpr size_t kMost = 10'000;                    // somebody may read through all folders
static constexpr std::chrono::seconds kUntilForgotten{1};  // the system may still give some the older one

void SavedElsewhere::NoteOpened(const std::string& path, pid_t program, std::chrono::nanoseconds began) {
  constexpr size_t kMostOfOne = 16;
  const pid_t session = getsid(program);
  const std::lock_guard lock(mutex_);
  if (opened_.size() >= kMost) opened_.clear();
  Readers& readers = opened_[path];
  const bool has_read = readers.contains(program) && readers[program].has_read;
  readers[program] = {session, began, std::chrono::system_clock::now().time_since_epoch(), has_read};
  if (readers.size() > kMostOfOne)
    readers.erase(std::ranges::min_element(readers, {}, [](const auto& each) { return each.second.opened; }));
}

void SavedElsewhere::NoteEarlier(const std::string& path, pid_t program, std::chrono::nanoseconds opened,
                                 bool is_missed) {
  const std::lock_guard lock(mutex_);
  Readers& readers = is_missed ? new_[path].missed_by : opened_[path];
  readers[program] = {.session = getsid(program), .opened = opened, .has_read = true};
}

void SavedElsewhere::NoteNew(const std::string& path, int64_t saved, std::chrono::nanoseconds last_open,
                             bool has_older) {
  constexpr std::chrono::seconds kRecently{30};
  const std::lock_guard lock(mutex_);
  if (new_.size() >= kMost) new_.clear();
  New& here = new_[path];
  here.since = Now();
  here.last_open = std::max(last_open, here.last_open);  // who had the one before open may not know either
  if (here.last_open + kRecently <= here.since) here.last_open = {};
  here.has_older = has_older;
  here.is_read = false;
  std::erase_if(here.missed_by, [](const auto& each) { return each.second.read.count() != 0; });
  // Who saves twice within seconds sends only the second one: others may have opened theirs between the two.
  constexpr std::chrono::seconds kTwice{3}, kBetween{10};
  auto opened = opened_.extract(path);
  if (opened.empty()) return;
  for (auto& [program, reader] : opened.mapped()) {
    reader.is_late = reader.opened + kTwice >= std::chrono::nanoseconds(saved);
    if (reader.has_read || reader.opened + kBetween >= std::chrono::nanoseconds(saved))
      here.missed_by.insert_or_assign(program, reader);
  }
}

void SavedElsewhere::NoteRead(const std::string& path, pid_t program) {
  const pid_t session = getsid(program);
  const std::lock_guard lock(mutex_);
  if (const auto opened = opened_.find(path); opened != opened_.end())
    if (const auto own = opened->second.find(program); own != opened->second.end())
      own->second.has_read = true;
  const auto found = new_.find(path);
  if (found == new_.end()) return;
  New& here = found->second;
  here.is_read = true;
  // It may read for the one that has started it, as a shell, but not for a backup of that one.
  constexpr std::chrono::nanoseconds kLongAgo{1};
  const std::vector<pid_t> family = WithStarters(program);
  for (const pid_t each : family) {
    if (here.last_open.count() == 0) break;
    const auto start = StartOf(each);
    const Reader reader{
        .session = session, .read = kLongAgo, .is_unheard = here.has_older && start < here.last_open};
    if (start < here.last_open + kUntilForgotten) here.missed_by.try_emplace(each, reader);
  }
  for (auto& [missing, reader] : here.missed_by) {
    if (missing == program) reader.read = Now();
    if (reader.session == session) reader.session_knows = true;
    if (std::ranges::count(family, missing) > 0) reader.is_told = true;
  }
  if (here.missed_by.empty() && here.last_open.count() == 0) new_.erase(found);
}

void SavedElsewhere::NoteMade(pid_t program) {
  const std::lock_guard lock(mutex_);
  if (made_.size() >= kMost) made_.clear();
  made_[program] = Now();
}

void SavedElsewhere::Forget(const std::string& path) {
  const std::lock_guard lock(mutex_);
  new_.erase(path);
}

bool SavedElsewhere::Has(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return new_.contains(path);
}

// If just now: who renames or deletes a file has to open it first, and may wait there.
std::chrono::nanoseconds SavedElsewhere::BeganToOpen(const std::string& path, pid_t program) const {
  constexpr std::chrono::seconds kJustNow{1};
  const auto readers = opened_.find(path);
  if (readers == opened_.end()) return std::chrono::nanoseconds::max();
  const auto reader = readers->second.find(program);
  const bool is_just_opened =
      reader != readers->second.end() &&
      reader->second.opened + kJustNow > std::chrono::system_clock::now().time_since_epoch();
  return is_just_opened ? reader->second.began : std::chrono::nanoseconds::max();
}

bool SavedElsewhere::TakeUnknown(const std::string& path, pid_t program, std::chrono::nanoseconds began) {
  constexpr std::chrono::seconds kJustNow{1};
  const std::lock_guard lock(mutex_);
  const auto found = new_.extract(path);
  if (found.empty()) return false;
  const New& here = found.mapped();
  const bool is_unknown =
      here.IsMissedBy(program) ||
      (!here.is_read && here.since + kJustNow > std::min(began, BeganToOpen(path, program)));
  KeepReaders(path, program, here);
  return is_unknown;
}

// It may have the document open all day, and save it again.
void SavedElsewhere::KeepReaders(const std::string& path, pid_t program, const New& before) {
  for (const pid_t each : WithStarters(program)) {
    const auto missing = before.missed_by.find(each);
    if (missing == before.missed_by.end()) continue;
    Reader& reader = opened_[path][each];
    reader.session = missing->second.session;
    reader.has_read |= missing->second.has_read;
  }
}

bool SavedElsewhere::TakeMissed(const std::string& path, pid_t program) {
  const std::lock_guard lock(mutex_);
  const auto found = new_.find(path);
  if (found == new_.end()) return false;
  // Editors that write into the document copy it to a backup before: then they have read the newer one, but show the older.
  const auto own = found->second.missed_by.find(program);
  const auto made = made_.find(program);
  constexpr std::chrono::seconds kBefore{1}, kLongest{60};  // some make it first
  const bool has_copied = found->second.has_older && own != found->second.missed_by.end() &&
                          own->second.read + kLongest > Now() && made != made_.end() &&
                          made->second + kBefore >= own->second.read;
  if (!has_copied && !found->second.IsMissedBy(program)) return false;
  KeepReaders(path, program, found->second);
  new_.erase(found);
  return true;
}

bool SavedElsewhere::New::IsMissedBy(pid_t program) const {
  // The system writes what somebody has changed in a mapped document, which it had to read for that.
  constexpr std::chrono::seconds kForMapping{60};
  const bool is_mapped = program == kSystem && std::ranges::any_of(missed_by, [&](const auto& each) {
                           return each.second.read.count() == 0 || Now() < each.second.read + kForMapping;
                         });
  if (is_mapped) return true;
  // Who has read it just now may have done so for a backup, as above, or the system for the save itself.
  constexpr std::chrono::seconds kForBackup{5}, kForSaving{1};
  if (const auto own = missed_by.find(program); own != missed_by.end()) {
    const Reader& reader = own->second;
    return reader.read.count() == 0 || (reader.is_late && Now() < reader.read + kForBackup) ||
           (reader.is_unheard && Now() < reader.read + kForSaving);
  }
  const auto has_missed = [&](pid_t starter) {
    const auto found = missed_by.find(starter);
    return found != missed_by.end() && found->second.read.count() == 0 && !found->second.is_told;
  };
  if (!missed_by.empty() && std::ranges::any_of(WithStarters(program), has_missed)) return true;
  const pid_t session = getsid(program);
  return MayBeMissedBy(program) || std::ranges::any_of(missed_by, [&](const auto& each) {
           const Reader& reader = each.second;
           return reader.is_late && (!is_read || (reader.session == session && !reader.session_knows));
         });
}

// Programs that don't take a second to replace it, as rm, haven't read it in that.
bool SavedElsewhere::New::MayBeMissedBy(pid_t program) const {
  if (last_open.count() == 0) return false;
  const auto start = StartOf(program);
  return start < last_open || (start < last_open + kUntilForgotten && start + kUntilForgotten < Now());
}
