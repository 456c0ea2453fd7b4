#!/usr/bin/env bash
# Others change the remote of a drive meanwhile, and nobody's work is lost: changed_remote.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"

await() { # COMMAND…
  for _ in $(seq 300); do
    "$@" 2>/dev/null && return
    sleep 0.1
  done
  echo "never: $*" >&2
  ls -l remote mnt >&2
  return 1
}
shows() { test "$(cat "$1")" = "$2"; } # FILE TEXT
has() { test "$(stat -c %a "$1")" = "$2"; } # FILE PERMISSIONS
has_size() { test "$(stat -c %s "$1")" = "$2"; } # FILE BYTES
exists() { compgen -G "$1" >/dev/null; } # PATTERN
change() { printf changed | dd of="$1" bs=1 seek=5000000 conv=notrunc status=none; }

for file in both unread gone; do head -c 9000000 /dev/urandom >remote/$file; done
head -c 7000000 /dev/urandom >theirs
echo old >remote/letter

start
cmp mnt/both remote/both
touch remote/.offline
sleep 1.5 # the drive looks each second
for file in both unread gone; do change mnt/$file; done
cp mnt/both ours
cp theirs remote/both
echo theirs >remote/unread
rm remote/gone remote/.offline
for _ in $(seq 5); do # whenever the drive is killed
  sleep "$((RANDOM % 3)).$((RANDOM % 10))"
  stop -KILL
  for _ in $(seq 100); do mountpoint -q mnt || break; sleep 0.1; done
  start
done
await exists "remote/both *"
await cmp remote/both ours
cmp remote/both\ * theirs
# What these were made of nobody has any more.
await exists "remote/unread *"
await exists "remote/gone *"
shows remote/unread theirs
test ! -e remote/gone
for file in remote/unread\ * remote/gone\ *; do
  test "$(dd if="$file" bs=1 skip=5000000 count=7 status=none)" = changed
done
arrive

cat mnt/letter >/dev/null
echo "newer, and longer" >remote/letter
if rm mnt/letter 2>/dev/null; then exit 1; fi
await shows mnt/letter "newer, and longer"
has_unseen() { grep -qsx "unseen $i" mnt/letter*; }
for i in $(seq 5); do
  echo "newest $i" >remote/letter
  echo "new $i" >remote/another
  await shows mnt/letter "newest $i"
  await shows mnt/another "new $i"
  exec 5<mnt/letter
  echo "unseen $i" >remote/letter # the drive has just looked, and does so again only in some seconds
  rm mnt/letter
  exec 5<&-
  await has_unseen
  ! shows mnt/letter "unseen $i" 2>/dev/null || break # else it has looked even so, and keeps that beside
done
shows mnt/letter "unseen $i"
echo unseen >remote/letter
echo new >remote/another
await shows mnt/letter unseen
await shows mnt/another new

# Many programs read up to the size that a file has when it is open. One that was never read here has the size of what others have just
# saved, or his next save would be without the rest.
for size in 1 2000000; do # a large one isn't fetched at once
  head -c $size /dev/zero >remote/plan-$size
  await test -s mnt/plan-$size
  head -c $((size + 1000)) /dev/zero >remote/plan-$size
  exec 5<mnt/plan-$size
  test "$(stat -Lc %s /dev/fd/5)" = $((size + 1000))
  exec 5<&-
done

# Nor is what was read of the older version taken for a part of the new one.
head -c 20000000 /dev/zero >remote/film
await test -s mnt/film
head -c 1 mnt/film >/dev/null
stop -TERM # nobody has it open from then on
start
head -c 20000000 /dev/urandom >remote/film
cmp mnt/film remote/film

# Who adds a line adds it to what is there now, also when a program has the file open all the time, or nothing of it is here.
for file in log journal; do echo old >remote/$file; done
await test -s mnt/log -a -s mnt/journal
exec 5>>mnt/log
for file in log journal; do echo theirs >>remote/$file; done
echo ours >>mnt/journal
is_known() { test "$(stat -c %s cache/names/log)" = 11; }
await is_known
echo ours >&5
exec 5>&-
for file in log journal; do await shows remote/$file $'old\ntheirs\nours'; done
if exists "remote/log *"; then exit 1; fi

# Who keeps a new file open in which there is nothing yet sees what others write by its name, and doesn't take its place.
exec 5>>mnt/minutes 6>mnt/agenda
for file in minutes agenda; do echo theirs >remote/$file; done
await shows mnt/minutes theirs
echo ours >&5
exec 5>&- 6>&-
await shows remote/minutes $'theirs\nours'
await shows mnt/agenda theirs
if exists "remote/minutes *" || exists "remote/agenda *"; then exit 1; fi

# Two who begin a document by the same name have both texts, also when these have the same size and date.
for who in ours hers; do
  echo $who >$who.txt
  touch -d @1000000000 $who.txt
done
cp -p ours.txt mnt/begun.txt
cp -p hers.txt remote/begun.txt
await exists "remote/begun *"
shows remote/begun.txt ours
shows remote/begun\ * hers

# Who has read the older version while the newer one was on its way to him can't know that: the next save leaves both.
echo old >remote/report
await test -e mnt/report
for save in 'echo ours >mnt/report' 'echo ours >mnt/report.new; mv mnt/report.new mnt/report' \
  'mv mnt/report mnt/report~; cat mnt/report~ >seen; echo ours >mnt/report; rm mnt/report~'; do
  for i in $(seq 20); do # the drive may just look
    echo "theirs, $i" >remote/report
    shows mnt/report "theirs, $i" || break
  done
  await test ! remote/report -nt cache/names/report
  sleep 1.5
  eval "$save"
  await shows remote/report ours
  shows remote/report\ * "theirs, $i"
  rm remote/report\ *
