// How the drive starts, keeps in touch with the remote, and ends.
#include <fcntl.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <map>
#include <utility>

#include "../shared/hidden_names.h"
#include "drive.h"
#include "moves.h"
#include "side_by_side.h"
#include "try_now.h"

Failure RemoteDrive::Open() {
  remote_.Find();
  Failure failure = files_.Start(remote_.IsThere());
  files_.NoteTimeStep(remote_.TimeStep());
  if (failure.empty())
    failure = EndMoves(files_, remote_, [this](const std::string& from, const std::string& to) {
      return IsHidden(to) ? misnamed_.Note(from, to) : Failure();
    });
  std::vector<std::string> ids;
  if (failure.empty()) failure = files_.cache().ListFiles(0, &ids);
  if (!failure.empty()) return failure;
  const bool may_lack_names = files_.HasMachineStarted();
  bool has_all_names = true;
  for (const std::string& id : ids) {
    if (may_lack_names && files_.RestoreName(id) != 0) {
      std::perror(id.c_str());  // the next time, perhaps
      has_all_names = false;
      continue;
    }
    MendAfterKill(id);
    if (IsHidden(id)) left_.insert(id);
  }
  if (may_lack_names)
    noted_readers_.Forget();
  else
    TakeUpReaders();
  if (has_all_names) files_.NoteStart();
  for (const auto& [hidden, path] : misnamed_.List()) news_.Note(path);  // it would pass for deleted there
  if (misnamed_.End()) EndHidden();
  if (misnamed_.End()) comparison_.Start();
  comparison_.GoOn();
  return {};
}

void RemoteDrive::TakeUpReaders() {
  std::map<std::string, std::map<pid_t, NotedReaders::Note>> last;
  for (const NotedReaders::Note& note : noted_readers_.List()) last[note.path][note.program] = note;
  for (const auto& [path, notes] : last) {
    const auto others = notes.find(NotedReaders::kOthers);
    for (const auto& [program, note] : notes)
      if (program != NotedReaders::kOthers)
        saved_elsewhere_.NoteEarlier(path, program, note.time,
                                     others != notes.end() && others->second.since_start > note.since_start);
  }
}

// What was being deleted goes, and a file is as long as the bytes that the cache has saved of it. Where these were to replace others
// and are lost, the remote's still count.
void RemoteDrive::MendAfterKill(const std::string& id) {
  struct stat status;
  int64_t size = 0;
  const bool is_emptied = files_.Look(id, &status) == 0 && status.st_size > 0 &&
                          files_.cache().GetSize(id, &size).empty() && size == 0;
  const bool is_lost = is_emptied && files_.HasBeenThere(id);
  if (id.starts_with(LocalFiles::kDiscarded) || files_.Lacks(id) || files_.WasFollowing(id) || is_lost) {
    (void)files_.cache().Do(TarnCache_Method_DeleteFile, {Address(id)});
  } else if (files_.Look(id, &status) == 0 && files_.cache().GetSize(id, &size).empty() &&
             size != status.st_size) {
    status.st_size = size;
    if (files_.Show(id, status) != 0) std::perror(id.c_str());
  }
}

// What was deleted while open goes at last. What should have been replaced, but a kill or the remote's going came between, gets its
// name back: it may be the only version.
void RemoteDrive::EndHidden() {
  std::set<std::string> left;
  {
    const std::lock_guard lock(mutex_);
    left.swap(left_);
  }
  for (const std::string& path : left) {
    struct stat status;
    int error = files_.IsOpen(path) ? EAGAIN : files_.Look(path, &status);
    if (error == 0) {
      const std::string name = IsHidden(path, kReplaced) ? files_.ReplacedName(path) : "",
                        old = FolderOf(path) + name;
      if (name.empty() || files_.Look(old, &status) == 0)
        error = -RemoveUndisturbed(path, [&] { return UnlinkHere(path); });
      else
        error = Rename(path, old, RENAME_NOREPLACE);
      if (error == 0) LetSystemForget();
    }
    const std::lock_guard lock(mutex_);
    if (error != 0 && error != ENOENT && error != EBUSY) left_.insert(path);
  }
}

