// The PATH and the proxy of the user's terminals, for a program that a menu has started: nvm and its like add to PATH in
// start files that only an interactive shell reads.
import { fieldsOf, textOf } from '../foundation/base/unknown-value.ts'
import { fromEnvironment, takeTerminalProxy } from '../foundation/net/proxy.ts'
import { execFileText } from '../services/commands/exec-file-text.ts'

const WAIT_MS = 10_000

/** All stays where the shell refuses. */
export async function takeTerminalVariables() {
  const { SHELL, HOME } = process.env
  if (!SHELL || !HOME) return
  const asked = execFileText(SHELL, ['-i', '-l', '-c', 'printenv; printenv HOME PATH'], { timeout: WAIT_MS })
  // A daemon that it has started may hold its output open for good.
  const output = await asked.catch((error) => textOf(fieldsOf(error).stdout))
  const lines = output.split('\n') // start files print lines of their own
  const path = lines[lines.lastIndexOf(HOME) + 1]
  if (!lines.includes(HOME) || !path) return
  process.env.PATH = path
  const proxy = [...output.matchAll(/^((?:https?|no)_proxy)=(.+)$/gim)].map(([, name, value]) => [name, value])
  if (proxy.length && !fromEnvironment()) takeTerminalProxy(Object.fromEntries(proxy))
}
