@echo off
echo Restoring Direct Internet in Windows...
powershell -NoProfile -ExecutionPolicy Bypass -Command ^
  "$ErrorActionPreference='Stop';" ^
  "$k='HKCU:\Software\Microsoft\Windows\CurrentVersion\Internet Settings';" ^
  "Set-ItemProperty -Path $k -Name ProxyEnable -Value 0;" ^
  "$sig='[DllImport('+[char]34+'wininet.dll'+[char]34+')] public static extern bool InternetSetOption(IntPtr h,int o,IntPtr b,int l);';" ^
  "$t=Add-Type -MemberDefinition $sig -Name WinInet -Namespace VexoVM -PassThru;" ^
  "39,37 | ForEach-Object { $t::InternetSetOption([IntPtr]::Zero,$_,[IntPtr]::Zero,0) } | Out-Null;" ^
  "netsh winhttp reset proxy | Out-Null;" ^
  "Write-Host 'VexoVM Tor Proxy DISABLED - Direct Internet Restored.'"
echo.
pause
