#include "delivery.h"

#include <algorithm>
#include <cerrno>

#include "../shared/paths.h"
#include "databases.h"
#include "try_now.h"

static constexpr int kOnlyWhole = -1;  // of Tell: the file has to be sent

// All permissions, but others get no more than they have there, and what was given to them here: somebody may have just made it private,
// and whoever sets these hasn't seen that. Who has set another group here, where that stays, gives that one nothing there.
static mode_t ForOthers(const struct stat& there, const struct stat& here, mode_t given) {
  return there.st_mode | (given & ForGroupOf(there, here)) | ~PermissionsNote::kOthers;
}

// `last` is for a new file that of the one that it replaces, if any. Who has missed a version goes by an older one, which may have been
// somebody else's.
static Owner NextOwner(Owner last, bool is_new, bool has_missed_one) {
  if (is_new && last.number == 0)
    return {.number = Owner::kNew, .kept_back = last.kept_back, .has_other_user = 1, .has_other_group = 1};
  const bool had_other_group = last.has_other_group != 0 || last.has_other_list != 0;
  if (!has_missed_one || (last.has_other_user == 0 && !had_other_group)) return last;
  last.number = Owner::kNew;
  if (had_other_group) last.kept_back |= S_IRWXG;
  return last;
}

// A folder may have become unwritable since, or writable just now, of which the remote has yet to hear: what was done in it counts.
// So the remote's lets that in, and has its permissions again when they are told, also after a kill.
int Delivery::Change(const std::string& path, const std::function<int()>& change) {
  constexpr int kMostTimes = 3;  // it may hear of them just then
  const std::vector<std::string> above = FoldersAbove(path);
  for (auto folder = above.rbegin(); folder != above.rend(); ++folder)  // or ours would pass for others'
    if (files_.IsOnlyHere(*folder)) (void)MakeFolder(*folder);
  int error = change();
  for (int i = 0; error == EACCES && i < kMostTimes; ++i) {
    std::string folder = path;
    struct stat here, there;
    int looked = ENOENT;
    while (looked == ENOENT && folder.rfind('/') > 0) {
      folder.resize(folder.rfind('/'));
      looked = remote_.GetStatus(folder, &there);
    }
    const bool is_by_us = looked == 0 && files_.Look(folder, &here) == 0 &&
                          ((here.st_mode & S_IWUSR) == 0 || news_.Has(folder));
    if (!is_by_us) return error;
    files_.NoteUntold(folder, true);
    files_.NoteSamePermissions(folder, {});  // the remote's are to be replaced, then
    there.st_mode |= S_IWUSR;
    if (remote_.SetAttributes(folder, there, false) != 0) return error;
    news_.Note(folder);
    error = change();
  }
  return error;
}

// One at a time: who finds it there mustn't take it for somebody else's, as which it would stay closed.
int Delivery::MakeFolder(const std::string& path) {
  const NameGate::Pass pass(making_, NameGate::kChange, {path});
  if (!files_.IsOnlyHere(path)) return remote_.MakeFolder(path);
  Owner owner{.number = Owner::kNew, .user = geteuid(), .group = getegid()};
  if (int error = remote_.MakeFolder(path, &owner)) return error;
  files_.NoteOwner(path, owner);
  if (owner.number != Owner::kNew) files_.NoteMadeThere(path);
  return 0;
}

// Somebody may have just opened a private folder to everybody, or given it another name, and made one for everybody by the old one. Who
// saved the file saw neither.
mode_t Delivery::ForThoseHere(const std::string& path) {
  constexpr mode_t kAllOfThem = S_IRWXO;  // times S_IXGRP or S_IXOTH: what these may have
  constexpr mode_t kEnter = S_IXGRP | S_IXOTH;
  const mode_t kept_out = ~files_.names().WayTo(path) & kEnter;
  const bool has_list = std::ranges::any_of(FoldersAbove(path), [&](const std::string& folder) {
    return (files_.OwnerThere(folder).kept_back & kEnter) != 0;
  });
  if (kept_out == 0 && !has_list) return ALLPERMS;
  bool is_others = false;  // with another group
  const mode_t way = remote_.WayTo(path, [&](const std::string& folder, const Owner& there) {
    is_others = is_others || files_.OwnerThere(folder).IsAnother(there);
  });
  const mode_t let_in = is_others ? kEnter : kept_out & way;
  return ~(let_in * kAllOfThem);
}

