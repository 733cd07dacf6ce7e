// The text of the PowerShell program that waits for this program's end, starts the installer, and shows how it goes.
import { psSingleQuote as psQuote } from '../../commands/windows-command.ts'

/**
 * One factor for lengths and font sizes alike, so that the text still fits its labels when the
 * window grows. The base sizes below are unscaled and reach the script only through `px`.
 */
const UI_SCALE = 1.2
const BASE_WIN_W = 480
const BASE_WIN_H = 268
const BASE_MARGIN = 24

/**
 * Red, green and blue from 0 to 255. Each key turns into a PowerShell variable, `accent` into
 * `$accentColor`, and WINDOW uses those names as plain text. So a key that is renamed here must be
 * renamed there too, and both themes need the same keys; the type checker sees neither.
 */
const UPDATE_WINDOW_PALETTES = {
  dark: {
    background: [0, 0, 0],
    border: [20, 20, 20],
    track: [33, 38, 45],
    accent: [93, 200, 255],
    main: [232, 232, 232],
    secondary: [163, 163, 163],
    body: [200, 200, 200],
    hint: [115, 115, 115],
    danger: [239, 68, 68],
  },
  light: {
    background: [255, 255, 255],
    border: [200, 200, 200],
    track: [232, 235, 242],
    accent: [61, 126, 255],
    main: [17, 24, 39],
    secondary: [55, 65, 81],
    body: [55, 65, 81],
    hint: [107, 114, 128],
    danger: [220, 38, 38],
  },
}

export type RunnerTheme = keyof typeof UPDATE_WINDOW_PALETTES

/**
 * The strings go into the script as quoted literals, the process id as a bare number.
 */
export interface RunnerInputs {
  installerPath: string
  /**
   * The script's steps and the installer both report here, and the window shows what it reads
   * back. The runner's log is put in the same folder.
   */
  progressFile: string
  /**
   * The script waits for this process before it opens the installer. Zero or less counts as
   * already ended, which skips the wait.
   */
  bootstrapPid: number
  /**
   * With or without ".exe". After the wait every process of this name is stopped by force, not
   * just the one with `bootstrapPid`.
   */
  targetExeName: string
  targetVersion: string
  /**
   * May be empty: then the window names the new version alone.
   */
  fromVersion: string
  theme: RunnerTheme
}

/**
 * Whole pixels, since the script's panels and labels take integers: `px(158)` is 189.6 and becomes
 * 190.
 */
const px = (base: number) => Math.round(base * UI_SCALE)
/**
 * Font sizes may have a fraction, so one decimal is kept: 8.5 becomes 10.2.
 */
const pt = (base: number) => Math.round(base * UI_SCALE * 10) / 10

/**
 * 576, 322 and 29 at the present scale.
 */
const [WIDTH, HEIGHT, MARGIN] = [px(BASE_WIN_W), px(BASE_WIN_H), px(BASE_MARGIN)]
/**
 * 576 - 2 * 29 = 518. It is also the length of the progress track, so at 50 percent the bar is 259
 * wide.
 */
const CONTENT_WIDTH = WIDTH - 2 * MARGIN

/** Dragging needs the C# compiler, which a machine may forbid: the install must not depend on it. */
const PREAMBLE = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
Add-Type -AssemblyName System.Drawing
try { [Console]::OutputEncoding = [Text.Encoding]::UTF8 } catch {}
$canDrag = $false
try {
  Add-Type -Namespace Zolvar -Name Native -MemberDefinition (
    '[DllImport("user32.dll")] public static extern bool ReleaseCapture();' +
    '[DllImport("user32.dll")] public static extern IntPtr SendMessage(IntPtr window, int message, IntPtr w, IntPtr l);')
  $canDrag = $true
} catch {}`

/**
 * The variables that the later parts read. It has to follow PREAMBLE, which loads the assembly
 * that the colours come from.
 */
function inputsOf({ progressFile, targetVersion, fromVersion, ...inputs }: RunnerInputs) {
  // An empty target version leaves the whole line empty. From 1.2.0 to 1.3.0 it reads "v1.2.0 ->
  // v1.3.0".
  const versionLine =
    targetVersion && (fromVersion ? `v${fromVersion} -> v${targetVersion}` : `新版本 v${targetVersion}`)
  const colours = Object.entries(UPDATE_WINDOW_PALETTES[inputs.theme]).map(
    ([name, rgb]) => `$${name}Color = [Drawing.Color]::FromArgb(${rgb.join(', ')})`,
  )
  // The log's path is the progress file's with all after the last slash or backslash replaced. The
  // program's name loses ".exe" because `Get-Process -Name` expects it without.
  return `
