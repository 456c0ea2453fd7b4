/*
 * Reads what a gzip archive tells about its content and works out a name for the extracted file.
 * OpenArchiveFile turns bytes in memory, the application's stream or a named file into `input_`.
 * ReadInfo then reads the header and the size at the end, and leaves the position at the
 * compressed data. What it finds replaces `member_`, while `given_` keeps what the caller set.
 * ReleaseInput drops the open input and the mark that its header was read, so that the next
 * reading starts from the beginning.
 */
#include "netlib/formats/archive/gzip_archive.h"

#include <algorithm>
#include <vector>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/encoding/dates.h"
#include "netlib/base/files/files_by_name.h"
#include "netlib/base/files/path_text.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

constexpr const char* kBadHeader = "The GZIP header is invalid.";

// The last part of a path, and never one that would lead to another place: "C:x" is a path too. Empty when it names no
// file.
std::string NamePartOf(const std::string& path) {
  // Without a separator, npos + 1 is 0 and the whole path is taken. The loop removes repeated
  // drives too: "dir/C:D:x" ends as "x".
  std::string name = path.substr(path.find_last_of("/\\") + 1);
  while (name.size() > 1 && name[1] == ':') name.erase(0, 2);
  return name == "." || name == ".." ? "" : name;
}

bool EndsInGz(const std::string& path) {
  return path.size() > 4 && EqualsIgnoreCase(std::string_view(path).substr(path.size() - 3), ".gz");
}

std::string WithoutGz(const std::string& path) {
  return path.substr(0, path.size() - 3);
}

// A recorded text that is none in the code page is Latin-1 (RFC 1952, 2.3.1).
std::string ReadableText(const std::string& text, int code_page) {
  String converted;
  if (!HasNonAscii(text.data(), static_cast<int>(text.size())) ||
      converted.AssignUtf16FromCodePage(text.c_str(), code_page) == 0)
    return text;
  // Latin-1 has the same numbers as the first 256 characters of Unicode, so byte 0xE9 becomes
  // U+00E9. The cast matters: where char is signed, the same byte would become 0xFFE9.
  std::u16string wide;
  for (char c : text) wide += static_cast<uint8_t>(c);
  return converted.AssignMultiByteFromUtf16(wide.c_str(), code_page) == 0 ? converted.Data() : text;
}

}  // namespace

int GzipArchive::Config(ConfigSetting& setting, const char** result) {
  if (setting.Is("FileComment")) {
    if (setting.is_query) return SetConfigResult(result, member_.comment.c_str());
    // `member_` answers the next query, and `given_` keeps the text when reading an archive
    // replaces `member_`.
    member_.comment = given_.comment = setting.value.View();
    return 0;
  }
  // An attempt to set the size is not taken here and goes on to the base class.
  if (setting.Is("FileDecompressedSize") && setting.is_query)
    return SetConfigResult(result, std::to_string(GetDecompressedSize()).c_str());
  if (setting.Is("SuggestCompressedName")) {
    if (setting.is_query) return SetConfigResult(result, suggest_compressed_name ? "1" : "0");
    suggest_compressed_name = setting.GetBool();
    return 0;
  }
  return ArchiveComponent::Config(setting, result);
}

int GzipArchive::ResetState() {
  // First, because it refuses during an operation, before anything has changed. It also drops the
  // input, which may have been made from `archive_data_`, before those bytes are cleared.
  if (int error = ResetDefaults()) return error;
  method = Method::kGzip;
  source_stream = nullptr;
  suggest_compressed_name = false;
  member_ = given_ = {};
  file_name_.clear();
  file_name_is_given_ = false;
  archive_data_.Clear();
  source_data_.Clear();
  modified_time_ = 0;
  crc_ = 0;
  decompressed_size_ = -1;
  return 0;
}

int GzipArchive::SetFileCompressedName(const char* name) {
  if (int error = RefuseWhileBusy()) return error;
  String path;
  if (int error = PathAfterLastColon(name, path)) return error;
  member_.name = given_.name = path.View();
  return 0;
}

// The flag marks the name as the caller's. ReadInfo may then use it for a suggestion, and clears
// the flag once it puts a derived name in its place.
int GzipArchive::SetFileDecompressedName(const char* path) {
  if (int error = RefuseWhileBusy()) return error;
  file_name_ = InItsForm(path);
  file_name_is_given_ = true;
  return 0;
}

