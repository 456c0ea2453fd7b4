#!/usr/bin/env bash
# Who reads more than the local disk holds can still read, create and change files on a remote: small_disk.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"
mkdir cache
mount -t tmpfs -o size=60m tmpfs cache 2>/dev/null || { echo "no mount here"; exit 0; }
trap 'stop -TERM; umount "$work/mnt" 2>/dev/null || true; umount "$work/cache"; rm -rf "$work"' EXIT

start
touch remote/.offline # what was written without an error until the disk is full is there after the end
sleep 1.5             # the drive looks each second
head -c 900000 /dev/urandom >source
written=()
for i in $(seq 150); do
  size=$((i % 3 == 0 ? 5000 : 900000))
  if head -c $size source >"mnt/$i"; then written+=("$i $size"); fi
done 2>/dev/null
stop -TERM
start
for file in "${written[@]}"; do cmp <(head -c "${file#* }" source) "mnt/${file% *}"; done
stop -TERM
rm -rf cache/* remote/.offline

start
sleep 1.5
touch remote/.offline # what is written until the disk is full is sent while it stays so
sleep 1.5
for i in $(seq 100); do head -c 700000 /dev/urandom >"mnt/$i" || true; done 2>/dev/null
head -c 1G /dev/zero >cache/other 2>/dev/null || true
rm remote/.offline
for _ in $(seq 200); do ! cmp mnt/1 remote/1 2>/dev/null || break; sleep 0.1; done
cmp mnt/1 remote/1
stop -TERM
rm -rf cache/* remote/*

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
if printf changed | dd of=mnt/large bs=1 conv=notrunc status=none 2>/dev/null; then exit 1; fi # it can't be sent

head -c 1G /dev/zero >cache/other 2>/dev/null || true # a change that finds no room is sent when there is some again
printf changed | dd of=mnt/1 bs=1 conv=notrunc status=none || true
rm cache/other
printf changed | dd of=mnt/2 bs=1 conv=notrunc status=none
arrive
stop -TERM
rm -rf cache/* remote/*

head -c 40000000 /dev/urandom | tee remote/large >remote/another
start
for file in large another; do # the disk can't hold both
  until printf changed | dd of=mnt/$file bs=1 conv=notrunc status=none 2>/dev/null; do sleep 1; done
done
arrive
stop -TERM
rm -rf cache/* remote/another

start
touch remote/.offline
sleep 1.5
printf CHANGED | dd of=mnt/large bs=1 conv=notrunc status=none
stop -TERM
mount -o remount,size=20m cache # what was changed already is sent even so
cp remote/large source
printf CHANGED | dd of=source bs=1 conv=notrunc status=none
rm remote/.offline
start 100
for _ in $(seq 200); do ! compgen -G "remote/.arriving-*" >/dev/null || break; sleep 0.1; done
mv mnt/large mnt/moved # its name is free meanwhile
exec 5>mnt/large
for _ in $(seq 10); do
  echo new >&5
  sleep 0.1
done
exec 5>&-
for _ in $(seq 300); do ! cmp -s source remote/moved || break; sleep 0.1; done
cmp source remote/moved
echo new >mnt/new
arrive
stop -TERM
rm -rf cache/* remote/*

truncate -s 30M image # there a folder with many names needs more room for a longer one
mkfs.ext4 -qm 0 image && mount -o loop image cache || { echo "no disk of its own here"; exit 0; }
trap 'stop -TERM; umount "$work/mnt" 2>/dev/null || true; umount "$work/cache" "$work/cache"; rm -rf "$work"' EXIT
start
for i in $(seq 100); do echo "$i" >"mnt/$i"; done
arrive
fill() { dd if=/dev/zero of=cache/other bs=512 oflag=append conv=notrunc status=none 2>/dev/null || true; }
long=$(printf 'n%.0s' $(seq 200))
refused=0
fill
for i in $(seq 100); do
  [ "$i" -lt 50 ] || fill # also the room that the drive had kept
  if mv "mnt/$i" "mnt/$i$long" 2>/dev/null; then [ -e "remote/$i$long" ]; else
    ((++refused))
    cmp <(echo "$i") "remote/$i"
    cmp <(echo "$i") "mnt/$i"
    [ "$refused" -lt 10 ] || break
  fi
done
[ "$refused" -gt 0 ]
truncate -s -40K cache/other # each opening would wait for some room
arrive
