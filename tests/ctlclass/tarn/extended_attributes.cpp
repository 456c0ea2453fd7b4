// Extended attributes pass between a program and the application unread.
#include <optional>

#include "mounted.h"
#include "platform/errors.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;
using Bytes = std::vector<uint8_t>;

namespace {

// Keeps the attributes of one file, and the last question for them.
struct EaVolume : Mounted {
  using Event = ::Event;  // there is one of the platform, too
  Bytes kept;
  std::optional<int64_t> answer_length;  // by default that of what is kept
  int error = 0;
  int64_t list_length = 0, index = 0, restart = 0;
  bool has_list = false;

  EaVolume() {
    TarnConnect_TARN_Set(volume.Object(), TARN_Property_UseExtendedAttributes, 0, 1, 0);
    on_event = [this](int32_t event_id, Event& event) { return Answer(event_id, event); };
    Mount();
  }

  bool Answer(int32_t event_id, Event& event) {
    if (event_id == TARN_Event_SetEa) {
      CHECK(event.Text(0) == std::string_view("\\a"));
      kept.assign(event.Buffer(1), event.Buffer(1) + event.Int(2));
    } else if (event_id == TARN_Event_QueryEa) {
      has_list = event.Buffer(4) != nullptr;
      list_length = event.Int(5);
      index = event.Int(6);
      restart = event.Int(7);
      std::copy_n(kept.begin(), std::min<size_t>(kept.size(), event.Int(2)), event.Buffer(1));
      event.Set(8, answer_length.value_or(std::ssize(kept)));
    } else if (event_id == TARN_Event_GetFileInfo) {
      files.Handle(event_id, event);
      event.Set(15, std::ssize(kept));
      return true;
    } else {
      return false;
    }
    event.Answer(error);
    return true;
  }
};

const Bytes kColour = {0, 0, 0, 0, 0, 6, 3, 0, 'C', 'O', 'L', 'O', 'U', 'R', 0, 'r', 'e', 'd'};

}  // namespace

TEST_CASE("extended attributes come with a new file, are replaced and read") {
  EaVolume volume;
  VolumeFile file;
  OpenParameters parameters = At(u"\\a", CreateDisposition::kCreate);
  parameters.eas = Buffer(kColour);
  REQUIRE(volume.client.Open(std::move(parameters), &file) == 0);
  CHECK(volume.kept == kColour);
  Bytes blue = kColour;
  blue[15] = 'R';
  Answer answer;
  CHECK(file.Ask({RequestType::kSetEa, 0, Buffer(blue)}, &answer) == 0);
  REQUIRE(file.Ask({RequestType::kQueryEa, 0, {}, 100}, &answer) == 0);
  CHECK(Bytes(answer.bytes.span().begin(), answer.bytes.span().end()) == blue);
  CHECK_FALSE(volume.has_list);
  CHECK(volume.restart == 1);
  CHECK(file.Ask({RequestType::kQueryEa, 3, Buffer(Bytes(12)), 100}, &answer) == 0);
  CHECK(volume.has_list);
  CHECK(volume.list_length == 12);
  CHECK(volume.index == 3);
}

TEST_CASE("an answer of extended attributes is never longer than its buffer") {
  struct {
    int64_t length;
    int error;
    int status;
    size_t returned;
  } cases[] = {
      {10, 0, 0, 10},
      {11, 0, SystemError::kMoreData, 10},
      {4, SystemError::kMoreData, SystemError::kMoreData, 4},
      {-2, 0, SystemError::kMoreData, 10},
      {10, SystemError::kAccessDenied, SystemError::kAccessDenied, 0},
  };
  EaVolume volume;
  VolumeFile file;
  REQUIRE(volume.client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
  for (const auto& c : cases) {
    CAPTURE(c.length);
    CAPTURE(c.error);
    volume.answer_length = c.length;
    volume.error = c.error;
    Answer answer;
    CHECK(file.Ask({RequestType::kQueryEa, 0, {}, 10}, &answer) == c.status);
    CHECK(answer.number == c.returned);
  }
}

TEST_CASE("a program that knows no extended attributes opens only files without them") {
  constexpr uint32_t kKnowsNone = 0x200;
  EaVolume volume;
  VolumeFile file;
  REQUIRE(volume.client.Open(At(u"\\a", CreateDisposition::kCreate, kKnowsNone), &file) == 0);
  CHECK(file.Close() == 0);
  volume.kept = kColour;
  CHECK(volume.client.Open(At(u"\\a", CreateDisposition::kOpen, kKnowsNone), &file) ==
        SystemError::kAccessDenied);
  CHECK(volume.client.Open(At(u"\\a", CreateDisposition::kOpen), &file) == 0);
}
