// The databases that the environment names. A connection string is a secret: no message repeats one.
import { trimmed } from '../foundation/base/unknown-value.ts'

/** By name; the only one has none to be asked for. */
export type Databases = ReadonlyMap<string, string>

const DATABASE_URL = 'DATABASE_URL'
const MCP_DATABASE_URLS = 'MCP_DATABASE_URLS'
const SCHEMES = ['postgres:', 'postgresql:']

function checked(url: string, where: string): string {
  const { protocol = '', search = '' } = URL.parse(url) ?? {}
  if (!SCHEMES.includes(protocol))
    throw new Error(
      `${where} 不是有效的连接串。形如 postgresql://用户:口令@主机:5432/库名；口令里的特殊字符要写成 %XX（例如 @ 写成 %40）`,
    )
  // As every other PostgreSQL client reads `sslmode`: where nothing is said, encrypted if the server can.
  const mode = /[?&]ssl/.test(search) ? '' : '&sslmode=prefer'
  return `${url}${search ? '&' : '?'}uselibpqcompat=true${mode}`
}

export function databasesIn(env: NodeJS.ProcessEnv): Databases {
  const several = trimmed(env[MCP_DATABASE_URLS])
  const single = trimmed(env[DATABASE_URL])
  if (!several && !single) throw new Error(`没有连接串：请设置 ${DATABASE_URL} 或 ${MCP_DATABASE_URLS}`)
  if (!several) return new Map([['', checked(single, DATABASE_URL)]])
  const databases = new Map<string, string>()
  for (const entry of several.split(';').map(trimmed).filter(Boolean)) {
    const [, name = '', url = ''] = /^([^=\s]+)\s*=\s*(.*)$/s.exec(entry) ?? []
    if (!name || /,\s*[^=,/@]+=\s*postgres(ql)?:/.test(url))
      throw new Error(`${MCP_DATABASE_URLS} 形如 名字=连接串;名字2=连接串2，用分号分隔，不是逗号`)
    if (databases.has(name)) throw new Error(`${MCP_DATABASE_URLS} 里有两个「${name}」`)
    databases.set(name, checked(url, `${MCP_DATABASE_URLS} 里的「${name}」`))
  }
  return databases
}
