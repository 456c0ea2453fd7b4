/*
 * Feeds a MessageReceiver the lines of a server's reply and compares what it tells its client, in
 * order, with one expected string. The client ends each note with |, so a call missing, doubled or
 * out of place shows. ExpectMessage switches the receiver from status lines to message lines, and
 * a lone dot switches it back unless keeps_lone_dot is set.
 */
#include "netlib/formats/mail/message_receiver.h"

#include <doctest/doctest.h>

#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::formats;

namespace {

// Writes down what it is told.
class Client : public MessageReceiver::Client {
 public:
  int ProcessStatusLine(std::string_view line) override { return Note("status ", line); }
  // Percentages are of these 20 bytes: 4 bytes make 20%, 6 make 30%.
  int64_t ExpectedSize() const override { return 20; }
  void CompleteMessage() override { Note("complete", ""); }
  void FireError(int code, const char* text) override { Note("error " + std::to_string(code) + " ", text); }
  void FireHeader(std::string_view name, std::string_view value) override {
    Note(std::string(name) + "=", value);
  }
  // Leaves no note; the 5 for Stop is what ProcessLine has to hand back.
  int FireRawHeader(std::string_view name, std::string_view) override { return name == "Stop" ? 5 : 0; }
  void FireEndOfHeaders() override { Note("body", ""); }
  void FireTransfer(int64_t bytes, int percent, std::string_view line, bool) override {
    Note(std::to_string(bytes) + "," + std::to_string(percent) + "% ", line);
  }
  void FireEndOfMessage() override { Note("end", ""); }

  std::string told;

 private:
  int Note(std::string_view what, std::string_view text) {
    told.append(what).append(text).append("|");
    return 0;
  }
};

}  // namespace

TEST_CASE("a message is told of, kept and written line by line") {
  Client client;
  platform::TempFolder folder;
  LocalFile file;
  REQUIRE(file.Create(folder.Host("mail").c_str(), 0) == 0);
  MessageReceiver receiver(client, {.accumulates_headers = true,
                                    .accumulates_body = true,
                                    .includes_headers = true,
                                    .output = {.file = &file}});
  auto receive = [&](std::initializer_list<const char*> lines) {
    for (const char* line : lines) REQUIRE(receiver.ProcessLine(line, true) == 0);
  };
  receive({"+OK"});
  receiver.ExpectMessage();
  // The doubled dot loses one before bytes are counted: ..c becomes .c, 2 bytes and a break of 2,
  // so 4. The empty line after it brings 6.
  receive({"Subject: a", " b", "X:", "", "..c", "", ".", "+OK"});
  CHECK(client.told == "status +OK|Subject=a|=b|X=|body|4,20% .c|6,30% |complete|end|status +OK|");
  CHECK(receiver.Headers() == "Subject: a\r\n b\r\nX:\r\n");
  CHECK(receiver.Text() == receiver.Headers() + "\r\n.c\r\n\r\n");
  // The header lines take 12, 4 and 4 bytes with their breaks; the empty line after them adds 2,
  // though Headers() leaves it out.
  CHECK(receiver.HeaderBytes() == 22);
  file.Close();
  String written;
  REQUIRE(ReadWholeFile(folder.Host("mail").c_str(), written) == 0);
  CHECK(written == receiver.Text());
  receiver.ExpectMessage();
  CHECK(receiver.ProcessLine("Stop: x", true) == 5);
}

TEST_CASE("Japanese messages become Shift_JIS") {
  Client client;
  MessageReceiver receiver(client, {.accumulates_body = true, .keeps_lone_dot = true, .is_japanese = true});
  receiver.ExpectMessage();
  // Encoded words are decoded in the subject and its continuation, but not in X. The dot ends the
  // headers without an empty line and is itself the first body line. Bytes are counted after
  // conversion: the last line shrinks from 10 to 4, and with its break takes the count from 3 to
  // 9.
  for (const char* line :
       {"subject: =?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=", " =?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=",
        "X: =?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=", ".", "\x1B$BF|K\\\x1B(B"})
    REQUIRE(receiver.ProcessLine(line, true) == 0);
  CHECK(client.told ==
        "subject=\x93\xFA\x96\x7B|=\x93\xFA\x96\x7B|X==?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=|body|3,15% .|9,45% "
        "\x93\xFA\x96\x7B|");
}
