networksetup -listallnetworkservices | tail -n +2 | grep -v '^\*' | (
  # By the login, Tor keeps the guests' circuits apart.
  applied= login=vm-$(uuidgen)
  while IFS= read -r svc; do
    networksetup -setsocksfirewallproxy "$svc" {{gateway}} {{socks}} on "$login" vexovm &&
    networksetup -setsocksfirewallproxystate "$svc" on &&
    networksetup -setwebproxystate "$svc" off &&
    networksetup -setsecurewebproxy "$svc" {{gateway}} {{http}} on "$login" vexovm &&
    networksetup -setsecurewebproxystate "$svc" on &&
    networksetup -setproxybypassdomains "$svc" localhost 127.0.0.1 {{gateway}} 192.168.64.0/24 || exit 1
    applied=yes
  done
  [ "$applied" ]
) && echo "VexoVM Tor System Proxy ACTIVE — Verifying Exit IP:" &&
curl -fsS --max-time 15 --socks5-hostname {{gateway}}:{{socks}} {{exitURL}} | grep '"IsTor": *true'
