// What a network provider built on the library would answer to the machine's programs.
#include <doctest/doctest.h>

#include <cstring>
#include <string>
#include <vector>

#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "storlib/mounting_points.h"
#include "storlib/network_provider/connections.h"
#include "storlib/network_provider/redirector.h"
#include "storlib/network_provider/resources.h"
#include "storlib/test_storages.h"

using namespace tarn;
using platform::SystemError;

namespace {

// A share that may be connected to and one that may not.
struct Shares : TestStorages {
  Shares() {
    StorLibNpSetServiceName(u"tarn24");
    REQUIRE(StorLibNpSetProviderName(u"Provider") == 0);
    constexpr uint32_t kMayConnect = 0x1;
    REQUIRE(StorLibAddMountingPoint(first, StorLibMounting::kNetwork, {}, u";OTHER;closed", nullptr));
    REQUIRE(
        StorLibAddMountingPoint(second, StorLibMounting::kNetwork | kMayConnect, {}, u";HOST;data", nullptr));
  }
};

StorLibNetResource To(const char16_t* remote, const char16_t* local = nullptr) {
  return {.local_name = local, .remote_name = remote};
}

// Grows the buffer to what is asked for.
template <typename Ask>
std::vector<uint8_t> AnswerOf(Ask ask) {
  std::vector<uint8_t> buffer(8);
  auto size = static_cast<uint32_t>(buffer.size());
  REQUIRE(ask(buffer.data(), &size) == SystemError::kMoreData);
  buffer.resize(size);
  REQUIRE(ask(buffer.data(), &size) == 0);
  return buffer;
}

template <typename Record>
Record RecordOf(const std::vector<uint8_t>& answer) {
  Record record;
  std::memcpy(&record, answer.data(), sizeof record);
  return record;
}

}  // namespace

TEST_CASE("a drive is connected to a share, named through it, and disconnected") {
  Shares shares;
  struct {
    const char16_t *remote, *local;
    int error;
  } refused[] = {
      {u"\\\\HOST\\none", u"Y:", NetworkError::kBadNetworkName},
      {u"\\\\HOST", u"Y:", NetworkError::kBadNetworkName},
      {u"\\\\HOST\\data", u"C:", NetworkError::kAlreadyAssigned},
      {u"\\\\HOST\\data", u"Y:;X", NetworkError::kBadDevice},
      {u"\\\\OTHER\\closed", u"Y:", NetworkError::kCancelled},
      {u"\\\\OTHER\\closed", nullptr, 0},
  };
  for (auto& row : refused) CHECK(StorLibNpAddConnection(To(row.remote, row.local)) == row.error);
  CHECK(StorLibNpCancelConnection(u"Y:") == NetworkError::kNotConnected);

  REQUIRE(StorLibNpAddConnection(To(u"\\\\host\\DATA", u"Y:")) == 0);
  CHECK(StorLibNpAddConnection(To(u"\\\\HOST\\data", u"Y:")) == NetworkError::kAlreadyAssigned);
  char16_t name[12];
  uint32_t size = 11;
  CHECK(StorLibNpGetConnection(u"Y:", name, &size) == SystemError::kMoreData);
  REQUIRE(size == 12);
  CHECK(StorLibNpGetConnection(u"Y:", name, &size) == 0);
  CHECK(std::u16string(name) == u"\\\\HOST\\data");

  auto universal = [](uint32_t level) {
    return [=](void* buffer, uint32_t* room) {
      return StorLibNpGetUniversalName(u"Y:\\a\\b", level, buffer, room);
    };
  };
  std::vector<uint8_t> answer = AnswerOf(universal(StorLibUniversalName::kLevel));
  CHECK(std::u16string(RecordOf<StorLibUniversalName>(answer).universal_name) == u"\\\\HOST\\data\\a\\b");
  answer = AnswerOf(universal(StorLibRemoteName::kLevel));
  CHECK(std::u16string(RecordOf<StorLibRemoteName>(answer).connection_name) == name);
  CHECK(std::u16string(RecordOf<StorLibRemoteName>(answer).remaining_path) == u"\\a\\b");
  CHECK(StorLibNpGetUniversalName(u"Y:\\a", 3, nullptr, &size) == SystemError::kInvalidParameter);
  CHECK(StorLibNpGetUniversalName(u"\\a", 1, nullptr, &size) == SystemError::kNotSupported);

  CHECK(StorLibNpCancelConnection(u"Y:") == 0);
  CHECK(StorLibNpGetConnection(u"Y:", name, &size) == NetworkError::kNotConnected);
}

TEST_CASE("the network is listed from its servers down to the shares") {
  Shares shares;
  REQUIRE(StorLibNpAddConnection(To(u"\\\\HOST\\data", u"Y:")) == 0);
  auto list = [](uint32_t scope, const char16_t* server) {
    StorLibNpEnumeration* opened = nullptr;
    StorLibNetResource resource = To(server);
    REQUIRE(StorLibNpOpenEnum(scope, 0, 0, &resource, &opened) == 0);
    std::u16string names;
    for (;;) {
      uint8_t buffer[150];  // for one at a time
      uint32_t count = 5, size = sizeof buffer;
      int error = StorLibNpEnumResource(opened, &count, buffer, &size);
      if (error == SystemError::kNoMoreItems) break;
      REQUIRE(error == 0);
      REQUIRE(count == 1);
      StorLibNetResource record;
      std::memcpy(&record, buffer, sizeof record);
      CHECK(std::u16string(record.provider) == u"Provider");
      names += std::u16string(record.local_name ? record.local_name : u"") + record.remote_name + u" ";
    }
    StorLibNpCloseEnum(opened);
    return names;
  };
  CHECK(list(StorLibNetResource::kGlobal, nullptr) == u"\\\\OTHER \\\\HOST ");
  CHECK(list(StorLibNetResource::kGlobal, u"\\\\HOST") == u"\\\\HOST\\data ");
  CHECK(list(StorLibNetResource::kConnected, nullptr) == u"Y:\\\\HOST\\data ");

  StorLibNetResource file = To(u"\\\\HOST\\data\\a");
  const char16_t* rest = nullptr;
  std::vector<uint8_t> answer = AnswerOf([&](void* buffer, uint32_t* size) {
    return StorLibNpGetResourceInformation(file, buffer, size, &rest);
  });
  CHECK(std::u16string(RecordOf<StorLibNetResource>(answer).remote_name) == u"\\\\HOST\\data");
  CHECK(std::u16string(rest) == u"\\a");
  answer =
      AnswerOf([&](void* buffer, uint32_t* size) { return StorLibNpGetResourceParent(file, buffer, size); });
  CHECK(std::u16string(RecordOf<StorLibNetResource>(answer).remote_name) == u"\\\\HOST");

  StorLibNpEnumeration* opened = nullptr;
  CHECK(StorLibNpOpenEnum(2, 0, 0, &file, &opened) == NetworkError::kNotAContainer);
  CHECK(StorLibNpOpenEnum(2, StorLibNetResource::kPrinter, 0, nullptr, &opened) == NetworkError::kNoNetwork);
  file.provider = u"Another";
  CHECK(StorLibNpOpenEnum(2, 0, 0, &file, &opened) == NetworkError::kBadNetworkName);
}
