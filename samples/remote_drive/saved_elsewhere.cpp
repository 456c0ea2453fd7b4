#include "saved_elsewhere.h"

#include <unistd.h>

#include <algorithm>

#include "../shared/now.h"

static constexpr size_t kMost = 10'000;  // somebody may read through all folders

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

void SavedElsewhere::NoteNew(const std::string& path, int64_t saved) {
  const std::lock_guard lock(mutex_);
  if (new_.size() >= kMost) new_.clear();
  New& here = new_[path];
  here.since = Now();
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
  found->second.is_read = true;
  for (auto& [missing, reader] : found->second.missed_by) {
    if (missing == program) reader.read = Now();
    if (reader.session == session) reader.session_knows = true;
  }
  if (found->second.missed_by.empty()) new_.erase(found);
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
  KeepReader(path, program, here);
  return is_unknown;
}

// It may have the document open all day, and save it again.
void SavedElsewhere::KeepReader(const std::string& path, pid_t program, const New& before) {
  const auto own = before.missed_by.find(program);
  if (own == before.missed_by.end()) return;
  Reader& reader = opened_[path][program];
  reader.session = own->second.session;
  reader.has_read |= own->second.has_read;
}

bool SavedElsewhere::TakeMissed(const std::string& path, pid_t program) {
  const std::lock_guard lock(mutex_);
  const auto found = new_.find(path);
  if (found == new_.end()) return false;
  // Editors that write into the document copy it to a backup before: then they have read the newer one, but show the older.
  const auto own = found->second.missed_by.find(program);
  const auto made = made_.find(program);
  constexpr std::chrono::seconds kBefore{1};  // some make it first
  const bool has_copied = own != found->second.missed_by.end() && own->second.read.count() != 0 &&
                          made != made_.end() && made->second + kBefore >= own->second.read;
  if (!has_copied && !found->second.IsMissedBy(program)) return false;
  KeepReader(path, program, found->second);
  new_.erase(found);
  return true;
}

bool SavedElsewhere::New::IsMissedBy(pid_t program) const {
  // Who has read it just now may have done so for a backup, as above.
  constexpr std::chrono::seconds kForBackup{5};
  if (const auto own = missed_by.find(program); own != missed_by.end())
    return own->second.read.count() == 0 || (own->second.is_late && Now() < own->second.read + kForBackup);
  const pid_t session = getsid(program);
  return std::ranges::any_of(missed_by, [&](const auto& each) {
    const Reader& reader = each.second;
    return reader.is_late && (!is_read || (reader.session == session && !reader.session_knows));
  });
}
