// The servers that come with the program.
import type { McpServerConfig } from './server-config.ts'

const BUILTIN_MCP_SERVERS: readonly McpServerConfig[] = [
  {
    // The tools of this id pass in read-only phases: it must stay a server that refuses every write.
    id: 'mcp-postgres',
    name: 'PostgreSQL',
    description:
      'PostgreSQL 只读查询：AST 层拒绝写语句，可查库表结构、执行计划与索引分析（需 DATABASE_URL 或 MCP_DATABASE_URLS）。',
    bundledServer: 'mcp-postgres',
    defaultEnabled: false,
    envHints: [
      {
        name: 'DATABASE_URL',
        label: '主库连接串（单库）',
        hint: '形如 postgresql://用户:口令@主机:5432/库名?sslmode=disable',
      },
      {
        name: 'MCP_DATABASE_URLS',
        label: '多库连接串（可选；设了它会忽略主库连接串）',
        hint: '形如 名字=连接串;名字2=连接串2\u3000注意分隔符是分号',
      },
    ],
    envRequirement: 'any',
  },
]

/**
 * Packages that a built-in server stands in for, with its id. They are never installed: the name belongs to nobody, and
 * whoever takes it would have their code run here.
 */
const REPLACED_PACKAGES: ReadonlyMap<string, string> = new Map([['postgres-mcp-hardened', 'mcp-postgres']])

export const builtinInPlaceOf = (packageName: string) => REPLACED_PACKAGES.get(packageName)

export const listBuiltinMcpServers = () => BUILTIN_MCP_SERVERS.map((server) => structuredClone(server))

/** Tools are trusted by how their names begin, so no other server may give names like these, even after a removal. */
export const couldPassForBuiltin = (id: string) =>
  BUILTIN_MCP_SERVERS.some((server) => `${id}__`.startsWith(`${server.id}__`))
