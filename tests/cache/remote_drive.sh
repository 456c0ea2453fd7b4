#!/usr/bin/env bash
# A drive on a remote keeps its files through a kill and while the remote is away, and brings both sides together again:
# remote_drive.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"
mkdir remote/letters remote/many
for i in $(seq 40); do echo "$i" >"remote/many/$i"; done
head -c 9000000 /dev/urandom >remote/large
echo "from there" >remote/letters/old
echo "from there" >remote/unread

refuses() { # FOLDER CACHE: in the remote, where the drive would find itself
  if timeout 20 "$program" remote "$@" 2>complaint; then return 1; fi
  grep -q "lies in remote" complaint
}
refuses remote/letters cache
refuses mnt remote/cache

start
mkdir mnt/made # the remote hears of it only later
mv mnt/unread mnt/made
cat mnt/made/unread >/dev/null
cmp mnt/large remote/large
diff -r mnt/many remote/many
cat mnt/letters/old >/dev/null
echo "from here" >mnt/letters/new
printf changed | dd of=mnt/large bs=1 seek=5000000 conv=notrunc status=none
cp mnt/large wanted
stop -KILL
for _ in $(seq 300); do grep -q " $work/mnt " /proc/self/mountinfo || break; sleep 0.1; done

start
for _ in $(seq 12); do # a replaced file is the old one or the new one, and a folder has one name, whenever the drive is killed
  echo old >mnt/replaced
  for file in mnt/many/*; do echo more >>"$file"; done
  (cd mnt && while echo new >next && sync next && mv next replaced; do :; done) 2>/dev/null &
  writer=$!
  (cd mnt && while mv -T many lots && mv -T lots many; do :; done) 2>/dev/null &
  mover=$!
  sleep 0.2
  stop -KILL
  wait "$writer" || true
  wait "$mover" || true
  for _ in $(seq 100); do mountpoint -q mnt || break; sleep 0.1; done
  start
  test -s mnt/replaced
  if [ -e mnt/lots ]; then mv -T mnt/lots mnt/many; fi
done

cmp mnt/large wanted
test "$(cat mnt/letters/new)" = "from here"

# Who compresses a document deletes that at once: the others have the one or the other.
await cmp mnt/letters/new remote/letters/new
gzip mnt/letters/new
test -s remote/letters/new.gz
gunzip mnt/letters/new.gz
test -s remote/letters/new
cp mnt/letters/new mnt/letters/next
mv mnt/letters/next mnt/letters/last
rm mnt/letters/new
test -s remote/letters/last
mv mnt/letters/last mnt/letters/new

touch remote/.offline
sleep 1.5 # the drive looks each second
echo "more" >>mnt/letters/old
: >mnt/empty
truncate -s 4 mnt/letters/new
mkdir mnt/folder
chmod 700 mnt/made
echo "temporary" >mnt/one
mv mnt/one mnt/two
rm mnt/two
if rm mnt/large 2>complaint; then exit 1; fi
grep -q "Network is down" complaint
test "$(cat mnt/letters/old)" = "from there
more"
chmod 0 mnt/letters # which only root looks into
stop -TERM
if [ "$(id -u)" = 0 ]; then as=(setpriv --bounding-set=-dac_override,-dac_read_search); fi
start # the remote has yet to hear of it
as=(env)
chmod 755 mnt/letters
rm remote/.offline
arrive
grep -q more remote/letters/old
test -d remote/folder
for _ in $(seq 100); do [ "$(stat -c %a remote/made)" != 700 ] || break; sleep 0.1; done
test "$(stat -c %a remote/made)" = 700
cmp remote/empty /dev/null
mv mnt/letters mnt/folder
rm mnt/large
arrive
test ! -e remote/large
stop -TERM

start
echo old >mnt/old
echo new >mnt/new
echo mine | tee mnt/.tarn-deleted-mine >mnt/.arriving-mine
if touch mnt/.arriving-0123456789abcdef 2>/dev/null; then exit 1; fi # as the drive's own
arrive
stop -TERM
for end in kill outage; do # what is being replaced while open is there again, whatever comes between
  start 1000
  exec 5<mnt/old
  mv mnt/new mnt/old 2>/dev/null &
  mover=$!
  until compgen -G "remote/.tarn-replaced-*" >/dev/null; do sleep 0.01; done
  if [ $end = kill ]; then stop -KILL; else touch remote/.offline; fi
  if wait "$mover"; then exit 1; fi
  exec 5<&-
  if [ $end = kill ]; then
    for _ in $(seq 100); do mountpoint -q mnt || break; sleep 0.1; done
    start
  fi
  rm -f remote/.offline
  for _ in $(seq 100); do ! cat mnt/old >/dev/null 2>&1 || break; sleep 0.1; done
  test "$(cat mnt/old mnt/new mnt/.tarn-deleted-mine mnt/.arriving-mine)" = "old
new
mine
mine"
  arrive
  stop -TERM
done
rm remote/.tarn-deleted-mine

start 1000 # an emptied file stays empty, also when the drive is killed while the remote hears of it
: >mnt/made/unread
for _ in $(seq 300); do
  if compgen -G "remote/made/.arriving-*" >/dev/null; then break; fi
  sleep 0.1
done
exec 5<mnt/replaced
rm mnt/replaced
stop -KILL
exec 5<&-
for _ in $(seq 100); do mountpoint -q mnt || break; sleep 0.1; done
start
arrive
cmp remote/made/unread /dev/null
if compgen -G "remote/.tarn-deleted-*"; then exit 1; fi
stop -TERM

start 1000 # what waits to be sent doesn't go to the file that took the name
echo "old, and longer" >mnt/replaced
echo "new" >mnt/next
arrive
echo "changed" >>mnt/replaced
sleep 1.5 # until shortly before it is sent
mv mnt/next mnt/replaced
sleep 2.5
arrive
stop -TERM

start 100 # what is on its way when the drive ends doesn't pass for somebody else's later
mkdir mnt/again
for i in $(seq 100); do echo first >"mnt/again/$i"; done
arrive
for i in $(seq 100); do
  echo second >"mnt/again/$i"
  sleep 0.02
done
sleep 1 # they are sent one after another now
stop -TERM
start
arrive
grep -q second remote/again/100
if compgen -G "remote/again/*changed elsewhere*"; then exit 1; fi
stop -TERM

# What was to replace the remote's bytes and is lost with a kill leaves those as they are: the name already had its new size.
start
touch remote/.offline
sleep 1.5
: >mnt/again/1
sync mnt/again/1
stop -KILL
for _ in $(seq 100); do mountpoint -q mnt || break; sleep 0.1; done
truncate -s 100 cache/names/again/1
rm remote/.offline
start
arrive
test "$(cat remote/again/1)" = second
stop -TERM

start # a text that was safe isn't lost with the next one, either, although another program has the file open
for i in 1 2; do echo first >mnt/again/$i; done
arrive
touch remote/.offline
sleep 1.5
exec 5<mnt/again/1
echo second >mnt/again/1
sync mnt/again/1
/usr/bin/python3 -c ' # or is written through a mapping, in a file that takes its name
import mmap, os, time
file = os.open("mnt/next", os.O_RDWR | os.O_CREAT)
os.truncate(file, 5)
pages = mmap.mmap(file, 5)
pages[:] = b"third"
os.rename("mnt/next", "mnt/again/2")
open("has_saved", "w")
time.sleep(60)' &
mapped=$!
until [ -e has_saved ]; do sleep 0.1; done
sleep 4
echo third >mnt/again/1
stop -KILL
kill $mapped
exec 5<&-
for _ in $(seq 100); do mountpoint -q mnt || break; sleep 0.1; done
rm remote/.offline
start
arrive
for i in 1 2; do test "$(cat remote/again/$i)" = third; done
stop -TERM
