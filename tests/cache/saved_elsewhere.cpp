// Whose text is kept when a program replaces a document that others have saved.
#include "remote_drive/saved_elsewhere.h"

#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <string>
#include <thread>
#include <vector>

#include "shared/now.h"

using namespace std::chrono_literals;

// Tests tell a SavedElsewhere who opened and read a document and when a newer version came, then
// ask whether a given program would replace a text that it doesn't know. The order of calls makes
// the case: what is noted before NoteNew concerns the older version, what follows it mostly the
// newer one. Child supplies a live process with a number of its own, a child of the test program,
// for cases where it matters who started whom.
struct Child {  // another program, started by this one
  Child() : id(fork()) {
    // The forked copy must not run on into the test. It sleeps in pause, and should a signal
    // handler ever return, _exit ends it without the parent's destructors and exit handlers.
    if (id == 0) _exit(pause());
  }
  // SIGKILL can't be caught, so the wait that follows is short. It also reaps the child, which
  // would otherwise stay as a zombie and keep its number.
  ~Child() {
    kill(id, SIGKILL);
    waitpid(id, nullptr, 0);
  }
  const pid_t id;
};

TEST_CASE("what others have saved is kept from who can't know it") {
  // The order counts: run compares steps with >= to find the program, so each pair has to stay
  // together and the starter's has to come last.
  enum Step {
    kOpen,
    kRead,
    kOthersOpen,
    kOthersRead,
    kStarterOpens,
    kStarterReads
  };  // by the program that saves at last, one of another session, or who has started the former
  struct Case {
    const char* name;
    std::vector<Step> before;   // the newer version comes
    std::chrono::seconds late;  // after that was saved, if negative before
    std::vector<Step> after;
    bool is_just_here;
    bool is_kept;
    bool was_open = false;  // by another program, beside which nobody hears who reads the older one
  };
  const std::vector<Case> cases = {
      {"it has just come", {}, 0s, {}, true, true},
      {"and somebody has read it", {}, 0s, {kOthersRead}, true, false},
      {"it has been here for a while", {}, 0s, {}, false, false},
      {"he opened the older one while it was on its way", {kOpen, kRead}, 1s, {}, false, true},
      {"a search index knows it, he doesn't", {kOpen, kRead}, 1s, {kOthersRead}, false, true},
      {"the search index doesn't speak for him", {kOthersOpen, kOthersRead}, 1s, {kRead}, false, false},
      {"he has had the older one open for long", {kOpen, kRead}, -3600s, {}, false, true},
      {"and has read the newer one", {kOpen, kRead}, -3600s, {kRead}, false, false},
      {"he copies it to a backup before he saves", {kOpen, kRead}, 1s, {kRead}, false, true},
      {"he once replaced it, and never reads it", {kOpen}, -3600s, {}, false, false},
      {"an editor knows the older one, and saves by a program that it starts",
       {kStarterOpens, kStarterReads},
       -3600s,
       {kOthersRead},
       false,
       true},
      {"which has read the newer one for it", {kStarterOpens, kStarterReads}, -3600s, {kRead}, false, false},
      {"he may have read the older one unheard", {}, 0s, {kOthersRead}, false, true, true},
      {"nor is what the system reads for his save the text that he knows",
       {},
       0s,
       {kRead},
       false,
       true,
       true},
  };
  for (const Case& c : cases) {
    CAPTURE(c.name);
    SavedElsewhere saved;
    const pid_t self = getpid(), other = 1;
    const auto run = [&](const std::vector<Step>& steps) {
      for (const Step step : steps) {
        // For example, kOthersRead is below kStarterOpens but not below kOthersOpen, which gives
        // process 1; kRead is below both and gives this process.
        const pid_t program = step >= kStarterOpens ? getppid() : step >= kOthersOpen ? other : self;
        if (step == kOpen || step == kOthersOpen || step == kStarterOpens)
          saved.NoteOpened("/letter", program, Now());
        else
          saved.NoteRead("/letter", program);
      }
    };
    run(c.before);
    // With 1s the version was saved a second ago, so an opening noted just now lies between the
    // saving and the arrival. With -3600s it is dated an hour ahead, so that same opening is long
    // before the saving.
    const auto saved_at = std::chrono::system_clock::now().time_since_epoch() - c.late;
    saved.NoteNew("/letter", std::chrono::nanoseconds(saved_at).count(), c.was_open ? Now() : 0s);
    run(c.after);
    // The time of asking is passed in, so five seconds ahead replace a real wait for the cases in
    // which the version is no longer new.
    CHECK(saved.TakeUnknown("/letter", self, Now() + (c.is_just_here ? 0s : 5s)) == c.is_kept);
    // The first question uses up the answer, whichever it was, so a second one at once gets false
    // in every case.
    CHECK_FALSE(saved.TakeUnknown("/letter", self, Now()));
  }
}

TEST_CASE(
    "what the system does for a program that had the older one open isn't done by who knows the newer one") {
  SavedElsewhere saved;
  saved.NoteNew("/letter", 0, Now());
  // This version comes with 0s as the time of the last opening. The one given with the version
  // before must still count, or the question below would get false.
  saved.NoteNew("/letter", 0, 0s);  // and another one at once
  CHECK(saved.TakeUnknown("/letter", SavedElsewhere::kSystem, Now() + 5s));
}

