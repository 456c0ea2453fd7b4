// Replaces files of a folder that others use, too. The new one arrives piece by piece beside the old one and takes its name at
// the end: whoever looks, also after a kill, finds one of them whole. What somebody else has changed meanwhile isn't lost, but
// stays beside the new file as "letter (changed elsewhere 2026-12-24 17-18-34).txt".
//
//   WholeFiles files(folder);
//   KnownVersions known = …                      // kept from the last time
//   int error = files.Send("/letter.txt", 0, bytes, count);                // from the start on, with the folders that lead to it
//   if (error == 0) error = files.Complete("/letter.txt", status, &known);
//   …                                            // keep them now: after a kill nobody knows which of the two is there
//   if (error == 0) error = files.Replace("/letter.txt", known);
//
// Paths are those of Beneath, results 0 or an errno. Any thread may call, but one at a time for each path.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "beneath.h"
#include "checksum.h"
#include "owner.h"
#include "version.h"

// Whether a file of the same version may have other bytes than when `changed` was its ChangeTimeOf; 0 for unknown. Never on file
// systems that don't keep such a time, or make it up, as many on networks: each save would leave a copy there.
bool MayBeOther(int folder, const struct stat& there, int64_t changed);

constexpr int64_t kMostForChecksum = 64 << 20;  // the size of a file for which it is made

// What the one who sends a file knows of the folder's.
struct KnownVersions {
  Version there;        // when it was last looked at
  Version sent;         // and may have arrived, or not
  int64_t changed = 0;  // ChangeTimeOf the former, or 0 for unknown
  // Of its bytes, or 0, too: with these it is known although something else of it has changed.
  int64_t checksum = 0;
  // What isn't known gets a name beside this one, or "" beside its own.
  std::string name = {};
  Owner owner = {};
  // For who keeps them: of the versions alone, with which this begins.
  static constexpr int32_t kVersionsSize = 2 * sizeof(Version);

  // Nobody's work is lost with this one.
  bool Has(const Version& version) const {
    return version == Version() || version == there || version == sent;
  }
};

class WholeFiles {
 public:
  // `place` tells one sender on this machine from the next, also after a kill.
  explicit WholeFiles(const Beneath& folder, const std::string& place = "");

  // Position 0 begins anew. ESTALE for the rest of one that was given up, as for the next two.
  int Send(const std::string& path, int64_t position, const char* bytes, int64_t count);
  // Gives it the permissions and times of `status`, with the attributes of the one that it will replace (attributes.h), and has it on
  // the disk. With `keeps_permissions` those of that one count, too, but let nobody read it whom `status` doesn't.
  int Complete(const std::string& path, const struct stat& status, KnownVersions* known,
               bool keeps_permissions = false);
  // Whether the folder that it arrives in has another name by now. On networks, which mostly number names, nobody can tell.
  bool HasMoved(const std::string& path);
  // `changed` is then the time of the one that has arrived.
  int Replace(const std::string& path, const KnownVersions& known, int64_t* changed = nullptr);
  std::string Sent(const std::string& path);  // what has arrived so far; "" for more than kMostForChecksum
  // What is on its way at or below the path goes, as with this object.
  void GiveUp(const std::string& path);

  // Who lists a folder leaves out what is arriving. It deletes what was left of that by a kill, or while the folder couldn't be reached.
  bool IsArriving(const Descriptor& folder, const std::string& name) const;
  void DeleteLeftovers(const std::string& folder) const;  // for who never lists it

 private:
  class Arriving;
  std::shared_ptr<Arriving> Find(const std::string& path);

  const Beneath& folder_;
  const std::string start_;  // of the names that its files have on their way
  std::mutex mutex_;         // guards the map
  std::map<std::string, std::shared_ptr<Arriving>> arriving_;
};

// To rename and delete, as in /tmp.
bool IsOwnersAlone(int folder, const struct stat& file);

bool HasBytesOf(const Place& place, const KnownVersions& known);  // by the checksum
bool HasWriter(const Place& place);  // a program has it open to write; false where nobody can tell
// Moves a file that isn't one of the known versions to a name beside its own. `seen` is then what there was, if anything.
int SetAsideUnlessKnown(const Place& place, const KnownVersions& known, struct stat* seen = nullptr);
int RenameToFreeName(const Place& from, const Place& to);  // else EEXIST
// Gives a file another name. What is there and isn't one of the known versions gets a name beside it, whenever it comes.
int RenameKnown(int folder, const std::string& name, const Place& to, const KnownVersions& known);
// Deletes a file that was looked at before. EAGAIN if it has become another one since.
int RemoveSeen(const Place& place, const struct stat& seen);
// "/letters/to whom.txt" and "incomplete" become "/letters/to whom (incomplete).txt".
std::string NameBeside(const std::string& path, const std::string& what);
// The first such name that `take` doesn't refuse with EEXIST. Several files may get the same one within a second: then numbers follow.
int TakeNameBeside(const std::string& path, const std::string& what,
                   const std::function<int(const std::string& name)>& take);
bool IsBeside(const std::string& path, const std::string& what);  // made so, perhaps with more after `what`
std::string TimeInName(const timespec& time);
