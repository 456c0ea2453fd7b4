#include <doctest/doctest.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>

#include "tarnconnect.h"

namespace {

int64_t Address(const void* pointer) {
  return static_cast<int64_t>(reinterpret_cast<intptr_t>(pointer));
}

// A method whose first parameter is a text, with what it puts into its second.
template <typename Unit>
int Config(void* object, int32_t method, const Unit* text, std::basic_string<Unit>* answer) {
  int64_t values[] = {Address(text), 0};
  int32_t lengths[] = {0, 0};
  int error = TarnConnect_TARN_Do(object, method, 1, values, lengths, nullptr);
  *answer =
      values[1] ? reinterpret_cast<const Unit*>(TarnConnect_Text(values[1])) : std::basic_string<Unit>();
  return error;
}

}  // namespace

TEST_CASE("without an object every function has its own answer") {
  int64_t values[4] = {};
  int32_t lengths[4] = {};
  CHECK(TarnConnect_NFS_StaticInit(nullptr) == 0);
  CHECK(TarnConnect_NFS_Destroy(nullptr) == 0);
  CHECK(TarnConnect_NFS_CheckIndex(nullptr, 1, 0) == 200);
  CHECK(TarnConnect_NFS_Get(nullptr, 0, 0, 0, nullptr) == 0);
  CHECK(TarnConnect_NFS_Set(nullptr, 1, 0, 0, 0) == 200);
  CHECK(TarnConnect_NFS_Do(nullptr, 2, 1, values, lengths, nullptr) == 200);
  CHECK(TarnConnect_NFS_GetLastError(nullptr) == nullptr);
  CHECK(TarnConnect_NFS_GetLastErrorCode(nullptr) == 200);
  CHECK(TarnConnect_NFS_SetLastErrorAndCode(nullptr, 1, "") == 200);
  CHECK(TarnConnect_NFS_GetEventError(nullptr) == nullptr);
  CHECK(TarnConnect_NFS_GetEventErrorCode(nullptr) == 200);
  CHECK(TarnConnect_NFS_SetEventErrorAndCode(nullptr, 1, "") == 200);
  CHECK(TarnConnect_NFS_StaticDestroy() == 0);
}

TEST_CASE("a fresh object answers what every family knows") {
  void* object = TarnConnect_TARN_Create(nullptr, 0, nullptr, 0);
  REQUIRE(object != nullptr);
  TarnConnect_TARN_SetLastErrorAndCode(object, 7, "kept");
  CHECK(std::string(reinterpret_cast<const char*>(TarnConnect_TARN_Get(object, 0, 0, 0, nullptr))) ==
        "TARNCONNECT_VERSION_24_0_9035");
  CHECK(TarnConnect_TARN_Get(object, 8000, 0, 0, nullptr) == 65001);
  CHECK(TarnConnect_TARN_Set(object, 9999, 0, 1, 0) == -1);
  CHECK(TarnConnect_TARN_GetLastErrorCode(object) == 7);
  CHECK(TarnConnect_TARN_Get(object, 9999, 0, 0, nullptr) == 0);
  CHECK(TarnConnect_TARN_GetLastErrorCode(object) == 0);
  CHECK(std::string(TarnConnect_TARN_GetLastError(object)) == "kept");
  CHECK(TarnConnect_TARN_SetEventErrorAndCode(object, 87, "mine") == 87);
  CHECK(std::string(TarnConnect_TARN_GetEventError(object)) == "mine");
  TarnConnect_TARN_Destroy(object);
}

TEST_CASE("Config speaks both encodings, and methods have no third range") {
  void* object = TarnConnect_TARN_Create(nullptr, 0, nullptr, 0);
  std::string narrow;
  std::u16string wide;
  CHECK(Config(object, TARN_Method_Config, "majorversion", &narrow) == 0);
  CHECK(narrow == "24");
  CHECK(Config(object, TARN_Method_Config + TarnConnect_Utf16, u"LogDebugFile=/tmp/\xE9", &wide) == 0);
  CHECK(Config(object, TARN_Method_Config, "LogDebugFile", &narrow) == 0);
  CHECK(narrow == "/tmp/\xC3\xA9");
  CHECK(Config(object, TARN_Method_Config + TarnConnect_Utf16, u"LogDebugFile", &wide) == 0);
  CHECK(wide == u"/tmp/\xE9");
  CHECK(Config(object, TARN_Method_Config + 20000, "LogLevel=5", &narrow) == 0);
  CHECK(Config(object, TARN_Method_Config, "LogLevel", &narrow) == 0);
  CHECK(narrow == "1");
  CHECK(Config(object, TARN_Method_Config, "BuildInfo=1", &narrow) == -1);
  CHECK(std::string(TarnConnect_TARN_GetLastError(object)) == "Unknown config setting.");
  TarnConnect_TARN_Destroy(object);
}

