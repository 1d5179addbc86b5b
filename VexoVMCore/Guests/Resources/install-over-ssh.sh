#!/bin/sh
# Read by a guest's shell from its standard input: brings the agent and its installer along, and runs that.
set -e
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
printf '%s' '{{agent}}' | base64 -d >"$folder/vexotools-unix-agent.sh"
printf '%s' '{{installer}}' | base64 -d >"$folder/install.sh"
# Alpine comes without these, and lets in root.
! command -v apk >/dev/null || apk add -q bash curl findutils python3 >&2 || true
sh "$folder/install.sh" </dev/null >/dev/null
echo 'VexoTools Guest Agent active!'
