// What the user lets the agent do on this machine: the flags, their defaults and their file.
import { existsSync } from 'node:fs'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { isRecord } from '../../foundation/base/unknown-value.ts'
import { readOwnRecord } from '../../foundation/home/damaged-file.ts'
import { normalizeSandboxMode, type SandboxMode } from './sandbox-policy.ts'

/** Flags are kept as they were stored; fields of other versions too. */
export interface HostPermissions {
  /** Master switch for acting on this machine. */
  hostControl: boolean
  fsRead: boolean
  fsWrite: boolean
  shellExec: boolean
  webFetch: boolean
  browserAutomation: boolean
  osControl: boolean
  /** The cameras capture the real world, so they start switched off. */
  camera: boolean
  desktopCamera: boolean
  sandboxMode: SandboxMode
  /** Derived: true exactly in `danger-full-access`. */
  unrestrictedPaths: boolean
  [other: string]: unknown
}

export const DEFAULTS: Readonly<HostPermissions> = Object.freeze({
  hostControl: true,
  fsRead: true,
  fsWrite: true,
  shellExec: true,
  webFetch: true,
  browserAutomation: true,
  osControl: true,
  camera: false,
  desktopCamera: false,
  sandboxMode: 'workspace-write',
  unrestrictedPaths: false,
})

export function normalizePermissions(raw: unknown): HostPermissions {
  const given: Partial<HostPermissions> = isRecord(raw) ? raw : {}
  // Only the user's own act ever sets `unrestrictedPaths`, and old files have nothing else to say so.
  const sandboxMode = given.unrestrictedPaths === true ? 'danger-full-access' : normalizeSandboxMode(given.sandboxMode)
  return { ...DEFAULTS, ...given, sandboxMode, unrestrictedPaths: sandboxMode === 'danger-full-access' }
}

/** Null when there is no file, or none that can be read. */
export function readPermissions(filePath: string): HostPermissions | null {
  const stored = readJsonFile(filePath)
  return isRecord(stored) ? normalizePermissions(stored) : null
}

/** A damaged file may have said no to everything that has a switch. */
const UNREADABLE = { hostControl: false, osControl: false, sandboxMode: 'read-only' }

export const loadPermissions = (filePath: string): HostPermissions =>
  normalizePermissions(readOwnRecord(filePath) ?? (existsSync(filePath) ? UNREADABLE : null))

/** Returns what it wrote. */
export function savePermissions(filePath: string, permissions: unknown): HostPermissions {
  const normalized = normalizePermissions(permissions)
  atomicWriteFileSync(filePath, JSON.stringify(normalized, null, 2))
  return normalized
}

/** The given mode holds, whatever `unrestrictedPaths` says. */
export function withSandboxMode(permissions: Partial<HostPermissions>, mode: unknown): HostPermissions {
  return normalizePermissions({ ...stripDerivedPermissions(permissions), sandboxMode: mode })
}

export function stripDerivedPermissions(permissions: Partial<HostPermissions>): Partial<HostPermissions> {
  const { unrestrictedPaths: _, ...rest } = permissions
  return rest
}
