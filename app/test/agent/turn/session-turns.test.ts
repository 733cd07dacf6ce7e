// Who has a session, and who waits for it.
import { expect, test } from 'vitest'
import {
  askerOf,
  beginPageTurn,
  claimSessionTurn,
  endPageTurn,
  type PageTurnRequest,
  strangerIn,
} from '../../../src/agent/turn/session-turns.ts'

/**
 * The start callback records the name, so an empty list means that the claim is still waiting. It
 * is filled at once if the session is free.
 */
function claim(sessionId: string, name: string, group?: string) {
  const started: string[] = []
  const turn = claimSessionTurn(sessionId, { asker: { kind: 'peer', name }, group, start: () => started.push(name) })
  return { started, end: () => turn[Symbol.dispose]() }
}

test('a turn of the running group that outlasts the first one keeps the others waiting', () => {
  const task = claim('s', 'task', 'task')
  const other = claim('s', 'other')
  // The group is already running, so this claim starts at once, ahead of the one that queued
  // before it. The session passes on only when the last member of the group has ended.
  const page = claim('s', 'page', 'task')
  expect(page.started).toEqual(['page'])
  task.end()
  expect(other.started).toEqual([])
  page.end()
  expect(other.started).toEqual(['other'])
  other.end()
  expect(askerOf('s')).toBeUndefined()
})

test('a page’s turn that is given up while it waits does not take the session later', async () => {
  const page = new AbortController()
  const channel = claim('s', 'channel')
  // Without a purpose, a page's turn does not wait for a busy session but gets false right away.
  // Only the queued one stays in line.
  expect(await beginPageTurn({ sessionId: 's', turnId: 'new' }, page.signal)).toBe(false)
  const queued = beginPageTurn({ sessionId: 's', turnId: 'queued', purpose: 'queued' }, page.signal)
  // Giving up must come before the channel ends, as that is when the waiting turn would be handed
  // the session.
  endPageTurn({ turnId: 'queued' })
  channel.end()
  expect(askerOf('s')).toBeUndefined()
  expect(await queued).toBe(false)

  expect(await beginPageTurn({ sessionId: 's', turnId: 'next' }, page.signal)).toBe(true)
  const later = claim('s', 'later')
  expect(later.started).toEqual([])
  // A page that goes away frees the session by itself, with no call to endPageTurn.
  page.abort()
  expect(later.started).toEqual(['later'])
  later.end()
})

test('a paused turn is not cut off, and belongs to its page until another one sends something', async () => {
  const [page, tab] = [new AbortController(), new AbortController()]
  const begin = (from: AbortController, turnId: string, purpose?: PageTurnRequest['purpose']) =>
    beginPageTurn({ sessionId: 's', turnId, purpose }, from.signal)
  async function pause() {
    expect(await begin(page, 'long')).toBe(true)
    endPageTurn({ turnId: 'long', isPaused: true })
  }
  await pause()
  // While a turn is paused, a recovery is refused to its own page and to another one alike.
  for (const visitor of [page, tab]) expect(await begin(visitor, 'visit', 'recovery')).toBe(false)
  expect(await begin(page, 'newer')).toBe(true)
  expect(endPageTurn({ turnId: 'long' }), 'whoever began it lets go of it').toBe(false)
  expect(endPageTurn({ turnId: 'long', forGood: true }), 'its own page closes it').toBe(true)
  endPageTurn({ turnId: 'newer' })

  await pause()
  expect(await begin(page, 'long', 'resume')).toBe(true)
  endPageTurn({ turnId: 'long' })

  await pause()
  // Sending from another page takes the paused turn away from its owner: it can be neither closed
  // for good nor resumed afterwards.
  expect(await begin(tab, 'other')).toBe(true)
  expect(endPageTurn({ turnId: 'long', forGood: true })).toBe(false)
  endPageTurn({ turnId: 'other' })
  expect(await begin(page, 'long', 'resume')).toBe(false)
  endPageTurn({ turnId: 'long' })

  await pause()
  // Once the owning page is gone, nothing is left to protect, and the recovery refused above gets
  // through.
  page.abort()
  expect(await begin(tab, 'visit', 'recovery')).toBe(true)
  endPageTurn({ turnId: 'visit' })
  expect(askerOf('s')).toBeUndefined()
})

test("a peer's task that was paused, and is continued at the desk, still works for the peer", async () => {
  const page = new AbortController()
  const task = claim('s', 'dan', 'task')
  // The task id puts this turn in the group of the peer's claim, so it starts beside it and counts
  // as the peer's work even after that claim ends.
  expect(await beginPageTurn({ sessionId: 's', turnId: 'long', taskId: 'task' }, page.signal)).toBe(true)
  task.end() // its budget is used up: the task has ended, and what is left of it can be continued
  expect(strangerIn('s')).toContain('dan')
  endPageTurn({ turnId: 'long', isPaused: true })
  expect(strangerIn('s')).toBe('')
  // The resume names neither task nor peer, so the link to dan must have been kept with the paused
  // turn.
  expect(await beginPageTurn({ sessionId: 's', turnId: 'long', purpose: 'resume' }, page.signal)).toBe(true)
  expect(strangerIn('s')).toContain('dan')
  endPageTurn({ turnId: 'long' })

  // A page that was loaded anew knows it only from the record.
  expect(
    await beginPageTurn({ sessionId: 's', turnId: 'anew', peer: { name: 'dan', id: 'peer_d' } }, page.signal),
  ).toBe(true)
  expect(strangerIn('s')).toContain('peer_d')
  endPageTurn({ turnId: 'anew' })
})
