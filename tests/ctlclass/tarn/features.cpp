// What a volume's files can do beyond reading and writing.
#include "drvsuplib/errors.h"
#include "mounted.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"

using namespace tarn::platform::driver;
using tarn::DriverError;
using tarn::LoadLittle;
using tarn::StoreLittle;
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

TEST_CASE("a failed list of links ends once, with a code of its own") {
  constexpr int kUsualLongestName = 260;
  struct {
    std::string name;
    size_t length;  // of the second link's name
    int error;      // when it is asked for
    bool hides;     // the end of the list says that all is well
    int status;
  } cases[] = {
      {"as long as it may be", kUsualLongestName, 0, false, 0},
      {"too long", kUsualLongestName + 1, 0, true, SystemError::kInvalidParameter},
      {"no name", 0, 0, false, SystemError::kInvalidParameter},
      {"refused", 1, SystemError::kAccessDenied, false, SystemError::kAccessDenied},
      {"refused, hidden", 1, SystemError::kAccessDenied, true, SystemError::kAccessDenied},
      {"wants more room", 1, SystemError::kMoreData, false, SystemError::kInvalidData},
  };
  for (const auto& c : cases) {
    CAPTURE(c.name);
    Mounted mounted;
    std::vector<int64_t> ends;  // how each found the list
    mounted.on_event = [&](int32_t id, Event& event) {
      if (id == TARN_Event_CloseHardLinksEnumeration) {
        ends.push_back(event.Int(5));
        if (c.hides) event.Answer(0);
      }
      if (id != TARN_Event_EnumerateHardLinks) return id == TARN_Event_CloseHardLinksEnumeration;
      const int64_t next = event.Int(7);
      event.Set(1, next < 2);
      if (next < 2) event.SetText(2, std::string(next == 0 ? 1 : c.length, 'a'));
      if (next == 1) event.Answer(c.error);
      event.Set(7, next + 1);
      return true;
    };
    mounted.Mount();
    VolumeFile file = Make(mounted, u"\\a");
    Answer answer;
    CHECK(file.Ask({RequestType::kLinks, 0, {}, 1000}, &answer) == c.status);
    CHECK(ends == std::vector<int64_t>{c.error ? c.error : c.status});
  }
}

TEST_CASE("a path is found by a file's id") {
  constexpr size_t kLongest = 32766;
  Mounted mounted;
  std::string path;
  mounted.on_event = [&](int32_t id, Event& event) {
    if (id != TARN_Event_GetFileNameByFileId) return false;
    CHECK(event.Int64(0) == 7);
    event.SetText(1, path);
    return true;
  };
  TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_UseFileIds, 0, 1, 0);
  mounted.Mount();
  for (size_t length : {size_t{2}, kLongest, kLongest + 1, kLongest + 2, size_t{0}}) {
    CAPTURE(length);
    path.assign(length, 'a');
    const bool is_path = length > 0 && length <= kLongest;
    std::u16string found;
    CHECK(mounted.client.GetNameById(7, &found) == (is_path ? 0 : SystemError::kFileNotFound));
    CHECK(found == std::u16string(is_path ? length : 0, u'a'));
  }
}

TEST_CASE("the volume's object id is kept for an application that keeps none") {
  Mounted mounted;
  TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_UseObjectIds, 0, 1, 0);
  mounted.Mount();
  VolumeFile file = Make(mounted, u"\\a");
  const std::string id = "identity........extended" + std::string(40, '.');
  Answer answer;
  CHECK(file.Ask({RequestType::kSetObjectId, 0, Bytes(id)}, &answer) == 0);
  REQUIRE(file.Ask({RequestType::kGetObjectId, 0, Bytes(id)}, &answer) == 0);
  CHECK(Text(answer.bytes) == "identity" + std::string(8, '\0') + "extended" + std::string(40, '\0'));
}

