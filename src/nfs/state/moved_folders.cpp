#include "nfs/state/moved_folders.h"

#include <set>

#include "nfs/path_codec/path_codec.h"
#include "nfs/state/name_sums.h"
#include "nfs/state/names.h"

namespace tarn::nfs {

namespace {

constexpr size_t kMostMoved = 10'000;

}  // namespace

void MovedFolders::Start(const std::string& file) {
  if (!file_.empty()) return;
  file_ = file;
  const auto is_path = [](const std::string& text) {
    return text.size() > 2 && text.starts_with('/') && text.ends_with('/');
  };
  std::ifstream left(file, std::ios::binary);
  for (Moved moved; std::getline(left, moved.from, '\0') && std::getline(left, moved.to, '\0');)
    if (is_path(moved.from) && is_path(moved.to)) Add(moved);
  WriteAll();
  out_.flush();
}

void MovedFolders::Note(const std::string& from, const std::string& to) {
  Add({from + "/", to + "/"});
  if (file_.empty()) return;
  if (written_ < 2 * kMostMoved)
    Write(moved_.back());
  else
    WriteAll();
  out_.flush();
}

void MovedFolders::Add(const Moved& moved) {
  moved_.push_back(moved);
  if (moved_.size() > kMostMoved) moved_.pop_front();
}

void MovedFolders::Write(const Moved& moved) {
  out_ << moved.from << '\0' << moved.to << '\0';
  ++written_;
}

void MovedFolders::WriteAll() {
  out_ = std::ofstream(file_, std::ios::binary);
  written_ = 0;
  for (const Moved& moved : moved_) Write(moved);
}

std::vector<std::string> MovedFolders::PlacesSince(const std::string& path) const {
  constexpr size_t kMost = 100;  // many folders may have had one name in turn
  // Looked at first, and stays: the file may have come later, with the next folder of that name.
  const std::string first = path + "/";
  std::set<std::string> others;  // sorted: those that one move takes along stand together
  for (const Moved& moved : moved_) {
    const auto follow = [&](const std::string& place) {
      std::string next = moved.to + place.substr(moved.from.size());
      // Nobody can look there, and folders that are put into each other again and again would make them ever longer.
      if (next.size() <= NfsFhCodec::kLongestPath + 1) others.insert(std::move(next));
    };
    for (auto at = others.lower_bound(moved.from); at != others.end() && at->starts_with(moved.from);
         at = others.erase(at))
      follow(*at);
    if (first.starts_with(moved.from) && others.size() < kMost) follow(first);
  }
  others.erase(first);
  std::vector<std::string> places = {first};
  places.insert(places.end(), others.begin(), others.end());
  for (std::string& place : places) place.pop_back();
  return places;
}

std::string MovedFolders::FindName(const std::string& folder, uint32_t sum) const {
  const std::string start = PathBelow(folder, "");
  for (const Moved& moved : moved_) {
    if (!moved.from.starts_with(start)) continue;
    const std::string name =
        moved.from.substr(start.size(), moved.from.find('/', start.size()) - start.size());
    if (SumOfName(name) == sum) return name;
  }
  return {};
}

}  // namespace tarn::nfs
