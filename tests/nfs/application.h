// An application that keeps its files in memory and notes what the server asks.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "nfs/state/nfs_events.h"
#include "nfs/wire/status.h"
#include "platform/clock/times.h"

namespace tarn::nfs {

// Implements the server's callbacks on a map from path to file, so that tests need no disk. Apart
// from FireLog, the callbacks pass through Note, directly or by Find: it records the event, runs
// the test's hook and looks for a status that the test has decided, before the callback touches a
// file. Tests fill and read the public fields between calls. A file that loses its name moves to
// the nameless ones, where an open that carries its id as context still reaches it.
class TestApplication final : public NfsEvents {
 public:
  // Checked before data is resized, so a huge offset or size from a test gets kTooLarge and takes
  // no memory; exactly this length is still allowed.
  static constexpr int64_t kLongestFile = 10'000'000;
  static constexpr uint32_t kTooLarge = 27;
  // Unix modes, with the type in the upper four bits and the permissions below: 040755, 0100644
  // and 0120777 in octal.
  static constexpr int32_t kFolder = 0x41ED, kFile = 0x81A4, kLink = 0xA1FF;

  struct File {
    // Not explicit, and with defaults, so {} is an empty regular file and {kFolder} a folder.
    File(int32_t file_mode = kFile, std::string text = "") : mode(file_mode), data(std::move(text)) {}
    int32_t mode;
    std::string data;
    std::string user = "0";
    // 0 means none: GetAttr then leaves file_id as it came, and Replace takes such a file for a
    // removal.
    int64_t id = 0;
    int64_t creation_time = platform::kUnixEpoch;
    int64_t access_time = platform::kUnixEpoch;
    int64_t modification_time = platform::kUnixEpoch;
    int opens = 0;
    int links = 1;
  };

  // Folders keep no list of their entries; what lies in one follows from the paths alone. Paths
  // have no slash at the end, except the root.
  std::map<std::string, File> files{{"/", {kFolder}}};
  std::vector<std::string> events;                     // "Open /a"
  std::vector<std::string> ranges;                     // of locks: "Unlock 5+10"
  std::vector<int32_t> lockers;                        // the connections that they came for
  std::map<std::string, std::string> handles;          // of the application's own, by path
  // A decided 0 counts, too: MkDir then reports success without making a folder. Where Find is
  // used, 0 lets the callback go on if the file exists.
  std::map<std::string, uint32_t> answers;             // by event, in place of what would happen
  std::function<void(const std::string& event)> hook;  // at the begin of each
  // Gets the entries of a listing; false ends it. Unset, nothing is listed.
  std::function<bool(std::string name, int64_t cookie, const File& file)> add_entry;
  // Makes writes short: with 3 here, a write of 10 bytes stores 3 and reports 3.
  int write_limit = INT32_MAX;
  bool has_contexts = false;  // an open file's is its id, and leads to it also without a name
  std::map<int64_t, File> nameless;
  std::vector<std::string> log;

  // Another file gets the name; none when it has no id.
  void Replace(const std::string& path, const File& file) {
    // Must come before the name is overwritten, or the old file would be lost to those who have it
    // open. Files without an id share the slot 0, which is never searched, as a context of 0 means
    // none.
    nameless[files[path].id] = files[path];
    files[path] = file;
    if (file.id == 0) files.erase(path);
  }

  std::vector<std::string> TakeEvents() { return std::exchange(events, {}); }

 private:
  // Notes the event. The status, when it is decided already.
  std::optional<uint32_t> Note(const char* name, const std::string& path) {
    std::string event = std::string(name) + " " + path;
    events.push_back(event);
    // The event is recorded already, and the answer is looked up only afterwards, so a hook can
    // still decide the outcome of the very event that it is called for.
    if (hook) hook(event);
    auto answer = answers.find(event);
    return answer != answers.end() ? std::optional(answer->second) : std::nullopt;
  }
  // The file; null, and the status, without one.
  File* Find(const char* name, const std::string& path, uint32_t* status, int64_t context = 0) {
    std::optional<uint32_t> decided = Note(name, path);
    // The context goes before the path, as the name may belong to another file by now. An open
    // file that still has its name isn't among the nameless and is found by path below.
    if (auto open = nameless.find(context); context != 0 && open != nameless.end()) {
      *status = decided.value_or(0);
      return *status == 0 ? &open->second : nullptr;
    }
    auto found = files.find(path);
    *status = decided ? *decided : found == files.end() ? uint32_t{Status::kNoEntry} : 0;
    return *status == 0 && found != files.end() ? &found->second : nullptr;
  }

