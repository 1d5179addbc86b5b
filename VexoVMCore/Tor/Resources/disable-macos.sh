networksetup -listallnetworkservices | tail -n +2 | grep -v '^\*' | (
  while IFS= read -r svc; do
    networksetup -setsocksfirewallproxystate "$svc" off &&
    networksetup -setwebproxystate "$svc" off &&
    networksetup -setsecurewebproxystate "$svc" off || exit 1
  done
) && echo "VexoVM Tor Proxy DISABLED — Direct Internet Restored."
