/*
 * Recognises certificates and keys by trying. Run settles whether the input names a file, then
 * takes one of two ways: PEM text goes block by block to the reader for its label, and anything
 * else is offered to each known format until one accepts it. Readers fill a local vector, and Take
 * moves it into the list only after a success. The report collects the log, the type and the error
 * text on the way.
 */
#include "netlib/pki/formats/import.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/files/local_file.h"
#include "netlib/crypto/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/formats/import_formats.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/keys/key_decoding.h"

namespace tarn::pki {

namespace {

using crypto::CryptoError;

constexpr char kRefusedInFips[] =
    "The certificate store could not be opened (Unsupported certificate in FIPS mode).";
constexpr char kUnknownCipher[] = "The certificate store could not be opened (Unsupported Algorithm).";
constexpr char kUnreadable[] = "The certificate store could not be opened (0x2).";

// Of a failure that isn't told otherwise. An unknown cipher keeps its code where the input wasn't PEM.
int Explain(int error, bool is_pem, ByteString& text) {
  // Non-PEM input always gets a text. PEM input gets one only for the FIPS refusal and the unknown
  // cipher; its other errors keep their code without a text. An unknown cipher in PEM becomes
  // kUnsupported.
  const char* message = error == CryptoError::kRefusedInFips      ? kRefusedInFips
                        : error == CryptoError::kUnknownAlgorithm ? kUnknownCipher
                        : is_pem                                  ? nullptr
                                                                  : kUnreadable;
  if (message != nullptr)
    if (int failure = text.AssignSz(message)) return failure;
  if (error == CryptoError::kRefusedInFips) return error;
  if (error == CryptoError::kUnknownAlgorithm) return is_pem ? int{PkiError::kUnsupported} : error;
  return is_pem ? error : int{PkiError::kUnsupported};
}

class Import {
 public:
  Import(const CertKeyInput& input, CertRefList& list, CertKeyReport& report)
      : text_(input.data), password_(input.password), list_(list), report_(report) {}

  // Data longer than the limit isn't tried as a name. If no such file can be read, the data itself
  // is taken as the contents, so a mistyped name ends as data of no known format.
  int Run(bool may_be_file) {
    constexpr size_t kLongestName = 1023;
    const std::string name(may_be_file && text_.size() <= kLongestName ? TextOf(text_) : "");
    if (!name.empty() && ReadWholeFile(name.c_str(), report_.file_bytes) == 0) {
      Log("Input data is a file: " + name);
      report_.was_file = true;
      // A view into the report, so `file_bytes` must not change while the import runs.
      text_ = report_.file_bytes;
    }
    std::vector<PemBlock> blocks;
    if (PemParse(TextOf(text_), blocks) != 0) return ReadOther();
    Log("Parsed PEM input data successfully.");
    return ReadPem(blocks);
  }

 private:
  void Log(std::string_view line) {
    report_.log += line;
    report_.log += "\r\n";
  }
  void LogAttempt(bool succeeded, const char* what) {
    Log((succeeded ? "Successfully parsed " : "Failed to parse ") + std::string(what) + ".");
  }

  void Take(std::vector<CertRef>& found, int file_type, int bytes_type) {
    std::ranges::move(found, std::back_inserter(list_.entries));
    // Each success overwrites the type, so the last block read decides it.
    report_.store_type = report_.was_file ? file_type : bytes_type;
  }

  int ReadOther() {
    // Declared out here because `input.bytes` views it during the whole loop below.
    String decoded;
    ImportInput input = {text_, text_, password_};
    // Only `bytes` is switched to the decoded data; the other view still shows the input as it was
    // given. A decoding error ends the import before any format is tried.
    if (IsBase64Text(text_)) {
      if (int error = decoded.Assign(text_)) return error;
      if (int error = Base64Decode(decoded)) return error;
      input.bytes = decoded;
    }
    int first_error = 0;
    for (const ImportFormat& format : ImportFormats()) {
      std::vector<CertRef> found;
      String message;
      const int error = format.read(input, found, message);
      LogAttempt(error == 0, format.log_name);
      if (error == 0) {
        Take(found, format.file_type, format.bytes_type);
        return 0;
      }
      // A message means that the reader has something definite to say, so its error is final.
      // Without one the next format is tried, and the first error is kept for the end.
      if (!message.IsEmpty()) {
        report_.error_text = message;
        return error;
      }
      if (first_error == 0) first_error = error;
    }
    return Explain(first_error, false, report_.error_text);
  }

