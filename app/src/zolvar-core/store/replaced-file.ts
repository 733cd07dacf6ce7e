// A backup or a synced folder can put another file in the place of an open database. SQLite goes on in the old one, which
// nobody will open again, and the next one to open the new file would lay the old one's write-ahead log over it.
import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { damagedCopyPath } from '../../foundation/home/damaged-file.ts'

const logOf = (file: string) => `${file}-wal`
/** Says which database, and which log, were last in use together. */
const noteOf = (file: string) => `${file}-pair`

const statOf = (path: string) => statSync(path, { throwIfNoEntry: false })

/** With its birth, for a number is used again soon after its file was deleted. */
function identityOf(path: string) {
  const info = statOf(path)
  return info && `${info.ino}:${info.birthtimeMs}`
}

function readNote(file: string) {
  try {
    return readFileSync(noteOf(file), 'utf8')
  } catch {
    return ''
  }
}

/** Before the database is opened. A log that came with its database, as in a copy of the folder, stays. */
export function putForeignLogAway(file: string) {
  const [database, log] = readNote(file).split(' ')
  const found = identityOf(file)
  if (!log || log !== identityOf(logOf(file)) || !found || found === database) return
  renameSync(logOf(file), damagedCopyPath(logOf(file)))
  rmSync(`${file}-shm`, { force: true })
}

/** Once the database is open. Answers whether another file lies in its place now. */
export function watchPlaceOf(file: string): () => boolean {
  const opened = statOf(file)?.ino
  const note = `${identityOf(file)} ${identityOf(logOf(file))}`
  try {
    if (readNote(file) !== note) writeFileSync(noteOf(file), note)
  } catch {
    // on a full disk: the database is of use all the same
  }
  if (process.platform === 'win32') return () => false // there an open file can't be replaced
  // The number alone: it is not used again while the file is open, and some systems pass the last change for the birth.
  return () => ![opened, undefined].includes(statOf(file)?.ino)
}
