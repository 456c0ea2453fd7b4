// What is left of cached files when a page of the container breaks.
#include <algorithm>
#include <fstream>

#include "program.h"

using namespace tarn;
using namespace tarn::test;

namespace {

constexpr size_t kPage = 65536, kRoot = 2 * kPage;
constexpr int64_t kSize = 200000;

std::string BytesOf(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

bool IsMadeOf(const std::string& text, const char* characters) {
  return text.size() == kSize && text.find_first_not_of(characters) == std::string::npos;
}

}  // namespace

TEST_CASE("a repair loses what was in a broken page, and never makes zeros of it") {
  Program program;
  program.Store("read", std::string(kSize, 'r'));
  program.Store("changed", std::string(kSize, 'o'));
  for (const std::string name : {"read", "changed"}) program.Open(name, kSize);
  REQUIRE(program.OpenLocal("local", 0) == "");
  CHECK(program.ReadAll("read") == program.Stored("read"));
  program.Write("changed", 0, std::string(kSize / 2, 'n'));
  program.Write("local", 0, std::string(kSize, 'l'));
  for (const std::string name : {"read", "changed", "local"}) program.Close(name);

  std::string whole;
  int lost_changes = 0, lost_bytes = 0;
  CHECK(program.Repair([&](const std::string& path) { whole = BytesOf(path); }) == "");
  for (size_t page = kRoot + kPage; page < whole.size(); page += kPage) {
    CAPTURE(page);
    std::string broken = whole;
    std::fill_n(broken.begin() + static_cast<ptrdiff_t>(page) + 100, 200, '?');
    CHECK(program.Repair([&](const std::string& path) { std::ofstream(path, std::ios::binary) << broken; }) ==
          "");
    for (const std::string name : {"read", "changed"})
      program.Open(name, program.cache().HasFile(name) ? -1 : kSize);
    CHECK(IsMadeOf(program.ReadAll("read"), "r"));
    const std::string changed = program.ReadAll("changed");
    CHECK(IsMadeOf(changed, "no"));
    lost_changes += std::ranges::count(changed, 'n') != kSize / 2;
    for (const std::string name : {"read", "changed"}) program.Close(name);
    if (!program.cache().HasFile("local")) continue;
    program.Open("local");
    std::string local(kSize, '?');
    const Failure failure = program.cache().ReadFile("local", 0, local.data(), kSize);
    CHECK((failure != "" || IsMadeOf(local, "l")));
    lost_bytes += failure != "";
    program.Close("local");
  }
  CHECK(lost_changes > 0);
  CHECK(lost_bytes > 0);
}

TEST_CASE("data files that somebody deletes or cuts are read again, or missed where nobody else has them") {
  Program program({}, "StoreDataInFiles=True");
  program.Store("read", std::string(kSize, 'r'));
  program.Open("read", kSize);
  CHECK(program.ReadAll("read") == program.Stored("read"));
  program.Close("read");
  REQUIRE(program.OpenLocal("local", 0) == "");
  program.Write("local", 0, "here only");
  program.Close("local");
  for (const uintmax_t left : {uintmax_t{kSize / 2}, uintmax_t{0}}) {
    CHECK(program.Repair([&](const std::string&) {
      for (const auto& entry : std::filesystem::recursive_directory_iterator(program.Folder()))
        if (entry.is_regular_file() && entry.path().filename() != "box" &&
            (left == 0 || entry.file_size() > left))
          std::filesystem::resize_file(entry.path(), left);
    }) == "");
    program.Open("read");
    CHECK(program.ReadAll("read") == program.Stored("read"));
    program.Close("read");
    const Failure failure = program.OpenLocal("local", -1);
    CHECK((failure == "") == (left != 0));
    if (failure != "") continue;
    CHECK(program.ReadAll("local") == "here only");
    program.Close("local");
  }
}