done

# Nor can he who has read the older one while another program had it open.
exec 5<mnt/report
edit() { # FOLDER FILE: and save that as soon as there is a file "saves", unless the test ends before
  bash -c 'cd "$1"; read -r <"$2"; touch "$0/has_read"; while [ -e "$0/has_read" ] && [ ! -e "$0/saves" ]; do sleep 0.1; done
    echo ours >"$2"' "$work" "$@" &
  await test -e has_read
}
edit . mnt/report
echo "theirs, beside a viewer" >remote/report
await shows mnt/report "theirs, beside a viewer"
sleep 1.5
touch saves
await shows remote/report ours
shows remote/report\ * "theirs, beside a viewer"
exec 5<&-

# Nor can an editor that works in a folder which somebody here has renamed since.
rm saves has_read
mkdir remote/drafts
echo old >remote/drafts/plan
await test -e mnt/drafts/plan
edit mnt/drafts plan
echo "theirs, in a folder" >remote/drafts/plan
await shows mnt/drafts/plan "theirs, in a folder"
mv mnt/drafts mnt/plans
touch saves
await shows remote/plans/plan ours
shows remote/plans/plan\ * "theirs, in a folder"

# Nor can an editor in which it is still open when the drive is started anew, before they save it or after that.
start_anew() {
  stop -KILL
  for _ in $(seq 100); do mountpoint -q mnt || break; sleep 0.1; done
  start
}
they_save() {
  echo "theirs: $order" >remote/report
  await has_size mnt/report "$(stat -c %s remote/report)" # nobody here reads it
}
for order in "start_anew they_save" "they_save start_anew"; do
  rm saves has_read remote/report\ *
  edit . mnt/report
  for step in $order; do $step; done
  sleep 1.5
  touch saves
  await shows remote/report ours
  shows remote/report\ * "theirs: $order"
done

# An office program keeps the document open that it replaces and deletes, and others have saved that meanwhile. A round goes by.
echo old >mnt/budget
await test -s remote/budget
exec 5<>mnt/budget
echo theirs >remote/next
mv remote/next remote/budget
mv mnt/budget mnt/budget~
echo "ours, of the office" >mnt/budget
rm mnt/budget~
sleep 8
exec 5>&-
await exists "remote/budget *"
shows remote/budget\ * theirs

# What a program writes to a new file through a mapping that it keeps comes as a whole, although the system doesn't tell of it for minutes.
/usr/bin/python3 -c '
import mmap, os, time
file = os.open("mnt/movie", os.O_RDWR | os.O_CREAT)
os.truncate(file, 4)
pages = mmap.mmap(file, 4)
time.sleep(4)
pages[:] = b"film"
time.sleep(120)' &
movie=$!
{ until [ -s remote/movie ]; do sleep 0.1; done; cat remote/movie >shown; } &

# Who changes a file bit by bit while others put another one in its place goes on with his own: a mix would be of no use to anybody.
echo "ours, as it was" >mnt/held
await test -s remote/held
exec 5<>mnt/held
echo "theirs, and longer" >remote/next
mv remote/next remote/held
for round in 1 2; do
  echo $round >remote/round
  await shows mnt/round $round
done
echo "OURS" >&5
exec 5>&-
await exists "remote/held *"
shows remote/held\ * "theirs, and longer"
shows remote/held $'OURS\n as it was'

mkdir remote/moved
echo old >remote/moved/unread
await test -e mnt/moved/unread
mv remote/moved remote/elsewhere
if cat mnt/moved/unread 2>complaint; then exit 1; fi
grep -q "No such file" complaint
rm -r remote/elsewhere

mkdir -p remote/tree/of/many/folders/each/in/the/last
await test -e mnt/tree/of/many/folders/each/in/the/last
rm -r remote/tree
await test ! -e mnt/tree # with all of them at once

# Who reads, or runs, what they replace or overwrite goes on with his own to its end, and the next one gets theirs.
for save in mv cp; do
  printf 'begin\nold%5000s\n' >remote/story-$save
  await test -s mnt/story-$save
  exec 5<mnt/story-$save
  read -r -u5
  printf 'begin\nnew%5000s\nmore\n' >remote/next
  $save remote/next remote/story-$save
  await grep -q more mnt/story-$save
  test "$(cat <&5 | tr -d ' ')" = old
  exec 5<&-
done

# Who keeps a database open sees theirs before he changes it, also when they save again before all has come: that needs no copy.
book() { # FILE CHANGES TEXT
  printf "SQLite format 3\0ps\1.....\0\0\0\\$2$3" >remote/next
  mv remote/next "remote/$1"
}
book books 2 old
await test -e mnt/books
exec 5<>mnt/books
book books 3 newer
await has_size mnt/books 33
book books 4 newest
await grep -q newest mnt/books
read -r -N 1 -u 5
printf Q >&5
exec 5<&-
arrive
if exists "remote/books (*"; then exit 1; fi

# But not one that counts no more changes than he may have seen: he would take it for that.
book stock 3 old
await test -e mnt/stock
exec 5<>mnt/stock
book stock 3 other
for round in 1 2; do
  echo $round >remote/round
  await shows mnt/round $round
done
grep -q old mnt/stock
exec 5<&-
await grep -q other mnt/stock

