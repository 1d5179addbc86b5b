if gsettings get org.gnome.system.proxy.socks host 2>/dev/null | grep -q "'192.168.64.1'\|'10.0.2.2'"; then
  gsettings set org.gnome.system.proxy mode none; gsettings reset org.gnome.system.proxy.socks host
fi
