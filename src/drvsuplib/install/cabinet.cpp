#include "drvsuplib/install/cabinet.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/errors.h"
#include "platform/setup/cabinet.h"
#include "platform/setup/signature.h"

namespace tarn {

using platform::CabinetAnswer;
using platform::CabinetFile;
using platform::CabinetNotice;
using platform::SystemError;

namespace {

constexpr size_t kPathCapacity = 260;

// "installation-package.cabinet" as "installa.cab".
std::u16string ShortName(const std::u16string& cabinet) {
  constexpr size_t kStem = 8, kExtension = 5;
  const std::u16string name(DsGetFilePart(cabinet));
  const size_t dot = name.rfind(u'.');
  std::u16string stem = name.substr(0, dot), extension = dot == name.npos ? u"" : name.substr(dot);
  if (stem.empty() || stem.size() > kStem) stem = name.substr(0, kStem);
  if (extension.empty() || extension.size() >= kExtension) extension = u".cab";
  return stem + extension;
}

// Whether a member's name stays below the folder that it is unpacked to.
bool StaysInside(std::u16string_view name) {
  if (name.starts_with(u'\\') || name.starts_with(u'/') || name.find(u':') != name.npos) return false;
  for (size_t start = 0; start <= name.size();) {
    const size_t end = std::min(name.find_first_of(u"\\/", start), name.size());
    if (name.substr(start, end - start) == u"..") return false;
    start = end + 1;
  }
  return true;
}

// Returns the last error: the extraction goes on, and fails for want of the folder.
int CreateFoldersOf(const std::u16string& destination, std::u16string_view name) {
  int last_error = 0;
  for (size_t end = name.find_first_of(u"\\/"); end != name.npos; end = name.find_first_of(u"\\/", end + 1)) {
    const std::u16string level = destination + u"\\" + std::u16string(name.substr(0, end));
    const int error = DsCreateDirectoryWithLimitedAccess(level);
    if (error == 0 || error == SystemError::kAlreadyExists) continue;
    DsLogCallFailure("DsCreateDirectoryWithLimitedAccess", error, DsLogFormat("%S", level.c_str()));
    last_error = error;
  }
  return last_error;
}

struct Extraction {
  const std::u16string& destination;
  int folder_error = 0;  // of the file at hand
};

uint32_t DsIterateCabCallback(Extraction& extraction, CabinetNotice notice, CabinetFile& file) {
  const std::u16string& destination = extraction.destination;
  switch (notice) {
    case CabinetNotice::kCabinet:
      return 0;
    case CabinetNotice::kFileExtracted:
      return static_cast<uint32_t>(file.error && extraction.folder_error ? extraction.folder_error
                                                                         : file.error);
    case CabinetNotice::kFileInCabinet:
      break;
  }
  if (!StaysInside(file.name)) {
    platform::SetLastError(SystemError::kBadPathName);
    return CabinetAnswer::kStop;
  }
  if (file.name.size() + destination.size() + 2 >= kPathCapacity) return CabinetAnswer::kLeaveOut;
  file.target = destination + u"\\" + file.name;
  extraction.folder_error = CreateFoldersOf(destination, file.name);
  return CabinetAnswer::kExtract;
}

}  // namespace

bool DsVerifyCabSigner(const std::u16string& cabinet, std::u16string_view signer) {
  FsRedirectionOff off;
  platform::CabinetSigner found;
  if (platform::GetCabinetSigner(cabinet.c_str(), &found) != 0) return false;
  if (found.name != signer) return Fail(platform::SignatureError::kNotTrusted);
  return platform::WinVerifyTrust(cabinet.c_str(), found) == 0;
}

bool DsRequireCabSigner(const std::u16string& cabinet, std::u16string_view signer) {
  if (DsVerifyCabSigner(cabinet, signer)) return true;
  DsLogWrite(platform::EventType::kError, "CAB file signature is invalid.");
  return Fail(kBadSignature);
}

bool DsExtractCab(const std::u16string& cabinet, const std::u16string& destination,
                  std::u16string_view signer) {
  const std::u16string copy = destination + u"\\" + ShortName(cabinet);
  if (!DsCopyFile(cabinet, copy, /* fail_if_exists */ true)) return false;
  if (!signer.empty() && !DsRequireCabSigner(copy, signer)) return false;
  Extraction extraction = {destination};
  const int error = platform::SetupIterateCabinet(copy.c_str(), [&](CabinetNotice notice, CabinetFile& file) {
    return DsIterateCabCallback(extraction, notice, file);
  });
  if (error == 0) return true;
  DsLogWrite(platform::EventType::kError, DsLogFormat("DsExtractCab SetupIterateCabinet %d", error));
  return Fail(error);
}

}  // namespace tarn
