#!/usr/bin/env bash
# Others change who may read what on the remote of a drive, and nobody sees what isn't for him: private_remote.sh PROGRAM
. "$(dirname "$0")/mounted_remote.sh"

start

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

# But who keeps a backup, and saves as soon as the remote is back, leaves the document open to all who could read it.
echo old >mnt/notice
await shows remote/notice old
touch remote/.offline
sleep 1.5
/usr/bin/python3 -c '
import os
for text in "one", "two":
    with open("mnt/poster.new", "w") as new: new.write(text)
    os.rename("mnt/poster.new", "mnt/poster")'
rm remote/.offline
/usr/bin/python3 -c '
import os
while not os.path.exists("mnt/notice~"):
    try: os.rename("mnt/notice", "mnt/notice~")
    except OSError: pass
with open("mnt/notice", "w") as new: new.write("new")'
await shows remote/notice new
has remote/notice 644
await shows remote/poster two
has remote/poster 644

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

# Nor does a copy of what a group may read open that to another one, on whose files it lies there.
if [ "$(id -u)" = 0 ]; then
  mkdir -m 750 remote/club
  (umask 7 && echo secret >remote/club/book)
  chgrp -R 1 remote/club
  await shows mnt/club/book secret
  cp -a mnt/club mnt/copied
  await shows remote/copied/book secret
  await has remote/copied 700
  has remote/copied/book 600
fi

# But what is moved out of somebody's private folder, as "git init" does it, is for all who may read it.
if [ "$(id -u)" = 0 ]; then
  mkdir -m 2770 remote/crew
  chgrp 1 remote/crew
  await test -d mnt/crew
  plans=()
  for i in $(seq 99); do
    (
      umask 7
      sleep $((i * 7 % 100 / 30)).$((10 + i * 7 % 90))
      mkdir mnt/crew/$i
      mkdir -m 700 mnt/crew/$i/own
      echo plan >mnt/crew/$i/own/plan
      sleep $((i / 25)).$((10 + i * 4 % 90))
      mv mnt/crew/$i/own/plan mnt/crew/$i
    ) &
    plans+=($!)
  done
  wait "${plans[@]}"
  have_arrived() { test "$(find remote/crew -maxdepth 2 -name plan -size +0 | wc -l)" = 99; }
  await have_arrived
  test -z "$(find remote/crew -name plan ! -perm 660)"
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

# Who saves one by the name that it had until just now, and again with a backup, doesn't open it to its folder's group.
mkdir remote/team
chgrp 1 remote/team
chmod 2775 remote/team
echo secret >remote/team/plan
chgrp 2 remote/team/plan
chmod 660 remote/team/plan
await grep -q secret mnt/team/plan
mv remote/team/plan remote/team/older
echo ours >>mnt/team/plan
sed -i~ s/ours/new/ mnt/team/plan
await grep -q new remote/team/plan
test "$(stat -c %g remote/team/plan)" = 2
