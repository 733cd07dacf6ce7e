// The one line that shows the steps of a connect and of the agent's deployment, in the foot of both SSH dialogs.
import type { RemoteDeployProgress } from '../../../services/remote/deploy/deploy-pack.ts'
import { bridge } from '../../core/bridge.ts'
import { showDeployInSshPanel } from '../../panes/ssh/agent-status.ts'
import { refreshWorkspaceMenuItems } from '../../panes/ssh/ssh-pane.ts'
import { noteRemoteProgress } from '../../turn/prepare/checklist.ts'
import { fmtBar } from '../../ui/format.ts'
import { getLanguage, t } from '../../ui/i18n.ts'

const lines = () => document.querySelectorAll<HTMLElement>('.ssh-progress')

export function showSshProgress(percent: number, hint: string) {
  for (const line of lines())
    Object.assign(line, { textContent: `${fmtBar(percent)}  ${hint}`, title: hint, hidden: false })
}

export function hideSshProgress() {
  for (const line of lines()) line.hidden = true
}

/** The main process words its steps in Chinese. */
function hintOf({ phase, message, file }: RemoteDeployProgress) {
  if (file) return `${message} · ${file}`
  return getLanguage() === 'en' ? t(`ssh_phase_${phase}`) : message
}

function setSshDeployProgress(progress: RemoteDeployProgress) {
  if (progress.hidden) hideSshProgress()
  else showSshProgress(progress.percent, hintOf(progress))
  if (progress.phase === 'done' || progress.phase === 'error') void refreshWorkspaceMenuItems()
  else {
    showDeployInSshPanel(fmtBar(progress.percent), hintOf(progress))
    noteRemoteProgress(`${progress.percent}% · ${hintOf(progress)}`)
  }
}

export function initSshDeployProgress() {
  bridge.onSshRemoteAgentDeployProgress?.(setSshDeployProgress)
}
