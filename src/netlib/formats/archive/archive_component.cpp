/*
 * Keeps the settings that archives share and prepares what an operation will write. Settings come
 * by name through Config, which tries its two tables, then two special cases, then the base class,
 * or through setters, several of which refuse while an operation runs. An operation starts at
 * BeginOperation, which closes the input, settles with the application whether the output may be
 * replaced and makes its folders. While it runs, DoEvents takes in messages and FireProgress hands
 * blocks to the application; ReportError lets the application decide whether a failure ends the
 * work.
 */
#include "netlib/formats/archive/archive_component.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/base/files/files_by_name.h"
#include "netlib/base/files/folders.h"
#include "netlib/base/files/wide_name.h"
#include "netlib/formats/errors.h"
#include "platform/threads/messages.h"

namespace tarn::formats {

namespace {

std::string TextOf(const char* text) {
  return text ? text : "";
}

bool IsOnDrive(const std::string& path) {
  return path.size() > 1 && path[1] == ':';
}

// The pointer to member lets one constant table serve the options of whichever archive is asked.
// `answers` is indexed by the flag itself, so false picks the first text.
struct FlagSetting {
  const char* name;
  bool ArchiveOptions::*value;
  bool changes_while_busy = true;
  const char* answers[2] = {"0", "1"};
};

// The two rows with `false` are read for each block in FireProgress; a change halfway would send
// the rest of the blocks elsewhere. The last two rows answer a query with words instead of digits.
constexpr FlagSetting kFlags[] = {
    {"OverwriteReadOnlyFiles", &ArchiveOptions::overwrite_read_only_files},
    {"WriteToProgressEvent", &ArchiveOptions::write_to_progress_event, false},
    {"DeleteOnAbort", &ArchiveOptions::delete_on_abort},
    {"PreserveModifiedTime", &ArchiveOptions::preserve_modified_time},
    {"WriteToFile", &ArchiveOptions::write_to_file},
    {"WriteToProperties", &ArchiveOptions::write_to_properties, false},
    {"CheckForFileLocks", &ArchiveOptions::check_for_file_locks},
    {"CloseStreamAfterCompress", &ArchiveOptions::close_stream_after_compress, true, {"False", "True"}},
    {"CloseStreamAfterExtract", &ArchiveOptions::close_stream_after_extract, true, {"False", "True"}},
};

struct TextSetting {
  const char* name;
  std::string ArchiveOptions::*value;
};

constexpr TextSetting kTexts[] = {
    {"ExcludedAttributes", &ArchiveOptions::excluded_attributes},
    {"Encoding", &ArchiveOptions::encoding},
};

}  // namespace

int ArchiveComponent::Config(ConfigSetting& setting, const char** result) {
  for (const FlagSetting& row : kFlags) {
    if (!setting.Is(row.name)) continue;
    bool& value = options.*row.value;
    if (setting.is_query) return SetConfigResult(result, row.answers[value]);
    // A refusal leaves the value alone and shows in the last error. Config still returns 0, since
    // the name was recognised.
    if (row.changes_while_busy || RefuseWhileBusy() == 0) value = setting.GetBool();
    return 0;
  }
  for (const TextSetting& row : kTexts) {
    if (!setting.Is(row.name)) continue;
    std::string& value = options.*row.value;
    if (setting.is_query) return SetConfigResult(result, value.c_str());
    value = setting.value.View();
    return 0;
  }
  if (setting.Is("fileHashAlgorithm")) {
    if (setting.is_query) return SetConfigResult(result, options.file_hash_algorithm.c_str());
    (void)SetFileHashAlgorithm(setting.value.Data());
    return 0;
  }
  if (setting.Is("FilenamesCaseSensitive")) {
    // Kept as a number because it starts as 2, which a flag could not give back; for comparisons 2
    // counts the same as 0.
    if (setting.is_query) return SetConfigResultInt(result, options.filenames_case_sensitive);
    options.filenames_case_sensitive = setting.GetInt();
    return 0;
  }
  return ComponentBase::Config(setting, result);
}

// The busy test comes first, so a refused reset changes nothing. Assigning fresh options forgets
// the application's stream pointers without closing the streams.
int ArchiveComponent::ResetDefaults() {
  if (int error = RefuseWhileBusy()) return error;
  ReleaseInput();
  ComponentBase::ResetState();
  options = {};
  archive_file_.clear();
  extract_to_path_.clear();
  processed_bytes_ = total_bytes_ = 0;
  first_property_hook_ = false;
  return 0;
}

// Closing the input first keeps a later read from going on in the old archive. A null name becomes
// an empty one, which stands for no file.
int ArchiveComponent::SetArchiveFile(const char* name) {
  if (int error = RefuseWhileBusy()) return error;
  ReleaseInput();
  archive_file_ = TextOf(name);
  return 0;
}

int ArchiveComponent::SetFileHashAlgorithm(const char* name) {
  if (int error = RefuseWhileBusy()) return error;
  options.file_hash_algorithm = TextOf(name);
  return 0;
}

// Ends the folder with a separator so that a name can be appended directly: "C:/out" becomes
// "C:\out\" and "/out" becomes "/out/". An empty folder stays empty, as a separator alone would
// mean the root.
void ArchiveComponent::SetExtractToPath(const char* folder) {
  extract_to_path_ = InItsForm(folder);
  if (extract_to_path_.empty() || extract_to_path_.find_last_of("/\\") == extract_to_path_.size() - 1) return;
  extract_to_path_ += IsOnDrive(extract_to_path_) ? '\\' : '/';
}

std::string ArchiveComponent::InItsForm(const char* path) {
  std::string whole = TextOf(path);
  if (IsOnDrive(whole)) std::replace(whole.begin(), whole.end(), '/', '\\');
  return whole;
}

int ArchiveComponent::NotImplemented() {
  return SetError(ArchiveError::kNotImplemented, "This functionality is not yet implemented");
}

// Catches calls that come back in from an event or a dispatched message while RunOperation is
// still on the stack. The flag is a plain bool and no lock between threads.
int ArchiveComponent::RefuseWhileBusy() {
  return busy_ ? SetError(Error::kComponentBusy, "Component is busy.") : 0;
}

int ArchiveComponent::Interrupted() {
  return SetError(ArchiveError::kInterrupted, "Interrupted");
}

// Handles at most one message per call, and no message means go on. False, after a quit or close
// message, makes CheckInterrupted end the operation; a close message is still dispatched first.
bool ArchiveComponent::DoEvents() {
  platform::Message message;
  if (!platform::PeekMessage(&message)) return true;
  if (message.number == platform::MessageNumber::kQuit) {
    platform::PostQuitMessage(static_cast<int>(message.value));  // for whoever runs this thread
    return false;
  }
  platform::DispatchMessage(message);
  return message.number != platform::MessageNumber::kClose;
}

// Callers have to look at both results: 0 with `proceed` false means that the output is to be left
// alone without an error. A named archive file decides alone; streams and events count as output
// when there is no name.
int ArchiveComponent::BeginOperation(bool* proceed) {
  ReleaseInput();
  *proceed = false;
  if (!archive_file_.empty()) {
    // Passed by address because the overwrite event may hand back another name, which then stays
    // the archive's name and is the one whose folders are made.
    if (int error = PrepareOutputFile(&archive_file_, 0, proceed)) return error;
    return *proceed ? MakeDirectories(archive_file_) : 0;
  }
  *proceed = options.output_stream || options.write_to_progress_event || options.write_to_properties;
  if (*proceed) return 0;
  return SetError(ArchiveError::kNoArchive,
                  "No output would be produced. Specify an archive or enable streaming.");
}

int ArchiveComponent::PrepareOutputFile(std::string* path, int index, bool* proceed) {
  const int code_page = GetCodePage();
  *proceed = true;
  if (PathExists(path->c_str(), code_page)) {
    *proceed = options.overwrite;
    // The option is just the preset answer; the handler may reverse it. The attributes below are
    // read after this, so they belong to the name it handed back.
    if (events) events->FireOverwrite(path, proceed);
  }
  auto refuse = [&](const std::string& text) {
    return ReportError(text, ArchiveError::kWriteFailed, index, *path) ? 0 : +ArchiveError::kWriteFailed;
  };
  if (*proceed && GetFileDosAttributes(path->c_str(), code_page) & platform::FileAttribute::kReadOnly) {
    *proceed = options.overwrite_read_only_files;
    if (!*proceed) return refuse("File " + *path + " exists and is readonly.");
    ClearReadOnlyByName(path->c_str(), code_page);
  }
  if (!*proceed) return 0;
  LocalFile probe;
  int error =
      WithWideName(path->c_str(), code_page, [&](const char16_t* name) { return probe.OpenForWriteW(name); });
  return error ? refuse("Unable to write file: " + *path) : 0;
}

// Makes one folder per separator, from the outside in. "/backup/2024/data.gz" gives "/backup" and
// then "/backup/2024"; the part after the last separator is left out. Leading separators are
// skipped, or the first folder would have an empty name.
int ArchiveComponent::MakeDirectories(const std::string& path) {
  constexpr const char* kSeparators = "/\\";
  size_t end = path.find_first_not_of(kSeparators);
  while ((end = path.find_first_of(kSeparators, end)) != path.npos) {
    // The increment moves the next search past this separator; without it the loop would find the
    // same one forever.
    std::string folder = path.substr(0, end++);
    if (CreateDirectoryByName(folder.c_str(), GetCodePage()) == 0) continue;
    std::string text = "Could not create directory \"" + folder + "\".";
    return SetError(ArchiveError::kCannotCreateFolder, text.c_str());
  }
  return 0;
}

// The option is the preset answer and a handler may overrule it either way. The last error is set
// here when the operation is to end, not for a failure that is passed over.
bool ArchiveComponent::ReportError(const std::string& text, int code, int index,
                                   const std::string& file_name) {
  bool go_on = options.continue_after_errors;
  if (events) events->FireError(text.c_str(), code, index, file_name.c_str(), &go_on);
  if (!go_on) SetError(code, text.c_str());
  return go_on;
}

// Needs `events` to be set, which ReportProgress checks. An error from a property hook returns
// before the progress event fires.
int ArchiveComponent::FireProgress(const std::string& file_name, int64_t processed, int index,
                                   ByteView block) {
  if (options.write_to_properties) {
    int error = first_property_hook_ ? events->FireFirstProperty(block, index)
                                     : events->FireSecondProperty(index, block);
    if (error) return error;
  }
  // 500 of 2000 bytes give 25. With a total of 0 the divisor becomes 1, so 5 bytes give 500, which
  // is cut to 100 below.
  const int64_t percent =
      processed * 100 / std::max<int64_t>(total_bytes_, 1);  // more when the total was unknown
  return events->FireProgress(options.write_to_progress_event ? block : ByteView(), file_name.c_str(),
                              processed, static_cast<int>(std::min<int64_t>(percent, 100)));
}

// Builds texts such as: Could not open archive file "a.gz". The name is left out when it is empty,
// as for an archive held in memory.
int ArchiveComponent::FailWithFileName(int code, const char* text, const std::string& file_name) {
  std::string message = text;
  if (!file_name.empty()) message += " \"" + file_name + "\"";
  SetLastErrorCode(code);
  (void)SetErrorTextWithHexCode((message + ".").c_str());
  return code;
}

}  // namespace tarn::formats
