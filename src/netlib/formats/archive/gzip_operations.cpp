// GzipArchive: what it does with archives.
#include <algorithm>
#include <vector>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/encoding/dates.h"
#include "netlib/base/files/files_by_name.h"
#include "netlib/crypto/primitives/crc32.h"
#include "netlib/formats/archive/gzip_archive.h"
#include "netlib/formats/archive/unix_compress.h"
#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

// The most that is read at once, of a source to compress as well as of the archive.
constexpr int kInputBlock = 16384;
constexpr int kOutputBlock = 32768;

// Cuts an archive back to the length that it had when this was opened, unless what was appended is whole.
class AppendUndo {
 public:
  // Runs on each way out of WriteArchive. After Keep, or an Open that failed, the file is closed
  // and nothing is cut.
  ~AppendUndo() {
    if (archive_.IsOpen()) (void)archive_.SetLength(length_);
  }
  [[nodiscard]] int Open(const std::string& path, int code_page) {
    if (int error = archive_.OpenEx(path.c_str(), 0, code_page, false)) return error;
    length_ = archive_.Length();
    // Without a known length there is nothing to cut back to, so the file is closed and the
    // destructor leaves it alone.
    return length_ < 0 ? archive_.Close(), +FileError::kReadFailed : 0;
  }
  void Keep() { archive_.Close(); }

 private:
  LocalFile archive_;
  int64_t length_ = 0;
};

}  // namespace

int GzipArchive::Compress() {
  return RunOperation(
      [this] { return method == Method::kGzip ? CompressMember(false) : UnixCompressFile(); });
}

int GzipArchive::Append() {
  return RunOperation([this] {
    if (method == Method::kUnixCompress)
      return SetError(ArchiveError::kNotImplemented,
                      "Append is not supported by the UnixCompress compression method.");
    if (!archive_data_.IsEmpty() || archive_file_.empty())
      return SetError(ArchiveError::kCannotAppendInMemory,
                      "AppendFiles not supported for in-memory archives.");
    return CompressMember(true);
  });
}

int GzipArchive::BeginCompression(bool* proceed) {
  if (int error = BeginOperation(proceed)) return error;
  if (!*proceed || !IsArchiveFile(file_name_.c_str())) return 0;
  return SetError(ArchiveError::kWriteFailed, "File cannot be compressed to itself.");
}

int GzipArchive::CompressMember(bool append) {
  bool proceed = false, skip = false;
  if (int error = BeginCompression(&proceed)) return error;
  if (!proceed) return 0;
  if (events) events->FireBeginFile(0, &skip);
  if (skip) return 0;
  int error = CompressToMember(append);
  // Fired for a failed member too, so that each BeginFile that wasn't skipped has its EndFile.
  if (events) events->FireEndFile(0);
  return error;
}

int GzipArchive::CompressToMember(bool append) {
  Recorded member = given_;
  if (member.name.empty()) member.name = SuggestCompressedName(file_name_);
  int64_t modified_time = 0, unused = 0;
  (void)GetFileTimesUtc(file_name_.c_str(), &modified_time, &unused, &unused, GetCodePage());
  // The result above is not looked at: a time that is still 0 is replaced by the present one,
  // since 0 in the header means that none is recorded.
  if (modified_time == 0) modified_time = GetUnixTimeMillis();

  std::unique_ptr<StreamBase> output = MakeOutput(append);
  // Compressed bytes go from the deflater through progress to the output. Each refers to the one
  // declared before it, so the order of the three matters.
  ProgressStream progress(*this, member.name, output.get());
  DeflateWriteStream deflater(progress, options.compression_level);
  if (int error = deflater.OpenWrite()) return SetError(error, "Could not initialize compression.");
  constexpr OpenErrors kErrors = {ArchiveError::kWriteFailed, "Cannot open file to be compressed",
                                  "Cannot open archive file for writing"};
  return WriteArchive(output.get(), append, kErrors, [&](StreamBase& source) {
    if (deflater.WriteGzipHeader(member.name, member.comment, modified_time) != 0)
      return SetError(ArchiveError::kWriteFailed, "Error writing gzip header.");
    if (int error = CopyToCompressor(source, deflater)) return error;
    // This ends the deflate data first, so what the compressor still holds is written here too.
    if (deflater.WriteGzipFooter() != 0)
      return SetError(ArchiveError::kWriteFailed, "Error writing gzip footer.");
    // An abort asked for during the last block still counts, and gives WriteArchive the error by
    // which it removes a new file.
    return CheckInterrupted();
  });
}