void RemoteDrive::KeepInTouch() {
  constexpr std::chrono::seconds kLongest{2};  // the program may be asked to end meanwhile
  remote_.Find();
  files_.NoteTimeStep(remote_.TimeStep());
  const bool is_there = misnamed_.End();
  (void)files_.cache().Set(TarnCache_Property_Offline, !is_there);
  const auto send = [this, is_back = !was_there_](const std::stop_token& end) {
    (void)TryNow([&] {
      if (is_back) SendWaiting(end);
      pieces_.SendAll(end);
    });
    is_sending_ = false;
  };
  was_there_ = was_there_ && is_there;
  if (is_there && !is_sending_ && (!was_there_ || pieces_.HasAny())) {
    is_sending_ = true;
    was_there_ = TryNow([&] { sending_ = std::jthread(send); });
    if (!was_there_) is_sending_ = false;
  }
  if (is_there) LookAtOutdated();
  if (is_there)
    for (const std::string& path : transfers_.TakeWaiting()) SendClosed(path);
  if (is_there) EndHidden();
  if (is_there) KeepBackups();
  if (is_there) EndShared();
  if (cut_files_.TakeMapped()) LetSystemForget();  // or a kill would leave neither text
  (void)files_.EndLate("");
  files_.disk().KeepReserve();
  const std::vector<std::string> paths = news_.Paths();
  const auto end = std::chrono::steady_clock::now() + kLongest;
  RunSideBySide(paths.size(), [&](size_t i) {
    if (!is_there || !remote_.IsThere() || std::chrono::steady_clock::now() >= end) return;
    delivery_.TellNews(paths[i]);
    older_texts_.SendFirst(paths[i]);
  });
}

// Closing a file sends what has waited for long. To find such files in a large cache takes the better part of a minute, and
// some may get other names meanwhile.
void RemoteDrive::SendWaiting(const std::stop_token& end) {
  int renamed = 0;
  do {
    renamed = renamed_;
    std::vector<std::string> ids;
    (void)files_.cache().ListFiles(0, &ids);
    RunSideBySide(ids.size(), [&](size_t i) {
      if (end.stop_requested() || !files_.HasChanges(ids[i])) return;
      int64_t size = 0;
      if (files_.cache().GetSize(ids[i], &size).empty() && !files_.CanHold(ids[i], size))
        return pieces_.Add(ids[i]);
      SendClosed(ids[i]);
    });
  } while (renamed != renamed_ && !end.stop_requested());
}

void RemoteDrive::SendClosed(const std::string& id) {
  const NameGate::Pass pass(writing_, NameGate::kChange, {id});
  if (files_.Open(id) == 0) files_.Close(id);
}

// What others have replaced or deleted there, when this side needs more of it than is here. With changes it can't be had whole
// any more, and mustn't pass for that. But programs may have put a whole one in its place since.
void RemoteDrive::LookAtOutdated() {
  for (const std::string& path : transfers_.Outdated()) {
    if (files_.IsOpen(path)) continue;
    struct stat there;
    const int error = remote_.GetStatus(path, &there);
    if (error != 0 && error != ENOENT) return;
    const bool is_lost = error == ENOENT || !files_.Known(path).Has(VersionOf(there));
    const bool lacks_rest = is_lost && files_.HasChanges(path) && !files_.HasAll(path);
    if (lacks_rest && error == 0) files_.NoteOwner(path, OwnerOfNext(path));
    if (lacks_rest && SetAside(path, Transfers::kIncomplete) != 0) continue;
    (void)comparison_.Look(path);
    transfers_.ForgetOutdated(path);
  }
}

Failure RemoteDrive::Close() {
  names_.SetVolume(nullptr);  // no program asks any more
  comparison_.Stop();
  (void)TryNow([this] { KeepInTouch(); });
  sending_ = {};
  Failure lost;
  for (const std::string& path : files_.SaveRest()) {
    std::fprintf(stderr, "%s: the last changes are lost\n", path.c_str());
    lost = SystemFailure(ENOSPC);
  }
  Failure failure = files_.cache().Close();
  return lost.empty() ? failure : lost;
}
