// Reads a line of a POSIX shell into its commands. PowerShell is near enough to be read here too: it escapes with the
// backtick, and its backslash belongs to paths. A line that the shell would reject is read as far as it goes.
import { decodeCharacters } from './escapes.ts'
import {
  appendText,
  bareText,
  createScanner,
  emptyStep,
  isEmptyStep,
  MAX_NESTING,
  plainWord,
  type Script,
  type Step,
  type Word,
} from './syntax.ts'

/** The keywords that open a group of commands, and those that close it. */
const GROUP_ENDS = new Map(
  Object.entries({ '{': '}', if: 'fi', while: 'done', until: 'done', for: 'done', case: 'esac' }),
)
/**
 * At these `followScript` adds the folders of the earlier branches to the current ones, so a `cd`
 * in one branch doesn't hide the folder that another one starts in.
 */
const BRANCH_KEYWORDS: readonly string[] = ['then', 'elif', 'else', 'do']

interface OpenDocument {
  body: Word
  endMark: string
  isLiteral: boolean
  dropsTabs: boolean
}

export const readPosixLine = (text: string) => createReader(text, false, 0).readScript()
export const readPowerShellLine = (text: string) => createReader(text, true, 0).readScript()

/**
 * Works on one text with one scanner. Here-documents and backticks get a reader of their own and
 * hand `depth` on, so the limit on nesting holds across readers.
 */
