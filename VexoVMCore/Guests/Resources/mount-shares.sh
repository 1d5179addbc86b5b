#!/bin/sh
# Read by a guest's shell from its standard input, when the guest goes on from its saved memory: the host's side of its
# shared folders is another one, and what it has mounted leads nowhere.
grep '^VexoShare ' /proc/mounts | while read -r _ place _; do
    place=$(printf '%b' "$place")
    ls "$place" >/dev/null 2>&1 && continue
    sudo -n umount -l "$place" && sudo -n mount -t virtiofs VexoShare "$place" || exit 1
done
