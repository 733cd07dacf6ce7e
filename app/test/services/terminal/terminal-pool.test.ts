/*
 * Checks the terminal pool's bookkeeping with fake shells, so no process is started. Sessions are
 * registered under an id, and one of them at a time is attached to the pane. Output of the
 * attached session goes straight to the pane's callbacks; that of the others is kept until they
 * are attached. Eviction, kills and replacement all have to leave both the entries and the pane in
 * step.
 */
import { expect, test, vi } from 'vitest'
import type { TerminalHandle } from '../../../src/services/terminal/shell-session.ts'
import { createTerminalPool, workspaceMetaFromTarget } from '../../../src/services/terminal/terminal-pool.ts'

/**
 * `satisfies` checks the shape but keeps the mock types, so tests can still ask how often `kill`
 * was called.
 */
const fakeHandle = () => ({ write: vi.fn(), kill: vi.fn() }) satisfies TerminalHandle
const local = workspaceMetaFromTarget(null)

test('output goes to the pane that shows the session, and waits while none does', () => {
  const pool = createTerminalPool()
  const [a, b] = [vi.fn(), vi.fn()]
  pool.register('a', fakeHandle(), local)
  pool.register('b', fakeHandle(), local)
  pool.attach('a', { onData: a })
  pool.routeData('a', '1')
  pool.routeData('b', 'x'.repeat(600 * 1024))
  pool.attach('b', { onData: b })
  // Attaching `b` has taken the pane from `a`, so "2" waits for the next attach. "1" was delivered
  // already and is not repeated.
  pool.routeData('a', '2')
  expect(b.mock.calls).toEqual([['x'.repeat(256 * 1024)]])
  pool.attach('a', { onData: a })
  expect(a.mock.calls).toEqual([['1'], ['2']])
  // With nothing attached `write` has no receiver, but a session can still be written to by its
  // id, if that id is known.
  pool.detach()
  expect([
    pool.getAttachedSessionId(),
    pool.write('ls'),
    pool.writeForSession('b', 'ls'),
    pool.writeForSession('c', 'ls'),
  ]).toEqual([null, false, true, false])
})

test('the shell unused for longest makes room, never the one that is shown or runs a program', () => {
  vi.useFakeTimers()
  const log = vi.fn()
  const pool = createTerminalPool({ maxEntries: 4, log })
  const handles = ['a', 'server', 'b', 'c', 'd'].map((id) => {
    // Gives each shell a different time of last use. When `d` comes as the fifth for four places,
    // `a` is shown and `server` is busy, so `b` is the oldest that may go.
    vi.advanceTimersByTime(1)
    const handle = { ...fakeHandle(), isBusy: () => id === 'server' }
    pool.register(id, handle, local)
    if (id === 'a') pool.attach('a')
    return handle
  })
  expect(pool.listSessionIds()).toEqual(['a', 'server', 'c', 'd'])
  expect(handles[2]!.kill).toHaveBeenCalledOnce()
  expect(log.mock.calls).toEqual([['Terminal pool evicted b']])
})

test('a kill tells the pane that still shows the shell', () => {
  const pool = createTerminalPool()
  const onExit = vi.fn()
  // The first round kills the shell while it is shown, the second after a detach: only the first
  // reaches `onExit`, with null in place of an exit code.
  for (const detachFirst of [false, true]) {
    pool.register('a', fakeHandle(), local)
    pool.attach('a', { onExit })
    if (detachFirst) pool.detach('a')
    pool.kill('a')
    expect(pool.getEntry('a')).toBeNull()
  }
  expect(onExit.mock.calls).toEqual([[null]])
})

test('late reports of a replaced shell touch neither its successor nor the pane', () => {
  const pool = createTerminalPool()
  const [old, next] = [fakeHandle(), fakeHandle()]
  const pane = { onData: vi.fn(), onExit: vi.fn() }
  pool.register('a', old, local)
  pool.register('a', next, local)
  pool.attach('a', pane)
  expect(old.kill).toHaveBeenCalledOnce()
  // The third argument says which shell is reporting. The old one is no longer registered under
  // this id, so its text is dropped and its exit leaves the successor in place.
  pool.routeData('a', 'old', old)
  pool.routeExit('a', 1, old)
  pool.routeData('a', 'new', next)
  expect(pane.onData.mock.calls).toEqual([['new']])
  pool.routeExit('a', 0, next)
  expect(pane.onExit.mock.calls).toEqual([[0]])
})

test('shells are found by workspace and endpoint', () => {
  const ssh = { kind: 'ssh', host: 'box', port: 2222, username: 'ann', remotePath: '/srv/app/' } as const
  const meta = workspaceMetaFromTarget(ssh)
  expect(meta).toMatchObject({ endpointKey: 'ann@box:2222', workspaceKey: 'ssh:ann@box:2222|/srv/app' })
  expect(workspaceMetaFromTarget({ kind: 'local', path: '' })).toEqual(local)
  const pool = createTerminalPool()
  pool.register('local', fakeHandle(), local)
  pool.register('remote', fakeHandle(), meta)
  pool.register('other', fakeHandle(), workspaceMetaFromTarget({ ...ssh, port: 22 }))
  // The port is part of the endpoint, so the shell on port 22 of the same host stays.
  pool.killForRemoteEndpoint(meta.endpointKey, 'ssh')
  expect(pool.listSessionIds()).toEqual(['local', 'other'])
  // Ids are trimmed before they are compared: " local " keeps the session `local`.
  pool.killExceptSessionIds([' local ', ''])
  expect(pool.listSessionIds()).toEqual(['local'])
})
