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
  return files_.Open(name, read_only, &file_);
}

int FileIo::Close() {
  int error = file_ != nullptr ? file_->Close() : 0;
  file_.reset();
  new_file_.GiveUp();
  return error;
}

}  // namespace tarn::vault
