// What others have just saved, and nobody here has seen, isn't lost with the file that it is in.
#include <cerrno>

#include "../shared/hidden_names.h"
#include "../shared/now.h"
#include "drive.h"

// The name of the document whose last version this is: a file that had it, until a new one has taken it. Else "".
std::string RemoteDrive::SavedAs(const std::string& path) {
  struct stat status;
  const std::string former = former_names_.Find(path);
  return former.empty() || files_.Look(former, &status) != 0 ? "" : NameOf(former);
}

void RemoteDrive::NoteOpened(const std::string& path, std::chrono::nanoseconds began) {
  saved_elsewhere_.NoteOpened(path, names_.Caller(), began);
  const std::lock_guard lock(mutex_);
  noted_readers_.Add(path, names_.Caller());
}

// Who had it open when it was renamed here still changes that one.
void RemoteDrive::NoteSavedElsewhere(const std::string& path, ino_t there, ino_t older) {
  const bool has_older = older != 0;
  if (has_older && !path.empty()) older_sizes_.Note(path);
  // What is in a new folder may be old, unless it takes the place of what was deleted here.
  const bool is_just_saved = has_older || comparison_.HasCompared(path) || former_names_.Has(path);
  if (path.empty() || !is_just_saved) return;
  former_names_.NoteChanged(path, there);
  const std::string name = SavedAs(path);
  if (!name.empty() && files_.TakenAlong(path).empty()) files_.NoteTakenAlong(path, name);
  const auto last_open = has_older ? files_.versions().LastOpen(older) : Now();
  struct stat here;
  if (files_.Look(path, &here) == 0)
    saved_elsewhere_.NoteNew(path, VersionOf(here).time, last_open, has_older);
  const std::lock_guard lock(mutex_);
  noted_readers_.Add(path, NotedReaders::kOthers);
}

// Programs that work in it go on with its documents.
void RemoteDrive::NoteFolderMoved(const std::string& from, const std::string& to) {
  saved_elsewhere_.MoveFolder(from, to);
  const std::lock_guard lock(mutex_);
  noted_readers_.AddMove(from, to);
}

// A program that keeps one backup has renamed the old document to that, and with it what others had saved just before. The next save,
// by whoever, replaces it: so theirs gets a name of its own, too.
void RemoteDrive::KeepBackups() {
  std::set<std::string> backups;
  {
    const std::lock_guard lock(mutex_);
    backups.swap(backups_);
  }
  for (const std::string& path : backups) {
    const int error = KeepBackup(path);
    const std::lock_guard lock(mutex_);
    if (error == EAGAIN || error == EBUSY || error == ENETDOWN) backups_.insert(path);
  }
}

// Once there is a new one: somebody may save that at once.
int RemoteDrive::KeepBackupOf(const std::string& document, int result) {
  const std::string path = former_names_.FindNewName(document);
  if (result == 0 && !path.empty() && remote_.Answers()) (void)KeepBackup(path);
  return result;
}

// Who saves a document anew gives it the permissions of the last version, and hasn't seen whom somebody there has just shut out, or which
// other group may read that one since.
Owner RemoteDrive::OwnerOfNext(const std::string& document) {
  Owner owner = files_.OwnerThere(document);
  struct stat there;
  const int error = remote_.Answers() ? remote_.GetStatus(document, &there) : ENETDOWN;
  // It has gone just now, and nobody knows.
  if (error == ENETDOWN && files_.HasBeenThere(document)) owner.kept_back |= PermissionsNote::kOthers;
  if (error != 0) return owner;
  owner.kept_back |= files_.Permissions(document).AsSeen().shared & ~there.st_mode & PermissionsNote::kOthers;
  Owner now = remote_.WithList(document, OwnerOf(there));
  now.kept_back |= owner.kept_back | S_IRWXG;
  return owner.user == now.user && owner.IsAnother(now) ? now : owner;
}

// The next version is its owner's and group's, too: what the program sets of that stays here.
void RemoteDrive::NoteBackupsOwner(const std::string& path, const std::string& document) {
  const std::string backup = former_names_.FindBackup(document, names_.Caller());
  if (!backup.empty()) files_.NoteOwner(path, OwnerOfNext(backup));
}

