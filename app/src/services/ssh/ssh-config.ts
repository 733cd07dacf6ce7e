// The user's OpenSSH client configuration: reads it with the files that it includes, and resolves host aliases over it.
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, resolve } from 'node:path'

export interface HostPattern {
  /** In lower case, without its "!". */
  text: string
  negate: boolean
}

/**
 * One Host line with the options below it. The order of blocks in a list matters, since for most
 * keywords the earliest matching block supplies the value.
 */
export interface SshConfigBlock {
  patterns: HostPattern[]
  /** By keyword in lower case: its values in the order of their lines. */
  options: Map<string, string[]>
}

/**
 * Holds the place of an Include line in the parsed list until `load` puts the blocks of the named
 * files there. The key `spec` is what tells it apart from a block.
 */
export interface IncludeDirective {
  spec: string
}

export interface SshHostConfig {
  matched: boolean
  alias: string
  hostName: string
  user: string
  /** 0 when unset. */
  port: number
  identityFiles: string[]
  proxyJump: string
  proxyCommand: string
}

export interface ProxyJumpHop {
  /** Empty when the item names none. */
  username: string
  host: string
  port: number
}

export interface SshConfigOptions {
  home?: string
  configPath?: string
  files?: {
    readText(path: string): string
    listDir(path: string): string[]
    stat(path: string): { size: number; mtimeMs: number }
  }
  onWarn?: (text: string) => void
}

const MAX_INCLUDE_DEPTH = 4
/**
 * "Port 22", "Port=22" and "Port = 22" all give "Port" and "22". The lookahead keeps a bare "Port
 * =" from being read as a keyword with the value "=".
 */
const LINE = /^([a-z][a-z0-9]*)(?:\s*=\s*|\s+(?=[^\s=]))(.+)$/i
/**
 * Takes quoted stretches whole, so a "#" inside them is kept; an unclosed quote runs to the end of
 * the line. It can match nothing at all but can't fail, which `stripComment` relies on.
 */
const UNCOMMENTED = /^(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^"'#]|(?<=\S)#)*/
const ARGUMENT = /(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^\s"'])+/g
const QUOTED = /"([^"]*)(?:"|$)|'([^']*)(?:'|$)/g
/**
 * An address with colons needs brackets: "ops@[::1]:2200" gives "ops", "::1" and "2200", whereas a
 * bare "::1" doesn't match.
 */
const JUMP = /^(?:([^@]+)@)?(?:\[([^\]]+)\]|([^:]+))(?::(\d+))?$/

const localFiles: NonNullable<SshConfigOptions['files']> = {
  readText: (path) => readFileSync(path, 'utf8'),
  listDir: (path) => readdirSync(path),
  stat: (path) => statSync(path),
}

// ---- Text -------------------------------------------------------------------------------------------------------

/** A "#" glued to other text, as in the pattern a#b, starts no comment. */
function stripComment(line: string): string {
  return UNCOMMENTED.exec(line)![0]
}

/** Backslashes are ordinary characters: Windows paths survive whole. */
function splitArgs(text: string): string[] {
  // Quoted and bare pieces that touch form one argument: a" b"c becomes "a bc".
  return (text.match(ARGUMENT) ?? []).map((argument) => argument.replace(QUOTED, '$1$2'))
}

/** Conditions of Match blocks are not understood, so nothing up to the next Host line counts. */
export function parseSshConfigText(text: string): (SshConfigBlock | IncludeDirective)[] {
  const items: (SshConfigBlock | IncludeDirective)[] = []
  let current: SshConfigBlock | null = null
  let inMatch = false
  for (const line of text.split(/\r?\n/)) {
    const [, name = '', value = ''] = LINE.exec(stripComment(line).trim()) ?? []
    const keyword = name.toLowerCase()
    if (!keyword) continue
    const args = splitArgs(value)
    if (keyword === 'host') {
      current = { patterns: args.map(parsePattern), options: new Map() }
      items.push(current)
      inMatch = false
    } else if (keyword === 'match') {
      current = null
      inMatch = true
    } else if (keyword === 'include') {
      // `current` stays as it is, so options after an Include line still go to the Host block
      // above it.
      if (!inMatch) items.push(...args.filter(Boolean).map((spec) => ({ spec })))
    } else if (current) {
      const values = current.options.get(keyword) ?? []
      // Repeated keywords append, which lets two IdentityFile lines both count. Quotes are gone by
      // now, so a quoted path with a blank in it is one plain value.
      current.options.set(keyword, [...values, args.join(' ')])
    }
  }
  return items
}

