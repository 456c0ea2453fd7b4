// How a backend can be read and written, and what `ReadData` and `WriteData` say about a call's place in its series.
#pragma once

#include <cstdint>

namespace tarn {

// Bits of `ReadingCapabilities` and `WritingCapabilities`. After normalizing (settings.h) there is one of the first group and
// one of the second, and for writing one of the third.
struct Capability {
  enum : int32_t {
    kSequential = 0x1,  // from the start of the file on
    kAppending = 0x2,   // writing only: from where the file was cut
    kBlockwise = 0x4,   // from each multiple of the block size
    kAnywhere = 0x8,

    kWholeFile = 0x100,    // in one call
    kAnyLength = 0x200,    // in whole blocks, but for the file's last one
    kWholeBlocks = 0x400,  // the last one, too
    kExactLength = 0x800,  // as many bytes as there are to transfer

    kToTheEnd = 0x1000,   // whatever follows a change is written again
    kFragments = 0x2000,  // only what is changed
  };
};

// Bits of `ResizingCapabilities` for a file that the backend has closed.
struct ResizingCapability {
  enum : int32_t { kAnySize = 0x2, kWholeBlocks = 0x8 };
};

// The flags of a call.
struct TransferFlag {
  enum : int32_t {
    kNext = 0x1,
    kEnded = 0x2,  // alone, without data: the series ends here, though its last call didn't say so
    kWholeFile = 0x4,

    // Of a series that goes through the file without gaps:
    kFirst = 0x10,
    kRestarted = 0x20,  // the first, after a series that was given up
    kLast = 0x40,

    // Of single pieces:
    kFirstPiece = 0x100,
    kLastPiece = 0x200,

    kStopsBefore = 0x1000,  // as far as is known the series doesn't reach the end of the file
    kReachesEnd = 0x2000,
  };
};

}  // namespace tarn
