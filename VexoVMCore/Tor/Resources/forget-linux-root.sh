set -e
# Earlier versions left proxy settings, which outlast a boot, reach every clone and lead nowhere without the studio.
forget_settings() {
  rm -f /etc/profile.d/vexovm-tor.sh /etc/apt/apt.conf.d/99vexovm-tor
  sed -i "/^# VexoVM-Tor-Proxy/,/^# End-VexoVM-Tor-Proxy/d" /etc/environment 2>/dev/null || true
  sed -i "s/ login = \"[^\"]*\"; password = \"vexovm\";//" /etc/redsocks.conf 2>/dev/null || true
}
stop_redsocks() {
  systemctl stop vexovm-tor redsocks 2>/dev/null || true
  for try in $(seq 25); do pkill -x redsocks || break; sleep 0.2; done
}
