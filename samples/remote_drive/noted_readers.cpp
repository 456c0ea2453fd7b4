#include "noted_readers.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "../shared/now.h"
#include "programs.h"

// A kill leaves what was written; nobody waits for a disk here.
void NotedReaders::Add(const std::string& path, pid_t program) {
  constexpr int64_t kMost = 1 << 20;
  if (size_ >= kMost) {
    opened_ = Descriptor();
    std::rename(file_.c_str(), Earlier().c_str());
  }
  if (!opened_.IsOpen()) {
    opened_ = Descriptor(open(file_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    size_ = opened_.IsOpen() ? lseek(opened_.Get(), 0, SEEK_END) : 0;
  }
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const std::string note = std::to_string(program) + " " + std::to_string(Now().count()) + " " +
                           std::to_string(std::chrono::nanoseconds(now).count()) + " " + path + '\0';
  if (const ssize_t written = write(opened_.Get(), note.data(), note.size()); written > 0) size_ += written;
}

void NotedReaders::AddMove(const std::string& from, const std::string& to) {
  Add(from + "/" + to, kMoves);  // a path has no "//"
}

void NotedReaders::Forget() const {
  for (const std::string& name : {Earlier(), file_}) (void)std::remove(name.c_str());
}

std::vector<NotedReaders::Note> NotedReaders::List() const {
  std::vector<Note> notes;
  for (const std::string& name : {Earlier(), file_}) {
    std::ifstream file(name);
    int64_t since_start = 0, time = 0;
    for (Note note; file >> note.program >> since_start >> time && file.get() == ' ' &&
                    std::getline(file, note.path, '\0');) {
      note.since_start = std::chrono::nanoseconds(since_start);
      note.time = std::chrono::nanoseconds(time);
      if (note.program == kMoves) {
        const size_t end = note.path.find("//");  // none where the disk was full
        for (Note& earlier : notes)
          if (end != std::string::npos && earlier.path.starts_with(note.path.substr(0, end + 1)))
            earlier.path.replace(0, end, note.path, end + 1);
        continue;
      }
      const auto start = StartOf(note.program);  // another one may have its number by now
      const bool runs = start.count() != 0 && start <= note.since_start;
      if (runs || note.program == kOthers) notes.push_back(note);
    }
  }
  return notes;
}
