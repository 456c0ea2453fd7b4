#include "holders.h"

#include <algorithm>

#include "databases.h"

Holder Holders::Find(const std::string& path, std::optional<DatabaseLock>* lock) {
  struct stat here;
  if (!files_.IsOpen(path) || files_.Look(path, &here) != 0) {
    const std::lock_guard followed(mutex_);
    followed_.erase(path);
    return Holder::kNobody;
  }
  const std::string start = Read(path, 0, std::min<int64_t>(here.st_size, kStartOfDatabase));
  const Use use = UseOf(folder_, folder_ + path);
  Followed last{IsDatabase(start), CountChanges(start), {}, {}};
  // Who has opened what nobody has any more has read nothing of it.
  const bool is_lost =
      start.empty() && here.st_size > 0 && (HasFollowed(path, &last) || here.st_size <= LocalFiles::kSmall);
  if (last.is_database) return FindForDatabase(path, last, is_lost, use, lock);
  if (use.access == Use::kAdds || (is_lost && last.pieces.empty())) return Follow(path, {});
  // What isn't here of a large one nobody has any more: then who changes it hears so, unless he does that through a mapping.
  if (use.access == Use::kChanges)
    return files_.LacksSome(path) && !MayChangeMapping(path) ? Holder::kGoesOn : Holder::kChanges;
  Followed there;
  const bool is_added_to = IsAddedTo(path, here.st_size, use.read_to >= here.st_size, &there);
  return is_added_to ? Follow(path, there) : Holder::kGoesOn;
}

bool Holders::MayFollow(const std::string& path, const Version& version) {
  Followed last;
  return !HasFollowed(path, &last) || last.pieces.empty() || last.version == version;
}

bool Holders::MayChangeMapping(const std::string& path) const {
  return ::MayChangeMapping(folder_, folder_ + path);
}

bool Holders::OnlyReadOrAdd(const std::string& path) const {
  const Use use = UseOf(folder_, folder_ + path);
  return use.access == Use::kReads || use.access == Use::kAdds;
}

// Its programs look at what others have changed when they next lock it.
Holder Holders::FindForDatabase(const std::string& path, const Followed& last, bool is_lost, const Use& use,
                                std::optional<DatabaseLock>* lock) {
  const bool is_used = use.access != Use::kUnseen;  // not by who is just opening it
  if (!is_lost && is_used && (lock == nullptr || use.is_locked)) return Holder::kChanges;
  const Holder holder = FollowDatabase(path, last, is_lost);
  if (holder != Holder::kFollows || lock == nullptr) return holder;
  const bool is_refused = lock->emplace(use).IsRefused();
  return is_refused && !is_lost ? Holder::kChanges : holder;
}

// Two who have each made a change count the same, and who keeps the database open would take the one for the other.
Holder Holders::FollowDatabase(const std::string& path, const Followed& last, bool is_lost) {
  std::string start(kStartOfDatabase, '\0');
  int64_t read = 0;
  Followed there{true, 0, {}, {}};
  const int error = remote_.Read(path, 0, start.data(), std::ssize(start), &read, &there.version);
  there.changes = CountChanges(start);
  const bool is_asked_again = is_lost && there.version == last.version;
  if (error == 0 && (there.changes > last.changes || is_asked_again)) return Follow(path, there);
  return is_lost ? Holder::kGoesOn : Holder::kChanges;
}

Holder Holders::Follow(const std::string& path, const Followed& there) {
  const std::lock_guard lock(mutex_);
  followed_[path] = there;
  return Holder::kFollows;
}

bool Holders::HasFollowed(const std::string& path, Followed* last) {
  const std::lock_guard lock(mutex_);
  const auto followed = followed_.find(path);
  if (followed == followed_.end()) return false;
  *last = followed->second;
  return true;
}

// "" for what can't be read.
std::string Holders::Read(const std::string& path, int64_t position, int64_t count) const {
  std::string bytes(count, '\0');
  if (count == 0 ||
      files_.cache().ReadFile(path, position, bytes.data(), static_cast<int32_t>(count)).empty())
    return bytes;
  (void)files_.cache().Do(TarnCache_Method_ResetErrors, {Address(path)});
  return "";
}

// Whether the remote's only has more at its end. To compare all of a large one would take too long: where everybody has read all of it, as
// who follows a log, the last pieces are enough.
bool Holders::IsAddedTo(const std::string& path, int64_t size, bool is_read, Followed* there) {
  constexpr int64_t kPiece = 1 << 20, kMost = 16 * kPiece;
  if (size > kMost && !is_read) return false;
  Followed last;
  const bool is_followed = HasFollowed(path, &last);
  const int64_t end = size / kPiece * kPiece, first = is_read ? std::max<int64_t>(end - kPiece, 0) : 0;
  for (int64_t start = end; start >= first; start -= kPiece) {  // most others differ at the end
    const int64_t count = std::min(size - start, kPiece), more = start == end;
    std::string piece(kPiece, '\0');
    int64_t read = 0;
    Version version;
    if (remote_.Read(path, start, piece.data(), kPiece, &read, &version) != 0 || read < count + more)
      return false;
    piece.resize(read);
    if (start == end) there->version = version;
    const std::string here = Read(path, start, count);
    // The next version of a log may come before this piece of the last one: then nobody has that any more.
    const bool is_same =
        std::ssize(here) == count ? piece.starts_with(here) : is_followed && last.MayGoOnAs(start, piece);
    if (!is_same) return false;
    there->pieces[start] = {piece.size(), std::hash<std::string_view>()(piece)};
  }
  return true;
}

bool Holders::Followed::MayGoOnAs(int64_t start, std::string_view piece) const {
  const auto known = pieces.find(start);
  if (known == pieces.end()) return true;
  const auto& [size, hash] = known->second;
  return piece.size() >= size && std::hash<std::string_view>()(piece.substr(0, size)) == hash;
}
