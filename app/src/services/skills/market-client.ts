// The two calls of the skill marketplace, an outside service: nothing in its answers is taken on trust.
import { posix } from 'node:path'
import { fieldsOf, isRecord, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { guardedFetch } from '../web/guarded-fetch.ts'
import { DEFAULT_MARKET_URL } from './market-address.ts'
import { SKILL_FILE } from './scanner.ts'

const SEARCH_TIMEOUT_MS = 30_000
const DOWNLOAD_TIMEOUT_MS = 60_000
const ANSWER_MAX_BYTES = 8 * 1024 * 1024
const HEADERS = { 'User-Agent': 'ZolvarAgent/SkillCatalog', Accept: 'application/json' }

export interface SkillCatalogEntry {
  /** `owner/repo/skillId` */
  id: string
  name: string
  skillId: string
  /** `owner/repo` */
  source: string
  installs: number
  url: string
}

const marketUrl = () => (process.env.ZOLVAR_SKILL_MARKET_URL?.trim() || DEFAULT_MARKET_URL).replace(/\/+$/, '')
export const marketHost = () => URL.parse(marketUrl())?.host ?? marketUrl()

function parseCatalogId(text: unknown) {
  const [id = '', owner = '', repo = '', skillId = ''] = /^([^/]+)\/([^/]+)\/(.+)$/.exec(trimmed(text)) ?? []
  return id ? { id, owner, repo, skillId, source: `${owner}/${repo}`, url: `${marketUrl()}/${id}` } : null
}

async function getJson(path: string, timeoutMs: number, refused: string) {
  const response = await guardedFetch(marketUrl() + path, {
    signal: AbortSignal.timeout(timeoutMs),
    headersFor: () => HEADERS,
    userHost: marketHost(),
  })
  const { bytes, isCut } = await response.read(ANSWER_MAX_BYTES)
  if (response.status >= 300) throw new Error(`${refused} HTTP ${response.status}`)
  if (isCut) throw new Error('技能包过大')
  return fieldsOf(JSON.parse(bytes.toString()))
}

/** Each id once, the most installed first. */
export async function searchMarket(q: string, limit: number): Promise<SkillCatalogEntry[]> {
  const path = `/api/search?${new URLSearchParams({ q, limit: String(limit) })}`
  const { skills } = await getJson(path, SEARCH_TIMEOUT_MS, `${marketHost()} 搜索失败`)
  const entries = listOf(skills)
    .map(fieldsOf)
    .flatMap((item) => {
      const parsed = parseCatalogId(item.id)
      if (!parsed) return []
      const { id, skillId, source, url } = parsed
      return {
        id,
        name: trimmed(item.name || item.skillId) || skillId,
        skillId,
        source,
        url,
        installs: Number(item.installs) || 0,
      }
    })
    .sort((a, b) => b.installs - a.installs)
  return [...Map.groupBy(entries, ({ id }) => id).values()].map(([most]) => most!)
}

/** Inside the skill's folder, on every system. */
function safeRelativePath(sent: string): string {
  const path = sent.replaceAll('\\', '/').replace(/^\/+/, '')
  if (!path || /\.\.|[:\0]|\/$/.test(path)) throw new Error(`非法技能文件路径: ${sent}`)
  return posix.normalize(path)
}

/** Whole and checked, or not at all. */
export async function downloadSkill(catalogId: string) {
  const parsed = parseCatalogId(catalogId)
  if (!parsed) throw new Error('无效的技能市场 id')
  const { owner, repo, ...skill } = parsed
  const path = `/api/download/${[owner, repo, skill.skillId].map(encodeURIComponent).join('/')}`
  const sent = listOf((await getJson(path, DOWNLOAD_TIMEOUT_MS, '下载技能失败')).files).filter(isRecord)
  const files = new Map(
    sent
      .filter((file) => file.path)
      .map((file) => [safeRelativePath(textOf(file.path)), textOf(file.contents).toWellFormed()]),
  )
  const skillText = files.get(SKILL_FILE)
  if (skillText === undefined) throw new Error('技能包缺少 SKILL.md')
  return { ...skill, files, skillText }
}
