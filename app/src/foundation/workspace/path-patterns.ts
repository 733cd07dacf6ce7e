// Globs and `.gitignore` rules as tests of relative paths.

/** Rules taken from one `.gitignore` file. */
const GITIGNORE_MAX_RULES = 4000

export interface GitignoreRule {
  re: RegExp
  negated: boolean
  dirOnly: boolean
  /** The folder of the `.gitignore` file, relative to the walk's root. */
  baseRel: string
}

/** A glob that stands for more is taken as it is written. */
const BRACE_MAX_GLOBS = 200
const BRACES = /\{([^{}]*)\}/

/** A glob without `/` is about the file name at any depth; one that begins with it is about the folder of the walk. */
export function globToRegExp(glob: string): RegExp {
  const sources = expandBraces(glob.replaceAll('\\', '/').trim()).map((pattern, n) =>
    wildcardSource(pattern.includes('/') ? pattern.replace(/^\//, '') : `**/${pattern}`, false, `g${n}_`),
  )
  return new RegExp(`^(?:${sources.join('|')})$`, 'is')
}

/** `*.{c,h}` as `*.c` and `*.h`. */
export function expandBraces(glob: string): string[] {
  let globs = [glob]
  while (globs.some((one) => BRACES.test(one))) {
    globs = globs.flatMap((one) => {
      const [braces, choices] = BRACES.exec(one) ?? []
      return braces ? choices!.split(',').map((choice) => one.replace(braces, () => choice)) : one
    })
    if (globs.length > BRACE_MAX_GLOBS) return [glob]
  }
  return globs
}

/** Without wildcards a glob may name a folder, whose files are meant, or a file with brackets in its name. */
export function withPlacesNamed(glob: string): string {
  const name = glob.trim().replace(/^\/|\/+$/g, '')
  if (!name || /^!|[*?{},]/.test(name)) return glob
  const place = /\/./.test(glob) ? name : `**/${name}`
  return `{${[place, place.replace(/[[\]]/g, '?')].flatMap((one) => [one, `${one}/**`]).join(',')}}`
}

/** The folders that a glob calls by name, maybe with wildcards behind a dot: `.github` and `src` of `.github/src/*.ts`. */
export function foldersNamedIn(glob: string): string[] {
  if (glob.trim().startsWith('!')) return [] // what is left out is not called for
  const folders = expandBraces(glob.replaceAll('\\', '/').trim()).flatMap((pattern) => pattern.split('/').slice(0, -1))
  return [...new Set(folders)].filter((name) => /^(?:\.[^./]|[^.*?[][^*?[]*$)/.test(name))
}

export function parseGitignoreLines(text: string, baseRel: string): GitignoreRule[] {
  const rules: GitignoreRule[] = []
  for (const line of text.split('\n')) {
    if (rules.length === GITIGNORE_MAX_RULES) break
    const trimmed = line.trimEnd()
    if (!trimmed || trimmed.startsWith('#')) continue
    const negated = trimmed.startsWith('!')
    const whole = negated ? trimmed.slice(1) : trimmed
    const bare = whole.replace(/(?<!\/)\/+$/, '')
    const pattern = bare.startsWith('/') ? bare.slice(1) : bare
    if (!pattern) continue
    const re = ruleToRegExp(pattern, bare.includes('/'))
    if (re) rules.push({ re, negated, dirOnly: bare !== whole, baseRel })
  }
  return rules
}

/** What lies below a matched folder matches too. */
function ruleToRegExp(pattern: string, anchored: boolean): RegExp | null {
  try {
    return new RegExp(`${anchored ? '^' : '(?:^|/)'}${wildcardSource(pattern, true)}(?:/|$)`, 'is')
  } catch {
    return null // a character class that makes no sense, such as [z-a], matches nothing
  }
}

/** The last matching rule decides. */
export function isGitIgnored(relPath: string, isDir: boolean, rules: readonly GitignoreRule[]): boolean {
  for (let at = rules.length - 1; at >= 0; at--) {
    const { re, negated, dirOnly, baseRel } = rules[at]!
    if (dirOnly && !isDir) continue
    if (baseRel && !relPath.startsWith(`${baseRel}/`)) continue
    if (re.test(baseRel ? relPath.slice(baseRel.length + 1) : relPath)) return !negated
  }
  return false
}

interface OpenWildcard {
  /** Its place in the source. */
  at: number
  kind: keyof typeof WILDCARDS
}

const WILDCARDS = {
  '**/': { greedy: '(?:.*/)?', lazy: '(?:.*?/)??' },
  '**': { greedy: '.*', lazy: '.*?' },
  '*': { greedy: '[^/]*', lazy: '[^/]*?' },
}

/**
 * The regular expression of a glob; `.gitignore` rules also have `\x` and `[…]`. What stands between two wildcards is
 * matched once, at its first place: the later wildcard takes the rest anyway, and trying every place would take forever
 * on a pattern such as `*a*a*a*a*b`.
 */
function wildcardSource(pattern: string, gitignore: boolean, groupPrefix = 'w'): string {
  let source = ''
  let groups = 0
  let openStar: OpenWildcard | null = null
  let openTree: OpenWildcard | null = null

  function settle(open: OpenWildcard | null) {
    if (!open) return
    const { greedy, lazy } = WILDCARDS[open.kind]
    const name = `${groupPrefix}${groups++}`
    const rest = source.slice(open.at + greedy.length)
    source = `${source.slice(0, open.at)}(?=(?<${name}>${lazy}${rest}))\\k<${name}>`
  }

  for (let at = 0; at < pattern.length; ) {
    const kind = pattern.startsWith('**/', at) ? '**/' : pattern.startsWith('**', at) ? '**' : '*'
    if (pattern[at] === '*') {
      settle(openStar)
      openStar = null
      if (kind !== '*') settle(openTree)
      const open = { at: source.length, kind } as const
      if (kind === '*') openStar = open
      else openTree = open
      source += WILDCARDS[kind].greedy
      at += kind.length
      continue
    }
    const char = pattern[at]!
    const classEnd = gitignore && char === '[' ? pattern.indexOf(']', at + 2) : -1
    if (char === '/') openStar = null
    if (char === '?') source += '[^/]'
    else if (gitignore && char === '\\' && at + 1 < pattern.length) source += escapeRegex(pattern[++at]!)
    else if (classEnd > 0) {
      source += pattern.slice(at, classEnd + 1)
      at = classEnd
    } else source += escapeRegex(char)
    at++
  }
  return source
}

/** So that the text matches itself. */
export function escapeRegex(text: string): string {
  return text.replace(/[|\\{}()[\]^$+*?.]/g, '\\$&')
}
