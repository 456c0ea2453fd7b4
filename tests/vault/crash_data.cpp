// Cuts the power after every thing that is done to the disk while files are written: each is as one of its flushes
// left it, and none takes pages that it doesn't have.

#include <doctest/doctest.h>

#include "vault/file_box.h"
#include "vault/paths/files.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

struct FlushedFile {
  size_t events = 0;
  Bytes bytes;
  Bytes tag;
  bool operator==(const FlushedFile& other) const { return bytes == other.bytes && tag == other.tag; }
};

constexpr uint16_t kTag = 0x8001;

int ReadFile(FileBox& box, FlushedFile* found) {
  StreamOwner stream;
  if (int error = box.Open(u"file", &stream, {})) return error;
  *found = {};
  uint64_t size = 0;
  if (int error = VaultStreamGetSize(*stream, &size)) return error;
  if (size > 0)
    if (int error = ReadAll(*stream, &found->bytes)) return error;
  return VaultReadTree(*box.handle->entries, [&](VaultTx& tx) {
    FoundName file, below;
    EntryRecords records;
    int error = VaultDirLookup(*box.handle->entries, tx, RootPage(*box.handle), u"file", &file);
    if (error == 0) error = EntryRecords::Load(tx, file.entry, &records);
    if (error != 0) return error;
    if (const auto tag = records.Find(kTag)) found->tag.assign(tag->begin(), tag->end());
    // The stream was saved with the tag, and has the same bytes.
    error = VaultDirLookup(*box.handle->entries, tx, file.entry, u"mask", &below);
    if (error == VaultError::kFileNotFound) return found->tag.empty() ? 0 : int{VaultError::kCorrupted};
    if (error == 0) error = EntryRecords::Load(tx, below.entry, &records);
    if (error != 0) return error;
    FileData data(DataSettings(*box.handle));
    Bytes mask(found->tag.size());
    size_t count = 0;
    error = data.Load(records);
    if (error == 0) error = data.Read(tx, 0, mask, &count);
    return error == 0 && mask != found->tag ? int{VaultError::kCorrupted} : error;
  });
}

uint32_t UsedPages(FileBox& box) {
  const BitmapCounts counts = box.Counts();
  return counts.total - counts.free;
}

std::string CheckImage(DiskBytes image, const VaultOptions& options, const FlushedFile& last,
                       const FlushedFile& running, uint32_t empty) {
  FileBox box(0, std::make_shared<CrashDisk>(std::move(image)), options);
  if (box.error != 0) return "open fails with " + std::to_string(box.error);
  FlushedFile found;
  if (int error = ReadFile(box, &found)) return "read fails with " + std::to_string(error);
  if (!(found == last) && !(found == running)) return "a flush is lost or half there";
  if (const std::string fault = FindPageFault(*box.handle); !fault.empty()) return fault;
  if (int error = box.Delete(u"file")) return "delete fails with " + std::to_string(error);
  const uint32_t used = UsedPages(box);
  if (used != empty) return std::to_string(used) + " pages are in use, not " + std::to_string(empty);
  return "";
}

}  // namespace

