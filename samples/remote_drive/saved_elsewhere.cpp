#include "saved_elsewhere.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <utility>

#include "../shared/now.h"
#include "programs.h"

static constexpr size_t kMost = 10'000;  // somebody may read through all folders

static std::chrono::nanoseconds SinceEpoch() {
  return std::chrono::system_clock::now().time_since_epoch();
}

SavedElsewhere::Document& SavedElsewhere::Find(const std::string& path) {
  if (documents_.size() >= kMost)
    std::erase_if(documents_, [](const auto& each) { return !each.second.news.has_value(); });
  if (documents_.size() >= kMost) documents_.clear();
  return documents_[path];
}

SavedElsewhere::Reader& SavedElsewhere::Document::Add(pid_t program) {
  constexpr size_t kMostOfOne = 64;
  // Somebody may look at it each second, by a new program every time: those that still run count more.
  const auto worth = [](const auto& each) {
    return std::pair(kill(each.first, 0) == 0 || errno == EPERM, each.second.read);
  };
  if (readers.size() >= kMostOfOne && !readers.contains(program))
    readers.erase(std::ranges::min_element(readers, {}, worth));
  Reader& reader = readers[program];
  reader.session = getsid(program);
  return reader;
}

void SavedElsewhere::NoteOpened(const std::string& path, pid_t program, std::chrono::nanoseconds began) {
  const std::lock_guard lock(mutex_);
  Document& document = Find(path);
  Reader& reader = document.Add(program);
  reader.began = began;
  reader.opened = SinceEpoch();
  reader.may_go_by_older = reader.may_go_by_older || (document.news && began < document.news->since);
}

void SavedElsewhere::NoteEarlier(const std::string& path, pid_t program, std::chrono::nanoseconds opened,
                                 bool is_missed) {
  const std::lock_guard lock(mutex_);
  Document& document = Find(path);
  if (is_missed && !document.news) document.news.emplace();
  (is_missed ? document.news->older : document.readers)[program] = {
      .session = getsid(program), .opened = opened, .read = Now()};
}

void SavedElsewhere::NoteNew(const std::string& path, int64_t saved, std::chrono::nanoseconds last_open,
                             bool has_older) {
  constexpr std::chrono::seconds kRecently{30};
  const std::lock_guard lock(mutex_);
  Document& document = Find(path);
  New& here = document.news ? *document.news : document.news.emplace();
  here.since = Now();
  // Who had the one before open may not know either, however many have come since.
  if (last_open + kRecently > here.since) here.last_open = std::max(last_open, here.last_open);
  here.has_older = has_older;
  // Who saves twice within seconds sends only the second one: others may have opened theirs between the two.
  constexpr std::chrono::seconds kTwice{3}, kBetween{10};
  for (auto& [program, reader] : std::exchange(document.readers, {})) {
    reader.is_late = reader.opened + kTwice >= std::chrono::nanoseconds(saved);
    if (reader.read.count() != 0 || reader.opened + kBetween >= std::chrono::nanoseconds(saved))
      here.older.insert_or_assign(program, reader);
  }
}

void SavedElsewhere::NoteRead(const std::string& path, pid_t program) {
  const std::lock_guard lock(mutex_);
  const auto found = documents_.find(path);
  if (found == documents_.end()) return;
  Document& document = found->second;
  Reader& reader = document.Add(program);
  reader.read = Now();
  if (!document.news) return;
  reader.for_whom = WithStarters(program);
  const bool may_be_missed =
      reader.may_go_by_older || !document.news->older.empty() || document.news->last_open.count() != 0;
  if (!may_be_missed) document.news.reset();
}

void SavedElsewhere::NoteMade(pid_t program) {
  const std::lock_guard lock(mutex_);
  if (made_.size() >= kMost) made_.clear();
  made_[program] = Now();
}

// A program that works in it has its documents by their new names from then on.
void SavedElsewhere::MoveFolder(const std::string& from, const std::string& to) {
  const std::string below = from + "/";
  const std::lock_guard lock(mutex_);
  for (auto at = documents_.lower_bound(below); at != documents_.end() && at->first.starts_with(below);) {
    auto moved = documents_.extract(at++);
    documents_.insert_or_assign(to + moved.key().substr(from.size()), std::move(moved.mapped()));
  }
}

void SavedElsewhere::Forget(const std::string& path) {
  const std::lock_guard lock(mutex_);
  if (const auto found = documents_.find(path); found != documents_.end()) found->second.news.reset();
}

bool SavedElsewhere::Has(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto found = documents_.find(path);
  return found != documents_.end() && found->second.news.has_value();
}

bool SavedElsewhere::TakeUnknown(const std::string& path, pid_t program, std::chrono::nanoseconds began) {
  constexpr std::chrono::seconds kJustNow{1};
  const std::lock_guard lock(mutex_);
  const auto found = documents_.find(path);
  if (found == documents_.end() || !found->second.news) return false;
  Document& document = found->second;
  // Who renames or deletes a file has to open it first, and may wait there.
  const auto own = document.readers.find(program);
  const bool is_just_opened = own != document.readers.end() && own->second.opened + kJustNow > SinceEpoch();
  if (is_just_opened) began = std::min(began, own->second.began);
  const bool is_just_here = document.news->since + kJustNow > began;
  const bool is_unknown = document.IsMissedBy(program) || (is_just_here && !document.IsRead());
  document.EndNews();
  return is_unknown;
}

