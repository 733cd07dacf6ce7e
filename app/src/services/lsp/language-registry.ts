// Which files go to which language server, and how each server is started. Everything is looked up afresh at each call.

import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { extname, join, resolve } from 'node:path'
import { APP_ROOT } from '../../foundation/base/app-root.ts'
import { foldersUpFrom } from '../../foundation/base/folders-up-from.ts'
import { isFile } from '../../foundation/base/is-file.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf, listOf, textOf } from '../../foundation/base/unknown-value.ts'
import { LSP_SERVERS_FILE, LSP_STUBS_DIR } from '../../foundation/home/user-data-dir.ts'
import type { ToolCommand } from './tool-process.ts'

export type ServerKey = 'typescript' | 'python' | 'rust' | 'go' | 'clangd'

export interface Language {
  /** As the protocol names it. */
  languageId: string
  serverKey: ServerKey
}

export interface LspServerSpec extends ToolCommand {
  id: string
  cwd?: string
}

const LANGUAGES: [languageId: string, serverKey: ServerKey, extensions: string][] = [
  ['typescript', 'typescript', '.ts'],
  ['typescriptreact', 'typescript', '.tsx'],
  ['javascript', 'typescript', '.js .mjs .cjs'],
  ['javascriptreact', 'typescript', '.jsx'],
  ['python', 'python', '.py'],
  ['rust', 'rust', '.rs'],
  ['go', 'go', '.go'],
  ['c', 'clangd', '.c'],
  ['cpp', 'clangd', '.h .cpp .cc .cxx .c++ .hpp .hh .hxx .h++ .ipp .inl'],
  ['cuda', 'clangd', '.cu .cuh'],
]

const EXT_LANGUAGE = new Map<string, Language>(
  LANGUAGES.flatMap(([languageId, serverKey, extensions]) =>
    extensions.split(' ').map((extension) => [extension, { languageId, serverKey }] as const),
  ),
)

/** Runs a program of a package that it may have to fetch. Of one that it has it would still ask the registry, and fail offline. */
export const npx = (words: string): ToolCommand => ({
  command: 'npx',
  args: ['-y', '--prefer-offline', ...words.split(' ')],
})

const DEFAULT_SERVER_SPECS: Record<ServerKey, LspServerSpec> = {
  typescript: {
    id: 'typescript-language-server',
    // Version 7 has no tsserver.
    ...npx('-p typescript-language-server -p typescript@6 typescript-language-server --stdio'),
  },
  python: { id: 'pyright-langserver', ...npx('-p pyright pyright-langserver --stdio') },
  rust: { id: 'rust-analyzer', command: 'rust-analyzer', args: [] },
  go: { id: 'gopls', command: 'gopls', args: [] },
  clangd: { id: 'clangd', command: 'clangd', args: ['--background-index', '--header-insertion=never'] },
}

/** Null for a file that no server takes. */
export const languageOfPath = (path: string) => EXT_LANGUAGE.get(extname(path).toLowerCase()) ?? null

/** A file of a package that is installed in the folder or above it. Packages don't export their entry scripts. */
export function findPackageFile(folder: string, file: string): string | undefined {
  return foldersUpFrom(resolve(folder))
    .map((dir) => join(dir, 'node_modules', file))
    .find(isFile)
}

/** Where a Python project keeps its interpreter, its packages and its tools. */
export const PYTHON_ENVIRONMENTS = ['.venv', 'venv']

/**
 * Of the nearest environment that has it: beside the file, in the folder itself, or above. One in the home folder itself
 * knows nothing of the packages that the projects there have.
 */
export function findPythonTool(path: string, name: string): string | undefined {
  const program = process.platform === 'win32' ? `Scripts/${name}.exe` : `bin/${name}`
  return foldersUpFrom(resolve(path))
    .filter((folder) => folder !== homedir())
    .flatMap((folder) => PYTHON_ENVIRONMENTS.map((dir) => join(folder, dir, program)))
    .find(isFile)
}

/** The project's own TypeScript, else the one that comes with this program. */
export const resolveTsServerPath = (root: string) =>
  findPackageFile(root, 'typescript/lib/tsserver.js') ?? findPackageFile(APP_ROOT, 'typescript6/lib/tsserver.js')

/** The folder of type stubs that the user fills, if there is one. */
function pythonStubDir(userDataPath: string): string | undefined {
  const dir = join(userDataPath, LSP_STUBS_DIR)
  return statSync(dir, { throwIfNoEntry: false })?.isDirectory() ? dir : undefined
}

/** The user's entry in `lsp.json`, else a Python server installed in the project, else the built-in launch. */
export function getServerSpec(serverKey: ServerKey, userDataPath: string, root: string): LspServerSpec {
  const { id, command, args, shell, cwd } = fieldsOf(
    fieldsOf(readJsonFile(join(userDataPath, LSP_SERVERS_FILE)))[serverKey],
  )
  if (command)
    return {
      id: textOf(id) || serverKey,
      command: textOf(command),
      args: listOf(args).map(textOf),
      shell: shell !== false,
      cwd: textOf(cwd) || undefined,
    }
  const installed = serverKey === 'python' && findPackageFile(root, 'pyright/langserver.index.js')
  if (installed) return { id: 'pyright-langserver', command: process.execPath, args: [installed, '--stdio'] }
  return DEFAULT_SERVER_SPECS[serverKey]
}

export function pythonAnalysisSettings(userDataPath: string) {
  const stubPath = pythonStubDir(userDataPath)
  return stubPath ? { stubPath, extraPaths: [stubPath] } : undefined
}

export function buildInitializeOptions(serverKey: ServerKey, root: string, userDataPath: string): object {
  if (serverKey === 'typescript')
    return {
      // While a project loads, the syntax server would answer in its place, knowing only the one file.
      tsserver: { path: resolveTsServerPath(root), useSyntaxServer: 'never' },
      disableAutomaticTypingAcquisition: true, // it would download packages at every start
    }
  const analysis = serverKey === 'python' && pythonAnalysisSettings(userDataPath)
  return analysis ? { settings: { python: { analysis } } } : {}
}
