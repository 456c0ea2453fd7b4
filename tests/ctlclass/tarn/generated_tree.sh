#!/usr/bin/env bash
# The sample generated_tree: links and owners as the header lays them out, and an end when somebody unmounts.
#   generated_tree.sh PROGRAM
set -euo pipefail
[ "$(id -u)" -eq 0 ] && [ -w /dev/fuse ] || exit 0
folder=$(mktemp -d)
HOME=$'/tmp/\xe9' "$1" "$folder" &  # whatever the user's own folder is called
drive=$!
trap 'kill -TERM $drive 2>/dev/null || true; wait $drive || true; rmdir "$folder"' EXIT
for _ in {1..100}; do
  mountpoint -q "$folder" && break
  sleep 0.1
done
diff - <(cd "$folder" && find . ! -name . -printf '%P %M %U %G %l\n' | sort) <<'END'
everybody.txt -r--r--r-- 0 0 
latest lrwxrwxrwx 1000 1000 letters/first.txt
letters drwxr-x--- 1000 1000 
letters/first.txt -rw-r----- 1000 1000 
END
[ "$(cat "$folder/latest")" = "Dear reader" ]
umount "$folder"
wait $drive
