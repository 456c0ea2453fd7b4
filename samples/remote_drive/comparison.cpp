#include "comparison.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <optional>
#include <utility>

#include "../shared/hidden_names.h"
#include "../shared/now.h"
#include "../shared/paths.h"
#include "databases.h"
#include "side_by_side.h"
#include "try_now.h"

namespace {

// With many folders the remote shouldn't do nothing else.
constexpr std::chrono::seconds kShortestPause{5};
constexpr int kPauseForRound = 20;
constexpr std::chrono::seconds kBeforeItIsGone{1};

constexpr int kGoes = -1;  // of Settle: the remote has none, or another kind

struct Listing {
  int error = 0;
  std::vector<FolderEntry> entries;
  bool is_read_only = false, is_protected = false;
};

bool AreAlike(const struct stat& a, const struct stat& b) {
  if (S_ISDIR(a.st_mode)) return S_ISDIR(b.st_mode);
  const bool has_same_mode =
      PermissionsFor(b, a) == (b.st_mode & ALLPERMS) || PermissionsFor(a, b) == (a.st_mode & ALLPERMS);
  return S_ISREG(a.st_mode) && S_ISREG(b.st_mode) && has_same_mode && VersionOf(a) == VersionOf(b);
}

}  // namespace

Comparison::Comparison(const Remote& remote, LocalFiles& files, ExchangedFiles& exchanged, Holders& holders,
                       News& news, NameGate& gate, NameGate& writing, Readers& readers, SetAside set_aside,
                       Changed changed)
    : remote_(remote),
      files_(files),
      exchanged_(exchanged),
      holders_(holders),
      news_(news),
      gate_(gate),
      writing_(writing),
      readers_(readers),
      set_aside_(std::move(set_aside)),
      changed_(std::move(changed)) {}

void Comparison::Start() {
  CompareAll({});
}

void Comparison::GoOn() {
  is_mounted_ = true;
  thread_ = std::jthread([this](const std::stop_token& end) { Run(end); });
}

void Comparison::Run(const std::stop_token& end) {
  std::mutex mutex;
  std::condition_variable_any ended;
  const auto wait = [&](std::chrono::seconds pause) {
    std::unique_lock lock(mutex);
    ended.wait_for(lock, end, pause, [] { return false; });
    return !end.stop_requested();
  };
  std::chrono::nanoseconds next{0};  // when all is due
  while (wait(kShortestPause)) {
    const bool is_due = Now() >= next;
    bool is_there = false;
    (void)TryNow([&] { is_there = is_due ? CompareAll(end) : CompareUsed(end); });
    if (!is_there || is_due) next = Now();
    if (is_there && is_due) next += pause_;
    if (missing_.empty()) continue;
    if (!wait(kBeforeItIsGone)) return;
    (void)TryNow([&] { CompareMissing(end); });
  }
}

bool Comparison::CompareAll(const std::stop_token& end) {
  constexpr ptrdiff_t kLeastAtOnce = 50, kMostAtOnce = 1000;
  constexpr std::chrono::seconds kQuick{1};  // over a slow line those in use would wait for all
  ptrdiff_t at_once = kLeastAtOnce;
  const auto begin = Now();
  auto next = begin;  // when those in use are due
  std::vector<std::string> waiting = {"/"};
  while (!waiting.empty()) {
    if (Now() >= next) {
      if (!CompareUsed(end)) return false;
      next = Now() + kShortestPause;
    }
    const auto last = waiting.begin() + std::min(at_once, std::ssize(waiting));
    const std::vector<std::string> folders(waiting.begin(), last);
    waiting.erase(waiting.begin(), last);
    const auto started = Now();
    if (!CompareFolders(folders, &waiting, end)) return false;
    at_once = Now() < started + kQuick ? std::min(2 * at_once, kMostAtOnce) : kLeastAtOnce;
  }
  // A folder that others have deleted goes when it is empty here: from the inside out.
  const std::vector<std::string> above(above_missing_.begin(), above_missing_.end());
  if (!CompareFolders(above, &waiting, end)) return false;
  above_missing_.clear();
  // In one of two rounds the system may have waited for the network to come back.
  const auto took = Now() - begin;
  pause_ = kPauseForRound * std::min(took, std::exchange(took_, took));
  const std::lock_guard lock(mutex_);
  is_large_ = pause_ > kShortestPause;
  if (!is_large_) used_.clear();
  return true;
}

