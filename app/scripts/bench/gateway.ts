// The road of a tool call: what the gateway adds to reading a file, editing one and running a command.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createLocalGateway } from '../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../src/gateway/methods.ts'
import { startRealCore } from '../../test/fixtures/agent/real-core.ts'
import type { BenchRow } from '../bench.ts'
import { onTopOfFloor } from '../bench-report.ts'
import { medianTime } from '../measure.ts'

/**
 * A line has 51 characters with its line break, and 400 of them make 20,400 bytes: the 20 KB in
 * the names of the rows.
 */
const TEXT = 'const answer = 42 // the same line again and again\n'.repeat(400)
const SESSION = 'bench'

interface Workspace {
  file: string
  cwd: string
  call(method: string, params: object): Promise<unknown>
}

/** A session in a folder of its own, with the real core beside it, as the program has it. */
async function inWorkspace<T>(run: (workspace: Workspace) => Promise<T>): Promise<T> {
  // Released when the function is left, which is after the `finally` below: the gateway stops
  // while its core is still there.
  await using core = await startRealCore()
  const cwd = mkdtempSync(join(tmpdir(), 'zolvar-bench-'))
  const file = join(cwd, 'file.ts')
  writeFileSync(file, TEXT)
  const gateway = createLocalGateway({ userDataPath: core.dataDir, readableDir: join(core.dataDir, 'readable') })
  gateway.setCore(core.bridge)
  gateway.setSessionWorkspaceContext(SESSION, cwd)
  await gateway.syncCoreConfig()
  try {
    // The session comes last in the object, so it wins over one in the params. It is the id that
    // was tied to the folder above, which is how a call finds its workspace.
    const call = (method: string, params: object) => invokeByName(gateway, method, { ...params, sessionId: SESSION })
    // The `await` matters: without it the `finally` would stop the gateway and delete the folder
    // while the operations were still running.
    return await run({ file, cwd, call })
  } finally {
    await gateway.stop()
    rmSync(cwd, { recursive: true })
  }
}

const beside = (
  name: string,
  floor: string,
  times: number,
  operations: (workspace: Workspace) => { through: () => Promise<unknown>; bare: () => Promise<unknown> },
): BenchRow => ({
  name,
  unit: 'ms',
  floor,
  goal: onTopOfFloor(1),
  // Each row has a workspace and a core of its own. `operations` is called once per measurement,
  // so its two functions can share state, and all runs through the gateway come before the bare
  // ones.
  measure: () =>
    inWorkspace(async (workspace) => {
      const { through, bare } = operations(workspace)
      return { value: await medianTime(times, through), floor: await medianTime(times, bare) }
    }),
})

export const rows: BenchRow[] = [
  beside('fs.read_file of 20 KB', 'the read alone', 500, ({ file, call }) => ({
    through: () => call('fs.read_file', { filePath: file }),
    bare: () => readFile(file, 'utf8'),
  })),
  beside('fs.edit_file of a line in 20 KB', 'read, replace and write alone', 300, ({ file, call }) => {
    // Both ways count on with the same number, because they edit the same file in turn. If the
    // gateway's runs leave `version 300;`, the first bare run replaces it with `version 301;`.
    let version = 0
    // The repeated text has no such line, so the old string is found in one place. The semicolon
    // keeps `version 1;` from matching in `version 10;`.
    writeFileSync(file, `version 0;\n${TEXT}`)
    const step = () => ({ oldString: `version ${version};`, newString: `version ${++version};` })
    return {
      async through() {
        const { ok } = (await call('fs.edit_file', { filePath: file, ...step() })) as { ok: boolean }
        // A refused edit would count as a quick one, and the number would run ahead of what the
        // file holds.
        if (!ok) throw new Error('the edit was refused')
      },
      async bare() {
        const { oldString, newString } = step()
        await writeFile(file, (await readFile(file, 'utf8')).replace(oldString, newString))
      },
    }
  }),
  beside('host.exec of an empty command', 'the shell alone', 50, ({ cwd, call }) => ({
    through: () => call('host.exec', { command: 'true' }),
    // Waits for `close` rather than for the start, so that the floor holds the whole life of the
    // shell.
    bare: () => once(spawn('/bin/sh', ['-c', 'true'], { cwd }), 'close'),
  })),
]
