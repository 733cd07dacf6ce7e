// The places that the commands of one line write, made absolute.
import { isHarmlessTarget, isUnder, pathRulesOf, resolveToken, routeOf, UNKNOWN } from './places.ts'
import type { Deeds } from './programs/program.ts'
import type { Dialect } from './syntax.ts'

/** What can be looked up on the machine that runs the command. */
export interface Machine {
  /** In doubt, true. */
  exists(path: string): boolean
  variable(name: string): string | undefined
}

export interface Surroundings {
  dialect: Dialect
  /** The working folder, absolute. */
  folder: string
  /** Empty when unknown. */
  homeDir: string
  machine?: Machine
}

export interface WriteTarget {
  /** As the command names it. */
  token: string
  /** Absolute; as it was written where the text doesn't tell the place. */
  path: string
  /** The way there, for following links. Null where the place is not told. */
  route: string | null
  /** `entry`: of a link, the link itself. `bare`: a folder without what lies in it. */
  kind: 'file' | 'folder' | 'bare' | 'entry'
}

/** `a/`, `.`, `a/..` and `~` can be nothing but folders, and a link there is followed. */
const FOLDER_RE = /(?:^|[\\/])\.{0,2}$|^~$/

export function createWriteTargets({ homeDir, machine }: Surroundings, spend: (characters: number) => void) {
  const list: WriteTarget[] = []
  /** Links that the line itself makes: the disk doesn't know them yet. */
  const newLinks: { path: string; to: string }[] = []

  function addTarget(token: string, folder: string, kind: WriteTarget['kind']) {
    if (isHarmlessTarget(token)) return
    spend(token.length + folder.length + newLinks.length)
    const path = resolveToken(token, folder, homeDir)
    const target = { token, kind: kind !== 'bare' && FOLDER_RE.test(token) ? 'folder' : kind }
    const linked = newLinks.filter(
      (link) => isUnder(path, link.path) && !(target.kind === 'entry' && path === link.path),
    )
    for (const route of [
      routeOf(token, folder, homeDir),
      ...linked.map((link) => link.to + path.slice(link.path.length)),
    ]) {
      spend(route.length)
      const place = resolveToken(route, folder, homeDir).replaceAll(UNKNOWN, '')
      list.push({ ...target, path: place, route: route.includes(UNKNOWN) ? null : route })
    }
  }

  /** `/api/users` is no path on a machine without `/api`; nor is a value that nobody knows, or a bare drive. */
  function mayBePath(token: string): boolean {
    if (token.startsWith(UNKNOWN)) return /[\\/]/.test(token)
    const top = /^\/+[^/]*/.exec(token)?.[0]
    return top ? (machine?.exists(top) ?? true) : !/^[a-z]:\\?$/i.test(token)
  }

  function add(
    { writes = [], fills = [], makes = [], removes = [], overwrites = [], mentions = [], links = [] }: Deeds,
    folders: string[],
  ) {
    for (const folder of folders) {
      const resolve = (token: string) => resolveToken(token, folder, homeDir)
      for (const token of removes) addTarget(token, folder, 'entry')
      for (const token of writes) addTarget(token, folder, 'file')
      for (const token of fills) addTarget(token, folder, 'folder')
      for (const token of makes) addTarget(token, folder, 'bare')
      for (const token of overwrites) if (machine?.exists(resolve(token))) addTarget(token, folder, 'file')
      for (const token of mentions) if (mayBePath(token)) addTarget(token, folder, 'file')
      for (const { path, to } of links) newLinks.push({ path: resolve(path), to: routeOf(to, folder, homeDir) })
    }
  }

  /** False only for a folder that is known to be missing, and that the line can't have made. */
  function mayBeThere(folder: string): boolean {
    if (!machine || !pathRulesOf(folder).isAbsolute(folder) || machine.exists(folder)) return true
    spend(list.length * folder.length)
    return list.some(({ path }) => isUnder(path, folder) || isUnder(folder, path))
  }

  return { list, add, mayBeThere }
}
