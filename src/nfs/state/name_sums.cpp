#include "nfs/state/name_sums.h"

#include <algorithm>
#include <utility>

#include "netlib/base/bytes/endian.h"
#include "nfs/state/handles.h"

namespace tarn::nfs {

namespace {

constexpr std::string_view kPrefix = "\xFF\x04";  // no packed path begins with it

}  // namespace

uint32_t SumOfName(std::string_view name) {
  return static_cast<uint32_t>(PathHash(name));
}

std::string PackNameSums(std::string_view path, size_t most) {
  std::string packed(kPrefix);
  for (size_t start = 1; start < path.size() && packed.size() <= most;) {
    const size_t end = std::min(path.find('/', start), path.size());
    uint8_t bytes[sizeof(uint32_t)];
    StoreBig(bytes, SumOfName(path.substr(start, end - start)));
    packed.append(reinterpret_cast<const char*>(bytes), sizeof bytes);
    start = end + 1;
  }
  return packed.size() <= most ? packed : std::string();
}

std::vector<uint32_t> UnpackNameSums(std::string_view packed) {
  std::vector<uint32_t> sums;
  if (!packed.starts_with(kPrefix)) return sums;
  packed.remove_prefix(kPrefix.size());
  for (; packed.size() >= sizeof(uint32_t); packed.remove_prefix(sizeof(uint32_t)))
    sums.push_back(LoadBig<uint32_t>(packed.data()));
  return sums;
}

void ListedNames::Names::Add(const std::string& name, uint64_t id) {
  const uint32_t sum = SumOfName(name);
  by_sum.emplace(sum, name);
  if (id != 0) sums[id] = sum;
}

bool ListedNames::MayRead(const std::string& folder, uint64_t change, uint64_t now) {
  constexpr uint64_t kEachMilli = 10, kMost = 10'000, kLeast = 100;  // names; a folder costs something, too
  const auto names = folders_.find(folder);
  if (names == folders_.end()) return true;
  if (names->second.change == change) return false;
  read_again_ -= std::min(read_again_, (now - std::exchange(last_again_, now)) * kEachMilli);
  if (read_again_ >= kMost) return false;
  read_again_ += kLeast + names->second.by_sum.size();
  return true;
}

void ListedNames::Keep(const std::string& folder, Names names) {
  constexpr size_t kMost = 500'000;  // each takes 150 bytes
  for (auto any = folders_.begin(); count_ > kMost && any != folders_.end(); any = folders_.erase(any))
    count_ -= 1 + any->second.by_sum.size();
  count_ += 1 + names.by_sum.size();
  folders_[folder] = std::move(names);
}

void ListedNames::Add(const std::string& folder, const std::string& name, uint64_t id) {
  const auto names = folders_.find(folder);
  if (names == folders_.end()) return;
  const size_t before = names->second.by_sum.size();
  names->second.Add(name, id);
  count_ += names->second.by_sum.size() - before;
}

std::string ListedNames::Find(const std::string& folder, uint32_t sum) const {
  const auto names = folders_.find(folder);
  if (names == folders_.end()) return {};
  const auto name = names->second.by_sum.find(sum);
  return name != names->second.by_sum.end() ? name->second : std::string();
}

std::string ListedNames::FindById(const std::string& folder, uint64_t id) const {
  const auto names = folders_.find(folder);
  if (names == folders_.end()) return {};
  const auto sum = names->second.sums.find(id);
  return sum != names->second.sums.end() ? Find(folder, sum->second) : std::string();
}

}  // namespace tarn::nfs
