# The echo is its heartbeat, and ends it once nobody listens.
while iptables -w -t nat -C OUTPUT -j VEXOVM_TOR && iptables -w -C OUTPUT -j VEXOVM_TOR_KS &&
  { [ ! -e /proc/net/if_inet6 ] || ip6tables -w -C OUTPUT -j VEXOVM_TOR_KS6; } && echo {{heartbeat}}; do sleep 3; done
[ -e /etc/profile.d/vexovm-tor.sh ] || exit {{disabled}}
exit 1
