// What pages and phones ask of `serve --web` over its socket: turns, tasks and the server's folders.
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { toolsByNames } from '../../../src/agent/catalog/groups.ts'
import { listServerDirs } from '../../../src/headless/web/server-dirs.ts'
import { isPidAlive } from '../../../src/services/commands/process-handles.ts'
import type { ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { processesOf } from '../../fixtures/desktop/desktop-program.ts'
import { startWebServer } from '../../fixtures/desktop/web-server.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { pidIn } from '../../fixtures/processes.ts'
import { until } from '../../fixtures/waiting.ts'

/**
 * exec replaces the shell by sleep under the same process id, so the id in the file is that of the
 * sleeping command itself.
 */
const sleeper = (pidFile: string): ScriptedAnswer => ({
  toolCalls: [{ name: 'host_exec', args: { command: `echo $$ > ${pidFile}; exec sleep 600` } }],
})
const ended = (pid: number) => expect.poll(() => isPidAlive(pid)).toBe(false)

test('a turn belongs to its page and stays in its folder', async () => {
  // Holds back the third answer until the page has changed its folder, so that the file is written
  // after the change.
  const switched = Promise.withResolvers<void>()
  const write = { name: 'fs_write_file', args: { filePath: 'mine.txt', content: 'x' } }
  const script = [
    sleeper('a.pid'),
    sleeper('b.pid'),
    { toolCalls: [write], holdStart: switched.promise },
    { text: '好' },
  ]
  const server = await startWebServer(script)
  const [first, second, gateway] = [
    await server.connect('/ws'),
    await server.connect('/ws'),
    await server.connect('/gateway'),
  ]
  // Each turn gets a session of its own. Without a path the session belongs to the server's
  // project folder, which the checks of a.pid and mine.txt rely on.
  async function turn(cancelToken: string, workspacePath?: string) {
    const { id: sessionId } = await gateway.call('memory.session_create', { workspacePath })
    const tools = toolsByNames(['host_exec', 'fs_write_file'])
    return { payload: { cancelToken, sessionId, startParams: { messages: [{ role: 'user', content: '做' }], tools } } }
  }

  // Sent directly and not through `call`, because the socket is closed before an answer could
  // arrive.
  first.socket.send(JSON.stringify({ type: 'call', method: 'desktop.loop_run', params: await turn('a') }))
  const ofFirst = await pidIn(join(server.project, 'a.pid'))
  const running = second.call('desktop.loop_run', await turn('b', server.cwd))
  const ofSecond = await pidIn(join(server.cwd, 'b.pid'))
  // Closing the page's socket has to end its turn and the command in it, while the turn of the
  // second page goes on.
  first.socket.close()
  await ended(ofFirst)
  // A token that belongs to no running turn stops nothing, so the command of turn 'b' must still
  // be alive.
  expect(await second.call('desktop.loop_cancel', { cancelToken: 'other' })).toMatchObject({ stopped: false })
  expect(isPidAlive(ofSecond)).toBe(true)

  expect(await second.call('desktop.loop_cancel', { cancelToken: 'b' })).toMatchObject({ stopped: true })
  expect(await running).toEqual({
    aborted: true,
    phase: 'done',
    content: '',
    trace: [],
    hitRoundLimit: false,
    messages: [],
  })
  expect(await second.nextEvent(({ phase }) => phase === 'done')).toMatchObject({ data: { aborted: true } })
  await ended(ofSecond)

  const writing = second.call('desktop.loop_run', await turn('c'))
  // The turns 'a' and 'b' made one request each, so the third shows that turn 'c' is waiting for
  // its answer. Changing the folder now must not move a turn that has begun.
  await expect.poll(() => server.model.requests.length).toBe(3)
  await second.call('desktop.set_workspace', { path: '~/cwd' })
  switched.resolve()
  expect(await writing).toMatchObject({ content: '好' })
  expect([server.project, server.cwd].map((dir) => existsSync(join(dir, 'mine.txt')))).toEqual([true, false])
  expect(await second.call('desktop.set_workspace', { path: '' })).toMatchObject({ workspacePath: server.project })

  await expect(second.call('desktop.set_workspace', { path: '/no/such' })).rejects.toThrow(
    '目录不存在或无法访问: /no/such',
  )
  // 'constructor' is inherited by plain objects, so a lookup that accepts inherited names would
  // take it for a method.
  await expect(second.call('desktop.constructor')).rejects.toThrow('未知方法: desktop.constructor')
  expect(await second.call('desktop.save_model_settings')).toEqual({ ok: true, saved: false })
  expect(await second.call('desktop.shm_consolidate')).toEqual({ ok: false, error: '归纳器未就绪' })
  await second.call('desktop.set_permissions', { permissions: { sandboxMode: 'read-only' } })
  await expect.poll(server.log).toContain('浏览器版改路径权限：workspace-write -> read-only（unrestrictedPaths=false）')
})

test("a phone's tasks run in the process, and are reported to their end", async () => {
  const reply = '答'.repeat(500)
  const refusal = { status: 401, body: { error: { message: 'bad key test-key' } } }
  // The tasks are submitted one after another, so each answer belongs to the task of the same
  // position.
  const server = await startWebServer([{ text: reply }, sleeper('task.pid'), refusal, sleeper('last.pid')])
  const phone = await server.connect('/ws')
  const submit = async () => (await phone.call('task.submit', { text: '做' })).requestId
  const eventOf = (id: unknown, type: string) =>
    phone.nextEvent((event) => event.requestId === id && event.type === type)

  const answered = await submit()
  // The reply has 500 characters. The summary is cut to 400, while the last progress event holds
  // the full text.
  expect(await eventOf(answered, 'task.completed')).toMatchObject({ summary: reply.slice(0, 400) })
  const [progress] = phone.frames.slice(-2)
  expect(progress, 'the last progress comes before the end').toMatchObject({ event: { streamContent: reply } })

  const stopped = await submit()
  const pid = await pidIn(join(server.project, 'task.pid'))
  await phone.call('task.stop', { requestId: stopped })
  expect(await eventOf(stopped, 'task.stopped')).toMatchObject({ summary: '（任务已中止）' })
  await ended(pid)

  // The phone is told just that the task failed. The details go to the server's log, and the key
  // that the model service repeated must not appear in any frame.
  expect(await eventOf(await submit(), 'task.failed')).toMatchObject({ error: '执行失败，请查看服务端日志' })
  await expect.poll(server.log).toContain('headless 回合失败：')
  expect(JSON.stringify(phone.frames)).not.toContain('test-key')

  const last = await submit()
  const lastPid = await pidIn(join(server.project, 'last.pid'))
  // The server is told to quit while a task is running. It must still report that task as stopped,
  // end its command and exit with 0.
  expect(await server.quit()).toBe(0)
  await eventOf(last, 'task.stopped')
  await ended(lastPid)
  expect(readFileSync(join(server.userData, 'model-settings.json'), 'utf8')).not.toContain('test-key')
})

test('a core that ends is started again, for nobody is there to be asked', async () => {
  const server = await startWebServer([{ text: 'back again' }])
  // The core is recognised by 'serve-stdio' in its command line. SIGKILL ends it with no chance to
  // say goodbye.
  process.kill(processesOf(server).find(({ command }) => command.includes('serve-stdio'))!.pid, 'SIGKILL')
  await until(server.log).toContain('zolvar-core 已重新启动')
  const phone = await server.connect('/ws')
  const { requestId } = await phone.call('task.submit', { text: 'go on' })
  await phone.nextEvent((event) => event.requestId === requestId && event.type === 'task.completed')
})

test('a listing holds only visible folders, in order, and no more than 500', async () => {
  const dir = tempDir()
  // 600 folders with numbers of three digits, so the order by name equals the order by number.
  // With the link there are 601 visible entries, more than the limit of 500.
  for (let n = 100; n < 700; n++) mkdirSync(join(dir, `d${n}`))
  mkdirSync(join(dir, '.hidden'))
  writeFileSync(join(dir, '.file'), '')
  symlinkSync(join(dir, 'd100'), join(dir, 'a-link'))
  symlinkSync(join(dir, 'gone'), join(dir, 'b-dangling'))

  const { entries, ...rest } = await listServerDirs(` ${dir}/ `)
  // The blanks and the slash at the end of the path are gone. `hiddenCount` is 1 because '.hidden'
  // is a folder and '.file' is not.
  expect(rest).toEqual({ path: dir, parent: join(dir, '..'), hiddenCount: 1, truncated: true })
  expect(entries.slice(0, 2)).toEqual(['a-link', 'd100'].map((name) => ({ name, path: join(dir, name) })))
  expect(entries).toHaveLength(500)
  // The root has nothing above it, and its parent is given as an empty string.
  expect((await listServerDirs('/')).parent).toBe('')
  await expect(listServerDirs(join(dir, '.file'))).rejects.toThrow('不是目录（是文件）')
  await expect(listServerDirs(join(dir, '.file/x'))).rejects.toThrow('路径中间有一段不是目录')
})
