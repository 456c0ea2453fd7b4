#include <doctest/doctest.h>

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "ctlclass/cache/tarn_cache.h"
#include "ctlclass/fuse/fuse.h"
#include "ctlclass/nfs/nfs.h"
#include "ctlclass/tarn/tarn.h"

using namespace tarn;

namespace {

constexpr char16_t kName[] =
    u"\\\xDC"
    u"bung";

// An application that notes its events and answers each with the test's function.
struct Application {
  struct Event {
    int32_t id;
    int32_t count;
  };
  std::vector<Event> events;
  std::function<int(int32_t id, int64_t* values, int32_t* lengths)> answer;

  static int32_t OnEvent(int64_t user_data, int32_t id, int32_t count, int64_t* values, int32_t* lengths) {
    auto& self = *reinterpret_cast<Application*>(user_data);
    self.events.push_back({id, count});
    return self.answer ? self.answer(id, values, lengths) : 0;
  }

  ObjectOptions Options(int32_t options = 0) { return {&OnEvent, event::AddressOf(this), options}; }
};

template <typename Object>
std::unique_ptr<Object> Make(const ObjectOptions& options) {
  auto object = std::make_unique<Object>(options);
  const char* answer;
  REQUIRE(object->Core().ConfigText("CodePage=65001", &answer) == 0);
  return object;
}

template <typename T>
T* Pointer(int64_t value) {
  return reinterpret_cast<T*>(value);
}

}  // namespace

TEST_CASE("a name that the code page lacks doesn't become another one for the application") {
  constexpr int kWestern = 1252, kUtf8 = 65001;
  const char16_t western[] = u"\\\xDC", russian[] = u"\\\x43F\x43B";
  const struct {
    const char16_t* name;
    int code_page;
    bool is_told;
  } cases[] = {{western, kWestern, true}, {russian, kWestern, false}, {russian, kUtf8, true}};
  for (const auto& c : cases) {
    int64_t value = 0;
    int32_t length = 0;
    event::Text text(c.name);
    CHECK((text.Pack({false, c.code_page}, {value, length}) == 0) == c.is_told);
  }
}

TEST_CASE("a read travels to the application and back") {
  for (int32_t options : {0, int32_t{TarnConnect_Utf16Events}}) {
    CAPTURE(options);
    Application application;
    application.answer = [&](int32_t id, int64_t* v, int32_t*) {
      CHECK(id == 40);
      if (options)
        CHECK(std::u16string(Pointer<char16_t>(v[0])) ==
              u"\\\xDC"
              u"bung");
      else
        CHECK(std::string(Pointer<char>(v[0])) ==
              "\\\xC3\x9C"
              "bung");
      CHECK(*Pointer<int64_t>(v[1]) == int64_t{5} << 32);
      std::memcpy(Pointer<char>(v[2]), "data", 4);
      CHECK(*Pointer<int64_t>(v[3]) == 16);
      *Pointer<int64_t>(v[4]) = 4;
      CHECK(v[6] == 11);
      v[6] = 12;
      v[7] = -13;
      v[8] = 38;
      return 0;
    };
    auto tarn = Make<Tarn>(application.Options(options));
    char buffer[16] = {};
    int64_t read = 0;
    int32_t result = 0;
    TarnEventFile file = {kName, 0, 99, 11, 0};
    tarn->Core().Events().FireReadFile(&file, int64_t{5} << 32, buffer, 16, &read, &result);
    CHECK(std::string(buffer) == "data");
    CHECK(read == 4);
    CHECK(file.file_context == 12);
    CHECK(file.handle_context == -13);
    CHECK(result == 38);
    CHECK(application.events.size() == 1);
    CHECK(application.events[0].count == 9);
  }
}

TEST_CASE("a text that the application writes keeps to its buffer") {
  struct {
    int32_t options;
    const void* written;  // null: the handler leaves everything alone
    int32_t length;
    const char16_t* expected;
  } cases[] = {
      {0, "D\xC3\xA4ta", 5, u"D\xE4ta"},
      {0, "\xC3\xA4\xC3\xA4\xC3\xA4\xC3\xA4\xC3\xA4", 10, u"\xE4\xE4\xE4\xE4"},
      {0, nullptr, 0, u""},
      {0, "", 0, u""},
      {0, "x", -5, u""},
      {1, u"D\xE4ta", 4, u"D\xE4ta"},
      {1, u"ab", 900, u"ab"},
      {1, nullptr, 0, u"old"},
      {1, u"ab", -1, u""},
  };
  for (size_t row = 0; row < std::size(cases); ++row) {
    auto& c = cases[row];
    CAPTURE(row);
    Application application;
    application.answer = [&](int32_t, int64_t* v, int32_t* lengths) {
      if (c.options)
        CHECK(std::u16string(Pointer<char16_t>(v[0])) == u"old");
      else
        CHECK(std::string(Pointer<char>(v[0])) == "old");
      if (c.written == nullptr) return 0;
      size_t size = c.options ? 2 * (std::u16string(static_cast<const char16_t*>(c.written)).size() + 1)
                              : std::strlen(static_cast<const char*>(c.written)) + 1;
      if (c.options) size = std::min<size_t>(size, 8);
      std::memcpy(Pointer<char>(v[0]), c.written, size);
      lengths[0] = c.length;
      return 0;
    };
    auto tarn = Make<Tarn>(application.Options(c.options));
    char16_t label[4] = u"old";
    int32_t result = 0;
    TarnEventText text = {label, 4, -1};
    tarn->Core().Events().FireGetVolumeLabel(&text, &result);
    CHECK(std::u16string(label, text.length) == c.expected);
  }
}

