sudo bash -c {{asRoot}} && {
  gsettings set org.gnome.system.proxy mode none 2>/dev/null
  echo 'VexoVM Tor Routing DISABLED — Direct Internet Restored.'
}