function createReader(text: string, isPowerShell: boolean, depth: number) {
  const { isAtEnd, sees, take, takeCharacter } = createScanner(text)
  const escaped = isPowerShell ? /`(.?)/sy : /\\(.?)/sy
  // Between double quotes a backslash stays as it is unless one of these follows, so `"a\b"` keeps
  // its backslash.
  const escapedInQuotes = isPowerShell ? escaped : /\\([$`"\\\n])/y
  /** Their bodies begin on the next line. */
  const openDocuments: OpenDocument[] = []

  // The error ends the whole reading. In `readCommandEffects` it leads to the answer that the line
  // may write anywhere.
  function nested<T>(read: () => T): T {
    if (++depth > MAX_NESTING) throw new RangeError('nested too deeply')
    const result = read()
    depth--
    return result
  }

  /** Up to the bracket or keyword `end`. `head` is what the first command begins with. */
  function readScript(end = '', head: Word[] = []): Script {
    const script: Script = []
    let step: Step = { ...emptyStep(), words: head }
    /** A pattern of `case` may have an opening bracket too. */
    let expectsPattern = end === 'esac'

    function endStep(joint: Step['joint']) {
      // Separators in a row, as in `a;` before a line break, would otherwise leave steps without
      // content.
      if (isEmptyStep(step)) return
      script.push({ ...step, joint })
      step = emptyStep()
    }

    function readGroup(groupEnd: string, groupHead: Word[] = []) {
      // Words that are pending become a step first. The group then sits on a step that stays open,
      // so in `{ a; } > f` the redirect counts for the whole group.
      endStep(';')
      const isSubshell = groupEnd === ')' && !isPowerShell
      step.group = { script: nested(() => readScript(groupEnd, groupHead)), isSubshell }
    }

    /** False for the keyword that ends the script. */
    function addWord(word: Word): boolean {
      // A keyword counts at the start of a command, so the `done` in `echo done` closes nothing.
      const keyword = step.words.length === 0 ? bareText(word) : ''
      const groupEnd = isPowerShell ? undefined : GROUP_ENDS.get(keyword)
      if (keyword && keyword === end) return false
      // `for` and `case` stay in front as the first word of the inner script: `followWords` sets
      // the loop variable by it, and the branch for `)` below looks for `case`. Conditions of `if`
      // and `while` are read as plain commands.
      if (groupEnd) readGroup(groupEnd, keyword === 'for' || keyword === 'case' ? [word] : [])
      else if (BRANCH_KEYWORDS.includes(keyword)) step.startsBranch = true
      else if (keyword !== '!' && keyword !== '{') step.words.push(word)
      return true
    }

    while (!isAtEnd()) {
      // A `#` is met here between words, so `a#b` stays one word. A line break isn't skipped, as
      // it ends the step. Redirects come before the operators, or `&>` would be split at its `&`.
      if (take(/[^\S\n]+|\\\n|#.*/y) || readRedirect(step)) continue
      // Brackets with a `$(` or a backtick in them aren't taken in one piece, so the commands
      // inside are still read.
      if (step.words.length === 0 && !isPowerShell) {
        // Tests and arithmetic, in which `>` compares.
        if (take(/\[\[ (?:[^\n$`]|\$(?!\()){0,400}? \]\]|\(\([^()`]{0,400}\)\)/y)) step.words.push(plainWord('test'))
        // The name waits on the open step until the group behind it is read; `followWords` needs
        // both to store the function.
        const definition = take(/function +([\w-]+)(?: *\(\))?|([\w-]+) *\(\)/y)
        if (definition) step.defines = definition[1] ?? definition[2]
        if (definition || step.words.length > 0) continue
      }
      const array = isPowerShell ? null : take(/(\w+)(\+?)=\(/y)
      if (array) {
        endStep(';')
        step.words = readArray(array[1]!, array[2] !== '')
        endStep(';')
        continue
      }
      const operator = take(/&&|\|\||\|&?|;;?&?|[&\n()]/y)?.[0]
      if (!operator) {
        // The closing keyword is used up here, and what follows it is left to the caller.
        if (!addWord(readWord())) break
      } else if (operator === '(') {
        if (!expectsPattern) readGroup(')')
      } else if (operator === ')') {
        // In `case $x in a) ls ;; b) pwd ;; esac` the first `)` finds the words `case $x in a`,
        // which are kept as a step so that `$x` is expanded. The second finds `b`, which is
        // dropped.
        if (end === ')') break
        expectsPattern = false
        if (bareText(step.words[0]) === 'case') endStep(';')
        if (end === 'esac') step = { ...emptyStep(), startsBranch: true } // the words were a pattern
      } else if (operator === '\n') {
        endStep(';')
        // Bodies follow in the order of their operators. The list belongs to the reader, so an
        // operator inside a group is served too, and `splice` empties it so that no body is read
        // twice.
        for (const document of openDocuments.splice(0)) readDocumentBody(document)
      } else if (operator.startsWith(';')) {
        endStep(';')
        expectsPattern = end === 'esac' && operator !== ';'
      } else endStep(operator === '|&' ? '|' : (operator as Step['joint']))
    }
    endStep(';')
    return script
  }

  /** `name=(a b)` gives a variable many values, as `for name in a b` does one after the other. Its keys count too. */
  function readArray(name: string, isAdded: boolean): Word[] {
    const words = ['for', name, 'in'].map(plainWord)
    // With `+=` the old values come first and the new ones join them.
    if (isAdded) words.push([{ kind: 'variable', name: `${name}[@]`, text: '', isQuoted: true }])
    while (!isAtEnd() && !take(/\)/y)) {
      if (take(/\s+|#.*/y)) continue
      const [, key] = take(/\[["']?([^\]"'\n]*)["']?\]=/y) ?? []
      if (key) words.push(plainWord(key))
      words.push(readUnquoted([], /[\s)]/y))
    }
    return words
  }

  function readRedirect(step: Step): boolean {
    // `2>&1` opens no file, but in `>&2x` the target is a file named `2x`, which the next pattern
    // takes.
    if (take(/\d?[<>]&(?:\d+|-)(?![^\s;&|()<>])/y)) return true // from one descriptor to another
    // `<(` and `>(` are left alone, as they begin a word. A digit belongs to the operator when it
    // starts the word: in `a2>f` the word `a2` has been read before.
    const operator = take(/[\d&]?(<<<|<<-?|<>|>[>|&]?|<)(?!\()[^\S\n]*/y)?.[1]
    if (!operator) return false
    const word = readWord()
    if (operator === '<<<') step.documents.push(word)
    else if (operator === '<') step.inputs.push(word)
    else if (!operator.startsWith('<<')) step.outputs.push(word)
    else {
      // Empty until the line ends. The step keeps this same array, so the text reaches it even
      // after `endStep` has copied the step into the script.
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
    // Without its end mark a body takes the rest of the text.
    while (!isAtEnd()) {
      const line = take(/([^\n]*)\n?/y)![1]!
      if ((dropsTabs ? line.replace(/^\t+/, '') : line) === endMark) break
      lines += `${line}\n`
    }
    // A body that expands gets its own reader, so an unclosed `$(` in it can't swallow the lines
    // behind it.
    if (isLiteral) appendText(body, lines, true)
    else createReader(lines, isPowerShell, depth + 1).readQuoted(body, /$/y)
  }

  const readWord = () => readUnquoted([], /[\s;&|()]|[<>](?!\()/y)

  function readUnquoted(word: Word, end: RegExp): Word {
    // Quotes that aren't closed run to the end of the text. The last case takes at least one
    // character, such as a lone `$`, so the loop moves on.
    while (!isAtEnd() && !sees(end)) {
      const literal = take(escaped) ?? take(/'([^']*)'?/sy)
      const coded = literal ? null : take(/\$'((?:\\.|[^'\\])*)'?/sy)
      if (literal) appendText(word, literal[0] === '\\\n' ? '' : literal[1]!, true)
      else if (coded) appendText(word, decodeCharacters(coded[1]!), true)
      else if (take(/\$?"/y)) readQuoted(word, /"/y)
      else if (take(/[<>]\(/y))
        word.push({ kind: 'output', script: nested(() => readScript(')')), isQuoted: true, isFile: true })
      else if (!readExpansion(word, false)) appendText(word, take(/[\w.-]+/y)?.[0] ?? takeCharacter(), false)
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

  // False means that nothing was taken. Arithmetic is tried before `$(`, since both begin alike;
  // if it holds a `$(` itself, it is read as a script and its commands are found.
  function readExpansion(word: Word, isQuoted: boolean): boolean {
    if (!sees(/[$`]/y)) return false
    // One digit at most: `$10` is `$1` with a `0` behind it.
    const variable = take(/\$(?:env:)?([a-z_]\w*|[\d@*])/iy)
    if (variable) word.push({ kind: 'variable', name: variable[1]!, text: variable[0], isQuoted })
    // Arithmetic, a length and the shell's own counters: some number.
    else if (take(/\$\(\((?:[^()$`]|\$(?!\()|\([^()$`]*\))*\)\)|\$\{#\w*\}|\$[$?!#]/y)) appendText(word, '0', true)
    else if (take(/\$\(/y)) word.push({ kind: 'output', script: nested(() => readScript(')')), isQuoted })
    else if (take(/\$\{/y)) readBracedVariable(word, isQuoted)
    else if (take(/`/y)) {
      // One level of backslashes goes, so that an inner pair of escaped backticks is a command of
      // its own in the next reader.
      const line = take(/((?:\\.|[^`\\])*)`?/sy)![1]!.replace(/\\([$`\\])/g, '$1')
      word.push({
        kind: 'output',
        script: nested(() => createReader(line, isPowerShell, depth).readScript()),
        isQuoted,
      })
    } else return false
    return true
  }

  function readBracedVariable(word: Word, isQuoted: boolean) {
    // `${!a[@]}` asks for the keys, which `readArray` has put among the values.
    take(/env:|!(?=\w+\[[@*])/iy)
    const [, name = '', operator = ''] = take(/([\w@*]*(?:\[[\w@*]*\])?)(:?[-=+]|##?|%%?|\/[/#%]?|:)?/y)!
    // `${a/x/y}` gives the operator `/`, `what` as `x` and `by` as `y`. For other operators a
    // slash is part of `what`, as in `${a%/b}`.
    const what = nested(() => readUnquoted([], operator.startsWith('/') ? /[/}]/y : /\}/y))
    const by = take(/\//y) ? nested(() => readUnquoted([], /\}/y)) : []
    take(/\}/y)
    // `${a:+b}` is taken for `b`, whether or not `a` has a value.
    if (operator.endsWith('+')) return void word.push(...what)
    const edit = operator ? { operator, what, by } : undefined
    word.push({ kind: 'variable', name, text: `\${${name}}`, isQuoted, edit })
  }

  return { readScript, readQuoted }
}
