/*
 * The tests push gzip and zlib streams through ArchiveZlibCodec in pieces of chosen sizes and
 * compare the results with gzip and pigz, which must be installed. Compressed and Decompressed set
 * the framing on a new codec, feed it through InPieces and return what has gathered in the output.
 * Further tests build gzip headers by hand, cut them at every position, and damage whole streams.
 */
#include "netlib/formats/archive/zlib_codec.h"

#include <doctest/doctest.h>

#include "netlib/formats/errors.h"
#include "platform/files/temp_folder.h"
#include "programs.h"

using namespace tarn;
using namespace tarn::formats;
using Framing = ArchiveZlibCodec::Framing;

namespace {

// The last piece may be shorter. Empty input makes no call at all, and a piece of 0 would never
// end the loop.
template <typename Chunk>
void InPieces(const std::string& whole, size_t piece, Chunk chunk) {
  for (size_t at = 0; at < whole.size(); at += piece)
    REQUIRE(chunk(BytesOf(std::string_view(whole).substr(at, piece))) == 0);
}

std::string Compressed(Framing framing, const std::string& plain, size_t piece) {
  ArchiveZlibCodec codec;
  codec.framing = framing;
  String out;
  InPieces(plain, piece, [&](ByteView bytes) { return codec.CompressChunk(bytes, false, out); });
  // An empty chunk in mid-stream must be accepted and do no harm. The call after it, with true,
  // ends the stream, and for empty input these two calls are the only ones.
  REQUIRE(codec.CompressChunk({}, false, out) == 0);
  REQUIRE(codec.CompressChunk({}, true, out) == 0);
  return std::string(out.View());
}

// No call marks the end here, as the stream carries its own. Input that stops early passes without
// an error and shows only in the shorter result.
std::string Decompressed(Framing framing, const std::string& compressed, size_t piece) {
  ArchiveZlibCodec codec;
  codec.framing = framing;
  String out;
  InPieces(compressed, piece, [&](ByteView bytes) { return codec.DecompressChunk(bytes, out); });
  return std::string(out.View());
}

}  // namespace

TEST_CASE("streams are exchanged with other programs, in pieces of any size") {
  platform::TempFolder folder;
  struct {
    Framing framing;
    const char* program;
  } cases[] = {{Framing::kGzip, "gzip"}, {Framing::kZlib, "pigz -z"}};
  for (auto& c : cases)
    for (size_t size : {0, 1, 200'000})
      for (size_t piece : {1, 20'000, 1'000'000}) {
        CAPTURE(c.program);
        CAPTURE(size);
        CAPTURE(piece);
        std::string plain = MixedContents(size);
        WriteHostFile(folder.Host("ours"), Compressed(c.framing, plain, piece));
        Run(std::string(c.program) + " -d < " + folder.Host("ours") + " > " + folder.Host("plain"));
        CHECK(ReadHostFile(folder.Host("plain")) == plain);
        Run(std::string(c.program) + " < " + folder.Host("plain") + " > " + folder.Host("theirs"));
        CHECK(Decompressed(c.framing, ReadHostFile(folder.Host("theirs")), piece) == plain);
      }
}

TEST_CASE("a gzip header may have every field and end anywhere") {
  // Our own header is ten bytes without optional fields, so what remains is the compressed data
  // and its trailer, ready to go behind any other header.
  std::string stream = Compressed(Framing::kGzip, "text", 4), data = stream.substr(10);
  auto header = [](int flags) {
    return std::string("\x1F\x8B\x08", 3) + static_cast<char>(flags) + "123456";
  };
  // The flags 0x1E announce all four optional parts: three extra bytes behind their length, a
  // name, an empty comment and a two-byte header checksum. That makes 10 + 5 + 5 + 1 + 2 = 23
  // bytes. The lengths are passed because the literals contain zero bytes.
  std::string full =
      header(0x1E) + std::string("\x03\0abc", 5) + std::string("name\0", 5) + std::string("\0", 1) + "cc";
  for (const std::string& front : {header(0), full, header(4) + std::string(2, '\0')}) {
    std::string whole = front + data;
    for (size_t piece : {size_t{1}, size_t{7}, whole.size()})
      CHECK(Decompressed(Framing::kGzip, whole, piece) == "text");
    for (size_t end = 0; end <= whole.size(); ++end) {
      size_t position = 0;
      bool is_whole = GzipSkipHeader(BytesOf(whole).first(end), &position);
      // A prefix shorter than the header must be reported as incomplete, and the whole stream as
      // complete. In between either answer will do, but a complete one must give the exact header
      // length.
      if (end < front.size() || end == whole.size()) REQUIRE(is_whole == (end == whole.size()));
      if (is_whole) REQUIRE(position == front.size());
    }
  }

  ArchiveZlibCodec codec;
  size_t position = 0;
  for (const std::string& bad : {std::string("\x1F\x8B\x07\0", 4), header(0x20)}) {
    codec.Reset();
    codec.framing = Framing::kGzip;
    String out;
    // The second attempt checks that the error stays: the codec must not take the next bytes for a
    // new start.
    for (int attempt = 0; attempt < 2; ++attempt) {
      CHECK(codec.DecompressChunk(BytesOf(bad + full), out) == ArchiveError::kInvalidCodecHeader);
      CHECK(codec.LastErrorText() == std::string("Invalid file header."));
    }
  }
  // Data that does not begin like gzip at all gets a different error from a gzip header with bad
  // contents.
  CHECK(GzipCheckHeader(codec, BytesOf("PK\x03\x04 and more than a header"), &position) ==
        ArchiveError::kInvalidHeader);
}

TEST_CASE("damaged streams end in an error or a result") {
  const std::string plain = MixedContents(3000), good = Compressed(Framing::kGzip, plain, 3000);
  std::minstd_rand random(7);
  int refused = 0;
  for (int round = 0; round < 2000; ++round) {
    std::string damaged = good.substr(0, random() % (good.size() + 1));
    // Rounds divisible by three are only cut; the others also have one or two bits flipped.
    for (unsigned i = round % 3; i > 0 && !damaged.empty(); --i)
      damaged[random() % damaged.size()] ^= 1 << random() % 8;
    ArchiveZlibCodec codec;
    codec.framing = Framing::kGzip;
    String out;
    refused += codec.DecompressChunk(BytesOf(damaged), out) != 0;
    // Without flipped bits, whatever comes out has to be the beginning of the original. A flipped
    // bit may yield wrong bytes before the damage is noticed.
    if (round % 3 == 0) CHECK(plain.starts_with(out.View()));
  }
  // A stream that is merely cut could still be continued and need not be an error, so the limit is
  // far below 2000.
  CHECK(refused > 100);
}
