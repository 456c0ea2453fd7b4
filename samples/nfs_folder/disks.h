// Tells the disks below a served folder apart: their inodes have the same numbers. Clients know files longer than the server and
// the machine run, so a disk has the same number each time. A copy of one (a snapshot, an overlay) comes with its id; the later
// one then gets a number by its place.
//
// It also knows what a file system says of a file and doesn't keep to. FAT and exFAT have no numbers on the disk: the system makes
// them up, and others when it comes back to a file that it had forgotten.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "../shared/beneath.h"

struct statx;

uint64_t HashOf(const std::string& text);  // the same in every run

class Disks {
 public:
  explicit Disks(int root);  // the served folder, which stays open

  // Disks come and go: to be called once in each event, before the others.
  void Look();
  // Changes the numbers of the file's disk. Without a name the folder is the file.
  uint64_t NumberOf(int folder, const char* name, uint64_t device);
  // The time of birth tells a file from the next one with its number. Leaves none that changes, and makes one up where the file
  // system has another means for that.
  void CheckBirthTime(int folder, const char* name, struct statx* status) const;
  // A folder that clients may work in keeps its number: the system forgets none of the last thousand.
  void Keep(int folder, const char* name, uint64_t device);

 private:
  struct Disk {
    std::string place;
    uint64_t id = 0;      // which a copy has, too
    uint64_t number = 0;  // 0: nobody has asked yet
  };
  void FindMounted();
  std::string_view TypeOf(uint64_t device) const;

  const int root_;
  const uint64_t own_;
  const Descriptor mounts_;           // tells when one is new or gone
  std::map<uint64_t, Disk> mounted_;  // by device
  // Of subvolumes that aren't mounted: a new one may get the device of a deleted one, and nothing tells.
  std::map<uint64_t, uint64_t> others_;
  std::map<uint64_t, std::string> types_;  // of file systems, by device
  // The folders' watches, which hold up nobody who takes the disk out, as a descriptor would. Nobody waits for their events.
  const Descriptor watches_;
  std::set<int> kept_, kept_before_;
};
