#!/usr/bin/env bash
# While another folder is in the remote's place, a drive neither takes for deleted what that lacks nor sends anything there, and it
# knows its remote whatever others do in it: missing_remote.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"
trap 'stop -TERM; umount "$work/mnt" "$work/remote" "$work/share" 2>/dev/null || true; rm -rf "$work"' EXIT
if [ "$(id -u)" = 0 ]; then as=(setpriv --bounding-set=-dac_override); fi
mkdir remote/letters remote/lost+found
echo old | tee remote/letters/one >remote/letters/two

for remote in closed open older copied; do
  chmod 755 remote
  case $remote in
    closed) chmod 555 remote ;;
    older) rm cache/remote ;; # the cache is from before it knew its remote
  esac
  if [ $remote = closed ]; then start; diff -r mnt remote; stop -TERM; fi
  mv remote away
  mkdir -p remote/lost+found # as another disk has it, too
  start
  test "$(cat mnt/letters/two)" = old
  echo "$remote" >mnt/letters/one
  test "$(ls -A remote)" = lost+found
  rm -r remote
  if [ $remote = copied ]; then cp -a away copy && rm -r away && mv copy away; fi
  mv away remote # while the drive runs
  arrive
  test "$(cat remote/letters/one)" = "$remote"
  mv remote away
  mkdir remote # as when something is mounted over it
  if rm mnt/letters/two 2>/dev/null; then exit 1; fi
  rmdir remote
  mv away remote
  stop -TERM
done

replace() { # NAME: by others, all that is there
  find remote -mindepth 1 -delete
  mkdir "remote/$1"
  echo "$1" >"remote/$1/one"
}
start
replace running
arrive
stop -TERM
replace ended
start
arrive
stop -TERM

# Another one of the same template, which has the same names.
mv remote away
cp -r away remote
rm remote/.remote_drive-*
start
echo ours >mnt/ended/one
await grep -q "another folder" log
sleep 2
shows remote/ended/one ended
rm -r remote
mv away remote
await shows remote/ended/one ours
echo ended >mnt/ended/one
arrive
stop -TERM

mkdir copy # without the hidden file
mv remote/ended copy/renamed
rm -r remote
mv copy remote
start
test "$(cat mnt/ended/one)" = ended
stop -TERM
start 5 accept
arrive
stop -TERM

# Programs have made folders of the same names below a share that isn't mounted.
mkdir share
mount -t tmpfs tmpfs share 2>/dev/null || exit 0
for cache in new older; do
  rm -rf cache remote/* remote/.remote_drive-*
  mount --bind share remote
  mkdir -p remote/letters
  echo old >remote/letters/one
  start
  stop -TERM
  if [ $cache = older ]; then # it only knows the folder's birth
    kept=$(dirname "$(readlink cache/remote)")
    ln -sfn "${kept/\//-}" cache/remote
    rm remote/.remote_drive-*
  fi
  umount remote
  mkdir remote/letters
  start
  echo new >mnt/letters/one
  sleep 6 # the drive compares every five seconds
  test -z "$(ls remote/letters)"
  mount --bind share remote
  arrive
  stop -TERM
  umount remote
done

# Nobody knows when this one was made: a hidden file tells.
mount -t ramfs ramfs remote
rm -r cache
mkdir remote/letters
echo old >remote/letters/one
start
rm remote/.remote_drive-*
for _ in $(seq 100); do ! compgen -G "remote/.remote_drive-*" >/dev/null || break; sleep 0.1; done
echo new >mnt/letters/two
arrive
rm -r remote/letters remote/.remote_drive-* # as when a server has lost its disk
sleep 6
test "$(cat mnt/letters/one)" = old
test -z "$(ls -A remote)"
stop -TERM
umount remote
mount -t ramfs ramfs remote
mkdir remote/letters # nor does anything but that file tell another disk with the same names
start
sleep 6
test "$(cat mnt/letters/one)" = old
test -z "$(ls -A remote/letters)"
stop -TERM
