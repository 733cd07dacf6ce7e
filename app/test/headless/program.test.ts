// The program as its users start it, with the real core and a scripted model.

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { onTestFinished, test } from 'vitest'
import { saveAgentLimitsToDisk } from '../../src/foundation/settings/agent-limits.ts'
import { isPidAlive } from '../../src/services/commands/process-handles.ts'
import { type ModelScript, type ScriptedAnswer, startModelService } from '../fixtures/agent/model-service.ts'
import { withoutPeers } from '../fixtures/desktop/without-peers.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { startInternet } from '../fixtures/network/internet.ts'
import { isRunning, pidIn } from '../fixtures/processes.ts'
import { withoutLanguageServers } from '../fixtures/servers/language-servers.ts'
import { TINY_SERVER } from '../fixtures/servers/mcp-programs.ts'
import { waitFor } from '../fixtures/waiting.ts'

/**
 * The path is absolute because the program is started with the workspace as its working directory.
 */
const PROGRAM = resolve(import.meta.dirname, '../../../bin/zolvar-headless')

/** A user with a home, a workspace and a model that answers by the script. */
async function startUser(script: ModelScript = [], settings: object = { textModel: 'scripted' }) {
  const home = tempDir()
  const workspace = join(home, 'project')
  const userData = join(home, 'data')
  for (const dir of [workspace, userData]) mkdirSync(dir)
  withoutPeers(userData)
  const service = await startModelService(script)
  onTestFinished(service.close)
  // `settings` comes last and its default is replaced as a whole: `{ apiKey: '' }` empties the key
  // and also leaves textModel out, and `{}` leaves just the address and the key.
  const model = { baseUrl: service.baseUrl, apiKey: 'key', ...settings }
  writeFileSync(join(userData, 'model-settings.json'), JSON.stringify(model))

  function start(args: string[], env: Record<string, string> = {}, program = [PROGRAM]) {
    // The environment is built from PATH and the test's own folders, so variables of the shell
    // that runs the tests do not leak into the program. `env` is spread last and can override
    // these, as one test does with ZOLVAR_WORKSPACE.
    const child = spawn(program[0]!, [...program.slice(1), ...args], {
      cwd: workspace,
      env: { PATH: process.env.PATH, HOME: home, ZOLVAR_USER_DATA: userData, ZOLVAR_WORKSPACE: workspace, ...env },
    })
    // This also covers a test that fails halfway, which would otherwise leave its program running.
    // For a child that has already ended the call does nothing.
    onTestFinished(() => void child.kill('SIGKILL'))
    // The outcome is collected from the moment of the start, so neither early output nor a quick
    // 'close' event is missed, even if the test awaits `ended` much later.
    return { child, ended: outcomeOf(child) }
  }

  // Runs the program to its end. Standard input is closed even when there is no input, so a
  // program that reads it sees the end of the stream; with `start` alone it stays open for tests
  // that type.
  async function run(args: string[], { input = '', env }: { input?: string; env?: Record<string, string> } = {}) {
    const { child, ended } = start(args, env)
    child.stdin.end(input)
    return ended
  }

  const file = (name: string) => join(workspace, name)
  return { home, workspace, userData, service, start, run, file }
}

/**
 * Both pipes are drained at the same time, since a full one would block the child. 'close' comes
 * after the streams have ended, unlike 'exit'. `code` is the signal's name if a signal ended the
 * process, such as 'SIGKILL', and otherwise the exit number.
 */
async function outcomeOf(child: ChildProcess) {
  const [out, log, [code, signal]] = await Promise.all([text(child.stdout!), text(child.stderr!), once(child, 'close')])
  return { out, log, code: (signal ?? code) as number | string }
}

const call = (name: string, args: object) => ({ name, args })

/** What the model was told of the calls that it made last. */
function resultsIn(request: { body: { messages: { role: string; content?: unknown }[] } } | undefined): string[] {
  const messages = request?.body.messages ?? []
  // Of [user, assistant, tool, tool] the last two are returned, in the order of the calls. Without
  // an assistant message the index is -1, so slice(0) returns the whole list; a missing request
  // gives an empty one.
  const lastCalls = messages.findLastIndex(({ role }) => role === 'assistant')
  return messages.slice(lastCalls + 1).map(({ content }) => String(content))
}

