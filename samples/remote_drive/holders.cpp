#include "holders.h"

#include <algorithm>

#include "databases.h"
#include "programs.h"

Holder Holders::Find(const std::string& path) const {
  constexpr int64_t kStart = 20;
  struct stat here;
  if (!files_.IsOpen(path) || files_.Look(path, &here) != 0) return Holder::kNobody;
  const bool is_database = IsDatabase(Read(path, 0, std::min<int64_t>(here.st_size, kStart)));
  const Use use = UseOf(folder_, folder_ + path);
  // Its programs look at what others have changed, but not as long as they have it locked.
  if (is_database) return use.is_locked || !ShowsChange(path) ? Holder::kChanges : Holder::kFollows;
  if (use.access == Use::kAdds) return Holder::kFollows;
  // What isn't here of a large one nobody has any more: then who changes it hears so.
  if (use.access == Use::kChanges) return files_.LacksSome(path) ? Holder::kGoesOn : Holder::kChanges;
  return IsAddedTo(path, here.st_size) ? Holder::kFollows : Holder::kGoesOn;
}

// A database counts its changes at its start, and who keeps it open goes by that: two who have each made one can have the same count.
bool Holders::ShowsChange(const std::string& path) const {
  constexpr int64_t kAt = 24, kCount = 16;
  std::string there(kCount, '\0');
  int64_t read = 0;
  Version version;
  return remote_.Read(path, kAt, there.data(), kCount, &read, &version) == 0 &&
         there != Read(path, kAt, kCount);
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

// Whether the remote's only has more at its end, as far as that tells.
bool Holders::IsAddedTo(const std::string& path, int64_t size) const {
  constexpr int64_t kEnd = 4096;
  const int64_t compared = std::min(size, kEnd);
  const std::string end = Read(path, size - compared, compared);
  std::string there(compared + 1, '\0');
  int64_t read = 0;
  Version version;
  return std::ssize(end) == compared &&
         remote_.Read(path, size - compared, there.data(), std::ssize(there), &read, &version) == 0 &&
         read == std::ssize(there) && there.starts_with(end);
}
