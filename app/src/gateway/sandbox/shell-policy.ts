// What the text of one shell command line tells by itself: whether it is refused, writes, installs or uses the network.
// Models write these lines, so every test takes linear time whatever the text is.

const LINE_MAX_CHARS = 12_000
const MAX_CHAIN_OPS = 8

/** Refused in every sandbox mode; each rule is shown to people as it stands here. */
export const SANDBOX_DENY_LIST: readonly RegExp[] = Object.freeze([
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
export const DENY_COMMAND_WORDS: readonly string[] = Object.freeze(['shutdown', 'reboot', 'restart-computer'])

/** Words that run the command after them. */
const DENY_WRAPPER_WORDS: ReadonlySet<string> = new Set(
  'sudo doas env exec eval command call start nohup timeout runas su xargs cmd cmd.exe'.split(' '),
)
/** Words of the shell's own language that stand before a command. */
const SHELL_KEYWORDS: ReadonlySet<string> = new Set('if then elif else while until do { ! time'.split(' '))
const DELETE_COMMAND_WORDS: ReadonlySet<string> = new Set(['del', 'erase', 'rd', 'rmdir'])
const DANGEROUS_DELETE_SWITCH_RE = /^\/[a-eg-rt-z]*[fs][a-z]*$/i
/** A command may follow each of them; with a bracket or a backtick a line inside the line begins or ends. */
const SHELL_SEPARATOR_TOKENS: ReadonlySet<string> = new Set(['&&', '||', ';', '|', '&', '\n', '(', ')', '`'])
const INTERPRETER_BASENAMES: ReadonlySet<string> = new Set(
  (
    'node nodejs deno bun tsx ts-node python python3 py perl ruby php ' +
    'sh bash zsh dash fish powershell pwsh cmd wscript cscript mshta osascript'
  ).split(' '),
)
/** Interpreters whose arguments are a command line. */
const SHELL_HOST_BASENAMES: ReadonlySet<string> = new Set('cmd powershell pwsh sh bash zsh dash fish'.split(' '))
const INFO_ONLY_ARG_RE = /^--?(?:v|version=?|h|help=?)$/i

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

/** Entries between delimiters, at any place of the text, also inside quotes. A space stands for any white space. */
function delimited(...entries: string[]): RegExp {
  return new RegExp(`(?:^|[\\s;&|(])(?:${entries.join('|').replaceAll(' ', '\\s+')})(?=[\\s;&|)]|$)`, 'i')
}

const WRITE_COMMAND_RE = delimited(
  'rm|rmdir|rd|del|erase|remove-item|mv|move|cp|copy|xcopy|robocopy|mkdir|md|touch|tee|chmod|chown|ln|truncate|dd',
  'mvn|gradle|make|cmake|csc|tsc|eslint|prettier|jest|vitest|pytest',
  'git (?:add|commit|checkout|reset|clean|apply|stash|merge|rebase|pull)',
  'npm (?:i|install|ci|uninstall|update)',
  'pnpm (?:i|install|add|remove|update)',
  'yarn (?:add|install|remove)',
  'pip3? (?:install|uninstall)',
  'cargo (?:build|run|test|install|fix|fmt)',
  'go (?:build|install|run)',
  'dotnet (?:build|run|publish)',
)

/** What these write is decided by a script, an archive or a package manager. */
const WRITE_TOOL_RE = delimited(
  'sed -i|zip|unzip|7z a|compress-archive|expand-archive|(?:\\./)?configure|remove-item|ri|new-item|taskkill',
  'npm run|npm exec|pnpm run|pnpm dlx|yarn run|npx|bunx',
  '(?:choco|winget|scoop) install',
  '(?:apt|apt-get) (?:install|remove|purge)',
  'yum (?:install|remove)',
  'brew (?:install|upgrade)',
)

/** Usually inside a quoted `powershell -Command`, where delimited entries are not seen. */
const PS_WRITE_CMDLET_RE = /\b(?:remove-item|clear-content|rename-item|move-item|copy-item)\b/i
const WRITE_REDIRECT_RE = />(?!&)|out-file|set-content|add-content|new-item|tee-object|export-csv/i

const WRITE_TESTS: readonly TextTest[] = [
  ...[WRITE_COMMAND_RE, PS_WRITE_CMDLET_RE, WRITE_TOOL_RE, WRITE_REDIRECT_RE].map(
    (pattern): TextTest =>
      (text) =>
        pattern.test(text),
  ),
  ...[
    /(?:^|[\s;&|(])(?:node|python3?)\s+[^\n]*>(?=[\s;&|)]|$)/i,
    // Extraction, then creation: also without the dash (`czf`), which takes in words such as `src`.
    /(?:^|[\s;&|(])tar\b[^\n]*\s-[a-wyz]*x[a-z]*(?=[\s;&|)]|$)/i,
    /(?:^|[\s;&|(])tar\b[^\n]*\s(?:--create|-[abd-z]*c[a-z]*|[a-z]{0,6}c[a-z]{0,6})\b/i,
    /(?:^|[\s;&|(])curl\b[^\n]*\s(?:-o|--output)(?=[\s;&|)]|$)/i,
    /(?:^|[\s;&|(])wget\b[^\n]*\s(?:-o|--output-document)(?=[\s;&|)]|$)/i,
  ].map(laterOnLine),
]

/** Installs that land outside the workspace although the command names no path there. */
const SYSTEM_INSTALL_PATTERNS: readonly { label: string; test: TextTest }[] = [
  {
    label: 'npm/pnpm/yarn 全局安装',
    test: laterOnLine(/(?:^|[\s;&|(])(?:npm|pnpm|yarn)\s+(?:i|install|add|link)\b[^\n]*\s(?:-g|--global)\b/i),
  },
  {
    label: 'pip --user 安装',
    test: laterOnLine(/(?:^|[\s;&|(])(?:pip3?|python3?\s+-m\s+pip)\s+install\b[^\n]*\s--user\b/i),
  },
  { label: 'cargo install', test: laterOnLine(/(?:^|[\s;&|(])cargo\s+install\b/i) },
  { label: 'go install', test: laterOnLine(/(?:^|[\s;&|(])go\s+install\b/i) },
  { label: 'gem install', test: laterOnLine(/(?:^|[\s;&|(])gem\s+install\b/i) },
  { label: 'make install', test: laterOnLine(/(?:^|[\s;&|(])make\s+(?:alt)?install\b/i) },
  { label: 'dotnet tool install', test: laterOnLine(/(?:^|[\s;&|(])dotnet\s+tool\s+install\b/i) },
  { label: 'composer require', test: laterOnLine(/(?:^|[\s;&|(])composer\s+(?:global\s+)?require\b/i) },
  { label: '系统包管理器安装', test: installsBySystemManager },
]

const PACKAGE_MANAGER_RE = /(?:^|[;&|(])(?:apt|apt-get|dnf|yum|zypper|pacman|apk|brew|choco|winget|scoop|snap)$/i

/** A package manager, then words of letters and dashes, then the install verb. */
function installsBySystemManager(text: string): boolean {
  let afterManager = false
  for (const word of text.split(/\s+/)) {
    if (afterManager && /^(?:install|add|-s|-i)\b/i.test(word)) return true
    afterManager = (afterManager && /^[a-z-]+$/i.test(word)) || PACKAGE_MANAGER_RE.test(word)
  }
  return false
}

export const NETWORK_COMMAND_RE = delimited(
  'curl|wget|invoke-webrequest|invoke-restmethod|iwr|irm|ftp|scp|sftp|ssh|telnet|nc|ncat',
  'npm (?:view|search|install|i|ci|update)',
  'pnpm (?:view|add|install)',
  'pip3? (?:install|download)',
  'git (?:clone|fetch|pull|push|remote|ls-remote)',
)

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
  const hit = matchDangerousCommand(text)
  if (hit) {
    const rule = String(hit)
    const message =
      `命令被安全策略拒绝：命中高危规则 ${rule}。这类操作在任何沙箱档位都不放行（不是权限没开）。` +
      '如需清理文件，改用明确目标的删除（不带 /s /f，或先列出再逐个删）；确需高风险操作请由用户在系统终端里手动执行。'
    return { ok: false, code: 'BLOCKED', message, rule }
  }
  const chained = stripShellQuotedSegments(text).match(/&&|\|\|/g)?.length ?? 0
  if (chained > MAX_CHAIN_OPS)
    return { ok: false, code: 'CHAIN_LIMIT', message: `命令 &&/|| 链过长（>${MAX_CHAIN_OPS} 段），请拆分逐步执行` }
  return { ok: true }
}

/** The rule that refuses the command in every mode, or "命令位置: <word>" for a refused word where a command stands. */
export function matchDangerousCommand(command: unknown): RegExp | string | null {
  const text = String(command ?? '')
  const rule = DENY_TESTS.find(({ test }) => test(text))?.rule
  if (rule) return rule
  const refused =
    matchDangerousDeleteCommand(text) ?? commandWords(text).find((word) => DENY_COMMAND_WORDS.includes(word))
  return refused ? `命令位置: ${refused}` : null
}

/** On the text with its quotes, so that a quoted wildcard and `cmd /c "rd /s build"` are seen. */
function matchDangerousDeleteCommand(text: string): string | undefined {
  for (const tokens of segmentsOf(text)) {
    const at = commandPosition(tokens, 0, lowerCased)
    const word = normalizeCommandWord(tokens[at] ?? '')
    if (!DELETE_COMMAND_WORDS.has(word)) continue
    if (tokens.slice(at + 1).some((token) => DANGEROUS_DELETE_SWITCH_RE.test(token) || /[*?]/.test(token))) return word
  }
  return undefined
}

function commandWords(text: string): string[] {
  const segments = segmentsOf(stripShellQuotedSegments(text))
  return segments.map((tokens) => normalizeCommandWord(tokens[commandPosition(tokens, 0, lowerCased)] ?? ''))
}

function segmentsOf(text: string): string[][] {
  const segments = text.split(/&&|\|\||[;|&\n]/).map((segment) => segment.trim())
  return segments.filter(Boolean).map((segment) => segment.split(/\s+/))
}

function normalizeCommandWord(token: string): string {
  const bare = token.trim().toLowerCase().replace(/^["']/, '').replace(/["']$/, '')
  return bare.endsWith('.exe') ? bare.slice(0, -4) : bare
}

const lowerCased = (token: string) => token.toLowerCase()

/** From `at` on, behind keywords, assignments (`A=b make`), and wrapper words with their values. */
function commandPosition(tokens: readonly string[], at: number, nameOf: (token: string) => string): number {
  for (; at < tokens.length; at++) {
    const token = tokens[at]!
    if (DENY_WRAPPER_WORDS.has(nameOf(token)))
      // `-u` brings a user name along. A switch such as `/c` has one slash, unlike the path of a program.
      while (/^(?:-|\/[^/]*$|\d[\d.]*[smhd]?$)/.test(tokens[at + 1] ?? '')) at += tokens[at + 1] === '-u' ? 2 : 1
    else if (!SHELL_KEYWORDS.has(token) && !/^\w+=/.test(token)) break
  }
  return at
}

/** Empties quoted runs, the single-quoted ones first. A quote without a partner stays. */
export function stripShellQuotedSegments(command: unknown): string {
  return emptyQuotedRuns(emptyQuotedRuns(String(command ?? ''), "'"), '"')
}

function emptyQuotedRuns(text: string, quote: string): string {
  let result = ''
  let done = 0
  for (let open = text.indexOf(quote); open >= 0; open = text.indexOf(quote, done)) {
    const close = closingQuote(text, open)
    if (close < 0) break
    result += text.slice(done, open) + quote + quote
    done = close + 1
  }
  return result + text.slice(done)
}

/**
 * The partner of the quote at `open`, or -1. A backslash takes the next character with it. Once a quote has no partner,
 * no later one of its kind has: each of them was passed as an escaped character.
 */
function closingQuote(text: string, open: number): number {
  for (let at = open + 1; at < text.length; at += text[at] === '\\' ? 2 : 1) if (text[at] === text[open]) return at
  return -1
}

/** Whether an install outside the workspace occurs in the text: its label for the user, or empty text. */
export function matchSystemInstall(command: unknown): string {
  const text = String(command ?? '')
  return SYSTEM_INSTALL_PATTERNS.find(({ test }) => test(text))?.label ?? ''
}

/** Leans towards yes: a wrong suspicion costs one question, a missed write goes unasked. */
export function commandMayWrite(command: unknown): boolean {
  const text = String(command ?? '')
  return namesWriter(text) || searchPrograms(text, namesWriter, isWriter)
}

const GIT_WRITE_VERBS: ReadonlySet<string> = new Set(
  'add commit checkout switch restore reset clean apply am stash merge rebase revert cherry-pick pull init'.split(' '),
)

/** Programs that write by some of their arguments only, or whose name is an ordinary word anywhere else. */
function isWriter(name: string, args: readonly string[]): boolean {
  const has = (option: RegExp) => args.some((arg) => option.test(arg))
  if (name === 'sed') return has(/^(?:-[a-z]*i|--in-place)/i)
  if (name === 'find') return has(/^-(?:delete|fprint|fls)/)
  // Behind letters that take no value of their own: `-fsSLo`, `-qO`. A dash behind it is standard output.
  if (name === 'curl') return has(/^(?:-[#\dafgijklnpqrsvz]*o|--output|--remote-name)/i)
  if (name === 'wget') return has(/^(?:-[bcdkmnpqrvx]*[OP](?!-$)|--output-document|--directory-prefix)/)
  if (name === 'scp') return !/^[^/]*:/.test(args.at(-1) ?? ':')
  if (/^(?:gzip|gunzip|bzip2|bunzip2|xz|unxz)$/.test(name)) return !has(/^(?:-\w*[clt]|--(?:stdout|list|test))/)
  if (name === 'git') {
    let at = 0
    while (args[at]?.startsWith('-')) at += /^-c$/i.test(args[at]!) ? 2 : 1
    return GIT_WRITE_VERBS.has(args[at] ?? '')
  }
  return ['chgrp', 'install', 'patch', 'rsync', 'shred', 'unlink'].includes(name)
}

function namesWriter(text: string): boolean {
  const line = text.replaceAll('`', ';') // a command stands behind each of them too
  return WRITE_TESTS.some((test) => test(line)) || matchSystemInstall(line) !== ''
}

/** Whether a script interpreter runs anywhere in the line, also inside the lines that it hands to other shells. */
export function runsScriptInterpreter(command: unknown): boolean {
  return searchPrograms(String(command ?? ''), () => false)
}

const INTERPRETER_MAX_DEPTH = 4
/** Characters of nested command lines looked at before the answer is that an interpreter runs. */
const NESTED_MAX_CHARS = INTERPRETER_MAX_DEPTH * LINE_MAX_CHARS

/**
 * Whether an interpreter runs, or `found` holds for what a test of the whole text can't see: a line handed to another
 * shell in quotes, and a program called by its path (`/bin/rm x` is tested as `rm x`).
 */
function searchPrograms(
  command: string,
  found: TextTest,
  foundProgram: (name: string, args: readonly string[]) => boolean = () => false,
): boolean {
  let nestedChars = 0

  function lineRuns(line: string, depth: number): boolean {
    if (depth > 0) nestedChars += line.length
    if (depth > INTERPRETER_MAX_DEPTH || nestedChars > NESTED_MAX_CHARS) return true
    if (depth > 0 && found(line)) return true
    const tokens = splitArgv(line.trim())
    return programPositions(tokens).some(({ at, end }) => programRuns(tokens, at, end, depth))
  }

  function programRuns(tokens: readonly string[], at: number, end: number, depth: number): boolean {
    const program = tokens[at]!
    const name = baseNameOf(program)
    const own = tokens.slice(at + 1, end)
    if (foundProgram(name, own) || found(/[\\/]/.test(program) ? [name, ...own].join(' ') : name)) return true
    // A whole command line in quotes, such as the argument of `cmd /c`.
    if (!INTERPRETER_BASENAMES.has(name)) return /\s/.test(program) && lineRuns(program, depth + 1)
    const closing = tokens.findIndex((token, place) => place > at && (token === ')' || token === '`'))
    const args = tokens.slice(at + 1, closing < 0 ? undefined : closing)
    if (args.length === 0) return true // interactive
    if (!SHELL_HOST_BASENAMES.has(name)) return !args.every((arg) => INFO_ONLY_ARG_RE.test(arg))
    const inner = handedLine(args)
    return inner !== '' && lineRuns(inner, depth + 1)
  }

  return lineRuns(command, 0)
}

/** What is left of a shell's arguments without its switches. */
const handedLine = (args: readonly string[]) => args.filter((arg) => !/^(?:-|\/\S*$)/.test(arg)).join(' ')

/** What a line hands to other shells, as lines of their own: in quotes its paths are not seen. */
export function nestedCommandLines(command: string, depth = 1): string[] {
  if (depth > INTERPRETER_MAX_DEPTH) return []
  const tokens = splitArgv(command.trim())
  return programPositions(tokens).flatMap(({ at, end }) => {
    const program = tokens[at]!
    const isShell = SHELL_HOST_BASENAMES.has(baseNameOf(program))
    const line = isShell ? handedLine(tokens.slice(at + 1, end)) : /\s/.test(program) ? program : ''
    return line ? [line, ...nestedCommandLines(line, depth + 1)] : []
  })
}

export interface FileTarget {
  path: string
  /** The folder is changed to. */
  isEntered?: true
  /** A link is itself meant, not what it leads to. */
  isReplaced?: true
}

const COPY_PROGRAMS: ReadonlySet<string> = new Set('cp install ln mv rsync'.split(' '))
const REMOVE_PROGRAMS: ReadonlySet<string> = new Set('mv rm rmdir unlink'.split(' '))
const FILE_PROGRAMS: ReadonlySet<string> = new Set('chmod chown mkdir shred tee touch truncate'.split(' '))

/** The files and folders that a line names as what it writes, in order. */
export function namedFileTargets(command: string): FileTarget[] {
  const targets: FileTarget[] = []
  const tokens = splitArgv(command.trim())
  for (const { at, end } of programPositions(tokens)) {
    const words: string[] = []
    for (let i = at; i < end; i++) {
      const [word = '', ...rest] = tokens[i]!.split(/>+\|?/)
      if (!rest.length) words.push(word)
      else if (!rest.at(-1)!.startsWith('&')) targets.push({ path: rest.at(-1) || tokens[++i] || '' })
    }
    const name = baseNameOf(words[0] ?? '')
    const paths = words.slice(1).filter((word) => !word.startsWith('-'))
    const last = COPY_PROGRAMS.has(name) ? paths.pop() : undefined
    if (/^(?:cd|chdir|pushd)$/.test(name)) targets.push({ path: paths[0] ?? '~', isEntered: true })
    else if (REMOVE_PROGRAMS.has(name)) for (const path of paths) targets.push({ path, isReplaced: true })
    else if (FILE_PROGRAMS.has(name) || (name === 'sed' && isWriter(name, words)))
      for (const path of paths) targets.push({ path })
    else if (name === 'dd') for (const path of paths) if (path.startsWith('of=')) targets.push({ path: path.slice(3) })
    if (last !== undefined) targets.push({ path: last })
  }
  return targets
}

/** Where each program stands, and where its own arguments end. */
function programPositions(tokens: readonly string[]): { at: number; end: number }[] {
  const positions: { at: number; end: number }[] = []
  for (let end = 0; end < tokens.length; end++) {
    const at = commandPosition(tokens, end, baseNameOf)
    end = at
    while (end < tokens.length && !SHELL_SEPARATOR_TOKENS.has(tokens[end]!)) end++
    if (end > at) positions.push({ at, end })
  }
  return positions
}

/** Words without their quotes, and the separators between them, which need no blanks around them. */
function splitArgv(line: string): string[] {
  const tokens: string[] = []
  const unpaired = new Set<string>()
  let word: string | null = null
  const pieces = /&&|\|\||[;|&()`\n]|["']|[^\S\n]+|(?:>&|[^\s;&|()`"'])+/g
  for (let found = pieces.exec(line); found; found = pieces.exec(line)) {
    const [piece] = found
    if ((piece === '"' || piece === "'") && !unpaired.has(piece)) {
      const open = found.index
      const close = piece === '"' ? closingQuote(line, open) : line.indexOf(piece, open + 1)
      if (close >= 0) {
        const run = line.slice(open + 1, close)
        word = (word ?? '') + (piece === '"' ? run.replaceAll('\\"', '"') : run)
        pieces.lastIndex = close + 1
        continue
      }
      unpaired.add(piece)
    }
    const separator = SHELL_SEPARATOR_TOKENS.has(piece)
    if (!separator && !/^\s/.test(piece)) {
      word = (word ?? '') + piece
      continue
    }
    if (word !== null) tokens.push(word)
    word = null
    if (separator) tokens.push(piece)
  }
  if (word !== null) tokens.push(word)
  return tokens
}

function baseNameOf(token: string): string {
  let name = token.slice(Math.max(token.lastIndexOf('/'), token.lastIndexOf('\\')) + 1).toLowerCase()
  if (name.endsWith('.exe')) name = name.slice(0, -4)
  return /\.(?:cmd|bat|ps1)$/.test(name) ? name.slice(0, -4) : name
}
