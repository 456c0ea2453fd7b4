#!/usr/bin/env bash
# What cache_demo was given while the folder was out of reach survives a kill, and reaches the folder later: demo.sh PROGRAM
set -euo pipefail
program=$1
work=$(mktemp -d)
trap '{ kill -9 $demo || true; } 2>/dev/null; rm -rf "$work"' EXIT
cd "$work"
mkdir put folder put/letters
head -c 3000000 /dev/urandom >put/large
head -c 5000000 /dev/urandom >theirs
echo "a letter" >"put/letters/to whom"
: >put/empty
cp theirs folder/large

start() {
  coproc DEMO { exec "$program" folder cache; }
  demo=$DEMO_PID
  answer start
}
answer() {
  local line
  while read -r line <&"${DEMO[0]}"; do
    case $line in
      ok) return ;;
      error*) echo "$1: $line" >&2; return 1 ;;
      ...*) ;;
      *) echo "$line" >>"$work/lines" ;;
    esac
  done
  echo "$1: the program has ended" >&2
  return 1
}
say() {
  echo "$1" >&"${DEMO[1]}"
  answer "$1"
}

start
say "backend offline"
for name in large "letters/to whom" empty; do say "put \"put/$name\" \"$name\""; done
say "write large 10 changed"
printf changed | dd of=put/large bs=1 seek=10 conv=notrunc status=none
{ kill -9 $demo; wait $demo || true; } 2>/dev/null

start
say "backend ok"
say "flush"
cmp theirs "$(ls folder/large\ *)" # nobody here knew of it
rm folder/large\ *
diff -r put folder

say "get large copy"
cmp put/large copy
say "rm empty"
test ! -e folder/empty
say "ls"
diff <(sort lines) - <<<"3000000 saved large
9 saved letters/to whom"
say "quit"
wait $demo
