// The skill marketplace as the page sees it: listings that are kept for a while, a look before installing, and the install.
import { existsSync, globSync, readFileSync, renameSync } from 'node:fs'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { readJsonFile, writeJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf, isRecord } from '../../foundation/base/unknown-value.ts'
import { ensureAgentHomeDirs, zolvarHome, zolvarSkillsDir } from '../../foundation/home/agent-home.ts'
import { inFileOrder } from '../files/file-order.ts'
import { readEnabledMap, setSkillEnabled } from './enabled-store.ts'
import { parseFrontmatter, withoutSkillKey } from './frontmatter.ts'
import { INSTALL_MARKER_FILE, installMarkerOf } from './integrity.ts'
import { downloadSkill, marketHost, type SkillCatalogEntry, searchMarket } from './market-client.ts'
import { NO_SKILL_FOLDERS, SKILL_FILE } from './scanner.ts'
import { freeSkillDir } from './user-skills.ts'

const CACHE_FILE = 'skill-catalog-cache.json'
const CACHE_VERSION = 1
const CACHE_TTL_MS = 30 * 60_000
const CACHED_SEARCHES_MAX = 20
/** Three pages of the view. The marketplace knows no offset, so each further batch asks for the whole, longer list. */
const LOAD_BATCH = 45
const MAX_SEARCH_LIMIT = 200
const MIN_QUERY_CHARS = 2
const BROWSE_DEFAULT_QUERY = 'skill'
const MARKET_ID_FILE = '.zolvar-market-id'

interface Listing {
  query: string
  entries: SkillCatalogEntry[]
  limit: number
  hasMore: boolean
  fetchedAt: number
}

export type SkillCatalog = ReturnType<typeof createSkillCatalog>
export type SkillCatalogPage = Awaited<ReturnType<SkillCatalog['listEntries']>>
export type SkillCatalogPreview = Awaited<ReturnType<SkillCatalog['preview']>>
export type SkillInstall = Awaited<ReturnType<SkillCatalog['install']>>

function listInstalledCatalogIds(): Set<string> {
  const cwd = zolvarSkillsDir()
  const files = existsSync(cwd)
    ? globSync(`**/${MARKET_ID_FILE}`, { cwd, exclude: (name) => NO_SKILL_FOLDERS.has(basename(name)) })
    : []
  return new Set(files.map((file) => readFileSync(join(cwd, file), 'utf8').trim()))
}

const installStateOf = (id: string, installed: Set<string>) => (installed.has(id) ? 'installed' : 'available')

export function createSkillCatalog(userData: string) {
  const cachePath = join(userData, CACHE_FILE)

  /** By what the user searched; '' is the listing to browse. */
  function readCache(): Map<string, Listing> {
    const { version, browse, searches } = fieldsOf(readJsonFile(cachePath))
    const stored = version === CACHE_VERSION ? Object.entries({ ...fieldsOf(searches), '': browse }) : []
    const isListing = (value: unknown): value is Listing => isRecord(value) && Array.isArray(value.entries)
    return new Map(stored.flatMap(([search, listing]) => (isListing(listing) ? [[search, listing]] : [])))
  }

  function remember(search: string, listing: Listing) {
    const { '': browse = null, ...all } = Object.fromEntries(readCache().set(search, listing))
    const newest = Object.entries(all).sort(([, a], [, b]) => b.fetchedAt - a.fetchedAt)
    const searches = Object.fromEntries(newest.slice(0, CACHED_SEARCHES_MAX))
    writeJsonFile(cachePath, { version: CACHE_VERSION, fetchedAt: listing.fetchedAt, browse, searches })
  }

  async function loadListing(search: string, refresh = false, loadMore = false) {
    if (search && search.length < MIN_QUERY_CHARS) return { entries: [], hasMore: false }
    const known = readCache().get(search)
    if (known && !refresh && !loadMore && Date.now() - known.fetchedAt < CACHE_TTL_MS) return known
    const query = search || BROWSE_DEFAULT_QUERY
    const limit = Math.min(MAX_SEARCH_LIMIT, LOAD_BATCH + (loadMore && known ? known.limit : 0))
    const entries = await searchMarket(query, limit)
    const hasMore = entries.length >= limit && limit < MAX_SEARCH_LIMIT
    remember(search, { query, entries, limit, hasMore, fetchedAt: Date.now() })
    return { entries, hasMore }
  }

  async function listEntries(request: { search?: string; refresh?: boolean; loadMore?: boolean }) {
    const search = request.search?.trim() ?? ''
    const { entries, hasMore } = await loadListing(search, request.refresh, request.loadMore)
    const installed = listInstalledCatalogIds()
    const rows = entries.map((entry) => ({ ...entry, installState: installStateOf(entry.id, installed) }))
    return { entries: rows, hasMore, loadedCount: rows.length, searchRemote: search !== '', market: marketHost() }
  }

  async function preview(catalogId: string) {
    const { files, skillText, ...skill } = await downloadSkill(catalogId)
    const { meta, body } = parseFrontmatter(skillText)
    return {
      ...skill,
      name: meta.name || skill.skillId,
      description: meta.description ?? '',
      content: body,
      files: [...files.keys()].filter((path) => path !== SKILL_FILE).sort((a, b) => a.localeCompare(b)),
      installState: installStateOf(skill.id, listInstalledCatalogIds()),
    }
  }

  /**
   * Written aside and then moved, so that no scan ever finds half a skill. It is off until the user has switched it on:
   * neither a key like that of another skill nor the choice for one that lay in its folder before may do so.
   */
  async function installOnce(catalogId: string) {
    ensureAgentHomeDirs(userData)
    if (listInstalledCatalogIds().has(catalogId)) return { action: 'installed' as const, catalogId }
    const { files, skillText: sent, skillId, source } = await downloadSkill(catalogId)
    const skillText = withoutSkillKey(sent)
    const name = parseFrontmatter(skillText).meta.name || skillId
    files.set(SKILL_FILE, skillText)
    files.set(INSTALL_MARKER_FILE, installMarkerOf(skillText, source, files.size)).set(MARKET_ID_FILE, catalogId)
    const aside = await mkdtemp(join(zolvarHome(), '.skill-install-'))
    try {
      for (const [path, text] of files) {
        await mkdir(dirname(join(aside, path)), { recursive: true })
        await writeFile(join(aside, path), text)
      }
      const dir = freeSkillDir(name)
      if (readEnabledMap(userData)[dir]) setSkillEnabled(userData, dir, false)
      renameSync(aside, dir)
      return { action: 'install' as const, catalogId, dir, skillPath: join(dir, SKILL_FILE), name }
    } finally {
      await rm(aside, { recursive: true, force: true })
    }
  }

  const install = (id: string) => inFileOrder(`skill-market:${id.trim()}`, () => installOnce(id.trim()))

  return { listEntries, preview, install }
}
