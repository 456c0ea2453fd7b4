#!/usr/bin/env bash
# Who reads more than the local disk holds can still read, create and change files on a remote: small_disk.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"
mkdir cache
mount -t tmpfs -o size=60m tmpfs cache 2>/dev/null || { echo "no mount here"; exit 0; }
trap 'stop -TERM; umount "$work/mnt" 2>/dev/null || true; umount "$work/cache"; rm -rf "$work"' EXIT
for i in $(seq 30); do head -c 4000000 /dev/urandom >"remote/$i"; done
cat remote/* >large
mv large remote

start
for _ in 1 2; do
  for file in remote/*; do cmp "$file" "mnt/${file#*/}"; done
done
exec 5<mnt/large
cat <&5 >/dev/null
echo new >mnt/new
exec 5<&-

head -c 1G /dev/zero >cache/other 2>/dev/null || true # a change that finds no room is sent when there is some again
printf changed | dd of=mnt/1 bs=1 conv=notrunc status=none || true
rm cache/other
printf changed | dd of=mnt/2 bs=1 conv=notrunc status=none
arrive
