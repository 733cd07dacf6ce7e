// The entry of the headless program: reads the command line, runs one command and maps its outcome to an exit code.

import { resolve } from 'node:path'
import { APP_VERSION } from '../foundation/base/app-version.ts'
import { takeLauncherNotes } from '../foundation/base/ending-signals.ts'
import { codeOf, messageOf } from '../foundation/base/unknown-value.ts'
import type { CoreChild } from '../foundation/core-client/core-process.ts'
import { generateKeyFile } from '../foundation/home/secret-storage.ts'
import { parseCliArgs, USAGE } from './cli-args.ts'
import { EXIT_CONFIG, EXIT_FAILED, EXIT_OK, SERVICE_COMMANDS } from './commands.ts'
import { createLogger } from './log.ts'
import { logStream, reportFailure, reserveStdout, stdout, stdoutFailure } from './output.ts'

export { createTerminalSink, ensureSession } from './commands.ts'
export { EXIT_CONFIG, EXIT_FAILED, EXIT_OK }

const CONFIG_CODES: ReadonlySet<unknown> = new Set([
  'CORE_UNAVAILABLE',
  'NO_API_KEY',
  'NO_MODEL',
  'GATEWAY_UNAVAILABLE',
])
/** A pipe needs a moment to take what was written last. */
const DRAIN_MS = 10

function generateKey(out: string): number {
  const file = resolve(generateKeyFile(out))
  stdout.write(`已生成凭据密钥：${file}（权限 0600）\n把它的路径写进服务环境：ZOLVAR_SECRET_KEY_FILE=${file}\n`)
  return EXIT_OK
}

/** Completes with the exit code. */
export async function main(argv: readonly string[], coreChild?: CoreChild | null): Promise<number> {
  const parsed = parseCliArgs(argv)
  if (!parsed.ok) {
    process.stderr.write(`${parsed.error}\n\n${USAGE}`)
    return EXIT_FAILED
  }
  if (!parsed.opts) {
    stdout.write('version' in parsed ? `zolvar-headless ${APP_VERSION}\n` : USAGE)
    return EXIT_OK
  }
  const { opts } = parsed
  if (opts.command === 'gen-key') return generateKey(opts.out)
  const log = createLogger({ level: opts.logLevel, stream: logStream })
  try {
    return await SERVICE_COMMANDS[opts.command]({ ...opts, coreChild }, log)
  } catch (error) {
    reportFailure(error, log)
    return CONFIG_CODES.has(codeOf(error)) ? EXIT_CONFIG : EXIT_FAILED
  }
}

/** Runs the command as this process's one task, and ends the process. */
export async function start(argv: readonly string[], coreChild?: CoreChild | null) {
  reserveStdout()
  process.stderr.on('error', () => {}) // nobody reads the log any more
  takeLauncherNotes()
  try {
    const code = await main(argv, coreChild)
    process.exitCode = code
    setTimeout(() => {
      const failure = stdoutFailure()
      if (failure) process.stderr.write(`[zolvar-headless] 结果写不出去：${failure.message}\n`)
      process.exit(failure ? code || EXIT_FAILED : code)
    }, DRAIN_MS)
  } catch (error) {
    process.stderr.write(`[zolvar-headless] 启动失败：${messageOf(error)}\n`)
    process.exit(EXIT_FAILED)
  }
}

if (import.meta.main) void start(process.argv.slice(2))