# Nor within a transaction: he goes on with what he has read, and theirs stays beside it.
journal='\0\0\0\0\0\0\0\0\0\0\0\0ps\1 \0\0\0\1\0\0\2\0\0\0\20\0'
printf 'SQLite format 3\0ps\1 old' >remote/accounts
await test -e mnt/accounts
exec 5<>mnt/accounts 6>mnt/accounts-journal
printf "$journal" >&6
printf 'SQLite format 3\0ps\1 newest' >remote/accounts
for round in 1 2; do
  echo $round >remote/round
  await shows mnt/round $round
done
grep -q 'old$' mnt/accounts
printf R >&5
rm mnt/accounts-journal
exec 5<&- 6>&-
await grep -q RQLite remote/accounts
grep -q 'old$' remote/accounts
grep -q newest remote/accounts\ *

await shows shown film
kill $movie

# Nor does anybody see half of a transaction there, or the journal: his program would put back what that says.
printf 'SQLite format 3\0ps\1 old' >remote/ledger
await grep -q old mnt/ledger
exec 5>remote/ledger-journal
exec 6>remote/travel-journal
printf "$journal" >&5
echo "a text of that name, to which somebody still adds" >&6
printf 'SQLite format 3\0ps\1 half' >remote/ledger
for round in 1 2; do
  echo $round >remote/round
  await shows mnt/round $round
done
test ! -e mnt/ledger-journal -a -e mnt/travel-journal
grep -q old mnt/ledger
exec 5>&- 6>&-
rm remote/ledger-journal
await grep -q half mnt/ledger

# Nor does half of one here leave without its journal when the program is killed. What the next one puts back isn't newer than theirs.
printf "$journal" >mnt/ledger-journal
printf half | dd of=mnt/ledger conv=notrunc status=none
for round in 1 2; do
  echo $round >mnt/round
  await shows remote/round $round
done
grep -q ^SQL remote/ledger
printf 'SQLite format 3\0ps\1 newer' >remote/ledger
printf SQLi | dd of=mnt/ledger conv=notrunc status=none
rm mnt/ledger-journal
await grep -q newer mnt/ledger
grep -q newer remote/ledger
if exists "remote/ledger (*"; then exit 1; fi

# What the drive notes when it has sent a document is no change of that.
echo new >mnt/draft
changed=$(stat -c %z mnt/draft)
await shows remote/draft new
sleep 1
test "$(stat -c %z mnt/draft)" = "$changed"

# The rest of what others have moved mustn't come from the file that it would replace here.
mkdir remote/project
head -c 2000000 /dev/zero >remote/project/unread
echo other >remote/other
await test -e mnt/project/unread -a -e mnt/other
exec 5>>mnt/project/unread
mv remote/project remote/elsewhere
echo ours >&5
exec 5>&-
if mv mnt/project/unread mnt/other 2>complaint; then exit 1; fi
grep -q "No such file" complaint
await exists "remote/project/unread (incomplete *"
shows mnt/other other

# Photos of a burst have one size and one time, and are numbered anew. What is done from here counts as nobody else's.
for i in 1 2 3; do
  echo "photo $i" >remote/new
  touch -d @1 remote/new
  mv remote/new remote/photo-$i
done
await shows mnt/photo-2 "photo 2"
mv remote/photo-2 remote/photo-1
mv remote/photo-3 remote/photo-2
await shows mnt/photo-2 "photo 3"
touch remote/.offline
sleep 1.5
echo turned >mnt/photo-2
mv remote/photo-1 remote/photo-2
rm remote/.offline
await shows remote/photo-2 turned
shows remote/photo-2\ * "photo 2"
chmod 600 mnt/photo-2
sleep 1.5
mv mnt/photo-2 mnt/turned
echo "turned back" >mnt/turned
await shows remote/turned "turned back"
if exists "remote/turned *"; then exit 1; fi

# As editors save: the remote keeps the old one until the new one is there.
mv mnt/turned mnt/turned~
echo "turned once more" >mnt/turned
rm mnt/turned~
test -s remote/turned
await shows remote/turned "turned once more"
if exists "remote/turned?*"; then exit 1; fi

# What is left of an earlier save, and written anew for the next one, isn't the document before it has that text.
echo older >remote/notes~
echo old >remote/notes
await cat mnt/notes mnt/notes~ >/dev/null
echo new >mnt/notes~
mv mnt/notes~ mnt/notes
shows remote/notes new
# Nor is what a program has written missing, if others have just deleted theirs of that name.
echo older >remote/notes~
await cat mnt/notes~ >/dev/null
rm remote/notes~
echo newer >mnt/notes~
mv mnt/notes mnt/notes.old
mv mnt/notes~ mnt/notes
await shows remote/notes newer

# As programs unpack a newer version: the others soon have it.
rm mnt/turned
echo "turned anew" >mnt/turned
timeout 15 bash -c 'until grep -qs anew remote/turned; do sleep 0.1; done'

# What a colleague has saved just before moves along unseen, and isn't deleted with the old one.
echo old >mnt/minutes
await shows remote/minutes old
echo theirs >remote/minutes
mv mnt/minutes mnt/minutes~
await has_size mnt/minutes~ 7
stop -TERM
start
echo ours >mnt/minutes
mv mnt/minutes~ mnt/minutes.bak
rm mnt/minutes.bak
await shows remote/minutes ours
shows remote/minutes\ * theirs

# Nor is it lost with the next save, if that one stays as a backup.
echo old >mnt/notes
await shows remote/notes old
echo theirs >remote/notes
mv mnt/notes mnt/notes~
echo ours >mnt/notes
exists "remote/notes *" # at once: others may save it in such a program, too
rm mnt/notes~
await shows remote/notes ours
shows remote/notes\ * theirs