$installerPath = ${psQuote(inputs.installerPath)}
$progressFile = ${psQuote(progressFile)}
$runnerLog = ${psQuote(progressFile.replace(/[^\\/]*$/, 'zolvar-install-runner.log'))}
$bootstrapPid = ${inputs.bootstrapPid}
$exeName = ${psQuote(inputs.targetExeName.replace(/\.exe$/i, ''))}
$versionText = ${psQuote(versionLine)}
${colours.join('\n')}`
}

/** The installer writes the same file, and may hold it: neither reading nor writing it may fail the install. */
const PROGRESS_FILE = `
function Write-RunnerLog([string]$text) {
  $time = Get-Date -Format 'yyyy-MM-dd HH:mm:ss'
  try { Add-Content -LiteralPath $runnerLog -Encoding UTF8 -Value "[$time] $text" } catch {}
}

function Set-Progress([int]$percent, [string]$message) {
  $json = ConvertTo-Json -Compress -InputObject @{ percent = $percent; message = $message }
  [byte[]]$bytes = [Text.Encoding]::UTF8.GetPreamble() + [Text.Encoding]::UTF8.GetBytes($json)
  $lastError = ''
  for ($attempt = 0; $attempt -lt 6; $attempt++) {
    try {
      $stream = [IO.File]::Open($progressFile, 'Create', 'Write', 'ReadWrite')
      try { $stream.Write($bytes, 0, $bytes.Length) } finally { $stream.Dispose() }
      return
    } catch {
      $lastError = $_.Exception.Message
      Start-Sleep -Milliseconds 40
    }
  }
  Write-RunnerLog "progress write skipped: $lastError"
}

function Decode-ProgressText([byte[]]$bytes) {
  $count = $bytes.Length
  $mark = [BitConverter]::ToString($bytes, 0, [Math]::Min(3, $count))
  if ($mark -eq 'EF-BB-BF') { return [Text.Encoding]::UTF8.GetString($bytes, 3, ($count - 3)) }
  if ($mark.StartsWith('FF-FE')) { return [Text.Encoding]::Unicode.GetString($bytes, 2, ($count - 2)) }
  if ($mark.StartsWith('FE-FF')) { return [Text.Encoding]::BigEndianUnicode.GetString($bytes, 2, ($count - 2)) }
  $wide = [Text.Encoding]::Unicode.GetString($bytes)
  if (($count % 2) -eq 0 -and $wide.Trim().StartsWith('{', [StringComparison]::Ordinal)) { return $wide }
  return [Text.Encoding]::UTF8.GetString($bytes)
}

function Read-ProgressPayload {
  try {
    $bytes = [IO.File]::ReadAllBytes($progressFile)
    if ($bytes.Length -eq 0) { return $null }
    $text = Decode-ProgressText $bytes
    return (ConvertFrom-Json -InputObject $text.Trim())
  } catch {
    return $null
  }
}`

/**
 * Needs the colours and `$canDrag` from the parts before it. The form has no frame of its own, so
 * four panels one pixel thick draw one. `$null =` swallows a returned control that would otherwise
 * be printed. Show-Progress keeps the last message when a payload has none, and limits the percent
 * to 0 to 100. Zero percent with a message that contains "失败" is how a failure is told through the
 * file.
 */
const WINDOW = `
function Add-Panel($parent, [int]$left, [int]$top, [int]$width, [int]$height, $color) {
  $panel = New-Object Windows.Forms.Panel
  $panel.SetBounds($left, $top, $width, $height)
  $panel.BackColor = $color
  $parent.Controls.Add($panel)
  return $panel
}

