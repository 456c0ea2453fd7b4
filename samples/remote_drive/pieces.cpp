/*
 * Sends large changed files to the remote in pieces of 4 MiB. SendAll works on a copy of the
 * waiting paths, so that mutex_ is free during the transfers. For each path Send opens the file
 * through Hold, reads piece after piece from the cache, passes each on, and at the end makes the
 * local file follow what the remote then has. Where both gates are held, writing_ is taken before
 * gate_. LetGo may come in between from another thread: it clears held_, which ReadPiece and
 * is_same look at, so the sending ends with EAGAIN.
 */
#include "pieces.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <thread>

void Pieces::Add(const std::string& path) {
  const std::lock_guard lock(mutex_);
  waiting_.insert(path);
}

bool Pieces::Has(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return waiting_.contains(path);
}

bool Pieces::IsOnly(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return waiting_.size() == 1 && waiting_.contains(path);
}

bool Pieces::HasAny() {
  const std::lock_guard lock(mutex_);
  return !waiting_.empty();
}

void Pieces::SendAll(const std::stop_token& end) {
  std::set<std::string> paths;
  {
    const std::lock_guard lock(mutex_);
    paths = waiting_;
  }
  for (const std::string& path : paths) {
    const int error = end.stop_requested() ? ECANCELED : Send(path, end);
    // These three leave the path waiting for the next round. With any other result, 0 included, it
    // is taken off.
    if (error == ECANCELED || error == EAGAIN || error == ENETDOWN) continue;
    const std::lock_guard lock(mutex_);
    waiting_.erase(path);
  }
}

// EAGAIN if it was changed, renamed, replaced or deleted before the end.
int Pieces::Send(const std::string& path, const std::stop_token& end) {
  constexpr int64_t kPiece = 4 << 20, kRest = 5;  // seconds
  constexpr int kLongest = 10;                    // of them, for room
  struct stat begun, there;
  if (int error = files_.Look(path, &begun)) return error;
  // By the distance in either direction: a change time far ahead, as after the clock was set back,
  // counts as rested too.
  if (std::abs(std::time(nullptr) - begun.st_ctim.tv_sec) < kRest) return EAGAIN;
  const auto is_same = [&] {
    struct stat now;
    return IsHeld(path) && files_.Look(path, &now) == 0 && now.st_ino == begun.st_ino &&
           now.st_size == begun.st_size && now.st_ctim.tv_sec == begun.st_ctim.tv_sec &&
           now.st_ctim.tv_nsec == begun.st_ctim.tv_nsec;
  };
  std::string bytes(kPiece, '\0');
  int error = SettleSent(path), waited = 0;
  if (error == 0) error = Hold(path);
  // An empty file still goes through once, with a count of 0, so that the remote gets it as well.
  // One of 9 MiB goes in pieces at 0, 4 and 8 MiB, the last of them 1 MiB long.
  for (int64_t at = 0; error == 0 && (at == 0 || at < begun.st_size);) {
    const int64_t count = std::min(kPiece, begun.st_size - at);
    error = ReadPiece(path, at, bytes.data(), count);
    if (end.stop_requested()) error = ECANCELED;
    // The cache makes room about once a second, but what others take goes only when it is their turn.
    if (error == ENOSPC && (waited++ < kLongest || IsOnly(path))) {
      files_.GiveUpReserve();
      std::this_thread::sleep_for(std::chrono::seconds(1));
      error = 0;
      // The position hasn't moved, so the same piece is read again. While other files wait, the
      // eleventh ENOSPC in a row gives up with EAGAIN.
      continue;
    }
    if (error == ENOSPC) error = EAGAIN;
    waited = 0;
    const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
    // Looked at after the reading and with the pass held: otherwise bytes from before and after a
    // change could end up in one file.
    if (error != ECANCELED && !is_same()) error = EAGAIN;
    if (error == 0)
      error = delivery_.Change(path, [&] { return remote_.Send(path, at, bytes.data(), count); });
    at += kPiece;
  }
  const NameGate::Pass writing(writing_, NameGate::kChange, {path});
  if (error == 0) {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path});
    error = is_same() ? delivery_.End(path) : EAGAIN;
    if (error == 0) error = remote_.GetStatus(path, &there);
  }
  // The cache waits for a running WriteData before it cuts a file, so the gate mustn't be held.
  if (error == 0) error = files_.Follow(path, there, [] {});
  if (error != 0) remote_.GiveUp(path);
  // The pass of writing_ is still held here, which LetGo needs from its callers.
  LetGo(path);
  return error;
}

// A kill may have left two versions, which have the same bytes where nothing was changed here.
int Pieces::SettleSent(const std::string& path) {
  const NameGate::Pass pass(gate_, NameGate::kChange, {path});  // the cache may be sending its end
  struct stat there;
  const int error = remote_.GetStatus(path, &there);
  if (error != 0) return error == ENOENT ? 0 : error;
  const Version now = VersionOf(there);
  // If the remote has one of the versions known here, that one alone is remembered. Any other is
  // left for the delivery to deal with.
  return files_.Known(path).Has(now) ? files_.Remember(path, {now, now}) : 0;
}

int Pieces::ReadPiece(const std::string& path, int64_t position, char* buffer, int64_t count) {
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  // LetGo may have closed it while this waited for the pass.
  if (!IsHeld(path)) return EAGAIN;
  if (count == 0) return 0;
  const int error = ErrnoOf(files_.cache().ReadFile(path, position, buffer, static_cast<int32_t>(count)));
  if (error != 0) (void)files_.cache().Do(TarnCache_Method_ResetErrors, {Address(path)});
  return error;
}

int Pieces::Hold(const std::string& path) {
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  if (IsHeld(path)) return 0;  // memory ran out the last time
  const int error = files_.Open(path);
  const std::lock_guard lock(mutex_);
  // Set only once it is open, so that LetGo has nothing to close after a failure.
  if (error == 0) held_ = path;
  return error;
}

bool Pieces::IsHeld(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return held_ == path;
}

void Pieces::LetGo(const std::string& path) {
  std::string held;
  {
    const std::lock_guard lock(mutex_);
    // Taking the folder /a also lets go of /a/film, but not of /ab. The swap leaves held_ empty,
    // so no second caller closes the same file.
    if (held_ == path || held_.starts_with(path + "/")) held.swap(held_);
  }
  if (!held.empty()) files_.Close(held);
}

void Pieces::Move(const std::string& from, const std::string& to) {
  const std::lock_guard lock(mutex_);
  if (waiting_.erase(from) > 0) waiting_.insert(to);
}