# Who deletes such a backup on the remote doesn't find it there again.
echo old >mnt/essay
await shows remote/essay old
echo theirs >remote/essay
mv mnt/essay mnt/essay~
echo ours >mnt/essay
exists "remote/essay *"
rm remote/essay~
await test ! -e mnt/essay~
await shows remote/essay ours
shows remote/essay\ * theirs

# A colleague's text stays also when an earlier save from here hasn't arrived, since a viewer has it open.
echo old >mnt/ledger
await shows remote/ledger old
exec 5<mnt/ledger
echo first >mnt/ledger
echo theirs >remote/ledger
mv mnt/ledger mnt/ledger~
shows remote/ledger\ * theirs
echo ours >mnt/ledger
exec 5<&-

# The same with a viewer beside it, while a colleague saves the old one.
echo old >mnt/viewed
await shows remote/viewed old
exec 5<mnt/viewed 6>mnt/new
echo ours >&6
mv mnt/new mnt/viewed
echo theirs >remote/viewed # ours is there only once it is closed
exec 5<&- 6>&-
await shows remote/viewed ours
await shows remote/viewed\ * theirs
is_clean() { ! exists "remote/.tarn-*"; }
await is_clean

# Who saves in turns with others, and keeps such a backup, replaces theirs, which nobody has changed.
echo 1 >mnt/agenda
await shows remote/agenda 1
mv mnt/agenda mnt/agenda~
echo "1 2" >mnt/agenda
await shows remote/agenda "1 2"
mv remote/agenda remote/agenda~
echo "1 2 3" >remote/agenda
await has_size mnt/agenda~ 4
await shows mnt/agenda "1 2 3"
sleep 1.5 # what has just come stays
mv mnt/agenda mnt/agenda~
echo "1 2 3 4" >mnt/agenda
await shows remote/agenda "1 2 3 4"
if exists "remote/agenda* *"; then exit 1; fi

# What somebody makes private is so for all at once, also while a program has it open.
echo wages >mnt/wages
await shows remote/wages wages
exec 5<mnt/wages
chmod 600 mnt/wages
has remote/wages 600
exec 5<&-

# Who saves a document with the permissions that he has seen doesn't show others what a colleague has just made private.
echo old >mnt/prices
await shows remote/prices old
chmod 600 remote/prices
echo secret >remote/prices
echo ours >mnt/prices.new
chmod 644 mnt/prices.new
mv mnt/prices.new mnt/prices
await shows remote/prices ours
for file in remote/prices*; do
  if grep -q secret "$file"; then has "$file" 600; fi
done

# Nor does who keeps the last one as a backup.
echo old >mnt/quotes
await shows remote/quotes old
chmod 600 remote/quotes
sed -i~ s/old/ours/ mnt/quotes
await shows remote/quotes ours
has remote/quotes 600

# Nor does who makes a folder private, and then a document in it anew.
mkdir mnt/pay
echo public >mnt/pay/1
await shows remote/pay/1 public
chmod 700 mnt/pay
rm mnt/pay/1
echo secret >mnt/pay/1
until grep -qs secret remote/pay/1; do :; done
has remote/pay 700

# Nor does he who takes a secret out, and then lets others see the document.
mkdir -m 700 remote/own
for i in 1 2 3; do echo secret >remote/own/$i; done
await test -e mnt/own/3
for i in 1 2; do echo "$i" >mnt/own/$i; done
mv mnt/own/1 mnt/first
shows remote/first 1
exec 5<mnt/own/3
rm mnt/own/3
chmod 755 mnt/own
shows remote/own/2 2
has "$(find remote/own -name ".tarn*")" 600
exec 5<&-

# Nor while the remote is away, of which it hears later.
mkdir -m 700 remote/bonuses
echo secret >remote/bonuses/1
await test -e mnt/bonuses/1
touch remote/.offline
sleep 1.5
echo 1 >mnt/bonuses/1
chmod 755 mnt/bonuses
rm remote/.offline
await has remote/bonuses 755
shows remote/bonuses/1 1