int GzipArchive::SetSourceData(ByteView bytes) {
  if (int error = RefuseWhileBusy()) return error;
  return source_data_.Assign(bytes);
}

// The old input goes before its bytes are replaced. The file name is cleared as well, or names
// would still be derived from a file that is no longer the archive.
int GzipArchive::SetInputBuffer(ByteView archive) {
  if (int error = RefuseWhileBusy()) return error;
  ReleaseInput();
  archive_file_.clear();
  return archive_data_.Assign(archive);
}

// Prefers the size recorded in the archive; without one it asks the disk for the file under the
// current name. -1 means that neither is known.
int64_t GzipArchive::GetDecompressedSize() const {
  if (decompressed_size_ >= 0) return decompressed_size_;
  return PathExists(file_name_.c_str(), GetCodePage()) ? GetFileSizeByName(file_name_.c_str(), GetCodePage())
                                                       : -1;
}

void GzipArchive::ReleaseInput() {
  input_.reset();
  written_.clear();
  extraction_finished_ = info_read_ = false;
  member_index_ = 0;
}

// `input_` has to count: a stream that is to be closed afterwards has left the options once it was
// taken, and nothing else would show that there is an archive.
bool GzipArchive::HasArchive() const {
  return input_ || !archive_file_.empty() || !archive_data_.IsEmpty() || options.archive_stream;
}

// Bytes in memory win over a stream, and a stream wins over the file name. The recorded size is
// forgotten first, so that it cannot be reported for another archive.
int GzipArchive::OpenArchiveFile() {
  ReleaseInput();
  decompressed_size_ = -1;
  if (!archive_data_.IsEmpty())
    input_ = std::make_unique<MemoryStream>(archive_data_);
  else if (options.archive_stream)
    input_ = FileStreamAdapter::Take(&options.archive_stream, options.close_stream_after_extract);
  else
    input_ = std::make_unique<ArchiveFileStream>(archive_file_, GetCodePage());
  // HasMoreData compares the position with the length, so an input that cannot tell its length is
  // turned down here.
  if (input_->OpenRead() == 0 && input_->GetLength() >= 0) return 0;
  // Comes before ReleaseInput, because the text includes the thread's last system error, which
  // closing the input could change.
  FailWithFileName(ArchiveError::kReadFailed, "Could not open archive file", archive_file_);
  ReleaseInput();
  return ArchiveError::kReadFailed;
}

// Opens the archive when needed; a failed opening looks like no more data, with the reason in the
// last error. The busy test applies just to that opening, so a running operation may ask about the
// input it has open. Bytes left over may be a further member, as gzip members can follow one
// another.
bool GzipArchive::HasMoreData() {
  if (extraction_finished_) return false;
  if (!input_ && (RefuseWhileBusy() != 0 || OpenArchiveFile() != 0)) return false;
  return input_->GetPosition() < input_->GetLength();
}

int GzipArchive::ReadArchiveInfo() {
  if (int error = RefuseWhileBusy()) return error;
  if (!HasArchive())
    return SetError(ArchiveError::kNoArchive, "A valid archive stream or filename must be specified.");
  return CatchOutOfMemory([this] { return ReadInfo(); });
}

int GzipArchive::ReadInfo() {
  // The position is already past the header, and a second reading would take compressed data for
  // one.
  if (info_read_) return 0;
  // This format records no name, so nothing is opened and the path has to do: "/b/log.Z" gives
  // "log", "/b/log" gives "log.uncompressed", and bytes in memory give "temp.uncompressed".
  if (method == Method::kUnixCompress) {
    const std::string path = archive_data_.IsEmpty() ? archive_file_ : "temp";
    std::string name = path.ends_with(".Z") ? NamePartOf(path.substr(0, path.size() - 2)) : "";
    if (name.empty()) name = NamePartOf(path) + ".uncompressed";
    member_ = {.name = name, .comment = {}};
    file_name_ = name;
    file_name_is_given_ = false;
    info_read_ = true;
    return 0;
  }
  if (!input_)
    if (int error = OpenArchiveFile()) return error;
  member_ = {};
  header_bytes_ = 0;
  if (HasMoreData()) {
    const int64_t start = input_->GetPosition();
    if (int error = ReadHeader()) return error;
    // A recorded name like "dir/.." names no file. Cleared, it makes way for a suggested or
    // derived one.
    if (NamePartOf(member_.name).empty()) member_.name.clear();
    header_bytes_ = input_->GetPosition() - start;
    if (int error = ReadTrailerSize()) return error;
  }
  if (member_.name.empty() && suggest_compressed_name)
    member_.name = SuggestCompressedName(file_name_is_given_ ? file_name_ : "");
  file_name_ = MakeDecompressedName();
  file_name_is_given_ = false;
  info_read_ = true;
  return 0;
}

