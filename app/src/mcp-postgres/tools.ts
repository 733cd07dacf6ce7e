// The tools: what each is for, what it takes, and the query behind it.
import { textOf, trimmed } from '../foundation/base/unknown-value.ts'
import { ROWS_MAX, readTable, STATEMENT_TIMEOUT_S, type Table } from './read.ts'
import { readStatement } from './reading-statement.ts'

type Args = Record<string, unknown>

/**
 * main.ts offers the description and properties to the model and adds `database` itself where
 * databases have names, so a tool doesn't declare it. The arguments arrive unchecked, which is why
 * `run` turns each into text or compares it strictly.
 */
interface Tool {
  description: string
  properties?: Record<string, { type: string; description: string }>
  required?: string[]
  /**
   * The url is that of the database already chosen. Whatever this throws becomes the text of an
   * error answer, so its message is read by the model.
   */
  run(url: string, args: Args): Promise<Table>
}

const SCHEMA = { type: 'string', description: '模式名；省略 = 全部（系统模式除外）' }
const TABLE = { type: 'string', description: '表名或视图名，按库里的大小写' }
/** Most databases are in UTC: in Shanghai, what was sold "today" would lack the orders of the night. */
const SQL = {
  type: 'string',
  description: '一条 SELECT（或 WITH … SELECT、VALUES、TABLE）。库的时区多为 UTC：用户说的「今天」要换算成他的时区',
}

/** The relations that the arguments name. `$1` and `$2` are texts, empty where an argument is left out. */
const WANTED = `
  ($1 = '' AND n.nspname !~ '^(pg_|information_schema$)' OR n.nspname = $1)
  AND $2 IN ('', c.relname::text, n.nspname || '.' || c.relname)`

/**
 * WANTED refers to the aliases `c` and `n` from here, so a query that uses it needs both under
 * these names.
 */
const RELATIONS = 'pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace'

/**
 * Binds a fixed query to the two optional names, which travel as parameters and never become part
 * of the SQL. Both are sent each time, so the text must use `$1` and `$2`; PostgreSQL refuses a
 * count that doesn't match. With no schema given, `orders` finds that table in every schema but
 * the system ones, and `sales.orders` only the one in `sales`.
 */
const select =
  (text: string) =>
  (url: string, { schema, table }: Args) =>
    readTable(url, text, { values: [trimmed(schema), trimmed(table)] })

/**
 * The keys are the names that the model calls. Tools with a fixed query pass no `statement` to
 * readTable, which then skips its check of functions. A tool that runs SQL from its arguments must
 * go through readStatement and pass on the result.
 */
