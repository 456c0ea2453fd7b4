#include "drvsuplib/misc/log.h"

#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/event_log_switch.h"
#include "platform/errors.h"
#include "platform/system/registry.h"

using namespace tarn;

TEST_CASE("failures reach the event log while its switch is on") {
  platform::TestRegistry registry;
  platform::EventLogRecorder recorder;
  CHECK_FALSE(EvtLogSetSourceName(u"a name of thirty characters ..."));
  CHECK_FALSE(EvtLogSetSourceName(u"TARN"));
  platform::SetLastError(7);
  DsLogError(5);
  CHECK(recorder.Entries().empty());
  CHECK(EvtLogSetEnabled(true) == 0);
  DsLogCallFailure("DeviceIoControl");
  DsLogCallFailure("CreateFile", 2, "\\\\.\\tarn24");
  CHECK(platform::GetLastError() == 7);
  CHECK(EvtLogSetEnabled(false) == 0);
  DsLogError(5);

  auto entries = recorder.Entries();
  REQUIRE(entries.size() == 2);
  CHECK(entries[0].message.starts_with("Function DeviceIoControl, called from "));
  CHECK(entries[0].message.ends_with(", returned error 7"));
  CHECK(entries[1].message.ends_with("returned error 2 (\\\\.\\tarn24)"));
  std::string data(entries[0].data.begin(), entries[0].data.end());
  CHECK(data.find(std::string("\0log.cpp\0", 9)) != data.npos);
}

TEST_CASE("the log finds the texts of its entries in a module of the system's folder") {
  platform::TestRegistry registry;
  constexpr std::u16string_view kSource = u"SYSTEM\\CurrentControlSet\\Services\\EventLog\\Application\\TARN";
  REQUIRE(EvtLogRegisterMsgDll(u"tarnevtmsg.dll"));
  platform::RegistryValue file;
  REQUIRE(platform::RegistryRead(kSource, u"EventMessageFile", &file) == 0);
  CHECK(file.type == platform::RegistryType::kExpandableText);
  CHECK(file.data == platform::RegistryText(u"%SystemRoot%\\System32\\tarnevtmsg.dll").data);
}
