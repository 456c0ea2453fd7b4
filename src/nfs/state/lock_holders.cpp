#include "nfs/state/lock_holders.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <new>
#include <string_view>
#include <utility>

#include "nfs/state/kept_text.h"

namespace tarn::nfs {

namespace {

constexpr std::string_view kDenies = "denies";  // at the end of a line

}  // namespace

void LockHolders::Start(const std::string& file) {
  if (!file_.empty()) return;
  file_ = file;
  if (!folder_.empty()) return Save();  // it has gone on
  folder_ = file.substr(0, file.rfind('/') + 1);
  std::ifstream left(file_);
  for (std::string line; std::getline(left, line);) {
    const bool has_denied = line.ends_with(kDenies);
    if (has_denied) line.resize(line.size() - kDenies.size());
    former_[line].has_denied = has_denied;
  }
}

void LockHolders::NoteReturn(const NfsState::ClientPtr& client) {
  const auto found = former_.find(KeyOf(*client));
  if (found == former_.end()) return;
  found->second.client = client;
  found->second.has_all = false;
  quiet_seconds_ = 0;
}

// One of its programs may do that while the system still gets back what others had: one after the other, without a pause.
void LockHolders::NoteNew(const NfsState::ClientPtr& client) {
  constexpr int kPause = 3;
  if (former_.empty() || client == nullptr || quiet_seconds_ < kPause) return;
  const auto found = former_.find(KeyOf(*client));
  if (found != former_.end()) found->second.has_all = true;
}

bool LockHolders::HadDenials() const {
  return std::ranges::any_of(former_, [](const auto& former) { return former.second.has_denied; });
}

// One that only waits doesn't say that it has all. The network may hold it up between two of them.
bool LockHolders::HasEachReturned() const {
  constexpr int kEnough = 10;
  return std::ranges::all_of(former_, [&](const auto& former) {
    const auto& [client, has_all, has_denied] = former.second;
    return has_all || (quiet_seconds_ >= kEnough && client != nullptr && client->IsConnected());
  });
}

void LockHolders::EndFormer() {
  if (former_.empty()) return;
  former_.clear();
  Save();
}

void LockHolders::Add(const NfsState::ClientPtr& client, uint64_t now, bool denies_opens) {
  client->last_locked = now;
  const auto [added, is_new] = holders_.emplace(KeyOf(*client), client);
  const bool is_first_denial = denies_opens && !std::exchange(client->has_denied, true);
  if ((is_new && !former_.contains(added->first)) || is_first_denial) Save();
}

void LockHolders::RemoveGone(uint64_t now) {
  constexpr uint64_t kMillisKept = 60'000;  // else a program that locks now and then costs a flush each time
  const auto is_gone = [&](const auto& holder) {
    NfsClient& client = *holder.second;
    const bool is_so = client.is_lost || (!client.DeniesOpens() && now - client.last_locked >= kMillisKept);
    if (is_so) former_.erase(holder.first), client.has_denied = false;
    return is_so;
  };
  if (std::erase_if(holders_, is_gone) > 0) Save();
}

std::string LockHolders::KeyOf(const NfsClient& client) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string line;
  const auto add = [&](const auto& bytes) {
    for (const auto byte : bytes) {
      const auto value = static_cast<unsigned char>(byte);
      line += {kDigits[value >> 4], kDigits[value & 15]};
    }
    line += ' ';
  };
  add(client.verifier);
  add(client.name);
  return line;
}

void LockHolders::Save() const {
  if (file_.empty()) return;
  bool is_saved = false;
  try {
    is_saved = ReplaceText(file_, Text());
  } catch (const std::bad_alloc&) {
  }
  if (!is_saved) unlink(file_.c_str());  // the old one may name somebody who has lost his locks
  const int folder = open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  fsync(folder);
  close(folder);
}

std::string LockHolders::Text() const {
  std::string text;
  const auto add = [&](const std::string& line, bool has_denied) {
    text.append(line).append(has_denied ? kDenies : "") += '\n';
  };
  for (const auto& [line, former] : former_)
    if (!holders_.contains(line)) add(line, former.has_denied);
  for (const auto& [line, client] : holders_) add(line, client->has_denied);
  return text;
}

}  // namespace tarn::nfs
