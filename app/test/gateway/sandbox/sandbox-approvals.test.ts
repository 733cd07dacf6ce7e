/*
 * Exercises the store that asks the user about a sandbox decision and remembers the yes. Each
 * question goes through ask(): an earlier grant that covers it answers at once, otherwise a
 * request is sent and its answer is waited for until a timeout. A request that ran out can still
 * be answered by its id through resolveLater(), which counts for the next attempt. The tests share
 * one approvals object within a test, so the order of the questions matters: each yes changes what
 * later ones meet.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runForCall } from '../../../src/foundation/core-client/run-cancel.ts'
import {
  createSandboxApprovals,
  GRANT_TTL_MS,
  type SandboxApprovalAnswer,
  type SandboxApprovalRequest,
} from '../../../src/gateway/sandbox/sandbox-approvals.ts'
import type { SandboxDecision } from '../../../src/gateway/sandbox/sandbox-policy.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * No path in the decision itself; the place comes from the second argument of ask() unless a test
 * adds paths.
 */
const write = { action: 'ask', category: 'write', reason: '目标不在工作区内', mode: 'workspace-write' } as const
const click: SandboxDecision = { ...write, category: 'os-control', scope: 'local-host' }

/** Answers every question with `answer` and keeps what was asked. */
function createApprovals(answer: () => SandboxApprovalAnswer | Promise<SandboxApprovalAnswer> = () => true) {
  const asked: SandboxApprovalRequest[] = []
  const lines: string[] = []
  // An object rather than a number, so that a test can move the time the store reads through
  // now().
  const clock = { now: 1_000_000 }
  const approvals = createSandboxApprovals({
    request(payload) {
      asked.push(payload)
      return answer()
    },
    log: (line) => lines.push(line),
    now: () => clock.now,
    timeoutMs: 20,
  })
  return { approvals, asked, lines, clock }
}

test('one approval covers a session, a category and a folder for two hours', async () => {
  const { approvals, asked, clock } = createApprovals()
  const ask = (sessionId: string, path: string | null, decision: SandboxDecision = write) =>
    approvals.ask(decision, { sessionId, path, tool: 'fs.write_file' })

  // The session id is given with spaces and must be stored trimmed, or the 's1' rows below would
  // not find this grant.
  expect(await ask(' s1 ', '/home/u/notes/a.md')).toMatchObject({
    granted: true,
    remembered: false,
    reason: '用户同意',
  })
  // The id joins a running number and the clock in base 36, here sbx-1-lfls for 1,000,000. The yes
  // covers the parent folder of the file, not the file alone.
  expect(asked[0]).toEqual({
    requestId: `sbx-1-${clock.now.toString(36)}`,
    mode: 'workspace-write',
    category: 'write',
    reason: '目标不在工作区内',
    detail: '',
    tool: 'fs.write_file',
    path: '/home/u/notes/a.md',
    covers: ['/home/u/notes'],
    sessionId: 's1',
  })
  // The rows run in order on one store, and each false row leaves a grant behind. C:\a.txt would
  // have the whole volume as its folder, so only the file itself is covered and C:\b.txt is asked
  // about again. In C:\dir the folder is covered, and a different case still finds it.
  for (const [sessionId, path, decision, remembered, why] of [
    ['s1', '/home/u/notes/b.md', write, true, 'the same folder'],
    ['s1', '/home/u/other/b.md', write, false, 'another folder'],
    ['s2', '/home/u/notes/b.md', write, false, 'another session'],
    ['s1', null, { ...write, category: 'network' }, false, 'a question without a place'],
    ['s1', null, { ...write, category: 'network' }, true, 'every later one of its kind'],
    ['s1', null, write, false, 'an install'],
    ['s1', null, { ...write, scope: 'workspace:/home/u' }, false, 'a thing with a name of its own'],
    ['s1', null, click, false, 'this machine'],
    ['s1', null, { ...click, scope: 'remote-host:h1' }, false, 'another machine'],
    ['s1', 'C:\\a.txt', write, false, 'a file in a volume root'],
    ['s1', 'C:\\b.txt', write, false, 'never the whole volume'],
    ['s1', 'C:\\dir\\a.txt', write, false, 'a folder of a volume'],
    ['s1', 'c:\\DIR\\b.txt', write, true, 'without regard to case'],
  ] as const)
    expect((await ask(sessionId, path, decision)).remembered, why).toBe(remembered)

  // Grants without a place, such as network or a click, are in force but have no path to list
  // here.
  expect(approvals.grantedPathsFor('s1')).toEqual([
    '/home/u/notes',
    '/home/u/other',
    'C:\\a.txt',
    'C:\\b.txt',
    'C:\\dir',
  ])
  // The limit is inclusive: a grant still holds when its age equals GRANT_TTL_MS and ends one
  // millisecond later.
  clock.now += GRANT_TTL_MS
  expect(approvals.grantedFor('s1', 'write', '/home/u/notes')).toBe(true)
  clock.now += 1
  expect(approvals.grantedFor('s1', 'write', '/home/u/notes')).toBe(false)
  expect(approvals.grantedPathsFor('s1')).toEqual([])
  expect(approvals.snapshot()).toEqual([])
})

