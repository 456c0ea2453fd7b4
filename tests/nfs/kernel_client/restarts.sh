# Works on while the server is killed and started again, or connections are cut (ss -K): a file that was open may fail, and
# says so; all others are whole.
cd /mnt
rm -rf r && mkdir r
exec 3>r/open
for i in $(seq 90); do
  cp /usr/include/linux/tcp.h r/$i && cmp /usr/include/linux/tcp.h r/$i && echo "$i whole" || echo "$i failed"
  { echo $i >&3; } 2>/dev/null && sync -d r/open 2>/dev/null || { echo "$i: the open file is lost"; exec 3>>r/open; }
  sleep 1
done
exec 3>&-
for i in r/[0-9]*; do cmp -s /usr/include/linux/tcp.h $i || echo "$i differs"; done
wc -l r/open
rm -r r && echo "removed"
