#!/usr/bin/env bash
# Others change the remote of a drive meanwhile, and nobody's work is lost: changed_remote.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"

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
chmod 600 remote/unread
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
has remote/unread\ * 600 # as private as its owner has made the document meanwhile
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

# Two who begin a document by the same name have both texts, also when these have the same size and date. Hers was for her alone, and so is
# what she writes in it next.
for who in ours hers; do
  echo $who >$who.txt
  touch -d @1000000000 $who.txt
done
chmod 600 hers.txt
cp -p ours.txt mnt/begun.txt
cp -p hers.txt remote/begun.txt
await exists "remote/begun *"
shows remote/begun.txt ours
shows remote/begun\ * hers
has remote/begun.txt 600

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
begun="\331\325\5\371 \241c\327${journal:16}" # which is safe on the disk: the database changes from then on
printf "$begun" 5<mnt/ledger >mnt/ledger-journal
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

# Who has put it back deletes his journal, although others keep one by that name for their next transaction.
printf 'SQLite format 3\0ps\1 old' >mnt/till
head -c 28 /dev/zero >mnt/till-journal
await grep -q old remote/till
await has_size remote/till-journal 28
printf "$begun" 5<mnt/till >mnt/till-journal
head -c 600 /dev/zero >remote/till-journal
rm mnt/till-journal

# What a killed program has left on the remote others put back here: there its journal stays until the database is whole.
printf 'SQLite format 3\0ps\1 half' >remote/purse
printf "$begun" >remote/purse-journal
await test -s mnt/purse-journal
sleep 1.2 # who has begun before may not know of it, and on a slow machine that is kept
printf 'SQLite format 3\0ps\1 whole' | dd of=mnt/purse conv=notrunc status=none
rm mnt/purse-journal
until grep -q whole remote/purse; do test -e remote/purse-journal || { sleep 0.2; grep -q whole remote/purse; }; done
await test ! -e remote/purse-journal
test ! -e mnt/purse-journal
if exists "remote/purse (*"; then exit 1; fi

# Nor does the journal of a new one that has just been closed, and goes next: after a kill of the drive that would come back.
echo old >remote/job-journal
await test -e mnt/job-journal
rm mnt/job-journal
printf "$begun" 5<>mnt/job >mnt/job-journal
sleep 0.5
test ! -e remote/job-journal
rm mnt/job-journal

# But what was committed before comes, and a database that nobody has there yet, with its journal.
printf "$journal" >mnt/ledger-journal
printf 'SQLite format 3\0ps\1 committed' >mnt/ledger
mkdir mnt/archive
printf "$begun" >mnt/archive/ledger-journal
printf 'SQLite format 3\0ps\1 half' >mnt/archive/ledger
await grep -q committed remote/ledger
await grep -q half remote/archive/ledger
await cmp remote/archive/ledger-journal mnt/archive/ledger-journal

# Others may delete it there first: then it isn't the one that the next killed program leaves, below.
printf "$begun" >remote/ledger-journal
await cmp -s remote/ledger-journal mnt/ledger-journal
exec 5<>remote/ledger # until then the database can't come
printf , | dd of=mnt/ledger bs=1 seek=20 conv=notrunc status=none
rm mnt/ledger-journal remote/ledger-journal
exec 5>&-
await cmp -s remote/ledger mnt/ledger

# Nor does one come while a program there has it open: its journal would lie beside ours. What that leaves when it is killed goes aside.
exec 5<>remote/ledger
printf 'SQLite format 3\0ps\1 ours' >mnt/ledger
for round in 1 2; do
  echo $round >mnt/round
  await shows remote/round $round
done
if grep -q ours remote/ledger; then exit 1; fi
printf "$begun" >remote/ledger-journal
exec 5>&-
await grep -q ours remote/ledger
test ! -e remote/ledger-journal
rm remote/ledger\ \(*-journal

# In WAL mode the log that a killed program leaves belongs to what was here then: whoever opens theirs with it would damage that.
book_in_log() { # FILE TEXT [killed]
  /usr/bin/python3 -c '
import os, sqlite3, sys
stock = sqlite3.connect(sys.argv[1], isolation_level=None)
stock.execute("PRAGMA journal_mode=wal")
stock.execute("CREATE TABLE IF NOT EXISTS stock(item)")
stock.execute("INSERT INTO stock VALUES(?)", [sys.argv[2]])
if "killed" in sys.argv: os.kill(os.getpid(), 9)
stock.close()' "$@"
}
book_in_log mnt/goods.db first
await grep -q first remote/goods.db
book_in_log mnt/goods.db ours killed || true
for round in 1 2; do
  echo $round >mnt/round
  await shows remote/round $round
done
book_in_log remote/goods.db theirs
if grep -q ours remote/goods.db; then exit 1; fi
for round in 3 4; do
  echo $round >remote/round
  await shows mnt/round $round
done
book_in_log mnt/goods.db "ours, too"
await grep -q "ours, too" remote/goods.db
grep -q theirs remote/goods\ *.db

# Nor does it wait there for the next database that somebody puts in the place of one that he has deleted.
book_in_log mnt/goods.db last killed || true
rm remote/goods.db
await exists "remote/goods (changed here *).db-wal"
grep -q last remote/goods\ *.db-wal
test ! -e remote/goods.db-wal
await exists "remote/goods (changed here *).db"

# What a colleague has put back into his own there isn't put back here into the newer one.
mkdir diary
book_in_log diary/week.db first killed || true
cp diary/week.db diary/week.db-wal remote
await cmp -s diary/week.db-wal mnt/week.db-wal
book_in_log remote/week.db theirs
await grep -q theirs mnt/week.db
book_in_log mnt/week.db ours
await grep -q ours remote/week.db
grep -q theirs remote/week.db

# Who copies one in use, as into a backup each day, copies its log after it: nobody has that open with the database, and both come.
mkdir mnt/backup
for day in first second; do
  book_in_log diary/days.db $day killed || true
  cp diary/days.db diary/days.db-wal mnt/backup
  await cmp diary/days.db-wal remote/backup/days.db-wal
  cmp diary/days.db remote/backup/days.db
done
if exists "remote/backup/*(*"; then exit 1; fi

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

# Who puts a new version of a folder in place of the last one doesn't leave others an empty one until it arrives.
mkdir mnt/pay mnt/pay.new
echo old >mnt/pay/1
await shows remote/pay/1 old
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
mkdir remote/theirs remote/team remote/kept
chmod 555 remote/kept # by himself, lest he save something there
for folder in theirs team; do echo theirs >remote/$folder/letter; done
chmod 2750 remote # for a team's group
if [ "$(id -u)" = 0 ]; then
  as=(setpriv --bounding-set=-dac_override,-dac_read_search)
  chown -R 1 remote/theirs remote/team/letter
fi
start
refuses() {
  for file in theirs/letter theirs/new team/letter kept/new; do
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
  chmod 700 remote/theirs # what he has read before is closed to him, too
  await has mnt/theirs 0
  chmod 755 remote/theirs
  await has mnt/theirs 755
fi
chmod u+w mnt/kept
echo new >mnt/kept/new
await shows remote/kept/new new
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
