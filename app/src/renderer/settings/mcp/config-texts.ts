// What the configuration dialog says of a server: of its secrets, its package and its tools.
import type { McpServerConfigView, McpUpdateInfo } from '../../../services/mcp/packages/package-upkeep.ts'
import type { McpToolEntry } from '../../../services/mcp/schema-slim.ts'
import { shownReport, t } from '../../ui/i18n.ts'

/**
 * Turns a server's configuration into the texts the dialog shows, without touching the page or
 * asking the host. Each function picks the most telling state first and falls back to a general
 * phrase when nothing special holds. Longer texts are put together by `lines`, where false leaves
 * a line out and an empty string makes a blank one.
 */
type Config = McpServerConfigView

/**
 * Only false is dropped: lines('a', false, '', 'b') gives 'a', a blank line and 'b'. A condition
 * that yields '' instead of false would therefore add a blank line.
 */
const lines = (...texts: (string | false)[]) => texts.filter((text) => text !== false).join('\n')
const packageSpec = ({ packageName, packageVersion }: Config) => [packageName, packageVersion].filter(Boolean).join('@')

export function tokenHintText({ authRequired, hasToken, undecryptable }: Config) {
  const facts = [
    authRequired && t('mcp_token_required'),
    hasToken && t('mcp_token_saved'),
    undecryptable.includes('token') && t('mcp_undecryptable', 'Token'),
  ]
  // Several facts can hold at once and are joined. The token is called optional only if none of
  // them does.
  return facts.filter(Boolean).join(' · ') || t('mcp_token_optional')
}

export function envStateText({ name, hint, saved, undecryptable }: Config['envHints'][number]) {
  // Comes before `saved`, so a value that is stored but can't be read is not reported as fine.
  if (undecryptable) return t('mcp_undecryptable', name)
  if (saved) return t('mcp_env_saved', name)
  return hint ? t('mcp_env_fill_as', name, hint) : t('mcp_env_fill', name)
}

export function envSummaryText({ envHints, envRequirement }: Config) {
  const count = envHints.length
  const missing = envHints.filter(({ saved }) => !saved).map(({ name }) => name)
  if (!count) return t('mcp_env_none')
  // When any one variable will do, the text counts the saved ones: with three variables and one
  // missing it says 2 of 3. A single variable is treated as a plain requirement, since "any of
  // one" is the same thing.
  if (envRequirement === 'any' && count > 1)
    return missing.length === count ? t('mcp_env_any') : t('mcp_env_some', count - missing.length, count)
  return missing.length ? t('mcp_env_missing', missing.join(t('list_separator'))) : t('mcp_env_complete')
}

export function versionText(config: Config, update?: McpUpdateInfo) {
  const { packageName, packageVersion, packageInstalled, packageInstalledVersion, packageInstallRoot } = config
  if (config.bundled) return t('mcp_version_bundled', packageSpec(config) || config.id)
  // An update check that doesn't apply to this package replaces the whole text with its own
  // message.
  if (update && !update.supported) return update.message
  const installed = packageInstalled
    ? t('mcp_version_installed', packageInstalledVersion || packageVersion || t('mcp_version_unknown'))
    : t('mcp_version_not_installed')
  const folder = t('mcp_version_folder', packageInstallRoot)
  if (!update) {
    // Without a version in the configuration there is nothing to pin, so the text says that the
    // package is followed by name.
    const wanted = packageVersion ? packageSpec(config) : t('mcp_version_follows', packageName)
    return lines(t('mcp_version_current', wanted, installed), folder)
  }
  const latest = update.latestVersion || t('mcp_unknown')
  // With no update available, the wording depends on whether the version is pinned or follows the
  // newest one.
  const verdict = update.updateAvailable
    ? t('mcp_update_found', latest)
    : t(update.pinned ? 'mcp_update_none' : 'mcp_update_follows', latest)
  return lines(t('mcp_version_checked', update.packageName, update.currentVersion, latest, verdict), installed, folder)
}

function connectionText(config: Config) {
  const { remoteUrl, remoteTransport, authHeaderName, command, args = [], envHintNames } = config
  if (config.transportKind === 'remote')
    return t(
      'mcp_about_connection',
      remoteUrl || t('mcp_unset'),
      remoteTransport || 'streamable-http',
      authHeaderName || 'Authorization',
    )
  // The nested calls keep a heading together with its entries, so both vanish when there are no
  // arguments. The empty string before the variables sets them off with a blank line.
  return lines(
    !config.bundled && t('mcp_about_launch', command || t('mcp_unset')),
    args.length > 0 && lines(t('mcp_about_args'), ...args.map((arg) => `    ${arg}`)),
    envHintNames.length > 0 && lines('', t('mcp_about_env', envHintNames.join(' / '))),
  )
}

export function buildMcpFullDescription(config: Config, tools: McpToolEntry[]) {
  return lines(
    t('mcp_about_source', t(config.builtin ? 'mcp_about_builtin' : 'mcp_category_user')),
    t(config.transportKind === 'remote' ? 'mcp_about_remote' : 'mcp_about_local'),
    t('mcp_about_state', t(config.enabled ? 'grid_enabled' : 'mcp_about_off')),
    config.packageName !== '' && t('mcp_about_package', packageSpec(config)),
    config.needsConfig && t('mcp_about_pending'),
    '',
    connectionText(config),
    '',
    t('mcp_about_tools', tools.length),
    ...tools.map(
      ({ toolName, description }) => `• ${[toolName, shownReport(description ?? '')].filter(Boolean).join(' — ')}`,
    ),
  )
}
