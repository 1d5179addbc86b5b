@echo off
setlocal
where winget >nul 2>&1
if errorlevel 1 (
    echo Windows has no winget yet. It comes by itself some minutes after the first login: try again then.
    goto done
)
rem It checks what it has downloaded before it runs it, and fails with negative numbers.
winget install --id RedHat.VirtIO -e --accept-source-agreements --accept-package-agreements
if %ERRORLEVEL% neq 0 (
    echo The VirtIO drivers were not installed.
) else (
    echo The VirtIO drivers are installed. Restart Windows to use them.
)
:done
pause
