// The copies of unsaved texts that outlast the page: a reload, a crash, the end of the program.
// They lie in the browser's database. Its local storage is too small for them, and reaches the disk seconds later.
import { randomSuffix } from '../../../../foundation/base/random-suffix.ts'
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
/** Where the draft of each file lies that this tab has stored or found. */
const places = new Map<string, string>()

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

/** Two tabs may hold different texts of one file. A tab is still the same after a reload. */
const ownPlace = (key: string) => `${key}\n${(sessionStorage['zolvar.editor.tab'] ??= randomSuffix(8))}`

/** Of several drafts of a file, this tab's own comes first. */
export async function readDrafts(): Promise<Draft[]> {
  try {
    database = await openDatabase()
    const store = database.transaction(STORE).objectStore(STORE)
    const [drafts, found] = await Promise.all([resultOf<Draft[]>(store.getAll()), resultOf(store.getAllKeys())])
    const stored = drafts.map((draft, at) => {
      const place = String(found[at])
      const key = place.split('\n', 1)[0]!
      return { draft, place, key, isOwn: place === ownPlace(key) }
    })
    stored.sort((a, b) => Number(b.isOwn) - Number(a.isOwn))
    for (const { key, place } of stored) if (!places.has(key)) places.set(key, place)
    return stored.map(({ draft }) => draft)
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
      const place = places.get(key) ?? ownPlace(key)
      draft ? store.put(draft, place) : store.delete(place)
      draft ? places.set(key, place) : places.delete(key)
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
