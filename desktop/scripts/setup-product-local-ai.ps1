# Downloads the local OCR program, the model server and the model into the runtime folder, as the manifest pins them.
# It may be killed at any moment: a download resumes, the programs are unpacked anew, and the receipt is written last.
# This script has never been run. Keep it in ASCII: Windows PowerShell reads a file without a mark in the local code page.
param([Parameter(Mandatory = $true)][string]$RuntimeDir)
$ErrorActionPreference = 'Stop'

# A build lays the manifest beside this script.
$manifestPath = Join-Path $PSScriptRoot 'product-local-ai-manifest.json'
if (-not (Test-Path -LiteralPath $manifestPath)) {
    $manifestPath = Join-Path $PSScriptRoot '..\src\product-knowledge\local-ai\product-local-ai-manifest.json'
}
$manifest = Get-Content -LiteralPath $manifestPath -Raw -Encoding UTF8 | ConvertFrom-Json
$system = Join-Path $env:SystemRoot 'System32'

function Test-Pinned($path, $pin) {
    (Test-Path -LiteralPath $path -PathType Leaf) -and
    (Get-Item -LiteralPath $path).Length -eq $pin.bytes -and
    (Get-FileHash -LiteralPath $path -Algorithm SHA256).Hash -eq $pin.sha256
}

function Remove-IfThere($path) {
    if (Test-Path -LiteralPath $path) { Remove-Item -LiteralPath $path -Recurse -Force }
}

function Get-Download($download) {
    $path = Join-Path $RuntimeDir "downloads\$($download.file)"
    if (Test-Pinned $path $download) { return $path }
    $partial = "$path.partial"
    if (-not (Test-Path -LiteralPath $partial) -or (Get-Item -LiteralPath $partial).Length -lt $download.bytes) {
        & "$system\curl.exe" --silent --fail --location --proto '=https' --retry 3 --continue-at - --output $partial $download.url
        # 33: the server cannot resume, so the next run must begin again.
        if ($LASTEXITCODE -eq 33) { Remove-IfThere $partial }
        if ($LASTEXITCODE -ne 0) { throw "Could not download $($download.file)." }
    }
    if (-not (Test-Pinned $partial $download)) {
        Remove-IfThere $partial
        throw "$($download.file) is not the pinned file."
    }
    Move-Item -LiteralPath $partial -Destination $path -Force
    return $path
}

function Install-Program($component) {
    $archive = Get-Download $manifest.$component
    $folder = Join-Path $RuntimeDir "$($manifest.runtimeVersion)\$component"
    Remove-IfThere $folder
    [void][IO.Directory]::CreateDirectory($folder)
    # The tar.exe of an older Windows cannot unpack a .7z archive.
    & "$system\tar.exe" -xf $archive -C $folder
    if ($LASTEXITCODE -ne 0) { throw "Could not unpack $archive." }

    $pinned = @($manifest.runtimeFiles | Where-Object { $_.component -eq $component })
    foreach ($file in $pinned) {
        if (-not (Test-Pinned (Join-Path $RuntimeDir $file.path) $file)) { throw "$($file.path) is not the pinned file." }
    }
    $names = $pinned | ForEach-Object { [IO.Path]::GetFileName($_.path) }
    $programFolder = [IO.Path]::GetDirectoryName((Join-Path $RuntimeDir $manifest.layout.$component.exe))
    Get-ChildItem -LiteralPath $programFolder -File -Force |
        Where-Object { $_.Extension -eq '.dll' -and $names -notcontains $_.Name } |
        Remove-Item -Force
}

[void][IO.Directory]::CreateDirectory((Join-Path $RuntimeDir 'downloads'))
$receiptPath = Join-Path $RuntimeDir 'install-receipt.json'
Remove-IfThere $receiptPath
Install-Program 'ocr'
Install-Program 'llama'
[void](Get-Download $manifest.model)

$receipt = @{
    runtimeVersion = $manifest.runtimeVersion
    assets         = @{ ocr = $manifest.ocr.sha256; llama = $manifest.llama.sha256; model = $manifest.model.sha256 }
    model          = $manifest.layout.model
    llama          = $manifest.layout.llama
    ocr            = $manifest.layout.ocr
}
# WriteAllText writes no byte order mark, which the application would not accept.
[IO.File]::WriteAllText($receiptPath, ($receipt | ConvertTo-Json -Depth 4))
exit 0
