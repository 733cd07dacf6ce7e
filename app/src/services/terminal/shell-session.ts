// An interactive shell on this machine for the terminal pane. It talks over pipes: no terminal device is involved.

import { existsSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, resolve, win32 } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { createOutputStreamDecoder } from '../commands/console-decoding.ts'
import { terminateTree } from '../commands/process-handles.ts'
import { startOnPipes } from '../commands/real-pipes.ts'
import { attachExecSettlement } from '../commands/shell-runner.ts'
import { bindLibrary, lazily } from '../shell/windows/native.ts'

/** A shell as the terminal pool knows it, on this machine or on an SSH host. */
export interface TerminalHandle {
  /** Answers how the text shows, unless the shell itself shows what is typed. */
  write(text: string): string | undefined
  /** A promise settles once the processes have gone. */
  kill(): void | Promise<void>
  /** Whether a program runs in it, where that can be told. */
  isBusy?(): boolean
  shell?: string
  cwd?: string
  pid?: number
  remote?: boolean
}

export interface TerminalSessionOptions {
  cwd?: string | null
  onData: (text: string) => void
  /** Null when a signal ended the shell. */
  onExit: (code: number | null) => void
}

/** What bash says when it starts on pipes. It looks like a failure, and nobody can mend it. */
const NO_TERMINAL_RE = /^bash: (?:cannot set terminal process group .*|no job control in this shell)\n/gm

const ARGS_BY_SHELL: Record<string, string[]> = {
  // The pane shows what is typed; bash's own line editor would show it a second time.
  bash: ['--noediting', '-i'],
  // On a pipe it would wait for the end of all input before it runs the first line.
  fish: ['-i', '-c', 'while fish_prompt; or true; and read -l zolvar_line; eval $zolvar_line; end'],
}

const isWindows = process.platform === 'win32'

export function createTerminalSession({ cwd: wanted, onData, onExit }: TerminalSessionOptions): TerminalHandle {
  const requested = wanted?.trim() ? resolve(wanted.trim()) : null
  const cwd = [requested, homedir(), process.cwd()].find(isDirectory) ?? homedir()
  const { shell, args } = findShell()
  // In a session of its own the shell can't reach for the terminal that the application was started from, and what it
  // starts ends with it.
  const { child, stdin, out, err, life } = startOnPipes(shell, args, {
    cwd,
    env: shellEnvironment(),
    detached: !isWindows,
    windowsHide: true,
    hasInput: true,
  })
  const editLine = createLineEditor(isWindows ? '\r\n' : '\n')
  let ended = false
  const send = (text: string) => {
    if (text && !ended) onData(text)
  }
  const end = (code: number | null) => {
    ended = true
    onExit(code)
  }
  stdin?.on('error', () => {}) // the end of the shell is reported by itself

  // The caller needs the handle before the first text comes; until it is listened to, output waits in the pipes.
  setImmediate(() => {
    if (requested && requested !== cwd) send(`[工作目录不可用，已改用] ${cwd}\r\n`)
    for (const stream of [out, err]) {
      const decode = isWindows ? createOutputStreamDecoder() : createUtf8StreamDecoder()
      stream.on('data', (chunk: Buffer) => send(decode(chunk).replace(NO_TERMINAL_RE, '')))
    }
  })
  attachExecSettlement({ life }).then(
    ({ code }) => end(code),
    (error: Error) => {
      send(`\r\n[终端启动失败] ${error.message}\r\n`)
      end(1)
    },
  )

  return {
    write(text) {
      const { finished, echo } = editLine(text)
      if (finished && stdin?.writable) stdin.write(isWindows ? inConsoleCodePage(finished) : finished)
      return echo
    },
    async kill() {
      stdin?.end() // lets it save its history; an interactive shell ignores the first signal
      // Windows lets programs outlive the console that they were started from.
      if (isWindows) child.kill()
      else await terminateTree(child.pid, { child })
    },
    isBusy: () => !ended && hasChildren(child.pid),
    pid: child.pid,
    shell,
    cwd,
  }
}

/**
 * What a terminal device would do: it shows what is typed, and holds a line back until it ends, so that the erase key
 * can act on it. That key takes back only what was typed, not the prompt.
 */
function createLineEditor(lineEnd: string) {
  let line: string[] = []
  return (typed: string) => {
    let [finished, echo] = ['', '']
    for (const character of typed.replace(/\r\n?/g, '\n')) {
      if (character === '\x7f') echo += '\b \b'.repeat(line.pop()?.length ?? 0)
      else if (character !== '\n') {
        line.push(character)
        echo += character
      } else {
        finished += line.join('') + lineEnd
        echo += '\r\n'
        line = []
      }
    }
    return { finished, echo }
  }
}

const CP_OEMCP = 1
const kernel32 = lazily(() =>
  bindLibrary<{
    WideCharToMultiByte(
      codePage: number,
      flags: 0,
      text: string,
      units: number,
      bytes: Buffer,
      size: number,
      substitute: null,
      substituted: null,
    ): number
  }>('kernel32.dll', { WideCharToMultiByte: 'int $(uint32, uint32, str16, int, void*, int, void*, void*)' }),
)

/** What cmd.exe takes its input for. */
function inConsoleCodePage(text: string): Buffer {
  const bytes = Buffer.alloc(text.length * 3)
  const size = kernel32().WideCharToMultiByte(CP_OEMCP, 0, text, text.length, bytes, bytes.length, null, null)
  return bytes.subarray(0, size)
}

function createUtf8StreamDecoder(): (chunk: Uint8Array) => string {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  return (chunk) => decoder.decode(chunk, { stream: true })
}

/** Only Linux tells without a search through all processes. */
function hasChildren(pid: number | undefined): boolean {
  try {
    return readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8') !== ''
  } catch {
    return false
  }
}

function isDirectory(path: string | null): path is string {
  try {
    return !!path && statSync(path).isDirectory()
  } catch {
    return false
  }
}

const windowsRoot = () => process.env['SystemRoot'] || process.env['WINDIR'] || 'C:\\Windows'

function findShell(): { shell: string; args: string[] } {
  if (!isWindows) {
    const shell = process.env['SHELL'] || '/bin/bash'
    if (!existsSync(shell)) throw codedError('ENOENT', `Shell 不存在: ${shell}`)
    return { shell, args: ARGS_BY_SHELL[basename(shell)] ?? ['-i'] }
  }
  const candidates = [
    process.env['COMSPEC'],
    win32.join(windowsRoot(), 'System32', 'cmd.exe'),
    win32.join(windowsRoot(), 'Sysnative', 'cmd.exe'),
    'C:\\Windows\\System32\\cmd.exe',
  ]
  return { shell: candidates.find((path) => path && existsSync(path)) ?? 'cmd.exe', args: [] }
}

/** Windows programs fail in odd ways without these. */
function shellEnvironment(): NodeJS.ProcessEnv {
  const env = { ...process.env }
  if (!isWindows) return env
  const system32 = win32.join(windowsRoot(), 'System32')
  const find = (name: string) => Object.keys(env).find((key) => key.toLowerCase() === name)
  for (const [name, value] of Object.entries({
    SystemRoot: windowsRoot(),
    WINDIR: windowsRoot(),
    COMSPEC: win32.join(system32, 'cmd.exe'),
  }))
    env[find(name.toLowerCase()) ?? name] ||= value
  const pathKey = find('path') ?? 'Path'
  const path = env[pathKey] ?? ''
  if (!/system32/i.test(path)) env[pathKey] = path ? `${system32};${path}` : system32
  return env
}
