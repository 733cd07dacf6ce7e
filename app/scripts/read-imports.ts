// What a module of app/src imports.
import path from 'node:path'

export interface Import {
  /** A path below app/src, or the name of a package. */
  target: string
  isPackage: boolean
  kind: 'static' | 'dynamic' | 'type'
}

const IMPORT_RE = /^(?:import|export) (type )?(?:[\w\s{},*$]+ from )?'([^']+)'|(?<!typeof )\bimport\('([^']+)'\)/gm

/** `file` is its path below app/src, with `/`. */
export function readImports(file: string, text: string): Import[] {
  return [...text.matchAll(IMPORT_RE)].map(([, type, named, loaded]) => {
    const name = (named ?? loaded)!
    const isPackage = !name.startsWith('.')
    const kind = type ? 'type' : named ? 'static' : 'dynamic'
    return { target: isPackage ? name : path.posix.join(file, '..', name), isPackage, kind }
  })
}
