// What programs delete and rename.
#include <fcntl.h>

#include <cerrno>
#include <ctime>

#include "../shared/hidden_names.h"
#include "../shared/now.h"
#include "databases.h"
#include "drive.h"
#include "moves.h"
#include "try_now.h"

// Before a program deletes the remote's file. Of a database that is its journal; and what was renamed to be replaced gets its name back
// there, until the new one has arrived.
void RemoteDrive::SendSavedBefore(const std::string& path) {
  const bool is_waited_for = remote_.Answers() && !news_.IsNew(path) && DatabaseOf(path).empty() &&
                             !news_.IsNew(former_names_.Find(path));
  if (!is_waited_for) return;
  // The drive hears a little later that a program has closed a file.
  const auto is_written = [&](const std::string& saved, pid_t writer) {
    return saved != path && (!files_.IsBeingWritten(saved) || !holders_.HasOpen(writer, saved));
  };
  // Others who look into the folder wait, too.
  constexpr std::chrono::seconds kLongest{3};
  const auto gives_up = [&](const std::string& saved) { return transfers_.HasFailed(saved) || IsEnding(); };
  older_texts_.Send(saved_before_.Take(names_.Caller(), is_written), kLongest, gives_up);
}

// The cache waits for a running WriteData before it lets a file go, so no name may be held meanwhile.
int RemoteDrive::Remove(const std::string& path, int32_t event_id, Event& event) {
  if (event_id == FUSE_Event_Unlink) SendSavedBefore(path);
  const int error = RemoveUndisturbed(path, [&] { return AnswerHere(event_id, event); });
  if (error == -ENOTEMPTY && IsHidden(path)) return GiveFolderBack(path);
  if (error == -ENETDOWN && IsHidden(path)) {
    const std::lock_guard lock(mutex_);
    left_.insert(path);
  }
  if (error == -EBUSY)
    (void)comparison_.Look(path);  // somebody has changed it: whoever deletes that should see it
  return error;
}

// It was deleted while a program had it open, and others have still put something in it.
int RemoteDrive::GiveFolderBack(const std::string& path) {
  const std::string name = files_.TakenAlong(path), old = FolderOf(path) + name;
  if (name.empty()) return -ENOTEMPTY;
  const auto rename = [&](const std::string& to) { return Rename(path, to, RENAME_NOREPLACE); };
  int error = rename(old);
  if (error == EEXIST || error == ENOTEMPTY)  // a new one has it
    error = TakeNameBeside(old, "changed elsewhere " + TimeInName({std::time(nullptr), 0}), rename);
  LetSystemForget();
  return -error;
}

int RemoteDrive::RemoveUndisturbed(const std::string& path, const std::function<int()>& remove_here) {
  const auto began = Now();
  std::vector<std::string> paths = {path};
  if (const std::string former = former_names_.Find(path); news_.IsNew(former)) paths.push_back(former);
  const NameGate::Pass writing(writing_, NameGate::kChange, paths);
  for (const std::string& taken : paths) pieces_.LetGo(taken);
  const auto remove = [&] {
    const NameGate::Pass pass(gate_, NameGate::kChange, paths);
    remote_.GiveUp(path);  // what is on its way takes room there
    KeepJustSaved(path, began);
    int error = 0;
    if (!news_.IsNew(path) && !delivery_.LeaveJournal(path))
      error = paths.size() > 1 ? GiveBack(path, paths.back()) : RemoveThere(path);
    if (error == -EBUSY && files_.HadDatabaseOpen(path)) error = 0;  // theirs has never been this database's
    ahead_.Forget();
    if (error == 0) error = remove_here();
    if (error != 0) return error;
    if (!news_.IsNew(path)) former_names_.NoteDeleted(path, names_.Caller());
    (void)news_.Take(path);
    former_names_.Note(path, "");
    transfers_.ForgetFailures(path);
    return 0;
  };
  int error = remove();
  if (error == -EBUSY) {  // perhaps somebody has only set its permissions
    files_.NoteChecksum(path, true);
    if (files_.Known(path).checksum != 0) error = remove();
  }
  if (error == 0) files_.Delete(path);
  return error;
}

