# Counts in one database with another machine that runs this at the same time: boot two, and the last one to end says 80.
# Meanwhile one of them may be suspended (kill -STOP) for less than its locks live, or the server's connections be cut.
set -euo pipefail
cd /mnt
python3 -c "
import sqlite3
d = sqlite3.connect('counter.db', timeout=300, isolation_level=None)
d.execute('create table if not exists t(a integer)')
for i in range(40):
    d.execute('begin immediate')
    n = d.execute('select count(*) from t').fetchone()[0]
    d.execute('insert into t values(?)', (n,))
    d.execute('commit')
print(d.execute('select count(distinct a) from t').fetchone()[0], d.execute('pragma integrity_check').fetchone()[0])"