test('of the places that a command names, an approval covers those that were shown', async () => {
  const { approvals, asked } = createApprovals()
  const ask = async (...paths: string[]) => {
    // Emptied in place, because request() pushes to this same array.
    asked.length = 0
    await approvals.ask({ ...write, paths }, { sessionId: 's1', path: paths[0] })
    return asked.map(({ path, detail }) => [path, detail])
  }
  await ask('/a/1')
  // /a is covered by the first yes, so the card starts at /b/1 and names both open places. That
  // single yes covers /b and /c, which is why the next call asks nothing.
  expect(await ask('/a/2', '/b/1', '/c/1')).toEqual([['/b/1', '/b/1, /c/1']])
  expect(await ask('/c/2', '/a/3')).toEqual([])
  const many = [1, 2, 3, 4, 5, 6].map((n) => `/many${n}/x`)
  // The card lists five places and the total of six. The yes reaches only the five that were
  // listed, so the same command asks once more, for the sixth alone.
  expect(await ask(...many)).toEqual([[many[0], `${many.slice(0, 5).join(', ')} 等 6 处`]])
  expect(await ask(...many)).toEqual([[many[5], many[5]]])
})

test('an approval for the SSH host says nothing about this machine', async () => {
  const { approvals, asked } = createApprovals()
  const place = { sessionId: 's1', path: '/srv/app/x' }
  // The same path is granted first for the remote host. It must stay out of the local list and
  // must not answer the local question; the later local yes leaves the remote one in force, so two
  // cards are enough for three calls.
  await approvals.ask(write, { ...place, remote: true })
  expect(approvals.grantedPathsFor('s1')).toEqual([])
  expect((await approvals.ask(write, place)).remembered).toBe(false)
  expect(approvals.grantedPathsFor('s1')).toEqual(['/srv/app'])
  expect((await approvals.ask(write, { ...place, remote: true })).remembered).toBe(true)
  expect(asked).toHaveLength(2)
})

test('leave for a folder alone holds where it is named again, and is shown without the mark', async () => {
  const { approvals, asked } = createApprovals()
  const ask = async (path: string) => (await approvals.ask(write, { sessionId: 's1', path, remote: true })).remembered
  // A closing '/.' means the folder itself and not what is in it. So '/srv/b' is remembered but
  // '/srv/b/x' asks; the yes to '/srv/x' then covers all of /srv, and with it '/srv/c/.'.
  for (const [path, remembered] of [
    ['/srv/b/.', false],
    ['/srv/b', true],
    ['/srv/b/x', false],
    ['/srv/x', false],
    ['/srv/c/.', true],
  ] as const)
    expect(await ask(path), path).toBe(remembered)
  expect(asked[0]).toMatchObject({ path: '/srv/b', covers: ['/srv/b'] })
})

test('leave for a folder that can not be looked at does not cover that a command removes it', async () => {
  const { approvals } = createApprovals()
  const dir = tempDir()
  // A link to itself fails every lookup beneath it, so whether ring/photos exists can not be found
  // out.
  symlinkSync('ring', join(dir, 'ring')) // as closed as a folder of the administrator
  const ask = async (path: string) =>
    (await approvals.ask({ ...write, paths: [`${dir}/${path}`] }, { sessionId: 's1' })).remembered
  // 'none' can be seen to be absent, so leave to make it also holds when it is named again. For
  // ring/photos that check fails, and the second question has to be put to the user.
  for (const [path, remembered] of [
    ['none/.', false],
    ['none', true],
    ['ring/photos/.', false],
    ['ring/photos', false],
  ] as const)
    expect(await ask(path), path).toBe(remembered)
})

test("what the user allows a stranger holds for the one call, and the use of a thing for the stranger's turn", async () => {
  // An empty turn stands for the user's own agent; any other text names the turn of a stranger.
  let turn = ''
  let answer: SandboxApprovalAnswer = true
  const asked: SandboxApprovalRequest[] = []
  const approvals = createSandboxApprovals({
    getAsker: () => turn,
    request(payload) {
      asked.push(payload)
      return answer
    },
  })
  const place = { sessionId: 's1', path: '/home/u/photos/a' }
  const ask = (id: string, decision: SandboxDecision = write) =>
    runForCall({ id, stop: new AbortController().signal }, async () => {
      // Tells a fresh yes (true) from an answer that came out of memory ('remembered').
      const { granted, remembered } = await approvals.ask(decision, place)
      return remembered ? 'remembered' : granted
    })
  expect([await ask('1'), await ask('2')], 'his own agent').toEqual([true, 'remembered'])
  turn = 'of bob'
  // The owner's grant is hidden while a stranger asks, not deleted; the last step of this test
  // meets it again.
  expect([approvals.grantedPathsFor('s1'), approvals.snapshot()]).toEqual([[], []])
  // Call 3 may repeat its write, but call 4 has to ask anew. A click is held for the turn instead,
  // so call 6 uses the yes given to call 5.
  expect([await ask('3'), await ask('3'), await ask('4')]).toEqual([true, 'remembered', true])
  expect([await ask('5', click), await ask('6', click)]).toEqual([true, 'remembered'])
  expect(asked.map(({ holdsFor }) => holdsFor)).toEqual([undefined, 'call', 'call', 'turn'])

  answer = { expired: true }
  // From here the user gives no yes in time, so a granted result can come only from memory.
  await ask('7')
  expect(approvals.resolveLater(asked.at(-1)!.requestId, true), 'that call is over').toMatchObject({ expired: true })
  // The click allowed in the earlier turn must not carry over to this one.
  turn = 'of bob, later'
  expect(await ask('8', click)).toBe(false)
  turn = ''
  expect(await ask('9')).toBe('remembered')
})

