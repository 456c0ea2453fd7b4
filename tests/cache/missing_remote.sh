#!/usr/bin/env bash
# While another folder is in the remote's place, a drive neither takes for deleted what that lacks nor sends anything there:
# missing_remote.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"
if [ "$(id -u)" = 0 ]; then as=(setpriv --bounding-set=-dac_override); fi
mkdir remote/letters
echo old | tee remote/letters/one >remote/letters/two

for remote in closed open older copied; do
  chmod 755 remote
  case $remote in
    closed) chmod 555 remote ;;       # no file can be made there by which it would be known
    older) rm cache/remote ;;         # the cache is from before it knew its remote
    copied) rm remote/.remote_drive-* ;;
  esac
  if [ $remote = closed ]; then start; diff -r mnt remote; stop -TERM; fi
  mv remote away
  mkdir remote
  start
  test "$(cat mnt/letters/two)" = old
  echo "$remote" >mnt/letters/one
  test -z "$(ls -A remote)"
  rmdir remote
  mv away remote # while the drive runs
  if [ $remote = copied ]; then
    stop -TERM
    start 5 accept
  fi
  arrive
  test "$(cat remote/letters/one)" = "$remote"
  if touch mnt/.remote_drive-0 2>/dev/null; then exit 1; fi
  mv remote away
  mkdir remote # as when something is mounted over it
  if rm mnt/letters/two 2>/dev/null; then exit 1; fi
  rmdir remote
  mv away remote
  stop -TERM
done
