// A folder's entries as drivers of every kind ask for them: in other layouts, one at a time, with little room, or on from
// a name.
#include "mounted.h"
#include "platform/errors.h"

using namespace tarn::platform::driver;
using tarn::platform::SystemError;

namespace {

// Sends directory requests in the driver's own form and turns the answers into short strings that
// can be compared. A Step holds one request and what it should bring; List fills a Request from it
// and sends it over the volume's channel, and Describe walks the entries that come back by the
// offsets in kLayouts. WaitFor lets the tests wait for these tasks. Folder keeps one handle open
// for all steps, and as the listing's place belongs to that handle, a step often goes on where the
// last one stopped.
enum Flag : uint8_t { kRestart = 1, kSingle = 2, kResume = 4 };

struct Step {
  uint8_t flags;
  std::u16string text;  // the mask, or the name to go on behind
  uint32_t skip;
  uint32_t layout;
  uint32_t room;
  std::string expected;  // names, folders with a slash
  int status = 0;
};

// Where things lie in an entry of that number, in bytes from its start. An attributes of 0 means
// that the layout has none, so its folders get no slash.
struct Layout {
  uint32_t number, name, name_bytes, attributes;
};
constexpr Layout kLayouts[] = {{1, 64, 60, 56}, {2, 68, 60, 56},   {3, 94, 60, 56},
                               {12, 12, 8, 0},  {37, 104, 60, 56}, {38, 80, 60, 56}};

// Copied out, so the address needn't be aligned.
uint32_t Number(const uint8_t* at) {
  uint32_t number;
  std::memcpy(&number, at, sizeof number);
  return number;
}

std::string Describe(uint32_t number, const uint8_t* entry) {
  const Layout& layout = *std::ranges::find(kLayouts, number, &Layout::number);
  std::string text;
  // Each entry starts with the distance to the next, and 0 marks the last. The 1 only lets the
  // loop begin.
  for (uint32_t next = 1; next != 0; entry += next) {
    next = Number(entry);
    // The length is in bytes, two for each character: 18 for "long name". Just the lower byte is
    // taken, which is enough for these names.
    for (uint32_t i = 0; i < Number(entry + layout.name_bytes); i += 2)
      text += static_cast<char>(entry[layout.name + i]);
    if (layout.attributes != 0 && entry[layout.attributes] == FileAttributeBit::kDirectory) text += '/';
    text += ' ';
  }
  return text;
}

// The task keeps the pointers to the step and the string, so both have to live until it is done;
// the tests wait for it within the same expression.
Task<int> List(HandlePtr handle, const Step* step, std::string* found) {
  Request request(RequestType::kDirectory);
  request.Set(Field::kVersion, Request::kVersion);
  request.Set(8, handle->record);
  request.Set(16, step->skip);
  request.Set(20, step->layout);
  request.Set(24, step->flags);
  request.Set(56, uint16_t{4});
  request.Set(Field::kBytes, step->room);
  request.SetMoreBuffer(step->text.data(), step->text.size() * 2);
  int status = co_await handle->volume->channel->Send(request);
  // After a failure there is no answer to read, and the string stays empty. That also keeps the
  // unknown layout 4 away from Describe.
  if (status == 0) *found = Describe(step->layout, request.GetPointer(Field::kBuffer));
  co_return status;
}

template <typename Result>
Result WaitFor(Task<Result> work) {
  auto call = std::make_shared<BlockingCall<Result>>();
  Start(std::move(work), call);
  return call->Wait();
}

// Holds \d with the folder bb and the given files in it. The handle is opened without a
// VolumeFile, because List needs its record and its channel.
struct Folder : Mounted {
  HandlePtr handle;

  explicit Folder(std::initializer_list<std::u16string> names) {
    Mount();
    // Once more without reparse points, so that nothing asks for their tags.
    REQUIRE(volume.Call(TARN_Method_UnmountMedia, {1}) == 0);
    TarnConnect_TARN_Set(volume.Object(), TARN_Property_UseReparsePoints, 0, 0, 0);
    REQUIRE(volume.Call(TARN_Method_MountMedia, {0}) == 0);
    REQUIRE(client.Connect(u"Q:") == 0);
    VolumeFile file;
    for (std::u16string path : {u"\\d", u"\\d\\bb"})
      REQUIRE(client.Open(At(path, CreateDisposition::kCreate, CreateOption::kDirectory), &file) == 0);
    for (const std::u16string& name : names)
      REQUIRE(client.Open(At(u"\\d\\" + name, CreateDisposition::kCreate), &file) == 0);
    auto opened =
        WaitFor(Open(client.volume(), At(u"\\d", CreateDisposition::kOpen, CreateOption::kDirectory)));
    REQUIRE(opened.error == 0);
    handle = opened.value;
  }
  // Runs before Mounted is taken down, so the volume is still there for the closing.
  ~Folder() { WaitFor(Close(handle)); }
};

}  // namespace

