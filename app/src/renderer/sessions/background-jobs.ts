// The jobs that a session's agent has left running, here and on the session's host.
import { gatewayCall } from '../core/gateway.ts'

/** On a host that is away none are known. */
export async function backgroundJobsOf(sessionId: string) {
  const listed = await Promise.all(
    [true, false].map((local) => gatewayCall('host.proc_list', { sessionId, local }).catch(() => ({ processes: [] }))),
  )
  const jobs = listed.flatMap(({ processes }) => processes.filter((job) => job.sessionId === sessionId))
  return [...new Map(jobs.map((job) => [job.id, job])).values()]
}

export const endJobs = (sessionId: string, jobs: readonly { id: string }[]) =>
  Promise.allSettled(jobs.map(({ id }) => gatewayCall('host.proc_kill', { id, sessionId })))
