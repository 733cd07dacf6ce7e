// Who has a session, and who waits for it.
import { expect, test } from 'vitest'
import { askerOf, beginPageTurn, claimSessionTurn, endPageTurn } from '../../../src/agent/turn/session-turns.ts'

function claim(sessionId: string, name: string, group?: string) {
  const started: string[] = []
  const turn = claimSessionTurn(sessionId, { asker: { kind: 'peer', name }, group, start: () => started.push(name) })
  return { started, end: () => turn[Symbol.dispose]() }
}

test('a turn of the running group that outlasts the first one keeps the others waiting', () => {
  const task = claim('s', 'task', 'task')
  const other = claim('s', 'other')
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
  expect(await beginPageTurn({ sessionId: 's', turnId: 'new' }, page.signal)).toBe(false)
  const paused = beginPageTurn({ sessionId: 's', turnId: 'paused', waits: true }, page.signal)
  endPageTurn({ turnId: 'paused' })
  channel.end()
  expect(askerOf('s')).toBeUndefined()
  expect(await paused).toBe(false)

  expect(await beginPageTurn({ sessionId: 's', turnId: 'next' }, page.signal)).toBe(true)
  const later = claim('s', 'later')
  expect(later.started).toEqual([])
  page.abort()
  expect(later.started).toEqual(['later'])
  later.end()
})