bool Comparison::CompareUsed(const std::stop_token& end) {
  std::vector<std::string> folders, below;
  {
    const std::lock_guard lock(mutex_);
    for (const UsedFolder& used : used_) folders.push_back(used.path);
  }
  const bool is_there = remote_.IsThere() && CompareFolders(folders, &below, end, true);
  const std::lock_guard lock(mutex_);
  looked_at_.clear();
  for (UsedFolder& used : used_)
    used.is_compared = is_there && (used.is_compared || std::ranges::count(folders, used.path) > 0);
  return is_there;
}

void Comparison::CompareMissing(const std::stop_token& end) {
  std::set<std::string> folders;
  for (const auto& [path, since] : missing_) folders.insert(FolderOf(path));
  std::vector<std::string> below;
  (void)CompareFolders({folders.begin(), folders.end()}, &below, end);
  missing_.clear();
}

bool Comparison::CompareFolders(const std::vector<std::string>& folders, std::vector<std::string>* below,
                                const std::stop_token& end, bool with_those_above) {
  news_.StartWatch();
  exchanged_folders_.BeginListing();
  std::vector<Listing> listings(folders.size());
  RunSideBySide(folders.size(), [&](size_t i) {
    listings[i].error = end.stop_requested() ? ECANCELED : remote_.List(folders[i], &listings[i].entries);
    const bool has_answered = listings[i].error == 0 || listings[i].error == EACCES;
    listings[i].is_read_only = has_answered && remote_.IsReadOnly(folders[i]);
    listings[i].is_protected = has_answered && remote_.IsProtected(folders[i]);
  });
  for (size_t i = 0; i < folders.size(); ++i) {
    const auto& [error, entries, is_read_only, is_protected] = listings[i];
    if (error == ENETDOWN || error == ECANCELED) return false;
    if (error == ENOENT && folders[i] != "/")
      above_missing_.insert(FolderOf(folders[i].substr(0, folders[i].size() - 1)));
    NoteReadOnly(folders[i], is_read_only, is_protected);
    if (error == 0 && with_those_above) CompareThoseAbove(folders[i]);
    if (error == EACCES && is_read_only) AddFolders(folders[i], below);  // closed, too
    if (error != 0 && error != ENOENT)                                   // a new folder isn't there yet
      Report(folders[i], error);
    else if (CompareFolder(folders[i], error == 0 ? &entries : nullptr, below) != 0)
      return false;
  }
  return true;
}

// When its owner has just protected it here, or has ended that, the remote has yet to hear, and what is done in it counts
// (Delivery::Change).
void Comparison::NoteReadOnly(const std::string& folder, bool is_read_only, bool is_protected) {
  struct stat here;
  const std::string path = folder == "/" ? folder : folder.substr(0, folder.size() - 1);
  if (is_protected && (news_.Has(path) || news_.IsOwn(path))) return;
  const bool is_by_us = files_.Look(path, &here) == 0 && (here.st_mode & S_IWUSR) == 0;
  const bool is_refused = is_read_only || (is_protected && !is_by_us);
  if (files_.IsReadOnly(folder) != is_refused) files_.NoteReadOnly(folder, is_refused);
}

// Who saves what is in a folder that has just become private mustn't take it for one for all.
void Comparison::CompareThoseAbove(const std::string& folder) {
  struct stat here, there;
  for (const std::string& path : FoldersAbove(folder))
    if (files_.Look(path, &here) == 0 && remote_.GetStatusOfListed(path, &there) == 0 &&
        S_ISDIR(here.st_mode) && S_ISDIR(there.st_mode))
      (void)SettlePermissions(path, here, there);
}

void Comparison::AddFolders(const std::string& folder, std::vector<std::string>* below) const {
  std::vector<FolderEntry> here;
  (void)ListFolder(files_.names(), folder, &here);
  for (const FolderEntry& entry : here)
    if (S_ISDIR(entry.status.st_mode)) below->push_back(folder + entry.name + "/");
}

