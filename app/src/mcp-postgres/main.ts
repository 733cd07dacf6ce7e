// A server of the model context protocol that reads PostgreSQL databases and writes nothing. It speaks over its standard
// input and output, and is bundled into the offline pack.
import { Server } from '@modelcontextprotocol/server'
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio'
import { fieldsOf, messageOf, trimmed } from '../foundation/base/unknown-value.ts'
import { type Databases, databasesIn } from './databases.ts'
import type { Table } from './read.ts'
import { TOOLS } from './tools.ts'

function urlOf(databases: Databases, wanted: string): string {
  const url = databases.size === 1 ? [...databases.values()][0] : databases.get(wanted)
  if (url !== undefined) return url
  throw new Error(`database 必须是其中之一：${[...databases.keys()].join('、')}`)
}

/** A row for each line: the model reads it as it is. */
function formatTable({ columns, rows, isCut }: Table): string {
  const table = `{"columns":${JSON.stringify(columns)},"rows":[\n${rows.join(',\n')}\n]}`
  return isCut ? `${table}\n（只给出前 ${rows.length} 行，后面还有。请加条件、聚合，或只选需要的列。）` : table
}

function serve(databases: Databases) {
  const names = [...databases.keys()].filter(Boolean)
  const database = { type: 'string', description: '库名', ...(names.length > 0 && { enum: names }) }
  const needsName = databases.size > 1
  const tools = Object.entries(TOOLS).map(([name, { description, properties, required = [] }]) => ({
    name,
    description,
    inputSchema: {
      type: 'object' as const,
      properties: { ...properties, ...(names.length > 0 && { database }) },
      required: [...required, ...(needsName ? ['database'] : [])],
    },
    annotations: { readOnlyHint: true },
  }))

  const server = new Server({ name: 'mcp-postgres', version: '1.0.0' }, { capabilities: { tools: {} } })
  server.setRequestHandler('tools/list', () => ({ tools }))
  server.setRequestHandler('tools/call', async ({ params }) => {
    const say = (text: string) => ({ content: [{ type: 'text' as const, text }] })
    const tool = Object.hasOwn(TOOLS, params.name) ? TOOLS[params.name] : undefined
    const args = fieldsOf(params.arguments)
    try {
      if (!tool) throw new Error(`没有这个工具：${params.name}`)
      return say(formatTable(await tool.run(urlOf(databases, trimmed(args.database)), args)))
    } catch (error) {
      return { ...say(describeFailure(error)), isError: true }
    }
  })
  return server.connect(new StdioServerTransport())
}

/** Several addresses of one host fail together, without a word of their own. */
function describeFailure(failure: unknown): string {
  const error = failure instanceof AggregateError ? failure.errors[0] : failure
  const { detail, hint } = fieldsOf(error)
  return [messageOf(error), detail, hint].filter(Boolean).join('\n')
}

try {
  void serve(databasesIn(process.env))
} catch (error) {
  console.error(messageOf(error))
  process.exitCode = 1
}
