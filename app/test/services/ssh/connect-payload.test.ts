/*
 * Feeds a connect intent, parsed ssh config blocks, saved logins and an agent socket into the
 * resolver and compares the payload that comes out: address, port, user, jump hosts and the order
 * of login methods. The table tries single choices against one shared config; the tests after it
 * cover the usual key files, the errors for missing input, and reconnecting with its log line. The
 * home folder is replaced first, since key files found there change the methods.
 */
import { expect, test, vi } from 'vitest'
import {
  type ConnectPayloadDeps,
  resolveConnectPayload,
  resolveReconnectPayload,
  type SshConnectIntent,
} from '../../../src/services/ssh/connect-payload.ts'
import { parseSshConfigText, type SshConfigBlock } from '../../../src/services/ssh/ssh-config.ts'
import { tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

/**
 * `web` changes port and user, and its `ProxyCommand none` must raise no warning. `behind` has
 * both ProxyJump and ProxyCommand: the jump wins, again without a warning, while `proxied` has the
 * command alone and gets one. `bastion` has no block, so its name serves as its address.
 */
const sshConfigBlocks = parseSshConfigText(`
Host web
  HostName 10.0.0.5
  User deploy
  Port 2200
  IdentityFile /keys/id_web
  ProxyCommand none
Host behind
  User ops
  ProxyJump jumpuser@bastion:2022,inner
  ProxyCommand nc %h %p
Host inner
  HostName 10.1.1.1
  IdentityFile /keys/inner
Host proxied
  ProxyCommand nc %h %p`) as SshConfigBlock[]

type Saved = NonNullable<ConnectPayloadDeps['credentialsStore']>
const noSecrets = { authType: 'password' as const, password: '', privateKeyPath: '', passphrase: '' }
/**
 * Rows are keyed by host and port, such as `db:22`. The first lookup needs a user name and hands
 * it back; the second needs none and answers `alice`, which shows that the user came from the
 * store.
 */
const savedFor = (rows: Record<string, object>): Saved => ({
  loadConnectSecrets: (host, port, username) =>
    username && rows[`${host}:${port}`] ? { ...noSecrets, username, ...rows[`${host}:${port}`] } : null,
  findSavedProfileForHost: (host, port) =>
    rows[`${host}:${port}`] ? { ...noSecrets, username: 'alice', ...rows[`${host}:${port}`] } : null,
})
/**
 * Reading a property gives a function that throws, so the store fails whichever method is called.
 */
const broken = new Proxy({} as Saved, {
  get: () => () => {
    throw new Error('unreadable')
  },
})

const agentSocket = '/run/agent'
/**
 * Port 22 counts as not chosen: `web` comes out with 2200 from its block, while '2222' is kept and
 * becomes a number.
 */
const web = { host: 'web', port: 22 }
for (const [why, intent, deps, expected] of [
  [
    'an alias brings its address, port, user and key',
    { ...web, username: ' ' },
    {},
    {
      hostname: '10.0.0.5',
      port: 2200,
      username: 'deploy',
      methods: ['agent', 'key'],
      privateKeyPath: '/keys/id_web',
      config: { matched: true },
      warnings: [],
    },
  ],
  ['a port other than 22 is a choice', { ...web, port: '2222' }, {}, { port: 2222 }],
  ['a given address keeps the rest', { ...web, hostname: '10.9.9.9' }, {}, { hostname: '10.9.9.9', port: 2200 }],
  ['an unknown host', { host: 'x', username: 'u' }, {}, { hostname: 'x', port: 22, config: { matched: false } }],
  [
    'a typed password goes alone, with its blanks',
    { ...web, password: ' pw ' },
    {},
    { methods: ['password'], password: ' pw ', agentSocket: '', privateKeyPath: '' },
  ],
  [
    'but the agent still opens the jump hosts',
    { host: 'behind', password: 'pw' },
    {},
    { methods: ['password'], agentSocket },
  ],
  [
    'a saved login brings its user and comes last',
    { host: 'db', useSaved: true },
    { credentialsStore: savedFor({ 'db:22': { password: 'saved' } }) },
    { username: 'alice', methods: ['agent', 'password'], password: 'saved' },
  ],
  [
    'it is found under the address too',
    { ...web, remember: true },
    { credentialsStore: savedFor({ '10.0.0.5:2200': { password: 'saved' } }) },
    { username: 'deploy', methods: ['agent', 'key', 'password'] },
  ],
  [
    'but only when saved logins may be used',
    { host: 'db', username: 'u' },
    { credentialsStore: savedFor({ 'db:22': { password: 'saved' } }) },
    { methods: ['agent'], password: '' },
  ],
  ['a broken store has no logins', { ...web, useSaved: true }, { credentialsStore: broken }, { username: 'deploy' }],
  ['a key in the home folder', { ...web, privateKeyPath: '~/k' }, {}, { privateKeyPath: '/home/ann/k' }],
  ['an agent asked for but missing', { ...web, authType: 'agent' }, { agentSocket: '' }, { methods: ['agent'] }],
  ['no password, but an agent', { ...web, authType: 'password' }, {}, { methods: ['agent'] }],
  [
    'jump hosts are aliases too',
    { host: 'behind' },
    {},
    {
      jumps: [
        { host: 'bastion', hostname: 'bastion', port: 2022, username: 'jumpuser', identityFiles: [] },
        { host: 'inner', hostname: '10.1.1.1', port: 22, username: 'ops', identityFiles: ['/keys/inner'] },
      ],
      warnings: [],
    },
  ],
  [
    'a proxy command is never run',
    { host: 'proxied', username: 'u' },
    {},
    { jumps: [], warnings: [expect.stringContaining('ProxyCommand')] },
  ],
] as [string, SshConnectIntent, ConnectPayloadDeps, object][])
  test(`connecting: ${why}`, () => {
    // `~/k` is expanded from HOME. A fixed folder also keeps a real `id_ed25519` from adding `key`
    // where only `agent` is expected.
    vi.stubEnv('HOME', '/home/ann')
    expect(resolveConnectPayload(intent, { sshConfigBlocks, agentSocket, ...deps })).toMatchObject(expected)
  })

test('without a named key and a password, the usual keys are tried', () => {
  const host = { host: 'x', username: 'u' }
  const methodsOf = (intent: SshConnectIntent, agentSocket = '') =>
    resolveConnectPayload({ ...host, ...intent }, { sshConfigBlocks, agentSocket }).methods
  // An empty file is enough: the method list depends on the file being there, not on a readable
  // key in it.
  writeFiles(tempHome(), { '.ssh/id_ed25519': '' })
  expect(methodsOf({})).toEqual(['key'])
  expect(methodsOf({}, agentSocket)).toEqual(['agent', 'key'])
  expect(methodsOf({ authType: 'key', passphrase: 'typed' }, agentSocket)).toEqual(['key', 'agent'])
  expect(methodsOf({ password: 'pw' })).toEqual(['password'])
})

test('what is missing is named, and the log line holds no secret', () => {
  // A key in the home folder would give the last codeOf call below a method, and no error.
  tempHome()
  const codeOf = (intent: SshConnectIntent) => {
    try {
      resolveConnectPayload(intent, { agentSocket: '' })
    } catch (error) {
      const { code, message } = error as Error & { code: string }
      // Five characters tell the messages apart without fixing their full wording. `密码必填` has only
      // four, so there the whole message is compared.
      return `${code} ${message.slice(0, 5)}`
    }
  }
  expect(codeOf({ username: 'u' })).toBe('INVALID_SSH 主机与用户')
  expect(codeOf({ host: 'x' })).toBe('INVALID_SSH 用户名必填')
  expect(codeOf({ host: 'x', username: 'u', authType: 'key' })).toBe('INVALID_SSH 请选择私钥')
  expect(codeOf({ host: 'x', username: 'u', authType: 'password' })).toBe('INVALID_SSH 密码必填')
  expect(codeOf({ host: 'x', username: 'u' })).toBe('SSH_NO_AUTH_METHOD 没有可用的')

  const log: string[] = []
  // The target does not ask for saved logins; reconnecting looks them up on its own, and that is
  // where `password` in the log line comes from.
  const credentialsStore = savedFor({ 'behind:22': { password: 'secret', passphrase: 'secret' } })
  const target = { host: 'behind', port: 22, username: 'ops' }
  resolveReconnectPayload(target, { credentialsStore, sshConfigBlocks, agentSocket, log: (line) => log.push(line) })
  expect(log).toEqual(['SSH 连接参数：ops@behind:22 auth=agent>password (来自 ssh config) via bastion,inner'])
})
