@echo off
setlocal
where winget >nul 2>&1 && winget install --id WinFsp.WinFsp -e --accept-source-agreements --accept-package-agreements

set "SOURCE=https://fedorapeople.org/groups/virt/virtio-win/direct-downloads/latest-virtio/virtio-win-guest-tools.exe"
set "SETUP=%TEMP%\virtio-win-guest-tools.exe"
echo Downloading the VirtIO-Win guest tools...
rem It runs as administrator, so only with a signature that Windows trusts.
powershell.exe -NoProfile -Command "$ErrorActionPreference = 'Stop'; Invoke-WebRequest $env:SOURCE -UseBasicParsing -OutFile $env:SETUP; if ((Get-AuthenticodeSignature -LiteralPath $env:SETUP).Status -ne 'Valid') { Remove-Item -LiteralPath $env:SETUP; throw 'The download has no valid signature and was not started.' }; Start-Process -FilePath $env:SETUP -Verb RunAs"
if errorlevel 1 (
    echo The VirtIO-Win guest tools were not installed.
) else (
    echo Follow the VirtIO-Win wizard to finish the installation.
)
pause
