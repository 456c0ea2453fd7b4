#include "news.h"

#include <iterator>
#include <utility>

void News::Note(const std::string& path, Kind kind) {
  const std::lock_guard lock(mutex_);
  own_.insert(path);
  news_.try_emplace(path, kind);
}

News::Item News::Take(const std::string& path) {
  const std::lock_guard lock(mutex_);
  own_.insert(path);
  return news_.extract(path);
}

void News::PutBack(Item item) {
  const std::lock_guard lock(mutex_);
  news_.insert(std::move(item));
}

void News::Move(const std::string& from, const std::string& to, bool replaces) {
  const std::lock_guard lock(mutex_);
  own_.insert({from, to});
  news_.erase(to);
  for (auto at = news_.lower_bound(from); at != news_.end() && at->first.starts_with(from);) {
    const std::string rest = at->first.substr(from.size());
    const bool is_moved = rest.empty() || rest.starts_with('/');
    if (is_moved) news_[to + rest] = replaces ? kChanged : at->second;
    at = is_moved ? news_.erase(at) : std::next(at);
  }
}

std::vector<std::string> News::Paths() const {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> paths;
  for (const auto& [path, kind] : news_) paths.push_back(path);
  return paths;
}

bool News::Has(const std::string& path) const {
  const std::lock_guard lock(mutex_);
  return news_.contains(path);
}

bool News::IsNew(const std::string& path) const {
  const std::lock_guard lock(mutex_);
  const auto found = news_.find(path);
  return found != news_.end() && found->second == kIsNew;
}

void News::StartWatch() {
  const std::lock_guard lock(mutex_);
  own_.clear();
}

void News::NoteOwn(const std::string& path) {
  const std::lock_guard lock(mutex_);
  own_.insert(path);
}

bool News::IsOwn(const std::string& path) const {
  const std::lock_guard lock(mutex_);
  for (size_t end = path.size(); end != std::string::npos && end > 0; end = path.rfind('/', end - 1))
    if (own_.contains(path.substr(0, end))) return true;
  return false;
}
