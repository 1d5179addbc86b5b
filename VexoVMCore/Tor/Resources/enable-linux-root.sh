GW="{{gateway}}"; SP="{{socks}}"; HP="{{http}}"; DP="{{dns}}"; KS="{{killSwitch}}"
# All guests arrive from the same address: Tor tells them apart by their proxy logins, and takes any. A new one each time
# gives no circuit of this guest to its clones and throw-away runs.
LOGIN="vm-$(od -An -v -tx1 -N16 /dev/urandom | tr -d " \n")"
has() { command -v "$1" >/dev/null 2>&1; }
has_tools() { has redsocks && has iptables && has curl; }
install_tools() {
  if has apt-get; then
    export DEBIAN_FRONTEND=noninteractive
    # A new machine updates its lists by itself in its first minutes, and apt refuses to wait for those.
    while apt-get update -qq 2>&1 | grep lists/lock; do sleep 3; done
    apt-get install -y -qq -o DPkg::Lock::Timeout=900 redsocks iptables curl
  elif has dnf; then dnf install -yq redsocks iptables curl
  elif has zypper; then zypper -qn install redsocks iptables curl
  elif has pacman; then pacman -S --noconfirm --needed redsocks iptables curl
  elif has apk; then
    # It has redsocks in a repository that is switched off at first.
    apk add -q -X "$(sed -n "/^http.*main$/{s/main$/community/p;q}" /etc/apk/repositories)" redsocks iptables curl
  fi
}
has_tools || install_tools >&2 || true

forget_settings
has_tools || { echo "redsocks, iptables or curl is missing, and could not be installed." >&2; exit 2; }

# PROGRAM TABLE HOOK CHAIN RULE...: replaces the chain in one step, so that nothing slips out meanwhile.
chain() {
  local program=$1 table=$2 hook=$3 name=$4; shift 4
  { echo "*$table"; echo ":$name - [0:0]"; printf -- "-A $name %s\n" "$@"; echo COMMIT; } | $program-restore --noflush
  $program -t $table -C $hook -j $name 2>/dev/null || $program -t $table -I $hook -j $name
}
# PROGRAM CHAIN NETWORK...: beyond these networks no TCP gets out directly, and with the kill switch nothing does.
# That holds for older connections too. The second chain is on every packet's way out: it also stops the containers of
# this guest, and what a firewall or a VPN lets pass ahead of the first.
fence() {
  local program=$1 name=$2 what="-p tcp" reset="-j REJECT --reject-with tcp-reset"; shift 2
  [ "$KS" = 0 ] || what=
  for network in "$@"; do set -- "$@" "-d $network -j RETURN"; shift; done
  # Names are asked for by Tor only. One that asks over TLS is refused at once, and asks in the usual way.
  set -- "-o lo -j RETURN" "-p udp --dport 53 -j DROP" "-p tcp --dport 53 -j DROP" "-p tcp --dport 853 -j DROP" "$@"
  chain $program filter OUTPUT $name "! -o lo -p tcp --dport 853 $reset" "$@" "-p tcp $reset" "$what -j REJECT"
  chain $program mangle POSTROUTING $name "$@" "$what -j DROP"
}
fence iptables VEXOVM_TOR_KS 127.0.0.0/8 192.168.0.0/16 10.0.0.0/8 172.16.0.0/12 255.255.255.255
[ ! -e /proc/net/if_inet6 ] || fence ip6tables VEXOVM_TOR_KS6 fe80::/10 fc00::/7 ff02::/16
chain iptables nat OUTPUT VEXOVM_TOR "-d 127.0.0.0/8 -j RETURN" \
  "-p udp --dport 53 -j DNAT --to-destination $GW:$DP" "-p tcp --dport 53 -j DNAT --to-destination $GW:$DP" \
  "-d 192.168.0.0/16 -j RETURN" "-d 10.0.0.0/8 -j RETURN" "-d 172.16.0.0/12 -j RETURN" \
  "-p tcp -j REDIRECT --to-ports 12345"
{{listRules}} > {{enabled}}.rules

# Nothing of this outlasts a boot, as the rules don't either.
cat > {{enabled}} <<EOF
base { log_debug = off; log_info = off; log = "syslog:daemon"; daemon = on; redirector = iptables; }
redsocks { local_ip = 127.0.0.1; local_port = 12345; ip = $GW; port = $SP; type = socks5; login = "$LOGIN"; password = "vexovm"; }
EOF
chmod 644 {{enabled}}
stop_redsocks
systemd-run -q --collect --unit=vexovm-tor -p Type=forking -p User=nobody -p Restart=always redsocks -c {{enabled}} 2>/dev/null ||
  redsocks -c {{enabled}}
