// A workspace on a real SSH host, from the first connect on, with the real pack.
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import type { ScriptedAnswer, ScriptedCall } from '../../fixtures/agent/model-service.ts'
import { switchPlannerOn } from '../../fixtures/agent/planner-host.ts'
import { acting, PLANNER_ANSWER, plannerModel, writeCall } from '../../fixtures/agent/planner-model.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { startXvfb } from '../../fixtures/desktop/xvfb.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { isRunning, pidIn } from '../../fixtures/processes.ts'
import { startRemoteHost } from '../../fixtures/ssh/remote-host.ts'
import { testSsh } from '../../fixtures/ssh/ssh-server.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, send, textOfRequest } from '../sessions/session-steps.ts'

/** The runtime is packed and sent here, which takes a busy machine its time. */
const TAX = 'def tax_rate():\n    return 7\n'

/**
 * The old text is the 7 of the first commit, so an edit can succeed only while the file still
 * holds it or has got it back.
 */
const edit = (newString: string) => ({ name: 'fs_edit', args: { filePath: 'src/tax.py', oldString: '7', newString } })

function letModelSee(userData: string) {
  const file = join(userData, 'model-settings.json')
  const settings = JSON.parse(readFileSync(file, 'utf8'))
  // The settings file must exist by now, as it is read and changed in place. Marking the model as
  // one that sees is what the later check for a picture in the request builds on.
  settings.customModels[0].kind = 'vision'
  writeFileSync(file, JSON.stringify(settings))
}

async function startHostWithRepository() {
  const host = await startRemoteHost({ ordinaryUser: true })
  onTestFinished(host[Symbol.asyncDispose])
  const repository = join(host.home, 'shop')
  writeFiles(repository, { 'src/tax.py': TAX, 'check.sh': 'echo "rate checked in $PWD"\n' })
  // The author is given on the command line, so the commit does not depend on a git configuration.
  // Without a commit there would be nothing to check out into a worktree.
  const commit = 'git init -q && git add . && git -c user.name=Ann -c user.email=ann@example.com commit -qm first'
  execFileSync('sh', ['-c', commit], { cwd: repository })
  host.handOver()
  return { host, repository }
}

