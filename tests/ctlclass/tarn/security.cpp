// Security descriptors pass between a program and the application bit for bit.
#include "mounted.h"
#include "platform/errors.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;
using Bytes = std::vector<uint8_t>;

namespace {

// O:BAG:SYD:(A;;FA;;;SY)(A;;FR;;;WD), as Samba writes it.
const Bytes kDescriptor = {1,   0, 4,  128, 20, 0, 0, 0, 36, 0, 0,  0, 0,  0, 0, 0, 48, 0, 0,  0,
                           1,   2, 0,  0,   0,  0, 0, 5, 32, 0, 0,  0, 32, 2, 0, 0, 1,  1, 0,  0,
                           0,   0, 0,  5,   18, 0, 0, 0, 4,  0, 48, 0, 2,  0, 0, 0, 0,  0, 20, 0,
                           255, 1, 0,  0,   1,  1, 0, 0, 0,  0, 0,  5, 18, 0, 0, 0, 0,  0, 20, 0,
                           137, 0, 18, 0,   1,  1, 0, 0, 0,  0, 0,  1, 0,  0, 0, 0};

struct SecureVolume : Mounted {
  using Event = ::Event;  // there is one of the platform, too
  Bytes kept;
  int64_t parts = 0;
  int error = 0;

  SecureVolume() {
    TarnConnect_TARN_Set(volume.Object(), TARN_Property_UseFileSecurity, 0, 1, 0);
    on_event = [this](int32_t event_id, Event& event) { return Answer(event_id, event); };
    Mount();
  }

  bool Answer(int32_t event_id, Event& event) {
    if (event_id != TARN_Event_SetFileSecurity && event_id != TARN_Event_GetFileSecurity) return false;
    parts = event.Int(1);
    if (event_id == TARN_Event_SetFileSecurity) {
      kept.assign(event.Buffer(2), event.Buffer(2) + event.Int(3));
    } else {
      if (event.Int(3) >= static_cast<int64_t>(kept.size()))
        std::copy(kept.begin(), kept.end(), event.Buffer(2));
      event.Set(4, static_cast<int64_t>(kept.size()));
    }
    event.Answer(error);
    return true;
  }
};

}  // namespace

TEST_CASE("a new file's descriptor is set with all its parts, and read in a buffer that has room") {
  constexpr uint32_t kOwnerGroupDacl = 7, kDacl = 4;
  SecureVolume volume;
  VolumeFile file;
  OpenParameters parameters = At(u"\\a", CreateDisposition::kCreate);
  parameters.security = Buffer(kDescriptor);
  REQUIRE(volume.client.Open(std::move(parameters), &file) == 0);
  CHECK(volume.parts == kOwnerGroupDacl);

  const auto size = static_cast<uint32_t>(kDescriptor.size());
  struct {
    uint32_t room;
    int error;
    int status;
  } cases[] = {
      {size, 0, 0},
      {size - 1, 0, SystemError::kMoreData},
      {0, 0, SystemError::kMoreData},
      {0, SystemError::kInsufficientBuffer, SystemError::kMoreData},
  };
  for (const auto& c : cases) {
    CAPTURE(c.room);
    CAPTURE(c.error);
    volume.error = c.error;
    Answer answer;
    CHECK(file.Ask({RequestType::kGetSecurity, kDacl, {}, c.room}, &answer) == c.status);
    CHECK(answer.number == size);
    CHECK(volume.parts == kDacl);
    if (c.status == 0) CHECK(Bytes(answer.bytes.span().begin(), answer.bytes.span().end()) == kDescriptor);
  }
  volume.error = SystemError::kAccessDenied;
  Answer answer;
  CHECK(file.Ask({RequestType::kGetSecurity, kDacl, {}, 0}, &answer) == SystemError::kAccessDenied);
  CHECK(file.Ask({RequestType::kSetSecurity, kDacl, Buffer(Bytes(20))}, &answer) ==
        SystemError::kAccessDenied);
}

TEST_CASE("a file whose descriptor is refused is not left behind") {
  SecureVolume volume;
  volume.error = SystemError::kAccessDenied;
  VolumeFile file;
  OpenParameters parameters = At(u"\\a", CreateDisposition::kCreate);
  parameters.security = Buffer(kDescriptor);
  CHECK(volume.client.Open(std::move(parameters), &file) == SystemError::kAccessDenied);
  NamedInformation found;
  CHECK(volume.client.GetInformation(u"\\a", &found) == SystemError::kFileNotFound);
}