# Nor does who keeps his private one as a backup, and sets the new one's permissions only once that is closed.
mkdir mnt/diaries
for i in $(seq 20); do echo old >mnt/diaries/$i; done
chmod 600 mnt/diaries/*
all_are_private() { test "$(find remote/diaries -type f -perm 600 | wc -l)" = "$1"; }
await all_are_private 20
while test -d remote/diaries; do find remote/diaries -type f -perm /044; done >public 2>/dev/null &
for i in $(seq 20); do
  mv mnt/diaries/$i mnt/diaries/$i~
  echo new >mnt/diaries/$i
  chmod 600 mnt/diaries/$i
done
await all_are_private 40
rm -r mnt/diaries
wait $! || true
test ! -s public

# Who puts a new version of a folder in place of the last one doesn't leave others an empty one until it arrives.
mkdir mnt/pay.new
echo new >mnt/pay.new/1
mv mnt/pay mnt/pay.old
mv mnt/pay.new mnt/pay
shows remote/pay/1 new

# What others have only given other permissions can be copied at once, and deleted, and stays so.
for i in 1 2; do echo text >mnt/chart$i; done
await shows remote/chart2 text
sleep 1.5
chmod 664 remote/chart*
rm mnt/chart1
await has mnt/chart2 664
cp mnt/chart2 chart
rm mnt/chart2

# A folder that others have renamed isn't empty before its old name goes, and what they delete and make anew never does.
mkdir remote/drafts
for i in $(seq 20); do echo "$i" >remote/drafts/$i; done
await test -e mnt/drafts/20
for i in $(seq 20); do
  rm remote/drafts/$i
  sleep 0.3
  echo "$i" >remote/drafts/$i
  test "$(ls mnt/drafts | wc -l)" = 20
done
mv remote/drafts remote/papers
end=$((SECONDS + 30))
while [ -e mnt/drafts ]; do
  test $SECONDS -lt $end
  if names=$(ls mnt/drafts 2>/dev/null); then test -n "$names"; fi
done

if exists "remote/chart*"; then exit 1; fi

# A folder that a program here has open is deleted, and others have just put something in it, or do so only now.
mkdir remote/offers remote/orders
await test -e mnt/offers -a -e mnt/orders
exec 5<mnt/offers 6<mnt/orders 7<remote/orders
echo theirs >remote/offers/letter
if rmdir mnt/offers 2>/dev/null; then exit 1; fi
rmdir mnt/orders
echo theirs >/dev/fd/7/letter
exec 5<&- 6<&- 7<&-
for folder in offers orders; do await shows mnt/$folder/letter theirs; done

# What is saved once more while it is being sent arrives as a whole: others may rename its folder just then, and keep a half.
echo first >mnt/report
sleep 1
exec 5>mnt/report
printf "half and " >&5
sleep 2
if shows remote/report "half and " 2>/dev/null; then exit 1; fi
printf half >&5
exec 5>&-
await shows remote/report "half and half"

# A link isn't shown: who makes a folder of its name can use that.
ln -s letter remote/link
mkdir mnt/link
echo ours >mnt/link/new
await shows remote/link/new ours
test -L remote/link\ *

# Nor does what is saved in the place of a private document get its permissions.
(umask 77 && echo old >remote/secret)
await shows mnt/secret old
ln -s letter remote/another-link
mv -T remote/another-link remote/secret
rm mnt/secret 2>/dev/null || true
(umask 77 && echo new >mnt/secret)
await shows remote/secret new
has remote/secret 600

# A private folder of a colleague stays so when one of its name is made here before it shows, and what is saved in one isn't for all when
# he has just made another one for these by its name.
mkdir -m 700 remote/bonus
echo secret >remote/bonus/letter
mkdir mnt/bonus
await shows mnt/bonus/letter secret
has remote/bonus 700
echo ours >mnt/bonus/letter
mv remote/bonus remote/old-bonus
mkdir remote/bonus
await shows remote/bonus/letter ours
has remote/bonus/letter 600

# Nor when he opens that one to them, or puts a public document in a private one's place, and the drive doesn't show that yet.
mkdir remote/grants
(umask 77 && echo private >remote/grant)
echo old >remote/grants/letter
await shows mnt/grants/letter old
round=0
while
  chmod 700 remote/grants
  await has mnt/grants 700
  chmod 755 remote/grants
  echo "ours, $((++round))" >>mnt/grants/letter
  ! has cache/names/grants 700 # the system may still tell that when the drive no longer does
do :; done
await shows mnt/grant private
echo "public, and newer" >remote/grant.new
mv remote/grant.new remote/grant
echo "ours, $round" >>mnt/grant
for file in grants/letter grant; do
  await grep -q "ours, $round" remote/$file
  has remote/$file 600
done

# Nor for who puts a private one of her own in the place of another colleague's, before that has arrived.
if [ "$(id -u)" = 0 ]; then
  mkdir -m 700 remote/taxes
  echo his | tee remote/taxes/letter >remote/tax
  chmod 600 remote/tax
  chown -R 1 remote/taxes remote/tax
  await shows mnt/tax his
  await shows mnt/taxes/letter his
  echo ours | tee -a mnt/taxes/letter >>mnt/tax
  mv remote/taxes remote/old-taxes
  mkdir -m 700 remote/taxes
  (umask 77 && echo hers >remote/tax.new)
  chown 2 remote/taxes remote/tax.new
  mv remote/tax.new remote/tax
  (umask 77 && echo his >remote/will)
  chown 1 remote/will
  await shows mnt/will his
  /usr/bin/python3 -c '
import os, time
text = open("mnt/will").read()
os.mkdir("opened")
while os.path.exists("opened"): time.sleep(0.1)
open(os.open("mnt/will.new", os.O_CREAT | os.O_WRONLY, 0o600), "w").write(text + "ours")
os.rename("mnt/will.new", "mnt/will")' &
  await test -d opened
  rm remote/will
  (umask 77 && echo hers >remote/will)
  chown 2 remote/will
  await shows mnt/will hers
  rmdir opened
  wait $!
  for file in tax taxes/letter will; do
    await grep -q ours remote/$file
    has remote/$file 600
    test "$(stat -c %u remote/$file)" != 2
  done
fi

# Nor for his group, when somebody here has let another one read it, which the remote doesn't hear of.
if [ "$(id -u)" = 0 ]; then
  (umask 77 && echo his >remote/pact)
  chown 1:1 remote/pact
  await shows mnt/pact his
  chgrp 2 mnt/pact
  chmod 640 mnt/pact
  await has mnt/pact 600
  has remote/pact 600
  sed -i.bak s/his/ours/ mnt/pact # what a backup is made of stays his, too
  await shows remote/pact ours
  test "$(stat -c %u:%g remote/pact)" = 1:1
fi

# Nor for the group that he has just given it to with another text, and the former one doesn't see again what he writes there.
if [ "$(id -u)" = 0 ]; then
  echo his >remote/bylaw
  chmod 640 remote/bylaw
  chown 1:1 remote/bylaw
  await shows mnt/bylaw his
  /usr/bin/python3 -c '
import os
open("mnt/bylaw").read()
with open("remote/bylaw", "w") as newer: newer.write("his, and newer")
os.chown("remote/bylaw", 1, 2)
os.rename("mnt/bylaw", "mnt/bylaw~")
with open(os.open("mnt/bylaw", os.O_CREAT | os.O_WRONLY, 0o640), "w") as new: new.write("ours")'
  await shows remote/bylaw ours
  test "$(stat -c %u:%g:%a remote/bylaw)" = 1:2:600
fi

# Nor for his group, when his document had a list that only let somebody else read it.
set_list() { # FILE, what its owner, user 3, its group, the latter two at most, and all others may do, and perhaps "default"
  /usr/bin/python3 -c '
import os, struct, sys
nobody, owner, user, group, most, others = -1, 1, 2, 4, 16, 32  # as in linux/posix_acl.h
who = (owner, nobody), (user, 3), (group, nobody), (most, nobody), (others, nobody)
all = [struct.pack("<HHi", kind, int(may), number) for (kind, number), may in zip(who, sys.argv[2:])]
name = "system.posix_acl_" + "".join(sys.argv[7:] or ["access"])
os.setxattr(sys.argv[1], name, struct.pack("<I", 2) + b"".join(all))' "$@"
}
echo his >remote/oath
if set_list remote/oath 6 4 0 4 0; then
  await has mnt/oath 640
  await shows mnt/oath his
  echo ours >>mnt/oath
  rm remote/oath
  await grep -q ours remote/oath
  has remote/oath 600
fi

# Nor for whom he then lets read another text in its place, and who may change that mayn't change ours.
for file in vow pledge; do echo his >remote/$file; done
chmod 640 remote/vow
for file in vow pledge; do
  await shows mnt/$file his
  echo ours >>mnt/$file
  echo "for you" >remote/$file
done
chmod 666 remote/pledge
set_list remote/vow 6 4 0 4 0 || true
for file in vow pledge; do await grep -q ours remote/$file; done
[[ $(ls -l remote/vow) == -rw-------* ]] # nor does his group, whom he has shut out, see again what he writes there
has remote/pledge 644

# Nor whom the list of its folder shut out, when he has put another one in its place.
mkdir manors
if set_list manors 7 0 5 5 5; then
  echo his >manors/deed
  mv manors remote
  await shows mnt/manors/deed his
  echo ours >>mnt/manors/deed
  mv remote/manors remote/old-manors
  mkdir remote/manors
  await grep -q ours remote/manors/deed
  has remote/manors/deed 600
fi

# Nor when the folder is only here by now, and made anew for both without that list.
mkdir estates
if set_list estates 7 0 5 5 5; then
  echo his >estates/deed
  mv estates remote
  await shows mnt/estates/deed his
  echo ours >>mnt/estates/deed
  echo new >mnt/estates/plan
  mv remote/estates remote/old-estates
  await grep -q ours remote/estates/deed
  has remote/estates 700
fi

# Nor is what he has just put in a folder of his own open beside that, while a program still has it open when it is deleted here.
mkdir remote/essays
echo his >remote/essays/draft
await shows mnt/essays/draft his
exec 5<mnt/essays/draft
chmod 700 remote/essays
rm -r mnt/essays
has remote/.tarn-deleted-* 600
exec 5<&-

# Nor what a program goes on writing in his private folder, when he has put one for all in its place meanwhile.
mkdir -m 700 remote/memoirs
echo his >remote/memoirs/page
await shows mnt/memoirs/page his
exec 5<>mnt/memoirs/page
mv remote/memoirs remote/old-memoirs
mkdir remote/memoirs
echo "for all" >remote/memoirs/index
await shows mnt/memoirs/index "for all"
echo ours >&5
exec 5>&-
await grep -q ours remote/memoirs/page
has remote/memoirs/page 600

# Nor what they save there while the drive still shows what was in the private one.
mkdir -m 700 remote/trust-{1..12}
for i in {1..12}; do echo his >remote/trust-$i/page; done
for i in {1..12}; do await shows mnt/trust-$i/page his; done
for i in {1..12}; do mv remote/trust-$i remote/old-trust-$i; done
mkdir remote/trust-{1..12}
for i in {1..12}; do
  echo ours | dd of=mnt/trust-$i/page conv=notrunc,nocreat oflag=append status=none 2>/dev/null || break
  sleep 0.5
done
while [ $((--i)) -gt 0 ]; do
  await grep -q ours remote/trust-$i/page
  has remote/trust-$i/page 600
done

# A new version is its owner's and his group's although the program took so long over it that the remote had the new file first.
if [ "$(id -u)" = 0 ]; then
  for file in lease rent; do (umask 77 && echo his >remote/$file); done
  chown 1:1 remote/lease remote/rent
  await shows mnt/rent his
  /usr/bin/python3 -c '
import os, time
for name in "lease", "rent":
    with open(f"mnt/{name}.new", "w") as new: new.write("ours")
    while not os.path.exists(f"remote/{name}.new"): time.sleep(0.1)
os.rename("mnt/rent", "mnt/rent.old")
for name in "lease", "rent": os.rename(f"mnt/{name}.new", f"mnt/{name}")'
  for file in lease rent; do
    await shows remote/$file ours
    test "$(stat -c %u:%g remote/$file)" = 1:1
  done
fi

# What a program there writes through a mapping changes no time for half a minute: it shows nevertheless, and stays when it is replaced.
write_mapped() { # FILE
  /usr/bin/python3 -c '
import mmap, os, sys, time
file = open(sys.argv[1], "w+b")
file.truncate(4)
numbers = mmap.mmap(file.fileno(), 4)
numbers[:2] = b"12"
while not os.path.exists("seen"): time.sleep(0.1)
numbers[2:] = b"34"' "$1" &
}
write_mapped remote/matrix
await grep -q 12 mnt/matrix
touch seen
wait $!
await shows mnt/matrix 1234
rm seen
write_mapped remote/figures
await grep -q 12 mnt/figures
echo ours >mnt/figures
touch seen
wait $!
await shows remote/figures ours
grep -q 1234 remote/figures*

# What he has just closed stays so for who gives others more, or saves a new version with the permissions that he has seen.
echo old >remote/fee
await shows mnt/fee old
until
  chmod 644 remote/fee
  await has mnt/fee 644
  chmod 600 remote/fee
  has mnt/fee 644 && chmod g+w mnt/fee
do :; done
await has remote/fee 620
until
  chmod 644 remote/fee
  await has mnt/fee 644
  exec 5>mnt/fee.new # so it can't have arrived before
  echo new >&5
  chmod 644 mnt/fee.new
  chmod 600 remote/fee
  has mnt/fee 644 && mv mnt/fee.new mnt/fee
do :; done
exec 5>&-
await shows remote/fee new
has remote/fee 600

# What its owner shuts right after it was given here stays shut, also while a new text is on its way.
echo old >remote/rates
chmod 640 remote/rates
await has mnt/rates 640
echo ours >mnt/rates
chmod 644 mnt/rates
chmod 600 remote/rates
await shows remote/rates ours
has remote/rates 600

# Also when the remote goes in the middle of a save that leaves a backup, and nobody can see whom he has shut out.
echo his >remote/invoice
await shows mnt/invoice his
/usr/bin/python3 -c '
import os
open("mnt/invoice").read()
os.chmod("remote/invoice", 0o600)
os.rename("mnt/invoice", "mnt/invoice~")
open("remote/.offline", "w").close()
with open("mnt/invoice", "w") as new: new.write("ours")'
rm remote/.offline
await shows remote/invoice ours
has remote/invoice 600

# Nor does who copies it at once make a copy for all, once the system has forgotten what it was like.
echo hers >remote/payslip
await shows mnt/payslip hers
sleep 6
chmod 600 remote/payslip
cp mnt/payslip payslip
has payslip 600

# A new folder shows at once whom the list of the one that it lies in shuts out: programs add to that.
mkdir remote/choir
if set_list remote/choir 7 0 5 5 0 default; then
  await test -d mnt/choir
  mkdir mnt/choir/notes
  chmod g+s mnt/choir/notes
  await has remote/choir/notes 2750
fi

# Nor does it hide that its files are the group's, from when he has said so.
mkdir remote/troupe
await test -d mnt/troupe
chmod g+s remote/troupe
mkdir mnt/troupe/notes
await has mnt/troupe/notes 2755

# Who has a file open in a folder that he replaces by a document goes on with it, beside that.
mkdir remote/sketches
echo old >remote/sketches/letter
await shows mnt/sketches/letter old
exec 5>mnt/sketches/new
echo one >&5
mv remote/sketches remote/old-sketches
echo theirs >remote/sketches
await exists "mnt/sketches (changed here *"
echo two >&5
exec 5>&-
await exists "remote/sketches (changed here */new"
await shows remote/sketches\ */new "one
two"
rm remote/sketches\ */new
is_gone() { ! exists "mnt/sketches*/new"; }
await is_gone