TEST_CASE("who has had the older one for long knows none of those that came since") {
  const Child other;
  const pid_t editor = 1;  // the system may have had the text when that read it, and then nobody heard
  // Dated an hour ahead, so that whatever is opened during the test was opened before the saving.
  const auto saved_at = std::chrono::system_clock::now().time_since_epoch() + 1h;
  const auto come = [&](SavedElsewhere& saved, std::chrono::nanoseconds last_open) {
    saved.NoteNew("/letter", std::chrono::nanoseconds(saved_at).count(), last_open);
  };
  SavedElsewhere unheard;
  come(unheard, Now() - 29900ms);
  // The older one's last opening is 29.9 seconds old when the first version comes and at least
  // 30.1 when the second does. The second arrival must not make the editor one who knows the text.
  std::this_thread::sleep_for(200ms);
  come(unheard, 0s);
  CHECK(unheard.TakeUnknown("/letter", editor, Now() + 5s));

  SavedElsewhere taken;  // by somebody else, who has saved it
  taken.NoteOpened("/letter", editor, Now());
  taken.NoteRead("/letter", editor);
  come(taken, 0s);
  (void)taken.TakeUnknown("/letter", other.id, Now());
  // A further version after the other program has taken the first. Only that program reads it,
  // which says nothing about the editor, whose single reading was of the oldest text.
  come(taken, 0s);
  taken.NoteRead("/letter", other.id);
  CHECK(taken.TakeUnknown("/letter", editor, Now() + 5s));
}

TEST_CASE("an editor counts, however many others have looked at the document since") {
  // Linux gives out no numbers above 1 << 22, so none of the hundred from here on can belong to a
  // running process.
  constexpr pid_t kEnded = 1 << 30;  // no program has such a number
  SavedElsewhere saved;
  const Child editor;
  saved.NoteOpened("/letter", editor.id, Now());
  saved.NoteRead("/letter", editor.id);
  for (pid_t program = kEnded; program < kEnded + 100; ++program) {
    saved.NoteOpened("/letter", program, Now());
    saved.NoteRead("/letter", program);
  }
  const auto saved_at = std::chrono::system_clock::now().time_since_epoch() + 1h;
  saved.NoteNew("/letter", std::chrono::nanoseconds(saved_at).count(), 0s);
  // The newer version has a reader, but one of the hundred, so it doesn't speak for the editor.
  saved.NoteRead("/letter", kEnded);
  CHECK(saved.TakeUnknown("/letter", editor.id, Now() + 5s));
}

TEST_CASE("what an editor knows by a program that it starts doesn't speak for the next version") {
  SavedElsewhere saved;
  const pid_t editor = getpid();
  const Child reader, saver;
  saved.NoteOpened("/letter", editor, Now());
  saved.NoteRead("/letter", editor);
  const auto saved_at = std::chrono::system_clock::now().time_since_epoch() + 1h;
  // The first version is read by a child of the editor, the second by process 1, which isn't one.
  // What the editor learned through the child ends with the first version, so the saver, another
  // child, doesn't know the second.
  for (const pid_t program : {reader.id, 1}) {
    saved.NoteNew("/letter", std::chrono::nanoseconds(saved_at).count(), 0s);
    saved.NoteRead("/letter", program);
  }
  CHECK(saved.TakeUnknown("/letter", saver.id, Now() + 5s));
}

TEST_CASE("who had begun to open the older one may go by its size and time") {
  for (const pid_t opener : {getpid(), getppid()}) {  // some start another one that writes
    for (const bool reads : {true, false}) {
      SavedElsewhere saved;
      // Taken before the newer version comes but reported after it: an opening that was under way
      // when the version changed. Even a reading noted afterwards doesn't prove that the newer
      // text was seen.
      const auto began = Now();
      saved.NoteNew("/letter", 0, 0s);
      saved.NoteOpened("/letter", opener, began);
      if (reads) saved.NoteRead("/letter", opener);
      CHECK(saved.TakeMissed("/letter", getpid()));
    }
  }
}

TEST_CASE("nor does the next program know more that the same one starts") {
  SavedElsewhere saved;
  const auto began = Now();
  // Both are children of this process, so the saver has the same starter as the reader, but that
  // one's late opening must not count as knowledge of the saver.
  const Child reader, saver;
  saved.NoteNew("/letter", 0, 0s);
  saved.NoteOpened("/letter", reader.id, began);
  saved.NoteRead("/letter", reader.id);
  CHECK(saved.TakeUnknown("/letter", saver.id, Now() + 5s));
}

TEST_CASE("who changes a document through a mapping has read the newer one only for that") {
  for (const bool knows_older : {true, false}) {
    SavedElsewhere saved;
    if (knows_older) saved.NoteOpened("/letter", getpid(), Now());
    if (knows_older) saved.NoteRead("/letter", getpid());
    const auto saved_at = std::chrono::system_clock::now().time_since_epoch() + 1h;
    saved.NoteNew("/letter", std::chrono::nanoseconds(saved_at).count(), 0s);
    // The same reading follows in both rounds. It counts as a miss only where the program had read
    // the older version before, as then it may have come just for the mapping.
    saved.NoteRead("/letter", getpid());
    CHECK(saved.TakeMissed("/letter", SavedElsewhere::kSystem) == knows_older);
  }
}
