// The session ledger: one database in the data directory, which any number of cores may use at the same time.
import path from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isSqliteDamage } from '../../foundation/base/file-lock.ts'
import { fileStamp } from '../../foundation/base/file-stamp.ts'
import { hasRoom } from '../../foundation/base/has-room.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { keepDamagedCopy } from '../../foundation/home/damaged-file.ts'
import { LEDGER_ADVICE, LEDGER_FILE } from '../../foundation/home/user-data-dir.ts'
import { ARCHIVES_SCHEMA, createArchives } from './archives.ts'
import { openDatabase } from './database.ts'
import { createMemories, MEMORIES_SCHEMA, MEMORY_TEXTS_SCHEMA } from './memories.ts'
import { createMessages, MESSAGE_IDS_SCHEMA, MESSAGES_SCHEMA } from './messages.ts'
import { createProjects, PROJECTS_SCHEMA } from './projects.ts'
import { putForeignLogAway, watchPlaceOf } from './replaced-file.ts'
import { createRuns, RUNS_SCHEMA } from './runs.ts'
import { createSessions, SESSIONS_SCHEMA } from './sessions.ts'
import { createSnapshots, SNAPSHOT_TEXTS_SCHEMA, SNAPSHOTS_SCHEMA } from './snapshots.ts'
import { TERM_INDEX_SCHEMA } from './term-index.ts'
import { VECTOR_BLOCKS_SCHEMA, VECTOR_SIGNS_SCHEMA } from './vector-blocks.ts'

/**
 * Opens the ledger and hands out one object whose parts all work on the same database connection.
 * openStore lets openLedger put a foreign log away and bring in the schema, then remembers which
 * file lies in the ledger's place, and only then builds the parts. Messages is built from
 * sessions, archives and memories, so those three come first. The schema steps build on each other
 * in their order: the snapshot texts, for one, put a trigger on a table that the first step
 * creates.
 */
export const MIGRATIONS = [
  [
    SESSIONS_SCHEMA,
    MESSAGES_SCHEMA,
    ARCHIVES_SCHEMA,
    MEMORIES_SCHEMA,
    PROJECTS_SCHEMA,
    RUNS_SCHEMA,
    SNAPSHOTS_SCHEMA,
    TERM_INDEX_SCHEMA,
  ].join('\n'),
  SNAPSHOT_TEXTS_SCHEMA,
  MESSAGE_IDS_SCHEMA,
  MEMORY_TEXTS_SCHEMA + VECTOR_BLOCKS_SCHEMA,
  VECTOR_SIGNS_SCHEMA,
]

function openLedger(file: string) {
  try {
    // Must come before the opening, since SQLite would apply a log it finds beside the file.
    putForeignLogAway(file)
    return openDatabase(file, MIGRATIONS)
  } catch (error) {
    // The copy is made while this text is put together, so only for errors recognised as damage.
    const advice = isSqliteDamage(error) ? `。文件已损坏，副本在 ${keepDamagedCopy(file)}。${LEDGER_ADVICE}` : ''
    const reason = hasRoom(path.dirname(file)) ? messageOf(error) : '磁盘已满' // SQLite speaks of an I/O error
    throw new Error(`会话账本打不开（${file}）：${reason}${advice}`, { cause: error })
  }
}

export type Store = ReturnType<typeof openStore>

export function openStore(dataDir: string) {
  const file = path.join(dataDir, LEDGER_FILE)
  const db = openLedger(file)
  // Taken right after the opening, so that the file remembered is the one the connection holds.
  const isReplaced = watchPlaceOf(file)
  // Stays empty until a replacement is noticed; later calls then name the same copy and make no
  // second one.
  let replacedCopy = ''
  const sessions = createSessions(db)
  const archives = createArchives(db)
  const memories = createMemories(db)

  /** What would be written from now on, nobody would ever find. The old file is still there for whoever has it open. */
  function assertInPlace() {
    if (!isReplaced()) return
    if (!replacedCopy) {
      const copy = `${file}.replaced-${fileStamp()}`
      db.copyTo(copy)
      // Set only after the copy is complete, so a failed copy is tried again on the next call.
      replacedCopy = copy
    }
    const message =
      `会话账本被别的程序换成了另一个文件（${file}）。` +
      `换掉之前的内容在 ${replacedCopy}。请退出程序再重新启动，才能继续`
    throw codedError('LEDGER_REPLACED', message, { userSafe: true })
  }

  return {
    assertInPlace,
    sessions,
    archives,
    messages: createMessages({ db, sessions, archives, memories }),
    memories,
    projects: createProjects(db),
    runs: createRuns(db),
    snapshots: createSnapshots(db),
    forgetDeleted: db.forgetDeleted,
    close: db.close,
  }
}
