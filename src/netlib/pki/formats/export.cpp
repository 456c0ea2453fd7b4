/*
 * Turns the options into an ExportInput, looks up the writer for the format's name and runs it.
 * The writer leaves its reason in a local string, which CertKeyExport copies to the caller only
 * after a failure.
 */
#include "netlib/pki/formats/export.h"

#include <algorithm>

#include "netlib/base/text/numbers.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/export_formats.h"

namespace tarn::pki {

namespace {

int Write(const CertRef& item, const CertKeyExportOptions& options, ByteString& out,
          std::string& error_text) {
  static const PackedStringList no_attributes;
  const auto& names = options.attribute_names != nullptr ? *options.attribute_names : no_attributes;
  const auto& values = options.attribute_values != nullptr ? *options.attribute_values : no_attributes;
  // The lists are read in parallel by index. With equal counts, a name at some index always has a
  // value there, and a null list of values passes only if there are no names; WriteJwk relies on
  // both.
  if (names.Count() != values.Count()) return PkiError::kNoSuchAttribute;
  // "SSH2PublicKey|64" has its bar at 13, which leaves "64". Without a bar both positions are
  // clamped to the end, so the width is an empty text.
  const size_t bar = std::min(options.format.find('|'), options.format.size());
  const std::string width(options.format.substr(std::min(bar + 1, options.format.size())));
  const ExportInput input = {.item = item,
                             .options = options,
                             .certificate = item.GetCertificate(),
                             .key = item.GetKey(),
                             .comment = values.GetAt(names.IndexOf("Comment")),
                             .line_width = StrToInt(width.c_str()),
                             .error_text = error_text};
  if (options.with_private_key && item.Get<CertificateWithKey>() != nullptr)
    return input.Refuse("Cannot export PKCS#11 certificate's private key");
  // The lookup gets the name with its width, which only the rows marked as prefixes accept.
  const ExportFormat* format = FindExportFormat(options.format);
  return format != nullptr ? format->write(input, out) : input.HasNothing();
}

}  // namespace

int CertKeyExport(const CertRef& item, const CertKeyExportOptions& options, ByteString& out,
                  ByteString* error_text) {
  out.Clear();
  std::string text;
  const int error = Write(item, options, out, text);
  // A writer may fail after it has written a part.
  if (error != 0) out.Clear();
  if (error != 0 && error_text != nullptr)
    if (int failure = error_text->Assign(std::string_view(text))) return failure;
  return error;
}

}  // namespace tarn::pki