test('a long turn: read, search, edit, run, fail, correct, answer', async ({ expect }) => {
  const check = call('host_exec', { command: 'node check.mjs' })
  const fix = (oldString: string, newString: string) => call('fs_edit', { filePath: 'price.mjs', oldString, newString })
  // The first edit looks for 'count + price', but the file says 'price + count', so it fails. The
  // second makes it a subtraction, and the check reports 3 - 4 = -1. The third makes it a product,
  // and 3 * 4 = 12 passes.
  const user = await startUser([
    {
      text: '先看看代码。',
      toolCalls: [call('fs_read_file', { filePath: 'price.mjs' }), call('grep', { pattern: 'total(' })],
    },
    { toolCalls: [fix('count + price', 'count * price')] },
    { toolCalls: [fix('price + count', 'price - count')] },
    { toolCalls: [check] },
    { toolCalls: [fix('price - count', 'price * count')] },
    { toolCalls: [check] },
    { text: ['修好了：', '总价现在是乘积。'] },
  ])
  writeFileSync(user.file('price.mjs'), 'export const total = (price, count) => price + count\n')
  writeFileSync(
    user.file('check.mjs'),
    "import { total } from './price.mjs'\nif (total(3, 4) !== 12) throw new Error('total is ' + total(3, 4))\nconsole.log('all good')\n",
  )

  const { out, code, log } = await user.run(['run', '总价算错了，修一下'])
  // The texts of two rounds are parted by a line break, while the two pieces of the last answer
  // are joined as they are. `log` is passed as the message so that a failure shows what the
  // program reported.
  expect({ out, code }, log).toEqual({ out: '先看看代码。\n修好了：总价现在是乘积。\n', code: 0 })
  expect(readFileSync(user.file('price.mjs'), 'utf8')).toContain('price * count')
  const { requests } = user.service
  // Each request carries the results of the answer before it. Seven answers mean seven requests,
  // and the first has no results yet, which leaves the six entries below.
  const told = requests.slice(1).map((request) => resultsIn(request).join('\n'))
  expect(told).toEqual([
    expect.stringMatching(/price \+ count.*check\.mjs/s),
    expect.stringContaining('FS_EDIT_NOT_FOUND'),
    expect.stringContaining('price.mjs'),
    expect.stringContaining('total is -1'),
    expect.stringContaining('price.mjs'),
    expect.stringContaining('all good'),
  ])
  expect(JSON.stringify(requests[0]!.body.messages.at(-1))).toContain('总价算错了，修一下')
})