  int ReadPem(const std::vector<PemBlock>& blocks) {
    // A failed block doesn't stop the others, and its error counts only if the list is still empty
    // at the end. A text with nothing but unknown tags succeeds with an empty list.
    int first_error = 0;
    for (const PemBlock& block : blocks) {
      Log("PEM tag: " + block.label);
      bool ends_import = false;
      const int error = ReadBlock(block, &ends_import);
      if (ends_import) return error;
      if (first_error == 0) first_error = error;
    }
    if (int error = JoinPairs(blocks.size())) return error;
    if (!list_.entries.empty() || first_error == 0) return 0;
    return Explain(first_error, true, report_.error_text);
  }

  int ReadBlock(const PemBlock& block, bool* ends_import) {
    const PemImportFormat* format = FindPemImportFormat(block.label);
    if (format == nullptr) {
      Log("Unknown PEM tag (" + block.label + ") was ignored.");
      return 0;
    }
    String bytes;
    bytes.MakeSecure();
    // An unknown cipher or a FIPS refusal ends the whole import. Other failures, such as those of
    // a wrong password, are logged and leave the remaining blocks a chance.
    if (int error = PemDecryptBlock(block, password_, bytes)) {
      *ends_import = error == CryptoError::kUnknownAlgorithm || error == CryptoError::kRefusedInFips;
      if (*ends_import) return Explain(error, true, report_.error_text);
      Log("Failed to decrypt PEM data.");
      return error;
    }
    std::vector<CertRef> found;
    const int error = format->read({block, bytes, text_, password_}, found);
    LogAttempt(error == 0, format->log_name);
    *ends_import = error != 0 && format->ends_import;
    if (error == 0) Take(found, format->file_type, format->bytes_type);
    return error;
  }

  // A file of one certificate and its key is as good as a PKCS #12 file, and becomes one.
  int JoinPairs(size_t blocks) {
    if (!list_.PairKeysWithCertificates()) return 0;
    report_.store_type = report_.was_file ? int{StoreType::kPemFile} : int{StoreType::kPemBytes};
    const auto* pair = list_.entries[0].Get<KeyWithCertificate>();
    // The count is of all PEM blocks, ignored ones included. With three, say two certificates and
    // a key, the entries stay separate.
    if (blocks != 2 || pair == nullptr) return 0;
    String der;
    Pkcs12Pfx pfx;
    // `pair` points into the list, so the file is built before the list is cleared. Clearing also
    // drops the entry of the bare key, which pairing leaves behind. Parsing the new DER with the
    // same password makes the entry like one that was read from such a file.
    if (int error = Pkcs12Build(pair->certificate, pair->key, password_, {}, der)) return error;
    if (int error = pfx.Parse(der, password_)) return error;
    list_.entries.clear();
    list_.entries.emplace_back(std::move(pfx));
    return 0;
  }

  ByteView text_;
  std::string_view password_;
  CertRefList& list_;
  CertKeyReport& report_;
};

}  // namespace

int CertKeyImport(const CertKeyInput& input, CertRefList& list, CertKeyReport& report) {
  // Only the entries and the selection are reset; the list's `store`, `file_name` and `password`
  // stay. The report is replaced before the input is read, so `input.data` must not view its
  // `file_bytes`.
  list.entries.clear();
  list.current = -1;
  report = CertKeyReport();
  return Import(input, list, report).Run(input.may_be_file);
}

}  // namespace tarn::pki
