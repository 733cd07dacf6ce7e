// Reads a launch through npx: which package it runs, which of its programs, and which arguments are the server's own.
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import type { McpServerConfig } from '../config/server-config.ts'

// Only what a registry publishes. A path, an address or an alias would name other code than it seems to.
const NAME_RE = /^(@\w[\w.~-]*\/)?\w[\w.~-]*$/
const VERSION_RE = /^(?![.-])[\w.+^~<>=*| -]*$/

const PACKAGE_FLAG_RE = /^(?:-p|--package|--package-name)(?:=(.*))?$/
/** These change nothing of what runs. */
const IDLE_FLAGS = new Set(['', '-y', '--yes', '-q', '--quiet', '--silent', '--'])

export interface McpPackageMeta {
  name: string
  /** Empty: whichever is current. */
  version: string
  /** Where the arguments name the package; -1 when they don't. */
  argIndex: number
  /** Named after `--package`; empty for the package's own program. */
  program: string
  runtimeArgs: string[]
}

export type NpxLaunch = Pick<McpServerConfig, 'command' | 'args' | 'packageName' | 'packageVersion'>

export const isNpmVersion = (version: string) => VERSION_RE.test(version)

export function splitNpmPackageSpec(spec: string): { name: string; version: string } | null {
  const [, name = '', version = ''] = /^(@?[^@]*)@?(.*)$/.exec(spec.trim()) ?? []
  return NAME_RE.test(name) && isNpmVersion(version) ? { name, version } : null
}

/**
 * The options of npx end at the first word that is none; all that follows is the server's. Null for a launch that only
 * npx itself gets right, such as one with two packages or a registry of its own.
 */
function findNpmPackageArg(args: readonly string[]) {
  let flagged: { spec: string; argIndex: number } | undefined
  let at = 0
  for (; at < args.length && /^(-|$)/.test(args[at]!); at++) {
    const flag = PACKAGE_FLAG_RE.exec(args[at]!)
    if (flag && !flagged) flagged = { spec: flag[1] ?? args[++at] ?? '', argIndex: at }
    else if (!IDLE_FLAGS.has(args[at]!)) return null
  }
  const [word = '', ...runtimeArgs] = args.slice(at)
  if (flagged) return { ...flagged, program: word, runtimeArgs }
  return { spec: word, argIndex: word ? at : -1, program: '', runtimeArgs }
}

export function getMcpNpmPackageMeta(server: NpxLaunch): McpPackageMeta | null {
  const found = trimmed(server.command).toLowerCase() === 'npx' ? findNpmPackageArg(server.args ?? []) : null
  if (!found) return null
  const { spec, ...launch } = found
  const named = splitNpmPackageSpec(spec)
  const name = trimmed(server.packageName) || named?.name
  const version = trimmed(server.packageVersion) || named?.version || ''
  return name && NAME_RE.test(name) && isNpmVersion(version) ? { name, version, ...launch } : null
}

/** By default with the bare name: after an upgrade the version stands in `packageVersion`. */
export function replaceNpmPackageVersion(
  args: readonly string[],
  { name, argIndex }: McpPackageMeta,
  spec = name,
): string[] {
  if (argIndex < 0) return ['-y', spec]
  return args.with(argIndex, PACKAGE_FLAG_RE.test(args[argIndex]!) ? `--package=${spec}` : spec)
}
