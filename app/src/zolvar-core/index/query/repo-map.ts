// The files and symbols that a project leans on most, as data and as a block for the prompt.
import type { CoreResult, ImportEdge } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import { readState } from '../database.ts'
import { calledNameQuery, createSymbolReader } from '../outlines.ts'
import { fileWeight } from './file-weight.ts'
import { SELECT_EDGES } from './modules.ts'

const NAMES_PER_FILE = 5
const MAX_CIRCLES = 8

type RepoMap = CoreResult<'graph.repo_map'>

export function drawRepoMap(db: Database, limit: number): RepoMap {
  // The query sorts by plain import counts and takes three times the limit, so that own code can
  // move up when the weights push side files down. A test file with 9 importers gets 10 * 0.6 ** 3
  // = 2.16 and falls behind a source file with 2, which gets 3. The added 1 lets the weight count
  // even without importers.
  const files = db
    .prepare<{ id: number; path: string; importedBy: number }>(`
      SELECT id, path, (SELECT count(*) FROM edges WHERE toId = id) AS importedBy
      FROM files WHERE kind = 'graph' AND itemCount > 0 ORDER BY importedBy DESC, itemCount DESC LIMIT ?`)
    .all(3 * limit)
    .sort((a, b) => (b.importedBy + 1) * fileWeight(b.path) ** 3 - (a.importedBy + 1) * fileWeight(a.path) ** 3)
    .slice(0, limit)

  const { inFile } = createSymbolReader(db)
  // Counts the files that both call the name and import this file, so a common name gains nothing
  // from calls in files that do not import it. CROSS JOIN makes SQLite start from the name
  // matches.
  const users = db.prepare<{ count: number }>(`
    SELECT count(*) AS count FROM calledNames CROSS JOIN edges ON fromId = rowid AND toId = ?
    WHERE calledNames MATCH ?`)
  const used = files.map(({ id }) =>
    inFile(id)
      .filter(({ name, qualifiedName }) => name === qualifiedName)
      .map((symbol) => ({ symbol, users: users.get(id, calledNameQuery(symbol.name))!.count }))
      .sort((a, b) => b.users - a.users),
  )
  // Same order as files, so the index i joins the two. Repeated names are dropped before the cut,
  // or they would use up the five places.
  const hubFiles = files.map(({ path, importedBy }, i) => ({
    path,
    importedBy,
    symbols: [...new Set(used[i]!.map(({ symbol }) => symbol.name))].slice(0, NAMES_PER_FILE),
  }))
  const hubSymbols = used
    .flat()
    .sort((a, b) => b.users - a.users)
    .slice(0, limit)
    .map(({ symbol }) => symbol)

  const hubIds = JSON.stringify(files.map(({ id }) => id))
  // The ids travel as one JSON parameter, however many there are. The plus keeps SQLite from using
  // an index on toId.
  const edges = db
    .prepare<ImportEdge>(
      `WITH hubs AS (SELECT value FROM json_each(?)) ${SELECT_EDGES} WHERE fromId IN hubs AND +toId IN hubs`,
    )
    .all(hubIds)
  // Looks at the whole graph, not just the hubs, and finds pairs only, not longer circles. With
  // fromId < toId, files 3 and 7 that import each other appear once.
  const circular = db
    .prepare<ImportEdge>(`${SELECT_EDGES}
      WHERE fromId < toId AND (toId, fromId) IN (SELECT fromId, toId FROM edges) LIMIT ${MAX_CIRCLES}`)
    .all()
    .map(({ from, to }) => [from, to])

  const map = { hubFiles, hubSymbols, edges, circular }
  return { ok: true, indexed: true, ...map, markdown: hubFiles.length ? markdownOf(db, map) : '' }
}

function markdownOf(db: Database, { hubFiles, circular }: Pick<RepoMap, 'hubFiles' | 'circular'>): string {
  const { fileCount, itemCount, edgeCount } = readState(db, 'graph')
  return [
    `【仓库结构图】${fileCount} 个源文件，${itemCount} 个符号，${edgeCount} 条依赖边`,
    '核心文件（被引用数）与其最常用的符号：',
    ...hubFiles.map(({ path, importedBy, symbols }) => `- ${path}（${importedBy}）：${symbols.join(', ')}`),
    ...(circular.length ? ['互相引用：', ...circular.map((files) => `- ${files.join(' ↔ ')}`)] : []),
  ].join('\n')
}
