/*
 * Logs in and checks which methods the client offers, in which order, and how a failure is named.
 * Key files and agents are tried against an SSH server started by the fixture. The finer cases
 * talk to a small server whose answers come from a Rule, and which records the requested methods
 * in `seen` for comparison. Some rules remember earlier steps, so each login needs a fresh one.
 * The last two tests need no server at all.
 */
import { appendFileSync, copyFileSync, mkdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AuthContext, KeyboardAuthContext } from 'ssh2'
import { expect, onTestFinished, test } from 'vitest'
import { detectAgentSocket, hopSpec, WINDOWS_OPENSSH_AGENT_PIPE } from '../../../src/services/ssh/ssh-auth.ts'
import { createSshSessionManager, type SshConnectRequest } from '../../../src/services/ssh/ssh-session-manager.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { startAgent } from '../../fixtures/ssh/ssh-agent.ts'
import { connectTrusting, failureOf, startSshServer, testSsh, writeKeyPair } from '../../fixtures/ssh/ssh-server.ts'
import { type Rule, startStrictServer } from '../../fixtures/ssh/strict-server.ts'

/**
 * A manager of its own for each login lets several run side by side.
 */
async function connect(request: SshConnectRequest) {
  const manager = createSshSessionManager()
  onTestFinished(() => manager.disconnect())
  return connectTrusting(manager.connect, request)
}

testSsh('keys, encrypted keys and an agent open the door, and a dead agent does not keep it shut', async () => {
  await using server = await startSshServer()
  const { login, dir } = server
  const encrypted = writeKeyPair(join(dir, 'encrypted'), 'open sesame')
  // The server now accepts two keys, that of the login and the encrypted one. `strange` is never
  // added, so it is refused.
  appendFileSync(server.authorizedKeys, readFileSync(`${encrypted}.pub`))
  const strange = writeKeyPair(join(dir, 'strange'))
  const agentSocket = await startAgent(dir, login.privateKeyPath)
  const deadAgent = join(dir, 'nobody')

  // Each login has its obstacle: a refused key and a missing file before the right key, a
  // passphrase, an agent as the only method, and a dead agent before a key file.
  await Promise.all([
    connect({ ...login, privateKeyPath: strange, identityFiles: [join(dir, 'missing'), login.privateKeyPath] }),
    connect({ ...login, privateKeyPath: encrypted, passphrase: 'open sesame' }),
    connect({ ...login, authType: 'agent', agentSocket }),
    connect({ ...login, methods: ['agent', 'key'], agentSocket: deadAgent }),
  ])

  // No passphrase is given, so the named key cannot be opened and the login has to go on to the
  // agent, which holds an accepted key.
  const named = { ...login, privateKeyPath: encrypted, methods: ['key', 'agent'] as const }
  await connect({ ...named, agentSocket })
  // From here on homedir() points into a temporary folder. The key copied there opens the login
  // that names none and gives the hop its `key` method.
  mkdirSync(join(tempHome(), '.ssh'))
  copyFileSync(login.privateKeyPath, join(homedir(), '.ssh/id_ed25519'))
  const hop = { host: server.host, hostname: '', port: login.port, username: login.username, identityFiles: [] }
  expect(hopSpec(hop, '')).toMatchObject({ methods: ['key'] })
  await connect({ ...login, privateKeyPath: '' })
  // The home folder still holds an accepted key under a usual name. That these logins fail shows
  // that a named key is not followed by the usual ones.
  const failures = await Promise.all([
    failureOf(connect({ ...login, privateKeyPath: encrypted, passphrase: 'guessed wrong' })),
    failureOf(connect({ ...login, privateKeyPath: encrypted, identityFiles: [strange] })),
    failureOf(connect({ ...login, privateKeyPath: strange })),
    failureOf(connect({ ...login, authType: 'agent', agentSocket: deadAgent })),
  ])
  expect(failures).toMatchObject([
    { code: 'INVALID_SSH', message: expect.stringContaining(`打不开私钥文件 ${encrypted}`) },
    { message: expect.stringContaining(`连接。打不开私钥文件 ${encrypted}`) },
    { message: 'SSH 登录被服务器拒绝，请检查用户名、密码或私钥，然后手动连接' },
    { code: 'SSH_AGENT_UNAVAILABLE' },
  ])
  expect(JSON.stringify(failures)).not.toContain('guessed wrong')
})

