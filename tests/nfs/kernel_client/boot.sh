#!/usr/bin/env bash
# Linux's own NFS client against a server of this machine, by hand: boots a virtual machine that sees this one's files
# (read only, without /tmp) and the server's below /mnt, and runs a script there.
#
#   build/bin/nfs_folder FOLDER 20490 &
#   tests/nfs/kernel_client/boot.sh 20490 tests/nfs/kernel_client/checks.sh
#
# Needs the packages qemu-system-x86, linux-image-amd64, busybox-static, kmod and cpio. KERNEL_ROOT is where the kernel's package was
# unpacked, when it isn't installed. ACCELERATION=tcg helps where the machine's KVM starts no kernel.
set -euo pipefail
port=$1
script=$(realpath "$2")
root=${KERNEL_ROOT:-}
release=$(basename "$(ls -d "$root"/lib/modules/*-amd64 | tail -1)")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

mkdir -p "$work"/{bin,modules,proc,sys,dev,host,mnt}
cp /bin/busybox "$work/bin/"
[ -e "$root/lib/modules/$release/modules.dep" ] || depmod -b "${root:-/}" "$release"
for module in virtio_pci virtio_net 9pnet_virtio 9p nfsv4; do
  modprobe -d "${root:-/}" -S "$release" --show-depends "$module" | sed -n 's/^insmod \([^ ]*\).*/\1/p'
done | awk '!seen[$0]++' >"$work/list"
number=100
while read -r file; do
  cp "$file" "$work/modules/$((number++)).ko"
done <"$work/list"

cat >"$work/init" <<END
#!/bin/busybox sh
/bin/busybox --install -s /bin
mount -t proc none /proc; mount -t sysfs none /sys; mount -t devtmpfs none /dev
for module in /modules/*; do insmod \$module; done
hostname client$$  # two clients of one name take each other's locks away
ip link set lo up
for card in /sys/class/net/e*; do ip addr add 10.0.2.15/24 dev \${card##*/}; ip link set \${card##*/} up; done
mount -t 9p -o trans=virtio,version=9p2000.L,ro host /host
mount -t proc none /host/proc; mount -t devtmpfs none /host/dev; mount -t tmpfs none /host/tmp
options=vers=4.0,port=$port,addr=10.0.2.2,clientaddr=10.0.2.15,${MOUNT_OPTIONS:-rw}
mount -t nfs4 -o \$options 10.0.2.2:/ /host/mnt && echo "mounted" &&
  HOME=/tmp PATH=/usr/sbin:/usr/bin:/sbin:/bin chroot /host bash "$script"
echo "the script ended with \$?"
umount /host/mnt
poweroff -f
END
chmod +x "$work/init"
(cd "$work" && find bin modules proc sys dev host mnt init | cpio -o -H newc 2>/dev/null | gzip -1) >"$work/initrd"

acceleration=tcg
[ -w /dev/kvm ] && acceleration=kvm
acceleration=${ACCELERATION:-$acceleration}
qemu-system-x86_64 -accel $acceleration -m 1024 -smp 2 -nographic -no-reboot \
  -kernel "$root/boot/vmlinuz-$release" -initrd "$work/initrd" -append "console=ttyS0 quiet panic=-1" \
  -netdev user,id=net -device virtio-net-pci,netdev=net \
  -virtfs local,path=/,mount_tag=host,security_model=none,readonly=on
