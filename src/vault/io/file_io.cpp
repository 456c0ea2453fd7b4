#include "vault/io/file_io.h"

namespace tarn::vault {

int FileIo::Create(const std::u16string& name, bool overwrite) {
  if (int error = new_file_.Begin(name, overwrite)) return error;
  file_ = new_file_.TakeFile();
  return 0;
}

int FileIo::CreateBeside(const std::u16string& name) {
  if (int error = new_file_.BeginBeside(name)) return error;
  file_ = new_file_.TakeFile();
  return 0;
}

// Once it has the name, there is no way back: a folder that can't be flushed is the new file's affair.
int FileIo::TakePlaceOf(FileIo* other) {
  const int error = new_file_.Finish();
  if (error != 0 && !new_file_.temporary_name().empty()) return error;
  std::swap(file_, other->file_);
  other->unsafe_name_ = error != 0 ? new_file_.name() : std::u16string();
  return Close();
}

int FileIo::EndCreate() {
  return new_file_.Finish();
}

int FileIo::Open(const std::u16string& name, bool* read_only) {
  if (int error = files_.Open(name, read_only, &file_)) return error;
  if (!*read_only) unsafe_name_ = name;
  return 0;
}

// Who made the container may have been killed before its name was safe.
int FileIo::Flush() {
  if (int error = file_->Flush()) return error;
  if (unsafe_name_.empty()) return 0;
  if (int error = files_.FlushFolderOf(unsafe_name_)) return error;
  unsafe_name_.clear();
  return 0;
}

int FileIo::Close() {
  int error = file_ != nullptr ? file_->Close() : 0;
  file_.reset();
  new_file_.GiveUp();
  return error;
}

}  // namespace tarn::vault