TEST_CASE("no power cut tears or loses what a file has flushed") {
  struct {
    uint32_t page_size;
    uint8_t method;
    bool full_journaling;
    uint32_t most;
    uint32_t flushes;
    size_t stride;
    uint8_t cipher = 0;  // of the container
  } cases[] = {
      {512, 0, false, 9000, 24, 7},      {512, 0, false, 110000, 10, 151}, {512, 0, true, 9000, 16, 23},
      {512, 4, false, 30000, 16, 41},    {4096, 0, false, 30000, 16, 23},  {4096, 4, false, 25000, 16, 1},
      {65536, 0, false, 200000, 10, 13},
  };
  for (const auto& row : cases) {
    CAPTURE(row.page_size);
    CAPTURE(row.most);
    CAPTURE(int{row.method});
    const VaultOptions options{.full_journaling = row.full_journaling};
    FileBox box(row.page_size, std::make_shared<CrashDisk>(), options, row.cipher);
    REQUIRE(box.error == 0);
    REQUIRE(VaultSetCompactThreshold(*box.handle, 0) == 0);  // it would write back more than was flushed
    const uint32_t empty = UsedPages(box);
    StreamOwner stream;
    REQUIRE(box.Open(u"file", &stream) == 0);
    REQUIRE(VaultStreamSetCompression(*stream, {.method = row.method, .unit = 4}) == 0);
    REQUIRE(VaultStreamFlush(*stream) == 0);
    box.Counts();
    box.disk->StartLog();
    Dice dice(row.page_size + row.most);
    std::vector<FlushedFile> steps(1);
    for (uint32_t i = 0; i < row.flushes; ++i) {
      FlushedFile next = steps.back();
      for (uint32_t changes = 1 + dice.Roll(3); changes > 0; --changes)
        REQUIRE(ChangeFile(*stream, &next.bytes, row.most, dice) == 0);
      if (i % 3 == 2) {
        next.tag.assign(1 + dice.Roll(900), static_cast<uint8_t>(i));
        const SavedTag tags[] = {{.tag = kTag, .bytes = next.tag}};
        const SavedStream streams[] = {{.name = u"mask", .bytes = next.tag}};
        REQUIRE(VaultStreamSave(*stream, tags, streams) == 0);
      } else {
        REQUIRE(VaultStreamFlush(*stream) == 0);
      }
      next.events = box.disk->EventCount();
      steps.push_back(next);
    }
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    REQUIRE(VaultCloseAndFree(std::move(box.handle)) == 0);

    PowerCuts cuts(*box.disk);
    size_t step = 0;
    std::string loss;
    for (size_t events = 0; events <= box.disk->log().size() && loss.empty(); events += row.stride) {
      cuts.MoveTo(events);
      while (step + 1 < steps.size() && steps[step + 1].events <= events) ++step;
      const FlushedFile& running = steps[std::min(step + 1, steps.size() - 1)];
      for (Leftover leftover : {Leftover::kEverything, Leftover::kNothing, Leftover::kWritesOnly,
                                PowerCuts::SomeSectors(events)}) {
        loss = CheckImage(cuts.Image(leftover), options, steps[step], running, empty);
        if (loss.empty()) continue;
        loss = "cut after event " + std::to_string(events) + " of step " + std::to_string(step) +
               ", leaving " + std::to_string(static_cast<int>(leftover)) + ": " + loss;
        break;
      }
    }
    CHECK(loss == "");
  }
}

TEST_CASE("a page that lacks only the sector with its checksum has not arrived") {
  FileBox box(4096);
  StreamOwner stream;
  REQUIRE(box.Open(u"file", &stream) == 0);
  Bytes bytes(12000, 1), before;
  size_t count = 0, events = 0;
  REQUIRE(VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count) == 0);
  for (uint8_t i = 0; i < 10; ++i) {  // soon the last page comes to where it was some flushes before
    REQUIRE(VaultStreamFlush(*stream) == 0);
    before = bytes;
    events = box.disk->EventCount();
    bytes.back() = i;
    REQUIRE(VaultStreamWriteAt(*stream, bytes.size() - 1, &i, 1, &count) == 0);
  }
  REQUIRE(VaultStreamFlush(*stream) == 0);
  while (box.disk->log()[events].kind != DiskEvent::kFlush) ++events;
  PowerCuts cuts(*box.disk);
  cuts.MoveTo(events);
  for (size_t seed = 0; seed < 8 * cuts.PendingCount(); ++seed) {
    FileBox left(0, std::make_shared<CrashDisk>(cuts.Image(PowerCuts::SomeSectors(seed))));
    FlushedFile found;
    REQUIRE(left.error == 0);
    REQUIRE(ReadFile(left, &found) == 0);
    CHECK((found.bytes == before || found.bytes == bytes));
  }
}

TEST_CASE("a file that is made with its data and its folder is there as a whole or not at all") {
  for (const uint32_t page_size : {512u, 4096u}) {  // the larger ones have room for seals
    CAPTURE(page_size);
    FileBox box(page_size);
    box.Counts();
    box.disk->StartLog();
    REQUIRE(VaultCreateDirectory(*box.handle, u"folder", {}, {}, Safe::kLater) == 0);
    const Bytes bytes(3000, 5);
    const SavedTag tags[] = {{.tag = kTag, .bytes = std::span(bytes).first(4)}};
    const SavedStream streams[] = {{.name = u"mask", .bytes = bytes}};
    StreamOwner stream;
    size_t count = 0;
    REQUIRE(VaultOpenFileByPath(*box.handle, u"folder/file", {.made_at_flush = true}, &stream) == 0);
    REQUIRE(VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count) == 0);
    const FileTag folder_tag[] = {{kTag, bytes}};
    REQUIRE(VaultStreamSave(*stream, tags, streams, [&](VaultTx& tx) {
              return VaultSetFileTags(*box.handle, tx, u"folder", folder_tag);
            }) == 0);
    const size_t saved = box.disk->EventCount();
    box.Counts();
    PowerCuts cuts(*box.disk);
    for (size_t events = 0; events <= box.disk->log().size(); events += 2) {
      CAPTURE(events);
      cuts.MoveTo(events);
      for (Leftover leftover : {Leftover::kEverything, Leftover::kNothing, PowerCuts::SomeSectors(events)}) {
        FileBox left(0, std::make_shared<CrashDisk>(cuts.Image(leftover)));
        REQUIRE(left.error == 0);
        CHECK(FindPageFault(*left.handle) == "");
        StreamOwner found, mask;
        const int error = VaultOpenFileEx(*left.handle, u"folder/file", {}, {}, &found);
        if (error == VaultError::kPathNotFound && events < saved) continue;
        REQUIRE(error == 0);
        REQUIRE(VaultOpenFileEx(*left.handle, u"folder/file:mask", {}, {}, &mask) == 0);
        Bytes read;
        for (VaultStreamHandle* each : {found.get(), mask.get()}) {
          REQUIRE(ReadAll(*each, &read) == 0);
          CHECK((read == bytes));
        }
        uint32_t size = static_cast<uint32_t>(read.size());
        REQUIRE(VaultGetFileTag(*left.handle, u"folder", kTag, read.data(), &size) == 0);
        CHECK((read == bytes));
      }
    }
  }
}

