/*
 * The tests run UnixCompressEncode and UnixCompressDecode over memory streams and hold them
 * against the compress and gzip programs, which have to be installed for the first two tests.
 * Encode and Decode make a new archive for each call, so no case inherits state from the one
 * before. Files for the programs pass through a temporary folder. The later tests need no program:
 * they cover sizes around a change of code width, exact error texts, and damaged input.
 */
#include "netlib/formats/archive/unix_compress.h"

#include <doctest/doctest.h>

#include "netlib/formats/archive/gzip_archive.h"
#include "netlib/formats/errors.h"
#include "platform/files/temp_folder.h"
#include "programs.h"

using namespace tarn;
using namespace tarn::formats;

namespace {

int Encode(const std::string& plain, String* packed) {
  GzipArchive archive;
  String source(plain);
  MemoryStream input(source), output(*packed);
  return UnixCompressEncode(input, &output, archive);
}

// The error text belongs to the local archive, so it is copied out before the archive goes away.
// The output goes to the caller's string, which a caller that uses it again clears first.
int Decode(std::string_view packed, String* plain, std::string* error_text = nullptr) {
  GzipArchive archive;
  String source(packed);
  MemoryStream input(source), output(*plain);
  int error = UnixCompressDecode(input, &output, archive, "");
  if (error_text) *error_text = archive.LastErrorText();
  return error;
}

}  // namespace

TEST_CASE("compress and uncompress read and write the same files") {
  platform::TempFolder folder;
  // The table is full behind 65,536 codes; when the data then changes, compress starts a new one with a CLEAR code.
  std::string large = MixedContents(1'200'000), changing = large;
  // Integer division makes the added amount 0 for the first 600,000 bytes and 50 for the rest: a
  // space (32) becomes 82 in the second half. The strings learned from the first half then no
  // longer match.
  for (size_t at = 0; at < changing.size(); ++at)
    changing[at] = static_cast<char>(changing[at] + at / 600'000 * 50);
  struct {
    const char* what;
    std::string plain;
  } cases[] = {
      {"nothing", ""},
      {"one byte", "A"},
      {"one byte again and again", std::string(700'000, 'a')},
      {"the last code of 9 bits", MixedContents(600)},
      {"words and noise", MixedContents(100'000)},
      {"more codes than the table holds", large},
      {"data that changes", changing},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    String packed, plain;
    REQUIRE(Encode(c.plain, &packed) == 0);
    WriteHostFile(folder.Host("ours.Z"), packed.View());
    Run("compress -dc " + folder.Host("ours.Z") + " > " + folder.Host("plain"));
    // The second pair of parentheses keeps doctest from printing both operands, which may be over
    // a megabyte long. This file, as compress unpacked it, is also the input for the runs below.
    CHECK((ReadHostFile(folder.Host("plain")) == c.plain));
    // The -b option limits the width of the codes, so the decoder has to follow the limit in each
    // header. With -f, compress writes a result even where it is no smaller than the input.
    for (const char* bits : {"10", "12", "16"}) {
      CAPTURE(bits);
      Run(std::string("compress -f -b ") + bits + " < " + folder.Host("plain") + " > " +
          folder.Host("theirs.Z"));
      plain.Clear();
      CHECK(Decode(ReadHostFile(folder.Host("theirs.Z")), &plain) == 0);
      CHECK((plain == c.plain));
    }
  }
}

TEST_CASE("files with codes of 9 bits alone are read as far as gzip reads them") {
  platform::TempFolder folder;
  const std::string theirs = folder.Host("theirs.Z"), out = folder.Host("out");
  for (size_t size : {100, 300, 600, 5000, 100'000}) {
    CAPTURE(size);
    WriteHostFile(folder.Host("plain"), MixedContents(size));
    Run("compress -f -b 9 < " + folder.Host("plain") + " > " + theirs);
    // Called directly because Run would end the test on a failure, and here failure is a valid
    // answer: Decode must succeed exactly when gzip does.
    const bool is_whole = std::system(("gzip -dc " + theirs + " > " + out + " 2>/dev/null").c_str()) == 0;
    String plain;
    CHECK((Decode(ReadHostFile(theirs), &plain) == 0) == is_whole);
    if (is_whole) CHECK(plain == MixedContents(size));
  }
}

TEST_CASE("files that end around a change of width come back") {
  std::minstd_rand random(3);
  std::string noise;
  while (noise.size() < 800) noise += static_cast<char>(random() >> 8);  // nearly every byte becomes a code
  // Each code adds a table entry, and the first free one is 257. About 256 codes therefore reach
  // 512, where 9 bits no longer do, and about 768 reach 1024. Ten sizes below each point and
  // twenty from it on cover the change.
  for (size_t change : {256, 768})
    for (size_t size = change - 10; size < change + 20; ++size) {
      String packed, plain;
      REQUIRE(Encode(noise.substr(0, size), &packed) == 0);
      REQUIRE(Decode(packed.View(), &plain) == 0);
      REQUIRE((plain == noise.substr(0, size)));
    }
}

TEST_CASE("what is no .Z file is refused") {
  // The header rows also fix the order of the checks. 0xF1 has both flag bits set as well, but its
  // low five bits give 17 and are reported first; 0xF0 has both flags and reports the extension.
  // Codes are read from the lowest bit up: in 41 04 02 the first nine bits give 65 and the next
  // nine give 2 + 256 = 258.
  struct {
    std::string packed;
    int error;
    const char* text;
  } cases[] = {
      {"\x1F", 102, "Unable to read magic number."},
      {"\x1F\x8B\x08", 102, "Invalid input magic number."},
      {"\x1F\x9D", 102, "Unable to read header."},
      {"\x1F\x9D\xF1", 102, "Data compressed with maxBits > 16."},
      {"\x1F\x9D\xF0", 102, "Header extension bit set."},
      {"\x1F\x9D\xD0", 102, "Header bit 6 set."},
      {"\x1F\x9D\x88", 102, "Invalid input magic number."},
      {"\x1F\x9D\x90\x01\x01", 101, "Error decoding compressed data."},  // the first code is 257
      {"\x1F\x9D\x90"
       "A\x04\x02",
       101, "Error decoding compressed data."},  // the second is 258, one too many
      {"\x1F\x9D\x90"
       "A\x02\x02",
       0, ""},  // 257, which is "AA"
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    String plain;
    std::string text;
    CHECK(Decode(c.packed, &plain, &text) == c.error);
    CHECK(text == c.text);
  }
}

TEST_CASE("damaged .Z files end in an error or a result") {
  String good;
  REQUIRE(Encode(MixedContents(3000), &good) == 0);
  std::minstd_rand random(5);
  int refused = 0;
  for (int round = 0; round < 500; ++round) {
    // The + 1 lets the uncut file occur too. Three rounds in four then overwrite one to three
    // bytes, unless nothing is left to change.
    std::string damaged(good.View().substr(0, random() % (good.Length() + 1)));
    for (int i = round % 4; i > 0 && !damaged.empty(); --i)
      damaged[random() % damaged.size()] = static_cast<char>(random());
    String plain;
    refused += Decode(damaged, &plain) != 0;
  }
  // The format has no checksum, so many damaged files still decode to something. The limit merely
  // shows that errors are noticed at all; the main point is that every call returns.
  CHECK(refused > 100);
}
