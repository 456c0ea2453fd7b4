#include "tree.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <mutex>
#include <new>

int64_t Now() {
  constexpr int64_t kFrom1601To1970 = 116444736000000000;
  auto since_1970 = std::chrono::system_clock::now().time_since_epoch();
  return kFrom1601To1970 + std::chrono::duration_cast<std::chrono::nanoseconds>(since_1970).count() / 100;
}

namespace {

// Its entries or its links are others now.
void Touch(Node& node, bool has_new_content) {
  std::unique_lock lock(node.mutex);
  node.times.change = Now();
  if (has_new_content) node.times.last_write = node.times.change;
}

// "\a\b" is "\a" and "b".
std::string_view FolderOf(std::string_view path) {
  return path.substr(0, path.rfind('\\'));
}
std::string NameOf(std::string_view path) {
  return std::string(path.substr(path.rfind('\\') + 1));
}

}  // namespace

Tree::Tree() : root_(std::make_shared<Node>()) {
  root_->id = ++last_id_;
  root_->attributes = Node::kFolder;
  int64_t now = Now();
  root_->times = {now, now, now, now};
}

NodePtr Tree::FindLocked(std::string_view path) const {
  NodePtr node = root_;
  while (!path.empty()) {
    size_t end = path.find('\\');
    std::string_view name = path.substr(0, end);
    path.remove_prefix(end == path.npos ? path.size() : end + 1);
    if (name.empty()) continue;
    auto child = node->children.find(std::string(name));
    if (child == node->children.end()) return nullptr;
    node = child->second;
  }
  return node;
}

NodePtr Tree::Find(std::string_view path) const {
  std::shared_lock lock(mutex_);
  return FindLocked(path);
}

int Tree::Create(std::string_view path, int64_t attributes, NodePtr* node) {
  std::unique_lock lock(mutex_);
  NodePtr folder = FindLocked(FolderOf(path));
  if (folder == nullptr || !folder->IsFolder()) return kPathNotFound;
  const auto made = std::make_shared<Node>();
  if (!folder->children.try_emplace(NameOf(path), made).second) return kAlreadyExists;
  *node = made;
  int64_t now = Now();
  (*node)->id = ++last_id_;
  (*node)->attributes = attributes;
  (*node)->times = {now, now, now, now};
  Touch(*folder, true);
  return 0;
}

int Tree::Remove(std::string_view path) {
  std::unique_lock lock(mutex_);
  NodePtr folder = FindLocked(FolderOf(path));
  if (folder == nullptr) return kFileNotFound;
  auto entry = folder->children.find(NameOf(path));
  if (entry == folder->children.end()) return kFileNotFound;
  NodePtr node = entry->second;
  if (!node->children.empty()) return kNotEmpty;
  folder->children.erase(entry);
  --node->links;
  Touch(*node, false);
  Touch(*folder, true);
  return 0;
}

int Tree::Link(Node& node, std::string_view path) {
  std::unique_lock lock(mutex_);
  NodePtr folder = FindLocked(FolderOf(path));
  if (folder == nullptr || !folder->IsFolder()) return kPathNotFound;
  auto [entry, is_new] = folder->children.try_emplace(NameOf(path), nullptr);
  if (!is_new) return kAlreadyExists;
  entry->second = node.shared_from_this();
  ++node.links;
  Touch(node, false);
  Touch(*folder, true);
  return 0;
}

std::vector<Tree::Name> Tree::NamesOf(const Node& node) const {
  std::shared_lock lock(mutex_);
  std::vector<Name> names;
  std::vector<const Node*> folders = {root_.get()};
  while (!folders.empty()) {
    const Node* folder = folders.back();
    folders.pop_back();
    for (const auto& [name, child] : folder->children) {
      if (child.get() == &node) names.push_back({folder->id, name});
      if (child->IsFolder()) folders.push_back(child.get());
    }
  }
  return names;
}

int Tree::Move(std::string_view from, std::string_view to) {
  std::unique_lock lock(mutex_);
  NodePtr node = FindLocked(from), old_folder = FindLocked(FolderOf(from)), folder = FindLocked(FolderOf(to));
  if (node == nullptr || node == root_) return kFileNotFound;
  if (folder == nullptr || !folder->IsFolder()) return kPathNotFound;
  const std::string old_name = NameOf(from);
  NodePtr& target = folder->children[NameOf(to)];  // the last that takes memory
  if (target != nullptr && !target->children.empty()) return kNotEmpty;
  if (target == node) return 0;
  if (target != nullptr) {
    --target->links;
    Touch(*target, false);  // it may have other names
  }
  target = node;
  old_folder->children.erase(old_name);
  Touch(*node, false);
  Touch(*old_folder, true);
  Touch(*folder, true);
  return 0;
}

Tree::Entries Tree::EntriesBehind(const Node& folder, const std::string& name) const {
  constexpr size_t kMost = 100;
  std::shared_lock lock(mutex_);
  Entries entries;
  entries.reserve(std::min(kMost, folder.children.size()));
  for (auto next = folder.children.upper_bound(name); next != folder.children.end() && entries.size() < kMost;
       ++next)
    entries.push_back(*next);
  return entries;
}

bool Tree::IsEmpty(const Node& folder) const {
  std::shared_lock lock(mutex_);
  return folder.children.empty();
}

uint64_t Tree::Size(Node& file) {
  std::shared_lock lock(file.mutex);
  return file.content.size();
}

void Tree::Resize(Node& file, uint64_t size) {
  std::unique_lock lock(file.mutex);
  file.content.Resize(size);
  file.times.last_write = file.times.change = Now();
}

// Only the first time after a change: who watches a mailbox sees that it was read, and other reads cost nothing.
void Tree::NoteRead(Node& node, std::shared_lock<std::shared_mutex> lock) {
  const bool is_known = node.times.last_access > std::max(node.times.last_write, node.times.change);
  lock.unlock();
  if (is_known) return;
  std::unique_lock alone(node.mutex);
  node.times.last_access = Now();
}

size_t Tree::Read(Node& file, uint64_t position, char* bytes, size_t count) {
  std::shared_lock lock(file.mutex);
  if (position >= file.content.size()) return 0;
  count = std::min<size_t>(count, file.content.size() - position);
  file.content.Read(position, bytes, count);
  NoteRead(file, std::move(lock));
  return count;
}

int Tree::Write(Node& file, uint64_t position, const char* bytes, size_t count) {
  std::unique_lock lock(file.mutex);
  if (!file.content.Write(position, bytes, count)) return kDiskFull;
  file.times.last_write = file.times.change = Now();
  return 0;
}