  void FireLog(int32_t, int32_t, Text message) override { log.push_back(message); }
  void FireConnected(int32_t, int32_t code, const char* text) override {
    // No space goes between the two: code 0 with "OK" becomes "Connected 0OK".
    Note("Connected", std::to_string(code) + text);
  }

  void FireDisconnected(int32_t id, int32_t, const char*) override {
    Note("Disconnected", std::to_string(id));
  }

  uint32_t FireLookup(int32_t, Text, Text path) override {
    uint32_t status;
    Find("Lookup", path, &status);
    return status;
  }
  uint32_t FireMkDir(const NfsSubject& subject) override {
    if (auto decided = Note("MkDir", subject.path)) return *decided;
    files[subject.path] = {kFolder};
    return 0;
  }
  uint32_t FireCreateLink(NfsSubject& subject, Text, Text target, bool is_hard) override {
    if (auto decided = Note("CreateLink", subject.path)) return *decided;
    // A hard link gets a copy of the file, id included, so later changes to one don't show in the
    // other. A symbolic link keeps its target as data.
    files[subject.path] = is_hard ? files[target] : File{kLink, target};
    return 0;
  }
  uint32_t FireReadLink(const NfsSubject& subject, NfsReadBuffer* buffer) override {
    // The target is the link's data, so reading it is an ordinary read; it is noted as "Read",
    // too.
    return FireRead(subject, buffer);
  }
  uint32_t FireRename(int32_t, Text old_path, Text new_path) override {
    if (auto decided = Note("Rename", old_path + " " + new_path)) return *decided;
    std::map<std::string, File> moved;
    // A folder takes its contents along: from "/d" to "/e", "/d/x" becomes "/e/x", while "/dx"
    // stays because of the slash in the comparison. The moved ones wait in a map of their own,
    // since adding to files while erase_if walks through it could bring them up again.
    std::erase_if(files, [&](auto& entry) {
      const std::string& path = entry.first;
      // The file that had the new name loses it, but stays reachable by its id.
      if (path == new_path) return nameless[entry.second.id] = entry.second, true;
      if (path != old_path && !path.starts_with(old_path + "/")) return false;
      moved[new_path + path.substr(old_path.size())] = std::move(entry.second);
      return true;
    });
    if (moved.empty()) return Status::kNoEntry;
    files.merge(moved);
    return 0;
  }
  uint32_t Remove(const char* name, const NfsSubject& subject) {
    uint32_t status;
    if (Find(name, subject.path, &status)) Replace(subject.path, {});
    return status;
  }
  uint32_t FireRmDir(const NfsSubject& subject) override { return Remove("RmDir", subject); }
  uint32_t FireUnlink(const NfsSubject& subject) override { return Remove("Unlink", subject); }
  uint32_t FireReadDir(NfsSubject& subject, int64_t cookie) override {
    if (auto decided = Note("ReadDir", subject.path)) return *decided;
    const std::string prefix = subject.path == "/" ? "/" : subject.path + "/";
    // Counted up before use, so the first entry gets cookie 3; NFSv4 reserves 0 to 2.
    int64_t position = 2;
    for (auto& [path, file] : files) {
      // Leaves out the root itself, what lies elsewhere, and what lies deeper: a further slash
      // after the prefix.
      if (path == "/" || !path.starts_with(prefix) || path.find('/', prefix.size()) != path.npos) continue;
      // Entries up to the cookie are counted but not handed over. With "/a" and "/b", cookie 3
      // goes on at "/b", which has 4.
      if (++position > cookie && add_entry && !add_entry(path.substr(prefix.size()), position, file)) break;
    }
    return 0;
  }

