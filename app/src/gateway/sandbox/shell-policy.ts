// Which command lines are not run at all, whatever the mode: the empty, the overlong and the dangerous ones.
// Models write these lines, so every test takes linear time whatever the text is.
import { readCommandEffects } from './shell/command-effects.ts'

const LINE_MAX_CHARS = 12_000
const MAX_CHAIN_OPS = 8

/** Refused in every sandbox mode; each rule is shown to people as it stands here. */
const SANDBOX_DENY_LIST: readonly RegExp[] = Object.freeze([
  /\brm\s+-rf\s+\/\s/,
  /\brm\s+-rf\s+\/\s*$/i,
  /\bformat\s+[a-z]:/i,
  /\bmkfs(\.|\s)/i,
  /\bdiskpart\b/i,
  /\bbcdedit\b/i,
  /\bvssadmin\b.*\bdelete\b/i,
  />\s*\/dev\/sd[a-z]/i,
  /:\(\)\s*\{\s*:\|:&\s*\};:/,
  /\bpowershell\b[^\n]*\s-enc(odedcommand)?\b/i,
  /\bschtasks\b[^\n]*\/create\b/i,
  /\breg\s+(add|delete)\b[^\n]*(HKLM|HKEY_LOCAL_MACHINE)/i,
  /\bcopy\b[^\n]*\bC:\\Windows\\/i,
  /\bmove\b[^\n]*\bC:\\Windows\\/i,
  /\bSet-Content\b[^\n]*\bC:\\Windows\\/i,
  /\bRemove-Item\b[^\n]*\bC:\\Windows\\/i,
])

/** Refused as the command of a segment only: as search words and path parts they are common. */
const DENY_COMMAND_WORDS: readonly string[] = Object.freeze(['shutdown', 'reboot', 'restart-computer'])

const DELETE_COMMAND_WORDS: ReadonlySet<string> = new Set(['del', 'erase', 'rd', 'rmdir'])
const DANGEROUS_DELETE_SWITCH_RE = /^(?:\/[a-z])*\/[a-eg-rt-z]*[fs][a-z]*(?:\/[a-z])*$/i

type TextTest = (text: string) => boolean

/**
 * Tests a pattern of the form `head[^\n]*tail` (or `head.*tail`). A regular expression alone searches the rest of the
 * line again for every head; here each character is looked at a fixed number of times.
 */
function laterOnLine(pattern: RegExp): TextTest {
  const gap = pattern.source.includes('[^\\n]*') ? '[^\\n]*' : '.*'
  const [headSource, tailSource] = pattern.source.split(gap)
  if (tailSource === undefined) return (text) => pattern.test(text)
  const head = new RegExp(headSource!, pattern.flags + 'g')
  const tail = new RegExp(tailSource, pattern.flags + 'g')
  const lineEnd = gap === '.*' ? /[\n\r\u2028\u2029]/g : /\n/g
  return (text) => {
    let tailAt = -1
    let endAt = -1
    head.lastIndex = 0
    while (head.test(text)) {
      const from = head.lastIndex
      if (tailAt < from) tailAt = indexFrom(tail, text, from)
      if (tailAt === Number.POSITIVE_INFINITY) return false
      if (endAt < from) endAt = indexFrom(lineEnd, text, from)
      if (tailAt <= endAt) return true // equal when the tail begins with the line feed itself
    }
    return false
  }
}

function indexFrom(pattern: RegExp, text: string, from: number): number {
  pattern.lastIndex = from
  return pattern.exec(text)?.index ?? Number.POSITIVE_INFINITY
}

const DENY_TESTS = SANDBOX_DENY_LIST.map((rule) => ({ rule, test: laterOnLine(rule) }))

export interface ShellCommandCheck {
  ok: boolean
  code?: 'EMPTY' | 'TOO_LONG' | 'BLOCKED' | 'CHAIN_LIMIT'
  message?: string
  /** The rule that a refused command met. */
  rule?: string
}

/** Whether a command line is fit to run at all. */
export function validateShellCommand(command: unknown): ShellCommandCheck {
  const text = String(command ?? '').trim()
  if (!text) return { ok: false, code: 'EMPTY', message: 'command 为空' }
  if (text.length > LINE_MAX_CHARS) return { ok: false, code: 'TOO_LONG', message: '命令过长，请拆分执行' }
  // The machine is not known yet. The sandbox reads the line again as its own shell does.
  const { commands, chained } = readCommandEffects(text, { dialect: 'posix', folder: '/', homeDir: '' })
  const hit = matchDangerousCommand(text, commands)
  if (hit) {
    const rule = String(hit)
    const message =
      `命令被安全策略拒绝：命中高危规则 ${rule}。这类操作在任何沙箱档位都不放行（不是权限没开）。` +
      '如需清理文件，改用明确目标的删除（不带 /s /f，或先列出再逐个删）；确需高风险操作请由用户在系统终端里手动执行。'
    return { ok: false, code: 'BLOCKED', message, rule }
  }
  if (chained > MAX_CHAIN_OPS)
    return { ok: false, code: 'CHAIN_LIMIT', message: `命令 &&/|| 链过长（>${MAX_CHAIN_OPS} 段），请拆分逐步执行` }
  return { ok: true }
}

/**
 * The rule that refuses the line in every mode, or "命令位置: <word>" for a refused word where a command stands.
 * `commands` are those that the line starts.
 */
export function matchDangerousCommand(text: string, commands: readonly string[][]): RegExp | string | null {
  const rule = DENY_TESTS.find(({ test }) => test(text))?.rule
  if (rule) return rule
  const refused =
    commands.find(isDangerousDelete) ?? commands.find((words) => DENY_COMMAND_WORDS.includes(commandWord(words)))
  return refused ? `命令位置: ${commandWord(refused)}` : null
}

function isDangerousDelete(words: readonly string[]): boolean {
  if (!DELETE_COMMAND_WORDS.has(commandWord(words))) return false
  return words.slice(1).some((word) => DANGEROUS_DELETE_SWITCH_RE.test(word) || /[*?]/.test(word))
}

/** With its folder: `bin/shutdown` stops a server, not the machine. */
const commandWord = ([program = '']: readonly string[]) => program.toLowerCase().replace(/\.exe$/, '')
