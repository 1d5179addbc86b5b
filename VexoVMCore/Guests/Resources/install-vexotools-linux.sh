#!/bin/sh
# Installs the VexoTools guest agent for the user who runs this, and starts it.
set -e
AGENT="$HOME/.local/share/vexovm-tools/vexotools-agent.sh"
LOG=/tmp/vexotools-agent.log

# BusyBox has a find that can't tell what is still being written.
if ! command -v bash >/dev/null || ! find / -maxdepth 0 -cnewer / >/dev/null 2>&1; then
    echo "VexoTools needs bash and findutils." >&2
    exit 1
fi
command -v python3 >/dev/null || echo "Without python3 VexoTools receives nothing and sends no folders." >&2
command -v curl >/dev/null || echo "Without curl VexoTools sends nothing to the host." >&2

pkill -f "vexovm-tools/vexotools-agent.sh" || true
mkdir -p "$(dirname "$AGENT")"
install -m 700 "$(dirname "$0")/vexotools-unix-agent.sh" "$AGENT" # it holds this machine's token
nohup bash "$AGENT" </dev/null >"$LOG" 2>&1 &
sleep 1
if ! kill -0 $! 2>/dev/null; then
    echo "The VexoTools agent did not start: $(tail -n 3 "$LOG")" >&2
    exit 1
fi
echo "✅ VexoVM Linux Guest Tools active (PID $!) — the host's drops land on Desktop/Downloads, drop into 'To Host' to send back!"
