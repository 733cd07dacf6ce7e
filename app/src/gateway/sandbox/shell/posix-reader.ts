// Reads a line of a POSIX shell into its commands. PowerShell is near enough to be read here too: it escapes with the
// backtick, and its backslash belongs to paths. A line that the shell would reject is read as far as it goes.
import {
  appendText,
  bareText,
  createScanner,
  emptyStep,
  isEmptyStep,
  MAX_NESTING,
  type Script,
  type Step,
  type Word,
} from './syntax.ts'

/** They stand before a command, or for none. */
const KEYWORDS: ReadonlySet<string> = new Set('if then elif else fi while until do done esac { } !'.split(' '))

interface OpenDocument {
  body: Word
  endMark: string
  isLiteral: boolean
  dropsTabs: boolean
}

export const readPosixLine = (text: string) => createReader(text, false, 0).readScript()
export const readPowerShellLine = (text: string) => createReader(text, true, 0).readScript()

function createReader(text: string, isPowerShell: boolean, depth: number) {
  const { isAtEnd, sees, take, takeCharacter } = createScanner(text)
  const escaped = isPowerShell ? /`(.?)/sy : /\\(.?)/sy
  const escapedInQuotes = isPowerShell ? escaped : /\\([$`"\\\n])/y
  /** Their bodies begin on the next line. */
  const openDocuments: OpenDocument[] = []

  function nested<T>(read: () => T): T {
    if (++depth > MAX_NESTING) throw new RangeError('nested too deeply')
    const result = read()
    depth--
    return result
  }

  function readScript(isInBrackets = false): Script {
    const script: Script = []
    let step = emptyStep()
    let openCases = 0

    function endStep(joint: Step['joint']) {
      if (!isEmptyStep(step)) script.push({ ...step, joint })
      step = emptyStep()
    }

    function addWord(word: Word) {
      const keyword = step.words.length === 0 ? bareText(word) : ''
      if (keyword === 'case') openCases++
      if (keyword === 'esac') openCases--
      if (!KEYWORDS.has(keyword)) step.words.push(word)
    }

    while (!isAtEnd()) {
      if (take(/[^\S\n]+|\\\n|#.*/y) || readRedirect(step)) continue
      const operator = take(/&&|\|\||\|&?|[;&\n()]/y)?.[0]
      if (!operator) addWord(readWord())
      else if (operator === '(') {
        endStep(';')
        step.group = { script: nested(() => readScript(true)), isSubshell: !isPowerShell }
      } else if (operator === ')') {
        if (openCases > 0)
          step = emptyStep() // that was a pattern
        else if (isInBrackets) break
      } else if (operator === '\n') {
        endStep(';')
        for (const document of openDocuments.splice(0)) readDocumentBody(document)
      } else endStep(operator === '|&' ? '|' : (operator as Step['joint']))
    }
    endStep(';')
    return script
  }

  function readRedirect(step: Step): boolean {
    if (take(/\d?[<>]&(?:\d+|-)(?![^\s;&|()<>])/y)) return true // from one descriptor to another
    const operator = take(/[\d&]?(<<<|<<-?|<>|>[>|&]?|<)(?!\()[^\S\n]*/y)?.[1]
    if (!operator) return false
    const word = readWord()
    if (operator === '<') step.inputs.push(word)
    else if (operator === '<<<') step.documents.push(word)
    else if (!operator.startsWith('<<')) step.outputs.push(word)
    else {
      const body: Word = []
      step.documents.push(body)
      openDocuments.push({
        body,
        endMark: word.map((part) => (part.kind === 'output' ? '' : part.text)).join(''),
        isLiteral: !bareText(word),
        dropsTabs: operator === '<<-',
      })
    }
    return true
  }

  function readDocumentBody({ body, endMark, isLiteral, dropsTabs }: OpenDocument) {
    let lines = ''
    while (!isAtEnd()) {
      const line = take(/([^\n]*)\n?/y)![1]!
      if ((dropsTabs ? line.replace(/^\t+/, '') : line) === endMark) break
      lines += `${line}\n`
    }
    if (isLiteral) appendText(body, lines, true)
    else createReader(lines, isPowerShell, depth + 1).readQuoted(body, /$/y)
  }

  function readWord(): Word {
    const word: Word = []
    if (take(/[<>]\(/y)) word.push({ kind: 'output', script: nested(() => readScript(true)) })
    return readUnquoted(word, /[\s;&|()<>]/y)
  }

  function readUnquoted(word: Word, end: RegExp): Word {
    while (!isAtEnd() && !sees(end)) {
      const literal = take(escaped) ?? take(/'([^']*)'?/sy) ?? take(/\$'((?:\\.|[^'\\])*)'?/sy)
      if (literal) appendText(word, literal[0] === '\\\n' ? '' : literal[1]!, true)
      else if (take(/"/y)) readQuoted(word, /"/y)
      else if (!readExpansion(word, false)) appendText(word, take(/[\w./-]+/y)?.[0] ?? takeCharacter(), false)
    }
    return word
  }

  function readQuoted(word: Word, end: RegExp) {
    while (!isAtEnd() && !take(end)) {
      const character = take(escapedInQuotes)?.[1]
      if (character !== undefined) appendText(word, character === '\n' ? '' : character, true)
      else if (!readExpansion(word, true)) appendText(word, take(/[^"$`\\]+/y)?.[0] ?? takeCharacter(), true)
    }
  }

  function readExpansion(word: Word, isQuoted: boolean): boolean {
    if (!sees(/[$`]/y)) return false
    const variable = take(/\$(?:env:)?([a-z_]\w*|[\d@*])/iy)
    if (variable) word.push({ kind: 'variable', name: variable[1]!, text: variable[0], isQuoted })
    // Arithmetic, a length and the shell's own counters: some number.
    else if (take(/\$\(\((?:[^()$`]|\$(?!\()|\([^()$`]*\))*\)\)|\$\{#\w*\}|\$[$?!#]/y)) appendText(word, '0', true)
    else if (take(/\$\(/y)) word.push({ kind: 'output', script: nested(() => readScript(true)) })
    else if (take(/\$\{/y)) readBracedVariable(word, isQuoted)
    else if (take(/`/y)) {
      const line = take(/((?:\\.|[^`\\])*)`?/sy)![1]!.replace(/\\([$`\\])/g, '$1')
      word.push({ kind: 'output', script: nested(() => createReader(line, isPowerShell, depth).readScript()) })
    } else return false
    return true
  }

  /** What is cut from a value, as in `${file%.txt}`, leaves it in its folder. */
  function readBracedVariable(word: Word, isQuoted: boolean) {
    const [, name = '', operator] = take(/(?:env:)?([\w@*]*(?:\[[\w@*]*\])?)(:?[-=])?/iy)!
    const rest = nested(() => readUnquoted([], /\}/y))
    take(/\}/y)
    word.push({ kind: 'variable', name, text: `\${${name}}`, isQuoted, ...(operator && { fallback: rest }) })
  }

  return { readScript, readQuoted }
}
