// What all archives have in common: where they are, how files are chosen and replaced, who hears of the progress, and
// that one operation runs at a time. GzipArchive and ArchiveZlibCodec are built on it.
//
//   archive.options.exclusion_list = "*.tmp|/data/cache/";
//   if (int error = archive.SetArchiveFile("/backup/data.gz")) return error;
//
// Results are 0 or error codes, whose text is the component's last error. Paths are narrow texts in its code page.
// One thread at a time; only Abort may come from others.
#pragma once

#include <atomic>
#include <string>

#include "netlib/base/component/component_base.h"
#include "netlib/base/files/stream_source.h"
#include "netlib/base/out_of_memory.h"
#include "netlib/base/text/packed_string_list.h"
#include "platform/files/names.h"

namespace tarn::formats {

// What an application hears while an operation runs; it may then ask the archive and abort it, not change it.
class ArchiveEvents {
 public:
  virtual void FireBeginFile(int /*index*/, bool* /*skip*/) {}
  virtual void FireEndFile(int /*index*/) {}
  virtual void FireError(const char* /*text*/, int /*code*/, int /*index*/, const char* /*file_name*/,
                         bool* /*go_on*/) {}
  // The file exists. Another name may be handed back.
  virtual void FireOverwrite(std::string* /*file_name*/, bool* /*overwrite*/) {}
  // The block is empty unless WriteToProgressEvent is on. A result other than 0 ends a gzip extraction.
  virtual int FireProgress(ByteView /*block*/, const char* /*file_name*/, int64_t /*processed*/,
                           int /*percent*/) {
    return 0;
  }
  // With WriteToProperties one of these gets every block, as SelectFirstPropertyHook and its like say.
  virtual int FireFirstProperty(ByteView /*block*/, int /*index*/) { return 0; }
  virtual int FireSecondProperty(int /*index*/, ByteView /*block*/) { return 0; }

 protected:
  ~ArchiveEvents() = default;
};

struct ArchiveOptions {
  std::string exclusion_list;  // names, paths, folders ("/data/") and masks, with "|" between them
  int compression_level = 4;
  bool overwrite = true;
  bool overwrite_read_only_files = false;
  bool include_subdirectories = true;
  bool continue_after_errors = false;
  bool write_to_progress_event = false;
  bool write_to_file = true;  // only stored, as are the next two texts
  std::string encoding = "UTF-8";
  std::string file_hash_algorithm;
  bool delete_on_abort = true;
  bool preserve_modified_time = true;
  std::string excluded_attributes;  // letters: A archive, H hidden, R read-only, S system
  bool write_to_properties = false;
  bool check_for_file_locks = false;
  int filenames_case_sensitive = 2;  // only 1 makes case count

  // An application's streams, read and written in place of the archive file. One that is to be closed afterwards is
  // gone from here once an operation has taken it.
  CallerStream* archive_stream = nullptr;
  CallerStream* output_stream = nullptr;
  bool close_stream_after_compress = true;
  bool close_stream_after_extract = true;
};

// A file or folder that is to go into an archive. All is zero for one that has vanished.
struct FileInfo {
  FileInfo(const char* file_path, int path_code_page);

  const char* path;
  int code_page;
  platform::FileAttributeData attributes;
};

class ArchiveComponent : public ComponentBase {
 public:
  ArchiveOptions options;
  ArchiveEvents* events = nullptr;

  int Config(ConfigSetting& setting, const char** result) override;
  [[nodiscard]] int ResetDefaults();  // everything as it was at first, but for the events

  [[nodiscard]] int SetArchiveFile(const char* name);
  const std::string& ArchiveFile() const { return archive_file_; }
  [[nodiscard]] int SetFileHashAlgorithm(const char* name);
  void SetExtractToPath(const char* folder);
  int NotImplemented();

  void Abort() { aborted_ = true; }  // the running operation ends with kInterrupted
  void SelectFirstPropertyHook() { first_property_hook_ = true; }
  void SelectSecondPropertyHook() { first_property_hook_ = false; }

