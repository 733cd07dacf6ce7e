// Which files of the root an import means. What lies outside, such as a package, means none.
import { join as joinNative, posix } from 'node:path'
import { plainTextOrEmpty } from '../../../foundation/base/plain-file.ts'
import { languageOf, type SourceLanguage } from '../../../foundation/workspace/source-files.ts'

/**
 * Paths in the index use slashes on each platform. The native join serves just to read go.mod from
 * the disk.
 */
const { basename, dirname, join } = posix

/**
 * The order is the preference: where a.ts and a.js both exist, an import of "./a" means a.ts.
 */
const SCRIPT_ENDINGS = ['.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', '.mts', '.cts', '.d.ts']
/** The usual short ways to a project's source folder. */
const SOURCE_ALIAS = /^[@~]\//

type Resolver = (specifier: string, from: string) => (string | undefined)[]

/** From a folder up to the root, ".". */
function* upwards(folder: string) {
  // "a/b" gives "a/b", "a" and then ".". The folder must be relative, as the dirname of an
  // absolute path never becomes ".".
  for (let at = folder; at !== '.'; at = dirname(at)) yield at
  yield '.'
}

export function createImportResolver(root: string, files: ReadonlyMap<string, unknown>) {
  const existing = (...paths: string[]) => paths.find((path) => files.has(path))
  // Both groupings are made at first need and then serve all later imports, so `files` must not
  // change while this resolver is in use.
  let byName: Map<string, string[]> | undefined
  let byFolder: Map<string, string[]> | undefined
  const goModules = new Map<string, string>()

  function filesIn(folder: string) {
    byFolder ??= Map.groupBy(files.keys(), (path) => dirname(path))
    return byFolder.get(folder) ?? []
  }

  /** Of the files whose path ends so, the one nearest to the importer. */
  function endingWith(ending: string, from: string, fits: (folder: string) => boolean = () => true) {
    byName ??= Map.groupBy(files.keys(), (path) => basename(path))
    // The added slashes make whole path segments match: "util/x.py" does not end with "til/x.py".
    // `fits` gets what precedes the ending, either "" or a folder with its slash.
    const found = (byName.get(basename(ending)) ?? []).filter(
      (path) => `/${path}`.endsWith(`/${ending}`) && fits(path.slice(0, -ending.length)),
    )
    if (found.length < 2) return found[0]
    // For an importer app/x/m.py with lib/u.py and app/u.py to choose from, "app/x/" fits neither
    // and "app/" picks app/u.py. If no common folder turns up, the first one found is taken.
    for (const folder of upwards(dirname(from))) {
      const near = found.find((path) => path.startsWith(`${folder}/`))
      if (near) return near
    }
    return found[0]
  }

  function scriptAt(path: string) {
    if (files.has(path)) return path
    // "./util.js" thus finds util.ts, and "lib/" is tried as lib.ts before lib/index.ts.
    const stem = path.replace(/\.[cm]?jsx?$|\/$/, '') // TypeScript names its files by what they become
    for (const base of [stem, join(stem, 'index')])
      for (const ending of SCRIPT_ENDINGS) if (files.has(base + ending)) return base + ending
    return undefined
  }

  const script: Resolver = (specifier, from) => {
    if (specifier.startsWith('.')) return [scriptAt(join(dirname(from), specifier))]
    // A bare name is a package, which lies outside the root.
    if (!SOURCE_ALIAS.test(specifier)) return []
    const rest = specifier.slice(2)
    // Evaluated lazily, so the search ends at the nearest hit. From app/src/pages/a.ts,
    // "@/ui/menu" is reached in app/src once the walk upwards gets to "app".
    const places = upwards(dirname(from)).map((folder) => scriptAt(join(folder, 'src', rest)))
    return [places.find(Boolean) ?? scriptAt(rest)]
  }

  /** "module" or "module member"; a member may be a module itself. */
  const python: Resolver = (specifier, from) => {
    const [written = '', member] = specifier.split(' ')
    // The number of leading dots: 2 for "..pkg.mod", 1 for ".", 0 for an absolute import.
    const dots = written.search(/[^.]|$/)
    const module = written.slice(dots).replaceAll('.', '/')
    const isTopFolder = (folder: string) => !files.has(`${folder}__init__.py`)
    const find = (path: string) => {
      const endings = path ? [`${path}.py`, `${path}/__init__.py`] : ['__init__.py']
      // One dot is the importer's own folder and each further dot one folder up: "..d" in a/b/c.py
      // means a/d.py.
      if (dots) return existing(...endings.map((ending) => join(dirname(from), '../'.repeat(dots - 1), ending)))
      return endings.map((ending) => endingWith(ending, from, isTopFolder)).find(Boolean)
    }
    // `from pkg import x` means pkg/x.py if there is one, else pkg itself.
    return [(member && find(join(module, member))) || find(module)]
  }

  const go: Resolver = (specifier, from) => {
    const moduleIn = (folder: string) =>
      /^module\s+(\S+)/m.exec(plainTextOrEmpty(joinNative(root, folder, 'go.mod')))?.[1] ?? ''
    // A Go import names a folder, so it yields all its files but the tests. With module
    // "example/app" declared in svc, "example/app/db" means the files directly in svc/db.
    for (const folder of upwards(dirname(from))) {
      // Folders without a module are remembered too, as "", so their go.mod is not looked for
      // again.
      const module = goModules.getOrInsertComputed(folder, moduleIn)
      // The slashes keep "example/app2" out of the module "example/app".
      if (module && `${specifier}/`.startsWith(`${module}/`))
        return filesIn(join(folder, specifier.slice(module.length))).filter((path) => /(?<!_test)\.go$/.test(path))
    }
    return []
  }

  function rustModule(path: string, from: string) {
    const names = path.split('::').map((name) => name.trim())
    // Where submodules lie: beside mod.rs, lib.rs and main.rs, but for a/b.rs in the folder a/b.
    let folder = /(^|\/)(mod|lib|main)\.rs$/.test(from) ? dirname(from) : from.replace(/\.rs$/, '')
    if (names[0] === 'crate')
      folder = upwards(dirname(from)).find((at) => existing(join(at, 'lib.rs'), join(at, 'main.rs'))) ?? folder
    // After `crate` or `super` no name need remain, as the item may sit in that module itself.
    // Other paths must match by at least one name, or an outside crate would resolve to the
    // importer's own folder.
    const isAnchored = /^(crate|super)$/.test(names[0] ?? '')
    while (/^(crate|self|super)$/.test(names[0] ?? '')) if (names.shift() === 'super') folder = dirname(folder)
    // The last names may be things inside a module.
    for (let count = names.length; count >= (isAnchored ? 0 : 1); count--) {
      // `super::c::D` in src/a/b.rs tries src/a/c/D first, then finds src/a/c.rs.
      const stem = join(folder, ...names.slice(0, count))
      const found = existing(`${stem}.rs`, ...['mod.rs', 'lib.rs', 'main.rs'].map((name) => join(stem, name)))
      if (found) return found
    }
    return undefined
  }

  const rust: Resolver = (specifier, from) => expandUseList(specifier).map((path) => rustModule(path, from))

  /** The last name may be a member or an inner class. */
  const java: Resolver = (specifier, from) => {
    const path = specifier.replaceAll('.', '/')
    return [endingWith(`${path}.java`, from) ?? endingWith(`${dirname(path)}.java`, from)]
  }

  // The file beside the includer wins over one that merely ends with the same path.
  const cpp: Resolver = (specifier, from) => [existing(join(dirname(from), specifier)) ?? endingWith(specifier, from)]

  const resolvers: Record<SourceLanguage, Resolver> = {
    javascript: script,
    typescript: script,
    tsx: script,
    python,
    go,
    rust,
    java,
    cpp,
  }

  return (from: string, specifiers: readonly string[]): Set<string> => {
    const resolve = resolvers[languageOf(from)!]
    const found = specifiers.flatMap((specifier) => resolve(specifier, from))
    // Duplicates, misses and imports of itself drop out, so a pair of files gets one edge. What
    // remains is a key of `files`, on which linkFiles relies.
    return new Set(found.filter((path): path is string => !!path && path !== from))
  }
}

/** `a::{b, c::{d, e as f}}` as its single paths. */
function expandUseList(written: string): string[] {
  const paths: string[] = []
  const prefixes = ['']
  // The added comma ends the last item. For `a::{b, c::{d, e as f}}` the prefixes grow to "a::"
  // and "a::c::", giving a::b, a::c::d and a::c::e.
  for (const [, item = '', mark] of `${written},`.matchAll(/([^{},]*)([{},])/g)) {
    const path = prefixes.at(-1) + item.trim().replace(/\s+as\s+\w+$/, '')
    if (mark === '{') prefixes.push(path)
    else if (item.trim()) paths.push(path)
    // Popped after the push above, since the item before a closing brace still belongs to that
    // brace's prefix.
    if (mark === '}') prefixes.pop()
  }
  return paths
}
