// What programs do that have a file open when others have saved a newer version of it. That can't take its place under each of them.
//
//   std::optional<DatabaseLock> lock;                  // for who has passed no gate
//   const Holder holder = holders.Find(path, &lock);   // as long as that lives
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "database_lock.h"
#include "local_files.h"
#include "programs.h"
#include "remote.h"

// Of several the last one counts.
enum class Holder {
  kNobody,
  kFollows,  // sees at once what has changed, as on a shared disk: databases, and logs to which is added
  kGoesOn,   // reads the version that it has opened to its end
  kChanges,  // some of it: what it makes of its own version is one for itself
};

// Any thread may call.
class Holders {
 public:
  // Programs find the files in `folder`, which is a whole path.
  Holders(std::string folder, const Remote& remote, LocalFiles& files)
      : folder_(std::move(folder)), remote_(remote), files_(files) {}

  // Without `lock`, as in an event of the volume, the programs of a database go on with their own.
  Holder Find(const std::string& path, std::optional<DatabaseLock>* lock);
  // Whether this is the version of which Find has last said kFollows. Of a database any newer one serves.
  bool MayFollow(const std::string& path, const Version& version);
  // Whether a program may change it without a word: the system writes that back half a minute later.
  bool MayChangeMapping(const std::string& path) const;
  bool HasOpen(pid_t program, const std::string& path) const {
    return ::HasOpen(program, folder_, folder_ + path);
  }
  // Whether the programs that have it open can be seen, and change none of it but its end.
  bool OnlyReadOrAdd(const std::string& path) const;

 private:
  // What the programs of a file have last followed. Others may save again before its text has come, and then nobody has that any more.
  struct Followed {
    bool is_database = false;
    uint32_t changes = 0;  // of a database
    Version version;
    // Of a log, by where they begin: the size and hash of what programs may have read, though it isn't here any more.
    std::map<int64_t, std::pair<size_t, size_t>> pieces;
    bool MayGoOnAs(int64_t start, std::string_view piece) const;
  };
  Holder FindForDatabase(const std::string& path, const Followed& last, bool is_lost, const Use& use,
                         std::optional<DatabaseLock>* lock);
  Holder FollowDatabase(const std::string& path, const Followed& last, bool is_lost);
  Holder Follow(const std::string& path, const Followed& there);
  bool HasFollowed(const std::string& path, Followed* last);
  std::string Read(const std::string& path, int64_t position, int64_t count) const;
  bool IsAddedTo(const std::string& path, int64_t size, bool is_read, Followed* there);

  const std::string folder_;
  const Remote& remote_;
  LocalFiles& files_;

  std::mutex mutex_;  // guards the next one
  std::map<std::string, Followed> followed_;
};
