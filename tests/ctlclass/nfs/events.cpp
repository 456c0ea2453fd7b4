// The server's questions as the application gets them, and what its answers become.
#include <doctest/doctest.h>

#include <functional>
#include <memory>
#include <string>

#include "ctlclass/nfs/nfs.h"

using namespace tarn;

namespace {

struct Application {
  std::function<int(int32_t id, int32_t count, int64_t* values, int32_t* lengths)> answer;
  std::unique_ptr<NFS> nfs;

  explicit Application(int32_t options = 0, const char* code_page = "CodePage=65001") {
    nfs = std::make_unique<NFS>(ObjectOptions{&OnEvent, event::AddressOf(this), options});
    const char* text;
    REQUIRE(nfs->Core().ConfigText(code_page, &text) == 0);
  }
  NfsEvents& Events() { return nfs->Core().Events(); }

  static int32_t OnEvent(int64_t user_data, int32_t id, int32_t count, int64_t* values, int32_t* lengths) {
    auto& self = *reinterpret_cast<Application*>(user_data);
    return self.answer ? self.answer(id, count, values, lengths) : 0;
  }
};

template <typename T = const char>
T* At(int64_t value) {
  return reinterpret_cast<T*>(static_cast<intptr_t>(value));
}

const std::string kPath = "/\xC3\xBC";

}  // namespace

TEST_CASE("each event has its number, its slots and its path, in both forms of texts") {
  NfsSubject file{3, kPath, 77};
  NfsReadBuffer buffer;
  NfsFileInfo info;
  uint32_t access = 1;
  int64_t range = 5;
  int32_t count = 4;
  struct {
    int32_t id, count, path, context;
    std::function<uint32_t(NfsEvents&)> raise;
  } cases[] = {
      {NFS_Event_Access, 5, 1, -1, [&](NfsEvents& e) { return e.FireAccess(file, &access, &access); }},
      {NFS_Event_Chmod, 5, 1, 2, [&](NfsEvents& e) { return e.FireChmod(file, 0600); }},
      {NFS_Event_Chown, 6, 1, 2, [&](NfsEvents& e) { return e.FireChown(file, "a", "b"); }},
      {NFS_Event_Close, 4, 1, 2, [&](NfsEvents& e) { return e.FireClose(file); }},
      {NFS_Event_Commit, 6, 1, 2, [&](NfsEvents& e) { return e.FireCommit(file, 1, 2); }},
      {NFS_Event_CreateLink, 7, 1, 5, [&](NfsEvents& e) { return e.FireCreateLink(file, "n", "to", false); }},
      {NFS_Event_GetAttr, 14, 1, 2, [&](NfsEvents& e) { return e.FireGetAttr(file, &info); }},
      {NFS_Event_Lock, 8, 1, 2, [&](NfsEvents& e) { return e.FireLock(file, 1, &range, &range, false); }},
      {NFS_Event_Lookup, 4, 2, -1, [&](NfsEvents& e) { return e.FireLookup(3, "n", kPath); }},
      {NFS_Event_MkDir, 3, 1, -1, [&](NfsEvents& e) { return e.FireMkDir(file); }},
      {NFS_Event_Open, 8, 1, 6, [&](NfsEvents& e) { return e.FireOpen(file, 3, 0, 1); }},
      {NFS_Event_Read, 8, 1, 2, [&](NfsEvents& e) { return e.FireRead(file, &buffer); }},
      {NFS_Event_ReadDir, 5, 2, 1, [&](NfsEvents& e) { return e.FireReadDir(file, 0); }},
      {NFS_Event_ReadLink, 8, 1, 2, [&](NfsEvents& e) { return e.FireReadLink(file, &buffer); }},
      {NFS_Event_Rename, 4, 2, -1, [&](NfsEvents& e) { return e.FireRename(3, "/o", kPath); }},
      {NFS_Event_RmDir, 3, 1, -1, [&](NfsEvents& e) { return e.FireRmDir(file); }},
      {NFS_Event_Truncate, 5, 1, 2, [&](NfsEvents& e) { return e.FireTruncate(file, 9); }},
      {NFS_Event_Unlink, 3, 1, -1, [&](NfsEvents& e) { return e.FireUnlink(file); }},
      {NFS_Event_Unlock, 7, 1, 2, [&](NfsEvents& e) { return e.FireUnlock(file, 1, 2, 3); }},
      {NFS_Event_UTime, 6, 1, 2, [&](NfsEvents& e) { return e.FireUTime(file, 1, 2); }},
      {NFS_Event_Write, 8, 1, 2, [&](NfsEvents& e) { return e.FireWrite(file, 1, {}, &count, &count); }},
  };
  for (int32_t options : {0, int32_t{TarnConnect_Utf16Events}}) {
    Application application(options);
    for (auto& c : cases) {
      CAPTURE(options);
      CAPTURE(c.id);
      int times = 0;
      application.answer = [&](int32_t id, int32_t slots, int64_t* v, int32_t*) {
        ++times;
        CHECK(id == c.id);
        CHECK(slots == c.count);
        if (options)
          CHECK(std::u16string(At<const char16_t>(v[c.path])) == u"/\u00FC");
        else
          CHECK(std::string(At<>(v[c.path])) == kPath);
        if (c.context > 0) CHECK(v[c.context] == 77);
        CHECK(v[slots - 1] == 0);
        v[slots - 1] = 13;
        return 0;
      };
      CHECK(c.raise(application.Events()) == 13);
      CHECK(times == 1);
    }
  }
}

