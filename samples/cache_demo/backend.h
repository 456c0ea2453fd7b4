// A folder as the slow and unreliable place that a cache stands before: it answers as it is told to. Names are paths below
// it, and none leads out of it. Results are 0 or an errno. Any thread may call anything.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "../shared/beneath.h"
#include "../shared/whole_files.h"

enum class Answers { kWell, kWithErrors, kInPart, kNever };

class Backend {
 public:
  // `place` as in whole_files.h.
  Backend(const char* folder, const std::string& place) : folder_(folder), whole_files_(folder_, place) {}
  bool IsThere() const { return folder_.IsOpen(); }

  void Behave(Answers answers, int delay);  // milliseconds for each call

  int Look(const std::string& name, Version* version);
  // Fewer bytes at the file's end; all of that version.
  int Read(const std::string& name, int64_t position, char* buffer, int64_t count, int64_t* read,
           Version* version);
  // From the file's start on. With Complete and Replace it takes its place: see whole_files.h.
  int Write(const std::string& name, int64_t position, const char* bytes, int64_t count, int64_t* written);
  int Complete(const std::string& name, KnownVersions* known);
  int Replace(const std::string& name, const KnownVersions& known);
  void DeleteLeftovers(const std::vector<std::string>& names) const;  // of a kill, beside these files
  int Remove(const std::string& name, const KnownVersions& known);    // EBUSY for one that isn't known

 private:
  int Begin() const;  // waits, or fails, as it was told
  int64_t Cut(int64_t count) const { return answers_ == Answers::kInPart ? count / 2 : count; }

  const Beneath folder_;
  WholeFiles whole_files_;
  std::atomic<Answers> answers_{Answers::kWell};
  std::atomic<int> delay_{0};
};
