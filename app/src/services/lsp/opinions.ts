// Which errors say that a program is broken. The others are a checker's opinion of one that may well run: they become warnings.

import { dirname, join } from 'node:path'
import { foldersUpFrom } from '../../foundation/base/folders-up-from.ts'
import { isFile } from '../../foundation/base/is-file.ts'
import { isError, type LspDiagnostic } from './diagnostic.ts'
import { isSetUpFor } from './project-roots.ts'

const PYRIGHT_CONFIG_SEARCH_DEPTH = 8

/** Findings about types. One that has no code is of the syntax. */
const PYTHON_TYPES = /^report(?!(?:Undefined|Unbound)Variable$|MissingImports$)/
/** Their own compilers read them, and TypeScript doesn't. */
const COMPONENT_IMPORT = /['"]([^'"]*\.(?:vue|svelte|astro))['"]/
/** The first name of an import that has a dot, in whatever language and quotes the message is. '' before a relative one. */
const DOTTED_IMPORT = /(?<![\p{L}\p{N}_])([\p{L}\p{N}_]*)\.[\p{L}_.]/u

/** Whoever configures the type checker wants to hear of types. */
export const configuresPyright = (root: string) =>
  foldersUpFrom(root, PYRIGHT_CONFIG_SEARCH_DEPTH).some((folder) => isSetUpFor('pyright', folder))

const isPackage = (folder: string) => isFile(join(folder, '__init__.py'))

/**
 * A package inside another may bear the name of an installed one: it is imported by its full name, but for a script that
 * lies beside it.
 */
function missesOwnModule(message: string, file: string): boolean {
  const name = DOTTED_IMPORT.exec(message)?.[1]
  if (!name) return name === ''
  const own = dirname(file)
  return foldersUpFrom(own).some((folder) => isPackage(join(folder, name)) && (folder === own || !isPackage(folder)))
}

const asWarnings = <T extends LspDiagnostic>(found: T[], isOpinion: (finding: T) => boolean) =>
  found.map((finding): T => (isError(finding) && isOpinion(finding) ? { ...finding, severity: 'warning' } : finding))

/** Without a project's interpreter nobody can tell which packages it has, only that a module of its own is missing. */
export function withoutPythonOpinions<T extends LspDiagnostic>(
  found: T[],
  { root, python, fileOf }: { root: string; python: string | undefined; fileOf(finding: T): string },
) {
  const isOfTypes = ({ code }: T) => PYTHON_TYPES.test(code)
  // Asked only then: each edit is checked, and the project may lie on a network drive.
  const areOpinions = found.some(isOfTypes) && !configuresPyright(root)
  return asWarnings(found, (finding) =>
    finding.code === 'reportMissingImports'
      ? !python && !missesOwnModule(finding.message, fileOf(finding))
      : areOpinions && isOfTypes(finding),
  )
}

/** `file` lies on this disk. Without one nobody can tell which components are there. */
export const withoutTypeScriptOpinions = <T extends LspDiagnostic>(found: T[], file = '') =>
  asWarnings(found, ({ code, message }) => {
    const component = (/^(?:TS)?2307$/.test(code) && COMPONENT_IMPORT.exec(message)?.[1]) || ''
    const isMissing = file && component.startsWith('.') && !isFile(join(dirname(file), component))
    return component !== '' && !isMissing
  })

/**
 * What clangd says of a file without its headers is mostly that it lacks what stands in them. One of the project's own in
 * angle brackets it has read all the same.
 */
export const withoutClangdOpinions = <T extends LspDiagnostic>(found: T[]) => {
  const lacksHeader = found.some(({ code }) => code === 'pp_file_not_found')
  return asWarnings(found, ({ code }) => lacksHeader || code === 'pp_file_not_found_angled_include_not_fatal')
}
