// Follows the imports between files, forwards and backwards.
import type { ImportEdge } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'

const MAX_EDGES = 300

export const SELECT_EDGES = `
  SELECT a.path AS "from", b.path AS "to" FROM edges JOIN files a ON a.id = fromId JOIN files b ON b.id = toId`

/** Nearest first. Each file is left only once, so a circle ends. */
function follow({ prepare }: Database, path: string, maxDepth: number, towards: keyof ImportEdge) {
  // With 'to' the given file is the importer and its imports are followed; with 'from' it is the
  // imported one and its users are.
  const side = towards === 'to' ? 'a' : 'b'
  const next = prepare<ImportEdge>(`${SELECT_EDGES} WHERE ${side}.kind = 'graph' AND ${side}.path = ? ORDER BY 1, 2`)
  const depths = new Map([[path, 0]])
  const edges: (ImportEdge & { depth: number })[] = []
  // A Map also hands out entries that are added while it is walked, so it serves as the queue, in
  // order of depth. Hence the first file at maxDepth can end the loop: if A imports B and B
  // imports C, depth 1 gives only the edge from A to B.
  for (const [file, reached] of depths) {
    if (reached === maxDepth || depths.size > MAX_EDGES + 1) break
    for (const edge of next.all(file)) {
      edges.push({ ...edge, depth: reached + 1 })
      depths.getOrInsert(edge[towards], reached + 1)
    }
  }
  return { edges, depths }
}

/** An empty answer about a file that the graph does not hold proves nothing, and says so. */
function remarksOn({ prepare }: Database, path: string, count: number) {
  if (count > MAX_EDGES) return { truncated: true }
  const isKnown = !path || prepare(`SELECT 1 FROM files WHERE kind = 'graph' AND path = ? AND skipped = ''`).get(path)
  return isKnown ? {} : { note: '结构索引里没有这个文件（路径有误、被忽略，或不是支持的语言）' }
}

export function moduleDepsOf(db: Database, path: string, depth: number) {
  // One edge above the cap is fetched, so that remarksOn can tell a cut answer from one of exactly
  // 300.
  const edges = path
    ? follow(db, path, depth, 'to').edges
    : db
        .prepare<ImportEdge>(`${SELECT_EDGES} LIMIT ${MAX_EDGES + 1}`)
        .all()
        .map((edge) => ({ ...edge, depth: 1 }))
  return { path, edges: edges.slice(0, MAX_EDGES), ...remarksOn(db, path, edges.length) }
}

export function impactOf(db: Database, path: string, depth: number) {
  // The first entry is the file asked about, at depth 0, and does not belong in the answer.
  const affected = Array.from(follow(db, path, depth, 'from').depths, ([path, depth]) => ({ path, depth })).slice(1)
  return { path, affected: affected.slice(0, MAX_EDGES), ...remarksOn(db, path, affected.length) }
}
