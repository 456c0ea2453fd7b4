#include <doctest/doctest.h>

#include "netlib/base/component/component_base.h"
#include "netlib/base/component/log_stamp.h"
#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "platform/clock/times.h"
#include "platform/errors.h"

using namespace tarn;

TEST_CASE("a setting's text is taken apart") {
  struct {
    const char* text;
    const char* name;
    const char* value;
    int index;
    bool is_query;
  } cases[] = {
      {"Name=value", "Name", "value", -1, false},
      {" Name = a b ", "Name", "a b", -1, false},
      {"Name=\" a \"", "Name", " a ", -1, false},
      {"Name=\"a", "Name", "a", -1, false},
      {"Name=a\"", "Name", "a\"", -1, false},
      {"Name[3]=v", "Name", "v", 3, false},
      {"Name(12)", "Name", "", 12, true},
      {"Name=", "Name", "", -1, false},
      {"Name=\"", "Name", "", -1, false},
      {"Name=  ", "Name", "", -1, false},
      {" Name", " Name", "", -1, true},
      {"Name[3", "Name", "", 3, true},
      {"Name=\"a\\nb\\", "Name", "a\nb\\", -1, false},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    ConfigSetting setting;
    CHECK(setting.Parse(c.text, true) == 0);
    CHECK(setting.name == c.name);
    CHECK(setting.value == c.value);
    CHECK(setting.index == c.index);
    CHECK(setting.is_query == c.is_query);
  }
}

TEST_CASE("the common settings are set and asked for") {
  struct {
    const char* set;
    const char* ask;
    const char* answer;
  } cases[] = {
      {"CodePage=1252", "codepage", "1252"},
      {"CodePage=yes", "CodePage", "1"},
      {"LogLevel=0x10", "LogLevel", "16"},
      {"LogLevel=-3", "LogLevel", "-3"},
      {"CharsetMode=255", "CharsetMode", "-1"},
      {"LogDebugFile=/tmp/log", "LogDebugFile", "/tmp/log"},
      {"LogDebugOption=0xFFFFFFFF", "LogDebugOption", "4294967295"},
      {"ZeroMemory=2", "ZeroMemory", "False"},
      {"ZeroMemory=YES", "ZeroMemory", "True"},
      {"AllInMainThread=1", "AllInMainThread", "0"},
  };
  ComponentBase component;
  const char* answer = nullptr;
  for (auto& c : cases) {
    CAPTURE(c.set);
    CHECK(component.ConfigText(c.set, &answer) == 0);
    CHECK(component.ConfigText(c.ask, &answer) == 0);
    CHECK(std::string_view(answer) == c.answer);
  }
  ProcessSettings::zero_memory = false;

  CHECK(component.ConfigText("LastError=x", &answer) == 0);
  CHECK(component.ConfigText("Colour=red", &answer) == Error::kRefused);
  CHECK(std::string_view(answer).empty());
  CHECK(component.ConfigText("LastError", &answer) == 0);
  CHECK(std::string_view(answer) == "Unknown config setting.");
}

TEST_CASE("an error brings its text from the right table") {
  ComponentBase component;
  struct {
    int code;
    int (ComponentBase::*set)(int);
    const char* text;
  } cases[] = {
      {-8, &ComponentBase::SetStorageError, "File not found"},
      {-44, &ComponentBase::SetStorageError, ""},
      {0x48000009, &ComponentBase::SetStorageError, "The specified cache encryption key is incorrect"},
      {0x08000004, &ComponentBase::SetStorageError, "The cache's location is a file, not a folder"},
      {0x4900000B, &ComponentBase::SetStorageError, "An internal error has occurred"},
      {0x48000009, &ComponentBase::SetErrorByCode, ""},
      {-43, &ComponentBase::SetErrorByCode, "External library could not be initialized or used"},
      {31999, &ComponentBase::SetErrorFromSystem, "Undefined error with code 0x7cff"},
      {200, &ComponentBase::SetDefaultErrorText, "Out of memory."},
  };
  for (auto& c : cases) {
    CAPTURE(c.code);
    CHECK(component.ReplaceError(0, nullptr) == 0);
    CHECK((component.*c.set)(c.code) == c.code);
    CHECK(std::string_view(component.LastErrorText()) == c.text);
  }
  CHECK(component.SetErrorFromSystem(2) == 2);
  CHECK(std::string_view(component.LastErrorText()) == platform::ErrorMessage(2));
  CHECK(component.SetErrorW(7, u"\x4E2D\xD800") == 7);
  CHECK(std::string_view(component.LastErrorText()) == "\xE4\xB8\xAD\xEF\xBF\xBD");
  platform::SetLastError(32);
  CHECK(component.SetErrorTextWithHexCode("Unable to write") == 0);
  CHECK(std::string_view(component.LastErrorText()) == "Unable to write (error 0x20).");
}

TEST_CASE("a log entry begins with its object and the time") {
  platform::FileTime noon = 0;
  REQUIRE(platform::SystemTimeToFileTime({.year = 2024, .month = 1, .day = 2, .hour = 12}, &noon) == 0);
  platform::ManualClock clock(noon);
  String stamp;
  CHECK(FormatLogTimestamp(1000, stamp, false) == 0);
  CHECK(stamp == "[1000][2024/01/02 12:00:00] ");
}
