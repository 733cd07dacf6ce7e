// The packages of servers, installed once into a folder for each server, so that no start has to fetch anything.

import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { tryFileLock } from '../../../foundation/base/file-lock.ts'
import { readJsonFile } from '../../../foundation/base/json-file.ts'
import { fieldsOf, isRecord, textOf } from '../../../foundation/base/unknown-value.ts'
import { MCP_PACKAGES_DIR } from '../../../foundation/home/user-data-dir.ts'
import { execFileText } from '../../commands/exec-file-text.ts'
import type { McpServerConfig } from '../config/server-config.ts'
import { decorateMcpInstallError } from './install-failure.ts'
import { getMcpNpmPackageMeta, type McpPackageMeta } from './npx-launch.ts'
import { dropKeptFiles, keepWrittenFiles, putBackWrittenFiles } from './written-files.ts'

const INSTALL_TIMEOUT_MS = 300_000
const LOOKUP_TIMEOUT_MS = 25_000
const LOCK_POLL_MS = 200
/** For npm, where there is something to fall back on. By itself it asks for minutes. */
const ASK_ONCE = ['--fetch-retries=0', '--fetch-timeout=10000']
const DIR_NAME_MAX = 60
/** In a folder for as long as npm works on it. What an installation that was cut off leaves looks whole, and is not. */
const UNFINISHED_MARK = '.unfinished'

type Package = Pick<McpPackageMeta, 'name' | 'version'>

const safePackageDirName = (serverId: string) => serverId.replace(/[^\w-]/g, '_').slice(0, DIR_NAME_MAX) || 'mcp'

const manifestPath = (root: string, name: string) => join(root, 'node_modules', name, 'package.json')

function readInstalledPackage(root: string, name: string) {
  const manifest = existsSync(join(root, UNFINISHED_MARK)) ? null : readJsonFile(manifestPath(root, name))
  return isRecord(manifest)
    ? { version: textOf(manifest.version), programs: Object.keys(fieldsOf(manifest.bin)) }
    : null
}

function resolveBinName(packageName: string, programs: string[]): string {
  const ownName = packageName.split('/').at(-1)!
  return programs.includes(ownName) ? ownName : (programs.find(Boolean) ?? ownName)
}

function resolveBinPath(root: string, program: string): string {
  const endings = process.platform === 'win32' ? ['.cmd', '.ps1', ''] : ['']
  const paths = endings.map((ending) => join(root, 'node_modules', '.bin', program + ending))
  return paths.find(existsSync) ?? paths[0]!
}

export function createMcpPackageStore(userDataPath: string) {
  const stopping = new AbortController()
  const running = new Set<Promise<unknown>>()

  const packageRoot = (serverId: string) => join(userDataPath, MCP_PACKAGES_DIR, safePackageDirName(serverId))
  const npm = (args: string[], timeout: number) => execFileText('npm', args, { timeout, signal: stopping.signal })

  /** The folder is locked among all programs on this data: two installations at once leave neither whole. */
  async function lock(root: string): Promise<() => void> {
    for (;;) {
      const unlock = tryFileLock(`${root}.lock`)
      if (unlock) return unlock
      await setTimeout(LOCK_POLL_MS, undefined, { signal: stopping.signal })
    }
  }

  function inTurn<T>(root: string, work: () => Promise<T>): Promise<T> {
    const done = lock(root).then((unlock) => work().finally(unlock))
    const forget = () => running.delete(done)
    running.add(done)
    done.then(forget, forget)
    return done
  }

  async function install(root: string, { name, version }: Package, options: readonly string[] = []) {
    const mark = join(root, UNFINISHED_MARK)
    // npm would take each package that has begun to appear for a whole one.
    if (existsSync(mark)) await rm(join(root, 'node_modules'), { recursive: true, force: true })
    else await keepWrittenFiles(root, name)
    mkdirSync(root, { recursive: true })
    writeFileSync(mark, '')
    const spec = `${name}@${version || 'latest'}` // by the name alone npm may keep what is there
    try {
      await npm(['install', '--prefix', root, '--no-audit', '--no-fund', ...options, spec], INSTALL_TIMEOUT_MS)
    } catch (error) {
      if (!fieldsOf(error).killed) rmSync(mark, { force: true }) // npm has put back what was there
      throw decorateMcpInstallError(error)
    }
    await putBackWrittenFiles(root, name)
    rmSync(mark, { force: true })
    await dropKeptFiles(root)
    const installed = readInstalledPackage(root, name)
    if (!installed) throw new Error(`MCP 包安装后未找到 package.json：${name}`)
    return installed
  }

  async function installMcpNpmPackage(serverId: string, wanted: Package) {
    const root = packageRoot(serverId)
    await inTurn(root, () => install(root, wanted))
  }

  /** What a tag such as `latest` names is asked anew at every start. Without an answer, the package that is there will do. */
  async function installNewest(root: string, meta: McpPackageMeta) {
    if (!readInstalledPackage(root, meta.name) || !/^[a-z]/i.test(meta.version)) return install(root, meta)
    return install(root, meta, ASK_ONCE).catch((error) => {
      const installed = readInstalledPackage(root, meta.name)
      if (!installed) throw error
      return installed
    })
  }

  /** The server as it is to be started. One whose launch is no package's stays as it is. */
  async function ensureMcpNpmPackage(server: McpServerConfig): Promise<McpServerConfig> {
    const meta = getMcpNpmPackageMeta(server)
    if (!meta) return server
    const root = packageRoot(server.id)
    const findInstalled = () => {
      const installed = readInstalledPackage(root, meta.name)
      return installed && (!meta.version || meta.version === installed.version) ? installed : null
    }
    const { programs } =
      findInstalled() ?? (await inTurn(root, async () => findInstalled() ?? installNewest(root, meta)))
    // A program that the package does not bring is one that npx must find.
    if (meta.program && !programs.includes(meta.program) && !existsSync(resolveBinPath(root, meta.program)))
      return server
    const command = resolveBinPath(root, meta.program || resolveBinName(meta.name, programs))
    return { ...server, command, args: meta.runtimeArgs }
  }

  function getMcpPackageStatus(serverId: string, { name }: Package) {
    const installRoot = packageRoot(serverId)
    const installed = readInstalledPackage(installRoot, name)
    return { installRoot, installed: installed !== null, installedVersion: installed?.version ?? '' }
  }

  async function fetchNpmLatestVersion(packageName: string) {
    const printed = await npm(['view', packageName, 'version', '--json'], LOOKUP_TIMEOUT_MS)
    return printed.replace(/^[\s["]+|[\s\]"]+$/g, '')
  }

  /** Ends the installations that still run. */
  async function stop() {
    stopping.abort()
    await Promise.allSettled(running)
  }

  return { installMcpNpmPackage, ensureMcpNpmPackage, getMcpPackageStatus, fetchNpmLatestVersion, stop }
}
