// A whole turn of the program: how soon its command reaches the model, and what a round costs beside the model and the tool.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import http from 'node:http'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { eventsOf, type ScriptedAnswer } from '../../test/fixtures/agent/model-service.ts'
import { withoutPeers } from '../../test/fixtures/desktop/without-peers.ts'
import { listen } from '../../test/fixtures/network/listen.ts'
import type { BenchRow } from '../bench.ts'
import { onTopOfFloor, timesFloor } from '../bench-report.ts'
import { askRepeatedly, bareStartTime, median } from '../measure.ts'

const PROGRAM = path.resolve(import.meta.dirname, '../../../bin/zolvar-headless')

/**
 * A model that notes when each request begins to come and when its answer has gone out. What lies between is this
 * process's own work: for a growing transcript it takes longer than the program's.
 */
async function startModel(answer: (request: number) => ScriptedAnswer) {
  const arrivals: number[] = []
  const departures: number[] = []
  let lastBody: Buffer[] = []
  const server = http.createServer(async (request, response) => {
    const index = arrivals.push(performance.now()) - 1
    lastBody = await Array.fromAsync<Buffer>(request)
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    for (const event of eventsOf(answer(index), 'bench', index)) {
      response.write(event)
      await setImmediate()
    }
    response.end()
    departures.push(performance.now())
  })
  const baseUrl = `http://127.0.0.1:${await listen(server)}/v1`
  return {
    server,
    baseUrl,
    arrivals,
    lastBody: () => Buffer.concat(lastBody).toString(),
    /** The median time from an answer to the next request, after so many requests. */
    medianGap: (earlier: number) =>
      median(arrivals.slice(earlier + 1).map((time, i) => time - departures[earlier + i]!)),
  }
}

/** A user with a file to read. */
async function startUser(answer: (request: number) => ScriptedAnswer) {
  const home = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  const userData = path.join(home, 'data')
  const model = await startModel(answer)
  withoutPeers(userData)
  const settings = { baseUrl: model.baseUrl, apiKey: 'key', textModel: 'bench' }
  writeFileSync(path.join(userData, 'model-settings.json'), JSON.stringify(settings))
  writeFileSync(path.join(home, 'file.txt'), 'a line of text\n'.repeat(1000))
  const env = { ...process.env, HOME: home, ZOLVAR_USER_DATA: userData, ZOLVAR_WORKSPACE: home }

  async function run(): Promise<void> {
    const child = spawn(PROGRAM, ['run', 'go', '--log-level', 'error'], { env, stdio: ['ignore', 'ignore', 'inherit'] })
    const [code] = await once(child, 'exit')
    if (code !== 0) throw new Error(`the turn ended with ${code}`)
  }
  async function dispose(): Promise<void> {
    model.server.closeAllConnections()
    model.server.close()
    rmSync(home, { recursive: true, force: true })
  }
  return { home, model, run, [Symbol.asyncDispose]: dispose }
}

/** The same exchange by a client that does nothing but read the file and ask again. */
async function bareRounds({ home, model }: Awaited<ReturnType<typeof startUser>>, rounds: number): Promise<number> {
  const earlier = model.arrivals.length
  const url = `${model.baseUrl}/chat/completions`
  await askRepeatedly(rounds, url, model.lastBody(), () => readFile(path.join(home, 'file.txt')))
  return model.medianGap(earlier)
}

/** Rounds that each read a part of a file; what counts are those after the given number. */
const roundsAfter = (earlier: number, rounds: number, maxBytes: number) => async () => {
  await using user = await startUser((index) => {
    if (index === earlier + rounds) return { text: 'done' }
    // A call that only repeats another would be refused.
    return { toolCalls: [{ name: 'fs_read_file', args: { filePath: 'file.txt', offset: index, maxBytes } }] }
  })
  await user.run()
  return { value: user.model.medianGap(earlier), floor: await bareRounds(user, rounds) }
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
        if (i > 1) samples.push(user.model.arrivals.at(-1)! - start) // the first ones fill the compile cache
      }
      return { value: median(samples), floor: await bareStartTime() }
    },
  },
  {
    name: 'a round that reads a file, from answer to request',
    unit: 'ms',
    floor: 'file alone',
    goal: onTopOfFloor(3),
    measure: roundsAfter(0, 60, 3000),
  },
  {
    name: 'the same after 250 rounds, with 1 MB of transcript',
    unit: 'ms',
    floor: 'file alone',
    measure: roundsAfter(250, 40, 4000),
  },
]
