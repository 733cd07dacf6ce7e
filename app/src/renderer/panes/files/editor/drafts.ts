// The copies of unsaved texts that outlast the page: a reload, a crash, the end of the program.
// They lie in the browser's database. Its local storage is too small for them, and reaches the disk seconds later.
import { bridge } from '../../../core/bridge.ts'

const DATABASE = 'zolvar.editor.v1'
const STORE = 'drafts'
/** The first keystroke is stored at once, and those that follow it at this pace. */
const WRITE_PAUSE_MS = 250

export interface Draft {
  path: string
  host: string
  workspace: string | null
  /** What the file held when the edits began. */
  fileText: string
  text: string
}

/** Asked at the moment of the write, since a long text is costly to get. Null when nothing is unsaved any more. */
type DraftSource = () => Draft | null

let database: IDBDatabase | undefined
const unwritten = new Map<string, DraftSource>()
let isWriting = false

function resultOf<T>(request: IDBRequest<T>) {
  return new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}

function openDatabase() {
  const opening = indexedDB.open(DATABASE)
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE)
  return resultOf(opening)
}

export async function readDrafts(): Promise<Draft[]> {
  try {
    database = await openDatabase()
    return await resultOf(database.transaction(STORE).objectStore(STORE).getAll())
  } catch (error) {
    console.warn('[editor] 读取未保存的修改失败:', error)
    return []
  }
}

/** Does not wait before the write is on its way, so that a page can still call it as it goes. */
export async function writeDrafts() {
  if (!unwritten.size) return true
  const batch = new Map(unwritten)
  unwritten.clear()
  try {
    database ??= await openDatabase()
    const transaction = database.transaction(STORE, 'readwrite')
    const store = transaction.objectStore(STORE)
    for (const [key, source] of batch) {
      const draft = source()
      draft ? store.put(draft, key) : store.delete(key)
    }
    transaction.commit()
    await new Promise((oncomplete, onabort) => Object.assign(transaction, { oncomplete, onabort }))
    return true
  } catch (error) {
    console.warn('[editor] 暂存未保存的修改失败:', error)
    database = undefined
    for (const [key, source] of batch) if (!unwritten.has(key)) unwritten.set(key, source)
    return false
  }
}

/** Until all is stored, closing the program asks first. After a failure the next change tries again. */
async function writeUntilStored() {
  isWriting = true
  while (await writeDrafts()) {
    if (!unwritten.size) bridge.windowSetUnsavedEdits?.(false)
    await new Promise((resolve) => setTimeout(resolve, WRITE_PAUSE_MS))
    if (!unwritten.size) break
  }
  isWriting = false
}

export function noteDraftChanged(key: string, source: DraftSource) {
  if (!unwritten.size) bridge.windowSetUnsavedEdits?.(true)
  unwritten.set(key, source)
  if (!isWriting) void writeUntilStored()
}
