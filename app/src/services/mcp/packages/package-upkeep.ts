// What can be done with a server's package: start it, see it, check for a newer one, install and upgrade it.
import { compareSemver } from '../../../foundation/base/semver.ts'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import type { McpServerConfig, McpServerView } from '../config/server-config.ts'
import type { McpStore } from '../config/store.ts'
import { resolveBundledMcpLaunch } from './bundled-launch.ts'
import { classifyMcpInstallError, type McpRepairKind } from './install-failure.ts'
import { getMcpNpmPackageMeta, isNpmVersion, replaceNpmPackageVersion } from './npx-launch.ts'
import { createMcpPackageStore } from './package-store.ts'
import { repairMcpEnvironment } from './repair-environment.ts'

/**
 * Thrown in two cases: no usable version to go to, and a server whose package was changed while
 * npm worked.
 */
const NO_UPGRADE = '未获取到可升级版本'

/** A server with the state of its package, for the configuration dialog. */
export interface McpServerConfigView extends McpServerView {
  bundled: boolean
  packageName: string
  /**
   * The version that the configuration asks for, '' when it names none. What is really on disk is
   * in `packageInstalledVersion`.
   */
  packageVersion: string
  packageInstalled: boolean
  packageInstallRoot: string
  packageInstalledVersion: string
}

export type McpUpdateInfo = { ok: true; serverId: string; message: string } & (
  | { supported: false }
  | {
      supported: true
      packageName: string
      currentVersion: string
      latestVersion: string
      pinned: boolean
      /**
       * Can be true only for a pinned server. One that follows npm's latest has no configured
       * version to compare.
       */
      updateAvailable: boolean
    }
)

export interface McpPackageFailure {
  ok: false
  serverId: string
  error: string
  repairKind: McpRepairKind
  diagnostic: string
}

/**
 * An npm failure is returned, not thrown, so that the caller gets `repairKind` and the diagnostic
 * detail along with the message.
 */
function failureOf(serverId: string, error: unknown): McpPackageFailure {
  const { message, repairKind, detail } = classifyMcpInstallError(error)
  return { ok: false, serverId, error: message, repairKind, diagnostic: detail }
}

export type McpPackageUpkeep = ReturnType<typeof createMcpPackageUpkeep>