  // Which files belong into an archive.
  bool ShouldSkipFile(const char* path, unsigned attributes) const;
  unsigned ExcludedAttributeMask() const;
  bool MatchesFileList(const char* path, const std::string& list) const;
  bool PathsEqual(const std::string& a, const std::string& b) const;  // with "\" and "/" alike
  // Looks at the first characters alone: "/database" is under "/data".
  bool IsPathUnder(const std::string& path, const std::string& directory) const;
  bool IsArchiveFile(const char* path) const;  // also through a link
  bool IsInsideDirectory(const char* directory, const char* path) const;
  int CheckEntryPathStaysInside(const char* name) const;  // kLeavesFolder for one like "../x"
  [[nodiscard]] int CheckFileReadable(const char* path, int index, bool* skip);

  // Adds what a folder holds: the entries whose names match the mask, with include_subdirectories also further down.
  // The archive itself and the paths in the list are left out. A link to a folder is not followed.
  [[nodiscard]] int WalkDirectory(const char* mask, const std::string& directory,
                                  const std::string& relative_base, const PackedStringList& exclude_list);
  // Adds one entry and, if wanted, all below it.
  [[nodiscard]] int WalkDirectoryStep(const std::string& path, const std::string& relative_name,
                                      const PackedStringList& exclude_list, bool recurse,
                                      const FileInfo& info);

  // For the codecs and streams that work for the archive. Between two blocks they ask whether to go on, which handles
  // one message of the thread: kInterrupted after an abort.
  [[nodiscard]] int CheckInterrupted() { return !aborted_ && DoEvents() ? 0 : Interrupted(); }
  [[nodiscard]] int ReportProgress(const std::string& file_name, int64_t processed, int index,
                                   ByteView block) {
    return events ? FireProgress(file_name, processed, index, block) : 0;
  }
  // The text with the file's name and the thread's last system error.
  int FailWithFileName(int code, const char* text, const std::string& file_name);
  int64_t ProcessedBytes() const { return processed_bytes_; }

 protected:
  virtual void ReleaseInput() = 0;  // closes the archive

  // Runs an operation unless one is running already: then kComponentBusy. An abort of an earlier one is forgotten.
  template <typename Work>
  [[nodiscard]] int RunOperation(Work work) {
    if (int error = RefuseWhileBusy()) return error;
    struct Busy {
      bool& flag;
      explicit Busy(bool& busy) : flag(busy) { flag = true; }
      ~Busy() { flag = false; }
    } busy(busy_);
    aborted_ = false;
    return CatchOutOfMemory(work);
  }
  [[nodiscard]] int RefuseWhileBusy();
  bool DoEvents();

  // Whether the archive may be written, after asking about a file that is in the way.
  [[nodiscard]] int BeginOperation(bool* proceed);
  [[nodiscard]] int PrepareOutputFile(std::string* path, int index, bool* proceed);
  [[nodiscard]] int MakeDirectories(const std::string& path);  // up to the last separator

  // Whether to go on after an error.
  bool ReportError(const std::string& text, int code, int index, const std::string& file_name);

  // With "\" for "/" on a drive; the host's paths stay as they are.
  static std::string InItsForm(const char* path);

  // One for a format that holds folders.
  virtual int AddEntry(bool is_directory, const char* path, const char* relative_name, const FileInfo& info);

  std::string archive_file_;
  std::string extract_to_path_;
  int64_t processed_bytes_ = 0;
  int64_t total_bytes_ = 0;

 private:
  int Interrupted();
  int FireProgress(const std::string& file_name, int64_t processed, int index, ByteView block);
  bool IsCaseSensitive() const { return options.filenames_case_sensitive == 1; }
  std::string FullPathOf(const std::string& path) const;
  std::string WithFullDirectory(const std::string& path) const;
  bool MatchesListEntry(const std::string& path, const std::string& entry) const;

  bool busy_ = false;
  std::atomic<bool> aborted_ = false;
  bool first_property_hook_ = false;
};

}  // namespace tarn::formats