testSsh('a server that hangs up after two keys is shown those that are meant for it', async () => {
  await using server = await startSshServer({ config: ['MaxAuthTries 2'] })
  const { login, dir } = server
  const others = ['a', 'b', 'c'].map((name) => writeKeyPair(join(dir, name)))
  // The accepted key is the agent's fourth, and the server gives up after two failures. The client
  // must use identityFiles to pick it out instead of offering the keys in turn.
  const agentSocket = await startAgent(dir, ...others, login.privateKeyPath)
  // This agent holds only the other three, so offering them first would end the login before the
  // key file gets its turn.
  const crowded = await startAgent(tempDir(), ...others)
  const named = { ...login, privateKeyPath: '', identityFiles: [login.privateKeyPath] }
  await Promise.all([
    connect({ ...named, methods: ['agent'], agentSocket }),
    connect({ ...named, methods: ['agent', 'key'], agentSocket: crowded }), // the agent doesn't hold it
  ])
})

// ---- Servers with rules of their own ------------------------------------------------------------------------------

const accepts = (context: AuthContext, password = 'pä ss ') =>
  context.method === 'publickey' || (context.method === 'password' && context.password === password)

/** Each list is a round of its own. A password is never enough. */
const asks =
  (...rounds: { prompt: string; echo: boolean }[][]): Rule =>
  (context) => {
    const refuse = () => context.reject(['keyboard-interactive', 'password'])
    if (context.method !== 'keyboard-interactive') return refuse()
    // Takes the first round and leaves the rest. A right answer asks the next one, and with none
    // left the login is accepted. Only the first answer of a round is compared.
    function ask([prompts, ...later]: typeof rounds) {
      if (!prompts) return context.accept()
      const check = ([answer]: string[]) => (answer === 'pä ss ' ? ask(later) : refuse())
      ;(context as KeyboardAuthContext).prompt(prompts, 'Login', check)
    }
    ask(rounds)
  }

/**
 * A refusal lists just this method, and that is how the client learns not to offer its keys.
 */
const oneMethod =
  (method: 'password'): Rule =>
  (context) =>
    context.method === method && accepts(context) ? context.accept() : context.reject([method])

/** A key and then a password, as servers with two factors want it. */
function keyThenPassword(): Rule {
  let keyDone = false
  return (context) => {
    if (context.method === 'publickey' && !keyDone) {
      if (!context.signature) return context.accept() // it only asks whether the key is known
      keyDone = true
      // The second argument marks a partial success: the key was right, but a password must
      // follow. With the unsigned question before it, the server sees `publickey` twice.
      return context.reject(['password'], true)
    }
    if (keyDone && context.method === 'password' && accepts(context)) return context.accept()
    context.reject([keyDone ? 'password' : 'publickey'])
  }
}

const hidden = { prompt: 'Password: ', echo: false }
const code = { prompt: 'Verification code: ', echo: true }
/**
 * Neither the hidden echo nor the word `password` makes this a question for the password.
 */
const hiddenCode = { prompt: "One-time password (OATH) for `ann': ", echo: false }

/** As some bastions want it. */
function passwordThenCode(): Rule {
  let passwordDone = false
  return (context, client) => {
    if (passwordDone) return asks([code])(context, client)
    // Set before the refusal below, which depends on it. A first keyboard-interactive is refused
    // with both methods listed; the right password is a partial success that leaves only
    // keyboard-interactive, and the next attempt gets the question for the code.
    passwordDone = context.method === 'password' && accepts(context)
    context.reject(['keyboard-interactive', ...(passwordDone ? [] : ['password' as const])], passwordDone)
  }
}