int Comparison::CompareFolder(const std::string& folder, const std::vector<FolderEntry>* there,
                              std::vector<std::string>* below) {
  std::vector<FolderEntry> here;
  if (int error = ListFolder(files_.names(), folder, &here)) {
    if (error != ENOENT && error != ENOTDIR) Report(folder, error);
    return 0;
  }
  struct stat own, top;
  if (folder == "/" && there != nullptr && files_.Look("/", &own) == 0 &&
      remote_.GetStatusOfListed("/", &top) == 0)
    (void)Compare("/", &own, &top);
  // What is in it goes first. Nobody may take it for empty meanwhile.
  const bool is_gone = there == nullptr && IsOthers(folder, here);
  if (is_gone) files_.NoteUnseen(folder, true);
  std::map<std::string, std::pair<Status, Status>> all;
  for (const FolderEntry& entry : here) all[entry.name].first = &entry.status;
  if (there != nullptr)
    for (const FolderEntry& entry : *there) all[entry.name].second = &entry.status;
  bool is_whole = true;
  for (const auto& [name, both] : all) {
    const std::string path = folder + name;
    const int error = there != nullptr && IsJustMissing(path, both.first, both.second)
                          ? EAGAIN
                          : Compare(path, both.first, both.second);
    if (error == ENETDOWN) return error;
    if (error != 0 && error != EAGAIN) Report(path, error);
    is_whole = is_whole && error == 0;
    const Status status = both.second != nullptr ? both.second : both.first;
    if (S_ISDIR(status->st_mode)) below->push_back(path + "/");
  }
  if (is_whole && !is_gone && files_.IsUnseen(folder)) files_.NoteUnseen(folder, false);
  if (is_whole) {
    exchanged_folders_.EndComparison(folder.substr(0, folder.size() - 1));
    const std::lock_guard lock(mutex_);
    compared_.insert(folder);
  }
  return 0;
}

// Programs that unpack a newer version delete a document and make it anew. So one that the remote lacks is looked for twice.
bool Comparison::IsJustMissing(const std::string& path, Status here, Status there) {
  const bool is_missing = there == nullptr && S_ISREG(here->st_mode) && is_mounted_ && !news_.Has(path) &&
                          !files_.HasChanges(path);
  if (is_missing && Now() < missing_.try_emplace(path, Now()).first->second + kBeforeItIsGone) return true;
  missing_.erase(path);
  return false;
}

// Whether nothing in it, nor itself, is only here: the remote has had all.
bool Comparison::IsOthers(const std::string& folder, const std::vector<FolderEntry>& here) {
  const std::string path = folder.substr(0, folder.size() - 1);
  struct stat status;
  if (path.empty() || news_.Has(path) || news_.IsOwn(path) || files_.Look(path, &status) != 0) return false;
  return !MayBeUntold(path, status) && std::ranges::none_of(here, [&](const FolderEntry& entry) {
    const std::string inside = folder + entry.name;
    return news_.Has(inside) || (S_ISREG(entry.status.st_mode) && files_.HasChanges(inside));
  });
}

bool Comparison::HasCompared(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return compared_.contains(FolderOf(path));
}

bool Comparison::IsReadOnly(const std::string& path) const {
  return files_.IsReadOnly(FolderOf(path));
}

void Comparison::Report(const std::string& path, int error) const {
  if (!is_mounted_) std::fprintf(stderr, "%s: %s\n", path.c_str(), std::strerror(error));
}