TEST_CASE("answers come back through their slots") {
  Application application;
  application.answer = [](int32_t, int32_t, int64_t* v, int32_t*) {
    CHECK(std::string(static_cast<char*>(TarnConnect_EvtStr(
              At<void>(v[NFS_GetAttr_User]), TarnConnect_EvtStr_Get, nullptr, TarnConnect_Narrow))) == "old");
    *At<int64_t>(v[NFS_GetAttr_Size]) = 1'000'000'000'000;
    v[NFS_GetAttr_Mode] = 0x81A4;
    char16_t user[] = u"J\u00FCrgen";
    TarnConnect_EvtStr(At<void>(v[NFS_GetAttr_User]), TarnConnect_EvtStr_SetByCopy, user, TarnConnect_Wide);
    return 0;
  };
  NfsFileInfo info;
  info.user = "old";
  info.handle = "ab12";
  CHECK(application.Events().FireGetAttr({1, kPath, 0}, &info) == 0);
  CHECK(info.size == 1'000'000'000'000);
  CHECK(info.mode == 0x81A4);
  CHECK(info.user == "J\xC3\xBCrgen");
  CHECK(info.handle == "ab12");

  NfsSubject file{1, kPath, 5};
  application.answer = [](int32_t, int32_t, int64_t* v, int32_t*) { return v[NFS_Open_FileContext] = 6, 0; };
  CHECK(application.Events().FireOpen(file, 1, 0, 0) == 0);
  CHECK(file.context == 6);
}

TEST_CASE("a handler that fails, throws or can't be given the name is no success") {
  constexpr uint32_t kServerFault = 10006;
  std::string reported;
  auto reports = [&](int32_t id, int64_t* v) {
    if (id == NFS_Event_Error) reported = At<>(v[NFS_Error_Description]);
    return id == NFS_Event_Error;
  };
  Application application;
  application.answer = [&](int32_t id, int32_t, int64_t* v, int32_t*) { return reports(id, v) ? 0 : 5; };
  CHECK(application.Events().FireMkDir({1, "/x", 0}) == kServerFault);
  CHECK(reported == "An unhandled error occurred in the MkDir event handler");

  application.answer = [&](int32_t id, int32_t, int64_t* v, int32_t*) -> int {
    if (reports(id, v)) return 0;
    v[NFS_MkDir_Result] = 28;
    return 5;
  };
  CHECK(application.Events().FireMkDir({1, "/x", 0}) == 28);
  application.answer = [](int32_t, int32_t, int64_t*, int32_t*) -> int { throw new ETarnConnectError(5); };
  CHECK(application.Events().FireMkDir({1, "/x", 0}) == kServerFault);

  // The code page has no such character: as "?" it would be another file.
  Application western(0, "CodePage=1252");
  int times = 0;
  western.answer = [&](int32_t id, int32_t, int64_t* v, int32_t*) { return times += !reports(id, v), 0; };
  CHECK(western.Events().FireUnlink({1, "/\xE6\x97\xA5", 0}) == kServerFault);
  CHECK(times == 0);
  CHECK(western.Events().FireUnlink({1, kPath, 0}) == 0);
  CHECK(times == 1);
}
