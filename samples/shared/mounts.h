// What is mounted where, in the order in which it came.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// A folder of a file system. Paths end with "/" here, so that one lies in another if it begins with that.
struct Tree {
  uint64_t device = 0;  // as st_dev has it, but on btrfs
  std::string path;
};
struct Mount {
  uint64_t id = 0;
  Tree tree;  // what is mounted
  std::string point;
  std::string type;
};

std::vector<Mount> ReadMounts();

// Of an open folder; empty when the system doesn't say.
std::string PathOf(int folder);
