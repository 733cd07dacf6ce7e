// Whole programs on a network of their own: a desktop in its real window, and agents without one.

import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { writeJsonFile } from '../../../src/foundation/base/json-file.ts'
import { PEER_KEY_FILE } from '../../../src/foundation/home/user-data-dir.ts'
import { digitsOf } from '../../../src/services/peer/peer-id.ts'
import { loadPeerKey } from '../../../src/services/peer/peer-key.ts'
import { type ReceivedRequest, type ScriptedAnswer, startModelService } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { createDesktopUser, type DesktopUser } from '../../fixtures/desktop/desktop-program.ts'
import { startPhone } from '../../fixtures/desktop/phone.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { createLan, type Lan } from '../../fixtures/network/lan.ts'
import { until } from '../../fixtures/waiting.ts'
import {
  answered,
  newChat,
  questions,
  send,
  textOfRequest,
  viewedSession,
} from '../../renderer/sessions/session-steps.ts'
import { sendPlainly } from './peer-agents.ts'

/** Made before the programs start, so that each can allow the others. */
const keyDir = mkdtempSync(join(tmpdir(), 'peer-keys-'))
/**
 * Nothing else here writes into keyDir, so a name's key file is there only once this has been
 * called for that name. Later calls read the same file and give the same id.
 */
const idOf = (name: string) => loadPeerKey(join(keyDir, name), () => {}).peerId

/**
 * Gives a user's data directory an identity before its program starts. Bob's role holds markup on
 * purpose: Ann's panel must later show the tags as text, and they would vanish from innerText if
 * they were parsed.
 */
function makePeer({ userData }: DesktopUser, name: string, allows: string[] = []) {
  const write = (file: string, content: object) => writeJsonFile(join(userData, 'peer', file), content)
  write('settings.json', {})
  write('identity.json', { peerId: idOf(name), name, role: name === 'bob' ? '<b>前端</b>' : '' })
  // This has to follow idOf(name) above, which sees to it that the key file exists. The program
  // then runs under the very id that the others were told to allow.
  copyFileSync(join(keyDir, name), join(userData, PEER_KEY_FILE))
  // Decisions are keyed by id, not by name. Without `allows` the file holds an empty object, so
  // this peer starts with nobody allowed.
  write('trusted-peers.json', Object.fromEntries(allows.map((other) => [idOf(other), { status: 'allow' }])))
}

/** Says whose it is and what it was told; `call {…}` in a letter makes it call that tool first. */
function echo(name: string) {
  return ({ body }: ReceivedRequest): ScriptedAnswer => {
    // The last user message with "say " or "call " is the question, whatever was added after it.
    // If there is none the index is -1, the question becomes the text "undefined" and the answer
    // has no word to repeat.
    const asked = body.messages.findLastIndex(({ role, content }) => role === 'user' && /say |call /.test(`${content}`))
    const question = `${body.messages[asked]?.content}`
    // Only results after the question count. A tool result of an earlier turn would otherwise pass
    // for this one's, and the new call would never be made.
    const result = body.messages.slice(asked).findLast(({ role }) => role === 'tool')
    // The greedy match runs to the last brace, so the nested `args` object stays whole.
    const call = /call (\{.*\})/.exec(question)?.[1]
    if (call && !result) return { toolCalls: [JSON.parse(call)] }
    // A tool's result goes before a word to say: "say hello" gives "bob answers hello", while a
    // call is answered with the whole content of its result.
    return { text: `${name} answers ${result?.content ?? /say (\w+)/.exec(question)?.[1]}` }
  }
}

/**
 * Builds the text that makes echo call a tool. JSON.stringify keeps it on one line, which the
 * pattern in echo needs, as its dot does not match line breaks.
 */
const calling = (name: string, args: object) => `call ${JSON.stringify({ name, args })}`

/**
 * Vitest runs these hooks in reverse order, so the network, registered first, closes after the
 * programs and models that use it.
 */
async function startLan() {
  const lan = await createLan(tempDir())
  onTestFinished(lan.close)
  return lan
}

