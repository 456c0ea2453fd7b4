/*
 * Tests the listing of a folder through the driver's requests, with an application that lives in
 * the test. A request for entries makes the application's ReadDir event run, and its handler hands
 * the names back one by one through the FillDir method while the event lasts. The driver's side
 * then takes one match per request and carries the context number from each request into the next,
 * so that a listing is read once and continued. Closing the enumeration ends it.
 */
#include <doctest/doctest.h>

#include "ctlclass/fuse/application.h"
#include "ctlclass/fuse/fuse_listing.h"
#include "platform/errors.h"

using namespace tarn;
using platform::SystemError;

namespace {

// Lists what the test puts into `names` for the folder "/d".
struct Folder {
  FuseApplication application;
  std::vector<std::string> names = {".", "..", "a.txt", "b.doc", "c.txt", "\xC3\xBC.TXT"};
  // Counts the ReadDir events, which tells a listing that goes on from one that is read anew.
  int readings = 0;
  int32_t failure = 0;
  int64_t context = 0;

  Folder() {
    // Of single names only "/d/b.doc" exists; a GetAttr for another path is answered with -2.
    // ReadDir is expected for "/d" alone.
    application.answer = [this](int32_t id, int64_t* v) {
      if (id == FUSE_Event_GetAttr) v[11] = std::string(At(v[0])) == "/d/b.doc" ? 0 : -2;
      if (id != FUSE_Event_ReadDir) return 0;
      CHECK(std::string(At(v[0])) == "/d");
      ++readings;
      v[2] = failure;
      // The size is raised before each call, so every name has a size of its own: 1 for ".", 3 for
      // "a.txt".
      for (int64_t size = 0; const std::string& name : names) {
        ++size;
        int64_t zero = 0;
        CHECK(application.Do(FUSE_Method_FillDir,
                             {v[1], event::AddressOf(name.c_str()), event::AddressOf(&size), 0x81A4, 0, 0, 1,
                              event::AddressOf(&size), event::AddressOf(&zero), event::AddressOf(&zero),
                              event::AddressOf(&zero)}) == 0);
      }
      return 0;
    };
  }
  ~Folder() {
    int32_t result = 0;
    TarnEventFile directory = {u"\\d"};
    application.Requests().FireCloseDirectoryEnumeration(&directory, context, &result);
  }

  // The next name, "" at the end, or the error's number.
  std::string Next(const char16_t* mask, bool restart = false) {
    // One unit more than the capacity of 15 given below.
    char16_t name[16] = {};
    TarnEvents::Information found;
    found.name = {name, 15, 0};
    TarnEvents::Enumeration enumeration = {mask, 0, restart, 0, context};
    TarnEventFile directory = {u"\\d"};
    int32_t result = 0;
    application.Requests().FireEnumerateDirectory(&directory, &enumeration, &found, &result);
    // Taken over before the result is looked at, so that a test can see what a failed request
    // leaves in it.
    context = enumeration.context;
    if (result != 0) return std::to_string(result);
    // Each UTF-16 unit is cut to one char, so only ASCII names come back whole.
    return found.exists ? std::string(name, name + found.name.length) : "";
  }
  // Only the first request restarts; the others go on with the context, so one call costs one
  // reading at most.
  std::string All(const char16_t* mask) {
    std::string all;
    for (std::string name = Next(mask, true); !name.empty(); name = Next(mask)) all += name + " ";
    return all;
  }
};

}  // namespace

TEST_CASE("a listing goes on past names that its mask leaves out") {
  Folder folder;
  // Takes off the name with the umlaut, which Next couldn't return as UTF-8.
  folder.names.pop_back();
  CHECK(folder.All(u"*") == "a.txt b.doc c.txt ");
  CHECK(folder.All(u"*.TXT") == "a.txt c.txt ");
  CHECK(folder.All(u"x*") == "");
  // One reading for each of the three masks, however many names were asked for.
  CHECK(folder.readings == 3);
  folder.names = {"new"};
  CHECK(folder.Next(u"*") == "");  // the old listing, at its end
  CHECK(folder.Next(u"*", true) == "new");
}

TEST_CASE("one name is looked up, not listed") {
  Folder folder;
  CHECK(folder.All(u"b.doc") == "b.doc ");
  CHECK(folder.All(u"none") == "");
  // Both masks are plain names, so GetAttr answers them and ReadDir isn't raised.
  CHECK(folder.readings == 0);
}

TEST_CASE("a listing that fails reports it and can be tried again") {
  Folder folder;
  folder.failure = -13;
  CHECK(folder.Next(u"*") == std::to_string(SystemError::kAccessDenied));
  // No context is kept from the failure, so the next request needs no restart to read the folder
  // again.
  CHECK(folder.context == 0);
  folder.failure = 0;
  CHECK(folder.Next(u"*") == "a.txt");
  CHECK(folder.Next(u"a:b", true) == std::to_string(SystemError::kInvalidName));
}

TEST_CASE("a folder is empty when it was read and holds nothing") {
  // The last case fails with -5: the folder then counts as not empty, and the request itself still
  // succeeds.
  struct {
    std::vector<std::string> names;
    int32_t failure;
    int32_t is_empty;
  } cases[] = {{{".", ".."}, 0, 1}, {{"a"}, 0, 0}, {{}, -5, 0}};
  for (auto& c : cases) {
    CAPTURE(c.failure);
    Folder folder;
    folder.names = c.names;
    folder.failure = c.failure;
    TarnEventFile directory = {u"\\d"};
    int32_t is_empty = -1, result = -1;
    folder.application.Requests().FireIsDirectoryEmpty(&directory, &is_empty, &result);
    CHECK(is_empty == c.is_empty);
    CHECK(result == 0);
  }
}

TEST_CASE("nothing is added to a listing whose event has ended") {
  Folder folder;
  int64_t kept = 0;
  // A copy, because the new handler calls it: going through the application's member would make it
  // call itself.
  const auto answer = folder.application.answer;
  folder.application.answer = [&](int32_t id, int64_t* v) {
    if (id == FUSE_Event_ReadDir) kept = *reinterpret_cast<int64_t*>(v[1]);
    return answer(id, v);
  };
  CHECK(folder.Next(u"*") == "a.txt");
  int64_t zero = 0;
  const int64_t a = event::AddressOf("a"), none = event::AddressOf(&zero);
  CHECK(folder.application.Do(FUSE_Method_FillDir, {event::AddressOf(&kept), a, none, 0x81A4, 0, 0, 1, none,
                                                    none, none, none}) == 22);
}

TEST_CASE("entries are added with their attributes or looked up") {
  Folder folder;
  FuseOperations& operations = folder.application.Object().Core().Operations();
  FuseEnumContext context = {operations, u"/d", {}};
  FuseStat stat;
  stat.size = 7;
  // Without a context the entry is refused. With attributes it is added as it is; without them its
  // path is looked up, so "b.doc" gets in and "c" returns the lookup's -2 and adds nothing.
  CHECK(FuseFillDirEntry(nullptr, u"a", &stat) == 1);
  CHECK(FuseFillDirEntry(&context, u"a", &stat) == 0);
  CHECK(FuseFillDirEntry(&context, u"b.doc", nullptr) == 0);
  CHECK(FuseFillDirEntry(&context, u"c", nullptr) == -2);
  REQUIRE(context.entries.size() == 2);
  CHECK(context.entries[0].stat.size == 7);
  CHECK(context.entries[1].stat.link_count == 1);
  CHECK(folder.application.Do(FUSE_Method_FillDir, std::vector<int64_t>(11)) == 22);
}
