// The entry of the agent daemon on an SSH host: `--socket <path> [--workspace <path>]`.
import { resolve } from 'node:path'
import { codeOf, messageOf, stackOf } from '../../../foundation/base/unknown-value.ts'
import { MinimalRemoteGatewayHost } from './minimal-gateway-host.ts'

const PREFIX = '[zolvar-remote-agent]'
/**
 * Three folders above this one: from /x/src/services/remote/daemon it is /x/src.
 */
const PACK_ROOT = resolve(import.meta.dirname, '../../..')

/** Whoever read the daemon's output has gone. */
const isBenignProcessError = (error: unknown) => ['EPIPE', 'ECONNRESET', 'ERR_STREAM_DESTROYED'].includes(codeOf(error))
const report = (kind: string, text: string) => void process.stderr.write(`${PREFIX} ${kind}: ${text}\n`)

function guardProcess() {
  process.stdout.on('error', (error) => isBenignProcessError(error) || report('stream error', stackOf(error)))
  process.stderr.on('error', () => {}) // on a full disk each report would cause the next
  // An error other than a lost reader ends the process with code 1, because Node's state after it
  // cannot be relied on.
  process.on('uncaughtException', (error) => {
    if (isBenignProcessError(error)) return report('ignored stream error', messageOf(error))
    report('uncaught', stackOf(error))
    process.exit(1)
  })
  // Unlike an uncaught exception, a rejection is reported and the daemon runs on; without a
  // handler Node would end it.
  process.on('unhandledRejection', (error) =>
    isBenignProcessError(error) ? report('ignored rejection', messageOf(error)) : report('rejection', stackOf(error)),
  )
}

function readOptions(args: string[]) {
  const options = new Map<string, string>()
  for (let at = 0; at < args.length; at++) {
    // Unknown names and names without a value are passed over. With x --socket /a.sock, x is
    // skipped, then the pair is stored and the index steps over the value. A repeated option keeps
    // its last value.
    const [name = '', value] = args.slice(at)
    if (!value || !['--socket', '--workspace'].includes(name)) continue
    options.set(name, value)
    at++
  }
  return { socketPath: options.get('--socket'), workspaceRoot: options.get('--workspace') }
}

guardProcess()
const { socketPath, workspaceRoot } = readOptions(process.argv.slice(2))
if (!socketPath) {
  console.error('usage: node run-cli.ts --socket /home/<user>/.zolvar/remote-agent/run/<name>.sock [--workspace /path]')
  process.exit(1)
}

const log = (line: string) => void process.stdout.write(`${PREFIX} ${line}\n`)
const host = new MinimalRemoteGatewayHost({ socketPath, workspaceRoot, packRoot: PACK_ROOT, log })
// Set before start(), so that a signal during the start cleans up too. stop() is synchronous, so
// the exit can follow directly.
for (const signal of ['SIGINT', 'SIGTERM'])
  process.on(signal, () => {
    host.stop()
    process.exit(0)
  })
await host.start()
