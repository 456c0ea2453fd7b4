/*
 * Runs the gzip and compress archive class on real files, in memory and on callers' streams, and
 * compares it with the command line tools. A fixture owns one archive object and is also its event
 * receiver, so a test can step in through on_progress while an operation runs. The helpers set the
 * archive's name, and with it the method, before each operation. As the object is reused within a
 * test, many checks also show that nothing is left over from the operation before. Much of the
 * rest concerns failure: which files must survive, and with what contents.
 */
#include "netlib/formats/archive/gzip_archive.h"

#include <doctest/doctest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <filesystem>

#include "netlib/base/errors.h"
#include "netlib/formats/errors.h"
#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "platform/threads/messages.h"
#include "programs.h"

using namespace tarn;
using namespace tarn::formats;
using Method = GzipArchive::Method;

namespace {

// An archive in a folder of its own, where it extracts to "out".
struct Fixture : ArchiveEvents {
  // Declared before the archive, so that the archive is gone before its folder is removed.
  platform::TempFolder folder;
  GzipArchive archive;
  // Runs at each progress event; left empty, it does nothing.
  std::function<void()> on_progress;

  Fixture() {
    archive.events = this;
    archive.SetExtractToPath(Path("out").c_str());
    std::filesystem::create_directory(Path("out"));
  }

  std::string Path(const std::string& name) const { return folder.Host(name); }
  std::string Read(const std::string& name) const { return ReadHostFile(Path(name)); }
  bool Exists(const std::string& name) const { return std::filesystem::exists(Path(name)); }
  void Write(const std::string& name, std::string_view contents) const {
    WriteHostFile(Path(name), contents);
  }

  // The suffix alone picks the method, and names without ".Z" count as gzip. Some tests rely on
  // that for an archive called just "source".
  void Use(const std::string& name) {
    archive.method = name.ends_with(".Z") ? Method::kUnixCompress : Method::kGzip;
    REQUIRE(archive.SetArchiveFile(Path(name).c_str()) == 0);
  }
  // Setting up must succeed; the result of the operation itself is returned, so that tests can
  // expect an error.
  int Compress(const std::string& source, const std::string& into) {
    Use(into);
    REQUIRE(archive.SetFileDecompressedName(Path(source).c_str()) == 0);
    return archive.Compress();
  }
  int Append(const std::string& source, const std::string& to) {
    Use(to);
    REQUIRE(archive.SetFileDecompressedName(Path(source).c_str()) == 0);
    return archive.Append();
  }
  int ExtractAll(const std::string& from) {
    Use(from);
    return archive.ExtractAll();
  }

  // 0 lets the operation go on. A hook that wants to stop it does so through Abort, a quit message
  // or an exception.
  int FireProgress(ByteView, const char*, int64_t, int) override {
    if (on_progress) on_progress();
    return 0;
  }
};

// Builds a gzip member with a header of the test's choosing. The codec writes the fixed ten bytes,
// the data and the trailer. Then byte 3 gets the flags, bytes 4 to 7 the time, and the optional
// fields go in at offset 10, where the format has them. Flags and fields must fit each other
// unless the test wants a broken header. Copying the time as it lies in memory needs a
// little-endian machine.
std::string Member(const std::string& fields, int flags, const std::string& plain, uint32_t time = 0) {
  String data;
  ArchiveZlibCodec codec;
  codec.framing = ArchiveZlibCodec::Framing::kGzip;
  REQUIRE(codec.CompressChunk(BytesOf(plain), true, data) == 0);
  std::string whole(data.View());
  whole[3] = static_cast<char>(flags);
  std::memcpy(&whole[4], &time, sizeof time);
  return whole.insert(10, fields);
}

}  // namespace

