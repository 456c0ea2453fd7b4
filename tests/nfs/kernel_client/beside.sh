# The same random work on the served folder and on an ordinary one: every call has to end alike. Boot with
# MOUNT_OPTIONS=rw,noac, or two names of one file show their attributes of some seconds ago.
python3 - "${SEED:-$RANDOM}" <<'END'
import os, random, shutil, sys
seed = int(sys.argv[1]); print('seed', seed); random.seed(seed)
roots = ['/mnt/beside', '/tmp/beside']
for root in roots: shutil.rmtree(root, ignore_errors=True); os.mkdir(root)
names = ['a', 'b', 'c', 'ä ö', 'd' * 60]
opened = []  # pairs of descriptors

def path():
    return '/'.join(random.choice(names) for _ in range(random.choice([1, 1, 2, 3])))
def both(call):
    results = []
    for i, root in enumerate(roots):
        try: results.append(call(root + '/', i))
        except OSError as error: results.append('errno %d' % error.errno)
    return results
def write(file, offset, data):
    os.lseek(file, offset, 0); return os.write(file, data)
def read(file, offset, count):
    os.lseek(file, offset, 0); return os.read(file, count)
def facts(path):
    s = os.lstat(path)
    return (s.st_mode,) if os.path.isdir(path) else (s.st_mode, s.st_nlink, s.st_size)

for step in range(int(os.environ.get('STEPS', 8000))):
    p, q, n, data = path(), path(), random.randrange(20000), random.randbytes(random.choice([1, 5, 3000, 9000]))
    mode, time = random.randrange(0o200, 0o1000) | 0o600, random.randrange(10**8)
    flags = random.choice([os.O_RDWR, os.O_RDWR | os.O_CREAT, os.O_RDWR | os.O_CREAT | os.O_EXCL, os.O_RDWR | os.O_CREAT | os.O_TRUNC, os.O_RDWR | os.O_APPEND])
    f = random.choice(opened) if opened else None
    kind, call = random.choice([
        ('open', lambda r, i: os.open(r + p, flags, mode & 0o777)),
        ('open', lambda r, i: os.open(r + p, flags, mode & 0o777)),
        ('close', lambda r, i: f and os.close(f[i])),
        ('write', lambda r, i: f and write(f[i], n, data)), ('write', lambda r, i: f and write(f[i], n, data)),
        ('read', lambda r, i: f and read(f[i], n, 7000)),
        ('size', lambda r, i: f and os.ftruncate(f[i], n)),
        ('mkdir', lambda r, i: os.mkdir(r + p)), ('rmdir', lambda r, i: os.rmdir(r + p)),
        ('unlink', lambda r, i: os.unlink(r + p)), ('rename', lambda r, i: os.rename(r + p, r + q)),
        # of a folder, the client says "not permitted" before it has looked whether the new name is there
        ('link', lambda r, i: os.path.isdir(r + p) or os.link(r + p, r + q, follow_symlinks=False)),
        ('symlink', lambda r, i: os.symlink(q, r + p)), ('readlink', lambda r, i: os.readlink(r + p)),
        ('chmod', lambda r, i: os.path.islink(r + p) or os.chmod(r + p, mode)),
        ('utime', lambda r, i: os.utime(r + p, (time, time), follow_symlinks=False)),
        ('list', lambda r, i: sorted(os.listdir(r + os.path.dirname(p)))),
        ('stat', lambda r, i: facts(r + p)),
        ('contents', lambda r, i: open(r + p, 'rb').read() if os.path.isfile(r + p) else None)])
    if kind in ('unlink', 'rename', 'rmdir'):  # the client would keep an open file under a name of its own
        while opened: [os.close(file) for file in opened.pop()]
    results = both(call)
    if kind == 'open' and all(type(x) is int for x in results):
        opened.append(results)
        continue
    if kind == 'close' and f: opened.remove(f)
    if results[0] != results[1]:
        print('step', step, kind, p, q, flags, [str(x)[:200] for x in results]); sys.exit(1)
    if len(opened) > 20:
        for file in opened.pop(0): os.close(file)
print('no difference')
END