export function createMcpPackageUpkeep(userDataPath: string, store: McpStore) {
  const packages = createMcpPackageStore(userDataPath)

  // Reads the store anew on every call, which the upgrade relies on to notice edits made while it
  // waited. `meta` is null when there is no npm package to act on.
  function find(id: string) {
    const server = store.getMcpServer(id)
    // One that comes with the program has no package, whatever an older version has stored.
    return { server, serverId: server.id, meta: server.bundledServer ? null : getMcpNpmPackageMeta(server) }
  }

  function getMcpServerConfigForUi(id: string): McpServerConfigView {
    const { server, serverId, meta } = find(id)
    // Without `meta` the status is null too, and the fields below fall back to false and ''.
    const status = meta && packages.getMcpPackageStatus(serverId, meta)
    return {
      ...server,
      bundled: Boolean(server.bundledServer),
      packageName: meta?.name ?? '',
      packageVersion: meta?.version ?? '',
      packageInstalled: status?.installed ?? false,
      packageInstallRoot: status?.installRoot ?? '',
      packageInstalledVersion: status?.installedVersion ?? '',
    }
  }

  async function checkMcpServerUpdate(id: string): Promise<McpUpdateInfo> {
    const { serverId, meta } = find(id)
    if (!meta)
      return { ok: true, serverId, supported: false, message: '该 MCP 不是 npx npm 包，暂不支持自动检查版本。' }
    const latestVersion = await packages.fetchNpmLatestVersion(meta.name)
    // An empty version and `latest` both follow npm. Any other text counts as pinned.
    const pinned = meta.version !== '' && meta.version !== 'latest'
    // Pinned at 1.2.0 with 1.3.0 on npm, the comparison is above 0 and an update is offered. With
    // 1.2.0 on both sides it is 0, and none is.
    const updateAvailable = pinned && compareSemver(latestVersion, meta.version) > 0
    const pinnedMessage = updateAvailable ? `发现新版本 ${latestVersion}` : '当前已是配置版本的最新状态'
    return {
      ok: true,
      serverId,
      supported: true,
      packageName: meta.name,
      currentVersion: meta.version || 'latest',
      latestVersion,
      pinned,
      updateAvailable,
      message: pinned ? pinnedMessage : `当前跟随 npm latest（${latestVersion || '未知'}）`,
    }
  }

  /** Also one that is there: without a version of its own, a server gets a newer one in no other way. */
  async function installMcpServerPackage(id: string) {
    const { serverId, meta } = find(id)
    if (!meta) throw new Error('该 MCP 不是 npx npm 包，暂不支持本地安装')
    // Must be read before npm runs, since the same call afterwards reports the new state.
    const before = packages.getMcpPackageStatus(serverId, meta)
    try {
      await packages.installMcpNpmPackage(serverId, meta)
    } catch (error) {
      return failureOf(serverId, error)
    }
    const { installedVersion, installRoot } = packages.getMcpPackageStatus(serverId, meta)
    const packageVersion = installedVersion || meta.version
    // A first installation is no upgrade: `before.installed` is false then, and no date is stored.
    // Going from 1.2.0 to 1.3.0 is one, while installing 1.2.0 over itself only returns the
    // present list.
    const isOther = before.installed && before.installedVersion !== installedVersion
    const list = isOther ? store.amend(serverId, { upgradedAt: new Date().toISOString() }) : store.listMcpServersForUi()
    return { ok: true as const, serverId, packageName: meta.name, packageVersion, installRoot, list }
  }

  async function upgradeMcpServerPackage({ id, version }: { id: string; version?: string }) {
    const { serverId, meta } = find(id)
    if (!meta) throw new Error('该 MCP 不是 npx npm 包，暂不支持自动升级')
    const latestVersion = await packages.fetchNpmLatestVersion(meta.name)
    // A version asked for wins, and a blank one counts as not given. The latest is fetched in
    // either case because the result reports it.
    const targetVersion = trimmed(version) || latestVersion
    if (!targetVersion || !isNpmVersion(targetVersion)) throw new Error(NO_UPGRADE)
    try {
      // Installed before the configuration is touched, so that a failure leaves the server with
      // its old version setting.
      await packages.installMcpNpmPackage(serverId, { name: meta.name, version: targetVersion })
    } catch (error) {
      return failureOf(serverId, error)
    }
    // The user may have changed the server meanwhile.
    const { server, meta: present } = find(id)
    // Also stops when the server has no npm package any more, as `present` is null then. Otherwise
    // the new version would be written into the arguments of another package.
    if (present?.name !== meta.name) throw new Error(NO_UPGRADE)
    // The arguments come from the second read, so other edits made during the installation
    // survive. Since the target version is written out, a server that followed npm's latest is
    // pinned from here on.
    const list = store.amend(serverId, {
      command: 'npx',
      args: replaceNpmPackageVersion(server.args ?? [], present),
      packageName: meta.name,
      packageVersion: targetVersion,
      ...(server.builtin && { upgradedAt: new Date().toISOString() }),
    })
    const { installRoot } = packages.getMcpPackageStatus(serverId, meta)
    // `meta` is from the first read, so `currentVersion` is the one configured before the upgrade.
    const versions = { currentVersion: meta.version || 'latest', latestVersion, targetVersion }
    return { ok: true as const, serverId, packageName: meta.name, ...versions, installRoot, list }
  }

  return {
    /** The server as it is to be started. */
    ensureLocalPackage: async (server: McpServerConfig) =>
      resolveBundledMcpLaunch(server) ?? packages.ensureMcpNpmPackage(server),
    stop: packages.stop,
    getMcpServerConfigForUi,
    checkMcpServerUpdate,
    installMcpServerPackage,
    upgradeMcpServerPackage,
    repairMcpEnvironment: (repairKind: string) => repairMcpEnvironment(userDataPath, repairKind),
  }
}
