#include "transfers.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <thread>
#include <utility>

#include "../shared/now.h"
#include "databases.h"
#include "lasting_errors.h"
#include "moves.h"

void Transfers::OnCacheEvent(int32_t event_id, Event event) {
  if (event_id == TarnCache_Event_ReadData) OnRead(event);
  if (event_id == TarnCache_Event_WriteData) OnWrite(event);
  if (event_id == TarnCache_Event_BeforeFlush) OnFlush(event);
  if (event_id == TarnCache_Event_BeforePurge) OnPurge(event);
}

std::set<std::string> Transfers::Outdated() {
  const std::lock_guard lock(mutex_);
  return outdated_;
}

std::set<std::string> Transfers::TakeWaiting() {
  const std::lock_guard lock(mutex_);
  return std::exchange(waiting_, {});
}

bool Transfers::ForgetOutdated(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return outdated_.erase(path) > 0;
}

void Transfers::ForgetFailures(const std::string& path) {
  const std::lock_guard lock(mutex_);
  failed_writes_.erase(path);
}

bool Transfers::HasFailed(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return failed_writes_.contains(path);
}

void Transfers::OnRead(Event event) {
  if (event.Int(TarnCache_ReadData_BytesToRead) == 0) return;  // a series begins or ends
  const std::string path = PathOf(event.Text(TarnCache_ReadData_FileId));
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  int64_t read = 0;
  const int error = Receive(path, event, &read);
  event.Set(TarnCache_ReadData_BytesRead, error == 0 ? read : 0);
  if (error == 0) return;
  // What is missing of it is zeros.
  if (error == ENOENT && IsBeside(path, kIncomplete) && files_.HasChanges(path))
    return event.Answer(TarnCache_Result_EndOfFile);
  event.Answer(TarnCache_Result_Failed);
  const std::lock_guard lock(mutex_);
  if (error == ENOENT || error == EBUSY) outdated_.insert(path);
}

int Transfers::Receive(const std::string& path, Event& event, int64_t* read) {
  const int64_t position = event.Int64(TarnCache_ReadData_Position),
                count = event.Int(TarnCache_ReadData_BytesToRead);
  char* const buffer = event.Buffer(TarnCache_ReadData_Buffer);
  Version version;
  bool may_go_on = false;
  const auto receive = [&] {
    return event.Int(TarnCache_ReadData_FileSize) <= ReadAhead::kLargest
               ? ahead_.Read(path, position, buffer, count, read, &version, &may_go_on)
               : remote_.Read(path, position, buffer, count, read, &version, &may_go_on);
  };
  int error = receive();
  // It was made readable here, but the remote hears that only with the bytes.
  if (error == EACCES && delivery_.TellPermissions(path) == 0) error = receive();
  if (error != 0) return error;
  // What was sent last may not have arrived. With the changes still here, the rest is the same in the version before.
  const KnownVersions known = files_.Known(path);
  if (version != known.sent && (version != known.there || !files_.HasChanges(path))) return EBUSY;
  if (may_go_on) files_.NoteUnfinished(path, true);
  files_.NoteArrived(path, position, *read);
  return 0;
}

void Transfers::OnWrite(Event event) {
  const std::string path = PathOf(event.Text(TarnCache_WriteData_FileId));
  const int64_t position = event.Int64(TarnCache_WriteData_Position),
                count = event.Int(TarnCache_WriteData_BytesToWrite),
                size = event.Int(TarnCache_WriteData_FileSize);
  // These bytes can be half of what is being changed, although its program has written all by the time that it is their turn.
  const bool is_half = count > 0 && files_.IsHalfWritten(path);
  if (count > 0 && !turns_.Begin(path, position, size)) {
    event.Set(TarnCache_WriteData_BytesWritten, 0);
    return event.Answer(TarnCache_Result_Failed);
  }
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  const int error = is_half ? EAGAIN : Send(path, event);
  if (error != 0 || count == 0 || position + count == size) turns_.End(path, error == 0);
  event.Set(TarnCache_WriteData_BytesWritten, error == 0 ? count : 0);
  if (error != 0) event.Answer(TarnCache_Result_Failed);
  const std::lock_guard lock(mutex_);
  if (error != 0) {
    // The program that saved it has long been told that all is well.
    if (IsLasting(error) && refused_.insert(path).second)
      std::fprintf(stderr, "%s: the remote refuses the changes, which stay here: %s\n", path.c_str(),
                   std::strerror(error));
    if (IsLasting(error)) remote_.GiveUp(path);  // others may need the room
    Failures& failed = failed_writes_[path];
    failed.in_a_row = failed.waited_for + 1;
    failed.is_refused = true;
  } else {
    failed_writes_.erase(path);
    refused_.erase(path);
    if (const std::string database = DatabaseOf(path); failed_writes_.erase(database) > 0)
      waiting_.insert(database);  // it has waited for this journal, longer each time
  }
}

