#!/bin/sh
# Asked by ssh before it logs in to a guest: is this host key the guest's? A guest can lead a connection on to another
# computer that admits the same login, and what was meant for the guest would happen there. So whoever has the key says,
# by a login of its own, which network cards they have. Of the words, ssh gives the key, and the rest is for ssh.
reason=$1 key="$2 $3" card=$4
shift 4
[ "$reason" = ORDER ] && exit
cd "$(dirname "$0")" || exit
grep -qsxF "$card $key" known-guests && exit

# What ssh says of a failed connection anybody may have written: only the guest's own output counts.
cardsBy() {
    command=$1
    shift
    { timeout 60 ssh -n -o "KnownHostsCommand=/bin/echo %H $key" -o StrictHostKeyChecking=yes \
        -o UserKnownHostsFile=/dev/null -o GlobalKnownHostsFile=/dev/null -o BatchMode=yes -o ConnectTimeout=15 \
        -o LogLevel=ERROR -o ForwardAgent=no -o ForwardX11=no -o ClearAllForwardings=yes -o PermitLocalCommand=no \
        -o ControlPath=none -o RemoteCommand=none -o RequestTTY=no "$@" "$command" 2>&1 >&3 3>&- |
        grep -q '^[^ ]*: Permission denied (' && echo denied; } 3>&1 | head -c 100000 | tr A-F- a-f:
}

for command in 'ip link || cat /sys/class/net/*/address || ifconfig -a' 'ipconfig /all'; do
    cards=$(cardsBy "$command" "$@")
    if echo "$cards" | grep -qE "$card"; then
        echo "$card $key" 2>/dev/null >>known-guests
        exit 0
    fi
    case $cards in
    *:[0-9a-f][0-9a-f]:[0-9a-f][0-9a-f]:[0-9a-f][0-9a-f]:*) break ;;
    '') ;;
    *) exit 0 ;; # there is no login without a password, or the guest can't tell
    esac
done
echo {{refusal}} >&2
exit 1