test('nothing outside the workspace is written, and large output can be read on where it was kept', async ({
  expect,
}) => {
  // The process id keeps test runs that overlap from sharing this path, so that the check for its
  // absence speaks for this run.
  const outside = `/opt/zolvar-test-${process.pid}`
  let kept = ''
  // The script is a function here because the path that the model must read is known only once the
  // result of its own command has come back.
  const user = await startUser((request, index): ScriptedAnswer => {
    if (index === 0)
      return {
        toolCalls: [
          call('fs_write_file', { filePath: outside, content: 'x' }),
          call('host_exec', { command: 'seq 100000 130000' }),
        ],
      }
    if (index > 1) return { text: 'ok' }
    // The result is JSON text, so the path ends at a quote, a backslash or white space. Without a
    // match `kept` is empty, and the last expectation fails instead of the script throwing.
    kept = /\.zolvar\/tool-output\/[^"\\\s]+/.exec(resultsIn(request)[1] ?? '')?.[0] ?? ''
    return { toolCalls: [call('fs_read_file', { filePath: kept, offset: 70_000, maxBytes: 2000 })] }
  })
  const { code, log } = await user.run(['run', 'go'])
  expect(code, log).toBe(0)
  const [refusal, large] = resultsIn(user.service.requests[1])
  expect(refusal).toMatch(/"errorCode":"(SANDBOX|PATH)_/)
  expect(existsSync(outside)).toBe(false)
  // The command prints 30,001 lines of 7 bytes, 210,007 bytes in total, so a result below 20,000
  // characters proves that the model was given an excerpt.
  expect(large!.length).toBeLessThan(20_000)
  expect(resultsIn(user.service.requests[2])[0]).toMatch(/1100\d\d/)
})

test('events for scripts, and a session that goes on', async ({ expect }) => {
  const user = await startUser([
    { text: '看一下', toolCalls: [call('fs_list_dir', { dirPath: '.' })] },
    { text: '四十二' },
    { text: '还是四十二' },
  ])
  // Whatever else the process prints belongs to standard error.
  const stray = "if (/headless/.test(process.argv.join())) setTimeout(() => console.log('stray'), 1)"
  // NODE_OPTIONS makes Node load this small module before the program itself. Its stray line would
  // break the parsing of the events below if it reached standard output.
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(stray)}` }
  const first = await user.run(['run', '--json', '答案是什么？'], { env })
  expect(first.log).toContain('stray')
  const events = first.out
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))
  // Text pieces are shown by their text and other events by their phase, or by their type where
  // they have no phase. This reduces the stream to its order.
  const brief = events.map(({ type, phase, text }) => (type === 'delta' ? text : (phase ?? type)))
  // The text of the second round starts with a line break that sets it apart from the first on
  // screen. The closing event at the end has the final answer alone, without that break and
  // without '看一下'.
  expect(brief).toEqual([
    ...['start', 'llm_request', '看一下', 'llm_response', 'delegate_start', 'delegate_parallel', 'delegate_result'],
    ...['llm_request', '\n四十二', 'llm_response', 'done', 'done'],
  ])
  expect(events[3].data).toEqual({ runId: expect.any(String), round: 0, model: 'scripted', toolCalls: 1 })
  const { sessionId, runId } = events.at(-1)
  expect(events.at(-1)).toEqual({ type: 'done', sessionId, runId, aborted: false, content: '四十二' })

  const second = await user.run(['run', '确定吗？', '--session', sessionId])
  expect(second).toMatchObject({ out: '还是四十二\n', code: 0 })
  // The first run made requests 0 and 1, so number 2 belongs to the second run. It has to carry
  // the earlier question and answer, which that process can know only from what was stored.
  const asked = JSON.stringify(user.service.requests[2]!.body.messages)
  for (const words of ['答案是什么？', '四十二', '确定吗？']) expect(asked).toContain(words)

  // A session is bound to the folder it was started in. From another one the program refuses with
  // code 2 before it asks the model, so the count of requests stays at three.
  const elsewhere = await user.run(['run', '删掉它', '--session', sessionId], { env: { ZOLVAR_WORKSPACE: user.home } })
  expect(elsewhere).toMatchObject({ out: '', code: 2, log: expect.stringContaining(`在 ${user.workspace} 里工作`) })
  expect(user.service.requests).toHaveLength(3)
})

test('two programs take turns in one session, and a killed one leaves it free, with word of what it did', async ({
  expect,
}) => {
  const mail = { toolCalls: [call('host_exec', { command: 'echo mail sent' })] }
  // This promise never settles, so the second program stays in the middle of its answer until it
  // is killed.
  const stuck = { text: 'begun', holdEnd: new Promise(() => {}) }
  const user = await startUser([{ text: 'one' }, mail, stuck, { text: 'three' }])
  const { out } = await user.run(['run', '--json', 'first'])
  const { sessionId } = JSON.parse(out.trimEnd().split('\n').at(-1)!)
  const killed = user.start(['run', 'second', '--session', sessionId])
  // The first run takes one request and the second takes two, so the third request shows that
  // 'echo mail sent' has already run and its result was handed to the model.
  await user.service.received(3)
  const waiting = user.start(['run', 'third', '--session', sessionId])
  // The kill must come after the third program has found the session taken. Killing earlier could
  // let it start without waiting, and the test would prove nothing about taking turns.
  await new Promise<void>((said) => {
    waiting.child.stderr.on('data', (text) => String(text).includes('会话正由另一个程序运行') && said())
  })
  expect(user.service.requests).toHaveLength(3)
  // SIGKILL cannot be caught, so the program gets no chance to release the session or to write a
  // last note. What the next one learns must have been stored before.
  killed.child.kill('SIGKILL')
  expect(await waiting.ended).toMatchObject({ out: 'three\n', code: 0 })
  expect(JSON.stringify(user.service.requests[3]!.body.messages)).toMatch(
    /second.*host_exec（echo mail sent）：mail sent/,
  )
})

test('the exit code tells what was wrong, in words that fit', async ({ expect }) => {
  const keyless = await startUser([], { apiKey: '' })
  const modelless = await startUser([], { textModel: '', route: 'x' })
  // This user serves several cases but has just one scripted answer, an empty one, meant for the
  // plain `run x`. The other cases are expected to fail for reasons of their own.
  const silent = await startUser([{ text: '' }])
  const garbled = await startUser()
  // JSON that breaks off counts as settings without a key, and the ledger below is no SQLite file.
  // `run` is expected to complain of the first and `self-test` of the second, which is set aside
  // as a copy.
  writeFileSync(join(garbled.userData, 'model-settings.json'), '{ apiKey')
  writeFileSync(join(garbled.userData, 'ledger.sqlite'), 'no database')
  const coreless = await startUser()
  const locked = await startUser([], { apiKey: 'zolvar-secret:AAAA' })
  const supplied = await startUser([], { baseUrl: '', modelSuppliers: [{ id: 'deep' }] })
  const cases: [typeof silent, string[], Record<string, string>, number, RegExp][] = [
    [
      keyless,
      ['run', 'x', '--log-level', 'error'],
      {},
      3,
      /^未配置 API Key，请在「模型设置」里填写\n请检查 \S+\/model-settings\.json，内容示例：.*\n$/,
    ],
    [
      modelless,
      ['run', 'x'],
      {},
      3,
      /^没有可用的默认模型，请在「模型设置」里启用一个供应商模型\n.*model-settings\.json，内容示例：/m,
    ],
    [locked, ['run', 'x'], {}, 3, /API Key 解不开：请让 ZOLVAR_SECRET_KEY_FILE 指向/],
    [supplied, ['run', 'x', '--route', 'depe'], {}, 3, /没有供应商 depe，可用的有：deep$/m],
    [garbled, ['run', 'x'], {}, 3, /^未配置 API Key，.*\n请检查 \S+model-settings\.json，/m],
    [garbled, ['self-test'], {}, 2, /会话账本打不开（\S+\/ledger\.sqlite）.*副本在 \S+\.corrupt-/],
    [silent, ['run', 'x'], { ZOLVAR_CORE: '0' }, 3, /zolvar-core 未就绪/],
    [coreless, ['run', 'x'], { ZOLVAR_CORE_BIN: '/bin/false' }, 2, /zolvar-core/],
    [silent, ['run', 'x'], {}, 2, /模型未返回任何正文/],
    [silent, ['run', 'x', '--session', 'nobody'], {}, 2, /^会话不存在：nobody$/m],
    [silent, ['run', 'x', '--workspace', '/dev/null'], {}, 2, /^无法使用文件夹 \/dev\/null（EEXIST.*请用 --workspace/m],
    [silent, ['serve', '--web', '--host', '192.0.2.1'], {}, 2, /Web 界面启动失败（192\.0\.2\.1:17331 无法监听）/],
    [silent, ['fly'], {}, 2, /^未知命令：fly\n\nzolvar-headless ——/],
  ]
  // The cases run side by side because each starts a process of its own; some of them share a user
  // and so its data folder.
  await Promise.all(
    cases.map(async ([user, args, env, code, words]) => {
      const result = await user.run(args, { env })
      // Standard output may hold at most a line break, so a script that reads the results does not
      // take an error message for an answer.
      expect(result, args.join(' ')).toMatchObject({ out: expect.stringMatching(/^\n?$/), code })
      expect(result.log).toMatch(words)
      expect(result.log, 'no stack').not.toMatch(/\n\s+at /)
    }),
  )
  expect(existsSync(join(coreless.userData, 'workspace.json')), 'a workspace stored by a failed start').toBe(false)
})

// finishReason 'length' says that the answer hit the limit of its length. In the second case the
// call is written out as plain text, with no real tool call beside it, so no file is written. Both
// texts are still shown, followed by a note, and the exit code is 2.
test.for<[string, ScriptedAnswer]>([
  ['was cut off', { text: 'The first half', finishReason: 'length' }],
  [
    'names a call that nobody carried out',
    { text: 'I write it. <tool_call>{"name":"fs_write_file","arguments":{}}</tool_call>' },
  ],
])('an answer that %s is no success', async ([_what, answer], { expect }) => {
  const user = await startUser([answer])
  expect(await user.run(['run', 'write'])).toMatchObject({ out: expect.stringContaining('——（'), code: 2 })
})

test('a command that outlasts the turn ends with the program, and the model knows it', async ({ expect }) => {
  // The shell stores its own process id and then sleeps far longer than the turn. With waitMs at
  // 1000 the call returns while the command still runs, so the turn can end before it.
  const command = 'echo $$ > pid; sleep 1000'
  const user = await startUser([{ toolCalls: [call('host_exec', { command, waitMs: 1000 })] }, { text: 'ok' }])
  expect(await user.run(['run', 'build'])).toMatchObject({ out: 'ok\n', code: 0 })
  expect(resultsIn(user.service.requests[1])[0]).toContain('随本轮结束而终止')
  // There is no polling here: `run` has waited for the program to end, and by then the command
  // must be gone.
  expect(isPidAlive(await pidIn(user.file('pid')))).toBe(false)
})

test('results that could not be written are no success', async ({ expect }) => {
  const { start } = await startUser()
  // Writing to /dev/full fails with ENOSPC, as on a full disk. The shell is needed for the
  // redirection and passes on the exit code of the program.
  const { ended } = start([], {}, ['sh', '-c', `${PROGRAM} --version > /dev/full`])
  expect(await ended).toMatchObject({ log: expect.stringContaining('ENOSPC'), code: 2 })
})

test('a model that has nothing but its thinking is heard', async ({ expect }) => {
  // With empty settings no textModel is configured, so the model named in the request below is the
  // program's own choice.
  const user = await startUser([{ text: '你好！' }], {})
  expect(await user.run(['run', '你好'])).toMatchObject({ out: '你好！\n', code: 0 })
  expect(user.service.requests[0]!.body.model).toBe('mimo-v2.5-pro')
})

test('key file, version and self-test', async ({ expect }) => {
  const user = await startUser()
  const keyFile = join(user.home, 'etc/secret.key')
  // The path is relative to the workspace, so it leads to home/etc. That folder does not exist
  // yet, and the command has to create it.
  const made = await user.run(['gen-key', '--out', '../etc/secret.key'])
  expect(made.out).toBe(
    `已生成凭据密钥：${keyFile}（权限 0600）\n把它的路径写进服务环境：ZOLVAR_SECRET_KEY_FILE=${keyFile}\n`,
  )
  // The mask drops the bits for the file type and leaves the permissions: the owner alone may read
  // and write.
  expect(statSync(keyFile).mode & 0o777).toBe(0o600)
  expect((await user.run(['-v'])).out).toMatch(/^zolvar-headless \d+\.\d+\.\d+\n$/)

  const tested = await user.run(['self-test', '--sandbox', 'read-only'], { env: { ZOLVAR_SECRET_KEY_FILE: keyFile } })
  expect(tested.out).toMatch(
    /^self-test: OK\n {2}core=ready\n {2}workspace=\S+\/project\n {2}sandbox=read-only\n {2}session=\S+\n$/,
  )
  expect(tested.log).not.toContain('未配置 ZOLVAR_SECRET_KEY_FILE')
})

test('serve answers on its socket until it is told to end', async ({ expect }) => {
  const user = await startUser()
  const { child, ended } = user.start(['serve'])
  const socket = join(user.userData, 'gateway.sock')
  // The socket appears some time after the start, so the connection is tried again until it
  // succeeds. `finally` destroys the client on failure too, which leaves no open connection behind
  // when the server is told to end.
  await waitFor(async () => {
    const client = connect(socket)
    await once(client, 'connect').finally(() => client.destroy())
  })
  child.kill('SIGTERM')
  const { out, log, code } = await ended
  expect({ out, code }).toEqual({ out: '', code: 0 })
  // The `s` flag lets the pattern span lines, so it checks the order as well: ready, then closing,
  // then the end of the core with code 0.
  expect(log).toMatch(/headless 已就绪（pid \d+）.*收到退出信号，正在关闭….*zolvar-core 退出 code=0/s)
})

/**
 * The shell ignores SIGTERM and loops without end, so a mere request to stop is not enough. The
 * file with its process id tells the tests that the command is running and lets them check that it
 * is gone.
 */
const LONG_COMMAND = call('host_exec', { command: 'echo $$ > pid; trap "" TERM; while :; do sleep 0.2; done' })

test.for<NodeJS.Signals>(['SIGINT', 'SIGHUP', 'SIGTERM'])(
  '%s to the whole group ends the turn with its commands, notes that, and then ends the process as usual',
  async (signal, { expect }) => {
    const user = await startUser([{ toolCalls: [LONG_COMMAND, LONG_COMMAND] }, { text: 'too late' }])
    // setsid makes the program the leader of a new process group whose id is the child's pid. The
    // negative pid below then reaches that group, and not the process that runs the tests.
    const { child, ended } = user.start(['run', 'wait'], {}, ['setsid', PROGRAM])
    const pid = await pidIn(user.file('pid'))
    process.kill(-child.pid!, signal)
    const { log, ...end } = await ended
    // `code` is the signal's name here, which means that the process died of the signal instead of
    // exiting with a number. A calling shell can then tell that it was interrupted.
    expect(end).toEqual({ out: '\n', code: signal })
    expect(log).not.toContain('落库失败')
    expect(isPidAlive(pid)).toBe(false)
    // The second scripted answer is not fetched: an ended turn must not go back to the model.
    expect(user.service.requests).toHaveLength(1)
  },
)

test('a closed terminal ends the chat with its command', async ({ expect }) => {
  const user = await startUser([{ toolCalls: [LONG_COMMAND] }])
  const terminal = user.start([], {}, ['script', '-qec', `${PROGRAM} repl --log-level error`, '/dev/null'])
  // Typing starts after the first output, when the program is up and using the terminal.
  await new Promise((shown) => terminal.child.stdout.once('data', shown))
  terminal.child.stdin.write('wait\r')
  const pid = await pidIn(user.file('pid'))
  // This kills the recorder, not the program. The terminal vanishes with the recorder, and the
  // program has to notice that by itself.
  terminal.child.kill('SIGKILL')
  // Nothing here waits for the program to exit, so the end of its command has to be polled.
  await waitFor(() => expect(isRunning(pid)).toBe(false))
})

test('with nohup the end of the terminal changes nothing', async ({ expect }) => {
  // The command ends once the file `go` exists. As that file is written after the signal, the turn
  // is certainly still running when SIGHUP arrives.
  const command = 'echo $$ > pid; until [ -e go ]; do sleep 0.05; done'
  const user = await startUser([{ toolCalls: [call('host_exec', { command })] }, { text: 'done' }])
  // nohup starts the program with SIGHUP ignored. A handler of its own for that signal would
  // replace this setting and end the turn after all.
  const { child, ended } = user.start(['run', 'wait'], {}, ['nohup', PROGRAM])
  await pidIn(user.file('pid'))
  child.kill('SIGHUP')
  writeFileSync(user.file('go'), '')
  expect(await ended).toMatchObject({ out: 'done\n', code: 0 })
})

test('a chat: from a pipe, and in a terminal where Ctrl-C ends a turn and then the program', async ({ expect }) => {
  const user = await startUser([{ text: '一' }, { text: '二' }, { toolCalls: [LONG_COMMAND] }, { text: '三' }])
  const piped = await user.run(['repl'], { input: 'first\n\n/new\nsecond\n/exit\nnever\n' })
  // Five prompts stand for the five lines that are read: 'first', the empty line, '/new', 'second'
  // and '/exit'. The empty line asks the model nothing, and 'never' comes after the exit.
  expect(piped.out).toBe('\n› 一\n› \n› \n› 二\n› ')
  expect(JSON.stringify(user.service.requests[1]!.body.messages)).not.toContain('first')

  // The system's own terminal recorder gives the program a terminal.
  const terminal = user.start([], {}, ['script', '-qec', `${PROGRAM} repl --log-level error`, '/dev/null'])
  let screen = ''
  terminal.child.stdout.on('data', (bytes) => (screen += bytes))
  // `screen` collects the output from the start of the terminal, so a pattern may match text shown
  // earlier. The later patterns therefore name words that must come before the prompt.
  const shown = (words: RegExp) => waitFor(() => expect(screen).toMatch(words))
  await shown(/› /)
  terminal.child.stdin.write('third\r')
  const pid = await pidIn(user.file('pid'))
  // This is typed while the turn is running. It must survive the Ctrl-C that follows and stand in
  // the input line at the next prompt.
  terminal.child.stdin.write('begun ')
  terminal.child.stdin.write('\x03')
  await shown(/正在中止本轮.*› begun /s)
  expect(isPidAlive(pid)).toBe(false)
  // The marks \x1b[200~ and \x1b[201~ are what a terminal puts around pasted text. The \r between
  // them becomes a line break of the message, and the one after them sends it, together with
  // 'begun ' from before.
  terminal.child.stdin.write('early, \x1b[200~pasted\rin two lines\x1b[201~\r')
  await shown(/三\r\n.*› /s)
  const messages = JSON.stringify(user.service.requests[3]!.body.messages)
  expect(messages).toContain('（任务已由用户中止）')
  expect(messages).toContain('begun early, pasted\\nin two lines')
  // The same key that ended a turn before now meets an idle prompt, so it ends the program, with
  // code 0.
  terminal.child.stdin.write('\x03')
  expect((await terminal.ended).code).toBe(0)
})

// A case holds its name, the scripted answers, settings laid over the working ones and the advice
// expected. The service that refuses the key repeats it in its message, so 'bad key ***' also
// shows that keys are masked in the log.
test.for<[string, ModelScript, (baseUrl: string) => object, RegExp]>([
  ['a wrong port', [], () => ({ baseUrl: 'http://127.0.0.1:1/v1' }), /127\.0\.0\.1:1\/v1.*没有服务.*里的 baseUrl/],
  ['https to an http server', [], (url) => ({ baseUrl: url.replace('http', 'https') }), /不是 https.*里的 baseUrl/],
  ['a wrong path', [{ status: 404, body: '' }], () => ({}), /HTTP 404.*\/v1\/chat\/completions.*里的 baseUrl/],
  ['a wrong key', [{ status: 401, body: { error: 'bad key sk-secret-1' } }], () => ({}), /bad key \*\*\*.*里的 apiKey/],
  ['a wrong model', [{ status: 400, body: { error: 'no such model' } }], () => ({}), /no such model.*里的 textModel/],
  ['the example key', [], () => ({ apiKey: 'sk-secret-1…' }), /省略号.*里的 apiKey/],
  ['no endpoint', [], () => ({ baseUrl: '' }), /内容示例：.*baseUrl/],
])('%s is named at once, with the file to edit', async ([_what, script, settingsFor, advice], { expect }) => {
  const { userData, service, start } = await startUser(script)
  const file = join(userData, 'model-settings.json')
  writeFileSync(
    file,
    JSON.stringify({
      baseUrl: service.baseUrl,
      apiKey: 'sk-secret-1',
      textModel: 'm',
      ...settingsFor(service.baseUrl),
    }),
  )
  const { child } = start(['run', 'hello'])
  let log = ''
  child.stderr.on('data', (piece) => (log += piece))
  // The log is polled while the program may still be running. The advice and the path of the file
  // must stand on the same line.
  await expect.poll(() => log.split('\n').find((line) => advice.test(line))).toContain(file)
  expect(log).not.toMatch(/sk-secret-1|\n\s+at /)
})

test('a cut answer is set apart from its error, which does not blame the settings', async ({ expect }) => {
  const { userData, run } = await startUser([
    { text: '一半', drop: true },
    { text: '另一半', drop: true },
  ])
  saveAgentLimitsToDisk(userData, { llmReconnectMaxWaitMs: 1 })
  const { out, log } = await run(['run', 'hello', '--log-level', 'error'])
  // Both scripted answers end in 半, so this holds whichever of them came last. The line break
  // keeps the error from being glued to the cut text.
  expect(out).toMatch(/半\n$/)
  expect(log).toMatch(/模型接口/)
  expect(log).not.toContain('baseUrl')
})

test('a turn reads a web page through the proxy of its environment, and no local address', async ({ expect }) => {
  const { proxy } = await startInternet((_, response) => response.end('<html><main>Tea at five</main></html>'))
  // The first address can be reached just through the proxy. The second is the proxy itself, a
  // local address that must be refused although something answers there. The third needs https.
  const calls = [
    call('web_fetch', { url: 'http://news.example/today' }),
    call('web_fetch', { url: proxy }),
    call('web_search', { query: 'tea', engine: 'bing' }),
  ]
  const user = await startUser([{ toolCalls: calls }, { text: 'Done.' }])
  await user.run(['run', 'What is new?'], { env: { http_proxy: proxy } })
  const [page, local, search] = resultsIn(user.service.requests.at(-1))
  expect(page).toContain('Tea at five')
  expect(local).toContain('不允许访问内网 IP')
  expect(search).toContain('搜索请求失败') // this proxy opens no tunnel for https
})

test('a turn adds an MCP server and finds its tools; the next is offered them; no server outlives either', async ({
  expect,
}) => {
  const manage = (action: string, fields = {}) => ({
    toolCalls: [call('mcp_manage', { action, id: 'tiny', ...fields })],
  })
  const about = { toolCalls: [call('mcp_tiny__about', {})] }
  const add = manage('add', { name: 'Tiny', command: process.execPath, args: [TINY_SERVER] })
  // The first run uses two answers: the call that is refused and the text after it. The second
  // takes the next five, up to '接好了', and the third the last three.
  const user = await startUser([
    add,
    { text: '需要确认' },
    add,
    manage('enable'),
    { toolCalls: [call('mcp_tool_schema', { query: 'about' })] },
    about,
    { text: '接好了' },
    about,
    manage('remove'),
    { text: '删掉了' },
  ])
  await user.run(['run', '接入'])
  expect(resultsIn(user.service.requests[1])[0], 'nobody can be asked').toContain('SANDBOX_NO_CHANNEL')
  expect(await user.run(['run', '接入', '--sandbox', 'danger-full-access'])).toMatchObject({ code: 0 })
  const next = await user.run(['run', '删除'])
  expect(next).toMatchObject({ code: 0 })
  // Without the two requests of the first run, 0 to 4 belong to the second run and 5 to 7 to the
  // third. Request 3 has the result of the schema search, and 4 and 6 have those of the calls to
  // the server.
  const requests = user.service.requests.slice(2)
  expect(resultsIn(requests[3])[0]).toContain('mcp_tiny__about')
  // A turn waits five seconds for a server, which can be too short on a busy machine. Then it says so.
  if (!next.log.includes('MCP「tiny」还在启动'))
    expect(requests[5]?.body.tools?.map((tool) => tool.function.name)).toContain('mcp_tiny__about')
  expect(JSON.stringify(requests[5]?.body.messages)).toContain('Tiny')
  // The result is JSON whose `content` is again JSON text, hence the double parse. Each run starts
  // a server of its own, and neither process may be left.
  const pids = [4, 6].map((at) => JSON.parse(JSON.parse(resultsIn(requests[at])[0]!).content).pid)
  expect(pids.map(isPidAlive)).toEqual([false, false])
  expect(JSON.parse(readFileSync(join(user.userData, 'mcp.json'), 'utf8')).custom).toEqual([])
})

test('the index tools work in a project that was never seen, and follow an edit', async ({ expect }) => {
  const user = await startUser([
    {
      toolCalls: [
        call('codebase_search', { query: 'add up prices' }),
        call('graph', { operation: 'callers', name: 'addPrices' }),
      ],
    },
    { toolCalls: [call('fs_edit', { filePath: 'Cart.java', oldString: '1 + 2', newString: '1\n    + 3' })] },
    { toolCalls: [call('read_symbol', { name: 'addPrices' })] },
    { text: 'done' },
  ])
  writeFileSync(
    user.file('Cart.java'),
    'class Cart {\n  int addPrices() { return 1 + 2; }\n  void pay() { addPrices(); }\n}\n',
  )
  withoutLanguageServers(user.userData)
  expect((await user.run(['run', 'look'])).code).toBe(0)
  const [searched, callers] = resultsIn(user.service.requests[1])
  expect(searched).toContain('int addPrices()')
  expect(callers).toContain('"callerSymbol":"pay"')
  expect(resultsIn(user.service.requests[3])[0]).toContain('3|     + 3; }')
})

test('two programs pursue one goal plan in turn, and a round that is killed is closed honestly', async ({ expect }) => {
  const check = call('goal_check', { command: 'test -e fixed' })
  const finish = call('goal_finish', { outcome: 'complete' })
  // The first program takes three answers: the check fails, finishing is refused, and the third
  // hangs. The other two answers are for the program that takes over.
  const user = await startUser([
    { toolCalls: [check] },
    { toolCalls: [finish] },
    { text: '还在想', holdEnd: new Promise(() => {}) },
    { toolCalls: [call('fs_write_file', { filePath: 'fixed', content: 'yes' }), check, finish] }, // each needs the one before
    { text: '修好了' },
  ])
  const plansFile = join(user.userData, 'plans.json')
  const plan = {
    id: 'g',
    trigger: 'goal',
    prompt: '修好它',
    goal: { objective: '有 fixed', checks: ['test -e fixed'] },
  }
  writeFileSync(plansFile, JSON.stringify({ plans: [plan] }))
  saveAgentLimitsToDisk(user.userData, { plansIdlePollMs: 10_000, goalRetryBackoffMs: 5000 })
  const stored = () => JSON.parse(readFileSync(plansFile, 'utf8')).plans[0]
  const { requests } = user.service

  const first = user.start(['serve', '--plans'])
  // The third request means that the round is under way and held in the middle of its answer, with
  // a failed check already behind it.
  await waitFor(() => expect(requests).toHaveLength(3))
  expect(resultsIn(requests[2])[0]).toContain('检查还没通过')
  // To a program that starts meanwhile, the round is no interrupted one.
  expect((await user.run(['self-test', '--plans'])).code).toBe(0)
  expect(stored()).toMatchObject({ runState: { runId: expect.any(String) }, lastRunAt: null })
  // The kill leaves `runState` in the file. The next programs must find that its owner is gone,
  // while the self-test above had to leave the live round alone.
  first.child.kill('SIGKILL')
  await first.ended

  const others = [user.start(['serve', '--plans']), user.start(['serve', '--plans'])]
  await waitFor(() => expect(stored()).toMatchObject({ enabled: false, lastRunOk: true }))
  // The killed round counts as the first attempt, so the round that succeeds is the second.
  expect(stored()).toMatchObject({ outcome: 'complete', attempt: 2, runState: null })
  const handover = JSON.stringify(requests[3]!.body.messages)
  // Two programs were started over the same plan, but the interruption may be noted just once. The
  // note also hands on what the killed round had done and that its check ended with 1.
  expect(handover.match(/本次运行被中断/g)).toHaveLength(1)
  expect(handover).toMatch(/本次运行被中断.*- goal_check/)
  expect(handover).toMatch(/目标第 2\/36 轮.*exit 1（fail）/)
  expect(readFileSync(user.file('fixed'), 'utf8')).toBe('yes')
  for (const { child } of others) child.kill('SIGTERM')
  expect(await Promise.all(others.map(async ({ ended }) => (await ended).code))).toEqual([0, 0])
  // Three requests before the kill and two after it: one of the two programs ran the round and the
  // other did not repeat it.
  expect(requests).toHaveLength(5)
})
