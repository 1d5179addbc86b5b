@echo off
setlocal
title VexoVM Windows Guest Tools Installer
echo ==================================================
echo   VexoVM Windows Guest Tools Installer
echo ==================================================
echo.

powershell.exe -NoProfile -Command "if ([Environment]::OSVersion.Version.Major -lt 10) { exit 1 }"
if errorlevel 1 (
    echo VexoVM Guest Tools needs Windows 10 or later.
    goto failed
)

set "AGENT=%LOCALAPPDATA%\VexoVM\VexoTools-Agent.ps1"
set "RUN=powershell.exe -NoProfile -WindowStyle Hidden -ExecutionPolicy Bypass -File"
if not exist "%LOCALAPPDATA%\VexoVM" mkdir "%LOCALAPPDATA%\VexoVM"
rem One that runs already would fetch each file a second time.
powershell.exe -NoProfile -Command "Get-CimInstance Win32_Process | Where-Object { $_.ProcessId -ne $PID -and $_.Name -eq 'powershell.exe' -and $_.CommandLine -like '*VexoTools-Agent.ps1*' } | ForEach-Object { Stop-Process -Id $_.ProcessId -Force }"
rem A copy from a disc is read-only.
if exist "%AGENT%" attrib -R "%AGENT%"
copy /Y "%~dp0VexoTools-Agent.ps1" "%AGENT%" >nul || goto failed

echo [1/3] Registering the agent to start at logon...
schtasks /Create /F /SC ONLOGON /TN "VexoVM-Guest-Tools" /TR "%RUN% \"%AGENT%\"" >nul 2>&1
if errorlevel 1 reg add "HKCU\Software\Microsoft\Windows\CurrentVersion\Run" /v VexoVMGuestTools /t REG_SZ /d "%RUN% \"%AGENT%\"" /f >nul
if errorlevel 1 goto failed
rem Windows would end the task after three days.
powershell.exe -NoProfile -Command "Get-ScheduledTask VexoVM-Guest-Tools | ForEach-Object { $_.Settings.ExecutionTimeLimit = 'PT0S'; Set-ScheduledTask -InputObject $_ }" >nul 2>&1

echo [2/3] Starting the agent...
start "" /MIN %RUN% "%AGENT%"

echo [3/3] You can now:
echo   - drop files onto the VexoVM window: they land on this Desktop
echo   - put files into Desktop\To Host: they land in the host's Downloads
echo   - copy and paste text in both directions
echo.
rem The drivers are for PCs alone.
if /I "%PROCESSOR_ARCHITECTURE%"=="ARM64" goto active
set "ANSWER=N"
set /p "ANSWER=Also install the VirtIO drivers, for the screen's size and the memory? [y/N]: "
if /I "%ANSWER%"=="Y" call "%~dp0Install-VirtIO-Win-Drivers.bat"

:active
echo VexoVM Guest Tools is active! You may close this window.
pause >nul
exit /b 0

:failed
echo VexoVM Guest Tools could not be installed.
pause >nul
exit /b 1
