// A drive on a remote that answers slowly, or not at all for a while:
//
//   remote_drive REMOTE FOLDER CACHE [MILLISECONDS] [accept]
//
// Files of REMOTE are used below FOLDER; what they hold, and what waits to be written there, lies in the folder CACHE. REMOTE is
// a folder that stands for a server: each question to it takes so many milliseconds (50), and while it has a file named
// ".offline" it doesn't answer. The program ends when FOLDER is unmounted, and unmounts it when it is interrupted.
//
// While another folder is in REMOTE's place, as before a share is mounted, the drive goes on without it. Only a new CACHE takes
// what is there: a share has to be mounted then. A copy is only known by REMOTE's hidden file: "accept" says that what is there now is
// the right one. Files that it lacks are then deleted here, too, but for those with changes.
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string_view>

#include "../shared/end_signals.h"
#include "drive.h"
#include "try_now.h"

namespace {

constexpr const char* kProduct = "{8A4D1C57-2F6B-4E93-B0A8-6C19E7D3F524}";
// A few slow reads would else take all threads, and the whole drive would wait for them. While a network is away its files make programs
// wait: with a limit they would hear of a failure, and what they had begun to change would be changed by halves.
constexpr const char* kSettings[] = {"MaxWorkerThreadCount=200", "AuthenticationId=-1", "Timeout=0"};

int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths) {
  auto* drive = reinterpret_cast<RemoteDrive*>(static_cast<intptr_t>(user_data));
  drive->OnVolumeEvent(event_id, Event(count, values, lengths));
  if (event_id == FUSE_Event_Destroy) kill(getpid(), SIGTERM);  // unmounted, perhaps by another program
  return 0;
}

int Call(void* volume, int32_t method, const char* text) {
  int64_t values[2] = {reinterpret_cast<intptr_t>(text)};
  int32_t lengths[2] = {};
  return TarnConnect_FUSE_Do(volume, method, 1, values, lengths, nullptr);
}

int Mount(void* volume, const char* folder) {
  int error = Call(volume, FUSE_Method_Initialize, kProduct);
  for (const char* setting : kSettings)
    if (error == 0) error = Call(volume, FUSE_Method_Config, setting);
  for (const char* setting : RemoteDrive::kSettings)
    if (error == 0) error = Call(volume, FUSE_Method_Config, setting);
  return error != 0 ? error : Call(volume, FUSE_Method_Mount, folder);
}

bool LiesIn(const char* remote, const char* folder) {
  namespace fs = std::filesystem;
  std::error_code ignored;
  const fs::path outer = fs::weakly_canonical(fs::absolute(remote, ignored), ignored),
                 inner = fs::weakly_canonical(fs::absolute(folder, ignored), ignored);
  return std::ranges::mismatch(outer, inner).in1 == outer.end();
}

}  // namespace

int main(int argc, char** argv) {
  const bool accepts = argc > 4 && argv[argc - 1] == std::string_view("accept");
  if (accepts) --argc;
  char* folder = argc == 4 || argc == 5 ? realpath(argv[2], nullptr) : nullptr;
  if (folder == nullptr) {
    std::fprintf(stderr, "usage: remote_drive REMOTE FOLDER CACHE [MILLISECONDS] [accept]; FOLDER exists\n");
    return 2;
  }
  for (const char* own : {argv[2], argv[3]}) {
    if (!LiesIn(argv[1], own)) continue;
    std::fprintf(stderr, "%s lies in %s: the drive would find itself there again and again\n", own, argv[1]);
    return 2;
  }
  const sigset_t signals = BlockEndSignals();

  mallopt(M_ARENA_MAX, 4);  // else the many threads keep several hundred MB
  umask(0);                 // programs have their own
  AllowManyDescriptors();
  std::error_code ignored;
  std::filesystem::create_directories(std::string(argv[3]) + "/names", ignored);
  std::filesystem::permissions(argv[3], std::filesystem::perms::owner_all, ignored);
  Remote remote(argv[1], argv[3], accepts, argc == 5 ? std::atoi(argv[4]) : 50);
  RemoteDrive drive(remote, argv[3], folder);
  const Failure failure = drive.Open();
  if (!failure.empty()) {
    std::fprintf(stderr, "%s: %s\n", argv[3], failure.c_str());
    return 1;
  }
  void* volume = TarnConnect_FUSE_Create(&OnEvent, reinterpret_cast<intptr_t>(&drive), nullptr, 0);
  drive.SetVolume(volume);
  const int error = Mount(volume, folder);
  if (error == 0) {
    std::printf("%s is mounted at %s. Ctrl+C unmounts it.\n", argv[1], argv[2]);
    std::fflush(stdout);
    constexpr timespec kSecond{1, 0};
    while (sigtimedwait(&signals, nullptr, &kSecond) < 0) (void)TryNow([&] { drive.KeepInTouch(); });
  } else {
    std::fprintf(stderr, "%s: %s (%d)\n", argv[2], TarnConnect_FUSE_GetLastError(volume), error);
  }
  drive.LeaveVolume();
  TarnConnect_FUSE_Destroy(volume);
  const Failure closing = drive.Close();
  if (!closing.empty()) std::fprintf(stderr, "%s: %s\n", argv[3], closing.c_str());
  return error != 0 || !closing.empty();
}
