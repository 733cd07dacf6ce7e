// What the tests of the heartbeat do to the real program.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AliveEvent } from '../../../src/entrances/alive/events.ts'
import type { ReceivedRequest } from '../../fixtures/agent/model-service.ts'
import type { Desktop } from '../../fixtures/desktop/desktop.ts'

/**
 * The text is evaluated in the app's page, where the `zolvia` global exists; the test process has
 * none.
 */
export const wakeOnce = (app: Desktop): Promise<{ ok: boolean; error?: string }> =>
  app.page.evaluate('zolvia.aliveWakeOnce()')

/** Of the last wake. */
export function lastWakeEvents({ userData }: Desktop) {
  const lines = readFileSync(join(userData, 'alive/events.jsonl'), 'utf8').trim().split('\n')
  const events = lines.map((line): AliveEvent => JSON.parse(line))
  // The WAKE entry itself is left out. If there is none, findLastIndex gives -1 and the slice
  // starts at 0, so the whole log comes back.
  return events.slice(events.findLastIndex(({ kind }) => kind === 'WAKE') + 1)
}

/**
 * Content is searched as JSON because it may be a string or a list of parts. Without a match the
 * result is undefined.
 */
export const lastUserText = ({ body }: ReceivedRequest) =>
  JSON.stringify(
    body.messages.findLast(({ role, content }) => role === 'user' && JSON.stringify(content).includes('生命体征')),
  )

export const offeredTools = ({ body }: ReceivedRequest) =>
  (body.tools as { function: { name: string } }[]).map((tool) => tool.function.name)
