# VexoTools guest agent for Windows: exchanges files and the clipboard's text with the host.
param(
    [int]$Port = {{port}},
    [string]$Token = '{{token}}',
    [string]$VMName = '{{name}}'
)

$ErrorActionPreference = 'SilentlyContinue'
$ProgressPreference = 'SilentlyContinue'
[System.Net.WebRequest]::DefaultWebProxy = $null # the host is never behind a proxy
Add-Type -AssemblyName System.IO.Compression.FileSystem

$Desktop = [Environment]::GetFolderPath('Desktop')
$Outbox = Join-Path $Desktop 'To Host'
$Sent = Join-Path $Outbox 'Sent'
$Headers = @{ 'X-VexoVM-Token' = $Token }
$UploadLimit = {{uploadLimit}}
$UnpackedLimit = {{unpackedLimit}}
$Seen = @{} # what is there, and its state in the last cycle
$Done = @{} # what was sent or refused and is still there, and its state then
$Later = @{} # when what failed is tried again unchanged
$LastClipRev = ''
$Bridge = ''

# The host is the gateway, except on a bridge.
function Get-HostAddress {
    $routes = Get-NetRoute -DestinationPrefix '0.0.0.0/0' -ErrorAction SilentlyContinue
    $route = $routes | Sort-Object RouteMetric | Select-Object -First 1
    if ($route -and $route.NextHop -ne '0.0.0.0') { return $route.NextHop }
    return '192.168.64.1'
}

function Get-Digest([byte[]]$Bytes) {
    $digest = [Security.Cryptography.SHA256]::Create().ComputeHash($Bytes)
    return [BitConverter]::ToString($digest).Replace('-', '').ToLowerInvariant()
}

# The host's port belongs to whoever took it first, so a host gets the token only after it has shown that it knows it.
function Test-Bridge {
    $known = Get-Digest ([Text.Encoding]::ASCII.GetBytes($Token))
    $nonce = [Guid]::NewGuid().ToString('N')
    try {
        $reply = Invoke-WebRequest "$Bridge/v1/proof?of=$known&nonce=$nonce" -TimeoutSec 3 -UseBasicParsing
    } catch { return $false }
    return [string]$reply.Content -ceq (Get-Digest ([Text.Encoding]::ASCII.GetBytes($nonce + $Token)))
}

function Find-Bridge {
    if ($Bridge -and (Test-Bridge)) { return }
    foreach ($address in @('{{host}}', (Get-HostAddress)) | Where-Object { $_ } | Select-Object -Unique) {
        foreach ($candidate in @($Port, {{ports}}) | Select-Object -Unique) {
            $script:Bridge = "http://${address}:$candidate"
            if (Test-Bridge) { return }
        }
    }
    throw 'The host is not listening.'
}

function New-TemporaryPath([string]$Extension) {
    return Join-Path $env:TEMP ('vexodrop-' + [Guid]::NewGuid().ToString('N').Substring(0, 8) + $Extension)
}

# Else it would fill the guest's drive first, on which other programs want to save.
function Assert-Room([long]$Size) {
    $drive = New-Object IO.DriveInfo ([IO.Path]::GetPathRoot($env:TEMP))
    if ($Size -gt $drive.AvailableFreeSpace) { throw 'There is not enough space on the disk.' }
}

# The exchange broke off, or somebody is still writing the file: either will have passed in a later cycle.
function Test-Passing($Problem) {
    $isInUse = @(-2147024864, -2147024863) # ERROR_SHARING_VIOLATION, ERROR_LOCK_VIOLATION
    for ($cause = $Problem.Exception; $cause; $cause = $cause.InnerException) {
        if ($isInUse -contains $cause.HResult) { return $true }
        if ($cause.GetType().Name -match '^(Web|Http|Socket|TaskCanceled|Timeout)') { return $true }
    }
    return $false
}

# The host tells the person why something isn't carried.
function Send-Reason([string]$Path, $Problem) {
    $reason = [Text.Encoding]::UTF8.GetBytes($Problem.Exception.GetBaseException().Message)
    Invoke-RestMethod "$Bridge/v1/$Path" -Method Post -Headers $Headers -TimeoutSec 5 -Body $reason | Out-Null
}

function Remove-Temporary([string[]]$Paths) {
    Remove-Item -LiteralPath $Paths -Recurse -Force -ErrorAction SilentlyContinue
}

