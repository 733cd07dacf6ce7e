// What `bin/zolvar-headless` runs. It starts the core and then loads the program: each needs its time.
import { importProgram } from '../foundation/base/run-program.ts'
import { findCore } from '../foundation/core-client/core-bridge-path.ts'
import { spawnCoreProcess } from '../foundation/core-client/core-process.ts'
import { parseCliArgs } from './cli-args.ts'

const argv = process.argv.slice(2)
const { opts } = parseCliArgs(argv)
const binaryPath = opts && opts.command !== 'gen-key' ? findCore() : null
const coreChild = binaryPath ? spawnCoreProcess(binaryPath) : null
coreChild?.on('error', () => {}) // the bridge then starts another one, and hears what is wrong
const { start } = await importProgram<typeof import('./main.ts')>('headless/main.ts')
void start(argv, coreChild)
