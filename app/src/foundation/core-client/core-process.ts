// Starts the process of zolvar-core. Apart from the bridge, so that a program can start its core before it loads itself.

import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { getCompileCacheDir } from 'node:module'
import path from 'node:path'
import { APP_ROOT } from '../base/app-root.ts'
import { programOf } from '../base/run-program.ts'
import { CORE_ENTRY, isCheckoutCore } from './core-bridge-path.ts'

export type CoreChild = ChildProcessWithoutNullStreams

export interface CoreProcessOptions {
  /** `serve-stdio` when missing or empty. */
  args?: string[]
  /** Laid over the host's own environment. */
  env?: Record<string, string | undefined>
}

/** The core of a checkout is a script: it runs on the host's runtime, without the shell that its launcher would need. */
function launchOf(binaryPath: string): { program: string; words: string[]; env?: NodeJS.ProcessEnv } {
  if (!isCheckoutCore(binaryPath)) return { program: binaryPath, words: [] }
  const cacheOfThisRuntime = getCompileCacheDir()
  const cache = cacheOfThisRuntime ? path.dirname(cacheOfThisRuntime) : path.join(APP_ROOT, 'build/compile-cache')
  // The host starts at the same time, and more helper threads would hold up both. An index builds as fast with one.
  const words = ['--v8-pool-size=1', programOf(CORE_ENTRY)]
  return { program: process.execPath, words, env: { NODE_COMPILE_CACHE: cache } }
}

export function spawnCoreProcess(binaryPath: string, { args, env }: CoreProcessOptions = {}): CoreChild {
  const launch = launchOf(binaryPath)
  const childEnv: NodeJS.ProcessEnv = { ...process.env, ...launch.env, ...env }
  if (process.platform !== 'win32') delete childEnv.APPDATA
  return spawn(launch.program, [...launch.words, ...(args?.length ? args : ['serve-stdio'])], {
    env: childEnv,
    stdio: ['pipe', 'pipe', 'pipe'],
    windowsHide: true,
  })
}
