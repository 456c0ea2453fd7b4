// A gzip archive: one file, or several that were appended to each other; or a .Z file, which holds one.
//
//   GzipArchive archive;
//   (void)archive.SetArchiveFile("/backup/report.txt.gz");
//   (void)archive.SetFileDecompressedName("/data/report.txt");
//   if (int error = archive.Compress()) return error;
//
//   (void)archive.SetExtractToPath("/restored");
//   if (int error = archive.ExtractAll()) return error;                    // /restored/report.txt
//
// What is compressed are the given bytes, else the source stream, else the named file. An archive is read from the
// given bytes, else the archive stream, else its file. Operations return when they are done, with 0 or an error code,
// whose text is the last error; the events tell what they do meanwhile. An aborted one leaves no output, unless
// DeleteOnAbort is off, and an archive that could not be appended to is as it was.
#pragma once

#include <functional>
#include <memory>
#include <set>

#include "netlib/formats/archive/streams.h"

namespace tarn::formats {

class GzipArchive : public ArchiveComponent {
 public:
  enum class Method { kGzip, kUnixCompress };

  Method method = Method::kGzip;
  CallerStream* source_stream = nullptr;  // as the streams of the options
  bool suggest_compressed_name = false;   // for a member that has no name

  int Config(ConfigSetting& setting, const char** result) override;
  [[nodiscard]] int ResetState();

  [[nodiscard]] int SetFileCompressedName(const char* name);    // to be recorded in the archive
  [[nodiscard]] int SetFileDecompressedName(const char* path);  // the file to compress or to write
  [[nodiscard]] int SetSourceData(ByteView bytes);
  [[nodiscard]] int SetInputBuffer(ByteView archive);  // in place of an archive file

  [[nodiscard]] int Compress();
  [[nodiscard]] int Append();
  [[nodiscard]] int ExtractAll();
  // The next member alone. ReadArchiveInfo tells its names before; without that it happens here.
  [[nodiscard]] int Extract();
  [[nodiscard]] int ReadArchiveInfo();
  bool HasMoreData();

  const std::string& FileCompressedName() const { return member_.name; }
  const std::string& FileDecompressedName() const { return file_name_; }
  int64_t GetDecompressedSize() const;  // as the archive's end tells it, else that of the file; -1 unknown

 protected:
  void ReleaseInput() override;

 private:
  struct Recorded {
    std::string name;
    std::string comment;
  };
  struct OutputFile {
    std::string path;
    LocalFile file;  // closed when it is not to be written
  };
  struct OpenErrors {
    int source_error;
    const char* source_text;
    const char* archive_text;
  };

  // Reading the archive.
  bool HasArchive() const;
  int OpenArchiveFile();
  int ReadInfo();
  int ReadHeader();
  int ReadZeroTerminated(std::string* text);
  int ReadTrailerSize();
  std::string SuggestCompressedName(const std::string& file_name) const;
  std::string MakeDecompressedName() const;

  // Extracting.
  int ExtractMembers();
  int ExtractMember();
  int UnixExtractFile();
  int OpenOutputFile(const char* error_text, OutputFile* output);
  int FinishOutputFile(int error, OutputFile& output);
  int WriteMember(LocalFile* output);
  int DecompressMember(LocalFile* output);
  int CheckCrc();

  // Compressing.
  int BeginCompression(bool* proceed);
  int CompressMember(bool append);
  int CompressToMember(bool append);
  int UnixCompressFile();
  std::unique_ptr<StreamBase> MakeSource();
  std::unique_ptr<StreamBase> MakeOutput(bool append);
  int WriteArchive(StreamBase* output, bool append, const OpenErrors& errors,
                   const std::function<int(StreamBase& source)>& write);
  int CopyToCompressor(StreamBase& source, StreamBase& destination);

  std::unique_ptr<StreamBase> input_;
  std::set<platform::FileId> written_;  // outputs since the archive was opened
  bool extraction_finished_ = false;
  bool info_read_ = false;
  int member_index_ = 0;
  int64_t header_bytes_ = 0;
  int64_t modified_time_ = 0;  // the member's, local in milliseconds since 1970; 0 when none is recorded
  uint32_t crc_ = 0;
  int64_t decompressed_size_ = -1;

  Recorded member_;  // as the archive has it
  Recorded given_;   // for what is compressed
  std::string file_name_;
  bool file_name_is_given_ = false;  // else it comes from the archive read last
  String archive_data_;
  String source_data_;
};

}  // namespace tarn::formats
