#!/usr/bin/env bash
# The sample folder_drive serves a folder to everybody only if others can't reach it directly, and stays when `nohup` has started it.
#   folder_drive.sh PROGRAM
set -euo pipefail
unshare --mount true 2>/dev/null || { echo "no mount here"; exit 0; }
[ "${2:-}" = alone ] || exec unshare --mount "$0" "$1" alone  # what is mounted here ends with this script
program=$1

folder=$(mktemp -d)
trap 'cd / && umount --recursive "$folder" && rmdir "$folder"' EXIT
mount -t tmpfs -o mode=755 none "$folder"
cd "$folder"
mkdir -p closed/files/letters elsewhere a:b

# Nothing can be mounted at a:b, which ends with 1; a refusal comes before that, with 2.
expect() {
  local result=0
  "$program" closed/files a:b everybody 2>messages || result=$?
  [ $result -eq "$1" ] || { echo "$2: $result"; cat messages; exit 1; }
}
for row in 700:1 710:2 701:2 700:1; do
  chmod ${row%:*} closed
  expect ${row#*:} "mode ${row%:*}"
done
for mounted in closed/files closed/files/letters; do
  mount --bind $mounted elsewhere
  expect 2 "$mounted is mounted elsewhere"
  umount elsewhere
done

[ -r /dev/fuse ] && [ -w /dev/fuse ] || exit 0
mkdir drive
nohup "$program" closed/files drive >messages 2>&1 &
for _ in $(seq 100); do grep -q "is mounted" messages && break; sleep 0.1; done
kill -HUP $!
sleep 0.3
mountpoint -q drive || { echo "nohup didn't let it stay"; exit 1; }
kill $!
wait $!
