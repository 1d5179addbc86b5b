# Begins whatever the host runs in a guest. A guest can lead a login on to another computer that admits it: that has other
# network cards, and nothing happens there.
cards=$( (cat /sys/class/net/*/address; ip link; ifconfig -a) 2>/dev/null | grep -E '(:..){5}')
[ -z "$cards" ] || echo "$cards" | grep -Eiq {{card}} || { echo {{refusal}} >&2; exit 1; }
# Some systems have none, and root there needs none.
command -v sudo >/dev/null || sudo() { [ "$1" != -n ] || shift; "$@"; }
