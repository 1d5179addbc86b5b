# Asked by ssh before it logs in to a guest: is this host key the guest's? A guest can lead a connection on to another
# computer that admits the same login, and what was meant for the guest would happen there. So whoever has the key says,
# by a login of its own, which network cards they have.
reason=$1 key=$2 card=$3 host=$4 user=$5 port=$6 name=$7 sought=$8 type=$9
known=${0%/*}/known-guests

# Some people have ssh admit only keys that it knows. A certificate holds a key that ssh would take for another one.
vouch() {
    [[ $type = *-cert-* ]] || echo "$sought $type $key"
    exit 0
}

[ "$reason" = ORDER ] && exit
grep -qsxF "$card $key" "$known" && vouch

# It logs in as that ssh was told to, which may have got options before and after the host's name.
mapfile -d '' -t words <"/proc/$PPID/cmdline"
set -- "${words[@]:1}"
for place in before after; do
    while getopts :b:c:e:i:l:m:o:p:w:B:D:E:F:I:J:L:O:P:Q:R:S:W: option; do
        [[ $option = [bcimoBFIJP] ]] && told+=("-$option" "$OPTARG")
    done
    shift "$OPTIND"
    OPTIND=1
done

# A server that refuses these keys isn't asked again at once: it would shut this computer out for a while.
refusal=${0%/*}/$card login="$user $key ${told[*]} $({ date +%R; ssh-add -L; } 2>&1)"
[ "$(cat "$refusal" 2>/dev/null)" = "$login" ] && exit

said=$(
    timeout --foreground 100 ssh -n -o "KnownHostsCommand=/usr/bin/test %K = NONE -o %K = $key" \
        -o StrictHostKeyChecking=accept-new -o UserKnownHostsFile=/dev/null -o GlobalKnownHostsFile=/dev/null \
        -o PasswordAuthentication=no -o KbdInteractiveAuthentication=no -o ConnectTimeout=15 -o LogLevel=FATAL \
        -o ForwardAgent=no -o ForwardX11=no -o ClearAllForwardings=yes -o PermitLocalCommand=no -o ControlPath=none \
        -o RemoteCommand=none -o RequestTTY=no "${told[@]}" -o "HostName=$host" -l "$user" -p "$port" -- "$name" \
        'ip link; cat /sys/class/net/*/address; ifconfig -a; ipconfig /all #& ipconfig /all' 2>&1 | # for any shell
        head -c 100000 | sed '/^Warning: /d; y/ABCDEF-/abcdef:/'
    exit "${PIPESTATUS[0]}"
)
case $? in
124 | 255) # Nobody has logged in. A guest can have ssh say anything, but not as its first word.
    if [[ $said =~ ^[^[:space:]]+': Permission denied (' ]]; then
        echo "$login" 2>/dev/null >"$refusal"
        exit 0
    fi
    ;;
*)
    if [[ $said =~ $card ]]; then
        # A guest may have a new key for each login.
        [ "$(grep -s "^$card " "$known" | wc -l)" -lt 20 ] || sed -i "/^$card /d" "$known" 2>/dev/null
        echo "$card $key" 2>/dev/null >>"$known"
        vouch
    fi
    [[ $said =~ (:[0-9a-f]{2}){3}: ]] || exit 0 # it can't tell
    ;;
esac
echo {{refusal}} "echo '$card $key' >>${known@Q}" >&2
exit 1