// After a kill nobody knows whether it has arrived: so both versions are known before.
int Delivery::End(const std::string& path) {
  News::Item news = news_.Take(path);  // goes along
  struct stat status = {};
  KnownVersions known = files_.KnownToReplace(path);
  // Whatever the remote has by a new name is somebody else's, also with the same size and time.
  const bool is_new = !news.empty() && news.mapped() == News::kIsNew;
  if (is_new) known = {{}, {}, 0, 0, known.name};
  known.owner = NextOwner(files_.OwnerThere(path), is_new, !known.name.empty());
  int error = files_.Look(path, &status);
  const bool keeps_permissions = error == 0 && !files_.HasOwnPermissions(path, status);
  struct stat wanted = status;  // nobody has set them: the folder there may have others for what is new
  if (error == 0 && files_.HasNewPermissions(path))
    wanted.st_mode = remote_.WithinDefaultList(path, status.st_mode);
  struct stat there;
  const mode_t given = files_.Permissions(path).GivenBy(status.st_mode);
  if (error == 0 && !keeps_permissions && given != status.st_mode && remote_.GetStatus(path, &there) == 0)
    wanted.st_mode &= ForOthers(there, status, given);
  for (const std::string& folder : FoldersAbove(path))  // somebody may have just made it private, for this
    if (error == 0 && files_.IsUntold(folder)) (void)TellPermissions(folder);
  if (error == 0) wanted.st_mode &= ForThoseHere(path);
  if (error == 0 && remote_.IsOutdone(path, files_.Known(path)))
    return remote_.GiveUp(path), 0;  // theirs comes
  if (error == 0) error = remote_.Complete(path, wanted, &known, keeps_permissions);
  if (error == 0) error = RememberSent(path, known);
  if (error == 0) {
    int64_t changed = known.changed;
    files_.NoteChangeTime(path, 0);
    const auto is_outdated = [&](const std::string& journal, const Version& now) {
      const std::lock_guard lock(mutex_);
      return left_journals_.erase(journal) > 0 ||
             (files_.HasChanges(journal) && files_.Known(journal).Has(now));
    };
    error = Change(path, [&] { return remote_.Replace(path, known, &changed, is_outdated); });
    files_.NoteChangeTime(path, changed);
  }
  if (error == 0) files_.NoteDelivered(path, known);
  if (error == 0) ForgetLeftJournals(path);
  if (error == 0 && !keeps_permissions) files_.NoteSamePermissions(path, status);
  news_.NoteOwn(path);
  if (error != 0 && !news.empty()) KeepNews(std::move(news), error);
  ahead_.Forget();
  return error;
}

bool Delivery::LeaveJournal(const std::string& path) {
  const std::string database = DatabaseOf(path);
  if (database.empty() || !files_.HasChanges(database) || !remote_.NeedsJournal(path)) return false;
  const std::lock_guard lock(mutex_);
  left_journals_.insert(path);
  return true;
}

// Others may have deleted them first, and a killed program may leave new ones there.
void Delivery::ForgetLeftJournals(const std::string& database) {
  const std::lock_guard lock(mutex_);
  for (const std::string_view end : {kJournal, kLog}) left_journals_.erase(database + std::string(end));
}

int Delivery::RememberSent(const std::string& path, const KnownVersions& known) {
  const int error = files_.Remember(path, known);
  if (error != ENOSPC) return error;
  files_.GiveUpReserve();
  return files_.Remember(path, known);
}

// What fails on its way may have left the file there.
void Delivery::KeepNews(News::Item news, int error) {
  if (error != ENETDOWN) news.mapped() = News::kChanged;
  news_.PutBack(std::move(news));
}

void Delivery::TellNews(const std::string& path) {
  struct stat status;
  const bool is_folder = files_.Look(path, &status) == 0 && S_ISDIR(status.st_mode);
  int error = 0;
  News::Item news;
  {
    // A file's size must not arrive beside its bytes.
    const NameGate::Pass pass(gate_, is_folder ? NameGate::kTransfer : NameGate::kChange, {path});
    const bool is_open = files_.IsOpen(path) && !HasSentAll(path);
    // The bytes will bring along the rest, or go before.
    if (is_open || files_.HasChanges(path) || files_.SendsTextsFirst(path)) {
      if (news_.Has(path)) (void)TellPermissions(path);  // what is private can't wait
      return;
    }
    news = news_.Take(path);
    if (news.empty()) return;                                                   // they have
    if (!TryNow([&] { error = Tell(path, news.mapped()); })) error = ENETDOWN;  // the next time
    if (error != 0 && error != kOnlyWhole) KeepNews(std::move(news), error);
    news_.NoteOwn(path);
    ahead_.Forget();
  }
  if (error != kOnlyWhole) return;
  const NameGate::Pass pass(writing_, NameGate::kChange, {path});
  // A program may have just emptied it, and is about to write the next text.
  if (files_.IsOpen(path)) return news_.PutBack(std::move(news));
  error = SendWhole(path);
  if (error != 0) KeepNews(std::move(news), error);
}

int Delivery::SendWhole(const std::string& path) {
  struct stat status;
  if (int error = files_.Look(path, &status)) return error;
  if (status.st_size > 0) return files_.SendAnew(path);
  const NameGate::Pass pass(gate_, NameGate::kChange, {path});
  const int error = Change(path, [&] { return remote_.Send(path, 0, nullptr, 0); });
  return error != 0 ? error : End(path);
}

