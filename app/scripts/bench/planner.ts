// Whether the planner's workers really run side by side: a whole run of four beside one of one, with a slow model.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { saveCheckpoint } from '../../src/agent/planner/checkpoint-store.ts'
import { normalizePlan } from '../../src/zolvar-core/planner/replies.ts'
import { startPlannerHost } from '../../test/fixtures/agent/planner-host.ts'
import { acting, plannerModel, planOf, writeCall } from '../../test/fixtures/agent/planner-model.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { median } from '../measure.ts'

/** Before each of a worker's two answers. Planning, review and summary are answered at once. */
const MODEL_MS = 2000
const FILES = 200

function makeRepository(): string {
  const root = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  for (let i = 0; i < FILES; i++) writeFileSync(path.join(root, `file-${i}.txt`), 'a line of text\n'.repeat(100))
  execFileSync('sh', ['-c', 'git init -q && git add -A && git -c user.name=b -c user.email=b@b commit -qm first'], {
    cwd: root,
  })
  return root
}

async function measure() {
  const root = makeRepository()
  const script = plannerModel({
    tasks: { a: 'A', b: 'B', c: 'C', d: 'D' },
    work: (turn) => ({ ...acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')), holdStart: sleep(MODEL_MS) }),
  })
  await using host = await startPlannerHost(root, script, { plannerMaxParallelWorkers: 4 })

  async function timeRun(workers: number, resumeFromRunId?: string) {
    const start = performance.now()
    const reply = await host.run({ resumeFromRunId })
    if (!('results' in reply) || reply.results.length !== workers || !reply.review?.accepted)
      throw new Error('the run has failed')
    return performance.now() - start
  }

  const [four, one]: [number[], number[]] = [[], []]
  for (let turn = 0; turn < 3; turn++) {
    // A new plan of one worker would go back to the ordinary loop; a resumed one is carried out.
    saveCheckpoint(host.zolvarHome, `alone-${turn}`, { plan: normalizePlan(planOf({ a: 'A' })), completedOutputs: [] })
    one.push(await timeRun(1, `alone-${turn}`))
    four.push(await timeRun(4))
  }
  rmSync(root, { recursive: true, force: true })
  return { value: median(four), floor: median(one) }
}

export const rows: BenchRow[] = [
  {
    name: 'a planner run of four workers, each in its own copy',
    unit: 'ms',
    floor: 'one worker',
    goal: timesFloor(1.3),
    measure,
  },
]
