// What the measurements share.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import http from 'node:http'

export function median(samples: number[]): number {
  const sorted = samples.toSorted((a, b) => a - b)
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN
}

/** The median time of one run, in milliseconds; the first run warms up and does not count. */
export async function medianTime(times: number, run: () => unknown): Promise<number> {
  const samples: number[] = []
  for (let i = 0; i <= times; i++) {
    const start = performance.now()
    await run()
    if (i) samples.push(performance.now() - start)
  }
  return median(samples)
}

/** A row's value and its floor by turns, so that both meet the same machine. */
export async function measureByTurns(run: () => unknown, runFloor: () => unknown) {
  const values: number[] = []
  const floors: number[] = []
  for (let turn = 0; turn < 5; turn++) {
    floors.push(await medianTime(3, runFloor))
    values.push(await medianTime(3, run))
  }
  return { value: median(values), floor: median(floors) }
}

export const bareStartTime = () =>
  medianTime(10, () => once(spawn(process.execPath, ['-e', '0'], { stdio: 'ignore' }), 'exit'))

/** Asks a model so many times, each time as soon as the answer is there and `afterAnswer` is done. */
export async function askRepeatedly(times: number, url: string, body: string, afterAnswer?: () => Promise<unknown>) {
  const agent = new http.Agent({ keepAlive: true })
  for (let i = 0; i < times; i++) {
    const request = http.request(url, { method: 'POST', agent })
    request.end(body)
    const [response] = (await once(request, 'response')) as [http.IncomingMessage]
    await once(response.resume(), 'end')
    await afterAnswer?.()
  }
  agent.destroy()
}
