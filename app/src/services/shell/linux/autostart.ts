// Start at login: an entry in the user's autostart folder.

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { defaultAppDataDir } from '../../../foundation/home/user-data-dir.ts'
import { WINDOW_CLASS } from '../browser/profile.ts'
import type { LoginItem } from '../shell.ts'

/** How a desktop's own settings switch an entry off. */
const SWITCHED_OFF_RE = /^(?:Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/m

/** Quoted for the command line, and that once more as a value of the file. */
function quote(argument: string): string {
  const quoted = `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')
}

export function createAutostart(): LoginItem {
  const file = join(defaultAppDataDir(), 'autostart', `${WINDOW_CLASS}.desktop`)
  return {
    isSet() {
      try {
        return !SWITCHED_OFF_RE.test(readFileSync(file, 'utf8'))
      } catch {
        return false
      }
    },
    set(command) {
      if (!command) return rmSync(file, { force: true })
      mkdirSync(dirname(file), { recursive: true })
      const exec = command.map(quote).join(' ')
      // The entry lies in the user's own folder and outlives the package: without its program it has no effect.
      const program = command[0]!.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')
      const lines = ['[Desktop Entry]', 'Type=Application', 'Name=Zolvar Agent', `TryExec=${program}`, `Exec=${exec}`]
      atomicWriteFileSync(file, `${lines.join('\n')}\n`)
    },
  }
}
