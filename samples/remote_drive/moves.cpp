#include "moves.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <optional>
#include <set>
#include <thread>

#include "side_by_side.h"
#include "try_now.h"

namespace {

constexpr char kTo[] = "//";  // between the paths

// Of a file, or of a folder that has one `below`.
struct MovingId {
  std::string from, to, below;
  std::string OldPath() const { return from + below; }
  std::string NewPath() const { return to + below; }
  std::string Text() const {
    return LocalFiles::kDiscarded + from + kTo + to + (below.empty() ? below : kTo + below);
  }
};

std::optional<MovingId> Read(const std::string& id) {
  const size_t start = std::strlen(LocalFiles::kDiscarded), middle = id.find(kTo, start);
  if (!id.starts_with(LocalFiles::kDiscarded) || middle == std::string::npos) return {};
  MovingId moving{id.substr(start, middle - start), id.substr(middle + std::strlen(kTo)), {}};
  if (const size_t end = moving.to.find(kTo); end != std::string::npos) {
    moving.below = moving.to.substr(end + std::strlen(kTo));
    moving.to.resize(end);
  }
  return moving;
}

// Another file that has the new id by now was replaced, or opened while this one's id was away: nobody could write to it yet.
Failure EndMove(LocalFiles& files, const std::string& id, bool is_renamed, bool may_be_late = false) {
  const std::optional<MovingId> moving = Read(id);
  if (!moving) return {};
  std::string name = moving->OldPath(), other = moving->NewPath();
  if (is_renamed) name.swap(other);
  const auto end = [&] {
    files.Discard(name);
    return files.ChangeId(id, name);
  };
  Failure failure = end();
  if (failure.empty()) return failure;
  files.GiveUpReserve();  // on a full disk: without its id a file would pass for one that has no changes
  failure = end();
  if (failure.empty() || !may_be_late) return failure;
  files.NoteLate({id, name, other});
  return {};
}

// Until its id has followed its name nobody finds a file: so this waits for memory.
template <typename Work>
void Finish(const Work& work) {
  while (!TryNow(work)) std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

}  // namespace

std::string PathOf(const std::string& id) {
  const std::optional<MovingId> moving = Read(id);
  return moving ? moving->OldPath() : id;
}

int Move::Begin() {
  struct stat status;
  if (int error = files_.Look(from_, &status)) return error;
  if (!S_ISDIR(status.st_mode)) {
    if (files_.MayHave(from_)) ids_.push_back(from_);
  } else {
    if (int error = ErrnoOf(files_.cache().ListFiles(0, &ids_))) return error;
    std::erase_if(ids_, [&](const std::string& id) { return !id.starts_with(from_ + "/"); });
  }
  std::atomic<int> error{0};
  RunSideBySide(ids_.size(), [&](size_t i) {
    std::string moving = MovingId{from_, to_, ids_[i].substr(from_.size())}.Text();
    const Failure failure = files_.ChangeId(ids_[i], moving);
    if (failure.empty())
      ids_[i].swap(moving);  // takes no memory
    else
      error = ErrnoOf(failure);
  });
  return error;
}

void Move::End(bool is_renamed) {
  if (is_renamed) Finish([&] { files_.Discard(to_); });
  RunSideBySide(ids_.size(),
                [&](size_t i) { Finish([&] { (void)EndMove(files_, ids_[i], is_renamed, true); }); });
}

Failure EndMoves(LocalFiles& files, const Remote& remote,
                 const std::function<Failure(const std::string& from, const std::string& to)>& left_open) {
  std::vector<std::string> ids;
  Failure failure = files.cache().ListFiles(0, &ids);
  for (const std::string& id : ids)
    if (const std::optional<MovingId> moving = Read(id)) files.Discard(moving->OldPath());  // see EndMove
  std::set<std::string> seen;
  struct stat status;
  for (const std::string& id : ids) {
    const std::optional<MovingId> moving = Read(id);
    if (!moving || !seen.insert(moving->from).second || files.Look(moving->from, &status) != 0) continue;
    remote.EndRename(moving->from, moving->to);
    const int error = remote.GetStatus(moving->from, &status);
    if (error == ENETDOWN && failure.empty()) failure = left_open(moving->from, moving->to);
    const bool is_moved = error == ENOENT && remote.GetStatus(moving->to, &status) == 0;
    // The remote may never have heard of the old name: then some ids perhaps haven't begun to move.
    if (is_moved && (Move(files, moving->from, moving->to).Begin() != 0 ||
                     files.names().Rename(moving->from, moving->to) != 0))
      std::fprintf(stderr, "%s: can't be renamed now\n", moving->from.c_str());
  }
  ids.clear();
  if (failure.empty()) failure = files.cache().ListFiles(0, &ids);
  for (const std::string& id : ids) {
    const std::optional<MovingId> moving = Read(id);
    if (moving && failure.empty()) failure = EndMove(files, id, files.Lacks(moving->OldPath()));
  }
  return failure;
}
