rules() { {{listRules}}; }
applied=$(cat {{enabled}}.rules)
hooks=$(echo "$applied" | grep -c "j VEXOVM_TOR")
# IPv4 takes three hooks, and IPv6, which may be switched on later, two.
needed() { [ -e /proc/net/if_inet6 ] && echo 5 || echo 3; }
# The echo is its heartbeat, and ends it once nobody listens.
while [ "$hooks" -ge "$(needed)" ] && [ "$(rules)" = "$applied" ] && echo {{heartbeat}}; do sleep 3; done
[ -e {{enabled}} ] || exit {{disabled}}
exit {{lost}}
