// The requests to catalogs: one page of a registry, or the whole of any other.
import { fieldsOf, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { guardedFetch } from '../../web/guarded-fetch.ts'
import { assertSafeUrl } from '../../web/url-guard.ts'
import { normalizeCustomCatalogEntry, normalizeRegistryItem } from './catalog-entries.ts'

/**
 * Fetches catalog JSON within limits of time and size, and turns its items into entries. Both
 * exported functions go through fetchJson, which throws on a bad status, a cut body or invalid
 * JSON, so the caller gets an error and not a partial list. An item for which the normalizer
 * returns nothing is dropped without an error.
 */
const REGISTRY_PAGE_LIMIT = 45
/** The public registry takes tens of seconds for a search. */
const CATALOG_FETCH_TIMEOUT_MS = 60_000
const REGISTRY_MAX_BYTES = 8 * 1024 * 1024
const CUSTOM_CATALOG_MAX_BYTES = 4 * 1024 * 1024
const HEADERS = { Accept: 'application/json', 'User-Agent': 'ZolvarAgent/McpCatalog' }

async function fetchJson(url: string, maxBytes: number) {
  const signal = AbortSignal.timeout(CATALOG_FETCH_TIMEOUT_MS)
  const { status, read } = await guardedFetch(url, {
    signal,
    headersFor: () => HEADERS,
    userHost: URL.parse(url)?.host,
  })
  const { bytes, isCut } = await read(maxBytes)
  if (status < 200 || status > 299) throw new Error(`目录请求失败 HTTP ${status}`)
  // Checked before parsing, since cut JSON would otherwise surface as a mere syntax error.
  if (isCut) throw new Error('目录 JSON 过大')
  return fieldsOf(JSON.parse(new TextDecoder().decode(bytes)))
}

export async function fetchRegistryPage(source: string, cursor: string, search: string) {
  const url = new URL(assertSafeUrl(source))
  const query = { limit: String(REGISTRY_PAGE_LIMIT), version: 'latest', cursor, search }
  // Empty values are left out: a first page without a search adds just limit=45 and
  // version=latest.
  for (const [key, value] of Object.entries(query)) if (value) url.searchParams.set(key, value)
  const { servers, metadata } = await fetchJson(url.href, REGISTRY_MAX_BYTES)
  const entries = listOf(servers).flatMap((item) => normalizeRegistryItem(item, source) ?? [])
  return { entries, nextCursor: textOf(fieldsOf(metadata).nextCursor) }
}

export async function fetchCustomCatalog(source: string) {
  const { servers, entries, mcps } = await fetchJson(source, CUSTOM_CATALOG_MAX_BYTES)
  // The first that is an array wins, even an empty one.
  return listOf([servers, entries, mcps].find(Array.isArray)).flatMap((item) => {
    // Chosen item by item, so one list may mix both shapes.
    const normalize = fieldsOf(item).server ? normalizeRegistryItem : normalizeCustomCatalogEntry
    return normalize(item, source) ?? []
  })
}