int GzipArchive::UnixCompressFile() {
  if (source_data_.IsEmpty() && !source_stream && file_name_.empty())
    return SetError(ArchiveError::kNothingToCompress, "No files to compresss.");
  bool proceed = false;
  if (int error = BeginCompression(&proceed)) return error;
  if (!proceed) return 0;
  std::unique_ptr<StreamBase> output = MakeOutput(false);
  constexpr OpenErrors kErrors = {ArchiveError::kReadFailed, "File not found",
                                  "Unable to write to specified archive file"};
  return WriteArchive(output.get(), false, kErrors,
                      [&](StreamBase& source) { return UnixCompressEncode(source, output.get(), *this); });
}

std::unique_ptr<StreamBase> GzipArchive::MakeSource() {
  if (!source_data_.IsEmpty()) return std::make_unique<MemoryStream>(source_data_);
  // Take clears source_stream when the stream is to be closed, so it then serves for one operation
  // only.
  if (source_stream) return FileStreamAdapter::Take(&source_stream, options.close_stream_after_compress);
  return std::make_unique<ArchiveFileStream>(file_name_, GetCodePage());
}

// Null when only the events get the data.
std::unique_ptr<StreamBase> GzipArchive::MakeOutput(bool append) {
  // Appending goes to the named file even when an output stream is set, as that file is what
  // AppendUndo cuts back.
  if (options.output_stream && !append)
    return FileStreamAdapter::Take(&options.output_stream, options.close_stream_after_compress);
  if (archive_file_.empty()) return nullptr;
  return std::make_unique<ArchiveFileStream>(archive_file_, !append, GetCodePage());
}

// Opens the source, then the output, lets the given function encode from one to the other, and
// settles what stays on disk. A null output is allowed and counts as open.
int GzipArchive::WriteArchive(StreamBase* output, bool append, const OpenErrors& errors,
                              const std::function<int(StreamBase& source)>& write) {
  std::unique_ptr<StreamBase> source = MakeSource();  // before the archive that it may replace is touched
  if (source->OpenRead() != 0) return FailWithFileName(errors.source_error, errors.source_text, file_name_);
  const int64_t length = source->GetLength(), position = source->GetPosition();
  if (length < 0 || position < 0)
    return SetError(ArchiveError::kReadFailed, "Could not read file for compression.");
  // A source that isn't at its start gives only the rest: 1,000 bytes at position 200 make a total
  // of 800.
  total_bytes_ = length - position;
  processed_bytes_ = 0;
  // An abort that is seen here leaves the archive as it is, as the output isn't open yet.
  if (int error = CheckInterrupted()) return error;

  AppendUndo undo;
  // The undo has to measure the old length before anything is appended.
  bool is_open = !append || undo.Open(archive_file_, GetCodePage()) == 0;
  if (is_open && output) is_open = output->OpenWrite() == 0 && (!append || output->SeekEnd(0) >= 0);
  if (!is_open) return FailWithFileName(ArchiveError::kWriteFailed, errors.archive_text, archive_file_);

  int error = write(*source);
  // The output is closed before the undo cuts the file or the file is deleted, so that nothing is
  // written after that. A failed close is an error of its own only when there is no earlier one.
  int lost = output ? output->Close() : 0;
  if (lost && !error) error = SetError(lost, "Could not write compressed file chunk.");
  if (!error) undo.Keep();
  // The cast tells a file from a caller's stream and gives null for a null output. After an append
  // the old members must stay, so that file is cut back and not deleted.
  const bool is_new_file = !append && dynamic_cast<ArchiveFileStream*>(output);
  if (error == ArchiveError::kInterrupted && is_new_file && options.delete_on_abort)
    (void)DeleteFileByName(archive_file_.c_str(), GetCodePage());
  return error;
}

int GzipArchive::CopyToCompressor(StreamBase& source, StreamBase& destination) {
  SourceBlocks blocks(source, total_bytes_, kInputBlock);
  for (ByteView block;;) {
    if (int error = CheckInterrupted()) return error;
    if (blocks.Next(&block) != 0)
      return SetError(ArchiveError::kReadFailed, "Could not read file for compression.");
    if (block.empty()) return 0;
    // Counted before the write, as ProgressStream reports this number while the block is being
    // compressed.
    processed_bytes_ += static_cast<int64_t>(block.size());
    if (int error = destination.Write(block.data(), static_cast<int>(block.size())))
      return SetError(error, "Could not write compressed file chunk.");
  }
}

int GzipArchive::Extract() {
  return RunOperation([this] {
    if (!HasArchive())
      return SetError(ArchiveError::kNoArchive, "A valid archive stream or filename must be specified.");
    int error = method == Method::kGzip ? ExtractMember() : UnixExtractFile();
    // After a gzip member that went well the input stays open, so that the next call can go on
    // behind it. After an error its position can't be relied on, and it is dropped.
    if (error) ReleaseInput();
    return error;
  });
}