test('while the user is asked others go first, and the card of a stopped call counts for nothing', async () => {
  const { approvals, asked } = createApprovals()
  const steps: string[] = []
  const stop = new AbortController()
  // Leaving returns the way back, so the order of the steps shows that the call gives up its place
  // before it waits and takes it again afterwards.
  const leaveQueue = () => {
    steps.push('left')
    return async () => void steps.push('back')
  }
  const ask = (path: string) =>
    runForCall({ stop: stop.signal, leaveQueue }, () => approvals.ask(write, { sessionId: 's1', path }))
  // /a/2 is covered by the yes to /a/1 and shows no card, so the queue is left once, not twice.
  for (const path of ['/a/1', '/a/2']) await ask(path)
  expect(steps, 'only for a card').toEqual(['left', 'back'])
  stop.abort()
  await ask('/b/1')
  // asked[1] is the card for /b/1, since /a/2 added none. Its late yes is refused because the call
  // was already stopped.
  expect(approvals.resolveLater(asked[1]!.requestId, true)).toMatchObject({ ok: false, expired: true })
})

test('without a clear yes the answer is a refusal that says why', async () => {
  // Only the value true counts as a yes, so the text 'yes' is a refusal, and expired outweighs
  // granted. The promise that never settles is ended by the 20 ms timeout, while a rejected
  // request is reported as a missing channel with the error's message.
  for (const [answer, outcome] of [
    [() => ({ granted: 'yes' }), { reason: '用户拒绝' }],
    [() => undefined, { reason: '用户拒绝' }],
    [() => ({ granted: false, reason: '先别动' }), { reason: '先别动' }],
    [() => ({ granted: true, expired: true }), { expired: true, noChannel: false, reason: '等待确认超时' }],
    [() => new Promise<boolean>(() => {}), { expired: true, noChannel: false, reason: '等待确认超时' }],
    [() => Promise.reject(new Error('窗口已关闭')), { noChannel: true, reason: '确认请求失败：窗口已关闭' }],
  ] as const) {
    const { approvals } = createApprovals(answer)
    expect(await approvals.ask(write, { path: '/x/y' })).toMatchObject({ granted: false, ...outcome })
    // None of these outcomes may leave a grant behind.
    expect(approvals.snapshot()).toEqual([])
  }
  const { approvals, lines } = createApprovals()
  approvals.setRequest(null)
  expect(await approvals.ask(write, { path: '/x/y' })).toMatchObject({ granted: false, noChannel: true })
  // The dash stands in the log for a question without a session.
  expect(lines).toEqual(['SANDBOX_NO_APPROVAL_CHANNEL category=write session=-'])
})

test('a late answer counts for the next attempt, until the session is cleared', async () => {
  const { approvals, asked } = createApprovals(() => ({ expired: true }))
  const place = { sessionId: 's1', path: '/data/in/a' }
  await approvals.ask(write, place)
  const { requestId } = asked[0]!
  // A late no is accepted but does not close the request, so the same id can still take a yes
  // below.
  expect(approvals.resolveLater(requestId, false)).toMatchObject({ ok: true, granted: false })
  expect((await approvals.ask(write, place)).granted).toBe(false)
  expect(approvals.resolveLater(requestId, true)).toMatchObject({
    ok: true,
    granted: true,
    reason: '已记住本会话对该位置的授权',
    sessionId: 's1',
    scope: '/data/in',
  })
  // request() still answers expired, so this yes can come only from the late answer.
  expect(await approvals.ask(write, place)).toMatchObject({ granted: true, remembered: true })
  expect(approvals.grantedPathsFor('s1')).toEqual(['/data/in'])

  approvals.clearSession('s1')
  expect(approvals.grantedPathsFor('s1')).toEqual([])
  // Clearing the session drops its requests too: the old id now gets the same reply as one that
  // was never given out.
  for (const id of [requestId, 'sbx-99-x'])
    expect(approvals.resolveLater(id, true)).toMatchObject({ ok: false, expired: true })
})