// Whether nothing but its permissions and times may have changed, although a program has it open.
bool Delivery::HasSentAll(const std::string& path) {
  struct stat status;
  return !news_.IsNew(path) && files_.Look(path, &status) == 0 && status.st_size > 0 &&
         status.st_size == files_.Known(path).sent.size;
}

int Delivery::TellPermissions(const std::string& path) {
  struct stat here, there;
  const bool is_own = files_.Look(path, &here) == 0 && files_.HasOwnPermissions(path, here) &&
                      !files_.HasNewPermissions(path);
  if (!is_own) return EACCES;
  if (int error = remote_.GetStatus(path, &there)) return error;
  if (S_ISDIR(there.st_mode) != S_ISDIR(here.st_mode)) return EACCES;
  const mode_t told = here.st_mode & (there.st_mode | S_IRWXU);
  if (told != there.st_mode) {
    there.st_mode = told;
    int64_t changed = files_.ChangeTime(path);
    if (int error = remote_.SetAttributes(path, there, false, &changed)) return error;
    files_.NoteChangeTime(path, changed);
  }
  if (told == here.st_mode) files_.NoteSamePermissions(path, here);
  return 0;
}

// Permissions and times of what belongs to somebody else stay as they are there, and soon show here again.
static int UnlessOthers(int error) {
  return error == EPERM ? 0 : error;
}

int Delivery::Tell(const std::string& path, News::Kind kind) {
  struct stat status, there;
  if (files_.Look(path, &status) != 0) return 0;
  const bool keeps_permissions = !files_.HasOwnPermissions(path, status);
  if (S_ISDIR(status.st_mode)) {
    int error = Change(path, [&] { return MakeFolder(path); });
    struct stat theirs = {};
    there = status;
    if (files_.HasNewPermissions(path)) there.st_mode = remote_.WithinDefaultList(path, status.st_mode);
    if (!keeps_permissions && remote_.GetStatusOfListed(path, &theirs) == 0) {
      there.st_mode &= ForGroupOf(theirs, status);
      if (files_.HasNewPermissions(path))
        there.st_mode |= theirs.st_mode & S_ISGID;  // from the folder that it lies in
    }
    mode_t given = files_.Permissions(path).GivenBy(status.st_mode);
    const bool is_only_here = files_.IsOnlyHere(path);
    if (error == 0 && !keeps_permissions && (is_only_here || given != status.st_mode)) {
      error = remote_.GetStatus(path, &theirs);
      // Somebody else has put one there, perhaps for himself.
      const Owner owner = remote_.WithList(path, OwnerOf(theirs));
      if (is_only_here || files_.OwnerThere(path).HasOtherNumber(owner)) given = 0;
      if (error == 0) there.st_mode &= ForOthers(theirs, status, given);
    }
    if (error == 0) error = UnlessOthers(remote_.SetAttributes(path, there, keeps_permissions));
    if (error == 0 && !keeps_permissions) files_.NoteSamePermissions(path, status);
    if (error == 0 && !news_.Has(path)) files_.NoteUntold(path, false);
    return error;
  }
  KnownVersions known = files_.Known(path);
  Version now;
  if (kind != News::kIsNew || status.st_size == 0) {
    const int error = remote_.GetStatus(path, &there);
    if (error != 0 && error != ENOENT) return error;
    if (error == 0 && kind == News::kIsNew && GivesWay(status, there)) {
      files_.NoteTakenAlong(path, NameOf(path));  // until somebody here has read it
      return 0;
    }
    if (error == 0 && kind != News::kIsNew) now = VersionOf(there);
  }
  // What counts as sent may not have arrived, and of an empty file nobody can tell.
  const bool is_deleted = kind != News::kIsNew && now == Version() && status.st_size > 0;
  const bool is_known = known.Has(now) && !is_deleted;
  if (status.st_size != known.sent.size || (is_known && status.st_size != now.size)) return kOnlyWhole;
  if (!is_known) {  // it will go or show here instead, with the permissions that were set here
    const int error = now == Version() ? 0 : TellPermissions(path);
    return error == EPERM || error == EACCES ? 0 : error;  // it is somebody else's
  }
  if (int error = files_.Remember(path, {now, VersionOf(status)})) return error;
  files_.NoteChangeTime(path, 0);
  struct stat wanted = status;
  if (now != Version())
    wanted.st_mode &= ForOthers(there, status, files_.Permissions(path).GivenBy(status.st_mode));
  int error = remote_.SetAttributes(path, wanted, keeps_permissions, &known.changed);
  if (error == EPERM) error = files_.Remember(path, {now, now});
  if (error == 0 && !keeps_permissions) files_.NoteSamePermissions(path, status);
  files_.NoteChangeTime(path, known.changed);
  return error;
}
