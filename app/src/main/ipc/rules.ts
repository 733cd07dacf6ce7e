// Reads, opens and formats the user's rules for all projects.
import type { Handlers } from '../../bridge/channel.ts'
import type { RULES_CHANNELS } from '../../bridge/channels/rules.ts'
import { formatZolvarBlock, loadZolvarInstructions, openZolvarMdInEditor } from '../../foundation/home/zolvar-md.ts'
import { openPath } from '../../services/commands/open-url.ts'

/**
 * Each channel goes straight to a function of zolvar-md.ts, and no state is kept between calls.
 * `openPath` is handed in as the opener, so how a file is opened is decided here.
 */
export function createRulesHandlers() {
  return {
    'workspace:get-zolvar-md': () => loadZolvarInstructions(),
    'workspace:open-zolvar-md': () => openZolvarMdInEditor(openPath),
    'workspace:format-zolvar-md': (_page, options) => formatZolvarBlock(options),
  } satisfies Handlers<typeof RULES_CHANNELS>
}
