// Quick and safe access to a folder that is slow or unreliable:
//
//   cache_demo FOLDER CACHE
//
// CACHE is the file in which what was read and written is kept; the first start makes it. Commands come from the standard
// input, one a line; names with blanks stand in quotes. Each ends with "ok" or "error CODE TEXT".
#include <cstdio>
#include <functional>
#include <iomanip>
#include <iostream>
#include <sstream>

#include "cached_folder.h"

namespace {

const Failure kNotUnderstood =
    "0x57 Commands: put FILE NAME, get NAME FILE, write NAME POSITION TEXT, rm NAME, ls, flush, quit, "
    "backend "
    "ok|slow MILLISECONDS|fail|short|offline";

Failure List(CachedFolder& folder) {
  std::vector<CachedFolder::Entry> entries;
  Failure failure = folder.List(&entries);
  for (const CachedFolder::Entry& entry : entries)
    std::printf("%lld %s %s\n", static_cast<long long>(entry.size), entry.is_waiting ? "waiting" : "saved",
                entry.name.c_str());
  return failure;
}

Failure Behave(CachedFolder& folder, std::istream& words) {
  std::string how;
  int delay = 0;
  words >> how;
  if (how == "ok") return folder.Behave(Answers::kWell);
  if (how == "slow" && words >> delay) return folder.Behave(Answers::kWell, delay);
  if (how == "fail") return folder.Behave(Answers::kWithErrors);
  if (how == "short") return folder.Behave(Answers::kInPart);
  if (how == "offline") return folder.Behave(Answers::kNever);
  return kNotUnderstood;
}

Failure Run(CachedFolder& folder, const std::string& line) {
  std::istringstream words(line);
  std::string command, first, second;
  int64_t position = 0;
  const auto names = [&](std::string& name) -> std::istream& { return words >> std::quoted(name); };
  words >> command;
  if (command == "put" && names(first) && names(second)) return folder.Put(first, second);
  if (command == "get" && names(first) && names(second)) return folder.Get(first, second);
  if (command == "write" && names(first) && words >> position && words.get() == ' ' &&
      std::getline(words, second))
    return folder.Write(first, position, second);
  if (command == "rm" && names(first)) return folder.Remove(first);
  if (command == "ls") return List(folder);
  if (command == "backend") return Behave(folder, words);
  if (command == "flush") return folder.Flush();
  if (command == "quit") return folder.Close();
  return kNotUnderstood;
}

void Report(const Failure& failure) {
  std::printf("%s\n", failure.empty() ? "ok" : ("error " + failure).c_str());
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "usage: cache_demo FOLDER CACHE; CACHE is a new file. Commands come from stdin\n");
    return 2;
  }
  CachedFolder folder(argv[1], argv[2]);
  if (!folder.IsThere()) {
    std::perror(argv[1]);
    return 1;
  }
  Failure failure = folder.Open();
  Report(failure);
  if (!failure.empty()) return 1;
  for (std::string line; line != "quit" && std::getline(std::cin, line);) Report(Run(folder, line));
}