// EAGAIN when nobody can tell now.
int Comparison::Compare(const std::string& path, Status here, Status there) {
  const auto is_unknown = [](Status status) { return status != nullptr && status->st_mode == 0; };
  if (is_unknown(here) || is_unknown(there)) return EAGAIN;
  if (here != nullptr && there != nullptr && AreAlike(*here, *there)) {
    if (S_ISDIR(here->st_mode) && !HasCompared(path) && files_.IsUntold(path)) news_.Note(path);
    if (S_ISDIR(here->st_mode)) return SettlePermissions(path, *here, *there);
    if (!MayBeOther(path, *here, *there)) {
      if (files_.IsOpen(path)) files_.versions().Know(path, there->st_ino);
      return 0;
    }
  }
  if (there == nullptr && S_ISREG(here->st_mode) && IsLeftInTransaction(path))
    return news_.IsOwn(path) ? EAGAIN : set_aside_(path);
  const bool is_other_kind =
      here != nullptr && there != nullptr && S_ISDIR(here->st_mode) != S_ISDIR(there->st_mode);
  if (here != nullptr && (is_other_kind || S_ISREG(here->st_mode)) && HasChangesBelow(path)) {
    if (is_other_kind && news_.IsOwn(path)) return EAGAIN;  // the remote may have it by now
    const int error = is_other_kind ? set_aside_(path) : 0;
    if (error != 0 || !is_other_kind) return error;  // the bytes will bring along what differs
  }
  if (here != nullptr && there != nullptr) EndJournals(path);
  std::optional<Readers::Exchange> exchange(std::in_place, readers_, path);
  std::optional<DatabaseLock> lock;
  const Holder holder = holders_.Find(path, &lock);
  const int error = Undisturbed(path, [&] {
    struct stat now;
    const bool is_untold = there == nullptr && files_.Look(path, &now) == 0 && MayBeUntold(path, now);
    const bool may_be_ours = is_mounted_ && news_.IsOwn(path);
    if (may_be_ours && !is_untold) return EAGAIN;
    // Who has opened it since its folder was listed may have taken up a newer version.
    const bool is_newer = here != nullptr && S_ISREG(here->st_mode) && files_.Look(path, &now) == 0 &&
                          VersionOf(now) != VersionOf(*here);
    if (is_newer) return EAGAIN;
    if (there == nullptr || !lock) return Settle(path, there, holder);
    // Others may have changed the database again, and nobody has the listed version any more.
    struct stat newest;
    return remote_.GetStatus(path, &newest) == 0 ? Settle(path, &newest, holder) : EAGAIN;
  });
  exchange.reset();
  lock.reset();  // before its programs may wait for the remote
  // Whoever has it open all day would be without it when the remote goes. But one that others add to all the time, and that is only
  // read here, may be large.
  const bool is_wanted = here != nullptr && there != nullptr && S_ISREG(there->st_mode) &&
                         (VersionOf(*here) == VersionOf(*there) || files_.HasWriter(path));
  if (error != 0 || !is_wanted || !files_.IsOpen(path) || !files_.CanHold(path, there->st_size)) return error;
  const SteadyPaths::Hold hold(files_.steady(), path);
  if (files_.Open(path, true) == 0) files_.Close(path);
  return 0;
}

int Comparison::See(const std::string& folder) {
  if (!files_.IsUnseen(folder)) return 0;
  const NameGate::Pass pass(seeing_, NameGate::kChange, {folder});
  if (!files_.IsUnseen(folder)) return 0;
  std::vector<FolderEntry> there, here;
  int error = remote_.List(folder, &there);
  if (error == ENETDOWN && ListFolder(files_.names(), folder, &here) == 0 && !here.empty()) return 0;
  if (error != 0) return error;
  for (const FolderEntry& entry : there) {
    const std::string path = folder + entry.name;
    const bool is_new = entry.status.st_mode != 0 && files_.Lacks(path);
    const auto settle = [&] { return Settle(path, &entry.status, Holder::kNobody); };
    if (int failed = is_new ? Undisturbed(path, settle) : 0) error = failed;
  }
  if (error != 0) return error;
  files_.NoteUnseen(folder, false);
  const std::lock_guard lock(mutex_);
  compared_.insert(folder);  // what comes from now on is new
  return 0;
}

int Comparison::Look(const std::string& path) {
  constexpr int kMostTimes = 3;
  EndJournals(path);
  bool is_other = false;  // than what its programs may follow: others have just saved again
  int error = 0;
  for (int i = 0; i == 0 || (is_other && i < kMostTimes); ++i)
    error = LookAt(path, holders_.Find(path, nullptr), &is_other);
  return error;
}

int Comparison::LookAt(const std::string& path, Holder holder, bool* is_other) {
  *is_other = false;
  return Undisturbed(path, [&] {
    struct stat there, here;
    const int error = remote_.GetStatus(path, &there);
    if (error != 0 && error != ENOENT) return error;
    // Whoever opens it goes by the permissions that he has just seen. Others come with the next round.
    if (error == 0 && files_.Look(path, &here) == 0 && S_ISREG(here.st_mode) && S_ISREG(there.st_mode) &&
        files_.Known(path).sent == VersionOf(there))
      there.st_mode = here.st_mode;
    *is_other = error == 0 && holder == Holder::kFollows && !holders_.MayFollow(path, VersionOf(there));
    if (*is_other) return EAGAIN;
    const int settled = Settle(path, error == 0 ? &there : nullptr, holder);
    if (error == ENOENT && settled == kGoes)
      files_.NoteUnseen(FolderOf(path), true);  // perhaps all of it has
    return settled;
  });
}

