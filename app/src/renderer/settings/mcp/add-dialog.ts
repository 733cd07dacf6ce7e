// Adds a server that runs on this computer. Remote ones come from a catalog, or from the agent.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { alertDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { bindDetailDialog, closeDetailDialog, showDetailDialog, whileDisabled } from '../skills/detail-dialog.ts'
import { mcpHost } from './mcp-host.ts'
import { renderMcpList } from './server-list.ts'

const typed = (id: string) => $<HTMLInputElement>(id).value.trim()

/** One argument a line; there is no quoting. */
export const parseMcpArgsText = (text: string) => text.split('\n').flatMap((line) => line.trim() || [])

/** Around the variables in the lines that servers give for a file of settings. */
const ENV_BLOCK_RE = /["']?\benv["']?\s*[:=]\s*\{/g

/**
 * Names alone, also of `NAME=value` and `"NAME": "value"`: a value that was pasted with one is a key, and the configuration
 * dialog keeps those encrypted.
 */
const parseMcpEnvText = (text: string) =>
  parseMcpArgsText(text.replace(ENV_BLOCK_RE, '\n')).flatMap(
    (line) => /^(?:export\s+)?["']?([a-z_]\w*)/i.exec(line)?.[1] ?? [],
  )

function openMcpAddDialog() {
  $<HTMLFormElement>('mcp-add-form').reset()
  showDetailDialog('mcp-add-overlay')
}

async function submitMcpAdd(event: Event) {
  event.preventDefault()
  const server = {
    id: typed('mcp-add-id'),
    name: typed('mcp-add-name'),
    description: typed('mcp-add-description'),
    command: typed('mcp-add-command'),
    args: parseMcpArgsText(typed('mcp-add-args')),
    envHints: parseMcpEnvText(typed('mcp-add-env')),
  }
  if (!server.id || !server.name || !server.command) return alertDialog(t('mcp_add_incomplete'))
  try {
    await whileDisabled($<HTMLButtonElement>('mcp-add-submit'), () => mcpHost('addMcpServer')(server))
  } catch (error) {
    return alertDialog(t('mcp_add_failed', messageOf(error)))
  }
  closeDetailDialog('mcp-add-overlay')
  await renderMcpList()
  await alertDialog(t('mcp_added', server.name))
}

export function initMcpAddDialog() {
  bindDetailDialog('mcp-add-overlay')
  $('mcp-add-btn').addEventListener('click', openMcpAddDialog)
  $('mcp-add-form').addEventListener('submit', submitMcpAdd)
}
