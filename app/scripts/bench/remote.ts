// A workspace on an SSH host, here a real server on loopback: its first deployment, a later connect, and a read.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { createRemoteAgentFsAdapter, createRemoteFsAdapter } from '../../src/services/files/remote-fs.ts'
import { walkPackFiles } from '../../src/services/remote/pack/pack-layout.ts'
import {
  getRemoteAgentClient,
  invalidateRemoteAgentClient,
  type RemoteAgentCall,
} from '../../src/services/remote/remote-agent-client.ts'
import { createRemoteGatewayPool } from '../../src/services/remote/remote-gateway-pool.ts'
import { createSshSessionManager } from '../../src/services/ssh/ssh-session-manager.ts'
import { type RemoteHost, realPack, startRemoteHost } from '../../test/fixtures/ssh/remote-host.ts'
import { connectTrusting } from '../../test/fixtures/ssh/ssh-server.ts'
import type { BenchRow } from '../bench.ts'
import { type Goal, under } from '../bench-report.ts'
import { median, medianTime } from '../measure.ts'

/**
 * 51 bytes times 400 makes 20,400, the 20 KB of the row's name.
 */
const TEXT = 'const answer = 42 // the same line again and again\n'.repeat(400)

async function timeOf(run: () => Promise<unknown>) {
  const start = performance.now()
  await run()
  return performance.now() - start
}

/** One run of the program: it ends the daemon when it quits. */
function openDesktop(host: RemoteHost, packRoot: string, userDataPath: string) {
  const session = createSshSessionManager({ userDataPath })
  const pool = createRemoteGatewayPool({ log() {} })
  const target = host.targetOf('')
  // The client is looked up anew for each call, so the adapter can be built before any daemon
  // runs. The lookup relies on the pool knowing the target, so firstCall has to come before any
  // read through the daemon.
  const call: RemoteAgentCall = (...args) => getRemoteAgentClient(pool.getInfoForTarget(target)!).call(...args)
  return {
    session,
    overSftp: createRemoteFsAdapter(session, target),
    throughDaemon: createRemoteAgentFsAdapter(call, target),
    // Ends only when the daemon has answered a request, so the time covers everything up to a
    // usable workspace, not just a started process.
    async firstCall() {
      await pool.ensureForTarget(target, session, { packRoot, appVersion: 'bench', onProgress() {} })
      await call('workspace.get', {})
    },
    // Taken down from the top: first the client, then the pool, and last the SSH session that the
    // pool was given to work over.
    async [Symbol.asyncDispose]() {
      invalidateRemoteAgentClient()
      await pool.stopAll()
      await session.disconnect()
    },
  }
}

/** All rows come from one host, since deploying takes seconds. */
async function measureAll() {
  await using host = await startRemoteHost()
  const packRoot = realPack()
  // All the visits use this one folder, as they would be runs of one user's program on the same
  // machine.
  const userData = mkdtempSync(join(tmpdir(), 'zolvar-bench-'))
  writeFileSync(join(host.home, 'file.ts'), TEXT)

  async function firstVisit() {
    await using desktop = openDesktop(host, packRoot, userData)
    const { session, overSftp, throughDaemon } = desktop
    await connectTrusting(session.connect, host.login)
    const sftp = session.getSftp()
    // The floor of the deployment: the same files, sent one after another. Each overwrites the
    // same name, so no folders are needed on the host. Listing the pack is part of the time.
    const copy = await timeOf(async () => {
      for (const { abs } of await walkPackFiles(packRoot))
        await promisify(sftp.fastPut.bind(sftp))(abs, join(host.home, 'copy'))
    })
    // The properties are evaluated from top to bottom, and the order matters: deployment starts
    // the daemon that daemonRead then uses. The round trip is a bare stat over the open session.
    return {
      copy,
      deployment: await timeOf(desktop.firstCall),
      daemonRead: await medianTime(200, () => throughDaemon.readFile('file.ts')),
      sftpRead: await medianTime(50, () => overSftp.readFile('file.ts')),
      roundTrip: await medianTime(200, () => session.sftpStat(host.home)),
    }
  }

  // Must follow firstVisit, which has deployed to the host and, through connectTrusting, made the
  // first connection with this user folder. The ready time begins after the handshake and does not
  // contain it.
  async function laterVisit() {
    await using desktop = openDesktop(host, packRoot, userData)
    const handshake = await timeOf(() => desktop.session.connect(host.login))
    return { handshake, ready: await timeOf(desktop.firstCall) }
  }

  try {
    const first = await firstVisit()
    // The visits run one after another, since each await finishes before the next begins. Every
    // one opens and disposes of its own desktop, and disposal is not timed.
    const later = [await laterVisit(), await laterVisit(), await laterVisit()]
    const middle = (figure: 'handshake' | 'ready') => median(later.map((visit) => visit[figure]))
    return { ...first, handshake: middle('handshake'), ready: middle('ready') }
  } finally {
    rmSync(userData, { recursive: true })
  }
}

let figures: ReturnType<typeof measureAll> | undefined
/**
 * Taken from what measureAll returns, so a row naming a figure that does not exist fails the type
 * check.
 */
type Figure = keyof Awaited<ReturnType<typeof measureAll>>

const beside = (name: string, value: Figure, floorName: string, floor: Figure, goal?: Goal): BenchRow => ({
  name,
  unit: 'ms',
  floor: floorName,
  goal,
  async measure() {
    // The promise is stored before anything is awaited, so all four rows wait for the same single
    // run, in whatever order they are measured.
    figures ??= measureAll()
    const all = await figures
    return { value: all[value], floor: all[floor] }
  },
})

export const rows: BenchRow[] = [
  beside('a read of 20 KB through the daemon', 'daemonRead', 'a bare round trip', 'roundTrip'),
  beside('the same read over SFTP', 'sftpRead', 'a bare round trip', 'roundTrip'),
  beside('a prepared host, from the handshake to the first call', 'ready', 'the handshake', 'handshake', under(1000)),
  beside('the first deployment', 'deployment', "copying the pack's files", 'copy'),
]
