// How a program and its arguments become the one line of text that Windows starts it with.
import { delimiter, resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isFile } from '../../foundation/base/is-file.ts'

const CMD_UNSAFE_RE = /[\s"&|<>^()%]/
const ENDINGS = ['.com', '.exe', '.bat', '.cmd']

export const isBatchFile = (file: string) => /\.(?:cmd|bat)$/i.test(file)

/** The file that a name stands for, looked for on the path, and first in `cwd` where that is given. */
export function findProgram(name: string, { cwd, env = process.env }: { cwd?: string; env?: NodeJS.ProcessEnv } = {}) {
  // Only the process's own variables ignore the case of their names; a copy of them does not.
  const path = Object.entries(env).findLast(([variable]) => variable.toUpperCase() === 'PATH')?.[1] ?? ''
  const folders = /[\\/]/.test(name) ? [cwd ?? '.'] : [cwd ?? '', ...path.replaceAll('"', '').split(delimiter)]
  const hasEnding = ENDINGS.some((ending) => name.toLowerCase().endsWith(ending))
  const names = hasEnding ? [name] : ENDINGS.map((ending) => name + ending)
  return folders
    .filter(Boolean)
    .flatMap((folder) => names.map((file) => resolve(folder, file)))
    .find(isFile)
}

/** Windows finds programs by their bare names, but no batch files, and only cmd.exe can start those. */
export function batchFileOf(...lookup: Parameters<typeof findProgram>): string | undefined {
  const file = findProgram(...lookup)
  return file && isBatchFile(file) ? file : undefined
}

/** For a program that is started without a shell. */
export function programLine(words: readonly string[]): string {
  const quoted = (word: string) => `"${word.replace(/(\\*)("|$)/g, '$1$1$2').replaceAll('"', '\\"')}"`
  return words.map((word, at) => (at > 0 && /^[^\s"]+$/.test(word) ? word : quoted(word))).join(' ')
}

/** For `cmd.exe /d /s /c`: every argument reaches the program whole. */
export function buildCmdLine(command: string, args: readonly string[]): string {
  // Variables are expanded inside quotes too, so a percent sign steps out of them to be escaped.
  const quoted = (arg: string) =>
    `"${arg
      .replace(/(\\*)("|%|$)/g, '$1$1$2')
      .replaceAll('"', '""')
      .replaceAll('%', '"^%"')}"`
  return [command, ...args.map((arg) => (arg && !CMD_UNSAFE_RE.test(arg) ? arg : quoted(arg)))].join(' ')
}

/** It drops what follows the first line, and ends with 0: tests in the second one would count as passed. */
export function assertCmdRunsAll(line: string) {
  if (!/[\r\n]/.test(line.trimEnd())) return
  throw codedError('SHELL_MULTILINE', 'Windows 的 cmd.exe 只执行第一行，所以整条命令都没有执行', {
    retryable: false,
    suggestedFix: '用 && 把命令连成一行；多行的提交说明用多个 -m；其余的写成脚本文件再运行。',
  })
}

export const commandInterpreter = () => process.env['ComSpec'] || 'cmd.exe'

/** To be passed as they stand: quoting by the runtime escapes quotes with backslashes, which cmd.exe doesn't understand. */
export const cmdArguments = (line: string) => ['/d', '/s', '/c', `"${line}"`]

/** A text that PowerShell takes as it is. It ends a text at the typographic quotes too. */
export const psSingleQuote = (text: string) => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`
