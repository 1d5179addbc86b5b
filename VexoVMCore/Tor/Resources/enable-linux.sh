(
sudo sh -c {{asRoot}}
applied=$?
{{forgetDesktop}}
[ $applied = 0 ] || { echo 'VexoVM Tor System Routing FAILED.' >&2; exit 1; }
answer=$(curl --noproxy '*' -fsS --max-time 15 {{exitURL}})
if echo "$answer" | grep -q '"IsTor": *true'; then
  echo 'VexoVM Tor System Routing ACTIVE — Verifying Guest IP:'; echo "$answer"
else
  echo "The Tor rules are in place, but the exit check did not confirm Tor. $answer" >&2; exit {{unconfirmed}}
fi
)
