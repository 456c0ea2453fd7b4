// SQLite's databases, as far as a drive has to know them: a transaction changes several places of the file, or none, and until it is
// over a journal beside the file says what was there before.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "local_files.h"

// Programs keep it open all day, and look at its start before each change, whether somebody else has changed it; not if it has a log beside
// it ("WAL"), where they look into that.
bool IsDatabase(std::string_view start);
bool IsOpenDatabase(LocalFiles& files, const std::string& path);
uint32_t CountChanges(std::string_view start);  // of such a one, by which they see that
constexpr size_t kStartOfDatabase = 28;
constexpr std::string_view kMarkOfDatabase = "SQLite format 3";

// What programs keep beside it, with the name and these ends: a journal, or in WAL mode a log and what tells where things are in that.
constexpr std::string_view kJournal = "-journal", kLog = "-wal", kIndex = "-shm";
std::string DatabaseOf(const std::string& path);  // "" for a file without such a name
constexpr size_t kStartOfJournal = 28;

// With the start of such a file, and whether a program has it open: whether the database may yet need what that says.
bool IsJournalInUse(std::string_view start, bool is_open);

// Then the file is neither sent, nor replaced by what others have saved: the one would be half a transaction, and the other one get the
// rest of it. Who copies a database in use, as into a backup, copies its journal after it, and so both go. But neither may go with
// another one's.
bool IsWithinTransaction(LocalFiles& files, const std::string& path);
bool HasNewJournal(LocalFiles& files, const std::string& path);  // also a copied one
