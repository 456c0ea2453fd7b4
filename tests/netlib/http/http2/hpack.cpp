// Header blocks as RFC 7541 and another implementation write and read them, and blocks that nobody may send.

#include "netlib/http/http2/hpack.h"

#include <doctest/doctest.h>
#include <unistd.h>

#include <fstream>
#include <random>

#include "netlib/base/text/hex.h"
#include "netlib/http/http2/huffman.h"

using namespace tarn;

namespace {

constexpr size_t kRoom = 1 << 20;

std::string FromHex(const std::string& digits) {
  String bytes;
  REQUIRE(BytesAppendFromHex(bytes, digits.c_str()) == 0);
  return std::string(bytes.View());
}

std::string TextOfAll(const std::vector<HeaderPair>& headers) {
  std::string text;
  for (const auto& [name, value] : headers) text.append(name).append(": ").append(value).append("\n");
  return text;
}

// The table carries over what earlier blocks put into it, so the blocks of a connection must be
// decoded in their order with the same table. The room for headers, in contrast, is new for each
// block.
std::vector<HeaderPair> Decode(const std::string& block, HpackTable& table) {
  std::vector<HeaderPair> headers;
  size_t room = kRoom;
  REQUIRE(HpackDecodeHeaders(block, table, &room, &headers) == HpackResult::kGood);
  return headers;
}

// Changes the table as well, so it has to be called in the order in which the blocks are read. The
// unindexed names form one text, separated by commas.
std::string Encode(const std::vector<HeaderPair>& headers, HpackTable& table, const char* unindexed = "") {
  std::string block;
  HpackEncodeHeaders(headers, unindexed, table, &block);
  return block;
}

}  // namespace

TEST_CASE("the examples of RFC 7541 are read and written") {
  // The same headers in two forms, with plain strings and with Huffman coding.
  struct Example {
    const char* plain;
    const char* coded;
    std::string headers;
  };
  const struct {
    int limit;
    // What the encoder must write before its first block to announce a limit other than 4096.
    // 3fe101 stands for 256: the prefix holds 31, and the next two bytes add 97 and 1 * 128.
    const char* announcement;
    std::vector<Example> examples;
  } connections[] = {
      {4096,
       "",
       {{"828684410f7777772e6578616d706c652e636f6d", "828684418cf1e3c2e5f23a6ba0ab90f4ff",
         ":method: GET\n:scheme: http\n:path: /\n:authority: www.example.com\n"},
        {"828684be58086e6f2d6361636865", "828684be5886a8eb10649cbf",
         ":method: GET\n:scheme: http\n:path: /\n:authority: www.example.com\ncache-control: no-cache\n"},
        {"828785bf400a637573746f6d2d6b65790c637573746f6d2d76616c7565",
         "828785bf408825a849e95ba97d7f8925a849e95bb8e8b4bf",
         ":method: GET\n:scheme: https\n:path: /index.html\n:authority: www.example.com\n"
         "custom-key: custom-value\n"}}},
      {256,
       "3fe101",
       {{"4803333032580770726976617465611d4d6f6e2c203231204f637420323031332032303a31333a323120474d54"
         "6e1768747470733a2f2f7777772e6578616d706c652e636f6d",
         "488264025885aec3771a4b6196d07abe941054d444a8200595040b8166e082a62d1bff"
         "6e919d29ad171863c78f0b97c8e9ae82ae43d3",
         ":status: 302\ncache-control: private\ndate: Mon, 21 Oct 2013 20:13:21 GMT\n"
         "location: https://www.example.com\n"},
        {"4803333037c1c0bf", "4883640effc1c0bf",
         ":status: 307\ncache-control: private\ndate: Mon, 21 Oct 2013 20:13:21 GMT\n"
         "location: https://www.example.com\n"},
        {"88c1611d4d6f6e2c203231204f637420323031332032303a31333a323220474d54c05a04677a69707738666f6f3d"
         "4153444a4b48514b425a584f5157454f50495541585157454f49553b206d61782d6167653d333630303b20766572"
         "73696f6e3d31",
         "88c16196d07abe941054d444a8200595040b8166e084a62d1bffc05a839bd9ab77ad94e7821dd7f2e6c7b335dfdf"
         "cd5b3960d5af27087f3672c1ab270fb5291f9587316065c003ed4ee5b1063d5007",
         ":status: 200\ncache-control: private\ndate: Mon, 21 Oct 2013 20:13:22 GMT\n"
         "location: https://www.example.com\ncontent-encoding: gzip\n"
         "set-cookie: foo=ASDJKHQKBZXOQWEOPIUAXQWEOIU; max-age=3600; version=1\n"}}}};
  for (const auto& connection : connections) {
    // Every sequence of blocks needs a table of its own, as later examples refer to fields from
    // earlier ones, such as be for the authority.
    HpackTable plain, coded, sent;
    for (HpackTable* table : {&plain, &coded, &sent}) table->SetLimit(connection.limit);
    std::string announcement = connection.announcement;
    for (const Example& example : connection.examples) {
      CAPTURE(example.headers);
      const std::vector<HeaderPair> headers = Decode(FromHex(example.plain), plain);
      CHECK(TextOfAll(headers) == example.headers);
      CHECK(TextOfAll(Decode(FromHex(example.coded), coded)) == example.headers);
      // Our encoder is held to the Huffman form alone; the plain one serves for reading.
      CHECK(HexText(BytesOf(Encode(headers, sent))) == announcement + example.coded);
      // The limit is announced once, in front of the first block.
      announcement.clear();
    }
  }
}

