#!/bin/sh
# Run in a guest that goes on from its saved memory: the host's side of its shared folders is another one, and what it has
# mounted leads nowhere. Each mount comes back as it was: read-only, or with one folder of the whole share.
whole=$(mktemp -d) || exit 1
grep ' - virtiofs VexoShare ' /proc/self/mountinfo | while read -r _ _ _ folder place options _; do
    folder=$(printf '%b' "$folder") place=$(printf '%b' "$place")
    ls "$place" >/dev/null 2>&1 && continue
    sudo -n umount -l "$place" && sudo -n mount -t virtiofs -o "$options" VexoShare "$whole" || exit 1
    sudo -n mount --bind "$whole$folder" "$place"
    isThere=$?
    sudo -n umount "$whole"
    [ $isThere = 0 ] || exit 1
done && rmdir "$whole"
