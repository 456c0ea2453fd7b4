// Where folders have gone that clients renamed, and files that they moved to other folders: handles hold the path that their file
// had when they were built. That stands in a file, too, for the next run of the server: it may have been months before.
//
//   folders.Start(file);                           // from now on; and takes over what is in it
//   folders.Note("/draft", "/project");
//   folders.PlacesSince("/draft/letter")           // there, or "/project/letter"
//
//   folders.NoteFile(id, "/archive");              // which may get other names there
//   folders.FoldersOf(id)                          // there, or where that has gone; or one of the last before
//
// It says where to look, not what is there: other folders may have had the same names in turn, and files the same id.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <fstream>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace tarn::nfs {

class MovedFolders {
 public:
  void Start(const std::string& file);  // what can't be written is forgotten with this run
  void Note(const std::string& from, const std::string& to);
  void NoteFile(uint64_t id, const std::string& folder);

  std::vector<std::string> PlacesSince(const std::string& path) const;
  // What had this sum (name_sums.h) in the folder, or led to it. Empty: none.
  std::string FindName(const std::string& folder, uint32_t sum) const;
  std::vector<std::string> FoldersOf(uint64_t id) const;  // the last ones first

 private:
  struct Moved {
    std::string from, to;  // with a "/" at the end; for a file its id, and the folder
  };

  using Files = std::unordered_map<std::string, std::vector<std::string>>;  // the folders of each id

  static std::string TextOf(const Moved& moved) { return moved.from + '\0' + moved.to + '\0'; }
  // Where `first` may be but there. `see` hears of each move, and of these places before it.
  template <typename See>
  std::set<std::string> Follow(const std::string& first, See see) const;
  void Add(const Moved& moved);
  void Keep(const Moved& moved);  // in the file, too
  void WriteAll();

  std::deque<Moved> moved_;      // the last ones, in their order
  Files files_, earlier_files_;  // once the first are too many, they take the place of the others
  std::string file_;
  std::ofstream out_;
  size_t written_ = 0;  // to the file
};

}  // namespace tarn::nfs
