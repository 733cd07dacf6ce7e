/*
 * Plays a remote host through a fake sshExec and counts how often the service runs a type check
 * there. The service starts a watch, polls the host's file stamps and also reacts to scheduled
 * writes. Time is faked, and during measures the checks that start within a span, so each
 * expectation builds on the state left by the one before.
 */
import { expect, test, vi } from 'vitest'
import { createLspDiagnosticsService } from '../../../src/services/lsp/diagnostics/diagnostics-service.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const POLL_MS = 25_000
const SLOW_PAUSE_MS = 300_000

test('on a host one check serves all changed files, follows only a change, and rests after it was given up', async () => {
  vi.useFakeTimers()
  const service = createLspDiagnosticsService({
    userDataPath: tempDir(),
    log() {},
    logDebug() {},
    onStoreUpdated() {},
  })
  const host = { stamps: '1 5 a.ts\n1 5 b.ts\n', isSlow: false, checks: 0, atOnce: 0 }
  async function sshExec(command: string) {
    if (command.includes('ls -1d')) return { code: 0, stdout: 'tsconfig.json\n', stderr: '' }
    // Commands without npx get the file stamps, by which the service can tell whether anything has
    // changed.
    if (!command.includes('npx')) return { code: 0, stdout: `${host.stamps}\0`, stderr: '' }
    host.checks++
    // Counted up before the pause and down after it, so two overlapping checks would show as 2.
    expect(++host.atOnce).toBe(1)
    await new Promise((resolve) => setTimeout(resolve, 1000))
    host.atOnce--
    if (host.isSlow) throw Object.assign(new Error('late'), { code: 'SSH_EXEC_TIMEOUT' })
    return { code: 2, stdout: 'b.ts(1,1): error TS1: wrong\n', stderr: '' }
  }
  /** How many checks that takes. */
  async function during(ms: number, act: () => unknown = () => {}) {
    const before = host.checks
    act()
    await vi.advanceTimersByTimeAsync(ms)
    return host.checks - before
  }
  const write = (...files: string[]) => {
    for (const file of files) void service.scheduleFileDiagnosticsRefresh('/p', `/p/${file}`, sshExec)
  }

  expect(await during(POLL_MS - 1, () => service.startWorkspaceDiagnosticsWatch('/p', sshExec))).toBe(1)
  expect(service.getWorkspaceStoreSnapshot('/p')).toMatchObject([{ file: '/p/b.ts' }])
  // Three polls see the same stamps, so none of them leads to a check.
  expect(await during(3 * POLL_MS)).toBe(0)
  expect(await during(POLL_MS + 1000, () => (host.stamps += '2 1 c.ts\n'))).toBe(1)
  expect(await during(5000, () => write('a.ts', 'b.ts', 'c.ts', 'd.ts'))).toBe(1)
  const second = () => void setTimeout(() => write('b.ts', 'c.ts'), 500)
  // The second write comes after 500 ms, while the first check still needs its 1000 ms. It is not
  // lost but gets one check afterwards.
  expect(await during(5000, () => [write('a.ts'), second()])).toBe(2)

  host.isSlow = true
  expect(await during(5000, () => write('a.ts'))).toBe(1)
  host.isSlow = false
  // 290 s after the failed span the pause still holds, even for fresh writes; the next 20 s take
  // the clock past it.
  expect(await during(SLOW_PAUSE_MS - 10_000, () => write('a.ts', 'b.ts'))).toBe(0)
  expect(await during(20_000).then(() => during(5000, () => write('a.ts')))).toBe(1)
  // Shut down while the clock is still the fake one under which the service set its timers.
  await service.shutdown()
  vi.useRealTimers()
})