int RemoteDrive::KeepBackup(const std::string& path) {
  if (IsHidden(path) || files_.TakenAlong(path).empty()) return 0;
  if (SavedAs(path).empty() || files_.HasChanges(path)) return EAGAIN;  // it may be none yet
  if (int error = comparison_.Look(path)) return error;
  const NameGate::Pass writing(writing_, NameGate::kChange, {path}), pass(gate_, NameGate::kChange, {path});
  if (files_.TakenAlong(path).empty() || SavedAs(path).empty()) return EAGAIN;
  std::string shared;
  if (int error = remote_.KeepBeside(path, files_.Known(path), former_names_.Find(path), &shared))
    return error;
  files_.NoteTakenAlong(path, "");
  NoteLinked(path);
  saved_elsewhere_.Forget(path);
  struct stat status;
  const bool is_large = files_.Look(path, &status) == 0 && status.st_size >= LocalFiles::kLarge;
  const std::lock_guard lock(mutex_);
  if (!shared.empty() && !is_large) shared_[shared] = path;
  return 0;
}

// That its file on the remote has one name more, or less, is no change of it.
void RemoteDrive::NoteLinked(const std::string& path) {
  files_.NoteChangeTime(path, 0);
  news_.NoteOwn(path);
}

// Some programs write the next backup into the last one, and a copy that is the same file would change with it.
void RemoteDrive::EndShared() {
  std::map<std::string, std::string> shared;
  {
    const std::lock_guard lock(mutex_);
    shared.swap(shared_);
  }
  for (const auto& [copy, backup] : shared) {
    const int error = remote_.MakeOwn(copy);
    if (error == 0) NoteLinked(backup);
    const std::lock_guard lock(mutex_);
    if (error == ENETDOWN) shared_[copy] = backup;
  }
}

// What others have saved gets a name of its own once it is replaced: the document's, also if that was deleted while somebody had it open.
void RemoteDrive::KeepTheirs(const std::string& path) {
  const std::string former = IsHidden(path) ? former_names_.Find(path) : "";
  if (files_.TakenAlong(path).empty()) files_.NoteTakenAlong(path, NameOf(former.empty() ? path : former));
}

// For who deletes, renames or empties the file. What has come since he began, or just before, perhaps behind others, no program can know.
void RemoteDrive::KeepJustSaved(const std::string& path, std::chrono::nanoseconds began) {
  if (saved_elsewhere_.TakeUnknown(path, names_.Caller(), began)) KeepTheirs(path);
  const std::lock_guard lock(mutex_);
  noted_readers_.Add(path, names_.Caller());  // what comes next is its own
}

// The same for who changes it through a handle that he had before. What he only adds leaves theirs as it is.
void RemoteDrive::KeepUnknown(const std::string& path, int64_t handle, int64_t start) {
  struct stat here;
  const bool changes_old = handle != 0 && !IsHidden(path) &&
                           fstat(ServedFolder::DescriptorOf(handle), &here) == 0 && start < here.st_size;
  if (!changes_old) return;
  const bool is_missed = saved_elsewhere_.Has(path) && saved_elsewhere_.TakeMissed(path, names_.Caller());
  if (files_.versions().IsOlder(handle, here.st_ino) || is_missed) KeepTheirs(path);
}

// Whether what others have saved is to be kept when the file is replaced, and may be known once somebody reads it.
bool RemoteDrive::KeepsOthers(const std::string& path) {
  // Of a backup that is just being made that doesn't help who saves the document: somebody else may read it.
  const bool is_backup = !former_names_.Find(path).empty();
  return !is_backup && !files_.TakenAlong(path).empty() && !files_.HasChanges(path) && !news_.Has(path);
}

// Somebody here has read it, unless another program has begun to replace it meanwhile.
void RemoteDrive::NoteKnown(const std::string& path) {
  const NameGate::Pass writing(writing_, NameGate::kChange, {path});
  if (KeepsOthers(path)) files_.NoteTakenAlong(path, "");
}