TEST_CASE("a listing goes on wherever the driver wants it to") {
  constexpr int kMore = SystemError::kMoreData, kEnd = SystemError::kNoMoreFiles;
  // Names start at 104 in layout 37, so the tight room leaves 8 bytes and the one with 2 more
  // leaves 10, both short of the 18 for "long name".
  constexpr uint32_t kRoom = 4096, kTight = 104 + 8;
  const Step steps[] = {
      {kRestart, u"*", 0, 1, kRoom, "./ ../ a bb/ long name "},
      {kRestart, u"*", 0, 2, kRoom, "./ ../ a bb/ long name "},
      {kRestart, u"*", 0, 3, kRoom, "./ ../ a bb/ long name "},
      {kRestart, u"*", 0, 38, kRoom, "./ ../ a bb/ long name "},
      {0, u"", 0, 38, kRoom, "", kEnd},
      {0, u"", 0, 38, kRoom, "", kEnd},
      {kRestart | kSingle, u"*", 0, 37, kRoom, "./ "},
      {kSingle, u"", 0, 37, kRoom, "../ "},
      {kSingle, u"", 0, 37, kRoom, "a "},
      {0, u"", 0, 37, kRoom, "bb/ long name "},
      // A name waits until there is room for it.
      {kRestart, u"l*", 0, 37, kTight, "", kMore},
      {0, u"", 0, 37, kTight + 2, "", kMore},
      {0, u"", 0, 37, kRoom, "long name "},
      // On from a name, among those of the last answer or not.
      {kRestart, u"*", 0, 37, kRoom, "./ ../ a bb/ long name "},
      {kResume, u"..", 0, 37, kRoom, "a bb/ long name "},
      {kResume, u"a", 1, 37, kRoom, "long name "},
      {kResume, u"long name", 0, 37, kRoom, "", kEnd},
      {kRestart, u"*", 0, 12, kRoom, ". .. a bb long name "},
      {kResume, u".", 0, 37, kRoom, "../ a bb/ long name "},
      {kResume, u"long name", 0, 1, kRoom, "", kEnd},
      {kRestart, u"none", 0, 37, kRoom, "", SystemError::kFileNotFound},
      {kRestart, u"*", 0, 4, kRoom, "", SystemError::kInvalidParameter},
  };
  Folder folder({u"a", u"long name"});
  folder.on_event = [&](int32_t id, Event& event) {  // answers no more than it is asked for
    if (id != TARN_Event_EnumerateDirectory) return false;
    folder.files.Handle(id, event);
    // Clears a value that wasn't asked for, so a driver that uses it without asking gets a wrong
    // answer.
    if (!(event.Int(4) & 0x10)) event.Int64(15) = 0;
    return true;
  };
  for (const Step& step : steps) {
    CAPTURE(&step - steps);
    std::string found;
    CHECK(WaitFor(List(folder.handle, &step, &found)) == step.status);
    CHECK(found == step.expected);
  }
}

TEST_CASE("a listing is closed when it fails at its first entry") {
  Folder folder({});
  int64_t wanted = 0, closed = 0;
  folder.on_event = [&](int32_t id, Event& event) {
    if (id == TARN_Event_CloseDirectoryEnumeration) closed = event.Int(2);
    if (id != TARN_Event_EnumerateDirectory) return id == TARN_Event_CloseDirectoryEnumeration;
    wanted = event.Int(4);
    // Set although the event fails: the driver has to give this 77 back when it closes the
    // listing.
    event.Set(21, 77);
    event.Answer(SystemError::kAccessDenied);
    return true;
  };
  const Step step = {kRestart, u"a*", 0, 37, 4096, ""};
  std::string found;
  CHECK(WaitFor(List(folder.handle, &step, &found)) == SystemError::kAccessDenied);
  CHECK(closed == 77);
  CHECK(wanted == 0x7C);
}
