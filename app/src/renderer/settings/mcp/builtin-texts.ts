// The English for what the built-in servers say of themselves. The model and the Chinese window read their own texts.
import type { McpServerView } from '../../../services/mcp/config/server-config.ts'
import { getLanguage } from '../../ui/i18n.ts'

const DESCRIPTIONS: Record<string, string> = {
  'mcp-postgres': 'Read-only queries: tables, plans and indexes. Statements that write are refused.',
}

const VARIABLES: Record<string, { label: string; hint: string }> = {
  DATABASE_URL: { label: 'one database', hint: 'postgresql://user:password@host:5432/name?sslmode=disable' },
  MCP_DATABASE_URLS: { label: 'several, in place of the one above', hint: 'name=URL;name2=URL2, with semicolons' },
}

export function inWindowLanguage<Server extends McpServerView>(server: Server): Server {
  if (!server.builtin || getLanguage() !== 'en') return server
  const envHints = server.envHints.map((variable) => ({ ...variable, ...VARIABLES[variable.name] }))
  return { ...server, description: DESCRIPTIONS[server.id] ?? server.description, envHints }
}
