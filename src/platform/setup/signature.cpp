/*
 * Reads who signed a cabinet from the PKCS #7 signature inside it, and has an outside tool check
 * that signature. GetCabinetSigner only parses: it finds the signature through the header and
 * takes name and fingerprint from the single signer's certificate. WinVerifyTrust then hands that
 * fingerprint and the file of root certificates to the tool, whose exit code decides. So the
 * signer must come from the first function, for the same cabinet, before the second is called.
 */
#include "platform/setup/signature.h"

#include <openssl/pkcs7.h>
#include <openssl/sha.h>
#include <openssl/x509.h>

#include <atomic>
#include <memory>
#include <vector>

#include "platform/crypto/libcrypto.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/little_endian.h"
#include "platform/files/machine.h"
#include "platform/files/names.h"
#include "platform/files/paths.h"
#include "platform/system/child_process.h"

namespace tarn::platform {

namespace {

// Atomic because MissingSignatureTool swaps it while other threads may be reading it.
std::atomic<const char*> tool_path = "/usr/bin/osslsigncode";
constexpr const char* kSystemRoots = "/etc/ssl/certs/ca-certificates.crt";

// Where a signed cabinet's header, whose reserved part is 20 bytes then, says that the signature lies.
struct SignedHeader {
  enum : size_t { kMark = 0, kSignature = 44, kSignatureSize = 48, kEnd = 60 };
};

// Empty without a signature.
std::vector<uint8_t> ReadSignature(const File& cabinet) {
  uint8_t header[SignedHeader::kEnd];
  uint64_t file_size = 0;
  size_t read = 0;
  if (GetFileSize(cabinet, &file_size) != 0 || ReadFile(cabinet, 0, header, sizeof header, &read) != 0)
    return {};
  if (read < sizeof header || std::memcmp(header, "MSCF", 4) != 0) return {};
  const auto offset = ReadLittle<uint32_t>(header + SignedHeader::kSignature);
  const auto size = ReadLittle<uint32_t>(header + SignedHeader::kSignatureSize);
  // The order matters: offset is compared with the file's size first, so the subtraction can't
  // wrap. In a file of 1000 bytes, offset 900 allows a size of 100 but not 101. This also keeps
  // the buffer below from growing larger than the file.
  if (offset < SignedHeader::kEnd || offset > file_size || size > file_size - offset) return {};
  std::vector<uint8_t> signature(size);
  if (ReadFile(cabinet, offset, signature.data(), size, &read) != 0 || read < size) return {};
  return signature;
}

// Takes the first of these parts that the subject has, so the organization counts only without a
// common name and a unit. A part that can't be converted gives an empty name and not the next
// part.
std::u16string SimpleDisplayName(const X509* certificate) {
  const X509_NAME* subject = X509_get_subject_name(certificate);
  for (int part :
       {NID_commonName, NID_organizationalUnitName, NID_organizationName, NID_pkcs9_emailAddress}) {
    const int index = X509_NAME_get_index_by_NID(const_cast<X509_NAME*>(subject), part, -1);
    if (index < 0) continue;
    unsigned char* utf8 = nullptr;
    const int length =
        ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
    if (length < 0) return {};
    const std::string text(reinterpret_cast<char*>(utf8), static_cast<size_t>(length));
    OPENSSL_free(utf8);
    std::u16string name;
    return WideFromHost(text, &name) == 0 ? name : std::u16string();
  }
  return {};
}

// Two capital digits for each byte, 0xA7 giving "A7", so 64 in all; empty if the digest fails.
std::string Fingerprint(const X509* certificate) {
  uint8_t digest[SHA256_DIGEST_LENGTH];
  unsigned length = 0;
  if (X509_digest(certificate, EVP_sha256(), digest, &length) != 1) return {};
  constexpr const char* kDigits = "0123456789ABCDEF";
  std::string text;
  for (uint8_t byte : digest) text.append({kDigits[byte >> 4], kDigits[byte & 15]});
  return text;
}

// The machine's own file replaces the system's roots and doesn't add to them.
std::string TrustedRoots() {
  const std::string own = Machine::Current().StateFolder() + "/roots.pem";
  std::u16string name;
  unsigned attributes = 0;
  const bool has_own = WideFromHost(own, &name) == 0 && GetFileAttributes(name.c_str(), &attributes) == 0;
  return has_own ? own : kSystemRoots;
}

// Runs the tool with its standard output read whole.
[[nodiscard]] int AskTool(const std::vector<std::string>& arguments, std::string* answer,
                          uint32_t* exit_code) {
  ChildProcess tool;
  if (int error = tool.CreatePipes()) return error;
  if (int error = tool.Start(tool_path.load(), arguments)) return error;
  // A tool that reads its input sees the end at once and doesn't wait for more.
  tool.CloseInput();
  answer->clear();
  // Starts at 1 only to enter the loop; a read of 0 bytes is the end of the output. All of it is
  // read before Wait, since a tool facing a full pipe would never exit.
  for (size_t read = 1; read > 0;) {
    char part[4096];
    if (int error = tool.Read(part, sizeof part, &read)) return error;
    answer->append(part, read);
  }
  return tool.Wait(exit_code);
}

}  // namespace

int GetCabinetSigner(const char16_t* cabinet, CabinetSigner* signer) {
  File file;
  if (int error = CreateFile(cabinet, {}, &file)) return error;
  const std::vector<uint8_t> signature = ReadSignature(file);
  // d2i_PKCS7 moves the pointer it is given, so it gets one of its own. An empty signature yields
  // no message and ends as kNone.
  const uint8_t* bytes = signature.data();
  const std::unique_ptr<PKCS7, FreedBy<PKCS7_free>> message(
      d2i_PKCS7(nullptr, &bytes, static_cast<long>(signature.size())));
  if (message == nullptr || !PKCS7_type_is_signed(message.get())) return FailWith(SignatureError::kNone);
  STACK_OF(X509)* signers = PKCS7_get0_signers(message.get(), nullptr, 0);
  // With no signer, or with several, there is no one name to report, and the result is kNone with
  // *signer untouched.
  const X509* certificate = sk_X509_num(signers) == 1 ? sk_X509_value(signers, 0) : nullptr;
  if (certificate != nullptr) *signer = {SimpleDisplayName(certificate), Fingerprint(certificate)};
  // Frees only the list. The certificates belong to the message, which lives until the function
  // returns.
  sk_X509_free(signers);
  return certificate != nullptr ? 0 : FailWith(SignatureError::kNone);
}

int WinVerifyTrust(const char16_t* cabinet, const CabinetSigner& signer) {
  std::u16string full_path;
  std::string path, answer;
  if (int error = GetFullPathName(cabinet, &full_path)) return error;
  if (int error = HostPath(full_path.c_str(), &path)) return error;
  // Without the fingerprint a good second signature, by anybody, would do.
  const std::string roots = TrustedRoots();
  std::vector<std::string> arguments = {"verify",
                                        "-in",
                                        path,
                                        "-CAfile",
                                        roots,
                                        "-TSA-CAfile",
                                        roots,
                                        "-require-leaf-hash",
                                        "sha256:" + signer.fingerprint};
  // Newer versions would look for revocation lists in the network; older ones don't know the option, and refuse it.
  uint32_t exit_code = 0;
  // Only whether the tool could be run counts here; its exit code for the help text is ignored. A
  // missing tool is noticed at this point.
  if (AskTool({"verify", "--help"}, &answer, &exit_code) != 0) return FailWith(SignatureError::kNotTrusted);
  if (answer.find("-ignore-crl") != answer.npos) arguments.push_back("-ignore-crl");
  // A tool that can't be run and one that rejects the file give the same answer.
  if (AskTool(arguments, &answer, &exit_code) != 0 || exit_code != 0)
    return FailWith(SignatureError::kNotTrusted);
  return 0;
}

static const char* hidden_tool = nullptr;

// Only one may live at a time: a second would save "/missing" as the path to put back.
MissingSignatureTool::MissingSignatureTool() {
  hidden_tool = tool_path.exchange("/missing");
}

MissingSignatureTool::~MissingSignatureTool() {
  tool_path = hidden_tool;
}

}  // namespace tarn::platform