int RemoteDrive::RemoveThere(const std::string& path) {
  KnownVersions known = files_.KnownToReplace(path);
  if (known.name.empty()) known.name = SavedAs(path);
  return -delivery_.Change(path, [&] { return remote_.Remove(path, known); });
}

// Programs save a file by giving the old one another name, which they delete once the new one is whole. That is only here yet: until
// it has arrived, which may take until next week, the remote keeps the old one by its own name.
int RemoteDrive::GiveBack(const std::string& path, const std::string& former) {
  const KnownVersions known = files_.KnownToReplace(path);
  int64_t changed = known.changed;
  struct stat status;
  const bool is_file = files_.Look(path, &status) == 0 && S_ISREG(status.st_mode);
  const bool is_awaited = is_file && news_.IsNew(former) && files_.MayHave(former) &&
                          files_.Look(former, &status) == 0 && remote_.GetStatus(former, &status) == ENOENT;
  if (!is_awaited) return RemoveThere(path);
  const auto may_go = [&](const struct stat& there) { return remote_.IsKnown(there, known) ? 0 : ENOENT; };
  const auto rename = [&] { return remote_.Rename(path, former, {}, may_go, &changed); };
  if (delivery_.Change(path, rename) != 0) return RemoveThere(path);
  (void)news_.Take(former);
  news_.Note(former);
  files_.NoteChangeTime(former, changed);
  files_.NotePermissions(former, files_.Permissions(path).AsSeen());
  files_.NoteOwner(former, files_.OwnerThere(path));
  return -files_.Remember(former, known);
}

// 0 or an errno.
int RemoteDrive::Rename(const std::string& from, const std::string& to, unsigned flags) {
  const auto began = Now();  // it may wait for long until the new text is there
  const bool is_being_replaced = IsHidden(to, kReplaced);
  if (IsHidden(to, kDeleted)) SendSavedBefore(from);
  if (is_being_replaced)
    if (int error = files_.NoteReplaced(from, NameOf(from))) return error;
  // A folder that has just been made private is so before anything is moved into it.
  for (const std::string& folder : FoldersAbove(to))
    if (remote_.Answers() && news_.Has(folder)) delivery_.TellNews(folder);
  bool replaces = !files_.Lacks(to);
  std::string last = to;
  {
    const std::lock_guard lock(mutex_);
    const auto hidden = replaced_.find(to);
    if (!replaces && hidden != replaced_.end()) last = hidden->second;
    replaces = replaces || hidden != replaced_.end();
  }
  MakeNew(from, replaces ? last : former_names_.FindBackup(to, names_.Caller()));
  {
    const NameGate::Pass pass(gate_, NameGate::kChange, {from});  // it may be about to arrive
    // Programs give a new version the permissions of the last one.
    if (replaces && news_.IsNew(from)) {
      files_.NotePermissions(from, files_.Permissions(last).AsSeen());
      NoteOwner(last);
      files_.NoteOwner(from, files_.OwnerThere(last));
    }
    if (!replaces && news_.IsNew(from)) NoteBackupsOwner(from, to);
  }
  older_texts_.SendBeforeMove(from, to, former_names_.Has(to), replaces);
  const int error = RenameUndisturbed(from, to, flags, began);
  if (error == 0) files_.NoteMaker(to, 0);  // it is a document by now
  if (error == 0) saved_before_.NoteRenamed(from, to);
  std::string replaced;
  {
    const std::lock_guard lock(mutex_);
    if (error != 0 && IsHidden(from, kReplaced)) left_.insert(from);  // it should have got its name back
    if (auto found = replaced_.extract(to); !found.empty() && error == 0) replaced = found.mapped();
    if (error == 0 && is_being_replaced) replaced_[from] = to;
  }
  if (!replaced.empty()) {
    (void)files_.NoteReplaced(replaced, "");
    ShowUntilReplaced(replaced, to);
  }
  if (error == 0 && former_names_.Has(to) && files_.HasChanges(to)) files_.SendNow(to);
  // What a colleague has just saved went along. The next save there may replace that until this one has arrived.
  if (error == 0 && !IsHidden(to) && !files_.TakenAlong(to).empty()) older_texts_.Send(to);
  return error;
}

