// Files in a table of an SQLite database (write-ahead log, synchronous=FULL), a row for each 64 KiB. SQLCipher is the
// same with a key; both have the same functions, so they are loaded, not linked.
#pragma once

#include <dlfcn.h>
#include <sqlite3.h>

#include <array>

#include "plain_store.h"

class SqliteLibrary {
 public:
  // SQLite and SQLCipher export the same names. RTLD_LOCAL keeps the names of one from serving the
  // other, and RTLD_DEEPBIND makes each library look among its own first. A library that is not
  // installed leaves a null pointer, which is_there reports.
  explicit SqliteLibrary(const char* name) : library_(dlopen(name, RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND)) {}
  bool is_there() const { return library_ != nullptr; }

  // The second argument serves only to deduce the function's type; its value is not used.
  template <typename Function>
  Function* Get(const char* name, Function*) const {
    return reinterpret_cast<Function*>(dlsym(library_, name));
  }

 private:
  void* const library_;
};
// FROM_LIBRARY(open) declares a member named open with the type of sqlite3_open, filled from the
// library. It reads the member library, which must therefore be declared before it.
#define FROM_LIBRARY(name) decltype(&sqlite3_##name) name = library.Get("sqlite3_" #name, &sqlite3_##name)

// Each thread has a connection and prepared statements of its own, chosen by its number, so the
// threads share nothing here that would need a lock; SQLite settles the order of their writes.
class DatabaseStore : public FileStore {
 public:
  // The highest number of threads a job may have, since it sizes the arrays here and in Runner.
  static constexpr int kThreads = 8;

  DatabaseStore(const std::filesystem::path& folder, const SqliteLibrary& used, uint32_t page_size,
                bool has_key)
      : library(used), path_(folder / "database"), page_size_(page_size), has_key_(has_key) {
    Connect();
    Run(0, "CREATE TABLE files (id INTEGER PRIMARY KEY, tag INTEGER)");
    Run(0, "CREATE TABLE blocks (id INTEGER PRIMARY KEY, data BLOB)");
  }
  ~DatabaseStore() override { Disconnect(); }

  void Add(int thread, int file, const Bytes& bytes) override {
    // Takes the write lock at once, so a thread that has to wait does so here, under the busy
    // timeout. With one transaction around all rows, the log is synced once, at COMMIT.
    Run(thread, "BEGIN IMMEDIATE");
    Step(thread, "INSERT INTO files VALUES (?, 0)", file);
    // A file of 1 MiB becomes 16 rows, one of 4 KiB a single short row, and an empty one has none.
    for (size_t at = 0; at < bytes.size(); at += kBlockSize)
      Step(thread, "INSERT INTO blocks VALUES (?, ?)", BlockOf(file, at), bytes.data() + at,
           std::min<size_t>(bytes.size() - at, kBlockSize));
    Run(thread, "COMMIT");
  }
  void Tag(int thread, int file, uint32_t value) override {
    // The text differs with each call, so it goes through Run: Prepare would keep a pointer to a
    // string that is gone afterwards. A single statement is a transaction of its own.
    Run(thread,
        ("UPDATE files SET tag = " + std::to_string(value) + " WHERE id = " + std::to_string(file)).c_str());
  }
  void Delete(int thread, int file) override {
    Run(thread, "BEGIN IMMEDIATE");
    Step(thread, "DELETE FROM files WHERE id = ?", file);
    // Covers all numbers that BlockOf can give to this file: for file 3 from 3145728 to 4194303,
    // one before the first block of file 4.
    Run(thread, ("DELETE FROM blocks WHERE id BETWEEN " + std::to_string(BlockOf(file, 0)) + " AND " +
                 std::to_string(BlockOf(file + 1, 0) - 1))
                    .c_str());
    Run(thread, "COMMIT");
  }
  int Count() override {
    int count = 0;
    // Called for each row; returning 0 lets exec go on, anything else would stop it.
    auto add = [](void* counted, int, char**, char**) { return ++*static_cast<int*>(counted), 0; };
    Check("list", exec(connections_[0], "SELECT id FROM files ORDER BY id", add, &count, nullptr));
    return count;
  }
  std::unique_ptr<OpenedFile> Open(int thread, int file) override {
    return std::make_unique<File>(*this, thread, file);
  }
  void Cool() override {
    // Closing the last connection moves the log into the database file, so the file cooled next
    // holds everything.
    Disconnect();
    CoolFile(path_);
    Connect();
  }

 private:
  class File : public OpenedFile {
   public:
    File(DatabaseStore& store, int thread, int file) : store_(store), thread_(thread), file_(file) {}
    void Read(uint64_t offset, Bytes* piece) override { store_.Read(thread_, BlockOf(file_, offset), piece); }
    // Replaces the whole row, so a piece should be a full block and the offset a multiple of
    // kBlockSize. Outside BEGIN the statement commits by itself and is on the disk when it
    // returns.
    void Write(uint64_t offset, const Bytes& piece) override {
      store_.Step(thread_, "INSERT OR REPLACE INTO blocks VALUES (?, ?)", BlockOf(file_, offset),
                  piece.data(), piece.size());
    }

