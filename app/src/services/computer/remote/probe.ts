// Asks an SSH host what it has for its screen, and says what is missing and how to get it.

const TOOLS = ['scrot', 'import', 'grim', 'xdotool', 'ydotool', 'cliclick', 'convert']
/**
 * What `uname -s` begins with in the Unix-like shells for Windows.
 */
const WINDOWS_SHELL = /^(MINGW|MSYS|CYGWIN)/i

/**
 * Echoed last, so finding it in the output shows that the shell got through the whole script. The
 * prober goes by this and not by the exit code.
 */
export const PROBE_END = 'PROBE_OK=1'

/** A login over SSH rarely has the variables of the desktop, so the sockets are looked for too. */
export const PROBE_SCRIPT = [
  'echo "OS=$(uname -s 2>/dev/null)"',
  'echo "SESSION=$XDG_SESSION_TYPE"',
  `if [ -n "$DISPLAY" ]; then echo "DISPLAY=$DISPLAY"; else for s in /tmp/.X11-unix/X*; do [ -e "$s" ] && echo "DISPLAY=:\${s##*/X}" && break; done; fi`,
  `if [ -n "$WAYLAND_DISPLAY" ]; then echo "WAYLAND=$WAYLAND_DISPLAY"; else for s in /run/user/*/wayland-*; do [ -e "$s" ] && echo "WAYLAND=\${s##*/}" && break; done; fi`,
  `echo "POINT_W=$(osascript -e 'tell application "Finder" to get bounds of window of desktop' 2>/dev/null | awk -F', ' '{print $3}')"`,
  `for t in ${TOOLS.join(' ')}; do command -v "$t" >/dev/null 2>&1 && echo "HAS_$t=1"; done`,
  `echo ${PROBE_END}`,
].join('\n')

/**
 * No `capture` means that nothing can be seen, and no `input` that the screen can only be looked
 * at. `describeProbe` tells the two apart.
 */
export interface RemoteScreenCaps {
  os: string
  display: string
  wayland: string
  capture?: 'grim' | 'import' | 'scrot' | 'screencapture'
  input?: 'xdotool' | 'ydotool' | 'cliclick'
  convert: boolean
  /** Of a macOS desktop, in logical points; else 0. */
  pointWidth: number
}

export interface RemoteScreenProblem {
  code: string
  message: string
  suggestedFix: string
  /** Nothing can be seen. Otherwise only input is missing. */
  fatal: boolean
}

export function parseProbeOutput(stdout: string): RemoteScreenCaps {
  // Lines that are not `KEY=value`, such as a login greeting, are skipped. A key that comes twice
  // keeps its last value, and trimming removes a carriage return at the end.
  const values = new Map(stdout.matchAll(/^[ \t]*([A-Za-z_]+)=(.*)/gm).map(([, key, value]) => [key, value?.trim()]))
  const read = (key: string) => values.get(key) ?? ''
  // The order of the arguments is the order of preference. Without a match the result is
  // undefined, which callers read as a missing tool.
  const first = <Tool extends string>(...tools: Tool[]) => tools.find((tool) => values.has(`HAS_${tool}`))
  // A width that is empty or not a number becomes 0, which later means that pixels and points are
  // taken as equal.
  const host = {
    os: read('OS'),
    display: read('DISPLAY'),
    wayland: read('WAYLAND'),
    convert: values.has('HAS_convert'),
    pointWidth: Math.max(0, Math.round(Number(read('POINT_W'))) || 0),
  }
  // Neither tool is set here, so `describeProbe` goes on to `whyBlind`, which repeats both tests
  // to name the reason.
  if (!host.os || WINDOWS_SHELL.test(host.os)) return host
  // `screencapture` comes with macOS, so it is not among the tools that the script looks for.
  if (host.os === 'Darwin') return { ...host, capture: 'screencapture', input: first('cliclick') }
  // Wayland has a DISPLAY too, through which X's tools reach only some of the windows.
  if (host.wayland || read('SESSION').toLowerCase() === 'wayland')
    return { ...host, capture: first('grim', 'import', 'scrot'), input: first('ydotool') }
  return { ...host, capture: first('import', 'scrot', 'grim'), input: first('xdotool') }
}

/**
 * Problems made here end the call. The one that still allows looking is written out in
 * `describeProbe`.
 */
const problem = (code: string, message: string, suggestedFix: string) => ({ code, message, suggestedFix, fatal: true })

/**
 * Called only when there is no capture tool. The order matters: an empty OS or a Windows shell
 * must be named before the advice to start a desktop or install a package, which would not help
 * there.
 */
function whyBlind({ os, display, wayland }: RemoteScreenCaps): RemoteScreenProblem {
  if (!os)
    return problem(
      'REMOTE_SCREEN_PROBE_INCOMPLETE',
      '远端屏幕探测没拿到系统信息（OS 为空）：可能缺 uname，或远端不是 POSIX shell',
      '确认远端能跑 `uname -s`；Windows 远端暂未接入（用 VNC/RDP 或 target=local）。不要原样重试。',
    )
  if (WINDOWS_SHELL.test(os))
    return problem(
      'REMOTE_SCREEN_OS_UNSUPPORTED',
      `远端是 Windows（${os}）：屏幕通道暂未接入`,
      '远端 Windows 的键鼠注入还没接。要操作那台机器请用 VNC/RDP；要看本机屏幕用 target=local（默认）。',
    )
  if (os === 'Linux' && !display && !wayland)
    return problem(
      'REMOTE_SCREEN_NO_DISPLAY',
      '远端主机没有图形会话（找不到 X/Wayland 显示）',
      '这台机器是纯命令行服务器，没有桌面可看。请在它上面启动桌面会话（或改用 VNC/RDP）；命令行操作照旧用 host_exec。',
    )
  return problem(
    'REMOTE_SCREEN_CAPTURE_UNAVAILABLE',
    `远端没有可用的截图工具（OS=${os}，DISPLAY=${display || '-'}）`,
    'Linux X11 装 scrot 或 imagemagick（`sudo apt install scrot` / `sudo apt install imagemagick`），Wayland 装 grim；macOS 需要在「系统设置 → 隐私与安全 → 屏幕录制」里给 sshd/终端授权。装好后重新调用即可。',
  )
}

/**
 * Null means that the host can be both seen and operated. Only then does the session keep the
 * probe's result.
 */
export function describeProbe(caps: RemoteScreenCaps): RemoteScreenProblem | null {
  if (!caps.capture) return whyBlind(caps)
  if (caps.input) return null
  return {
    code: 'REMOTE_SCREEN_INPUT_UNAVAILABLE',
    message: '远端只能截图，没有可用的键鼠注入工具（只能看，不能动）',
    suggestedFix:
      'Linux X11 装 xdotool（`sudo apt install xdotool`），Wayland 装 ydotool，macOS 装 cliclick（brew install cliclick）并授权「辅助功能」。现在仍可用 target=remote + action=screenshot 看画面。',
    fatal: false,
  }
}
