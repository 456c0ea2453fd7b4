#include "read_ahead.h"

#include <algorithm>
#include <utility>

#include "side_by_side.h"
#include "try_now.h"

int ReadAhead::Read(const std::string& path, int64_t position, char* buffer, int64_t count, int64_t* read,
                    Version* version) {
  {
    const std::lock_guard lock(mutex_);
    const std::string last = std::exchange(last_, path);
    const auto found = files_.extract(path);
    if (!found.empty() && position < std::ssize(found.mapped().bytes)) {
      const File& file = found.mapped();
      *read = static_cast<int64_t>(
          file.bytes.copy(buffer, static_cast<size_t>(count), static_cast<size_t>(position)));
      *version = file.version;
      return 0;
    }
    if (!is_fetching_) {
      files_.clear();  // nobody came for them
      const auto fetch = [this, last, path](const std::stop_token& end) {
        (void)TryNow([&] { FetchNext(last, path, end); });
        const std::lock_guard fetched(mutex_);
        is_fetching_ = false;
      };
      is_fetching_ = TryNow([&] { thread_ = std::jthread(fetch); });
    }
  }
  return remote_.Read(path, position, buffer, count, read, version);
}

// None when the two don't follow one another.
std::vector<std::string> ReadAhead::FindNext(const std::string& last, const std::string& path) const {
  constexpr int kMostLeftOut = 4;
  constexpr size_t kMost = 32;
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  std::vector<FolderEntry> entries;
  if (!last.starts_with(folder) || ListFolder(names_, folder, &entries) != 0) return {};
  const auto place_of = [&](const std::string& file) {
    return std::ranges::find(entries, file.substr(folder.size()), &FolderEntry::name);
  };
  const auto is_wanted = [&](const FolderEntry& entry) {
    const auto& [name, status] = entry;
    return S_ISREG(status.st_mode) && status.st_size > 0 && status.st_size <= kLargest &&
           !is_here_(folder + name);
  };
  const auto from = place_of(last), to = place_of(path);
  if (from >= to || to == entries.end() || std::count_if(from + 1, to, is_wanted) > kMostLeftOut) return {};
  std::vector<std::string> next;
  for (auto at = to + 1; at != entries.end() && next.size() < kMost; ++at)
    if (is_wanted(*at)) next.push_back(folder + at->name);
  return next;
}

void ReadAhead::FetchNext(const std::string& last, const std::string& path, const std::stop_token& end) {
  const std::vector<std::string> next = FindNext(last, path);
  RunSideBySide(next.size(), [&](size_t i) {
    if (!end.stop_requested()) Fetch(next[i]);
  });
}

void ReadAhead::Fetch(const std::string& path) {
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  int changes = 0;
  {
    const std::lock_guard lock(mutex_);
    changes = changes_;
  }
  File file{std::string(kLargest, '\0'), {}};
  int64_t read = 0;
  if (remote_.Read(path, 0, file.bytes.data(), kLargest, &read, &file.version) != 0) return;
  file.bytes.resize(static_cast<size_t>(read));
  const std::lock_guard lock(mutex_);
  if (changes == changes_) files_[path] = std::move(file);
}

void ReadAhead::Forget() {
  const std::lock_guard lock(mutex_);
  ++changes_;
  files_.clear();
}
