(
sudo bash -c {{asRoot}}
applied=$?
{{forgetDesktop}}
if [ -e /etc/profile.d/vexovm-tor.sh ] && command -v gsettings >/dev/null 2>&1; then
  desktop() { gsettings set "org.gnome.system.$1" "$2" "$3" 2>/dev/null; }
  desktop proxy mode manual; desktop proxy.http host ""
  desktop proxy.https host {{gateway}}; desktop proxy.https port {{http}}
  desktop proxy.socks host {{gateway}}; desktop proxy.socks port {{socks}}
  desktop proxy ignore-hosts "['localhost', '127.0.0.0/8', '192.168.64.0/24', '10.0.2.0/24']"
fi
[ $applied = 0 ] || { echo 'VexoVM Tor System Routing FAILED.' >&2; exit 1; }
answer=$(curl --noproxy '*' -fsS --max-time 15 {{exitURL}})
if echo "$answer" | grep -q '"IsTor": *true'; then
  echo 'VexoVM Tor System Routing ACTIVE — Verifying Guest IP:'; echo "$answer"
else
  echo "The Tor rules are in place, but the exit check did not confirm Tor. $answer" >&2; exit {{unconfirmed}}
fi
)
