/*
 * Sends changed files, and the news about them, ahead of a rename or chmod through which more
 * people could reach them. SendBeforeMove and SendBeforeChmod compare modes to decide whether that
 * is needed. Send by path then has Find gather the files below it, and the Send for a list starts
 * the transfers, waits for them up to a limit and tells the news last. Hidden names aren't
 * gathered: their copy on the remote is closed to group and others instead.
 */
#include "older_texts.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "../shared/hidden_names.h"
#include "../shared/now.h"
#include "../shared/paths.h"
#include "side_by_side.h"

void OlderTexts::SendBeforeMove(const std::string& from, const std::string& to, bool is_missed,
                                bool replaces) {
  struct stat status;
  const bool shows_older =
      (replaces || is_missed) && !IsHidden(from) && !IsHidden(to) && files_.HasChanges(from);
  const bool is_new_version =
      is_missed && remote_.Answers() && files_.Look(from, &status) == 0 && S_ISDIR(status.st_mode);
  // With its folder, which may be somebody's private one by now.
  if (IsHidden(from) && FolderOf(from) != FolderOf(to)) Hide(from);
  // Moved from below a 0700 folder to below 0755 ones, LetIn goes from 0 to 0011, so it is sent
  // first. The other way round, 0 & ~0011 is 0 and nothing has to wait.
  if (is_new_version || shows_older || (LetIn(to) & ~LetIn(from)) != 0)
    Send(from, is_new_version ? kAll : kOlder);
}

void OlderTexts::SendBeforeChmod(const std::string& path, mode_t mode) {
  struct stat status;
  if (files_.Look(path, &status) != 0) return;
  // Only the bits that are added count: from 0600 to 0644 that is 0044, from 0644 to 0600 it is 0.
  const mode_t given = mode & ~status.st_mode;
  if (!S_ISDIR(status.st_mode)) {
    if ((given & PermissionsNote::kOthers) != 0 && !files_.IsBeingWritten(path)) Send(path);
    return;
  }
  if ((LetIn(path) & given) == 0) return;
  Send(path);
  if (!remote_.Answers() && !files_.HasNewPermissions(path)) files_.NoteTextsFirst(path, true);
}

void OlderTexts::SendFirst(const std::string& folder) {
  if (!files_.SendsTextsFirst(folder)) return;
  Send(folder);
  // If the remote went away during Send, the note stays, and the next call tries again.
  if (remote_.Answers()) files_.NoteTextsFirst(folder, false);
}

// Besides the owner, through the folders above.
mode_t OlderTexts::LetIn(const std::string& path) const {
  mode_t all = S_IXGRP | S_IXOTH;
  struct stat status;
  for (const std::string& folder : FoldersAbove(path))
    if (files_.Look(folder, &status) == 0) all &= status.st_mode;
  // A folder that can't be looked at takes nothing away, so in doubt more is sent.
  return all;
}

void OlderTexts::Find(const std::string& path, Which which, std::vector<std::string>* found) {
  struct stat status;
  if (files_.Look(path, &status) != 0) return;
  if (IsHidden(path)) return Hide(path);
  if (S_ISREG(status.st_mode)) {
    const bool is_meant = which == kAll || !news_.IsNew(path);
    if (is_meant && (news_.Has(path) || files_.HasChanges(path))) found->push_back(path);
    return;
  }
  std::vector<FolderEntry> entries;
  (void)ListFolder(files_.names(), path + "/", &entries);
  for (const FolderEntry& entry : entries) Find(path + "/" + entry.name, which, found);
}

// What a program still has open when it is deleted or replaced is on the remote until then.
void OlderTexts::Hide(const std::string& path) const {
  struct stat there;
  if (!remote_.Answers() || remote_.GetStatus(path, &there) != 0) return;
  there.st_mode &= S_IFMT | S_IRWXU;
  (void)remote_.SetAttributes(path, there, false);
}

void OlderTexts::Send(const std::string& path, Which which) {
  std::vector<std::string> found;
  Find(path, which, &found);
  Send(found);
}

void OlderTexts::Send(std::vector<std::string> files, std::chrono::seconds longest, const GivesUp& gives_up) {
  std::erase_if(files, [&](const std::string& path) {
    return gives_up(path) || (!files_.HasChanges(path) && !news_.Has(path));
  });
  {
    // It has to outlive the waiting below, not just the calls of SendNow.
    const LocalFiles::Finished finished(files_, files);  // although others may keep them open
    RunSideBySide(files.size(), [&](size_t i) { (void)files_.SendNow(files[i]); });
    const auto end = Now() + longest;
    const auto is_waiting = [&](const std::string& path) {
      return files_.HasChanges(path) && !gives_up(path);
    };
    while (remote_.Answers() && Now() < end && std::ranges::any_of(files, is_waiting))
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  RunSideBySide(files.size(), [&](size_t i) {
    if (remote_.Answers() && news_.Has(files[i])) delivery_.TellNews(files[i]);
  });
}
