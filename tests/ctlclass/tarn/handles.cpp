// What the application hears of a file while programs open, rename, close and delete it.
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <stdexcept>

#include "mounted.h"
#include "platform/errors.h"

using namespace tarn::platform::driver;
using tarn::platform::SystemError;

namespace {

// Records which create, open, cleanup, close, delete and rename events reach the application, as
// one string in the order they came, and compares it with the expected one. Listener mounts a
// volume and notes the events through kWords; some tests wrap or replace its handler to refuse an
// open, route it elsewhere or look into an event. A handler that returns true has answered the
// event itself, and false leaves the answer to others. The last two tests use Mounted directly and
// look at error codes and file names instead of words.
struct Word {
  int32_t id;
  const char* text;
};
constexpr Word kWords[] = {
    {TARN_Event_CreateFile, "create "},   {TARN_Event_OpenFile, "open "},
    {TARN_Event_CleanupFile, "cleanup "}, {TARN_Event_CloseFile, "close "},
    {TARN_Event_DeleteFile, "delete "},   {TARN_Event_RenameOrMoveFile, "rename "},
};

// Events that aren't in kWords leave no word. The handler holds the address of this object, so a
// Listener has to stay where it was made.
struct Listener : Mounted {
  std::string heard;

  Listener() {
    on_event = [this](int32_t id, Event& event) {
      for (const Word& word : kWords)
        if (word.id == id) heard += word.text;
      if (id == TARN_Event_CloseFile && event.Int(1) != 0) heard += "(to delete) ";
      return false;
    };
  }
  // The handle closes when the returned object goes, so a bare on.Open() opens the file and closes
  // it at once.
  VolumeFile Open(uint16_t disposition = CreateDisposition::kOpen, uint32_t options = 0) {
    VolumeFile file;
    REQUIRE(client.Open(At(u"\\a", disposition, options), &file) == 0);
    return file;
  }
};

}  // namespace

// Each case starts with one handle to a newly created file, which run gets as first. What run
// opens for itself is closed when it returns; first is closed after that, and only then is the
// string compared.
TEST_CASE("a file's first and last handle are told, or each") {
  struct {
    std::string title;
    bool tells_all;
    void (*run)(Listener& on, VolumeFile& first);
    std::string heard;
  } cases[] = {
      {"two handles", false, [](Listener& on, VolumeFile&) { on.Open(); }, "create cleanup close "},
      {"two handles, each told", true, [](Listener& on, VolumeFile&) { on.Open(); },
       "create open cleanup close cleanup close "},
      {"renamed", false,
       [](Listener& on, VolumeFile& first) {
         // This handle lives until run returns, so two are open during the rename. The application
         // still hears a single cleanup, close and open around it, and the last cleanup and close
         // when both handles are gone.
         VolumeFile second = on.Open();
         CHECK(first.Rename(u"\\b", false) == 0);
       },
       "create cleanup close rename open cleanup close "},
      {"renamed, each told", true,
       [](Listener& on, VolumeFile& first) {
         VolumeFile second = on.Open();
         CHECK(first.Rename(u"\\b", false) == 0);
       },
       "create open cleanup close cleanup close rename open open cleanup close cleanup close "},
      {"deleted", false, [](Listener&, VolumeFile& first) { CHECK(first.Delete() == 0); },
       "create cleanup close (to delete) delete "},
      {"closed early", false,
       [](Listener&, VolumeFile& first) {
         CHECK(first.CloseEarly() == 0);
         // The handle object is still there after closing early, but the file can't be changed
         // through it any more.
         CHECK(first.SetSize(1) == SystemError::kOperationAborted);
       },
       "create cleanup close "},
      {"deleted, then closed early", false,
       [](Listener&, VolumeFile& first) {
         CHECK(first.Delete() == 0);
         CHECK(first.CloseEarly() == 0);
       },
       "create cleanup close (to delete) delete "},
      {"deleted when the other handle was closed early", false,
       [](Listener& on, VolumeFile& first) {
         // With first closed early, second is the one whose end deletes the file; closing first
         // later adds no further cleanup or close.
         VolumeFile second = on.Open();
         CHECK(first.CloseEarly() == 0);
         CHECK(second.Delete() == 0);
       },
       "create cleanup close (to delete) delete "},
      {"to be deleted with its handle, which is closed early", false,
       [](Listener& on, VolumeFile& first) {
         // Closed and forgotten here, so that the handle opened below is the only one. The
         // file.Close() after run then adds nothing to the string.
         first.Close();
         on.heard.clear();
         CHECK(on.Open(CreateDisposition::kOpen, CreateOption::kDeleteOnClose).CloseEarly() == 0);
       },
       "open cleanup close (to delete) delete "},
  };
  for (auto& c : cases) {
    CAPTURE(c.title);
    Listener on;
    TarnConnect_TARN_Set(on.volume.Object(), TARN_Property_FireAllOpenCloseEvents, 0, c.tells_all, 0);
    on.Mount();
    VolumeFile file = on.Open(CreateDisposition::kCreate);
    c.run(on, file);
    file.Close();
    CHECK(on.heard == c.heard);
  }
}

