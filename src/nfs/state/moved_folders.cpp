#include "nfs/state/moved_folders.h"

#include <utility>

#include "nfs/path_codec/path_codec.h"
#include "nfs/state/kept_text.h"
#include "nfs/state/name_sums.h"
#include "nfs/state/names.h"

namespace tarn::nfs {

namespace {

constexpr size_t kMostMoved = 10'000, kMostFiles = 50'000, kMostWritten = 4 * kMostFiles;

bool IsPath(const std::string& text) {
  return text.starts_with('/') && text.ends_with('/');
}

}  // namespace

void MovedFolders::Start(const std::string& file) {
  if (!file_.empty()) return;
  file_ = file;
  std::ifstream left(file, std::ios::binary);
  for (Moved moved; std::getline(left, moved.from, '\0') && std::getline(left, moved.to, '\0');)
    if (IsPath(moved.to)) Add(moved);
  WriteAll();
}

void MovedFolders::Note(const std::string& from, const std::string& to) {
  Keep({from + "/", to + "/"});
}

void MovedFolders::NoteFile(uint64_t id, const std::string& folder) {
  Keep({std::to_string(id), PathBelow(folder, "")});
}

void MovedFolders::Keep(const Moved& moved) {
  Add(moved);
  if (file_.empty()) return;
  if (written_ >= kMostWritten) return WriteAll();
  out_ << TextOf(moved) << std::flush;
  ++written_;
}

void MovedFolders::Add(const Moved& moved) {
  if (!IsPath(moved.from)) {
    if (files_.size() >= kMostFiles) earlier_files_ = std::exchange(files_, {});
    constexpr size_t kMostFolders = 8;  // of one file
    std::vector<std::string>& folders = files_[moved.from];
    std::erase(folders, moved.to);
    folders.push_back(moved.to);
    if (folders.size() > kMostFolders) folders.erase(folders.begin());
    return;
  }
  moved_.push_back(moved);
  if (moved_.size() > kMostMoved) moved_.pop_front();
}

void MovedFolders::WriteAll() {
  std::string text;
  for (const Moved& moved : moved_) text += TextOf(moved);
  for (const Files* files : {&earlier_files_, &files_})
    for (const auto& [id, folders] : *files)
      for (const std::string& folder : folders) text += TextOf({id, folder});
  out_ = std::ofstream();
  if (ReplaceText(file_, text)) out_.open(file_, std::ios::binary | std::ios::app);
  written_ = moved_.size() + files_.size() + earlier_files_.size();
}

std::vector<std::string> MovedFolders::FoldersOf(uint64_t id) const {
  std::vector<std::string> found;
  for (const Files* files : {&files_, &earlier_files_})
    if (const auto file = files->find(std::to_string(id)); file != files->end())
      found.insert(found.end(), file->second.rbegin(), file->second.rend());
  for (std::string& folder : found)
    if (folder.size() > 1) folder.pop_back();
  return found;
}

template <typename See>
std::set<std::string> MovedFolders::Follow(const std::string& first, See see) const {
  constexpr size_t kMost = 100;  // many folders may have had one name in turn
  std::set<std::string> others;  // sorted: those that one move takes along stand together
  for (const Moved& moved : moved_) {
    see(moved, others);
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
  return others;
}

std::vector<std::string> MovedFolders::PlacesSince(const std::string& path) const {
  // Looked at first, and stays: the file may have come later, with the next folder of that name.
  std::vector<std::string> places = {path + "/"};
  const std::set<std::string> others = Follow(places.front(), [](const auto&...) {});
  places.insert(places.end(), others.begin(), others.end());
  for (std::string& place : places) place.pop_back();
  return places;
}

std::string MovedFolders::FindName(const std::string& folder, uint32_t sum) const {
  const std::string first = PathBelow(folder, "");
  std::string found;
  (void)Follow(first, [&](const Moved& moved, const std::set<std::string>& others) {
    const auto look = [&](const std::string& place) {
      if (!found.empty() || moved.from.size() == place.size() || !moved.from.starts_with(place)) return;
      const std::string name =
          moved.from.substr(place.size(), moved.from.find('/', place.size()) - place.size());
      if (SumOfName(name) == sum) found = name;
    };
    look(first);
    for (const std::string& place : others) look(place);  // it may have left one of these
  });
  return found;
}

}  // namespace tarn::nfs