TEST_CASE("another implementation reads our blocks, and we read what it makes of them") {
  std::mt19937 random(7541);
  // Up to 39 bytes, half of the time from the letters a to h, otherwise of any value.
  const auto text = [&] {
    std::string bytes(random() % 40, 0);
    const bool is_plain = random() % 2 == 0;
    for (char& c : bytes) c = static_cast<char>(is_plain ? 'a' + random() % 8 : random());
    return bytes;
  };
  std::vector<std::vector<HeaderPair>> lists(200);
  // So few names and values repeat often, which makes both sides use their tables.
  std::vector<std::string> known = {"cookie", "x-a", "authorization"};
  std::string every_byte(256, 0);
  for (size_t i = 0; i < every_byte.size(); ++i) every_byte[i] = static_cast<char>(i);
  // One value with all 256 bytes, so that each has its Huffman code tried at least once.
  lists[0] = {{"every", every_byte}};
  for (auto& list : lists)
    for (int i = 0; i < 6; ++i)
      list.emplace_back(random() % 4 == 0 ? "x" + text() : known[random() % 3],
                        random() % 2 == 0 ? known[random() % 3] : text());

  char name[] = "/tmp/hpack-test-XXXXXX";
  // mkstemp creates the file and opens it; the descriptor isn't needed, since the stream opens the
  // file by name.
  close(mkstemp(name));
  const std::string file = name;
  std::ofstream blocks(file);
  HpackTable sent, received;
  for (const auto& list : lists) {
    // The limit can change twice before one block. The encoder then has to announce the smallest
    // limit in between as well, or the reader would keep fields that were already dropped here.
    if (random() % 8 == 0) sent.SetLimit(static_cast<int>(random() % 4097));
    if (random() % 8 == 0) sent.SetLimit(static_cast<int>(random() % 4097));
    blocks << HexText(BytesOf(Encode(list, sent, "x-b, Authorization"))) << "\n";
  }
  // Writes out what is still buffered before the other process reads the file.
  blocks.close();
  // Reads one block per line and encodes the headers anew, two of three blocks with Huffman
  // coding. Every ninth block changes the table's size, to 63 at number 9. The script must do
  // without single quotes, as the shell command puts it between them.
  const std::string script =
      "import sys, hpack\n"
      "decoder, encoder = hpack.Decoder(), hpack.Encoder()\n"
      "for number, line in enumerate(sys.stdin):\n"
      "  if number % 9 == 0: encoder.header_table_size = number * 7 % 4097\n"
      "  headers = decoder.decode(bytes.fromhex(line), raw=True)\n"
      "  print(encoder.encode(headers, huffman=number % 3 > 0).hex())\n";
  const std::string command = "/usr/bin/python3 -c '" + script + "' < " + file + " > " + file + ".out";
  REQUIRE(std::system(command.c_str()) == 0);
  std::ifstream answers(file + ".out");
  for (size_t i = 0; i < lists.size(); ++i) {
    CAPTURE(i);
    std::string line;
    REQUIRE(std::getline(answers, line));
    // Compared with the original list, so an error in either direction shows. One table receives
    // all the blocks, in the order Python wrote them.
    REQUIRE(Decode(FromHex(line), received) == lists[i]);
  }
  unlink(file.c_str());
  unlink((file + ".out").c_str());
}

TEST_CASE("a block that can't be right is refused") {
  // Most rows are wrong in one spot. "be" names entry 62, the first of a dynamic table that is
  // still empty. ff8180808001 is 127 + 1 + 2^28. In 4081180161 the byte 18 is the code 00011 of
  // "a" followed by zeros, where padding has to be ones. 3fe21f asks for a table of 4097 bytes and
  // is refused, while 3fe11f asks for exactly 4096.
  const struct {
    std::string name;
    std::string block;
    HpackResult result = HpackResult::kBadBlock;
  } cases[] = {
      {"no such field", "be"},
      {"no such name", "7e0161"},
      {"a cut number", "ff"},
      {"a cut text", "40026161"},
      {"a name without value", "400161"},
      {"a number above 2^28", "ff8180808001"},
      {"a number without end", "ff808080808080808000"},
      {"a text's length above 2^28", "007fffffffffff0f"},
      {"the end of a string", "4084ffffffff0161"},
      {"a character that ends too early", "4081fe0161"},
      {"a whole byte of padding", "40821fff0161"},
      {"padding of zeros", "4081180161"},
      {"a larger table", "3fe21f"},
      {"the largest table", "3fe11f", HpackResult::kGood},
      {"an empty field", "80", HpackResult::kGood},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    HpackTable table;
    std::vector<HeaderPair> headers;
    size_t room = kRoom;
    CHECK(HpackDecodeHeaders(FromHex(c.block), table, &room, &headers) == c.result);
  }
}

TEST_CASE("little data can't become too many headers") {
  HpackTable table;
  // The field takes 1 + 4000 + 32 = 4033 bytes by HPACK's count, so it still fits into a table of
  // 4096.
  const std::string block = Encode({{"a", std::string(4000, 'a')}}, table);
  std::vector<HeaderPair> headers;
  size_t room = kRoom;
  HpackTable received;
  // Every BE repeats the whole field from the table, so these 100,000 bytes would become about 400
  // MB.
  const std::string bomb = block + std::string(100'000, '\xBE');
  CHECK(HpackDecodeHeaders(bomb, received, &room, &headers) == HpackResult::kTooLarge);
  // The fields read before the room ran out are kept: 1,048,576 / 4033 gives 259.
  CHECK(headers.size() == kRoom / 4033);
}
