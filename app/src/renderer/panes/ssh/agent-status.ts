// What the window says of the agent on the SSH host: its state and log in the pane, and its row among the statistics.
import type { RemoteGatewayStatusReply } from '../../../bridge/channels/ssh.ts'
import { bridge } from '../../core/bridge.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'

const LOG_LINES = 30

/**
 * Shared by the pane and the statistics row. Only showAgentStatus reads `canStart`; when it is
 * missing, the start button is hidden.
 */
interface StatusLine {
  text: string
  tooltip?: string
  tone?: 'ok' | 'pending' | 'error'
  canStart?: boolean
}

export function showStatusLine(line: HTMLElement, { text, tooltip = '', tone }: StatusLine) {
  setTextIfChanged(line, text)
  // Tooltip and tone are written even when not given, so those of the state before don't linger.
  line.title = tooltip
  line.dataset.tone = tone ?? ''
}

function showAgentStatus(status: StatusLine) {
  showStatusLine($('ssh-agent-status'), status)
  $('ssh-agent-start').hidden = !status.canStart
}

/**
 * Changes the pane's line only. The statistics row follows with the next
 * refreshRemoteGatewayStatus.
 */
export function showDeployInSshPanel(bar: string, hint: string) {
  showAgentStatus({ text: t('ssh_agent_progress', bar, hint), tone: 'pending' })
}

/**
 * The order of the checks carries meaning: a missing `remoteGateway` is read as SFTP only once the
 * workspace is known to be on SSH and linked. That is also the one known state that offers the
 * start button.
 */
function paneLineOf({ workspaceKind, sshBackend, remoteGateway }: RemoteGatewayStatusReply): StatusLine {
  if (workspaceKind !== 'ssh') return { text: t('ssh_agent_not_remote') }
  if (sshBackend === 'none') return { text: t('ssh_agent_unlinked') }
  if (!remoteGateway)
    return { text: t('ssh_agent_sftp'), tooltip: t('ssh_agent_sftp_tooltip'), tone: 'ok', canStart: true }
  if (remoteGateway.deploying) return { text: t('ssh_agent_deploying'), tone: 'pending' }
  const { socketPath } = remoteGateway
  return { text: t('ssh_agent_active', socketPath), tooltip: t('ssh_agent_active_tooltip', socketPath), tone: 'ok' }
}

/**
 * Goes through the same cases in the same order as paneLineOf, so a new state has to be added to
 * both.
 */
function statisticsLineOf({ workspaceKind, sshBackend, remoteGateway }: RemoteGatewayStatusReply): StatusLine {
  if (workspaceKind !== 'ssh') return { text: t('stat_remote_local'), tooltip: t('stat_remote_local_tooltip') }
  if (sshBackend === 'none') return { text: t('stat_remote_none'), tooltip: t('stat_remote_none_tooltip') }
  if (!remoteGateway) return { text: t('stat_remote_sftp'), tooltip: t('stat_remote_sftp_tooltip') }
  const { deploying, socketPath, workspaceRoot } = remoteGateway
  if (deploying) return { text: t('stat_remote_deploying'), tooltip: t('stat_remote_deploying_tooltip') }
  return { text: t('stat_remote_active', socketPath), tooltip: t('stat_remote_active_tooltip', workspaceRoot) }
}

/** Asks the main process only, never the host. */
export async function refreshRemoteGatewayStatus() {
  // A bridge without this method gives undefined and a failed call gives null. Both are shown as
  // unknown, with the start button on offer.
  const status = await bridge.sshRemoteGatewayStatus?.().catch(() => null)
  showAgentStatus(status ? paneLineOf(status) : { text: t('ssh_agent_unknown'), canStart: true })
  showStatusLine($('meta-remote-gateway'), status ? statisticsLineOf(status) : { text: '—' })
}

function showLog(text: string, path = '') {
  const block = $('ssh-agent-log')
  // Measured before the text changes, since new text changes scrollHeight. The 2 px allow for
  // fractional positions: at 900 - 599 - 300 = 1 the log still follows its end, but a user who
  // scrolled up stays there.
  const wasAtEnd = block.scrollHeight - block.scrollTop - block.clientHeight < 2
  setTextIfChanged(block, text)
  Object.assign(block, { hidden: !text, title: path })
  if (wasAtEnd) block.scrollTop = block.scrollHeight
}

let isReadingLog = false

/** A read waits behind the commands of running turns, so a second one is dropped. */
export async function refreshSshPanelAgentLog(linked: boolean) {
  if (!linked) return showLog('')
  if (!isPaneVisible('ssh') || isReadingLog) return
  isReadingLog = true
  // Only an empty block gets the note, so a log already on show stays readable while it is read
  // again.
  if (!$('ssh-agent-log').textContent) showLog(t('ssh_log_reading'))
  const answer = await bridge.sshRemoteAgentLog?.({ lines: LOG_LINES }).catch(() => null)
  // Reached after a rejected call too, since the catch turns it into null. Otherwise later reads
  // would all be dropped.
  isReadingLog = false
  if (!answer?.ok) return showLog('')
  const log = answer.log.trim()
  // An empty log and this exact placeholder text both become the translated note. The comparison
  // is literal, so the two sides must agree on the wording.
  showLog(log && log !== '(无 agent.log)' ? log : t('ssh_log_empty'), answer.path)
}
