sudo sh -c {{asRoot}} && {
  {{forgetDesktop}}
  echo 'VexoVM Tor Routing DISABLED — Direct Internet Restored.'
}
