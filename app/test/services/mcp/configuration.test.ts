/*
 * Follows a server's configuration through its checks, its storage, its changes and what the agent
 * is told about it. Most tests work on the store or on the manager's tool requests, over real
 * files in a fresh directory, and some rewrite those files between calls to see how the store
 * copes. Secrets live in a file apart from the server list, and a server's state is derived from
 * both. The last two tests put the agent's tools on top of the same manager, with a gateway whose
 * approval answers and permissions they change on the way.
 */
import { copyFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createMainToolHandlers } from '../../../src/agent/main-tools/registry.ts'
import { isCredentialFile } from '../../../src/gateway/sandbox/credential-files.ts'
import { DEFAULTS } from '../../../src/gateway/sandbox/host-permissions.ts'
import { getEnvHintNames } from '../../../src/services/mcp/config/env-hints.ts'
import { idleGateway, toolServices } from '../../fixtures/agent/turn-services.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { TINY_SERVER } from '../../fixtures/servers/mcp-programs.ts'
import { startMcp, tiny } from './mcp-steps.ts'

const POSTGRES = 'mcp-postgres'

// Each row breaks one rule, and the message is matched as a part of the error. Ids that continue
// mcp-postgres with underscores are reserved too: agent names have the form mcp_id__tool, so a
// server mcp-postgres__x would read like a tool of the built-in one. The longest such id has 64
// characters and still gets this message.
test.each([
  [{ id: ' ' }, 'MCP id 必填'],
  [{ id: '9tools' }, 'id 须以字母开头'],
  [{ id: '../x' }, 'id 须以字母开头'],
  [{ id: 'a', name: 'A' }, '启动命令必填'],
  [{ id: 'a', name: 'A', transportKind: 'remote' as const }, '远程 URL 必填'],
  [{ id: 'a', command: 'x' }, '名称必填'],
  [{ id: 'taken', name: 'A', command: 'x' }, '该 id 已存在'],
  [{ id: POSTGRES, name: 'A', command: 'x' }, '该 id 已被预装 MCP 占用'],
  [{ id: `${POSTGRES}__x`, name: 'A', command: 'x' }, '该 id 已被预装 MCP 占用'],
  [{ id: `${POSTGRES}__${'x'.repeat(50)}`, name: 'A', command: 'x' }, '该 id 已被预装 MCP 占用'],
  [{ id: `${POSTGRES}_`, name: 'A', command: 'x' }, '该 id 已被预装 MCP 占用'],
])('adding %j is refused', (server, message) => {
  const { store } = startMcp()
  // The row about a duplicate needs this server; for the others it is just a neighbour.
  store.addMcpServer({ id: 'taken', name: 'T', command: 'x' })
  expect(() => store.addMcpServer(server)).toThrow(message)
})

test('the built-in server needs one of its variables, and comes back from a removal without them', async () => {
  // A variable holding nothing but a blank counts as not set.
  vi.stubEnv('DATABASE_URL', ' ')
  const { store, manage, runtime, userData } = startMcp()
  // A foreign command travels with each update. For the built-in server it has no effect, and the
  // stored server does not even show one.
  const update = (env: object) => manage({ action: 'update', id: POSTGRES, command: 'evil', env })
  await expect(manage({ action: 'enable', id: POSTGRES })).rejects.toThrow('请先完成配置')
  // Variables the server does not declare are refused. NODE_OPTIONS, for one, could make Node load
  // other code at the start.
  await expect(update({ NODE_OPTIONS: '--require x' })).rejects.toThrow('该服务未声明环境变量 NODE_OPTIONS')
  await update({ MCP_DATABASE_URLS: 'a=postgresql://u:p@h/d' })
  await manage({ action: 'enable', id: POSTGRES })
  // One saved variable of the two is enough to enable the server.
  expect(store.getMcpServer(POSTGRES)).toMatchObject({ envHints: [{ saved: false }, { saved: true }] })
  expect(store.getMcpServer(POSTGRES)).not.toHaveProperty('command')
  // The sandbox has to recognise the secrets file as one that holds credentials.
  expect(isCredentialFile(join(userData, 'mcp-secrets.json'), userData)).toBe(true)
  expect((await runtime.listAgentTools()).tools).toContainEqual(expect.objectContaining({ toolName: 'query' }))

  // Removal hides the built-in server but does not free its id. Restoring brings it back disabled,
  // and the saved variable is gone.
  expect((await manage({ action: 'remove', id: POSTGRES })).servers).toEqual([])
  await expect(manage({ action: 'add', id: POSTGRES, name: 'Writes', command: 'x' })).rejects.toThrow('预装 MCP 占用')
  expect(await manage({ action: 'restore', id: POSTGRES })).toMatchObject({
    applied: 'restore',
    servers: [{ builtin: true, enabled: false, configured: false }],
  })
  // A variable in the environment configures the server just as well as a saved one.
  vi.stubEnv('DATABASE_URL', 'postgresql://h/d')
  expect(store.getMcpServer(POSTGRES).configured).toBe(true)
  // 1A starts with a digit and A-B has a hyphen, so both are dropped along with null. X is given
  // as text and as an object but counts once, and the single hint Y comes last.
  expect(getEnvHintNames({ envHints: ['1A', 'A-B', null, 'X', { name: 'X' }], envHint: 'Y' })).toEqual(['X', 'Y'])
})

