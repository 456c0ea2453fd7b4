# What people do in a folder; ends with the first thing that goes wrong.
set -euo pipefail
cd /mnt
rm -rf work && mkdir work && cd work
say() { echo "== $*"; }

say "copying a tree"
cp -a /usr/include/linux tree
diff -r /usr/include/linux tree
[ "$(find tree | wc -l)" = "$(find /usr/include/linux | wc -l)" ]

say "names, links, modes and times"
mv tree/tcp.h tree/moved.h && [ ! -e tree/tcp.h ] && cmp tree/moved.h /usr/include/linux/tcp.h
mv tree/netfilter renamed && ls renamed >/dev/null
ln -s tree/moved.h link && cmp link /usr/include/linux/tcp.h
ln tree/moved.h hard && [ "$(stat -c %i hard)" = "$(stat -c %i tree/moved.h)" ] && [ "$(stat -c %h hard)" = 2 ]
touch -d "2001-02-03 04:05:06 UTC" hard && [ "$(stat -c %Y hard)" = 981173106 ]
touch -d "1969-07-20 20:17:40 UTC" hard && [ "$(stat -c %Y hard)" = -14182940 ]
chmod 640 hard && [ "$(stat -c %a hard)" = 640 ]
chown 12:34 hard && [ "$(stat -c %u:%g hard)" = 12:34 ]

say "a file that is replaced or deleted while it is open"
echo old >f && exec 3<f && mv f f.bak && echo new >f && [ "$(cat <&3)" = old ] && [ "$(cat f f.bak)" = $'new\nold' ]
exec 3<f && rm f && [ "$(cat <&3)" = new ]
exec 3<&-

say "lock files and locks"
(set -C; echo 1 >lock) && ! (set -C; echo 2 >lock) 2>/dev/null
flock lock true

say "a large file"
head -c 20000000 /dev/urandom >/tmp/large && cp /tmp/large . && cmp /tmp/large large
dd if=/tmp/large of=large bs=1000 seek=7 conv=notrunc count=10 status=none && [ "$(stat -c %s large)" = 20000000 ]
truncate -s 5 large && [ "$(stat -c %s large)" = 5 ]

say "git and a compiler"
if command -v git >/dev/null; then
  git init -q repository && cd repository && cp -r ../tree/byteorder . && git add -A
  git -c user.name=a -c user.email=a@b commit -qm first && cd .. && git clone -q repository clone
  git -C clone fsck && [ -z "$(git -C clone status --porcelain)" ]
fi
printf 'int main(void){return 0;}' >a.c && cc a.c -o a && ./a

say "a database"
if command -v python3 >/dev/null; then
  python3 -c "
import sqlite3
d = sqlite3.connect('d.db'); d.execute('create table t(a)')
for i in range(20): d.execute('insert into t values(?)', (i,)); d.commit()
print(d.execute('select sum(a) from t').fetchone()[0], d.execute('pragma integrity_check').fetchone()[0])"
fi

say "removing all of it"
cd .. && rm -r work && [ ! -e work ]
say "all done"
