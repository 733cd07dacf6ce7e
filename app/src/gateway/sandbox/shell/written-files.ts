// What a line itself writes into its files: a text that is known when the line reads them again, or runs them.
import { resolveToken } from './places.ts'

export function createWrittenFiles(homeDir: string, spend: (characters: number) => void) {
  const texts = new Map<string, string[]>()

  function pathsOf(files: string[], folders: string[]) {
    spend(files.length * folders.length)
    return folders.flatMap((folder) => files.map((file) => resolveToken(file, folder, homeDir)))
  }

  /** The former text stays: the command may add to it, or stand in a branch that is not taken. */
  function write(files: string[], folders: string[], text: string[]) {
    for (const path of pathsOf(files, folders)) texts.set(path, [...new Set([...(texts.get(path) ?? []), ...text])])
  }

  const read = (files: string[], folders: string[]) => pathsOf(files, folders).flatMap((path) => texts.get(path) ?? [])

  /** The file that `<(…)` stands for. */
  function createPipe(text: string[]): string {
    const file = `/dev/fd/${63 + texts.size}`
    write([file], ['/'], text)
    return file
  }

  return { write, read, createPipe }
}
