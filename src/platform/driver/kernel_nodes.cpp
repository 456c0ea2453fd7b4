/*
 * Keeps the tree of names that the kernel knows. A place, which is a folder's number and a name,
 * leads to a node, and the node holds its place, so a path is built by walking up to the root. A
 * node lasts while the kernel counts it or names below it are known; one that has lost its name
 * has folder 0. The public methods lock the mutex, while LetGo and Detach need it held already.
 */
#include "platform/driver/kernel_nodes.h"

#include <vector>

namespace tarn::platform::driver {

KernelNodes::KernelNodes() {
  nodes_[kRoot].times = 1;
}

uint64_t KernelNodes::Remember(uint64_t folder, std::u16string_view name) {
  std::lock_guard lock(mutex_);
  // last_ + 1 is just an offer: the number is used up only if the place is new.
  auto [found, is_new] = places_.try_emplace({folder, std::u16string(name)}, last_ + 1);
  if (is_new) {
    nodes_[++last_].place = found->first;
    ++nodes_[folder].children;
  }
  ++nodes_[found->second].times;
  return found->second;
}

void KernelNodes::Forget(uint64_t node, uint64_t times) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  if (found == nodes_.end() || node == kRoot) return;
  // Takes off no more than there is, as an unsigned count would wrap: 5 from 3 leaves 0.
  found->second.times -= std::min(times, found->second.times);
  LetGo(node);
}

// A folder stays while names below it are known.
void KernelNodes::LetGo(uint64_t node) {
  // Climbs because erasing the last name in a folder may free the folder too.
  while (node != kRoot) {
    auto found = nodes_.find(node);
    if (found == nodes_.end() || found->second.times > 0 || found->second.children > 0) return;
    uint64_t folder = found->second.place.folder;
    Detach(found->second);
    nodes_.erase(found);
    if (folder == 0) return;
    node = folder;
  }
}

void KernelNodes::Detach(Node& node) {
  if (node.place.folder == 0) return;
  --nodes_[node.place.folder].children;
  places_.erase(node.place);
  node.place = {};
}

bool KernelNodes::FindPath(uint64_t node, std::u16string* path) {
  std::lock_guard lock(mutex_);
  std::vector<const std::u16string*> names;
  while (node != kRoot) {
    auto found = nodes_.find(node);
    if (found == nodes_.end() || found->second.place.folder == 0) return false;
    names.push_back(&found->second.place.name);
    node = found->second.place.folder;
  }
  path->clear();
  // The names were gathered from the bottom up: b, a gives \a\b.
  for (size_t i = names.size(); i > 0; --i) (*path += u'\\') += *names[i - 1];
  if (path->empty()) *path = u"\\";
  return true;
}

uint64_t KernelNodes::FindNode(std::u16string_view path) {
  std::lock_guard lock(mutex_);
  uint64_t node = kRoot;
  while (!path.empty()) {
    path.remove_prefix(1);  // the separator
    size_t end = std::min(path.find(u'\\'), path.size());
    if (end == 0) break;
    auto found = places_.find({node, std::u16string(path.substr(0, end))});
    if (found == places_.end()) return 0;
    node = found->second;
    path.remove_prefix(end);
  }
  return node;
}

void KernelNodes::Rename(uint64_t folder, std::u16string_view name, uint64_t new_folder,
                         std::u16string_view new_name) {
  // Remove locks the mutex itself, so it must run before the lock below. A replaced file loses its
  // name but keeps its node while counted.
  Remove(new_folder, new_name);
  std::lock_guard lock(mutex_);
  auto found = places_.find({folder, std::u16string(name)});
  if (found == places_.end()) return;
  uint64_t id = found->second;
  Node& node = nodes_[id];
  Detach(node);
  node.place = {new_folder, std::u16string(new_name)};
  places_[node.place] = id;
  ++nodes_[new_folder].children;
  // Comes after the new folder's count has grown. In a rename within one folder the count goes
  // from 1 to 0 and back to 1, and the folder stays.
  LetGo(folder);
}

void KernelNodes::Remove(uint64_t folder, std::u16string_view name) {
  std::lock_guard lock(mutex_);
  auto found = places_.find({folder, std::u16string(name)});
  if (found == places_.end()) return;
  uint64_t id = found->second;
  Detach(nodes_[id]);
  LetGo(id);
  // A detached node no longer leads to its folder, so the folder needs its own turn.
  LetGo(folder);
}

void KernelNodes::SetFile(uint64_t node, const std::shared_ptr<OpenFile>& file) {
  std::lock_guard lock(mutex_);
  if (auto found = nodes_.find(node); found != nodes_.end()) found->second.file = file;
}

std::shared_ptr<OpenFile> KernelNodes::FindFile(uint64_t node) {
  std::lock_guard lock(mutex_);
  auto found = nodes_.find(node);
  // The node does not keep the file open, so this is null once its holders are gone.
  return found == nodes_.end() ? nullptr : found->second.file.lock();
}

}  // namespace tarn::platform::driver