# A colleague's document whose name a folder gets here stays as it is.
echo theirs >remote/offer
chmod 640 remote/offer
touch -d @1 remote/offer
mkdir mnt/offer
await shows mnt/offer theirs
test "$(stat -c "%a %Y" remote/offer)" = "640 1"

# What somebody makes private while the remote is away stays so, and who opens his own folder then doesn't open the next one of its name.
mkdir remote/salaries
mkdir -m 700 remote/gifts
echo old >remote/salaries/letter
await shows mnt/salaries/letter old
await has mnt/gifts 700
touch remote/.offline
sleep 1.5
chmod 755 mnt/gifts
mv remote/gifts remote/old-gifts
mkdir -m 700 remote/gifts
chmod 700 remote/salaries
chmod 600 remote/salaries/letter
touch mnt/salaries
echo new >mnt/salaries/letter
rm remote/.offline
await shows remote/salaries/letter new
are_private() { test "$(stat -c %a "$1/salaries" "$1/salaries/letter")" = "700
600"; }
await are_private mnt
are_private remote
await has mnt/gifts 700
has remote/gifts 700

# Who sets the permissions of all files there changes no other thing: what is here can be read without the remote, and what is done
# here counts.
exec 5<mnt/another
mkdir remote/old
touch remote/flag
chmod 640 remote/letter remote/another
await test -e mnt/old -a -e mnt/flag
await has mnt/letter 640
await has mnt/another 640
sleep 1
touch remote/.offline
sleep 1.5
shows mnt/letter unseen
shows /dev/fd/5 new
exec 5<&-
chmod 600 mnt/letter mnt/another
truncate -s 6 mnt/turned
stop -TERM
chmod 640 remote/letter remote/turned
echo newest >remote/another
rm -r remote/.offline remote/old remote/flag
start
await has remote/letter 600
await shows remote/turned turned
await shows mnt/another newest
has remote/another 600
if exists "remote/old" || exists "remote/flag"; then exit 1; fi # what others have deleted doesn't come back
if exists "remote/turned *"; then exit 1; fi                      # nobody else has changed it
stop -TERM

# A user who may not write to his own read-only files, nor read everything on the remote.
mkdir -m 0 remote/closed
mkdir remote/theirs remote/team
for folder in theirs team; do echo theirs >remote/$folder/letter; done
chmod 2750 remote # for a team's group
if [ "$(id -u)" = 0 ]; then
  as=(setpriv --bounding-set=-dac_override,-dac_read_search)
  chown -R 1 remote/theirs remote/team/letter
fi
start
refuses() {
  for file in theirs/letter theirs/new team/letter; do
    if (echo mine >mnt/$file) 2>/dev/null; then return 1; fi
  done
  shows mnt/theirs/letter theirs
}
if [ "$(id -u)" = 0 ]; then # what the remote would refuse isn't taken here
  refuses
  stop -TERM
  touch remote/.offline
  start
  refuses
  rm remote/.offline
fi
sed -i s/theirs/ours/ mnt/team/letter # with the permissions that it shows: who may not write to it sees none for that
await shows remote/team/letter ours
has remote/team/letter 644
echo old >mnt/team/diary # what a colleague has just saved, and made private, stays with a save that leaves a backup
await shows remote/team/diary old
echo theirs >remote/team/diary
chmod 600 remote/team/diary
if [ "$(id -u)" = 0 ]; then chown 1 remote/team/diary; fi
mv mnt/team/diary mnt/team/diary~
echo ours >mnt/team/diary
exists "remote/team/diary *"
chmod 444 ours
cp -p ours mnt/read-only
await cmp ours remote/read-only
echo theirs >remote/letter
await shows mnt/letter theirs
for permissions in 0 600; do # the former also close the drive's own notes
  chmod $permissions mnt/letter
  await has remote/letter $permissions
  sleep 1
done
mkdir shut
echo old >shut/letter
chmod 555 shut # which copying does last
cp -a shut mnt
await shows remote/shut/letter old
echo new >mnt/shut/letter
await shows remote/shut/letter new
is_shut() { test "$(stat -c %a remote/shut)" = 555; }
await is_shut
chmod 755 shut mnt/shut
rm mnt/shut/letter
mkdir mnt/new
await has remote/new 2755
touch -d @1 mnt # as programs do that copy all of a folder
has_time() { test "$(stat -c %Y remote)" = 1; }
await has_time
has remote 2750
stop -TERM
if [ "$(id -u)" = 0 ]; then # who may not set the permissions of what belongs to others sees those that it has
  as=(setpriv --bounding-set=-fowner)
  start
  chmod 700 mnt/theirs mnt/theirs/letter
  await has mnt/theirs/letter 644
  await has mnt/theirs 755
  stop -TERM
  as=(env)
fi

# A home folder on a new laptop: most programs that copy it leave out what the drive has noted with its files.
mkdir remote/left
echo old >remote/plan
start
await test -e mnt/left -a -e mnt/plan
stop -TERM
cp -R --preserve=mode,timestamps cache copied
rm -r cache remote/left
mv copied cache
chmod 600 remote/plan
start
await has mnt/plan 600
await test ! -e mnt/left
has remote/plan 600
test ! -e remote/left
stop -TERM

# A large remote takes minutes. What programs open is looked at before, and shows soon what others change.
folder=remote/1/2/3
mkdir -p $folder
echo old >$folder/plan
start 500
shows mnt/1/2/3/plan old
stop -TERM
touch -d @1 remote/.remote_drive-*
start 500
echo newer >$folder/plan
shows mnt/1/2/3/plan newer
echo newest >$folder/plan
await shows mnt/1/2/3/plan newest
cp theirs $folder/plan # longer than the one that the system knows, up to whose size many programs copy
/usr/bin/python3 -c '
import os
plan, copy = os.open("mnt/1/2/3/plan", os.O_RDONLY), os.open("copied", os.O_CREAT | os.O_WRONLY)
while os.sendfile(copy, plan, None, 1 << 20): pass'
cmp copied theirs
for permissions in 2700 2750 2700; do
  chmod $permissions $folder
  await has mnt/1/2/3 $permissions
done

# Who looks into a folder that has just come finds what is in it, at each depth.
mkdir -p new/inner
echo text >new/inner/plan
mv new $folder
await test -d mnt/1/2/3/new
shows mnt/1/2/3/new/inner/plan text
mkdir -p newer/inner
echo text >newer/inner/plan
mv newer $folder
await test -d mnt/1/2/3/newer
diff -r $folder/newer mnt/1/2/3/newer

# A remote that only keeps whole seconds, as that file shows: with another time later, programs would take what they have saved for
# somebody else's.
echo ours >mnt/letter
[[ $(stat -c %y mnt/letter) == *.000000000* ]]
stop -TERM

# A network that is gone doesn't answer for a quarter of an hour, as a drive that stands still. What lies here can be saved then.
rm -r cache
mv remote server
mkdir remote
"$(dirname "$program")/folder_drive" server remote >/dev/null 2>&1 &
far=$!
trap 'kill -CONT $far; stop -TERM; kill $far && wait $far || true; umount mnt remote 2>/dev/null || true; rm -rf "$work"' EXIT
await mountpoint -q remote
start
cat mnt/letter >/dev/null
kill -STOP $far
sleep 10
timeout 5 bash -c 'echo saved >mnt/letter'
shows mnt/letter saved
kill -CONT $far
await shows remote/letter saved

# A remote without hard links, as this one, keeps what a colleague has saved just before a save that leaves a backup, too.
echo old >mnt/verses
await shows remote/verses old
echo theirs >remote/verses
mv mnt/verses mnt/verses~
echo ours >mnt/verses
await exists "remote/verses *"
shows remote/verses\ * theirs
await shows remote/verses ours
