// Where the files land that the browser brings forth without being told where.
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join, parse } from 'node:path'

export const ensureExtension = (filePath: string, ext: string) =>
  filePath.toLowerCase().endsWith(`.${ext}`) ? filePath : `${filePath}.${ext}`

export const defaultOutputName = (prefix: string, ext: string) => `${prefix}-${Date.now()}.${ext}`

/** The user's downloads folder, which a Linux desktop names in the user's language. It may not exist yet. */
export function defaultDownloadDir(): string {
  const userDirs = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs')
  const named = existsSync(userDirs) && /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(readFileSync(userDirs, 'utf8'))?.[1]
  return named ? named.replace('$HOME', homedir) : join(homedir(), 'Downloads')
}

/** A page chooses the name, but neither the folder nor to replace a file: a taken name becomes `name (1).ext`. */
export function freeDownloadPath(fileName: string): string {
  const folder = defaultDownloadDir()
  const { name, ext } = parse(basename(fileName.replaceAll('\\', '/')).replace(/^\.+/, '') || 'download')
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy ? `${name} (${copy})${ext}` : name + ext)
    if (!existsSync(path)) return path
  }
}
