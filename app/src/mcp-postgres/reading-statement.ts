// What a text asks of the database, by PostgreSQL's own parser. Whatever is more than one reading statement is refused.
import { loadModule, parseSync } from 'libpg-query'
import { isRecord, listOf, messageOf, textOf } from '../foundation/base/unknown-value.ts'

/** Of a function that the statement calls. The schema is empty where it names none. */
export interface CalledFunction {
  schema: string
  name: string
}

export interface ReadingStatement {
  /** Without what follows it: a semicolon, comments. */
  text: string
  functions: CalledFunction[]
  /** `row.name` calls a function too, where the row has no such column. */
  attributes: string[]
}

const refuse = (reason: string) =>
  new Error(`只读服务只执行一条 SELECT（或 WITH … SELECT、VALUES、TABLE）：${reason}。`)

const namesIn = (nodes: unknown) =>
  listOf(nodes).flatMap((node) => (isRecord(node) && isRecord(node.String) ? textOf(node.String.sval) : []))

function inspect(node: unknown, found: ReadingStatement) {
  if (Array.isArray(node)) for (const part of node) inspect(part, found)
  if (!isRecord(node)) return
  for (const [kind, value] of Object.entries(node)) {
    if (kind.endsWith('Stmt') && kind !== 'SelectStmt') throw refuse(`其中有 ${kind.slice(0, -'Stmt'.length)}`)
    if (kind === 'FuncCall' && isRecord(value)) {
      const [name = '', schema = ''] = namesIn(value.funcname).reverse()
      found.functions.push({ schema, name })
    }
    if (kind === 'fields' || kind === 'indirection') found.attributes.push(...namesIn(value))
    inspect(value, found)
  }
}

export async function readStatement(sql: string): Promise<ReadingStatement> {
  // The parser and the database would both stop there, and maybe not alike.
  if (sql.includes('\0')) throw refuse('文本里有空字符')
  await loadModule()
  let statements: readonly { stmt?: unknown; stmt_location?: number; stmt_len?: number }[]
  try {
    statements = parseSync(sql).stmts ?? []
  } catch (error) {
    throw new Error(`SQL 语法错误：${messageOf(error)}`)
  }
  const [statement] = statements
  if (!statement || statements.length > 1) throw refuse(`这里有 ${statements.length} 条语句`)
  const start = statement.stmt_location ?? 0
  const end = statement.stmt_len ? start + statement.stmt_len : undefined
  const found = { text: Buffer.from(sql).subarray(start, end).toString(), functions: [], attributes: [] }
  inspect(statement.stmt, found)
  return found
}