bool Comparison::Use(const std::string& folder) {
  constexpr size_t kMost = 128;
  const std::lock_guard lock(mutex_);
  if (!is_large_) return true;
  UsedFolder used{folder, false};
  if (const auto found = std::ranges::find(used_, folder, &UsedFolder::path); found != used_.end()) {
    used.is_compared = found->is_compared;
    used_.erase(found);
  }
  if (used_.size() == kMost) used_.erase(used_.begin());
  used_.push_back(used);
  return used.is_compared;
}

// Who reads through all folders mustn't wait for each, on a network.
void Comparison::LookBeforeOpen(const std::string& path) {
  constexpr size_t kMostAtOnce = 16;
  const bool is_compared = Use(FolderOf(path));
  if (!remote_.Answers()) return;
  if (files_.LacksSome(path)) {  // what is missing would come of another version than the rest
    struct stat there;
    if (remote_.GetStatus(path, &there) != 0 || !remote_.IsKnown(there, files_.Known(path))) (void)Look(path);
    return;
  }
  if (files_.IsInDoubt(path)) return (void)ReadAnew(path);
  if (is_compared) return;
  if (struct stat there; remote_.IsQuick()) {
    const bool is_there = remote_.GetStatusOfListed(path, &there) == 0;
    if (is_there && files_.ChangeTime(path) == ChangeTimeOf(there)) return;
  } else {
    const std::lock_guard lock(mutex_);
    if (looked_at_.size() == kMostAtOnce || !looked_at_.insert(path).second) return;
  }
  (void)Look(path);
}

// Once a program has it open that would be another file, and `cp` takes it for one that was replaced while it was copied.
int Comparison::ReadAnew(const std::string& path) {
  return Undisturbed(path, [&] {
    struct stat here, there;
    if (int error = remote_.GetStatus(path, &there)) return error;
    const bool is_same = files_.Look(path, &here) == 0 && S_ISREG(there.st_mode) && !news_.Has(path) &&
                         !files_.HasChanges(path) && files_.Known(path).sent == VersionOf(there);
    if (!is_same) return EAGAIN;
    there.st_mode = here.st_mode;  // that was seen just before
    return Follow(path, there, Holder::kNobody);
  });
}

int Comparison::Undisturbed(const std::string& path, const std::function<int()>& settle) {
  // Or it couldn't be deleted while it is open.
  const NameGate::Pass writing(writing_, NameGate::kChange, {path});
  const auto run = [&](const std::function<int()>& work) {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path});
    return work();
  };
  // The last to close a file waits for what is being read, and that may wait for the gate.
  const bool is_open = files_.cache().HasFile(path) && files_.Open(path) == 0;
  const Descriptor opened = files_.names().Open(path, O_PATH);
  int error = run(settle);
  if (is_open && !exchanged_.Close(opened.Get())) files_.Close(path);
  if (error == kGoes) {
    error = run([&] { return files_.IsOpen(path) || HasChangesBelow(path) ? 0 : Tell(files_.Forget(path)); });
    if (error == 0) error = run(settle);
    if (error == kGoes) error = 0;  // the next time
  }
  files_.DeleteDiscarded();
  return error;
}

int Comparison::Settle(const std::string& path, Status there, Holder holder) {
  // A link or a pipe shows here as little as in a list: whatever replaces it mustn't get its permissions.
  if (there != nullptr && !S_ISREG(there->st_mode) && !S_ISDIR(there->st_mode)) there = nullptr;
  struct stat here;
  if (files_.Look(path, &here) != 0) {
    if (there == nullptr) return 0;
    // A journal, or log, that came with another version of its database would be put back into this one.
    if (const std::string database = DatabaseOf(path); !database.empty() && files_.HasChanges(database))
      return EAGAIN;
    const int error = files_.Add(path, *there);
    if (error == 0 && S_ISDIR(there->st_mode))
      files_.NoteOwner(path, remote_.WithList(path, OwnerOf(*there)));
    changed_(S_ISREG(there->st_mode) ? path : "", there->st_ino, 0);
    return error;
  }
  if (there != nullptr && S_ISDIR(here.st_mode) != S_ISDIR(there->st_mode)) return kGoes;
  if (there == nullptr && MayBeUntold(path, here)) news_.Note(path);
  if (S_ISREG(here.st_mode)) return SettleFile(path, here, there, holder);
  return there != nullptr ? 0 : SettleFolder(path);
}