function parsePattern(argument: string): HostPattern {
  const negate = argument.startsWith('!')
  return { text: argument.slice(negate ? 1 : 0).toLowerCase(), negate }
}

/** "*" stands for any run of characters, "?" for one. */
export function globMatch(pattern: string, text: string): boolean {
  // Only the last star is ever retried, which keeps the work within the product of both lengths.
  // For "*.lan" and "a.b.lan", the star first takes "a"; ".b" then fails against ".l", so the star
  // grows to "a.b" and the rest fits.
  let p = 0
  let star = -1
  let resume = 0
  for (let t = 0; t < text.length; ) {
    if (pattern[p] === '*') {
      star = p++
      resume = t
    } else if (pattern[p] === '?' || pattern[p] === text[t]) {
      p++
      t++
    } else if (star >= 0) {
      p = star + 1
      t = ++resume // the last star takes one character more
    } else return false
  }
  // With the text used up, what remains of the pattern may only be stars, as they also stand for
  // nothing.
  while (pattern[p] === '*') p++
  return p === pattern.length
}

/** A negated pattern decides, wherever it stands. */
function hostPatternsMatch(patterns: readonly HostPattern[], name: string): boolean {
  const host = name.toLowerCase()
  if (!host) return false
  const hits = patterns.filter(({ text }) => globMatch(text, host))
  // With "*.lan !db.lan", "web.lan" hits only the first pattern and matches; "db.lan" hits both
  // and doesn't. A line of negated patterns alone matches no host.
  return hits.length > 0 && !hits.some(({ negate }) => negate)
}

/** The first value of a keyword wins, as in OpenSSH; identity files add up. */
export function resolveHostConfig(blocks: readonly SshConfigBlock[], alias: string): SshHostConfig {
  const name = String(alias ?? '').trim()
  const matching = blocks.filter(({ patterns }) => hostPatternsMatch(patterns, name))
  const valuesOf = (keyword: string) => matching.flatMap(({ options }) => options.get(keyword) ?? [])
  const firstOf = (keyword: string) => {
    for (const { options } of matching) {
      const value = options.get(keyword)?.[0]
      if (value) return value
    }
    return ''
  }
  // One pass handles both tokens, so "%h.lan" takes the alias while "%%h" ends up as a literal
  // "%h".
  const hostName = firstOf('hostname').replace(/%([%h])/g, (_, token) => (token === 'h' ? name : token))
  // A port that is zero or no number counts as unset, and the next matching block is asked.
  const port = matching.map(({ options }) => Number(options.get('port')?.[0]) || 0).find(Boolean)
  return {
    matched: matching.length > 0,
    alias: name,
    hostName: hostName || (matching.length > 0 ? name : ''),
    user: firstOf('user'),
    port: port ?? 0,
    identityFiles: valuesOf('identityfile').map((path) => expandHome(path)),
    proxyJump: firstOf('proxyjump'),
    proxyCommand: firstOf('proxycommand'),
  }
}

export function expandHome(path: string, home = homedir()): string {
  if (path === '~') return home
  // Only the user's own home is expanded; "~bob/key" is returned unchanged.
  return /^~[/\\]/.test(path) ? join(home, path.slice(2)) : path
}

/**
 * Hops keep their written order: "a,bob@b:2222" gives a on port 22 without a user name, then b on
 * 2222 as bob. An empty or null spec gives no hops.
 */
