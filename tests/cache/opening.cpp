// What a cache finds where its container should be: it is opened, refused as it is, or made anew when nothing in it is needed.
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "program.h"

using namespace tarn;
using namespace tarn::test;

namespace {

enum class Has { kUnchangedFile, kChangedFile, kLocalFile };

struct Form {
  const char* key = "";
  int32_t block_size = 65536;
  bool has_data_files = false;
};

// A cache without a backend, open until it goes.
class Place {
 public:
  Failure Open(Cache& cache, const Form& form) {
    for (const int32_t property : {TarnCache_Property_ReadBlockSize, TarnCache_Property_WriteBlockSize})
      REQUIRE(cache.Set(property, form.block_size) == "");
    const std::string place = form.has_data_files ? "StoreDataInFiles=True" : "StoreDataInFiles=False";
    REQUIRE(cache.Do(TarnCache_Method_Config, {Address(place)}) == "");
    return cache.Open(temp_.Host(), "box", form.key);
  }
  void Make(const Form& form, Has has) {
    Cache cache(nullptr, 0);
    REQUIRE(Open(cache, form) == "");
    constexpr int64_t kSize = 5, kNothing = 0, kNone = 1;
    REQUIRE(cache.Do(TarnCache_Method_OpenFileEx, {Address("a"), Address(&kSize), has == Has::kLocalFile, 0,
                                                   0, Address(&kNothing), 0}) == "");
    if (has == Has::kChangedFile) REQUIRE(cache.WriteFile("a", 0, "12345", 5) == "");
    REQUIRE(cache.Do(TarnCache_Method_CloseFileEx, {Address("a"), kNone, kNone}) == "");
    REQUIRE(cache.Close() == "");
  }
  std::string Bytes() const {
    std::ifstream file(temp_.Host("box"), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  void Put(const std::string& bytes) const { std::ofstream(temp_.Host("box"), std::ios::binary) << bytes; }

 private:
  platform::TempFolder temp_;
};

}  // namespace

TEST_CASE("a cache in another form is made anew only when nothing in it is needed") {
  struct {
    const char* what;
    Form old;
    Has has;
    Form wanted;
    const char* error;
    bool keeps_file;
  } cases[] = {
      {"the same", {}, Has::kUnchangedFile, {}, "", true},
      {"the same, encrypted", {"one"}, Has::kUnchangedFile, {"one"}, "", true},
      {"another key", {"one"}, Has::kUnchangedFile, {"two"}, "0x48000009", true},
      {"no key", {"one"}, Has::kUnchangedFile, {}, "0x48000009", true},
      {"a key, but it is plain", {}, Has::kUnchangedFile, {"one"}, "", false},
      {"a key, but it is plain and has changes", {}, Has::kChangedFile, {"one"}, "", true},
      {"other blocks", {}, Has::kUnchangedFile, {"", 131072}, "", false},
      {"other blocks, but it has changes", {}, Has::kChangedFile, {"", 131072}, "", true},
      {"other blocks, but it has a local file", {}, Has::kLocalFile, {"", 131072}, "", true},
      {"data beside it", {}, Has::kUnchangedFile, {"", 65536, true}, "", false},
      {"data beside it, but it has changes", {}, Has::kChangedFile, {"", 65536, true}, "", true},
      {"data inside, but it has changes beside it", {"", 65536, true}, Has::kChangedFile, {}, "", true},
  };
  for (const auto& c : cases) {
    const std::string what = c.what;
    CAPTURE(what);
    Place place;
    place.Make(c.old, c.has);
    const std::string bytes = place.Bytes();
    {
      Cache cache(nullptr, 0);
      const Failure failure = place.Open(cache, c.wanted);
      CHECK(failure.substr(0, 10) == c.error);
      if (failure.empty()) CHECK(cache.HasFile("a") == c.keeps_file);
      if (failure.empty() && c.has == Has::kChangedFile) {
        constexpr int64_t kAsItIs = -1, kNothing = 0;
        std::string text(5, '?');
        REQUIRE(cache.Do(TarnCache_Method_OpenFile,
                         {Address("a"), Address(&kAsItIs), Address(&kNothing), 0}) == "");
        CHECK(cache.ReadFile("a", 0, text.data(), 5) == "");
        CHECK(text == "12345");
      }
    }
    if (*c.error != 0) CHECK(place.Bytes() == bytes);
  }
}

TEST_CASE("what is no cache, or can't be read, is refused and stays as it is") {
  Place other;
  other.Make({}, Has::kChangedFile);
  const std::string cache_bytes = other.Bytes();
  struct {
    const char* what;
    std::string bytes;
  } cases[] = {
      {"a text", "not a container"},
      {"empty", ""},
      {"cut", cache_bytes.substr(0, cache_bytes.size() / 2)},
  };
  for (const auto& c : cases) {
    const std::string what = c.what;
    CAPTURE(what);
    Place place;
    place.Put(c.bytes);
    Cache cache(nullptr, 0);
    CHECK(place.Open(cache, {}) != "");
    CHECK(place.Bytes() == c.bytes);
  }

  Cache first(nullptr, 0), second(nullptr, 0);
  REQUIRE(other.Open(first, {}) == "");
  CHECK(other.Open(second, {}) != "");  // while it is in use
  CHECK(second.Do(TarnCache_Method_DeleteCache, {}) != "");
  CHECK(first.HasFile("a"));
}

TEST_CASE("a cache logs how it is checked and deleted, though none was opened") {
  const platform::TempFolder temp;
  int lines = 0;
  Cache cache(
      [](int64_t user_data, int32_t event, int32_t, int64_t*, int32_t*) {
        if (event == TarnCache_Event_Log) ++*reinterpret_cast<int*>(user_data);
        return 0;
      },
      Address(&lines));
  REQUIRE(cache.Set(TarnCache_Property_Location, Address(temp.Host())) == "");
  REQUIRE(cache.Set(TarnCache_Property_CacheName, Address("box")) == "");
  REQUIRE(cache.Do(TarnCache_Method_Config, {Address("LogLevel=4")}) == "");
  for (const int32_t method : {TarnCache_Method_CheckAndRepair, TarnCache_Method_DeleteCache}) {
    CAPTURE(method);
    lines = 0;
    (void)cache.Do(method, {Address(""), 0});
    CHECK(lines > 0);
  }
  REQUIRE(cache.Do(TarnCache_Method_Config, {Address("LogLevel=0")}) == "");
}

TEST_CASE("without a place nothing is touched") {
  platform::TempFolder temp;
  const std::string victim = temp.Host("victim");
  std::ofstream(victim) << "mine";
  Cache cache(nullptr, 0);
  REQUIRE(cache.Set(TarnCache_Property_CacheName, Address(victim.substr(1))) == "");
  constexpr int64_t kMayRecreate = 1;
  CHECK(cache.Do(TarnCache_Method_CheckAndRepair, {Address(""), kMayRecreate}).starts_with("0x48000003"));
  CHECK(cache.Do(TarnCache_Method_DeleteCache, {}).starts_with("0x48000003"));
  CHECK(std::filesystem::file_size(victim) == 4);
}

TEST_CASE("what a cache makes is for its owner alone") {
  Program program({}, "StoreDataInFiles=True");
  program.Open("a", 0);
  program.Write("a", 0, "secret");
  program.Close("a");
  int found = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(program.Folder())) {
    const auto others = std::filesystem::perms::group_all | std::filesystem::perms::others_all;
    CHECK((entry.status().permissions() & others) == std::filesystem::perms::none);
    ++found;
  }
  CHECK(found == 3);  // the container, a folder, and a block in it
}

TEST_CASE("small files take little of the disk") {
  constexpr int kFiles = 30;
  constexpr blkcnt_t kMost = 200;  // blocks of 512 bytes for each file
  Program program;
  for (int i = 0; i < kFiles; ++i) {
    program.Open(std::to_string(i), 0);
    program.Write(std::to_string(i), 0, std::string(1000, 'x'));
    program.Close(std::to_string(i));
  }
  struct stat status = {};
  REQUIRE(stat((program.Folder() + "/box").c_str(), &status) == 0);
  CHECK(status.st_blocks < kFiles * kMost + 2000);
}
