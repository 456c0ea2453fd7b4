#include "vault/io/file_io.h"

namespace tarn::vault {

int FileIo::Create(const std::u16string& name, bool overwrite) {
  if (int error = new_file_.Begin(name, overwrite)) return error;
  file_ = new_file_.TakeFile();
  return 0;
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
