// INF files, in which drivers say how they are installed: sections of lines such as `Key = field, "field, quoted"`.
// %strings% come from the file's own section, %12% and its like are folders of the system. Names are compared without case.
//
//   InfFile inf;
//   if (int error = inf.Open(path)) return error;
//   InfLine line;
//   if (int error = inf.FindFirstLine(u"Manufacturer", u"", &line)) return error;
//   std::u16string models = inf.GetActualSection(line.Text(1));
//
// Functions return an error number and leave it as the thread's last error.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::platform {

struct InfError {
  enum : int {
    kNotAnInf = static_cast<int>(0xE0000100),
    kLineNotFound = static_cast<int>(0xE0000102),
  };
};

struct InfLine {
  std::vector<std::u16string> fields;  // the key first

  std::u16string Text(size_t field) const { return field < fields.size() ? fields[field] : std::u16string(); }
};

class InfFile {
 public:
  [[nodiscard]] int Open(const std::u16string& path);

  // The first line, or with a key the first that has it.
  [[nodiscard]] int FindFirstLine(std::u16string_view section, std::u16string_view key, InfLine* line) const;
  [[nodiscard]] int GetLineByIndex(std::u16string_view section, int index, InfLine* line) const;

  // The section for this kind of machine: name.NTamd64, name.NT, or the name itself.
  std::u16string GetActualSection(std::u16string_view name) const;

  // Where a file that the INF installs lies, seen from the INF's own folder: "medium\sub\driver.sys".
  std::u16string GetSourceName(std::u16string_view file_name) const;

 private:
  struct Section {
    std::u16string name;
    std::vector<InfLine> lines;
  };
  const Section* Find(std::u16string_view name) const;
  void Read(std::u16string_view text);
  void ReadLine(std::u16string_view text, Section* section) const;
  std::u16string Expand(std::u16string_view text) const;

  std::vector<Section> sections_;
};

// A number as such files have it, in decimal or with 0x.
[[nodiscard]] int GetIntField(const InfLine& line, size_t field, uint32_t* number);

}  // namespace tarn::platform