TEST_CASE("what is open in a folder goes on under the new name when that is renamed") {
  for (bool stays_open : {false, true}) {
    CAPTURE(stays_open);
    Listener on;
    if (stays_open) {
      const char* setting = "FastRenameMove=True";
      REQUIRE(on.volume.Call(TARN_Method_Config, {Address(setting)}) == 0);
    }
    on.Mount();
    VolumeFile folder, file;
    REQUIRE(on.client.Open(At(u"\\old", CreateDisposition::kCreate, CreateOption::kDirectory), &folder) == 0);
    REQUIRE(on.client.Open(At(u"\\old\\file", CreateDisposition::kCreate), &file) == 0);
    std::string name;
    // The former handler is kept and called at the end of the new one, so the words are still
    // collected.
    auto listen = on.on_event.Get();
    on.on_event = [&](int32_t id, Event& event) {
      if (id == TARN_Event_SetFileSize) name = event.Text(TARN_SetFileSize_FileName);
      return listen(id, event);
    };
    on.heard.clear();
    CHECK(folder.Rename(u"\\new", false) == 0);
    // With the setting, both stay open and only the rename is told. Without it, folder and file
    // are each closed before the rename and opened again after it, hence two of everything.
    CHECK(on.heard == (stays_open ? "rename " : "cleanup close cleanup close rename open open "));
    CHECK(file.SetSize(3) == 0);
    // The file was opened under the old folder, yet the event for its handle has to name the new
    // place.
    CHECK(name == "\\new\\file");
    file.Close();
    CHECK(on.client.Open(At(u"\\new\\file", CreateDisposition::kOpen), &file) == 0);
    CHECK(file.size() == 3);
  }
}

TEST_CASE("a file that a rename could not open again is opened for the next program") {
  Listener on;
  on.Mount();
  VolumeFile first = on.Open(CreateDisposition::kCreate), second;
  auto listen = on.on_event.Get();
  on.on_event = [&](int32_t id, Event& event) {
    if (id == TARN_Event_OpenFile) event.Answer(SystemError::kSharingViolation);
    // The former handler runs first, so a refused open leaves its word too; returning true then
    // makes the refusal the answer.
    return listen(id, event) || id == TARN_Event_OpenFile;
  };
  CHECK(first.Rename(u"\\b", false) == 0);
  // The rename itself succeeded, but first has no open file behind it now, and its calls fail with
  // 811.
  CHECK(first.SetSize(1) == 811);
  CHECK(on.client.Open(At(u"\\b", CreateDisposition::kOpen), &second) == SystemError::kSharingViolation);
  on.on_event = listen;
  REQUIRE(on.client.Open(At(u"\\b", CreateDisposition::kOpen), &second) == 0);
  CHECK(second.SetSize(1) == 0);
  on.heard.clear();
  second.Close();
  // The handle that couldn't be opened again still counts, so the end of second tells nothing. The
  // close comes with the end of first, and without a cleanup.
  CHECK(on.heard.empty());
  first.Close();
  CHECK(on.heard == "close ");
}

