// The package of the server in the configuration dialog: installing it, checking for a newer one, upgrading, repairing.
import type { McpPackageOutcome } from '../../../bridge/channels/mcp.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { McpServerConfigView, McpUpdateInfo } from '../../../services/mcp/packages/package-upkeep.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { whileDisabled } from '../skills/detail-dialog.ts'
import { versionText } from './config-texts.ts'
import { mcpHost } from './mcp-host.ts'
import { renderMcpList } from './server-list.ts'

/** Such packages mostly have parts to compile. */
const NATIVE_PACKAGE_RE = /code-graph|schema|sqlite|native/i
/**
 * The one kind of repair offered here: it is sent to the host, and a failed installation shows the
 * repair button only if it names this kind.
 */
const BUILD_TOOLS = 'windows-vctools'

/**
 * Separate from the dialog's own record. It is undefined when the server has no package to show,
 * and an empty `upgradeTo` means there is no upgrade to offer.
 */
let shown: { id: string; upgradeTo: string } | undefined

const say = (text: string, ok?: boolean) => setStatusLine($('mcp-config-version-status'), text, ok)

/**
 * After this, act starts nothing, and an outcome still on its way finds no matching id and is not
 * shown.
 */
export function clearMcpVersionStatus() {
  shown = undefined
  $('mcp-config-version').hidden = true
}

export function renderMcpVersionStatus(config: McpServerConfigView, update?: McpUpdateInfo) {
  // A bundled server keeps the section for its version text, but without the action buttons.
  // Others need a package name and must not be remote.
  if (!config.bundled && (!config.packageName || config.transportKind === 'remote')) return clearMcpVersionStatus()
  // Filled only by a supported check that found something newer. Rendering without `update`
  // therefore withdraws an earlier offer.
  const upgradeTo = update?.supported && update.updateAvailable ? update.latestVersion : ''
  shown = { id: config.id, upgradeTo }
  say(versionText(config, update))
  $('mcp-config-version').hidden = false
  $('mcp-config-version-actions').hidden = config.bundled
  $('mcp-config-install').textContent = t(config.packageInstalled ? 'mcp_reinstall' : 'mcp_install')
  Object.assign($('mcp-config-upgrade'), { hidden: !upgradeTo, textContent: t('mcp_upgrade_to', upgradeTo) })
  $('mcp-config-repair').hidden = !NATIVE_PACKAGE_RE.test(config.packageName)
}

/** `work` answers how to show its outcome. An installation takes minutes, and the dialog may show another server by then. */
async function act(buttonId: string, failed: LabelKey, work: (id: string) => Promise<() => void>) {
  const id = shown?.id
  if (!id) return
  // A failure becomes a function too, so success and failure pass the same check before anything
  // is shown.
  const show = await whileDisabled($<HTMLButtonElement>(buttonId), () => work(id)).catch(
    (error) => () => say(t(failed, messageOf(error)), false),
  )
  // Compared by id, because renderMcpVersionStatus makes a new record each time, even for the same
  // server.
  if (shown?.id === id) show()
}

async function afterInstalling(id: string, outcome: McpPackageOutcome) {
  if (!outcome.ok)
    return () => {
      say([outcome.error, outcome.diagnostic].filter(Boolean).join('\n\n'), false)
      // The host's diagnosis now decides about the repair button, whatever the package name
      // suggested before.
      $('mcp-config-repair').hidden = outcome.repairKind !== BUILD_TOOLS
    }
  // The list is loaded again even if the dialog has moved on, since the installation may have
  // changed its tile.
  const [config] = await Promise.all([mcpHost('getMcpConfig')({ id }), renderMcpList()])
  return () => renderMcpVersionStatus(config)
}

const installMcpPackageForCurrent = () =>
  act('mcp-config-install', 'mcp_install_failed', async (id) => {
    say(t('mcp_installing'))
    return afterInstalling(id, await mcpHost('installMcpPackage')({ id }))
  })

const checkMcpUpdateForCurrent = () =>
  act('mcp-config-check', 'mcp_check_failed', async (id) => {
    say(t('mcp_checking'))
    const update = await mcpHost('checkMcpUpdate')({ id })
    // Read after the check, so the text combines its result with the configuration as it stands
    // then.
    const config = await mcpHost('getMcpConfig')({ id })
    return () => renderMcpVersionStatus(config, update)
  })

async function upgradeMcpPackageForCurrent() {
  const asked = shown
  const version = asked?.upgradeTo
  // The user may have closed the dialog or gone to another server during the question, so the id
  // is compared again. The version stays the one that was confirmed: after a yes to 1.4.0, exactly
  // 1.4.0 is requested.
  if (!version || !(await confirmDialog(t('mcp_upgrade_confirm', version))) || shown?.id !== asked.id) return
  await act('mcp-config-upgrade', 'mcp_upgrade_failed', async (id) => {
    say(t('mcp_upgrading', version))
    return afterInstalling(id, await mcpHost('upgradeMcpPackage')({ id, version }))
  })
}

async function repairMcpEnvForCurrent() {
  if (!(await confirmDialog(t('mcp_repair_confirm')))) return
  // The id is not needed, because the request names only the kind of repair. act still uses it to
  // decide whether the message may be shown.
  await act('mcp-config-repair', 'mcp_repair_failed', async () => {
    const { message } = await mcpHost('repairMcpEnv')({ repairKind: BUILD_TOOLS })
    return () => say(message)
  })
}

export function initMcpVersionSection() {
  $('mcp-config-install').addEventListener('click', installMcpPackageForCurrent)
  $('mcp-config-check').addEventListener('click', checkMcpUpdateForCurrent)
  $('mcp-config-upgrade').addEventListener('click', upgradeMcpPackageForCurrent)
  $('mcp-config-repair').addEventListener('click', repairMcpEnvForCurrent)
}