  uint32_t FireAccess(const NfsSubject& subject, uint32_t*, uint32_t*) override {
    return Note("Access", subject.path).value_or(0);
  }
  uint32_t FireGetAttr(const NfsSubject& subject, NfsFileInfo* info) override {
    uint32_t status;
    File* file = Find("GetAttr", subject.path, &status, subject.context);
    if (file == nullptr) return status;
    if (file->id != 0) info->file_id = file->id;
    info->mode = file->mode;
    info->user = file->user;
    info->link_count = file->links;
    info->size = static_cast<int64_t>(file->data.size());
    if (auto own = handles.find(subject.path); own != handles.end()) info->handle = own->second;
    if (file->creation_time != 0) info->creation_time = file->creation_time;
    info->access_time = file->access_time;
    info->modification_time = file->modification_time;
    return 0;
  }
  uint32_t FireChmod(const NfsSubject& subject, int32_t mode) override {
    uint32_t status;
    // Only the permissions change; the type bits stay, so a folder remains one.
    if (File* file = Find("Chmod", subject.path, &status)) file->mode = (file->mode & 0xF000) | mode;
    return status;
  }
  uint32_t FireChown(const NfsSubject& subject, Text user, Text) override {
    uint32_t status;
    if (File* file = Find("Chown", subject.path, &status)) file->user = user;
    return status;
  }
  uint32_t FireTruncate(const NfsSubject& subject, int64_t size) override {
    uint32_t status;
    File* file = Find("Truncate", subject.path, &status, subject.context);
    if (file == nullptr) return status;
    if (size > kLongestFile) return kTooLarge;
    file->data.resize(size);
    return 0;
  }
  uint32_t FireUTime(const NfsSubject& subject, int64_t access_time, int64_t modification_time) override {
    uint32_t status;
    File* file = Find("UTime", subject.path, &status);
    if (file == nullptr) return status;
    // The Unix epoch stands for a time that isn't to be set, here and for the modification time.
    if (access_time != static_cast<int64_t>(platform::kUnixEpoch)) file->access_time = access_time;
    if (modification_time != static_cast<int64_t>(platform::kUnixEpoch))
      file->modification_time = modification_time;
    return 0;
  }

  uint32_t FireOpen(NfsSubject& subject, uint32_t, uint32_t, uint32_t type) override {
    if (auto decided = Note("Open", subject.path)) return *decided;
    if (subject.context != 0 && nameless.contains(subject.context)) return 0;
    // Type 0 opens only what exists; with another type, the next line creates an empty file by its
    // access to the map.
    if (!files.contains(subject.path) && type == 0) return Status::kNoEntry;
    ++files[subject.path].opens;
    if (has_contexts) subject.context = files[subject.path].id;
    return 0;
  }
  uint32_t FireClose(NfsSubject& subject) override {
    if (auto decided = Note("Close", subject.path)) return *decided;
    if (auto found = files.find(subject.path); found != files.end()) --found->second.opens;
    return 0;
  }
  uint32_t FireRead(const NfsSubject& subject, NfsReadBuffer* buffer) override {
    uint32_t status;
    File* file = Find("Read", subject.path, &status, subject.context);
    if (file == nullptr) return status;
    const auto size = static_cast<int64_t>(file->data.size());
    // Of 10 bytes, a read at 4 gets at most 6, and one at 15 gets 0 instead of a negative count.
    buffer->count =
        static_cast<int32_t>(std::clamp<int64_t>(size - std::min(size, buffer->offset), 0, buffer->size));
    // The position is limited as well, because copy throws when it lies beyond the end.
    file->data.copy(reinterpret_cast<char*>(buffer->bytes), buffer->count, std::min(size, buffer->offset));
    buffer->eof = buffer->offset + buffer->count >= size;
    return 0;
  }
  uint32_t FireWrite(const NfsSubject& subject, int64_t offset, ByteView data, int32_t* count,
                     int32_t*) override {
    uint32_t status;
    File* file = Find("Write", subject.path, &status, subject.context);
    if (file == nullptr) return status;
    *count = std::min(*count, write_limit);
    if (offset + *count > kLongestFile) return kTooLarge;
    // Growing first fills a gap with zeros and keeps replace within the data: 3 bytes at 6 in a
    // file of 4 make it 9 long, with zeros at 4 and 5.
    if (file->data.size() < static_cast<size_t>(offset) + *count) file->data.resize(offset + *count);
    file->data.replace(offset, *count, reinterpret_cast<const char*>(data.data()), *count);
    return 0;
  }
  uint32_t FireCommit(const NfsSubject& subject, int64_t, int32_t) override {
    return Note("Commit", subject.path).value_or(0);
  }
  uint32_t FireLock(const NfsSubject& subject, uint32_t, int64_t* offset, int64_t* length, bool) override {
    // Noted before the outcome is decided, so refused locks appear as well, and lockers and ranges
    // stay in step.
    lockers.push_back(subject.connection_id);
    ranges.push_back("Lock " + std::to_string(*offset) + "+" + std::to_string(*length));
    return Note("Lock", subject.path).value_or(0);
  }
  uint32_t FireUnlock(const NfsSubject& subject, uint32_t, int64_t offset, int64_t length) override {
    lockers.push_back(subject.connection_id);
    ranges.push_back("Unlock " + std::to_string(offset) + "+" + std::to_string(length));
    return Note("Unlock", subject.path).value_or(0);
  }
};

}  // namespace tarn::nfs