// A program may take long to save, or the drive be busy. By then the remote has the new file, and there it would stay with whoever runs
// the drive, and with its folder's group.
void RemoteDrive::MakeNew(const std::string& path, const std::string& last) {
  if (last.empty() || !remote_.Answers() || !files_.IsMadeBy(path, names_.Caller())) return;
  {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path});  // or it has just arrived
    if (news_.IsNew(path)) return;
  }
  NoteOwner(last);
  if (!files_.OwnerThere(path).IsAnother(files_.OwnerThere(last)) || !files_.HasAll(path)) return;
  if (files_.SendAnew(path) != 0) return;
  const NameGate::Pass writing(writing_, NameGate::kChange, {path}), pass(gate_, NameGate::kChange, {path});
  remote_.GiveUp(path);
  if (remote_.Remove(path, files_.Known(path)) != 0) return;
  news_.Note(path, News::kIsNew);
  files_.NoteChangeTime(path, 0);
  files_.NotePermissions(path, {.is_set = 1});
  files_.ForgetOwner(path);
}

// The same for a file that a program has open, and may go on reading by its hidden name. Either name changes the time of the other.
void RemoteDrive::ShowUntilReplaced(const std::string& hidden, const std::string& path) {
  const NameGate::Pass writing(writing_, NameGate::kChange, {hidden, path});
  const NameGate::Pass pass(gate_, NameGate::kChange, {hidden, path});
  struct stat status;
  if (!news_.IsNew(path) || files_.Look(path, &status) != 0 || remote_.Link(hidden, path) != 0) return;
  (void)news_.Take(path);
  news_.Note(path);
  (void)files_.Remember(path, files_.Known(hidden));
  files_.NoteTakenAlong(path, files_.TakenAlong(hidden));
  for (const std::string& name : {hidden, path}) files_.NoteChangeTime(name, 0);
}

// What others have saved isn't deleted along with what is known here. But it goes along when that is only renamed, unless they have put a
// folder in a file's place, or the other way round.
int RemoteDrive::MayGo(const std::string& from, const std::string& to, const KnownVersions& known,
                       const struct stat& there) {
  struct stat here;
  const bool is_folder = S_ISDIR(there.st_mode), is_noted = !files_.TakenAlong(from).empty();
  const bool is_same_kind = files_.Look(from, &here) == 0 && S_ISDIR(here.st_mode) == is_folder;
  const bool is_known = is_folder || is_noted || remote_.IsKnown(there, known);
  if (!is_same_kind || (IsHidden(to) && !is_known)) return ENOENT;
  const bool is_newer = is_folder ? IsHidden(to) : !is_noted && !known.Has(VersionOf(there));
  if (is_newer && !IsHidden(from)) files_.NoteTakenAlong(from, NameOf(from));
  return 0;
}

