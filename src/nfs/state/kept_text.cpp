#include "nfs/state/kept_text.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

namespace tarn::nfs {

bool ReplaceText(const std::string& file, const std::string& text) {
  const std::string newer = file + ".new";
  const int opened = open(newer.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  const bool is_written =
      opened >= 0 && write(opened, text.data(), text.size()) == ssize_t(text.size()) && fsync(opened) == 0;
  if (opened >= 0) close(opened);
  return is_written && std::rename(newer.c_str(), file.c_str()) == 0;
}

}  // namespace tarn::nfs
