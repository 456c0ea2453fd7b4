// Files and folders in memory. Results are the error numbers that the volume's events answer with. Any thread may call.
#pragma once

#include <tarnconnect.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "content.h"

enum Error {
  kFileNotFound = TarnConnect_Error_FileNotFound,
  kPathNotFound = TarnConnect_Error_PathNotFound,
  kDiskFull = TarnConnect_Error_DiskFull,
  kNotEmpty = TarnConnect_Error_DirectoryNotEmpty,
  kAlreadyExists = TarnConnect_Error_AlreadyExists,
};

struct Times {  // in units of 100 ns since 1601
  int64_t creation = 0, last_access = 0, last_write = 0, change = 0;
};

struct Node : std::enable_shared_from_this<Node> {
  static constexpr int64_t kFolder = 0x10, kReparsePoint = 0x400;

  bool IsFolder() const { return attributes & kFolder; }

  int64_t id = 0;
  std::shared_mutex mutex;  // guards all below but the children, which the tree's mutex guards
  int64_t attributes = 0;
  Times times;
  Content content;
  std::vector<char> reparse_data;  // of a symbolic link, which the volume's driver reads
  std::vector<char> security;      // owner and permissions, which it reads too
  std::map<std::string, std::shared_ptr<Node>> children;
  std::atomic<int> links{1};
};
using NodePtr = std::shared_ptr<Node>;

int64_t Now();

class Tree {
 public:
  Tree();

  NodePtr Find(std::string_view path) const;  // null for none
  int Create(std::string_view path, int64_t attributes, NodePtr* node);
  int Remove(std::string_view path);  // who has the file open keeps it
  int Move(std::string_view from, std::string_view to);

  int Link(Node& node, std::string_view path);  // a second name
  struct Name {
    int64_t folder_id;
    std::string name;
  };
  std::vector<Name> NamesOf(const Node& node) const;

  // Some of the entries behind a name, in order; an empty one begins.
  using Entries = std::vector<std::pair<std::string, NodePtr>>;
  Entries EntriesBehind(const Node& folder, const std::string& name) const;
  bool IsEmpty(const Node& folder) const;

  static uint64_t Size(Node& file);
  static void Resize(Node& file, uint64_t size);
  static void NoteRead(Node& node, std::shared_lock<std::shared_mutex> lock);
  static size_t Read(Node& file, uint64_t position, char* bytes, size_t count);
  static int Write(Node& file, uint64_t position, const char* bytes, size_t count);

 private:
  NodePtr FindLocked(std::string_view path) const;

  mutable std::shared_mutex mutex_;  // guards every node's children and last_id_
  int64_t last_id_ = 0;
  NodePtr root_;
};