int Transfers::Send(const std::string& path, Event& event) {
  struct stat status;
  // Renamed, replaced or deleted since: if it still has a name, the cache sends it again with that.
  if (files_.Look(path, &status) != 0 ||
      static_cast<int64_t>(status.st_ino) != event.Int(TarnCache_WriteData_FileContext))
    return ESTALE;
  if (pieces_.Has(path)) return EAGAIN;  // it is sent otherwise
  // It is being changed, and goes when it rests: others would have half of it as long as this machine is away.
  const bool is_restarted = (event.Int(TarnCache_WriteData_Flags) & TarnCache_Flag_Restarted) != 0;
  if (is_restarted || files_.IsHalfWritten(path)) return EAGAIN;
  const int64_t position = event.Int64(TarnCache_WriteData_Position),
                count = event.Int(TarnCache_WriteData_BytesToWrite);
  if (count == 0) return news_.Note(path), 0;  // perhaps its size alone
  const char* const bytes = event.Buffer(TarnCache_WriteData_Buffer);
  if (position == 0 && !DatabaseOf(path).empty() && !MayJournalGo(path, {bytes, static_cast<size_t>(count)}))
    return EAGAIN;
  // Its program may just have been killed.
  if (position == 0 && (IsWithinTransaction(files_, path) || remote_.IsDatabaseInUse(path))) return EAGAIN;
  if (int error = SendBytes(path, position, bytes, count)) return error;
  if (position + count != event.Int(TarnCache_WriteData_FileSize)) return 0;
  return MayArrive(path) ? delivery_.End(path) : EAGAIN;
}

// It belongs to this machine's version of the database, and others would add it to theirs, unless they have none yet.
bool Transfers::MayJournalGo(const std::string& path, std::string_view start) {
  const bool is_open = files_.IsOpen(path), is_needed = IsJournalInUse(start, is_open);
  if ((is_open && is_needed) || remote_.IsJournalInUse(path)) return false;
  if (!is_needed) return true;
  struct stat there;
  const std::string database = DatabaseOf(path);
  const int error = remote_.GetStatus(database, &there);
  if (files_.HadDatabaseOpen(path) || files_.Lacks(database))
    return error == ENOENT && !files_.HasBeenThere(database);
  const std::lock_guard lock(mutex_);
  copies_.insert(path);
  return true;
}

// A copied journal arrives right after the database that it was copied with: who opens that in between misses it.
bool Transfers::MayArrive(const std::string& path) {
  constexpr std::chrono::seconds kLongest{5};
  constexpr std::chrono::milliseconds kStep{5};
  {
    const std::lock_guard lock(mutex_);
    if (copies_.erase(path) == 0) return true;
  }
  const std::string database = DatabaseOf(path);
  const auto is_there = [&] {
    struct stat there;
    return !files_.HasChanges(database) && remote_.GetStatus(database, &there) == 0 &&
           files_.Known(database).sent == VersionOf(there);
  };
  for (const auto end = Now() + kLongest; Now() < end; std::this_thread::sleep_for(kStep))
    if (is_there()) return true;
  const std::lock_guard lock(mutex_);
  waiting_.insert(path);
  return false;
}

// Systems take at once what they send later, and who asks the remote something waits behind it. So over a slow line little is written
// at a time: Remote::Send begins with a question itself, whose answer comes when what was written before has left.
int Transfers::SendBytes(const std::string& path, int64_t position, const char* bytes, int64_t count) {
  constexpr int64_t kLeast = 256 << 10, kMost = 4 << 20;
  constexpr std::chrono::milliseconds kQuick{250}, kSlow{1000};
  for (int64_t done = 0; done < count;) {
    const int64_t at_once = at_once_, next = std::min(at_once, count - done);
    const auto begun = Now();
    const int error =
        delivery_.Change(path, [&] { return remote_.Send(path, position + done, bytes + done, next); });
    if (error != 0) return error;
    const auto took = Now() - begun;
    if (took < kQuick && next == at_once) at_once_ = std::min(2 * at_once, kMost);
    if (took > kSlow) at_once_ = std::max(at_once / 2, kLeast);
    done += next;
  }
  return 0;
}

// A remote that refuses a file isn't asked each second, nor a full disk. What the cache couldn't do for want of room it doesn't try
// again by itself.
void Transfers::OnFlush(Event event) {
  constexpr int kLongest = 8;    // 256 seconds
  constexpr int kMostTimes = 3;  // then there is no room for it beside others that wait, too
  const char* path = event.Text(TarnCache_BeforeFlush_FileId);
  const bool is_in_use = IsWithinTransaction(files_, path) || remote_.IsDatabaseInUse(path);
  (void)files_.cache().Do(TarnCache_Method_ResetErrors, {Address(path)});
  const std::lock_guard lock(mutex_);
  if (is_in_use || pieces_.Has(path) || turns_.IsWaiting(path))
    return event.Set(TarnCache_BeforeFlush_Postpone, 1 << kMostTimes);
  Failures& failed = failed_writes_[path];
  if (failed.waited_for == failed.in_a_row) {
    ++failed.in_a_row;  // until something arrives
    failed.is_refused = false;
  } else {
    failed.waited_for = failed.in_a_row;
    if (!failed.is_refused && remote_.IsThere()) {
      if (failed.in_a_row >= kMostTimes && files_.disk().IsFull()) pieces_.Add(path);
      files_.GiveUpReserve();
    }
    event.Set(TarnCache_BeforeFlush_Postpone, 1 << std::min(failed.in_a_row, kLongest));
  }
}

// The cache's copy may be all that knows what the remote has yet to hear.
void Transfers::OnPurge(Event event) {
  constexpr int kAWhile = 60;
  const std::string id = event.Text(TarnCache_BeforePurge_FileId), path = PathOf(id);
  if (pieces_.Has(path) && files_.HasChanges(path)) return;  // these stay in any case
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  struct stat status;
  if (path == id && files_.Look(path, &status) != 0) return;  // deleted
  const bool may_go = path == id && comparison_.HasCompared(path) && !news_.Has(path) &&
                      !files_.HasChanges(path) && files_.Known(path).sent == VersionOf(status);
  if (!may_go) return event.Set(TarnCache_BeforePurge_Postpone, kAWhile);
  files_.NoteWhole(path, false);
}
