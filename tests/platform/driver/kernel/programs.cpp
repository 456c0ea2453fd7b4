#include "platform/driver/tasks/programs.h"

#include <doctest/doctest.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/driver/test_storage.h"
#include "platform/driver/volume/process_rules.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;

namespace {

struct Program {
  explicit Program(const std::string& path) {
    char name[] = "sleep", time[] = "60";
    char* arguments[] = {name, time, nullptr};
    REQUIRE(posix_spawn(&process, path.c_str(), nullptr, nullptr, arguments, nullptr) == 0);
  }
  ~Program() {
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
  }
  pid_t process = 0;
};

}  // namespace

TEST_CASE("a program keeps its name when its file is replaced or deleted") {
  TempFolder folder;
  const std::string program = folder.Host("program"), newer = folder.Host("newer");
  for (const std::string& file : {program, newer}) std::filesystem::copy_file("/bin/sleep", file);
  const Program running(program);
  auto find = [&] {
    std::u16string path;
    CHECK(driver::ProgramOf(running.process, &path) == 0);
    return path;
  };
  const std::u16string before = find();
  CHECK(before.ends_with(u"program"));
  std::filesystem::rename(newer, program);
  CHECK(find() == before);
  std::filesystem::remove(program);
  CHECK(find() == before);
}

TEST_CASE("a denied program stays out also when nobody may look at it") {
  if (geteuid() != 0) return;
  TempFolder folder;
  driver::ProcessRules rules;
  rules.SetEnabled(true);
  for (const char* denied : {"denied", "denied-with-a-long-name"}) {
    const std::string path = folder.Host(denied);
    std::filesystem::copy_file("/bin/sleep", path);
    constexpr uint32_t kAddDeniedByName = 0x92120;
    const std::u16string name(path.begin(), path.end());
    driver::Bytes rule;
    rule.Add(0u).Add(static_cast<uint32_t>(name.size() * 2)).Add(std::u16string_view(name));
    driver::ControlCall call{kAddDeniedByName, rule, {}, 0};
    int error = -1;
    CHECK(rules.Control(call, &error));
    CHECK(error == 0);
  }
  const Program denied(folder.Host("denied")), long_name(folder.Host("denied-with-a-long-name")),
      other("/bin/sleep");
  std::thread([&] {
    syscall(SYS_setresuid, 4321, 4321, 4321);  // of this thread alone
    CHECK_FALSE(rules.MayOpen(static_cast<uint32_t>(denied.process)));
    CHECK_FALSE(rules.MayOpen(static_cast<uint32_t>(long_name.process)));
    CHECK(rules.MayOpen(static_cast<uint32_t>(other.process)));
  }).join();
}

TEST_CASE("a process that was granted by its id is the only one that may open") {
  constexpr uint32_t kAddGrantedById = 0x92108, kAddDeniedByName = 0x92120;
  constexpr char kLastId[] = "/proc/sys/kernel/ns_last_pid";
  if (access(kLastId, W_OK) != 0) return;
  driver::ProcessRules rules;
  rules.SetEnabled(true);
  const auto add = [&](uint32_t code, driver::Bytes rule) {
    driver::ControlCall call{code, rule, {}, 0};
    int error = -1;
    return rules.Control(call, &error) && error == 0;
  };
  constexpr std::u16string_view kName = u"sleep";
  CHECK(add(kAddDeniedByName, driver::Bytes().Add(0u).Add(uint32_t{kName.size() * 2}).Add(kName)));
  uint32_t granted = 0;
  {
    const Program program("/bin/sleep");
    granted = static_cast<uint32_t>(program.process);
    CHECK_FALSE(rules.MayOpen(granted));
    CHECK(add(kAddGrantedById, driver::Bytes().Add(0u).Add(granted)));
    CHECK(rules.MayOpen(granted));
  }
  std::this_thread::sleep_for(
      std::chrono::milliseconds(30));  // the system counts starts in hundredths of a second
  for (int i = 0; i < 1000; ++i) {
    std::ofstream(kLastId) << granted - 1;
    const Program next("/bin/sleep");
    if (static_cast<uint32_t>(next.process) != granted) continue;  // others start programs, too
    CHECK_FALSE(rules.MayOpen(granted));
    return;
  }
}