bool SavedElsewhere::TakeMissed(const std::string& path, pid_t program) {
  const std::lock_guard lock(mutex_);
  const auto found = documents_.find(path);
  if (found == documents_.end() || !found->second.news) return false;
  Document& document = found->second;
  // Editors that write into the document copy it to a backup before: then they have read the newer one, but show the older.
  constexpr std::chrono::seconds kBefore{1}, kLongest{60};  // some make it first
  const auto read = document.LastRead(program);
  const auto made = made_.find(program);
  const bool has_copied = document.news->has_older && read.count() != 0 && read + kLongest > Now() &&
                          made != made_.end() && made->second + kBefore >= read &&
                          document.MayKnowOlder(program);
  if (!has_copied && !document.IsMissedBy(program)) return false;
  document.EndNews();
  return true;
}

// All who had the older one may have it open all day, and save it again.
void SavedElsewhere::Document::EndNews() {
  for (const auto& [program, older] : news->older) {
    Reader& reader = Add(program);
    reader.read = std::max(reader.read, older.read);
  }
  news.reset();
}

std::chrono::nanoseconds SavedElsewhere::Document::LastRead(pid_t program) const {
  const auto own = readers.find(program);
  return own != readers.end() ? own->second.read : std::chrono::nanoseconds(0);
}

bool SavedElsewhere::Document::IsReadBy(const std::function<bool(const Reader& reader)>& is_meant) const {
  return std::ranges::any_of(
      readers, [&](const auto& each) { return each.second.read.count() != 0 && is_meant(each.second); });
}

bool SavedElsewhere::Document::IsRead() const {
  return IsReadBy([](const Reader&) { return true; });
}

bool SavedElsewhere::Document::IsReadFor(pid_t program) const {
  return IsReadBy([&](const Reader& reader) { return std::ranges::count(reader.for_whom, program) > 0; });
}

bool SavedElsewhere::Document::IsMissedBy(pid_t program) const {
  if (program == kSystem) return IsMissedInMapping();
  if (GoesByOlder(program)) return true;
  if (LastRead(program).count() != 0) return IsOnlyReadToSave(program);
  if (news->older.contains(program)) return true;
  if (IsReadFor(program)) return false;
  if (MayKnowOlder(program)) return true;
  const std::vector<pid_t> family = WithStarters(program);
  const auto has_missed = [&](pid_t each) {
    return GoesByOlder(each) || (news->older.contains(each) && !IsReadFor(each));
  };
  if (std::ranges::any_of(family, has_missed)) return true;
  // As "git stash", which reads by one program and replaces by the next.
  const auto goes_by_older = [&](const auto& each) {
    return GoesByOlder(each.first) &&
           std::ranges::find_first_of(each.second.for_whom, family) != each.second.for_whom.end();
  };
  if (std::ranges::any_of(readers, goes_by_older)) return true;
  // What somebody read when there was a newer one already, others may save, as in a terminal.
  const pid_t session = getsid(program);
  const bool is_read_there = IsReadBy([&](const Reader& reader) { return reader.session == session; });
  return std::ranges::any_of(news->older, [&](const auto& each) {
    return each.second.is_late && (!IsRead() || (each.second.session == session && !is_read_there));
  });
}

// Many programs ask for a file's size and time before they open it, and it has come only then. They read as much as the older one had,
// or write behind that.
bool SavedElsewhere::Document::GoesByOlder(pid_t program) const {
  constexpr std::chrono::seconds kLongest{5};
  const auto own = readers.find(program);
  if (own == readers.end() || !own->second.may_go_by_older) return false;
  return own->second.read.count() == 0 || Now() < own->second.read + kLongest;
}

// The system writes what somebody has changed in a mapped document, which it had to read for that.
bool SavedElsewhere::Document::IsMissedInMapping() const {
  constexpr std::chrono::seconds kLongest{60};
  return news->last_open.count() != 0 || std::ranges::any_of(news->older, [&](const auto& each) {
           const auto read = LastRead(each.first);
           return read.count() == 0 || Now() < read + kLongest;
         });
}

// Who has read it just now may have done so for a backup, as above, or the system for the save itself.
bool SavedElsewhere::Document::IsOnlyReadToSave(pid_t program) const {
  constexpr std::chrono::seconds kForBackup{5}, kForSaving{1};
  const auto since = Now() - LastRead(program);
  const auto own = news->older.find(program);
  if (own != news->older.end() && own->second.opened.count() != 0)
    return own->second.is_late && since < kForBackup;
  return news->has_older && since < kForSaving && StartOf(program) < news->last_open;
}

// Without that anybody has heard of it. Programs that don't take a second to replace it, as rm, haven't read it in that.
bool SavedElsewhere::Document::MayKnowOlder(pid_t program) const {
  constexpr std::chrono::seconds kUntilForgotten{1};  // the system may still give some the older one
  if (news->older.contains(program)) return true;
  if (news->last_open.count() == 0) return false;
  const auto start = StartOf(program);
  return start < news->last_open ||
         (start < news->last_open + kUntilForgotten && start + kUntilForgotten < Now());
}
