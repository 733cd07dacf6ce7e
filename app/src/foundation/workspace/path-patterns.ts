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

/** A glob without `/` is about the file name at any depth. */
export function globToRegExp(glob: string): RegExp {
  const pattern = glob.replaceAll('\\', '/').trim()
  return new RegExp(`^${wildcardSource(pattern.includes('/') ? pattern : `**/${pattern}`, false)}$`, 'is')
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
function wildcardSource(pattern: string, gitignore: boolean): string {
  let source = ''
  let groups = 0
  let openStar: OpenWildcard | null = null
  let openTree: OpenWildcard | null = null

  function settle(open: OpenWildcard | null) {
    if (!open) return
    const { greedy, lazy } = WILDCARDS[open.kind]
    const name = `w${groups++}`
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
