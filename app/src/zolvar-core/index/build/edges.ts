// Turns the imports of files into edges between files.
import type { Database } from '../../store/database.ts'
import { unpackRows } from '../outlines.ts'
import type { StoredFile } from './file-rows.ts'
import { createImportResolver } from './import-targets.ts'

/** Only those of `changed`, when no file came or went: else any import may mean another file now. Gives the total. */
export function linkFiles(
  { prepare, prepareWrite }: Database,
  root: string,
  files: ReadonlyMap<string, StoredFile>,
  changed: readonly string[] | null,
): number {
  const importsOf = prepare<{ imports: Uint8Array }>('SELECT imports FROM outlines WHERE fileId = ?')
  const clear = prepareWrite('DELETE FROM edges WHERE fromId = ?')
  const add = prepareWrite('INSERT INTO edges VALUES (?, ?)')
  const targetsOf = createImportResolver(root, files)
  if (!changed) prepareWrite('DELETE FROM edges').run()
  for (const path of changed ?? files.keys()) {
    const { id } = files.get(path)!
    if (changed) clear.run(id)
    const row = importsOf.get(id)
    const specifiers = row ? unpackRows(row.imports).map(([specifier]) => specifier!) : []
    for (const target of targetsOf(path, specifiers)) add.run(id, files.get(target)!.id)
  }
  return prepare<{ count: number }>('SELECT count(*) AS count FROM edges').get()!.count
}
