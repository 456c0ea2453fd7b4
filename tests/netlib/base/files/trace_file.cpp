/*
 * Checks that TraceFile writes only while it is both enabled and named. Changing the name moves
 * later text to the new file, and a null name stops the output without an error.
 */
#include "netlib/base/files/trace_file.h"

#include <doctest/doctest.h>

#include "netlib/base/files/local_file.h"
#include "platform/files/temp_folder.h"

using namespace tarn;

TEST_CASE("a trace goes to the file of its name while it is on") {
  platform::TempFolder folder;
  TraceFile trace;
  String contents;
  CHECK(trace.SetFileName("C:\\one") == 0);
  // Succeeds although tracing is off; the text is dropped, as the contents of the file show below.
  CHECK(trace.Write("lost") == 0);
  CHECK(trace.SetEnabled(true) == 0);
  CHECK(trace.Write("first ") == 0);
  CHECK(ReadWholeFile("C:\\one", contents) == 0);  // while it is open
  CHECK(contents == "first ");
  CHECK(trace.SetFileName("C:\\two") == 0);
  CHECK(trace.Write("second") == 0);
  CHECK(trace.SetFileName(nullptr) == 0);
  CHECK(trace.Write("lost") == 0);
  CHECK(ReadWholeFile("C:\\one", contents) == 0);
  CHECK(contents == "first ");
  CHECK(ReadWholeFile("C:\\two", contents) == 0);
  CHECK(contents == "second");
}
