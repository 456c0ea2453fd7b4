// Where folders have gone that clients renamed: handles hold the path that their file had when they were built. That stands in a
// file, too, for the next run of the server: a folder may have been renamed months before.
//
//   folders.Start(file);                           // from now on; and takes over what is in it
//   folders.Note("/draft", "/project");
//   folders.PlacesSince("/draft/letter")           // there, or "/project/letter"
//
// It says where to look, not what is there: other folders may have had the same names in turn.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <fstream>
#include <string>
#include <vector>

namespace tarn::nfs {

class MovedFolders {
 public:
  void Start(const std::string& file);  // what can't be written is forgotten with this run
  void Note(const std::string& from, const std::string& to);

  std::vector<std::string> PlacesSince(const std::string& path) const;
  // What had this sum (name_sums.h) in the folder, or led to it. Empty: none.
  std::string FindName(const std::string& folder, uint32_t sum) const;

 private:
  struct Moved {
    std::string from, to;  // with a "/" at the end
  };

  void Add(const Moved& moved);
  void Write(const Moved& moved);
  void WriteAll();

  std::deque<Moved> moved_;  // the last ones, in their order
  std::string file_;
  std::ofstream out_;
  size_t written_ = 0;  // to the file
};

}  // namespace tarn::nfs
