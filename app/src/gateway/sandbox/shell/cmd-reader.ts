// Reads a line of cmd.exe into its commands. Only the double quote quotes, the caret escapes, and brackets open no shell
// of their own.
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

/** Built-in commands need no blank behind them: `cd..`, `cd\`, `del/q`, `echo.`. */
const GLUED_COMMAND_RE =
  /^(cd|chdir|pushd|md|mkdir|rd|rmdir|del|erase|copy|move|ren|echo)(?!\.(?:exe|bat|cmd)$)([./\\,;=].*)$/is

/**
 * A recursive descent over one scanner that the inner functions share, each taking what it
 * recognises and leaving the rest. A loop's set is read by a new call with its own scanner and
 * loop variables; `depth` carries the nesting level into it, so brackets and loops count against
 * the same limit, and going past that throws a RangeError.
 */
export function readCmdLine(text: string, depth = 0): Script {
  const { isAtEnd, sees, take, takeCharacter } = createScanner(text)
  /** `%f` is a variable only in a loop that has named it. */
  const loopVariables = new Set<string>()

  function readScript(level: number): Script {
    if (level > MAX_NESTING) throw new RangeError('nested too deeply')
    const isInBrackets = level > depth
    const script: Script = []
    let step = emptyStep()

    function endStep(joint: Step['joint']) {
      if (!isEmptyStep(step)) script.push({ ...step, words: partGluedCommand(step.words), joint })
      step = emptyStep()
    }

    // The order of the tests matters. `if`, `for`, `else` and `(` are special only while the step
    // has no words, so `echo if` keeps `if` as an argument. Outside brackets a `)` is plain text.
    while (!isAtEnd() && !(isInBrackets && take(/\)/y))) {
      if (take(/[^\S\n]+/y) || readRedirect(step, isInBrackets)) continue
      const operator = take(/&&|\|\||[&|\n]/y)?.[0]
      if (operator) endStep(operator === '&&' || operator === '||' || operator === '|' ? operator : ';')
      else if (step.words.length > 0) step.words.push(readWord(isInBrackets))
      else if (take(/[@,;=]+|(?:rem\b|::).*/iy)) continue
      else if (take(/(?:else|do)(?=[\s(])/iy)) endStep(';')
      else if (take(/if\s+(?:\/i\s+)?(?:not\s+)?/iy)) skipCondition()
      else if (take(/for\s/iy)) script.push(readLoopHead(level))
      else if (take(/\(/y)) {
        // Stores what the step already holds, so that this group does not replace an earlier one.
        // The step stays open after the group, and in `(echo a) > f` the redirect belongs to the
        // whole group.
        endStep(';')
        step.group = { script: readScript(level + 1), isSubshell: false }
      } else step.words.push(readWord(isInBrackets))
    }
    endStep(';')
    return script
  }

  // Drops the condition, so the guarded command is read as if it ran in any case: `if exist a del
  // a` leaves `del a`.
  function skipCondition() {
    const operand = /(?:"[^"]*"?|[^\s"=&|])*\s*/y
    if (!take(/(?:exist|defined|errorlevel)\s+/iy)) {
      take(operand)
      take(/(?:==|equ|neq|lss|leq|gtr|geq)\s*/iy)
    }
    take(operand)
  }

  /** In the form that a POSIX loop has: `for f in a b`. */
  function readLoopHead(level: number): Step {
    // Every piece is optional, so this matches even an empty rest and never gives null. Brackets
    // within double quotes do not end the head or the set.
    const [, head = '', set = ''] = take(/((?:"[^"]*"?|[^"(])*)\(?((?:"[^"]*"?|[^")])*)\)?/y)!
    const name = /%(\w)\s+in\s*$/i.exec(head)?.[1] ?? ''
    const tree = /\/r\s+"?([^\s"%][^\s"]*)/i.exec(head)?.[1]
    loopVariables.add(name)
    const command = /^\s*['`](.*)['`]\s*$/s.exec(set)?.[1]
    const items: Word[] = command
      ? [[{ kind: 'output', script: readCmdLine(command, level + 1), isQuoted: true }]]
      : (readCmdLine(`in ${tree ? `${tree}\\` : ''}${set}`, level + 1)[0]?.words.slice(1) ?? [])
    return { ...emptyStep(), words: [...['for', name, 'in'].map(plainWord), ...items] }
  }

  function readRedirect(step: Step, isInBrackets: boolean): boolean {
    // `2>&1` names no file. It has to go first, or its `&` would be taken for a separator.
    if (take(/\d?[<>]&\d/y)) return true
    const operator = take(/\d?(>>?|<)[^\S\n]*/y)?.[1]
    if (operator) (operator === '<' ? step.inputs : step.outputs).push(readWord(isInBrackets))
    return operator !== undefined
  }

  function readWord(isInBrackets: boolean): Word {
    // The loop in `readScript` has already consumed each of these characters, so a word read there
    // takes at least one character and the loop ends.
    const end = isInBrackets ? /[\s&|<>)]/y : /[\s&|<>]/y
    const word: Word = []
    let isQuoted = false
    while (!isAtEnd() && !sees(isQuoted ? /\n/y : end)) {
      if (take(/"/y)) isQuoted = !isQuoted
      else if (!isQuoted && take(/\^\n?/y)) appendText(word, takeCharacter(), false)
      else if (!readVariable(word)) appendText(word, take(/[\w.\\-]+/y)?.[0] ?? takeCharacter(), isQuoted)
    }
    return word
  }

  function readVariable(word: Word): boolean {
    // The `\b` keeps `%foo%` from being read as the loop variable `f` followed by text.
    const ofLoop =
      loopVariables.size > 0 && take(new RegExp(`%%?(?:~[a-z]*)?([${[...loopVariables].join('')}])\\b`, 'y'))
    const found = ofLoop || take(/%([a-z_][^\s%"&|<>]*)%|!([a-z_]\w*)!|%(~\w+)/iy)
    if (found) word.push({ kind: 'variable', name: found[1] ?? found[2] ?? found[3]!, text: found[0], isQuoted: true })
    return found !== null
  }

  return readScript(depth)
}

/**
 * `rd/s/q` becomes `rd` and `/s/q`, so checks by command name meet `rd`; `copy.exe` stays whole.
 */
function partGluedCommand(words: Word[]): Word[] {
  const [[first, ...parts] = [], ...rest] = words
  const glued = first && GLUED_COMMAND_RE.exec(bareText([first]))
  return glued ? [plainWord(glued[1]!), [...plainWord(glued[2]!), ...parts], ...rest] : words
}
