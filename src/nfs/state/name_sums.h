// A path that is too long for a file handle: a sum stands there for each of its names. After a restart the folders' lists tell which
// names they are.
//
//   std::string packed = PackNameSums(path, most);            // empty: it has too many parts
//   for (uint32_t sum : UnpackNameSums(packed)) …              // none: it's something else
//
//   if (listed.MayRead(folder, change, now)) listed.Keep(folder, names);
//   std::string name = listed.Find(folder, sum);               // empty: it isn't there
//   if (name.empty()) name = listed.FindById(folder, id);      // it has another name now, as after most programs' saving
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace tarn::nfs {

uint32_t SumOfName(std::string_view name);
std::string PackNameSums(std::string_view path, size_t most);
std::vector<uint32_t> UnpackNameSums(std::string_view packed);

class ListedNames {
 public:
  struct Names {
    std::unordered_map<uint32_t, std::string> by_sum;
    std::unordered_map<uint64_t, uint32_t> sums;  // by the files' ids
    uint64_t change = 0;                          // the folder's number (change_number.h)

    void Add(const std::string& name, uint64_t id);
  };

  bool Has(const std::string& folder) const { return folders_.contains(folder); }
  // Once, and again when the folder has changed. All clients wait for that: where it changes all the time, and one comes with
  // thousands that are gone, it isn't done each time.
  bool MayRead(const std::string& folder, uint64_t change, uint64_t now);
  void Keep(const std::string& folder, Names names);
  void Add(const std::string& folder, const std::string& name, uint64_t id);  // which may have come since
  std::string Find(const std::string& folder, uint32_t sum) const;
  std::string FindById(const std::string& folder, uint64_t id) const;

 private:
  std::unordered_map<std::string, Names> folders_;
  size_t count_ = 0;         // of names and folders
  uint64_t read_again_ = 0;  // of names, a while ago
  uint64_t last_again_ = 0;  // in milliseconds
};

}  // namespace tarn::nfs