TEST_CASE("a file is served while another handle leads to one of the machine") {
  const std::string real = "/tmp/tarn_routed_open_" + std::to_string(getpid());
  std::ofstream(real) << "real";
  Listener on;
  on.Mount();
  on.Open(CreateDisposition::kCreate);
  bool leads_away = true;
  on.on_event = [&](int32_t id, Event& event) {
    // The exchange is reached for open events alone, so others don't use it up. The first open is
    // routed, and later ones find leads_away false and go to the volume's own file.
    if (id != TARN_Event_OpenFile || !std::exchange(leads_away, false)) return false;
    CHECK(on.volume.Call(TARN_Method_RouteToFile, {Address(&event.Int64(6)), Address(real.c_str()), 0}) == 0);
    return true;
  };
  VolumeFile routed = on.Open();
  on.Open();
  CHECK(on.Open().SetSize(5) == 0);
  CHECK(on.Open().size() == 5);
  std::remove(real.c_str());
}

TEST_CASE("how a handler ends is what the program hears") {
  // An event error goes before the result code: 7 beside 5 gives 7. An event error of -1, an
  // exception with code 0 and one of a foreign type all end as kInternalError, so no failure is
  // heard as success.
  struct {
    int event_error;
    int result_code;
    std::function<void()> fail;
    int expected;
  } cases[] = {
      {0, 5, nullptr, 5},
      {7, 5, nullptr, 7},
      {-1, 5, nullptr, SystemError::kInternalError},
      {0, 0, [] { throw new ETarnConnectError(5); }, 5},
      {0, 0, [] { throw new ETarnConnectError(0); }, SystemError::kInternalError},
      {0, 0, [] { throw std::runtime_error("lost"); }, SystemError::kInternalError},
  };
  // Declared after the cases, so it is destroyed before them; its handler refers to the current
  // one.
  Mounted mounted;
  mounted.Mount();
  for (auto& c : cases) {
    CAPTURE(c.expected);
    mounted.on_event = [&](int32_t id, Event& event) {
      // Other events pass, so the volume that was mounted once serves every case.
      if (id != TARN_Event_GetVolumeSize) return false;
      if (c.fail) c.fail();
      if (c.event_error) TarnConnect_TARN_SetEventErrorAndCode(mounted.volume.Object(), c.event_error, "");
      event.Answer(c.result_code);
      return true;
    };
    ByteCount size;
    CHECK(mounted.client.GetSize(&size) == c.expected);
  }
}

TEST_CASE("questions about files that aren't open name them, also when events have no names") {
  Mounted mounted;
  std::atomic<int> questions{0}, links{0}, nameless{0};
  std::atomic<bool> is_open{false};
  mounted.on_event = [&](int32_t id, Event& event) {
    if (id == TARN_Event_OpenFile) is_open = true;
    if (id == TARN_Event_GetFileInfo) {
      // Adds one only when the open event has come; a question asked before it doesn't show that
      // the driver also asks afterwards.
      questions += is_open;
      nameless += *event.Text(TARN_GetFileInfo_FileName) == 0;
      event.Set(TARN_GetFileInfo_FileExists, 1);
      // This attribute makes the driver ask for the reparse point next, which is the second kind
      // of question counted.
      event.Int64(TARN_GetFileInfo_Attributes) = FileAttributeBit::kReparsePoint;
    }
    if (id == TARN_Event_GetReparsePoint) {
      ++links;
      nameless += *event.Text(TARN_GetReparsePoint_FileName) == 0;
      event.Set(TARN_GetReparsePoint_BufferLength, 0);
    }
    return id == TARN_Event_OpenFile || id == TARN_Event_CloseFile || id == TARN_Event_GetFileInfo ||
           id == TARN_Event_GetReparsePoint;
  };
  TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_UseReparsePoints, 0, 1, 0);
  for (const char* setting : {"UpdateFileMetadataOnOpen=True", "OmitEventFilenames=True"})
    CHECK(mounted.volume.Call(TARN_Method_Config, {Address(setting)}) == 0);
  mounted.Mount();
  VolumeFile file;
  CHECK(mounted.client.Open(At(u"\\a", CreateDisposition::kOpen), &file) == 0);
  CHECK(questions > 0);
  CHECK(links > 0);
  // The two checks above keep this one from passing merely because nothing was asked.
  CHECK(nameless == 0);
}