/**
 * `none` is the request by which a client asks for the methods. Whatever follows ends the
 * connection without an answer, which must still count as a refusal.
 */
const hangsUp: Rule = (context, client) => {
  if (context.method === 'none') context.reject(['password'])
  else client.end()
}

/**
 * Prompts are reported with blanks and line breaks folded: 'Verification code: ' becomes
 * 'Verification code:'.
 */
const needsPerson = (...prompts: string[]) => ({ code: 'SSH_NEEDS_INTERACTIVE_PROMPT', prompts })
// Rules come as functions that build them, so no case inherits a remembered step. `offered` leaves
// out the opening `none`, and a null failure means that the login works. The password answers one
// question at most: `First Factor` gets it, while `Second Factor`, hidden as well, is left to a
// person.
for (const [why, rule, offered, failure] of [
  ['a server that takes passwords never sees the keys', () => oneMethod('password'), ['password'], null],
  ['a hidden question is one for the password', () => asks([hidden]), ['keyboard-interactive'], null],
  ['a code needs a person', () => asks([code]), ['keyboard-interactive'], needsPerson('Verification code:')],
  [
    'a hidden code too',
    () => asks([hiddenCode]),
    ['keyboard-interactive'],
    needsPerson("One-time password (OATH) for `ann':"),
  ],
  [
    'and one that is explained on lines of its own',
    () => asks([{ prompt: 'Login for ann\n\n 1. Push to phone\n\nPasscode or option (1-1): ', echo: true }]),
    ['keyboard-interactive'],
    needsPerson('Login for ann 1. Push to phone Passcode or option (1-1):'),
  ],
  [
    'and one in Chinese',
    () => asks([{ prompt: '短信校验码：', echo: false }]),
    ['keyboard-interactive'],
    needsPerson('短信校验码：'),
  ],
  [
    'a name is no code',
    () => asks([{ prompt: 'Password for ann@code.example:', echo: false }]),
    ['keyboard-interactive'],
    null,
  ],
  [
    'a second question after the password needs a person',
    () => asks([{ prompt: 'First Factor: ', echo: false }], [{ prompt: 'Second Factor: ', echo: false }]),
    ['keyboard-interactive'],
    needsPerson('Second Factor:'),
  ],
  [
    'two questions need a person',
    () => asks([hidden, code]),
    ['keyboard-interactive'],
    needsPerson('Password:', 'Verification code:'),
  ],
  [
    'what was refused before the password may be what follows it',
    passwordThenCode,
    ['keyboard-interactive', 'password', 'keyboard-interactive'],
    needsPerson('Verification code:'),
  ],
  ['a server that hangs up has refused the password', () => hangsUp, ['password'], { code: 'SSH_LOGIN_REFUSED' }],
  ['a key and then a password', keyThenPassword, ['publickey', 'publickey', 'password'], null],
] as const)
  test(`offering methods: ${why}`, async () => {
    const { seen, port } = await startStrictServer(rule())
    const privateKeyPath = writeKeyPair(join(tempDir(), 'key'))
    const outcome = connect({
      host: '127.0.0.1',
      port,
      username: 'ann',
      methods: ['key', 'password'],
      privateKeyPath,
      password: 'pä ss ',
    })
    if (failure) expect(await failureOf(outcome)).toMatchObject(failure)
    else await outcome
    expect(seen).toEqual(['none', ...offered])
  })