int GzipArchive::ExtractAll() {
  return RunOperation([this] {
    if (!HasArchive())
      return SetError(ArchiveError::kNoArchive, "A valid archive filename must be specified.");
    extraction_finished_ = false;
    int error = method == Method::kGzip ? ExtractMembers() : UnixExtractFile();
    ReleaseInput();
    extraction_finished_ = method == Method::kGzip || error == 0;
    return error;
  });
}

int GzipArchive::ExtractMembers() {
  // An input that is open already is read on from where it stands.
  if (!input_)
    if (int error = OpenArchiveFile()) return error;
  // An empty archive has no member for the loop to fail on, so it is refused here.
  if (member_index_ == 0 && input_->GetLength() == 0)
    return SetError(ArchiveError::kReadFailed, "Error while reading gzip file content.");
  while (HasMoreData()) {
    if (int error = CheckInterrupted()) return error;
    int error = ReadInfo();
    // Behind a whole member, bytes that are no header count as garbage, not as a bad archive. When
    // ReportError returns true the extraction ends with 0, and the members before it are kept. A
    // bad header on the first member is an ordinary error.
    if (error == ArchiveError::kInvalidHeader && member_index_ > 0) {
      constexpr int kGarbage = ArchiveError::kTrailingGarbage;
      return ReportError("Trailing garbage data detected.", kGarbage, member_index_, "") ? 0 : kGarbage;
    }
    if (!error) error = ExtractMember();
    if (error) return error;
  }
  if (input_->GetLength() >= 0) return 0;
  return SetError(ArchiveError::kReadFailed, "Error while reading gzip file content.");
}

int GzipArchive::ExtractMember() {
  if (!input_)
    if (int error = OpenArchiveFile()) return error;
  total_bytes_ = input_->GetLength();
  processed_bytes_ = 0;
  if (int error = ReadInfo()) return error;
  processed_bytes_ += header_bytes_;
  if (!HasMoreData()) return SetError(ArchiveError::kReadFailed, "Error while reading gzip file content.");

  bool skip = false;
  if (events) events->FireBeginFile(member_index_, &skip);
  OutputFile output;
  // A skipped member is still decompressed and its CRC checked, with no file to write to, since
  // that is how the start of the next one is found.
  if (!skip)
    if (int error = OpenOutputFile("Could not open file for writing", &output)) return error;
  if (int error = FinishOutputFile(WriteMember(output.file.IsOpen() ? &output.file : nullptr), output))
    return error;
  // What was read of the header belongs to the member that is now done. The index goes up only
  // after a success, and EndFile gets the old one.
  info_read_ = false;
  const int index = member_index_++;
  if (events) events->FireEndFile(index);
  DoEvents();
  return 0;
}

int GzipArchive::UnixExtractFile() {
  if (archive_file_.empty() && archive_data_.IsEmpty())
    return SetError(ArchiveError::kNoArchive, "A valid archive filename must be specified.");
  if (int error = ReadInfo()) return error;
  if (!input_)
    if (int error = OpenArchiveFile()) return error;
  total_bytes_ = input_->GetLength();
  OutputFile output;
  if (int error = OpenOutputFile("Unable to open file for writing", &output)) return error;
  FileStreamAdapter stream({.file = &output.file});
  // The stream is null when the file is to stay as it is; the archive is decoded all the same.
  int error = UnixCompressDecode(*input_, output.file.IsOpen() ? &stream : nullptr, *this, file_name_);
  if (int failed = FinishOutputFile(error, output)) return failed;
  ReleaseInput();
  return 0;
}

// Leaves the file closed when it exists and is to stay as it is.
int GzipArchive::OpenOutputFile(const char* error_text, OutputFile* output) {
  if (!extract_to_path_.empty()) (void)MakeDirectories(extract_to_path_);
  // Ids are compared, not names, so another path to the same file is noticed as well. When member
  // 0 wrote report.txt, a member 1 of that name becomes report.txt.1, and report.txt.1.1 if that
  // is taken too. A path without a file has no id and ends the search.
  auto is_written_already = [&] {
    auto id = GetFileIdByName((extract_to_path_ + file_name_).c_str(), GetCodePage());
    return id && written_.contains(*id);
  };
  while (is_written_already()) file_name_ += "." + std::to_string(member_index_);  // as in `cat a.gz b.gz`

  output->path = extract_to_path_ + file_name_;
  bool proceed = false;
  // The path is handed over by pointer and may come back changed, so what follows uses
  // output->path and not the name it was made from.
  if (int error = PrepareOutputFile(&output->path, member_index_, &proceed)) return error;
  if (!proceed) return 0;
  const char* path = output->path.c_str();
  // Writing over the archive while it is read would destroy the members still to be extracted.
  if (IsArchiveFile(path))
    return SetError(ArchiveError::kWriteFailed, ("Unable to write file: " + output->path).c_str());
  if (int error = CheckInterrupted()) return error;
  if (output->file.OpenEx(path, 0, GetCodePage(), true) != 0)
    return FailWithFileName(ArchiveError::kWriteFailed, error_text, output->path);
  // Looked up after the opening, as a new file has no id before.
  if (auto id = GetFileIdByName(path, GetCodePage())) written_.insert(*id);
  return 0;
}

