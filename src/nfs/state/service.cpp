#include "nfs/state/service.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "nfs/wire/status.h"
#include "platform/clock/times.h"
#include "platform/system/random.h"

namespace tarn::nfs {

void NfsService::Start(bool is_traced) {
  constexpr int32_t kNoConnection = -1;
  const bool is_first = run_ == 0;
  platform::FileTime now = platform::GetSystemTimeAsFileTime();
  uint32_t random = 0;  // some machines begin with the same time again
  if (!platform::RandomBytes(&random, sizeof random)) random = 0;
  run_ = static_cast<uint64_t>(platform::UnixMillisFromFileTime(now)) ^ random;
  files.SetLog({});
  if (is_traced)
    files.SetLog([this](const std::string& text) { events.FireLog(kNoConnection, kTraceLevel, text); });
  if (!is_first) return;
  start_ticks_ = platform::GetTickCount64();
  files.Start(now);
  state.Start(static_cast<uint32_t>(run_));
}

bool NfsService::MayReclaim() const {
  return platform::GetTickCount64() - start_ticks_ < NfsState::kLeaseMillis;
}

bool NfsService::IsGrace() {
  if (!MayReclaim() || lock_holders.HasEachReturned()) lock_holders.EndFormer();
  return lock_holders.HasFormer();
}

void NfsService::ExpireClients() {
  NfsState::Opens untold = std::exchange(untold_, {});
  RaiseClose(untold);
  const uint64_t now = platform::GetTickCount64();
  answers.Forget(now);
  state.Expire(now);
  EndLost();
  UpdateHolders();
  lock_holders.PassSecond();
}

uint32_t NfsService::RaiseUnlock(const std::vector<FreeRange>& ranges, uint32_t type) {
  uint32_t status = 0;
  for (const FreeRange& free : ranges) {
    uint32_t result =
        events.FireUnlock({free.connection_id, free.file->FullPath(), free.file->context}, type,
                          static_cast<int64_t>(free.range.offset), static_cast<int64_t>(free.range.length));
    if (status == 0) status = result;
  }
  return status;
}

uint32_t NfsService::RaiseClose(NfsState::Opens& opens, int32_t connection_id) {
  uint32_t status = 0;
  for (auto next = opens.begin(); next != opens.end();) {
    const auto open = next++;
    uint32_t result = Status::kServerFault;
    try {
      result = RaiseClose(*open, connection_id);
    } catch (const std::bad_alloc&) {
      untold_.splice(untold_.end(), opens, open);
    }
    if (status == 0) status = result;
  }
  return status;
}

uint32_t NfsService::RaiseClose(NfsOpen& open, int32_t connection_id) {
  uint32_t status = 0;
  std::vector<FreeRange> unlocked;
  for (const auto& connection : locks)
    std::ranges::move(connection->Close(open.file, open.state), std::back_inserter(unlocked));
  if (!open.file->is_removed) (void)RaiseUnlock(unlocked, LockType::kExclusive);
  NfsSubject subject{connection_id, open.file->FullPath(), open.file->context};
  if (connection_id == 0) subject.connection_id = open.client->Connection();
  for (; open.times > 0; --open.times) {
    uint32_t result = events.FireClose(subject);
    if (status == 0) status = result;
    open.file->context = subject.context;
  }
  if (open.file->is_nameless && !state.IsOpen(open.file)) {
    open.file->is_removed = true;
    files.ForgetHandles(open.file, !MayLiveOn(*open.file));
  }
  return status;
}

void NfsService::EndLost() {
  NfsState::Opens lost = state.TakeLost();
  if (lost.empty()) return;
  UpdateHolders();
  RaiseClose(lost);
  for (const NfsOpen& open : lost)
    if (std::exchange(open.client->has_locked, false))
      for (int32_t connection : std::vector(open.client->connections)) end_connection(connection);
}

void NfsService::UpdateHolders() {
  const uint64_t now = platform::GetTickCount64();
  for (const auto& connection : locks)
    if (const auto client = state.ClientAt(connection->ConnectionUid()); client && connection->HasAny())
      client->last_locked = now;
  lock_holders.RemoveGone(now);
}

void NfsService::SetAside(const FilePtr& file) {
  files.ChangeOf(file).Note();  // it has a name less
  std::vector<FilePtr> links, removed;
  files.FindLinksBelow(file, &links);
  for (const FilePtr& link : links)
    while (files.HasOtherName(link) && link->IsAtOrBelow(*file)) SetAside(link);
  files.Remove(file, &removed);
  if (!file->is_removed && state.IsOpen(file)) files.NoteFolder(file);  // it goes on by another name
  for (const FilePtr& gone : removed) {
    if (state.IsOpen(gone))
      set_aside_.push_back(gone);
    else
      files.ForgetHandles(gone, !MayLiveOn(*gone));
  }
}

void NfsService::EndSetAside(const FilePtr& replaced) {
  while (!set_aside_.empty()) {
    const FilePtr gone = std::move(set_aside_.front());
    set_aside_.pop_front();
    gone->is_nameless = StaysOpen(gone, gone == replaced);
    gone->is_removed = !gone->is_nameless;
    if (gone->is_nameless) continue;
    files.ForgetHandles(gone, !MayLiveOn(*gone));
    NfsState::Opens closed = state.CloseAll(gone);
    RaiseClose(closed);
  }
}

bool NfsService::MayLiveOn(const NfsFileHandle& file) const {
  const bool has_others = file.is_nameless ? file.has_names : file.link_count > 1;
  return has_others && file.Type() == FileType::kFile && has_birth_times && file.identity.created != 0;
}

void NfsService::ForgetFiles(int32_t connection_id) {
  constexpr int kMostQuestions = 100;  // the client waits
  for (int questions = 0; questions < kMostQuestions;) {
    const FilePtr file = files.TakeOldest(known_files);
    if (file == nullptr) return;
    if ((has_creation_times || file->identity.created == 0) && files.Forget(file)) continue;
    ++questions;
    if (events.FireLookup(connection_id, file->name, file->FullPath()) == Status::kNoEntry) RemoveFile(file);
    if (!file->is_removed) files.PutBack(file);
  }
}

bool NfsService::HasName(const FilePtr& file) {
  return !file->is_nameless && Found(file, 0).id == file->identity.id;
}

FileIdentity NfsService::Found(const FilePtr& file, int64_t context) {
  const NfsSubject subject{state.ConnectionOf(file), file->FullPath(), context};
  for (int i = 0; i < 2; ++i) {
    NfsFileInfo info;
    const uint32_t status = events.FireGetAttr(subject, &info);
    if (status == Status::kNoEntry || status == Status::kStale) break;
    if (status != Status::kOk) continue;  // it may be there all the same
    if (context != 0) file->has_names = info.link_count > 0;
    const int64_t created =
        platform::UnixMillisFromFileTime(static_cast<platform::FileTime>(info.creation_time));
    return {static_cast<uint64_t>(info.file_id), std::max<int64_t>(created, 0)};
  }
  return {};
}

// The right answer can only come by the context: by its path the application finds nothing, or another file. Or the file is
// there again, as it was away for a moment, or came back with another folder; but not where a client has just replaced it. The
// other one has the same id then where those are made of paths, and its birth alone tells.
bool NfsService::StaysOpen(const FilePtr& file, bool is_replaced) {
  if (!state.IsOpen(file) || file->context == 0) return false;
  const FileIdentity found = Found(file, file->context);
  const bool may_be_same = file->asked.id == 0 || file->asked.id == found.id;  // a rename makes it 0
  if (found.id == 0 || !may_be_same) return false;
  const bool is_birth_known = has_birth_times && found.created != 0;
  const bool is_back = found.created == file->identity.created && (is_birth_known || !is_replaced);
  return is_back || Found(file, 0).id != found.id;
}

}  // namespace tarn::nfs
