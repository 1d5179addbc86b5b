@echo off
echo Enabling VexoVM Tor System Proxy ({{gateway}}:{{http}})...
rem A caret continues a line only outside quotes, so each line closes its own.
powershell -NoProfile -ExecutionPolicy Bypass -Command ^
  "$ErrorActionPreference='Stop';" ^
  "$k='HKCU:\Software\Microsoft\Windows\CurrentVersion\Internet Settings';" ^
  "Set-ItemProperty -Path $k -Name ProxyEnable -Value 1;" ^
  "Set-ItemProperty -Path $k -Name ProxyServer -Value '{{gateway}}:{{http}}';" ^
  "Set-ItemProperty -Path $k -Name ProxyOverride -Value 'localhost;127.*;192.168.64.*;10.0.2.*;<local>';" ^
  "$sig='[DllImport('+[char]34+'wininet.dll'+[char]34+')] public static extern bool InternetSetOption(IntPtr h,int o,IntPtr b,int l);';" ^
  "$t=Add-Type -MemberDefinition $sig -Name WinInet -Namespace VexoVM -PassThru;" ^
  "39,37 | ForEach-Object { $t::InternetSetOption([IntPtr]::Zero,$_,[IntPtr]::Zero,0) } | Out-Null;" ^
  "netsh winhttp set proxy proxy-server='{{gateway}}:{{http}}' bypass-list='localhost;127.*;192.168.64.*;10.0.2.*' | Out-Null;" ^
  "if ($LASTEXITCODE) { Write-Warning 'Windows services still connect directly. Run this as administrator.' };" ^
  "Write-Host 'VexoVM Tor System Proxy ACTIVE. Verifying Tor Exit IP:';" ^
  "curl.exe -fsS --max-time 15 --proxy http://{{gateway}}:{{http}} {{exitURL}}"
echo.
pause