function Add-Label($parent, [int]$top, [int]$height, [single]$points, $color, [string]$text) {
  $label = New-Object Windows.Forms.Label
  $label.SetBounds(${MARGIN}, $top, ${CONTENT_WIDTH}, $height)
  $label.Font = [Drawing.Font]::new('Microsoft YaHei UI', $points)
  $label.ForeColor = $color
  $label.Text = $text
  $parent.Controls.Add($label)
  return $label
}

$form = New-Object Windows.Forms.Form
$form.Text = 'Zolvar Agent 更新'
$form.FormBorderStyle = 'None'
$form.StartPosition = 'CenterScreen'
$form.ClientSize = [Drawing.Size]::new(${WIDTH}, ${HEIGHT})
$form.BackColor = $backgroundColor
$form.TopMost = $true
$form.ShowInTaskbar = $true

$header = Add-Panel $form 1 1 ${WIDTH - 2} ${px(40)} $backgroundColor
$headerTitle = Add-Label $header ${px(10)} ${px(24)} ${pt(9)} $secondaryColor 'Zolvar Agent 更新'
$titleLabel = Add-Label $form ${px(52)} ${px(28)} ${pt(12)} $mainColor '正在安装更新'
$titleLabel.Font = [Drawing.Font]::new($titleLabel.Font, [Drawing.FontStyle]::Bold)
$null = Add-Label $form ${px(82)} ${px(20)} ${pt(9)} $secondaryColor $versionText
$messageLabel = Add-Label $form ${px(108)} ${px(40)} ${pt(9)} $bodyColor '准备中...'
$track = Add-Panel $form ${MARGIN} ${px(158)} ${CONTENT_WIDTH} ${px(10)} $trackColor
$bar = Add-Panel $track 0 0 0 ${px(10)} $accentColor
$percentLabel = Add-Label $form ${px(174)} ${px(20)} ${pt(8.5)} $secondaryColor '0%'
$hintLabel = Add-Label $form ${px(198)} ${px(36)} ${pt(8.5)} $hintColor '安装过程中请勿关闭此窗口；文件列表请查看安装向导详情区。'
$null = Add-Panel $form 0 0 ${WIDTH} 1 $borderColor
$null = Add-Panel $form 0 ${HEIGHT - 1} ${WIDTH} 1 $borderColor
$null = Add-Panel $form 0 0 1 ${HEIGHT} $borderColor
$null = Add-Panel $form ${WIDTH - 1} 0 1 ${HEIGHT} $borderColor

$dragWindow = {
  if ($canDrag -and $_.Button -eq [Windows.Forms.MouseButtons]::Left) {
    $null = [Zolvar.Native]::ReleaseCapture()
    $null = [Zolvar.Native]::SendMessage($form.Handle, 0xA1, [IntPtr]2, [IntPtr]::Zero)
  }
}
$header.Add_MouseDown($dragWindow)
$headerTitle.Add_MouseDown($dragWindow)

function Show-Failure {
  $titleLabel.Text = '安装失败'
  $titleLabel.ForeColor = $dangerColor
  $hintLabel.Text = '请关闭此窗口后，手动运行安装包重试。'
}

function Show-Progress($payload) {
  if ($null -eq $payload) { return }
  $percent = [Math]::Max(0, [Math]::Min(100, [int]$payload.percent))
  $message = [string]$payload.message
  $bar.Width = [int](${CONTENT_WIDTH} * $percent / 100)
  $percentLabel.Text = "$percent%"
  if ($message) { $messageLabel.Text = $message }
  if ($percent -eq 100) {
    $titleLabel.Text = '安装完成'
    $hintLabel.Text = '应用即将自动启动...'
  }
  if ($percent -eq 0 -and $message.Contains('失败')) { Show-Failure }
}`

/**
 * A timer drives the phases: wait-bootstrap, installing, then done or failed. Each tick reads the
 * file before it takes a step, so what a step writes shows one tick later; Close-Finished
 * therefore reads again to show the 100 percent. The wait lasts 80 ticks of 160 ms, about 13
 * seconds, and then the install goes on regardless. After a failure the window stays until the
 * user closes it. The exit code is 0 on success, else the installer's own, 99 if it did not start,
 * 98 for an exception, or 1 if the window was closed before an outcome.
 */
const STEPS = `
$script:phase = 'wait-bootstrap'
$script:waitTicks = 0
$script:installer = $null
$script:exitCode = 1
$script:simulated = 18