TEST_CASE("an empty file is on the disk, too, when a flush says so") {
  struct {
    const char* what;
    std::u16string_view name;
    FileRequest request;
  } cases[] = {
      {"new", u"new", {}},
      {"in place of another", u"old", {.overwrite = true}},
      {"a stream", u"old:mask", {}},
      {"compressed", u"new", {.compression = {.method = 4, .unit = 4}}},
  };
  for (auto& row : cases) {
    CAPTURE(row.what);
    FileBox box(512);
    StreamOwner stream;
    size_t count = 0;
    REQUIRE(box.Open(u"old", &stream) == 0);
    REQUIRE(VaultStreamWrite(*stream, kPassword, sizeof kPassword, &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    box.Counts();
    box.disk->StartLog();
    row.request.made_at_flush = true;
    REQUIRE(VaultOpenFileByPath(*box.handle, row.name, row.request, &stream) == 0);
    REQUIRE(VaultStreamFlush(*stream) == 0);
    PowerCuts cuts(*box.disk);
    cuts.MoveTo(box.disk->log().size());
    FileBox left(0, std::make_shared<CrashDisk>(cuts.Image(Leftover::kNothing)));
    StreamOwner found;
    uint64_t size = 1;
    REQUIRE(left.error == 0);
    REQUIRE(VaultOpenFileEx(*left.handle, row.name, {}, {}, &found) == 0);
    REQUIRE(VaultStreamGetSize(*found, &size) == 0);
    CHECK(size == 0);
  }
}

TEST_CASE("a failing disk costs a file nothing that a flush has reported") {
  for (bool forever : {false, true})
    for (size_t call = 0, calls = 1; call < calls; call += 7) {
      CAPTURE(forever);
      CAPTURE(call);
      FileBox box(512);
      StreamOwner stream;
      REQUIRE(box.Open(u"file", &stream) == 0);
      REQUIRE(VaultStreamFlush(*stream) == 0);
      box.disk->StartLog();
      box.disk->SetFault({.call = call, .forever = forever});
      Dice dice(4);
      Bytes written, flushed, perhaps;
      for (int i = 0; i < 12; ++i) {
        Bytes next = written;
        if (ChangeFile(*stream, &next, 6000, dice) != 0) break;  // what it holds now is its own affair
        written = next;
        perhaps = written;
        if (VaultStreamFlush(*stream) == 0) flushed = written;
      }
      calls = std::max(calls, box.disk->CallCount());
      const int closed = VaultStreamClose(std::move(stream));
      const int ended = VaultCloseAndFree(std::move(box.handle));
      if (closed == 0 && ended == 0 && perhaps == written) flushed = written;
      box.disk->SetFault({});
      PowerCuts cuts(*box.disk);
      cuts.MoveTo(box.disk->log().size());
      for (const DiskBytes& image : {box.disk->now(), cuts.Image(Leftover::kNothing)}) {
        FileBox left(0, std::make_shared<CrashDisk>(image));
        REQUIRE(left.error == 0);
        CHECK(FindPageFault(*left.handle) == "");
        FlushedFile found;
        REQUIRE(ReadFile(left, &found) == 0);
        CHECK((found.bytes == flushed || found.bytes == perhaps));
      }
    }
}

TEST_CASE("a full disk that keeps a new folder from being committed lets nobody spoil it by deleting") {
  FileBox box(4096);
  REQUIRE(VaultCreateDirectory(*box.handle, u"new", {}, {}, Safe::kLater) == 0);
  box.disk->SetFault(
      {.call = 0, .forever = true, .error = platform::SystemError::kDiskFull, .flushes = false});
  const int deleted = VaultDeleteFile(*box.handle, u"new", Safe::kLater);
  box.disk->SetFault({});
  REQUIRE(VaultAwaitChanges(*box.handle) == 0);
  FileBox left(0, std::make_shared<CrashDisk>(box.disk->now()));
  REQUIRE(left.error == 0);
  CHECK(FindPageFault(*left.handle) == "");
  bool exists = false;
  REQUIRE(VaultFileExists(*left.handle, u"new", false, 0, &exists) == 0);
  CHECK(exists == (deleted != 0));
}

TEST_CASE("a file that nobody can lengthen while its last flush is refused keeps its only page") {
  FileBox box(512);
  StreamOwner stream;
  const Bytes bytes(5000, 'a');
  size_t count = 0;
  REQUIRE(box.Open(u"file", &stream) == 0);
  REQUIRE(VaultStreamWriteAt(*stream, 0, bytes.data(), 450, &count) == 0);
  box.disk->SetFault({.call = 0, .forever = true, .sizes = false, .flushes = false});
  CHECK(VaultStreamFlush(*stream) != 0);
  CHECK(VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count) != 0);
  box.disk->SetFault({});
  REQUIRE(VaultStreamFlush(*stream) == 0);
  FileBox left(0, std::make_shared<CrashDisk>(box.disk->now()));
  REQUIRE(left.error == 0);
  CHECK(FindPageFault(*left.handle) == "");
}

TEST_CASE("a file that nobody can cut while its last flush is refused keeps all its pages") {
  for (const size_t cut : {0, 1000}) {
    CAPTURE(cut);
    FileBox box(512);
    StreamOwner stream;
    Bytes bytes(150000, 'a'), found;  // three pages of its index, the middle one of which has to wait
    size_t count = 0;
    REQUIRE(box.Open(u"file", &stream) == 0);
    REQUIRE(VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count) == 0);
    REQUIRE(VaultStreamFlush(*stream) == 0);
    REQUIRE(VaultTxManagerFinishCommits(*box.handle->mount->transactions) == 0);
    bytes[75000] = 'b';
    REQUIRE(VaultStreamWriteAt(*stream, 75000, &bytes[75000], 1, &count) == 0);
    box.disk->SetFault({.call = 0, .forever = true, .sizes = false, .flushes = false});
    CHECK(VaultStreamFlush(*stream) != 0);
    CHECK(VaultStreamSetSize(*stream, cut) != 0);
    box.disk->SetFault({});
    REQUIRE(VaultStreamFlush(*stream) == 0);
    FileBox left(0, std::make_shared<CrashDisk>(box.disk->now()));
    REQUIRE(left.Open(u"file", &stream, {}) == 0);
    CHECK(ReadAll(*stream, &found) == 0);
    CHECK((found == bytes));
    stream.reset();
  }
}