TEST_CASE("an application copies by itself, from a token to a file") {
  constexpr uint32_t kMostIdBytes = 504;
  Mounted mounted;
  int64_t id_length = 0, writes = 0;
  mounted.on_event = [&](int32_t id, Event& event) {
    if (id == TARN_Event_OffloadReadFile) {
      CHECK(event.Int(1) == 60);
      CHECK(event.Int64(2) == 4096);
      CHECK(event.Int64(3) == 512);
      CHECK(event.Int64(7) == kMostIdBytes);
      event.Int64(4) = 500;
      event.Set(5, 0x11223344);
      std::memcpy(event.Buffer(6), "token", 5);
      event.Set(8, id_length);
      event.Set(9, 2);
      return true;
    }
    if (id != TARN_Event_OffloadWriteFile) return false;
    ++writes;
    CHECK(event.Int64(1) == 4096);
    CHECK(event.Int64(2) == 512);
    CHECK(event.Int64(3) == 8);
    CHECK(event.Int(5) == 0x11223344);
    CHECK(std::string(event.Buffer(6), event.Int64(7)) == "token");
    event.Int64(4) = 400;
    return true;
  };
  TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_UseOffload, 0, 1, 0);
  mounted.Mount();
  VolumeFile file = Make(mounted, u"\\a");

  uint8_t read[544] = {};
  StoreLittle(read + 8, uint32_t{60});
  StoreLittle(read + 16, int64_t{4096});
  StoreLittle(read + 24, int64_t{512});
  Answer answer;
  id_length = kMostIdBytes + 1;
  CHECK(file.Ask({RequestType::kOffloadRead, 0, Buffer(read)}, &answer) == DriverError::kGeneralFailure);
  id_length = 5;
  REQUIRE(file.Ask({RequestType::kOffloadRead, 0, Buffer(read)}, &answer) == 0);
  CHECK(answer.number == 528);
  const uint8_t* block = answer.bytes.data();
  CHECK(LoadLittle<uint32_t>(block) == 528);
  CHECK(LoadLittle<uint32_t>(block + 4) == 2);
  CHECK(LoadLittle<int64_t>(block + 8) == 500);
  const std::string_view token(reinterpret_cast<const char*>(block + 16), 512);
  CHECK(token.substr(0, 14) == std::string_view("\x44\x33\x22\x11\0\0\5\0token\0", 14));

  uint8_t write[544] = {};
  StoreLittle(write + 8, int64_t{4096});
  StoreLittle(write + 16, int64_t{512});
  StoreLittle(write + 24, int64_t{8});
  token.copy(reinterpret_cast<char*>(write + 32), token.size());
  REQUIRE(file.Ask({RequestType::kOffloadWrite, 0, Buffer(write)}, &answer) == 0);
  CHECK(answer.number == 16);
  CHECK(LoadLittle<int64_t>(answer.bytes.data() + 8) == 400);
  StoreLittle(write + 38, static_cast<uint16_t>(kMostIdBytes + 1));
  CHECK(file.Ask({RequestType::kOffloadWrite, 0, Buffer(write)}, &answer) == SystemError::kInvalidParameter);
  CHECK(writes == 1);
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
      case TARN_Event_QueryAllocatedRanges:
        seen = {event.Int64(1), event.Int64(2), event.Int(4)};
        event.Set(5, 16);
        return true;
      case TARN_Event_QueryCompressionInfo:
        event.Int64(1) = int64_t{3} << 32;
        return true;
      case TARN_Event_Ioctl:
        CHECK(event.Text(0) == std::string_view("\\Device\\Unknown"));
        event.Set(6, event.Int(1));
        event.Answer(0);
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
  for (uint32_t returned : {10, 11}) {
    CAPTURE(returned);
    CHECK(mounted.client.Ask({RequestType::kDeviceControl, returned, {}, 10}, u"\\Device\\Unknown",
                             &answer) == (returned > 10 ? DriverError::kGeneralFailure : 0));
    CHECK(answer.number == 10);
  }
  const int64_t range[] = {3, 4};
  const Buffer asked(std::span(reinterpret_cast<const uint8_t*>(range), sizeof range));
  CHECK(file.Ask({RequestType::kRanges, 0, Bytes(Text(asked)), 32}, &answer) == 0);
  CHECK(seen == Seen{3, 4, 32});
  CHECK(answer.bytes.size() == 16);
  CHECK(file.Ask({RequestType::kCompression}, &answer) == 0);
  CHECK(answer.number == uint64_t{3} << 32);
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
