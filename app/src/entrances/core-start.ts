// Starts the core. This module is small, so that a program can call it first and load the rest of itself meanwhile.
import { type CoreBridge, createCoreBridge } from '../foundation/core-client/core-bridge.ts'
import { findCore } from '../foundation/core-client/core-bridge-path.ts'
import type { CoreChild } from '../foundation/core-client/core-process.ts'

/** A core on its way up. */
export interface StartingCore {
  bridge: CoreBridge
  binaryPath: string
  /** Fails when it does not come up. */
  started: Promise<void>
  /** Fails when the ledger can't be opened. */
  opened: Promise<unknown>
}

/** Null when the core is switched off or not found. */
export function startCore(userData: string, log: (line: string) => void, child?: CoreChild | null) {
  const binaryPath = findCore()
  if (!binaryPath) return null
  const bridge = createCoreBridge({ binaryPath, child, log })
  const started = bridge.start()
  started.catch(() => {}) // whoever waits for the start meets the failure
  // The ledger opens at once; the gateway sends the rest of the configuration.
  const opened = bridge.configure({ data_dir: userData })
  opened.catch(() => {}) // the same
  return { bridge, binaryPath, started, opened } satisfies StartingCore
}
