// What the library says to the driver itself, and what the event log gets to know of it.
#include "tarnapi/control.h"

#include <doctest/doctest.h>

#include "ctlclass/tarn/mounted.h"
#include "drvsuplib/errors.h"
#include "drvsuplib/misc/event_log_switch.h"
#include "platform/driver/bus/control_device.h"
#include "platform/driver/test_storage.h"
#include "platform/system/event_log.h"
#include "platform/system/registry.h"
#include "tarnapi/rules.h"

using namespace tarn;
using namespace tarn::platform::driver;
using platform::SystemError;

TEST_CASE("a driver that can't be reached leaves its reason in the event log") {
  platform::TestRegistry registry;
  platform::EventLogRecorder recorder;
  EvtLogSetSourceName(u"TARN");
  REQUIRE(EvtLogSetEnabled(true) == 0);
  struct Row {
    std::u16string service;
    int error;
    std::string message;
  };
  const Row rows[] = {
      {u"", DriverError::kNotInitialized, "Empty service name, IOCTL=0x92010"},
      {std::u16string(255, u'x'), SystemError::kMoreData, "Failed to compose control device name, error=234"},
      {u"nobody", SystemError::kFileNotFound, "Failed to open driver device '\\\\.\\nobody', error=2"},
  };
  uint64_t version;
  for (const Row& row : rows) {
    CHECK_FALSE(TarnGetDriverVersion(row.service, &version));
    CHECK(platform::GetLastError() == row.error);
    CHECK(recorder.Entries().back().message == row.message);
  }
  CHECK(recorder.Entries().size() == std::size(rows));
  REQUIRE(EvtLogSetEnabled(false) == 0);
}

TEST_CASE("an installer learns whether the driver may go, and tells it when it has come") {
  const DriverState before = GetDriverState();
  const std::u16string service = TarnServiceName();
  {
    Mounted mounted;
    mounted.Mount();
    CHECK_FALSE(TarnReadyToUninstall(u"tarn24"));
  }
  CHECK(TarnReadyToUninstall(u"tarn24"));
  TarnSetServiceName(u"nobody");
  CHECK(TarnNotifyInstallationCompleted());  // there is no driver yet
  CHECK_FALSE(GetDriverState().installation_completed);
  TarnSetServiceName(u"tarn24");
  CHECK(TarnNotifyInstallationCompleted());
  CHECK(GetDriverState().installation_completed);
  TarnSetServiceName(service);
  SetDriverState(before);
}

TEST_CASE("our volumes are told from other places") {
  Mounted mounted;
  mounted.Mount();
  struct {
    const char16_t* path;
    int error;
  } rows[] = {{u"Q:", 0},
              {u"Q:\\", 0},
              {u"\\\\?\\Q:", 0},
              {u"/tmp", DriverError::kNotOurVolume},
              {u"/no such folder", SystemError::kFileNotFound}};
  for (auto& row : rows) CHECK(ErrorUnless(TarnIsTarnVolume(row.path)) == row.error);
}

TEST_CASE("process rules are read back as they were given") {
  Mounted mounted;
  mounted.Mount();
  const uint32_t storage = mounted.client.volume()->storage;
  const std::u16string name = u"/usr/bin/" + std::u16string(300, u'x');
  for (TarnRuleList list : {TarnRuleList::kGranted, TarnRuleList::kDenied}) {
    std::u16string found;
    uint32_t process = 0;
    TarnRuleEffect effect;
    CHECK(TarnApplyProcessRuleByName(storage, list, name, {true, 2}));
    CHECK(TarnApplyProcessRuleById(storage, list, 4321, {false, 3}));
    CHECK(TarnGetProcessRuleByName(storage, list, 0, &found, &effect));
    CHECK((found == name && effect.on && effect.access_mask == 2));
    CHECK(TarnGetProcessRuleById(storage, list, 0, &process, &effect));
    CHECK((process == 4321 && !effect.on && effect.access_mask == 3));
    CHECK_FALSE(TarnGetProcessRuleByName(storage, list, 1, &found, &effect));
    CHECK(platform::GetLastError() == SystemError::kEndOfFile);
  }
}
