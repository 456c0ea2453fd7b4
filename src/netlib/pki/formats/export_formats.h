// The formats that the export knows. A new one is a writer and a row.
#pragma once

#include <string>

#include "netlib/pki/formats/export.h"

namespace tarn::pki {

struct ExportInput {
  const CertRef& item;
  const CertKeyExportOptions& options;
  const X509Certificate* certificate;  // null when the item has none; the same for the key
  const KeyContainer* key;
  std::string_view comment;
  int line_width;  // what stands behind "|" in the format's name; 0
  std::string& error_text;

  bool HasPrivateKey() const { return key != nullptr && key->HasPrivateKey(); }
  // For a writer's refusal: kCannotExport with its reason.
  int Refuse(const char* reason) const;
  // The item has neither what this format writes nor anything like it.
  int HasNothing() const;
};

using ExportWriter = int (*)(const ExportInput& input, ByteString& out);

struct ExportFormat {
  std::string_view name;
  bool is_prefix;  // whatever follows the name
  ExportWriter write;
};
// Null for an unknown name.
const ExportFormat* FindExportFormat(std::string_view name);

}  // namespace tarn::pki