function Is-ProcessAlive([int]$id) {
  if ($id -le 0) { return $false }
  return [bool](Get-Process -Id $id -ErrorAction SilentlyContinue)
}

function Kill-AgentProcesses {
  try { Get-Process -Name $exeName -ErrorAction SilentlyContinue | Stop-Process -Force -ErrorAction SilentlyContinue } catch {}
}

function Set-Failed([int]$code, [string]$message) {
  Set-Progress 0 $message
  Show-Failure
  $script:exitCode = $code
  $script:phase = 'failed'
}

function Step-Waiting {
  if ((Is-ProcessAlive $bootstrapPid) -and $script:waitTicks -lt 80) {
    $script:waitTicks += 1
    Set-Progress 8 '等待应用退出...'
    return
  }
  Set-Progress 12 '正在结束残留进程...'
  Kill-AgentProcesses
  Start-Sleep -Milliseconds 180
  Set-Progress 18 '正在打开安装向导...'
  $script:installer = [Diagnostics.Process]::Start($installerPath, '--updated --force-run')
  if ($null -eq $script:installer) {
    Set-Failed 99 '无法启动安装程序'
    return
  }
  $form.TopMost = $false
  $hintLabel.Text = '安装向导已打开；下方详情区会显示正在释放的文件。'
  $script:phase = 'installing'
}

function Step-Installing($payload) {
  if (-not $script:installer.HasExited) {
    $script:simulated = [Math]::Min(94, ($script:simulated + 1))
    if ($null -eq $payload -or -not $payload.message) { Set-Progress $script:simulated '正在释放程序文件...' }
    return
  }
  $code = $script:installer.ExitCode
  if ($code -ne 0) {
    Set-Failed $code "安装失败（错误码 $($code)）"
    return
  }
  Set-Progress 100 '安装完成，正在启动应用...'
  $script:exitCode = 0
  $script:phase = 'done'
}

function Close-Finished {
  $timer.Stop()
  Show-Progress (Read-ProgressPayload)
  $form.Refresh()
  Start-Sleep -Milliseconds 1200
  $form.Close()
}

$timer = New-Object Windows.Forms.Timer
$timer.Interval = 160
$timer.Add_Tick({
  try {
    $payload = Read-ProgressPayload
    if ($script:phase -eq 'wait-bootstrap') { Step-Waiting }
    elseif ($script:phase -eq 'installing') { Step-Installing $payload }
    Show-Progress $payload
    if ($script:phase -eq 'done') { Close-Finished }
  } catch {
    Set-Failed 98 $_.Exception.Message
  }
})
$form.Add_Shown({
  $form.Activate()
  $timer.Start()
})

Write-RunnerLog 'install runner UI shown'
$null = $form.ShowDialog()
Write-RunnerLog "install runner exit code $($script:exitCode)"
exit $script:exitCode
`

/**
 * Only makes the text. Whoever saves it must choose an encoding that keeps the Chinese messages:
 * Windows PowerShell reads a file without a byte order mark in the system's code page. The `::new`
 * calls need PowerShell 5 or later.
 */
export function buildInstallRunnerScript(inputs: RunnerInputs): string {
  // The order matters: each part uses what the earlier ones define, and STEPS comes last because
  // its ShowDialog blocks until the window closes and `exit` follows. The templates begin with a
  // line break, which `trimStart` removes from the top.
  return [PREAMBLE, inputsOf(inputs), PROGRESS_FILE, WINDOW, STEPS].join('\n').trimStart().replaceAll('\n', '\r\n')
}
