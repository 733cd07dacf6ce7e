// What a source file defines, calls and imports, read from its syntax tree.
import { fileURLToPath } from 'node:url'
import treeSitter, { type Node, type QueryMatch } from '@vscode/tree-sitter-wasm'
import type { SourceLanguage } from '../../../foundation/workspace/source-files.ts'
import type { OutlineCall, OutlineSymbol } from '../outlines.ts'
import { SYNTAX_QUERIES } from './syntax-queries.ts'

const { Language, Parser, Query } = treeSitter

/** Some texts send a parser's error recovery on a very long way. */
const PARSE_LIMIT_MS = 10_000
/** Only generated text nests deeper, and a query's work grows with the square of the depth. */
const MAX_DEPTH = 400
const NAME_MAX = 200
/**
 * Capture names in the syntax queries that state a definition's kind; a new kind there has to be
 * added here as well.
 */
const KINDS = new Set(
  'function method constructor class struct interface enum type namespace module constant variable macro scope'.split(
    ' ',
  ),
)
/**
 * A function directly inside one of these is a method. A scope lends its name to what it contains
 * but is no symbol itself.
 */
const HAS_METHODS = new Set(['class', 'struct', 'interface', 'scope'])
const OWN_RECEIVERS = new Set(['this', 'self', 'Self', 'cls', 'super'])

export interface Outline {
  symbols: OutlineSymbol[]
  calls: OutlineCall[]
  imports: string[]
}

/**
 * `pattern` is the position of the matching pattern in the query; the lower one wins where two
 * describe the same definition.
 */
interface Definition {
  name: string
  owner: string
  kind: string
  pattern: number
  node: Node
  endIndex: number
}

type Captures = Partial<Record<string, Node>>

let runtime: Promise<void> | undefined
/**
 * Holds promises, not finished grammars, so files of one language that arrive together share a
 * single load.
 */
const grammars = new Map<SourceLanguage, ReturnType<typeof loadGrammar>>()

export async function loadGrammar(language: SourceLanguage) {
  runtime ??= Parser.init()
  await runtime
  const file = import.meta.resolve(`@vscode/tree-sitter-wasm/wasm/tree-sitter-${language}.wasm`)
  const grammar = await Language.load(fileURLToPath(file))
  return { parser: new Parser().setLanguage(grammar), query: new Query(grammar, SYNTAX_QUERIES[language]) }
}

/** Null for a text that takes too long. */
export async function readOutline(text: string, language: SourceLanguage): Promise<Outline | null> {
  const { parser, query } = await grammars.getOrInsertComputed(language, loadGrammar)
  // One deadline covers both parsing and querying. A callback that returns true stops the work.
  const deadline = performance.now() + PARSE_LIMIT_MS
  const progressCallback = () => performance.now() > deadline
  const tree = parser.parse(text, null, { progressCallback })
  if (!tree) {
    parser.reset() // or it would go on with this text
    return null
  }
  try {
    const matches = query.matches(tree.rootNode, { progressCallback, maxStartDepth: MAX_DEPTH })
    // A query that was stopped may have returned part of its matches, and half an outline must not
    // pass for a whole one.
    return performance.now() > deadline ? null : outlineOf(matches, text)
  } finally {
    // The tree lives in WebAssembly memory, which the garbage collector does not free. The outline
    // holds plain strings and numbers, so it outlives the tree.
    tree.delete()
  }
}

