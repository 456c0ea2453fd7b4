#include "platform/driver/tasks/programs.h"

#include <doctest/doctest.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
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
