// How much file content one session's undo records may hold, and what is dropped first.
import type { SessionUndoState, TurnUndoRecord, UndoBatch } from './turn-undo.ts'
import type { UndoFiles } from './undo-entry.ts'

/** Characters of the distinct contents of one session. */
const UNDO_CONTENT_BUDGET_CHARS = 32 * 1024 * 1024

type Contents = Set<string>

function addContents(contents: Contents, files: UndoFiles): Contents {
  for (const key in files) {
    const before = files[key]?.before
    if (before) contents.add(before)
  }
  return contents
}

function contentsOf(records: Iterable<TurnUndoRecord>): Contents {
  const contents: Contents = new Set()
  for (const { files, batches } of records) {
    addContents(contents, files)
    for (const batch of batches) if (!batch.contentDropped) addContents(contents, batch.files)
  }
  return contents
}

function charsOf(contents: Iterable<string>, except: Iterable<Contents> = []): number {
  const others = [...except]
  let chars = 0
  for (const text of contents) if (!others.some((other) => other.has(text))) chars += text.length
  return chars
}

const isEmpty = (files: UndoFiles) => Object.keys(files).length === 0

/**
 * Older turns give first, their checkpoints before the content that takes the whole turn back. What a newer turn still
 * uses stays: it is held once, so dropping it would cost a restore point and free nothing.
 */
export function enforceContentBudget(
  { records }: SessionUndoState,
  budget = UNDO_CONTENT_BUDGET_CHARS,
): { droppedBatches: number; droppedRecords: number } {
  const dropped = { droppedBatches: 0, droppedRecords: 0 }
  const inTimeOrder = [...records.values()]
  const measure = () => charsOf(contentsOf(inTimeOrder))
  let size = measure()
  const newest = inTimeOrder.at(-1)
  if (size <= budget || !newest) return dropped

  function dropBatch(batch: UndoBatch) {
    batch.files = Object.create(null)
    batch.contentDropped = true
    dropped.droppedBatches++
  }

  for (const record of inTimeOrder.slice(0, -1)) {
    if (size <= budget) return dropped
    const others = contentsOf(inTimeOrder.filter((other) => other !== record))
    if (charsOf(contentsOf([record]), [others]) === 0) continue
    const full = record.batches.filter((batch) => !batch.contentDropped && !isEmpty(batch.files))
    if (full.length) {
      full.forEach(dropBatch)
      size = measure()
      if (size <= budget) return dropped
    }
    if (isEmpty(record.files)) continue
    record.files = Object.create(null)
    record.contentDropped = true
    dropped.droppedRecords++
    size = measure()
  }

  // The content of the newest turn itself always stays: it is the one that can be taken back.
  for (const batch of newest.batches) {
    if (size <= budget) break
    if (batch.contentDropped) continue
    const others = contentsOf([{ ...newest, batches: newest.batches.filter((other) => other !== batch) }])
    if (charsOf(addContents(new Set(), batch.files), [others]) === 0) continue
    dropBatch(batch)
    size = measure()
  }
  return dropped
}