export const TOOLS: Record<string, Tool> = {
  list_schemas: {
    description: '列出数据库里的模式（schema）和各自的表、视图数量。',
    // Calls readTable directly because its text has no parameters. The left join keeps schemas
    // without relations, with counts of 0, and unlike in WANTED `pg_catalog` and
    // `information_schema` are listed too.
    run: (url) =>
      readTable(
        url,
        `SELECT n.nspname AS schema, count(c.oid) FILTER (WHERE c.relkind IN ('r', 'p', 'f')) AS tables,
           count(c.oid) FILTER (WHERE c.relkind IN ('v', 'm')) AS views,
           pg_catalog.obj_description(n.oid, 'pg_namespace') AS comment
         FROM pg_catalog.pg_namespace n LEFT JOIN pg_catalog.pg_class c ON c.relnamespace = n.oid
         WHERE n.nspname !~ '^pg_(toast|temp)' GROUP BY n.oid, n.nspname ORDER BY 1`,
      ),
  },
  list_tables: {
    description: '列出表和视图：种类、估计行数、占用空间、注释。',
    properties: { schema: SCHEMA },
    run: select(
      `SELECT n.nspname AS schema, c.relname AS name,
         CASE c.relkind WHEN 'r' THEN 'table' WHEN 'p' THEN 'partitioned table' WHEN 'v' THEN 'view'
           WHEN 'm' THEN 'materialized view' ELSE 'foreign table' END AS kind,
         nullif(greatest(c.reltuples, -1)::bigint, -1) AS estimated_rows,
         pg_catalog.pg_size_pretty(pg_catalog.pg_total_relation_size(c.oid)) AS size,
         pg_catalog.obj_description(c.oid, 'pg_class') AS comment
       FROM ${RELATIONS} WHERE c.relkind IN ('r', 'p', 'v', 'm', 'f') AND ${WANTED} ORDER BY 1, 2`,
    ),
  },
  describe_table: {
    description: '一张表或视图的列（类型、可否为空、默认值、注释）和它的键与约束，含别的表指向它的外键。',
    properties: { table: TABLE, schema: SCHEMA },
    required: ['table'],
    run: select(
      `SELECT n.nspname AS schema, 'column' AS part, a.attname AS name,
         pg_catalog.format_type(a.atttypid, a.atttypmod) || CASE WHEN a.attnotnull THEN ' NOT NULL' ELSE '' END
           || coalesce(' DEFAULT ' || pg_catalog.pg_get_expr(d.adbin, d.adrelid), '') AS definition,
         pg_catalog.col_description(c.oid, a.attnum) AS comment, a.attnum AS position
       FROM ${RELATIONS} JOIN pg_catalog.pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
         LEFT JOIN pg_catalog.pg_attrdef d ON d.adrelid = c.oid AND d.adnum = a.attnum
       WHERE c.relkind IN ('r', 'p', 'v', 'm', 'f') AND ${WANTED}
       UNION ALL
       SELECT n.nspname, CASE WHEN k.conrelid = c.oid THEN 'constraint' ELSE 'referenced by' END,
         CASE WHEN k.conrelid = c.oid THEN k.conname ELSE k.conrelid::pg_catalog.regclass::text END,
         pg_catalog.pg_get_constraintdef(k.oid), NULL, NULL
       FROM ${RELATIONS} JOIN pg_catalog.pg_constraint k ON c.oid IN (k.conrelid, k.confrelid) AND k.contype <> 'n'
       WHERE ${WANTED}
       ORDER BY 1, 6 NULLS LAST, 2, 3`,
    ),
  },
  list_indexes: {
    description: '列出索引：定义、大小、自统计重置以来被扫描的次数。',
    properties: { schema: SCHEMA, table: TABLE },
    run: select(
      `SELECT n.nspname AS schema, c.relname AS table, x.indexrelid::pg_catalog.regclass::text AS index,
         pg_catalog.pg_get_indexdef(x.indexrelid) AS definition,
         CASE WHEN x.indisprimary THEN 'primary key' WHEN x.indisunique THEN 'unique' ELSE '' END AS key,
         x.indisvalid AS valid, pg_catalog.pg_size_pretty(pg_catalog.pg_relation_size(x.indexrelid)) AS size,
         s.idx_scan AS scans, s.idx_tup_read AS rows_read
       FROM ${RELATIONS} JOIN pg_catalog.pg_index x ON x.indrelid = c.oid
         LEFT JOIN pg_catalog.pg_stat_all_indexes s ON s.indexrelid = x.indexrelid
       WHERE ${WANTED} ORDER BY 1, 2, s.idx_scan, 3`,
    ),
  },
  query: {
    description: `执行一条只读查询。最多返回 ${ROWS_MAX} 行，最长 ${STATEMENT_TIMEOUT_S} 秒；写语句、多条语句和有副作用的函数会被拒绝。`,
    properties: { sql: SQL },
    required: ['sql'],
    async run(url, { sql }) {
      // The text has lost its closing semicolon, which would break the brackets put round it. It
      // may still end in a `--` comment, and the line break before the closing bracket keeps that
      // comment from swallowing the rest.
      const statement = await readStatement(textOf(sql))
      // Inside a query nothing can write, and the limit chooses a plan that needs no more than it.
      const text = `SELECT * FROM (${statement.text}\n) AS result LIMIT ${ROWS_MAX + 1}`
      // The query asks for 501 rows where 500 are allowed: fetchTable keeps 500, and the extra one
      // only sets isCut, so that the model is told there is more. A result of exactly 500 rows is
      // not marked as cut.
      return readTable(url, text, { statement })
    },
  },
  explain_query: {
    description: '一条只读查询的执行计划。analyze=true 时会真的执行它，并给出实际耗时、行数和读取的块。',
    properties: { sql: SQL, analyze: { type: 'boolean', description: '是否真的执行；默认 false' } },
    required: ['sql'],
    async run(url, { sql, analyze }) {
      const statement = await readStatement(textOf(sql))
      // Only the boolean true runs the query; the string 'true' gives the plain plan.
      const options = analyze === true ? '(ANALYZE, BUFFERS)' : '(VERBOSE)'
      // The statement stands here without the outer SELECT and its limit, so the plan is that of
      // the query as written. With ANALYZE it runs to its end or to the statement timeout. Passing
      // `statement` keeps the check of functions, which matters because ANALYZE really calls them.
      return readTable(url, `EXPLAIN ${options} ${statement.text}`, { statement })
    },
  },
}
