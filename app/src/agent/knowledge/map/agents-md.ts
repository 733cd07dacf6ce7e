// The format of the project map: a Markdown file whose sections begin at marker comments.
import { escapeRegex } from '../../../foundation/workspace/path-patterns.ts'

export const AGENTS_MD_PATH = '.zolvar/AGENTS.md'
/** The conventions that people and other tools keep at a repository's root. It is free text, and only ever read. */
export const REPO_AGENTS_MD_PATH = 'AGENTS.md'
export const CHANGELOG_ID = 'changelog'

const MARKER = /<!--\s*zolvar:section:(\w+)\s+status=\w+(?:\s+paths="([^"]*)")?\s*-->/g

export interface AgentsMdSection {
  id: string
  marker: string
  /** Of the body with the white space around it; the marker ends where it starts. */
  bodyStart: number
  bodyEnd: number
  /** Trimmed. The heading belongs to it. */
  body: string
  /** A section with globs is injected only into turns that touch a matching path. */
  paths: string[]
}

export function parseSections(content: string): AgentsMdSection[] {
  const markers = [...content.matchAll(MARKER)]
  return markers.map(({ 0: marker, 1: id = '', 2: globs = '', index }, at) => {
    const bodyStart = index + marker.length
    const bodyEnd = markers[at + 1]?.index ?? content.length
    const paths = globs.split(',').flatMap((glob) => glob.trim() || [])
    return { id, marker, bodyStart, bodyEnd, body: content.slice(bodyStart, bodyEnd).trim(), paths }
  })
}

export const markerStartOf = ({ bodyStart, marker }: AgentsMdSection) => bodyStart - marker.length

/** The template's hint of what belongs in a section. A person's sentence that only mentions the word is content. */
export const isPlaceholderLine = (line: string) => /^\s*（待补充[^）]*）\s*$/.test(line)

export const isPlaceholderBody = (body: string) => !body || body.split('\n').some(isPlaceholderLine)

/** False for the template as long as nobody has filled anything in. */
export function hasMapContent(content: string): boolean {
  const sections = parseSections(content)
  if (!sections.length) return content.trim() !== ''
  return sections.some(({ id, body }) => id !== CHANGELOG_ID && !isPlaceholderBody(body))
}

const normalizeRefPath = (path: string) =>
  path
    .trim()
    .replaceAll('\\', '/')
    .replace(/^([a-z]:)?\/*/i, '')

const WILDCARDS: Record<string, string> = { '**': '.*', '*': '[^/]*', '?': '[^/]' }

/** A glob matches the end of a path, after any leading folders. */
function compilePathGlob(glob: string): RegExp {
  const pattern = glob.replace(/\*{2,}|./gs, (sign) => WILDCARDS[sign.slice(0, 2)] ?? escapeRegex(sign))
  return new RegExp(`(^|/)${pattern}$`, 'i')
}

/** Without a path to go by, nothing is filtered. */
function matchesAnyPathGlob(globs: readonly string[], pathHints: readonly string[]): boolean {
  const paths = pathHints.map(normalizeRefPath).filter(Boolean)
  const matchers = globs.map(normalizeRefPath).filter(Boolean).map(compilePathGlob)
  return !globs.length || !paths.length || matchers.some((matcher) => paths.some((path) => matcher.test(path)))
}

export function selectSectionsByPath(sections: readonly AgentsMdSection[], pathHints: readonly string[]) {
  const { picked = [], skipped = [] } = Object.groupBy(sections, ({ paths }) =>
    matchesAnyPathGlob(paths, pathHints) ? 'picked' : 'skipped',
  )
  return { picked, skipped: skipped.map(({ id }) => id) }
}

/** The first lines that fit. A limit of 0 is none. */
export function clipTextByLines(whole: string, limit: number) {
  const text = whole.trim()
  if (!(limit > 0) || text.length <= limit) return { text, droppedLines: 0 }
  const lines = text.split('\n')
  let chars = 0
  const fitting = lines.findIndex((line) => (chars += line.length + 1) > limit)
  return { text: lines.slice(0, fitting).join('\n'), droppedLines: lines.length - fitting }
}

/** 13,500 */
export const withThousands = (count: number) => count.toLocaleString('en-US')
