// What the host-only tools answer whose service is not part of this program. They stay in the tool list, so that the model
// can tell a service that is off from one that does not exist.
import type { MainToolHandlers } from './registry.ts'

type Names = readonly string[]

/** A family that is built later takes its names out of here. */
const SERVICES_OFF: readonly (readonly [names: Names, errorCode: string, error: string])[] = []

export function createServiceOffHandlers(): MainToolHandlers {
  const handlers: MainToolHandlers = {}
  for (const [names, errorCode, error] of SERVICES_OFF)
    for (const name of names) handlers[name] = async () => ({ ok: false, error, errorCode, retryable: false })
  return handlers
}
