// How the agent calls the command for documents. It runs on the program's own runtime, since few machines have Node.js.
import { join } from 'node:path'
import { APP_ROOT } from '../../foundation/base/app-root.ts'
import { privateTempDir } from '../../foundation/base/private-temp-dir.ts'

export const OFFICE_SCRIPT = join(APP_ROOT, 'build/office/office.mjs')

/** For what documents are made from, and for pictures of their pages. Nothing in it is the user's. */
export const officeTempDir = () => privateTempDir('zolvar-documents')

/** One form for `cmd` and `sh`. */
export const quotedForShells = (path: string) =>
  `"${process.platform === 'win32' ? path : path.replace(/[$`"\\]/g, String.raw`\$&`)}"`

export const runtimeCommand = () => quotedForShells(process.execPath)
export const officeCommand = () => `${runtimeCommand()} ${quotedForShells(OFFICE_SCRIPT)}`