int GzipArchive::FinishOutputFile(int error, OutputFile& output) {
  if (!output.file.IsOpen()) return error;
  // Closed before it may be deleted. A failed close can mean lost data, so it is an error unless
  // there is an earlier one, which is kept.
  if (int lost = output.file.Close(); lost && !error)
    return SetError(lost, "Error while writing decompressed file.");
  if (error == ArchiveError::kInterrupted && options.delete_on_abort)
    (void)DeleteFileByName(output.path.c_str(), GetCodePage());
  return error;
}

int GzipArchive::WriteMember(LocalFile* output) {
  if (int error = DecompressMember(output)) return error;
  // This comes after the last write, which would set the time anew, and while the file is still
  // open.
  if (output && options.preserve_modified_time && modified_time_ != 0) output->SetTimesLocal(modified_time_);
  if (int error = CheckCrc()) return error;
  // A last report without data, now that the trailer is counted too.
  if (int error = ReportProgress(file_name_, processed_bytes_, member_index_, {})) return error;
  return CheckInterrupted();
}

int GzipArchive::DecompressMember(LocalFile* output) {
  auto fail = [this](const char* text) { return SetError(ArchiveError::kReadFailed, text); };
  ZlibInflater inflater;
  if (inflater.Reset() != 0) return fail("Could not read gzip file");
  std::vector<uint8_t> input(kInputBlock), block(kOutputBlock);
  int64_t left = total_bytes_ - input_->GetPosition();
  crc_ = 0;
  while (!inflater.HasEnded()) {
    // 20,000 bytes left are read as 16,384 and 3,616. When none are left before the deflate data
    // has ended, the archive is cut short.
    const int count = static_cast<int>(std::min<int64_t>(left, kInputBlock));
    if (count <= 0 || input_->Read(input.data(), count) != 0)
      return fail("Error while reading gzip file content.");
    left -= count;
    inflater.SetInput({input.data(), static_cast<size_t>(count)});
    do {
      if (int error = CheckInterrupted()) return error;
      const size_t before = inflater.RemainingInput();
      size_t produced = 0;
      if (inflater.Step(block.data(), block.size(), &produced) != 0)
        return fail("Error while decompressing content.");
      // crc_ is kept in its final, inverted form. The two inversions cancel out between blocks, so
      // Crc32 goes on from its own state, which is 0xFFFFFFFF at first.
      crc_ = ~crypto::Crc32(~crc_, block.data(), produced);
      // Only what the inflater took is counted, as the rest of the buffer may belong to the
      // trailer or the next member.
      processed_bytes_ += static_cast<int64_t>(before - inflater.RemainingInput());
      // In a do loop this goes to the condition, so the inflating goes on without reports or
      // writes.
      if (!output) continue;
      if (int error = ReportProgress(member_.name, processed_bytes_, member_index_, {block.data(), produced}))
        return error;
      if (int error = output->Write(block.data(), static_cast<int>(produced)))
        return SetError(error, "Error while writing decompressed file.");
    } while (inflater.HasMore());
  }
  // A block can reach past the deflate data. If that ends after 10,000 of 16,384 bytes, the input
  // goes back by 6,384, to where CheckCrc reads the trailer.
  const int64_t unused = static_cast<int64_t>(inflater.RemainingInput());
  if (unused == 0 || input_->SeekCurrent(-unused) >= 0) return 0;
  return fail("Error while reading gzip file content.");
}

int GzipArchive::CheckCrc() {
  uint8_t trailer[8];
  processed_bytes_ += sizeof trailer;
  // All eight bytes are read, so that the input then stands behind the member; the CRC is in the
  // first four. A trailer that is cut short gives the same error as a wrong one.
  if (input_->Read(trailer, sizeof trailer) == 0 && LoadLittle<uint32_t>(trailer) == crc_) return 0;
  return SetError(ArchiveError::kWrongChecksum, "The CRC-32 checksum is incorrect.");
}

}  // namespace tarn::formats