function outlineOf(matches: QueryMatch[], source: string): Outline {
  const textOf = (node: Node) => source.slice(node.startIndex, node.endIndex)
  const definitions = new Map<string, Definition>()
  const calls: OutlineCall[] = []
  const imports = new Set<string>()
  // Collected during the loop but applied after it, because an alias may be matched later than a
  // call that uses it.
  const originals = new Map<string, string>()

  function addDefinition(found: Captures, nameNode: Node, pattern: number) {
    const kind = Object.keys(found).find((capture) => KINDS.has(capture))!
    if (found.value && /^(__\w+\()?require\(/.test(textOf(found.value))) return // an import
    const { name, owner } = splitName(unquoted(textOf(nameNode)))
    if (!name || name.length > NAME_MAX) return
    const node = found[kind]!
    const { endIndex } = node
    // Two patterns may match one definition from different starts, for instance with and without a
    // wrapper around it; name and end are then still the same.
    const key = `${name}:${endIndex}`
    if ((definitions.get(key)?.pattern ?? Infinity) < pattern) return
    // A captured owner wins over one written in the name; its first word is taken, so "*Tree"
    // gives "Tree".
    const typeName = found.owner && /\w+/.exec(textOf(found.owner))?.[0]
    definitions.set(key, { name, owner: typeName ?? owner, kind, pattern, node, endIndex })
  }

  function receiverOf(node: Node): string {
    const end = node.endIndex
    // `a.b.items` gives "items", and `f()` gives "?", as it ends in no name. Only the last 60
    // characters are searched, which keeps long call chains cheap.
    const last = /[\w$]+$/.exec(source.slice(Math.max(node.startIndex, end - 60), end))?.[0] ?? '?'
    return OWN_RECEIVERS.has(last) ? 'this' : last
  }

  for (const { captures, patternIndex } of matches) {
    const found: Captures = {}
    for (const { name, node } of captures) found[name] = node
    if (found.call) {
      // In `Type::make()` the written owner stands in for a receiver that was not captured.
      const { name, owner } = splitName(textOf(found.call))
      const receiver = found.receiver ? receiverOf(found.receiver) : owner
      calls.push({ name, line: found.call.startPosition.row + 1, receiver })
    } else if (found.name) addDefinition(found, found.name, patternIndex)
    else if (found.import) {
      const specifier = unquoted(textOf(found.import))
      // The space between module and member is where the Python resolver splits them again.
      imports.add(found.member ? `${specifier} ${textOf(found.member)}` : specifier)
    } else if (found.alias && found.original) originals.set(textOf(found.alias), textOf(found.original))
  }

  // After `import { a as b }`, a call `b()` is stored as `a`, whereas `x.b()` keeps its name
  // because it has a receiver. `require` is filtered out after that renaming.
  return {
    symbols: nest([...definitions.values()]),
    calls: calls
      .map((call) => ({ ...call, name: (!call.receiver && originals.get(call.name)) || call.name }))
      .filter(({ name }) => name !== 'require')
      .sort((a, b) => a.line - b.line),
    imports: [...imports],
  }
}

const unquoted = (text: string) => (/^["'`<]/.test(text) ? text.slice(1, -1) : text)

/** `outer::Type<T>::name` */
function splitName(written: string): { name: string; owner: string } {
  if (!written.includes('::')) return { name: written, owner: '' }
  // Type arguments go first, as they may contain "::" themselves. Of several outer names just the
  // nearest is kept: the example gives the name "name" and the owner "Type".
  const parts = written.replace(/<[^<>]*>/g, '').split('::')
  return { name: parts.at(-1)!.trim(), owner: parts.at(-2)?.trim() ?? '' }
}

/** Gives each definition the names of those around it. */
function nest(definitions: Definition[]): OutlineSymbol[] {
  const symbols: OutlineSymbol[] = []
  const around: { kind: string; qualifiedName: string; endIndex: number }[] = []
  // Outer definitions must come before inner ones, so of two with the same start the longer goes
  // first.
  definitions.sort((a, b) => a.node.startIndex - b.node.startIndex || b.endIndex - a.endIndex)
  for (const { name, owner, kind: written, node, endIndex } of definitions) {
    // What has ended before this node no longer surrounds it; the top of the stack is then its
    // nearest parent.
    while (around.length && around.at(-1)!.endIndex <= node.startIndex) around.pop()
    const parent = around.at(-1)
    const qualifiedName = [parent?.qualifiedName, owner, name].filter(Boolean).join('.')
    // Looks at the direct parent alone: a function inside a method stays a function.
    const kind = written === 'function' && (owner || HAS_METHODS.has(parent?.kind ?? '')) ? 'method' : written
    around.push({ kind, qualifiedName, endIndex })
    const { row, column } = node.endPosition // a macro ends with its line break
    const startLine = node.startPosition.row + 1
    if (kind !== 'scope') symbols.push({ name, qualifiedName, kind, startLine, endLine: column ? row + 1 : row })
  }
  return symbols
}