async function startServer(lan: Lan, name: string, allows: string[]) {
  const [host, model] = await Promise.all([lan.addHost(), startModelService(echo(name))])
  onTestFinished(model.close)
  // The model listens in the test's own process, outside the host's network, so its port has to be
  // brought in before the program can ask it anything.
  await host.bringIn(Number(new URL(model.baseUrl).port))
  const user = createDesktopUser(tempDir())
  user.configureModel(model.baseUrl)
  makePeer(user, name, allows)

  async function start() {
    // The launcher's first element is dropped because spawn gets the command as an argument of its
    // own.
    const command = [...host.launcher.slice(1), process.execPath, join(APP_ROOT, 'src/headless/main.ts'), 'serve']
    // The child inherits nothing else from the test's environment, so a developer's own home and
    // settings don't reach it.
    const env = { PATH: process.env.PATH, HOME: user.home, ZOLVAR_USER_DATA: user.userData }
    const child = spawn('nsenter', command, { env, stdio: ['ignore', 'ignore', 'pipe'] })
    const ended = once(child, 'exit')
    const end = (signal: NodeJS.Signals) => child.kill(signal) && ended
    // After an earlier SIGKILL this still ends at once: kill returns false for a child that is
    // gone, and `end` then gives false instead of waiting.
    onTestFinished(async () => void (await end('SIGTERM')))
    let log = ''
    child.stderr.on('data', (bytes) => {
      log += bytes
    })
    await expect.poll(() => log).toContain('内网 agent 互通已启动')
    return { pid: child.pid, end }
  }
  // `process` is the first run only. Calling `start` again runs a new one on the same host and
  // user data, and `process` goes on naming the old one.
  return { host, model, user, start, process: await start() }
}