// The server refuses whatever is answered to its question. For OpenSSH the list ends there; for
// mod_sftp `password` follows with the same secret and is accepted.
test.each([
  ['OpenSSH_9.6p1', ['keyboard-interactive'], { code: 'SSH_LOGIN_REFUSED' }],
  ['mod_sftp', ['keyboard-interactive', 'password'], null], // it may have accounts of its own
])('a refused answer is sent again as the password, but not to OpenSSH: %s', async (ident, offered, failure) => {
  const rule: Rule = (context) => {
    const refuse = () => context.reject(['keyboard-interactive', 'password'])
    if (context.method === 'keyboard-interactive') (context as KeyboardAuthContext).prompt([hidden], 'Login', refuse)
    else if (accepts(context)) context.accept()
    else refuse()
  }
  const { seen, port } = await startStrictServer(rule, ident)
  const login = { host: '127.0.0.1', port, username: 'ann', password: 'pä ss ' }
  expect(await failureOf(connect(login))).toEqual(failure && expect.objectContaining(failure))
  expect(seen).toEqual(['none', ...offered])
})

test('what the server wants beside an accepted key is named, unless it was given and refused', async () => {
  const privateKeyPath = writeKeyPair(join(tempDir(), 'key'))
  // Both times the key is accepted and a password is wanted. With an empty one the message names
  // the method; a wrong one was sent and refused, so the message is the plain refusal.
  for (const [password, message] of [
    ['', '服务器要求以 password 方式登录'],
    ['wrong', 'SSH 登录被服务器拒绝'],
  ] as const) {
    const { port } = await startStrictServer(keyThenPassword())
    const methods = ['key', 'password'] as const
    const outcome = connect({ host: '127.0.0.1', port, username: 'ann', methods, privateKeyPath, password })
    expect(await failureOf(outcome)).toMatchObject({ message: expect.stringContaining(message) })
  }
})

testSsh('offering methods: a key of the agent and then a password', async () => {
  const { port } = await startStrictServer(keyThenPassword())
  const dir = tempDir()
  const agentSocket = await startAgent(dir, writeKeyPair(join(dir, 'key')))
  const endpoint = { host: '127.0.0.1', port, username: 'ann' }
  await connect({ ...endpoint, methods: ['agent', 'password'], agentSocket, password: 'pä ss ' })
})

test('nothing to offer fails before anything is sent', async () => {
  // No usual key may supply a method here.
  tempHome()
  const dir = tempDir()
  const { connect } = createSshSessionManager()
  // Names under `.invalid` never resolve, so an attempt to connect would give another error than
  // these codes. A missing key file fails the login even with a password at hand. `/dev/zero`
  // never ends, so reading it as a key to its end would never return.
  for (const [request, code] of [
    [{ methods: ['password'] }, 'SSH_NO_AUTH_METHOD'],
    [{ methods: ['key', 'password'], password: 'known', privateKeyPath: join(dir, 'missing') }, 'INVALID_SSH'],
    [{ methods: ['key'], privateKeyPath: '/dev/zero' }, 'INVALID_SSH'],
    [{ username: '' }, 'INVALID_SSH'],
    [{ jumps: [{ host: 'bastion', hostname: '', port: 22, username: 'ann', identityFiles: [] }] }, 'SSH_JUMP_NO_AUTH'],
  ] as [SshConnectRequest, string][])
    expect(await failureOf(connect({ host: 'nowhere.invalid', username: 'ann', ...request }))).toMatchObject({ code })
})

test('detectAgentSocket: the environment names it, or Windows has a pipe for it', () => {
  // The check for existence is passed in, so the Windows pipe can be tested on any system. A blank
  // variable counts as unset.
  const found = (env: NodeJS.ProcessEnv, platform: NodeJS.Platform, exists = true) =>
    detectAgentSocket(env, platform, () => exists)
  expect(found({ SSH_AUTH_SOCK: ' /run/agent ' }, 'linux')).toBe('/run/agent')
  expect(found({ SSH_AUTH_SOCK: '  ' }, 'linux')).toBe('')
  expect(found({}, 'win32')).toBe(WINDOWS_OPENSSH_AGENT_PIPE)
  expect(found({}, 'win32', false)).toBe('')
})