   private:
    DatabaseStore& store_;
    const int thread_;
    const int file_;
  };

  // Leaves each file 2^20 block numbers: with blocks of 64 KiB, offset 131072 of file 2 gives 2 *
  // 1048576 + 2 = 2097154. The file is widened first, as file numbers from 100000 on would
  // overflow an int when shifted.
  static int64_t BlockOf(int file, uint64_t offset) {
    return (int64_t{file} << 20) + static_cast<int64_t>(offset / kBlockSize);
  }

  void Connect() {
    for (int thread = 0; thread < kThreads; ++thread) {
      Check("open", this->open(path_.c_str(), &connections_[thread]));
      // In milliseconds: a thread waits up to a minute for another's lock before it gets an error.
      busy_timeout(connections_[thread], 60000);
      if (has_key_) Run(thread, "PRAGMA key = 'pw'");
      if (page_size_ != 0)
        Run(thread,
            ((has_key_ ? "PRAGMA cipher_page_size = " : "PRAGMA page_size = ") + std::to_string(page_size_))
                .c_str());
      Run(thread, "PRAGMA journal_mode = WAL");
      // In WAL mode this syncs the log at each commit, which the comparison with the other stores
      // depends on.
      Run(thread, "PRAGMA synchronous = FULL");
    }
  }
  void Disconnect() {
    for (int thread = 0; thread < kThreads; ++thread) {
      // Must come before closing, because sqlite3_close refuses a connection that still has
      // statements.
      for (auto& [text, statement] : statements_[thread]) finalize(statement);
      statements_[thread].clear();
      Check("close", this->close(connections_[thread]));
    }
  }

  void Run(int thread, const char* text) {
    Check(text, exec(connections_[thread], text, nullptr, nullptr, nullptr));
  }
  // Finds the statement by the address of its text, not by its characters, and keeps that address.
  // Callers must therefore pass string literals, which last as long as the program. The id is
  // bound as the first parameter in either case.
  sqlite3_stmt* Prepare(int thread, const char* text, int64_t id) {
    for (auto& [known, statement] : statements_[thread])
      if (known == text) return bind_int64(statement, 1, id), statement;
    sqlite3_stmt* statement = nullptr;
    Check(text, prepare_v2(connections_[thread], text, -1, &statement, nullptr));
    statements_[thread].emplace_back(text, statement);
    return bind_int64(statement, 1, id), statement;
  }
  void Step(int thread, const char* text, int64_t id, const uint8_t* bytes = nullptr, size_t length = 0) {
    sqlite3_stmt* statement = Prepare(thread, text, id);
    // SQLITE_STATIC makes SQLite use the bytes where they are, without a copy, so they must stay
    // unchanged until step has run.
    if (bytes != nullptr) bind_blob(statement, 2, bytes, static_cast<int>(length), SQLITE_STATIC);
    if (const int result = step(statement); result != SQLITE_DONE) Check(text, result);
    // Makes the statement ready to be bound and run again.
    reset(statement);
  }
  void Read(int thread, int64_t block, Bytes* piece) {
    sqlite3_stmt* statement = Prepare(thread, "SELECT data FROM blocks WHERE id = ?", block);
    if (const int result = step(statement); result != SQLITE_ROW) Check("read", result);
    // The blob belongs to the statement and is gone after reset, so it is copied first. The row
    // must hold at least as many bytes as piece has room for.
    std::copy_n(static_cast<const uint8_t*>(column_blob(statement, 0)), piece->size(), piece->begin());
    // Also ends the read transaction; left open, it would hold on to an old state of the database
    // and keep the log from being reused.
    reset(statement);
  }

  // Stands before the functions because members are initialised in the order of their declaration.
  // The library must outlive the store.
  const SqliteLibrary& library;
  FROM_LIBRARY(open);
  FROM_LIBRARY(close);
  FROM_LIBRARY(exec);
  FROM_LIBRARY(busy_timeout);
  FROM_LIBRARY(prepare_v2);
  FROM_LIBRARY(finalize);
  FROM_LIBRARY(bind_int64);
  FROM_LIBRARY(bind_blob);
  FROM_LIBRARY(step);
  FROM_LIBRARY(reset);
  FROM_LIBRARY(column_blob);

  const std::filesystem::path path_;
  const uint32_t page_size_;
  const bool has_key_;
  std::array<sqlite3*, kThreads> connections_ = {};
  // A list for each connection, since a statement can run only on the connection that prepared it.
  std::array<std::vector<std::pair<const char*, sqlite3_stmt*>>, kThreads> statements_;
};