// Those for its owner don't count: here he may always add what the remote has in it.
int Comparison::SettlePermissions(const std::string& folder, const struct stat& here,
                                  const struct stat& there) {
  const bool is_same = (here.st_mode | S_IRWXU) == (there.st_mode | S_IRWXU);
  const Owner owner = remote_.WithList(folder, OwnerOf(there));
  const Owner last = files_.OwnerThere(folder);
  const bool is_others = last.IsAnother(owner), is_another = last.HasOtherNumber(owner);
  const bool lets_in = is_others || (there.st_mode & ~here.st_mode & (S_IXGRP | S_IXOTH)) != 0;
  // These are saved where nobody could read them.
  const auto is_awaited = [&] {
    const bool may_save_old =
        is_another && (exchanged_folders_.HasOldFiles(folder, owner.number) || files_.HasWriterBelow(folder));
    return lets_in && (may_save_old || HasChangesBelow(folder));
  };
  if (is_awaited()) return 0;
  if (!is_others) files_.NoteOwner(folder, owner);
  if (is_same && !is_others && !files_.HasOwnPermissions(folder, here)) return 0;
  const NameGate::Pass pass(gate_, lets_in ? NameGate::kChange : NameGate::kTransfer, {folder});
  if (is_awaited()) return 0;
  if (news_.Has(folder) || news_.IsOwn(folder) || files_.IsUntold(folder)) return 0;
  const int error = is_same ? 0 : files_.ShowPermissions(folder, there);
  if (is_same) files_.NoteSamePermissions(folder, here);
  if (error == 0) files_.NoteOwner(folder, owner);
  return is_same ? 0 : Tell(error);
}

// What is here of the file is in doubt then. As long as there is nothing, its time is enough.
bool Comparison::MayBeOther(const std::string& path, const struct stat& here, const struct stat& there) {
  if (files_.ChangeTime(path) == ChangeTimeOf(there)) return files_.IsInDoubt(path) && files_.IsOpen(path);
  if (remote_.MayBeOther(there, files_.Known(path).changed)) return true;
  const NameGate::Pass pass(gate_, NameGate::kChange, {path});
  if (news_.IsOwn(path)) return false;
  files_.NoteChangeTime(path, ChangeTimeOf(there));
  files_.NoteSamePermissions(path, here);
  return false;
}

bool Comparison::MayBeUntold(const std::string& path, const struct stat& here) {
  if (HasCompared(path)) return false;
  if (S_ISDIR(here.st_mode)) return files_.IsUntold(path) || files_.HasNewPermissions(path);
  return here.st_size == 0 && files_.ChangeTime(path) == 0;
}

// It is only here.
int Comparison::SettleFolder(const std::string& path) {
  if (news_.Has(path)) return 0;
  (void)files_.names().Find(path).With([](int folder, const char* name) {
    return unlinkat(folder, name, AT_REMOVEDIR);  // what is in it goes first
  });
  return Tell(0);
}

int Comparison::SettleFile(const std::string& path, const struct stat& here, Status there, Holder holder) {
  if (files_.HasChanges(path)) return 0;
  if (news_.Has(path)) {
    const bool gives_way = there != nullptr && news_.IsNew(path) && GivesWay(here, *there);
    if (!gives_way || holder != Holder::kFollows || !holders_.OnlyReadOrAdd(path))
      return 0;  // once it is closed
    News::Item news = news_.Take(path);
    const int error = SettleVersions(path, here, *there, holder);
    if (error != 0) news_.PutBack(std::move(news));
    return error;
  }
  if (there != nullptr) return SettleVersions(path, here, *there, holder);
  if (!HasNewJournal(files_, path) || !files_.HasAll(path)) return kGoes;
  return files_.HasBeenThere(path) ? EAGAIN : files_.SendAnew(path);
}

