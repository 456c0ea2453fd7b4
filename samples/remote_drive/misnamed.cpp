#include "misnamed.h"

#include <cerrno>

#include "../shared/paths.h"

Misnamed::Misnamed(Remote& remote, LocalFiles& files, News& news, NameGate& gate, const std::string& place)
    : remote_(remote), files_(files), news_(news), gate_(gate), links_(place + "/misnamed") {
  std::error_code ignored;
  std::filesystem::create_directory(links_, ignored);  // while there is room: then links need hardly any
}

Failure Misnamed::Note(const std::string& path, const std::string& hidden) {
  const auto note = [&] {
    std::error_code error;
    std::filesystem::create_symlink(path, links_ / std::filesystem::path(hidden).filename(), error);
    return error == std::errc::file_exists ? 0 : error.value();
  };
  if (note() == 0) return {};
  files_.GiveUpReserve();
  return SystemFailure(note());
}

std::map<std::string, std::string> Misnamed::List() const {
  std::map<std::string, std::string> paths;
  std::error_code error;
  for (std::filesystem::directory_iterator link(links_, error), end; !error && link != end;
       link.increment(error)) {
    const std::string path = std::filesystem::read_symlink(*link, error);
    if (!error) paths[FolderOf(path) + link->path().filename().string()] = path;
  }
  return paths;
}

bool Misnamed::End() {
  if (!remote_.IsThere()) return false;
  for (const auto& [hidden, path] : List()) {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path, hidden});
    struct stat status;
    int error = remote_.GetStatus(path, &status);
    if (error == ENOENT) error = remote_.Rename(hidden, path, {});
    if (error == ENETDOWN) return false;
    if (error != 0 && error != ENOENT) continue;  // refused, perhaps not the next time
    for (const std::string& name : {path, hidden}) news_.NoteOwn(name);
    std::error_code ignored;
    std::filesystem::remove(links_ / std::filesystem::path(hidden).filename(), ignored);
  }
  return true;
}
