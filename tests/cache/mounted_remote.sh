# For the tests of the drive on a remote, which run with the program as their argument: . mounted_remote.sh
#
# They work in a folder of their own, with `remote` and `mnt` in it.
set -Eeuo pipefail
trap 'echo "failed: $BASH_COMMAND, from line ${BASH_LINENO[*]}" >&2' ERR
[ -r /dev/fuse ] && [ -w /dev/fuse ] || { echo "no mount here"; exit 0; }
exit() { # also says where, when a test gives up
  [ "$1" = 0 ] || echo "failed: line ${BASH_LINENO[0]}" >&2
  builtin exit "$@"
}
program=$1
work=$(mktemp -d) drive=
stop() { { kill "$1" "$drive" && wait "$drive" || true; } 2>/dev/null; }
trap 'stop -TERM; umount "$work/mnt" 2>/dev/null || true; rm -rf "$work"' EXIT
cd "$work"
mkdir remote mnt

as=(env) # what runs the program
start() { # [MILLISECONDS [accept]]
  rm -f log
  "${as[@]}" "$program" remote mnt cache "${@:-5}" >log 2>&1 &
  drive=$!
  for _ in $(seq 300); do
    grep -qs "is mounted" log && return
    sleep 0.1
  done
  cat log >&2
  return 1
}
# Until the remote has what the drive shows.
arrive() {
  for _ in $(seq 300); do
    diff -rx ".remote_drive-*" mnt remote >difference 2>&1 && return
    sleep 0.1
  done
  cat difference >&2
  return 1
}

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
