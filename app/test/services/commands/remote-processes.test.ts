/*
 * Tests detached jobs on an SSH host that is simulated on this machine, which is why local calls
 * can check the job's pid, its log folder and whether it still runs. `start` launches a job and
 * notes it, the tests then wait for, read, list or kill it by id, and a hook ends what is left.
 * What is known of a job outlives the connection object: most steps use a new one and still find
 * the job by its id.
 */
import { readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import {
  BOOT_ID,
  killRemoteProcess,
  listRemoteProcesses,
  type RemoteStart,
  readRemoteOutput,
  startRemoteDetached,
  takeSettledRemoteReports,
  waitRemoteProcess,
} from '../../../src/services/commands/remote-processes.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { thingsInTheWay } from '../../fixtures/files/things-in-the-way.ts'
import { isRunning } from '../../fixtures/processes.ts'
import { hostLogDir, losableHost } from '../../fixtures/ssh/losable-host.ts'
import { waitFor } from '../../fixtures/waiting.ts'

/**
 * Filled by `start` and emptied after each test, so that no job runs on when an assertion fails
 * halfway.
 */
const started: RemoteStart[] = []

async function start(
  command: string,
  options: { cwd?: string; sessionId?: string; ssh?: ReturnType<typeof losableHost> } = {},
) {
  // The spread comes after the default connection, so a test can put its own in its place.
  const job = await startRemoteDetached({ ssh: losableHost(), command, ...options })
  started.push(job)
  return job
}

afterEach(async () => {
  // Splicing empties the list for the next test. A start that failed has no pid and nothing to
  // end. The connection is a new one because a test may have cut its own.
  for (const { id, pid } of started.splice(0)) if (pid) await killRemoteProcess({ ssh: losableHost(), id })
})

test('a job runs as it was written, and a wait brings its end, code and output', async () => {
  const cwd = tempDir()
  const ssh = losableHost()
  // The command mixes both kinds of quotes, backticks, a line break and `set -e`. The comment at
  // its end would swallow whatever a wrapper appended to the same line, such as the step that
  // saves the exit code.
  const { id, logPath } = await start(`pwd; echo "it's \`echo ok\`" 'a b' >&2\nset -e; exit 3 # done`, { cwd })
  const end = await waitRemoteProcess({ ssh, id, waitMs: 20_000 })
  expect(end).toMatchObject({
    alive: false,
    exitCode: 3,
    stdout: cwd,
    stderr: "it's ok a b",
    truncated: false,
    logPath,
  })
  expect((end as { waitedMs: number }).waitedMs).toBeLessThan(19_000) // it ends with the job, not with the time
  expect(await takeSettledRemoteReports({ ssh })).toMatchObject({ count: 0 }) // the wait has told it
})

test('a folder that is missing starts nothing', async () => {
  // The folder is checked before the command runs. The failed start has an id but leaves no entry
  // behind it.
  const job = await start('touch /tmp/never', { cwd: '/no/such folder' })
  expect(job).toMatchObject({ pid: null, code: 1, stderr: expect.stringContaining('/no/such folder') })
  expect(await readRemoteOutput({ ssh: losableHost(), id: job.id })).toMatchObject({ errorCode: 'PROC_NOT_FOUND' })
})

test.each(thingsInTheWay)('logs stay out of what has the name of their folder: %s', async (_, put) => {
  // Earlier jobs may have made the real folder, so it has to go before the obstacle can take its
  // name.
  rmSync(hostLogDir, { recursive: true, force: true })
  onTestFinished(() => rmSync(hostLogDir, { recursive: true }))
  const elsewhere = put(hostLogDir)
  const { id, logPath } = await start('echo mine')
  // With the usual name taken, the logs go to a folder with the user's number in its name, which
  // only that user may enter. The place the obstacle leads to must stay empty.
  expect(dirname(logPath)).toBe(`${hostLogDir}-${process.getuid!()}`)
  expect(statSync(dirname(logPath)).mode & 0o777).toBe(0o700)
  expect(await waitRemoteProcess({ ssh: losableHost(), id })).toMatchObject({ exitCode: 0, stdout: 'mine', logPath })
  expect(readdirSync(elsewhere)).toEqual([])
})

test('ending a job ends all that it started', async () => {
  const ssh = losableHost()
  // The escaped dollars keep the outer shell from filling in its own pid, so the inner shell
  // prints its number. That one ignores TERM, so a kill that stops at TERM would leave it running.
  const { id } = await start(`sh -c "trap '' TERM; echo \\$\\$; while :; do sleep 1; done" & wait`, {
    sessionId: 'kill',
  })
  const output = await readRemoteOutput({ ssh, id, waitMs: 10_000 })
  expect(output).toMatchObject({ alive: true, exitCode: null, hint: '进程仍在运行，上面是到目前为止的输出。' })
  const pid = (output as { stdout: string }).stdout
  expect(await waitRemoteProcess({ ssh, id, waitMs: 1000 })).toMatchObject({ alive: true, exitCode: null, stdout: pid })

  await killRemoteProcess({ ssh, id })
  // The list is polled because the job may need a moment to disappear after the kill.
  await waitFor(async () => expect(await listRemoteProcesses({ ssh, sessionId: 'kill' })).toMatchObject({ count: 0 }))
  expect(isRunning(Number(pid))).toBe(false)
  const take = () => takeSettledRemoteReports({ ssh, sessionId: 'kill' })
  // A killed job never gets to save an exit code, so its end is reported with null, and only once.
  expect(await take()).toMatchObject({ jobs: [{ id, exitCode: null, stdout: pid, remote: true }] })
  expect(await take()).toMatchObject({ jobs: [] })
})

test('sessions and hosts are kept apart', async () => {
  const { id, pid } = await start('sleep 600', { sessionId: 'mine' })
  const ssh = losableHost()
  // As with local processes, a foreign id is told apart from an unknown one, but a foreign pid is
  // not.
  expect(await killRemoteProcess({ ssh, id, sessionId: 'other' })).toMatchObject({ errorCode: 'PROC_SESSION_MISMATCH' })
  expect(await killRemoteProcess({ ssh, pid, sessionId: 'other' })).toMatchObject({ errorCode: 'PROC_NOT_FOUND' })
  expect(await listRemoteProcesses({ ssh, sessionId: 'other' })).toMatchObject({ count: 0 })
  // The id belongs to the host on which it was started, so a connection to another host doesn't
  // know it.
  expect(await killRemoteProcess({ ssh: losableHost('elsewhere'), id })).toMatchObject({ errorCode: 'PROC_NOT_FOUND' })
  expect(await listRemoteProcesses({ ssh, sessionId: 'mine' })).toMatchObject({ processes: [{ id, pid, alive: true }] })
})

test('after a new start of the host a number means another process', async () => {
  const bootId = join(tempDir(), 'boot')
  writeFileSync(bootId, 'first')
  const host = losableHost()
  // Each command line reads the test's own file in place of the system's boot id, so rewriting
  // that file looks like a restart of the host.
  const ssh = { ...host, exec: (line: string, cwd?: string | null) => host.exec(line.replaceAll(BOOT_ID, bootId), cwd) }
  const { id, pid } = await start('sleep 600', { sessionId: 'boot', ssh })
  // The hook can't end this job: it uses a plain connection, whose boot id differs from the
  // 'first' noted at the start. The negative number signals the job's whole process group.
  onTestFinished(() => void process.kill(-pid!))
  expect(await listRemoteProcesses({ ssh, sessionId: 'boot' })).toMatchObject({ count: 1 })
  writeFileSync(bootId, 'second')
  // The kill reports the job as gone without signalling its number, and the process is in fact
  // still running.
  expect(await killRemoteProcess({ ssh, id })).toMatchObject({ killed: [{ alive: false }] })
  expect(isRunning(pid!)).toBe(true)
  const cleared = { ...ssh, sftpStat: () => Promise.reject(new Error('no such file')) } // with the host's /tmp
  const hint = expect.stringMatching(/^这次读不到日志/)
  expect(await readRemoteOutput({ ssh: cleared, id })).toMatchObject({ alive: false, outputUnreadable: true, hint })
})

test('a lost connection ends no job, and unreadable logs are not empty ones', async () => {
  const ssh = losableHost()
  const { id } = await start('true', { sessionId: 'lost' })
  ssh.connected = false
  // `true` is over almost at once, but without a connection nobody has seen that. The last known
  // state stands, so it stays alive in the list and no end is reported.
  expect(await listRemoteProcesses({ ssh, sessionId: 'lost' })).toMatchObject({ processes: [{ id, alive: true }] })
  expect(await takeSettledRemoteReports({ ssh, sessionId: 'lost' })).toMatchObject({ count: 0 })
  expect(await killRemoteProcess({ ssh, id })).toMatchObject({
    errorCode: 'PROC_KILL_FAILED',
    error: '结束远端进程失败：SSH 未连接',
  })
  ssh.sftpStat = () => Promise.reject(new Error('no SFTP'))
  // The flag is what tells this empty stdout from that of a job that printed nothing.
  expect(await readRemoteOutput({ ssh, id })).toMatchObject({ alive: true, outputUnreadable: true, stdout: '' })
})
