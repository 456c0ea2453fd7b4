// The result codes of the XML, JSON and archive code.
#pragma once

namespace tarn::formats {

// The values convert to int by themselves, as results are plain ints. 203, 204 and 306 also occur
// in ArchiveError, so a number alone doesn't tell which set it is from.
struct FormatError {
  enum : int {
    kUnbalancedTag = 201,
    kUnknownElementPrefix = 202,
    kUnknownAttributePrefix = 203,
    kInvalidXml = 204,
    kInvalidEndState = 205,
    kUnbalancedDocument = 206,
    kNothingSelected = 207,  // also a path that is none
    kNoSuchChild = 208,
    kOtherTopElement = 209,
    kNoDomTree = 210,
    kSeveralRoots = 211,
    kTextOutsideRoot = 212,
    kNoOriginalText = 214,
    kCannotOpenFile = 302,
    kNotSupported = 306,
    kInvalidJson = 10232,
    kInvalidPath = 10233,
    kNoDocument = 10234,
  };
};

struct ArchiveError {
  enum : int {
    kDecodingFailed = 101,
    kInvalidHeader = 102,
    kReadFailed = 111,
    kWriteFailed = 112,
    kCannotCreateFolder = 113,
    kNothingToCompress = 115,
    kNoArchive = 119,
    kCannotAppendInMemory = 121,
    kWrongChecksum = 127,
    kLeavesFolder = 136,
    kTrailingGarbage = 154,
    // Set when zlib can't start an inflate stream; data that it can't decode gives
    // kDecodingFailed.
    kInflaterFailed = 203,
    // For the header in front of a codec's deflate data; the Unix compress decoder reports
    // kInvalidHeader.
    kInvalidCodecHeader = 204,
    kInterrupted = 301,
    kNotImplemented = 306,
  };
};

}  // namespace tarn::formats
