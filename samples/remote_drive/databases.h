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

constexpr std::string_view kJournal = "-journal";  // at the end of its name
constexpr size_t kStartOfJournal = 28;

// With the start of a journal, and whether a program has it open: whether what it has noted may yet have to be put back.
bool IsJournalInUse(std::string_view start, bool is_open);

// Then the file is neither sent, nor replaced by what others have saved: the one would be half a transaction, and the other one get the
// rest of it.
bool IsWithinTransaction(LocalFiles& files, const std::string& path);
