// What a volume's files can do beyond reading and writing.
#include "mounted.h"
#include "platform/errors.h"

using namespace tarn::platform::driver;
using tarn::platform::SystemError;

namespace {

Buffer Bytes(std::string_view text) {
  return Buffer(std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
}
std::string Text(const Buffer& bytes) {
  return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

VolumeFile Make(Mounted& mounted, std::u16string path) {
  VolumeFile file;
  REQUIRE(mounted.client.Open(At(std::move(path), CreateDisposition::kCreate), &file) == 0);
  return file;
}

}  // namespace

TEST_CASE("a reparse point keeps its data, and a look-up brings it along") {
  Mounted mounted;
  mounted.Mount();
  VolumeFile file = Make(mounted, u"\\link");
  Answer answer;
  const std::string data("\x1D\x00\x00\xA0target", 10);
  CHECK(file.Ask({RequestType::kSetReparse, 0, Bytes(data)}, &answer) == 0);
  CHECK(file.Ask({RequestType::kGetReparse, 0, {}, 100}, &answer) == 0);
  CHECK(Text(answer.bytes) == data);
  CHECK(file.Ask({RequestType::kGetReparse, 0, {}, 4}, &answer) == SystemError::kMoreData);
  CHECK(answer.number == data.size());
  NamedInformation found;
  REQUIRE(mounted.client.GetInformation(u"\\link", &found) == 0);
  CHECK(found.information.reparse_tag == 0xA000001D);
  CHECK(Text(found.reparse_data) == data);
  CHECK(file.Ask({RequestType::kDeleteReparse, 0, Bytes(data)}, &answer) == 0);
  REQUIRE(mounted.client.GetInformation(u"\\link", &found) == 0);
  CHECK(found.information.reparse_tag == 0);
}

TEST_CASE("a file has several names, which are listed") {
  Mounted mounted;
  mounted.Mount();
  VolumeFile file = Make(mounted, u"\\one");
  CHECK(file.CreateLink(u"\\second") == 0);
  NamedInformation found;
  REQUIRE(mounted.client.GetInformation(u"\\second", &found) == 0);
  CHECK(found.information.links == 2);
  Answer answer;
  REQUIRE(file.Ask({RequestType::kLinks, 0, {}, 200}, &answer) == 0);
  uint32_t header[2];
  std::memcpy(header, answer.bytes.data(), sizeof header);
  CHECK(header[0] == 8 + 28 + 34);  // the room for both
  CHECK(header[1] == 2);
  REQUIRE(file.Ask({RequestType::kLinks, 0, {}, 8 + 28}, &answer) == 0);
  std::memcpy(header, answer.bytes.data(), sizeof header);
  CHECK(header[1] == 1);
}

TEST_CASE("the application hears of locks, control codes and ranges as programs ask for them") {
  Mounted mounted;
  std::vector<int64_t> seen;
  mounted.on_event = [&](int32_t id, Event& event) {
    switch (id) {
      case TARN_Event_LockFile:
        seen = {event.Int64(1), event.Int64(2), event.Int(3), event.Int(4), event.Int(5)};
        return true;
      case TARN_Event_UnlockFile:
        seen = {event.Int64(1), event.Int64(2), event.Int(3)};
        return true;
      case TARN_Event_ZeroizeFileRange:
        seen = {event.Int64(1), event.Int64(2)};
        return true;
      case TARN_Event_Fsctl:
        if (event.Int(1) != 0x90F00) return true;  // not known: the result starts so
        seen = {event.Int(3), event.Int(5)};
        std::memcpy(event.Buffer(4), event.Buffer(2), 2);
        event.Set(6, 2);
        event.Answer(0);
        return true;
    }
    return false;
  };
  TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_CapabilityBit23, 0, 1, 0);
  mounted.Mount();
  VolumeFile file = Make(mounted, u"\\a");
  using Seen = std::vector<int64_t>;
  CHECK(file.Lock({{5, 7}, 3, false, true}) == 0);
  CHECK(seen == Seen{5, 7, 3, 0, 1});
  CHECK(file.Unlock({5, 7}, 3) == 0);
  CHECK(seen == Seen{5, 7, 3});
  CHECK(file.Lock({{1, 2}}) == 0);
  CHECK(file.ZeroRange({10, 20}) == 0);
  CHECK(seen == Seen{10, 20});
  Answer answer;
  CHECK(file.Ask({RequestType::kFsControl, 0x90F00, Bytes("abc"), 10}, &answer) == 0);
  CHECK(seen == Seen{3, 10});
  CHECK(Text(answer.bytes) == "ab");
  CHECK(file.Ask({RequestType::kFsControl, 0x90F04, Bytes("abc"), 10}, &answer) == 1);
  file.Close();
  CHECK(seen == Seen{-1, -1, 0});  // the lock that was left
}

TEST_CASE("a file's streams are listed, from the beginning each time") {
  Mounted mounted;
  const char* const names[] = {"first", ":second:$DATA"};
  int closes = 0;
  mounted.on_event = [&](int32_t id, Event& event) {
    if (id == TARN_Event_CloseNamedStreamsEnumeration) ++closes;
    if (id != TARN_Event_EnumerateNamedStreams) return id == TARN_Event_CloseNamedStreamsEnumeration;
    int64_t next = event.Int(8);
    event.Set(1, next < 2);
    if (next < 2) {
      event.SetText(2, names[next]);
      event.Int64(3) = next + 10;
    }
    event.Set(8, next + 1);
    return true;
  };
  TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_UseNamedStreams, 0, 1, 0);
  mounted.Mount();
  VolumeFile file = Make(mounted, u"\\a");
  Answer answer;
  CHECK(file.Ask({RequestType::kStreams, 0, {}, 200}, &answer) == 0);
  CHECK(answer.bytes.size() == 40 + 24 + 26);
  CHECK(closes == 1);
  CHECK(file.Ask({RequestType::kStreams, 0, {}, 60}, &answer) == SystemError::kMoreData);
  CHECK(answer.bytes.size() == 24 + 12);
  CHECK(file.Ask({RequestType::kStreams, 0, {}, 200}, &answer) == 0);
  CHECK(answer.bytes.size() == 40 + 24 + 26);
}
