#!/usr/bin/env bash
# Installs the VexoTools guest agent for the user who runs this, to start now and at every login.
set -e
AGENT="$HOME/Library/Application Support/VexoVM-GuestTools/vexotools-agent.sh"
PLIST="$HOME/Library/LaunchAgents/{{label}}.plist"

mkdir -p "$(dirname "$AGENT")" "$(dirname "$PLIST")"
install -m 700 "$(dirname "$0")/vexotools-unix-agent.sh" "$AGENT" # it holds this machine's token
cat >"$PLIST" <<PLIST
<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
    <key>Label</key><string>{{label}}</string>
    <key>ProgramArguments</key><array><string>/bin/bash</string><string>$AGENT</string></array>
    <key>RunAtLoad</key><true/>
    <key>KeepAlive</key><true/>
</dict>
</plist>
PLIST
launchctl unload "$PLIST" 2>/dev/null || true
launchctl load "$PLIST"
echo "✅ VexoVM Guest Tools installed & active! Drag files onto VexoVM -> Desktop, or drop into Desktop/To Host."