TEST_CASE("a failing handler is reported once") {
  struct {
    int32_t code;
    const char* described;  // by the handler itself
    size_t events;
    const char* text;
  } cases[] = {
      {0, nullptr, 1, ""},
      {5, nullptr, 2, "An unhandled error occurred in the ReadFile event handler"},
      {87, "Not today", 1, "Not today"},
  };
  for (auto& c : cases) {
    CAPTURE(c.code);
    Application application;
    auto tarn = Make<Tarn>(application.Options());
    std::string reported;
    application.answer = [&](int32_t id, int64_t* v, int32_t*) {
      if (id == TARN_Event_Error) {
        CHECK(v[0] == c.code);
        reported = Pointer<char>(v[1]);
        return 0;
      }
      if (c.described) tarn->Core().SetEventError(c.code, c.described);
      return c.code;
    };
    int64_t number = 0;
    int32_t result = 0;
    TarnEventFile file;
    tarn->Core().Events().FireReadFile(&file, 0, nullptr, 0, &number, &result);
    CHECK(application.events.size() == c.events);
    CHECK(tarn->Core().EventErrorCode() == c.code);
    CHECK(std::string(tarn->Core().EventErrorText()) == c.text);
    if (c.events == 2) CHECK(reported == c.text);
  }
}

TEST_CASE("a name that the code page cannot hold never reaches the application under another one") {
  Application application;
  auto tarn = Make<Tarn>(application.Options());
  int64_t number = 0;
  int32_t result = 0;
  TarnEventFile file = {u"\xD800", 0, 0, 0, 0};
  tarn->Core().Events().FireReadFile(&file, 0, nullptr, 0, &number, &result);
  REQUIRE(application.events.size() == 1);
  CHECK(application.events[0].id == TARN_Event_Error);
  CHECK(tarn->Core().EventErrorCode() == 434);
}

TEST_CASE("reports for people arrive whatever they hold") {
  Application application;
  std::string text;
  application.answer = [&](int32_t, int64_t* v, int32_t*) { return text = Pointer<char>(v[1]), 0; };
  auto cache = Make<TarnCache>(application.Options());
  cache->Core().Events().FireLog(1, u"lost: \xDC00");
  CHECK(text == "lost: \xEF\xBF\xBD");

  std::u16string wide;
  application.answer = [&](int32_t, int64_t* v, int32_t*) { return wide = Pointer<char16_t>(v[2]), 0; };
  auto nfs = Make<NFS>(application.Options(TarnConnect_Utf16Events));
  nfs->Core().Events().FireError(1, 5, "lost: \xFF");
  CHECK(wide == u"lost: \xFFFD");
}

TEST_CASE("an Error handler that fails raises nothing more") {
  Application application;
  application.answer = [](int32_t, int64_t*, int32_t*) { return 6; };
  auto fuse = Make<FUSE>(application.Options());
  fuse->Core().Events().FireError(5, "text");
  CHECK(application.events.size() == 1);
  CHECK(std::string(fuse->Core().EventErrorText()) ==
        "An unhandled error occurred in the Error event handler");
}

TEST_CASE("a platform request copies the texts that come back and lets the application free its own") {
  Application application;
  char text[] = "given";
  application.answer = [&](int32_t id, int64_t* v, int32_t* lengths) {
    CHECK(id == TarnConnect_Event_PlatformRequest);
    if (application.events.back().count == 2) {
      CHECK(v[0] == 2000);
      CHECK(v[1] == event::AddressOf(text));
      std::memset(text, 'x', 5);
      return 0;
    }
    CHECK(v[0] == 17);
    CHECK(lengths[1] == 2);
    Pointer<int64_t>(v[1])[1] = event::AddressOf(text);
    return 0;
  };
  auto tarn = Make<Tarn>(application.Options());
  int64_t values[] = {1, 0};
  int32_t lengths[] = {0, -1};
  tarn->Core().Events().FirePlatformRequest(17, 2, values, lengths);
  CHECK(application.events.size() == 2);
  CHECK(std::string(Pointer<char>(values[1])) == "given");
}