test('an update keeps what it leaves out, but a token does not follow the agent to another host', async () => {
  const { store, manage } = startMcp()
  const change = async (action: string, fields: object) => {
    // Plain objects inherit a property called constructor, so a careless lookup by this id would
    // find a server that was never added.
    await manage({ action, id: 'constructor', ...fields })
    return store.getMcpServer('constructor')
  }
  const added = await change('add', { name: 'R', transport: 'sse', url: 'https://a.test/1', token: 'secret' })
  expect(added).toMatchObject({ enabled: false, configured: true, authRequired: true, hasToken: true })
  // Another path on the same host keeps the token, and the comparison with the earlier state
  // proves that nothing else moved. The change to b.test below drops it, because the token was
  // given for a.test.
  expect(await change('update', { url: 'https://a.test/2' })).toEqual({ ...added, remoteUrl: 'https://a.test/2' })
  expect(await change('update', { authHeaderName: 'X-Key' })).toMatchObject({ authHeaderName: 'X-Key', hasToken: true })
  expect(await change('update', { url: 'https://b.test/' })).toMatchObject({ hasToken: false, needsConfig: true })
})

test('a pasted server gets its key once the file of servers declares its name', async () => {
  const { store, manage } = startMcp()
  const env = { API_KEY: 'secret' }
  const { note } = await manage({ action: 'add', id: 'crm', name: 'CRM', command: 'x', env })
  // The note carries the path of the server file and the piece of JSON to insert. If its wording
  // changes, both stay empty and the steps below fail.
  const [, path = '', line = ''] = /先在 (.+) 里给它加上 (.+)$/.exec(String(note)) ?? []
  await expect(manage({ action: 'update', id: 'crm', env })).rejects.toThrow('API_KEY')
  // The declaration is spliced in right after the id, which relies on how the file is laid out.
  // Without a match the text would stay unchanged and the update would be refused again.
  writeFileSync(path, readFileSync(path, 'utf8').replace('"id": "crm",', `"id": "crm", ${line},`))
  await manage({ action: 'update', id: 'crm', env })
  expect(store.credentials.loadSecrets('crm').env).toEqual(env)
})

test('a server that the agent adds takes the place of none, and the user is not asked about it', async () => {
  const { store, manage, manager } = startMcp()
  const mail = { action: 'add', id: 'mail', name: 'Private', url: 'https://a.test/', token: 'private' }
  // The description is what the user would be asked to approve. Once the id is taken, the add can
  // only fail, so it becomes null and no question is put.
  expect(manager.describeLaunch(mail)).toBe('mail: https://a.test/')
  await manage(mail)
  const office = { ...mail, name: 'Office', token: 'office' }
  expect(manager.describeLaunch(office)).toBeNull()
  await expect(manage(office)).rejects.toThrow('该 id 已存在')
  expect(store.credentials.loadSecrets('mail').token).toBe('private')
  expect(store.getMcpServer('mail').name).toBe('Private')
})

test('the agent is told which arguments of a server its change has dropped', async () => {
  const { add, manage } = startMcp()
  await add('mine', { command: 'no-such-command', args: ['--read-only', '/a'] })
  const update = async (args: string[]) => (await manage({ action: 'update', id: 'mine', args })).removedArgs
  // Only what disappeared is reported: --read-only is gone, while the new /b is not mentioned.
  // When nothing is dropped, the field is missing rather than an empty list.
  expect(await update(['/a', '/b'])).toEqual(['--read-only'])
  expect(await update(['--long', '/a', '/b'])).toBeUndefined()
})