# Under another name where that one is taken; it fails rather than replace anything.
function Move-ToDesktop([string]$Path, [string]$Name) {
    $destination = Join-Path $Desktop $Name
    $stem = [IO.Path]::GetFileNameWithoutExtension($Name)
    while (Test-Path -LiteralPath $destination) {
        $destination = Join-Path $Desktop ($stem + '-' + (Get-Date -Format 'HHmmss') + [IO.Path]::GetExtension($Name))
        Start-Sleep -Milliseconds 300 # the next second gives another name
    }
    Move-Item -LiteralPath $Path -Destination $destination
}

# The host keeps an item until it has arrived whole.
function Receive-Item($Item) {
    $download = New-TemporaryPath '.zip'
    $unpacked = New-TemporaryPath ''
    try {
        Assert-Room $Item.size
        Invoke-WebRequest "$Bridge/v1/file/$($Item.id)" -Headers $Headers -TimeoutSec 120 -UseBasicParsing -OutFile $download
        if ((Get-Item -LiteralPath $download).Length -ne $Item.size) { throw [Net.WebException]'The download was cut off.' }
        if ($Item.isArchiveFolder) {
            $archive = [IO.Compression.ZipFile]::OpenRead($download)
            try { Assert-Room ($archive.Entries | Measure-Object Length -Sum).Sum } finally { $archive.Dispose() }
            [IO.Compression.ZipFile]::ExtractToDirectory($download, $unpacked)
            foreach ($entry in Get-ChildItem -LiteralPath $unpacked -Force) { Move-ToDesktop $entry.FullName $entry.Name }
        } else {
            Move-ToDesktop $download ([IO.Path]::GetFileName($Item.name))
        }
        Invoke-RestMethod "$Bridge/v1/ack/$($Item.id)" -Method Post -Headers $Headers -TimeoutSec 5 | Out-Null
    } finally {
        Remove-Temporary @($download, $unpacked)
    }
}

function Show-Arrival([string[]]$Names) {
    Get-Job | Where-Object { $_.State -ne 'Running' } | Remove-Job
    $text = 'Desktop: ' + (($Names | Select-Object -First 3) -join ', ')
    Start-Job -ArgumentList $text -ScriptBlock {
        param($Text)
        Add-Type -AssemblyName System.Windows.Forms
        Add-Type -AssemblyName System.Drawing
        $icon = New-Object System.Windows.Forms.NotifyIcon
        $icon.Icon = [System.Drawing.SystemIcons]::Information
        $icon.Visible = $true
        $icon.ShowBalloonTip(3000, 'VexoVM Drop', $Text, [System.Windows.Forms.ToolTipIcon]::Info)
        Start-Sleep -Milliseconds 3400
        $icon.Dispose()
    } | Out-Null
}

# Read as UTF-8 whatever this version of PowerShell would guess.
function Get-Json([string]$Path) {
    $reply = Invoke-WebRequest "$Bridge$Path" -Headers $Headers -TimeoutSec 3 -UseBasicParsing
    return [Text.Encoding]::UTF8.GetString($reply.RawContentStream.ToArray()) | ConvertFrom-Json
}

function Receive-Items {
    $arrived = @()
    foreach ($item in (Get-Json '/v1/inbox').items) {
        try {
            Receive-Item $item
            $arrived += $item.name
        } catch {
            if (-not (Test-Passing $_)) { Send-Reason "refuse/$($item.id)" $_ }
        }
    }
    if ($arrived.Count -gt 0) { Show-Arrival $arrived }
}

# Opening fails while somebody is still writing the file. The host may need long to keep it.
function Send-File([string]$Path, [string]$Name, [string]$Query) {
    $file = [IO.File]::Open($Path, 'Open', 'Read', 'None')
    try {
        $address = "$Bridge/v1/upload?name=" + [Uri]::EscapeDataString($Name) + $Query
        Invoke-RestMethod $address -Method Post -Headers $Headers -TimeoutSec 7200 -ContentType 'application/octet-stream' -Body $file | Out-Null
    } finally {
        $file.Dispose()
    }
}

# The host refuses it, and tells the person who would wait for it.
function Deny-Large([string]$Name, [long]$Size) {
    Invoke-RestMethod ("$Bridge/v1/upload?size=$Size&name=" + [Uri]::EscapeDataString($Name)) -Method Post -Headers $Headers -TimeoutSec 5 | Out-Null
}

# Another one as soon as anything in it has changed. What can't be read shows when it is sent.
function Get-State($Item) {
    $all = @($Item) + @(Get-ChildItem -LiteralPath $Item.FullName -Recurse -Force -ErrorAction SilentlyContinue)
    $states = $all | ForEach-Object { '{0}|{1}|{2}|{3}' -f $_.FullName, $_.Length, $_.CreationTimeUtc.Ticks, $_.LastWriteTimeUtc.Ticks }
    return Get-Digest ([Text.Encoding]::UTF8.GetBytes($states -join '|'))
}

