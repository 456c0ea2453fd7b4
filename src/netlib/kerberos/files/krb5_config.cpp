#include "netlib/kerberos/files/krb5_config.h"

#include <algorithm>

#include "netlib/base/files/local_file.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/kerberos/base/errors.h"

namespace tarn {

namespace {

using Lines = std::vector<std::string_view>;

std::string_view Trimmed(std::string_view text) {
  constexpr std::string_view kBlanks = " \t";
  const size_t start = text.find_first_not_of(kBlanks);
  return start == text.npos ? std::string_view()
                            : text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

Lines SplitLines(std::string_view text) {
  Lines lines;
  while (!text.empty()) {
    const size_t end = std::min(text.find_first_of("\r\n"), text.size());
    const std::string_view line = Trimmed(text.substr(0, end));
    if (!line.empty() && line[0] != ';' && line[0] != '#') lines.push_back(line);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return lines;
}

// Only the first one of a name counts.
Lines Section(const Lines& lines, std::string_view header) {
  auto start = std::ranges::find(lines, header);
  if (start != lines.end()) ++start;
  return {start, std::find_if(start, lines.end(), [](std::string_view line) { return line[0] == '['; })};
}

struct Relation {
  std::string_view key, value;
};

bool Split(std::string_view line, Relation* relation) {
  const size_t equals = line.find('=');
  if (equals == line.npos) return false;
  const std::string_view value = Trimmed(line.substr(equals + 1));
  *relation = {Trimmed(line.substr(0, equals)), Trimmed(value.substr(0, value.find_first_of("#;")))};
  return true;
}

template <typename Take>
bool ReadRelations(const Lines& section, Take take) {
  Relation relation;
  for (std::string_view line : section) {
    if (!Split(line, &relation)) return false;
    take(relation);
  }
  return true;
}

// Each "name = {" begins a record, and the next "}" ends it, whatever lies in it.
template <typename Record, typename Take>
bool ReadRecords(const Lines& section, std::vector<Record>* records, Take take) {
  bool is_inside = false;
  Relation relation;
  for (std::string_view line : section) {
    if (line == "}") {
      is_inside = false;
    } else if (!Split(line, &relation)) {
      return false;
    } else if (relation.value == "{") {
      records->emplace_back().name = relation.key;
      is_inside = true;
    } else if (is_inside) {
      take(relation, &records->back());
    }
  }
  return true;
}

void TakeOfRealm(const Relation& relation, KrbRealm* realm) {
  if (EqualsIgnoreCase(relation.key, "kdc")) realm->kdcs.emplace_back(relation.value);
  if (EqualsIgnoreCase(relation.key, "default_domain")) realm->default_domain = relation.value;
}

}  // namespace

int Krb5Config::Parse(const char* name) {
  file_name = name;
  default_realm.clear();
  realms.clear();
  domain_realms.clear();
  capaths.clear();
  if (file_name.empty()) return 0;
  String file;
  if (int error = ReadWholeFile(name, file)) return error;
  const Lines lines = SplitLines(file.View());
  const bool is_sound =
      ReadRelations(Section(lines, "[libdefaults]"),
                    [&](const Relation& relation) {
                      if (EqualsIgnoreCase(relation.key, "default_realm")) default_realm = relation.value;
                    }) &&
      ReadRecords(Section(lines, "[realms]"), &realms, TakeOfRealm) &&
      ReadRelations(
          Section(lines, "[domain_realm]"),
          [&](const Relation& relation) { domain_realms.emplace_back(relation.key, relation.value); }) &&
      ReadRecords(Section(lines, "[capaths]"), &capaths, [](const Relation& relation, KrbCapath* capath) {
        capath->relations.emplace_back(relation.key, relation.value);
      });
  return is_sound ? 0 : SetError(KerberosError::kInvalid, "Invalid Krb5 config file");
}

const KrbRealm* Krb5Config::FindRealm(std::string_view name) const {
  const auto found =
      std::ranges::find_if(realms, [&](const KrbRealm& realm) { return EqualsIgnoreCase(realm.name, name); });
  return found != realms.end() ? &*found : nullptr;
}

}  // namespace tarn