test('three agents find each other, talk, lease and meet in a room; one is killed and returns', async () => {
  const lan = await startLan()
  const host = await lan.addHost()
  const [bob, cy] = [await startServer(lan, 'bob', ['ann', 'cy']), await startServer(lan, 'cy', ['ann', 'bob'])]
  // Ann allows nobody yet, while both others already allow her. So her messages get through at
  // once, and only what comes back has to wait for her decision.
  const app = await startDesktop(echo('ann'), { host, prepare: (user) => makePeer(user, 'ann') })
  const { page } = app
  const row = (name: string) => page.locator('#peer-list .bot-row', { hasText: name })
  const toast = (text: string) => page.locator('.agent-toast', { hasText: text }).last().waitFor()
  // Each session has its own panel.
  const showPane = async () => (await page.isVisible('#bot-pane')) || page.click('#side-tab-bot')
  const chat = () => page.innerText('#chat-list')

  await showPane()
  await until(() => row('bob').innerText()).toMatch(/未确认.*自称：<b>前端<\/b>.*10\.77\.0\.2:17350/s)
  // The form stays open until the room is made, and follows whom she allows meanwhile.
  await page.click('#bot-layers [data-layer=rooms]')
  await page.click('#bot-room-new')
  await page.click('#bot-layers [data-layer=peers]')
  await row('cy').getByRole('button', { name: '允许' }).click()
  await toast('对方之后发来的消息会投递到它的会话')

  // Bob's reply is held until Ann has allowed him, also when she puts the question off.
  await row('bob').getByRole('button', { name: '发消息' }).click()
  // The message must not be sent before the binding shows, or it would go to Ann's own model,
  // which is checked below to have had no request.
  await until(() => page.innerText('#peer-session-row')).toContain('当前会话已绑定对端：bob')
  await send(page, 'say hello')
  await until(() => page.innerText('#peer-trust-overlay:popover-open')).toMatch(
    /bob 想与你的 agent 互通。\s*bob answers hello/,
  )
  expect(await page.innerText('#peer-trust-proof')).toContain(digitsOf(idOf('bob')))
  expect(await page.evaluate(() => document.activeElement?.id), 'she can go on typing').toBe('chat-input')
  await page.click('#peer-trust-close')
  await showPane()
  await until(() => row('bob').innerText()).toContain('待确认 1 条')
  expect(await chat()).toContain('已发给 bob，等对方回复…')
  expect(await chat()).not.toContain('bob answers')
  await row('bob').getByRole('button', { name: '允许' }).click()
  // Allowing him releases the reply that was held, and the note about waiting gives way to it.
  await until(chat).toMatch(/say hello.*【bob 的回复】\s*bob answers hello/s)
  expect(await chat()).not.toContain('等对方回复')
  expect(textOfRequest(bob.model.requests[0]!)).toContain('【内网 Agent 来信 · ann】')
  expect(app.model.requests).toEqual([])
  expect(await page.innerText('.history-folder-peer')).toMatch(/Bot 对话.*与 bob 的对话/s)

  // Bob's model asks Ann's, in her window, and gets her answer.
  await send(page, calling('peer_send', { peer: 'ANN', text: 'say pong', expectReply: true }))
  // Bob's model calls the tool, Ann's model says "ann answers pong", and that comes back as the
  // tool's result, which Bob's echo repeats. The capitals in "ANN" show that case doesn't matter
  // in a name.
  await until(chat).toMatch(/bob answers .*"reply":\s*"ann answers pong"/s)
  // Ann's letter to Bob was the first hop, and his to her within the same turn is the second.
  expect(textOfRequest(app.model.requests[0]!)).toContain('跳数：2')

  // Bob's lease excludes Ann's.
  await send(page, calling('peer_claim', { action: 'acquire', key: 'src/a.ts', note: 'mine' }))
  // Ann's panel has to show Bob's lease before she tries for the key herself, or her attempt might
  // come first and succeed.
  await until(() => row('bob').innerText()).toContain('文件 · src/a.ts')
  await until(chat).toContain('"expiresAt"')
  // A new chat is bound to nobody, so this time it is Ann's own model that makes the call, and it
  // is referred to Bob as the holder.
  await newChat(page)
  await send(page, calling('peer_claim', { action: 'acquire', key: 'src/a.ts' }))
  await answered(page, '先用 peer_send 问 bob 能否让给你')

  // What waits for the end of a turn was written to her own agent, though that turn binds the session to Bob.
  const both = [calling('peer_send', { peer: 'bob', text: 'say done', expectReply: true }), 'say mine']
  // Both texts are submitted in one go inside the page. With two separate steps from the test, the
  // first turn could be over before the second text is sent, and nothing would have waited.
  await page.evaluate(`{
    const input = document.getElementById('chat-input')
    for (input.value of ${JSON.stringify(both)}) input.form.requestSubmit()
  }`)
  await answered(page, 'ann answers mine')

  await showPane()
  await page.click('#bot-layers [data-layer=rooms]')
  await page.fill('#bot-room-title', '修发票')
  for (const name of ['bob', 'cy']) await page.check(`#bot-room-members [value=${idOf(name)}]`)
  await page.press('#bot-room-title', 'Enter')
  await page.click('#bot-room-list .bot-row-main')
  async function tellRoom(text: string) {
    await page.fill('#bot-room-text', text)
    await page.click('#bot-room-send')
  }
  await tellRoom('say ready')
  await toast('已发给 2 台')
  // A draft is left in the field while answers come in. They must take neither its text nor its
  // focus, and leaving the room and opening it again must keep it too.
  await page.fill('#bot-room-text', 'half a sent')
  const said = () => page.locator('.bot-message:not(.is-own) .bot-message-text').allInnerTexts()
  // Sorted, because either of the two may answer first.
  await until(async () => (await said()).sort()).toEqual(['bob answers ready', 'cy answers ready'])
  expect(await page.inputValue('#bot-room-text:focus')).toBe('half a sent')
  await page.click('#bot-room-back')
  await page.click('#bot-room-list .bot-row-main')
  expect(await page.inputValue('#bot-room-text')).toBe('half a sent')

  // SIGKILL leaves Cy no chance to say goodbye, so Ann learns of it only when the next message
  // fails.
  await cy.process.end('SIGKILL')
  await tellRoom('say more')
  await toast('cy 没送达（房间不会自动重试）')
  // Cy returns with the same key and so the same id, which is why the room still counts it as a
  // member.
  await cy.start()
  await tellRoom('say back')
  await until(said).toContain('cy answers back')
  await until(said).toContain('bob answers back')
  // Each of her own messages stands there once, including the one that did not reach Cy.
  expect(await page.locator('.is-own .bot-message-text').allInnerTexts()).toEqual(['say ready', 'say more', 'say back'])
  await page.click('#bot-room-detail-close')
  await page.waitForSelector('#bot-room-closed-note')
  expect(await page.isVisible('#bot-room-text')).toBe(false)

  // Of a newcomer's held messages the first runs a turn; the others find the session busy, and are kept.
  const ann = { host: '127.0.0.1', port: await host.bringOut(17350) }
  // Each letter is acknowledged before the next is sent, which fixes their order. Only the first
  // contains "say ", so echo finds its word there even when the others stand behind it.
  for (const text of ['say one', 'two', 'three']) await sendPlainly('dan', ann, { text })
  await page.click('#peer-trust-close')
  await showPane()
  await page.click('#bot-layers [data-layer=peers]')
  await row('dan').getByRole('button', { name: '允许' }).click()
  // Dan comes with a bare id and no key, so allowing him takes a second click under a warning. For
  // Bob, who has a key, one click was enough.
  await until(() => page.innerText('#peer-trust-proof')).toContain('任何人都可以冒充它')
  await page.click('#peer-trust-allow')
  await toast('3 条来信已投递到它的会话')
  await answered(page, 'ann answers one')
  await until(async () => (await questions(page)).join()).toMatch(/say one.*two.*three/s)

  await showPane()
  await page.click('#bot-settings')
  // The spaces around the role are there to be cut off: the notice below shows it without them.
  await page.fill('#peer-role', ' 发票模块 ')
  await page.press('#peer-role', 'Enter')
  await toast('别的机器会看到「自称：发票模块」')
  await page.uncheck('#peer-enabled')
  await until(() => page.textContent('#peer-status')).toBe('已关闭（不监听、不宣告）')
  await page.keyboard.press('Escape')

  // Decisions and bindings outlast a restart; an unbound session is the own model's again.
  await page.click(`.history-folder-peer [data-peer-id=${idOf('bob')}] .history-item-main`)
  await until(() => page.innerText('#peer-session-row')).toContain('bob')
  // Peers are switched off by now, so a message in Bob's session cannot be delivered, and the chat
  // has to say so.
  await send(page, 'say lost')
  await until(chat).toContain('未送达')
  await app.restart()
  // From here on the window is read through `app.page`, as `page` still stands for the one from
  // before the restart.
  await until(() => app.page.innerText('#peer-session-row')).toContain('已绑定对端：bob')
  await app.page.click('#peer-session-unlink')
  await app.page.waitForSelector('#peer-session-row', { state: 'hidden' })
  await send(app.page, 'say local')
  await answered(app.page, 'ann answers local')
  expect((await questions(app.page)).join()).toContain('bob answers back')
})