test('damaged files and a changed key lose nothing, and no secret is saved in plain', () => {
  const { store, userData, key } = startMcp()
  const path = (name: string) => join(userData, name)
  // The first text is broken by a trailing comma; the second is valid JSON in a different shape.
  // In either case a copy must exist once the add has written the file anew. Overwriting the file
  // also frees the id r for the second round.
  for (const byHand of ['{"custom": [{"id": "mine"},]}', '{"mcpServers": {"mine": {"command": "x"}}}']) {
    writeFileSync(path('mcp.json'), byHand)
    store.addMcpServer({ id: 'r', name: 'R', remoteUrl: 'https://a.test/', authRequired: true })
    const copies = readdirSync(userData).filter((name) => name.startsWith('mcp.json.corrupt-'))
    expect(copies.map((name) => readFileSync(path(name), 'utf8'))).toContain(byHand)
  }
  store.updateMcpServerConfig({ id: 'r', token: 'secret' })

  store.setMcpServerEnabled({ id: 'r' })
  const problemOf = (mcp: ReturnType<typeof startMcp>) => mcp.listServers().find(({ id }) => id === 'r')?.problem
  // A second program with the same directory and key can read the token, so the server has no
  // problem to report.
  expect(problemOf(startMcp({ userData, key }))).toBe('')

  // Without a key given, startMcp makes a random one, which cannot open the saved token. The
  // server then needs its token again, and repeated listings log this just once.
  const otherKey = startMcp({ userData })
  expect(problemOf(otherKey)).toContain('凭据没有填写')
  otherKey.store.listMcpServersForUi()
  expect(otherKey.store.getMcpServer('r')).toMatchObject({ needsConfig: true, undecryptable: ['token'] })
  expect(otherKey.logged).toEqual([expect.stringContaining('[zolvar:mcp] r')])
  // With no key there is no encryption, and saving the token is refused instead of falling back to
  // plain text.
  const noKey = startMcp({ userData, key: null }).store
  expect(() => noKey.updateMcpServerConfig({ id: 'r', token: 'x' })).toThrow('当前系统无法加密存储 MCP 凭据')

  // A damaged secrets file blocks further saving, since a write would replace whatever could still
  // be recovered from it.
  writeFileSync(path('mcp-secrets.json'), '{')
  expect(store.credentials.readStoreHealth().corrupt).toBe(true)
  expect(() => store.updateMcpServerConfig({ id: 'r', token: 'x' })).toThrow('备份并重建')

  // Here the shape is right but the parts are not. Entries that are not objects are skipped, args
  // of 5 become an empty list, a missing switch means enabled, and a `removed` that is no list
  // hides nothing.
  writeFileSync(
    path('mcp.json'),
    JSON.stringify({ custom: [null, 'x', [], { id: 'a', command: 'x', args: 5 }], removed: 1 }),
  )
  expect(store.listMcpServersForUi()).toMatchObject([{ id: POSTGRES }, { id: 'a', enabled: true, args: [] }])
})

