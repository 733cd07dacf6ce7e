// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { readLoginForm } from '../../../src/renderer/workspace/ssh/saved-login.ts'
import { resolveConnectPayload } from '../../../src/services/ssh/connect-payload.ts'
import { parseSshConfigText, type SshConfigBlock } from '../../../src/services/ssh/ssh-config.ts'

const sshConfigBlocks = parseSshConfigText('Host box\n  User ann\n  IdentityFile /keys/box') as SshConfigBlock[]

test.each([
  ['a passphrase alone opens the configured key', { passphrase: 'sesame' }, ['key', '/keys/box', 'sesame', '']],
  ['a chosen key', { 'key-path': '/k', passphrase: 'sesame' }, ['key', '/k', 'sesame', '']],
  ['a password goes first', { password: 'pw', passphrase: 'sesame' }, ['password', '', '', 'pw']],
  ['nothing typed', {}, ['agent,key', '/keys/box', '', '']],
])('%s', (_what, typed, expected) => {
  // The dialog's real markup is loaded anew for each case, so the reader meets the ids the program
  // uses and no value is left from the case before.
  document.body.innerHTML = readFileSync(join(APP_ROOT, 'src/renderer/workspace/ssh/ssh-dialogs.html'), 'utf8')
  // The keys are the ends of field ids: 'key-path' fills #ssh-key-path.
  for (const [field, value] of Object.entries({ host: 'box', ...typed }))
    document.querySelector<HTMLInputElement>(`#ssh-${field}`)!.value = value
  // An agent socket is offered in all four cases, yet 'agent' is among the methods only when
  // nothing was typed. A typed secret or key path narrows the login to the method it belongs to.
  const payload = resolveConnectPayload(readLoginForm(), { sshConfigBlocks, agentSocket: '/run/agent' })
  const { methods, privateKeyPath, passphrase, password } = payload
  expect([String(methods), privateKeyPath, passphrase, password]).toEqual(expected)
})