test('a phone shows what another computer has answered, and takes it for no task left undone', async () => {
  const lan = await startLan()
  const host = await lan.addHost()
  const app = await startDesktop(echo('ann'), {
    host,
    prepare(user) {
      user.phoneHost = '127.0.0.1'
      makePeer(user, 'ann')
      // This replaces the file that makePeer has just written, so it must come second. Dan is
      // entered under his plain name because sendPlainly uses that as his id.
      writeJsonFile(join(user.userData, 'peer', 'trusted-peers.json'), { dan: { status: 'allow' } })
    },
  })
  const token = readFileSync(join(app.userData, 'mobile-bridge-token.txt'), 'utf8')
  const phone = await startPhone(`http://127.0.0.1:${await host.bringOut(17331)}/#token=${token}`)
  await phone.send('say asked')
  await phone.shows('[data-message-id]', 'ann answers asked')
  // The reply is addressed to this session, the one that the phone's question opened and that
  // Ann's window now shows.
  const toSessionId = await viewedSession(app.page)
  const ann = { host: '127.0.0.1', port: await host.bringOut(17350) }
  await sendPlainly('dan', ann, { type: 'reply', text: 'It is in the cellar', to: { sessionId: toSessionId } })
  // The focus event is repeated with each try, so that the phone's page looks for news again
  // instead of being read once too early.
  await until(async () => {
    await phone.page.evaluate('dispatchEvent(new Event("focus"))')
    return phone.page.innerText('#messages')
  }).toContain('It is in the cellar')

  // What another machine has said or been told is nothing that this one has left undone, or is to do.
  async function showsNoOpenTask(text: string) {
    // Waiting for a result that follows the text makes the check below mean something: before it,
    // the notice could be missing merely because the phone had not heard yet.
    await until(() => phone.heard.join()).toMatch(new RegExp(`"content":"[^"]*${text}.*"type":"result"`, 's'))
    expect(await phone.page.innerText('#messages')).not.toContain('任务还没有做完')
  }
  await showsNoOpenTask('cellar')
  // The ids are passed as arguments because the function runs in the page, where the test's
  // variables don't exist. Dan's connection is closed by now, so the next message fails.
  await app.page.evaluate(([session, peer]) => zolvia.peerLinkSession(session!, peer!), [toSessionId, 'dan'])
  await send(app.page, 'say deleted')
  await app.page.locator('.peer-note', { hasText: '未送达' }).waitFor()
  await phone.page.evaluate('dispatchEvent(new Event("focus"))')
  await showsNoOpenTask('say deleted')
  await phone.send('say continued')
  await phone.shows('[data-message-id]', 'ann answers continued')
})

test('garbage, floods and huge frames reach no model, and leave the process alive and its memory level', async () => {
  const lan = await startLan()
  const [bob, attacker] = [await startServer(lan, 'bob', []), await lan.addHost()]
  const script = join(import.meta.dirname, '../../fixtures/network/hostile-peer.ts')
  // The promise is rejected if the script exits with an error, so a run that broke off cannot pass
  // for one that was withstood.
  const attack = () =>
    promisify(execFile)('nsenter', [...attacker.launcher.slice(1), process.execPath, script, bob.host.address])
  // Linux gives VmRSS in kB, hence the division by 1024.
  const megabytes = () =>
    Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${bob.process.pid}/status`, 'utf8'))![1]) / 1024

  await attack() // some 200 MB, for which the heap grows once
  const level = megabytes()
  await attack()
  // Growth is measured from the level after the first round. If the second round's 200 MB or so
  // were kept, the difference would go well past 120.
  expect(megabytes() - level).toBeLessThan(120)
  const info = await fetch(`http://127.0.0.1:${await bob.host.bringOut(17350)}/api/peer/info`)
  expect(await info.json()).toMatchObject({ ok: true, name: 'bob', port: 17350 })
  expect(bob.model.requests).toEqual([])
})