// What a killed program has committed may only be in the log beside it, which is only here. By their old names the two could arrive beside
// the next database that somebody puts there.
bool Comparison::IsLeftInTransaction(const std::string& path) {
  return !files_.IsOpen(path) && files_.HasBeenThere(path) && HasNewJournal(files_, path) &&
         files_.HasAll(path);
}

// They belong to the older version, and would be put back into the next one.
void Comparison::EndJournals(const std::string& database) {
  for (const std::string_view end : {kJournal, kLog}) {
    const std::string journal = database + std::string(end);
    struct stat here, there;
    const auto is_over = [&] {
      return files_.Look(journal, &here) == 0 && S_ISREG(here.st_mode) && !files_.HasChanges(journal) &&
             !news_.Has(journal) && !news_.IsOwn(journal) && remote_.GetStatus(journal, &there) == ENOENT;
    };
    if (is_over() && !files_.IsOpen(journal))
      (void)Undisturbed(journal, [&] { return is_over() ? Settle(journal, nullptr, Holder::kNobody) : 0; });
  }
}

int Comparison::SettleVersions(const std::string& path, const struct stat& here, const struct stat& there,
                               Holder holder) {
  const Version now = VersionOf(there);
  const KnownVersions known = files_.Known(path);
  const bool may_be_other = files_.IsInDoubt(path) || remote_.MayBeOther(there, known.changed);
  if (now == known.sent) {  // perhaps only permissions or times differ, or it was cut here
    const bool is_own = VersionOf(here) != now || files_.HasOwnPermissions(path, here);
    const bool is_told = HasCompared(path) || AreAlike(here, there) || !is_own;
    if (!is_told || here.st_size != there.st_size) return news_.Note(path), 0;
    if (may_be_other && holder != Holder::kNobody) return Follow(path, there, holder);
    if (may_be_other) files_.NoteDoubt(path);
    return Tell(files_.ShowThere(path, there));
  }
  // Those that were set here since both sides had the same are told first.
  const bool has_new_mode = files_.HasOwnPermissions(path, here) && !files_.HasNewPermissions(path);
  if (has_new_mode && !HasCompared(path)) return news_.Note(path), 0;
  if (may_be_other) return Follow(path, there, holder);
  // The remote has lost what it took, as in a power cut, or never got it.
  if (now == known.there && here.st_size > 0) return files_.SendAnew(path);
  if (now == known.there) return news_.Note(path), 0;
  return Follow(path, there, holder);
}

// Who changes some of it goes on with his own, and theirs is kept beside that.
int Comparison::Follow(const std::string& path, const struct stat& there, Holder holder) {
  struct stat here;
  if (IsHidden(path)) return 0;  // deleted here while it was open: it goes on with what is noted of it
  if (holder == Holder::kChanges || HasNewJournal(files_, path) ||
      remote_.IsJournalInUse(path + std::string(kJournal)))
    return EAGAIN;
  if (int error = files_.Look(path, &here)) return error;
  const SteadyPaths::Exchange exchange(files_.steady(), path);
  const bool is_just_opened = holder == Holder::kNobody && files_.versions().IsOpen(here.st_ino);
  if (!exchange.MayBegin() || is_just_opened) return EAGAIN;
  // With the same size and time somebody has set its permissions, or made a link to it.
  const bool is_newer = files_.Known(path).sent != VersionOf(there);
  if (files_.IsOpen(path)) files_.versions().Replace(path, there.st_ino, here.st_ino);
  const auto tell = [&] { changed_(is_newer ? path : "", there.st_ino, here.st_ino); };
  // What isn't here of a large one comes from there also if that is the same.
  const bool is_exchanged = holder == Holder::kGoesOn && (is_newer || !files_.LacksSome(path));
  // Who adds something to it may have just seen that few can read it.
  struct stat shown = there;
  if (is_newer) shown.st_mode &= ForReadersOf(here.st_mode);
  return is_exchanged ? exchanged_.Exchange(path, shown, tell) : files_.Follow(path, shown, tell);
}

int Comparison::Tell(int error) const {
  changed_("", 0, 0);
  return error;
}

bool Comparison::HasChangesBelow(const std::string& path) {
  struct stat status;
  if (files_.Look(path, &status) == 0 && S_ISREG(status.st_mode)) return files_.HasChanges(path);
  return std::ranges::any_of(files_.ListChanged(),
                             [&](const std::string& id) { return id.starts_with(path + "/"); });
}
