#include "read_ahead.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "../shared/paths.h"
#include "side_by_side.h"
#include "try_now.h"

namespace {

// Programs go through a folder as it is listed, shells by name: in most languages capitals don't count, in C they do.
using Order = int (*)(const char*, const char*);
constexpr Order kOrders[] = {nullptr, &std::strcmp, &strcasecmp};

// What follows `last`: only the nearest, since a folder may have very many.
std::span<const std::string> FindNear(std::vector<std::string>& names, const std::string& last, Order order) {
  constexpr ptrdiff_t kMost = 100;
  auto near = std::ranges::find(names, last);
  if (order != nullptr)
    near = std::partition(names.begin(), names.end(),
                          [&](const std::string& name) { return order(name.c_str(), last.c_str()) <= 0; });
  else if (near != names.end())
    ++near;
  const auto end = near + std::min(kMost, names.end() - near);
  if (order != nullptr)
    std::partial_sort(near, end, names.end(), [=](const std::string& a, const std::string& b) {
      return order(a.c_str(), b.c_str()) < 0;
    });
  return {near, end};
}

}  // namespace

int ReadAhead::Read(const std::string& path, int64_t position, char* buffer, int64_t count, int64_t* read,
                    Version* version, bool* may_go_on) {
  {
    const std::lock_guard lock(mutex_);
    const std::string last = std::exchange(last_, path);
    const auto found = files_.extract(path);
    if (!found.empty() && position < std::ssize(found.mapped().bytes)) {
      const File& file = found.mapped();
      *read = static_cast<int64_t>(
          file.bytes.copy(buffer, static_cast<size_t>(count), static_cast<size_t>(position)));
      *version = file.version;
      *may_go_on = false;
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
  return remote_.Read(path, position, buffer, count, read, version, may_go_on);
}

// None when the two don't follow one another.
std::vector<std::string> ReadAhead::FindNext(const std::string& last, const std::string& path) const {
  constexpr int kMostLeftOut = 4;
  constexpr size_t kMost = 32;
  const std::string folder = FolderOf(path);
  if (!last.starts_with(folder)) return {};
  const auto is_wanted = [&](const std::string& name) {
    struct stat status;
    return !is_here_(folder + name) && names_.GetStatus(folder + name, &status) == 0 &&
           S_ISREG(status.st_mode) && status.st_size > 0 && status.st_size <= kLargest;
  };
  std::vector<std::string> names = names_.List(folder);
  for (const Order order : kOrders) {
    const std::span near = FindNear(names, last.substr(folder.size()), order);
    const auto at = std::ranges::find(near, path.substr(folder.size()));
    if (at == near.end() || std::count_if(near.begin(), at, is_wanted) > kMostLeftOut) continue;
    std::vector<std::string> next;
    for (const std::string& name : std::span(at + 1, near.end()))
      if (next.size() < kMost && is_wanted(name)) next.push_back(folder + name);
    return next;
  }
  return {};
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
  bool may_go_on = false;
  if (remote_.Read(path, 0, file.bytes.data(), kLargest, &read, &file.version, &may_go_on) != 0 || may_go_on)
    return;
  file.bytes.resize(static_cast<size_t>(read));
  const std::lock_guard lock(mutex_);
  if (changes == changes_) files_[path] = std::move(file);
}

void ReadAhead::Forget() {
  const std::lock_guard lock(mutex_);
  ++changes_;
  files_.clear();
}