export function parseProxyJump(spec: string | null | undefined): ProxyJumpHop[] {
  const text = String(spec ?? '').trim()
  if (/^none$/i.test(text)) return []
  return text.split(',').flatMap((item) => {
    const [, username = '', bracketed, plain, port] = JUMP.exec(item.trim()) ?? []
    const host = bracketed ?? plain
    return host ? [{ username, host, port: Number(port) || 22 }] : []
  })
}

// ---- Files ------------------------------------------------------------------------------------------------------

const mainFileOf = ({ home = homedir(), configPath = join(home, '.ssh', 'config') }: SshConfigOptions) =>
  resolve(configPath)

/**
 * Goes depth first and puts included blocks exactly where their Include line stood, because
 * `resolveHostConfig` depends on that order.
 */
function load(options: SshConfigOptions): { blocks: SshConfigBlock[]; read: string[] } {
  const { home = homedir(), files = localFiles, onWarn } = options
  const read = new Set<string>()

  function loadFile(path: string, depth: number): SshConfigBlock[] {
    if (depth > MAX_INCLUDE_DEPTH) {
      onWarn?.(`ssh config Include 过深（>${MAX_INCLUDE_DEPTH}）：${path}`)
      return []
    }
    const file = resolve(path)
    // A file counts once, at its first place. This also ends circles of includes, since a file is
    // noted as read before its own includes are followed.
    if (read.has(file)) return []
    let text: string
    try {
      text = files.readText(file)
    } catch {
      return [] // a configuration without this file is a valid one
    }
    read.add(file)
    return parseSshConfigText(text).flatMap((item) =>
      'spec' in item
        ? includedFiles(item.spec, dirname(file)).flatMap((included) => loadFile(included, depth + 1))
        : [item],
    )
  }

  function includedFiles(spec: string, base: string): string[] {
    const expanded = expandHome(spec.trim(), home)
    if (!expanded) return []
    // A relative path starts from the folder of the including file, not from the working
    // directory.
    const path = isAbsolute(expanded) ? expanded : join(base, expanded)
    const pattern = path.split(/[\\/]/).at(-1)!
    // Wildcards work in the last part of the path only. A plain path isn't checked here, as
    // `loadFile` tolerates a missing file.
    if (!/[*?]/.test(pattern)) return [path]
    const dir = dirname(path)
    try {
      const names = files.listDir(dir).filter((name) => globMatch(pattern, name))
      // Sorted because the order decides which value wins: "10-work" comes before "20-home"
      // however the folder lists them.
      return names.sort().map((name) => join(dir, name))
    } catch {
      return []
    }
  }

  // `blocks` must come first: `loadFile` fills `read` while it runs, and the copy would otherwise
  // be empty.
  return { blocks: loadFile(mainFileOf(options), 0), read: [...read] }
}

/**
 * Holds a single configuration, recognised by its main file, which is the first of `files`.
 */
let cache: { key: string; blocks: SshConfigBlock[]; files: string[] } | null = null

/**
 * Every connect asks for the blocks: they are read again only when a file read last time has changed. Callers
 * must not change the list.
 */
export function getSshConfigBlocks(options: SshConfigOptions = {}): SshConfigBlock[] {
  const { files = localFiles } = options
  const keyOf = (paths: string[]) =>
    paths
      .map((path) => {
        try {
          const { mtimeMs, size } = files.stat(path)
          return `${path}|${mtimeMs}|${size}`
        } catch {
          // A marker instead of an error, so that a file that vanishes or appears changes the key
          // too.
          return `${path}|missing`
        }
      })
      .join(';')
  if (cache?.files[0] === mainFileOf(options) && cache.key === keyOf(cache.files)) return cache.blocks
  const { blocks, read } = load(options)
  // When the main file couldn't be read it is watched all the same; otherwise its later appearance
  // would go unnoticed.
  const watched = read.length > 0 ? read : [mainFileOf(options)]
  cache = { key: keyOf(watched), blocks, files: watched }
  return blocks
}