# It stays where it is while a program uses it, and doesn't go a second time for that. It does when somebody has added
# or changed something meanwhile.
function Move-ToSent($Item, [string]$State, [string]$Name) {
    if ((Get-State $Item) -ne $State) { return }
    $Done[$Item.FullName] = $State
    Move-Item -LiteralPath $Item.FullName -Destination (Join-Path $Sent $Name) -Force
    $Done.Remove($Item.FullName)
}

function Send-Folder($Folder, [string]$State) {
    $archive = New-TemporaryPath '.zip'
    try {
        $size = (Get-ChildItem -LiteralPath $Folder.FullName -Recurse -Force -File | Measure-Object Length -Sum).Sum
        if ($size -le $UnpackedLimit) {
            Assert-Room $size # nobody knows how small it gets
            [IO.Compression.ZipFile]::CreateFromDirectory($Folder.FullName, $archive)
            $size = (Get-Item -LiteralPath $archive).Length
        }
        if ($size -gt $UploadLimit) {
            $Done[$Folder.FullName] = $State
            Deny-Large $Folder.Name $size
            return
        }
        Send-File $archive ($Folder.Name + '.zip') '&extract=1'
        Move-ToSent $Folder $State ($Folder.Name + '-' + (Get-Date -Format 'HHmmss'))
    } finally {
        Remove-Temporary @($archive)
    }
}

function Send-Items {
    foreach ($item in Get-ChildItem -LiteralPath $Outbox) {
        if ($item.Name -eq 'Sent') { continue }
        try {
            $state = Get-State $item
            if ($Later[$item.FullName] -and $Later[$item.FullName] -lt [DateTime]::UtcNow) {
                $Later.Remove($item.FullName)
                $Done.Remove($item.FullName)
            }
            if ($Done[$item.FullName] -eq $state) { continue }
            if ($Seen[$item.FullName] -ne $state) { # somebody may still be copying into it
                $Seen[$item.FullName] = $state
                continue
            }
            if ($item.PSIsContainer) {
                Send-Folder $item $state
            } elseif ($item.Length -gt $UploadLimit) {
                $Done[$item.FullName] = $state
                Deny-Large $item.Name $item.Length
            } else {
                Send-File $item.FullName $item.Name ''
                Move-ToSent $item $state $item.Name
            }
        } catch {
            if (-not (Test-Path -LiteralPath $item.FullName)) { continue } # deleted meanwhile
            if ($Done[$item.FullName] -eq $state) { continue }
            $refusal = $_.Exception.Response # of which the host tells the person itself
            if (-not $refusal) {
                if (Test-Passing $_) {
                    $Done[$item.FullName] = $state
                    $Later[$item.FullName] = [DateTime]::UtcNow.AddSeconds(20) # packing a large folder is work
                    continue
                }
                Send-Reason ('stays?name=' + [Uri]::EscapeDataString($item.Name)) $_
            }
            $Done[$item.FullName] = $state
            if (-not $refusal -or [int]$refusal.StatusCode -ge 500) { $Later[$item.FullName] = [DateTime]::UtcNow.AddMinutes(10) }
        }
    }
}

function Sync-Clipboard {
    $text = Get-Clipboard -Raw -ErrorAction SilentlyContinue
    if ($text -and $text.Length -lt 200000) {
        $bytes = [Text.Encoding]::UTF8.GetBytes($text)
        $rev = Get-Digest $bytes
        if ($rev -ne $script:LastClipRev) {
            $reply = Invoke-RestMethod "$Bridge/v1/clipboard" -Method Post -Headers $Headers -TimeoutSec 3 -ContentType 'text/plain; charset=utf-8' -Body $bytes
            if ($reply.rev) { $rev = $reply.rev }
            $script:LastClipRev = $rev
        }
    }
    $shared = Get-Json ('/v1/clipboard?since=' + $script:LastClipRev)
    if ($shared.changed) {
        Set-Clipboard -Value $(if ($shared.text) { $shared.text }) # without one, it is emptied
        $script:LastClipRev = $shared.rev
    }
}

# From here on every failure ends its step: none is taken for a success.
$ErrorActionPreference = 'Stop'
while ($true) {
    try {
        New-Item -ItemType Directory -Force -Path $Sent | Out-Null # people tidy up
        Find-Bridge
        Receive-Items
        Send-Items
        Sync-Clipboard
    } catch {
        Start-Sleep -Seconds 2
    }
    Start-Sleep -Milliseconds 1200
}