// The steps share one program, one host and one session, and build on each other. A step that is
// moved or dropped changes what later ones find: the edit to 21, for example, needs the 7 that
// withdrawing the first turn puts back.
testSsh('a folder on a server is worked in as one of this machine', async () => {
  const { host, repository } = await startHostWithRepository()
  using xvfb = await startXvfb()
  // A bash login shell reads this file, which is how commands on the host learn of the virtual
  // screen.
  writeFiles(host.home, { '.bash_profile': `export DISPLAY=${xvfb.display}` })
  // Streamed requests that reach `other` take their answers from the front of this queue, so
  // answers must be pushed in the order in which the turns will ask for them. Once it is empty
  // they get '{}', as requests without streaming do.
  const answers: ScriptedAnswer[] = []
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    // The file name tells the task and the attempt, such as a2.txt for the second try at task a.
    // Together with the picks below, 2 for A and 1 for B, this decides that a2.txt and b1.txt must
    // arrive.
    work: (task) => acting(task, writeCall(`${task.taskId}${task.attempt}.txt`, 'new')),
    pick: (worker) => ({ text: `{"pick": ${worker === 'A' ? 2 : 1}}` }),
    other: ({ stream }) => (stream && answers.shift()) || { text: '{}' },
  })
  const app = await startDesktop(model, {
    prepare({ home, userData }) {
      host.writeSshConfig(home)
      switchPlannerOn(userData, { plannerBestOfN: 2 })
      letModelSee(userData)
    },
  })
  const { page } = app
  // The last streamed request carries the conversation so far, so its last `count` tool messages
  // are the results of the latest calls, in the order of the calls.
  const toolResults = (count: number) =>
    app.model.requests
      .findLast(({ body }) => body.stream)!
      .body.messages.filter(({ role }) => role === 'tool')
      .slice(-count)
      .map(({ content }) => String(content))
  async function turn(text: string, ...toolCalls: ScriptedCall[]) {
    // A turn takes two answers, the tool calls and then a closing text. That text repeats the
    // user's words, so waiting for it cannot be satisfied by the answer to an earlier turn.
    answers.push({ toolCalls }, { text: `${text}：完成` })
    await send(page, text)
    await answered(page, `${text}：完成`)
    return toolResults(toolCalls.length)
  }

  // Attach a file, connect, trust the key, pick a folder, watch the deployment.
  const chooser = page.waitForEvent('filechooser')
  // The wait for the file chooser was begun before this click, since a wait begun afterwards could
  // miss the event.
  await page.click('#btn-upload-file')
  writeFileSync(join(app.home, 'rates.csv'), '7,19\n')
  await (await chooser).setFiles(join(app.home, 'rates.csv'))
  await page.waitForSelector('.attachment-name')
  expect(await page.isVisible('#side-tab-ssh')).toBe(false)
  await page.click('#composer-workspace-trigger')
  await page.click('[data-workspace-action=ssh]')
  await page.fill('#ssh-host', 'box')
  await page.click('#ssh-connect-submit')
  await page.getByText(`${host.username}@127.0.0.1:${host.port}`).waitFor()
  expect(await page.textContent('#ssh-key-fingerprint')).toMatch(/^SHA256:[\w+/]{43}$/)
  // With the list of accepted user keys moved away, the login fails even though the server's own
  // key has just been accepted. This shows the two checks apart, and the list is back before the
  // next try.
  renameSync(host.authorizedKeys, `${host.authorizedKeys}.away`)
  await page.getByRole('button', { name: '信任并连接' }).click()
  await page.getByText('SSH 登录被服务器拒绝').waitFor()
  renameSync(`${host.authorizedKeys}.away`, host.authorizedKeys)
  await page.click('#ssh-connect-submit') // the fields are there again, and the key is known by now
  await until(() => page.inputValue('#remote-dir-path')).toBe(host.home)
  await page.fill('#remote-dir-path', '/no/such')
  await page.press('#remote-dir-path', 'Enter')
  await page.getByText('远程目录不存在：/no/such').waitFor()
  await page.click('#remote-dir-confirm')
  await page.getByText('远程目录不存在：/no/such').waitFor()
  await page.waitForSelector('#remote-dir-confirm:enabled')
  await page.fill('#remote-dir-path', host.home)
  await page.press('#remote-dir-path', 'Enter')
  await page.dblclick('.remote-dir-row:text("shop")')
  await page.waitForSelector('.remote-dir-row:text("check.sh")')
  await page.click('#remote-dir-confirm')
  await page.locator('#remote-dir-overlay .ssh-progress', { hasText: /正在打包/ }).waitFor()
  // Wandering into another folder while the agent is still being packed must leave the dialog
  // usable. The walk ends in the shop folder again, so that the second confirmation chooses the
  // repository.
  await page.dblclick('.remote-dir-row:text("src")')
  await page.waitForSelector('#remote-dir-confirm:enabled') // the agent's long way holds up no other choice
  await page.dblclick('.remote-dir-row:text("..")')
  await page.waitForSelector('.remote-dir-row:text("check.sh")')
  await page.click('#remote-dir-confirm')
  await page.waitForSelector('#remote-dir-overlay', { state: 'hidden' })
  await page.click('#side-tab-ssh')
  await until(() => page.textContent('#ssh-agent-status')).toContain('已启动')
  await until(() => page.textContent('#ssh-agent-log')).toContain('remote agent listening')
  expect(await page.textContent('#composer-workspace')).toBe(`SSH ${host.username}@box:${repository}`)
  const worktree = String(await page.textContent('#ssh-panel-folder'))
  expect(worktree).toMatch(/shop\/\.zolvar\/worktrees\/sess-\w{8}\/main$/)
  // The host's files lie on this machine's disk, so the test can read them directly and does not
  // have to believe what the program says about them.
  const taxIn = (folder: string) => readFileSync(join(folder, 'src/tax.py'), 'utf8')

  // A turn searches, edits and runs in the session's worktree, and is taken back.
  const [found, , ran] = await turn(
    '把 tax_rate 函数的税率改成 19',
    { name: 'grep', args: { pattern: 'tax_rate' } },
    edit('19'),
    { name: 'host_exec', args: { command: 'sh check.sh | tee made.log' } },
  )
  expect(found).toContain('src/tax.py')
  expect(ran).toContain(`rate checked in ${worktree}`)
  // The edit is in the session's worktree alone. The repository keeps its 7 until the changes are
  // applied.
  expect([taxIn(worktree), taxIn(repository)]).toEqual([TAX.replace('7', '19'), TAX])
  const attached = expect.stringMatching(/-rates\.csv$/)
  expect(readdirSync(join(host.home, '.zolvar/attachments'))).toEqual([attached]) // where the agent works
  await page.hover('.msg-turn')
  await page.click('[data-action=withdraw]')
  // Taking the turn back undoes the edit and also removes made.log, which came from a shell
  // command and not from the edit tool.
  await until(() => [taxIn(worktree), existsSync(join(worktree, 'made.log'))]).toEqual([TAX, false])
  await until(() => page.inputValue('#chat-input')).toContain('税率')
  await until(() => page.locator('.agent-toast:has(code)').innerText()).toContain('made.log') // nobody can prove who wrote it
  await page.click('.agent-toast-close')

  // The host's screen reaches the model as a picture.
  const [shot] = await turn('看看屏幕', { name: 'computer', args: { action: 'screenshot', target: 'remote' } })
  expect(shot).toContain('这是远端主机（SSH 工作空间）的屏幕画面')
  // The tool's result is text. That the model really gets the picture shows only in the request,
  // as a data URL.
  expect(textOfRequest(app.model.requests.findLast(({ body }) => body.stream)!)).toContain('data:image/png;base64,')

  // The index lies on the host, and the tool sees what the pane shows.
  const isIndexed = `zolvia.gatewayRpc({ method: 'codebase.status' }).then(({ data }) => data?.indexed && !data.indexing)`
  // The search has to wait until an index exists and no run is under way, or its result would
  // depend on timing.
  await until(() => page.evaluate(isIndexed)).toBe(true)
  const [searched, status] = await turn(
    '改成 21',
    { name: 'codebase_search', args: { query: 'tax_rate' } },
    { name: 'ssh', args: { action: 'list' } },
    edit('21'),
  )
  expect(searched).toContain('def tax_rate')
  expect(status).toContain(worktree)
  expect(existsSync(join(worktree, '.zolvar/index.sqlite'))).toBe(true)
  await page.click('#side-tab-changes')
  await until(() => page.innerText('[data-side-pane=changes]')).toContain('tax.py')

  // The session's changes reach the repository when the user applies them.
  await page.click('#side-tab-ssh')
  // One file is counted, the edited tax.py. The index database lies in the same worktree but is
  // not among the changes to apply.
  await until(() => page.textContent('#ssh-worktree-pending')).toContain('1 个文件')
  await page.click('#ssh-worktree-apply')
  await page.click('[data-answer=ok]')
  await until(() => taxIn(repository)).toContain('21')

  // The planner's workers get copies on the host, and their best work arrives in the session's.
  answers.push({ toolCalls: [{ name: 'fan_out', args: { reason: '两件事互不相干' } }] }, { text: '交给并行执行。' })
  await send(page, '把甲和乙都做了')
  await answered(page, PLANNER_ANSWER)
  const written = () => page.innerText('#changes-file-list').then((text) => text.match(/[ab]\d\.txt/g)?.sort())
  await until(written).toEqual(['a2.txt', 'b1.txt'])
  const ofWorkers = () => readdirSync(worktree).filter((name) => /^[ab]\d/.test(name))
  // The pane and the disk must agree: the attempts that were not picked, a1.txt and b2.txt, leave
  // no file in the session's worktree.
  expect(ofWorkers()).toEqual(['a2.txt', 'b1.txt'])
  await page.locator('.msg-turn').last().hover()
  await page.locator('[data-action=withdraw]').last().click()
  await until(ofWorkers).toEqual([])
  await until(() => page.locator('.agent-toast:has(code)').innerText()).toContain('b1.txt') // set aside as above
  await page.click('.agent-toast-close')
  await page.click('#side-tab-ssh')

  // A stop ends the command on the host, and the next turn begins at once.
  answers.push({ toolCalls: [{ name: 'host_exec', args: { command: 'echo $$ > stopped.pid; sleep 300' } }] })
  // This uses `send` and not `turn`, because the command sleeps for 300 seconds and no closing
  // text will come.
  await send(page, '部署')
  // The command writes its shell's process id first, so once the file can be read the command is
  // known to be running, and the stop has something to end.
  const command = await pidIn(join(worktree, 'stopped.pid'))
  await page.click('#composer-send-btn.stopping')
  await until(() => isRunning(command)).toBe(false)
  await turn('再看一下', { name: 'host_exec', args: { command: 'rm stopped.pid' } })

  // Over a dead line nobody knows whether it has ended, and the user is told so.
  answers.push({ toolCalls: [{ name: 'host_exec', args: { command: 'echo $$ > lost.pid; exec sleep 300' } }] })
  await send(page, '再部署')
  // Here `exec` replaces the shell with the sleep, so the id in the file is that of the sleep
  // itself and one kill further down ends it.
  const lost = await pidIn(join(worktree, 'lost.pid'))
  host.freezeConnections()
  await page.click('#composer-send-btn.stopping')
  await page.locator('.agent-toast', { hasText: /可能仍在运行\s+echo/ }).waitFor()
  // The warning has to be true: the stop could not get through the frozen connection, and the
  // command lives on until the test ends it.
  expect(isRunning(lost)).toBe(true)
  process.kill(lost)
  host.dropConnections()

  // The server dies in the middle of a turn and comes back.
  const isBack = Promise.withResolvers<void>()
  answers.push(
    { toolCalls: [{ name: 'host_exec', args: { command: 'echo once >> started.log; sleep 300' } }] },
    { holdStart: isBack.promise, toolCalls: [{ name: 'fs_read_file', args: { filePath: 'started.log' } }] },
    { text: '又连上了' },
  )
  await send(page, '跑一个长命令')
  // The server may be halted only after the command has left its trace, or the count of 'once'
  // further down would prove nothing.
  await until(() => existsSync(join(worktree, 'started.log'))).toBe(true)
  await host.halt()
  await page.waitForSelector('#composer-workspace.is-disconnected')
  await until(() => page.textContent('#ssh-panel-state')).toBe('已断开')
  await host.restart()
  await page.waitForSelector('#composer-workspace:not(.is-disconnected)')
  // The model's next answer was held back until now, so its file read goes over the new
  // connection.
  isBack.resolve()
  await answered(page, '又连上了')
  // One 'once' in the file means that the interrupted command was not run a second time after the
  // connection came back.
  expect(toolResults(1)[0]?.match(/once/g)).toHaveLength(1)

  // After a new installation of the server only the user can accept its key.
  await host.changeHostKey()
  await until(() => page.textContent('#ssh-panel-state')).toBe('已断开')
  await until(() => page.textContent('#meta-remote-gateway')).toBe('索引 Agent 未启动')
  // Both happen in one step inside the page, so the focus is already in the chat field when the
  // attempt fails. In that state a toast must report it, with no dialog opening over the field.
  await page.evaluate(() => {
    document.getElementById('ssh-panel-reconnect')!.click()
    document.getElementById('chat-input')!.focus()
  })
  await page.locator('.agent-toast', { hasText: '重连失败' }).waitFor()
  expect(await page.isVisible('#ssh-connect-overlay'), 'it would take what is typed').toBe(false)
  await page.click('#ssh-panel-reconnect')
  await page.waitForSelector('#ssh-saved-key-row')
  await page.getByRole('button', { name: '确认并更新指纹' }).click()
  await page.waitForSelector('#ssh-connect-overlay', { state: 'hidden' })
  await until(() => page.textContent('#ssh-panel-state')).toBe('已连接')
  // The session comes back to the same worktree, so the work in it outlasts a change of the
  // server's key.
  expect(await page.textContent('#ssh-panel-folder')).toBe(worktree)

  // Nobody but the session can apply what is left in its copy.
  await page.locator('.history-row.active').hover()
  await page.locator('.history-row.active').getByText('×').click()
  await page.getByText(/个文件的改动还没有应用到项目/).waitFor()
  // Cancelling keeps the session, which the restart below needs: it looks for this conversation's
  // last answer.
  await page.click('[data-answer=cancel]')

  // The daemon ends with the program, and the next start finds everything in place. Until the host answers, only what
  // needs it waits.
  await app.program.quit()
  await until(() => [...host.daemons(), ...host.cores()]).toEqual([])
  // The host is paused before the program starts again, so the conversation has to appear without
  // any answer from it, while the file list has to wait.
  host.pause()
  await app.restart()
  await app.page.getByText('又连上了').waitFor()
  await app.page.click('#side-tab-files')
  expect(await app.page.isVisible('#composer-workspace.is-disconnected')).toBe(true)
  host.resume()
  await app.page.locator('[data-side-pane=files]').getByText('check.sh').waitFor()
  await app.page.waitForSelector('#composer-workspace:not(.is-disconnected)')
  await until(host.daemons).toHaveLength(1)
  await until(app.mainLog).toMatch(/远程 Agent \S+ 已就绪（内容/)
  expect(app.mainLog().match(/正在注入/g)).toHaveLength(1)
})