int RemoteDrive::RenameUndisturbed(const std::string& from, const std::string& to, unsigned flags,
                                   std::chrono::nanoseconds began) {
  if (news_.IsNew(from) && !news_.IsNew(to)) files_.NoteChecksum(to, remote_.Answers());
  struct stat status;  // nobody waits here for the rest of a large one, which the remote has
  const bool is_anew = !news_.IsNew(from) && files_.HasChanges(from) &&
                       remote_.GetStatus(from, &status) == ENOENT && files_.HasAll(from);
  {
    const NameGate::Pass writing(writing_, NameGate::kChange, {from, to});
    for (const std::string& path : {from, to}) pieces_.LetGo(path);
    const NameGate::Pass pass(gate_, NameGate::kChange, {from, to});
    const bool is_deleted = IsHidden(to, kDeleted);  // while a program has it open
    bool is_there = !news_.IsNew(from) && !(is_deleted && delivery_.LeaveJournal(from));
    if (is_there && !remote_.IsThere()) return ENETDOWN;  // before anything moves: to go back takes room, too
    // What couldn't be replaced gets its name back, also without room.
    const auto late = IsHidden(from, kReplaced) ? files_.TakeLate(from, to) : std::nullopt;
    for (const std::string& path : {from, to})
      if (int error = late ? 0 : files_.EndLate(path)) return error;
    for (const std::string& path : {from, to}) KeepJustSaved(path, began);
    const bool is_taken = files_.Look(to, &status) == 0, replaces = is_taken && !news_.IsNew(to);
    if (is_taken && (flags & RENAME_NOREPLACE)) return EEXIST;
    if (!is_there && replaces && remote_.IsKept(to)) return EPERM;
    if (replaces && !remote_.Answers()) files_.BelieveDoubt(to);
    const KnownVersions replaced = replaces ? files_.KnownToReplace(to) : KnownVersions(),
                        moved = files_.Known(from);
    int64_t changed = moved.changed;
    ino_t number = 0;
    Move move(files_, from, to);
    int error = 0;
    const auto rename = [&] {
      error = move.Begin();
      if (error == 0 && is_there) {
        const auto may_go = [&](const struct stat& there) {
          number = there.st_ino;
          return MayGo(from, to, moved, there);
        };
        const auto rename_there = [&] { return remote_.Rename(from, to, replaced, may_go, &changed); };
        // What the remote has had, others have moved or deleted. The rest of it may be nowhere, and mustn't come from what it replaces.
        const bool has_been_there = !is_anew && !IsHidden(from) && !IsHidden(to) && files_.HasBeenThere(from);
        files_.NoteChangeTime(from, 0);
        error = delivery_.Change(from, [&] { return delivery_.Change(to, rename_there); });
        is_there = error != ENOENT || has_been_there;
        if (!is_there) error = 0;
      }
      // Then its bytes will replace the other's there.
      if (error == 0 && !is_there && replaces && move.Id() != nullptr)
        error = files_.Remember(*move.Id(), replaced);
      if (error == 0 && !is_there && !replaced.name.empty()) files_.NoteTakenAlong(from, replaced.name);
      ahead_.Forget();
      if (error == 0) {
        error = files_.Rename(from, to, flags);
        if (error != 0 && is_there && !replaces)  // for want of room: then the remote doesn't have it, either
          (void)delivery_.Change(from, [&] { return remote_.Rename(to, from, {}, nullptr, &changed); });
      }
      files_.NoteChangeTime(error == 0 ? to : from, is_there ? changed : replaced.changed);
      if (error == 0 && replaced.checksum != 0) files_.SetChecksum(to, is_there ? 0 : replaced.checksum);
    };
    if (!TryNow(rename)) error = ENOMEM;
    move.End(error == 0);
    if (late) files_.NoteLate(error == 0 ? LocalFiles::LateId{late->id, to, from} : *late);
    if (error != 0) return error;
    for (const std::string& path : {from, to}) remote_.GiveUp(path);  // the cache sends it anew
    news_.Move(from, to, replaces);
    pieces_.Move(from, to);
    former_names_.Note(to, from, is_there ? number : FormerNames::kOnlyHere, names_.Caller());
    if (files_.Look(to, &status) == 0 && S_ISDIR(status.st_mode)) NoteFolderMoved(from, to);
    ++renamed_;
    const std::lock_guard lock(mutex_);
    backups_.insert(to);
    changing_.clear();  // they are looked at once more
  }
  files_.DeleteDiscarded();
  return 0;
}

// Programs that keep the old one as a backup give the new one its permissions a moment after they have closed it.
bool RemoteDrive::MayBecomePrivate(const std::string& path) {
  const std::string backup = former_names_.FindNewName(path);
  struct stat now, before;
  return !backup.empty() && files_.Look(path, &now) == 0 && files_.Look(backup, &before) == 0 &&
         (now.st_mode & ~before.st_mode & (S_IRWXG | S_IRWXO)) != 0;
}

// The remote has another file of that name, or none.
int RemoteDrive::SetAside(const std::string& path, const std::string& why) {
  const auto rename = [&](const std::string& from, const std::string& to) {
    struct stat status;
    if (files_.Look(from, &status) != 0) return ENOENT;
    (void)news_.Take(from);
    news_.Note(from, News::kIsNew);
    return Rename(from, to, RENAME_NOREPLACE);
  };
  const bool has_journal = HasNewJournal(files_, path);
  const int error =
      TakeNameBeside(path, why + " " + TimeInName({std::time(nullptr), 0}), [&](const std::string& name) {
        const int refused = rename(path, name);
        if (refused == 0 && has_journal)
          for (const std::string_view end : {kJournal, kLog, kIndex})
            (void)rename(path + std::string(end), name + std::string(end));
        return refused;
      });
  LetSystemForget();
  return error;
}
