#include "holders.h"

#include <algorithm>

#include "databases.h"
#include "programs.h"

namespace {

// Which nobody needs to have open while it runs. Libraries, and scripts that a shell is told to run, needn't be executable.
bool IsProgram(std::string_view start) {
  return start.starts_with("#!") || start.starts_with("\177ELF");
}

}  // namespace

Holder Holders::Find(const std::string& path) const {
  constexpr int64_t kStart = 20;
  struct stat here;
  if (!files_.IsOpen(path) || files_.Look(path, &here) != 0) return Holder::kNobody;
  const bool is_whole = !files_.LacksSome(path);
  const std::string start = is_whole ? Read(path, 0, std::min<int64_t>(here.st_size, kStart)) : "";
  if (IsDatabase(start)) return Holder::kFollows;
  switch (UseOf(folder_ + path)) {
    case Use::kNone:
      return IsProgram(start) ? Holder::kGoesOn : Holder::kFollows;
    case Use::kReads:
      return IsAddedTo(path, here.st_size) ? Holder::kFollows : Holder::kGoesOn;
    case Use::kAdds:
      return Holder::kFollows;
    case Use::kChanges:
      break;
  }
  return is_whole ? Holder::kChanges : Holder::kFollows;  // which has to have the rest from somewhere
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
