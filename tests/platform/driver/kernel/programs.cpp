#include "platform/driver/tasks/programs.h"

#include <doctest/doctest.h>
#include <spawn.h>
#include <sys/wait.h>

#include <csignal>
#include <filesystem>

#include "platform/files/temp_folder.h"

using namespace tarn::platform;

TEST_CASE("a program keeps its name when its file is replaced or deleted") {
  TempFolder folder;
  const std::string program = folder.Host("program"), newer = folder.Host("newer");
  for (const std::string& file : {program, newer}) std::filesystem::copy_file("/bin/sleep", file);
  char name[] = "sleep", time[] = "60";
  char* arguments[] = {name, time, nullptr};
  pid_t process = 0;
  REQUIRE(posix_spawn(&process, program.c_str(), nullptr, nullptr, arguments, nullptr) == 0);
  auto find = [&] {
    std::u16string path;
    CHECK(driver::ProgramOf(process, &path) == 0);
    return path;
  };
  const std::u16string before = find();
  CHECK(before.ends_with(u"program"));
  std::filesystem::rename(newer, program);
  CHECK(find() == before);
  std::filesystem::remove(program);
  CHECK(find() == before);
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
}
