rm -f {{enabled}} {{enabled}}.rules
forget_settings
unchain() {
  $1 -t $2 -S $4 >/dev/null 2>&1 || return 0
  while $1 -t $2 -D $3 -j $4 2>/dev/null; do :; done
  $1 -t $2 -F $4
  $1 -t $2 -X $4
}
unchain iptables nat OUTPUT VEXOVM_TOR
unchain iptables filter OUTPUT VEXOVM_TOR_KS
unchain iptables mangle POSTROUTING VEXOVM_TOR_KS
unchain ip6tables filter OUTPUT VEXOVM_TOR_KS6
unchain ip6tables mangle POSTROUTING VEXOVM_TOR_KS6
stop_redsocks