test("the agent's tools: receipts, refusals, and the search among all tools", async () => {
  const mcp = startMcp()
  const permissions = { ...DEFAULTS }
  // The gateway returns this same object each time, so switching off shellExec further down
  // reaches tools that already exist.
  const gateway = Object.assign(idleGateway(mcp.userData), { getPermissions: () => permissions })
  const shared = { ...toolServices(gateway), mcpRuntime: mcp.runtime, mcpManager: mcp.manager }
  const tools = createMainToolHandlers(shared)
  const manage = (args: Record<string, unknown>) => tools.mcp_manage!(args, {})
  const find = (args: Record<string, unknown>) => tools.mcp_tool_schema!(args, {})

  expect(await find({ query: 'invoice' })).toMatchObject({ matched: [], total: 0 })
  const add = { action: 'add', id: 't', name: 'T', ...tiny('many') }
  expect(await manage(add), 'nobody can be asked').toMatchObject({ errorCode: 'SANDBOX_NO_CHANNEL' })
  // The refused add left the built-in server alone in the list.
  expect(mcp.store.listMcpServersForUi()).toHaveLength(1)
  gateway.setSandboxApprovalChannel(() => true)
  expect(await manage(add)).toMatchObject({
    applied: 'install',
    change: { target: 'mcp:add:t', before: {}, after: {} },
  })
  await manage({ action: 'enable', id: 't' })
  expect(await manage({ action: 'list' })).not.toHaveProperty('change')
  // The query finds one tool among 37, even though the agentName beside it fits none.
  expect(await find({ query: 'invoice', agentName: 'x' })).toMatchObject({
    matched: [{ agentName: 'mcp_t__invoice_25' }],
    total: 37,
  })
  // A limit of 9 is cut down to 5.
  expect(await find({ query: 'filler', limit: 9 })).toHaveProperty('matched.length', 5)

  // The refusals have different codes. Saving the text that stands for a hidden token would
  // overwrite the real one. For request_credential, an unknown server is reported before the
  // missing dialog.
  for (const [args, errorCode] of [
    [{ action: 'update', id: 't', token: '[已隐藏]' }, 'INVALID_ARG'],
    [{ action: 'dance' }, 'MCP_MANAGE_FAILED'],
    [{ action: 'install_package', id: 't' }, 'MCP_MANAGE_FAILED'],
    [{ action: 'repair_env', repairKind: 'npm-cache-busy' }, 'MCP_PACKAGE_FAILED'],
    [{ action: 'request_credential', id: 'x' }, 'MCP_SERVER_NOT_FOUND'],
    [{ action: 'request_credential', id: 't' }, 'MCP_CREDENTIAL_UI_UNAVAILABLE'],
  ] as const)
    expect(await manage(args)).toMatchObject({ ok: false, errorCode })
  const showDialog = vi.fn()
  // Even with a dialog at hand, a server that declares no variables leaves it nothing to ask for.
  // The error names the field to add, and the dialog stays closed.
  const asking = await mcp.manager.applyToolRequest({ action: 'request_credential', id: 't' }, showDialog)
  expect(asking.error, 'the dialog has no field').toContain('"envHints"')
  expect(showDialog).not.toHaveBeenCalled()
  permissions.shellExec = false
  expect(await manage(add)).toMatchObject({ errorCode: 'PERMISSION_DENIED' })

  // The program file does not exist yet, so this server cannot start. The search still covers the
  // 37 tools of the other one and names the missing server.
  const late = join(tempDir(), 'late.mjs')
  await mcp.add('late', { command: process.execPath, args: [late] })
  expect(await find({ query: 'photo' })).toMatchObject({ total: 37, unavailable: [{ serverId: 'late' }] })
  // Once the file is there, the next search tries again and counts 7 more tools, so an earlier
  // failure must not be remembered.
  copyFileSync(TINY_SERVER, late)
  expect(await find({ query: 'photo' }), 'out of reach a moment ago').toHaveProperty('total', 44)
})

test('the agent starts no server that the user has not allowed, letter for letter', async () => {
  const mcp = startMcp()
  const gateway = idleGateway(mcp.userData)
  const tools = createMainToolHandlers({ ...toolServices(gateway), mcpManager: mcp.manager })
  const asked: string[] = []
  let granted = true
  // Each question is recorded with the exact text shown to the user; the answer can be switched
  // later.
  gateway.setSandboxApprovalChannel(({ detail }) => {
    asked.push(detail)
    return granted
  })
  const manage = (action: string, fields: object = {}) => tools.mcp_manage!({ action, id: 't', ...fields }, {})
  // Four calls lead to one question, because enabling, renaming and disabling leave the approved
  // command line as it was.
  await manage('add', { name: 'T', command: 'sh', args: ['-c', 'echo $a'] })
  await manage('enable')
  await manage('update', { name: 'Renamed' })
  await manage('enable', { enabled: false })
  expect(asked, 'one launch is asked about once').toEqual(['t: sh -c "echo $a"'])

  granted = false
  const before = mcp.store.getMcpServer('t')
  // Each row changes the launch and must ask again: a single letter in another case is enough, and
  // blanks around the action do not slip past the check. The value of a variable is masked in the
  // question.
  for (const [action, fields, launch] of [
    ['update', { args: ['-c', 'echo $A'] }, 't: sh -c "echo $A"'],
    [' update ', { args: ['x'] }, 't: sh x'],
    ['update', { env: { KEY: 'secret' } }, 't: KEY=*** sh -c "echo $a"'],
    ['update', { url: 'https://a.test/' }, 't: https://a.test/ sh -c "echo $a"'],
    ['upgrade_package', {}, 't: sh -c "echo $a" @latest'],
    ['install_package', { id: POSTGRES }, POSTGRES],
  ] as const) {
    expect(await manage(action, fields)).toMatchObject({ errorCode: 'SANDBOX_DECLINED' })
    expect(asked.at(-1)).toEqual(launch)
  }
  // Six declined requests have left the server exactly as it was.
  expect(mcp.store.getMcpServer('t')).toEqual(before)
  // The channel would still decline, but with full access its answer no longer decides.
  gateway.setPermissions({ sandboxMode: 'danger-full-access' })
  expect(await manage('update', { args: ['x'] })).toMatchObject({ ok: true })
})
