// A folder of the machine, served a second time through FUSE-style operations:
//
//   folder_drive SOURCE FOLDER               for your own programs
//   folder_drive SOURCE FOLDER everybody     for all users, as far as the files' owners and permissions let them
//
// For everybody SOURCE has to lie below a folder of yours with mode 0700: reach.h says why.
//
// What programs do below FOLDER happens in SOURCE. FOLDER may lie in SOURCE, and isn't shown then. The program ends when
// FOLDER is unmounted, and unmounts it when it is interrupted.
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "../shared/end_signals.h"
#include "reach.h"
#include "served_folder.h"

namespace {

constexpr const char* kProduct = "{3C0E8B7A-5D12-4F6E-A9B4-1F7C62D8E053}";

int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths) {
  auto* folder = reinterpret_cast<ServedFolder*>(static_cast<intptr_t>(user_data));
  folder->Handle(event_id, Event(count, values, lengths));
  if (event_id == FUSE_Event_Destroy) kill(getpid(), SIGTERM);  // unmounted, perhaps by another program
  return 0;
}

int Call(void* volume, int32_t method, const char* text) {
  int64_t values[2] = {reinterpret_cast<intptr_t>(text)};
  int32_t lengths[2] = {};
  return TarnConnect_FUSE_Do(volume, method, text ? 1 : 0, values, lengths, nullptr);
}

int Mount(void* volume, const char* folder, bool for_everybody) {
  int error = Call(volume, FUSE_Method_Initialize, kProduct);
  // While a disk doesn't answer, programs wait, as they do in SOURCE. Who gave up and wrote anew could find the old write on top.
  if (error == 0) error = Call(volume, FUSE_Method_Config, "Timeout=0");
  for (const char* setting : ServedFolder::kSettings)
    if (error == 0) error = Call(volume, FUSE_Method_Config, setting);
  if (error == 0 && !for_everybody) error = Call(volume, FUSE_Method_Config, "AuthenticationId=-1");
  if (error == 0) error = Call(volume, FUSE_Method_Mount, folder);
  return error;
}

// The path of `inner` in `outer`, "/" for the same folder; empty when it lies elsewhere.
std::string PathIn(std::string outer, const std::string& inner) {
  if (inner == outer) return "/";
  if (outer != "/") outer += '/';
  return inner.starts_with(outer) ? "/" + inner.substr(outer.size()) : "";
}

bool IsSafe(const ServedFolder& served, const char* source) {
  const std::string reason = WhyNotForEverybody(served.Root());
  if (reason.empty()) return true;
  std::fprintf(
      stderr,
      "%s: %s. Who changes names there could get your rights.\n"
      "For everybody it has to lie below a folder of yours with mode 0700, and be mounted nowhere else.\n",
      source, reason.c_str());
  return false;
}

}  // namespace

int main(int argc, char** argv) {
  const bool for_everybody = argc == 4 && std::strcmp(argv[3], "everybody") == 0;
  char source[PATH_MAX], folder[PATH_MAX];
  if ((argc != 3 && !for_everybody) || !realpath(argv[1], source) || !realpath(argv[2], folder)) {
    std::fprintf(stderr, "usage: folder_drive SOURCE FOLDER [everybody]; both folders exist\n");
    return 2;
  }
  if (!PathIn(folder, source).empty()) {
    std::fprintf(stderr, "%s would cover %s\n", argv[2], argv[1]);
    return 2;
  }
  const sigset_t signals = BlockEndSignals();

  umask(0);  // programs have their own
  AllowManyDescriptors();
  ServedFolder served(source, PathIn(source, folder), for_everybody);
  served.ExpectRenames();
  if (for_everybody && !IsSafe(served, argv[1])) return 2;
  void* volume = TarnConnect_FUSE_Create(&OnEvent, reinterpret_cast<intptr_t>(&served), nullptr, 0);
  served.SetVolume(volume);
  int error = Mount(volume, folder, for_everybody);
  if (error == 0) {
    std::printf("%s is mounted at %s. Ctrl+C unmounts it.\n", argv[1], argv[2]);
    std::fflush(stdout);
    int signal = 0;
    sigwait(&signals, &signal);
  } else {
    std::fprintf(stderr, "%s: %s (%d)\n", argv[2], TarnConnect_FUSE_GetLastError(volume), error);
  }
  TarnConnect_FUSE_Destroy(volume);
  return error != 0;
}
