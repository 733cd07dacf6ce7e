// Judges a command with what its machine can add to its text.
import { existsSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, matchesGlob, sep } from 'node:path'
import { resolveRealPath } from '../../foundation/workspace/path-policy.ts'
import type { SshSession } from '../../services/ssh/ssh-session-manager.ts'
import { withRealRoots } from './call-write-check.ts'
import {
  decideCommandEffects,
  decideShellCommand,
  effectsIn,
  type SandboxContext,
  type SandboxDecision,
} from './sandbox-policy.ts'
import type { Machine, WriteTarget } from './shell/write-targets.ts'

const THIS_MACHINE: Machine = { exists: existsSync, variable: (name) => process.env[name] }
/** Of one wildcard; the folders of a large tree are not all looked into. */
const MAX_MATCHES = 200
/** In one path. Each costs a look at the disk, and no real path has so many. */
const MAX_NAMES = 64

/** By where its writes really land: a link in the workspace may lead out of it, and the workspace itself may be a link. */
export async function decideLocalCommand(command: string, context: SandboxContext): Promise<SandboxDecision> {
  const effects = effectsIn(context, command, THIS_MACHINE)
  if (!effects.mayWrite || context.mode === 'danger-full-access') return decideCommandEffects(command, effects, context)
  const distinct = new Map(effects.targets.map((target) => [`${target.kind} ${target.route ?? target.path}`, target]))
  const [realContext, targets] = await Promise.all([
    withRealRoots(context),
    Promise.all([...distinct.values()].map(realTargets)),
  ])
  return decideCommandEffects(command, { ...effects, targets: targets.flat() }, realContext)
}

/** Before the user is asked, the host tells whether a text such as `/api/users` can be a path there at all. */
export async function decideRemoteCommand(
  command: string,
  context: SandboxContext,
  ssh: Pick<SshSession, 'sftpReaddir'>,
): Promise<SandboxDecision> {
  const decision = decideShellCommand(command, context)
  const entries = decision.paths?.length ? await ssh.sftpReaddir('/').catch(() => null) : null
  if (!entries) return decision
  const tops = new Set(['.', ...entries.map(({ filename }) => filename)])
  const host: Machine = { exists: (path) => tops.has(path.split('/').find(Boolean) ?? '.'), variable: () => undefined }
  const informed = decideCommandEffects(command, effectsIn(context, command, host), context)
  return informed.action === 'allow' ? informed : decision
}

async function realTargets(target: WriteTarget): Promise<WriteTarget[]> {
  const { route, kind } = target
  if (route === null || route.split(sep).length > MAX_NAMES) return [target]
  const places = await realPlaces(kind === 'entry' ? dirname(route) : route)
  if (kind === 'entry') return places.map((place) => ({ ...target, path: join(place, basename(route)) }))
  const isFolder = (path: string) => existsSync(path) && statSync(path).isDirectory()
  return places.map((path) => ({ ...target, path, kind: kind === 'file' && isFolder(path) ? 'bare' : kind }))
}

/** Name by name where it must be: `..` behind a link leads to the parent of its destination, and `*` may match links. */
async function realPlaces(route: string): Promise<string[]> {
  const atOnce = /\.\.|[*?[]/.test(route) ? null : await resolveRealPath(route).catch(() => null)
  if (atOnce || dirname(route) === route) return [atOnce ?? route]
  const name = basename(route)
  const parents = await realPlaces(dirname(route))
  const paths = await Promise.all(
    parents.map((parent) => (/[*?[]/.test(name) ? matchesIn(parent, name) : join(parent, name))),
  )
  // In a ring of links, or before a closed folder, the command gets no further either.
  const follow = (path: string) => resolveRealPath(path).catch(() => path)
  return Promise.all(paths.flat().slice(0, MAX_MATCHES).map(follow))
}

/** The pattern stands for the plain files that it matches. */
async function matchesIn(folder: string, pattern: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const links = entries.filter((entry) => entry.isSymbolicLink() && matchesGlob(entry.name, pattern))
  return [pattern, ...links.map(({ name }) => name)].map((name) => join(folder, name))
}
