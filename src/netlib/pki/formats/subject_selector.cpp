/*
 * Picks a certificate's index by a selector text. SelectCertificate first asks ThumbprintOf
 * whether the selector names a digest; otherwise it collects the subjects and leaves the choice to
 * SubjectListSelect. Comparisons of names are made in lower case.
 */
#include "netlib/pki/formats/subject_selector.h"

#include <algorithm>

#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/x509/name_text.h"

namespace tarn::pki {

namespace {

std::string ToLower(std::string_view text) {
  std::string lower(text);
  std::transform(lower.begin(), lower.end(), lower.begin(), [](char c) { return ToLowerAscii(c); });
  return lower;
}

}  // namespace

std::string ThumbprintOf(std::string_view selector) {
  constexpr std::string_view kPrefix = "thumbprint=";
  // "Thumbprint = 0A 1B" becomes "thumbprint=0a1b" and gives "0a1b". With nothing behind the sign
  // the result is empty, and the selector is treated as a subject.
  std::string text = ToLower(selector);
  std::erase_if(text, [](char c) { return c == ' ' || c == '\t'; });
  return text.starts_with(kPrefix) ? text.substr(kPrefix.size()) : std::string();
}

int SubjectListSelect(const std::vector<std::string_view>& subjects, std::string_view selector) {
  const std::string wanted = ToLower(selector), wanted_name = ToLower(DnStringParse(selector));
  // The first partial match is only remembered, since an equal name further on goes before it.
  int candidate = -1;
  for (size_t i = 0; i < subjects.size(); ++i) {
    if (subjects[i].empty()) continue;
    const std::string subject = ToLower(subjects[i]), name = ToLower(DnStringParse(subjects[i]));
    if (wanted.empty() || wanted == "*" || subject == wanted || (!name.empty() && name == wanted_name))
      return static_cast<int>(i);
    // An empty wanted_name is left out because it would be found in every name.
    const bool holds =
        subject.find(wanted) != subject.npos || (!wanted_name.empty() && name.find(wanted_name) != name.npos);
    if (holds && candidate < 0) candidate = static_cast<int>(i);
  }
  return candidate;
}

int SelectCertificate(const std::vector<const X509Certificate*>& certificates, std::string_view selector) {
  if (const std::string thumbprint = ThumbprintOf(selector); !thumbprint.empty()) {
    const auto found = std::ranges::find_if(certificates, [&](const X509Certificate* c) {
      return c != nullptr && CertMatchesThumbprint(*c, thumbprint);
    });
    // A digest that isn't found gives -1, with no second try by subject.
    return found != certificates.end() ? static_cast<int>(found - certificates.begin()) : -1;
  }
  std::vector<std::string_view> subjects;
  // A null entry becomes an empty subject, which is skipped but keeps the indexes in step.
  for (const X509Certificate* certificate : certificates)
    subjects.push_back(certificate != nullptr ? certificate->tbs.subject_text.View() : std::string_view());
  return SubjectListSelect(subjects, selector);
}

}  // namespace tarn::pki