TEST_CASE_FIXTURE(Fixture, "files are exchanged with gzip and compress") {
  const std::string programs[][2] = {{".gz", "gzip -c "}, {".Z", "compress -f -c "}};
  for (auto& [suffix, program] : programs)
    for (size_t size : {0, 1, 16'384, 16'385, 300'000, 5'000'000}) {
      CAPTURE(program);
      CAPTURE(size);
      const std::string plain = MixedContents(size);
      Write("file", plain);
      // 200 days back, so that a restored time can't be mistaken for the moment of extraction.
      auto time = std::filesystem::last_write_time(Path("file")) - std::chrono::hours(24 * 200);
      std::filesystem::last_write_time(Path("file"), time);
      REQUIRE(Compress("file", "ours" + suffix) == 0);
      Run(program + "-d " + Path("ours" + suffix) + " > " + Path("theirs"));
      // The extra parentheses make doctest see just a bool, so a failure doesn't print megabytes
      // of contents.
      CHECK((Read("theirs") == plain));

      REQUIRE(ExtractAll("ours" + suffix) == 0);
      // A .Z file stores neither name nor time, so those are compared for gzip alone, and in whole
      // seconds, as its header holds no finer time.
      if (suffix == ".gz") {
        auto seconds = [](auto t) { return std::chrono::floor<std::chrono::seconds>(t); };
        CHECK((Read("out/file") == plain));
        CHECK((seconds(std::filesystem::last_write_time(Path("out/file"))) == seconds(time)));
      }
      Run(program + Path("file") + " > " + Path("theirs" + suffix));
      REQUIRE(ExtractAll("theirs" + suffix) == 0);
      // gzip's file goes by the name in its header, while theirs.Z is named after the archive
      // without its suffix.
      CHECK((Read(suffix == ".gz" ? "out/file" : "out/theirs") == plain));
    }
}

TEST_CASE_FIXTURE(Fixture, "a file that tells no length is read to its end") {
  // Files in /proc report a length of 0 although they have contents, so the length can't tell when
  // to stop.
  std::filesystem::create_symlink("/proc/version", Path("version"));
  for (const char* name : {"a.gz", "a.Z"}) {
    REQUIRE(Compress("version", name) == 0);
    Run("gzip -dc " + Path(name) + " > " + Path("plain"));
    CHECK(Read("plain") == Read("version"));
  }
}

TEST_CASE_FIXTURE(Fixture, "members of one name become files of their own") {
  Write("a", "first");
  Write("b", "second");
  std::filesystem::create_directory(Path("old"));
  // The header keeps the name without its folder, so this member is called "a" like the first one.
  Write("old/a", "third");
  REQUIRE(Compress("a", "all.gz") == 0);
  REQUIRE(Append("b", "all.gz") == 0);
  REQUIRE(Append("old/a", "all.gz") == 0);
  Run("gzip -dc " + Path("all.gz") + " > " + Path("plain"));
  CHECK(Read("plain") == "firstsecondthird");
  REQUIRE(ExtractAll("all.gz") == 0);
  CHECK(Read("out/a") == "first");
  CHECK(Read("out/b") == "second");
  // The number is the member's place counted from 0: the third member is 2.
  CHECK(Read("out/a.2") == "third");
  CHECK_FALSE(archive.HasMoreData());

  // With -n gzip stores no name, so members are named after the archive: the first gets "log", and
  // the second has its place added.
  Run("cd " + Path("") + " && (gzip -nc a; gzip -nc b) > log.gz");
  REQUIRE(ExtractAll("log.gz") == 0);
  CHECK(Read("out/log") == "first");
  CHECK(Read("out/log.1") == "second");
}

TEST_CASE_FIXTURE(Fixture, "one object serves several archives") {
  Write("a", "first");
  Write("b", "second");
  for (const char* suffix : {".gz", ".Z"}) {
    for (const char* name : {"a", "b"}) REQUIRE(Compress(name, name + std::string(suffix)) == 0);
    // The archives are called after their files, so the stored and the suggested name agree and
    // both settings must give the same result.
    for (bool suggest : {false, true}) {
      archive.suggest_compressed_name = suggest;
      // Starts afresh, or files from the round before would satisfy the checks.
      std::filesystem::remove_all(Path("out"));
      std::filesystem::create_directory(Path("out"));
      for (const char* name : {"a", "b"}) REQUIRE(ExtractAll(name + std::string(suffix)) == 0);
      CHECK(Read("out/a") == "first");
      CHECK(Read("out/b") == "second");
    }
  }
  // Without stored names, a name left over from c.gz would show up when d.gz is extracted.
  Run("cd " + Path("") + " && gzip -nc a > c.gz && gzip -nc b > d.gz");
  for (const char* name : {"c.gz", "d.gz"}) REQUIRE(ExtractAll(name) == 0);
  CHECK(Read("out/c") == "first");
  CHECK(Read("out/d") == "second");
}

TEST_CASE_FIXTURE(Fixture, "no mistake costs an existing file") {
  Write("source", "text");
  std::filesystem::create_symlink(Path("a.gz"), Path("link"));
  for (const char* name : {"a.gz", "a.Z"}) {
    CAPTURE(name);
    REQUIRE(Compress("source", name) == 0);
    const std::string packed = Read(name);
    std::filesystem::remove(Path("link"));
    // A second name for the same file: comparing paths wouldn't show that source and archive are
    // one.
    std::filesystem::create_hard_link(Path(name), Path("link"));
    // The source has to be opened before the archive is emptied, or a missing one would cost the
    // old contents.
    CHECK(Compress("missing", name) != 0);
    CHECK(Compress(name, name) == ArchiveError::kWriteFailed);
    CHECK(Compress("link", name) == ArchiveError::kWriteFailed);
    CHECK(archive.LastErrorText() == std::string("File cannot be compressed to itself."));
    archive.options.overwrite = false;
    // New contents, so that an archive written in spite of the setting would differ from packed.
    // Leaving the file alone counts as success.
    Write("source", "other text");
    CHECK(Compress("source", name) == 0);
    archive.options.overwrite = true;
    std::filesystem::permissions(Path(name), std::filesystem::perms::owner_read);
    CHECK(Compress("source", name) == ArchiveError::kWriteFailed);
    CHECK(archive.LastErrorText() == "File " + Path(name) + " exists and is readonly.");
    std::filesystem::permissions(Path(name), std::filesystem::perms::owner_all);
    CHECK(Read(name) == packed);

    // Extracting onto the archive, and onto a file that is to stay.
    std::filesystem::rename(Path(name), Path("out/source"));
    // Extraction must aim at the archive itself. The gzip member is called "source", so its
    // archive takes that very name. A .Z file keeps its suffix, and as its target is the name
    // without it, a hard link gives the archive that name too.
    if (name == std::string("a.Z")) std::filesystem::rename(Path("out/source"), Path("out/source.Z"));
    std::string moved = name == std::string("a.Z") ? "out/source.Z" : "out/source";
    if (moved.ends_with(".Z")) std::filesystem::create_hard_link(Path(moved), Path("out/source"));
    CHECK(ExtractAll(moved) == ArchiveError::kWriteFailed);
    CHECK(archive.LastErrorText() == "Unable to write file: " + Path("out/source"));
    CHECK(Read(moved) == packed);
    // Removed first: writing through the hard link would change the moved archive as well.
    std::filesystem::remove(Path("out/source"));
    Write("out/source", "mine");
    Write(name, packed);
  }
  archive.options.overwrite = false;
  REQUIRE(Compress("source", "new.gz") == 0);
  CHECK(ExtractAll("new.gz") == 0);
  CHECK(Read("out/source") == "mine");
}

TEST_CASE_FIXTURE(Fixture, "an abort ends every operation and leaves nothing half done") {
  Write("small", "text");
  Write("large", MixedContents(300'000));
  // Either a direct call or a quit message waiting in the queue must end the work.
  const std::function<void()> ways[] = {[this] { archive.Abort(); }, [] { platform::PostQuitMessage(3); }};
  for (const char* name : {"a.gz", "a.Z"})
    for (const char* source : {"small", "large"})
      for (auto& way : ways) {
        CAPTURE(name);
        CAPTURE(source);
        auto aborted = [&](const std::function<int()>& operation) {
          on_progress = way;
          CHECK(operation() == ArchiveError::kInterrupted);
          CHECK(archive.LastErrorText() == std::string("Interrupted"));
          on_progress = nullptr;
          platform::Message message;
          // Empties the queue; a quit message left there would end the next operation as well.
          while (platform::PeekMessage(&message)) {
          }
        };
        // Extraction has to make the folder again, even when it is aborted: is_empty below throws
        // if there is none.
        std::filesystem::remove_all(Path("out"));
        aborted([&] { return Compress(source, name); });
        CHECK_FALSE(Exists(name));
        // A partly written archive is then kept; by default it is deleted.
        archive.options.delete_on_abort = false;
        aborted([&] { return Compress(source, name); });
        CHECK(Exists(name));
        archive.options.delete_on_abort = true;

        REQUIRE(Compress(source, name) == 0);
        const std::string packed = Read(name);
        if (name == std::string("a.gz")) {
          aborted([&] { return Append("large", name); });
          CHECK((Read(name) == packed));
          // An exception from an event handler leaves Append early, and the old length must be
          // restored on that way too. The hook stays set until aborted replaces it.
          on_progress = [] { throw 1; };
          CHECK_THROWS((void)Append("large", name));
          CHECK((Read(name) == packed));
        }
        aborted([&] { return ExtractAll(name); });
        CHECK(std::filesystem::is_empty(Path("out")));
        CHECK(ExtractAll(name) == 0);
        CHECK_FALSE(std::filesystem::is_empty(Path("out")));
      }
}

TEST_CASE_FIXTURE(Fixture, "a full disk is reported, and an archive that was appended to is as before") {
  // Going over the file size limit raises this signal, which ends the process by default. Ignored,
  // it lets the write fail with an error, as on a full disk.
  std::signal(SIGXFSZ, SIG_IGN);
  Write("small", "text");
  Write("large", MixedContents(2'000'000));
  // Made before the limit is set, since extraction needs whole archives.
  for (const char* name : {"small.gz", "small.Z"}) REQUIRE(Compress("small", name) == 0);
  for (const char* name : {"large.gz", "large.Z"}) REQUIRE(Compress("large", name) == 0);
  const std::string packed = Read("small.gz");

  struct rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Lowers the soft limit and keeps the hard one, so that the old value can be set again
  // afterwards.
  struct rlimit limit = {.rlim_cur = 100'000, .rlim_max = before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  // Results are collected first and checked once the limit is lifted, so that the test's own
  // output isn't caught by it.
  const int results[] = {Compress("large", "b.gz"), Compress("large", "b.Z"), Append("large", "small.gz"),
                         ExtractAll("large.gz"), ExtractAll("large.Z")};
  setrlimit(RLIMIT_FSIZE, &before);
  for (int result : results) CHECK(result != 0);
  CHECK(Read("small.gz") == packed);
  // The archive is still good enough to append to, and the object has recovered from its errors.
  CHECK(Append("large", "small.gz") == 0);
  CHECK(ExtractAll("small.gz") == 0);
  CHECK((Read("out/large") == Read("large")));
}

TEST_CASE_FIXTURE(Fixture, "an archive that was cut or changed never passes for a whole one") {
  // The first member has no name and the second is called "b". The length is given because the
  // name's closing zero belongs to the header.
  const std::string first = Member("", 0, MixedContents(300)),
                    second = Member(std::string("b\0", 2), 8, "text");
  const std::string whole = first + second;
  // Tries every length from 0 up. Only a cut exactly between the members, or none, leaves
  // something whole.
  for (size_t end = 0; end <= whole.size(); ++end) {
    Write("a.gz", std::string_view(whole).substr(0, end));
    bool is_whole = end == first.size() || end == whole.size();
    REQUIRE((ExtractAll("a.gz") == 0) == is_whole);
  }
  Write("a.gz", "");
  CHECK(ExtractAll("a.gz") == ArchiveError::kReadFailed);
  // A fixed seed gives the same damage in each run.
  std::minstd_rand random(1);
  for (int round = 0; round < 500; ++round) {
    std::string damaged = whole;
    // For a member of S bytes this is 10 to S - 5: compressed data and checksum are hit, the last
    // four bytes are not.
    size_t at = 10 + random() % (first.size() - 14);  // not the header, nor the length, which nobody checks
    damaged[at] = static_cast<char>(damaged[at] ^ (1 << random() % 8));
    Write("a.gz", damaged);
    if (ExtractAll("a.gz") == 0) REQUIRE(Read("out/a") == MixedContents(300));  // a bit that only fills up
  }

  // Bytes after a whole member that begin no other one are an error of their own. With
  // continue_after_errors the call succeeds and the member before them is there.
  Write("a.gz", first + "no member");
  CHECK(ExtractAll("a.gz") == ArchiveError::kTrailingGarbage);
  CHECK(archive.LastErrorText() == std::string("Trailing garbage data detected."));
  archive.options.continue_after_errors = true;
  CHECK(ExtractAll("a.gz") == 0);
  CHECK(Read("out/a") == MixedContents(300));
}

TEST_CASE_FIXTURE(Fixture, "a member's header names its file, and no other place") {
  // The extra field begins with its length in two bytes, low byte first: 2, then "ab". The two
  // bytes in crc fill the place of the header's checksum.
  const std::string extra("\x02\0ab", 4), crc = "cc";
  struct {
    std::string fields;
    // Bits of the gzip header: 2 checksum, 4 extra field, 8 name, 0x10 comment. So 0x1E has all
    // four and 0xC has extra field and name, while 0x20 is reserved and makes the header invalid.
    int flags;
    int error;
    // What must appear in "out": the last part of the stored name, without folders or drives.
    // Where nothing usable is left, as with "..", "." or "x/", the name is made from the member's
    // number. Null means that no file is looked for.
    const char* file;
  } cases[] = {
      {extra + std::string("name\0remark\0", 12) + crc, 0x1E, 0, "name"},
      {std::string("../../up\0", 9), 8, 0, "up"},
      {std::string("..\\C:C:drive\0", 13), 8, 0, "drive"},
      {std::string("\xFC"
                   "b\0",
                   3),
       8, 0,
       "\xC3\xBC"
       "b"},  // Latin-1
      {std::string("..\0", 3), 8, 0, ".0.unzipped"},
      {std::string(".\0", 2), 8, 0, ".0.unzipped"},
      {std::string("x/\0", 3), 8, 0, ".0.unzipped"},
      {std::string("\0\0empty\0", 8), 0xC, 0, "empty"},
      {std::string(200, 'x') + '\0', 8, 0, nullptr},
      {std::string(499, 'x') + '\0', 8, ArchiveError::kInvalidHeader, nullptr},
      {"", 0x20, ArchiveError::kInvalidHeader, nullptr},
  };
  // Beyond 2,147,483,647, so a time taken as a signed 32-bit number would land before 1970.
  constexpr uint32_t kIn2040 = 2'208'988'800;
  for (auto& c : cases) {
    CAPTURE(c.fields);
    const std::string packed = Member(c.fields, c.flags, "text", kIn2040);
    REQUIRE(archive.SetInputBuffer(BytesOf(packed)) == 0);
    CHECK(archive.ExtractAll() == c.error);
    if (!c.file) continue;
    const std::string file = std::string("out/") + c.file;
    REQUIRE(Exists(file));
    CHECK(Read(file) == "text");
    struct stat status;
    REQUIRE(stat(Path(file).c_str(), &status) == 0);
    CHECK(status.st_mtime == kIn2040);
    // Several rows expect the same name, so each has to create the file anew.
    std::filesystem::remove(Path(file));
  }
  REQUIRE(archive.SetInputBuffer(BytesOf(Member(cases[0].fields, 0x1E, "text"))) == 0);
  // Reads the header and the size without extracting. The size can be asked for but not set.
  REQUIRE(archive.ReadArchiveInfo() == 0);
  const char* answer = nullptr;
  CHECK(archive.ConfigText("FileComment", &answer) == 0);
  CHECK(answer == std::string("remark"));
  CHECK(archive.ConfigText("FileDecompressedSize", &answer) == 0);
  CHECK(answer == std::string("4"));
  CHECK(archive.ConfigText("FileDecompressedSize=5", &answer) == Error::kRefused);
}

TEST_CASE_FIXTURE(Fixture, "an archive is busy while its events run") {
  Write("a", "text");
  int refused = 0;
  on_progress = [&] {
    const char* answer = nullptr;
    // Starts again at each event, so the checks below see the count of the last one: nine calls,
    // all refused.
    refused = 0;
    for (int error : {archive.Compress(), archive.Extract(), archive.ExtractAll(), archive.Append(),
                      archive.ReadArchiveInfo(), archive.ResetState(), archive.SetArchiveFile("x"),
                      archive.SetInputBuffer({}), archive.SetFileHashAlgorithm("sha")})
      refused += error == Error::kComponentBusy;
    // The setting is answered with 0, but the option is still off when it is checked at the end,
    // and the last error remains the one about being busy.
    CHECK(archive.ConfigText("WriteToProgressEvent=1", &answer) == 0);
    CHECK(archive.LastErrorText() == std::string("Component is busy."));
  };
  for (const char* name : {"a.gz", "a.Z"}) {
    CHECK(Compress("a", name) == 0);
    CHECK(refused == 9);
    CHECK(ExtractAll(name) == 0);
    CHECK(refused == 9);
  }
  CHECK(ExtractAll("missing.gz") == ArchiveError::kReadFailed);
  CHECK_FALSE(archive.options.write_to_progress_event);
  // The extraction before this failed, and a failure must end the busy state too.
  CHECK(archive.ResetState() == 0);
}

TEST_CASE_FIXTURE(Fixture, "applications' streams are read, written and closed") {
  // Moves at most 1000 bytes per call, so the archive has to go on after short reads and writes.
  // Writing appends and leaves position alone, so what was packed can be read from its start
  // without a Seek.
  struct Stream : CallerStream {
    std::string bytes;
    size_t position = 0;
    int64_t length_error = 0;
    // Counts the calls of Release, which frees nothing, as the streams live on the stack.
    int closed = 0;
    int Read(void* buffer, int count) override {
      // Becomes 0 once all bytes are read, which marks the end.
      count = std::min<int>({count, 1000, static_cast<int>(bytes.size() - position)});
      std::memcpy(buffer, bytes.data() + position, count);
      position += count;
      return count;
    }
    int Write(const void* data, int count) override {
      return bytes.append(static_cast<const char*>(data), std::min(count, 1000)), std::min(count, 1000);
    }
    void Release() override { ++closed; }
    int64_t Length() override { return length_error ? length_error : static_cast<int64_t>(bytes.size()); }
    int64_t Seek(int64_t offset, int origin) override {
      return static_cast<int64_t>(position = origin == 0 ? offset : position + offset);
    }
  };
  const std::string plain = MixedContents(100'000);
  for (Method method : {Method::kGzip, Method::kUnixCompress}) {
    Stream source, packed;
    source.bytes = "before " + plain;
    // Past "before ", which is 7 characters: compression must begin where the stream stands, not
    // at its start.
    source.position = 7;
    REQUIRE(archive.ResetState() == 0);
    archive.method = method;
    archive.SetExtractToPath(Path("out").c_str());
    archive.source_stream = &source;
    archive.options.output_stream = &packed;
    // On for gzip and off for compress, so the counts below are 1 and 0.
    archive.options.close_stream_after_compress = method == Method::kGzip;
    REQUIRE(archive.Compress() == 0);
    CHECK(source.closed == (method == Method::kGzip));
    CHECK(packed.closed == (method == Method::kGzip));
    if (method == Method::kUnixCompress) {
      REQUIRE(archive.SetInputBuffer(BytesOf(packed.bytes)) == 0);
      REQUIRE(archive.ExtractAll() == 0);
      // Data from memory has no archive name to derive one from, and .Z stores none, so a fixed
      // name is used.
      CHECK((Read("out/temp.uncompressed") == plain));
      continue;
    }
    REQUIRE(archive.SetFileDecompressedName("") == 0);
    archive.options.archive_stream = &packed;
    REQUIRE(archive.Extract() == 0);
    // Still the 1 from compressing: Extract leaves the stream open and set, so ExtractAll can use
    // it next.
    CHECK(packed.closed == 1);
    CHECK(archive.ExtractAll() == 0);
    CHECK(packed.closed == 2);
    // ExtractAll closed the stream and let go of it, so there is no archive now.
    CHECK(archive.ExtractAll() == ArchiveError::kNoArchive);
    // Length then answers -1, which has to be taken as a failure and not as a size.
    packed.length_error = -1;
    archive.options.archive_stream = &packed;
    CHECK(archive.ExtractAll() == ArchiveError::kReadFailed);
  }
}