TEST_CASE("the compiler takes a method's text in a local array for no shorter than it is") {
  void* object = TarnConnect_TARN_Create(nullptr, 0, nullptr, 0);
  int64_t values[2] = {Address("BuildInfo")};
  CHECK(TarnConnect_TARN_Do(object, TARN_Method_Config, 1, values, nullptr, nullptr) == 0);
  const size_t length = std::strlen("24.0.9035");
  CHECK((std::strlen(TarnConnect_Text(values[1])) == length));  // compared before doctest sees it
  TarnConnect_TARN_Destroy(object);
}

TEST_CASE("a method with a buffer wants its length, and takes none for an empty one") {
  void* cache = TarnConnect_TarnCache_Create(nullptr, 0, nullptr, 0);
  int64_t values[6] = {Address("file")};
  for (int32_t method : {TarnCache_Method_ReadFile, TarnCache_Method_WriteFile, TarnCache_Method_GetFileTag,
                         TarnCache_Method_SetFileTag}) {
    CAPTURE(method);
    CHECK(TarnConnect_TarnCache_Do(cache, method, 5, values, nullptr, nullptr) ==
          TarnConnect_Error_InvalidParameter);
  }
  TarnConnect_TarnCache_Destroy(cache);
}

TEST_CASE("a text that is no UTF-8 is the last error, not an older one") {
  void* cache = TarnConnect_TarnCache_Create(nullptr, 0, nullptr, 0);
  int64_t broken[] = {Address("\xFF"), 0};
  for (bool is_method : {true, false}) {
    CAPTURE(is_method);
    TarnConnect_TarnCache_SetLastErrorAndCode(cache, 7, "older");
    CHECK((is_method
               ? TarnConnect_TarnCache_Do(cache, TarnCache_Method_FileExists, 1, broken, nullptr, nullptr)
               : TarnConnect_TarnCache_Set(cache, TarnCache_Property_Location, 0, broken[0], 0)) ==
          TarnConnect_Error_NoText);
    CHECK(TarnConnect_TarnCache_GetLastErrorCode(cache) == TarnConnect_Error_NoText);
    CHECK(std::string(TarnConnect_TarnCache_GetLastError(cache)) == "A text is not valid in the code page.");
  }
  TarnConnect_TarnCache_Destroy(cache);
}

TEST_CASE("narrow text becomes UTF-16 for the application") {
  void* object = TarnConnect_FUSE_Create(nullptr, 0, nullptr, 0);
  char16_t buffer[4] = {};
  int64_t values[] = {Address("a\xC3\xA9"), Address(buffer), -1};
  struct {
    int32_t count, length, capacity;
    int32_t result;
    int64_t characters;
  } cases[] = {{2, 3, 0, 0, 2},   {2, 0, 0, 0, 0},   {2, 3, 4, 0, 2},
               {3, 3, 4, -1, -1}, {2, 3, 1, 122, 0}, {2, 2, 4, 1113, 0}};
  for (size_t row = 0; row < std::size(cases); ++row) {
    CAPTURE(row);
    int32_t lengths[] = {cases[row].length, cases[row].capacity, 0};
    values[2] = -1;
    CHECK(TarnConnect_FUSE_Do(object, 2003, cases[row].count, values, lengths, nullptr) == cases[row].result);
    CHECK(values[2] == cases[row].characters);
  }
  CHECK(std::u16string(buffer, 2) == u"a\xE9");
  TarnConnect_FUSE_Destroy(object);
}

TEST_CASE("a constant's name and number stand in one line, for who reads them by a program") {
  std::ifstream header(std::string(std::getenv("TARN_SOURCE_DIR")) + "/include/tarnconnect.h");
  REQUIRE(header);
  for (std::string line; std::getline(header, line);) {
    CAPTURE(line);
    CHECK_FALSE(line.ends_with(" ="));
  }
}
