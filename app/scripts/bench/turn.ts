// A whole turn of the program: how soon its command reaches the model, and what a round costs beside the model and the tool.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type ModelScript, startModelService } from '../../test/fixtures/agent/model-service.ts'
import { withoutPeers } from '../../test/fixtures/desktop/without-peers.ts'
import type { BenchRow } from '../bench.ts'
import { onTopOfFloor, timesFloor } from '../bench-report.ts'
import { askRepeatedly, bareStartTime, median } from '../measure.ts'

const PROGRAM = path.resolve(import.meta.dirname, '../../../bin/zolvar-headless')

/** A user with a file to read and a model that notes when each request comes. */
async function startUser(answer: Exclude<ModelScript, unknown[]>) {
  const home = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  const userData = path.join(home, 'data')
  const arrivals: number[] = []
  const service = await startModelService((request, index) => {
    arrivals.push(performance.now())
    const previous = service.requests.at(-2)
    if (previous) previous.body.messages = [] // hundreds of long transcripts would slow this process down
    return answer(request, index)
  })
  withoutPeers(userData)
  const settings = { baseUrl: service.baseUrl, apiKey: 'key', textModel: 'bench' }
  writeFileSync(path.join(userData, 'model-settings.json'), JSON.stringify(settings))
  writeFileSync(path.join(home, 'file.txt'), 'a line of text\n'.repeat(1000))
  const env = { ...process.env, HOME: home, ZOLVAR_USER_DATA: userData, ZOLVAR_WORKSPACE: home }

  async function run(): Promise<void> {
    const child = spawn(PROGRAM, ['run', 'go', '--log-level', 'error'], { env, stdio: ['ignore', 'ignore', 'inherit'] })
    const [code] = await once(child, 'exit')
    if (code !== 0) throw new Error(`the turn ended with ${code}`)
  }
  async function dispose(): Promise<void> {
    await service.close()
    rmSync(home, { recursive: true, force: true })
  }
  return { home, service, arrivals, run, [Symbol.asyncDispose]: dispose }
}

const gapsOf = (times: number[]) => times.slice(1).map((time, i) => time - times[i]!)

/** The same exchange by a client that does nothing but read the file and ask again. */
async function bareRounds(
  { home, service, arrivals }: Awaited<ReturnType<typeof startUser>>,
  rounds: number,
): Promise<number> {
  const body = JSON.stringify({ ...service.requests.at(-1)!.body, stream: true })
  arrivals.length = 0
  await askRepeatedly(rounds, service.chatUrl, body, () => readFile(path.join(home, 'file.txt')))
  return median(gapsOf(arrivals))
}

/** Rounds that each read a part of a file; what counts are those after the given number. */
const roundsAfter = (earlier: number, rounds: number, maxBytes: number) => async () => {
  await using user = await startUser((_, index) => {
    if (index === earlier + rounds) return { text: 'done' }
    // A call that only repeats another would be refused.
    return { toolCalls: [{ name: 'fs_read_file', args: { filePath: 'file.txt', offset: index, maxBytes } }] }
  })
  await user.run()
  const value = median(gapsOf(user.arrivals.slice(earlier)))
  return { value, floor: await bareRounds(user, rounds) }
}

export const rows: BenchRow[] = [
  {
    name: 'from the command to the first request',
    unit: 'ms',
    floor: 'bare start of the runtime',
    goal: timesFloor(3),
    async measure() {
      await using user = await startUser(() => ({ text: 'done' }))
      const samples: number[] = []
      for (let i = 0; i < 12; i++) {
        const start = performance.now()
        await user.run()
        if (i > 1) samples.push(user.arrivals.at(-1)! - start) // the first ones fill the compile cache
      }
      return { value: median(samples), floor: await bareStartTime() }
    },
  },
  {
    name: 'a round that reads a file, from request to request',
    unit: 'ms',
    floor: 'model and file alone',
    goal: onTopOfFloor(3),
    measure: roundsAfter(0, 60, 3000),
  },
  {
    name: 'the same after 250 rounds, with 1 MB of transcript',
    unit: 'ms',
    floor: 'model and file alone',
    measure: roundsAfter(250, 40, 4000),
  },
]
