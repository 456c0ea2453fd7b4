// Requests that the driver has no reason to send, answered without the application.
#include <doctest/doctest.h>

#include <array>

#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

using namespace tarn;
using platform::SystemError;

namespace {

struct Application : TarnEvents {
  int calls = 0;
  void FireFsctl(const TarnEventFile&, Control*, int32_t*) override { ++calls; }
};

// A record of one request, with the storage that it came for.
struct Asked {
  Application application;
  TarnCore core{application};
  TarnStorage storage;
  std::array<uint8_t, 152> bytes = {};
  RequestRecord record{bytes.data()};

  explicit Asked(uint64_t entries) : storage(TarnCallbackSet{&core, entries}, 0) {}
  int Answer(uint16_t type) { return TarnThunkOf(type)(storage, bytes.data()); }
};

}  // namespace

TEST_CASE("what a component leaves out is not supported") {
  using Type = TarnRequestType;
  constexpr uint16_t kByHandle[] = {Type::kQueryQuotas, Type::kSetQuotas, Type::kGetObjectId};
  constexpr uint16_t kOthers[] = {Type::kEnumerateStreams, Type::kEnumerateHardLinks, Type::kCreateHardLink,
                                  Type::kGetSecurity,      Type::kSetSecurity,        Type::kGetReparsePoint,
                                  Type::kSetReparsePoint,  Type::kDeleteReparsePoint, Type::kOffloadRead,
                                  Type::kOffloadWrite,     Type::kNameByFileId};
  Asked asked(0);
  TarnFileRecord& file = asked.storage.NewFile();
  TarnHandleRecord& handle = asked.storage.NewHandle(file);
  asked.record.SetPointer(8, &handle);
  for (uint16_t type : kByHandle) {
    CAPTURE(type);
    CHECK(asked.Answer(type) == SystemError::kNotSupported);
  }
  asked.record.SetPointer(8, &file);
  asked.record.SetPointer(16, &handle);
  for (uint16_t type : kOthers) {
    CAPTURE(type);
    CHECK(asked.Answer(type) == SystemError::kNotSupported);
  }
}

TEST_CASE("a control code for a file that the application never saw is not taken for the volume's") {
  Asked asked(TarnEntry::kFsctl);
  CHECK(asked.Answer(TarnRequestType::kFsctl) == SystemError::kInvalidFunction);
  CHECK(asked.application.calls == 1);
  asked.record.SetPointer(8, &asked.storage.NewFile());
  CHECK(asked.Answer(TarnRequestType::kFsctl) == DriverError::kNoOpenHandle);
  CHECK(asked.application.calls == 1);
}
