// What was changed here and the remote has to hear of, besides the bytes that the cache brings it: new folders, empty files,
// sizes, permissions and times. Any thread may call.
//
//   news.Note("/letters", News::kIsNew);
//   …
//   for (const std::string& path : news.Paths())
//     if (News::Item item = news.Take(path); !item.empty() && !Tell(path)) news.PutBack(std::move(item));
#pragma once

#include <sys/stat.h>

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

// A new file in which there is nothing yet doesn't hide what others have written by its name, nor take its place.
inline bool GivesWay(const struct stat& here, const struct stat& there) {
  return S_ISREG(here.st_mode) && S_ISREG(there.st_mode) && here.st_size == 0 && there.st_size > 0;
}

class News {
 public:
  enum Kind { kChanged, kIsNew };  // with kIsNew the remote doesn't know the name at all
  using Item = std::map<std::string, Kind>::node_type;

  void Note(const std::string& path, Kind kind = kChanged);                  // what was new before stays so
  Item Take(const std::string& path);                                        // it is being told
  void PutBack(Item item);                                                   // also without memory
  void Move(const std::string& from, const std::string& to, bool replaces);  // with what is below

  std::vector<std::string> Paths() const;
  bool Has(const std::string& path) const;
  bool IsNew(const std::string& path) const;

  // For who compares both sides while programs go on: what changed here or there since StartWatch by our own doing, also by a
  // folder above, can't be told from what others did. It has to be noted again once the remote has it: a list that began
  // just before lacks it.
  void StartWatch();
  void NoteOwn(const std::string& path);
  bool IsOwn(const std::string& path) const;

 private:
  mutable std::mutex mutex_;  // guards all below
  std::map<std::string, Kind> news_;
  std::set<std::string> own_;
};