// The optional fields have a fixed order: extra field, name, comment, header CRC. Each one flagged
// must be consumed in turn, or the position would not end at the compressed data.
int GzipArchive::ReadHeader() {
  auto fail = [this] { return SetError(ArchiveError::kInvalidHeader, kBadHeader); };
  uint8_t fixed[10], number[2];
  if (input_->Read(fixed, sizeof fixed) != 0) return fail();
  if (!std::equal(std::begin(kGzipMagic), std::end(kGzipMagic), fixed)) return fail();
  const uint8_t flags = fixed[3];
  // A reserved bit may announce a field unknown here, and what follows could not be told apart.
  if (flags & GzipFlag::kReserved) return fail();
  // Held in 64 bits, since the milliseconds would overflow 32. A time of 0 means that none was
  // recorded.
  const int64_t seconds = LoadLittle<uint32_t>(fixed + 4);
  modified_time_ = seconds ? UnixMillisUtcToLocal(seconds * 1000) : 0;
  if (flags & GzipFlag::kExtra) {
    if (input_->Read(number, sizeof number) != 0) return fail();
    std::vector<uint8_t> extra(LoadLittle<uint16_t>(number));
    if (input_->Read(extra.data(), static_cast<int>(extra.size())) != 0) return fail();
  }
  if (flags & GzipFlag::kName)
    if (int error = ReadZeroTerminated(&member_.name)) return error;
  if (flags & GzipFlag::kComment)
    if (int error = ReadZeroTerminated(&member_.comment)) return error;
  if (flags & GzipFlag::kHeaderCrc && input_->Read(number, sizeof number) != 0) return fail();
  return 0;
}

// Takes up to 498 bytes and then needs the zero. A longer text or an early end of the input leaves
// `byte` at something else and is an error.
int GzipArchive::ReadZeroTerminated(std::string* text) {
  constexpr size_t kLongest = 498;
  std::string bytes;
  int byte;
  while ((byte = input_->ReadByte()) > 0 && bytes.size() < kLongest) bytes += static_cast<char>(byte);
  if (byte != 0) return SetError(ArchiveError::kInvalidHeader, "File name unreadable.");
  *text = ReadableText(bytes, GetCodePage());
  return 0;
}

// The size stands at the archive's very end: that of its last member.
int GzipArchive::ReadTrailerSize() {
  // Remembered because reading the size moves to the end, and the extraction has to start here.
  // The format keeps the size modulo 2^32, so 5 GiB show as 1 GiB.
  const int64_t data = input_->GetPosition();
  uint8_t size[4];
  decompressed_size_ = -1;
  if (input_->SeekEnd(-4) >= 0 && input_->Read(size, sizeof size) == 0)
    decompressed_size_ = LoadLittle<uint32_t>(size);
  // With nothing after the header, the end is already the right place.
  if (data == input_->GetLength() || input_->SeekBegin(data) == data) return 0;
  return SetError(ArchiveError::kReadFailed, "Error while reading gzip file content.");
}

// "/b/data.gz" suggests "data", and "/b/data.bin" suggests "data.bin.zipped".
std::string GzipArchive::SuggestCompressedName(const std::string& file_name) const {
  if (!file_name.empty()) return NamePartOf(file_name);
  return NamePartOf(EndsInGz(archive_file_) ? WithoutGz(archive_file_) : archive_file_ + ".zipped");
}

// A recorded name comes first, cut to its last part. Otherwise "logs.gz" gives "logs" for member 0
// and "logs.2" for member 2, so later members do not take the first one's name; "logs.bin" gives
// "logs.bin.0.unzipped".
std::string GzipArchive::MakeDecompressedName() const {
  const std::string index = std::to_string(member_index_);
  if (!member_.name.empty()) return NamePartOf(member_.name);
  const std::string name = EndsInGz(archive_file_) ? NamePartOf(WithoutGz(archive_file_)) : "";
  if (name.empty()) return NamePartOf(archive_file_ + "." + index + ".unzipped");
  return name + (member_index_ > 0 ? "." + index : "");
}

}  // namespace tarn::formats
