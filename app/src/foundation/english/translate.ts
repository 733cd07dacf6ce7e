// Puts the program's own Chinese texts into English, at the moment at which a person is shown one.
// They stay Chinese where they are made: the model reads them, records keep them, and callers tell them apart.

/**
 * From a text as its source writes it to its English. "{}" stands for any text, which is translated in its turn, and
 * "{n}" for a number; both keep their order, and the English may leave out the last ones. In the English, "(s)" and "(es)" follow the number before them.
 */
export type Phrases = Record<string, string>

const CHINESE_RE = /\p{Script=Han}/u
const HOLE_RE = /\{n?\}/g
/** A longer line is somebody's output, not a text of ours. */
const LINE_MAX_CHARS = 1500

/** Texts are joined from phrases in these ways, so the tables need no row for each combination. */
const JOINED_RE = /^((?:[^（]|（[^）]*）)+?)(。\s*|：|: |；| · )(.*)$/
const REMARK_RE = /^(.*?)（(.+)）$/
const JOINTS: Record<string, string> = { '。': '. ', '：': ': ', '；': '; ' }

/** Within another phrase a text may have lost its full stop. */
function compile([chinese, english]: [string, string]) {
  const source = RegExp.escape(chinese.replace(/。$/, ''))
    .replaceAll('\\{\\}', '(.*?)')
    .replaceAll('\\{n\\}', '([\\d.,]+)')
  return { pattern: new RegExp(`^${source}(。?)$`), english, weight: chinese.replace(HOLE_RE, '').length }
}

/** "1 file(s)" becomes "1 file", and "2 file(s)" "2 files". */
export const withPlurals = (text: string) =>
  text.replace(
    /([\d.,]+)([a-z -]+)\((e?s)\)/gi,
    (_, count, words, ending) => count + words + (count === '1' ? '' : ending),
  )

/** What the tables don't know stays as it is. */
export function createTranslator(...tables: Phrases[]) {
  let rules: ReturnType<typeof compile>[] | undefined

  function asPhrase(text: string) {
    rules ??= tables.flatMap((table) => Object.entries(table).map(compile)).sort((a, b) => b.weight - a.weight)
    for (const { pattern, english } of rules) {
      const values = pattern.exec(text)?.slice(1)
      if (!values) continue
      const hasStop = values.pop()
      const filled = withPlurals(english.replace(HOLE_RE, () => translate(values.shift()!)))
      return hasStop && !filled.endsWith('.') ? `${filled}.` : filled
    }
    return null
  }

  function inParts(text: string) {
    const [, head, joint = '', tail = ''] = JOINED_RE.exec(text) ?? []
    if (head) return rejoin(text, [head, tail], JOINTS[joint.trim()] ?? joint, '')
    const [, main = '', remark] = REMARK_RE.exec(text) ?? []
    return remark ? rejoin(text, [main, remark], ' (', ')') : text
  }

  function rejoin(text: string, parts: string[], joint: string, end: string) {
    const english = parts.map(translate)
    return english.every((part, at) => part === parts[at]) ? text : (english.join(joint) + end).trim()
  }

  function translate(text: string): string {
    if (!CHINESE_RE.test(text)) return text
    if (text.includes('\n')) return text.split('\n').map(translate).join('\n')
    return text.length > LINE_MAX_CHARS ? text : (asPhrase(text) ?? inParts(text))
  }

  return translate
}
