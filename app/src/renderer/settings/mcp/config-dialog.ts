// The configuration of one server. Secrets only go out: their fields open empty, and one left empty keeps its value.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { McpServerUpdate } from '../../../services/mcp/config/store.ts'
import type { McpServerConfigView } from '../../../services/mcp/packages/package-upkeep.ts'
import { MCP_REMOTE_TRANSPORT_KINDS, normalizeRemoteTransport } from '../../../services/mcp/vocabulary.ts'
import { bridge } from '../../core/bridge.ts'
import { alertDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { shownReport, t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { ensureSelectMenu } from '../../ui/select-menu.ts'
import { bindDetailDialog, closeDetailDialog, showDetailDialog, whileDisabled } from '../skills/detail-dialog.ts'
import { parseMcpArgsText } from './add-dialog.ts'
import { inWindowLanguage } from './builtin-texts.ts'
import { buildMcpFullDescription, envStateText, envSummaryText, tokenHintText } from './config-texts.ts'
import { mcpHost } from './mcp-host.ts'
import { renderMcpList, tryMcpServer } from './server-list.ts'
import { clearMcpVersionStatus, initMcpVersionSection, renderMcpVersionStatus } from './version-section.ts'

/**
 * Shows one server's configuration in a dialog and sends back only what the user changed. Opening
 * clears the dialog, asks the host for the configuration and fills either the remote or the stdio
 * fields; submitting asks for it again and builds the update from the fields that were filled.
 * `shown` ties these steps together: an answer counts only while the record it was asked for is
 * still there. Closing empties the form and opens the next request from `waiting`. A block's
 * `hidden` flag also tells whether its fields hold this server's values.
 */
const MCP_REMOTE_TRANSPORT_LABELS: Record<string, string> = { 'streamable-http': 'Streamable HTTP', sse: 'SSE' }

/** A new record at each opening: an answer that comes for another one is dropped. */
let shown: { id: string } | undefined
/**
 * The transport the menu was set to when the fields were filled. The menu is not a text field with
 * a `defaultValue`, so collectUpdate compares with this to find out whether the user picked
 * another one.
 */
let shownTransport = ''
/** Asked for while the user was at another server. */
const waiting: Parameters<typeof openMcpConfigDialog>[] = []

const field = (id: string) => $<HTMLInputElement>(id)
/**
 * Looked up at each use, because renderStdioFields replaces the inputs for every server.
 */
const envFields = () => [...$('mcp-config-env-list').querySelectorAll('input')]

/**
 * A transport kind without an entry in the label table is listed under its own key.
 */
function ensureMcpConfigTransportMenu() {
  const options = MCP_REMOTE_TRANSPORT_KINDS.map((key) => ({ key, label: MCP_REMOTE_TRANSPORT_LABELS[key] ?? key }))
  return ensureSelectMenu('mcp-config-transport', { options })!
}

/**
 * Both values are set so that editedText can later tell a touched field from an untouched one.
 * Setting `value` alone would make every filled field look edited.
 */
const showText = (id: string, text: string) => Object.assign(field(id), { defaultValue: text, value: text })

/** Undefined for a text that nobody has touched. What it shows may have been replaced since, by an upgrade or by the agent. */
const editedText = (id: string) => (field(id).value === field(id).defaultValue ? undefined : field(id).value)

function renderRemoteFields(config: McpServerConfigView) {
  showText('mcp-config-url', config.remoteUrl ?? '')
  shownTransport = normalizeRemoteTransport(config.remoteTransport)
  ensureMcpConfigTransportMenu().setValue(shownTransport)
  // A header name that is not stored appears as 'Authorization'. Since that is also the field's
  // default, it is not sent as an edit, but it does go out along with a newly typed token.
  showText('mcp-config-header', config.authHeaderName || 'Authorization')
  $('mcp-config-token-hint').textContent = tokenHintText(config)
  // Unhidden last: from here on collectUpdate takes the fields as filled with this server's
  // values.
  $('mcp-config-remote').hidden = false
}

function renderStdioFields(config: McpServerConfigView) {
  showText('mcp-config-command', config.command ?? '')
  showText('mcp-config-args', config.args?.join('\n') ?? '')
  // A builtin server's launch fields are hidden, and collectUpdate leaves them out of its update
  // as well.
  $('mcp-config-launch').hidden = config.builtin
  // One password field for each variable. `data-env` carries the name under which collectUpdate
  // sends the value, and the saved value itself never comes into the page, only a note on its
  // state.
  const variables = config.envHints.map(
    (variable) => html`
      <label class="field">
        <span class="field-label">${[variable.name, variable.label].filter(Boolean).join(' · ')}</span>
        <input type="password" data-env="${variable.name}" placeholder="${t('mcp_keep_saved')}" spellcheck="false" autocomplete="off">
        <span class="settings-note">${envStateText(variable)}</span>
      </label>`,
  )
  setHtml($('mcp-config-env-list'), variables)
  $('mcp-config-env-summary').textContent = envSummaryText(config)
  $('mcp-config-reveal-row').hidden = !variables.length
  $('mcp-config-stdio').hidden = false
}

/** Nothing that was typed stays in the page. */
function clearDialog() {
  shown = undefined
  // A reset puts each field back to its `defaultValue`, so the address or command of the last
  // server may still stand in a hidden field. It fires no change event either: the variable inputs
  // get their password type back when they are built anew.
  $<HTMLFormElement>('mcp-config-form').reset()
  clearMcpVersionStatus()
  // Hiding the blocks marks their fields as not filled, which keeps leftovers of one server out of
  // another's update.
  for (const id of ['mcp-config-remote', 'mcp-config-stdio', 'mcp-config-tools']) $(id).hidden = true
}

/**
 * `reason` is the agent's, when it asks for the credentials. What the user is typing for one server is never lost to
 * another, nor sent there.
 */
export async function openMcpConfigDialog(server: { id: string; name?: string }, reason = '') {
  const { id, name } = server
  // With server A open, a second request for A is ignored, while one for B waits with its reason
  // until A is closed.
  if (shown) return void (shown.id !== id && waiting.push([server, reason]))
  clearDialog()
  // Compared by identity, not by id: if the same server is closed and opened again, the answer to
  // the first opening is still dropped.
  const opening = { id }
  shown = opening
  const line = $('mcp-config-description')
  $('mcp-config-title').textContent = name || id
  line.textContent = t('mcp_config_loading')
  showDetailDialog('mcp-config-overlay')
  try {
    const config = inWindowLanguage(await mcpHost('getMcpConfig')({ id }))
    if (shown !== opening) return
    const isRemote = config.transportKind === 'remote'
    const description = config.description || t(isRemote ? 'mcp_config_remote' : 'mcp_config_local')
    line.textContent = reason ? t('mcp_config_requested', reason) : description
    renderMcpVersionStatus(config)
    if (isRemote) renderRemoteFields(config)
    else renderStdioFields(config)
    // Not awaited, so the fields can be used while the servers connect. A disabled server gets no
    // tool list.
    if (config.enabled) void showTools(config, opening)
  } catch (error) {
    if (shown === opening) line.textContent = t('grid_load_failed', messageOf(error))
  }
}

/** It takes as long as the servers need to connect. */
async function showTools(config: McpServerConfigView, opening: typeof shown) {
  // A missing method and a failed call both leave the listing empty, and the tools block then
  // stays hidden.
  const listing = await bridge.getMcpRuntimeTools?.({ catalogOnly: true }).catch(() => null)
  const tools = listing?.tools.filter(({ serverId }) => serverId === config.id)
  const failure = listing?.errors.find(({ serverId }) => serverId === config.id)?.error
  if (shown !== opening || !(tools?.length || failure)) return
  // An error reported for this server takes precedence over any tools listed for it.
  $('mcp-config-tools-text').textContent = failure ? shownReport(failure) : buildMcpFullDescription(config, tools!)
  $('mcp-config-tools').hidden = false
}

/**
 * Turns the fields into an update in which undefined stands for "not touched". `config` is a fresh
 * answer from the host and decides which block to read, while the `hidden` flags tell whether that
 * block was ever filled.
 */
function collectUpdate({ id, transportKind, builtin }: McpServerConfigView): McpServerUpdate {
  if (transportKind === 'stdio') {
    // Empty variable fields are left out altogether. With A filled and B empty, only A is in
    // `envValues`, and B keeps its saved value.
    const filled = envFields().filter(({ value }) => value)
    const envValues = Object.fromEntries(filled.map(({ dataset, value }) => [dataset.env, value]))
    if ($('mcp-config-stdio').hidden || builtin) return { id, envValues }
    const args = editedText('mcp-config-args')
    // A command that was emptied counts as untouched, so it can't be cleared here. Arguments can:
    // an emptied field gives '', which is not undefined and is parsed and sent.
    const command = editedText('mcp-config-command')?.trim() || undefined
    return { id, envValues, command, args: args === undefined ? undefined : parseMcpArgsText(args) }
  }
  if ($('mcp-config-remote').hidden) return { id } // its fields were never filled, and must not replace what is stored
  const token = field('mcp-config-token').value || undefined
  const transport = ensureMcpConfigTransportMenu().getValue()
  // A token that was typed goes to the very address that stood beside it.
  const textToSave = token ? (name: string) => field(name).value : editedText
  // Without a token, an address nobody touched is undefined. With one, address, header and
  // transport are all sent as shown, even if unchanged, because the stored ones may have been
  // replaced since the dialog opened.
  return {
    id,
    remoteUrl: textToSave('mcp-config-url'),
    remoteTransport: token || transport !== shownTransport ? transport : undefined,
    authHeaderName: textToSave('mcp-config-header'),
    token,
  }
}

async function submitMcpConfig(event: Event) {
  event.preventDefault()
  const opening = shown
  if (!opening) return
  let isEnabled = false
  try {
    await whileDisabled($<HTMLButtonElement>('mcp-config-save'), async () => {
      // Asked for anew, so the update rests on the server's present kind, even if loading had
      // failed when the dialog opened.
      const config = await mcpHost('getMcpConfig')(opening)
      isEnabled = config.enabled
      // If the dialog was closed meanwhile, the fields are already reset or belong to another
      // server, so nothing is collected from them.
      if (shown === opening) await mcpHost('updateMcpConfig')(collectUpdate(config))
    })
  } catch (error) {
    // The dialog stays open after a failure, and what was typed is still there for another
    // attempt.
    return alertDialog(t('mcp_save_failed', messageOf(error)))
  }
  // Skipped when another opening has taken the dialog, which would otherwise be closed under the
  // user.
  if (shown === opening) closeDetailDialog('mcp-config-overlay')
  await renderMcpList()
  if (isEnabled) void tryMcpServer(opening.id)
}

export function initMcpConfigDialog() {
  bindDetailDialog('mcp-config-overlay', () => {
    // Must run before the next opening: openMcpConfigDialog puts a request back in the queue as
    // long as `shown` is set.
    clearDialog()
    const next = waiting.shift()
    if (next) void openMcpConfigDialog(...next)
  })
  initMcpVersionSection()
  $('mcp-config-form').addEventListener('submit', submitMcpConfig)
  const reveal = field('mcp-config-reveal')
  reveal.addEventListener('change', () => {
    for (const input of envFields()) input.type = reveal.checked ? 'text' : 'password'
  })
}
