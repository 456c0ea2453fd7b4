#include <doctest/doctest.h>

#include <string>

#include "ctlclass/frame/event_string.h"
#include "netlib/base/files/exported_stream.h"
#include "tarnconnect.h"

using namespace tarn;

namespace {

void* Text(const void* text) {
  return const_cast<void*>(text);
}

std::string Narrow(EventString& record) {
  auto* text = static_cast<const char*>(
      TarnConnect_EvtStr(&record, TarnConnect_EvtStr_Get, nullptr, TarnConnect_Narrow));
  return text ? text : "(null)";
}

// A stream whose pending data can't be written.
class FailingStream : public ExportedStream {
 public:
  FailingStream(bool* destroyed, int close_code) : destroyed_(destroyed), close_code_(close_code) {}
  ~FailingStream() override { *destroyed_ = true; }
  int Read(void*, int32_t, int32_t* read) override { return *read = 0, 0; }
  int Write(const void*, int32_t count, int32_t* written) override { return *written = count, 0; }
  int Seek(int64_t offset, int origin, int64_t* position) override {
    position_ = offset + (origin == SeekOrigin::kEnd ? 100 : origin == SeekOrigin::kCurrent ? position_ : 0);
    return *position = position_, 0;
  }
  int Flush() override { return 0; }
  void Close() override { code_ = close_code_; }
  bool Can(StreamAbility ability) const override { return ability == StreamAbility::kWrite; }
  int SetLength(int64_t) override { return 0; }
  const char* GetLastErrorText() const override { return "text"; }
  int GetLastErrorCode() const override { return code_; }
  int SetLastError(int code) override { return code_ = code; }

 private:
  bool* destroyed_;
  int close_code_;
  int code_ = 0;
  int64_t position_ = 7;
};

}  // namespace

TEST_CASE("an event's text is read and replaced in both encodings") {
  EventString record(65001);
  CHECK(Narrow(record) == "(null)");
  TarnConnect_EvtStr(&record, TarnConnect_EvtStr_SetByCopy,
                     Text(u"\xDC"
                          u"bung"),
                     TarnConnect_Wide);
  CHECK(Narrow(record) ==
        "\xC3\x9C"
        "bung");

  // A handler that drops a prefix hands back a part of what it got.
  char* text =
      static_cast<char*>(TarnConnect_EvtStr(&record, TarnConnect_EvtStr_Get, nullptr, TarnConnect_Narrow));
  TarnConnect_EvtStr(&record, TarnConnect_EvtStr_SetByCopy, text + 2, TarnConnect_Narrow);
  CHECK(Narrow(record) == "bung");
  text = static_cast<char*>(TarnConnect_EvtStr(&record, TarnConnect_EvtStr_Get, nullptr, TarnConnect_Narrow));
  TarnConnect_EvtStr(&record, TarnConnect_EvtStr_SetByReference, text + 1, TarnConnect_Narrow);
  CHECK(Narrow(record) == "ung");

  char passing[] = "here";
  TarnConnect_EvtStr(&record, TarnConnect_EvtStr_SetByReference, passing, TarnConnect_Narrow);
  TarnConnect_EvtStr(&record, TarnConnect_EvtStr_SetByCopy, Text("here"), TarnConnect_Narrow);
  passing[0] = 'x';
  CHECK(Narrow(record) == "here");

  TarnConnect_EvtStr(&record, TarnConnect_EvtStr_SetByReference, Text("\xFF"), TarnConnect_Narrow);
  CHECK(TarnConnect_EvtStr(&record, TarnConnect_EvtStr_Get, nullptr, TarnConnect_Wide) == nullptr);
  CHECK(record.ConversionError() == 1113);
  CHECK(TarnConnect_EvtStr(nullptr, TarnConnect_EvtStr_Get, nullptr, TarnConnect_Wide) == nullptr);
}

TEST_CASE("closing a stream tells of data that was lost, and frees it in any event") {
  struct {
    int close_code, expected;
  } cases[] = {{0, 0}, {112, 112}, {-29, 0}, {6, 0}};
  for (auto& c : cases) {
    CAPTURE(c.close_code);
    bool destroyed = false;
    CHECK(TarnConnect_Stream(new FailingStream(&destroyed, c.close_code), TarnConnect_Stream_Close, nullptr,
                             nullptr) == c.expected);
    CHECK(destroyed);
  }
}

TEST_CASE("stream operations reach the stream") {
  bool destroyed = false;
  FailingStream stream(&destroyed, 0);
  int64_t length = 0, position = 3, values[] = {reinterpret_cast<intptr_t>(&position), SeekOrigin::kCurrent};
  CHECK(TarnConnect_Stream(&stream, TarnConnect_Stream_Length, nullptr, &length) == 0);
  CHECK(length == 100);
  CHECK(TarnConnect_Stream(&stream, TarnConnect_Stream_Seek, values, &length) == 0);
  CHECK(length == 10);
  uint8_t can = 9;
  values[0] = 0;
  CHECK(TarnConnect_Stream(&stream, TarnConnect_Stream_Can, values, &can) == 0);
  CHECK(can == 0);
  int32_t code = 0;
  CHECK(TarnConnect_Stream(nullptr, TarnConnect_Stream_LastErrorCode, nullptr, &code) == 0);
  CHECK(code == -1);
  CHECK(TarnConnect_Stream(nullptr, TarnConnect_Stream_Read, nullptr, nullptr) == -1);
}
