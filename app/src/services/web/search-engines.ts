// All that is particular to one search engine: the address of its result page, and how its results are read from it.
import type { HTMLElement } from 'node-html-parser'
import { parseHtml } from './extract.ts'
import { cleanInline } from './text.ts'
import { safeUrlOrNull } from './url-guard.ts'

const MAX_RESULTS = 10
const MAX_PAGE = 10
const MAX_TITLE_CHARS = 180
const MAX_SNIPPET_CHARS = 360

export interface WebSearchHit {
  rank: number
  title: string
  url: string
  snippet: string
}

/** As the page has it; whatever is missing there is undefined. */
export interface RawResult {
  href?: string | null
  title?: string
  snippet?: string
}

export interface SearchEngineDef {
  name: string
  label: string
  /** Out of reach from mainland China. */
  needsProxy?: boolean
  endpoint: string
  queryKeys(query: string): Record<string, string>
  /** For the pages after the first. An engine without paging has none. */
  pagingKeys?(skipped: number): Record<string, string>
  parse(page: HTMLElement): RawResult[]
  /** The target of one of the engine's own redirect links. */
  unwrap?(link: URL): string | null
}

const firstOf = (block: HTMLElement, ...selectors: string[]) =>
  selectors.map((selector) => block.querySelector(selector)).find((found) => found !== null)

const resultOf = (link?: HTMLElement | null, snippet?: HTMLElement | null): RawResult => ({
  href: link?.getAttribute('href'),
  title: link?.text,
  snippet: snippet?.text,
})

const bing: SearchEngineDef = {
  name: 'bing',
  label: 'Bing',
  endpoint: 'https://www.bing.com/search',
  queryKeys: (q) => ({ q, form: 'QBLH' }),
  pagingKeys: (skipped) => ({ first: String(skipped + 1) }),
  parse: (page) =>
    page
      .querySelectorAll('li.b_algo')
      .map((block) => resultOf(firstOf(block, 'h2 a', 'a'), firstOf(block, '.b_caption p', 'p', '.b_snippet'))),
  unwrap({ hostname, pathname, searchParams }) {
    const wrapped = searchParams.get('u') ?? ''
    const isWrapped = /(^|\.)bing\.com$/.test(hostname) && pathname === '/ck/a' && /^a1/i.test(wrapped)
    return isWrapped ? Buffer.from(wrapped.slice(2), 'base64url').toString() : null
  },
}

const BAIDU_SNIPPETS = ['.c-abstract', '[class*=content-right]', '.cos-line-clamp-3', '.c-span-last']

const baidu: SearchEngineDef = {
  name: 'baidu',
  label: '百度',
  endpoint: 'https://www.baidu.com/s',
  queryKeys: (wd) => ({ wd, ie: 'utf-8' }),
  pagingKeys: (skipped) => ({ pn: String(skipped) }),
  parse: (page) =>
    page.querySelectorAll('#content_left .result').map((block) => {
      const link = firstOf(block, 'h3 a', 'a')
      return {
        href: link && (block.getAttribute('mu') || block.getAttribute('data-landurl') || link.getAttribute('href')),
        title: link?.text.trim() || block.querySelector('h3')?.text,
        snippet: BAIDU_SNIPPETS.map((selector) => block.querySelector(selector)?.text.trim()).find(Boolean),
      }
    }),
}

const google: SearchEngineDef = {
  name: 'google',
  label: 'Google',
  needsProxy: true,
  endpoint: 'https://www.google.com/search',
  queryKeys: (q) => ({ q, num: '10', hl: 'zh-CN' }),
  pagingKeys: (skipped) => ({ start: String(skipped) }),
  parse: (page) =>
    page.querySelectorAll('h3').map((heading) => {
      const link = heading.closest('a')
      const block = heading.closest('div') ?? link?.parentNode
      return { ...resultOf(link, block?.querySelector('[data-sncf], .VwiC3b, .IsZvec')), title: heading.text }
    }),
  unwrap: ({ hostname, pathname, searchParams }) =>
    /(^|\.)google\.[a-z.]+$/.test(hostname) && pathname === '/url'
      ? searchParams.get('q') || searchParams.get('url')
      : null,
}

const duckduckgo: SearchEngineDef = {
  name: 'duckduckgo',
  label: 'DuckDuckGo',
  needsProxy: true,
  endpoint: 'https://html.duckduckgo.com/html/',
  queryKeys: (q) => ({ q, kl: 'cn-zh' }),
  parse: (page) =>
    page
      .querySelectorAll('.result')
      .map((block) => resultOf(firstOf(block, 'a.result__a', 'a'), block.querySelector('.result__snippet'))),
  unwrap: ({ hostname, searchParams }) => (/(^|\.)duckduckgo\.com$/.test(hostname) ? searchParams.get('uddg') : null),
}

export const ENGINES = [bing, baidu, google, duckduckgo]
export const ENGINE_NAMES = ENGINES.map(({ name }) => name)
export const DEFAULT_ENGINE = bing.name

export function buildSearchUrl(engine: SearchEngineDef, query: string, site: string, page: number): string {
  const paging = page > 1 && engine.pagingKeys?.((Math.min(page, MAX_PAGE) - 1) * MAX_RESULTS)
  return `${engine.endpoint}?${new URLSearchParams({ ...engine.queryKeys(normalizeQuery(query, site)), ...paging })}`
}

function normalizeQuery(query: string, site: string): string {
  const [host] = site.replace(/^https?:\/\//i, '').split('/')
  return !host || /site:/i.test(query) ? query : `${query} site:${host}`
}

/** Odd markup gives fewer results, never a failure. No result leads to a local or private host. */
export function parseSearchResults(html: string, engine: SearchEngineDef, baseUrl: string): WebSearchHit[] {
  const hits = new Map<string, WebSearchHit>()
  for (const raw of engine.parse(parseHtml(html))) {
    const url = targetOf(raw.href ?? '', engine, baseUrl)
    const title = cleanInline(raw.title ?? '').slice(0, MAX_TITLE_CHARS)
    const page = url?.replace(/#.*/s, '')
    if (!url || !page || !title || hits.has(page)) continue
    const snippet = cleanInline(raw.snippet ?? '').slice(0, MAX_SNIPPET_CHARS)
    hits.set(page, { rank: hits.size + 1, title, url, snippet })
  }
  return [...hits.values()].slice(0, MAX_RESULTS)
}

/** Resolved first: the engines write their redirect links without a scheme, or without a host. */
function targetOf(href: string, engine: SearchEngineDef, baseUrl: string): string | null {
  const link = href.trim() && URL.parse(href, baseUrl)
  if (!link) return null
  const target = engine.unwrap?.(link) ?? ''
  return safeUrlOrNull(/^https?:\/\//i.test(target) ? target : link.href)
}
