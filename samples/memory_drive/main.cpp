// A drive that keeps its files in memory:
//
//   memory_drive FOLDER               for your own programs
//   memory_drive FOLDER everybody     for all users, as far as the files' owners and permissions let them
//
// The program ends when FOLDER is unmounted, and unmounts it when it is interrupted. Its files are gone then.
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "../shared/end_signals.h"
#include "memory_files.h"

namespace {

constexpr const char* kProduct = "{7D1A5C2E-93F4-4B0B-8C61-52E0A6D3B914}";

struct Drive {
  MemoryFiles files{volume};
  Volume volume{&OnEvent, this};  // goes first: it still has files to close

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* drive = reinterpret_cast<Drive*>(static_cast<intptr_t>(user_data));
    if (event_id == TARN_Event_Unmount) kill(getpid(), SIGTERM);  // perhaps by another program
    return drive->files.Handle(event_id, Event(count, values, lengths));
  }
};

}  // namespace

int main(int argc, char** argv) {
  const bool for_everybody = argc == 3 && std::strcmp(argv[2], "everybody") == 0;
  char* folder = argc == 2 || for_everybody ? realpath(argv[1], nullptr) : nullptr;
  if (folder == nullptr) {
    std::fprintf(stderr, "usage: memory_drive FOLDER [everybody]; the folder exists\n");
    return 2;
  }
  const sigset_t signals = BlockEndSignals();

  Drive drive;
  if (int error = drive.volume.Mount(kProduct, folder, for_everybody)) {
    std::fprintf(stderr, "cannot mount at %s: %s (%d)\n", argv[1], drive.volume.ErrorText(), error);
    return 1;
  }
  std::printf("A drive in memory is mounted at %s. Ctrl+C unmounts it.\n", argv[1]);
  std::fflush(stdout);
  int signal = 0;
  sigwait(&signals, &signal);
  return 0;
}
