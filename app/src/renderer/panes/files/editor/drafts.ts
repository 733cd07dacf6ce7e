// The copies of unsaved texts that outlast the page: a reload, a crash, the end of the program.
// They lie in the browser's database. Its local storage is too small for them, and reaches the disk seconds later.
import { randomSuffix } from '../../../../foundation/base/random-suffix.ts'
import { bridge } from '../../../core/bridge.ts'

const DATABASE = 'zolvar.editor.v1'
const STORE = 'drafts'
const TAB_KEY = 'zolvar.editor.tab'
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
/** Two tabs may hold different texts of one file. */
let tabName = randomSuffix(8)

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

const ownPlace = (key: string) => `${key}\n${tabName}`
const lockOf = (tab: string) => `${TAB_KEY}.${tab}`

/** A page hands its name to the one that a reload puts in its place, but not to the copy of its tab. */
function takeTabName() {
  tabName = sessionStorage.getItem(TAB_KEY) ?? tabName
  sessionStorage.removeItem(TAB_KEY)
  addEventListener('pagehide', () => sessionStorage.setItem(TAB_KEY, tabName))
  // Held until the page has gone. Over plain HTTP there are no locks, and all other tabs seem closed.
  void navigator.locks?.request(lockOf(tabName), () => new Promise(() => {}))
}

async function liveTabLocks() {
  const { held = [], pending = [] } = (await navigator.locks?.query()) ?? {}
  return new Set([...held, ...pending].map(({ name }) => name))
}

/** This tab's own drafts, and those of closed tabs, which are its own from now on. */
export async function readDrafts(): Promise<Draft[]> {
  takeTabName()
  try {
    const [liveLocks, opened] = await Promise.all([liveTabLocks(), openDatabase()])
    database = opened
    const store = database.transaction(STORE, 'readwrite').objectStore(STORE)
    const [drafts, places] = await Promise.all([resultOf<Draft[]>(store.getAll()), resultOf(store.getAllKeys())])
    const stored = drafts.map((draft, at) => {
      const place = String(places[at])
      const [key = '', tab = ''] = place.split('\n')
      return { draft, place, key, tab, isOwn: tab === tabName }
    })
    stored.sort((a, b) => Number(b.isOwn) - Number(a.isOwn))
    const own = new Map<string, Draft>()
    for (const { draft, place, key, tab, isOwn } of stored) {
      if (own.has(key) || (!isOwn && liveLocks.has(lockOf(tab)))) continue
      own.set(key, draft)
      if (isOwn) continue
      store.put(draft, ownPlace(key))
      store.delete(place)
    }
    return [...own.values()]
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
      draft ? store.put(draft, ownPlace(key)) : store.delete(ownPlace(key))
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