TEST_CASE("a file that can't be cut for want of room to free its index stays whole") {
  struct {
    size_t cut;
    uint32_t room;  // in pages: enough to change some of its index, but not all
  } cases[] = {{0, 1}, {1000, 3}};
  for (const auto& [cut, room] : cases) {
    CAPTURE(cut);
    FileBox box(512);
    StreamOwner stream, other, rest;
    const Bytes bytes(200000, 'a');  // four pages of its index, and one above
    Bytes found;
    size_t count = 0;
    REQUIRE(box.Open(u"other", &other) == 0);
    REQUIRE(box.Open(u"rest", &rest) == 0);
    REQUIRE(box.Open(u"file", &stream) == 0);
    REQUIRE(VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count) == 0);
    REQUIRE(VaultStreamFlush(*stream) == 0);
    REQUIRE(VaultStreamWrite(*other, bytes.data(), 1000, &count) == 0);
    box.disk->SetFault({.call = 0, .forever = true, .flushes = false});
    CHECK(VaultStreamFlush(*other) != 0);  // so the commit before it can't end, and needs the index as it is
    const auto has_room = [&] {
      const BitmapCounts counts = VaultBitmapCounts(*box.handle->mount->bitmap);
      return counts.free - counts.reserve;
    };
    while (has_room() > room) REQUIRE(VaultStreamWrite(*rest, bytes.data(), 480, &count) == 0);
    REQUIRE(has_room() == room);
    CHECK(VaultStreamSetSize(*stream, cut) != 0);
    CHECK(ReadAll(*stream, &found) == 0);
    CHECK((found == bytes));
    box.disk->SetFault({});
    REQUIRE(VaultStreamFlush(*stream) == 0);
    FileBox left(0, std::make_shared<CrashDisk>(box.disk->now()));
    REQUIRE(left.error == 0);
    CHECK(FindPageFault(*left.handle) == "");
  }
}

}  // namespace tarn::vault::test
